#include "fs/client/fileclient/cc/data/inodetab.h"

#include <functional>
#include <future>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

using Names = std::vector<std::string>;

class OpenFiles : public ClientTest {
 protected:
  OpenFiles() { client_->isFuseClient_ = true; }

  Inode* Open(const Fid& fid) { return itab_.CreateOrUpdate(fid, {.getRef = true}); }
  // Answers a new file that is open, in the state in which ClusterClient::Create leaves it.
  Inode* Make(const std::string& name, const char* bytes = "") {
    const FidMsg fid = files_.MakeFile("/d/" + name, bytes);
    const AttrMsg attr = files_.Stat("/d/" + name);
    Inode* const inode = itab_.CreateOrUpdate(
        fid, {.attrMsg = &attr, .getRef = true, .touch = true, .updateIfCreated = true});
    itab_.SetPlace(inode, dir_, name);
    return inode;
  }
  bool Has(const Fid& fid) { return itab_.FillFattrFromInodeCache(fid, nullptr); }
  uint64_t SizeByGetAttr(const Fid& fid) {
    clock().Advance(3000);
    FidMsg node = fid.ToMsg();
    ClientFileAttr attr;
    EXPECT_EQ(client_->GetAttr(&node, &attr), 0);
    return attr.fileSize;
  }
  int Truncate(const Fid& fid, uint64_t size) {
    const FidMsg node = fid.ToMsg();
    ClientFileAttr change;
    change.mask = TruncateBit;
    change.fileSize = size;
    return client_->SetAttr(&node, &change, true);
  }

  void Mark(Inode* inode) { itab_.DecrementRef(itab_.MarkDelete(inode->primaryFid(), dir_)); }
  void Hide(const char* name) { EXPECT_EQ(client_->MakeHidden(&dir_, name), 0); }
  void Rename(const char* from, const char* to) {
    EXPECT_EQ(client_->Rename(&dir_, &dir_, from, to), 0);
  }

  standin::FileTree& files_ = cluster_.files();
  InodeTab& itab_ = *client_->itab_;
  const FidMsg dir_ = files_.MakeDir("/d", {.mode = 0777});
};

ClientFileAttr TableAttrs() {
  ClientFileAttr attr;
  attr.valid = true;
  attr.fileType = FTKvstore;
  attr.filesubType = FSTKvIndexTable;
  return attr;
}

TEST_F(OpenFiles, OnlyATableOutlastsItsLastClose) {
  const Fid file(1, 100, 1), table(1, 101, 1);
  Inode* const inode = Open(file);
  EXPECT_EQ(Open(file), inode);
  client_->Close(inode, true);
  EXPECT_TRUE(inode->valid());
  client_->Close(inode, true);
  EXPECT_EQ(itab_.PinIfCached(file), nullptr);

  const ClientFileAttr attr = TableAttrs();
  EXPECT_EQ(itab_.CreateOrUpdate(
                table, {.fattr = &attr, .getRef = true, .touch = true, .updateIfCreated = true}),
            inode);
  inode->RaiseLastUpdateTime(77);
  client_->Close(inode, true);
  clock().Advance(60'000);
  EXPECT_TRUE(Has(table));
  uint64_t size;
  EXPECT_EQ(itab_.FileSizeFromCache(table, &size), 1);
  EXPECT_EQ(Open(file)->lastUpdateTime(), 77u);
}

TEST_F(OpenFiles, AttributesAreFreshForTwoSeconds) {
  const Fid cached(1, 100, 1), open(1, 101, 1);
  AttrMsg attr;
  attr.set_size(5);
  for (const Fid& fid : {cached, open}) itab_.CacheThisInode(fid, attr);
  attr.set_size(6);
  EXPECT_EQ(
      itab_.CreateOrUpdate(open, {.attrMsg = &attr, .getRef = true, .touch = true})->fileSize(),
      5u);

  clock().Advance(2000);
  EXPECT_TRUE(Has(cached));
  clock().Advance(1000);
  EXPECT_FALSE(Has(cached));
  EXPECT_EQ(itab_.PinIfCached(cached), nullptr);
  EXPECT_FALSE(Has(open));
  EXPECT_EQ(itab_.OpenCount(open), 1u);
}

TEST_F(OpenFiles, WhatIsInUseIsNeverRecycled) {
  const AttrMsg attr;
  const Fid pinned(2, 1, 1), closed(2, 2, 1);
  itab_.CacheThisInode(pinned, attr);
  Inode* const first = itab_.PinIfCached(pinned);
  Inode* const second = Open(closed);
  itab_.Pin(second);
  client_->Close(second, false);
  itab_.Invalidate(closed, false);

  for (uint32_t i = 0; i < 13000; ++i) itab_.CacheThisInode({1, i, 1}, attr);
  EXPECT_EQ(itab_.numInodes(), 12288u);
  EXPECT_FALSE(Has({1, 0, 1}));
  EXPECT_TRUE(Has({1, 12999, 1}));
  EXPECT_EQ(itab_.Lookup(pinned), first);
  EXPECT_EQ(itab_.Lookup(closed), second);
  itab_.Unpin(second);
  EXPECT_EQ(itab_.PinIfCached(closed), nullptr);

  for (uint32_t i = 0; i < 12288; ++i) Open({3, i, 1});
  EXPECT_EQ(itab_.numInodes(), 12289u);
  itab_.Invalidate(pinned, true);
  EXPECT_FALSE(first->valid());
  EXPECT_NE(Open(pinned), first);
}

TEST_F(OpenFiles, ChunksAreCountedWhereTheRangeTouchesThem) {
  constexpr uint64_t M = 1 << 20;
  const struct {
    uint64_t size, chunkSize, start, len;
    bool usePrimary;
    uint64_t count;
  } cases[] = {
      {0, M, 0, 0, true, 1},
      {0, M, 1, 1, true, 0},
      {9 * M, 0, 5, 8 * M, true, 1},
      {M, 256 * M, 65000, 1000, true, 2},
      {M, M, 65000, 1000, false, 1},
      {M, 65536, 65000, 1000, true, 2},
      {9 * M, M, M - 1, 2, true, 2},
      {9 * M, M, M, M, true, 1},
      {3 * M, M, M, UINT64_MAX, true, 2},
      {M, M, M, 1, true, 0},
  };
  Inode* const inode = Open({1, 100, 1});
  for (const auto& c : cases) {
    ClientFileAttr attr;
    attr.fileSize = c.size;
    attr.chunkSize = c.chunkSize;
    inode->SetAttrs(attr, false);
    EXPECT_EQ(inode->NumChunks(c.start, c.len, c.usePrimary), c.count) << "case " << &c - cases;
  }
}

TEST_F(OpenFiles, NoReplyTakesUnsentBytesFromTheSize) {
  Inode* const inode = Make("f", "hello");
  const Fid fid = inode->primaryFid();
  inode->BufferBegun();
  inode->set_filesize(100);
  inode->set_filesize(50);
  EXPECT_TRUE(itab_.HasPendingBuffers(fid));
  EXPECT_EQ(SizeByGetAttr(fid), 100u);
  FidMsg found;
  ClientFileAttr attr, change;
  ASSERT_EQ(client_->LookupFid("/d/f", &found, true, {.fattr = &attr}), 0);
  EXPECT_EQ(attr.fileSize, 100u);
  change.mask = ModeBit;
  change.mode = 0600;
  ASSERT_EQ(client_->SetAttr(&found, &change, false, &attr), 0);
  EXPECT_EQ(attr.fileSize, 100u);
  attr.fileSize = 5;  // what a second open hears from the server
  itab_.CreateOrUpdate(
      fid, {.fattr = &attr, .asked = itab_.Stamp(), .getRef = true, .updateIfCreated = true});
  EXPECT_EQ(inode->fileSize(), 100u);

  // The buffer is written while a reply is on its way.
  Forge<GetattrResponse>(GetattrProc, [&](GetattrResponse*) { inode->BufferEnded(); });
  EXPECT_EQ(SizeByGetAttr(fid), 100u);
  Heal();
  inode->BufferBegun();
  Forge<PathWalkPlusResponse>(PathWalkPlusProc, [&](auto*) { inode->BufferEnded(); });
  ASSERT_EQ(client_->LookupFid("f", &found, true, {.startFid = &dir_, .fattr = &attr}), 0);
  EXPECT_EQ(attr.fileSize, 100u);
  EXPECT_EQ(inode->fileSize(), 100u);

  // No buffer is left, so the server's size counts again: another client has truncated the file.
  EXPECT_EQ(SizeByGetAttr(fid), 5u);
  EXPECT_EQ(inode->fileSize(), 5u);
}

TEST_F(OpenFiles, NoSizeIsOlderThanWhatThisClientKnows) {
  FidMsg file, found;
  ClientFileAttr attr;
  std::vector<ClientFileAttr> listed;
  int err;
  const struct {
    const char* what;
    int procedure;
    std::function<uint64_t()> size;
  } askers[] = {
      {"walk", PathWalkPlusProc,
       [&] {
         client_->LookupFid("f", &found, true, {.startFid = &dir_, .fattr = &attr});
         return attr.fileSize;
       }},
      {"attributes", GetattrProc, [&] { return client_->DoGetAttr(&file, &attr), attr.fileSize; }},
      {"link", HardLinkProc,
       [&] { return client_->Link(&file, &dir_, "g", &attr), attr.fileSize; }},
      {"listing", ReaddirProc,
       [&] {
         client_->Readdir(&dir_, "/d", &listed, {.dontCacheFids = true});
         return listed.back().fileSize;
       }},
      {"create", CreateProc,
       [&] {
         const ClientFileAttr wanted;
         client_->Close(client_->Create(&dir_, "f", &wanted, nullptr, &err, &attr), false);
         return attr.fileSize;
       }},
  };
  // In each case below, the server's reply tells a size of 5.
  Inode* open = nullptr;
  const auto write = [&](uint64_t end) { open->BufferBegun(), open->set_filesize(end); };
  const auto close = [&] { client_->Close(std::exchange(open, nullptr), false); };
  const auto cut = [&] { client_->LocalTruncate(&file, nullptr, 2); };
  const auto hearOf = [&](uint64_t size) {
    AttrMsg attrs;
    attrs.set_size(size);
    itab_.CacheThisInode(file, attrs, itab_.Stamp());
  };
  const auto nothing = [] {};
  const struct {
    const char* what;
    std::function<void()> before, meanwhile;
    uint64_t size;
  } changes[] = {
      {"unsent", [&] { write(100); }, nothing, 100},
      {"just written", [&] { write(100); }, [&] { open->BufferEnded(); }, 100},
      {"written and closed", [&] { write(100); }, [&] { open->BufferEnded(), close(); }, 100},
      {"written long ago, then cut by another", [&] { write(100), open->BufferEnded(); }, nothing,
       5},
      {"written by another, as a faster reply tells", nothing, [&] { hearOf(100); }, 100},
      {"cut by another, as a faster reply tells", nothing, [&] { hearOf(3); }, 3},
      {"written by another, then cut", [&] { hearOf(100); }, nothing, 5},
      {"cut", nothing, cut, 2},
      {"cut and closed", nothing, [&] { cut(), close(); }, 2},
      {"cut while not cached", close, cut, 2},
      {"cut, then written by the next opener", [&] { write(100); },
       [&] {
         open->BufferEnded(), close(), cut();
         open = Open(file);
         write(3), open->BufferEnded(), close();
       },
       3},
  };
  for (const bool isFuse : {false, true}) {
    client_->isFuseClient_ = isFuse;
    for (const auto& asker : askers) {
      for (const auto& change : changes) {
        SCOPED_TRACE(testing::Message() << asker.what << ", " << change.what << ", " << isFuse);
        open = Make("f", "hello");
        file = files_.FidOf("/d/f");
        change.before();
        Inject(asker.procedure, {.forge = [&](standin::Frame&) { change.meanwhile(); }});
        EXPECT_EQ(asker.size(), change.size);
        Heal();
        if (open && open->HasUnwrittenBuffers()) open->BufferEnded();
        if (open) close();
        for (const std::string& name : files_.List("/d")) files_.Remove("/d/" + name);
      }
    }
  }
}

TEST_F(OpenFiles, ANewTimeOutdatesPagesUnlessItsReplyMayBeOld) {
  Inode* const inode = Make("f", "hello");
  const Fid fid = inode->primaryFid();
  AttrMsg told = files_.Stat("/d/f");
  const auto outdates = [&](WriteStamp asked) {
    const uint64_t version = inode->changes().version;
    ClientFileAttr attr;
    itab_.NoteAttrs(fid, told, asked, &attr);
    return inode->changes().version > version;
  };
  EXPECT_FALSE(outdates(itab_.Stamp())) << "the known time";
  told.mutable_mtime()->set_sec(1000);
  WriteStamp asked = itab_.Stamp();
  inode->BufferBegun(), inode->BufferEnded();
  EXPECT_FALSE(outdates(asked)) << "from before an own write";
  asked = itab_.Stamp();
  itab_.CacheThisInode(fid, files_.Stat("/d/f"), itab_.Stamp());
  EXPECT_FALSE(outdates(asked)) << "overtaken by another reply";

  inode->BufferBegun();
  EXPECT_TRUE(outdates(itab_.Stamp())) << "own bytes that aren't sent yet are no reason";
  inode->BufferEnded();
  EXPECT_FALSE(outdates(itab_.Stamp())) << "told twice";
  const std::pair<const char*, std::function<void(AttrMsg)>> kOwnTimes[] = {
      {"an own write's time", [&](AttrMsg written) { inode->SetAttrsAfterWrite(&written); }},
      {"a time that this client has set", [&](AttrMsg set) { itab_.UpdateFattrMTime(fid, set); }},
  };
  for (const auto& [what, tell] : kOwnTimes) {
    for (const bool isLate : {false, true}) {
      told.mutable_mtime()->set_sec(told.mtime().sec() + 1 + isLate);
      const uint64_t version = inode->changes().version;
      tell(told);
      EXPECT_EQ(inode->changes().version > version, isLate) << what;
    }
  }
  asked = itab_.Stamp();
  itab_.CacheThisInode(fid, files_.Stat("/d/f"), itab_.Stamp());
  const uint64_t version = inode->changes().version;
  itab_.CacheThisInode(fid, told, asked);
  EXPECT_GT(inode->changes().version, version) << "overtaken, but taken over";
  told.clear_mtime();
  EXPECT_FALSE(outdates(itab_.Stamp())) << "no time";
  client_->Close(inode, false);
}

TEST_F(OpenFiles, ATruncationCountsOnceTheServerHasAgreed) {
  Inode* const inode = Make("f", "hello");
  const Fid fid = inode->primaryFid();
  inode->BufferBegun();
  Inject(SetattrSUProc, {.status = EACCES});
  EXPECT_EQ(Truncate(fid, 2), EACCES);
  EXPECT_EQ(inode->fileSize(), 5u);
  EXPECT_EQ(inode->changes().version, 0u);
  Heal();

  const WriteStamp asked = itab_.Stamp();
  const AttrMsg overtaken = files_.Stat("/d/f");
  EXPECT_EQ(Truncate(fid, 2), 0);
  itab_.CacheThisInode(fid, overtaken, asked);
  EXPECT_EQ(inode->fileSize(), 2u);
  EXPECT_EQ(inode->changes().version, 1u);
  EXPECT_EQ(inode->changes().minSeen, 2u);

  // Pages behind the old end are out of date, too.
  const FidMsg node = fid.ToMsg();
  client_->LocalTruncate(&node, nullptr, 1);
  EXPECT_EQ(Truncate(fid, 4), 0);
  EXPECT_EQ(inode->fileSize(), 4u);
  EXPECT_EQ(inode->changes().minSeen, 1u);
}

TEST_F(OpenFiles, AFailedAppendGivesBackItsPlaceUnlessOthersHaveAppendedSince) {
  Inode* const inode = Open({1, 100, 1});
  EXPECT_EQ(inode->BeginAppend(0, 10), 0u);
  EXPECT_EQ(inode->BeginAppend(0, 5), 10u);
  inode->EndAppend(0, 10, /*failed=*/true);
  EXPECT_EQ(inode->BeginAppend(0, 10), 15u);
  inode->EndAppend(15, 10, /*failed=*/true);
  EXPECT_EQ(inode->BeginAppend(0, 1), 15u);
}

TEST_F(OpenFiles, TheLastCloseRemovesTheRightName) {
  const std::string longName(250, 'n');
  const struct {
    const char* what;
    std::function<void(Inode*)> meanwhile;  // the file is "f", and also "link"
    Names left;
  } cases[] = {
      {"not marked", [&](Inode*) {}, {"f", "link"}},
      {"marked", [&](Inode* f) { Mark(f); }, {"link"}},
      {"marked, then hidden", [&](Inode* f) { Mark(f), Hide("f"); }, {"link"}},
      {"hidden, then marked", [&](Inode* f) { Hide("f"), Mark(f); }, {"link"}},
      {"by its other name", [&](Inode* f) { Mark(f), Hide("link"); }, {"f"}},
      {"a name of 255 bytes",
       [&](Inode* f) { Rename("f", longName.c_str()), Mark(f), Hide(longName.c_str()); },
       {"link"}},
      {"refreshed and opened again",
       [&](Inode* f) {
         Mark(f), Hide("f");
         SizeByGetAttr(f->primaryFid());
         ClientFileAttr attr;
         attr.name = "link";
         itab_.CreateOrUpdate(
             f->primaryFid(),
             {.fattr = &attr, .getRef = true, .touch = true, .updateIfCreated = true});
         itab_.SetPlace(f, dir_, "link");
         client_->Close(f, true);
         EXPECT_TRUE(files_.Exists("/d/.fusef"));
       },
       {"link"}},
      {"the hidden name moves on",
       [&](Inode* f) { Mark(f), Hide("f"), Rename(".fusef", "g"), Rename("link", "h"); },
       {"h"}},
      {"another link moves", [&](Inode* f) { Hide("f"), Rename("link", "g"), Mark(f); }, {"g"}},
      {"a name that only looks hidden",
       [&](Inode* f) { Rename("f", ".fuserc"), Mark(f), Hide("link"); },
       {".fuserc"}},
      {"a new file has the name",
       [&](Inode* f) { Mark(f), files_.Remove("/d/f"), files_.MakeFile("/d/f"); },
       {"f", "link"}},
      {"a link to it has the name",
       [&](Inode* f) { Mark(f), files_.Remove("/d/f"), files_.MakeSymlink("/d/f", "/d/link"); },
       {"f", "link"}},
      {"invalidated by force",
       [&](Inode* f) {
         Mark(f), itab_.Invalidate(f->primaryFid(), true), Hide("f");
         EXPECT_TRUE(itab_.IsMarkedForDelete(f->primaryFid()));
       },
       {"link"}},
      {"the mark taken back", [&](Inode* f) { Mark(f), itab_.UnmarkDelete(f); }, {"f", "link"}},
      {"another client's business",
       [&](Inode* f) { Mark(f), f->set_primary(false); },
       {"f", "link"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Inode* const inode = Make("f");
    const Fid fid = inode->primaryFid();
    files_.MakeHardLink("/d/link", "/d/f");
    c.meanwhile(inode);
    EXPECT_EQ(client_->Close(inode, true), 0);
    EXPECT_EQ(files_.List("/d"), c.left);
    EXPECT_FALSE(itab_.IsMarkedForDelete(fid));
    EXPECT_EQ(itab_.MarkDelete(fid, dir_), nullptr);
    for (const std::string& name : files_.List("/d")) files_.Remove("/d/" + name);
  }
}

TEST_F(OpenFiles, AMarkInAnotherDirectoryRemovesNoNameThatIsKnown) {
  Inode* const inode = Make("f");
  const FidMsg other = files_.MakeDir("/e");
  files_.MakeHardLink("/e/f", "/d/f");
  itab_.DecrementRef(itab_.MarkDelete(inode->primaryFid(), other));
  client_->Close(inode, true);
  EXPECT_TRUE(files_.Exists("/d/f"));
}

TEST_F(OpenFiles, ANewModeOutdatesPagesAndAChangeSaysWhetherTheOwnerIsChecked) {
  const FidMsg file = files_.MakeFile("/d/f", "hello", {.mode = 0444, .uid = 1001});
  Inode* const inode = Open(file);
  ThreadIdentity ann(TestUser(1001));
  ClientFileAttr change;
  change.mask = ModeBit;
  change.mode = 0400;
  ASSERT_EQ(client_->SetAttr(&file, &change, false), 0);
  EXPECT_GT(inode->changes().since, 0u);

  change.mask = TruncateBit;
  EXPECT_EQ(client_->SetAttr(&file, &change, true), EACCES);
  EXPECT_EQ(client_->SetAttr(&file, &change, false), 0);
}

TEST_F(OpenFiles, TheUnlinkIsTheMarkersAndHoldsNobodyUp) {
  Inode* const inode = Make("f");
  {
    ThreadIdentity ann(TestUser(1001));
    Mark(inode);
  }
  std::promise<void> sent, goOn;
  Forge<UnlinkResponse>(UnlinkProc, [&](UnlinkResponse*) {
    sent.set_value();
    goOn.get_future().wait();
  });
  std::thread closer([&] {
    ThreadIdentity bob(TestUser(1002));
    client_->Close(inode, true);
    EXPECT_EQ(client_->GetThreadLocalUserId(), 1002u);
  });
  EXPECT_EQ(sent.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
  auto other = std::async([&] { client_->Close(Open({1, 9999, 1}), true); });
  EXPECT_EQ(other.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  goOn.set_value();
  closer.join();
  EXPECT_EQ(Requests<UnlinkRequest>(UnlinkProc).at(0).creds().uid(), 1001u);
}

TEST_F(OpenFiles, WhoeverIsLastUnlinksOnce) {
  constexpr int Rounds = 100;
  for (int i = 0; i < Rounds; ++i) {
    Inode* const inode = Make("f");
    itab_.Pin(inode);
    ASSERT_EQ(itab_.MarkDelete(inode->primaryFid(), dir_), inode);
    const std::function<void()> drops[] = {[&] { client_->Close(inode, false); },
                                           [&] { itab_.Unpin(inode); },
                                           [&] { itab_.DecrementRef(inode); }};
    if (i < 3) {
      for (int k = 0; k < 3; ++k) {
        EXPECT_TRUE(files_.Exists("/d/f"));
        drops[(i + k) % 3]();
      }
    } else {
      const std::jthread threads[] = {std::jthread(drops[0]), std::jthread(drops[1]),
                                      std::jthread(drops[2])};
    }
    ASSERT_FALSE(files_.Exists("/d/f"));
  }
  EXPECT_EQ(Calls(UnlinkProc), Rounds);
}

TEST_F(OpenFiles, ReadersOfBothCachesNeverSeeAnotherFile) {
  FidCache& paths = *client_->fidCache_;
  std::vector<std::jthread> threads;
  for (uint32_t t = 0; t < 4; ++t) {
    threads.emplace_back([&, t] {
      for (uint32_t i = 0; i < 5000; ++i) {
        const Fid fid(1, (i + t) % 16, 1);
        const std::string path = "/" + std::to_string(fid.cinum());
        ClientFileAttr attr;
        if (Fid found; paths.GetFidFromCache(path, &found)) {
          ASSERT_EQ(found, fid);
        }
        if (itab_.FillFattrFromInodeCache(fid, &attr)) {
          ASSERT_EQ(attr.fileSize, fid.cinum());
        }
        attr.fileSize = fid.cinum();
        Inode* const inode = itab_.CreateOrUpdate(
            fid, {.fattr = &attr, .getRef = i % 3 == 0, .touch = true, .updateIfCreated = true});
        paths.CreateFidCacheEntry(path, fid);
        const char* const prefix = "/1";
        if (i % 7 == 0) paths.PurgeFidCacheEntries(1, &prefix);
        if (i % 11 == 0) client_->DeletePathFromCache(path.c_str());
        if (i % 50 == 0) clock().Advance(1000);
        if (i % 3 == 0) client_->Close(inode, false);
      }
    });
  }
}

TEST_F(OpenFiles, APurgeCountsOnceItsPathsAreGone) {
  FidCache& paths = *client_->fidCache_;
  for (uint32_t i = 0; i < 5000; ++i) {
    paths.CreateFidCacheEntry("/d/" + std::to_string(i), Fid(1, i, 1));
  }
  paths.CreateFidCacheEntry("/d/last", dir_);
  const PurgeCount before = paths.Purges();
  const char* const prefix = "/d/";
  std::jthread purge([&] { paths.PurgeFidCacheEntries(1, &prefix); });
  while (paths.Purges() == before) std::this_thread::yield();
  Fid fid;
  EXPECT_FALSE(paths.GetFidFromCache("/d/last", &fid));
}

}  // namespace
}  // namespace vorl::fs
