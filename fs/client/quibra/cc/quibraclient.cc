// A stream client's life, and whom it works for.

#include "fs/client/quibra/cc/quibraclient.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibraclient;

// The Java binding answers -1 for an object that it can't read.
int AsCode(int err) {
  return err < 0 ? EINVAL : err;
}

// The thread acts for the process's user so far.
int Bind(const StreamUser& user, ClusterClient* cluster) {
  // Without a uid they would be root's.
  if (user.creds)
    return user.creds->has_uid() ? AsCode(SetThreadUser(cluster, user.creds)) : EINVAL;
  if (!user.userInfo) return 0;
  JNIEnv* const env = GetJniEnv();
  return env ? AsCode(SetThreadUser(env, cluster, user.userInfo)) : EINVAL;
}

}  // namespace

UserScope::UserScope(const QuibraClient& client, ClusterClient* cluster)
    : error_(client.BindUser(cluster)) {}

UserScope::UserScope(const StreamUser& user, ClusterClient* cluster)
    : error_(Bind(user, cluster)) {}

QuibraClient::QuibraClient(const QuibraConfig* config, int32_t magic, JNIEnv* env, jobject userInfo,
                           const CredentialsMsg* userCreds)
    : QuibraMagic(magic), config_(config ? *config : QuibraConfig()) {
  config_.DeriveScanInterval();
  SetClientOptions(env, config_);
  if (userCreds) {
    userCreds_ = std::make_unique<CredentialsMsg>(*userCreds);
    GTRACE(StreamsClient, DEBUG, "QuibraClient: usrCreds uid(%u)", userCreds->uid());
    if (!userCreds->has_uid()) initError_ = EINVAL;
  } else if (env && userInfo) {
    userInfo_ = env->NewGlobalRef(userInfo);
    ClusterClient* const cluster = GetDefaultClusterClient();
    initError_ = !userInfo_ ? ENOMEM : cluster ? ResolveUser(env, cluster) : 0;
  }
}

QuibraClient::~QuibraClient() {
  CloseClient(nullptr);
}

void QuibraClient::FinishLater(const std::function<void()>& rest) {
  constexpr size_t Stack = 1 << 20;
  if (StartDetachedThread(rest, Stack) == 0) return;
  StartOnPool({.lane = WriteQueue::Streams, .user = nullptr}, rest);
}

void QuibraClient::CloseClient(JNIEnv* env) {
  NameMap<StreamRef> streams;
  {
    std::lock_guard<std::mutex> hold(openStreamMutex_);
    streams.swap(openStreams_);
    openFids_.clear();
  }
  if (!userInfo_) return;
  if (!env) env = GetJniEnv();
  if (env) env->DeleteGlobalRef(userInfo_);
  userInfo_ = nullptr;
  // Or a late call would go out as the process's user.
  initError_ = EINVAL;
}

int QuibraClient::ResolveUser(JNIEnv* env, ClusterClient* cluster) const {
  if (const int err = env ? GetUserInfo(env, cluster, userInfo_) : EINVAL) return AsCode(err);
  userResolved_ = true;
  return 0;
}

int QuibraClient::BindUser(ClusterClient* cluster) const {
  if (initError_) return initError_;
  // Made while there was no default cluster, the Java object still holds root's uid.
  if (userInfo_ && !userResolved_) {
    if (const int err = ResolveUser(GetJniEnv(), cluster)) return err;
  }
  return Bind({userCreds_.get(), userInfo_}, cluster);
}

int QuibraClient::GetOwnUserName(std::string* name) const {
  ClusterClient* const cluster = GetDefaultClusterClient();
  if (!cluster) return ENOENT;
  const UserScope user(*this, cluster);
  if (user.error()) return user.error();
  CredentialsMsg creds;
  if (const int err = cluster->AddCredentials(&creds)) return err;
  *name = GetUserName(creds.uid());
  GTRACE(StreamsClient, DEBUG, "QuibraClient: usrInfo uname(%s) uid(%u)", *name, creds.uid());
  return 0;
}

}  // namespace vorl::fs
