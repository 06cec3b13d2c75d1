// Reads of files: which bytes the caller gets, which requests the servers get, and what the client
// does after a failure or a forged reply.

#include <sys/shm.h>

#include <algorithm>
#include <functional>
#include <future>

#include "fs/client/fileclient/cc/data/read_testing.h"
#include "fs/client/fileclient/cc/data/same_host.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/rpc/little_memory_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using standin::Frame;

TEST_F(Reads, GiveTheFilesBytesEveryWay) {
  // Chunks 2 and 4 are holes. Chunk 4 was made by a truncation.
  constexpr uint64_t Size = 4 * Chunk + 10000;
  const struct {
    const char* what;
    uint64_t offset, length;
    Ranges requests;
  } cases[] = {
      {"across the end of the primary part", 65500, 100, {{65500, 36}, {65536, 64}}},
      {"across a chunk's end", Chunk - 20001, 50000, {{Chunk - 20001, 20001}, {0, 29999}}},
      {"within a page", 8195, 7, {{8195, 7}}},
      {"in a hole", 2 * Chunk + 5, 9000, {}},
      {"through a hole", 2 * Chunk - 3, Chunk + 10, {{Chunk - 3, 3}, {0, 7}}},
      {"a hole at the tail", 4 * Chunk - 1, 90000, {{Chunk - 1, 1}}},
      {"at the end", Size, 10, {}},
      {"beyond the end", Size + 1, 10, {}},
      {"all", 0, Size, {{0, 64 * K}, {64 * K, 64 * K}, {0, Chunk}, {0, Chunk}}},
  };
  const struct {
    const char* what;
    bool localIO, inPayload, local;
    standin::FileOptions file;
  } ways[] = {
      {"remote", false, false, false, {}},
      {"same host", true, false, true, {}},
      {"same host, in the payload", true, true, true, {}},
      {"encrypted", false, false, false, {.wireSecurity = true}},
      {"lzf", true, false, false, {.compressor = FCT_LZF}},
      {"zlib", true, false, false, {.compressor = FCT_ZLIB}},
      {"lz4, encrypted", true, false, false, {.compressor = FCT_LZ4, .wireSecurity = true}},
  };
  const int freePages = shmem.GetNumAvailPages();
  for (const auto& way : ways) {
    configuredLocalIO = way.localIO;
    cluster_.fileService().AnswerReadsInPayload(way.inPayload);
    const std::string path = std::string("/") + way.what;
    Make(path, Bytes(2 * Chunk), way.file);
    files().Write(path, 3 * Chunk, Bytes(30000));
    files().Truncate(path, Size);
    Inode* inode = Open(path);
    for (const auto& c : cases) {
      SCOPED_TRACE(path + ": " + c.what);
      const std::string expected = files().Read(path, c.offset, c.length);
      const Result result = Read(inode, c.offset, c.length);
      EXPECT_EQ(result.count, std::ssize(expected));
      EXPECT_TRUE(result.bytes == expected);
      EXPECT_EQ(result.eof, expected.size() < c.length);
      EXPECT_EQ(TakeRanges(), c.requests);
      uint64_t asked = 0;
      for (const Range& range : c.requests) asked += range.second;
      EXPECT_EQ(result.local, way.local ? asked : 0);
    }
    // The last page is compressed, too, though the file ends in it. Only a mount asks for all of
    // it.
    for (const uint64_t chunkSize : {Chunk, uint64_t{0}}) {
      standin::FileOptions options = way.file;
      options.chunkSize = chunkSize;
      inode = Make(path + std::to_string(chunkSize), Bytes(Chunk + 5000), options);
      for (const bool isMount : {false, true}) {
        client_->isFuseClient_ = isMount;
        EXPECT_TRUE(Read(inode, 0, 2 * Chunk).bytes == Bytes(Chunk + 5000)) << path;
        EXPECT_EQ(TakeRanges().size(), chunkSize ? 3u : 1u);
      }
      client_->isFuseClient_ = false;
    }
  }
  EXPECT_EQ(shmem.GetNumAvailPages(), freePages);
}

TEST_F(Reads, RefuseWhatTheyCannotHold) {
  Inode* inode = Make("/f", Bytes(20000));
  EXPECT_EQ(ReadInto({100, 8092}, inode, 100, 8093).count, -EINVAL);
  EXPECT_EQ(ReadInto({100, 9000}, inode, 99, 9000).count, -EINVAL);
  EXPECT_EQ(ReadInto({0, 20000}, inode, UINT64_MAX - 5, 10).count, -EINVAL);
  EXPECT_EQ(Read(Make("/odd", "x", {.chunkSize = 100000}), 0, 1).count, -EINVAL);
  EXPECT_TRUE(TakeRanges().empty());
}

TEST_F(Reads, FindZerosBelowAnUnsentWrite) {
  for (const bool byName : {false, true}) {
    const std::string name = byName ? "by name" : "open";
    Inode* inode = Make("/" + name, "abc");
    char byte = 'x';
    iovec iov = {&byte, 1};
    ASSERT_EQ(client_->WriteBuffered(inode, 8 * Chunk, 1, 1, &iov), 1);
    // The server has only three bytes in the primary part, and knows no chunks.
    const FidMsg root = files().FidOf("/");
    const Result result =
        ReadInto({1, 3 * Chunk}, byName ? nullptr : inode, 1, 3 * Chunk, &root, name.c_str());
    EXPECT_TRUE(result.bytes == "bc" + std::string(3 * Chunk - 2, 0)) << name;
    EXPECT_FALSE(result.eof);
    EXPECT_EQ(files().Stat("/" + name).size(), 3u);
    if (!byName) continue;
    EXPECT_EQ(ReadInto({8 * Chunk, 9}, nullptr, 8 * Chunk, 9, &root, name.c_str()).bytes, "x");
    ASSERT_EQ(client_->WriteBuffered(inode, 1, 1, 1, &iov), 1);
    EXPECT_EQ(ReadInto({0, 3}, nullptr, 0, 3, &root, name.c_str()).bytes, "axc");
  }
}

TEST_F(Reads, TakeNoUnsentBytesForAHole) {
  Inode* inode = Make("/f", "abc");
  char bytes[] = "def";
  const iovec iov = {bytes, 3};
  ASSERT_EQ(client_->WriteBuffered(inode, 3, 3, 1, &iov), 3);
  EXPECT_EQ(Read(inode, 0, 10).bytes, "abcdef");
}

TEST_F(Reads, FindZerosBelowAWriteThatOvertakesTheirReply) {
  Inode* inode = Make("/f", "");
  char byte = 'x';
  const iovec iov = {&byte, 1};
  ASSERT_EQ(client_->WriteBuffered(inode, 100, 1, 1, &iov), 1);
  const auto flush = [&](Frame&) { inode->FlushBuffers(client_.get(), 0, true); };
  server().Inject(Program, FileReadMCProc, {.delayMillis = 1, .forge = flush});
  EXPECT_EQ(Read(inode, 0, 10).bytes, std::string(10, 0));
}

TEST_F(Reads, TakeNoFailureForTheEnd) {
  Inode* inode = Make("/f", "abc");
  files().Truncate("/f", 2 * Chunk);
  client_->isFuseClient_ = true;
  clock().Advance(3000);
  for (const int procedure : {GetFidMapProc, GetattrProc}) {
    server().Inject(Program, procedure, {.status = EACCES});
    EXPECT_EQ(Read(inode, Chunk, 100).count, -EACCES) << procedure;
  }
}

TEST_F(Reads, GoUnderTheCallersNameOrNotAtAll) {
  Inode* inode = Make("/f", "abc");
  const ThreadIdentity known(TestUser(100));
  EXPECT_EQ(Read(inode, 0, 3).bytes, "abc");
  const ReadFileRequest request = TakeRequests().at(0);
  EXPECT_EQ(request.creds().uid(), 100u);
  EXPECT_TRUE(request.checkpermsforowner());

  auto withoutGroups = std::make_shared<currentUserInfo>();
  withoutGroups->userID = 987'654;
  const ThreadIdentity unknown(withoutGroups);
  EXPECT_EQ(Read(inode, 0, 3).count, -EINVAL);
  EXPECT_TRUE(TakeRequests().empty());
}

TEST_F(Reads, ShareNoPagesWithAServerThatMayBeElsewhere) {
  Inode* inode = Make("/f", "abc");
  EXPECT_EQ(Read(inode, 0, 3).local, 3u);
  int serverId, err;
  RpcBinding* binding = client_->cidCache_.GetBinding(1, false, &serverId, &err);
  binding->flags_ ^= RpcBinding::AdvertiseExternalIps;
  EXPECT_FALSE(SharesPagesWith(*binding));
  binding->flags_ ^= RpcBinding::AdvertiseExternalIps;
  binding->peerLocal_ = false;
  EXPECT_EQ(Read(inode, 0, 3).local, 0u);
  binding->peerLocal_ = true;
}

TEST_F(Reads, EndWhereTheFileDidWhenItWasOpened) {
  const std::string bytes = Bytes(Chunk + 5000);
  for (const uint64_t size : {uint64_t{0}, uint64_t{5000}, Chunk + 1000}) {
    const std::string path = "/" + std::to_string(size);
    Inode* inode = Make(path, bytes.substr(0, size));
    files().Write(path, 0, bytes);
    const Result result = Read(inode, 0, bytes.size());
    EXPECT_TRUE(result.bytes == bytes.substr(0, size) && result.eof) << size;
    uint64_t asked = 0;
    for (const Range& range : TakeRanges()) asked += range.second;
    EXPECT_EQ(asked, size);
    EXPECT_EQ(Open(path), inode);
    EXPECT_TRUE(Read(inode, 0, bytes.size()).bytes == bytes) << size;
    TakeRanges();
  }
}

TEST_F(Reads, OfAMountGoBeyondTheCachedSize) {
  Inode* inode = Make("/f", "abc");
  files().Truncate("/f", 2 * Chunk + 50);
  EXPECT_EQ(Read(inode, 2 * Chunk, 100).count, 0);
  client_->isFuseClient_ = true;
  clock().Advance(3000);
  EXPECT_EQ(Read(inode, 2 * Chunk, 100).bytes, std::string(50, 0));
}

TEST_F(Reads, NameTheCallersPoolPagesOnlyWhereTheServerWouldWrite) {
  const std::string bytes = Bytes(20000);
  Inode* inode = Make("/f", bytes);
  iovec pages[2];
  ASSERT_TRUE(shmem.AllocIov(pages, 2));
  for (const auto& [start, next] : {std::pair{100, 0}, {0, 0}, {100, 100}}) {
    Vectors to(100, 9000);
    to.iov[0].iov_base = static_cast<char*>(pages[0].iov_base) + start;
    to.iov[1].iov_base = static_cast<char*>(pages[1].iov_base) + next;
    EXPECT_TRUE(ReadInto(to, inode, 100, 9000).bytes == bytes.substr(100, 9000));
    const ReadFileRequest request = TakeRequests().at(0);
    ASSERT_EQ(request.shmindex_size(), 2);
    EXPECT_EQ(request.shmindex(1) == shmem.GetPageIndex(pages[1].iov_base),
              start == 100 && next == 0);
  }
  shmem.FreeIov(pages, 2);
}

TEST_F(Reads, GoTheRemoteWayWhenThePoolIsShort) {
  Inode* inode = Make("/f", Bytes(20000));
  std::vector<iovec> taken(shmem.GetNumAvailPages() - 2);
  ASSERT_TRUE(shmem.AllocIov(taken.data(), taken.size()));
  EXPECT_EQ(Read(inode, 0, 16384).local, 16384u);
  const Result result = Read(inode, 0, 20000);
  EXPECT_EQ(result.local, 0u);
  EXPECT_TRUE(result.bytes == Bytes(20000));
  shmem.FreeIov(taken.data(), taken.size());
}

TEST_F(Reads, LeaveForGoodThePagesOfAnAttemptWithoutAReply) {
  const std::string bytes = Bytes(20000);
  Inode* inode = Make("/f", bytes);
  const int freePages = shmem.GetNumAvailPages();
  Vectors pooled(0, 100);
  pooled.iov[0].iov_base = shmem.AllocPage();
  Vectors own(0, 20000);
  for (const auto& [to, length] : {std::pair{&own, 20000}, {&pooled, 100}}) {
    server().Inject(Program, FileReadMCProc, {.drop = true});
    EXPECT_TRUE(ReadInto(*to, inode, 0, length).bytes == bytes.substr(0, length));
    const auto requests = TakeRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_TRUE(requests[1].isremote() && !requests[1].has_shmsegid());
    EXPECT_EQ(requests[1].shmindex_size(), 0);

    EXPECT_EQ(ReadInto(*to, inode, 0, length).local, uint64_t(length));
    const auto later = TakeRequests().at(0).shmindex();
    for (const int index : requests[0].shmindex()) {
      EXPECT_EQ(std::count(later.begin(), later.end(), index), 0);
    }
  }
  shmem.FreePage(pooled.iov[0].iov_base);
  EXPECT_EQ(shmem.GetNumAvailPages(), freePages - 4);
}

TEST_F(Reads, KeepThePagesOfARequestThatNeverLeft) {
  Inode* inode = Make("/f", "abc");
  const int freePages = shmem.GetNumAvailPages();
  int serverId, err;
  RpcBinding* const binding = client_->cidCache_.GetBinding(1, false, &serverId, &err);
  server().Stop();
  RpcThr::CloseBinding(binding);
  EXPECT_LT(Read(inode, 0, 3).count, 0);
  EXPECT_EQ(shmem.GetNumAvailPages(), freePages);
  server().Start();
}

TEST_F(Reads, NobodySeesWhatAServerWritesLate) {
  Inode* inode = Make("/f", "early");
  std::promise<void> answered;
  const auto tell = [&](Frame&) { answered.set_value(); };
  server().Inject(Program, FileReadMCProc, {.delayMillis = Fault::Long, .forge = tell});
  auto read = std::async(std::launch::async, [&] { return Read(inode, 0, 5); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  int serverId, err;
  RpcThr::CloseBinding(client_->cidCache_.GetBinding(1, false, &serverId, &err));
  EXPECT_EQ(read.get().bytes, "early");

  std::vector<iovec> others(shmem.GetNumAvailPages());
  ASSERT_TRUE(shmem.AllocIov(others.data(), others.size()));
  for (const iovec& page : others) *static_cast<char*>(page.iov_base) = '?';
  files().Write("/f", 0, "later");
  server().EndDelays();
  answered.get_future().wait();
  EXPECT_EQ(shmem.GetShmBase()[TakeRequests().at(0).shmindex(0) * BlockSize], 'l');
  for (const iovec& page : others) EXPECT_EQ(*static_cast<char*>(page.iov_base), '?');
  shmem.FreeIov(others.data(), others.size());
}

TEST_F(Reads, LeaveAHungServerAndThePagesThatItStillHas) {
  Inode* inode = Make("/f", "early");
  Vectors to(0, 5);
  to.iov[0].iov_base = shmem.AllocPage();
  std::promise<void> answered;
  const auto tell = [&](Frame&) { answered.set_value(); };
  server().Inject(Program, FileReadMCProc, {.delayMillis = Fault::Long, .forge = tell});
  client_->cidCache_.setHardMount(true);
  RpcBinding::timeoutSeconds_ = 1;
  auto read = std::async(std::launch::async, [&] { return ReadInto(to, inode, 0, 5); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  while (read.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready) {
    clock().Advance(100);
  }
  RpcBinding::timeoutSeconds_ = RpcBinding::MaxTimeout;
  EXPECT_EQ(read.get().bytes, "early");

  files().Write("/f", 0, "later");
  server().EndDelays();
  answered.get_future().wait();
  char* const asTheServer = static_cast<char*>(shmat(shmem.GetShmid(), nullptr, 0));
  EXPECT_EQ(asTheServer[TakeRequests().at(0).shmindex(0) * BlockSize], 'l');
  EXPECT_EQ(to.First(5), "early");
  shmdt(asTheServer);
  shmem.FreePage(to.iov[0].iov_base);
}

TEST_F(Reads, TakeACiphertextOfNoBytesForTheEnd) {
  Inode* inode = Make("/f", "abc", {.wireSecurity = true});
  files().Truncate("/f", 0);
  configuredLocalIO = false;
  const auto seal = [](Frame& frame) {
    frame.bulk = std::string(32, 'c');
    standin::Change<ReadFileResponse>([](ReadFileResponse* reply) {
      reply->mutable_datakey()->set_key(std::string(32, 'k'));
      reply->set_encryptedlength(32);
    })(frame);
  };
  server().Inject(Program, FileReadMCProc, {.times = 2, .forge = seal});
  EXPECT_EQ(Read(inode, 0, 3).count, 0);
}

TEST_F(Reads, EndWithTheLastAttemptsCode) {
  const struct {
    const char* what;
    Fault fault;
    int64_t result;
    size_t requests;
  } cases[] = {
      {"a stale fid, once", {.status = ESTALE}, 10, 2},
      {"a stale fid", {.times = 9, .status = ESTALE}, -ESTALE, 3},
      {"a busy server, twice", {.times = 2, .status = 119}, 10, 3},
      {"a busy server", {.times = 9, .status = 119}, -119, 3},
      {"no right", {.status = EACCES}, -EACCES, 1},
      {"no right, and a payload",
       {.status = EACCES, .forge = [](Frame& frame) { frame.bulk = "x"; }},
       -EACCES,
       1},
      {"a status that would pass for a count, and a payload",
       {.forge = standin::Change<ReadFileResponse>([](auto* reply) { reply->set_status(-7); })},
       -EPROTO,
       1},
  };
  Inode* inode = Make("/f", Bytes(Chunk));
  cluster_.fileService().AnswerReadsInPayload(true);
  const int freePages = shmem.GetNumAvailPages();
  for (const auto& c : cases) {
    server().Inject(Program, FileReadMCProc, c.fault);
    EXPECT_EQ(Read(inode, 70000, 10).count, c.result) << c.what;
    EXPECT_EQ(TakeRanges().size(), c.requests) << c.what;
    server().Heal();
  }
  EXPECT_EQ(shmem.GetNumAvailPages(), freePages);
}

TEST_F(Reads, GoOverTheNetworkIfTheServerHasNeverUsedThePagePool) {
  const auto damage = standin::Change<ReadFileResponse>([](ReadFileResponse* reply) {
    reply->mutable_blockinfo(0)->set_crc(reply->blockinfo(0).crc() ^ 1);
  });
  const struct {
    const char* what;
    Fault fault;
    std::string ways;  // of two reads: "p" through the page pool, "n" over the network
  } cases[] = {
      {"it can't attach the pool", {.status = EINVAL}, "pnn"},
      {"it takes the pool for a removed segment", {.status = EIDRM}, "pnn"},
      {"it has written to another program's memory", {.forge = damage}, "pnn"},
      {"it is busy", {.status = 119}, "pnp"},
      {"the reader has no right", {.times = 2, .status = EACCES}, "pnp"},
      {"no such file", {.status = ENOENT}, "pp"},
  };
  Inode* inode = Make("/f", "abc");
  for (const auto& c : cases) {
    configuredLocalIO = true;
    poolHasServed = false;
    server().Inject(Program, FileReadMCProc, c.fault);
    Read(inode, 0, 3);
    EXPECT_EQ(Read(inode, 0, 3).bytes, "abc") << c.what;
    std::string ways;
    for (const ReadFileRequest& request : TakeRequests()) ways += request.isremote() ? 'n' : 'p';
    EXPECT_EQ(ways, c.ways) << c.what;
    EXPECT_EQ(poolHasServed, ways.ends_with('p')) << c.what;
  }
}

TEST_F(Reads, ShowThatThePagePoolServesOnlyByBytesInIt) {
  Inode* inode = Make("/f", "abc");
  poolHasServed = false;
  client_->isFuseClient_ = true;  // asks behind the file's end, too
  EXPECT_EQ(Read(inode, 3, 5).count, 0);
  EXPECT_FALSE(poolHasServed);
  for (const bool inPayload : {true, false}) {
    cluster_.fileService().AnswerReadsInPayload(inPayload);
    EXPECT_EQ(Read(inode, 0, 3).bytes, "abc");
    EXPECT_EQ(poolHasServed, !inPayload);
  }
}

TEST_F(Reads, TakeNoPageThatTheServerHasNotFilled) {
  // A page like this has the checksum of untouched memory.
  const std::string bytes(BlockSize, 'a');
  Inode* inode = Make("/f", bytes);
  const auto fillAnotherPage = standin::Change<ReadFileResponse>([](ReadFileResponse* reply) {
    reply->set_status(0);
    reply->set_count(BlockSize);
    reply->add_blockinfo()->set_length(BlockSize);
  });
  iovec free;
  ASSERT_TRUE(shmem.AllocIov(&free, 1));
  auto* const page = static_cast<uint32_t*>(free.iov_base);
  shmem.FreeIov(&free, 1);
  memset(page, 0, BlockSize);
  for (int i = 0; i < 2; ++i) {
    configuredLocalIO = true;
    poolHasServed = false;
    server().Inject(Program, FileReadMCProc, {.status = ENOENT, .forge = fillAnotherPage});
    EXPECT_TRUE(Read(inode, 0, bytes.size()).bytes == bytes);
    EXPECT_FALSE(poolHasServed || configuredLocalIO);
    EXPECT_NE(page[0], 0u);
    page[1] = page[0];  // as if that read had begun elsewhere in the page
  }
}

TEST_F(Reads, HaveAllTheirTriesOverTheNetwork) {
  Inode* inode = Make("/f", "abc");
  poolHasServed = false;
  server().Inject(Program, FileReadMCProc, {.status = EINVAL});
  server().Inject(Program, FileReadMCProc, {.times = 2, .status = 119});
  EXPECT_EQ(Read(inode, 0, 3).bytes, "abc");
  EXPECT_EQ(TakeRequests().size(), 4u);
}

TEST_F(Reads, EndWithoutMemoryForTheirReply) {
  Inode* inode = Make("/f", Bytes(20000), {.compressor = FCT_LZ4});
  FreeSparePages();
  {
    const LittleMemory little(BlockSize - 1);
    EXPECT_EQ(Read(inode, 0, 20000).count, -ENOMEM);
  }
  EXPECT_EQ(TakeRequests().size(), 1u);
  EXPECT_TRUE(Read(inode, 0, 20000).bytes == Bytes(20000));
}

TEST_F(Reads, NeedNotBeToldThatTheirBytesCameOverTheNetwork) {
  Inode* inode = Make("/f", "abc");
  configuredLocalIO = false;
  Forge<ReadFileResponse>(
      FileReadMCProc, [](ReadFileResponse* reply) { reply->clear_isremote(); }, 2);
  EXPECT_EQ(Read(inode, 1, 2).bytes, "bc");
}

TEST_F(Reads, FallBackOnTheOlderProcedure) {
  Inode* inode = Make("/f", Bytes(20000), {.compressor = FCT_LZ4});
  server().Inject(Program, FileReadMCProc, {.refuse = 2});
  EXPECT_TRUE(Read(inode, 0, 20000).bytes == Bytes(20000));
  EXPECT_EQ(TakeRequests().at(0).maxcompressortype(), 3u);
  EXPECT_FALSE(TakeRequests(FileReadProc).at(0).has_maxcompressortype());
}

TEST_F(Reads, FindAChunkThatHasBeenReplaced) {
  SecondaryFid memo;
  memo_ = &memo;
  Inode* inode = Make("/f", Bytes(2 * Chunk));
  EXPECT_EQ(Read(inode, Chunk, 3).count, 3);
  files().Truncate("/f", 0);
  files().Write("/f", Chunk, "new");
  EXPECT_EQ(Read(inode, Chunk, 3).bytes, "new");
  EXPECT_EQ(memo.cinum, files().FidAt("/f", Chunk).cinum());

  // Replace the chunk again, each time just after the client has asked for its fid.
  const auto replace = [&] {
    files().Truncate("/f", 0);
    files().Write("/f", Chunk, "newer");
  };
  replace();
  server().Inject(Program, GetFidMapProc,
                  {.times = 5, .delayMillis = 1, .forge = [&](Frame&) { replace(); }});
  EXPECT_EQ(Read(inode, Chunk, 5).bytes, "newer");
}

TEST_F(Reads, BelieveNoForgedReply) {
  using Reply = ReadFileResponse;
  enum Way { Remote, SameHost, Compressed, Encrypted };
  const auto resize = [](Reply* r, std::string* bulk, int block, int by) {
    r->mutable_blockinfo(block)->set_length(r->blockinfo(block).length() + by);
    bulk->resize(bulk->size() + by);
  };
  // Replaces the bytes of block 1, the first page that the range covers as a whole, and makes its
  // checksum fit the new bytes.
  const auto replaceBlock1 = [](Reply* r, std::string* bulk, const std::string& bytes) {
    bulk->replace(r->blockinfo(0).length(), r->blockinfo(1).length(), bytes);
    r->mutable_blockinfo(1)->set_length(bytes.size());
    r->mutable_blockinfo(1)->set_crc(XorCrc32::ComputeAt(bytes.data(), 0, bytes.size()));
  };
  const struct {
    const char* what;
    Way way;
    std::function<void(Reply*, std::string* bulk)> forge;
    size_t requests = 2;
  } cases[] = {
      {"a bad checksum", Remote, [](Reply*, std::string* b) { b->back() ^= 1; }},
      {"a bad checksum in the pages", SameHost,
       [](Reply* r, auto) { r->mutable_blockinfo(0)->set_crc(r->blockinfo(0).crc() ^ 1); }},
      {"more than was asked for", Remote,
       [&](Reply* r, std::string* b) { r->set_count(r->count() + 4), resize(r, b, 2, 4); }},
      {"more than was asked for, in the pages", SameHost,
       [&](Reply* r, auto) {
         std::string none;
         r->set_count(r->count() + 4), resize(r, &none, 2, 4);
       }},
      {"a block too many", Remote, [](Reply* r, auto) { r->add_blockinfo(); }},
      {"a block too few", Remote,
       [](Reply* r, std::string* b) {
         b->resize(b->size() - r->blockinfo(2).length());
         r->mutable_blockinfo()->RemoveLast();
       }},
      {"a raw block that is long", Remote, [&](Reply* r, std::string* b) { resize(r, b, 2, 4); }},
      {"a raw block that is short", Remote,
       [&](Reply* r, std::string* b) { replaceBlock1(r, b, "abc"); }},
      {"too much payload", Remote, [](Reply*, std::string* b) { *b += 'x'; }},
      {"too little payload", Remote, [](Reply*, std::string* b) { b->pop_back(); }},
      {"no payload", Remote, [](Reply*, std::string* b) { b->clear(); }},
      {"in pages that weren't named", Remote,
       [](Reply* r, std::string* b) { r->set_isremote(false), b->clear(); }},
      {"in the pages, and a payload", SameHost, [](Reply*, std::string* b) { *b = "x"; }},
      {"in the pages, and a key", SameHost,
       [](Reply* r, auto) { r->mutable_datakey()->set_key(std::string(32, 'k')); }},
      {"a payload for no bytes", Remote,
       [](Reply* r, auto) { r->set_count(0), r->clear_blockinfo(); }},
      {"a compressed block of more than a page", Compressed,
       [&](Reply* r, std::string* b) { replaceBlock1(r, b, std::string(8193, 0)); }},
      {"the end of a page compressed", Compressed,
       [](Reply* r, std::string* b) {
         const std::string block = b->substr(r->blockinfo(0).length(), r->blockinfo(1).length());
         b->replace(0, r->blockinfo(0).length(), block);
         *r->mutable_blockinfo(0) = r->blockinfo(1);
         r->mutable_blockinfo(0)->set_crc(XorCrc32::ComputeAt(block.data(), 101, block.size()));
       }},
      {"a block that decompresses to one byte", Compressed,
       [&](Reply* r, std::string* b) { replaceBlock1(r, b, std::string("\0a", 2)); }},
      {"an unknown compressor", Compressed,
       [](Reply* r, auto) { r->mutable_blockinfo(1)->set_compressortype(257); }},
      {"a wrong encrypted length", Encrypted,
       [](Reply* r, auto) { r->set_encryptedlength(1 << 30); }},
      {"a longer ciphertext", Encrypted,
       [](Reply* r, std::string* b) { *b += 'x', r->set_encryptedlength(b->size()); }},
      {"a changed ciphertext", Encrypted, [](Reply*, std::string* b) { (*b)[99] ^= 1; }, 1},
      {"a short key", Encrypted, [](Reply* r, auto) { r->mutable_datakey()->set_key("k"); }, 1},
  };
  const std::string bytes = Bytes(30000);
  Inode* plain = Make("/plain", bytes);
  Inode* inodes[] = {plain, plain, Make("/lzf", bytes, {.compressor = FCT_LZF}),
                     Make("/secret", bytes, {.wireSecurity = true})};
  const int freePages = shmem.GetNumAvailPages();
  int serverId, err;
  ASSERT_TRUE(client_->cidCache_.GetBinding(1, false, &serverId, &err));
  clock().TakeSleeps();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    configuredLocalIO = c.way == SameHost;
    const auto forge = [&c](Frame& frame) {
      standin::Change<Reply>([&](Reply* reply) { c.forge(reply, &frame.bulk); })(frame);
    };
    server().Inject(Program, FileReadMCProc, {.times = 2, .forge = forge});
    EXPECT_EQ(Read(inodes[c.way], 101, 20000).count, -EIO);
    const auto requests = TakeRequests();
    ASSERT_EQ(requests.size(), c.requests);
    server().Heal();
    if (c.requests == 1) continue;
    EXPECT_TRUE(!requests[0].retryingoncrcfailure() && requests[1].retryingoncrcfailure());

    server().Inject(Program, FileReadMCProc, {.forge = forge});
    EXPECT_TRUE(Read(inodes[c.way], 101, 20000).bytes == bytes.substr(101, 20000));
    EXPECT_EQ(TakeRequests().size(), 2u);
    EXPECT_TRUE(client_->cidCache_.IsServerAlive(serverId));
  }
  EXPECT_TRUE(clock().TakeSleeps().empty());
  EXPECT_EQ(shmem.GetNumAvailPages(), freePages);
}

TEST_F(Reads, ByNameGoOnBeyondThePrimaryPart) {
  const std::string bytes = Bytes(Chunk + 100);
  const FidMsg file = files().MakeFile("/d/f", bytes, {.chunkSize = Chunk});
  const FidMsg dir = files().FidOf("/d");
  const auto isOpen = [&] {
    uint64_t size;
    return client_->itab_->FileSizeFromCache(file, &size) == 0;
  };
  for (const auto& [offset, length] : Ranges{{10, 100}, {60000, 2 * Chunk}, {70000, 100}}) {
    for (const char* name : {"f", static_cast<const char*>(nullptr)}) {
      Inode* made = nullptr;
      for (Inode** retInode : {static_cast<Inode**>(nullptr), &made}) {
        const Result result = ReadInto({offset, length}, nullptr, offset, length,
                                       name ? &dir : &file, name, retInode);
        EXPECT_TRUE(result.bytes == bytes.substr(offset, length)) << offset;
        EXPECT_EQ(isOpen(), retInode != nullptr) << offset;
        const ReadFileRequest first = TakeRequests().at(0);
        EXPECT_EQ(first.needrespattrs(), offset < 65536);
        EXPECT_TRUE(!first.needrespattrs() ||
                    (first.isremote() && offset + first.count() <= 65536));
      }
      ASSERT_NE(made, nullptr);
      EXPECT_EQ(made->primaryFid(), Fid(file));
      client_->itab_->Release(made);
    }
  }

  Inode* made = nullptr;
  server().Inject(Program, FileReadMCProc, {.status = ESTALE});
  server().Inject(Program, FileReadMCProc, {});
  server().Inject(Program, FileReadMCProc, {.status = EACCES});
  EXPECT_EQ(ReadInto({0, Chunk}, nullptr, 0, Chunk, &dir, "f", &made).count, -EACCES);
  EXPECT_FALSE(made || isOpen());
  EXPECT_EQ(ReadInto({Chunk, 1}, nullptr, Chunk, 1, &dir, "g", &made).count, -ENOENT);
}

TEST_F(Reads, ByNameDoNotEndAtAnOldSize) {
  files().MakeFile("/f", "short");
  const FidMsg root = files().FidOf("/");
  client_->itab_->CacheThisInode(files().FidOf("/f"), files().Stat("/f"));
  files().Write("/f", 0, Bytes(Chunk));
  EXPECT_TRUE(ReadInto({0, Chunk}, nullptr, 0, Chunk, &root, "f").bytes == Bytes(Chunk));
}

TEST_F(Reads, AdviseEachChunkThatHasBytes) {
  Make("/f", Bytes(Chunk + 1));
  files().Write("/f", 3 * Chunk, "abc");
  Inode* inode = Open("/f");
  const auto advised = [&](uint64_t offset, uint64_t length) {
    EXPECT_EQ(client_->AdviseFile(inode, ADVISE_FILE_DONTNEED, offset, length), 0);
    return TakeRanges<AdviseFileRequest>(AdviseFileProc);
  };
  server().Inject(Program, AdviseFileProc, {.status = 119});
  EXPECT_EQ(advised(0, 0), (Ranges{{0, 64 * K}, {64 * K, 64 * K}, {0, Chunk}, {0, 3}}));
  EXPECT_EQ(advised(Chunk + 5, 7), (Ranges{{5, 7}}));
  EXPECT_EQ(advised(3 * Chunk + 1, UINT64_MAX), (Ranges{{1, 2}}));
  EXPECT_EQ(advised(3 * Chunk + 3, 0), Ranges{});
  EXPECT_EQ(client_->AdviseFile(inode, 5, 0, 0), EINVAL);
}

}  // namespace
}  // namespace vorl::fs
