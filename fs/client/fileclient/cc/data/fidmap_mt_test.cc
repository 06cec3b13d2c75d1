// The chunk map knows where each chunk of a file is stored. These tests show what it asks the
// servers for, how long it believes an answer, and what makes it forget one.

#include <functional>
#include <thread>

#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/read_testing.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using standin::Frame;

using ChunkMap = Reads;

TEST_F(ChunkMap, AsksOnceForAllWhoMiss) {
  Inode* inode = Make("/f", Bytes(4 * Chunk));
  server().Inject(Program, GetFidMapProc, {.delayMillis = Fault::Long});
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 32; i++) {
      threads.emplace_back([&, offset = (i % 3 + 1) * Chunk] {
        EXPECT_EQ(FidAt(inode, offset), Fid(files().FidAt("/f", offset)));
      });
    }
    EXPECT_TRUE(server().WaitForDelayed(1));
    server().EndDelays();
  }
  EXPECT_EQ(Fetches(), 1);
}

TEST_F(ChunkMap, AsksForWholeGroupsAndEndsWithTheFile) {
  Make("/f", "");
  files().Write("/f", 65 * Chunk, "x");
  Inode* inode = Open("/f");
  std::vector<uint16_t> ports;
  for (const auto& [chunk, servers] : Ranges{{70, 0}, {64, 0}, {65, 1}}) {
    FidMsg fid;
    EXPECT_EQ(client_->GetFidMap(inode, chunk * Chunk, nullptr, &ports, nullptr, nullptr, &fid), 0);
    EXPECT_EQ(ports.size(), servers);
  }
  const auto requests = TakeRequests<GetFidMapRequest>(GetFidMapProc);
  ASSERT_EQ(requests.size(), 1u);
  EXPECT_EQ(Range(requests[0].chunkindex(), requests[0].nchunks()), Range(64, 64));
}

TEST_F(ChunkMap, TakesWhatItHasAskedForAndWhereSnapshotsLie) {
  Inode* inode = Make("/f", "");
  constexpr uint32_t Snapshot = 256'000'123;
  Forge<GetFidMapResponse>(GetFidMapProc, [](GetFidMapResponse* reply) {
    for (uint32_t i = 0; i < 1000; i++) Fid(Snapshot, i, 1).CopyTo(reply->add_fid());
    SnapMapEntry* entry = reply->add_snapmap();
    entry->set_snapcid(Snapshot);
    entry->set_rwcid(7);
  });
  EXPECT_EQ(FidAt(inode, 63 * Chunk), Fid(Snapshot, 63, 1));
  EXPECT_EQ(client_->cidCache_.GetRWCid(Snapshot), 7u);
}

TEST_F(ChunkMap, BelievesAHoleForAMinute) {
  SecondaryFid memo;
  memo_ = &memo;
  Inode* inode = Make("/f", "");
  files().Truncate("/f", 3 * Chunk);
  EXPECT_EQ(FidAt(inode, Chunk).cid(), 0u);
  EXPECT_EQ(memo.chunkIdx, SecondaryFid::NoChunk);
  files().Write("/f", Chunk, "x");
  clock().Advance(59'999);
  EXPECT_EQ(FidAt(inode, Chunk).cid(), 0u);
  FidAt(inode, 9 * Chunk, Fidmap::IsUpdate);  // the reply tells nothing about the hole
  clock().Advance(1);
  EXPECT_EQ(FidAt(inode, Chunk), Fid(files().FidAt("/f", Chunk)));

  // The chunk map knows at once which holes this client has filled itself.
  const Fid allocated = FidAt(inode, 2 * Chunk, Fidmap::IsUpdate);
  EXPECT_NE(allocated.cid(), 0u);
  memo_ = nullptr;
  EXPECT_EQ(FidAt(inode, 2 * Chunk), allocated);
  EXPECT_EQ(Fetches(), 2);
}

TEST_F(ChunkMap, EachOpenForgetsTheHolesAlone) {
  Inode* inode = Make("/f", Bytes(2 * Chunk));
  const FidMsg fid = files().FidOf("/f"), root = files().FidOf("/");
  int err = 0;
  ClientFileAttr wanted, got;
  const std::pair<const char*, std::function<Inode*()>> ways[] = {
      {"by path", [&] { return client_->Open("/f", &err, true, nullptr); }},
      {"by cached path", [&] { return client_->Open("/f", &err, true, nullptr); }},
      {"by fid", [&] { return client_->Open(&fid, &err, true); }},
      {"by name", [&] { return client_->OpenFid(&root, "f", nullptr, 0, &err); }},
      {"without a call",
       [&] { return client_->OpenFidWithParams(&fid, nullptr, 0, Chunk, 99 * Chunk, &err); }},
      {"by creating it", [&] { return client_->Create(&root, "f", &wanted, "/f", &err, &got); }},
      {"by reading it",
       [&] {
         Inode* made = nullptr;
         ReadInto({0, 1}, nullptr, 0, 1, &root, "f", &made);
         return made;
       }},
  };
  uint64_t hole = 2 * Chunk;
  files().Truncate("/f", 99 * Chunk);
  for (const auto& [way, open] : ways) {
    SCOPED_TRACE(way);
    EXPECT_EQ(FidAt(inode, hole).cid(), 0u);
    files().Write("/f", hole, "x");
    ASSERT_EQ(open(), inode);
    open_.push_back(inode);
    const int before = Fetches();
    FidAt(inode, Chunk);
    EXPECT_EQ(Fetches(), before) << "of a chunk that it knows";
    EXPECT_EQ(FidAt(inode, hole), Fid(files().FidAt("/f", hole)));
    hole += Chunk;
  }
}

// A stream goes on to the size that its program has seen, and must find what others have stored up
// to there.
TEST_F(ChunkMap, KeepsNoHoleFromBeforeTheSizeWasAskedFor) {
  Inode* inode = Make("/f", "");
  files().Write("/f", 2 * Chunk, "x");
  EXPECT_EQ(FidAt(inode, Chunk).cid(), 0u);
  files().Write("/f", Chunk, "x");
  clock().Advance(3000);  // longer than attributes are cached
  FidMsg fid = files().FidOf("/f");
  ClientFileAttr attr;
  EXPECT_EQ(client_->GetAttr(&fid, &attr), 0);
  EXPECT_EQ(FidAt(inode, Chunk), Fid(files().FidAt("/f", Chunk)));
}

TEST_F(ChunkMap, KeepsNoHoleThatItAskedForBeforeAnOpen) {
  Inode* inode = Make("/f", Bytes(2 * Chunk));
  files().Truncate("/f", 4 * Chunk);
  const auto fillAndOpen = [&](Frame&) {
    files().Write("/f", 2 * Chunk, "x");
    Open("/f");
  };
  server().Inject(Program, GetFidMapProc, {.forge = fillAndOpen});
  EXPECT_EQ(FidAt(inode, 2 * Chunk).cid(), 0u) << "the read began before";
  EXPECT_NE(FidAt(inode, Chunk).cid(), 0u);
  EXPECT_EQ(Fetches(), 1);
  EXPECT_EQ(FidAt(inode, 2 * Chunk), Fid(files().FidAt("/f", 2 * Chunk)));
  EXPECT_EQ(Fetches(), 2);
}

TEST_F(ChunkMap, AWriteRevivesNoExpiredFids) {
  Inode* inode = Make("/f", Bytes(2 * Chunk));
  FidAt(inode, Chunk);
  files().Truncate("/f", 0);
  files().Write("/f", Chunk, "x");
  server().Inject(Program, AllocateFidProc, {.forge = [](Frame&) { clock().Advance(60'000); }});
  FidAt(inode, 5 * Chunk, Fidmap::IsUpdate);
  EXPECT_EQ(FidAt(inode, Chunk), Fid(files().FidAt("/f", Chunk)));
}

TEST_F(ChunkMap, PublishesNothingThatATruncationHasOvertaken) {
  for (const int procedure : {GetFidMapProc, AllocateFidProc}) {
    const std::string path = "/" + std::to_string(procedure);
    Inode* inode = Make(path, Bytes(2 * Chunk));
    const auto truncate = [&](Frame&) {
      files().Truncate(path, 0);
      files().Write(path, Chunk, "x");
      client_->fidmap_->ClearAllEntriesForFid(inode->primaryFid());
    };
    server().Inject(Program, procedure, {.forge = truncate});
    const Fid fid = FidAt(inode, Chunk, procedure == AllocateFidProc);
    EXPECT_EQ(fid, Fid(files().FidAt(path, Chunk)));
  }
}

TEST_F(ChunkMap, PublishesNoFidThatHasBeenFoundStaleMeanwhile) {
  Inode* inode = Make("/f", Bytes(2 * Chunk));
  const auto forget = [&](Frame&) { client_->fidmap_->ClearEntryForOffset(inode, Chunk); };
  server().Inject(Program, GetFidMapProc, {.forge = forget});
  FidAt(inode, Chunk);
  EXPECT_EQ(Fetches(), 2);
}

TEST_F(ChunkMap, ForgetsATruncatedFileAndNoOther) {
  Inode* inodes[] = {Make("/a", Bytes(2 * Chunk)), Make("/b", Bytes(2 * Chunk))};
  FidAt(inodes[0], 100 * Chunk, Fidmap::IsUpdate);
  const auto fetchesForBoth = [&] {
    const int before = Fetches();
    for (Inode* inode : inodes) FidAt(inode, Chunk);
    return Fetches() - before;
  };
  EXPECT_EQ(fetchesForBoth(), 2);
  const FidMsg fid = files().FidOf("/a");
  EXPECT_EQ(client_->LocalTruncate(&fid, "/a", 2 * Chunk), 0);
  EXPECT_EQ(fetchesForBoth(), 1);
  ClientFileAttr change;
  change.mask = TruncateBit;
  change.fileSize = Chunk + 1;
  EXPECT_EQ(client_->SetAttr(&fid, &change, true), 0);
  EXPECT_EQ(fetchesForBoth(), 1);
  EXPECT_EQ(FidAt(inodes[0], 100 * Chunk).cid(), 0u);

  // A truncation that fails may have been done even so.
  Forge<SetattrResponse>(SetattrSUProc, [](SetattrResponse* reply) { reply->set_status(EIO); });
  EXPECT_EQ(client_->SetAttr(&fid, &change, true), EIO);
  EXPECT_EQ(fetchesForBoth(), 1);
}

TEST_F(ChunkMap, MakesRoomWithWhatHasBeenUnusedLongest) {
  Inode* inode = Make("/f", "");
  const auto use = [&](uint64_t entry) { FidAt(inode, entry * 64 * Chunk, Fidmap::IsUpdate); };
  for (uint64_t entry = 1; entry <= Fidmap::FidLruSz; entry++) use(entry);
  for (const auto& [entry, calls] : Ranges{{1, 0}, {100'000, 1}, {1, 1}, {3, 1}, {2, 2}}) {
    use(entry);
    EXPECT_EQ(Calls(AllocateFidProc) - Fidmap::FidLruSz, calls) << entry;
  }
}

TEST_F(ChunkMap, StartsAfreshAfterAFailure) {
  using Reply = AllocateFidResponse;
  const std::pair<Fault, int> cases[] = {
      {{.status = ENOSPC}, ENOSPC},
      {{.forge = standin::Change<Reply>([](Reply* r) { r->clear_fid(); })}, EIO},
      {{.forge = standin::Change<Reply>([](Reply* r) { r->mutable_fid()->set_cid(0); })}, EIO},
  };
  Inode* inode = Make("/f", "");
  for (const auto& [fault, code] : cases) {
    server().Inject(Program, AllocateFidProc, fault);
    FidAt(inode, Chunk, Fidmap::IsUpdate, code);
  }
  for (int i = 0; i < 2; i++) EXPECT_NE(FidAt(inode, Chunk, Fidmap::IsUpdate).cid(), 0u);
  EXPECT_EQ(server().Calls(Program, AllocateFidProc), 4);
}

}  // namespace
}  // namespace vorl::fs
