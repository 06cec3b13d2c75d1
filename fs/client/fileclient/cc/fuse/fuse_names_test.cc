// Names and attributes, by path and by fid.

#include <sys/sysmacros.h>

#include <atomic>
#include <chrono>
#include <future>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/fuse_testing.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/common/stats.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs {
namespace {

using standin::Change;

TEST_F(FuseTest, OnePassByPath) {
  ASSERT_EQ(fuseCreateDirectory(fs_, P("a/b"), 027, 0777), 0);
  EXPECT_EQ(fuseCreateDirectory(fs_, P("a/b"), 0, 0777), 0);
  EXPECT_EQ(files_.Stat(Path("a/b")).mode(), 0750u);

  Opened file(fs_, fuseCreateFile(fs_, P("a/f"), O_RDWR, 022, 0666));
  EXPECT_EQ(fuseWrite(fs_, file, "hello", 5, 2), 5);
  EXPECT_EQ(fuseGetFileSize(fs_, file), 7u);
  char text[40];
  for (const int skip : {0, 1}) EXPECT_EQ(fuseRead(fs_, file, text, sizeof text, 3, 0, skip), 4);
  EXPECT_EQ(std::string(text, 4), "ello");
  EXPECT_EQ(fuseFlushBuffers(fs_, file), 0);
  EXPECT_TRUE(fuseSetFileSize(fs_, file, 9) == 0 && fuseSetFileSize(fs_, file, 1) == 0);
  EXPECT_TRUE(fuseGetAttr(fs_, P("a/f"), &attr_) == 0 && stat_.st_size == 9);
  EXPECT_EQ(file.Close(), 0);

  EXPECT_EQ(fuseTruncate(fs_, P("a/f"), 100), 0);
  EXPECT_EQ(fuseRename(fs_, P("a/f"), P("g")), 0);
  EXPECT_EQ(fuseRename(fs_, P("a/f"), P("g")), ENOENT);
  EXPECT_EQ(fuseChown(fs_, P("g"), -1, getegid()), 0);
  ASSERT_EQ(hdfsUtime(fs_, P("g"), 5, 5), 0);
  const timespec times[2] = {{7, 0}, {7, 0}};
  EXPECT_EQ(fuseUtimens(fs_, P("g"), times), 0);
  ASSERT_EQ(getAttrStat(fs_->clnt, P("g"), false, &attr_), 0);
  EXPECT_TRUE(stat_.st_size == 100 && stat_.st_mode == 0100644 && stat_.st_mtime > 7);

  EXPECT_EQ(fuseCreateSymlink(fs_, "0123456789", P("new/link"), 0), 0);
  EXPECT_EQ(fuseReadLink(fs_, P("new/link"), text, 4), 0);
  EXPECT_STREQ(text, "012");
  EXPECT_EQ(fuseReadLink(fs_, P("g"), text, 4), EINVAL);

  uint64_t capacity, used;
  EXPECT_TRUE(fuseGetDiskStatus(fs_, &capacity, &used) == 0 && capacity == uint64_t{1} << 40);
  EXPECT_EQ(get_time_of_day(nullptr), world_.clock.WallMillis());
  EXPECT_EQ(fuseIsPartOfGroup(fs_, 0, 0), 1);
  EXPECT_EQ(fuseIsPartOfGroup(fs_, 0, Ann), 0);
}

TEST_F(FuseTest, OnePassByFid) {
  FuseFid dir, file, link;
  ASSERT_EQ(mkdir_ll(fs_, &here_, "d", VORL_ATTR_COMPRESS, 0750, true, &dir, &attr_), 0);
  EXPECT_TRUE(stat_.st_mode == 040750 && attr_.canCompress);
  uint64_t nameSize = 0;
  ASSERT_EQ(create_ll(fs_, &dir, "f", 0, 0222, 0100666, &nameSize, nullptr, &file, &attr_), 0);
  EXPECT_TRUE(stat_.st_mode == 0100444 && nameSize == getNameContainerSize_ll(fs_, &file));
  EXPECT_EQ(attr_.chunkSize, 256 << 20) << "the umask is no attribute mask";
  EXPECT_TRUE(link_ll(fs_, &file, &here_, "second", &attr_) == 0 && stat_.st_nlink == 2);
  EXPECT_EQ(rename_ll(fs_, &dir, "f", &here_, nullptr), 0);
  ASSERT_EQ(symlink_ll(fs_, P("f"), &dir, "l", 0, &link, &attr_), 0);
  EXPECT_STREQ(MallocedText(readlink_ll(fs_, &link)).get(), P("f"));
  EXPECT_EQ(Failure(readlink_ll(fs_, &file)), EINVAL);

  pathwalk_resp_t walked = {};
  walked.fuse_ino = 77;
  for (const int resolve : {0, 1}) {
    ASSERT_EQ(pathwalk(fs_, P("d/l"), resolve, &walked), 0);
    EXPECT_EQ(FidOf(&walked.fid), FidOf(resolve ? &file : &link));
  }
  EXPECT_TRUE(walked.fuse_ino == 77 && walked.clusterid == fs_->clnt->clusterId_);
  EXPECT_EQ(Failure(pathwalk(fs_, "/vorl/two/x", 1, &walked)), 136);

  FuseFileAttr change = {};
  change.stbuf.st_mode = 0604;
  change.stbuf.st_mtim = {UINT32_MAX, 999'999'999};
  ASSERT_EQ(setattr_ll(fs_, &file, VORL_ATTR_MODE | VORL_ATTR_MTIME, &change, 0, &attr_, true), 0);
  EXPECT_TRUE(stat_.st_mtim.tv_sec == UINT32_MAX && stat_.st_mtim.tv_nsec == 999'000'000);
  int mode;
  EXPECT_TRUE(inode_filetype_ll(fs_, &file, &mode) == 0 && mode == 0604);
  EXPECT_EQ(getBlockInfo_ll(fs_, &file, 0, 1, true), nullptr) << "a mount has no use for hosts";
  const int asked = Calls(GetattrProc);
  EXPECT_TRUE(getattrcache_ll(fs_, &file, &attr_) == 0 && SizeOf(fs_, file, CACHE) == 0);
  EXPECT_EQ(invalidate_inode(fs_, &file, false), 0);
  EXPECT_EQ(Failure(getattrcache_ll(fs_, &file, &attr_)), 1);
  EXPECT_TRUE(SizeOf(fs_, file, CACHE) == 0 && SizeOf(fs_, file, SERVER) == 0);
  EXPECT_EQ(Calls(GetattrProc), asked + 2);

  ASSERT_EQ(SizeOf(fs_, here_), 3);
  EXPECT_EQ(unlink_ll(fs_, &here_, "second"), 0);
  EXPECT_EQ(SizeOf(fs_, here_), 2);
  EXPECT_EQ(Failure(rmdir_ll(fs_, &here_, "d")), ENOTEMPTY);
  EXPECT_EQ(remove_ll(fs_, &here_, "d", &dir, false), ENOTEMPTY);
  EXPECT_EQ(remove_ll(fs_, &here_, "d", &dir, true), 0);
  EXPECT_EQ(Listed(), Names{"f"});
  EXPECT_EQ(lookup_ll(fs_, &dir, "l", &fid_, &attr_), ESTALE);
  EXPECT_EQ(invalidate_inode(fs_, &dir, false), 0);
  EXPECT_EQ(Failure(inode_filetype_ll(fs_, &dir, &mode)), ESTALE);
  EXPECT_EQ(Failure(access_ll(fs_, &dir, R_OK, true, &mode)), ESTALE);

  const FuseFid far = FuseFidOf(files_.MakeDir(Path("far"), {.cid = cluster_.AddContainer()}));
  EXPECT_EQ(Failure(link_ll(fs_, &file, &far, "f", &attr_)), EXDEV);
  ASSERT_EQ(fusePopulateUserInfo(fs_, Ann, Ann, 0), 0);
  EXPECT_TRUE(access_ll(fs_, &file, R_OK | W_OK, false, &mode) == 0 && mode == R_OK);
}

TEST_F(FuseTest, OwnersAndTheirRights) {
  files_.MakeDir(dir_, {.mode = 0777});
  FuseFid file;
  ASSERT_EQ(fusePopulateUserInfo(fs_, Ann, Ann + 1, 0), 0);
  ASSERT_EQ(create_ll(fs_, &here_, "f", 0, 0, 0444, nullptr, nullptr, &file, &attr_), 0);
  EXPECT_TRUE(stat_.st_uid == Ann && stat_.st_gid == Ann + 1);
  EXPECT_EQ(Failure(setattr_ll(fs_, &file, VORL_ATTR_SIZE, &attr_, 0, nullptr, true)), EACCES);
  EXPECT_EQ(setattr_ll(fs_, &file, VORL_ATTR_SIZE, &attr_, 0, nullptr, false), 0);

  FuseFileAttr change = {};
  change.stbuf.st_uid = 7;
  change.stbuf.st_gid = 8;
  const auto give = [&] {
    return Failure(setattr_ll(fs_, &file, VORL_ATTR_UID | VORL_ATTR_GID, &change, 0, &attr_, true));
  };
  EXPECT_EQ(give(), EPERM);
  ASSERT_EQ(fusePopulateUserInfo(fs_, 0, 0, 0), 0);
  EXPECT_TRUE(give() == 0 && stat_.st_uid == 7 && stat_.st_gid == 8);
}

TEST_F(FuseTest, TablesLookLikeLinks) {
  const FidMsg table = cluster_.tables().Create(Path("t"), {.json = true});
  ASSERT_EQ(lookup_ll(fs_, &here_, "t", &fid_, &attr_), 0);
  EXPECT_TRUE(S_ISLNK(stat_.st_mode));
  EXPECT_EQ(MallocedText(readlink_ll(fs_, &fid_)).get(),
            "vorl::table::1." + std::to_string(table.cinum()) + "." + std::to_string(table.uniq()));
}

TEST_F(FuseTest, TheAttributeFile) {
  std::set<uint32_t> numbers;
  for (const auto& [compressor, size] : {std::pair{FCT_LZ4, 37}, {FCT_OFF, 38}}) {
    const FuseFid dir = FuseFidOf(
        files_.MakeDir(Path(std::to_string(size)), {.mode = 01755, .compressor = compressor}));
    ASSERT_EQ(lookup_ll(fs_, &dir, ".dfs_attributes", &fid_, &attr_), 0);
    EXPECT_TRUE(fid_.cid == 2047 && fid_.uniq == 12648430 && numbers.insert(fid_.cinum).second);
    EXPECT_EQ(stat_.st_size, size);
    EXPECT_EQ(stat_.st_mode, 0100644u);
    EXPECT_TRUE(stat_.st_nlink == 1 && stat_.st_mtime == 1454911765);
  }
  const FuseFid gone = {1, 999'999, 1};
  EXPECT_EQ(lookup_ll(fs_, &gone, ".dfs_attributes", &fid_, &attr_), EINVAL);
}

TEST_F(FuseTest, EveryTypeOfNode) {
  const dev_t device = makedev(300, 70'000);
  for (const mode_t type : {S_IFREG, S_IFIFO, S_IFSOCK, S_IFCHR, S_IFBLK, S_IFDIR, 0}) {
    const std::string name = std::to_string(type), twin = name + "p";
    const int code = type == S_IFDIR || type == 0 ? EINVAL : 0;
    EXPECT_EQ(fuseCreateDevice(fs_, P(twin), 022, type | 0666, device), code);
    EXPECT_EQ(create_ll(fs_, &here_, name.c_str(), 0, 022, type | 0666, 0, &device, 0, 0), code);
    for (const std::string& made : {name, twin}) {
      ASSERT_EQ(lookup_ll(fs_, &here_, made.c_str(), &fid_, &(attr_ = {})), code ? ENOENT : 0);
      if (code) continue;
      EXPECT_EQ(stat_.st_mode, type | 0644);
      EXPECT_EQ(stat_.st_rdev, type == S_IFCHR || type == S_IFBLK ? device : 0);
      EXPECT_EQ(fs_->clnt->itab_->OpenCount(FidOf(&fid_)), 0u);
    }
  }
}

TEST_F(FuseTest, ANameThatIsTaken) {
  const FuseFid file = File("file", "kept");
  files_.MakeDir(Path("dir"));
  files_.MakeSymlink(Path("link"), Path("dir"));
  files_.MakeSymlink(Path("dangling"), "/nothing");
  files_.MakeVolume(Path("volume"), "taken");
  const dev_t device = 0;
  ASSERT_EQ(create_ll(fs_, &here_, "pipe", 0, 0, S_IFIFO, 0, &device, 0, 0), 0);
  for (const std::string& taken : Listed()) {
    SCOPED_TRACE(taken);
    const char* const name = taken.c_str();
    EXPECT_EQ(create_ll(fs_, &here_, name, O_EXCL, 0, 0644, 0, 0, &fid_, &attr_), EEXIST);
    EXPECT_EQ(create_ll(fs_, &here_, name, 0, 0, S_IFIFO, 0, &device, &fid_, &attr_), EEXIST);
    EXPECT_EQ(Failure(mkdir_ll(fs_, &here_, name, 0, 0755, true, &fid_, &attr_)), EEXIST);
    EXPECT_EQ(create_ll(fs_, &here_, name, 0, 0, 0644, 0, 0, &fid_, &attr_),
              taken == "file" ? 0 : EEXIST);
  }
  EXPECT_EQ(create_ll(fs_, &here_, "file", 0, 0, 0644, 0, 0, &(fid_ = {}), nullptr), EEXIST);
  EXPECT_EQ(FidOf(&fid_), FidOf(&file));
  EXPECT_EQ(Failure(fuseCreateFile(fs_, P("file"), O_WRONLY | O_EXCL, 0, 0644)), EEXIST);
  EXPECT_EQ(files_.Read(Path("file")), "kept");
}

TEST_F(FuseTest, ExtendedAttributes) {
  const auto get = [&](const char* name, size_t size) {
    char* value;
    int length;
    const int code = getxattr_ll(fs_, &here_, name, &value, &length, size, !name);
    const MallocedText owner(value);
    const std::string text = value ? std::string(value, std::min<size_t>(length, size)) : "-";
    return code ? "code " + std::to_string(code) : std::to_string(length) + " " + text;
  };
  using namespace std::string_literals;
  EXPECT_EQ(get(nullptr, 0), "0 -");
  EXPECT_EQ(get("user.a", 9), "code 61");
  EXPECT_EQ(setxattr_ll(fs_, &here_, "user.a", "one", 3), 0);
  EXPECT_EQ(setxattr_ll(fs_, &here_, "user.b", "", 0), 0);
  EXPECT_EQ(get("user.a", 0), "3 -");
  EXPECT_EQ(get("user.a", 2), "3 -");
  EXPECT_EQ(get("user.a", 3), "3 one");
  EXPECT_EQ(get("user.b", 3), "0 ");
  for (const size_t size : {size_t{14}, SIZE_MAX}) {
    EXPECT_EQ(get(nullptr, size), "14 user.a\0user.b\0"s);
  }
  EXPECT_EQ(get(nullptr, 13), "14 user.a\0\0\0\0\0\0\0"s);
  EXPECT_EQ(removexattr_ll(fs_, &here_, "user.a"), 0);
  EXPECT_EQ(removexattr_ll(fs_, &here_, "user.a"), ENODATA);
}

TEST_F(FuseTest, AFailedQueryForSpaceFails) {
  uint64_t capacity, used;
  cluster_.rada().Inject(RadaProgramId, rada::ClusterInfoProc, {.times = 2, .status = EPERM});
  EXPECT_EQ(Failure(fuseGetDiskStatus(fs_, &capacity, &used)), EPERM);
  EXPECT_EQ(Failure(get_diskstatus(fs_, &capacity, &used)), EPERM);
  EXPECT_TRUE(statfs_ll(fs_, &here_, &capacity, &used) == 0 && capacity == uint64_t{1} << 40);
}

TEST_F(FuseTest, BadArgumentsAreRefusedInEachFunctionsWay) {
  const FuseFid file = File("f"), *const dir = &here_;
  const Opened in(fs_, file, O_RDONLY), out(fs_, file, O_WRONLY);
  const std::string longName(256, 'n'), longPath = "/" + std::string(4096, 'p');
  const char *const name = longName.c_str(), *const path = longPath.c_str();
  FuseFileAttr early = {}, late = {};
  early.stbuf.st_atim.tv_sec = -1;
  late.stbuf.st_mtim.tv_sec = int64_t{1} << 32;
  char text[8];
  iovec iov[2] = {{text, 1}};
  void* pages[2];
  uint64_t big = 0;
  int n = 0;
  bool yes;
  constexpr int Untouched = 999;
  struct Case {
    const char* call;
    std::function<int64_t()> run;
    int64_t result;
    int error;
  };
#define ANSWERS(result, error, ...)                                     \
  Case {                                                                \
    #__VA_ARGS__, [&] { return (int64_t)(__VA_ARGS__); }, result, error \
  }
#define MINUS_ONE(...) ANSWERS(-1, EINVAL, __VA_ARGS__)
#define CODE(...) ANSWERS(EINVAL, EINVAL, __VA_ARGS__)
#define QUIET(...) ANSWERS(EINVAL, Untouched, __VA_ARGS__)
#define NOTHING(...) ANSWERS(0, EINVAL, __VA_ARGS__)
  const Case kCases[] = {
      MINUS_ONE(fuseInit(0, 0)),
      MINUS_ONE(fuseConnectCluster("one", 0, 0)),
      MINUS_ONE(fuseRegister(fs_, 0, 0, &big, &n, false, 1)),
      MINUS_ONE(fuseHeartbeat(0, 1, &n, false)),
      MINUS_ONE(fuseMarkClient(0, 0)),
      CODE(fuseGetClusters(0, 1, &n)),
      MINUS_ONE(fuseGetDiskStatus(fs_, 0, &big)),
      MINUS_ONE(fusePopulateUserInfo(0, 1, 1, 0)),
      ANSWERS(0, Untouched, fuseIsPartOfGroup(0, 0, 0)),
      NOTHING(fuseReadAhead(fs_, 0, 0, 1, 1), 0),
      NOTHING(fuseOpenFile(fs_, "", 0, 0, 0)),
      NOTHING(fuseOpenFile(fs_, "/new", O_ACCMODE, 0, 1)),
      ANSWERS(0, ENAMETOOLONG, fuseOpenFile(fs_, path, 0, 0, 1)),
      MINUS_ONE(fuseCloseFile(0, in)),
      MINUS_ONE(fuseRead(fs_, out, text, 1, 0, 0, 0)),
      MINUS_ONE(fuseRead(fs_, in, text, 1, -1, 0, 0)),
      MINUS_ONE(fuseWrite(fs_, in, text, 1, 0)),
      MINUS_ONE(fuseWrite(fs_, out, text, -1, 0)),
      MINUS_ONE(fuseRead(fs_, in, text, -1, 0, 0, 0)),
      MINUS_ONE(fuseWrite(fs_, out, 0, 1, 0)),
      MINUS_ONE(fuseFlushBuffers(0, out)),
      CODE(fuseFlushBuffers(fs_, 0)),
      MINUS_ONE(fuseGetFileSize(fs_, 0)),
      MINUS_ONE(fuseSetFileSize(fs_, 0, 1)),
      MINUS_ONE(fuseGetAttr(fs_, "/", 0)),
      MINUS_ONE(fuseGetAttr(fs_, "http://host/", &attr_)),
      QUIET(getAttrStat(0, "/", false, &attr_)),
      MINUS_ONE(fuseListDirectory(fs_, "/", &n, &big, text, 0)),
      MINUS_ONE(fuseListDirectory(fs_, "/", &n, 0, text, 1)),
      MINUS_ONE(fuseCreateDirectory(fs_, 0, 0, 0)),
      MINUS_ONE(fuseCreateDevice(fs_, 0, 0, S_IFIFO, 0)),
      ANSWERS(ENAMETOOLONG, ENAMETOOLONG, fuseCreateDevice(fs_, path, 0, S_IFIFO, 0)),
      MINUS_ONE(fuseCreateSymlink(fs_, "", "/l", 0)),
      ANSWERS(-1, ENAMETOOLONG, fuseCreateSymlink(fs_, path, "/l", 0)),
      MINUS_ONE(fuseReadLink(fs_, "/l", text, 0)),
      MINUS_ONE(fuseRename(0, "/a", "/b")),
      CODE(fuseRename(fs_, "/a", 0)),
      MINUS_ONE(fuseTruncate(fs_, "/a", -1)),
      MINUS_ONE(fuseUtimens(fs_, 0, 0)),
      MINUS_ONE(fuseChown(0, "/", 1, 1)),
      NOTHING(fuseGetFid(fs_, 0)),
      MINUS_ONE(fuseTruncateSecondary(fs_, "/a", 0, 0, 1)),
      MINUS_ONE(fuseUnlinkSecondary(fs_, "/a", 0, 1)),
      MINUS_ONE(fuseRenameSecondary(fs_, "/a", 0)),
      CODE(lookup_ll(0, dir, "f", &fid_, 0)),
      CODE(lookup_ll(fs_, 0, "f", &fid_, 0)),
      CODE(lookup_ll(fs_, dir, "f", 0, 0)),
      ANSWERS(ENAMETOOLONG, ENAMETOOLONG, lookup_ll(fs_, dir, name, &fid_, 0)),
      MINUS_ONE(getattr_ll(fs_, dir, 0, SERVER)),
      MINUS_ONE(getattr_ll(fs_, 0, &attr_, SERVER)),
      MINUS_ONE(getattrcache_ll(fs_, dir, 0)),
      MINUS_ONE(getattrpath_ll(fs_, "/a", &fid_, &attr_)),
      MINUS_ONE(getattr_by_name_ll(fs_, dir, 0, &attr_)),
      QUIET(dfs_getattr_ll(fs_, 0, file, &attr_)),
      MINUS_ONE(inode_filetype_ll(fs_, 0, &n)),
      MINUS_ONE(setattr_ll(fs_, &file, VORL_ATTR_ATIME, &early, 0, 0, true)),
      MINUS_ONE(setattr_ll(fs_, &file, VORL_ATTR_MTIME, &late, 0, 0, true)),
      MINUS_ONE(access_ll(fs_, dir, R_OK, true, 0)),
      CODE(create_ll(fs_, dir, 0, 0, 0, 0, 0, 0, 0, 0)),
      MINUS_ONE(mkdir_ll(fs_, dir, "d", 0, 0, true, 0, &attr_)),
      MINUS_ONE(symlink_ll(fs_, "", dir, "l", 0, 0, 0)),
      ANSWERS(ENAMETOOLONG, ENAMETOOLONG, symlink_ll(fs_, path, dir, "l", 0, 0, 0)),
      MINUS_ONE(link_ll(fs_, &file, dir, "l", 0)),
      NOTHING(readlink_ll(fs_, 0)),
      CODE(rename_ll(fs_, dir, "f", 0, "g")),
      ANSWERS(ENAMETOOLONG, ENAMETOOLONG, rename_ll(fs_, dir, "f", dir, name)),
      MINUS_ONE(remove_ll(fs_, dir, "", 0, false)),
      MINUS_ONE(unlink_ll(fs_, 0, "f")),
      MINUS_ONE(rmdir_ll(fs_, dir, 0)),
      MINUS_ONE(make_hidden(0, dir, "f")),
      MINUS_ONE(mark_delete(fs_, &file, dir, 0)),
      QUIET(readdir_ll(fs_, dir, 0, 0, 0, 0, &n, 0, 1, 0, 4096), n),
      MINUS_ONE(statfs_ll(fs_, 0, &big, &big)),
      MINUS_ONE(get_diskstatus(0, &big, &big)),
      QUIET(getxattr_ll(fs_, dir, 0, 0, &n, 0, false)),
      QUIET(getxattr_ll(fs_, dir, 0, 0, &n, 5, true)),
      QUIET(setxattr_ll(0, dir, "user.a", "", 0)),
      QUIET(removexattr_ll(fs_, dir, 0)),
      MINUS_ONE(getNameContainerSize_ll(fs_, 0)),
      MINUS_ONE(pathwalk(fs_, "/", 0, 0)),
      NOTHING(open_ll(fs_, 0, 0, 0, 0, 0, 0)),
      MINUS_ONE(read_ll(fs_, out, iov, &n, 0, 1, &yes, pages, &n, 0, 0)),
      MINUS_ONE(read_ll(fs_, in, iov, &n, 0, 1, &yes, 0, &n, 0, 0)),
      MINUS_ONE(writev_ll(fs_, in, iov, 1, 0, 1)),
      MINUS_ONE(writev_ll(fs_, out, iov, 1, 0, 2)),
      MINUS_ONE(flush_ll(fs_, 0)),
      MINUS_ONE(flush_ino_ll(fs_, 0)),
      MINUS_ONE(flush_ll_secondary(0, &file, 0)),
      MINUS_ONE(closefile_ll(fs_, 0, true)),
      MINUS_ONE(set_primary_ll(0, in, 1)),
      MINUS_ONE(setattr_ll_secondary(fs_, &file, VORL_ATTR_SIZE, 0)),
      MINUS_ONE(rename_ll_secondary(fs_, dir, 0)),
      MINUS_ONE(unlink_ll_secondary(fs_, dir, 0)),
      QUIET(invalidate_inode(fs_, 0, true)),
      NOTHING(inode_has_pending_bufs(fs_, 0)),
      MINUS_ONE(fuseIncrVersion(fs_, 0, 0)),
  };
  const uint64_t sent = serverStats->rpc.callsMade;
  for (const Case& c : kCases) {
    errno = Untouched;
    const int64_t result = c.run(), error = errno;
    EXPECT_EQ(result, c.result) << c.call;
    EXPECT_EQ(error, c.error) << c.call;
  }
  EXPECT_EQ(serverStats->rpc.callsMade, sent);
}

// Each function lists the whole directory, with a buffer of exactly the size that it gets.
class Listings : public FuseTest {
 protected:
  Names ByPath(uint32_t size) {
    std::vector<char> buffer(3 * size);
    Names names;
    uint64_t cookie = 0, last = 0;
    for (int count = 1; count > 0;) {
      if (fuseListDirectory(fs_, dir_.c_str(), &count, &cookie, buffer.data(), size)) {
        return {"errno " + std::to_string(errno)};
      }
      const char* name = &buffer[size];
      for (int i = 0; i < count; ++i, name += uint8_t(*name) + 2) {
        names.emplace_back(name + 1);
        EXPECT_EQ(names.back().size(), uint8_t(*name));
        memcpy(&stat_, &buffer[i * sizeof stat_], sizeof stat_);
        EXPECT_EQ(S_ISDIR(stat_.st_mode), name[1] == '.');
        memcpy(&last, &buffer[2 * size + i * sizeof last], sizeof last);
      }
      EXPECT_EQ(cookie, last);
    }
    return names;
  }

  Names ByFid(int asked, uint32_t bytes) {
    std::vector<ReadDirEntry> entries(asked ? asked
                                            : std::max<size_t>(bytes / sizeof(ReadDirEntry), 1));
    Names names;
    for (uint64_t cookie = 0;;) {
      int count = asked, code;
      readdir_ll(fs_, &here_, 0, 0, 0, &count, &code, cookie, true, entries.data(), bytes);
      if (code) return {"errno " + std::to_string(code)};
      if (count == 0) return names;
      for (const ReadDirEntry& entry : std::span(entries.data(), count)) {
        names.emplace_back(entry.filename, entry.namelen);
        EXPECT_EQ(entry.uniq, FidAt(entry.filename).uniq);
        cookie = entry.offset;
      }
      if (count < asked) return names;
    }
  }

  Names Make(int count, size_t longest) {
    Names names = {".", ".."};
    for (int i = 0; i < count; ++i) {
      names.push_back(std::to_string(i));
      names.back().resize(longest - i % 50, 'x');
      File(names.back());
    }
    return names;
  }
};

TEST_F(Listings, EachEntryComesOnce) {
  const Names all = Make(1000, 255);
  EXPECT_EQ(ByPath(4099), all);
  EXPECT_EQ(ByFid(37, 1 << 20), all);
  EXPECT_EQ(ByFid(37, 3000), all);  // the server sends fewer at once
  EXPECT_EQ(ByFid(0, 9000), all);
  EXPECT_EQ(ByPath(sizeof(struct stat) - 1), Names{"errno 22"});
  EXPECT_EQ(ByPath(256), Names{"errno 22"});
  EXPECT_EQ(ByFid(0, sizeof(ReadDirEntry) - 1), Names{"errno 22"});
}

TEST_F(Listings, AServerThatSendsMoreThanAsked) {
  const FuseFid file = File("real");
  const auto flood = [&](size_t length) {
    Heal();
    Names names;
    for (int i = 0; i < 40; ++i) names.push_back(std::string(length, 'x') + std::to_string(i));
    Inject(ReaddirProc, {.forge = Change<ReaddirResponse>([=](ReaddirResponse* reply) {
                           reply->clear_ent();
                           for (const std::string& name : names) {
                             ReaddirEnt* entry = reply->add_ent();
                             entry->set_name(name);
                             entry->set_cookie(reply->ent_size());
                             FidOf(&file).CopyTo(entry->mutable_node());
                           }
                         })});
  };
  int count, code;
  for (const auto& [length, fit] : {std::pair{1, int{1000 / sizeof(struct stat)}}, {250, 3}}) {
    flood(length);
    std::vector<char> buffer(3000);
    uint64_t cookie = 0;
    EXPECT_EQ(fuseListDirectory(fs_, dir_.c_str(), &count, &cookie, buffer.data(), 1000), 0);
    EXPECT_TRUE(count == fit && cookie == uint64_t(fit)) << count;
  }
  for (const auto& [asked, fit] : {std::pair{5, 5}, {0, 2}}) {
    flood(1);
    std::vector<ReadDirEntry> entries(fit);
    readdir_ll(fs_, &here_, 0, 0, 0, &(count = asked), &code, 0, true, entries.data(), 1000);
    EXPECT_TRUE(code == 0 && count == fit) << count;
  }
}

TEST_F(Listings, EntriesThatAreLeftOutDontEndIt) {
  Names kept = Make(30, 60);
  kept.erase(kept.begin() + 3, kept.end() - 2);
  const auto spoil = Change<ReaddirResponse>([&](ReaddirResponse* reply) {
    for (ReaddirEnt& entry : *reply->mutable_ent()) {
      if (std::count(kept.begin(), kept.end(), entry.name())) continue;
      if (entry.cookie() > 20) entry.set_name("no/name");
      entry.mutable_node()->set_cid(0x80000000);
    }
  });
  Inject(ReaddirProc, {.times = 1000, .forge = spoil});
  EXPECT_EQ(ByPath(600), kept);
  EXPECT_EQ(ByFid(3, 4096), kept);

  Heal();
  Inject(ReaddirProc, {.times = 1000, .forge = Change<ReaddirResponse>([](auto* reply) {
                                        reply->clear_ent();
                                        reply->set_eod(false);
                                      })});
  EXPECT_EQ(ByFid(3, 4096), Names{"errno 5"});
}

TEST_F(Listings, APathMayLeadElsewhereOrHaveBeenReplaced) {
  world_.two.files().MakeFile("/listed/there");
  std::vector<char> buffer(3000);
  const auto only = [&](const char* path) {
    int count, code;
    fuse_readdirplus(fs_->clnt, path, 0, 0, 0, &count, &code, false, 0, buffer.data(), 1000);
    return code == 0 && count == 1 ? &buffer[1001] : "?";
  };
  EXPECT_STREQ(only("/vorl/two/listed"), "there");
  File("d/old");
  EXPECT_STREQ(only(P("d")), "old");
  files_.Remove(Path("d"));
  File("d/new");
  EXPECT_STREQ(only(P("d")), "new");
}

// The kernel may lock a directory while it looks up a name there or lists it.
TEST_F(FuseTest, AVolumeThatIsDownHoldsUpNoDirectory) {
  cluster_.AddVolume({.name = "down", .mountDir = Path("down")}, {2});
  FuseFid volume = {};
  ASSERT_EQ(lookup_ll(fs_, &here_, "down", &volume, &attr_), 0);
  cluster_.KillServer(2);
  world_.clock.Advance(10'000);  // now the cached attributes are out of date

  auto entries = std::async(std::launch::async, [&] {
    int entries = 0;
    EXPECT_EQ(lookup_ll(fs_, &here_, "down", &fid_, &attr_), 0);
    hdfsFreeFileInfo(hdfsListDirectory(fs_, dir_.c_str(), &entries), entries);
    return entries;
  });
  EXPECT_EQ(entries.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  cluster_.ReviveServer(2);
  EXPECT_EQ(entries.get(), 1);
  EXPECT_TRUE(S_ISDIR(stat_.st_mode) && FidOf(&fid_) == FidOf(&volume));
}

class SlowVolume : public FuseTest {
 protected:
  static constexpr int Hangs = standin::Fault::Long;
  // The clock goes faster: to the client these are 1.4 s and 3.7 s, or more.
  static constexpr int Busy = 600, VeryBusy = 1600;

  // Looks a name up while the two servers answer late, or if it is null, lists the directory.
  // Answers the code, or -1 after 30 seconds.
  int LookUp(hdfsFS fs, const char* name, int firstDelay, int secondDelay) {
    for (const auto& [server, delay] : {std::pair{1, firstDelay}, {2, secondDelay}}) {
      if (!delay) continue;
      cluster_.server(server).Inject(FileServerProgramId, GetattrProc,
                                     {.times = 99, .delayMillis = delay, .drop = drops_});
    }
    auto found = std::async(std::launch::async, [&] {
      if (name) return lookup_ll(fs, &here_, name, &fid_, &attr_);
      int count = 0;
      hdfsFreeFileInfo(hdfsListDirectory(fs, dir_.c_str(), &count), count);
      return count ? 0 : ENOENT;
    });
    bool inTime = false;
    for (int millis = 0; millis < 30'000 && !inTime; millis += 100) {
      PassRpcTime();
      inTime = found.wait_for(std::chrono::milliseconds(20)) == std::future_status::ready;
    }
    for (const int server : {1, 2}) {
      cluster_.server(server).Heal();
      cluster_.server(server).EndDelays();
    }
    const int code = found.get();
    return inTime ? code : -1;
  }
  int CallsOfFirst() { return cluster_.server(1).Calls(FileServerProgramId, GetattrProc); }

  bool drops_ = false;  // whether late servers close the connection in place of an answer
};

TEST_F(SlowVolume, HoldsUpNoDirectoryAboveItAndKeepsItsRights) {
  cluster_.AddVolume({.name = "slow", .mountDir = Path("slow")}, {1, 2});
  ASSERT_EQ(lookup_ll(fs_, &here_, "slow", &fid_, &attr_), 0);
  const struct {
    const char* what;
    bool isNew;  // the client doesn't know the root yet
    int firstDelay, secondDelay;
    mode_t mode, told;
  } kCases[] = {
      {"the first hangs", false, Hangs, 0, 0701, 0701},
      {"the first hangs, for a new client", true, Hangs, 0, 0702, 0702},
      {"both are busy", false, Busy, Busy, 0703, 0703},
      {"both are busy, for a new client", true, Busy, Busy, 0704, 0704},
      {"both are very busy, for a new client", true, VeryBusy, VeryBusy, 0707, 0707},
      {"one is busy and one hangs, for a new client", true, Busy, Hangs, 0705, 0705},
      {"both hang, so nothing newer can be known", false, Hangs, Hangs, 0706, 0703},
  };
  std::vector<hdfsFS> clients;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    ASSERT_EQ(hdfsChmod(other_, P("slow"), c.mode), 0);
    world_.clock.Advance(100'000);
    if (c.isNew) clients.push_back(hdfsConnectNewInstance("default", 0));
    const hdfsFS fs = c.isNew ? clients.back() : fs_;
    EXPECT_EQ(LookUp(fs, "slow", c.firstDelay, c.secondDelay), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | c.told);
    // They were only slow. Nobody takes them for dead.
    FuseFid made = {};
    EXPECT_EQ(mkdir_ll(fs, &fid_, c.what, 0, 0755, true, &made, &attr_), 0);
  }
  ASSERT_EQ(hdfsChmod(fs_, P("slow"), 0710), 0);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(LookUp(fs_, "slow", Hangs, Hangs), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | 0710) << "this client itself has set it";
    world_.clock.Advance(5'000);
  }
  ASSERT_EQ(hdfsChmod(other_, P("slow"), 0706), 0);
  // Now the second one answers again. The first looks may still be told what was known before.
  for (int i = 0; i < 30 && stat_.st_mode != (S_IFDIR | 0706); ++i) {
    EXPECT_EQ(LookUp(fs_, "slow", Hangs, 0), 0);
  }
  EXPECT_EQ(stat_.st_mode, S_IFDIR | 0706);
  for (const hdfsFS client : clients) hdfsDisconnect(client);
  EXPECT_EQ(cluster_.rada().Calls(RadaProgramId, rada::ContainerOnFileServerFailProc), 0);
}

TEST_F(SlowVolume, LetsReadsPreferOtherServersForAMinute) {
  for (const char* name : {"a", "b", "c", "d", "e", "f", "g", "h"}) {
    cluster_.AddVolume({.name = name, .mountDir = Path(name)}, {1, 2});
  }
  EXPECT_EQ(LookUp(fs_, nullptr, 0, 0), 0);
  EXPECT_EQ(LookUp(fs_, "a", Hangs, 0), 0);
  const int calls = CallsOfFirst();
  for (const char* name : {"a", "b"}) EXPECT_EQ(LookUp(fs_, name, 0, 0), 0);
  EXPECT_EQ(CallsOfFirst(), calls);
  world_.clock.Advance(61'000);
  EXPECT_EQ(LookUp(fs_, "a", 0, 0), 0);
  EXPECT_EQ(CallsOfFirst(), calls + 1);

  world_.clock.Advance(61'000);
  EXPECT_EQ(LookUp(fs_, nullptr, Hangs, Hangs), 0) << "a wait for each volume would add up";
  cluster_.AddVolume({.name = "new", .mountDir = Path("new")}, {1, 2});
  EXPECT_EQ(LookUp(fs_, "new", Hangs, 0), 0) << "both are slow, so each must get a try";

  world_.clock.Advance(61'000);
  drops_ = true;
  EXPECT_EQ(LookUp(fs_, nullptr, 400, 400), 0) << "so would these, though no time-out ends them";
}

TEST_F(SlowVolume, LateAnswersUndoNoChangeAndSurviveNoClient) {
  cluster_.AddVolume({.name = "slow", .mountDir = Path("slow")}, {1, 2});
  ASSERT_EQ(hdfsChmod(other_, P("slow"), 0777), 0);
  const hdfsFS fs = hdfsConnectNewInstance("default", 0);
  ClusterClient* const client = GetClientFromFS(fs);
  for (const int delay : {0, Hangs}) {
    EXPECT_EQ(LookUp(fs, "slow", delay, delay), 0);
    world_.clock.Advance(5'000);
  }
  const auto beforeTheChange =
      Change<GetattrResponse>([](auto* r) { r->mutable_attr()->set_mode(0777); });
  Inject(GetattrProc, {.delayMillis = 300, .forge = beforeTheChange});
  EXPECT_EQ(lookup_ll(fs, &here_, "slow", &fid_, &attr_), 0);
  Heal();
  ASSERT_EQ(hdfsChmod(fs, P("slow"), 0700), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  world_.clock.Advance(5'000);
  Inject(GetattrProc, {.delayMillis = 1500, .status = ESRCH});
  cluster_.rada().Inject(RadaProgramId, rada::ContainerLookupProc, {.delayMillis = Hangs});
  EXPECT_EQ(lookup_ll(fs, &here_, "slow", &fid_, &attr_), 0);
  EXPECT_EQ(stat_.st_mode, S_IFDIR | 0700);
  hdfsDisconnect(fs);
  auto closed = std::async(std::launch::async, [&] { return RemoveAndPurgeClient(client); });
  EXPECT_EQ(closed.wait_for(std::chrono::seconds(10)), std::future_status::ready)
      << "waits for the location service";
  cluster_.rada().Heal();
  cluster_.rada().EndDelays();
}

TEST_F(SlowVolume, HasTheTimeThatItsServersNeed) {
  cluster_.AddVolume({.name = "slow", .mountDir = Path("slow")}, {1, 2});
  for (const int delay : {0, Hangs}) EXPECT_EQ(LookUp(fs_, "slow", delay, delay), 0);
  Inject(GetattrProc, {.times = 1000, .delayMillis = 150});
  int names = 0, code = EBUSY;
  for (int i = 0; i < 10 && code; ++i) {
    code = getxattr_ll(fs_, &fid_, nullptr, nullptr, &names, 0, true);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
  EXPECT_EQ(code, 0);
}

TEST_F(SlowVolume, IsntAskedAnewByEachListing) {
  cluster_.AddVolume({.name = "slow", .mountDir = Path("slow")}, {1, 2});
  for (const int delay : {0, Hangs}) EXPECT_EQ(LookUp(fs_, "slow", delay, delay), 0);
  int calls = -1;
  for (int i = 0; i < 20 && calls != Calls(GetattrProc); ++i) {
    calls = Calls(GetattrProc);
    int count = 0;
    hdfsFreeFileInfo(hdfsListDirectory(fs_, dir_.c_str(), &count), count);
  }
  EXPECT_EQ(calls, Calls(GetattrProc)) << "the cache has them";
}

TEST_F(SlowVolume, TellsEachUserWhatTheServersTellHim) {
  cluster_.AddVolume({.name = "slow", .mountDir = Path("slow")}, {1});
  for (const int delay : {0, Hangs}) EXPECT_EQ(LookUp(fs_, "slow", delay, delay), 0);
  cluster_.server(1).Handle<GetattrRequest, GetattrResponse>(
      FileServerProgramId, GetattrProc,
      [](const GetattrRequest& request, GetattrResponse* reply) {
        std::this_thread::sleep_for(std::chrono::milliseconds(400));
        reply->set_status(request.creds().uid() == Ann ? EACCES : 0);
        reply->mutable_attr()->set_type(FTDirectory);
        reply->mutable_attr()->set_mode(0712);
      },
      standin::Run::OnOwnThread);
  // The first answer comes too late for its look. Then the looks have time for two answers.
  for (int i = 0; i < 100 && stat_.st_mode != (S_IFDIR | 0712); ++i) {
    EXPECT_EQ(lookup_ll(fs_, &here_, "slow", &fid_, &attr_), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  std::vector<std::future<int>> looks;
  for (int i = 0; i < 10; ++i) {
    looks.push_back(std::async(std::launch::async, [&, isAnn = i % 2 == 1] {
      if (isAnn) fusePopulateUserInfo(fs_, Ann, Ann, 0);
      FuseFid fid = {};
      FuseFileAttr attr = {};
      const int err = lookup_ll(fs_, &here_, "slow", &fid, &attr);
      return err ? err : static_cast<int>(attr.stbuf.st_mode & 0777);
    }));
  }
  for (int i = 0; i < 10; ++i) EXPECT_EQ(looks[i].get(), i % 2 == 1 ? EACCES : 0712);
}

TEST_F(SlowVolume, TellsALookNoAnswerFromBeforeIt) {
  cluster_.AddVolume({.name = "slow", .mountDir = Path("slow")}, {1});
  for (const int delay : {0, Hangs}) EXPECT_EQ(LookUp(fs_, "slow", delay, delay), 0);
  std::atomic<mode_t> mode = 0700;
  cluster_.server(1).Handle<GetattrRequest, GetattrResponse>(
      FileServerProgramId, GetattrProc,
      [&](const GetattrRequest&, GetattrResponse* reply) {
        reply->set_status(0);
        reply->mutable_attr()->set_type(FTDirectory);
        reply->mutable_attr()->set_mode(mode);
        std::this_thread::sleep_for(std::chrono::milliseconds(400));
      },
      standin::Run::OnOwnThread);
  EXPECT_EQ(lookup_ll(fs_, &here_, "slow", &fid_, &attr_), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(600));  // now looks wait long enough
  std::atomic<bool> done = false;
  std::thread lists([&] {
    for (int count = 0; !done; std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
      hdfsFreeFileInfo(hdfsListDirectory(fs_, dir_.c_str(), &count), count);
    }
  });
  for (int i = 0; i < 8; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(60 * i % 200));
    ++mode;
    EXPECT_EQ(lookup_ll(fs_, &here_, "slow", &fid_, &attr_), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | mode);
  }
  done = true;
  lists.join();
}

TEST_F(FuseTest, ALookFollowsAVolumeToItsNewServer) {
  const int cid = cluster_.AddVolume({.name = "v", .mountDir = Path("v")}, {1});
  ASSERT_EQ(lookup_ll(fs_, &here_, "v", &fid_, &attr_), 0);
  world_.clock.SetWallMillis(world_.clock.WallMillis() - 3'600'000);  // somebody sets it back
  cluster_.PlaceContainer(cid, {2});
  ASSERT_EQ(hdfsChmod(other_, P("v"), 0711), 0);
  cluster_.server(1).Inject(FileServerProgramId, GetattrProc, {.times = 9, .status = ESRCH});
  world_.clock.Advance(5'000);
  ASSERT_EQ(lookup_ll(fs_, &here_, "v", &fid_, &attr_), 0);
  EXPECT_EQ(stat_.st_mode, S_IFDIR | 0711);
}

// The kernel checks rights by what it is told of the root. What it refuses never gets to wait.
TEST_F(FuseTest, AVolumeThatIsDownKeepsItsRights) {
  cluster_.AddVolume({.name = "down", .mountDir = Path("down")}, {2});
  cluster_.AddVolume({.name = "up", .mountDir = Path("up")}, {1});
  FuseFid made = {};
  ASSERT_EQ(lookup_ll(fs_, &here_, "down", &fid_, &attr_), 0);
  ASSERT_EQ(mkdir_ll(fs_, &fid_, "d", 0, 0755, true, &made, &attr_), 0);
  ASSERT_EQ(remove_ll(fs_, &fid_, "d", &made, false), 0);
  pathwalk_resp_t walked = {};
  ASSERT_EQ(Failure(pathwalk(other_, P("down/missing"), 0, &walked)), ENOENT);
  ASSERT_EQ(hdfsChmod(fs_, P("down"), 0713), 0);
  const FuseFid volume = fid_;
  int names = 0;
  const auto ask = [&](const std::function<int()>& call) {
    world_.clock.Advance(10'000);
    stat_ = {};
    auto answer = std::async(std::launch::async, call);
    const bool waits = answer.wait_for(std::chrono::seconds(10)) != std::future_status::ready;
    EXPECT_FALSE(waits);
    cluster_.server(2).Heal();
    if (waits) cluster_.ReviveServer(2);
    return answer.get();
  };
  for (const int later : {ESRCH, int{ServerAsksToRetry}}) {
    cluster_.server(2).Inject(FileServerProgramId, GetattrProc,
                              {.times = 1'000'000, .status = later});
    EXPECT_EQ(ask([&] { return lookup_ll(fs_, &here_, "down", &fid_, &attr_); }), 0) << later;
    EXPECT_EQ(stat_.st_mode, S_IFDIR | 0713u);
  }
  cluster_.KillServer(2);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(ask([&] { return lookup_ll(fs_, &here_, "up", &fid_, &attr_); }), 0);
    if (i > 0) {  // a refusal is for the one who asked
      cluster_.rada().Inject(RadaProgramId, rada::ContainerRootLookupProc, {.status = EACCES});
      EXPECT_EQ(ask([&] { return lookup_ll(fs_, &here_, "down", &fid_, &attr_); }), EACCES);
    }
    EXPECT_EQ(ask([&] { return lookup_ll(fs_, &here_, "down", &fid_, &attr_); }), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | 0713u);
    EXPECT_EQ(ask([&] { return getattr_ll(fs_, &volume, &attr_, DEFAULT); }), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | 0713u);
    EXPECT_EQ(ask([&] { return getxattr_ll(fs_, &volume, nullptr, nullptr, &names, 0, true); }),
              EBUSY);
    EXPECT_EQ(ask([&] { return remove_ll(fs_, &here_, "down", &volume, false); }), EBUSY);
    // Later the client has seen many other files, and looks up anew where the volume is.
    for (uint32_t file = 0; file < InodeTab::MaxInodeCount; ++file) {
      GetClientFromFS(fs_)->itab_->CacheThisInode({77, file, 1}, AttrMsg());
    }
    world_.clock.Advance(uint64_t{expireCidCacheInSecs} * 1000);
  }
  // A new client may have work in other volumes.
  const hdfsFS newcomer = hdfsConnectNewInstance("default", 0);
  EXPECT_EQ(ask([&] { return Failure(pathwalk(newcomer, P("down/d"), 0, &walked)); }), EAGAIN);
  hdfsDisconnect(newcomer);
  // This client has never seen the root. The link's attributes would give others rights.
  EXPECT_EQ(ask([&] { return lookup_ll(other_, &here_, "down", &fid_, &attr_); }), EAGAIN);
  ReadDirEntry entries[3];
  int count = 3, code;
  ask([&] {
    readdir_ll(other_, &here_, 0, 0, 0, &count, &code, 0, true, entries, sizeof entries);
    return code;
  });
  ASSERT_EQ(count, 3);
  EXPECT_STREQ(entries[2].filename, "down");
  EXPECT_EQ(entries[2].stbuf.st_mode & S_IFMT, 0u) << "the kernel must ask by itself";
  cluster_.ReviveServer(2);
}

TEST_F(FuseTest, ALookupTellsWhatOthersHaveChangedAtAVolumesRoot) {
  cluster_.AddVolume({.name = "v", .mountDir = Path("v")});
  for (const mode_t mode : {0700, 0751, 0}) {
    ASSERT_EQ(hdfsChmod(other_, P("v"), mode), 0);
    if (mode == 0) {  // a server may leave out what has its default value
      Inject(GetattrProc,
             {.forge = Change<GetattrResponse>([](auto* r) { r->mutable_attr()->clear_mode(); })});
    }
    ASSERT_EQ(lookup_ll(fs_, &here_, "v", &fid_, &attr_), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | mode);
    ASSERT_EQ(getattr_ll(fs_, &fid_, &attr_, DEFAULT), 0);
    EXPECT_EQ(stat_.st_mode, S_IFDIR | mode) << "in the cache";
  }
  Inject(GetattrProc, {.status = EACCES});
  EXPECT_EQ(lookup_ll(fs_, &here_, "v", &fid_, &attr_), EACCES);
}

}  // namespace
}  // namespace vorl::fs
