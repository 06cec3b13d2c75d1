#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using Names = std::vector<std::string>;
using standin::Change;
using standin::Fault;

class Changes : public testing::Test, protected ClientRig {
 protected:
  explicit Changes(int servers = 1) : ClientRig({.servers = servers}) {}

  int Create(const char* name, const char* path = nullptr) {
    ClientFileAttr wanted, got;
    wanted.mode = 0644;
    int err = -1;
    Inode* const inode = client_->Create(&root_, name, &wanted, path, &err, &got);
    EXPECT_EQ(inode != nullptr, err == 0 || err == EEXIST);
    if (inode) client_->Close(inode, false);
    return err;
  }

  int Mkdirs(const char* parent, const char* child = nullptr) {
    return client_->TraverseAndCreateDirs(parent, child, nullptr, 0, 0755, &fid_, false, 0, true);
  }

  int Lookup(const char* path, bool follow = true) {
    return client_->LookupFid(path, nullptr, nullptr, &fid_, follow);
  }

  int List(const char* path) {
    const FidMsg dir = files_.FidOf(path);
    listed_.clear();
    return client_->Readdir(&dir, path, &listed_, false, false, false, true);
  }

  bool Cached(const char* path) {
    Fid fid;
    return client_->fidCache_->GetFidFromCache(path, &fid);
  }
  void Purge(const char* prefix) { client_->fidCache_->PurgeFidCacheEntries(1, &prefix); }

  int RemoveTree(bool batched, const char* name) {
    return batched ? client_->RmdirsBatched(&root_, name) : client_->Rmdirs(&root_, name);
  }

  standin::FileTree& files_ = cluster_.files();
  const FidMsg root_ = files_.FidOf("/");
  FidMsg fid_;
  std::vector<ClientFileAttr> listed_;
};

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
  ASSERT_EQ(client_->LookupFid("/d/vol", nullptr, nullptr, &fid_, true, nullptr, &attr), 0);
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

  // Written like this, the path does lead into /vorl.
  ASSERT_EQ(Mkdirs("/vorl//standin/x"), 0);
  EXPECT_EQ(Lookup("/x"), ENOENT);
  ASSERT_EQ(List("/vorl"), 0);
  ASSERT_EQ(Lookup("/vorl/standin"), 0);
  EXPECT_EQ(Fid(fid_), Fid(root_));
}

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
           for (int i = 0; i < 200; ++i) Purge(i == 0 ? "/d" : "/e");
         },
         false},
    };
    for (const auto& race : races) {
      files_.MakeFile("/d/f");
      dir = files_.FidOf("/d");
      Inject(c.procedure, {.times = 2, .forge = [&](standin::Frame&) { race.meanwhile(); }});
      c.call();
      Heal();
      EXPECT_EQ(Cached(c.path), race.cached) << c.what << ", " << race.what;
      files_.Remove("/d");
      Purge("");
    }
  }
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
  ASSERT_EQ(client_->TraverseAndCreateDirs("/a", "b", nullptr, CompressBit | ChunkSizeBit, 0450,
                                           &fid_, true, 2 << 20, true),
            0);
  ASSERT_EQ(client_->Mkdir(&root_, "c", 0, 0700, &fid_, true, 2 << 20, nullptr), 0);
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

  EXPECT_EQ(client_->TraverseAndCreateDirs("/x/y", "z", nullptr, 0, 0755, &fid_, false, 0, false),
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

TEST_F(Changes, AMountRenamesNothingThatItCannotLookUp) {
  client_->isFuseClient_ = true;
  files_.MakeFile("/f");
  Inject(PathWalkPlusProc, {.status = EACCES});
  EXPECT_EQ(client_->Rename(&root_, &root_, "f", "g"), EACCES);
  EXPECT_TRUE(files_.Exists("/f"));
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
  ASSERT_EQ(client_->LookupFid("/f", nullptr, nullptr, &fid_, true, nullptr, &attr), 0);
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
  EXPECT_EQ(Calls(GetattrProc), 5) << "one for each open";
  EXPECT_EQ(Calls(PathWalkPlusProc), 1);

  files_.Remove("/f");
  const Fid successor = files_.MakeFile("/f");
  clock().Advance(2000);
  Inode* const second = open();
  EXPECT_EQ(second->primaryFid(), successor);
  EXPECT_TRUE(first->valid()) << "its streams go on";
  client_->Close(second, false);
  client_->Close(first, false);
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

  // Once they are written, the server has the last word again.
  first->BufferEnded();
  client_->Close(client_->Open(&fid, &err, true), false);
  EXPECT_EQ(first->fileSize(), 0);
  // But a caller can have heard of more.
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

TEST_F(Changes, AFileThatIsRemovedWhileOpenLosesOnlyItsHiddenName) {
  client_->isFuseClient_ = true;
  ClientFileAttr wanted, got;
  wanted.mode = 0644;
  int err;
  const std::string name(250, 'n'), hidden = ".fuse" + name;
  Inode* const inode = client_->Create(&root_, "first", &wanted, nullptr, &err, &got);
  ASSERT_NE(inode, nullptr);
  const FidMsg fid = inode->primaryFid().ToMsg();
  ASSERT_EQ(client_->Link(&fid, &root_, "other"), 0);
  ASSERT_EQ(client_->Rename(&root_, &root_, "first", name.c_str()), 0);
  client_->itab_->DecrementRef(client_->itab_->MarkDelete(fid, root_));
  ASSERT_EQ(client_->MakeHidden(&root_, name.c_str()), 0);

  ASSERT_EQ(client_->Rename(&root_, &root_, "other", "kept"), 0);
  EXPECT_EQ(client_->Rename(&root_, &root_, "none", "kept"), ENOENT);
  Inode* const second = client_->Open("/kept", &err, true, nullptr);
  ASSERT_EQ(second, inode);
  ASSERT_EQ(Create(name.c_str()), 0);
  client_->Close(inode, false);
  EXPECT_TRUE(files_.Exists("/" + hidden));
  client_->Close(second, false);
  EXPECT_EQ(files_.List("/"), Names({"kept", name, "vorl"}));
}

TEST_F(Changes, AMarkedFileThatWasNeverRenamedLosesTheNameItWasMadeWith) {
  ClientFileAttr wanted, got;
  int err;
  Inode* const inode = client_->Create(&root_, "f", &wanted, nullptr, &err, &got);
  ASSERT_NE(inode, nullptr);
  client_->itab_->DecrementRef(client_->itab_->MarkDelete(inode->primaryFid(), root_));
  client_->Close(inode, false);
  EXPECT_FALSE(files_.Exists("/f"));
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

TEST_F(Changes, RemovalFollowsNoLink) {
  files_.MakeFile("/outside/keep");
  files_.MakeVolume("/vol", "v");
  files_.MakeFile("/vol/keep");
  const Names before = files_.ListAll("/");
  const int lookups = cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc);
  for (const bool batched : {false, true}) {
    files_.MakeFile("/tree/a/b/f");
    for (const std::string dir : {"/tree/a/", "/"}) {
      files_.MakeSymlink(dir + "symbolic", "/outside");
      files_.MakeVolumeLink(dir + "writable", "v");
      files_.MakeVolumeLink(dir + "lost", "nowhere");
      files_.MakeVolumeLink(dir + "mirror of none", "nowhere", VolLinkAttrTypeMirror);
    }
    for (const char* name : {"", ".", "..", "symbolic/."})
      EXPECT_EQ(RemoveTree(batched, name), EINVAL) << name;
    EXPECT_EQ(RemoveTree(batched, "gone"), ENOENT);
    for (const char* name : {"tree", "symbolic", "writable", "lost", "mirror of none"})
      EXPECT_EQ(RemoveTree(batched, name), 0) << name;
    EXPECT_EQ(files_.ListAll("/"), before) << batched;
  }
  EXPECT_EQ(cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc), lookups);
}

TEST_F(Changes, RemovalFollowsNoMirrorLinkAndNoLinkThatTookADirectorysPlace) {
  files_.MakeVolume("/vol", "v");
  files_.MakeFile("/vol/keep");
  for (const bool batched : {false, true}) {
    files_.MakeVolumeLink("/mirror", "v", VolLinkAttrTypeMirror);
    EXPECT_EQ(RemoveTree(batched, "mirror"), 0);

    files_.MakeDir("/t/d");
    Forge<ReaddirResponse>(ReaddirProc, [&](auto*) {
      files_.Remove("/t/d");
      files_.MakeSymlink("/t/d", "/vol");
    });
    EXPECT_EQ(RemoveTree(batched, "t"), 0);
    EXPECT_EQ(files_.List("/vol"), Names{"keep"});
  }
}

TEST_F(Changes, RemovalSendsOnlyPlainNamesAndGoesPageByPage) {
  for (const bool batched : {false, true}) {
    files_.MakeFile("/t/f");
    Forge<ReaddirResponse>(ReaddirProc, [](ReaddirResponse* reply) {
      for (const std::string& name : Names{"", "../vorl", std::string("f\0g", 3)}) {
        ReaddirEnt entry = *reply->ent().rbegin();
        entry.set_name(name);
        *reply->add_ent() = entry;
      }
    });
    const int before = Calls(UnlinkProc);
    EXPECT_EQ(RemoveTree(batched, "t"), 0);
    EXPECT_EQ(Calls(UnlinkProc) - before, 1);
  }

  // The first page is full of names that stay.
  for (int i = 0; i < 400; ++i) files_.MakeFile("/t/" + std::to_string(i) + std::string(250, 'n'));
  Inject(UnlinkProc, {.times = 300, .status = EACCES});
  const FidMsg top = files_.FidOf("/t");
  EXPECT_EQ(client_->RmdirsBatched(&top, nullptr), 0);
  EXPECT_EQ(files_.List("/t").size(), 300u);
}

TEST_F(Changes, RemovalLooksAStaleDirectoryUpOnceMore) {
  for (const bool batched : {false, true}) {
    for (const int times : {2, 1}) {
      files_.MakeDir("/t");
      Inject(ReaddirProc, {.times = times, .status = ENOENT});
      EXPECT_EQ(RemoveTree(batched, "t"), times == 1 ? 0 : ENOENT);
    }
  }
}

TEST_F(Changes, OneRemovalStopsAtAFailureAndTheOtherGoesOn) {
  for (const char* path : {"/t/d/a", "/t/d/b", "/t/d/c"}) files_.MakeFile(path);
  Inject(UnlinkProc, {.times = 2, .status = EACCES});
  EXPECT_EQ(RemoveTree(false, "t"), EACCES);
  EXPECT_EQ(files_.List("/t/d").size(), 3u);
  EXPECT_EQ(RemoveTree(true, "t"), ENOTEMPTY);
  EXPECT_EQ(files_.List("/t/d").size(), 1u);
}

TEST_F(Changes, AMountWithinATreeIsEmptiedByRmdirsAlone) {
  files_.MakeVolume("/t/mount", "v");
  files_.MakeFile("/t/mount/f");
  EXPECT_EQ(RemoveTree(true, "t"), ENOTEMPTY);
  EXPECT_EQ(files_.List("/t/mount"), Names{"f"});
  EXPECT_EQ(RemoveTree(false, "t"), EBUSY);
  EXPECT_EQ(files_.List("/t/mount"), Names{});
}

TEST_F(Changes, LoopsThatAServerDrivesEnd) {
  const FidMsg top = files_.MakeDir("/t");
  files_.MakeDir("/t/d");
  Inject(PathWalkPlusProc, {.times = 2, .forge = Change<PathWalkPlusResponse>([top](auto* reply) {
                                          *reply->mutable_presult(0)->mutable_node() = top;
                                        })});
  EXPECT_EQ(RemoveTree(false, "t"), ELOOP);

  const int listings = Calls(ReaddirProc);
  Inject(ReaddirProc, {.times = 99, .forge = Change<ReaddirResponse>([](auto* reply) {
                                      reply->clear_ent();
                                      reply->set_eod(false);
                                    })});
  EXPECT_EQ(RemoveTree(true, "t"), EIO);
  EXPECT_EQ(Calls(ReaddirProc) - listings, 16);

  const FidMsg kv = files_.MakeKvFile("/kv", UintKey);
  KvList list;
  Inject(KvstoreScanProc, {.forge = Change<KvstoreScanResponse>([](auto* reply) {
                             reply->set_hasmore(true);
                             reply->clear_cookie();
                           })});
  EXPECT_EQ(client_->ScanKV(&kv, "kv", nullptr, nullptr, 0, false, &list), EIO);
  EXPECT_EQ(Calls(KvstoreScanProc), 1);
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
  for (int i = 0; i < 10; ++i) {
    key.set_intkey(i);
    files_.Put("/kv", key, std::to_string(i));
  }
  for (const auto& [maxKeys, expected] : {std::pair{0, "0123456789"}, {5, "01234"}, {-1, "0"}}) {
    KvList list;
    ASSERT_EQ(client_->ScanKV(&kv, "kv", nullptr, nullptr, maxKeys, false, &list), 0);
    std::string values;
    for (const KvMsg& entry : list.entries()) values += entry.value();
    EXPECT_EQ(values, expected);
  }
  KvstoreLookupResponse found;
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
  first = last;
  first.set_intkey(2);
  last.set_intkey(4);
  Forge<KvstoreScanResponse>(
      KvstoreScanProc, [](auto* reply) { reply->set_status(ENOSPC); }, 2);
  KvList list;
  EXPECT_EQ(client_->ScanKV(&kv, "kv", &first, &last, 0, false, &list), 0);
  EXPECT_EQ(list.entries_size(), 3);
  KvstoreScanResponse page;
  EXPECT_EQ(client_->ScanKVBatch(&kv, &first, &last, &page), 0);
  EXPECT_EQ(page.status(), ENOSPC);
  EXPECT_EQ(page.kvmsg_size(), 3);

  EXPECT_EQ(client_->ScanKVBatch(&kv, &first, nullptr, &page), 0);
  EXPECT_EQ(page.cookie().intkey(), 6u);
  EXPECT_EQ(client_->ScanKVBatch(&kv, nullptr, nullptr, &page), EINVAL);
  EXPECT_EQ(client_->ScanKVBatch(&root_, &first, nullptr, &page), EINVAL);
  EXPECT_EQ(page.status(), EINVAL);
}

TEST_F(Changes, OnlyARequestThatWasSentAgainCanMeetItsOwnVolumeLink) {
  files_.MakeVolume("/vol", "v");
  cluster_.AddVolume({.name = "w"});
  const struct {
    int procedure;
    std::function<int(const char* volume)> add;
  } cases[] = {
      {VolLinkAddProc,
       [&](const char* v) { return client_->createVolLink(v, &root_, "link", true, false); }},
      {VolMountProc,
       [&](const char* v) { return client_->MountVolume(&root_, "m", "/m", v, nullptr, 0755); }},
  };
  for (const auto& c : cases) {
    const auto addWithLostReply = [&](const char* volume) {
      Inject(c.procedure, {.loseReply = true, .hangUp = true});
      return c.add(volume);
    };
    EXPECT_EQ(addWithLostReply("w"), 0) << c.procedure;
    EXPECT_EQ(c.add("w"), EEXIST) << c.procedure;
    EXPECT_EQ(addWithLostReply("v"), EEXIST) << c.procedure;
  }
}

TEST_F(Changes, VolumeLinksComeAndGo) {
  files_.MakeVolume("/vol", "v");
  ASSERT_EQ(client_->createVolLink("v", &root_, "rw", true, false), 0);
  ASSERT_EQ(client_->createVolLink("v", &root_, "ro", false, true), 0);
  EXPECT_EQ(files_.Stat("/rw").vollinkattr().type(), VolLinkAttrTypeWritable);
  EXPECT_EQ(files_.Stat("/ro").vollinkattr().type(), VolLinkAttrTypeMirror);
  EXPECT_TRUE(files_.Stat("/ro").vollinkattr().hidden());
  EXPECT_EQ(client_->deleteVolLink(&root_, "ro"), 0);
  EXPECT_EQ(client_->deleteVolLink(&root_, "vol"), EBUSY);
  EXPECT_EQ(files_.List("/"), (Names{"rw", "vol", "vorl"}));

  const int lookups = cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc);
  ASSERT_EQ(Lookup("/vol"), 0);
  ASSERT_EQ(client_->UnmountVolume(&root_, "vol", "v", nullptr), 0);
  ASSERT_EQ(Lookup("/rw"), 0);
  EXPECT_EQ(cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc), lookups + 2);
}

TEST_F(Changes, AMountPathHasItsLimits) {
  const FidMsg top = files_.MakeVolume("/m", "v");
  const int volume = cluster_.VolumeIdOf(top.cid());
  const struct {
    const char* what;
    std::string within;
    int times;
    size_t length;  // 0: no path
    int calls;
  } cases[] = {
      {"just fits", std::string(4093, '/'), 1, 4095, 2},
      {"too long", std::string(4094, '/'), 1, 0, 2},
      {"cut short", std::string("/a\0b", 4), 1, 0, 1},
      {"1024 mounts", "", 1024, 2, 1025},
      {"mounted in itself", "", 5000, 0, 1025},
  };
  for (const auto& c : cases) {
    Forge<GetPathForFidResponse>(
        GetPathForFidProc,
        [&](GetPathForFidResponse* reply) {
          reply->set_pathname(c.within);
          reply->set_volid(volume);
        },
        c.times);
    const int before = Calls(GetPathForFidProc);
    char* const path = client_->GetMountPath(&top, nullptr);
    EXPECT_EQ(path ? strlen(path) : 0, c.length) << c.what;
    EXPECT_EQ(Calls(GetPathForFidProc) - before, c.calls) << c.what;
    free(path);
    Heal();
  }
  files_.Remove("/m");
  EXPECT_EQ(client_->GetMountPath(&top, nullptr), nullptr);
}

TEST_F(Changes, OnlyItsOwnUnfinishedSnapshotIsDeletedAndTakenAgain) {
  const int cid = files_.MakeVolume("/vol", "v").cid(), volume = cluster_.VolumeIdOf(cid);
  const struct {
    const char* what;
    bool resent;
    int otherVerifier;
    int unfinished;  // so many replies
    int deletion;    // its status
    int code;
    int deletions;
  } cases[] = {
      {"its own", true, 0, 1, 0, 0, 1},
      {"of the same instant", false, 0, 1, 0, EEXIST, 0},
      {"another's", true, 1, 1, 0, EEXIST, 0},
      {"can't be deleted", true, 0, 1, EPERM, EEXIST, 1},
      {"never finished", true, 0, 99, ENOENT, EEXIST, 10},
  };
  const auto deletions = [&] {
    return cluster_.rada().Calls(RadaProgramId, rada::SnapshotRemoveProc);
  };
  for (const auto& c : cases) {
    const auto take = [&] {
      return client_->createSnapshot("v", volume, cid, c.what, false, 0,
                                     static_cast<const char*>(nullptr));
    };
    if (c.resent) {
      Inject(SnapVolumeV2Proc, {.loseReply = true, .hangUp = true});
    } else {
      ASSERT_EQ(take(), 0);
    }
    Forge<SnapVolumeResponse>(
        SnapVolumeV2Proc,
        [&](SnapVolumeResponse* reply) {
          rada::SnapshotInfo* const info = reply->mutable_snapshotinfo();
          info->set_snapshotinprogress(true);
          info->set_verifier(info->verifier() + c.otherVerifier);
        },
        c.unfinished);
    if (c.deletion) {
      cluster_.rada().Inject(RadaProgramId, rada::SnapshotRemoveProc,
                             {.times = 99, .status = c.deletion});
    }
    const int before = deletions();
    EXPECT_EQ(take(), c.code) << c.what;
    EXPECT_EQ(deletions() - before, c.deletions) << c.what;
    EXPECT_TRUE(files_.Exists(std::string("/vol/.snapshot/") + c.what));
    Heal();
    cluster_.rada().Heal();
  }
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
  ASSERT_EQ(client_->Readlink(&fid_, target, sizeof target), 0);
  EXPECT_STREQ(target, "tar");
}

// Locks are taken by links. If all clients link the same file, or to the same path, nobody can tell
// who has made the link.
TEST_F(Changes, ALinkWhoseReplyGotLostMayBeAnothers) {
  const FidMsg file = files_.MakeFile("/f");
  ClientFileAttr attr;
  ASSERT_EQ(client_->GetAttr(&(fid_ = file), &attr), 0);
  for (const int procedure : {HardLinkProc, SymlinkProc}) {
    Inject(procedure, {.loseReply = true, .hangUp = true});
  }
  EXPECT_EQ(client_->Link(&file, &root_, "hard", &attr), EEXIST);
  EXPECT_EQ(client_->createSymlink(&root_, "/f", "soft", &fid_, &attr), EEXIST);
  // A client that links a file of its own sees by this that the lock is its own.
  ASSERT_EQ(client_->GetAttr(&(fid_ = file), &attr), 0);
  EXPECT_EQ(attr.nlink, 2);
}

TEST_F(Changes, OnlyARequestThatWasSentAgainCanHaveDoneItsWorkBefore) {
  const FidMsg file = files_.MakeFile("/f");
  files_.MakeFile("/other");
  files_.MakeDir("/d");
  const auto loseReply = [&](int procedure) {
    Inject(procedure, {.loseReply = true, .hangUp = true});
  };
  const auto move = [&](const char* to) { return client_->Rename(&root_, &root_, "f", to, &file); };
  loseReply(RenameProc);
  EXPECT_EQ(move("g"), 0);
  EXPECT_EQ(move("g"), ENOENT);
  Inject(RenameProc, {.status = ESTALE});
  EXPECT_EQ(move("g"), ENOENT) << "refused at first, it has done nothing";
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

TEST_F(Changes, MountsAndTellsThePath) {
  cluster_.AddVolume({.name = "v"});
  const FidMsg dir = files_.MakeDir("/a");
  ASSERT_EQ(client_->MountVolume(&dir, "m", "/a/m", "v", nullptr, 0755), 0);
  const FidMsg inner = files_.MakeDir("/a/m/x");
  char* const path = client_->GetMountPath(&inner, nullptr);
  EXPECT_STREQ(path, "/a/m/x");
  free(path);

  Inject(ContainerStatProc,
         {.forge = Change<ContainerStatResponse>([](auto* reply) { reply->set_nblocks(3); })});
  uint64_t size = 0;
  EXPECT_EQ(client_->GetNameContainerSize(&inner, &size), 0);
  EXPECT_EQ(size, 24576u);
  ASSERT_EQ(client_->UnmountVolume(&dir, "m", "v", nullptr), 0);
  EXPECT_EQ(files_.List("/a"), Names{});
}

TEST_F(Changes, OnlyARequestThatWasSentAgainCanMeetItsOwnSnapshot) {
  const int cid = files_.MakeVolume("/vol", "v").cid();
  const auto take = [&](const char* name) {
    return client_->createSnapshot("v", cluster_.VolumeIdOf(cid), cid, name, false, 0,
                                   static_cast<const char*>(nullptr));
  };
  EXPECT_EQ(take("one"), 0);
  EXPECT_EQ(take("one"), EEXIST) << "at the same instant";
  Inject(SnapVolumeV2Proc, {.loseReply = true, .hangUp = true});
  EXPECT_EQ(take("two"), 0);

  const CredentialsMsg nobody;
  EXPECT_EQ(client_->createSnapshot("v", 1, cid, "three", false, 0, &nobody), EINVAL);
  EXPECT_EQ(
      client_->CreateDanglingWithTimeout(cid, nullptr, FTRegular, FSTRegSpill, &nobody, &fid_),
      EINVAL);
}

// Random changes in two volumes, held against a tree in memory, while servers fail.
class Model : public Changes {
 protected:
  Model() : Changes(3) {
    files_.MakeDir("/one");
    files_.MakeVolume("/two", "two");
    files_.MakeFile("/outside/keep");
    files_.MakeVolume("/outside/vol", "outside");
    files_.MakeFile("/outside/vol/keep");
  }

  size_t Below(size_t count) { return random_() % count; }

  std::string AnyDirectory() {
    Names dirs;
    for (const auto& [path, type] : tree_) {
      if (type == FTDirectory) dirs.push_back(path);
    }
    return dirs[Below(dirs.size())];
  }

  // Takes `path` and all below it out of the model; answers them by their tails.
  std::map<std::string, FileType> Take(const std::string& path) {
    std::map<std::string, FileType> taken;
    std::erase_if(tree_, [&](const auto& entry) {
      if (!(entry.first + "/").starts_with(path + "/")) return false;
      return taken.emplace(entry.first.substr(path.size()), entry.second).second;
    });
    Purge(path.c_str());
    return taken;
  }

  void Disturb() {
    const int procedures[] = {MkdirSUProc, CreateProc, SymlinkProc, RenameProc,
                              UnlinkProc,  RmdirProc,  ReaddirProc, PathWalkPlusProc};
    const Fault faults[] = {
        {.loseReply = true, .hangUp = true}, {.status = 3}, {.status = 19}, {.status = 119}};
    if (Below(5) > 0) {
      const int procedure = procedures[Below(std::size(procedures))];
      cluster_.server(Below(3)).Inject(FileServerProgramId, procedure, faults[Below(4)]);
      return;
    }
    if (dead_ >= 0) cluster_.ReviveServer(dead_);
    cluster_.KillServer(dead_ = Below(3));
  }

  // A request whose reply was lost may meet its own work.
  static void ExpectDone(int err, int orElse) { EXPECT_TRUE(err == 0 || err == orElse) << err; }

  void Make(const FidMsg& dir, const std::string& dirPath, const std::string& name) {
    const std::string path = dirPath + "/" + name;
    const FileType types[] = {FTDirectory, FTDirectory, FTRegular, FTSymlink, FTVolLink};
    const FileType type = tree_[path] = types[Below(std::size(types))];
    if (type == FTDirectory) {
      EXPECT_EQ(Mkdirs(path.c_str(), "a"), 0);
      tree_[path + "/a"] = FTDirectory;
    } else if (type == FTRegular) {
      ClientFileAttr attr;
      attr.mode = 0644;
      int err = -1;
      Inode* const inode = client_->Create(&dir, name.c_str(), &attr, path.c_str(), &err, &attr);
      EXPECT_EQ(err, 0);
      if (inode) client_->Close(inode, false);
    } else if (type == FTSymlink) {
      ExpectDone(client_->createSymlink(&dir, "/outside", name.c_str()), EEXIST);
    } else {
      ExpectDone(client_->createVolLink("outside", &dir, name.c_str(), true, false), EEXIST);
    }
  }

  void Remove(const FidMsg& dir, const std::string& path, const char* name) {
    const bool isFile = tree_[path] == FTRegular, batched = Below(2);
    do {
      ExpectDone(isFile    ? client_->Unlink(&dir, name)
                 : batched ? client_->RmdirsBatched(&dir, name)
                           : client_->Rmdirs(&dir, name),
                 ENOENT);
    } while (files_.Exists(path) && !HasFailure() && ++repeats_ < 10'000);
    Take(path);
  }

  void CompareListing(const std::string& dirPath) {
    ASSERT_EQ(List(dirPath.c_str()), 0);
    Names names;
    for (const ClientFileAttr& entry : listed_) names.push_back(entry.name);
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, files_.List(dirPath));
  }

  void Step() {
    const std::string dirPath = AnyDirectory(), name(1, 'a' + Below(3));
    const std::string path = dirPath + "/" + name;
    ASSERT_EQ(Lookup(dirPath.c_str()), 0);
    const FidMsg dir = fid_;
    if (Below(3) == 0) CompareListing(dirPath);
    if (!tree_.contains(path)) return Make(dir, dirPath, name);
    const std::string toPath = AnyDirectory(), to = toPath + "/c";
    const bool movable = tree_[path] != FTVolLink && !tree_.contains(to) && !to.starts_with(path) &&
                         to.starts_with(path.substr(0, 4));
    if (!movable) return Remove(dir, path, name.c_str());
    ASSERT_EQ(Lookup(toPath.c_str()), 0);
    ExpectDone(client_->Rename(&dir, &fid_, name.c_str(), "c"), ENOENT);
    for (const auto& [tail, type] : Take(path)) tree_[to + tail] = type;
  }

  void Compare() {
    Names all;
    for (const std::string top : {"/one", "/two"}) {
      all.push_back(top);
      for (const std::string& path : files_.ListAll(top)) all.push_back(path);
    }
    Names expected;
    for (const auto& [path, type] : tree_) {
      expected.push_back(path);
      ASSERT_EQ(Lookup(path.c_str(), false), 0) << path;
      EXPECT_EQ(Fid(fid_), Fid(files_.FidOf(type == FTVolLink ? "/outside/vol" : path))) << path;
    }
    standin::Soak::Checked(tree_.size());
    EXPECT_EQ(all, expected);
    EXPECT_EQ(files_.ListAll("/outside"),
              (Names{"/outside/keep", "/outside/vol", "/outside/vol/keep"}));
  }

  std::mt19937 random_{standin::SoakSeed()};
  std::map<std::string, FileType> tree_{{"/one", FTDirectory}, {"/two", FTDirectory}};
  int dead_ = -1;
  int repeats_ = 0;
};

TEST_F(Model, EveryPathResolvesAsItShould) {
  for (standin::Soak soak(60); !HasFailure() && soak.Next();) {
    Disturb();
    for (int i = 0; i < 4; ++i) Step();
    Compare();
  }
}

}  // namespace
}  // namespace vorl::fs
