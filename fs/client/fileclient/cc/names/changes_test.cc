#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/file_attr.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"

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

  int RemoveTree(bool batched, const char* name) {
    return batched ? client_->RmdirsBatched(&root_, name) : client_->Rmdirs(&root_, name);
  }

  standin::FileTree& files_ = cluster_.files();
  const FidMsg root_ = files_.FidOf("/");
  FidMsg fid_;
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
  for (const bool batched : {false, true}) {
    files_.MakeFile("/tree/a/b/f");
    for (const std::string dir : {"/tree/a/", "/"}) {
      files_.MakeSymlink(dir + "symbolic", "/outside");
      files_.MakeVolumeLink(dir + "writable", "v");
    }
    for (const char* name : {"", ".", "..", "symbolic/."})
      EXPECT_EQ(RemoveTree(batched, name), EINVAL) << name;
    for (const char* name : {"tree", "symbolic", "writable"})
      EXPECT_EQ(RemoveTree(batched, name), 0) << name;
    EXPECT_EQ(files_.ListAll("/"), before) << batched;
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

int Setting(const char* name, int otherwise) {
  const char* const text = getenv(name);
  return text ? atoi(text) : otherwise;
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
    const char* const prefix = path.c_str();
    client_->fidCache_->PurgeFidCacheEntries(1, &prefix);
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

  void Step() {
    const std::string dirPath = AnyDirectory(), name(1, 'a' + Below(3));
    const std::string path = dirPath + "/" + name;
    ASSERT_EQ(Lookup(dirPath.c_str()), 0);
    const FidMsg dir = fid_;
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
    EXPECT_EQ(all, expected);
    EXPECT_EQ(files_.ListAll("/outside"),
              (Names{"/outside/keep", "/outside/vol", "/outside/vol/keep"}));
  }

  std::mt19937 random_{static_cast<uint32_t>(Setting("VORL_SOAK_SEED", 1))};
  std::map<std::string, FileType> tree_{{"/one", FTDirectory}, {"/two", FTDirectory}};
  int dead_ = -1;
  int repeats_ = 0;
};

TEST_F(Model, EveryPathResolvesAsItShould) {
  for (int faults = Setting("VORL_SOAK_FAULTS", 60); faults > 0 && !HasFailure(); --faults) {
    Disturb();
    for (int i = 0; i < 4; ++i) Step();
    Compare();
  }
}

}  // namespace
}  // namespace vorl::fs
