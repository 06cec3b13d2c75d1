// The records of a mount (inode numbers, modes, access bits), its log lines, and its start.

#include <gmock/gmock.h>
#include <sys/shm.h>

#include <fstream>
#include <sstream>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/fuse/fuse_testing.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/common/stats.h"
#include "testing/cluster/mounts.h"

namespace vorl::fs {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

static_assert(sizeof(FuseFid) == 12 && sizeof(ReadDirEntry) == 272 + sizeof(struct stat));
static_assert(offsetof(ReadDirEntry, filename) == 4 && offsetof(ReadDirEntry, offset) == 264 &&
              offsetof(ReadDirEntry, stbuf) == 272);
static_assert(offsetof(pathwalk_resp_t, fuse_ino) == 8 && offsetof(pathwalk_resp_t, fid) == 16 &&
              offsetof(pathwalk_resp_t, attr) == 32);

TEST(Records, InodeNumbers) {
  constexpr uint64_t None = 0;
  const std::pair<Fid, uint64_t> kCases[] = {
      {{1, 16, 2}, 0x8000080000080002},
      {{1, 16, 32768}, 0x10000010},
      {{0xFFFF, 0xFFFFFFF, 0x7FFF}, 0x87FFFFFFFFFFFFFF},
      {{0x10000, 1, 1}, 0x100000000001},
      {{0x7FFFFFFF, 0xFFFFFFF, 1}, 0x07FFFFFFFFFFFFFF},
      {{1, 0x10000000, 1}, None},
      {{0x80000000, 1, 1}, None},
  };
  for (const auto& [fid, number] : kCases) {
    ClientFileAttr fattr;
    fattr.fid = fid;
    fattr.fileSize = 513;
    fattr.mtime = 5007;
    fattr.nlink = 3;
    struct stat stbuf = {};
    EXPECT_EQ(fuseCreateStatFileInfo(&fattr, &stbuf), number == None ? ENOENT : 0);
    EXPECT_EQ(stbuf.st_ino, number);
    EXPECT_EQ(stbuf.st_nlink, number == None ? 0u : 3u);
    EXPECT_TRUE(stbuf.st_size == 513 && stbuf.st_blocks == 2 && stbuf.st_blksize == 512);
    EXPECT_TRUE(stbuf.st_mtim.tv_sec == 5 && stbuf.st_mtim.tv_nsec == 7'000'000);
  }
}

TEST(Records, Modes) {
  const struct {
    int type, subtype;
    mode_t mode;
  } kCases[] = {
      {FTRegular, 0, 0100640},
      {FTDirectory, 0, 040640},
      {FTSymlink, 0, 0120640},
      {FTVolLink, 0, 0120640},
      {FTKvstore, FSTKvTable, 0120640},
      {FTKvstore, FSTKvIndexTable, 0120640},
      {FTKvstore, 0, 0640},
      {FTFilelet, FSTDevPipe, 0640},
      {FTDevice, 0, 0640},
      {FTDevice, FSTDevPipe, 010640},
      {FTDevice, FSTDevSocket, 0140640},
      {FTDevice, FSTDevBlock, 060640},
      {FTDevice, FSTDevChar, 020640},
  };
  for (const auto& c : kCases) {
    ClientFileAttr fattr;
    fattr.fileType = c.type;
    fattr.filesubType = c.subtype;
    fattr.mode = 0640;
    struct stat stbuf = {};
    fusePopulateStatMode(&fattr, &stbuf);
    EXPECT_EQ(stbuf.st_mode, c.mode) << c.type << " " << c.subtype;
  }
}

TEST(Records, AccessBits) {
  EXPECT_EQ(fuseGetVorlAccessBits(O_RDONLY), 1);
  EXPECT_EQ(fuseGetVorlAccessBits(O_WRONLY), 4);
  EXPECT_EQ(fuseGetVorlAccessBits(O_RDWR | 040), 37);
  EXPECT_EQ(posix2vorl_access(R_OK | X_OK, true), 3);
  EXPECT_EQ(posix2vorl_access(W_OK | X_OK, false), 36);
  EXPECT_EQ(vorl2posix_access(3, true), R_OK | X_OK);
  EXPECT_EQ(vorl2posix_access(6, false), W_OK);
  EXPECT_EQ(vorl2posix_access(32, false), X_OK);
}

void Start(const char* logFile = nullptr) {
  init_params_t params = {};
  ASSERT_EQ(fuseInit(logFile, &params), 0);
}

std::string Letters(size_t count) {
  std::string text;
  while (text.size() < count) text += 'a' + text.size() % 23;
  return text;
}

TEST(Log, BeforeTheStartAllGoesToStandardError) {
  InNewProcess([] {
    setenv("TZ", "UTC", 1);
    const ManualClock clock(1709631687081);
    for (const size_t length : {127, 128, 600, 2000}) {
      testing::internal::CaptureStderr();
      fuseLogging(9, 42, 200, "%s", Letters(length).c_str());
      EXPECT_EQ(testing::internal::GetCapturedStderr(),
                "2024-03-05 09:41:27,0810 DEBUG FuseOps fs/client/fuse/cc/fuse_ops_ll:42 " +
                    Letters(std::min<size_t>(length, 1023)) + "\n");
    }
  });
}

TEST(Log, PiecesFollowTheTrace) {
  for (const uint32_t stringBytes : {128, 64}) {
    InNewProcess([&] {
      const TestInstallRoot root;
      const std::string path = root.path() + "/log";
      if (stringBytes != 128) InitGT(nullptr, path.c_str(), stringBytes);
      Start(path.c_str());
      const auto logged = [&] {
        std::ostringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
      };
      fuseLogging(3, 1, TraceLevel::DEBUG, "dropped");
      fuseLogging(3, 2, TraceLevel::WARN, "kept");
      for (const size_t length : {0, 127, 128, 300, 600}) {
        fuseLogging(7, 3, TraceLevel::FATAL, "%s", Letters(length).c_str());
        EXPECT_THAT(
            logged(),
            EndsWith(" " + Letters(std::min<size_t>(length, 4 * (stringBytes - 1))) + "\n"));
      }
      EXPECT_THAT(logged(), HasSubstr("WARN FuseMonitor fs/client/fuse/cc/fusemonitor:2 "));
      EXPECT_THAT(logged(), HasSubstr("FATAL FuseMain fs/client/fuse/cc/fuse_main:3 "));
      EXPECT_THAT(logged(), testing::Not(HasSubstr("dropped")));
    });
  }
}

TEST(Start, OptionsClustersAndChunkSize) {
  InNewProcess([] {
    standin::Cluster late({.name = "late"}), cluster;
    cluster.installRoot().Write(
        "hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml",
        "<configuration><property><name>fs.vorl.block.size</name><value>8589934592</value>"
        "</property></configuration>");
    char* names[2];
    int count = 0;
    EXPECT_EQ(Failure(fuseGetClusters(names, 2, &count)), EIO);
    init_params_t params = {0, 0, true, true, 5};
    setenv("VORL_CIDCACHE_EXPIRE_SECS", "77", 1);
    ASSERT_EQ(fuseInit(nullptr, &params), 0);
    EXPECT_TRUE(params.chunksize == 2 << 20 && confFlushInline && confFastLocalDirectIO);
    EXPECT_FALSE(canReadAhead());
    ASSERT_TRUE(fuseGetClusters(names, 2, &count) == 0 && count == 1);
    EXPECT_STREQ(names[0], "standin");
    EXPECT_TRUE(fuseGetClusters(names, 2, &count) == 0 && count == -1);

    hdfsFS fs;
    uint64_t id = 0;
    cluster.installRoot().Write("conf/vorl-clusters.conf",
                                cluster.ClustersFileLine() + late.ClustersFileLine());
    ASSERT_EQ(fuseConnectCluster("late", &fs, &id), 0);
    EXPECT_TRUE(id == fs->clnt->clusterId_ && fs->clnt->isFuseClient_ && fs->type == FUSE);
    EXPECT_EQ(expireCidCacheInSecs, 77u);
    hdfsFS none = fs;
    EXPECT_EQ(Failure(fuseConnectCluster("unknown", &none, nullptr)), ENOENT);
    EXPECT_FALSE(none);

    FuseFid root, fid;
    FuseFileAttr attr;
    ASSERT_EQ(getattrpath_ll(fs, "/", &root, &attr), 0);
    EXPECT_EQ(create_ll(fs, &root, "byFid", 0, 022, 0666, nullptr, nullptr, &fid, &attr), 0);
    EXPECT_EQ(mkdir_ll(fs, &root, "dir", 0, 0755, true, &fid, &attr), 0);
    Opened(fs, fuseCreateFile(fs, "/byPath", O_WRONLY, 022, 0666));
    for (const char* path : {"/byFid", "/dir", "/byPath"}) {
      EXPECT_EQ(late.files().Stat(path).chunksize(), uint64_t{8} << 30) << path;
    }
    EXPECT_EQ(lookup_ll(fs, &root, ".dfs_attributes", &fid, nullptr), 0);
    EXPECT_EQ(fid.cid, 2042u);
  });
}

TEST(Start, RegistersAndTrustsNothingInItsSegment) {
  for (const bool squatted : {false, true}) {
    InNewProcess([&] {
      standin::Cluster cluster;
      Start();
      hdfsFS fs;
      ASSERT_EQ(fuseConnectCluster("standin", &fs, nullptr), 0);
      fuseStatsKey = 0x5660'0000 + getpid();
      const int segment = shmget(fuseStatsKey, squatted ? 8 : 109'448, IPC_CREAT | 0666);
      uint64_t id = 0;
      int shutdown = -1, again = -1;
      EXPECT_EQ(fuseRegister(fs, "/mnt", 0, &id, &shutdown, false, 30), 0);
      EXPECT_TRUE(id != 0 && shutdown == 0);
      char* const shared = static_cast<char*>(shmat(segment, nullptr, 0));
      for (const int filling : {0xff, 0x80, 0}) {
        memset(shared, filling, squatted ? 8 : sizeof(Stats));
        EXPECT_TRUE(fuseHeartbeat(fs, id, &again, false) == 0 && again == 0);
      }
      EXPECT_GT(
          squatted ? serverStats->rpc.callsMade : reinterpret_cast<Stats*>(shared)->rpc.callsMade,
          0u);

      standin::AskToShutDown(&cluster);
      EXPECT_TRUE(fuseHeartbeat(fs, id, &again, false) == 0 && again == 1);
      EXPECT_TRUE(fuseRegister(fs, "/mnt", 0, &id, &shutdown, false, 30) == 0 && shutdown == 1);
      shmid_ds status = {};
      shmctl(segment, IPC_STAT, &status);
      shmctl(segment, IPC_RMID, nullptr);
      EXPECT_EQ(status.shm_nattch, squatted ? 1u : 2u);
    });
  }
}

}  // namespace
}  // namespace vorl::fs
