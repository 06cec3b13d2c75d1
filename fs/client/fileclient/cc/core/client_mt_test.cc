#include "fs/client/fileclient/cc/core/client.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/client_thread.h"
#include "fs/client/fileclient/cc/core/impersonation.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/uidcache.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {
namespace {

constexpr uid_t Stranger = 54321;  // a user that the host doesn't know
constexpr gid_t NoGid = currentUserInfo::NoGid;

// The credentials of a request as "uid gids... / owner:group", or the error.
std::string Creds(const ClusterClient& client, const char* username = nullptr) {
  CredentialsMsg creds;
  SetattrMsg sattr;
  if (const int err = client.AddCredentials(&creds, username, &sattr)) {
    return "error " + std::to_string(err);
  }
  std::string text = std::to_string(creds.uid());
  for (const gid_t gid : creds.gids()) text += " " + std::to_string(gid);
  text += " / " + std::to_string(sattr.uid()) + ":" + std::to_string(sattr.gid());
  if (creds.has_encryptedimpersonationmsg()) text += " " + creds.encryptedimpersonationmsg();
  return text;
}

std::string CredsOfHostUser(const char* name) {
  HostUser user;
  std::vector<gid_t> gids;
  EXPECT_EQ(0, FindUser(name, &user));
  EXPECT_EQ(0, FindGroupsOf(user, &gids));
  std::string text = std::to_string(user.uid);
  for (const gid_t gid : gids) text += " " + std::to_string(gid);
  return text + " / " + std::to_string(user.uid) + ":" + std::to_string(user.gid);
}

TEST_F(ClientTest, KeepsTheCoordinationTextForHalfAnHour) {
  const auto fetches = [this](bool cached) {
    const int before = cluster_.rada().Calls(RadaProgramId, rada::GetZkConnectStringProc);
    EXPECT_EQ(standin::LocationService::ConnectString, client_->FetchZkConnectString(cached));
    return cluster_.rada().Calls(RadaProgramId, rada::GetZkConnectStringProc) > before;
  };
  EXPECT_TRUE(fetches(true));
  clock().Advance(1800'000);
  EXPECT_FALSE(fetches(true));
  clock().Advance(1000);
  EXPECT_TRUE(fetches(true));
  EXPECT_TRUE(fetches(false));

  // If no server answers, the client goes on with the old text.
  for (const int procedure : {rada::GetZkConnectStringProc, rada::ClusterInfoProc}) {
    cluster_.rada().Inject(RadaProgramId, procedure, {.times = 100, .status = EACCES});
  }
  EXPECT_TRUE(fetches(false));
}

TEST_F(ClientTest, CredentialsNameTheThreadsUser) {
  uid_t daemon = 0;
  ASSERT_EQ(0, GetUid("daemon", &daemon));
  const std::string process = Creds(*client_);
  const struct {
    const char* what;
    uid_t uid;
    std::vector<gid_t> gids;
    gid_t egid;
    std::string creds;
  } cases[] = {
      {"his groups as given", Stranger, {7, 8}, NoGid, "54321 7 8 / 54321:7"},
      {"a further group", Stranger, {7, 8}, 9, "54321 7 8 9 / 54321:9"},
      {"which he has anyway", Stranger, {7, 8}, 8, "54321 7 8 / 54321:8"},
      {"only that one", Stranger, {}, 1234, "54321 1234 / 54321:1234"},
      {"no group at all", Stranger, {}, NoGid, "error 22"},
      {"groups that the host knows", daemon, {}, NoGid, CredsOfHostUser("daemon")},
      {"the process's own user", getuid(), {7}, 9, process},
  };
  for (const auto& c : cases) {
    {
      ThreadIdentity guard(nullptr);
      ClusterClient::SetThreadLocalUserInfo(c.uid, c.gids.data(), c.gids.size(), c.egid, nullptr, 0,
                                            0);
      EXPECT_EQ(c.creds, Creds(*client_)) << c.what;
      EXPECT_EQ(c.uid, client_->GetThreadLocalUserId());
    }
    EXPECT_EQ(process, Creds(*client_)) << "after " << c.what;
  }
}

TEST_F(ClientTest, ANameHoldsOverTheThreadsUser) {
  ThreadIdentity guard(TestUser(Stranger));
  EXPECT_EQ(CredsOfHostUser("daemon"), Creds(*client_, "daemon"));
  EXPECT_EQ("error 22", Creds(*client_, "remote"));

  cluster_.location().AddUser({"remote", 77, {5, 6}, "sealed"});
  cluster_.location().AddUser({"groupless", 78, {}});
  resolveUserAtServer = true;
  EXPECT_EQ("77 5 6 / 77:5 sealed", Creds(*client_, "remote"));
  EXPECT_EQ("error 22", Creds(*client_, "groupless"));
  EXPECT_EQ("error 22", Creds(*client_, "daemon"));
  cluster_.location().AddUser({"self", getuid(), {5}, "sealed"});
  EXPECT_THAT(Creds(*client_, "self"), testing::EndsWith(":5 sealed")) << "not as the process";
  resolveUserAtServer = false;
}

TEST(ThreadIdentity, OutlivesTheDestructorsOfItsThread) {
  struct Late {
    ~Late() { EXPECT_EQ(Stranger, ThreadIdentity::Current()->userID); }
  };
  std::thread([] {
    thread_local Late late;
    ClusterClient::SetThreadLocalUserInfo(Stranger, nullptr, 0, 7, nullptr, 0, 0);
  }).join();
}

TEST(UidCache, KeepsGroupsForTheirLifetime) {
  ManualClock& clock = ClientRig::clock();
  UidCache cache;
  const UidCache::Groups first = cache.getGroups(0);
  ASSERT_NE(nullptr, first);
  clock.Advance(uidCacheTimeoutMillis - 1);
  EXPECT_EQ(first, cache.getGroups(0));
  clock.Advance(1);
  const UidCache::Groups second = cache.getGroups(0);
  EXPECT_NE(first, second);

  std::string log;
  const auto looksForStranger = [&] {
    testing::internal::CaptureStderr();
    EXPECT_EQ(nullptr, cache.getGroups(Stranger));
    GT.load()->Flush();
    return !testing::internal::GetCapturedStderr().empty();
  };
  EXPECT_TRUE(looksForStranger());
  EXPECT_FALSE(looksForStranger());
  clock.Advance(5000);
  EXPECT_TRUE(looksForStranger());

  const uint64_t lifetime = uidCacheTimeoutMillis.exchange(0);
  EXPECT_NE(second, cache.getGroups(0));
  uidCacheTimeoutMillis = lifetime;
}

TEST_F(ClientTest, ActsForOthersOnlyWithASoundProxyFile) {
  namespace fs = std::filesystem;
  EXPECT_FALSE(client_->ImpersonationEnabled());
  EXPECT_TRUE(client_->UserValidForOperation(Stranger, "stranger")) << "not asked for";
  if (getuid() != 0) GTEST_SKIP() << "only root can make the directory";

  const std::string dir = cluster_.installRoot().path() + "/conf/proxy", file = dir + "/root";
  const auto linkInPlaceOf = [](const std::string& path) {
    fs::rename(path, path + ".real");
    fs::create_symlink(path + ".real", path);
  };
  const std::pair<const char*, std::function<void()>> faults[] = {
      {"no directory", [&] { fs::remove_all(dir); }},
      {"no file", [&] { fs::remove(file); }},
      {"others may write", [&] { chmod(dir.c_str(), 0775); }},
      {"somebody else's", [&] { EXPECT_EQ(0, chown(dir.c_str(), Stranger, 0)); }},
      {"the file is a link", [&] { linkInPlaceOf(file); }},
      {"the directory is a link", [&] { linkInPlaceOf(dir); }},
  };
  setenv("VORL_IMPERSONATION_ENABLED", "1", 1);
  for (const auto& [what, spoil] : faults) {
    SCOPED_TRACE(what);
    fs::remove_all(dir);
    cluster_.installRoot().Write("conf/proxy/root", "");
    chmod(dir.c_str(), 0755);
    const auto client = Connect();
    EXPECT_TRUE(client->UserValidForOperation(Stranger, "stranger"));
    EXPECT_FALSE(client->UserValidForOperation(Stranger, nullptr));
    EXPECT_FALSE(Impersonation(false, Stranger).enabled()) << "the file is root's alone";

    spoil();
    EXPECT_FALSE(Connect()->ImpersonationEnabled());
    EXPECT_TRUE(client->UserValidForOperation(Stranger, "stranger")) << "too early";
    clock().Advance(301'000);
    EXPECT_FALSE(client->UserValidForOperation(Stranger, "stranger"));
    EXPECT_TRUE(client->UserValidForOperation(0, nullptr));
    EXPECT_TRUE(Impersonation(true, 0).UserValidForOperation(Stranger, nullptr)) << "secure";
  }
  unsetenv("VORL_IMPERSONATION_ENABLED");
}

TEST(ClientThread, IdlesUntilItsTimeOrItsWaking) {
  ManualClock& clock = ClientRig::clock();
  std::atomic<int> rounds{0};
  const auto await = [&](int count) {
    while (rounds < count) std::this_thread::yield();
  };
  ClientThread thread;
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(0, thread.Start([&] {
      while (thread.Pause(1000)) ++rounds;
    }));
  }
  clock.Advance(1000);
  await(1);
  thread.Wake();
  await(2);
  thread.Stop();
  EXPECT_EQ(2, rounds);
}

// This is one test, since a process keeps to the ticket file that it has read first.
TEST(SecureClient, FollowsItsTicket) {
  ClientRig rig({.name = "secure", .secure = true});
  ClusterClient& client = *rig.client_;
  EXPECT_TRUE(client.dataSecurityOn_);
  const ClusterClient plain("plain");
  EXPECT_TRUE(client.ImpersonationEnabled());
  EXPECT_FALSE(plain.ImpersonationEnabled());

  const auto lineFor = [&](gid_t group) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(getuid());
    ticket.mutable_usercreds()->add_gids(group);
    ticket.add_impersonateduids(77);
    return rig.cluster_.TicketFileLine(rig.cluster_.MakeTicket(ticket));
  };
  const auto write = [&](const std::string& text) {
    rig.cluster_.installRoot().Write(standin::Cluster::TicketFile, text);
  };
  const auto passRounds = [&](const std::function<bool()>& until, int most) {
    for (int i = 0; i < most && !until(); ++i) {
      rig.clock().Advance(30'000);
      std::this_thread::sleep_for(std::chrono::milliseconds(i < 20 ? 5 : 100));
    }
  };
  standin::Node& rada = rig.cluster_.rada();
  const auto refreshes = [&] { return rada.Calls(SecureServerProgramId, RefreshTicketProc); };

  const std::string before = Creds(client), line = lineFor(501);
  write(line.substr(0, line.size() / 2));
  passRounds([] { return false; }, 4);
  EXPECT_EQ(before, Creds(client));

  write(line);
  passRounds([&] { return Creds(client) != before; }, 200);
  const std::string self = std::to_string(getuid());
  EXPECT_EQ(self + " 501 / " + self + ":501", Creds(client));
  rig.cluster_.location().AddUser({"remote", 77, {5}, "sealed"});
  EXPECT_EQ("77 5 / 77:5 sealed", Creds(client, "remote")) << "the ticket names whom it may be";

  passRounds([&] { return refreshes() > 0; }, 200);
  passRounds([] { return false; }, 10);
  const int shown = refreshes();
  EXPECT_GE(shown, 1);
  EXPECT_LE(shown, 3) << "once for each version of the file that was seen, the empty one too";

  // The client shows each new ticket to its servers. While a server takes long to answer that, the
  // client must still notice the next ticket, and be able to end.
  rada.Inject(SecureServerProgramId, RefreshTicketProc, {.delayMillis = standin::Fault::Long});
  write(lineFor(600'000));
  passRounds([&] { return refreshes() > shown; }, 200);
  write(lineFor(7'000'000));
  passRounds([&] { return refreshes() > shown + 1; }, 200);
  EXPECT_GT(refreshes(), shown + 1);
  ClusterClient::PutClient(rig.client_.release());
  rada.EndDelays();

  // A client's sessions stay when it ends. If the next client belongs to another user, it must log
  // in again.
  const auto logins = [&] { return rada.Calls(SecureServerProgramId, ChallengeResponseProc); };
  const int loginsBefore = logins();
  EXPECT_TRUE(rig.Connect());
  EXPECT_EQ(loginsBefore, logins());
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(getuid() + 1);
  write(rig.cluster_.TicketFileLine(rig.cluster_.MakeTicket(ticket)));
  EXPECT_TRUE(rig.Connect());
  EXPECT_EQ(loginsBefore + 1, logins());
}

}  // namespace
}  // namespace vorl::fs
