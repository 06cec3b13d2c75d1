// A stream client's life, and the user that it works for.

#include "fs/client/quibra/cc/quibraclient.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/jni/vorl_jni_ui.h"
#include "fs/client/fileclient/cc/tableops/api_user.h"
#include "fs/client/fileclient/cc/tableops/c_user_info.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/persist.h"
#include "fs/common/host/shortage.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibraclient;

// The Java binding answers -1 for an object that it can't read.
int AsCode(int err) {
  return err < 0 ? EINVAL : err;
}

// Lets the calling thread act for `user`. Until now it acts for the process's user.
int Bind(const StreamUser& user, ClusterClient* cluster) {
  // Credentials without a uid would be taken for root's.
  if (user.creds)
    return user.creds->has_uid() ? AsCode(SetThreadUser(cluster, user.creds)) : EINVAL;
  if (!user.userInfo) return 0;
  JNIEnv* const env = GetJniEnv();
  return env ? AsCode(SetThreadUser(env, cluster, user.userInfo)) : EINVAL;
}

}  // namespace

// Keeps a Java user-info object, for a stream client and for the look-ups of its user. A
// look-up under way may outlive the client.
class JavaUser {
 public:
  JavaUser(JNIEnv* env, jobject userInfo) : object_(env->NewGlobalRef(userInfo)) {}
  ~JavaUser() {
    JNIEnv* const env = object_ ? GetJniEnv() : nullptr;
    if (env) env->DeleteGlobalRef(object_);
  }
  JavaUser(const JavaUser&) = delete;

  // Null if Java had no memory for it.
  jobject object() const { return object_; }

  // Fills the object with the user's ids and grant, as the cluster knows them now.
  int LookUp(ClusterClient* cluster) const {
    JNIEnv* const env = GetJniEnv();
    return env ? AsCode(GetUserInfo(env, cluster, object_)) : EINVAL;
  }
  // Answers who the user is in a cluster, and leaves the object alone. Null if that isn't known.
  std::shared_ptr<ApiCommonUserInfo> FindIn(ClusterClient* cluster) const {
    JNIEnv* const env = GetJniEnv();
    if (!env) return nullptr;
    VorlJniUserInfo user(env, object_);
    if (!user.ok()) return nullptr;
    if (!user.isImpersonatedUser()) return std::make_shared<VorlCUserInfo>(nullptr, false);
    const ThreadIdentity process(nullptr);
    for (const char* name : {user.getUserName(), user.getFullUserName()}) {
      auto found = std::make_shared<VorlCUserInfo>(name, /*impersonated=*/true);
      if (apiCommonGetUserInfo(cluster, found.get()) == 0) return found;
    }
    return nullptr;
  }

 private:
  const jobject object_;
};

UserScope::UserScope(const QuibraClient& client, ClusterClient* cluster)
    : error_(client.BindUser(cluster)) {}

UserScope::UserScope(const StreamUser& user, ClusterClient* cluster)
    : error_(Bind(user, cluster)) {}

QuibraClient::QuibraClient(const QuibraConfig* config, int32_t magic, JNIEnv* env, jobject userInfo,
                           const CredentialsMsg* userCreds)
    : QuibraMagic(magic), config_(config ? *config : QuibraConfig()) {
  config_.DeriveScanInterval();
  SetClientOptions(env, config_);
  ClusterClient* const cluster = usersCluster_ = GetDefaultClusterClient();
  if (userCreds) {
    userCreds_ = std::make_unique<CredentialsMsg>(*userCreds);
    GTRACE(StreamsClient, DEBUG, "QuibraClient: usrCreds uid(%u)", userCreds->uid());
    if (!userCreds->has_uid()) initError_ = EINVAL;
  } else if (env && userInfo) {
    userInfo_ = std::make_shared<const JavaUser>(env, userInfo);
    userElsewhere_ = std::make_unique<UserOfClusters<ApiCommonUserInfo>>(
        [user = userInfo_](ClusterClient* cluster) { return user->FindIn(cluster); });
    initError_ = !userInfo_->object() ? ENOMEM : cluster ? ResolveUser(cluster) : 0;
  }
}

QuibraClient::~QuibraClient() {
  CloseClient();
}

void QuibraClient::FinishLater(const std::function<void()>& rest) {
  constexpr size_t Stack = 1 << 20;
  Persist([&] {
    if (StartDetachedThread(rest, Stack) != 0) {
      StartOnPool({.lane = WriteQueue::Streams, .user = nullptr}, rest);
    }
    return 0;
  });
}

void QuibraClient::CloseClient() {
  NameMap<StreamRef> streams;
  {
    std::lock_guard<std::mutex> hold(openStreamMutex_);
    streams.swap(openStreams_);
    openFids_.clear();
  }
  if (!userInfo_) return;
  // Without this error, a call that comes too late would be sent as the process's user.
  initError_ = EINVAL;
  user_ = nullptr;
  userElsewhere_ = nullptr;
  userInfo_ = nullptr;
}

int QuibraClient::ResolveUser(ClusterClient* cluster) const {
  if (const int err = userInfo_->LookUp(cluster)) return err;
  std::call_once(userFound_, [&] {
    const auto lookUp = [cluster, user = userInfo_] {
      return user->LookUp(cluster) ? nullptr : user;
    };
    user_ = std::make_unique<const NamedUser<const JavaUser>>(cluster->userLookups_.get(),
                                                              userInfo_, lookUp);
    userResolved_ = true;
  });
  return 0;
}

int QuibraClient::BindUser(ClusterClient* cluster) const {
  if (initError_) return initError_;
  ClusterClient* users = usersCluster_;
  if (!users && usersCluster_.compare_exchange_strong(users, cluster)) users = cluster;
  if (!userInfo_) return Bind({.creds = userCreds_.get()}, cluster);
  if (users != cluster) return BindUserElsewhere(cluster);
  // If the client was made while there was no default cluster, its Java object still holds root's
  // uid.
  if (!userResolved_) {
    if (const int err = ResolveUser(cluster)) return err;
  }
  return Bind({.userInfo = user_->Get()->object()}, cluster);
}

int QuibraClient::BindUserElsewhere(ClusterClient* cluster) const {
  if (!cluster->MayNameOthers()) return 0;  // the thread acts for the process's user already
  const std::shared_ptr<ApiCommonUserInfo> user = userElsewhere_->Get(cluster);
  return user ? AsCode(-apiCommonSetThreadUser(cluster, user.get())) : EACCES;
}

std::string QuibraClient::ClientId() const {
  if (!config_.clientId_.empty()) return config_.clientId_;
  {
    const std::lock_guard<std::mutex> hold(loginNameMutex_);
    if (!loginName_.empty()) return loginName_;
  }
  ClusterClient* const cluster = usersCluster_;
  if (!cluster) return "";
  const UserScope scope(*this, cluster);
  CredentialsMsg creds;
  if (const int err = scope.error() ? scope.error() : cluster->AddCredentials(&creds)) {
    GTRACE(StreamsClient, ERROR, "get creds failed, err:%lld", err);
    return "";
  }
  HostUser user;
  const int err = FindUser(creds.uid(), &user);
  const std::string name = err ? std::to_string(creds.uid()) : user.name;
  GTRACE(StreamsClient, DEBUG, "QuibraClient: usrInfo uname(%s) uid(%u)", name, creds.uid());
  // While the process is short of descriptors, no name can be looked up. There may be one later.
  if (IsShortage(err)) return name;
  const std::lock_guard<std::mutex> hold(loginNameMutex_);
  return loginName_ = name;
}

}  // namespace vorl::fs
