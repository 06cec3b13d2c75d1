#include "fs/common/stats.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/shm.h>
#include <unistd.h>

#include <cstring>

namespace vorl::fs {
namespace {

TEST(ProcessStartTime, SurvivesAnyCommandName) {
  const uint64_t start = GetProcessStartTime();
  EXPECT_GT(start, 0u);
  char name[16];
  prctl(PR_GET_NAME, name);
  prctl(PR_SET_NAME, "a) 1 (2) 3 ");
  EXPECT_EQ(GetProcessStartTime(), start);
  prctl(PR_SET_NAME, name);
}

TEST(ServerStats, CountsWithoutASegment) {
  const uint64_t before = serverStats->rpc.callsMade;
  ++serverStats->rpc.callsMade;
  serverStats->rpc.callsMade += 2;
  EXPECT_EQ(serverStats->rpc.callsMade, before + 3);
}

void ExpectSlot(const Stats& stats, StatsProcessId kind, const char* name) {
  EXPECT_STREQ(stats.attachedProcesses[kind].procName, name);
  EXPECT_EQ(stats.attachedProcesses[kind].pid, getpid());
  EXPECT_EQ(stats.attachedProcesses[kind].startTime, GetProcessStartTime());
  EXPECT_EQ(stats.lastPid, getpid());
}

TEST(StatsSegment, OfOneProcessGoesWithIt) {
  int shmid = -1;
  Stats* stats = Stats::CreateAnonymousShm(sizeof(Stats), &shmid, StatsProcessIdClient);
  ASSERT_NE(stats, nullptr);
  ExpectSlot(*stats, StatsProcessIdClient, "client");
  EXPECT_EQ(stats->client.rpcsinprogress, 0u);
  shmdt(stats);
  shmid_ds status;
  EXPECT_LT(shmctl(shmid, IPC_STAT, &status), 0);
}

// For tests of a segment with this key, which is removed after each test.
class KeyedSegment : public testing::Test {
 protected:
  const key_t key_ = 0x70000000 | getpid();
  int Id() const { return shmget(key_, 0, 0); }
  ~KeyedSegment() override {
    if (Id() >= 0) shmctl(Id(), IPC_RMID, nullptr);
  }
};

TEST_F(KeyedSegment, IsSharedByKeyAndId) {
  Stats* first = Stats::CreateShm(key_, sizeof(Stats), StatsProcessIdFuse, 0666);
  ASSERT_NE(first, nullptr);
  first->client.readrpcscompleted = 5;
  for (Stats* again : {Stats::CreateShm(key_, sizeof(Stats), StatsProcessIdFuse, 0666),
                       Stats::AttachShm(key_, sizeof(Stats), StatsProcessIdClient),
                       Stats::AttachShm(Id(), StatsProcessIdNfs)}) {
    ASSERT_NE(again, nullptr);
    EXPECT_EQ(again->client.readrpcscompleted, 5u);
    shmdt(again);
  }
  ExpectSlot(*first, StatsProcessIdFuse, "fuse");
  ExpectSlot(*first, StatsProcessIdNfs, "nfs");
  shmdt(first);
}

TEST_F(KeyedSegment, RefusesASmallerOne) {
  ASSERT_GE(shmget(key_, 100, IPC_CREAT | 0600), 0);
  testing::internal::CaptureStdout();
  EXPECT_EQ(Stats::CreateShm(key_, 100'000, StatsProcessIdFuse, 0666), nullptr);
  EXPECT_EQ(Stats::AttachShm(key_, 100'000, StatsProcessIdFuse), nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << "it is for the host's data";
}

TEST_F(KeyedSegment, ReplacesOneThatDeniesTheMode) {
  const uid_t user = geteuid();
  ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);  // nothing is denied to root
  const int before = shmget(key_, 100, IPC_CREAT | 0400);
  Stats* stats = Stats::CreateShm(key_, 100, StatsProcessIdFuse, 0600);
  ASSERT_EQ(seteuid(user), 0);
  ASSERT_NE(stats, nullptr);
  EXPECT_NE(Id(), before);
  shmdt(stats);
}

TEST_F(KeyedSegment, ChangesOwnerAndMode) {
  struct Case {
    const char* what;
    int mode;
    const char *user, *group;
    int code, newMode;
  };
  const Case kCases[] = {
      {"nothing to change", 0, nullptr, nullptr, 0, 0666},
      {"mode", 0600, nullptr, nullptr, 0, 0600},
      {"an unknown user", 0644, "no such user", nullptr, ENOENT, 0600},
      {"an unknown group", 0644, nullptr, "no such group", ENOENT, 0600},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(Stats::ShmChangePerms(key_, 100, c.mode, c.user, c.group), c.code) << c.what;
    shmid_ds status;
    ASSERT_EQ(shmctl(Id(), IPC_STAT, &status), 0);
    EXPECT_EQ(status.shm_perm.mode & 0777, c.newMode) << c.what;
  }
  if (geteuid() != 0) return;  // only root may give a segment to another user
  EXPECT_EQ(Stats::ShmChangePerms(key_, 100, 0, "daemon", "mail"), 0);
  shmid_ds status;
  ASSERT_EQ(shmctl(Id(), IPC_STAT, &status), 0);
  EXPECT_EQ(status.shm_perm.uid, getpwnam("daemon")->pw_uid);
  EXPECT_EQ(status.shm_perm.gid, getgrnam("mail")->gr_gid);
}

}  // namespace
}  // namespace vorl::fs
