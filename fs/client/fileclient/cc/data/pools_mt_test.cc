#include <gtest/gtest.h>
#include <jni.h>
#include <pthread.h>
#include <sys/shm.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/host/user_database.h"

namespace vorl::fs {
namespace {

TEST(Pieces, EndWhereTheFidDoes) {
  constexpr uint64_t Chunk = 256 << 20;
  const struct {
    const char* what;
    uint64_t offset, length, chunkSize, offsetInFid, pieceLength, pages;
  } cases[] = {
      {"the end of the primary part", 65500, 100, Chunk, 65500, 36, 1},
      {"chunk 0 keeps the file's offsets", 65536, 64, Chunk, 65536, 64, 1},
      {"the end of a chunk", Chunk - 8193, 9000, Chunk, Chunk - 8193, 8193, 2},
      {"a later chunk starts at 0", 2 * Chunk, 8193, Chunk, 0, 8193, 2},
      {"chunks as small as the primary part", 65536, 70000, 65536, 0, 65536, 8},
      {"no chunks", 65500, 20000, 0, 65500, 20000, 4},
  };
  for (const auto& c : cases) {
    const Piece piece = FirstPiece(c.offset, c.length, c.chunkSize);
    EXPECT_EQ(piece.offsetInFid, c.offsetInFid) << c.what;
    EXPECT_EQ(piece.length, c.pieceLength) << c.what;
    EXPECT_EQ(PagesTouched(piece.offset, piece.length), c.pages) << c.what;
  }
}

TEST(Shmem, HasNoSegmentForNothingOrTooMuch) {
  for (const int pages : {0, -1, 262144}) {
    Shmem pool;
    EXPECT_EQ(pool.Init(pages, 0), 0);
    EXPECT_EQ(pool.TotalPages(), 0);
    EXPECT_EQ(pool.AllocPage(), nullptr);
    EXPECT_FALSE(pool.Contains(nullptr));
  }
}

TEST(Shmem, HandsOutFromTheTopWhateverLiesInThePages) {
  Shmem pool;
  ASSERT_EQ(pool.Init(15, 0), 0);
  iovec iov[16] = {};
  for (int round = 0; round < 2; round++) {
    memset(pool.GetShmBase(), 0xA5, pool.GetShmSize());
    EXPECT_FALSE(pool.AllocIov(iov, 16));
    ASSERT_TRUE(pool.AllocIov(iov, 15));
    for (int i = 0; i < 15; i++) EXPECT_EQ(pool.GetPageIndex(iov[i].iov_base), round ? i : 14 - i);
    pool.FreeIov(iov, 16);
    EXPECT_EQ(iov[0].iov_base, nullptr);
  }
}

TEST(Shmem, CapsReadAhead) {
  Shmem pool;
  ASSERT_EQ(pool.Init(4, 1), 0);
  char* page = pool.AllocRAPage();
  ASSERT_NE(page, nullptr);
  EXPECT_EQ(pool.AllocRAPage(), nullptr);
  EXPECT_NE(pool.AllocPage(), nullptr);
  pool.FreeRAPage(page);
  EXPECT_EQ(pool.AllocRAPage(), page);
}

TEST(Shmem, NeverHandsOutARetiredPage) {
  Shmem pool;
  ASSERT_EQ(pool.Init(3, 1), 0);
  char* ahead = pool.AllocRAPage();
  iovec iov[2];
  ASSERT_TRUE(pool.AllocIov(iov, 2));
  void* sound = iov[1].iov_base;
  char outside;
  pool.Retire({{{ahead + 100, 1}, iov[0], {&outside, 1}}});
  EXPECT_TRUE(pool.IsRetired(ahead));
  EXPECT_FALSE(pool.IsRetired(sound) || pool.IsRetired(&outside));
  pool.FreeRAPage(ahead);
  pool.FreeIov(iov, 2);
  EXPECT_EQ(pool.AllocRAPage(), sound);
  EXPECT_EQ(pool.AllocPage(), nullptr);
}

TEST(Shmem, ADetachedPageIsItsOwnersAlone) {
  Shmem pool;
  ASSERT_EQ(pool.Init(3, 0), 0);
  char* const server = static_cast<char*>(shmat(pool.GetShmid(), nullptr, 0));
  iovec pages[3];
  ASSERT_TRUE(pool.AllocIov(pages, 3));
  for (const iovec& page : pages) memset(page.iov_base, 'a', BlockSize);
  char outside = 'a';
  ASSERT_TRUE(pool.Detach({{{static_cast<char*>(pages[1].iov_base) + 100, 1}, {&outside, 1}}}));
  memset(server, 'b', pool.GetShmSize());
  shmdt(server);
  const auto has = [](const iovec& page, char byte) {
    return std::string(static_cast<char*>(page.iov_base), BlockSize) ==
           std::string(BlockSize, byte);
  };
  EXPECT_TRUE(has(pages[0], 'b') && has(pages[1], 'a') && has(pages[2], 'b'));
  pool.FreeIov(pages, 3);
  EXPECT_EQ(pool.GetNumAvailPages(), 2);
}

TEST(Shmem, BelongsToTheDaemonGroupAndGoesWithItsUsers) {
  HostGroup group;
  ASSERT_EQ(FindGroup(gid_t{1}, &group), 0);
  const std::string root = testing::TempDir() + "pools." + std::to_string(getpid());
  std::filesystem::create_directories(root + "/conf");
  setenv("VORL_HOME", root.c_str(), 1);
  const std::pair<std::string, gid_t> cases[] = {
      {"\nvorl.daemon.user=x\nvorl.daemon.group=" + group.name + "\n", 1},
      {"vorl.daemon.group=\n", 0},
      {"vorl.daemon.group=no such group\n", 0},
      {"vorl.daemon.groups=" + group.name, 0},
  };
  for (const auto& [text, gid] : cases) {
    std::ofstream(root + "/conf/daemon.conf") << text;
    shmid_ds status;
    int id;
    {
      Shmem pool;
      ASSERT_EQ(pool.Init(1, 0), 0);
      id = pool.GetShmid();
      ASSERT_EQ(shmctl(id, IPC_STAT, &status), 0);
    }
    EXPECT_EQ(status.shm_perm.gid, gid) << text;
    EXPECT_EQ(status.shm_perm.mode & 0777, 0660u);
    EXPECT_NE(shmctl(id, IPC_STAT, &status), 0);
  }
  std::filesystem::remove_all(root);
}

TEST(SparePages, AreWholeHoweverLittleWasAskedFor) {
  iovec small, large;
  AllocRegIov(&small, 1, 100);
  EXPECT_EQ(small.iov_len, 100u);
  void* page = small.iov_base;
  FreeRegIov(&small, 1);
  AllocRegIov(&large, 1, 2 * BlockSize);
  EXPECT_NE(large.iov_base, page);
  ASSERT_EQ(AllocOnePage(), page);
  memset(page, 0, BlockSize);
  FreeOnePage(page);
  FreeRegIov(&large, 1);
}

struct Item final : WriteBuffer {
  explicit Item(std::function<void()> work) : work(std::move(work)) {}
  int FlushWrite(JNIEnv**) override {
    work();
    return EIO;
  }
  void Free(JNIEnv*) override { delete this; }
  ServerName Server() override { return NoServer; }
  std::function<void()> work;
};

TEST(WriteQueue, ThrottlesByThePagePool) {
  for (const auto& [pages, buffers] : {std::pair{2560, 142}, {9100, 500}, {0, 500}, {17, 500}}) {
    EXPECT_EQ(BuffersToWaitBehind(pages), buffers);
  }
}

constexpr WriteQueue::Lane Lane = WriteQueue::Files;  // any lane will do

bool Enq(WriteQueue* pool, std::function<void()> work) {
  return pool->Enq(new Item(std::move(work)), Lane);
}

TEST(WriteQueue, KeepsOrderAndTellsOfItsLimit) {
  std::latch started(1), go(1);
  std::atomic<int> ran = 0;
  {
    WriteQueue pool;
    pool.Init(0, true);
    Enq(&pool, [&] {
      started.count_down();
      go.wait();
    });
    started.wait();
    for (int i = 0; i <= 1000; i++) {
      pool.Wait(Lane, NoServer);
      EXPECT_EQ(Enq(&pool, [&ran, i] { EXPECT_EQ(ran++, i); }), i == 1000);
    }
    EXPECT_TRUE(pool.IsFull(Lane, NoServer));
    EXPECT_EQ(clientStats().client.writequeuesize, 1001u);
    std::jthread producer([&] {
      pool.Wait(Lane, NoServer);
      EXPECT_TRUE(go.try_wait());
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    go.count_down();
  }
  EXPECT_EQ(ran, 1001);
}

TEST(WriteQueue, GoesOnWhileEveryWorkerWaitsForAFurtherItem) {
  static WriteQueue* pool;
  static char depths[4];
  static std::atomic<int> leaves;
  static const AsyncReqBuffer::Function descend = [](JNIEnv*, void* depth, int) {
    if (depth == depths) return void(leaves++);
    const WriteQueue::BlockingScope outer;
    AsyncReqBuffer* next = pool->ScheduleAsyncRequest(descend, static_cast<char*>(depth) - 1, Lane);
    next->WaitOnCompletion();
    next->Free(nullptr);
  };
  WriteQueue queue;
  pool = &queue;
  leaves = 0;
  queue.Init(3, true);
  std::vector<AsyncReqBuffer*> requests;
  for (int i = 0; i < 20; i++)
    requests.push_back(queue.ScheduleAsyncRequest(descend, depths + 3, Lane));
  for (AsyncReqBuffer* request : requests) {
    request->WaitOnCompletion();
    request->Free(nullptr);
  }
  EXPECT_EQ(leaves, 20);

  // Threads were added for those that waited. Now that nothing waits, the pool is no wider than
  // before.
  static std::atomic<int> running;
  for (int i = 0; i < 50; i++) {
    Enq(&queue, [] {
      EXPECT_LE(++running, 3);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      running--;
    });
  }
}

TEST(WriteQueue, ALaneGoesOnWhileTheOthersHoldEveryThread) {
  std::latch go(1), written(100);
  std::atomic<int> running = 0;
  WriteQueue pool;
  pool.Init(3, true);
  while (!pool.Enq(new Item([&] { go.wait(); }), WriteQueue::Tables)) {
  }
  pool.Enq(new Item([&] { go.wait(); }), WriteQueue::Streams);
  const auto write = [&] {
    EXPECT_EQ(++running, 1);
    std::this_thread::yield();
    running--;
    written.count_down();
  };
  for (int i = 0; i < 100; i++) {
    EXPECT_FALSE(pool.Enq(new Item(write), WriteQueue::Files));
    pool.Wait(WriteQueue::Files, NoServer);
  }
  written.wait();
  go.count_down();
}

TEST(WriteQueue, AWorkerThatWaitsForRoomMakesIt) {
  WriteQueue pool;
  pool.Init(1, true);
  Enq(&pool, [&] {
    while (!Enq(&pool, [] {})) {
    }
    pool.Wait(Lane, NoServer);
  });
}

TEST(WriteQueue, WorkersAreFitForJava) {
  static std::atomic<int> attached;
  static std::latch detached(1);
  static JNINativeInterface_ natives = {};
  static JNIInvokeInterface_ calls = {};
  static JNIEnv env{&natives};
  static JavaVM vm{&calls};
  natives.GetJavaVM = [](JNIEnv*, JavaVM** out) { return *out = &vm, JNI_OK; };
  calls.GetEnv = [](JavaVM*, void**, jint) { return JNI_EDETACHED; };
  calls.AttachCurrentThreadAsDaemon = [](JavaVM*, void** out, void*) {
    return attached++, *out = &env, JNI_OK;
  };
  calls.DetachCurrentThread = [](JavaVM*) { return detached.count_down(), JNI_OK; };
  RecordJavaVm(&env);

  const auto check = [](JNIEnv*, void*, int) {
    EXPECT_EQ(attached, 0);  // Java's exit would wait for this thread
    EXPECT_EQ(GetJniEnv(), &env);
    pthread_attr_t attributes;
    size_t stack = 0;
    pthread_getattr_np(pthread_self(), &attributes);
    pthread_attr_getstacksize(&attributes, &stack);
    pthread_attr_destroy(&attributes);
    EXPECT_GE(stack, 1u << 20);
  };
  {
    WriteQueue pool;
    pool.Init(1, true);
    pool.ScheduleAsyncRequest(check, nullptr, Lane)->Free(nullptr);
  }
  detached.wait();
}

}  // namespace
}  // namespace vorl::fs
