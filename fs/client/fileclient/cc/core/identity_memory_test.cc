// While a process is short of memory, its requests must not be made for a wrong user.

#include <dlfcn.h>
#include <pthread.h>

#include <thread>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/scarce_memory_testing.h"
#include "fs/common/security/cluster_options.h"

static thread_local constinit bool keepsValues = true;

// Replaces the system's function, so that it can fail.
#pragma GCC visibility push(default)
extern "C" int pthread_setspecific(pthread_key_t key, const void* value) noexcept {
  static const auto real =
      reinterpret_cast<int (*)(pthread_key_t, const void*)>(dlsym(RTLD_NEXT, __func__));
  return keepsValues ? real(key, value) : ENOMEM;
}
#pragma GCC visibility pop

namespace vorl::fs {
namespace {

constexpr uid_t Ann = 1001, Bob = 1002;

void Bind(uid_t uid) {
  ClusterClient::SetThreadLocalUserInfo(uid, &uid, 1, currentUserInfo::NoGid, "a grant for him", 15,
                                        0);
}

// Answers the user ID of the thread's requests, or -1 if none would be sent.
int64_t UidOfRequests(const ClusterClient& client) {
  CredentialsMsg creds;
  return client.AddCredentials(&creds) ? -1 : int64_t{creds.uid()};
}

TEST(IdentityMemory, AnObjectBindsWithoutAny) {
  const auto ann = std::make_shared<const currentUserInfo>();
  std::thread([&] {
    allocationsLeft = 0;
    keepsValues = false;
    bool isAnn, isProcess, isAnnAgain;
    {
      const ThreadIdentity outer(ann);
      isAnn = ThreadIdentity::Current() == ann;
      {
        const ThreadIdentity inner(nullptr);
        isProcess = !ThreadIdentity::Peek();
      }
      isAnnAgain = ThreadIdentity::Peek() == ann.get();
    }
    const bool isFree = !ThreadIdentity::Peek();
    allocationsLeft = INT64_MAX;
    keepsValues = true;
    EXPECT_TRUE(isAnn && isProcess && isAnnAgain && isFree);
  }).join();
}

TEST(IdentityMemory, WhoCantBeBoundMakesNoRequestAsAnother) {
  SetClusterConfParsingDone();
  const ClusterClient client("anywhere");
  const struct {
    const char* what;
    bool isAnnBound;
    bool inObject;  // within a ThreadIdentity
  } cases[] = {
      {"a fresh thread", false, false},
      {"a thread that has served Ann", true, false},
      {"work for the process", false, true},
      {"work for Ann", true, true},
  };
  for (const auto& c : cases) {
    const auto serveBob = [&](int64_t affordable, bool keeps) {
      std::optional<ThreadIdentity> object;
      if (c.inObject) object.emplace(nullptr);
      if (c.isAnnBound) Bind(Ann);
      allocationsLeft = affordable;
      keepsValues = keeps;
      const int err = CodeOf([] { return Bind(Bob), 0; });
      allocationsLeft = INT64_MAX;
      keepsValues = true;
      EXPECT_EQ(UidOfRequests(client), err ? int64_t{-1} : Bob) << c.what << ", " << affordable;
      if (err) {
        EXPECT_EQ(err, ENOMEM);
        Bind(Ann);
        EXPECT_EQ(UidOfRequests(client), Ann) << "there is memory again";
      }
      client.SetThreadLocalDefaultUserInfo();
      EXPECT_EQ(UidOfRequests(client), getuid());
      return err;
    };
    int err = ENOMEM;
    int64_t affordable = 0;
    for (; err && affordable < 20; ++affordable) {
      std::thread([&] { err = serveBob(affordable, true); }).join();
    }
    EXPECT_EQ(err, 0) << c.what;
    EXPECT_GT(affordable, 1) << "nothing was refused";
    std::thread([&] { serveBob(INT64_MAX, false); }).join();
  }
}

TEST(IdentityMemory, ANamedUserWhoCantBeLookedUpMakesNoRequest) {
  SetClusterConfParsingDone();
  int err = ENOMEM;
  for (int64_t affordable = 0; err; ++affordable) {
    ASSERT_LT(affordable, 50);
    ClusterClient client("anywhere");
    currentUserInfo ann;
    ann.userID = currentUserInfo::Nobody;
    ann.name = "ann";
    ann.onPlainClusters = true;
    ann.named = std::make_shared<UserOfClusters<const currentUserInfo>>([](ClusterClient*) {
      return std::make_shared<const currentUserInfo>(currentUserInfo{Ann, {Ann}, 0, 0, ""});
    });
    const ThreadIdentity identity(std::make_shared<const currentUserInfo>(ann));
    allocationsLeft = affordable;
    err = CodeOf([&] { return client.AdmitThreadsUser(); });
    allocationsLeft = INT64_MAX;
    EXPECT_EQ(UidOfRequests(client), err ? int64_t{-1} : Ann) << affordable;
    EXPECT_TRUE(err == 0 || err == ENOMEM);
    EXPECT_EQ(client.AdmitThreadsUser(), 0);
    EXPECT_EQ(UidOfRequests(client), Ann) << "there is memory again";
  }
}

}  // namespace
}  // namespace vorl::fs
