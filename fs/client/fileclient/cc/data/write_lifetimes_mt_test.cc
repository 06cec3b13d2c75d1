// When open buffers and modification times are sent, and what must live until then: the file, its
// pages, the client.

#include <sys/wait.h>
#include <unistd.h>

#include <latch>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/errors.h"
#include "fs/rpc/little_memory_testing.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using namespace std::chrono_literals;

TEST_F(Writes, AnOpenBufferIsSentThreeSecondsAfterItsFirstByte) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  clock().Advance(2000);
  std::this_thread::sleep_for(50ms);
  ASSERT_EQ(Write(inode, 1, "b"), 0);
  EXPECT_EQ(Sent(), 0);
  // The flusher's thread may begin its pause only now. Then it needs another second.
  clock().Advance(1000);
  for (int i = 0; i < 2000 && Sent() == 0; i++) std::this_thread::sleep_for(1ms);
  clock().Advance(1000);
  EXPECT_TRUE(Eventually([&] { return files_.Read("/f") == "ab"; }));
}

TEST_F(Writes, NoLateTimeHoldsUpOpenBuffers) {
  Inject(SetattrSUProc, {.times = 2, .delayMillis = Fault::Long});
  for (const char* path : {"/f", "/g"}) ASSERT_EQ(Write(MakeLong(path), 64 * K, "a", true), 0);
  ASSERT_TRUE(TicksUntil([&] { return server().WaitForDelayed(2, 0ms); }));
  ASSERT_EQ(Write(Make("/h"), 0, "a"), 0);
  EXPECT_TRUE(TicksUntil([&] { return files_.Read("/h") == "a"; }));
}

TEST_F(Writes, OneTimeIsSetForManyWrites) {
  Inode* const inode = MakeLong("/f");
  for (const uint64_t offset : {0 * K, 256 * K}) ASSERT_EQ(Write(inode, offset, "a"), 0);
  ASSERT_EQ(Flush(inode), 0);
  for (int i = 0; i < 3; i++) ASSERT_EQ(Write(inode, 64 * K, "a", true), 0);
  client_->FlushBuffersNoWait(inode);
  EXPECT_EQ(TimesSet().size(), 0u);
  Forge<SetattrResponse>(SetattrSUProc, [](SetattrResponse* reply) {
    reply->mutable_attr()->mutable_mtime()->set_sec(4'000'000'000);
  });
  ASSERT_EQ(Flush(inode) | Flush(inode), 0);
  ASSERT_EQ(TimesSet().size(), 1u);
  EXPECT_TRUE(TimesSet()[0].sattr().setservermtime() && TimesSet()[0].sattr().setserverctime());
  EXPECT_EQ(inode->Attrs().mtime / 1000, 4'000'000'000u);

  // A flush waits for a time that the flusher's thread is sending.
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  ASSERT_EQ(Write(inode, 64 * K, "a", true), 0);
  ASSERT_TRUE(TicksUntil([&] { return Calls(SetattrSUProc) == 2; }) && server().WaitForDelayed(1));
  auto close = Aside([&] { return client_->Close(inode, true); });
  EXPECT_TRUE(IsStuck(close));
  server().EndDelays();
  EXPECT_EQ(close.get(), 0);
  EXPECT_FALSE(inode->valid());
  EXPECT_EQ(TimesSet().size(), 2u);
}

TEST_F(Writes, ATimeUnderWayIsTooOldForALaterWrite) {
  Inode* const inode = MakeLong("/f");
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  ASSERT_EQ(Write(inode, 64 * K, "a"), 0);
  auto flush = Aside([&] { return Flush(inode); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  ASSERT_EQ(Write(inode, 64 * K, "b", true), 0);
  server().EndDelays();
  EXPECT_EQ(flush.get() | Flush(inode), 0);
  EXPECT_EQ(TimesSet().size(), 2u);
}

TEST_F(Writes, AFlushWaitsForATimeThatAnotherSends) {
  Inode* const inode = MakeLong("/f");
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  ASSERT_EQ(Write(inode, 64 * K, "a", true), 0);
  auto first = Aside([&] { return Flush(inode); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  auto second = Aside([&] { return Flush(inode); });
  EXPECT_TRUE(IsStuck(second));
  server().EndDelays();
  EXPECT_EQ(first.get() | second.get(), 0);
  EXPECT_EQ(TimesSet().size(), 1u);
}

TEST_F(Writes, AFlushSendsATimeThatTheWriterPoolHasNotBegunTo) {
  Inode* const inode = MakeLong("/f");
  const auto write = [&] { ASSERT_EQ(Write(inode, 64 * K, "a", true), 0); };
  write();
  struct {
    std::latch go{1};
    std::atomic<uint64_t> running{0};
  } hung;
  std::vector<AsyncReqBuffer*> items(30);
  for (AsyncReqBuffer*& item : items) {
    const auto wait = [](JNIEnv*, void* arg, int) {
      ++static_cast<decltype(hung)*>(arg)->running;
      static_cast<decltype(hung)*>(arg)->go.wait();
    };
    item = g_WriteQueue.ScheduleAsyncRequest(wait, &hung, WriteQueue::Files,
                                             {client_.get(), inode->primaryFid().cid()});
  }
  // The time would get a thread's turn before most of the items.
  EXPECT_TRUE(Eventually([&] { return hung.running >= 8; }));
  EXPECT_TRUE(TicksUntil(
      [&] { return clientStats().client.writequeuesize + hung.running > items.size(); }));

  write();
  EXPECT_EQ(Flush(inode), 0);
  EXPECT_EQ(TimesSet().size(), 1u);
  write();
  int ticks = 0;
  EXPECT_TRUE(TicksUntil([&] { return ++ticks > 20; }));
  EXPECT_EQ(client_->Close(inode, true), 0);
  EXPECT_EQ(TimesSet().size(), 2u);
  EXPECT_FALSE(inode->valid());
  hung.go.count_down();
  for (AsyncReqBuffer* item : items) {
    item->WaitOnCompletion();
    item->Free(nullptr);
  }
}

TEST_F(Writes, TimesThatHangHoldFewThreads) {
  Inject(SetattrSUProc, {.times = 40, .delayMillis = Fault::Long});
  for (int i = 0; i < 40; i++) {
    ASSERT_EQ(Write(MakeLong("/" + std::to_string(i)), 64 * K, "a", true), 0);
  }
  ASSERT_TRUE(TicksUntil([&] { return server().WaitForDelayed(8, 0ms); }));
  for (int i = 0; i < 50; i++) {
    clock().Advance(1000);
    std::this_thread::sleep_for(1ms);
  }
  EXPECT_LT(TimesSet().size(), 16u);
  Heal();
}

TEST_F(Writes, WithoutAThreadTimesAreSetAtOnce) {
  client_->idleFlusherList_->JoinOnIdleFlusherThread();
  Inode* const inode = MakeLong("/f");
  ASSERT_EQ(Write(inode, 64 * K, "a", true), 0);
  EXPECT_EQ(TimesSet().size(), 1u);
  EXPECT_TRUE(idleFlusherEnabled);
}

TEST_F(Writes, ABufferAndItsTimeKeepTheirFile) {
  Inode* const inode = MakeLong("/f");
  const auto useOtherFiles = [&] {
    for (uint32_t i = 0; i < 20'000; i++) client_->itab_->CacheThisInode({77, i, 1}, AttrMsg());
  };
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long});
  ASSERT_EQ(Write(inode, 64 * K, "old bytes"), 0);
  ASSERT_EQ(client_->Close(inode, false), 0);
  ASSERT_TRUE(server().WaitForDelayed(1));
  useOtherFiles();
  ASSERT_EQ(Open("/f"), inode);
  ASSERT_EQ(Write(inode, 64 * K, "new"), 0);
  ASSERT_EQ(client_->Close(inode, false), 0);

  server().EndDelays();
  ASSERT_TRUE(Eventually([&] { return !inode->HasUnwrittenBuffers(); }));
  useOtherFiles();
  ASSERT_TRUE(TicksUntil([&] { return !inode->valid(); }));
  EXPECT_EQ(files_.Read("/f", 64 * K, 9), "new bytes");
  ASSERT_EQ(TimesSet().size(), 1u);
  EXPECT_EQ(Fid(TimesSet()[0].node()), Fid(files_.FidOf("/f")));
}

TEST_F(Writes, AnOpenThatTheLastWriteOvertakesKnowsTheSize) {
  Inode* const inode = Make("/f");
  WriteHeld(inode, 0, "hello");
  ASSERT_EQ(client_->Close(inode, false), 0);
  Inject(GetattrProc, {.delayMillis = 1, .forge = [&](standin::Frame&) {
                         server().EndDelays();
                         EXPECT_TRUE(Eventually([&] { return !inode->valid(); }));
                       }});
  const FidMsg fid = files_.FidOf("/f");
  int err = 0;
  Inode* const again = client_->Open(&fid, &err, true);
  EXPECT_EQ(again->fileSize(), 5u);

  // At a later open, the size that the server tells counts.
  ASSERT_EQ(client_->Close(again, true), 0);
  files_.Truncate("/f", 2);
  EXPECT_EQ(client_->Open(&fid, &err, true)->fileSize(), 2u);
}

TEST_F(Writes, AClientsEndSendsAll) {
  idleFlusherEnabled = false;
  Inode* const inode = MakeLong("/f");
  ASSERT_EQ(Write(inode, 64 * K, "open"), 0);
  clock().Advance(60'000);
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(Sent(), 0);
  WriteHeld(MakeLong("/g"), 64 * K, "held");
  Inject(FileWriteMCProc, {.status = ServerAsksToRetry});

  auto end = Aside([&] { ClusterClient::PutClient(client_.release()); });
  EXPECT_TRUE(IsStuck(end));
  server().EndDelays();
  end.get();
  EXPECT_EQ(files_.Read("/f", 64 * K, 4), "open");
  EXPECT_EQ(files_.Read("/g", 64 * K, 4), "held");
  EXPECT_EQ(TimesSet().size(), 2u);
}

TEST_F(Writes, SendingAllIncludesWhatIsWrittenMeanwhile) {
  idleFlusherEnabled = false;
  WriteHeld(MakeLong("/f"), 64 * K, "held");
  auto send = Aside([&] { client_->idleFlusherList_->SendAll(); });
  EXPECT_TRUE(IsStuck(send));
  ASSERT_EQ(Write(MakeLong("/g"), 64 * K, "later"), 0);
  server().EndDelays();
  send.get();
  EXPECT_EQ(files_.Read("/g", 64 * K, 5), "later");
  EXPECT_EQ(TimesSet().size(), 2u);
}

TEST_F(Writes, AClientsEndNeedsNoMemoryToSendATime) {
  ASSERT_EQ(Write(MakeLong("/f"), 64 * K, "a", true), 0);
  largestBlock = 0;
  client_.reset();
  largestBlock = SIZE_MAX;
  EXPECT_EQ(TimesSet().size(), 1u);
}

TEST_F(Writes, AForkedChildNeitherWaitsNorTouchesTheSharedPages) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 100, "a"), 0);
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    char byte;
    const iovec iov = {&byte, 1};
    bool eof;
    uint64_t local;
    inode->CheckIfReadOverlapsWrite(client_.get(), 0, 100, nullptr);
    const bool refused =
        client_->ReadRPC(inode, 0, 1, 0, 1, &iov, &eof, nullptr, &local) == -ENOTCONN &&
        Write(inode, 101, "child") == ENOTCONN && Flush(inode) == ENOTCONN;
    ClusterClient::PutClient(client_.release());
    _exit(refused ? 0 : 1);
  }
  int status = -1;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(client_->Close(inode, true), 0);
  EXPECT_EQ(files_.Read("/f", 100), "a");
}

TEST_F(Writes, PagesOfAnUnansweredWriteAreRetired) {
  client_->cidCache_.setHardMount(true);
  Inode* const inode = Make("/f", {.compressor = FCT_LZF});
  const std::string text = Prose(128 * K);
  const int pages = shmem.GetNumAvailPages();
  Inject(FileWriteMCProc, {.drop = true});
  ASSERT_EQ(Write(inode, 64 * K, text) | Flush(inode), 0);
  EXPECT_TRUE(files_.Read("/f", 64 * K) == text);

  const WriteFileRequest request = TakeRequests().at(0);
  std::set<uint32_t> named;
  for (const auto& block : request.blockinfo()) {
    for (const ShmIovec& piece : block.shmiov()) named.insert(piece.base() / BlockSize);
  }
  ASSERT_GT(named.size(), 1u);
  for (const uint32_t page : named) {
    EXPECT_TRUE(shmem.IsRetired(shmem.GetShmBase() + page * BlockSize));
  }
  EXPECT_EQ(shmem.GetNumAvailPages() + named.size(), static_cast<size_t>(pages));
}

}  // namespace
}  // namespace vorl::fs
