// Links, renames and removals of single files, scans of key-value files, and replies that come too
// late for the cache of paths or would keep the client in a loop.

#include <functional>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/changes_testing.h"

namespace vorl::fs {
namespace {

using standin::Change;

// Each call is run against each race. The purge happens while the request is under way, and the
// reply then carries a fid that may be out of date. It may be cached only if the purge didn't
// concern its path.
TEST_F(Changes, AReplyThatAPurgeHasOvertakenCachesNothingBelowIt) {
  FidMsg dir;
  ClientFileAttr wanted, got;
  wanted.filesubType = FSTDevPipe;
  int err;
  const struct {
    const char* what;
    int procedure;
    const char* path;
    std::function<void()> call;
  } cases[] = {
      {"walk", PathWalkPlusProc, "/d/f", [&] { Lookup("/d/f"); }},
      {"listing", ReaddirProc, "/d/f", [&] { List("/d"); }},
      {"open", PathWalkPlusProc, "/d/f",
       [&] {
         // With the parent already cached, Open has a known directory to start from, and the purge
         // has to defeat that too.
         client_->fidCache_->CreateFidCacheEntry("/d", dir);
         client_->Close(client_->Open("/d/f", &err, true, nullptr), false);
       }},
      {"create", CreateProc, "/d/n",
       [&] { client_->Close(client_->Create(&dir, "n", &wanted, "/d/n", &err, &got), false); }},
      {"device", CreateDevProc, "/d/n",
       [&] { client_->CreateDevice(&dir, "n", &wanted, "/d/n", &err, &got); }},
      {"mkdirs", MkdirSUProc, "/d/n", [&] { Mkdirs("/d/n"); }},
      {"mkdirs in a cached parent", MkdirSUProc, "/d/n", [&] { Lookup("/d"), Mkdirs("/d", "n"); }},
  };
  for (const auto& c : cases) {
    const struct {
      const char* what;
      std::function<void()> meanwhile;
      bool cached;
    } races[] = {
        {"its directory purged", [&] { Purge("/vorl/standin/d"); }, false},
        {"itself dropped", [&] { client_->DeletePathFromCache(c.path); }, false},
        {"another purged", [&] { Purge("/e"); }, true},
        {"purged long before the reply",
         [&] {
           // The purge that matters comes first and 199 others follow, so it must count even when
           // it is no longer among the latest.
           for (int i = 0; i < 200; ++i) Purge(i == 0 ? "/d" : "/e");
         },
         false},
    };
    for (const auto& race : races) {
      files_.MakeFile("/d/f");
      // The calls above hold `dir` by reference. The directory is made anew in each round, so its
      // fid has to be fetched again.
      dir = files_.FidOf("/d");
      // The hook leaves the frame as it is. It serves only to run the purge at the moment between
      // request and reply.
      Inject(c.procedure, {.times = 2, .forge = [&](standin::Frame&) { race.meanwhile(); }});
      c.call();
      Heal();
      EXPECT_EQ(Cached(c.path), race.cached) << c.what << ", " << race.what;
      files_.Remove("/d");
      Purge("");
    }
  }
}

// Rename in a mount looks up the name first. When that walk is refused, its error comes back and
// no rename is done.
TEST_F(Changes, AMountRenamesNothingThatItCannotLookUp) {
  client_->isFuseClient_ = true;
  files_.MakeFile("/f");
  Inject(PathWalkPlusProc, {.status = EACCES});
  EXPECT_EQ(client_->Rename(&root_, &root_, "f", "g"), EACCES);
  EXPECT_TRUE(files_.Exists("/f"));
}

// One file gets two names and is opened twice. Only the hidden name may go, and only at the last
// close.
TEST_F(Changes, AFileThatIsRemovedWhileOpenLosesOnlyItsHiddenName) {
  client_->isFuseClient_ = true;
  ClientFileAttr wanted, got;
  wanted.mode = 0644;
  int err;
  // The prefix has 5 letters, so the hidden name has 255, the usual limit for a name.
  const std::string name(250, 'n'), hidden = ".fuse" + name;
  Inode* const inode = client_->Create(&root_, "first", &wanted, nullptr, &err, &got);
  ASSERT_NE(inode, nullptr);
  const FidMsg fid = inode->primaryFid().ToMsg();
  ASSERT_EQ(client_->Link(&fid, &root_, "other"), 0);
  ASSERT_EQ(client_->Rename(&root_, &root_, "first", name.c_str()), 0);
  // MarkDelete hands back a counted reference. It is dropped at once, and the file stays in the
  // table through the open inode.
  client_->itab_->DecrementRef(client_->itab_->MarkDelete(fid, root_));
  ASSERT_EQ(client_->MakeHidden(&root_, name.c_str()), 0);

  // Neither the rename of the other name nor the failed one after it may change which name is
  // removed in the end.
  ASSERT_EQ(client_->Rename(&root_, &root_, "other", "kept"), 0);
  EXPECT_EQ(client_->Rename(&root_, &root_, "none", "kept"), ENOENT);
  Inode* const second = client_->Open("/kept", &err, true, nullptr);
  ASSERT_EQ(second, inode);
  // A new file takes the name that hiding has set free. It must survive, so the removal has to go
  // by the hidden name and not by the earlier one.
  ASSERT_EQ(Create(name.c_str()), 0);
  client_->Close(inode, false);
  EXPECT_TRUE(files_.Exists("/" + hidden));
  client_->Close(second, false);
  EXPECT_EQ(files_.List("/"), Names({"kept", name, "vorl"}));
}

// With no rename since, the name that Create noted with SetPlace is the one that the last close
// removes.
TEST_F(Changes, AMarkedFileThatWasNeverRenamedLosesTheNameItWasMadeWith) {
  ClientFileAttr wanted, got;
  int err;
  Inode* const inode = client_->Create(&root_, "f", &wanted, nullptr, &err, &got);
  ASSERT_NE(inode, nullptr);
  client_->itab_->DecrementRef(client_->itab_->MarkDelete(inode->primaryFid(), root_));
  client_->Close(inode, false);
  EXPECT_FALSE(files_.Exists("/f"));
}

TEST_F(Changes, LoopsThatAServerDrivesEnd) {
  // The forged walk gives the fid of /t for what is looked up, so the way down leads back to the
  // top. Without a check the removal would go round for ever.
  const FidMsg top = files_.MakeDir("/t");
  files_.MakeDir("/t/d");
  Inject(PathWalkPlusProc, {.times = 2, .forge = Change<PathWalkPlusResponse>([top](auto* reply) {
                                          *reply->mutable_presult(0)->mutable_node() = top;
                                        })});
  EXPECT_EQ(RemoveTree(false, "t"), ELOOP);

  // Counted from here, since the removal above may have listed directories too.
  const int listings = Calls(ReaddirProc);
  // A page that is empty and yet not the last brings no progress. The client allows 16 such pages
  // and then gives up with EIO.
  Inject(ReaddirProc, {.times = 99, .forge = Change<ReaddirResponse>([](auto* reply) {
                                      reply->clear_ent();
                                      reply->set_eod(false);
                                    })});
  EXPECT_EQ(RemoveTree(true, "t"), EIO);
  EXPECT_EQ(Calls(ReaddirProc) - listings, 16);

  const FidMsg kv = files_.MakeKvFile("/kv", UintKey);
  KvList list;
  // More is promised without a cookie, so there is no place to go on from, and the scan fails
  // after a single request.
  Inject(KvstoreScanProc, {.forge = Change<KvstoreScanResponse>([](auto* reply) {
                             reply->set_hasmore(true);
                             reply->clear_cookie();
                           })});
  EXPECT_EQ(client_->ScanKV(&kv, "kv", nullptr, nullptr, 0, false, &list), EIO);
  EXPECT_EQ(Calls(KvstoreScanProc), 1);
  // Now there is a cookie, but it is the same each time. The scan makes 17 requests before it
  // gives up, the first page and 16 more, and the total includes the one from the scan above.
  Inject(KvstoreScanProc, {.times = 99, .forge = Change<KvstoreScanResponse>([](auto* reply) {
                                          reply->set_hasmore(true);
                                          reply->mutable_cookie()->set_type(UintKey);
                                        })});
  EXPECT_EQ(client_->ScanKV(&kv, "kv", nullptr, nullptr, 0, false, &list), EIO);
  EXPECT_EQ(Calls(KvstoreScanProc), 1 + 1 + 16);
}

TEST_F(Changes, ScansPageByPage) {
  const FidMsg kv = files_.MakeKvFile("/kv", UintKey);
  KvStoreKey key;
  key.set_type(UintKey);
  // Each key holds its own digit as value, so the joined values show gaps, doubles and a wrong
  // order at once.
  for (int i = 0; i < 10; ++i) {
    key.set_intkey(i);
    files_.Put("/kv", key, std::to_string(i));
  }
  // A limit of 0 means all entries, 5 means the first five, and a negative one still yields a
  // single entry.
  for (const auto& [maxKeys, expected] : {std::pair{0, "0123456789"}, {5, "01234"}, {-1, "0"}}) {
    KvList list;
    ASSERT_EQ(client_->ScanKV(&kv, "kv", nullptr, nullptr, maxKeys, false, &list), 0);
    std::string values;
    for (const KvMsg& entry : list.entries()) values += entry.value();
    EXPECT_EQ(values, expected);
  }
  KvstoreLookupResponse found;
  // The loop has left 9 in `key`.
  ASSERT_EQ(client_->LookupKV(&kv, &key, &found), 0);
  EXPECT_EQ(found.value(), "9");
}

TEST_F(Changes, AScanKeepsItsBoundsAndAFullPageIsNoFailure) {
  const FidMsg kv = files_.MakeKvFile("/kv", UintKey);
  KvStoreKey first, last;
  last.set_type(UintKey);
  for (int i = 0; i < 10; ++i) {
    last.set_intkey(i);
    files_.Put("/kv", last, std::to_string(i));
  }
  // The copy carries over the key type, and both bounds then get their own numbers.
  first = last;
  first.set_intkey(2);
  last.set_intkey(4);
  // The status says only that the page is full, while its entries are good. It is forged twice,
  // for the scan and for the batch after it.
  Forge<KvstoreScanResponse>(KvstoreScanProc, [](auto* reply) { reply->set_status(ENOSPC); }, 2);
  KvList list;
  EXPECT_EQ(client_->ScanKV(&kv, "kv", &first, &last, 0, false, &list), 0);
  // Both bounds belong to the range: keys 2, 3 and 4.
  EXPECT_EQ(list.entries_size(), 3);
  KvstoreScanResponse page;
  EXPECT_EQ(client_->ScanKVBatch(&kv, &first, &last, &page), 0);
  // The batch call returns 0 and leaves the status in the page, so a caller who needs it must look
  // there.
  EXPECT_EQ(page.status(), ENOSPC);
  EXPECT_EQ(page.kvmsg_size(), 3);

  EXPECT_EQ(client_->ScanKVBatch(&kv, &first, nullptr, &page), 0);
  // Without an upper bound one batch stops short of key 9, and the cookie tells how far it came.
  EXPECT_EQ(page.cookie().intkey(), 6u);
  // A batch needs a first key, and the fid must be that of a key-value file, which the root is
  // not.
  EXPECT_EQ(client_->ScanKVBatch(&kv, nullptr, nullptr, &page), EINVAL);
  EXPECT_EQ(client_->ScanKVBatch(&root_, &first, nullptr, &page), EINVAL);
  EXPECT_EQ(page.status(), EINVAL);
}

TEST_F(Changes, LinksAndRenames) {
  const FidMsg file = files_.MakeFile("/f");
  ClientFileAttr attr;
  ASSERT_EQ(client_->Link(&file, &root_, "g", &attr), 0);
  EXPECT_EQ(attr.nlink, 2);
  EXPECT_EQ(client_->MakeHidden(&root_, ""), EINVAL);
  ASSERT_EQ(client_->MakeHidden(&root_, "g"), 0);
  ASSERT_EQ(client_->createSymlink(&root_, "target", "s", &fid_), 0);
  EXPECT_EQ(files_.List("/"), (Names{".fuseg", "f", "s", "vorl"}));
  char target[4];
  // Four bytes hold three letters and the closing zero, so "target" is cut to "tar" and is still a
  // proper string.
  ASSERT_EQ(client_->Readlink(&fid_, target, sizeof target), 0);
  EXPECT_STREQ(target, "tar");
}

// Programs use links as locks. If all clients make their links to the same file, a client whose
// reply got lost can't tell whether the link is its own or another client's.
TEST_F(Changes, ALinkWhoseReplyGotLostMayBeAnothers) {
  const FidMsg file = files_.MakeFile("/f");
  ClientFileAttr attr;
  // Asks for the count before the links are made, so that an answer kept from here would show as
  // wrong in the last check.
  ASSERT_EQ(client_->GetAttr(&(fid_ = file), &attr), 0);
  for (const int procedure : {HardLinkProc, SymlinkProc}) {
    Inject(procedure, {.loseReply = true, .hangUp = true});
  }
  // The first request made the link, and the repeated one found it there. The client reports
  // EEXIST and doesn't claim the link, in contrast to Create.
  EXPECT_EQ(client_->Link(&file, &root_, "hard", &attr), EEXIST);
  EXPECT_EQ(client_->createSymlink(&root_, "/f", "soft", &fid_, &attr), EEXIST);
  // If each client links a file of its own, the link count tells it that it has the lock.
  ASSERT_EQ(client_->GetAttr(&(fid_ = file), &attr), 0);
  EXPECT_EQ(attr.nlink, 2);
}

// A lost reply makes the client send again, and ENOENT may then mean that the first request did
// the work. A first answer of ESTALE means that it did nothing, so there ENOENT must stay an
// error.
TEST_F(Changes, OnlyARequestThatWasSentAgainCanHaveDoneItsWorkBefore) {
  const FidMsg file = files_.MakeFile("/f");
  files_.MakeFile("/other");
  files_.MakeDir("/d");
  const auto loseReply = [&](int procedure) {
    Inject(procedure, {.loseReply = true, .hangUp = true});
  };
  const auto move = [&](const char* to) { return client_->Rename(&root_, &root_, "f", to, &file); };
  // The repeated rename no longer finds "f", but "g" is now the file whose fid was passed, so the
  // call counts as done.
  loseReply(RenameProc);
  EXPECT_EQ(move("g"), 0);
  EXPECT_EQ(move("g"), ENOENT);
  Inject(RenameProc, {.status = ESTALE});
  EXPECT_EQ(move("g"), ENOENT) << "refused at first, it has done nothing";
  // A reply is lost here too, but "other" is a different file from the one passed, so its presence
  // proves nothing.
  loseReply(RenameProc);
  EXPECT_EQ(move("other"), ENOENT);

  loseReply(UnlinkProc);
  EXPECT_EQ(client_->Unlink(&root_, "g"), 0);
  EXPECT_EQ(client_->Unlink(&root_, "g"), ENOENT);
  Inject(UnlinkProc, {.status = ESTALE});
  EXPECT_EQ(client_->Unlink(&root_, "g"), ENOENT);
  loseReply(RmdirProc);
  EXPECT_EQ(client_->Rmdir(&root_, "d"), 0);
  EXPECT_EQ(client_->Rmdir(&root_, "d"), ENOENT);
  Inject(RmdirProc, {.status = ESTALE});
  EXPECT_EQ(client_->Rmdir(&root_, "d"), ENOENT);
  EXPECT_EQ(files_.List("/"), (Names{"other", "vorl"}));
}

}  // namespace
}  // namespace vorl::fs
