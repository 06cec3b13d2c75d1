#include "fs/client/fileclient/cc/core/client_identity.h"

#include <gmock/gmock.h>
#include <grp.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <thread>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/common/host/user_database.h"
#include "fs/common/security/cluster_options.h"

namespace vorl::fs {
namespace {

using ::testing::ElementsAre;

constexpr uid_t Somebody = 4321;

std::shared_ptr<currentUserInfo> User(uid_t uid, std::vector<gid_t> groups) {
  auto user = std::make_shared<currentUserInfo>();
  user->userID = uid;
  user->groupIDList = std::move(groups);
  return user;
}

TEST(AddCredentials, TellWhomARequestIsMadeFor) {
  SetClusterConfParsingDone();
  ClusterClient client("anywhere");
  CredentialsMsg creds;
  creds.set_isroot(true);
  ASSERT_EQ(0, client.AddCredentials(&creds));
  EXPECT_FALSE(creds.has_isroot());
  EXPECT_EQ(getuid(), creds.uid());
  EXPECT_EQ(getegid(), creds.gids(0));
  EXPECT_FALSE(creds.has_clientip());
  EXPECT_FALSE(creds.has_loginseperateauditpath());
  EXPECT_FALSE(creds.isprivilegedprocess());

  auto user = User(Somebody, {7, 8});
  user->egid = 9;
  user->clientIp = 0x0a000001;
  user->encryptedImpersonationMsg = "sealed";
  {
    ThreadIdentity guard(user);
    ASSERT_EQ(0, client.AddCredentials(&creds));
    EXPECT_EQ(Somebody, creds.uid());
    EXPECT_THAT(creds.gids(), ElementsAre(7, 8, 9));
    EXPECT_EQ(0x0a000001, creds.clientip());
    EXPECT_EQ("sealed", creds.encryptedimpersonationmsg());

    // Other threads aren't bound to this user.
    std::thread([&] { EXPECT_EQ(nullptr, ThreadIdentity::Current()); }).join();
    {
      ThreadIdentity inner(User(Somebody, {}));
      EXPECT_EQ(EINVAL, client.AddCredentials(&creds)) << "nobody knows the user's groups";
    }
    EXPECT_EQ(user, ThreadIdentity::Current());
  }
  ASSERT_EQ(0, client.AddCredentials(&creds));
  EXPECT_EQ(getuid(), creds.uid());
}

TEST(AddCredentials, FollowWhatAFaceHasBound) {
  SetClusterConfParsingDone();
  ClusterClient client("anywhere");
  ThreadIdentity guard(nullptr);
  ClusterClient::SetThreadLocalUserInfo(Somebody, nullptr, 0, 7, "se\0aled", 7, 0x0a000001);
  CredentialsMsg creds;
  isPrivilegedProcess = true;
  ASSERT_EQ(0, client.AddCredentials(&creds));
  isPrivilegedProcess = false;
  EXPECT_TRUE(creds.isprivilegedprocess());
  EXPECT_EQ(0x0a000001, creds.clientip());
  EXPECT_EQ(std::string("se\0aled", 7), creds.encryptedimpersonationmsg());

  client.SetThreadLocalDefaultUserInfo();
  ASSERT_EQ(0, client.AddCredentials(&creds));
  EXPECT_EQ(getuid(), creds.uid());
  EXPECT_FALSE(creds.has_clientip() || creds.has_encryptedimpersonationmsg());

  currentUserInfo process;
  ASSERT_EQ(0, client.AddCredsForUsername(nullptr, &process));
  EXPECT_THAT(creds.gids(), testing::ElementsAreArray(process.groupIDList));
}

TEST(AddCredentials, AskEachClientWhoANamedUserIs) {
  SetClusterConfParsingDone();
  ClusterClient here("here"), there("there");
  std::shared_ptr<const currentUserInfo> answer;
  int asked = 0;
  currentUserInfo ann = *User(currentUserInfo::Nobody, {});
  ann.name = "ann";
  ann.named = std::make_shared<UserOfClusters<const currentUserInfo>>([&](ClusterClient* client) {
    ++asked;
    return client == &here ? answer : nullptr;
  });
  CredentialsMsg creds;
  {
    const ThreadIdentity onSecureClusters(std::make_shared<const currentUserInfo>(ann));
    EXPECT_EQ(0, here.AdmitThreadsUser());
    EXPECT_EQ(0, here.AddCredentials(&creds));
    EXPECT_EQ(getuid(), creds.uid());
    EXPECT_EQ(getuid(), here.GetThreadLocalUserId());
    EXPECT_EQ(0, asked);
  }
  ann.onPlainClusters = true;
  const ThreadIdentity everywhere(std::make_shared<const currentUserInfo>(ann));
  EXPECT_EQ(EACCES, here.AdmitThreadsUser());
  EXPECT_EQ(EACCES, here.AddCredentials(&creds));
  EXPECT_FALSE(creds.has_uid());
  EXPECT_EQ(currentUserInfo::Nobody, here.GetThreadLocalUserId());

  answer = User(Somebody, {7});
  EXPECT_EQ(EACCES, here.AddCredentials(&creds)) << "this never asks, for it may be under a lock";
  EXPECT_EQ(1, asked);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(0, here.AdmitThreadsUser());
    EXPECT_EQ(0, here.AddCredentials(&creds));
    EXPECT_EQ(Somebody, creds.uid());
    EXPECT_THAT(creds.gids(), ElementsAre(7));
    EXPECT_EQ(Somebody, here.GetThreadLocalUserId());
  }
  EXPECT_EQ(2, asked);
  EXPECT_EQ(EACCES, there.AdmitThreadsUser());
  EXPECT_EQ(EACCES, there.AddCredentials(&creds));
}

TEST(ProcessIdentityDeathTest, IsTheRealUserWithTheEffectiveGroupFirst) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody else";
  const auto tellAs = [](gid_t egid) {
    const gid_t groups[] = {5, 7, 9};
    if (setgroups(3, groups) || setregid(3, egid) || setreuid(Somebody, 0)) _exit(1);
    SetClusterConfParsingDone();
    const ClusterClient client("anywhere");
    CredentialsMsg creds;
    SetattrMsg sattr;
    client.AddCredentials(&creds, nullptr, &sattr);
    std::cerr << client.userName() << ": " << creds.uid();
    for (const gid_t gid : creds.gids()) std::cerr << ' ' << gid;
    std::cerr << " / " << sattr.uid() << ':' << sattr.gid();
    _exit(0);
  };
  EXPECT_EXIT(tellAs(7), testing::ExitedWithCode(0), "4321: 4321 7 5 9 / 4321:3");
  EXPECT_EXIT(tellAs(8), testing::ExitedWithCode(0), "4321: 4321 8 5 7 9 / 4321:3");
}

TEST(HostUsers, AreNotRootWhenUnknown) {
  uid_t uid = Somebody;
  gid_t gid = Somebody;
  for (const char* name : {"no such name", "", static_cast<const char*>(nullptr)}) {
    EXPECT_EQ(EINVAL, GetUid(name, &uid));
    EXPECT_EQ(EINVAL, GetGid(name, &gid));
  }
  EXPECT_EQ(Somebody, uid);
  EXPECT_EQ(Somebody, gid);
  EXPECT_EQ(0, GetGid(GetGroupName(0).c_str(), &gid));
  EXPECT_EQ(0, gid);

  SetClusterConfParsingDone();
  const ClusterClient client("anywhere");
  EXPECT_TRUE(client.IsPartOfGroup(0, 0));
  EXPECT_FALSE(client.IsPartOfGroup(0, Somebody));
  EXPECT_FALSE(client.IsPartOfGroup(Somebody, 0));
}

// A program may end within a callback. Its exit handlers then still act for the callback's user,
// and may bind others.
TEST(ThreadIdentityDeathTest, IsThereForExitHandlers) {
  static const auto bound = std::make_shared<const currentUserInfo>();
  const auto act = [] {
    if (ThreadIdentity::Current() != bound) _exit(1);
    const auto user = std::make_shared<const currentUserInfo>();
    const ThreadIdentity identity(user);
    if (ThreadIdentity::Current() != user) _exit(2);
  };
  const auto leave = [&] {
    const ThreadIdentity identity(bound);
    atexit(act);
    exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace vorl::fs
