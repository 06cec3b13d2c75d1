// Mounts of volumes, links to volumes, and snapshots.

#include <cstdlib>
#include <cstring>
#include <functional>

#include "fs/client/fileclient/cc/names/changes_testing.h"

namespace vorl::fs {
namespace {

using standin::Change;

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
    size_t length;  // 0: the call answers no path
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
    int unfinished;  // how many replies say that the snapshot isn't finished
    int deletion;    // the status of the deletion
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

}  // namespace
}  // namespace vorl::fs
