// Walks, the path cache, attributes and listings.

#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

void PrintTo(const Fid& fid, std::ostream* out) {
  *out << fid.cid() << '.' << fid.cinum() << '.' << fid.uniq();
}

namespace {

using Names = std::vector<std::string>;

class Paths : public testing::Test, protected ClientRig {
 protected:
  Paths() : ClientRig({.otherClusters = {"other"}}) { files_.MakeFile("/a/b/f", "hello"); }

  int Lookup(const std::string& path, bool follow = true, const char* username = nullptr) {
    char* trail = nullptr;
    attr_ = {};
    const int err = client_->LookupFid(
        path.c_str(), &fid_, follow, {.username = username, .trailpath = &trail, .fattr = &attr_});
    trail_ = trail ? trail : "";
    free(trail);
    return err;
  }
  Fid Found(const std::string& path, bool follow = true) {
    EXPECT_EQ(Lookup(path, follow), 0) << path;
    return fid_;
  }
  Fid FidOf(const std::string& path) { return files_.FidOf(path); }
  bool Cached(const std::string& path) {
    Fid fid;
    return cache_.GetFidFromCache(path, &fid);
  }
  void Purge(const char* prefix) { cache_.PurgeFidCacheEntries(1, &prefix); }
  Inode* Open(const std::string& path) {
    return client_->itab_->CreateOrUpdate(
        Found(path), {.fattr = &attr_, .getRef = true, .touch = true, .updateIfCreated = true});
  }

  int VolumeLookups() {
    return cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc);
  }
  int List(const char* path, bool showVols = false) {
    const FidMsg dir = files_.FidOf(path);
    listed_.clear();
    return client_->Readdir(&dir, path, &listed_, {.showVols = showVols});
  }
  int ListLite(const char* path, int count, uint64_t cookie = 0) {
    const FidMsg dir = files_.FidOf(path);
    listed_.clear();
    return client_->ReaddirLite(&dir, path, &listed_, false, count, cookie);
  }
  Names Listed() const {
    Names names;
    for (const ClientFileAttr& record : listed_) names.push_back(record.name);
    return names;
  }

  standin::FileTree& files_ = cluster_.files();
  FidCache& cache_ = *client_->fidCache_;
  FidMsg fid_;
  ClientFileAttr attr_;
  std::string trail_;
  std::vector<ClientFileAttr> listed_;
};

TEST_F(Paths, LeadWhereTheyShould) {
  files_.MakeSymlink("/a/rel", "a/b");
  files_.MakeSymlink("/a/own", "/vorl/standin/a/b");
  files_.MakeSymlink("/a/top", "/vorl/standin");
  files_.MakeSymlink("/a/lnk", "/vorl/other/x");
  files_.MakeSymlink("/a/alike", "/vorl/standin2");
  files_.MakeSymlink("/a/uri", "vorlfs://host/x");
  files_.MakeSymlink("/a/long", std::string(4092, '/') + "a/b");
  files_.MakeSymlink("/a/far", "/vorl/other/" + std::string(4080, 'x'));
  files_.MakeSymlink("/l1", "/a");
  for (int i = 2; i <= 32; ++i) {
    files_.MakeSymlink("/l" + std::to_string(i), "/l" + std::to_string(i - 1));
  }
  files_.MakeVolume("/vol", "v");
  files_.MakeFile("/vol/x");
  files_.MakeVolumeLink("/vol/again", "v");
  files_.MakeVolumeLink("/a/lost", "nowhere");
  files_.MakeDir("/next", {.cid = cluster_.AddContainer()});
  files_.MakeFile("/next/y");
  cluster_.AddSnapshot("v", "monday");
  std::string volLinks = "/vol";
  for (int i = 1; i < 31; ++i) volLinks += "/again";

  const struct {
    std::string path;
    int err;
    std::string end = {};  // the path in the tree, or the trail
  } cases[] = {
      {"", 0, "/"},
      {"//", 0, "/"},
      {"/a//b/", 0, "/a/b"},
      {"/a/b/../b/./f", 0, "/a/b/f"},
      {"/a/none/f", ENOENT},
      {"/a/b/f/g", ENOTDIR},
      {"/a/rel/f", 0, "/a/b/f"},
      {"/l31/b", 0, "/a/b"},
      {"/l32/b", ELOOP},
      {"/vorl/standin", 0, "/"},
      {"/vorl/standin/a/b", 0, "/a/b"},
      {"/vorl/standinx/a", ENOENT},
      {"/a/own/f", 0, "/a/b/f"},
      {"/a/top", 0, "/"},
      {"/vorl/other/p/q", PathLeavesCluster, "/vorl/other/p/q"},
      {"/a/lnk/y/z", PathLeavesCluster, "/vorl/other/x/y/z"},
      {"/a/alike", PathLeavesCluster, "/vorl/standin2"},
      {"/a/uri/y", PathLeavesCluster, "vorlfs://host/x/y"},
      {"/vol", 0, "/vol"},
      {"/vol/x", 0, "/vol/x"},
      {volLinks + "/x", 0, "/vol/x"},
      {volLinks + "/again/x", ELOOP},
      {"/a/lost/x", ENOENT},
      {"/next", 0, "/next"},
      {"/next/y", 0, "/next/y"},
      {"/vol/.snapshot/monday/x", 0, "/vol/.snapshot/monday/x"},
      {std::string(4094, '/') + "a", 0, "/a"},
      {std::string(4095, '/') + "a", ENAMETOOLONG},
      {"/a/long", 0, "/a/b"},
      {"/a/long/f", ENAMETOOLONG},
      {"/a/far/rest", ENAMETOOLONG},
  };
  for (const char* round : {"walked", "cached"}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(round + (" " + c.path.substr(0, 200)));
      EXPECT_EQ(Lookup(c.path), c.err);
      if (c.err != 0) {
        EXPECT_EQ(trail_, c.end);
        continue;
      }
      EXPECT_EQ(Fid(fid_), FidOf(c.end));
      EXPECT_EQ(attr_.fid, FidOf(c.end));
      EXPECT_EQ(attr_.fileType, files_.Stat(c.end).type());
    }
  }
  EXPECT_EQ(client_->cidCache_.GetRWCid(FidOf("/vol/.snapshot/monday/x").cid()),
            FidOf("/vol").cid());
  EXPECT_EQ(client_->LookupFid("/a/lnk", &fid_, true), PathLeavesCluster);
}

TEST_F(Paths, TellTheTypeOfEachFileThoughTheRecordHasDescribedAnother) {
  for (const char* path : {"/a/b", "/a/b/f", "/a"}) {
    ASSERT_EQ(client_->LookupFid(path, &fid_, true, {.skipsCache = true, .fattr = &attr_}), 0);
    EXPECT_EQ(attr_.fileType, files_.Stat(path).type()) << path;
  }
}

TEST_F(Paths, ALastLinkIsSeenBothWaysWhateverIsCached) {
  const Fid link = files_.MakeSymlink("/a/link", "/a/b/f");
  for (int round = 0; round < 3; ++round) {
    EXPECT_EQ(Found("/a/link", false), link);
    EXPECT_EQ(attr_.fileType, FTSymlink);
    EXPECT_EQ(Found("/a/link", true), FidOf("/a/b/f"));
    ASSERT_EQ(List("/a"), 0);
    EXPECT_EQ(Found("/a/link", true), FidOf("/a/b/f"));
  }
}

TEST_F(Paths, OnlyALastVolumeLinkIsDescribed) {
  files_.MakeVolume("/vol", "v");
  files_.MakeDir("/vol/d");
  const Fid link = files_.MakeVolumeLink("/a/b/v", "v");
  files_.MakeSymlink("/deep", "/a/b/v");
  files_.MakeSymlink("/a/b/short", "/vol");
  EXPECT_EQ(client_->TraverseAndCreateDirs("/a/b", "v", {.mode = 0755, .onTheWay = false}, &fid_),
            0);
  // The second time, the cache knows the path.
  for (const char* path : {"/a/b/v", "/a/b/v", "/deep"}) {
    EXPECT_EQ(Found(path), FidOf("/vol"));
    ASSERT_TRUE(attr_.volAttr) << path;
    EXPECT_EQ(attr_.volAttr->volName, "v");
    EXPECT_EQ(attr_.volAttr->volLinkAttrType, VolLinkAttrTypeWritable);
    EXPECT_EQ(attr_.volAttr->fid, link);
    EXPECT_TRUE(Cached("/a/b/v"));
  }
  EXPECT_EQ(client_->LookupFid("/a/b/short/d", &fid_, true, {.fattr = &attr_}), 0);
  EXPECT_FALSE(attr_.volAttr);
}

TEST_F(Paths, LeadAtOnceIntoAVolumeThatWasMadeAnew) {
  for (const std::string path : {"/v/old", "/v/new"}) {
    cluster_.AddVolume({.name = "v", .mountDir = "/v"});
    files_.MakeFile(path);
    EXPECT_EQ(Found(path), FidOf(path));
    files_.Remove("/v");
  }
}

// An administrator gives the volume's name to another one, and mounts that in its place.
TEST_F(Paths, LeadIntoTheVolumeThatIsMountedNow) {
  files_.MakeVolume("/v", "v");
  const Fid next = files_.MakeVolume("/next", "next");
  const FidMsg root = files_.FidOf("/");
  const std::function<Fid()> ways[] = {
      [&] { return Found("/v"); },
      [&] { return client_->Mkdir(&root, "v", {}, &fid_) == 0 ? Fid(fid_) : Fid(); },
      [&] {
        EXPECT_EQ(List("/"), 0);
        const auto isMount = [](const ClientFileAttr& record) { return record.name == "v"; };
        return Fid(std::ranges::find_if(listed_, isMount)->fid);
      },
  };
  for (const auto& lead : ways) {
    const Fid former = lead();
    EXPECT_EQ(former, FidOf("/v"));
    files_.Remove("/v");
    files_.MakeVolumeLink("/v", "v", VolLinkAttrTypeDefault);
    cluster_.rada().Inject(
        RadaProgramId, rada::ContainerRootLookupProc,
        {.forge = standin::Change<rada::ContainerRootLookupResponse>(
             [next](auto* reply) { reply->mutable_container()->set_containerid(next.cid()); })});
    Purge("/v");
    EXPECT_EQ(lead(), next);
    files_.Remove("/v");
    files_.MakeVolumeLink("/v", "v", VolLinkAttrTypeDefault);
    Purge("/v");
  }
}

TEST_F(Paths, AskForAVolumeOnceThoughItIsInSnapshotsToo) {
  files_.MakeVolume("/d/v", "v");
  cluster_.AddSnapshot(client_->rootVolumeName_, "s");
  const int before = VolumeLookups();
  EXPECT_EQ(Found("/d/v"), FidOf("/d/v"));
  EXPECT_EQ(Found("/.snapshot/s/d/v"), FidOf("/d/v"));
  EXPECT_EQ(VolumeLookups(), before + 1);
}

class RemovedMirror : public Paths {
 protected:
  RemovedMirror() {
    files_.MakeVolume("/v", "v");
    files_.MakeSymlink("/v/link", "/a/b");
    cluster_.AddVolume({.name = "copy",
                        .mountDir = "/copy",
                        .sourceVolume = client_->rootVolumeName_,
                        .sourceCluster = "standin"});
    copy_ = files_.FidOf("/copy");
    client_ = Connect();
    EXPECT_EQ(RootOfClient(), copy_);
    EXPECT_EQ(client_->LookupFid("copy", &fid_, true, {.startFid = &root_}), 0);
  }
  // Another volume takes the mirror's place.
  void Remove() { other_ = cluster_.AddVolume({.name = "copy"}); }
  void LoseServers() {
    client_->cidCache_.RemoveEntryForCid(copy_.cid());
    standin::Node& rada = cluster_.rada();
    rada.Inject(RadaProgramId, rada::ContainerLookupProc, {.times = 9, .status = ENOENT});
    rada.Inject(
        RadaProgramId, rada::ContainerRootLookupProc,
        {.times = 9, .forge = standin::Change<rada::ContainerRootLookupResponse>([](auto* reply) {
                       reply->mutable_mirrorcontainers(0)->clear_aservers();
                     })});
  }
  Fid RootOfClient() {
    client_->GetRootFid(&fid_);
    return fid_;
  }

  const FidMsg root_ = files_.FidOf("/");
  FidMsg copy_;
  uint32_t other_ = 0;
};

TEST_F(RemovedMirror, LeavesTheRootVolumeInItsPlace) {
  Remove();
  EXPECT_EQ(Found("/a/b"), FidOf("/a/b"));
  EXPECT_EQ(RootOfClient(), root_);
}

TEST_F(RemovedMirror, IsLeftByAWalkThatComesToItByALink) {
  Remove();
  EXPECT_EQ(client_->LookupFid("v/link", &fid_, true, {.startFid = &root_}), 0);
  EXPECT_EQ(Fid(fid_), FidOf("/a/b"));
}

// What is removed below the mirror's directory must not vanish elsewhere.
TEST_F(RemovedMirror, LeavesNothingInPlaceOfItsDirectories) {
  Remove();
  EXPECT_EQ(client_->LookupFid("a", &fid_, true, {.startFid = &copy_}), ENOENT);
  EXPECT_EQ(client_->Rmdirs(&copy_, "a"), ENOENT);
  EXPECT_EQ(Found("/a/b"), FidOf("/a/b"));
}

TEST_F(RemovedMirror, LeavesItsNameButNotTheRootToAnotherVolume) {
  Remove();
  EXPECT_EQ(client_->LookupFid("copy", &fid_, true, {.startFid = &root_}), 0);
  EXPECT_EQ(fid_.cid(), other_);
  EXPECT_EQ(Found("/a/b"), FidOf("/a/b"));
}

TEST_F(RemovedMirror, IsStillThereIfItsVolumeKnowsServers) {
  client_->cidCache_.RemoveEntryForCid(copy_.cid());
  cluster_.rada().Inject(RadaProgramId, rada::ContainerLookupProc, {.status = ENOENT});
  EXPECT_EQ(Found("/"), copy_);
}

TEST_F(RemovedMirror, IsNotLeftWhileItOnlyLacksServers) {
  LoseServers();
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Lookup("/"), ENOENT);
  cluster_.rada().Heal();
  EXPECT_EQ(Found("/"), copy_);
}

// The new client may lie at the address of the old one.
TEST_F(RemovedMirror, IsNotTheRootOfNewClientsWhileItLacksServers) {
  LoseServers();
  EXPECT_EQ(Lookup("/"), ENOENT);
  client_.reset();
  client_ = Connect();
  EXPECT_EQ(RootOfClient(), root_);
}

TEST_F(Paths, TheRootMayHaveMirrorsOnly) {
  cluster_.rada().Inject(
      RadaProgramId, rada::ContainerRootLookupProc,
      {.times = 9, .forge = standin::Change<rada::ContainerRootLookupResponse>([](auto* reply) {
                     *reply->add_mirrorcontainers() = reply->container();
                     reply->clear_container();
                   })});
  client_->cidCache_.RemoveEntryForCid(FidOf("/").cid());
  Found("/a");  // this thread has asked for a container
  client_->cidCache_.RemoveVolume(client_->rootVolumeName_.c_str());
  uint32_t cid = 0;
  EXPECT_EQ(client_->cidCache_.GetCidForVolume(client_->rootVolumeName_.c_str(),
                                               VolLinkAttrTypeMirror, &cid, nullptr),
            0);
  EXPECT_EQ(cid, FidOf("/").cid());
}

TEST_F(Paths, StartAtADirectoryWithoutTheCache) {
  files_.MakeDir("/b");
  const FidMsg a = files_.FidOf("/a");
  Found("/b");
  ASSERT_EQ(client_->LookupFid("/b", &fid_, true, {.startFid = &a}), 0);
  EXPECT_EQ(Fid(fid_), FidOf("/a/b"));
  EXPECT_EQ(Found("/b"), FidOf("/b"));
  ASSERT_EQ(client_->LookupFid("/a", &fid_, true, {.skipsCache = true}), 0);
  EXPECT_FALSE(Cached("/a"));
}

TEST_F(Paths, HaveParents) {
  EXPECT_EQ(client_->GetParentFid("/a/b/new", &fid_, &attr_), 0);
  EXPECT_EQ(attr_.fid, FidOf("/a/b"));
  EXPECT_EQ(client_->GetParentFid("/new", &fid_, &attr_), 0);
  EXPECT_EQ(Fid(fid_), FidOf("/"));
  EXPECT_EQ(client_->GetParentFid("new", &fid_, &attr_), EINVAL);
  EXPECT_EQ(client_->GetParentFid("/none/new", &fid_, &attr_), ENOENT);
}

TEST_F(Paths, ForgedWalksEnd) {
  using Reply = PathWalkPlusResponse;
  const struct {
    const char* what;
    std::function<void(Reply*)> change;
    int err;
  } cases[] = {
      {"no result", [](Reply* r) { r->clear_presult(); }, EINVAL},
      {"too many", [](Reply* r) { *r->add_presult() = r->presult(0); }, EINVAL},
      {"no fid", [](Reply* r) { r->mutable_presult(1)->clear_node(); }, EINVAL},
      {"neither an end nor all names",
       [](Reply* r) { r->clear_pstatus(), r->mutable_presult()->RemoveLast(); }, EINVAL},
      {"error without a code", [](Reply* r) { r->set_pstatus(WalkAbortedOnError); }, EINVAL},
      {"volume without a name", [](Reply* r) { r->set_pstatus(WalkAbortedAtVolLink); }, EINVAL},
      {"never arrives", [](Reply* r) { r->set_pstatus(WalkAbortedAtContainer); }, ELOOP},
  };
  for (const auto& c : cases) {
    Forge<Reply>(PathWalkPlusProc, c.change, 5000);
    EXPECT_EQ(Lookup("/a/b"), c.err) << c.what;
    Heal();
  }
  EXPECT_EQ(Calls(PathWalkPlusProc), 6 + 1025);

  Forge<Reply>(PathWalkPlusProc,
               [](Reply* r) { r->clear_pstatus(), r->mutable_presult(2)->clear_attr(); });
  Found("/a/b/f");
  EXPECT_EQ(attr_.fileSize, 5u);
  Heal();

  files_.MakeSymlink("/link", "/a");
  const std::pair<std::optional<std::string>, int> targets[] = {
      {std::nullopt, EINVAL},
      {"", EINVAL},
      {std::string(4095, '/') + "a", ENAMETOOLONG},
      {"/a" + std::string(9000, '/') + "b", ENAMETOOLONG}};
  for (const auto& target : targets) {
    Forge<ReadlinkResponse>(ReadlinkProc, [&](ReadlinkResponse* r) {
      target.first ? r->set_symname(*target.first) : r->clear_symname();
    });
    EXPECT_EQ(Lookup("/link"), target.second);
    Heal();
  }
}

TEST_F(Paths, StayCachedWhileTheyAreUsed) {
  Found("/a/b/f");
  clock().Advance(2000);
  bool fromCache = false;
  EXPECT_EQ(client_->LookupFid("/vorl/standin/a/b/f/", &fid_, true,
                               {.fattr = &attr_, .attrFromCache = &fromCache}),
            0);
  EXPECT_TRUE(fromCache);
  EXPECT_EQ(Calls(GetattrProc), 0);

  files_.Truncate("/a/b/f", 2);
  clock().Advance(2000);
  Found("/a/b/f");
  EXPECT_EQ(attr_.fileSize, 2u);
  EXPECT_EQ(Calls(GetattrProc), 1);
  EXPECT_EQ(Calls(PathWalkPlusProc), 1);

  clock().Advance(3000);
  Found("/a/b/f");
  EXPECT_EQ(Calls(PathWalkPlusProc), 2);
}

TEST_F(Paths, BringNewAttributesForAllNamesOfTheirFile) {
  files_.MakeHardLink("/a/g", "/a/b/f");
  Found("/a/b/f");
  files_.Change("/a/b/f", {.mode = 0600});
  for (const char* path : {"/a/g", "/a/b/f"}) {
    Found(path);
    EXPECT_EQ(attr_.mode, 0600) << path;
  }
  EXPECT_EQ(Calls(GetattrProc), 0);
}

TEST_F(Paths, ALookUpEndsNoStreams) {
  Inode* const inode = Open("/a/b/f");
  const auto letAttributesExpire = [&] {
    clock().Advance(2000);
    EXPECT_TRUE(Cached("/a/b/f"));
    clock().Advance(2000);
  };
  letAttributesExpire();
  Inject(GetattrProc, {.status = EACCES});
  EXPECT_EQ(Found("/a/b/f"), inode->primaryFid());
  EXPECT_EQ(Calls(PathWalkPlusProc), 2);
  EXPECT_TRUE(inode->valid());
  Heal();

  letAttributesExpire();
  files_.Remove("/a/b/f");
  const Fid successor = files_.MakeFile("/a/b/f");
  EXPECT_EQ(Found("/a/b/f"), successor);
  EXPECT_TRUE(inode->valid()) << "reads of the old file go on, and end with ESTALE";
  client_->Close(inode, false);
}

TEST_F(Paths, AreCachedForOneUser) {
  files_.MakeDir("/ann", {.mode = 0700, .uid = 1001});
  files_.MakeFile("/ann/f");
  ThreadIdentity ann(TestUser(1001));
  Inode* const inode = Open("/ann/f");
  {
    ThreadIdentity bob(TestUser(1002));
    EXPECT_EQ(Lookup("/ann/f"), EACCES);
  }
  EXPECT_EQ(Lookup("/ann/f", true, "nobody"), EACCES);
  EXPECT_TRUE(inode->valid());
  EXPECT_TRUE(Cached("/ann/f"));

  EXPECT_EQ(Lookup("/ann", true, "root"), 0);
  EXPECT_FALSE(Cached("/ann"));
  {
    ThreadIdentity bob(TestUser(1002));
    client_->DeletePathFromCache("/ann/f");
  }
  EXPECT_FALSE(Cached("/ann/f"));
  EXPECT_FALSE(inode->valid());
  client_->Close(inode, false);
}

TEST_F(Paths, AreForgottenOnlyForTheFileThatIsStale) {
  const Fid old = files_.MakeFile("/f");
  files_.Remove("/f");
  files_.MakeFile("/f");
  Inode* const inode = Open("/f");
  cache_.ForgetStale("/f", old);
  EXPECT_TRUE(Cached("/f") && inode->valid()) << "another file has the path by now";
  cache_.ForgetStale("/f", inode->primaryFid());
  EXPECT_FALSE(Cached("/f") || inode->valid());
  client_->Close(inode, false);
}

TEST_F(Paths, ArePurgedByTheirBeginning) {
  files_.MakeFile("/a/bc");
  files_.MakeFile("/a/c");
  Inode* const open = Open("/a/bc");
  for (const char* path : {"/a", "/a/b", "/a/b/f", "/a/c"}) Found(path);
  Purge("/vorl/standin/a/b");
  for (const char* path : {"/a/b", "/a/b/f", "/a/bc"}) EXPECT_FALSE(Cached(path)) << path;
  EXPECT_TRUE(Cached("/a") && Cached("/a/c"));
  EXPECT_EQ(client_->itab_->PinIfCached(FidOf("/a/b/f")), nullptr);
  EXPECT_TRUE(open->valid());
  Purge("");
  EXPECT_EQ(cache_.size(), 0u);

  // An expired entry may stand for another file, so the open one stays valid.
  Found("/a/bc");
  clock().Advance(3000);
  client_->DeletePathFromCache("/a/bc");
  EXPECT_TRUE(open->valid());
  client_->Close(open, false);
}

TEST_F(Paths, LeadIntoNothingThatWasRemovedWithTheTreeItHasLeft) {
  files_.MakeFile("/moved/f");
  const FidCache::ChangedPath removed = {"/a", cache_.Purges()};
  for (const char* renamed : {"/a/b", "/moved"}) Purge(renamed);
  Found("/moved/f");
  cache_.PurgeChanged({&removed, 1});
  EXPECT_FALSE(Cached("/moved/f"));

  Found("/moved/f");
  const FidCache::ChangedPath other = {"/a", cache_.Purges()};
  Purge("/c");
  cache_.PurgeChanged({&other, 1});
  EXPECT_TRUE(Cached("/moved/f"));
}

TEST_F(Paths, ThroughALinkAreLeftOutOnceTheFileMayHaveMovedByAnother) {
  files_.MakeVolume("/mount", "v");
  files_.MakeFile("/mount/f");
  files_.MakeVolumeLink("/link", "v");
  Inject(PathWalkPlusProc, {.forge = [&](standin::Frame&) { Purge("/mount/f"); }});
  EXPECT_EQ(Lookup("/link/f"), 0);
  EXPECT_FALSE(Cached("/link/f"));
  Heal();
  EXPECT_EQ(Lookup("/link/f"), 0);
  EXPECT_TRUE(Cached("/link/f"));
}

TEST_F(Paths, LeadThroughNoDirectoryWhoseRightsHaveChanged) {
  files_.MakeFile("/a/b/c/f");
  files_.MakeFile("/a/bc/f");
  const FidMsg dir = FidOf("/a/b").ToMsg(), file = FidOf("/a/b/f").ToMsg();
  const auto set = [&](const FidMsg& fid, int mask) {
    ClientFileAttr change;
    change.mask = mask;
    change.mode = 0700;
    change.uid = change.gid = 0;
    return client_->SetAttr(&fid, &change, /*perm=*/true);
  };
  const struct {
    const char* what;
    std::function<int()> change;
    int code = 0;
    bool counts = true;
  } cases[] = {
      {"mode", [&] { return set(dir, ModeBit); }},
      {"owner", [&] { return set(dir, UserBit); }},
      {"group", [&] { return set(dir, GroupBit); }},
      {"mode, but the reply is lost",
       [&] {
         Inject(SetattrSUProc, {.loseReply = true, .hangUp = true});
         Inject(SetattrSUProc, {.status = EROFS});
         return set(dir, ModeBit);
       },
       EROFS},
      {"expressions", [&] { return client_->SetXAttr(&dir, "ace", 3, "", 0); }},
      {"no expressions",
       [&] {
         files_.SetXAttr("/a/b", "ace", "");
         return client_->RemoveXAttr(&dir, "ace", 3);
       }},
      {"refused",
       [&] {
         Inject(SetattrSUProc, {.status = EPERM});
         return set(dir, ModeBit);
       },
       EPERM, false},
      {"times", [&] { return set(dir, MtimeBit); }, 0, false},
      {"other attributes", [&] { return client_->SetXAttr(&dir, "user.a", 6, "", 0); }, 0, false},
      {"mode of a file", [&] { return set(file, ModeBit); }, 0, false},
  };
  ThreadIdentity ann(TestUser(1001));
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    for (const bool byPath : {true, false}) {
      files_.Change("/a/b", {.mode = 0755});
      Purge("");
      for (const char* path : {"/a", "/a/b/f", "/a/b/c/f", "/a/bc/f"}) Found(path);
      {
        ThreadIdentity root(TestUser(0));
        if (byPath) Found("/a/b");
        EXPECT_EQ(c.change(), c.code);
        Heal();
      }
      EXPECT_EQ(Cached("/a/b/f"), !c.counts);
      EXPECT_EQ(Cached("/a/b/c/f"), !c.counts);
      EXPECT_EQ(Cached("/a") && Cached("/a/bc/f"), byPath || !c.counts);
    }
  }
  Found("/a/b/f");
  {
    ThreadIdentity root(TestUser(0));
    EXPECT_EQ(set(dir, ModeBit), 0);
  }
  EXPECT_EQ(Lookup("/a/b/f"), EACCES);
}

TEST_F(Paths, WhoMayOnlyListADirectoryGetsNoFurther) {
  files_.MakeFile("/r/f");
  files_.MakeFile("/x/f");
  files_.Change("/r", {.mode = 0744, .uid = 1002});
  ThreadIdentity ann(TestUser(1001));
  for (const auto& [dir, code] : {std::pair{"/r", EACCES}, {"/x", 0}}) {
    EXPECT_EQ(List(dir), 0);
    EXPECT_EQ(Cached(dir + std::string("/f")), code == 0);
    EXPECT_EQ(Lookup(dir + std::string("/f")), code);
  }
}

TEST_F(Paths, AreWalkedAnewTwiceAMinuteHoweverBusy) {
  const auto use = [&] {
    const int found = Lookup("/a/b/f");
    // These enter the file's path into the cache without a walk from the root.
    if (Lookup("/a/b") == 0) List("/a/b");
    int err = 0;
    client_->Close(client_->Open("/a/b/f", &err, true, nullptr), false);
    return found;
  };
  ThreadIdentity ann(TestUser(1001));
  ASSERT_EQ(use(), 0);
  clock().Advance(2000);
  files_.Change("/a", {.mode = 0700, .uid = 1002});
  int seconds = 2;
  for (; seconds < 99 && use() == 0; seconds += 2) clock().Advance(2000);
  EXPECT_EQ(seconds, 30);
}

TEST_F(Paths, TheLeastRecentlyUsedMakesRoom) {
  const auto enter = [&](uint32_t i) {
    cache_.CreateFidCacheEntry("/" + std::to_string(i), {1, i, 1});
  };
  for (uint32_t i = 0; i < 16410; ++i) enter(i);
  clock().Advance(1000);
  EXPECT_TRUE(Cached("/0"));
  enter(16410);
  EXPECT_EQ(cache_.size(), 16410u);
  EXPECT_FALSE(Cached("/1"));
  EXPECT_TRUE(Cached("/0") && Cached("/2") && Cached("/16410"));

  cache_.CreateFidCacheEntry("/2", {7, 7, 7});
  Fid fid;
  EXPECT_TRUE(cache_.GetFidFromCache("/2", &fid));
  EXPECT_EQ(fid, Fid(7, 7, 7));

  Purge("");
  const FidCache::Child children[] = {{"x", fid}, {"xy", fid}};
  cache_.CreateFidCacheEntries(std::string(4093, 'd'), children);
  cache_.CreateFidCacheEntry(std::string(4096, 'd'), fid);
  EXPECT_EQ(cache_.size(), 1u);
}

TEST_F(Paths, WithoutCachesEachLookupWalksAndTheRootOutlastsAFailure) {
  const auto client = Connect(/*dontCache=*/true);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(client->LookupFid("/a", &fid_, true), 0);
    EXPECT_EQ(Fid(fid_), FidOf("/a"));
    client->rootVolumeName_ = "gone";
  }
  EXPECT_EQ(Calls(PathWalkPlusProc), 2);
  client->rootVolumeName_ = client_->rootVolumeName_;
  const int before = VolumeLookups();
  EXPECT_EQ(client->LookupFid("/missing", &fid_, true), ENOENT);
  EXPECT_EQ(VolumeLookups(), before + 1) << "the root is there";
}

TEST_F(Paths, TheRootIsAskedForAgainWhenLocationsExpire) {
  const uint32_t root = FidOf("/").cid();
  const auto rootNow = [&] {
    client_->GetRootFid(&fid_);
    return fid_.cid();
  };
  client_->rootCid_ = 77;
  clock().Advance(expireCidCacheInSecs * 1000 - 5000);
  EXPECT_EQ(rootNow(), 77u);
  clock().Advance(10'000);
  const std::string name = std::exchange(client_->rootVolumeName_, "gone");
  EXPECT_EQ(rootNow(), 77u) << "the old one outlasts a failure";
  client_->rootVolumeName_ = name;
  EXPECT_EQ(rootNow(), root);
  EXPECT_EQ(client_->rootCid_, root);
  client_->rootCid_ = 78;
  EXPECT_EQ(rootNow(), 78u);
}

TEST_F(Paths, ServeNoOtherUserInLaterSecondsOrAfterAListing) {
  files_.MakeDir("/ann", {.mode = 0700, .uid = 1001});
  files_.MakeFile("/ann/f");
  ThreadIdentity ann(TestUser(1001));
  ASSERT_EQ(List("/ann"), 0);
  clock().Advance(1000);
  for (const uid_t uid : {1002, 0}) {
    ThreadIdentity other(TestUser(uid));
    EXPECT_FALSE(Cached("/ann/f")) << uid;
  }
  EXPECT_TRUE(Cached("/ann/f"));
}

TEST(Attributes, ChangeOnlyWhereTheMessageHasThem) {
  ClientFileAttr fattr;
  fattr.uid = 7;
  AttrMsg attr;
  attr.mutable_mtime()->set_sec(5);
  attr.mutable_mtime()->set_husec(1234);
  attr.mutable_ctime()->set_sec(UINT32_MAX);
  GetAttrFromMsg(attr, &fattr);
  EXPECT_EQ(fattr.mtime, 5123u);
  EXPECT_EQ(fattr.ctime, 4294967295000u);
  EXPECT_EQ(fattr.uid, 7);
  EXPECT_TRUE(fattr.canCompress && fattr.valid);
  EXPECT_EQ(fattr.fileType, FTRegular);
  fattr.fileType = FTDirectory;
  GetAttrFromMsg(attr, &fattr);
  EXPECT_EQ(fattr.fileType, FTDirectory);
}

TEST_F(Paths, AttributesAreSetByMask) {
  const FidMsg file = files_.FidOf("/a/b/f");
  Found("/a/b/f");
  ClientFileAttr change, after;
  change.mask = ModeBit | MtimeBit | ServerMtimeBit | ReplBit;
  change.mode = 0600;
  change.mtime = 5123;
  change.uid = -1;
  Inject(SetattrSUProc, {.refuse = 2});
  ASSERT_EQ(client_->SetAttr(&file, &change, false, &after), 0);
  SetattrMsg expected;
  expected.set_mode(0600);
  expected.mutable_mtime()->set_sec(5);
  expected.mutable_mtime()->set_husec(1230);
  EXPECT_EQ(Requests<SetattrRequest>(SetattrProc).at(0).sattr().SerializeAsString(),
            expected.SerializeAsString());
  EXPECT_EQ(after.mtime, 5123u);
  EXPECT_EQ(after.fid, Fid(file));
  Found("/a/b/f");
  EXPECT_EQ(attr_.mode, 0600);
  EXPECT_EQ(Calls(GetattrProc), 0);

  Forge<SetattrResponse>(SetattrProc, [](SetattrResponse* r) { r->clear_attr(); });
  EXPECT_EQ(client_->SetAttr(&file, &change, false), EINVAL);
  change.mask = UserBit;
  EXPECT_EQ(client_->SetAttr(&file, &change, false), EINVAL);
  change.mask = ChunkSizeBit;
  change.chunkSize = 100'000;
  EXPECT_EQ(client_->SetAttr(&file, &change, false), EINVAL);
  EXPECT_EQ(
      client_->Mkdir(&file, "d", {.mask = ChunkSizeBit, .mode = 0755, .chunkSize = 100'000}, &fid_),
      EINVAL);
  int err = 0;
  EXPECT_EQ(client_->Create(&file, "f", &change, nullptr, &err, &after), nullptr);
  EXPECT_EQ(err, EINVAL);
  change.mask = 0;
  const FidMsg gone = Fid(file.cid(), 9999, 1).ToMsg();
  EXPECT_EQ(client_->SetAttr(&gone, &change, false, &after), ESTALE);
  EXPECT_EQ(Calls(SetattrProc), 2);
}

TEST_F(Paths, AFidLearnsItsGenerationAndARoot) {
  FidMsg fid = files_.FidOf("/a/b/f");
  fid.set_uniq(0);
  EXPECT_EQ(client_->GetAttr(&fid, &attr_), 0);
  EXPECT_EQ(Fid(fid), FidOf("/a/b/f"));
  EXPECT_EQ(client_->GetAttrFromCache(&fid, &attr_), 0);
  uint64_t size;
  EXPECT_EQ(client_->GetFileSize(&fid, &size), 0);
  EXPECT_EQ(size, 5u);
  Forge<GetattrResponse>(GetattrProc, [](GetattrResponse* r) { r->clear_attr(); });
  EXPECT_EQ(client_->DoGetAttr(&fid, &attr_), EINVAL);
  EXPECT_EQ(client_->GetRootInfo(&fid), 0);
  EXPECT_EQ(Fid(fid), FidOf("/"));
}

TEST_F(Paths, AllRightsAskedForAreNeeded) {
  const FidMsg file = files_.MakeFile("/f", "", {.mode = 0644, .uid = 1001});
  ThreadIdentity bob(TestUser(1002));
  EXPECT_EQ(client_->hasAccess(&file, AccessRead), 0);
  EXPECT_EQ(client_->hasAccess(&file, AccessRead | AccessModify), EACCES);
  Inject(PermissionProc, {.status = EIO});
  EXPECT_EQ(client_->hasAccess(&file, 0), EIO);
}

TEST_F(Paths, ExtendedAttributes) {
  const FidMsg file = files_.FidOf("/a/b/f");
  for (const std::string name : {"ace", "user.x", "raw.a", "system.a", "security.a", "trusted.a"}) {
    EXPECT_TRUE(ClusterClient::IsXAttrNameValid(name.c_str(), name.size())) << name;
  }
  for (const std::string name : {"", "ac", "acex", "ace.x", "user", "user.", "users.x", "User.a"}) {
    EXPECT_EQ(client_->SetXAttr(&file, name.c_str(), name.size(), "v", 1), EINVAL) << name;
    EXPECT_EQ(client_->GetXAttr(&file, name.c_str(), name.size(), nullptr), EINVAL) << name;
    EXPECT_EQ(client_->RemoveXAttr(&file, name.c_str(), name.size()), EINVAL) << name;
  }
  EXPECT_EQ(Calls(SetXAttrProc) + Calls(GetXAttrProc) + Calls(RemoveXAttrProc), 0);

  EXPECT_EQ(client_->SetXAttr(&file, "user.xyz", 6, "a\0b", 3), 0);
  GetXAttrResponse got;
  EXPECT_EQ(client_->GetXAttr(&file, "user.x", 6, &got), 0);
  EXPECT_EQ(got.value(), std::string("a\0b", 3));
  ListXAttrResponse all;
  EXPECT_EQ(client_->ListXAttr(&file, &all), 0);
  EXPECT_EQ(Names(all.names().begin(), all.names().end()), Names{"user.x"});
  EXPECT_EQ(client_->RemoveXAttr(&file, "user.x", 6), 0);
  EXPECT_EQ(client_->GetXAttr(&file, "user.x", 6, nullptr), ENOENT);
}

TEST_F(Paths, ListingsGrowTheirRepliesAndSpareWalks) {
  constexpr size_t Count = FidCache::MaxEntries + 50;
  for (size_t i = 0; i < Count; ++i) files_.MakeFile("/big/" + std::to_string(i));
  ASSERT_EQ(List("/big/"), 0);
  ASSERT_EQ(listed_.size(), Count);
  EXPECT_EQ(listed_.back().fid, FidOf("/big/" + listed_.back().name));
  std::vector<uint32_t> budgets;
  for (const auto& request : Requests<ReaddirRequest>(ReaddirProc)) {
    budgets.push_back(request.bytecount());
  }
  std::sort(budgets.begin(), budgets.end());
  budgets.resize(4);
  EXPECT_EQ(budgets, (std::vector<uint32_t>{65536, 262144, 1048576, 1048576}));

  ASSERT_EQ(List("/"), 0);
  EXPECT_EQ(Found("/a"), FidOf("/a"));
  EXPECT_EQ(Found("/big/10"), FidOf("/big/10"));
  EXPECT_EQ(Calls(PathWalkPlusProc), 0);
}

TEST_F(Paths, VolumesAreListedByTheirRoots) {
  const Fid root = files_.MakeVolume("/d/vol", "v", {.mode = 0711});
  files_.MakeVolumeLink("/d/lost", "nowhere");
  for (const bool showVols : {false, true}) {
    ASSERT_EQ(List("/d", showVols), 0);
    ASSERT_EQ(Listed(), Names{"vol"});
    EXPECT_EQ(listed_[0].fid, root);
    EXPECT_EQ(listed_[0].mode, 0711);
    EXPECT_EQ(listed_[0].fileType, showVols ? FTVolLink : FTDirectory);
    EXPECT_EQ(listed_[0].volAttr.has_value(), showVols);
  }
  EXPECT_FALSE(Cached("/d/vol"));

  cluster_.AddSnapshot("v", "monday");
  ASSERT_EQ(List("/d/vol/.snapshot"), 0);
  EXPECT_EQ(client_->cidCache_.GetRWCid(listed_.at(0).fid.cid()), root.cid());
}

// A program that mirrors the directory would remove the copy of a volume that isn't listed.
TEST_F(Paths, AVolumeThatCannotBeReadIsListedAllTheSame) {
  const Fid root = files_.MakeVolume("/d/vol", "v", {.mode = 0711});
  const auto listed = [&](const Fid& fid) {
    for (const bool showVols : {false, true}) {
      ASSERT_EQ(List("/d", showVols), 0);
      ASSERT_EQ(Listed(), Names{"vol"});
      EXPECT_EQ(listed_[0].fid, fid);
      EXPECT_EQ(listed_[0].fileType, showVols ? FTVolLink : FTDirectory);
      EXPECT_EQ(listed_[0].volAttr.has_value(), showVols);
      EXPECT_FALSE(Cached("/d/vol"));
    }
  };
  for (const int status : {EIO, EACCES, ENOENT, ESTALE}) {
    SCOPED_TRACE(status);
    Inject(GetattrProc, {.times = 99, .status = status});
    listed(root);
    EXPECT_NE(listed_[0].mode, 0711);
    Heal();
  }
  listed(root);
  const Fid link = listed_[0].volAttr->fid;
  client_->cidCache_.RemoveVolume("v");
  cluster_.rada().Inject(RadaProgramId, rada::ContainerRootLookupProc, {.times = 2, .status = EIO});
  listed(link);
  const auto allDown = standin::Change<rada::ContainerRootLookupResponse>(
      [](auto* reply) { reply->mutable_container()->clear_aservers(); });
  cluster_.rada().Inject(RadaProgramId, rada::ContainerRootLookupProc,
                         {.times = 2, .forge = allDown});
  listed(link);
}

TEST_F(Paths, AVolumeThatWasRemovedOrMadeAnewIsListedAsItIsNow) {
  files_.MakeVolumeLink("/d/link", "v");
  for (const char* mount : {"/old", "/new"}) {
    cluster_.AddVolume({.name = "v", .mountDir = mount});
    clock().Advance(3000);  // longer than attributes are cached
    ASSERT_EQ(List("/d"), 0);
    ASSERT_EQ(Listed(), Names{"link"});
    EXPECT_EQ(listed_[0].fid, FidOf(mount));
  }
  cluster_.AddVolume({.name = "v", .mountDir = "/newest"});
  clock().Advance(3000);
  cluster_.rada().Inject(RadaProgramId, rada::ContainerRootLookupProc, {.status = ENOENT});
  ASSERT_EQ(List("/d"), 0);
  EXPECT_EQ(Listed(), Names{});
}

TEST_F(Paths, ListingsGoOnFromACookie) {
  for (char c = 'a'; c <= 'e'; ++c) files_.MakeFile(std::string("/d/") + c);
  ASSERT_EQ(ListLite("/d", 3), 0);
  ASSERT_EQ(Listed(), (Names{"a", "b", "c"}));
  ASSERT_EQ(ListLite("/d", 3, listed_.back().offset), 0);
  EXPECT_EQ(Listed(), (Names{"d", "e"}));

  const FidMsg dir = files_.FidOf("/d");
  ClusterClient::ListingEnd end = {};
  listed_.clear();
  for (const bool last : {false, true}) {
    ASSERT_EQ(client_->Readdir(&dir, nullptr, &listed_,
                               {.needsChildAttrs = false,
                                .isFuseCall = true,
                                .cookie = end.cookie,
                                .bufsize = 4096,
                                .numEntries = 4},
                               &end),
              0);
    EXPECT_EQ(end.eod, last);
  }
  EXPECT_EQ(Listed(), (Names{".", "..", "a", "b", "c", "d", "e"}));
  EXPECT_EQ(listed_.back().fid, Fid(files_.FidOf("/d/e"))) << "also without attributes";
}

TEST_F(Paths, ForgedListingsEndAndNameNothingElse) {
  const std::string tooLong(300, 'n');
  Forge<ReaddirResponse>(
      ReaddirProc,
      [&](ReaddirResponse* r) {
        for (const std::string& name : Names{"", "../b", std::string("f\0g", 3), tooLong, "z"}) {
          ReaddirEnt entry = *r->ent().rbegin();
          entry.set_name(name);
          *r->add_ent() = entry;
        }
      },
      100);
  EXPECT_EQ(List("/a/b"), 0);
  EXPECT_EQ(Listed(), (Names{"f", tooLong.substr(0, 255), "z"}));
  EXPECT_FALSE(Cached("/a/b/" + tooLong.substr(0, 255)) || Cached("/a/b/../b"));
  EXPECT_EQ(ListLite("/a/b", 0), 0);
  EXPECT_EQ(listed_.size(), 3u);
  EXPECT_EQ(ListLite("/a/b", 1), 0);
  EXPECT_EQ(listed_.size(), 1u);
  Heal();

  Forge<ReaddirResponse>(
      ReaddirProc,
      [](ReaddirResponse* r) {
        r->clear_ent();
        r->set_eod(false);
      },
      1000);
  const int before = Calls(ReaddirProc);
  EXPECT_EQ(List("/a"), EIO);
  EXPECT_EQ(ListLite("/a", 5), EIO);
  EXPECT_EQ(Calls(ReaddirProc) - before, 2 * 16);
}

}  // namespace
}  // namespace vorl::fs
