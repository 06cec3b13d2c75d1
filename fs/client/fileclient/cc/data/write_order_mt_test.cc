// In which order written bytes reach the servers, and which writes, reads and flushes wait for it.

#include <algorithm>
#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using namespace std::chrono_literals;

TEST_F(Writes, OldBytesNeverOverwriteNewOnes) {
  const struct {
    const char* what;
    uint64_t offset, length;  // the held write has 4 bytes at 128 KiB
    bool flushInline = false;
    bool extends = false;
  } cases[] = {
      {"its first byte", 128 * K - 3, 4},
      {"its last byte", 128 * K + 3, 4},
      {"inline", 128 * K + 1, 1, true},
      {"the second cluster of an open buffer", 120 * K, 16 * K, false, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const std::string path = std::string("/") + c.what, bytes = Noise(c.length);
    Inode* const inode = Make(path);
    WriteHeld(inode, 128 * K, "old!");
    const int before = Sent();
    if (c.extends) Write(inode, c.offset - 1, "x");
    auto later = Aside([&] { return Write(inode, c.offset, bytes, c.flushInline) | Flush(inode); });
    EXPECT_TRUE(IsStuck(later));
    EXPECT_EQ(Sent(), before);
    server().EndDelays();
    EXPECT_EQ(later.get(), 0);
    EXPECT_TRUE(files_.Read(path, c.offset, c.length) == bytes);
  }
}

TEST_F(Writes, ABufferWaitsForEachEarlierOneWithItsBytes) {
  Inode* const inode = Make("/f");
  std::promise<void> high = WriteUnanswered(inode, 4, "hh"), low = WriteUnanswered(inode, 0, "ll");
  EXPECT_EQ(inode->MaxBufPosition(nullptr), 6u);
  ASSERT_EQ(Write(inode, 5, "H") | Write(inode, 1, "both") | Write(inode, 0, "L"), 0);
  low.set_value();
  inode->CheckIfReadOverlapsWrite(client_.get(), 0, 0, nullptr);
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(Sent(), 3);
  high.set_value();
  EXPECT_EQ(Read(inode, 0, 9), "LbothH");
}

TEST_F(Writes, ThatComeWhileAReadWaitsAreNotReadInPart) {
  for (const bool isMount : {false, true}) {
    client_->isFuseClient_ = isMount;
    const std::string path = isMount ? "/mounted" : "/f";
    Inode* const inode = Make(path);
    ASSERT_EQ(Write(inode, 0, "abc"), 0);
    const auto writeMore = [&](standin::Frame&) {
      EXPECT_EQ(Write(inode, 3, "def"), 0);
      // The server gets a later write first. On a mount, the read can't know that.
      if (!isMount) files_.Write(path, 6, "ghi");
    };
    // The read sends the first bytes, and waits for the reply.
    Inject(FileWriteMCProc, {.delayMillis = 1, .forge = writeMore});
    EXPECT_EQ(Read(inode, 0, 9), "abc") << path;
  }
}

TEST_F(Writes, ThatFailAreNoHole) {
  for (const bool isMount : {false, true}) {
    client_->isFuseClient_ = isMount;
    Inode* const inode = Make(isMount ? "/mounted" : "/f");
    ASSERT_EQ(Write(inode, 0, "abc") | Flush(inode), 0);
    Inject(FileWriteMCProc, {.delayMillis = standin::Fault::Long, .status = ENOSPC});
    ASSERT_EQ(Write(inode, 3, "def") | client_->FlushBuffersNoWait(inode), 0);
    ASSERT_EQ(Write(inode, 6, "ghi"), 0);
    auto read = Aside([&] { return Read(inode, 0, 5); });
    EXPECT_TRUE(IsStuck(read));
    server().EndDelays();
    EXPECT_EQ(read.get(), "abc");
  }
}

TEST_F(Writes, AForgottenInodeLeavesNoOldBytesBehind) {
  Inode* const forgotten = Make("/f");
  ASSERT_EQ(Write(forgotten, 0, "old"), 0);
  client_->itab_->Invalidate(forgotten->primaryFid(), true);
  ASSERT_EQ(Write(Open("/f"), 0, "new", true), 0);
  EXPECT_EQ(client_->Close(forgotten, true), 0);
  EXPECT_EQ(files_.Read("/f"), "new");
}

TEST_F(Writes, ASmallFileDoesntWaitForAllBuffersOfALargeOne) {
  constexpr int PoolWidth = 8, Buffers = 100;
  Inode *const large = Make("/large"), *const small = Make("/small");
  Inject(FileWriteMCProc, {.times = PoolWidth, .delayMillis = Fault::Long});
  // Each of these writes begins a new buffer, for it doesn't adjoin the last one.
  for (int i = 0; i < Buffers; i++) ASSERT_EQ(Write(large, i * 2 * BlockSize, "x"), 0);
  ASSERT_TRUE(server().WaitForDelayed(PoolWidth));
  ASSERT_EQ(Write(small, 0, "x") | client_->FlushBuffersNoWait(small), 0);
  server().EndDelays();
  EXPECT_EQ(Flush(small) | Flush(large), 0);

  const std::vector<WriteFileRequest> requests = TakeRequests();
  const auto place = std::find_if(requests.begin(), requests.end(), [&](const auto& request) {
    return Fid(request.fid()) == small->primaryFid();
  });
  EXPECT_LT(place - requests.begin(), Buffers / 2);
}

// A reader of a growing file would find zeros in place of the buffers that were overtaken.
TEST_F(Writes, AFilesBuffersDontOvertakeItsEarlierOnes) {
  constexpr int PoolWidth = 8, Early = 16, Late = 8;
  Inode *const large = Make("/large"), *const growing = Make("/growing");
  const auto write = [&](Inode* inode, int first, int last) {
    for (int i = first; i <= last; i++) ASSERT_EQ(Write(inode, 2 * i, "x"), 0);
  };
  // The server holds all threads of the pool: before the early buffers of both files, and then
  // before the late ones of `growing`. Each write but the last hands a buffer over.
  Inject(FileWriteMCProc, {.times = PoolWidth, .delayMillis = Fault::Long});
  write(large, 0, 100);
  ASSERT_TRUE(server().WaitForDelayed(PoolWidth));
  write(growing, 0, Early + Late);
  Inject(FileWriteMCProc, {.times = 2 * Early - PoolWidth});
  Inject(FileWriteMCProc, {.times = PoolWidth, .delayMillis = Fault::Long});
  server().EndDelays();
  ASSERT_TRUE(server().WaitForDelayed(PoolWidth));
  TakeRequests();
  write(growing, Early + Late + 1, Early + Late + 4);
  server().EndDelays();
  EXPECT_EQ(Flush(growing) | Flush(large), 0);

  const std::vector<WriteFileRequest> requests = TakeRequests();
  const auto next = std::find_if(requests.begin(), requests.end(), [&](const auto& request) {
    return Fid(request.fid()) == growing->primaryFid();
  });
  ASSERT_NE(next, requests.end());
  EXPECT_LT(next->offset(), 2 * (Early + Late));
}

TEST_F(Writes, AnInlineWriteSendsTheOpenBufferFirst) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  ASSERT_EQ(Write(inode, 2, "b", true), 0);
  EXPECT_EQ(files_.Read("/f"), std::string("a\0b", 3));
}

TEST_F(Writes, FlushesAndReadsWaitForTheirBytesOnly) {
  Inode* const inode = Make("/f");
  WriteHeld(inode, 100, "held");
  const auto barrier = [&](uint64_t first, uint64_t last) {
    return Aside(
        [=, this] { inode->CheckIfReadOverlapsWrite(client_.get(), first, last, nullptr); });
  };
  // Writes next to the held bytes don't wait for these.
  ASSERT_EQ(Write(inode, 104, "b"), 0);
  barrier(104, 200).get();
  ASSERT_EQ(Write(inode, 99, "a"), 0);
  ASSERT_EQ(Flush(inode, 98), 0);
  EXPECT_EQ(Sent(), 2);
  ASSERT_EQ(Flush(inode, 99), 0);
  EXPECT_EQ(files_.Read("/f", 99), std::string("a\0\0\0\0b", 6));
  EXPECT_EQ(inode->MaxBufPosition(nullptr), 104u);

  auto flush = Aside([&] { return Flush(inode, 100); });
  auto first = barrier(0, 100), last = barrier(103, 200);
  EXPECT_TRUE(IsStuck(flush) && IsStuck(first) && IsStuck(last));
  server().EndDelays();
  EXPECT_EQ(flush.get(), 0);
  bool present = true;
  EXPECT_EQ(inode->MaxBufPosition(&present), 0u);
  EXPECT_FALSE(present);
}

TEST_F(Writes, LaterWritesDontHoldUpAFlush) {
  Inode* const inode = Make("/f");
  Inject(FileWriteMCProc, {.times = 2, .delayMillis = Fault::Long});
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  auto flush = Aside([&] { return Flush(inode); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  ASSERT_EQ(Write(inode, 0, "b"), 0);
  client_->FlushBuffersNoWait(inode);
  server().EndDelays();
  EXPECT_EQ(flush.wait_for(60s), std::future_status::ready);
  ASSERT_TRUE(server().WaitForCalls(Program, FileWriteMCProc, 2) && server().WaitForDelayed(1));
  EXPECT_EQ(files_.Read("/f"), "a");
  server().EndDelays();
}

TEST_F(Writes, ABarrierTellsTheVersionFromBeforeItsWait) {
  Inode* const inode = Make("/f");
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long});
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  uint64_t version = 0;
  auto barrier = Aside([&] { inode->CheckIfReadOverlapsWrite(client_.get(), 0, 9, &version); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  ASSERT_EQ(Write(inode, 5, "b"), 0);
  server().EndDelays();
  barrier.get();
  EXPECT_EQ(version + 1, inode->changes().version);
}

TEST_F(Writes, AGapBelowAnUnsentWriteReadsAsZeros) {
  Inode* const inode = Make("/f", {.chunkSize = 128 * K});
  ASSERT_EQ(Write(inode, 1024 * K, "a"), 0);
  for (const uint64_t offset : {0 * K, 60 * K, 512 * K}) {
    EXPECT_TRUE(Read(inode, offset, 10 * K) == std::string(10 * K, 0)) << offset;
  }
  char page[100];
  const iovec iov = {page, sizeof page};
  const FidMsg root = files_.FidOf("/");
  bool eof;
  uint64_t local;
  EXPECT_EQ(client_->ReadRPC(nullptr, 0, 100, 0, 1, &iov, &eof, nullptr, &local, &root, "f"), 100);
  EXPECT_EQ(Sent(), 0);
}

TEST_F(Writes, AReadByNameSeesTheBufferThatOvertakesItsReply) {
  for (const bool closed : {false, true}) {
    const std::string name = closed ? "closed" : "open";
    Inode* const inode = Make("/" + name);
    WriteHeld(inode, 0, "new");
    if (closed) client_->Close(inode, false);
    const auto isWritten = [&] { return closed ? !inode->valid() : !inode->HasUnwrittenBuffers(); };
    Inject(FileReadMCProc, {.delayMillis = 1, .forge = [&](standin::Frame&) {
                              server().EndDelays();
                              EXPECT_TRUE(Eventually(isWritten));
                            }});
    char bytes[10] = {};
    const iovec iov = {bytes, 9};
    const FidMsg root = files_.FidOf("/");
    bool eof;
    uint64_t local;
    client_->ReadRPC(nullptr, 0, 9, 0, 1, &iov, &eof, nullptr, &local, &root, name.c_str());
    EXPECT_STREQ(bytes, "new") << name;
  }
}

TEST_F(Writes, AWriterWaitsBehindTooManyBuffers) {
  Inode* const inode = Make("/f");
  WriteHeld(inode, 0, "a");
  for (int i = 1; i < NumWBufToWaitBehind; i++) ASSERT_EQ(Write(inode, 0, "b"), 0);
  auto oneMore = Aside([&] { return Write(inode, 0, "c"); });
  EXPECT_TRUE(IsStuck(oneMore));
  server().EndDelays();
  EXPECT_EQ(oneMore.get() | Flush(inode), 0);
  EXPECT_EQ(files_.Read("/f"), "c");
}

TEST_F(Writes, AWriterWaitsBehindAFullPool) {
  Inode* const inode = Make("/f");
  std::latch go(1);
  const auto wait = [](JNIEnv*, void* latch, int) { static_cast<std::latch*>(latch)->wait(); };
  std::vector<AsyncReqBuffer*> items(WriteQueue::SoftLimit + WriteQueue::MaxThreads);
  for (AsyncReqBuffer*& item : items) {
    item = g_WriteQueue.ScheduleAsyncRequest(wait, &go, WriteQueue::Files);
  }
  auto write = Aside([&] { return Write(inode, 0, "a") | Write(inode, 2, "b"); });
  EXPECT_TRUE(IsStuck(write));
  go.count_down();
  EXPECT_EQ(write.get(), 0);
  for (AsyncReqBuffer* item : items) {
    item->WaitOnCompletion();
    item->Free(nullptr);
  }
}

TEST(WritesToTwoServers, GoOnWhileOneHangs) {
  WriteRig rig({.servers = 2});
  rig.cluster_.AddVolume({.name = "v", .mountDir = "/v"}, {1});
  std::vector<Inode*> files;
  for (int i = 0; i < 30; i++) files.push_back(rig.Make("/v/" + std::to_string(i)));
  Inode* const well = rig.Make("/f");
  rig.cluster_.server(1).Inject(FileServerProgramId, FileWriteMCProc,
                                {.times = 1000, .delayMillis = Fault::Long});
  for (Inode* file : files) {
    EXPECT_EQ(rig.Write(file, 0, "a"), 0);
    EXPECT_EQ(rig.client_->FlushBuffersNoWait(file), 0);
  }
  ASSERT_TRUE(rig.cluster_.server(1).WaitForDelayed(8));
  auto write = Aside([&] { return rig.Write(well, 0, "b") | rig.Flush(well); });
  EXPECT_TRUE(IsStuck(write));
  rig.clock().Advance(WorkerPool::OverdueMillis);
  EXPECT_EQ(write.wait_for(60s), std::future_status::ready);

  rig.cluster_.server(1).Heal();
  rig.cluster_.server(1).EndDelays();
  EXPECT_EQ(write.get(), 0);
}

TEST(WritesToTwoServers, GoOnBesideAContainerThatHasLostItsMaster) {
  WriteRig rig({.servers = 2});
  standin::Node &rada = rig.cluster_.rada(), &server = rig.cluster_.server(1);
  const int lost = rig.cluster_.AddVolume({.name = "v", .mountDir = "/v"}, {1, 0});
  rig.cluster_.AddVolume({.name = "w", .mountDir = "/w"}, {1});
  std::vector<Inode*> files;
  for (int i = 0; i < 30; i++) files.push_back(rig.Make("/v/" + std::to_string(i)));
  Inode* const well = rig.Make("/w/f");
  server.Inject(FileServerProgramId, FileWriteMCProc, {.times = 1000, .delayMillis = Fault::Long});
  for (Inode* file : files) {
    EXPECT_EQ(rig.Write(file, 0, "a") | rig.client_->FlushBuffersNoWait(file), 0);
  }
  ASSERT_TRUE(server.WaitForDelayed(8));
  const auto hide = [lost](rada::ContainerInfo* info) {
    if (info->containerid() == lost) info->clear_mserver();
  };
  using Lookup = rada::ContainerLookupResponse;
  using Report = rada::ContainerOnFileServerFailResponse;
  rada.Inject(RadaProgramId, rada::ContainerLookupProc,
              {.times = INT_MAX, .forge = standin::Change<Lookup>([=](Lookup* r) {
                                   hide(r->mutable_containers(0));
                                 })});
  rada.Inject(RadaProgramId, rada::ContainerOnFileServerFailProc,
              {.times = INT_MAX,
               .forge = standin::Change<Report>([=](Report* r) { hide(r->mutable_container()); })});
  rig.cluster_.KillServer(1);
  server.Heal();
  server.EndDelays();
  rig.cluster_.ReviveServer(1);
  // Each thread of the pool has asked the restarted server, and waits for another one.
  const int asked = rada.Calls(RadaProgramId, rada::ContainerLookupProc);
  ASSERT_TRUE(rada.WaitForCalls(RadaProgramId, rada::ContainerLookupProc, asked + 20));
  auto write = Aside([&] { return rig.Write(well, 0, "b") | rig.Flush(well); });
  EXPECT_EQ(write.wait_for(10s), std::future_status::ready);
  rada.Heal();
  EXPECT_EQ(write.get(), 0);
  for (Inode* file : files) EXPECT_EQ(rig.Flush(file), 0);
}

TEST(WritesToTwoServers, OnlyWritersOfTheHungOneWaitForRoom) {
  WriteRig rig({.servers = 2});
  rig.cluster_.AddVolume({.name = "v", .mountDir = "/v"}, {1});
  Inode* const well = rig.Make("/f");
  rig.cluster_.server(1).Inject(FileServerProgramId, FileWriteMCProc,
                                {.times = 10'000, .delayMillis = Fault::Long});
  // The files have more buffers than two queues take. While a buffer moves from the common queue to
  // that of the slow server, it counts for neither.
  constexpr int Files = 40, WritesOfEach = 100;
  std::vector<Inode*> files;
  for (int i = 0; i < Files; i++) files.push_back(rig.Make("/v/" + std::to_string(i)));
  // The bytes don't adjoin, so each gets a buffer of its own.
  auto writer = Aside([&] {
    int err = 0;
    for (int i = 0; i < Files * WritesOfEach; i++) {
      err |= rig.Write(files[i / WritesOfEach], 2 * (i % WritesOfEach), "a");
    }
    return err;
  });
  const auto isFull = [](ServerName server) {
    return g_WriteQueue.IsFull(WriteQueue::Files, server);
  };
  ASSERT_TRUE(Eventually([&] { return isFull(NoServer); }));
  rig.clock().Advance(WorkerPool::OverdueMillis);
  EXPECT_EQ(rig.Write(well, 0, "b") | rig.Write(well, 2, "c") | rig.Flush(well), 0);
  const ServerName hung = rig.client_->cidCache_.ServerOf(files[0]->primaryFid().cid(), true);
  ASSERT_TRUE(Eventually([&] { return isFull(hung) && !isFull(NoServer); }));
  auto flush = Aside([&] { return rig.client_->FlushBuffersNoWait(files[0]); });
  EXPECT_TRUE(IsStuck(writer) && IsStuck(flush));

  rig.cluster_.server(1).Heal();
  rig.cluster_.server(1).EndDelays();
  EXPECT_EQ(writer.get() | flush.get(), 0);
}

TEST_F(Writes, AllWorkersMayFlushAtOnce) {
  struct Job {
    WriteRig* test;
    Inode* inode;
    AsyncReqBuffer* item = nullptr;
  };
  std::vector<Job> jobs;
  for (int i = 0; i < 32; i++) jobs.push_back({this, Make("/" + std::to_string(i))});
  for (Job& job : jobs) {
    const auto work = [](JNIEnv*, void* arg, int) {
      const Job& mine = *static_cast<Job*>(arg);
      EXPECT_EQ(mine.test->Write(mine.inode, 0, "a") | mine.test->Flush(mine.inode), 0);
    };
    job.item = g_WriteQueue.ScheduleAsyncRequest(work, &job, WriteQueue::Files);
  }
  for (Job& job : jobs) {
    job.item->WaitOnCompletion();
    job.item->Free(nullptr);
  }
  EXPECT_EQ(Sent(), 32);
}

}  // namespace
}  // namespace vorl::fs
