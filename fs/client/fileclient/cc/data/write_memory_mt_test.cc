// Files of a process that is short of memory.

#include <atomic>
#include <thread>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/scarce_memory_testing.h"
#include "fs/common/scarce_threads_testing.h"

namespace vorl::fs {
namespace {

// Holds all pages of the page pool, so that write buffers get theirs from the heap.
struct PagePoolInUse {
  PagePoolInUse() {
    while (char* const page = shmem.AllocPage()) pages.push_back(page);
  }
  ~PagePoolInUse() {
    for (char* const page : pages) shmem.FreePage(page);
  }
  std::vector<char*> pages;
};

TEST(WriteMemory, AFailedLookUpOfAChunkHoldsUpNobody) {
  WriteRig rig({});
  Inode* const inode = rig.Make("/file");
  const auto find = [&](bool isUpdate) {
    return CodeOf([&] {
      FidMsg fid;
      return rig.client_->fidmap_->GetFidForOffset(rig.client_.get(), inode, inode->chunkSize(),
                                                   isUpdate, &fid, nullptr, nullptr);
    });
  };
  IN_SCARCITY(find(!Fidmap::IsUpdate));
  IN_SCARCITY(find(Fidmap::IsUpdate));
  EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
}

TEST(WriteMemory, AWriteThatFindsNoneLeavesNoTrace) {
  WriteRig rig({});
  const PagePoolInUse inUse;
  const std::string before = "hello", bytes = Noise(20 * K);
  int err = ENOMEM;
  for (int affordable = 0; err && affordable < 50; ++affordable) {
    const std::string path = "/" + std::to_string(affordable);
    Inode* const inode = rig.Make(path);
    EXPECT_EQ(rig.Write(inode, 0, before), 0);
    FreeSparePages();
    allocationsLeft = affordable;
    err = CodeOf([&] { return rig.Write(inode, before.size(), bytes); });
    allocationsLeft = INT64_MAX;
    EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
    EXPECT_TRUE(rig.files_.Read(path, 0, 99 * K) == (err ? before : before + bytes)) << affordable;
  }
  EXPECT_EQ(err, 0);
}

TEST(WriteMemory, AWriteThatFindsNoneCanBeRepeated) {
  for (const bool compressible : {false, true}) {
    SCOPED_TRACE(compressible ? "text" : "noise");
    WriteRig rig({});
    const PagePoolInUse inUse;
    Inode* const inode = rig.Make("/file", {.compressor = FCT_LZ4});
    const uint64_t start = 61 * K;  // compression begins at 64 KiB
    const std::string all = compressible ? Prose(700 * K) : Noise(700 * K);
    size_t done = 0;
    for (std::minstd_rand random; done < all.size();) {
      const std::string_view bytes = std::string_view(all).substr(done, random() % (90 * K));
      FreeSparePages();
      IN_SCARCITY(CodeOf([&] { return rig.Write(inode, start + done, bytes); }));
      done += bytes.size();
    }
    EXPECT_EQ(rig.Flush(inode), 0);
    EXPECT_EQ(inode->fileSize(), start + all.size());
    EXPECT_TRUE(rig.Read(inode, start, all.size()) == all);
    EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
  }
}

TEST(WriteMemory, AReadThatFindsNoneSpoilsNoLaterOne) {
  WriteRig rig({});
  const std::string bytes = Noise(200 * K);
  Inode* const inode = rig.Make("/file");
  ASSERT_EQ(rig.Write(inode, 0, bytes) | rig.Flush(inode), 0);
  const auto read = [&] {
    std::vector<iovec> iov;
    std::string found(bytes.size(), '?');
    for (size_t at = 0; at < found.size(); at += BlockSize) iov.push_back({&found[at], BlockSize});
    bool eof;
    uint64_t local;
    const int64_t count = rig.client_->ReadRPC(inode, 0, found.size(), 0, iov.size(), iov.data(),
                                               &eof, nullptr, &local);
    return count < 0 ? static_cast<int>(-count) : found == bytes ? 0 : EIO;
  };
  IN_SCARCITY(CodeOf(read));
  EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
}

TEST(WriteMemory, AnInlineWriteThatFindsNoneSpoilsNoLaterOne) {
  WriteRig rig({});
  const std::string bytes = Noise(60 * BlockSize);
  const auto write = [&](int affordable) {
    const std::string path = "/" + std::to_string(affordable);
    Inode* const inode = rig.Make(path);
    allocationsLeft = affordable;
    const int err = CodeOf([&] { return rig.Write(inode, 0, bytes, /*flushInline=*/true); });
    allocationsLeft = INT64_MAX;
    rig.client_->Close(inode, /*flush=*/true);
    EXPECT_TRUE(err || rig.files_.Read(path, 0, bytes.size()) == bytes);
    return err;
  };
  // On a new thread, which has no messages from earlier calls.
  Aside([&] {
    int affordable = 0;
    while (write(affordable) == ENOMEM) ++affordable;
    EXPECT_EQ(write(INT_MAX), 0);
  }).get();
}

TEST(WriteMemory, AThreadAllocatesTheMessagesForManyBlocksOnlyOnce) {
  constexpr int Blocks = 60;
  WriteRig rig({});
  const std::string bytes = Noise(Blocks * BlockSize);
  Inode* const inode = rig.Make("/file");
  const auto allocations = [](auto call) {
    allocationsLeft = INT64_MAX;
    EXPECT_EQ(call(), 0);
    return INT64_MAX - std::exchange(allocationsLeft, INT64_MAX);
  };
  const auto write = [&] { return rig.Write(inode, 0, bytes, /*flushInline=*/true); };
  const auto read = [&] { return rig.Read(inode, 0, bytes.size()) == bytes ? 0 : EIO; };
  EXPECT_EQ(write() | read(), 0);
  EXPECT_LT(allocations(write), Blocks);
  EXPECT_LT(allocations(read), Blocks);
  EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
}

TEST(WriteMemory, AnIdleFlusherThatFoundNoThreadStartsAtALaterWrite) {
  WriteRig rig({});
  Inode* const inode = rig.Make("/file");
  threadsLeft = 0;
  EXPECT_EQ(rig.Write(inode, 0, "a"), 0);
  threadsLeft = -1;
  EXPECT_EQ(rig.Write(inode, 100, "b"), 0);
  EXPECT_TRUE(Eventually([&] {
    ClientRig::clock().Advance(1000);
    return !inode->HasUnwrittenBuffers();
  }));
  EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
}

TEST(WriteMemory, ATimeThatCantBeSetHoldsUpNobody) {
  WriteRig rig({});
  // A write that doesn't go to the last chunk leaves the file's time to the client.
  rig.files_.MakeFile("/file", "", {.mode = 0666, .chunkSize = 128 * K});
  rig.files_.Write("/file", 256 * K, "end");
  Inode* const inode = rig.Open("/file");
  ASSERT_EQ(rig.Write(inode, 64 * K, "a", /*flushInline=*/true), 0);
  allocationsLeft = 0;
  CodeOf([&] { return rig.Flush(inode); });
  allocationsLeft = INT64_MAX;
  EXPECT_EQ(rig.Flush(inode), 0);
  EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
}

struct Item final : WorkItem {
  ServerName Server() override { return server; }
  void Run(JNIEnv**) override {
    while (isHung) std::this_thread::yield();
    hasRun = true;
  }
  ServerName server = 1;
  std::atomic<bool> isHung = false, hasRun = false;
};

TEST(WriteMemory, APoolStartsTheThreadsThatFailedOnceThereAreSome) {
  const WriteRig rig({});
  Item hung, waiting, last;
  waiting.server = last.server = 2;
  hung.isHung = true;
  {
    WorkerPool pool({});
    threadsLeft = 0;
    EXPECT_EQ(pool.Start(1, 1 << 20), EAGAIN);
    threadsLeft = -1;
    pool.Enq(&hung, 0);
    EXPECT_TRUE(Eventually([&] { return !pool.HasQueued(); }));
    // The pool can't start the thread that looks for hanging items either. This must start with the
    // next item, or `hung` would hold up the other two.
    threadsLeft = 0;
    pool.Enq(&waiting, 0);
    threadsLeft = -1;
    pool.Enq(&last, 0);
    EXPECT_TRUE(Eventually([&] {
      ClientRig::clock().Advance(100);
      return waiting.hasRun && last.hasRun;
    }));
    hung.isHung = false;
  }
  EXPECT_TRUE(hung.hasRun);
}

TEST(WriteMemory, ABufferThatCantBeEncryptedFails) {
  WriteRig rig({.secure = true, .serverKey = std::string(32, 0x6b)});
  configuredLocalIO = false;
  const std::string bytes = Noise(20 * K);
  for (const bool flushInline : {false, true}) {
    SCOPED_TRACE(flushInline ? "on the writer's thread" : "on the pool");
    Inode* const inode = rig.Make(flushInline ? "/inline" : "/buffered", {.wireSecurity = true});
    EXPECT_EQ(rig.Write(inode, 0, bytes), 0);
    FreeSparePages();
    unaffordable = BlockSize;
    const int err = flushInline ? rig.Write(inode, 0, bytes, true) : 0;
    const int flushErr = rig.Flush(inode);
    unaffordable = SIZE_MAX;
    EXPECT_EQ(err ? err : flushErr, ENOMEM);
    EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), ENOMEM);

    Inode* const again = rig.Open(flushInline ? "/inline" : "/buffered");
    EXPECT_EQ(rig.Write(again, 0, bytes), 0);
    EXPECT_EQ(rig.Flush(again), 0);
    EXPECT_EQ(rig.Read(again, 0, bytes.size()), bytes);
    EXPECT_EQ(rig.client_->Close(again, /*flush=*/true), 0);
  }
}

}  // namespace
}  // namespace vorl::fs
