// Handles for a named user whose paths lead into other clusters. Each cluster has its own number
// for the user, and its own say on whether the process may act for others.

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_paths_testing.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using standin::Cluster;

// The location services tell who users are. The clusters "one" and "two" are plain, and "safe" is
// secure. Each has a link "/to/NAME" into each of the others.
struct Clusters {
  Clusters() {
    for (Cluster* from : all) {
      from->files().MakeDir("/d", {.mode = 0777});
      for (const char* name : {"one", "two", "safe"}) {
        from->files().MakeSymlink(std::string("/to/") + name, std::string("/vorl/") + name);
      }
    }
    first = hdfsConnect("default", 0);
    resolveUserAtServer = true;
    Know("alice", 5000);
    Know("bob", 6000);
  }

  // In each cluster the user gets another number: `uid` + 1 and so on.
  void Know(const std::string& name, uint32_t uid) {
    for (Cluster* cluster : all) cluster->location().AddUser({name, ++uid, {uid}, "grant"});
  }
  hdfsFS Connect(Cluster& cluster, const char* user) {
    return hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), user);
  }

  World world;
  Cluster* const all[3] = {&world.one, &world.two, &world.safe};
  hdfsFS first;
};

// Answers the users in all such requests to the file servers.
template <class Request>
std::set<uint32_t> UsersOf(Cluster& cluster, int procedure) {
  std::set<uint32_t> users;
  for (int i = 0; i < 3; ++i) {
    for (const standin::Request& call : cluster.server(i).Log()) {
      Request request;
      if (call.program != FileServerProgramId || call.procedure != procedure) continue;
      request.ParseFromString(call.message);
      users.insert(request.creds().uid());
    }
  }
  return users;
}

// Looks for a new name behind the link to `cluster`. Answers the user in the last request, or
// "errno N" if that cluster got none.
std::string Ask(hdfsFS fs, Cluster& cluster, const std::string& link) {
  static int asked = 0;
  const std::string name = "name" + std::to_string(++asked);
  hdfsExists(fs, (link + "/" + name).c_str());
  std::string who = "errno " + std::to_string(errno);
  for (int i = 0; i < 3; ++i) {
    for (const standin::Request& call : cluster.server(i).Log()) {
      PathWalkPlusRequest request;
      if (call.program != FileServerProgramId || call.procedure != PathWalkPlusProc) continue;
      request.ParseFromString(call.message);
      if (*request.pathcomponents().rbegin() == name) who = std::to_string(request.creds().uid());
    }
  }
  return who;
}

TEST(UsersBehindLinksDeathTest, AreWhomEachClusterKnowsByTheirName) {
  if (getuid() != 0) GTEST_SKIP() << "only root can grant the right";
  InNewProcess([] {
    Clusters clusters;
    World& world = clusters.world;
    const std::string rights = world.safe.installRoot().path() + "/conf/proxy";
    const hdfsFS ofOne = clusters.Connect(world.one, "alice"),
                 ofSafe = clusters.Connect(world.safe, "alice");
    ASSERT_TRUE(ofOne && ofSafe);
    const auto expect = [&](const char* when, const std::vector<std::string>& plain,
                            const std::vector<std::string>& secure) {
      SCOPED_TRACE(when);
      for (const auto& [fs, expected] : {std::pair(ofOne, plain), {ofSafe, secure}}) {
        for (int i = 0; i < 3; ++i) {
          static const char* const Links[] = {"/to/one", "/to/two", "/to/safe"};
          EXPECT_EQ(Ask(fs, *clusters.all[i], Links[i]), expected[i])
              << Links[i] << (fs == ofOne ? " from a plain cluster" : " from a secure cluster");
        }
      }
    };
    const std::vector<std::string> herself = {"5001", "5002", "5003"};
    expect("never had the right", {"0", "0", "5003"}, herself);
    TestFile ofProcess(ofOne, "/to/two/d/process", O_WRONLY), own(ofOne, "/to/safe/d/own", O_RDWR),
        far(ofSafe, "/to/two/d/far", O_RDWR);
    for (const TestFile* file : {&ofProcess, &own, &far}) EXPECT_EQ(file->Write("1"), 1);

    world.safe.installRoot().Write("conf/proxy/root", "");
    chmod(rights.c_str(), 0755);
    setenv("VORL_IMPERSONATION_ENABLED", "1", 1);
    hdfsConnectNewInstance("default", 0);  // looks for the right
    expect("has the right", herself, herself);
    EXPECT_EQ(hdfsFlush(ofOne, ofProcess), 0);
    EXPECT_EQ(world.two.files().Stat("/d/process").uid(), 0u);

    std::filesystem::remove_all(rights);
    world.clock.Advance(301'000);
    expect("has lost the right", {"errno 13", "errno 13", "errno 13"},
           {"errno 13", "errno 13", "5003"});
    EXPECT_EQ(far.Write("2"), -1);
    EXPECT_EQ(errno, EACCES);
    EXPECT_EQ(far.ReadAt(0, 1), "errno 13");
    EXPECT_EQ(hdfsFlush(ofSafe, far), 0);
    EXPECT_EQ(far.Close(), 0);
    EXPECT_EQ(world.two.files().Read("/d/far"), "1");
    EXPECT_EQ(world.two.files().Stat("/d/far").uid(), 5002u);
    EXPECT_EQ(own.Write("2"), 1) << "the file lies in a secure cluster";
    EXPECT_EQ(own.ReadAt(0, 2), "12");
    EXPECT_EQ(own.Close(), 0);
    EXPECT_EQ(world.safe.files().Stat("/d/own").uid(), 5003u);
  });
}

TEST(UsersBehindLinksDeathTest, GetNoRightsBeforeTheyAreKnown) {
  InNewProcess([] {
    Clusters clusters;
    World& world = clusters.world;
    const auto lookUps = [&] {
      return world.safe.rada().Calls(RadaProgramId, rada::ResolveUserProc);
    };
    world.safe.files().MakeFile("/private", "text", {.mode = 0600});
    const hdfsFS carol = clusters.Connect(world.one, "carol");
    ASSERT_TRUE(carol) << "plain clusters don't mind";
    EXPECT_EQ(Ask(carol, world.one, "/d"), std::to_string(getuid()));
    EXPECT_EQ(Ask(carol, world.safe, "/to/safe"), "errno 13");
    EXPECT_EQ(Code(hdfsOpenFile(carol, "/to/safe/private", O_RDONLY, 0, 0, 0)), EACCES);
    EXPECT_EQ(clusters.Connect(world.safe, "carol"), nullptr);
    clusters.Know("carol", 7000);
    const int before = lookUps();
    for (int i = 0; i < 5; ++i) EXPECT_EQ(Ask(carol, world.safe, "/to/safe"), "7003");
    EXPECT_EQ(lookUps(), before + 1) << "not for each call";
    EXPECT_EQ(Code(hdfsOpenFile(carol, "/to/safe/private", O_RDONLY, 0, 0, 0)), EACCES);

    const hdfsFS alice = clusters.Connect(world.one, "alice");
    world.safe.rada().Inject(RadaProgramId, rada::ResolveUserProc, {.status = ENOENT});
    EXPECT_EQ(Ask(alice, world.safe, "/to/safe"), "errno 13");
    EXPECT_EQ(Ask(alice, world.safe, "/to/safe"), "5003") << "it was only for a moment";

    // Bob isn't looked up only to flush and close alice's file, for the location service may hang.
    const hdfsFS bob = clusters.Connect(world.one, "bob");
    const int known = lookUps();
    const hdfsFile file = hdfsOpenFile(alice, "/to/safe/d/alices", O_WRONLY, 0, 0, 0);
    EXPECT_EQ(hdfsWrite(alice, file, "1", 1), 1);
    EXPECT_EQ(hdfsFlush(bob, file), 0);
    EXPECT_EQ(hdfsWrite(alice, file, "2", 1), 1);
    EXPECT_EQ(hdfsCloseFile(bob, file), 0);
    EXPECT_EQ(lookUps(), known);
    EXPECT_EQ(world.safe.files().Read("/d/alices"), "12");
  });
}

TEST(UsersBehindLinksDeathTest, KeepTheirRightsInAllThatGoesOnForThem) {
  InNewProcess([] {
    Clusters clusters;
    World& world = clusters.world;
    Cluster& safe = world.safe;
    const std::string bytes = RandomText(2 << 20);
    safe.files().MakeFile("/d/alices", bytes, {.mode = 0600, .uid = 5003});
    safe.files().MakeFile("/d/bobs", bytes, {.mode = 0600, .uid = 6003});
    const hdfsFS alice = clusters.Connect(world.one, "alice"),
                 bob = clusters.Connect(world.one, "bob");
    const std::string dir = "/to/safe/d/";
    std::vector<std::thread> threads;
    for (const auto& [fs, name, uid] : {std::tuple(alice, "alices", 5003u), {bob, "bobs", 6003u}}) {
      threads.emplace_back([&, fs = fs, name = std::string(name), uid = uid] {
        const TestFile in(fs, dir + name, O_RDWR | O_APPEND), out(fs, dir + name + "2", O_WRONLY);
        ASSERT_TRUE(in && out);
        ASSERT_TRUE(in.stream().raEnabled());
        hdfsSeek(fs, in, 0);
        for (char buf[50000]; const tSize got = hdfsRead(fs, in, buf, sizeof buf);) {
          ASSERT_EQ(hdfsWrite(fs, out, buf, got), got);
        }
        ASSERT_EQ(hdfsFlush(fs, out), 0);
        EXPECT_EQ(safe.files().Stat("/d/" + name + "2").uid(), uid);
      });
    }
    for (std::thread& thread : threads) thread.join();
    for (const char* name : {"alices", "bobs"}) {
      EXPECT_TRUE(safe.files().Read(std::string("/d/") + name + "2") == bytes);
    }
    using testing::ElementsAre;
    EXPECT_THAT(UsersOf<ReadFileRequest>(safe, FileReadMCProc), ElementsAre(5003, 6003));
    EXPECT_THAT(UsersOf<WriteFileRequest>(safe, FileWriteMCProc), ElementsAre(5003, 6003));

    // The path cache knows alice's file by now, but not for bob.
    safe.files().MakeDir("/closed", {.mode = 0700, .uid = 5003});
    safe.files().MakeFile("/closed/f", "x", {.mode = 0666});
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Code(hdfsExists(alice, "/to/safe/closed/f")), 0);
      EXPECT_EQ(Code(hdfsExists(bob, "/to/safe/closed/f")), EACCES);
    }

    // Neither a disconnect nor another handle of the same user ends what is under way.
    const hdfsFS again = clusters.Connect(world.one, "alice");
    TestFile late(alice, dir + "late", O_RDWR);
    EXPECT_EQ(late.Write("late"), 4);
    EXPECT_EQ(hdfsDisconnect(alice), 0);
    char text[4];
    EXPECT_EQ(hdfsPread(again, late, 0, text, 4), 4);
    EXPECT_EQ(late.Close(), 0);
    EXPECT_EQ(safe.files().Read("/d/late"), "late");
    EXPECT_EQ(safe.files().Stat("/d/late").uid(), 5003u);
  });
}

TEST(UsersBehindLinksDeathTest, ShareTheProcesssBuffersOnAPlainCluster) {
  InNewProcess([] {
    Clusters clusters;
    Cluster& two = clusters.world.two;
    const TestFile file(clusters.first, "/to/two/d/f", O_WRONLY);
    for (const char* user : {"alice", "bob", "nobody knows", "alice"}) {
      const hdfsFS fs = clusters.Connect(clusters.world.one, user);
      EXPECT_EQ(hdfsWrite(fs, file, "x", 1), 1);
    }
    EXPECT_EQ(hdfsFlush(clusters.first, file), 0);
    EXPECT_EQ(two.files().Read("/d/f"), "xxxx");
    int writes = 0;
    for (int i = 0; i < 3; ++i) writes += two.server(i).Calls(FileServerProgramId, FileWriteMCProc);
    EXPECT_EQ(writes, 1);
  });
}

// A user whose number is the process's own in the first cluster isn't the process in the next one.
TEST(UsersBehindLinksDeathTest, ArentTheProcessBecauseOfANumber) {
  InNewProcess([] {
    Clusters clusters;
    World& world = clusters.world;
    world.one.location().AddUser({"dave", getuid(), {getuid()}});
    world.safe.location().AddUser({"dave", 8003, {8003}});
    EXPECT_EQ(Ask(clusters.Connect(world.one, "dave"), world.safe, "/to/safe"), "8003");
    // The thread's own user doesn't count for the calls on a handle.
    ClusterClient::SetThreadLocalUserInfo(4711, nullptr, 0, 4711, nullptr, 0, 0);
    EXPECT_EQ(Ask(clusters.Connect(world.one, "dave"), world.safe, "/to/safe"), "8003");
    EXPECT_EQ(Ask(clusters.first, world.safe, "/to/safe"), std::to_string(getuid()));

    // A mount's users are known by their numbers, which are the same everywhere.
    SetFSHandleType(clusters.first, FUSE);
    EXPECT_EQ(Ask(clusters.first, world.safe, "/to/safe"), "4711");
  });
}

}  // namespace
}  // namespace vorl::fs
