#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <latch>
#include <map>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/security/security.h"
#include "fs/rpc/little_memory_testing.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using namespace std::chrono_literals;

constexpr int Program = FileServerProgramId;

template <class Work>
auto Aside(Work work) {
  return std::async(std::launch::async, work);
}

// On a slow machine it may hold wrongly, but never fail wrongly.
template <class T>
bool IsStuck(const std::future<T>& work) {
  return work.wait_for(50ms) == std::future_status::timeout;
}

// "offset+count:" and its blocks: the length of a raw one, with "!" if compression has
// failed, or "c"; "*n" for repeats.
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

class Writes : public testing::Test, protected WriteRig {
 protected:
  Writes() : WriteRig({.servers = 1}) { client_->cidCache_.setHardMount(false); }

  standin::Node& server() { return cluster_.server(); }
  int Sent() { return Calls(FileWriteMCProc); }
  // Those since the last call.
  std::vector<WriteFileRequest> TakeRequests() {
    std::vector<WriteFileRequest> all = Requests<WriteFileRequest>(FileWriteMCProc);
    all.erase(all.begin(), all.begin() + std::exchange(seen_, all.size()));
    return all;
  }

  // The server holds this write back until EndDelays.
  void WriteHeld(Inode* inode, uint64_t offset, std::string_view bytes) {
    Inject(FileWriteMCProc, {.delayMillis = Fault::Long});
    ASSERT_EQ(Write(inode, offset, bytes), 0);
    ASSERT_EQ(client_->FlushBuffersNoWait(inode), 0);
    ASSERT_TRUE(server().WaitForDelayed(1));
  }
  // The server answers this write once the promise is kept, or gone.
  std::promise<void> WriteUnanswered(Inode* inode, uint64_t offset, std::string_view bytes) {
    std::promise<void> answer;
    const auto wait = [go = answer.get_future().share()](standin::Frame&) { go.wait(); };
    Inject(FileWriteMCProc, {.delayMillis = 1, .forge = wait});
    const int before = Sent();
    EXPECT_EQ(Write(inode, offset, bytes) | client_->FlushBuffersNoWait(inode), 0);
    EXPECT_TRUE(server().WaitForCalls(Program, FileWriteMCProc, before + 1));
    return answer;
  }
  // Writes at 64 KiB leave its time to the client: they don't go to its last chunk.
  Inode* MakeLong(const std::string& path) {
    files_.MakeFile(path, "", {.mode = 0666, .chunkSize = 128 * K});
    files_.Write(path, 256 * K, "end");
    return Open(path);
  }
  std::vector<SetattrRequest> TimesSet() { return Requests<SetattrRequest>(SetattrSUProc); }
  template <class Holds>
  bool TicksUntil(Holds holds) {
    return Eventually([&] { return holds() || (clock().Advance(1000), false); });
  }

  size_t seen_ = 0;
};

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
    EXPECT_EQ(client_->WriteBuffered(inode, 1 << 30, text.size(), 1, &iov, true, compress, FCT_ZLIB,
                                     true, true),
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
  // The pool runs dry within a buffer.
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

TEST_F(Writes, TruncationsAndChangesFlushFirst) {
  Inode* const inode = Make("/f");
  const FidMsg fid = files_.FidOf("/f");
  ASSERT_EQ(Write(inode, 0, "hello"), 0);
  ASSERT_EQ(Truncate(inode, 2), 0);
  ASSERT_EQ(Flush(inode), 0);
  EXPECT_EQ(files_.Read("/f"), "he");

  ClientFileAttr change;
  change.mask = MtimeBit;
  ASSERT_EQ(Write(inode, 2, "y"), 0);
  ASSERT_EQ(client_->SetAttr(&fid, &change, false, nullptr, false), 0);
  EXPECT_EQ(files_.Read("/f"), "he");
  ASSERT_EQ(client_->SetAttr(&fid, &change, false), 0);
  EXPECT_EQ(files_.Read("/f"), "hey");

  ASSERT_EQ(Write(inode, 3, "!"), 0);
  client_->LocalTruncate(&fid, nullptr, 1);
  EXPECT_EQ(files_.Read("/f"), "hey!");
  EXPECT_EQ(inode->fileSize(), 1u);
}

TEST_F(Writes, BytesTakenDuringATruncationCountForTheSize) {
  Inode* const inode = Make("/f");
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  auto truncate = Aside([&] { return Truncate(inode, 1); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  ASSERT_EQ(Write(inode, 0, "hello"), 0);
  server().EndDelays();
  EXPECT_EQ(truncate.get(), 0);
  EXPECT_EQ(Read(inode, 2, 9), "llo");
}

TEST_F(Writes, BytesSentDuringATruncationCountIfTheyCameBehindIt) {
  Inode* const inode = Make("/f");
  const auto write = [&](standin::Frame&) {
    EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  };
  Inject(SetattrSUProc, {.delayMillis = 1, .forge = write});
  EXPECT_EQ(Truncate(inode, 1), 0);
  EXPECT_EQ(files_.Read("/f"), "hello");
  EXPECT_EQ(inode->fileSize(), 5u);
}

TEST_F(Writes, ATruncationTakesBackWhatTheServerHadMadeBefore) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "0123456789") | Flush(inode), 0);
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  auto truncate = Aside([&] { return Truncate(inode, 1); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  std::promise<void> answer = WriteUnanswered(inode, 100, "abc");
  ASSERT_TRUE(Eventually([&] { return files_.Stat("/f").size() == 103; }));
  server().EndDelays();
  EXPECT_TRUE(IsStuck(truncate));
  // These bytes come later in any case.
  ASSERT_EQ(Write(inode, 20, "d"), 0);
  answer.set_value();
  EXPECT_EQ(truncate.get(), 0);
  EXPECT_EQ(inode->fileSize(), 21u);
}

TEST_F(Writes, ATruncationMayCountThoughNobodyHasHeardOfIt) {
  enum Who { Truncater, Opener, Creator };  // is told the size
  const FidMsg root = files_.FidOf("/");
  for (const bool acts : {true, false}) {
    for (const Who asks : {Truncater, Opener, Creator}) {
      SCOPED_TRACE(testing::Message() << "acts " << acts << ", who asks " << asks);
      const std::string name = std::to_string(3 * acts + asks), path = "/" + name;
      Inode* const inode = Make(path);
      ASSERT_EQ(Write(inode, 0, "0123456789") | Flush(inode), 0);
      const auto version = inode->changes().version;
      Inject(SetattrSUProc, {.times = 99, .drop = !acts, .loseReply = acts, .hangUp = acts});
      if (asks != Truncater) Inject(GetattrProc, {.times = 99, .status = EACCES});
      EXPECT_NE(Truncate(inode, 1), 0);
      EXPECT_GT(inode->changes().version, version);
      Heal();
      // A buffer that is under way has the size never lowered, as a rule.
      ASSERT_EQ(Write(inode, 3, "d"), 0);
      if (asks == Opener) Open(path);
      if (ClientFileAttr wanted, there; asks == Creator) {
        int err = 0;
        client_->Create(&root, name.c_str(), &wanted, nullptr, &err, &there);
        EXPECT_EQ(err, EEXIST);
      }
      EXPECT_EQ(inode->fileSize(), acts ? 4u : 10u);
      EXPECT_EQ(Flush(inode), 0);
    }
  }
}

TEST_F(Writes, ATruncationThatNobodyHasHeardOfWaitsForWhatItHasCrossed) {
  Inode* const inode = Make("/f");
  int attempts = 0;
  const auto writeAtTheLast = [&](standin::Frame&) {
    if (++attempts < 3) return;
    Inject(FileWriteMCProc, {.times = 9, .delayMillis = Fault::Long});
    EXPECT_EQ(Write(inode, 100, "abc") | client_->FlushBuffersNoWait(inode), 0);
  };
  Inject(SetattrSUProc, {.times = 3, .forge = writeAtTheLast, .loseReply = true, .hangUp = true});
  auto truncate = Aside([&] { return Truncate(inode, 1); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  EXPECT_TRUE(IsStuck(truncate));
  Heal();
  server().EndDelays();
  EXPECT_NE(truncate.get(), 0);
  EXPECT_EQ(inode->fileSize(), 103u);
}

TEST_F(Writes, ASizeFromBeforeATruncationSettlesNothing) {
  Inode* const inode = Make("/f");
  const auto write = [&](standin::Frame&) {
    EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  };
  const auto truncateAgain = [&](standin::Frame&) { EXPECT_EQ(Truncate(inode, 1), 0); };
  Inject(SetattrSUProc, {.delayMillis = 1, .forge = write});
  Inject(GetattrProc, {.delayMillis = 1, .forge = truncateAgain});
  EXPECT_EQ(Truncate(inode, 3), 0);
  EXPECT_EQ(inode->fileSize(), 1u);
}

TEST_F(Writes, ASizeThatNobodyCouldAskForIsAskedForByWhoOpensTheFile) {
  Inode* const inode = Make("/f");
  const auto write = [&](standin::Frame&) {
    EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  };
  Inject(SetattrSUProc, {.delayMillis = 1, .forge = write});
  Inject(GetattrProc, {.times = 99, .status = EACCES});
  EXPECT_EQ(Truncate(inode, 1), 0);
  Heal();
  // What others have cut off since doesn't come back.
  EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  files_.Truncate("/f", 3);
  Open("/f");
  EXPECT_EQ(inode->fileSize(), 3u);
}

TEST_F(Writes, AModeMayHaveChangedThoughNobodyHasHeardOfIt) {
  client_->cidCache_.setHardMount(false);
  Inode* const inode = Make("/f");
  const FidMsg fid = files_.FidOf("/f");
  ClientFileAttr change;
  change.mask = ModeBit;
  change.mode = 0600;
  Inject(SetattrSUProc, {.times = 99, .loseReply = true, .hangUp = true});
  EXPECT_NE(client_->SetAttr(&fid, &change, false), 0);
  EXPECT_EQ(inode->Attrs().mode, 0600);
}

TEST_F(Writes, FollowAChunkThatTruncationsReplace) {
  for (const auto& [truncations, code] : {std::pair{5, 0}, {100, ESTALE}}) {
    const std::string path = "/" + std::to_string(truncations);
    Inode* const inode = Make(path, {.chunkSize = 64 * K});
    ASSERT_EQ(Write(inode, 64 * K, "old") | Flush(inode), 0);
    const auto truncate = [&](standin::Frame&) { files_.Truncate(path, 0); };
    files_.Truncate(path, 0);
    Inject(AllocateFidProc, {.times = truncations, .delayMillis = 1, .forge = truncate});
    EXPECT_EQ(Write(inode, 64 * K, "new") | Flush(inode), code);
    Heal();
  }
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

TEST_F(Writes, AnOpenAfterAFlushingCloseStartsAfresh) {
  const Fid fid = files_.MakeFile("/f");
  const AttrMsg attr = files_.Stat("/f");
  Inject(FileWriteMCProc, {.times = 200, .status = ENOSPC});
  for (int i = 0; i < 200; i++) {
    Inode* const inode = client_->itab_->CreateOrUpdate(fid, nullptr, &attr, true, true, true);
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

  // That error is the call's, and doesn't stay.
  Inject(AllocateFidProc, {.status = EDQUOT});
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  EXPECT_EQ(Write(inode, 1 << 30, "b"), EDQUOT);
  EXPECT_EQ(files_.Read("/f", 0, 1), "a");
  EXPECT_EQ(Flush(inode), 0);

  // This one comes for bytes that have been taken.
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
  Make("/other");  // a call through the RPC thread, which has then finished with the bytes
  bytes[9000]++;
  clock().Advance(0);  // its lock shows the sanitizer that the check comes after the change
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

// Order.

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

TEST_F(Writes, AForgottenInodeLeavesNoOldBytesBehind) {
  Inode* const forgotten = Make("/f");
  ASSERT_EQ(Write(forgotten, 0, "old"), 0);
  client_->itab_->Invalidate(forgotten->primaryFid(), true);
  ASSERT_EQ(Write(Open("/f"), 0, "new", true), 0);
  EXPECT_EQ(client_->Close(forgotten, true), 0);
  EXPECT_EQ(files_.Read("/f"), "new");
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
  // Its neighbours travel beside it.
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

TEST(WritesToTwoServers, OnlyWritersOfTheHungOneWaitForRoom) {
  WriteRig rig({.servers = 2});
  rig.cluster_.AddVolume({.name = "v", .mountDir = "/v"}, {1});
  Inode* const well = rig.Make("/f");
  rig.cluster_.server(1).Inject(FileServerProgramId, FileWriteMCProc,
                                {.times = 10'000, .delayMillis = Fault::Long});
  // More than two queues take: on their way into the server's own, buffers count for neither.
  constexpr int Files = 40, WritesOfEach = 100;
  std::vector<Inode*> files;
  for (int i = 0; i < Files; i++) files.push_back(rig.Make("/v/" + std::to_string(i)));
  // Each a buffer of its own.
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

// Time and lifetimes.

TEST_F(Writes, AnOpenBufferIsSentThreeSecondsAfterItsFirstByte) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "a"), 0);
  clock().Advance(2000);
  std::this_thread::sleep_for(50ms);
  ASSERT_EQ(Write(inode, 1, "b"), 0);
  EXPECT_EQ(Sent(), 0);
  // The thread may begin its pause only now; then it needs another second.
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

  // A flush waits for one that the thread is sending.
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

  // A later one believes the server.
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

  // Another user's bytes start a buffer of their own.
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
