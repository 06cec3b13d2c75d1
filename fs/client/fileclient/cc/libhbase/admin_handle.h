#pragma once

#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/libhbase/connection.h"

namespace vorl::fs {

// The admin behind an hb_admin_t. Counts its replication requests that are under way: once the
// program has destroyed the admin, it ends after the last of them.
//
// The program may use it until the disconnection callback has returned. Any thread may use it.
class VoduZOAdminHandle final : public HandleOfType<VDB_HANDLE_TYPE::ADMIN> {
 public:
  explicit VoduZOAdminHandle(VoduZOConnectionHandle* connection);

  // Queues a replication request. Answers 0, ENOBUFS if the queue is full, or EINVAL if the admin's
  // end has begun.
  int enqueueRepl(ClientAsyncHandle* request);
  // Call this after the request's callback. It may end the admin, so don't touch that afterwards.
  void ReplEnded();
  // Has the admin end once no request is under way. Answers 0, or the code that the caller must
  // report. The callback may be null.
  int Destroy(hb_admin_disconnection_cb callback, void* context);
  // Ends the admin: calls back, then deletes it.
  void doWork() override;

  const std::shared_ptr<VoduZOConnectionHandle> vdbConn;

 private:
  using Lock = std::unique_lock<std::mutex>;

  bool IsEndingLocked() const { return destroyed_ && numOutStandingAsyncRequests == 0; }
  void QueueEndIfDue(Lock& lock);

  std::mutex adminHandleMtx;  // guards all below; taken before the pool's lock
  uint32_t numOutStandingAsyncRequests = 0;
  bool destroyed_ = false;
  hb_admin_disconnection_cb disconnectCb = nullptr;
  void* userContext = nullptr;
};

}  // namespace vorl::fs
