// Removing a directory and everything below it.

#include "fs/client/fileclient/cc/names/changes_testing.h"

namespace vorl::fs {
namespace {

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

  // The first page of the listing is full of files that can't be removed.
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

}  // namespace
}  // namespace vorl::fs
