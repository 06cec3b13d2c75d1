// Connections and clients.

#include <cstdlib>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/client_handle.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/tableops/api_user.h"
#include "fs/client/fileclient/cc/tableops/c_user_info.h"
#include "fs/common/errors.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::ApiConnect;

// Answers null if the user's ids can't be had, which ResolveUser() turns into EINVAL.
std::shared_ptr<ApiCommonUserInfo> LookUp(ClusterClient* client, const std::string& name) {
  auto user = std::make_shared<VorlCUserInfo>(name.c_str(), /*impersonated=*/true);
  // The process itself asks for the user's ids, whatever user the thread is bound to.
  const ThreadIdentity asProcess(nullptr);
  return apiCommonGetUserInfo(client, user.get()) ? nullptr : user;
}

// Fills *user with an object that holds the lookup, and asks it once now so that an unknown name
// fails the connection at once. The lambda owns a copy of the name, so it doesn't depend on the
// caller's string.
int ResolveUser(ClusterClient* client, const std::string& name,
                std::unique_ptr<VoduZOConnectionHandle::User>* user) {
  *user = std::make_unique<VoduZOConnectionHandle::User>(
      [name](ClusterClient* asked) { return LookUp(asked, name); });
  const auto info = (*user)->Get(client);
  if (!info) {
    GTRACE(LibHdfsApi, ERROR, "Unable to get user id for the user %s", name);
    return EINVAL;
  }
  const uid_t uid = info->getUserID(), own = client->identity().clientUid;
  // None of these cases fails the connection. With process uid 1000 and user uid 2000, the DEBUG
  // line is logged, unless the process acts for that user, which logs the ERROR line instead.
  // Equal uids log nothing in the second branch.
  if (client->WhoeverActsFor(uid) == ClusterClient::ActsAs::TheProcess) {
    GTRACE(LibHdfsApi, ERROR,
           "Impersonation is disabled; all attempts at impersonation will use the process user");
  } else if (uid != own) {
    GTRACE(LibHdfsApi, DEBUG, "Process user %d is impersonating user %d(%s)", own, uid, name);
  }
  return 0;
}

// Serves both flush and destroy, which differ only in the disconnect flag. A missing callback is
// answered with EINVAL; a bad handle, a forked child or a failed queueing goes to the callback,
// and the answer is 0.
int32_t EnqueueFlushCall(vdb_client_t handle, hb_client_flush_cb cb, void* extra, bool disconnect) {
  if (IsNoCallback(cb)) return EINVAL;
  auto* const client = As<VoduZOClientHandle>(handle, "client handle");
  const int err = !client                ? EINVAL
                  : RefusesForkedChild() ? ENOTCONN
                                         : client->enqueueFlushCall(cb, extra, disconnect);
  if (err) CallBack(cb, err, handle, extra);
  return 0;
}

}  // namespace

namespace vorl::bodies {

// Clears *conn_ptr early, so a failure to connect or to find the user leaves it null. Null hosts
// stand for the name "default", and with a null user no lookup is made.
int32_t vdb_connection_create(const char* hosts, const char*, vdb_connection_t* conn_ptr,
                              const char* user) {
  if (IsNull(conn_ptr, "connection handle pointer")) return EINVAL;
  *conn_ptr = nullptr;
  ClusterClient* const client = connectVoduZOCluster(hosts ? hosts : "default");
  if (!client) {
    GTRACE(LibHdfsApi, ERROR, "Failed to connect to VoduZO");
    return EPERM;
  }
  std::unique_ptr<VoduZOConnectionHandle::User> userInfo;
  if (const int err = user ? ResolveUser(client, user, &userInfo) : 0) return err;

  *conn_ptr = VoduZOConnectionHandle::Create(client, std::move(userInfo))->opaque();
  // By now *conn_ptr holds the connection, so the program has a handle to destroy even if this
  // answers an error.
  const int err = VorlThreadPool::Init();
  if (err) {
    GTRACE(LibHdfsApi, ERROR, "Unable to initialize the Vorl Thread Pool: %s(%d)", STRERROR(err),
           err);
  }
  return err;
}

int32_t vdb_connection_destroy(vdb_connection_t handle) {
  auto* const connection = As<VoduZOConnectionHandle>(handle, "connection handle");
  if (!connection) return EINVAL;
  // The tables' buffers belong to the parent process, and a forked child has no threads for them.
  if (IsForkedChild()) return 0;
  // Comes before the flush, so that lines logged during the shutdown are written too. The handle
  // isn't deleted here: admins share its ownership through vdbConn.
  connection->shutdown();
  FlushTraceOutput();
  return 0;
}

int32_t vdb_client_create(vdb_connection_t handle, vdb_client_t* client_ptr) {
  auto* const connection = As<VoduZOConnectionHandle>(handle, "connection handle");
  if (!connection || IsNull(client_ptr, "client handle pointer")) return EINVAL;
  if (const int err = VorlThreadPool::Init()) return err;  // without workers no callback would come
  *client_ptr = VoduZOClientHandle::Create(connection)->opaque();
  return 0;
}

int32_t vdb_client_flush(vdb_client_t client, hb_client_flush_cb cb, void* extra) {
  return EnqueueFlushCall(client, cb, extra, /*disconnect=*/false);
}

// Passing cb on works only while both callback types have the same signature.
int32_t vdb_client_destroy(vdb_client_t client, hb_client_disconnection_cb cb, void* extra) {
  return EnqueueFlushCall(client, cb, extra, /*disconnect=*/true);
}

}  // namespace vorl::bodies
