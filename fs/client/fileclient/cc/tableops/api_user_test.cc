#include "fs/client/fileclient/cc/tableops/api_user.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/tableops/c_user_info.h"
#include "fs/client/fileclient/cc/tableops/id_names.h"
#include "fs/common/host/user_database.h"

namespace vorl::fs {
namespace {

constexpr uid_t ServedLast = 4000;

VorlCUserInfo User(uid_t uid, bool impersonated, gid_t gid = 7, const std::string& message = "m") {
  VorlCUserInfo user("somebody", impersonated);
  user.setUserID(uid);
  user.setGroupIDList(&gid, 1);
  user.setEncryptedImpersonationMsg(reinterpret_cast<const uint8_t*>(message.data()),
                                    message.size());
  return user;
}

// What a request would carry: "uid gid message", or "process".
std::string Bound() {
  const currentUserInfo* user = ThreadIdentity::Peek();
  if (!user) return "process";
  return std::to_string(user->userID) + " " + std::to_string(user->groupIDList.at(0)) + " " +
         user->encryptedImpersonationMsg;
}

std::string Bind(ClusterClient* client, std::optional<VorlCUserInfo> user) {
  const ThreadIdentity before(TestUser(ServedLast));
  const int err = apiCommonSetThreadUser(client, user ? &*user : nullptr);
  return (err ? std::to_string(err) + ", still " : "") + Bound();
}

using ApiUser = ClientTest;

TEST_F(ApiUser, WithoutImpersonationAllAreTheProcess) {
  EXPECT_EQ("process", Bind(client_.get(), std::nullopt));
  EXPECT_EQ("process", Bind(client_.get(), User(5000, false)));
  EXPECT_EQ(std::to_string(getuid()) + " 7 m", Bind(client_.get(), User(getuid(), true)));
  EXPECT_FALSE(client_->warnedOfImpersonation_);
  EXPECT_EQ("process", Bind(client_.get(), User(5000, true)));
  EXPECT_TRUE(client_->warnedOfImpersonation_);
}

TEST_F(ApiUser, AProxyActsForOthersAsLongAsItHasTheRight) {
  if (getuid() != 0) GTEST_SKIP() << "only root can grant the right";
  const std::string dir = cluster_.installRoot().path() + "/conf/proxy";
  const auto grant = [&] {
    cluster_.installRoot().Write("conf/proxy/root", "");
    chmod(dir.c_str(), 0755);
    setenv("VORL_IMPERSONATION_ENABLED", "1", 1);
  };
  EXPECT_EQ("process", Bind(client_.get(), User(5000, true)));
  grant();
  const auto proxy = Connect();
  EXPECT_EQ("5000 7 m", Bind(client_.get(), User(5000, true))) << "a client from before";
  EXPECT_EQ("process", Bind(proxy.get(), std::nullopt));
  EXPECT_EQ("process", Bind(proxy.get(), User(5000, false)));
  EXPECT_EQ("5000 7 m", Bind(proxy.get(), User(5000, true)));

  const std::pair<const char*, std::function<void()>> losses[] = {
      {"the file has gone", [&] { std::filesystem::remove_all(dir); }},
      {"it isn't asked for", [] { unsetenv("VORL_IMPERSONATION_ENABLED"); }},
  };
  for (const auto& [what, lose] : losses) {
    SCOPED_TRACE(what);
    lose();
    clock().Advance(301'000);
    const auto later = Connect();
    for (ClusterClient* client : {proxy.get(), proxy.get(), client_.get(), later.get()}) {
      EXPECT_EQ("-13, still 4000 4000 ", Bind(client, User(5000, true)));
      EXPECT_EQ("0 7 m", Bind(client, User(0, true))) << "its own user needs no right";
      EXPECT_EQ("process", Bind(client, std::nullopt));
    }
    grant();
    clock().Advance(301'000);
    EXPECT_EQ("5000 7 m", Bind(proxy.get(), User(5000, true)));
    EXPECT_EQ("5000 7 m", Bind(later.get(), User(5000, true)));
  }
  unsetenv("VORL_IMPERSONATION_ENABLED");
}

TEST(SecureApiUser, BindsAnewOnlyWhatDiffers) {
  ClientRig rig({.name = "secure", .secure = true});
  const ThreadIdentity guard(nullptr);
  const auto bind = [&](VorlCUserInfo user) {
    EXPECT_EQ(0, apiCommonSetThreadUser(rig.client_.get(), &user));
    return Bound();
  };
  EXPECT_EQ("5000 7 m", bind(User(5000, true)));
  const auto first = ThreadIdentity::Current();
  bind(User(5000, true));
  EXPECT_EQ(first, ThreadIdentity::Current());
  EXPECT_EQ("5000 8 m", bind(User(5000, true, 8)));
  EXPECT_EQ("5000 8 n", bind(User(5000, true, 8, "n")));
  EXPECT_EQ("5001 8 n", bind(User(5001, true, 8, "n")));
}

TEST_F(ApiUser, FillsInWhoSomebodyIs) {
  HostUser nobody;
  ASSERT_EQ(0, FindUser("nobody", &nobody));
  const struct {
    const char* name;
    bool impersonated;
    int err;
    uid_t uid;
  } cases[] = {
      {"nobody", true, 0, nobody.uid},
      {"nobody", false, 0, getuid()},
      {"no such user", true, EINVAL, uid_t(-1)},
      {nullptr, false, -1, uid_t(-1)},
  };
  for (const auto& c : cases) {
    VorlCUserInfo user(c.name, c.impersonated);
    EXPECT_EQ(c.err, apiCommonGetUserInfo(client_.get(), &user));
    EXPECT_EQ(c.uid, user.getUserID());
    EXPECT_EQ(c.err == 0, user.getNumGroupIDs() > 0);
  }
}

TEST(IdNames, KeepsANameFor29Seconds) {
  static std::string hostSays;
  IdNames names(IdNames::Users, [](uint32_t) { return hostSays; });
  EXPECT_EQ("", *names.Get(1));
  hostSays = "old";
  EXPECT_EQ("old", *names.Get(1)) << "an empty one isn't kept";
  hostSays = "new";
  ClientRig::clock().Advance(29'000);
  EXPECT_EQ("old", *names.Get(1));
  EXPECT_EQ("new", *names.Get(2));
  ClientRig::clock().Advance(1000);
  EXPECT_EQ("new", *names.Get(1));

  EXPECT_EQ("root", *apiCommonGetUserName(0));
  EXPECT_EQ("3999999999", *apiCommonGetGroupName(static_cast<int>(3999999999)));
}

}  // namespace
}  // namespace vorl::fs
