// Handles for a user whom the caller names. While such a handle is in use, the user's groups may
// change, and the process may lose its right to act for this user.

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/common/host/user_database.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

// The expected texts below spell this number out, as in "4001 1 a".
constexpr uid_t Alice = 4001;

// Looks for a new name in `dir`. Answers the user whom the server saw in the request, as "uid gid
// grant", or "errno N" if no request came.
std::string Ask(standin::Cluster& cluster, hdfsFS fs, const std::string& dir = "/") {
  // A name that was never asked for before can't be answered from a cache, and its request can be
  // told from all earlier ones in the servers' logs.
  static int asked = 0;
  const std::string name = "name" + std::to_string(++asked);
  hdfsExists(fs, (dir + name).c_str());
  // errno is read right after the call. The text is replaced below if a server has logged the
  // request.
  std::string who = "errno " + std::to_string(errno);
  for (int i = 0; i < 3; ++i) {
    for (const standin::Request& call : cluster.server(i).Log()) {
      PathWalkPlusRequest request;
      if (call.program != FileServerProgramId || call.procedure != PathWalkPlusProc) continue;
      request.ParseFromString(call.message);
      // The last component of the path is the name asked for, whatever `dir` is.
      if (*request.pathcomponents().rbegin() != name) continue;
      const CredentialsMsg& creds = request.creds();
      // Only the first group is shown. Without a grant the text ends in a space, as in "0 0 ".
      who = std::to_string(creds.uid()) + " " + std::to_string(creds.gids(0)) + " " +
            creds.encryptedimpersonationmsg();
    }
  }
  return who;
}

TEST(NamedUsersDeathTest, AreRefusedWhileTheProcessHasLostItsRight) {
  if (getuid() != 0) GTEST_SKIP() << "only root can grant the right";
  InNewProcess([] {
    World world;
    const std::string rights = world.safe.installRoot().path() + "/conf/proxy";
    // Gives root the right through a file with its name, in a directory whose mode is set to 0755
    // whatever the umask is. Used again below to restore the right after the directory has been
    // removed.
    const auto grant = [&] {
      world.safe.installRoot().Write("conf/proxy/root", "");
      chmod(rights.c_str(), 0755);
    };
    HostUser daemon;
    FindUser("daemon", &daemon);
    const std::string himself = std::to_string(daemon.uid) + " " + std::to_string(daemon.gid) + " ";
    world.one.files().MakeDir("/d", {.mode = 0777});
    grant();
    setenv("VORL_IMPERSONATION_ENABLED", "1", 1);
    const hdfsFS fs = hdfsConnectAsUser("default", 0, "daemon");
    const hdfsFS own = hdfsConnectAsUser("default", 0, "root");
    EXPECT_EQ(himself, Ask(world.one, fs));
    // Opened while the right is still there, to see later what happens to a file that is open when
    // the right is lost.
    TestFile file(fs, "/d/f", O_WRONLY);
    EXPECT_EQ(3, file.Write("old"));

    std::filesystem::remove_all(rights);
    // After each change of the right the clock moves on by 301 seconds before the test expects the
    // handle to notice.
    world.clock.Advance(301'000);
    // Asked three times, so that the refusal is seen to last. 13 is EACCES, and the text shows
    // that no request reached a server.
    for (int i = 0; i < 3; ++i) EXPECT_EQ("errno 13", Ask(world.one, fs));
    // The handle for the process's own user needs no such right and goes on working.
    EXPECT_EQ("0 0 ", Ask(world.one, own));
    EXPECT_EQ(nullptr, hdfsConnectAsUser("default", 0, "daemon"));
    EXPECT_EQ(EACCES, errno);
    // The write fails but closing succeeds, and the file keeps its old bytes and owner.
    EXPECT_EQ(-1, file.Write("new"));
    EXPECT_EQ(0, file.Close());
    EXPECT_EQ("old", world.one.files().Read("/d/f"));
    EXPECT_EQ(daemon.uid, world.one.files().Stat("/d/f").uid());

    grant();
    world.clock.Advance(301'000);
    // The old handle works again without a new connection.
    EXPECT_EQ(himself, Ask(world.one, fs));
  });
}

TEST(NamedUsersDeathTest, AreTheSameBehindALink) {
  InNewProcess([] {
    World world;
    HostUser daemon;
    FindUser("daemon", &daemon);
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(daemon.uid);
    // Group 77 differs from the group in the host's user database, so the answers below show which
    // source was used.
    ticket.mutable_usercreds()->add_gids(77);
    world.safe.installRoot().Write(standin::Cluster::TicketFile,
                                   world.safe.TicketFileLine(world.safe.MakeTicket(ticket)));
    const hdfsFS fs = hdfsConnectAsUser("127.0.0.1", world.safe.rada().port(), "daemon");
    const std::string uid = std::to_string(daemon.uid) + " ";
    EXPECT_EQ(uid + "77 ", Ask(world.safe, fs)) << "at home he has his ticket's groups";
    // The same handle reaches the other cluster through the path. There the request carries the
    // group from the host's database and not the ticket's.
    EXPECT_EQ(uid + std::to_string(daemon.gid) + " ", Ask(world.two, fs, "/vorl/two/"));
  });
}

TEST(NamedUsersDeathTest, GetNewGroupsAndGrants) {
  InNewProcess([] {
    World world;
    standin::Cluster& cluster = world.safe;
    // Sets what the location service says of alice from now on. Handles learn of it only by asking
    // again.
    const auto isNow = [&](gid_t group, const std::string& grant) {
      cluster.location().AddUser({"alice", Alice, {group}, grant});
    };
    const auto callsFor = [&] {
      return cluster.rada().Calls(RadaProgramId, rada::ResolveUserProc);
    };
    const hdfsFS first = hdfsConnect("127.0.0.1", cluster.rada().port());
    ASSERT_TRUE(first);
    resolveUserAtServer = true;
    uidCacheTimeoutMillis = 0;  // 0: users' groups are kept for as long as by default
    isNow(1, "a");
    const hdfsFS fs = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "alice");
    cluster.files().MakeFile("/f", "x", {.mode = 0644});
    const TestFile file(fs, "/f", O_RDONLY);
    isNow(2, "b");
    // One millisecond before the groups expire the old ones are still used, and the service has
    // been asked just once.
    world.clock.Advance(DefaultUidCacheMillis - 1);
    EXPECT_EQ("4001 1 a", Ask(cluster, fs));
    EXPECT_EQ(1, callsFor());

    // With the test's clock a wait ends at once, so the first call may go out before the location
    // service has answered.
    const auto askUntil = [&](const std::string& who) {
      // Tries for about a second of real time. The extra Ask at the end gives the caller the
      // latest answer, so a failed test shows what was sent instead.
      for (int i = 0; i < 1000 && Ask(cluster, fs) != who; ++i) usleep(1000);
      return Ask(cluster, fs);
    };
    world.clock.Advance(1);
    EXPECT_EQ("4001 2 b", askUntil("4001 2 b"));
    // However often askUntil had to ask, only one more lookup was made.
    EXPECT_EQ(2, callsFor());

    isNow(3, "c");
    cluster.rada().Inject(RadaProgramId, rada::ResolveUserProc,
                          {.delayMillis = standin::Fault::Long});
    world.clock.Advance(DefaultUidCacheMillis);
    // Drops the sleeps recorded so far, so that the next check sees only those of the following
    // Ask.
    world.clock.TakeSleeps();
    EXPECT_EQ("4001 2 b", Ask(cluster, fs)) << "nobody waits for a silent service";
    // The first request after the expiry waits once, for 3000 ms on the test's clock, and then
    // goes out with the old groups. The next one doesn't wait at all.
    EXPECT_THAT(world.clock.TakeSleeps(), testing::ElementsAre(3000));
    EXPECT_EQ("4001 2 b", Ask(cluster, fs));
    EXPECT_THAT(world.clock.TakeSleeps(), testing::IsEmpty());
    // The third lookup must have reached the service before the delays are ended.
    for (int i = 0; i < 10'000 && callsFor() < 3; ++i) usleep(1000);
    cluster.rada().EndDelays();
    EXPECT_EQ("4001 3 c", askUntil("4001 3 c"));

    cluster.rada().Inject(RadaProgramId, rada::ResolveUserProc, {.status = ENOENT});
    isNow(4, "d");
    world.clock.Advance(DefaultUidCacheMillis);
    const int before = callsFor();
    // Asks until the lookup that will fail has gone out. Until then, and in spite of the expiry,
    // requests carry the last known groups.
    for (int i = 0; i < 1000 && callsFor() == before; ++i) {
      EXPECT_EQ("4001 3 c", Ask(cluster, fs));
      usleep(1000);
    }
    // Real time, for the failure to arrive before the clock moves. After a failed lookup 30
    // seconds on the test's clock are enough for another try.
    usleep(20'000);
    world.clock.Advance(30'000);
    EXPECT_EQ("4001 4 d", askUntil("4001 4 d"));

    EXPECT_EQ("x", file.Read(1));
    std::string grant;
    for (int i = 0; i < 3; ++i) {
      for (const standin::Request& call : cluster.server(i).Log()) {
        ReadFileRequest request;
        if (call.procedure != FileReadMCProc) continue;
        // The loop keeps the grant of the last read that it finds.
        request.ParseFromString(call.message);
        grant = request.creds().encryptedimpersonationmsg();
      }
    }
    EXPECT_EQ("d", grant) << "also where he has opened the file before";
  });
}

}  // namespace
}  // namespace vorl::fs
