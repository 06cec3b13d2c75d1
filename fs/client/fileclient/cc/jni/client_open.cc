// Opening and closing a client, and what else concerns the whole process.

#include "fs/client/fileclient/cc/jni/client_open.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <unordered_map>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/java_params.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/jni/client_hold.h"
#include "fs/client/fileclient/cc/jni/java_ids.h"
#include "fs/client/fileclient/cc/jni/live_handles.h"
#include "fs/client/fileclient/cc/jni/natives.h"
#include "fs/client/fileclient/cc/tableops/api_user.h"
#include "fs/client/fileclient/cc/tables/put_flusher.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/build_version.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniClientOpen;

struct JavaClients {
  std::mutex mtx;
  std::unordered_map<jlong, JavaClient*> open;  // guarded by mtx
};

// Never destroyed, for Java's threads go on while the process ends.
JavaClients& Clients() {
  static JavaClients& clients = *new JavaClients;
  return clients;
}

// Starts the log with room for longer lines than usual: the text that tells which version to
// install needs it.
void StartTrace() {
  InitGT(nullptr, nullptr, 128);
}

jlong OpenClientInternal(JNIEnv* env, jstring cluster, jlongArray ips, jstring auth, bool dontCache,
                         jobject jclientInitParams) {
  ClusterClientInitParams params = ReadJavaInitParams(env, jclientInitParams);
  uint64_t unset = 0;  // otherwise an option has set it, or an earlier client
  UNCALLED_PUTS_THRESHOLD.compare_exchange_strong(unset, MostHeapOf(env) / 8);
  ClusterClient::SetTracing(params.allTrace.c_str());
  if (CacheAndRefClass(env) != 0) {
    GTRACE(JniCommon, ERROR, "CacheAndRef failed during configuration init");
    return 0;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI OpenClientInternal -- ");
  const JavaString name(env, cluster);
  const JavaLongs addresses(env, ips);
  if (!name || !addresses) {
    GTRACE(JniCommon, ERROR, "OpenClient failed, a cluster needs a name and addresses");
    return 0;
  }
  JavaGlobal authority(env, auth);
  const CallersUser user(env);
  const std::span radas(reinterpret_cast<const uint64_t*>(addresses.data()), addresses.size());
  ClusterClient* const client =
      ClusterClient::GetClient(name.c_str(), {.ips = radas,
                                              .authority = static_cast<jstring>(authority.get()),
                                              .dontCache = dontCache,
                                              .env = env,
                                              .clientInitParams = &params});
  GTRACE(JniCommon, DEBUG, " -- Exit JNI OpenClientInternal -- ");
  return HandClientToJava(client, std::move(authority));
}

bool MismatchIsOverridden() {
  const char* const value = getenv("DISABLE_LIB_MISMATCH");
  if (!value || strcmp(value, "true") != 0) return false;
  GTRACE(JniCommon, INFO,
         "Skipping the library mismatch check as environment variable DISABLE_LIB_MISMATCH is "
         "true");
  return true;
}

bool VersionsMatch(JNIEnv* env, jstring buildVersion, jstring patchVersion) {
  const JavaString build(env, buildVersion), patch(env, patchVersion);
  if (!build || !patch) {
    GTRACE(JniCommon, ERROR,
           "Probable mismatch of java and native libraries as java build and patch version are "
           "unknown");
    return false;
  }
  if (strcmp(build.c_str(), getVorlBuildVersion()) == 0 &&
      strcmp(patch.c_str(), getVorlBuildVersionId()) == 0) {
    return true;
  }
  GTRACE(JniCommon, ERROR,
         "Mismatch found for java and native libraries java build version %s, native build version "
         "%s java patch vserion %s, native patch version %s",
         build.c_str(), getVorlBuildVersion(), patch.c_str(), getVorlBuildVersionId());
  return false;
}

}  // namespace

struct JavaClient {
  JavaClient(ClusterClient* of, JavaGlobal name) : client(of), authority(std::move(name)) {}
  ~JavaClient() { ClusterClient::PutClient(client); }

  ClusterClient* const client;
  const JavaGlobal authority;
  std::atomic<int> holds{1};  // each ClientHold is one, and so is the open handle
  bool isClosing = false;     // guarded by the list's mutex
};

ClientHold::ClientHold(jlong clntPtr) {
  std::lock_guard<std::mutex> lock(Clients().mtx);
  const auto found = Clients().open.find(clntPtr);
  if (found != Clients().open.end()) Take(found->second);
}

ClientHold::ClientHold(const ClusterClient* client) {
  std::lock_guard<std::mutex> lock(Clients().mtx);
  for (const auto& [handle, open] : Clients().open) {
    if (open->client != client) continue;
    Take(open);
    return;
  }
}

void ClientHold::Take(JavaClient* open) {
  if (open->isClosing && !InDone::IsOnStack()) return;
  ++open->holds;
  open_ = open;
  client_ = open->client;
}

ClientHold::~ClientHold() {
  if (!open_ || --open_->holds > 0) return;
  // If there is no thread for it, the client stays. Its own threads still send what is buffered.
  StartDetachedThread([open = open_] { delete open; }, DefaultStack);
}

jlong HandClientToJava(ClusterClient* client, JavaGlobal authority) {
  if (!client) return 0;
  const jlong clntPtr = NewJavaHandle();
  auto opened = std::make_unique<JavaClient>(client, std::move(authority));
  std::lock_guard<std::mutex> lock(Clients().mtx);
  Clients().open.emplace(clntPtr, opened.get());
  opened.release();
  return clntPtr;
}

jlong OpenAnswer(jlong clntPtr) {
  if (GTrace* const trace = GT; trace && !clntPtr) trace->Flush();
  return clntPtr;
}

void CloseJavaClient(jlong clntPtr) {
  std::unique_lock<std::mutex> lock(Clients().mtx);
  const auto found = Clients().open.find(clntPtr);
  if (found == Clients().open.end() || found->second->isClosing) return;
  JavaClient* const closed = found->second;
  closed->isClosing = true;
  lock.unlock();
  // Until all is sent, the handle stays good for the done() of the rows.
  if (!IsForkedChild()) {
    closed->client->putFlusher_->SendAll();
    closed->client->idleFlusherList_->SendAll();
  }
  lock.lock();
  Clients().open.erase(clntPtr);
  lock.unlock();
  if (--closed->holds == 0) delete closed;
}

// The open of older Java classes, which don't tell their version. They count as being of another
// version.
VORL_CLIENT(jlong, OpenClient)
(JNIEnv* env, jobject, jstring cluster, jlongArray ips, jstring auth, jboolean dontCache,
 jobject jclientInitParams) {
  StartTrace();
  const bool bailOut = FCClusterConfParser().clientInitParams.bailOutOnLibMismatch;
  GTRACE(JniCommon, ERROR,
         "Client initialization failed due to mismatch of libraries. Please make sure that the "
         "java library version matches the native build version %s and native patch version %s",
         getVorlBuildVersion(), getVorlBuildVersionId());
  if (!MismatchIsOverridden() && bailOut) return OpenAnswer(0);
  return OpenAnswer(OpenClientInternal(env, cluster, ips, auth, dontCache, jclientInitParams));
}

VORL_CLIENT(jlong, OpenClient2)
(JNIEnv* env, jobject, jstring cluster, jlongArray ips, jstring auth, jboolean dontCache,
 jobject jclientInitParams, jstring buildVersion, jstring patchVersion,
 jboolean bailOutOnLibMismatch) {
  StartTrace();
  const bool match = VersionsMatch(env, buildVersion, patchVersion);
  if (!MismatchIsOverridden() && !match && bailOutOnLibMismatch) {
    GTRACE(JniCommon, ERROR, "Client initialization failed.");
    return OpenAnswer(0);
  }
  return OpenAnswer(OpenClientInternal(env, cluster, ips, auth, dontCache, jclientInitParams));
}

VORL_CLIENT(void, CloseClient)(JNIEnv*, jobject, jlong clntPtr) {
  CloseJavaClient(clntPtr);
}

VORL_CLIENT(jint, GetUserInfo)(JNIEnv* env, jobject, jlong clusterPtr, jobject userInfo) {
  return GetUserInfo(env, ClientHold(clusterPtr).get(), userInfo);
}

VORL_CLIENT(jint, initSpoofedUser)
(JNIEnv* env, jclass, jstring spoofedUser, jint spoofedUid, jstring spoofedGroup, jint spoofedGid) {
  static std::mutex mtx;
  static bool clientInitSpoofedUser = false;  // guarded by mtx
  const JavaString user(env, spoofedUser), group(env, spoofedGroup);
  std::lock_guard<std::mutex> hold(mtx);
  if (clientInitSpoofedUser) return 0;
  const int err = apiCommonInitSpoofedUser(user.c_str(), spoofedUid, group.c_str(), spoofedGid);
  clientInitSpoofedUser = err == 0;
  return err;
}

VORL_CLIENT(void, cleanup)(JNIEnv*, jclass) {
  apiCommonCleanupSpoofedUser();
}

VORL_CLIENT(jint, getNumAvailRAPages)(JNIEnv*, jclass) {
  return shmem.GetNumAvailRAPages();
}

VORL_CLIENT(jint, getNumRAPages)(JNIEnv*, jclass) {
  return shmem.GetNumRAPages();
}

}  // namespace vorl::fs
