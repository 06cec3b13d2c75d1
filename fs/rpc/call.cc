#include "fs/rpc/call.h"

#include <utility>

#include "fs/rpc/incoming.h"

namespace vorl::fs {

void RpcWorkArea::Complete(int err) {
  ListLink<InSendQueue>::Unlink();
  ListLink<InCallTable>::Unlink();
  ListLink<InTimer>::Unlink();
  if (Incoming* incoming = std::exchange(incoming_, nullptr)) incoming->ForgetCall();
  state_ = State::Invalid;
  if (srcCpuQid_ == 0) return doneCB_(cbarg_, err);
  GlobalDispatch::ExecuteAt(srcCpuQid_, doneCB_, cbarg_, err, 0, &globalWA);
}

}  // namespace vorl::fs
