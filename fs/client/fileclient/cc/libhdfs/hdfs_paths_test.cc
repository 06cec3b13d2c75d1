// The C functions that take a path: bad arguments, renames, removals, access rights, and what they
// tell of a file.

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <pwd.h>
#include <unistd.h>

#include <climits>
#include <cstring>
#include <functional>
#include <optional>

#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_paths_testing.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/common/errors.h"
#include "fs/common/host/user_database.h"

static constexpr uid_t Ann = 4243;
static int looksForAnn = 0;
static bool findsAnn = false;

// Is called in place of the system's function.
#pragma GCC visibility push(default)
extern "C" int getpwuid_r(uid_t uid, passwd* entry, char* texts, size_t size, passwd** found) {
  if (uid != Ann) {
    const auto real = reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, __func__));
    return real(uid, entry, texts, size, found);
  }
  ++looksForAnn;
  *entry = {};
  entry->pw_name = strcpy(texts, "ann");
  *found = findsAnn ? entry : nullptr;
  return 0;
}
#pragma GCC visibility pop

namespace vorl::fs {
namespace {

using path_calls::List;
using testing::ElementsAre;

#define ROW(call, code) {#call, [&] { return Code(call); }, code}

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
  errno = EDOM;
  EXPECT_EQ(hdfsGetDefaultBlockSizeAtPath(fs, "gone"), 256 << 20);
  EXPECT_EQ(errno, EDOM) << "a success leaves it alone";
  EXPECT_EQ(hdfsFlush(fs, out), 0);
  EXPECT_EQ(hdfsTell(fs, in), 0);
  EXPECT_EQ(hdfsTell(fs, out), 5);
  EXPECT_EQ(Show(files_, dir_), "closed=bytes d/ f=bytes");
}

TEST_F(Paths, RenameAndRemove) {
  constexpr char Before[] = "d/ d/g=G e/ f=F h=H hard=F lf@ lnk@ ro/ ro/r=R";
  const struct {
    const char* from;
    const char* to;  // the new name; null to remove `from`, and "-r" to remove it recursively
    int code;
    const char* after = nullptr;  // all files afterwards, as Show() lists them; null: as before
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

TEST_F(Paths, TwoLinksToAVolumeAreNotOneFile) {
  files_.MakeVolume(Path("mount"), "twice");
  files_.MakeVolumeLink(Path("link"), "twice");
  EXPECT_EQ(Code(hdfsRename(fs_, "link", "mount")), EXDEV);
  EXPECT_EQ(hdfsRename(fs_, "link", "link"), 0);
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

TEST_F(Paths, AnOpenToWriteMakesTheFileThatIsRenamedMeanwhile) {
  const auto rotate = [&](standin::Frame&) { files_.Rename(Path("log"), Path("old")); };
  const auto fill = [&](standin::Frame&) { files_.Write(Path("log"), 0, "theirs"); };
  for (const int flags : {O_WRONLY | O_APPEND, O_WRONLY}) {
    files_.MakeFile(Path("log"), "rotated");
    Inject(CreateProc, {.forge = rotate});
    Inject(CreateProc, {.forge = fill});
    EXPECT_TRUE(TestFile(fs_, "log", flags)) << errno;
    EXPECT_EQ(Show(files_, dir_), "log=theirs old=rotated");
    files_.Remove(Path("log"));
    files_.Remove(Path("old"));
    Heal();
  }
  files_.MakeSymlink(Path("log"), Path("nothing"));
  EXPECT_EQ(Code(hdfsOpenFile(fs_, "log", O_WRONLY, 0, 0, 0)), ENOENT);
}

TEST_F(Paths, TheHostIsRarelyAskedForAnOwnersName) {
  files_.MakeFile(Path("f"), "", {.uid = Ann});
  const auto owner = [&] {
    hdfsFileInfo* const info = hdfsGetPathInfo(fs_, "f");
    const std::string name = info ? info->mOwner : "";
    hdfsFreeFileInfo(info, 1);
    return name;
  };
  EXPECT_EQ(owner(), "4243");
  findsAnn = true;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(owner(), "ann");
  EXPECT_EQ(looksForAnn, 2) << "the host finds no name at first";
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

  // For a hole, hdfsGetHosts answers the hosts of the container with the file's first part.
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

TEST_F(Paths, AFileThatGrowsIsSeenToGrowAndNeverToShrink) {
  const auto sizeOf = [&](const char* path) {
    hdfsFileInfo* const info = hdfsGetPathInfo(fs_, path);
    const tOffset size = info ? info->mSize : -1;
    hdfsFreeFileInfo(info, 1);
    return size;
  };
  const auto listed = [&] {
    int count = 0;
    hdfsFileInfo* const records = hdfsListDirectory(fs_, "d", &count);
    const tOffset size = count == 1 ? records->mSize : -1;
    hdfsFreeFileInfo(records, count);
    return size;
  };
  const auto lookForSeconds = [&](int seconds) {
    for (; seconds > 0; --seconds) {
      world_.clock.Advance(1000);
      sizeOf("d/f");
    }
    return sizeOf("d/f");
  };
  const struct {
    const char* what;
    std::function<tOffset()> size;
  } kLooks[] = {
      {"a look at old attributes", [&] { return lookForSeconds(3); }},
      {"a listing", listed},
      {"a path that isn't cached", [&] { return sizeOf("link"); }},
      {"an open", [&] { return hdfsAvailable(fs_, TestFile(fs_, "d/f", O_RDONLY)); }},
  };
  for (const bool isOpen : {false, true}) {
    files_.MakeFile(Path("d/f"));
    files_.MakeHardLink(Path("link"), Path("d/f"));
    std::optional<TestFile> follower;
    if (isOpen) follower.emplace(fs_, "d/f", O_RDONLY);
    tOffset size = 0;
    for (const auto& look : kLooks) {
      SCOPED_TRACE(look.what + std::string(isOpen ? ", open" : ""));
      EXPECT_EQ(sizeOf("d/f"), size);
      files_.Write(Path("d/f"), size++, "x");
      EXPECT_EQ(look.size(), size);
      EXPECT_EQ(sizeOf("d/f"), size) << "the next look";
      if (isOpen) {
        EXPECT_EQ(follower->Read(9), "x");
      }
    }
    const int before = Calls(GetattrProc) + Calls(PathWalkPlusProc);
    EXPECT_EQ(lookForSeconds(30), size);
    EXPECT_LE(Calls(GetattrProc) + Calls(PathWalkPlusProc) - before, 11) << "in 30 seconds";
    follower.reset();
    for (const char* path : {"d", "link"}) EXPECT_EQ(hdfsDelete(fs_, path, true), 0);
  }
}

TEST(BlockPieces, OneForEachChunk) {
  constexpr uint64_t K = 1024;
  const struct {
    uint64_t start, len, size, chunk;
    bool usePrimaryFid;
    const char* pieces;  // each as "offset+span@reqOff", in KiB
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

}  // namespace
}  // namespace vorl::fs
