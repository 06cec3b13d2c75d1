// What calls do with a cached path after its file has been moved, replaced or removed.

#include <gmock/gmock.h>

#include <functional>

#include "fs/client/fileclient/cc/libhdfs/hdfs_paths_testing.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"

namespace vorl::fs {
namespace {

using path_calls::List;
using testing::ElementsAre;

TEST_F(Paths, WhatOthersHaveReplacedIsLookedUpAnew) {
  const std::function<int()> kCalls[] = {
      [&] { return hdfsRename(fs_, "a/f", "b/g"); },
      [&] { return hdfsDelete(fs_, "a/f", 0); },
      [&] { return hdfsChmod(fs_, "a/f", 0600); },
      [&] { return hdfsCreateDirectory(fs_, "b/new"); },
      [&] { return TestFile(fs_, "b/new", O_WRONLY) ? 0 : -1; },
      [&] { return TestFile(fs_, "a/f", O_RDONLY) ? 0 : -1; },
      [&] { return List(fs_, "a") == std::vector{Path("a/f")} ? 0 : -1; },
      [&] { return createSymlink(client_, "/", Path("b/new").c_str(), false, 0, 0755) ? -1 : 0; },
  };
  const auto build = [&] {
    for (const std::string& name : files_.List(dir_)) files_.Remove(Path(name));
    files_.MakeFile(Path("a/f"));
    files_.MakeDir(Path("b"));
  };
  for (const auto& call : kCalls) {
    build();
    world_.clock.Advance(4000);
    for (const char* path : {"a", "b", "a/f"}) EXPECT_EQ(hdfsExists(fs_, path), 0);
    build();
    EXPECT_EQ(Code(call()), 0) << &call - kCalls;
  }

  const int before = Calls(RenameProc);
  Inject(RenameProc, {.times = 9, .status = ESTALE});
  EXPECT_EQ(Code(hdfsRename(fs_, "a/f", "b/g")), ESTALE);
  EXPECT_EQ(Calls(RenameProc) - before, 2);

  EXPECT_EQ(hdfsExists(fs_, "a/f"), 0);
  files_.Remove(Path("a/f"));
  EXPECT_EQ(hdfsExists(fs_, "a/f"), 0);
  EXPECT_EQ(Code(hdfsExists2(fs_, "a/f")), ENOENT);
}

TEST_F(Paths, AnOpenFollowsAFileThatIsReplacedAgainAndAgain) {
  const auto replace = [&](standin::Frame&) {
    files_.Remove(Path("f"));
    files_.MakeFile(Path("f"), "new");
  };
  files_.MakeFile(Path("f"));
  Inject(PathWalkPlusProc, {.times = 5, .delayMillis = 1, .forge = replace});
  EXPECT_EQ(TestFile(fs_, "f", O_RDONLY).Read(9), "new");
}

TEST_F(Paths, NothingIsCachedUnderAPathThroughALink) {
  files_.MakeFile(Path("d/listed"));
  files_.MakeSymlink(Path("lnk"), Path("d"));
  EXPECT_THAT(List(fs_, "lnk"), ElementsAre(Path("lnk/listed")));
  EXPECT_TRUE(TestFile(fs_, "lnk/made", O_WRONLY));
  for (const std::string name : {"listed", "made"}) {
    EXPECT_EQ(hdfsRename(fs_, ("d/" + name).c_str(), name.c_str()), 0);
    EXPECT_EQ(Code(hdfsExists(fs_, ("lnk/" + name).c_str())), ENOENT);
  }
}

TEST_F(Paths, AnOpenEmptiesNoFileThatHasMovedAway) {
  files_.MakeFile(Path("target"), "T");
  for (const std::string name : {"dir", "file", "link"}) {
    files_.MakeFile(Path(name), "old");
    EXPECT_EQ(hdfsExists(fs_, name.c_str()), 0);
    files_.Rename(Path(name), Path(name + ".moved"));
  }
  files_.MakeDir(Path("dir"));
  files_.MakeFile(Path("file"), "F");
  files_.MakeSymlink(Path("link"), Path("target"));
  EXPECT_FALSE(TestFile(fs_, "dir", O_WRONLY));
  for (const char* name : {"file", "link"}) TestFile(fs_, name, O_WRONLY).Write("new");
  EXPECT_EQ(Show(files_, dir_),
            "dir/ dir.moved=old file=new file.moved=old link@ link.moved=old target=new");
}

TEST_F(Paths, AChangeHitsNothingThatHasMovedAway) {
  const std::function<int()> kOfFile[] = {
      [&] { return hdfsTruncateFile(fs_, "f", 0); },
      [&] { return hdfsChmod(fs_, "f", 0600); },
      [&] { return hdfsCreateHardlink(fs_, "f", "link"); },
  };
  const auto clear = [&] {
    for (const std::string& name : files_.List(dir_)) files_.Remove(Path(name));
  };
  for (const auto& change : kOfFile) {
    clear();
    files_.MakeFile(Path("f"), "old");
    EXPECT_EQ(hdfsExists(fs_, "f"), 0);
    files_.Rename(Path("f"), Path("moved"));
    const AttrMsg before = files_.Stat(Path("moved"));
    files_.MakeFile(Path("f"), "new");
    EXPECT_EQ(Code(change()), 0);
    EXPECT_EQ(files_.Stat(Path("moved")).SerializeAsString(), before.SerializeAsString())
        << &change - kOfFile;
  }

  // A change in a directory must not hit one that has moved away either, even if the directory's
  // path is in constant use and so stays in the path cache.
  const std::function<int()> kInDirectory[] = {
      [&] { return hdfsDelete(fs_, "d/f", 0); },
      [&] { return hdfsRename(fs_, "d/f", "g"); },
      [&] { return hdfsCreateDirectory(fs_, "d/new"); },
      [&] { return TestFile(fs_, "d/new", O_WRONLY) ? 0 : -1; },
      [&] { return hdfsCreateHardlink(fs_, "d/f", "d/new"); },
  };
  for (const auto& change : kInDirectory) {
    clear();
    files_.MakeFile(Path("d/f"), "old");
    world_.clock.Advance(4000);
    EXPECT_EQ(hdfsExists(fs_, "d"), 0);
    files_.Rename(Path("d"), Path("moved"));
    files_.MakeFile(Path("d/f"), "new");
    for (int i = 0; i < 2; ++i) {
      world_.clock.Advance(2000);
      EXPECT_EQ(hdfsExists(fs_, "d"), 0);
    }
    EXPECT_EQ(Code(change()), 0);
    EXPECT_EQ(Show(files_, Path("moved")), "f=old") << &change - kInDirectory;
  }
}

TEST_F(Paths, ARenameWhoseReplyIsLostLeavesNoPathCached) {
  for (const int code : {0, EACCES}) {
    files_.MakeFile(Path("d/f"), "F");
    EXPECT_EQ(hdfsExists(fs_, "d/f"), 0);
    // With a `code`, the look-ups after the lost reply fail, too. So the client can't learn that
    // the rename took place.
    const auto refuseLookUps = [&](standin::Frame&) {
      if (code) Inject(PathWalkPlusProc, {.times = 99, .status = code});
    };
    Inject(RenameProc, {.forge = refuseLookUps, .loseReply = true, .hangUp = true});
    EXPECT_EQ(Code(hdfsRename(fs_, "d", "e")), code);
    Heal();
    EXPECT_EQ(Code(hdfsExists(fs_, "d/f")), ENOENT);
    EXPECT_EQ(Show(files_, dir_), "e/ e/f=F");
    files_.Remove(Path("e/f"));
    files_.Remove(Path("e"));
  }
}

TEST_F(Paths, AChangeCountsForEachPathOfItsFile) {
  files_.MakeVolume(Path("mount"), "two ways");
  files_.MakeVolumeLink(Path("link"), "two ways");
  const std::pair<const char*, const char*> kWays[] = {{"mount", "link"}, {"link", "mount"}};
  for (const auto& [changed, used] : kWays) {
    files_.MakeFile(Path("mount/f"), "old");
    const std::string from = changed + std::string("/f"), other = used + std::string("/f");
    EXPECT_EQ(hdfsExists(fs_, other.c_str()), 0);
    EXPECT_EQ(hdfsRename(fs_, from.c_str(), (from + ".saved").c_str()), 0);
    EXPECT_EQ(Code(hdfsTruncateFile(fs_, other.c_str(), 0)), ENOENT) << other;
    EXPECT_EQ(files_.Read(Path("mount/f.saved")), "old");
    files_.Remove(Path("mount/f.saved"));
  }
}

TEST_F(Paths, NothingIsCachedUnderAPathThatGoesUp) {
  files_.MakeFile(Path("d/f"), "moved");
  files_.MakeDir(Path("e"));
  EXPECT_EQ(hdfsExists(fs_, "e/../d"), 0);
  EXPECT_EQ(hdfsRename(fs_, "d", "old"), 0);
  TestFile(fs_, "d/f", O_WRONLY).Write("new");
  EXPECT_EQ(hdfsDelete(fs_, "e/../d/f", 0), 0);
  EXPECT_EQ(Show(files_, dir_), "d/ e/ old/ old/f=moved");
}

TEST_F(Paths, ADirectoryThatIsRenamedMeanwhileLeavesNoOldPathBehind) {
  const struct {
    const char* what;
    std::function<void()> change;
    const char* gone;
    bool isCached = false;  // the path cache has "d", so the first request is for the name in it
  } kCases[] = {
      {"a listing", [&] { List(fs_, Path("d")); }, "d/f"},
      {"a new file", [&] { TestFile(fs_, "d/new", O_WRONLY).Write("new"); }, "d/new"},
      {"a rename", [&] { EXPECT_EQ(hdfsRename(fs_, "d/f", "f"), 0); }, "moved/f", true},
  };
  const auto moveAway = [&](standin::Frame&) {
    EXPECT_EQ(hdfsRename(fs_, Path("d").c_str(), Path("moved").c_str()), 0);
    EXPECT_EQ(hdfsExists(fs_, Path("moved/f").c_str()), 0);
    // Another directory gets the old path.
    EXPECT_EQ(hdfsCreateDirectory(fs_, Path("d").c_str()), 0);
  };
  for (const auto& c : kCases) {
    files_.MakeFile(Path("d/f"));
    if (c.isCached) hdfsExists(fs_, "d");
    Inject(PathWalkPlusProc, {.delayMillis = 1, .forge = moveAway});
    c.change();
    Heal();
    EXPECT_NE(hdfsExists(fs_, c.gone), 0) << c.what;
    for (const char* dir : {"d", "moved"}) EXPECT_EQ(hdfsDelete(fs_, dir, true), 0) << c.what;
  }
}

TEST_F(Paths, AChangeThatWasNotHeardOfIsNotStartedAnewOnWhatOthersHaveMade) {
  const auto make = [&](const char* name) { files_.MakeFile(Path(name), "theirs"); };
  const auto rename = [&] { return hdfsRename(fs_, "log", "log.1"); };
  const struct {
    const char* what;
    int procedure;
    std::function<int()> change;
    std::function<void()> others;
    int code;
    const char* left;
    bool replaces = true;  // the server replaces a file when it renames another to its name
  } kCases[] = {
      {"a rename", RenameProc, rename, [&] { make("log"); }, 0, "log=theirs log.1=ours"},
      {"a rename whose file has moved on", RenameProc, rename,
       [&] {
         files_.Rename(Path("log.1"), Path("log.2"));
         make("log");
       },
       ENOENT, "log=theirs log.2=ours"},
      {"a rename that first removes a file", UnlinkProc, rename, [&] { make("log.1"); }, EEXIST,
       "log=ours log.1=theirs", false},
      {"a removal", UnlinkProc, [&] { return hdfsDelete(fs_, "log", false); }, [&] { make("log"); },
       0, "log=theirs"},
      {"a removal of a directory", RmdirProc,
       [&] {
         files_.Remove(Path("log"));
         files_.MakeDir(Path("log"));
         return hdfsDelete(fs_, "log", false);
       },
       [&] { files_.MakeDir(Path("log")); }, 0, "log/"},
  };
  for (const auto& c : kCases) {
    files_.MakeFile(Path("log"), "ours");
    if (!c.replaces) files_.MakeFile(Path("log.1"), "old");
    files_.SetRenameReplaces(c.replaces);
    Inject(c.procedure,
           {.forge = [&](standin::Frame&) { c.others(); }, .loseReply = true, .hangUp = true});
    EXPECT_EQ(Code(c.change()), c.code) << c.what;
    EXPECT_EQ(Show(files_, dir_), c.left) << c.what;
    Heal();
    for (const std::string& path : files_.ListAll(dir_)) files_.Remove(path);
  }
  files_.SetRenameReplaces(true);
}

TEST_F(Paths, AfterOwnChangesAPathLeadsToWhatIsThere) {
  files_.MakeSymlink(Path("lnk"), Path("d"));
  const std::function<int()> kChanges[] = {
      [&] { return hdfsRename(fs_, "other", "d/f"); },
      [&] { return hdfsRename(fs_, "other", "lnk/f"); },
      [&] { return hdfsRename(fs_, "d/f", "moved") | hdfsCreateHardlink(fs_, "other", "d/f"); },
      [&] { return hdfsRename(fs_, "lnk/f", "moved") | hdfsCreateHardlink(fs_, "other", "d/f"); },
      [&] { return hdfsDelete(fs_, "d/f", 0) | hdfsCreateHardlink(fs_, "other", "d/f"); },
      [&] { return hdfsDelete(fs_, "lnk/f", 0) | hdfsCreateHardlink(fs_, "other", "d/f"); },
  };
  for (const auto& change : kChanges) {
    SCOPED_TRACE(&change - kChanges);
    for (const char* name : {"d/f", "other", "kept"}) hdfsDelete(fs_, name, 0);
    TestFile(fs_, "d/f", O_WRONLY).Write("old");
    TestFile(fs_, "other", O_WRONLY).Write("new");
    // With this link the old file still exists after the change. If the path cache led to it, no
    // server would answer ESTALE.
    EXPECT_EQ(hdfsCreateHardlink(fs_, "d/f", "kept"), 0);
    EXPECT_EQ(change(), 0);
    EXPECT_EQ(TestFile(fs_, "d/f", O_RDONLY).Read(9), "new");
  }
}

}  // namespace
}  // namespace vorl::fs
