// Paths and links that lead from one cluster to another.

#include <gmock/gmock.h>

#include "fs/client/fileclient/cc/libhdfs/hdfs_paths_testing.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

using path_calls::List;
using standin::FileTree;
using testing::ElementsAre;

// Runs in a process of its own. So both clusters are new, and give equal fids to their files.
TEST(TwoClustersDeathTest, ALinkLeadsToTheSecondAlone) {
  InNewProcess([] {
    World world;
    FileTree &one = world.one.files(), &two = world.two.files();
    for (const char* path : {"/d/f", "/d/g", "/d/a b", "/link/f"}) {
      ASSERT_EQ(Fid(one.MakeFile(path, "1")), Fid(two.MakeFile(path, "2")));
    }
    one.MakeSymlink("/far", UriOf(world.two) + "/d");
    one.MakeSymlink("/root", UriOf(world.two));
    one.MakeSymlink("/file", "/vorl/TWO/d/g");
    two.MakeSymlink("/back", "/vorl/one/d");
    const std::string untouched = Show(one, "/d");
    const hdfsFS fs = hdfsConnect("default", 0);

    EXPECT_EQ(TestFile(fs, "/far/a b", O_RDONLY).Read(9), "2");
    EXPECT_EQ(TestFile(fs, "/root/back/f", O_RDONLY).Read(9), "1");
    TestFile(fs, "/far/f", O_WRONLY).Write("new");
    TestFile(fs, "/file", O_WRONLY | O_APPEND).Write("+");
    TestFile(fs, "/vorl/two/d/x/made", O_WRONLY).Write("M");
    EXPECT_EQ(hdfsCreateDirectory(fs, "/far/y/z"), 0);
    EXPECT_EQ(hdfsCreateDirectory(fs, "/far"), 0);
    EXPECT_EQ(Show(two, "/d"), "a b=2 f=new g=2+ x/ x/made=M y/ y/z/");
    EXPECT_THAT(List(fs, "/far/x"), ElementsAre("/far/x/made"));
    EXPECT_THAT(List(fs, "/root"), testing::Contains("/root/d"));

    // These calls would send a fid of the second cluster to the first one, so they are refused.
    EXPECT_EQ(removeRecursive(fs->clnt, "/root/d"), PathLeavesCluster);
    EXPECT_EQ(createSymlink(fs->clnt, "/", "/far/new", false, 0, 0755), PathLeavesCluster);
    EXPECT_EQ(Code(hdfsCreateHardlink(fs, "/far/f", "/d/new")), PathLeavesCluster);

    EXPECT_EQ(Code(hdfsRename(fs, "/far/f", "/d/f")), EXDEV);
    EXPECT_EQ(Code(hdfsRename(fs, "/far/f", "/d")), EXDEV);
    EXPECT_EQ(Code(hdfsRename(fs, "/far/f", "/root/back")), EXDEV);
    EXPECT_EQ(hdfsRename(fs, "/far/f", "/vorl/two/d/g"), 0);
    EXPECT_EQ(hdfsRename(fs, "/far/x/made", "/far"), 0);
    EXPECT_EQ(hdfsDelete(fs, "/far/a b", 0), 0);
    EXPECT_EQ(hdfsDelete(fs, "/vorl/two/d/y", 1), 0);
    EXPECT_EQ(hdfsTruncateFile(fs, "/far/g", 2), 1);
    EXPECT_EQ(hdfsChmod(fs, "/far/g", 0600), 0);
    EXPECT_EQ(hdfsSetXattr(fs, "/far/g", "user.a", 6, "x", 1), 0);
    EXPECT_EQ(hdfsExists2(fs, "/far/made"), 0);
    EXPECT_EQ(Code(hdfsExists(fs, "/far/f")), ENOENT);
    EXPECT_EQ(Show(two, "/d"), "g=ne made=M x/");
    EXPECT_EQ(two.Stat("/d/g").mode() & 0777, 0600u);
    EXPECT_EQ(two.XAttr("/d/g", "user.a"), "x");
    EXPECT_EQ(Show(one, "/d"), untouched);
    EXPECT_EQ(Show(two, "/link"), "f=2");
  });
}

TEST_F(Paths, LinksThatLeadNowhere) {
  files_.MakeSymlink(Path("ring"), "/vorl/two" + Path("ring"));
  world_.two.files().MakeSymlink(Path("ring"), "/vorl/one" + Path("ring"));
  files_.MakeSymlink(Path("lost"), "/vorl/unknown/x");
  EXPECT_EQ(Code(hdfsExists(fs_, "ring/f")), ELOOP);
  EXPECT_EQ(Code(hdfsCreateDirectory(fs_, "ring/d")), ELOOP);
  EXPECT_EQ(Code(hdfsOpenFile(fs_, "lost/f", O_WRONLY, 0, 0, 0)), PathLeavesCluster);
}

TEST_F(Paths, ASecureClusterIsLeftForListedOnesOnly) {
  standin::Cluster& unlisted = world_.unlisted;
  const std::string place = "127.0.0.1:" + std::to_string(unlisted.rada().port());
  FileTree& safe = world_.safe.files();
  safe.MakeSymlink(Path("host"), UriOf(unlisted));
  safe.MakeSymlink(Path("name"), "/vorl/" + place);
  safe.MakeSymlink(Path("own"), "vorlfs://127.0.0.1");
  safe.MakeSymlink(Path("listed"), UriOf(world_.two) + dir_);
  files_.MakeSymlink(Path("host"), UriOf(unlisted));
  const hdfsFS fs = hdfsConnect("127.0.0.1", world_.safe.rada().port());
  const auto expectRefused = [&] {
    for (const char* path : {"host/f", "name/f", "own/f"}) {
      EXPECT_EQ(Code(hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0)), PathLeavesCluster) << path;
    }
    EXPECT_FALSE(unlisted.files().Exists("/f"));
  };
  expectRefused();
  EXPECT_TRUE(unlisted.rada().Log().empty());
  EXPECT_EQ(hdfsExists(fs_, "host/vorl"), 0) << "from a plain cluster; now it has an entry";
  expectRefused();

  TestFile(fs, "listed/f", O_WRONLY).Write("fine");
  EXPECT_EQ(world_.two.files().Read(Path("f")), "fine");
  hdfsDisconnect(fs);
}

}  // namespace
}  // namespace vorl::fs
