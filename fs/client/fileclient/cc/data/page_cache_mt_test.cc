#include "fs/client/fileclient/cc/data/page_cache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <latch>
#include <string>
#include <thread>

#include "fs/client/fileclient/cc/data/read_ahead.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

constexpr Fid File(1, 2, 3), Other(1, 2, 4);
using Pages = std::vector<Page*>;
using Reuse = PageCache::Reuse;

Pages Allocate(PageCache* cache, uint64_t first, uint64_t count, bool wait = false) {
  return cache->allocatePages(first * BlockSize, count * BlockSize, wait, File);
}

void Finish(PageCache* cache, std::span<Page* const> pages) {
  for (Page* p : pages) {
    if (p->state_ == Page::Filling) p->state_ = Page::Valid;
    cache->signalWaitersOnFilling(p);
    cache->release(p, Reuse::Last);
  }
}

TEST(PageCache, GivesThePagesOfARangeAsFarAsItHasThem) {
  PageCache cache(5, false);
  std::lock_guard lock(cache);
  const Pages pages = cache.allocatePages(4096, 20000, false, File);
  ASSERT_EQ(pages.size(), 3u);
  for (uint64_t id = 0; id < 3; id++) EXPECT_EQ(cache.lookup(File, id), pages[id]);
  EXPECT_EQ(cache.lookup(Other, 0), nullptr);
  EXPECT_EQ(cache.lookup(File, 5), nullptr);
  EXPECT_EQ(Allocate(&cache, 5, 3).size(), 2u);
  EXPECT_TRUE(Allocate(&cache, 9, 1).empty());
  EXPECT_EQ(cache.lookup(File, 0), pages[0]);
}

TEST(PageCache, FindsOnlyTheNewestCopy) {
  PageCache cache(3, false);
  std::lock_guard lock(cache);
  Finish(&cache, Allocate(&cache, 7, 1));
  Page* newer = Allocate(&cache, 7, 1).at(0);
  EXPECT_EQ(cache.lookup(File, 7), newer);
  newer->state_ = Page::Invalid;
  EXPECT_EQ(cache.lookup(File, 7), nullptr);
}

TEST(PageCache, ReusesWhatHasBeenReadBeforeWhatHasNot) {
  PageCache cache(3, false);
  std::lock_guard lock(cache);
  const Pages pages = Allocate(&cache, 0, 3);
  Finish(&cache, pages);
  cache.hold(pages[1]);
  cache.release(pages[1], Reuse::First);
  EXPECT_EQ(Allocate(&cache, 10, 2), (Pages{pages[1], pages[0]}));
  EXPECT_EQ(cache.lookup(File, 1), nullptr);
  EXPECT_EQ(cache.lookup(File, 2), pages[2]);
}

TEST(PageCache, InvalidatesOnlyWhatIsNotInUse) {
  PageCache cache(5, false);
  std::lock_guard lock(cache);
  const Pages pages = Allocate(&cache, 0, 5);
  Finish(&cache, pages);
  cache.hold(pages[2]);
  cache.invalidateRange(Other, 0, 4);
  cache.invalidateRange(File, 1, 3);
  for (int id = 0; id < 5; id++) EXPECT_EQ(cache.lookup(File, id) != nullptr, id % 2 == 0) << id;
}

TEST(PageCache, TakesBuffersAtFirstUseAndLeavesRetiredOnes) {
  ASSERT_EQ(shmem.Init(2, 0), 0);
  {
    PageCache cache(2, true);
    std::lock_guard lock(cache);
    EXPECT_EQ(shmem.GetNumAvailPages(), 2);
    const Pages pages = Allocate(&cache, 0, 2);
    ASSERT_TRUE(pages[0]->inShm_ && pages[1]->inShm_);
    char* retired = pages[0]->base_;
    retired[5] = 'x';
    shmem.Retire({{{retired, 1}}});
    Finish(&cache, pages);
    ASSERT_EQ(Allocate(&cache, 0, 2), pages);
    EXPECT_FALSE(pages[0]->inShm_ || shmem.Contains(pages[0]->base_));
    EXPECT_EQ(pages[0]->base_[5], 'x');
  }
  EXPECT_EQ(shmem.GetNumAvailPages(), 1);
}

TEST(PageCache, WakesTheWaiterWhoCanBeServed) {
  PageCache cache(3, false);
  std::unique_lock lock(cache);
  const Pages held = Allocate(&cache, 0, 3);
  lock.unlock();

  const auto waitFor = [&cache](uint64_t count, size_t gets) {
    std::latch locked(1);
    std::jthread waiter([&cache, &locked, count, gets] {
      std::lock_guard lock(cache);
      locked.count_down();
      const Pages pages = Allocate(&cache, 100, count, true);
      EXPECT_EQ(pages.size(), gets);
      Finish(&cache, pages);
    });
    locked.wait();
    std::lock_guard waiting(cache);
    return waiter;
  };
  std::jthread greedy = waitFor(1000, 3), modest = waitFor(1, 1);
  lock.lock();
  Finish(&cache, std::span(held).first(1));
  lock.unlock();
  modest.join();
  lock.lock();
  Finish(&cache, std::span(held).subspan(1));
  lock.unlock();
}

// A stream whose fills fail.
struct Stream final : ReadAheadStream {
  void readPagesAhead(std::span<Page* const> pages) override {
    std::lock_guard lock(cache);
    log += std::to_string(pages[0]->pageId_);
    for (Page* p : pages) p->error_ = -EIO;
    Finish(&cache, pages);
  }
  PageCache cache{4, false};
  std::string log;
};

void Queue(RARunner* runner, Stream* stream, int first, int count) {
  auto window = std::make_unique<RAWorker>(stream);
  window->pages_ = Allocate(&stream->cache, first, count);
  WorkerPool::Waker waker;
  runner->raList_.enq(std::move(window), &waker);
}

TEST(ReadAhead, FillsInOrderBetweenTheCallbacksAndWakesReaders) {
  Stream stream;
  stream.fuseCbArg = reinterpret_cast<uint64_t>(&stream.log);
  stream.RAFuseLockCb = [](uint64_t log) { *reinterpret_cast<std::string*>(log) += "("; };
  stream.RAFuseUnlockCb = [](uint64_t log) { *reinterpret_cast<std::string*>(log) += ")"; };
  RARunner runner;
  ASSERT_EQ(runner.Start(0), 0);
  {
    std::lock_guard lock(stream.cache);
    for (int id : {4, 2}) Queue(&runner, &stream, id, 2);
    Page* p = stream.cache.lookup(File, 3);
    stream.cache.hold(p);
    stream.cache.waitOnFillingState(p);
    EXPECT_EQ(p->error_, -EIO);
    stream.cache.release(p, Reuse::First);
  }
  stream.waitForReadAhead();
  EXPECT_EQ(stream.log, "(4)(2)");
  EXPECT_EQ(stream.cache.availPages(), 4);
}

// A stream whose server hangs until the latches open.
struct HungStream final : ReadAheadStream {
  void readPagesAhead(std::span<Page* const>) override {
    (++numBegun == 1 ? first : others).wait();
  }
  std::atomic<int> numBegun{0};
  std::latch first{1}, others{1};
};

TEST(ReadAhead, NoServerHoldsUpTheWindowsOfOthers) {
  ManualClock clock;
  HungStream hung;
  Stream stream;
  RARunner runner;
  constexpr int Threads = RARunner::MaxThreads, Windows = Threads + 10;
  ASSERT_EQ(runner.Start(Threads), 0);
  const auto queueHung = [&] {
    WorkerPool::Waker waker;
    runner.raList_.enq(std::make_unique<RAWorker>(&hung, /*server=*/1), &waker);
  };
  for (int i = 0; i < Windows; i++) queueHung();
  Page* second;
  {
    std::lock_guard lock(stream.cache);
    for (int id : {1, 2}) Queue(&runner, &stream, id, 1);
    second = stream.cache.lookup(File, 2);
  }

  // A reader that needs a page doesn't wait for a thread, but takes the page's window itself.
  while (hung.numBegun < Threads) std::this_thread::yield();
  EXPECT_EQ(runner.raList_.Take(&stream, *second), Pages{second});
  EXPECT_EQ(runner.raList_.Take(&stream, *second), Pages{});

  auto rest = std::async(std::launch::async, [&] { stream.waitForReadAhead(); });
  while (rest.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    clock.Advance(100);
  }
  EXPECT_EQ(stream.log, "1");
  // Once one of its fills has ended, the slow server still gets a thread for the next window.
  hung.first.count_down();
  while (hung.numBegun <= Threads) std::this_thread::yield();
  hung.others.count_down();
  hung.waitForReadAhead();
}

TEST(ReadAhead, LeavesAStreamAloneOnceItMayClose) {
  RARunner runner;
  ASSERT_EQ(runner.Start(4), 0);
  for (int i = 0; i < 500; i++) {
    const auto stream = std::make_unique<Stream>();
    for (int id = 0; id < 4; id++) {
      std::lock_guard lock(stream->cache);
      Queue(&runner, stream.get(), id, 1);
    }
    stream->waitForReadAhead();
    ASSERT_EQ(stream->log.size(), 4u);
  }
}

}  // namespace
}  // namespace vorl::fs
