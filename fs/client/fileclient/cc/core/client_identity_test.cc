#include "fs/client/fileclient/cc/core/client_identity.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <thread>

#include "fs/client/fileclient/cc/core/client.h"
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

    // Others aren't concerned.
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

// The thread's objects have gone by then.
TEST(ThreadIdentityDeathTest, IsThereForExitHandlers) {
  const auto act = [] {
    if (ThreadIdentity::Current()) _exit(1);
    const auto user = std::make_shared<const currentUserInfo>();
    const ThreadIdentity identity(user);
    if (ThreadIdentity::Current() != user) _exit(2);
  };
  const auto leave = [&] {
    const ThreadIdentity identity(std::make_shared<const currentUserInfo>());
    atexit(act);
    exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace vorl::fs
