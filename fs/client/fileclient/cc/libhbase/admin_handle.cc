/*
 * Runs the life of an admin. The constructor counts it on its connection, replication requests
 * raise and lower a count under the mutex, and Destroy() marks it as destroyed. When Destroy() or
 * ReplEnded() finds it destroyed with a count of 0, the admin is queued on the thread pool as a
 * work item itself, and doWork() calls back and deletes it.
 */
#include "fs/client/fileclient/cc/libhbase/admin_handle.h"

#include <cerrno>

#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/libhbase/call_back.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseAdminHandle;

}  // namespace

VoduZOAdminHandle::VoduZOAdminHandle(VoduZOConnectionHandle* connection)
    : vdbConn(connection->shared_from_this()) {
  vdbConn->CountAdmins(+1);
}

int VoduZOAdminHandle::enqueueRepl(ClientAsyncHandle* request) {
  const bool failIfFull = FullQueuesRefuseSend();
  Lock lock(adminHandleMtx);
  if (IsEndingLocked()) return EINVAL;
  // The lock is still held, so a worker that finishes the request at once can't lower the count in
  // ReplEnded() before it is raised below.
  if (!VorlThreadPool::EnqueueHandle(request, failIfFull)) return ENOBUFS;
  ++numOutStandingAsyncRequests;
  return 0;
}

void VoduZOAdminHandle::ReplEnded() {
  Lock lock(adminHandleMtx);
  --numOutStandingAsyncRequests;
  QueueEndIfDue(lock);
}

int VoduZOAdminHandle::Destroy(hb_admin_disconnection_cb callback, void* context) {
  if (RefusesForkedChild()) return ENOTCONN;
  Lock lock(adminHandleMtx);
  if (std::exchange(destroyed_, true)) {
    GTRACE(LibHdfsApi, WARN,
           "An asynchronous disconnect operation is already in progress. The results of this "
           "destroy operation will be non-deterministic");
    return EINVAL;
  }
  disconnectCb = callback;
  userContext = context;
  QueueEndIfDue(lock);
  return 0;
}

void VoduZOAdminHandle::QueueEndIfDue(Lock& lock) {
  if (!IsEndingLocked()) return;
  // Unlock before queueing, since a worker may delete this admin, mutex included, as soon as it is
  // queued.
  lock.unlock();
  VorlThreadPool::EnqueueHandle(this, /*failIfQueueFull=*/false);
}

void VoduZOAdminHandle::doWork() {
  vdbConn->CountAdmins(-1);
  FlushTraceOutput();
  if (disconnectCb) CallBack(disconnectCb, 0, opaque(), userContext);
  delete this;
}

}  // namespace vorl::fs
