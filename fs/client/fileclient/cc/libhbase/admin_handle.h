#pragma once

#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/libhbase/connection.h"

namespace vorl::fs {

// Counts the replication requests that were made through it, and ends after the last.
//
// Its caller's until its disconnection callback has returned. Any thread may use it.
class VoduZOAdminHandle final : public HandleOfType<VDB_HANDLE_TYPE::ADMIN> {
 public:
  explicit VoduZOAdminHandle(VoduZOConnectionHandle* connection);

  // 0; ENOBUFS, or EINVAL if its end has begun.
  int enqueueRepl(ClientAsyncHandle* request);
  // After the request's callback. It may be the end of the admin.
  void ReplEnded();
  // 0, or the code that the caller is to report. The callback may be null.
  int Destroy(hb_admin_disconnection_cb callback, void* context);
  // Its end.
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
