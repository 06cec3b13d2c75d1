// How the client creates and opens files, devices and directories.

#include <cstdlib>
#include <functional>

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/names/changes_testing.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

using standin::Change;

TEST_F(Changes, OnlyARequestThatWasSentAgainCanMeetItsOwnFile) {
  EXPECT_EQ(Create("f"), 0);
  EXPECT_EQ(Create("f"), EEXIST) << "at the same instant";
  Inject(CreateProc, {.loseReply = true, .hangUp = true});
  EXPECT_EQ(Create("g"), 0);
  EXPECT_EQ(Calls(CreateProc), 4);

  files_.MakeFile("/theirs");
  Inject(CreateProc, {.loseReply = true, .hangUp = true});
  EXPECT_EQ(Create("theirs"), EEXIST);
  EXPECT_EQ(Create("vorl"), EISDIR);
}

TEST_F(Changes, CreateTrustsNoReplyAndCachesNoLink) {
  Inject(CreateProc, {.forge = Change<CreateResponse>([](auto* reply) { reply->clear_child(); })});
  EXPECT_EQ(Create("a"), EINVAL);
  Inject(CreateProc,
         {.forge = Change<CreateResponse>([](auto* reply) { reply->clear_postchildattr(); })});
  EXPECT_EQ(Create("b"), EINVAL);

  const Fid volume = files_.MakeVolume("/vol", "v");
  files_.MakeSymlink("/link", "/vol");
  for (const char* path : {"/vol", "/link"}) {
    EXPECT_EQ(Create(path + 1, path), EEXIST);
    ASSERT_EQ(Lookup(path), 0);
    EXPECT_EQ(Fid(fid_), volume) << path;
  }
}

TEST_F(Changes, OpensByPath) {
  const Fid file = files_.MakeFile("/d/f");
  files_.MakeSymlink("/d/link", "/d/f");
  files_.MakeSymlink("/d/away", "/vorl/other/x");
  const struct {
    const char* path;
    int code;
  } cases[] = {{"/d/f", 0},    {"/d/link", 0},      {"/vorl/standin/d/f", 0},
               {"/d", EINVAL}, {"/d/none", ENOENT}, {"/d/away", PathLeavesCluster}};
  // A server may leave out the type of a regular file.
  const auto omitType = [](PathWalkPlusResponse* reply) {
    for (PathWalkComponentResult& result : *reply->mutable_presult()) {
      if (result.attr().type() == FTRegular) result.mutable_attr()->clear_type();
    }
  };
  Forge<PathWalkPlusResponse>(PathWalkPlusProc, omitType, 1000);
  for (const bool parentIsCached : {false, true}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.path << (parentIsCached ? ", parent cached" : ""));
      clock().Advance(10'000);
      if (parentIsCached) Lookup("/d");
      int err = 0;
      char* trail = nullptr;
      Inode* const inode = client_->Open(c.path, &err, true, &trail);
      EXPECT_EQ(err, c.code);
      EXPECT_STREQ(trail, c.code == PathLeavesCluster ? "/vorl/other/x" : nullptr);
      free(trail);
      ASSERT_EQ(inode != nullptr, c.code == 0);
      if (!inode) continue;
      EXPECT_EQ(inode->primaryFid(), file);
      client_->Close(inode, false);
      ASSERT_EQ(Lookup(c.path, false), 0);
      EXPECT_EQ(Fid(fid_) == file, c.path != std::string("/d/link"));
    }
  }
}

TEST_F(Changes, AnOpenGetsOverACachedParentThatIsGone) {
  files_.MakeDir("/d");
  ASSERT_EQ(Lookup("/d"), 0);
  files_.Remove("/d");
  const Fid file = files_.MakeFile("/d/f");
  int err = 0;
  Inode* const inode = client_->Open("/d/f", &err, true, nullptr);
  ASSERT_NE(inode, nullptr) << err;
  EXPECT_EQ(inode->primaryFid(), file);
  client_->Close(inode, false);
  EXPECT_FALSE(Cached("/d"));
}

TEST_F(Changes, AnOpenBesideACachedParentHidesNoVolume) {
  files_.MakeVolume("/d/vol", "projects");
  ASSERT_EQ(Lookup("/d"), 0);
  int err = 0;
  EXPECT_EQ(client_->Open("/d/vol", &err, true, nullptr), nullptr);
  ASSERT_TRUE(Cached("/d/vol"));
  ClientFileAttr attr;
  ASSERT_EQ(client_->LookupFid("/d/vol", &fid_, true, {.fattr = &attr}), 0);
  EXPECT_EQ(attr.volAttr ? attr.volAttr->volName : "", "projects");
}

TEST_F(Changes, TheClustersOwnPathStaysItsRoot) {
  ASSERT_EQ(Lookup("/vorl"), 0);
  int err = 0;
  Inode* const inode = client_->Open("/vorl/standin", &err, false, nullptr);
  ASSERT_NE(inode, nullptr) << err;
  client_->Close(inode, false);
  ASSERT_EQ(Mkdirs("/vorl/", "standin"), 0);
  EXPECT_EQ(Fid(fid_), Fid(root_));
  EXPECT_EQ(files_.List("/vorl"), Names{});

  // With two slashes, the path does lead into /vorl.
  ASSERT_EQ(Mkdirs("/vorl//standin/x"), 0);
  EXPECT_EQ(Lookup("/x"), ENOENT);
  ASSERT_EQ(List("/vorl"), 0);
  ASSERT_EQ(Lookup("/vorl/standin"), 0);
  EXPECT_EQ(Fid(fid_), Fid(root_));
}

TEST_F(Changes, NewFilesGetWhatWasAskedFor) {
  ClientFileAttr wanted, got;
  wanted.mode = 0640;
  wanted.mask = ChunkSizeBit;
  wanted.chunkSize = 1 << 20;
  int err;
  uint64_t bytes = 0;
  Forge<CreateResponse>(CreateProc, [](auto* reply) { reply->set_containernumblocks(3); });
  client_->Close(client_->Create(&root_, "f", &wanted, nullptr, &err, &got, &bytes), false);
  EXPECT_EQ(bytes, 24576u);
  ASSERT_EQ(client_->TraverseAndCreateDirs(
                "/a", "b", {.mask = CompressBit | ChunkSizeBit, .mode = 0450, .chunkSize = 2 << 20},
                &fid_),
            0);
  ASSERT_EQ(client_->Mkdir(&root_, "c", {.mode = 0700, .chunkSize = 2 << 20}, &fid_), 0);
  const struct {
    const char* path;
    uint32_t mode;
    uint64_t chunkSize;
    bool compress;
  } cases[] = {{"/f", 0640, 1 << 20, false},
               {"/a", 0750, 2 << 20, true},
               {"/a/b", 0450, 2 << 20, true},
               {"/c", 0700, 256 << 20, false}};
  for (const auto& c : cases) {
    const AttrMsg attr = files_.Stat(c.path);
    EXPECT_EQ(attr.mode(), c.mode) << c.path;
    EXPECT_EQ(attr.chunksize(), c.chunkSize) << c.path;
    EXPECT_EQ(attr.cancompress(), c.compress) << c.path;
  }

  EXPECT_EQ(client_->TraverseAndCreateDirs("/x/y", "z", {.mode = 0755, .onTheWay = false}, &fid_),
            ENOENT);
  const std::string parent = "/x" + std::string(4088, '/');
  EXPECT_EQ(Mkdirs(parent.c_str(), "12345"), EINVAL);
  EXPECT_FALSE(files_.Exists("/x"));
  EXPECT_EQ(Mkdirs(parent.c_str(), "1234"), 0);
}

TEST_F(Changes, AFileThatHasBeenUsedIsNobodysOwnCreation) {
  const std::function<void(AttrMsg*)> changes[] = {
      [](AttrMsg* attr) { attr->set_size(1); },
      [](AttrMsg* attr) { attr->mutable_mtime()->set_husec(attr->mtime().husec() + 1); },
      [](AttrMsg* attr) { attr->mutable_atime()->set_sec(attr->atime().sec() + 1); }};
  for (const auto& change : changes) {
    Inject(CreateProc, {.loseReply = true, .hangUp = true});
    Forge<CreateResponse>(CreateProc, [&](auto* reply) { change(reply->mutable_postchildattr()); });
    EXPECT_EQ(Create("f"), EEXIST) << &change - changes;
    files_.Remove("/f");
  }
}

TEST_F(Changes, OpeningByNameFollowsNoLink) {
  files_.MakeFile("/f");
  files_.MakeSymlink("/link", "/f");
  int err = 0;
  EXPECT_EQ(client_->OpenFid(&root_, "link", nullptr, 0, &err), nullptr);
  EXPECT_EQ(err, EINVAL);
}

TEST_F(Changes, AnOpenSeesAllThatOthersHaveWrittenBefore) {
  files_.MakeFile("/f", "old");
  const auto open = [&] {
    int err = 0;
    Inode* const inode = client_->Open("/f", &err, true, nullptr);
    EXPECT_EQ(err, 0);
    return inode;
  };
  ClientFileAttr attr;
  ASSERT_EQ(client_->LookupFid("/f", &fid_, true, {.fattr = &attr}), 0);
  Inode* first = nullptr;
  uint64_t size = attr.fileSize;
  for (const int millis : {0, 0, 2000, 2000}) {
    clock().Advance(millis);
    files_.Write("/f", size++, "x");
    Inode* const inode = open();
    EXPECT_EQ(inode->fileSize(), size) << (first ? "it is open already" : "it was looked for");
    if (first) client_->Close(inode, false);
    if (!first) first = inode;
  }
  client_->Close(first, false);
  first = open();
  EXPECT_EQ(Calls(PathWalkPlusProc), 1 + 5) << "one for each open";
  EXPECT_EQ(Calls(GetattrProc), 0);

  files_.Remove("/f");
  const Fid successor = files_.MakeFile("/f");
  clock().Advance(2000);
  Inode* const second = open();
  EXPECT_EQ(second->primaryFid(), successor);
  EXPECT_TRUE(first->valid()) << "its streams go on";
  client_->Close(second, false);
  client_->Close(first, false);
}

TEST_F(Changes, AnOpenFindsTheFileThatHasTheName) {
  files_.MakeVolume("/vol", "projects");
  const auto open = [&](const char* path) {
    int err = 0;
    Inode* const inode = client_->Open(path, &err, true, nullptr);
    if (!inode) return Fid(0, err, 0);
    client_->Close(inode, false);
    return inode->primaryFid();
  };
  const struct {
    const char* what;
    std::function<void()> enter;
  } ways[] = {
      {"looked up", [&] { Lookup("/vol/d/f"); }},
      {"opened", [&] { open("/vol/d/f"); }},
      {"opened where the directory is cached", [&] { Lookup("/vol/d"), open("/vol/d/f"); }},
      {"listed", [&] { List("/vol/d"); }},
      {"made",
       [&] {
         const FidMsg dir = files_.FidOf("/vol/d");
         ClientFileAttr wanted, got;
         int err;
         files_.Remove("/vol/d/f");
         client_->Close(client_->Create(&dir, "f", &wanted, "/vol/d/f", &err, &got), false);
       }},
  };
  const auto moveAway = [&] { files_.Rename("/vol/d/f", "/vol/d/f.1"); };
  const struct {
    const char* what;
    std::function<void()> change;
    const char* found;  // the path of the file that an open finds, or null for none
  } changes[] = {
      {"nothing", [] {}, "/vol/d/f"},
      {"moved away", moveAway, nullptr},
      {"replaced", [&] { moveAway(), files_.MakeFile("/vol/d/f"); }, "/vol/d/f"},
      {"replaced by a link", [&] { moveAway(), files_.MakeSymlink("/vol/d/f", "/vol/d/f.1"); },
       "/vol/d/f.1"},
      {"moved away from a directory that has moved",
       [&] {
         files_.Rename("/vol/d", "/vol/e");
         files_.Rename("/vol/e/f", "/vol/f");
         files_.MakeFile("/vol/d/f");
       },
       "/vol/d/f"},
  };
  for (const auto& way : ways) {
    for (const auto& change : changes) {
      SCOPED_TRACE(testing::Message() << way.what << ", " << change.what);
      files_.MakeFile("/vol/d/f");
      way.enter();
      ASSERT_TRUE(Cached("/vol/d/f"));
      change.change();
      const int walks = Calls(PathWalkPlusProc), others = Calls(GetattrProc);
      EXPECT_EQ(open("/vol/d/f"),
                change.found ? Fid(files_.FidOf(change.found)) : Fid(0, ENOENT, 0));
      if (&change == changes) {
        EXPECT_EQ(Calls(PathWalkPlusProc) - walks, 1);
        EXPECT_EQ(Calls(GetattrProc), others);
      }
      for (const std::string& name : files_.List("/vol")) files_.Remove("/vol/" + name);
      Purge("");
    }
  }
}

TEST_F(Changes, AnOpenNeedsTheRightToSearchTheDirectory) {
  files_.MakeFile("/d/f");
  ThreadIdentity ann(TestUser(1001));
  for (const auto& [mode, code] : {std::pair{0755, 0}, {0744, EACCES}, {0755, 0}}) {
    files_.Change("/d", {.mode = static_cast<uint32_t>(mode), .uid = 1002});
    int err = 0;
    client_->Close(client_->Open("/d/f", &err, true, nullptr), false);
    EXPECT_EQ(err, code) << std::oct << mode;
  }
}

TEST_F(Changes, AnOpenSeesAllOfAFileWhosePathAnotherThreadEnters) {
  const Fid file = files_.MakeFile("/d/f", "old");
  int err = 0;
  Inode* const first = client_->Open("/d/f", &err, true, nullptr);
  clock().Advance(10'000);
  ASSERT_EQ(Lookup("/d"), 0);
  files_.Write("/d/f", 3, " and new");
  const auto enter = [&](standin::Frame&) {
    client_->fidCache_->CreateFidCacheEntry("/d/f", file);
  };
  Inject(PathWalkPlusProc, {.times = 2, .status = ESTALE, .forge = enter});
  Inode* const second = client_->Open("/d/f", &err, true, nullptr);
  ASSERT_EQ(second, first) << err;
  EXPECT_EQ(second->fileSize(), 11);
  client_->Close(second, false);

  Purge("/d/f");
  ASSERT_EQ(Lookup("/d"), 0);
  const auto enterAndReplace = [&](standin::Frame& frame) {
    enter(frame);
    files_.Remove("/d/f");
    files_.MakeFile("/d/f", "the next");
  };
  Inject(PathWalkPlusProc, {.status = ESTALE});
  Inject(PathWalkPlusProc, {.status = ESTALE, .forge = enterAndReplace});
  Inode* const next = client_->Open("/d/f", &err, true, nullptr);
  ASSERT_TRUE(next) << err;
  EXPECT_EQ(next->fileSize(), 8);
  client_->Close(next, false);
  client_->Close(first, false);
}

TEST_F(Changes, AnOpenOnASoftMountEndsAfterThreeAttempts) {
  client_->cidCache_.setHardMount(false);
  files_.MakeFile("/f");
  int err = 0;
  Inode* const first = client_->Open("/f", &err, true, nullptr);
  clock().Advance(2000);
  client_->Close(client_->Open("/f", &err, true, nullptr), false);
  clock().Advance(2000);
  int attempts = 0;
  for (const int procedure : {GetattrProc, PathWalkPlusProc}) {
    const auto count = [&](standin::Frame&) { ++attempts; };
    Inject(procedure, {.times = 99, .forge = count, .loseReply = true, .hangUp = true});
  }
  EXPECT_EQ(client_->Open("/f", &err, true, nullptr), nullptr);
  EXPECT_EQ(err, EAGAIN);
  EXPECT_EQ(attempts, 3);
  Heal();
  client_->Close(first, false);
}

TEST_F(Changes, EveryWayToOpenFindsTheSameFileAndKeepsItsUnsentBytes) {
  files_.MakeFile("/f");
  const FidMsg fid = files_.FidOf("/f");
  int err = 0;
  Inode* const first = client_->Open(&fid, &err, true);
  ASSERT_NE(first, nullptr) << err;
  first->BufferBegun();
  first->set_filesize(100);

  ClientFileAttr wanted, got;
  for (Inode* const again :
       {client_->Open(&fid, &err, true), client_->Open("/f", &err, true, nullptr),
        client_->OpenFid(&root_, "f", nullptr, 0, &err),
        client_->OpenFidWithParams(&fid, nullptr, 0, 0, 5, &err),
        client_->Create(&root_, "f", &wanted, "/f", &err, &got)}) {
    ASSERT_EQ(again, first);
    client_->Close(again, false);
  }
  EXPECT_EQ(first->fileSize(), 100);
  EXPECT_EQ(got.fileSize, 100);

  // Once the buffered bytes are written, the server's size counts again.
  first->BufferEnded();
  client_->Close(client_->Open(&fid, &err, true), false);
  EXPECT_EQ(first->fileSize(), 0);
  // But a caller of OpenFidWithParams may know of more bytes, and passes the size.
  client_->Close(client_->OpenFidWithParams(&fid, nullptr, 0, 0, 7, &err), false);
  EXPECT_EQ(first->fileSize(), 7);
  client_->Close(first, false);

  EXPECT_EQ(client_->Open(&root_, &err, true), nullptr);
  EXPECT_EQ(err, EINVAL);
  EXPECT_EQ(client_->OpenFid(&root_, "vorl", nullptr, 0, &err), nullptr);
}

TEST_F(Changes, MakesDevicesAndFilesWithoutAName) {
  ClientFileAttr wanted, got;
  wanted.mode = 0600;
  wanted.filesubType = FSTDevChar;
  wanted.major = 10;
  wanted.minor = 229;
  int err = -1;
  Inject(CreateDevProc, {.loseReply = true, .hangUp = true});
  client_->CreateDevice(&root_, "dev", &wanted, "/dev", &err, &got);
  EXPECT_EQ(err, 0);
  EXPECT_EQ(got.fileType, FTDevice);
  EXPECT_EQ(got.minor, 229);
  client_->CreateDevice(&root_, "dev", &wanted, "/dev", &err, &got);
  EXPECT_EQ(err, EEXIST);
  wanted.filesubType = 1000;
  client_->CreateDevice(&root_, "odd", &wanted, nullptr, &err, &got);
  EXPECT_EQ(err, EINVAL);

  wanted.keytype = 1000;
  EXPECT_EQ(client_->CreateKvStore(&root_, "kv", &wanted), EINVAL);
  wanted.keytype = FSKeyType_MAX;
  EXPECT_EQ(client_->CreateKvStore(&root_, "kv", &wanted), 0);

  CredentialsMsg creds;
  const auto dangling = [&] {
    return client_->CreateDanglingWithTimeout(root_.cid(), nullptr, FTRegular, FileSubType_MIN,
                                              &creds, &fid_);
  };
  EXPECT_EQ(dangling(), EINVAL) << "it would be root's";
  EXPECT_EQ(Calls(CreateDanglingWithTimeoutProc), 0);
  client_->AddCredentials(&creds);
  ASSERT_EQ(dangling(), 0);
  ASSERT_EQ(client_->GetAttr(&fid_, &got), 0);
  EXPECT_EQ(got.chunkSize, 0);
}

TEST_F(Changes, MkdirsMakesWhatIsMissingWithACallForEach) {
  files_.MakeDir("/a");
  ASSERT_EQ(Mkdirs("/a/b/c", "d"), 0);
  EXPECT_EQ(Fid(fid_), Fid(files_.FidOf("/a/b/c/d")));
  EXPECT_EQ(Calls(MkdirSUProc), 3);
  EXPECT_EQ(Lookup("/a/b"), 0);
  EXPECT_EQ(Mkdirs("/a/b/c", "e"), 0);
  EXPECT_EQ(Calls(PathWalkPlusProc), 1);

  files_.Remove("/a/b");
  EXPECT_EQ(Mkdirs("/a/b/c", "f"), 0) << "the cached parent is stale";
  EXPECT_TRUE(files_.Exists("/a/b/c/f"));
}

TEST_F(Changes, MkdirsCachesNoPathUnderAWrongName) {
  files_.MakeVolume("/vol", "v");
  ASSERT_EQ(Mkdirs("/vol/x/y"), 0);
  EXPECT_EQ(Lookup("/x"), ENOENT);

  const Fid link = files_.MakeSymlink("/link", "/vol/x");
  ASSERT_EQ(Mkdirs("/", "link"), 0);
  EXPECT_EQ(Fid(fid_), Fid(files_.FidOf("/vol/x")));
  ASSERT_EQ(Lookup("/link", false), 0);
  EXPECT_EQ(Fid(fid_), link);

  const Fid dangling = files_.MakeSymlink("/d/new", "/new");
  ASSERT_EQ(Mkdirs("/d/new"), 0);
  ASSERT_EQ(Lookup("/d/new", false), 0);
  EXPECT_EQ(Fid(fid_), dangling);
}

TEST_F(Changes, MkdirsGoesThroughNoFile) {
  files_.MakeFile("/f");
  files_.MakeSymlink("/link", "/f");
  for (const char* when : {"walked", "cached"}) {
    EXPECT_EQ(Mkdirs("/f"), EEXIST) << when;
    EXPECT_EQ(Mkdirs("/f", "x"), ENOTDIR) << when;
    EXPECT_EQ(Mkdirs("/f/x/y"), ENOTDIR) << when;
    EXPECT_EQ(Mkdirs("/", "f"), EEXIST) << when;
    EXPECT_EQ(Mkdirs("/", "link"), EEXIST) << when;
  }
}

}  // namespace
}  // namespace vorl::fs
