#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <climits>
#include <functional>
#include <set>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/common/errors.h"
#include "fs/common/host/user_database.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

using standin::FileTree;
using testing::ElementsAre;

// 0, or the errno of a failure.
int Code(int64_t result) {
  return result < 0 ? errno : 0;
}
int Code(const void* result) {
  return result ? 0 : errno;
}

// All below `dir`: "d/ d/f=bytes link@".
std::string Show(const FileTree& files, const std::string& dir) {
  std::string text;
  for (const std::string& path : files.ListAll(dir)) {
    const int type = files.Stat(path).type();
    text += (text.empty() ? "" : " ") + path.substr(dir.size() + 1);
    text += type == FTDirectory ? "/" : type == FTRegular ? "=" + files.Read(path) : "@";
  }
  return text;
}

std::vector<std::string> List(hdfsFS fs, const std::string& path) {
  int count = 0;
  hdfsFileInfo* const records = hdfsListDirectory(fs, path.c_str(), &count);
  if (!records) return {"errno " + std::to_string(errno)};
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) names.push_back(records[i].mName);
  hdfsFreeFileInfo(records, count);
  return names;
}

class Paths : public HdfsTest {
 protected:
  Paths() { hdfsSetWorkingDirectory(fs_, dir_.c_str()); }

  // A handle whose requests are that user's.
  hdfsFS As(uid_t uid) {
    ClusterClient::SetThreadLocalUserInfo(uid, &uid, 1, currentUserInfo::NoGid, nullptr, 0, 0);
    other_ = {.clnt = client_, .type = FUSE};
    return &other_;
  }

  const ThreadIdentity untilTheEnd_{nullptr};
  ClusterClient* const client_ = GetClientFromFS(fs_);
  hdfs_internal other_;
};

#define ROW(call, code)                     \
  {                                         \
#call, [&] { return Code(call); }, code \
  }

TEST_F(Paths, BadArgumentsAndMissingPaths) {
  files_.MakeFile(Path("f"), "bytes");
  files_.MakeFile(Path("closed"), "bytes");
  files_.MakeDir(Path("d"));
  const hdfsFS fs = fs_;
  const TestFile in(fs, "f", O_RDONLY), out(fs, "f", O_WRONLY | O_APPEND);
  hdfsFile_internal foreign = {&foreign, INPUT_STREAM, 0};
  const std::string tooLong = "f" + std::string(4096 - dir_.size() - 2, '/');
  char buf[8] = {};
  int n;
  const struct {
    const char* what;
    std::function<int()> call;
    int code;
  } kCases[] = {
      ROW(hdfsConnect(nullptr, 0), EINVAL),
      ROW(hdfsConnect("", 0), EINVAL),
      ROW(hdfsBuilderConnect(nullptr), EINVAL),
      ROW(hdfsConnectAsUser("127.0.0.1", world_.safe.rada().port(), "no such user"), EINVAL),
      ROW(hdfsDisconnect(nullptr), EINVAL),
      ROW(hdfsSetRpcTimeout(29), EINVAL),
      ROW(hdfsSetRpcTimeout(905), EINVAL),
      ROW(hdfsSetThreads(0), EINVAL),
      ROW(hdfsGetCapacity(nullptr), EINVAL),
      ROW(hdfsOpenFile(nullptr, "f", O_RDONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, nullptr, O_RDONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "", O_WRONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "hdfs://h/f", O_WRONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "vorlfs://h", O_WRONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "f", O_WRONLY, 0, 0, 100000), EINVAL),
      ROW(hdfsOpenFile(fs, "f", O_WRONLY, 0, 0, -65536), EINVAL),
      ROW(hdfsOpenFile(fs, "f", O_WRONLY | O_RDWR, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "gone", O_RDONLY, 0, 0, 0), ENOENT),
      ROW(hdfsOpenFile(fs, "d", O_RDONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "d", O_WRONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "/", O_WRONLY, 0, 0, 0), EINVAL),
      ROW(hdfsOpenFile(fs, "f/g", O_WRONLY, 0, 0, 0), ENOTDIR),
      ROW(hdfsOpenFile(fs, tooLong.c_str(), O_WRONLY, 0, 0, 0), ENAMETOOLONG),
      ROW(hdfsCloseFile(fs, nullptr), EINVAL),
      ROW(hdfsCloseFile(nullptr, in), EINVAL),
      ROW(hdfsRead(fs, &foreign, buf, 1), EINVAL),
      ROW(hdfsRead(fs, out, buf, 1), EINVAL),
      ROW(hdfsRead(fs, in, nullptr, 1), EINVAL),
      ROW(hdfsRead(fs, in, buf, -1), EINVAL),
      ROW(hdfsPread(fs, in, -1, buf, 1), EINVAL),
      ROW(hdfsPread(fs, in, INT64_MAX, buf, 8), 0),
      ROW(hdfsWrite(fs, in, buf, 1), EINVAL),
      ROW(hdfsWrite(fs, out, nullptr, 1), EINVAL),
      ROW(hdfsWrite(fs, out, buf, -1), EINVAL),
      ROW(hdfsPwrite(fs, out, -1, buf, 1), EINVAL),
      ROW(hdfsPwrite(fs, out, INT64_MAX - 1, buf, 2), EINVAL),
      ROW(hdfsFlush(fs, in), EINVAL),
      ROW(hdfsSeek(fs, in, -1), EINVAL),
      ROW(hdfsTell(fs, nullptr), EINVAL),
      ROW(hdfsFileGetReadStatistics(in, nullptr), EINVAL),
      ROW(hdfsExists(fs, "gone"), ENOENT),
      ROW(hdfsExists2(fs, "gone"), ENOENT),
      ROW(hdfsGetPathInfo(fs, "gone"), ENOENT),
      ROW(hdfsListDirectory(fs, "gone", &n), ENOENT),
      ROW(hdfsListDirectory(fs, "f", &n), ENOTDIR),
      ROW(hdfsListDirectory(fs, "d", nullptr), EINVAL),
      ROW(hdfsCreateDirectory(fs, "f"), EEXIST),
      ROW(hdfsCreateDirectory(fs, "f/g"), ENOTDIR),
      ROW(hdfsCreateDirectory(fs, "/"), 0),
      ROW(hdfsCreateDirectory(fs, "d"), 0),
      ROW(hdfsDelete(fs, tooLong.c_str(), 0), ENAMETOOLONG),
      ROW(hdfsRename(fs, "f", ""), EINVAL),
      ROW(hdfsRename(fs, "closed", tooLong.c_str()), ENAMETOOLONG),
      ROW(hdfsCreateHardlink(fs, nullptr, "g"), EINVAL),
      ROW(hdfsCreateHardlink(fs, "gone", "g"), ENOENT),
      ROW(hdfsCreateHardlink(fs, "f", "gone/g"), ENOENT),
      ROW(hdfsCreateHardlink(fs, "d", "g"), EISDIR),
      ROW(hdfsCreateHardlink(fs, "f", "closed"), EEXIST),
      ROW(hdfsCreateHardlink(fs, "f", "closed/g"), ENOTDIR),
      ROW(hdfsTruncateFile(nullptr, "closed", 0), EBADF),
      ROW(hdfsTruncateFile(fs, "closed", -1), EINVAL),
      ROW(hdfsTruncateFile(fs, "closed", 6), EPERM),
      ROW(hdfsTruncateFile(fs, "f", 0), EBUSY),
      ROW(hdfsTruncateFile(fs, "d", 0), EISDIR),
      ROW(hdfsChown(fs, "f", nullptr, nullptr), EINVAL),
      ROW(hdfsChown(fs, "f", "no such user", nullptr), EINVAL),
      ROW(hdfsChmod(fs, "f", -1), EINVAL),
      ROW(hdfsChmod(fs, "gone", 0), ENOENT),
      ROW(hdfsUtime(fs, "f", -1, 0), EINVAL),
      ROW(hdfsUtime(fs, "f", INT64_MAX, 0), EINVAL),
      ROW(hdfsSetXattr(fs, "f", "user.a", 6, "x", 0), EINVAL),
      ROW(hdfsSetXattr(fs, "gone", "user.a", 6, "x", 1), ENOENT),
      ROW(hdfsGetXattr(fs, "f", "user.a", nullptr, 1), EINVAL),
      ROW(hdfsGetXattr(fs, "f", "user.a", buf, 8), ENOENT),
      ROW(hdfsGetHosts(fs, "f", 5, 1), EINVAL),
      ROW(hdfsGetHosts(fs, "f", 0, -1), EINVAL),
      ROW(hdfsGetHosts(fs, "gone", 0, 1), ENOENT),
      ROW(hdfsGetDefaultBlockSizeAtPath(fs, nullptr), EINVAL),
      ROW(hdfsGetWorkingDirectory(fs, nullptr, 100), EINVAL),
      ROW(hdfsGetWorkingDirectory(fs, buf, -1), EINVAL),
      ROW(hdfsSetWorkingDirectory(fs, "hdfs://h/d"), EINVAL),
  };
  for (const auto& c : kCases) {
    errno = EDOM;
    EXPECT_EQ(c.call(), c.code) << c.what;
  }
  EXPECT_EQ(hdfsFlush(fs, out), 0);
  EXPECT_EQ(hdfsTell(fs, in), 0);
  EXPECT_EQ(hdfsTell(fs, out), 5);
  EXPECT_EQ(Show(files_, dir_), "closed=bytes d/ f=bytes");
}

TEST_F(Paths, RenameAndRemove) {
  constexpr char Before[] = "d/ d/g=G e/ f=F h=H hard=F lf@ lnk@ ro/ ro/r=R";
  const struct {
    const char* from;
    const char* to;  // null: a removal; "-r": a recursive one
    int code;
    const char* after = nullptr;  // null: as before
  } kCases[] = {
      {"f", "new", 0, "d/ d/g=G e/ h=H hard=F lf@ lnk@ new=F ro/ ro/r=R"},
      {"f", "h", 0, "d/ d/g=G e/ h=F hard=F lf@ lnk@ ro/ ro/r=R"},
      {"f", "lf", 0, "d/ d/g=G e/ h=H hard=F lf=F lnk@ ro/ ro/r=R"},
      {"e", "h", 0, "d/ d/g=G f=F h/ hard=F lf@ lnk@ ro/ ro/r=R"},
      {"f/", "d//", 0, "d/ d/f=F d/g=G e/ h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"f", "lnk", 0, "d/ d/f=F d/g=G e/ h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"f", "lnk/g", 0, "d/ d/g=F e/ h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"lnk/g", ".", 0, "d/ e/ f=F g=G h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"d/g", "e/..", 0, "d/ e/ f=F g=G h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"f", "f", 0},
      {"f", "./f", 0},
      {"f", ".", 0},
      {"f", "hard", 0},
      {"d", "d", 0},
      {"lnk", "lnk", 0},
      {"d/g", "lnk/g", 0},
      {"gone", "f", ENOENT},
      {"f", "gone/h", ENOENT},
      {"ro/r", "f", EACCES},
      {"f", "ro/r", EACCES},
      {"d", "d/g", EINVAL},
      {"d", "d/.", EINVAL},
      {"d/.", "new", EINVAL},
      {"d/..", "new", EINVAL},
      {"/", "new", EINVAL},
      {"f", "h/.", EINVAL},
      {"f", "/RenameAndRemove.volume/v", EXDEV},
      {"f", "/vorl/two", PathLeavesCluster},
      {"f", "/vorl/two/f", PathLeavesCluster},

      {"lnk/g", nullptr, 0, "d/ e/ f=F h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"lnk/", "-r", 0, "d/ d/g=G e/ f=F h=H hard=F lf@ ro/ ro/r=R"},
      {"d//", "-r", 0, "e/ f=F h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"e/", nullptr, 0, "d/ d/g=G f=F h=H hard=F lf@ lnk@ ro/ ro/r=R"},
      {"d", nullptr, ENOTEMPTY},
      {"gone", "-r", ENOENT},
      {"ro/r", nullptr, EACCES},
      {"d/..", "-r", EINVAL},
      {"d/./", "-r", EINVAL},
      {"/", "-r", EINVAL},
      {"/vorl/one", "-r", EINVAL},
  };
  files_.MakeVolume(dir_ + ".volume", "renames", {.mode = 0777});
  files_.MakeFile(dir_ + ".volume/v", "V", {.uid = 1001});
  const hdfsFS fs = As(1001);
  int round = 0;
  for (const bool replaces : {true, false}) {
    files_.SetRenameReplaces(replaces);
    for (const auto& c : kCases) {
      SCOPED_TRACE(std::string(c.from) + " " + (c.to ? c.to : "") + (replaces ? "" : ", 17"));
      const std::string dir = Path(std::to_string(++round));
      for (const char* name : {"", "/d", "/e"}) files_.MakeDir(dir + name, {.uid = 1001});
      for (const auto& [name, bytes] :
           {std::pair{"/f", "F"}, {"/h", "H"}, {"/d/g", "G"}, {"/ro/r", "R"}}) {
        files_.MakeFile(dir + name, bytes, {.uid = 1001});
      }
      files_.Change(dir + "/ro", {.uid = 1002});
      files_.MakeHardLink(dir + "/hard", dir + "/f");
      files_.MakeSymlink(dir + "/lnk", dir + "/d");
      files_.MakeSymlink(dir + "/lf", dir + "/h");
      hdfsSetWorkingDirectory(fs, dir.c_str());
      const std::vector<std::string> before = files_.ListAll(dir);
      for (const std::string& path : before) hdfsExists(fs, path.c_str());
      const TestFile open(fs, "f", O_RDONLY);

      const bool removes = !c.to || c.to == std::string("-r");
      EXPECT_EQ(
          Code(removes ? hdfsDelete(fs, c.from, c.to != nullptr) : hdfsRename(fs, c.from, c.to)),
          c.code);
      EXPECT_EQ(Show(files_, dir), c.after ? c.after : Before);
      EXPECT_EQ(open.Read(9), "F");
      for (const std::string& path : before) {
        EXPECT_EQ(hdfsExists(fs, path.c_str()) == 0, files_.Exists(path)) << "cached: " << path;
      }
    }
  }
  files_.SetRenameReplaces(true);
  EXPECT_EQ(files_.Read(dir_ + ".volume/v"), "V");
}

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

  // However busy the path of its directory is.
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
    // Then nobody learns that it took place.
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

TEST_F(Paths, TwoLinksToAVolumeAreNotOneFile) {
  files_.MakeVolume(Path("mount"), "twice");
  files_.MakeVolumeLink(Path("link"), "twice");
  EXPECT_EQ(Code(hdfsRename(fs_, "link", "mount")), EXDEV);
  EXPECT_EQ(hdfsRename(fs_, "link", "link"), 0);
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

TEST_F(Paths, ALinkToAVolumeGoesWhereverThatIs) {
  files_.MakeVolume(Path("mount"), "stays");
  files_.MakeFile(Path("mount/f"), "V");
  for (const char* volume : {"stays", "removed"}) {
    for (const bool recursive : {false, true}) {
      files_.MakeVolumeLink(Path("link"), volume);
      files_.MakeVolumeLink(Path("d/link"), volume);
      EXPECT_EQ(Code(hdfsRename(fs_, "link", "moved")), 0) << volume;
      EXPECT_EQ(Code(hdfsDelete(fs_, "moved", recursive)), 0) << volume;
      EXPECT_EQ(Code(hdfsDelete(fs_, "d", true)), 0) << volume;
    }
  }
  EXPECT_EQ(Code(hdfsDelete(fs_, "mount", false)), EBUSY);
  EXPECT_EQ(Show(files_, dir_), "mount/ mount/f=V");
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
    bool isCached = false;  // the directory, so that the first request is for the name in it
  } kCases[] = {
      {"a listing", [&] { List(fs_, Path("d")); }, "d/f"},
      {"a new file", [&] { TestFile(fs_, "d/new", O_WRONLY).Write("new"); }, "d/new"},
      {"a rename", [&] { EXPECT_EQ(hdfsRename(fs_, "d/f", "f"), 0); }, "moved/f", true},
  };
  const auto moveAway = [&](standin::Frame&) {
    EXPECT_EQ(hdfsRename(fs_, Path("d").c_str(), Path("moved").c_str()), 0);
    EXPECT_EQ(hdfsExists(fs_, Path("moved/f").c_str()), 0);
    // Another one comes to its path.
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

TEST_F(Paths, ARenameRemovesOnlyAFileThatItWasToReplace) {
  files_.MakeFile(Path("f"), "F");
  files_.MakeFile(Path("h"), "H");
  files_.MakeFile(Path("d/f"), "D");
  files_.MakeSymlink(Path("dangling"), Path("gone"));
  const struct {
    const char* what;
    const char* to;
    int renameStatus, unlinkStatus, code;
  } kCases[] = {
      {"its name is taken in the directory", "d", EEXIST, 0, EEXIST},
      {"no file stands in the way", "dangling", EEXIST, 0, EEXIST},
      {"the source is no directory", "h", ENOTDIR, 0, ENOTDIR},
      {"another refusal", "h", EDQUOT, 0, EDQUOT},
      {"the destination can't be removed", "h", EEXIST, EPERM, EPERM},
  };
  for (const auto& c : kCases) {
    Inject(RenameProc, {.status = c.renameStatus});
    if (c.unlinkStatus) Inject(UnlinkProc, {.status = c.unlinkStatus});
    EXPECT_EQ(Code(hdfsRename(fs_, "f", c.to)), c.code) << c.what;
    EXPECT_EQ(Show(files_, dir_), "d/ d/f=D dangling@ f=F h=H") << c.what;
    Heal();
  }

  int err = 0;
  Inode* const dir = client_->Open(Path("d").c_str(), &err, /*failIfNotRegular=*/false, nullptr);
  ASSERT_TRUE(dir && client_->itab_->MarkDelete(dir->primaryFid(), files_.FidOf(dir_)));
  EXPECT_EQ(Code(hdfsRename(fs_, "d/f", "new")), ENOENT);
  EXPECT_EQ(Code(hdfsRename(fs_, "f", "d/new")), ENOENT);
  client_->itab_->UnmarkDelete(dir);
  for (int references = 2; references > 0; --references) client_->Close(dir, false);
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
    bool replaces = true;  // the server's renames do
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
    // So the old file stays good, and no server tells of the change.
    EXPECT_EQ(hdfsCreateHardlink(fs_, "d/f", "kept"), 0);
    EXPECT_EQ(change(), 0);
    EXPECT_EQ(TestFile(fs_, "d/f", O_RDONLY).Read(9), "new");
  }
}

TEST_F(Paths, EachOpenNeedsItsRights) {
  const struct {
    int mode, flags, code;
  } kCases[] = {
      {0400, O_RDONLY, 0}, {0200, O_RDONLY, EACCES},
      {0200, O_WRONLY, 0}, {0400, O_WRONLY | O_APPEND, EACCES},
      {0600, O_RDWR, 0},   {0400, O_RDWR | O_APPEND, EACCES},
  };
  for (const auto& c : kCases) {
    const std::string name = std::to_string(&c - kCases);
    files_.MakeFile(Path(name), "bytes", {.mode = c.mode, .uid = 1001});
    const TestFile file(As(1001), name, c.flags);
    EXPECT_EQ(Code(file), c.code) << name;
  }
}

TEST_F(Paths, OnlyAModeIsChangedThroughALink) {
  files_.MakeFile(Path("f"), "", {.mode = 0644, .uid = 0, .gid = 0});
  files_.MakeSymlink(Path("lnk"), Path("f"));
  EXPECT_EQ(hdfsChown2(As(0), "lnk", 5, 6), 0);
  EXPECT_EQ(hdfsChmod(As(0), "lnk", 0600), 0);
  const AttrMsg file = files_.Stat(Path("f")), link = files_.Stat(Path("lnk"));
  EXPECT_EQ(std::tuple(file.uid(), file.gid(), file.mode() & 0777), std::tuple(0u, 0u, 0600u));
  EXPECT_EQ(std::tuple(link.uid(), link.gid()), std::tuple(5u, 6u));
}

TEST_F(Paths, OpenChecksAccessAndThenTruncates) {
  files_.MakeFile(Path("unreadable"), "old bytes", {.mode = 0200, .uid = 1001});
  EXPECT_EQ(Code(hdfsOpenFile(As(1001), "unreadable", O_RDWR, 0, 0, 0)), EACCES);
  EXPECT_EQ(files_.Read(Path("unreadable")), "old bytes");
  EXPECT_EQ(hdfsTruncateFile(As(1001), "unreadable", 3), 1) << "the refused open keeps nothing";
  EXPECT_EQ(files_.Read(Path("unreadable")), "old");

  files_.MakeFile(Path("f"), "old bytes");
  files_.MakeSymlink(Path("lnk"), Path("f"));
  Inject(SetattrSUProc, {.status = EROFS});
  EXPECT_EQ(Code(hdfsOpenFile(fs_, "f", O_WRONLY, 0, 0, 0)), EROFS);
  Heal();
  {
    const TestFile first(fs_, "lnk", O_WRONLY);
    first.Write("new");
    TestFile(fs_, "f", O_WRONLY | O_APPEND).Write(" tail");
  }
  EXPECT_EQ(files_.Read(Path("f")), "new tail");

  const int before = Calls(SetattrSUProc);
  EXPECT_TRUE(TestFile(fs_, "x/y/new", O_RDWR, 131072));
  EXPECT_EQ(Calls(SetattrSUProc), before);
  EXPECT_EQ(files_.Stat(Path("x/y/new")).chunksize(), 131072u);
  EXPECT_EQ(files_.Stat(Path("x")).mode() & 0777, 0755u);
}

TEST_F(Paths, RecordsAndHosts) {
  files_.MakeFile(Path("whole"), "abc", {.mode = 0640, .uid = 4242, .gid = 0, .chunkSize = 0});
  files_.MakeSymlink(Path("lnk"), dir_);
  hdfsFileInfo* info = hdfsGetPathInfo(fs_, ("/vorl/one" + Path("whole")).c_str());
  ASSERT_TRUE(info);
  EXPECT_EQ(info->mName, "/vorl/one//vorl/one" + Path("whole"));
  EXPECT_EQ(std::tuple(info->mBlockSize, info->mSize, info->mPermissions),
            std::tuple(1 << 30, 3, 0640));
  EXPECT_STREQ(info->mOwner, "4242");
  EXPECT_STREQ(info->mGroup, "root");
  hdfsFreeFileInfo(info, 1);
  ASSERT_TRUE((info = hdfsGetPathInfo(fs_, "lnk")));
  EXPECT_EQ(info->mKind, kObjectKindFile);
  hdfsFreeFileInfo(info, 1);

  EXPECT_THAT(List(fs_, dir_ + std::string(4095 - dir_.size() - 4, '/')), ElementsAre("errno 36"));

  // A hole has the hosts of the file's own container.
  files_.MakeFile(Path("sparse"), {}, {.chunkSize = 1 << 30});
  files_.Write(Path("sparse"), uint64_t{5} << 30, "x");
  char*** const hosts = hdfsGetHosts(fs_, "sparse", 0, INT64_MAX);
  ASSERT_TRUE(hosts);
  for (int i = 0; i < 6; ++i) ASSERT_TRUE(hosts[i] && hosts[i][0]) << i;
  EXPECT_FALSE(hosts[6]);
  hdfsFreeHosts(hosts);
  files_.MakeFile(Path("wide"), {}, {.chunkSize = 1 << 16});
  files_.Write(Path("wide"), uint64_t{1'000'001} << 16, "x");
  EXPECT_EQ(Code(hdfsGetHosts(fs_, "wide", 0, INT64_MAX)), EINVAL);
  EXPECT_EQ(hdfsAvailable(fs_, TestFile(fs_, "sparse", O_RDONLY)), INT_MAX);
  EXPECT_EQ(hdfsTruncateFile(fs_, "sparse", 1), 1) << "it has been closed";
}

TEST(BlockPieces, OneForEachChunk) {
  constexpr uint64_t K = 1024;
  const struct {
    uint64_t start, len, size, chunk;
    bool usePrimaryFid;
    const char* pieces;  // offset+span@asked
  } kCases[] = {
      {0, 999, 300, 128, false, "0+128@64 128+128@128 256+44@256 "},
      {0, 200, 300, 128, true, "0+64@0 64+64@64 128+72@128 "},
      {127, 2, 300, 128, false, "127+1@127 128+1@128 "},
      {10, 100, 300, 32, false, "10+54@10 64+32@64 96+14@96 "},
      {10, 0, 300, 128, false, "10+0@64 "},
      {10, 999, 64, 128, false, "10+54@10 "},
      {10, 999, 300, 0, false, "10+290@10 "},
      {0, 9 << 20, 9 << 20, 8 << 20, false, "0+8388608@64 8388608+1048576@8388608 "},
      {300, 1, 300, 128, false, ""},
  };
  for (const auto& c : kCases) {
    std::string text;
    for (const BlockPiece& piece :
         BlockPieces(c.start * K, c.len * K, c.size * K, c.chunk * K, c.usePrimaryFid)) {
      text += std::to_string(piece.offset / K) + "+" + std::to_string(piece.span / K) + "@" +
              std::to_string(piece.reqOff / K) + " ";
    }
    EXPECT_EQ(text, c.pieces);
  }
}

TEST_F(Paths, OperationsOfOtherFaces) {
  const std::string link = Path("made/link");
  EXPECT_EQ(createSymlink(client_, "/target", link.c_str(), false, 0, 0755), ENOENT);
  EXPECT_EQ(createSymlink(client_, "/target", link.c_str(), true, 0, 0755), 0);
  EXPECT_STREQ(MallocedText(readlink(client_, link.c_str())).get(), "/target");
  EXPECT_EQ(Code(readlink(client_, Path("gone").c_str())), ENOENT);
  CredentialsMsg creds;
  client_->AddCredentials(&creds);
  FidMsg table;
  ASSERT_EQ(files_.Create(creds, files_.FidOf(dir_), "table", {}, &table), 0);
  EXPECT_EQ(MallocedText(readlink(client_, Path("table").c_str())).get(),
            "vorl::table::1." + std::to_string(table.cinum()) + "." + std::to_string(table.uniq()));

  int err = -1;
  ClientFileAttr pipe;
  pipe.filesubType = FSTDevPipe;
  EXPECT_FALSE(create(client_, Path("pipe").c_str(), 0, 0644, false, 0, 0, &err, nullptr, &pipe));
  EXPECT_EQ(err, 0);
  EXPECT_EQ(truncate(client_, Path("pipe").c_str(), 0), ENXIO);
  EXPECT_FALSE(create(client_, Path("made").c_str(), 0, 0644, true, 0, 0, &err));
  EXPECT_EQ(err, EEXIST);
  files_.MakeFile(Path("f"), "old");
  EXPECT_TRUE(create(client_, Path("f").c_str(), 0, 0644, true, 0, 0, &err));
  EXPECT_EQ(files_.Read(Path("f")), "");
  EXPECT_EQ(hdfsCreateHardlink(fs_, "f", "made"), 0);
  EXPECT_EQ(files_.Stat(Path("made/f")).nlink(), 2u);

  files_.MakeVolume(Path("mount"), "emptied");
  files_.MakeFile(Path("mount/sub/f"), "V");
  files_.MakeVolumeLink(Path("vlink"), "emptied");
  EXPECT_EQ(hdfsExists(fs_, "vlink"), 0);
  EXPECT_EQ(hdfsExists(fs_, "mount/sub"), 0);
  for (const char* name : {"vlink", "vlink/", "f"}) {
    EXPECT_EQ(removeRecursive(client_, Path(name).c_str()), EINVAL) << name;
  }
  EXPECT_EQ(Show(files_, Path("mount")), "sub/ sub/f=V");
  EXPECT_EQ(removeRecursive(client_, Path("mount").c_str()), 0);
  EXPECT_EQ(Show(files_, Path("mount")), "");
  EXPECT_EQ(hdfsExists(fs_, "mount/sub"), -1);
}

TEST_F(Paths, TextsAndTheirClusters) {
  for (const auto& [text, path] : {std::pair<const char*, const char*>{"vorlfs://h1", nullptr},
                                   {"VORLFS://h:1/a", "/a"},
                                   {"vorlfs:/a", "/a"},
                                   {"a/b", "a/b"},
                                   {"/a://b", "/a://b"},
                                   {"a://b", nullptr}}) {
    EXPECT_STREQ(parsePath(text), path) << text;
  }
  char slashes[] = "//a///b/";
  normalize(slashes);
  EXPECT_STREQ(slashes, "/a/b");
  setWorkingDirectory("/$USERNAME/$USERNAME");
  setWorkingDirectory("rel");
  EXPECT_EQ(WorkingDirectory(), "/" + GetUserName(getuid()) + "/" + GetUserName(getuid()) + "/rel");

  for (const auto& [uri, cluster] : {std::pair<std::string, const char*>{"/tmp/x", "one"},
                                     {"/vorl//TWO/x", "two"},
                                     {"vorlfs:///vorl/two/x", "two"},
                                     {"vorlfs:", "one"},
                                     {UriOf(world_.two) + "/a b%", "two"},
                                     {"/vorl/", "none"},
                                     {"/vorl/three", "none"},
                                     {"hdfs://127.0.0.1/x", "none"},
                                     {"relative", "none"}}) {
    const ClusterClient* const client = connectPath(uri.c_str());
    EXPECT_EQ(client ? client->clusterName_ : "none", cluster) << uri;
  }
  EXPECT_EQ(connectPath("/x"), connectCluster("one"));
  EXPECT_NE(connectPath("/x"), client_) << "a new instance is nobody else's";
}

// In a process of its own, so that both clusters are fresh and give out equal fids.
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

    // These would take a fid of the second cluster to the first.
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

template <class Request>
void AddUsers(standin::Cluster& cluster, int procedure, std::set<uid_t>* users) {
  for (int i = 0; i < 3; ++i) {
    for (const standin::Request& call : cluster.server(i).Log()) {
      Request request;
      if (call.procedure == procedure && request.ParseFromString(call.message)) {
        users->insert(request.creds().uid());
      }
    }
  }
}

TEST(TwoUsersDeathTest, EachRequestCarriesItsHandlesUser) {
  InNewProcess([] {
    World world;
    standin::Cluster& cluster = world.safe;
    HostUser reader, writer;
    ASSERT_EQ(FindUser("daemon", &reader), 0);
    ASSERT_EQ(FindUser("bin", &writer), 0);
    const std::string bytes = RandomText(2 << 20);
    cluster.files().MakeDir("/d", {.mode = 0777});
    cluster.files().MakeFile("/d/f", bytes, {.mode = 0600, .uid = reader.uid});
    const hdfsFS asReader = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "daemon");
    const hdfsFS asWriter = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "bin");
    {
      const TestFile in(asReader, "/d/f", O_RDWR | O_APPEND), out(asWriter, "/d/copy", O_WRONLY);
      ASSERT_TRUE(in.stream().raEnabled());
      hdfsSeek(asWriter, in, 0);
      // The cache is filled as its opener, whoever reads.
      for (char buf[50000]; const tSize got = hdfsRead(asWriter, in, buf, sizeof buf);) {
        ASSERT_EQ(hdfsWrite(asWriter, out, buf, got), got);
      }
      ASSERT_EQ(hdfsDisconnect(asWriter), 0);  // a file may be closed later
    }
    EXPECT_EQ(ThreadIdentity::Peek(), nullptr);
    EXPECT_TRUE(cluster.files().Read("/d/copy") == bytes);
    EXPECT_EQ(cluster.files().Stat("/d/copy").uid(), writer.uid);
    std::set<uid_t> readers, writers;
    AddUsers<ReadFileRequest>(cluster, FileReadMCProc, &readers);
    AddUsers<WriteFileRequest>(cluster, FileWriteMCProc, &writers);
    EXPECT_THAT(readers, ElementsAre(reader.uid));
    EXPECT_THAT(writers, ElementsAre(writer.uid));

    // Also what goes around the cache, for want of one.
    const hdfsFS mount = hdfsConnect("127.0.0.1", cluster.rada().port());
    const StreamOptions direct = {.mounted = true, .direct = true};
    std::unique_ptr<InodePlus> uncached;
    {
      const ThreadIdentity opener(asReader->user->Get());
      uncached = open(mount->clnt, "/d/f", nullptr, &direct);
    }
    char byte;
    EXPECT_EQ(uncached->readll(&byte, 0, 1), 1);
    AddUsers<ReadFileRequest>(cluster, FileReadMCProc, &readers);
    EXPECT_THAT(readers, ElementsAre(reader.uid));

    // The thread's own user counts for a mount's handle, and for no other.
    const hdfsFS own = hdfsConnect("127.0.0.1", cluster.rada().port());
    ClusterClient::SetThreadLocalUserInfo(writer.uid, nullptr, 0, -1, nullptr, 0, 0);
    hdfsCreateDirectory(own, "/d/process");
    SetFSHandleType(own, FUSE);
    hdfsCreateDirectory(own, "/d/thread");
    EXPECT_EQ(cluster.files().Stat("/d/process").uid(), getuid());
    EXPECT_EQ(cluster.files().Stat("/d/thread").uid(), writer.uid);

    hdfsCreateDirectory(hdfsConnectAsUser("default", 0, "bin"), "/plain");
    EXPECT_EQ(world.one.files().Stat("/plain").uid(), getuid()) << "impersonation is off";
  });
}

TEST_F(Paths, AClientIsMadeForTheProcessWhoeverConnects) {
  // No request can be made for one whose groups nobody knows.
  auto stranger = std::make_shared<currentUserInfo>();
  stranger->userID = 4242;
  const ThreadIdentity guard(stranger);
  EXPECT_EQ(hdfsDisconnect(hdfsConnectNewInstance("default", 0)), 0);
}

TEST_F(Paths, AHandleKeepsAllThatTheClusterSaysOfItsUser) {
  standin::Cluster& cluster = world_.safe;
  cluster.location().AddUser({"remote", 77, {5, 6}, "sealed"});
  resolveUserAtServer = true;
  const hdfsFS fs = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "remote");
  resolveUserAtServer = false;
  ASSERT_TRUE(fs && fs->user);
  EXPECT_EQ(*fs->user->Get(),
            (currentUserInfo{
                .userID = 77, .groupIDList = {5, 6}, .encryptedImpersonationMsg = "sealed"}));
  hdfsDisconnect(fs);

  const hdfsFS own =
      hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), GetUserName(getuid()).c_str());
  ASSERT_TRUE(own && own->user);
  EXPECT_EQ(own->user->Get()->userID, getuid()) << "in other clusters, too";
  hdfsDisconnect(own);
}

}  // namespace
}  // namespace vorl::fs
