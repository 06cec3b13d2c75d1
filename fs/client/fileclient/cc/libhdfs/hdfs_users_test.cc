// Which user the requests are made for when a program connects as one user or another.

#include <gmock/gmock.h>
#include <unistd.h>

#include <set>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_paths_testing.h"
#include "fs/common/host/user_database.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;

// Adds to `users` the uid of each logged request that has this procedure and parses as Request.
// The set isn't emptied first, so a second call for the same set shows whether any new uid has
// turned up since.
template <class Request>
void AddUsers(standin::Cluster& cluster, int procedure, std::set<uid_t>* users) {
  for (int i = 0; i < 3; ++i) {
    for (const standin::Request& call : cluster.server(i).Log()) {
      Request request;
      // The procedure is compared as well, because bytes of one protobuf message can often be
      // parsed as another type.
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
    // With mode 0600 only "daemon" may read this file. When the loop below reads it through the
    // handle of "bin", that can succeed only with the rights of the user who opened it.
    cluster.files().MakeFile("/d/f", bytes, {.mode = 0600, .uid = reader.uid});
    const hdfsFS asReader = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "daemon");
    const hdfsFS asWriter = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "bin");
    {
      const TestFile in(asReader, "/d/f", O_RDWR | O_APPEND), out(asWriter, "/d/copy", O_WRONLY);
      ASSERT_TRUE(in.stream().raEnabled());
      hdfsSeek(asWriter, in, 0);
      // The stream's cache is filled with the rights of the user who opened it, whichever user
      // reads.
      for (char buf[50000]; const tSize got = hdfsRead(asWriter, in, buf, sizeof buf);) {
        ASSERT_EQ(hdfsWrite(asWriter, out, buf, got), got);
      }
      ASSERT_EQ(hdfsDisconnect(asWriter), 0);  // its files may still be closed
    }
    // The calls above must leave no identity bound to this thread, or later calls could run for
    // the wrong user.
    EXPECT_EQ(ThreadIdentity::Peek(), nullptr);
    // Compared with == inside EXPECT_TRUE, so that a failure doesn't print two texts of 2 MiB.
    EXPECT_TRUE(cluster.files().Read("/d/copy") == bytes);
    EXPECT_EQ(cluster.files().Stat("/d/copy").uid(), writer.uid);
    std::set<uid_t> readers, writers;
    AddUsers<ReadFileRequest>(cluster, FileReadMCProc, &readers);
    AddUsers<WriteFileRequest>(cluster, FileWriteMCProc, &writers);
    // ElementsAre with one element also fails if a single request carried some other uid.
    EXPECT_THAT(readers, ElementsAre(reader.uid));
    EXPECT_THAT(writers, ElementsAre(writer.uid));

    // A stream without a cache reads with its opener's rights, too.
    const hdfsFS mount = hdfsConnect("127.0.0.1", cluster.rada().port());
    const StreamOptions direct = {.mounted = true, .direct = true};
    std::unique_ptr<InodePlus> uncached;
    {
      // The identity is bound only while the file is opened. The read below comes after this scope
      // has ended, so the uid in its request must come from the stream.
      const ThreadIdentity opener(asReader->user);
      uncached = open(mount->clnt, "/d/f", nullptr, &direct);
    }
    char byte;
    EXPECT_EQ(uncached->readll(&byte, 0, 1), 1);
    AddUsers<ReadFileRequest>(cluster, FileReadMCProc, &readers);
    EXPECT_THAT(readers, ElementsAre(reader.uid));

    // The user who is bound to the thread only counts for calls on the handle of a mount.
    const hdfsFS own = hdfsConnect("127.0.0.1", cluster.rada().port());
    ClusterClient::SetThreadLocalUserInfo(writer.uid, nullptr, 0, -1, nullptr, 0, 0);
    hdfsCreateDirectory(own, "/d/process");
    // Only the handle's type changes between the two calls. The first directory belongs to the
    // process's user, the second to the user bound to the thread.
    SetFSHandleType(own, FUSE);
    hdfsCreateDirectory(own, "/d/thread");
    EXPECT_EQ(cluster.files().Stat("/d/process").uid(), getuid());
    EXPECT_EQ(cluster.files().Stat("/d/thread").uid(), writer.uid);

    hdfsCreateDirectory(hdfsConnectAsUser("default", 0, "bin"), "/plain");
    EXPECT_EQ(world.one.files().Stat("/plain").uid(), getuid()) << "impersonation is off";
  });
}

TEST_F(Paths, AClientIsMadeForTheProcessWhoeverConnects) {
  // Requests for this user would fail, for his groups aren't known.
  auto stranger = std::make_shared<currentUserInfo>();
  // Only the uid is filled in. If connecting or disconnecting made a request for the bound user,
  // it would go out without groups.
  stranger->userID = 4242;
  const ThreadIdentity guard(stranger);
  EXPECT_EQ(hdfsDisconnect(hdfsConnectNewInstance("default", 0)), 0);
}

TEST_F(Paths, AHandleKeepsAllThatTheClusterSaysOfItsUser) {
  standin::Cluster& cluster = world_.safe;
  cluster.location().AddUser({"remote", 77, {5, 6}, "sealed"});
  // The setting is global, so it is on just for this connection and off again before the second
  // one below.
  resolveUserAtServer = true;
  const hdfsFS fs = hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), "remote");
  resolveUserAtServer = false;
  ASSERT_TRUE(fs && fs->user);
  // Compares the whole record, so the uid, both groups and the grant must all have come through.
  EXPECT_EQ(*fs->user->named->Get(fs->clnt),
            (currentUserInfo{
                .userID = 77, .groupIDList = {5, 6}, .encryptedImpersonationMsg = "sealed"}));
  hdfsDisconnect(fs);

  const hdfsFS own =
      hdfsConnectAsUser("127.0.0.1", cluster.rada().port(), GetUserName(getuid()).c_str());
  ASSERT_TRUE(own && own->user);
  EXPECT_EQ(own->user->named->Get(own->clnt)->userID, getuid()) << "in other clusters, too";
  hdfsDisconnect(own);
}

}  // namespace
}  // namespace vorl::fs
