// What writes send to the servers, what becomes of a failure, and as which user they are sent.

#include <unistd.h>

#include <algorithm>
#include <map>

#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

using standin::Fault;

// Shows a request as "offset+count:" and its blocks. A raw block is shown by its length, with "!"
// if it couldn't be compressed, and a compressed one by "c". "*n" stands for n equal blocks.
std::string Shape(const WriteFileRequest& request) {
  std::vector<std::pair<std::string, int>> runs;
  for (const WriteRequestBlockInfo& block : request.blockinfo()) {
    std::string word = block.iscompressed() ? "c" : std::to_string(block.length());
    if (block.compressfailed()) word += "!";
    if (runs.empty() || runs.back().first != word) runs.emplace_back(word, 0);
    runs.back().second++;
  }
  std::string shape =
      std::to_string(request.offset()) + "+" + std::to_string(request.count()) + ":";
  for (const auto& [word, n] : runs) shape += " " + word + (n > 1 ? "*" + std::to_string(n) : "");
  return shape;
}

TEST_F(Writes, RequestsAsTheServerSeesThem) {
  using Calls = std::vector<std::pair<uint64_t, std::string>>;
  const auto inTurn = [](uint64_t offset, const std::string& bytes, size_t each) {
    Calls calls;
    for (size_t at = 0; at < bytes.size(); at += each) {
      calls.emplace_back(offset + at, bytes.substr(at, each));
    }
    return calls;
  };
  Calls mixed;
  for (uint64_t offset = 64 * K; offset < 184 * K; offset += 24 * K) {
    mixed.emplace_back(offset, std::string(16 * K, 0));
    mixed.emplace_back(offset + 16 * K, std::string(8 * K, 0));
  }
  constexpr uint64_t Chunk = 256 << 20;
  const struct {
    const char* what;
    Calls calls;
    std::vector<std::string> shapes;
    Setting<bool>* flipped = nullptr;
    bool flushInline = false;
  } cases[] = {
      {"a byte", {{101, "A"}}, {"101+1: 1"}},
      {"across a page", {{8190, Noise(100)}}, {"8190+100: 2 98"}},
      {"small writes gather", inTurn(0, Noise(9000), 100), {"0+9000: 8192 808"}},
      {"text at the start", {{0, Prose(64 * K)}}, {"0+65536: 8192*8"}},
      {"text behind it", {{64 * K, Prose(64 * K)}}, {"65536+65536: c*8"}},
      {"text at a chunk's start",
       {{Chunk - 16 * K, Prose(96 * K)}},
       {"0+81920: 8192*8 c*2", "268419072+16384: c*2"}},
      {"text off the pages", {{64 * K + 1, Prose(32 * K)}}, {"65537+32768: 8191 c*3 1"}},
      {"single pages", inTurn(64 * K, Prose(16 * K), 8 * K), {"65536+16384: 8192*2"}},
      {"one page that doesn't shrink",
       {{64 * K, Prose(120 * K) + Noise(8 * K)}},
       {"65536+131072: c*8 8192!*8"}},
      {"noise",
       inTurn(64 * K, Noise(192 * K), 64 * K),
       {"196608+65536: 8192!*8", "65536+131072: 8192!*16"}},
      {"zeros",
       inTurn(64 * K, std::string(576 * K, 0), 64 * K),
       {"589824+65536: c*8", "65536+524288: c*64"}},
      {"many pages with little in them",
       mixed,
       {"180224+8192: 8192", "65536+114688: c*2 8192 c*2 8192 c*2 8192 c*2 8192 c*2"}},
      {"many ranges",
       inTurn(64 * K, std::string(512 * K, 0), 8 * K),
       {"466944+122880: c*15", "65536+401408: c*49"},
       &flushUnaligned},
      {"out of the primary fid", {{65500, Noise(100)}}, {"65500+36: 36", "65536+64: 64"}},
      {"a gap", {{0, "a"}, {2, "b"}}, {"0+1: 1", "2+1: 1"}},
      {"the same bytes again", {{0, "aa"}, {1, "b"}}, {"0+2: 2", "1+1: 1"}},
      {"without gathering",
       inTurn(64 * K, Prose(16 * K), 8 * K),
       {"65536+8192: c", "73728+8192: c"},
       &aggregateWrites},
      {"without the prebuffer",
       {{0, Noise(8 * K)}, {8 * K, "a"}, {8 * K + 1, "b"}},
       {"0+8193: 8192 1", "8193+1: 1"},
       &flushUnaligned},
      {"inline",
       {{64 * K, Prose(8 * K)}, {72 * K, "a"}},
       {"65536+8192: c", "73728+1: 1"},
       {},
       true},
  };
  const int pages = shmem.GetNumAvailPages();
  for (const auto& c : cases) {
    for (const bool local : {true, false}) {
      SCOPED_TRACE(c.what);
      configuredLocalIO = local;
      const std::string path = std::string("/") + c.what + (local ? "" : ", remote");
      Inode* const inode = Make(path, {.compressor = FCT_LZ4});
      if (c.flipped) *c.flipped = !*c.flipped;
      for (const auto& [offset, bytes] : c.calls) {
        ASSERT_EQ(Write(inode, offset, bytes, c.flushInline, local ? 3001 : 1 << 20), 0);
      }
      if (c.flipped) *c.flipped = !*c.flipped;
      ASSERT_EQ(client_->Close(inode, true), 0);

      std::vector<std::string> shapes;
      for (const WriteFileRequest& request : TakeRequests()) {
        shapes.push_back(Shape(request));
        EXPECT_EQ(request.isremote(), !local);
        EXPECT_EQ(request.compressortype(), FCT_LZ4);
        EXPECT_TRUE(request.needrespattrs() && request.checkpermsforowner());
        if (request.offset() == 101) {
          EXPECT_EQ(request.blockinfo(0).crc(), 0x4100u);
        }
      }
      std::sort(shapes.begin(), shapes.end());
      EXPECT_EQ(shapes, c.shapes);
      const auto& [offset, bytes] = c.calls.back();
      EXPECT_TRUE(files_.Read(path, offset) == bytes);
    }
  }
  EXPECT_EQ(shmem.GetNumAvailPages(), pages);
}

TEST_F(Writes, ACallerMayChooseTheCompression) {
  Inode* const inode = Make("/f", {.chunkSize = 0});
  std::string text = Prose(16 * K);
  const iovec iov = {text.data(), text.size()};
  for (const bool compress : {true, false}) {
    EXPECT_EQ(client_->WriteBuffered(
                  inode, 1 << 30, text.size(), 1, &iov,
                  {.compression = WriteCompression{compress, FCT_ZLIB, true}, .flushInline = true}),
              16384);
    const WriteFileRequest request = TakeRequests().at(0);
    EXPECT_EQ(Shape(request), compress ? "1073741824+16384: c*2" : "1073741824+16384: 8192!*2");
    EXPECT_EQ(request.compressortype(), FCT_ZLIB);
    EXPECT_EQ(Fid(request.fid()), inode->primaryFid());
  }
  EXPECT_EQ(files_.Read("/f", 1 << 30), text);
}

TEST_F(Writes, OnlyPagesOfThePoolAreNamed) {
  Inode* const inode = Make("/f");
  const std::string bytes = Noise(24 * K);
  const auto piecesInPool = [&](bool flushInline) {
    EXPECT_EQ(Write(inode, 0, bytes, flushInline, 12 * K), 0);
    EXPECT_EQ(Flush(inode), 0);
    const WriteFileRequest request = TakeRequests().at(0);
    int pieces = 0;
    for (const auto& block : request.blockinfo()) pieces += block.shmiov_size();
    EXPECT_EQ(request.isremote(), pieces < 3);
    return pieces;
  };
  EXPECT_EQ(piecesInPool(true), 0);
  confFastLocalDirectIO = true;
  EXPECT_EQ(piecesInPool(true), 3);

  std::vector<iovec> all(shmem.GetNumAvailPages() - 1);
  ASSERT_TRUE(shmem.AllocIov(all.data(), all.size()));
  EXPECT_EQ(piecesInPool(false), 0);
  // The page pool has pages for the first bytes of a buffer, but not for the rest.
  EXPECT_EQ(Write(inode, 24 * K, "a"), 0);
  EXPECT_EQ(Write(inode, 24 * K + 1, bytes), 0);
  EXPECT_EQ(Flush(inode), 0);
  EXPECT_EQ(shmem.GetNumAvailPages(), 1);
  shmem.FreeIov(all.data(), all.size());
  EXPECT_TRUE(files_.Read("/f") == bytes + "a" + bytes);
}

TEST_F(Writes, BadArgumentsTakeNothing) {
  Inode* const inode = Make("/f");
  char bytes[10] = {};
  const iovec iov[] = {{bytes, 0}, {bytes, 10}, {nullptr, 5}};
  EXPECT_EQ(client_->WriteBuffered(inode, 0, 11, 2, iov), -EINVAL);
  EXPECT_EQ(client_->WriteBuffered(inode, 0, 11, 3, iov), -EINVAL);
  EXPECT_EQ(client_->WriteBuffered(inode, 0, -1, 2, iov), -EINVAL);
  EXPECT_EQ(client_->WriteBuffered(inode, UINT64_MAX - 5, 10, 2, iov), -EINVAL);
  EXPECT_EQ(client_->WriteBuffered(Make("/odd", {.chunkSize = 70'000}), 0, 1, 2, iov), -EINVAL);
  {
    auto withoutGroups = std::make_shared<currentUserInfo>();
    withoutGroups->userID = 987'654;
    const ThreadIdentity guard(withoutGroups);
    EXPECT_EQ(client_->WriteBuffered(inode, 0, 10, 2, iov), -EINVAL);
  }
  EXPECT_EQ(client_->WriteBuffered(inode, 7, 0, 0, nullptr), 0);
  EXPECT_EQ(inode->fileSize(), 0u);
  EXPECT_EQ(Flush(inode), 0);
  EXPECT_EQ(Sent(), 0);
  EXPECT_EQ(client_->WriteBuffered(inode, 0, 4, 2, iov), 4);
}

TEST_F(Writes, OnlyAMountIsSparedTheOwnersRights) {
  for (const bool mount : {false, true}) {
    client_->isFuseClient_ = mount;
    ASSERT_EQ(Write(Make(mount ? "/a" : "/b"), 64 * K, "a", true), 0);
    EXPECT_EQ(TakeRequests().at(0).checkpermsforowner(), !mount);
    EXPECT_EQ(Requests<AllocateFidRequest>(AllocateFidProc).back().checkpermsforowner(), !mount);
  }
}

TEST_F(Writes, OnlyCallsThatNamePagesAskForPatience) {
  Inode* const inode = Make("/f");
  for (const bool local : {true, false}) {
    configuredLocalIO = local;
    const auto check = [=](standin::Frame& reply) {
      EXPECT_EQ(reply.header.donottimeout(), local);
    };
    for (const int procedure : {FileWriteMCProc, FileReadMCProc})
      Inject(procedure, {.forge = check});
    ASSERT_EQ(Write(inode, 0, "a"), 0);
    EXPECT_EQ(Read(inode, 0, 1), "a");
  }
}

TEST_F(Writes, AWriteClearsTheSetIdBits) {
  Inode* const inode = Make("/f", {.mode = 06777});
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  EXPECT_EQ(files_.Stat("/f").mode(), 0777u);
  ASSERT_EQ(Write(inode, 1, "b"), 0);
  EXPECT_EQ(Calls(SetattrSUProc), 1);
}

TEST_F(Writes, SizeAndTimeStayTheClients) {
  Inode* const inode = Make("/f");
  const uint64_t mtime = inode->Attrs().mtime;
  ASSERT_EQ(Write(inode, 20'000, Noise(20'000)), 0);
  EXPECT_EQ(inode->fileSize(), 40'000u);
  EXPECT_EQ(inode->changes().minSeen, 20'000u);
  EXPECT_GT(inode->changes().version, 0u);
  EXPECT_TRUE(inode->HasPendingBuffers());
  EXPECT_EQ(Open("/f")->fileSize(), 40'000u);

  Forge<WriteFileResponse>(FileWriteMCProc, [](WriteFileResponse* reply) {
    AttrMsg* attr = reply->mutable_postopattr();
    attr->set_size(1);
    attr->set_type(FTFilelet);
    attr->set_mode(0600);
    attr->mutable_mtime()->set_sec(1);
  });
  const FidMsg fid = files_.FidOf("/f");
  EXPECT_EQ(client_->FlushAndInvalidateReadPages(&fid, 100), 0);
  EXPECT_EQ(inode->changes().minSeen, 100u);
  EXPECT_EQ(Sent(), 0);
  EXPECT_EQ(client_->FlushBuffers(&fid), 0);
  EXPECT_FALSE(inode->HasPendingBuffers());
  const ClientFileAttr attr = inode->Attrs();
  EXPECT_EQ(std::tuple(attr.fileSize, attr.fileType, attr.mode, attr.mtime),
            std::tuple(40'000u, FTRegular, 0600, mtime));
}

// Errors.

TEST_F(Writes, WhatBecomesOfAFailure) {
  const struct {
    const char* what;
    Fault fault;
    int code, sent;
    FileCompressionType compressor = FCT_OFF;
    int sentOlder = 0;
  } cases[] = {
      {"no space", {.status = ENOSPC}, ENOSPC, 1},
      {"no right", {.status = EACCES}, EACCES, 1},
      {"a bad checksum", {.status = EBADE}, EBADE, 1},
      {"stale once", {.status = ESTALE}, 0, 2},
      {"stale until it is looked up", {.times = 2, .status = ESTALE}, 0, 3},
      {"stale for good", {.times = 9, .status = ESTALE}, ESTALE, 4},
      {"asked again", {.times = 2, .status = ServerAsksToRetry}, 0, 3},
      {"asked again too often", {.times = 9, .status = ServerAsksToRetry}, ServerAsksToRetry, 3},
      {"an old server", {.times = 9, .refuse = 2}, 0, 1, FCT_LZF, 1},
      {"an old server and LZ4", {.times = 9, .refuse = 2}, ENOSYS, 1, FCT_LZ4},
  };
  const int pages = shmem.GetNumAvailPages();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    client_->useMCProc_ = true;
    const std::string path = std::string("/") + c.what;
    Inode* inode = Make(path, {.compressor = c.compressor});
    const int before = Sent(), beforeOlder = Calls(FileWriteProc);
    Inject(FileWriteMCProc, c.fault);
    ASSERT_EQ(Write(inode, 64 * K, "one"), 0);
    EXPECT_EQ(Flush(inode), c.code);
    EXPECT_EQ(Sent() - before, c.sent);
    EXPECT_EQ(Calls(FileWriteProc) - beforeOlder, c.sentOlder);
    Heal();

    EXPECT_EQ(Write(inode, 64 * K + 3, "two"), c.code);
    EXPECT_EQ(client_->FlushBuffersNoWait(inode), c.code);
    EXPECT_EQ(Flush(inode), c.code);
    const FidMsg fid = files_.FidOf(path);
    EXPECT_EQ(client_->FlushBuffers(&fid), c.code);
    EXPECT_EQ(client_->FlushAndInvalidateReadPages(&fid, 1), c.code);
    EXPECT_EQ(client_->Close(inode, true), c.code);
    EXPECT_EQ(files_.Read(path, 64 * K), c.code ? "" : "onetwo");
    inode = Open(path);
    EXPECT_EQ(Write(inode, 0, "anew"), 0);
    EXPECT_EQ(client_->Close(inode, true), 0);
  }
  EXPECT_EQ(shmem.GetNumAvailPages(), pages);
}

TEST_F(Writes, GoOverTheNetworkIfTheServerHasNeverUsedThePagePool) {
  const std::string noise = Noise(20'000);
  const struct {
    const char* what;
    int status;
    std::string bytes;
    std::string ways;  // of two writes: "p" through the page pool, "n" over the network
  } cases[] = {
      {"it can't attach the pool", EINVAL, noise, "pnn"},
      {"it has read another program's memory", EBADE, noise, "pnn"},
      {"it is busy", ServerAsksToRetry, noise, "pnp"},
      {"it is well", 0, noise, "pp"},
      {"another program's memory could have these checksums", 0, std::string(16'384, 'a'), "nn"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Inode* const inode = Make(std::string("/") + c.what);
    configuredLocalIO = true;
    poolHasServed = false;
    Inject(FileWriteMCProc, {.status = c.status});
    for (const uint64_t offset : {size_t{0}, c.bytes.size()}) {
      ASSERT_EQ(Write(inode, offset, c.bytes) | Flush(inode), 0);
    }
    std::string ways;
    for (const WriteFileRequest& request : TakeRequests()) ways += request.isremote() ? 'n' : 'p';
    EXPECT_EQ(ways, c.ways);
    EXPECT_EQ(poolHasServed, ways.ends_with('p'));
    EXPECT_TRUE(files_.Read(std::string("/") + c.what) == c.bytes + c.bytes);
  }
}

TEST_F(Writes, HaveAllTheirTriesOverTheNetwork) {
  Inode* const inode = Make("/f");
  poolHasServed = false;
  Inject(FileWriteMCProc, {.status = EINVAL});
  Inject(FileWriteMCProc, {.times = 2, .status = ServerAsksToRetry});
  EXPECT_EQ(Write(inode, 0, "abc") | Flush(inode), 0);
  EXPECT_EQ(Sent(), 4);
}

TEST_F(Writes, AnOpenAfterAFlushingCloseStartsAfresh) {
  const Fid fid = files_.MakeFile("/f");
  const AttrMsg attr = files_.Stat("/f");
  Inject(FileWriteMCProc, {.times = 200, .status = ENOSPC});
  for (int i = 0; i < 200; i++) {
    Inode* const inode = client_->itab_->CreateOrUpdate(
        fid, {.attrMsg = &attr, .getRef = true, .touch = true, .updateIfCreated = true});
    ASSERT_EQ(Write(inode, 0, "a"), 0);
    ASSERT_EQ(client_->Close(inode, true), ENOSPC);
    ASSERT_FALSE(inode->valid());
  }
}

TEST_F(Writes, BuffersBehindAFailureAreDropped) {
  Inode* const inode = Make("/f");
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long, .status = ENOSPC});
  for (const char* bytes : {"a", "b", "c"}) ASSERT_EQ(Write(inode, 0, bytes), 0);
  ASSERT_TRUE(server().WaitForDelayed(1));
  server().EndDelays();
  EXPECT_EQ(Flush(inode), ENOSPC);
  EXPECT_EQ(Sent(), 1);
}

TEST_F(Writes, AWriterFromAfterAFailureWaitsForItsBytesAndIsNotDropped) {
  Inode* const inode = Make("/f");
  WriteHeld(inode, 0, "old");
  Inject(FileWriteMCProc, {.status = ENOSPC});
  ASSERT_EQ(Write(inode, 9, "lost") | client_->FlushBuffersNoWait(inode), 0);
  while (inode->NumWriteErrors() == 0) std::this_thread::yield();

  const iovec bytes = {const_cast<char*>("new"), 3};
  EXPECT_EQ(client_->WriteBuffered(inode, 0, 3, 1, &bytes, {.knownErrors = 1}), 3);
  auto flush = Aside([&] { return inode->FlushBuffers(client_.get(), 0, true, 1); });
  EXPECT_TRUE(IsStuck(flush));
  server().EndDelays();
  EXPECT_EQ(flush.get(), 0);
  EXPECT_EQ(files_.Read("/f"), "new");
  EXPECT_EQ(Flush(inode), ENOSPC);
}

TEST_F(Writes, AWriterFromAfterAFailureAddsToNoBufferFromBefore) {
  Inode* const inode = Make("/f");
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long, .status = ENOSPC});
  ASSERT_EQ(Write(inode, 0, "lost") | client_->FlushBuffersNoWait(inode), 0);
  ASSERT_EQ(Write(inode, 4, "lost"), 0);
  ASSERT_TRUE(server().WaitForDelayed(1));
  server().EndDelays();
  while (inode->NumWriteErrors() == 0) std::this_thread::yield();

  const iovec bytes = {const_cast<char*>("new"), 3};
  EXPECT_EQ(client_->WriteBuffered(inode, 8, 3, 1, &bytes, {.knownErrors = 1}), 3);
  EXPECT_EQ(inode->FlushBuffers(client_.get(), 0, true, 1), 0);
  EXPECT_EQ(files_.Read("/f"), std::string(8, '\0') + "new");
  EXPECT_EQ(Flush(inode), ENOSPC);
}

TEST_F(Writes, LostBytesDontReadAsZeros) {
  Inode* const inode = Make("/f");
  WriteHeld(inode, 9, "later");
  Inject(FileWriteMCProc, {.status = ENOSPC});
  ASSERT_EQ(Write(inode, 0, "lost") | client_->FlushBuffersNoWait(inode), 0);
  while (inode->NumWriteErrors() == 0) std::this_thread::yield();
  EXPECT_EQ(Read(inode, 0, 4), "");
  server().EndDelays();
}

TEST_F(Writes, TheFirstFailureIsTheOneThatStays) {
  Inode* const inode = Make("/f");
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long, .status = EDQUOT});
  ASSERT_EQ(Write(inode, 100, "a") | client_->FlushBuffersNoWait(inode), 0);
  ASSERT_TRUE(server().WaitForDelayed(1));
  Inject(FileWriteMCProc, {.status = ENOSPC});
  ASSERT_EQ(Write(inode, 0, "b"), 0);
  EXPECT_EQ(Flush(inode, 1), ENOSPC);
  server().EndDelays();
  EXPECT_EQ(Flush(inode), ENOSPC);
}

TEST_F(Writes, AChunkThatIsGoneOrRefused) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 64 * K, "old", true), 0);
  files_.Truncate("/f", 0);
  EXPECT_EQ(Write(inode, 64 * K, "new", true), 0);
  EXPECT_EQ(files_.Read("/f", 64 * K), "new");

  // If a write gets no chunk for its bytes, this write fails, but the file keeps no error.
  Inject(AllocateFidProc, {.status = EDQUOT});
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  EXPECT_EQ(Write(inode, 1 << 30, "b"), EDQUOT);
  EXPECT_EQ(files_.Read("/f", 0, 1), "a");
  EXPECT_EQ(Flush(inode), 0);

  // If the chunk is refused after the write has taken the bytes, the file keeps the error.
  ASSERT_EQ(Write(inode, 64 * K, "c"), 0);
  files_.Truncate("/f", 0);
  Inject(AllocateFidProc, {.status = EDQUOT});
  EXPECT_EQ(client_->Close(inode, true), EDQUOT);
}

TEST_F(Writes, BytesThatChangeUnderAWriteAreNotSentAgain) {
  Inode* const inode = Make("/f");
  std::string bytes = Noise(10'001);
  Inject(FileWriteMCProc, {.status = ServerAsksToRetry});
  EXPECT_EQ(Write(inode, 3, bytes, true), 0);
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long, .status = ServerAsksToRetry});
  auto write = Aside([&] { return Write(inode, 3, bytes, true); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  Make("/other");  // its requests pass the RPC thread, which has then finished with the bytes
  bytes[9000]++;
  clock().Advance(0);  // the clock's lock shows the sanitizer that the check comes after the change
  server().EndDelays();
  EXPECT_EQ(write.get(), EIO);
  EXPECT_EQ(Sent(), 3);
  EXPECT_EQ(Flush(inode), EIO);
}

TEST_F(Writes, AFailedWriteMayHaveChangedPages) {
  Inode* const inode = Make("/f");
  Forge<WriteFileResponse>(FileWriteMCProc, [](auto* reply) { reply->set_status(EIO); });
  EXPECT_EQ(Write(inode, 5, "a", true), EIO);
  EXPECT_EQ(inode->changes().minSeen, 5u);
  EXPECT_EQ(inode->fileSize(), 0u);
}

// Identity.

TEST_F(Writes, BytesAndTimeGoUnderTheirWritersName) {
  const auto user = [](uid_t uid) {
    return std::make_shared<currentUserInfo>(
        currentUserInfo{uid, {uid + 1, uid + 2}, uid + 3, uid + 4, "pass " + std::to_string(uid)});
  };
  const auto who = [](const CredentialsMsg& creds) {
    std::string text = std::to_string(creds.uid());
    for (const uint32_t gid : creds.gids()) text += " " + std::to_string(gid);
    return text + " " + std::to_string(creds.clientip()) + " " + creds.encryptedimpersonationmsg();
  };
  const std::string ann = "100 101 102 103 104 pass 100", bob = "200 201 202 203 204 pass 200";
  Inode* const inode = MakeLong("/f");
  const ThreadIdentity asAnn(user(100));
  for (const uint64_t offset : {64 * K, 64 * K + 1}) {
    const ThreadIdentity asBob(user(200));
    ASSERT_EQ(Write(inode, offset, "b"), 0);
  }
  Inject(FileWriteMCProc, {.times = 2, .status = ESTALE});
  ASSERT_EQ(Flush(inode), 0);
  EXPECT_EQ(Sent(), 3);
  for (const WriteFileRequest& request : TakeRequests()) EXPECT_EQ(who(request.creds()), bob);
  EXPECT_EQ(who(Requests<AllocateFidRequest>(AllocateFidProc).at(1).creds()), bob);
  EXPECT_EQ(who(TimesSet().at(0).creds()), bob);
  ASSERT_EQ(Truncate(inode, 0), 0);
  EXPECT_EQ(who(TimesSet().at(1).creds()), ann);

  // The bytes of another user begin a new buffer.
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  const auto inAnotherGroup = user(200);
  inAnotherGroup->egid++;
  for (const auto& other : {user(200), inAnotherGroup, {}}) {
    const ThreadIdentity guard(other);
    ASSERT_EQ(Write(inode, inode->fileSize(), "b"), 0);
  }
  ASSERT_EQ(Flush(inode), 0);
  std::map<uint64_t, uint32_t> writers;
  for (const auto& request : TakeRequests()) writers[request.offset()] = request.creds().uid();
  EXPECT_EQ(writers, (std::map<uint64_t, uint32_t>{{0, 100}, {1, 200}, {2, 200}, {3, getuid()}}));
}

TEST_F(Writes, BytesWaitForATicketThatServersTake) {
  const Fault refusal = {.times = 2, .refuse = 3};
  for (const bool hard : {true, false}) {
    for (const bool moved : {false, true}) {
      SCOPED_TRACE(std::string(hard ? "hard" : "soft") + (moved ? ", and must be looked up" : ""));
      const std::string path = "/f" + std::to_string(2 * hard + moved);
      Inode* const inode = MakeLong(path);
      ASSERT_EQ(Write(inode, 64 * K, "a"), 0);
      client_->cidCache_.setHardMount(hard);
      if (moved) Inject(FileWriteMCProc, {.times = 2, .status = ESTALE});
      Inject(moved ? AllocateFidProc : FileWriteMCProc, refusal);
      EXPECT_EQ(Flush(inode), hard ? 0 : InvalidTicket);
      Heal();
    }
  }
}

TEST_F(Writes, BytesStayWithTheUserOfTheTicketThatTheyWereWrittenUnder) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  TicketAndKey next;
  next.mutable_usercreds()->set_uid(54321);
  next.set_expirytime(UINT32_MAX);
  Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(
      ServerKey, client_->clusterName_.c_str(), next);
  ASSERT_EQ(client_->UpdateCredentials(), 0);
  ASSERT_EQ(Write(inode, 1, "b"), 0);
  ASSERT_EQ(Flush(inode), 0);
  std::map<uint64_t, uint32_t> writers;
  for (const auto& request : TakeRequests()) writers[request.offset()] = request.creds().uid();
  EXPECT_EQ(writers, (std::map<uint64_t, uint32_t>{{0, getuid()}, {1, 54321}}));
}

}  // namespace
}  // namespace vorl::fs
