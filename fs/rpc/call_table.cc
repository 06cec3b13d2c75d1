#include "fs/rpc/call_table.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"

namespace vorl::fs {

uint64_t CallTimer::Ticks(uint64_t millis) {
  // A longer time-out would go around the wheel and hold up the calls behind it in the slot.
  return std::clamp<uint64_t>(millis / TickMillis, 1, Slots);
}

void CallTimer::RememberWA(RpcWorkArea* wa) {
  if (wa->doNotTimeout_ || wa->callBinding->doNotTimeout_) return;
  wa->timeoutEra_ = rpcStartEra_ + Ticks(wa->timeoutMillis_);
  running_[wa->timeoutEra_ % Slots].PushBack(wa);
}

void CallTimer::RunCallTimer() {
  const uint64_t era = rpcStartEra_++;
  List<RpcWorkArea, InTimer>& slot = running_[era % Slots];
  while (RpcWorkArea* wa = slot.Front()) {
    if (wa->timeoutEra_ > era) break;
    TimeoutCall(wa);
  }
}

void CallTimer::KickTimer() {
  GlobalDispatch::AddTimed(
      TickMillis,
      [](void* arg, int) {
        auto* timer = static_cast<CallTimer*>(arg);
        timer->RunCallTimer();
        timer->KickTimer();
      },
      this, 0, 0, &callTimerWA_);
}

void CallTimer::TimeoutCall(RpcWorkArea* wa) {
  RpcBinding::Connection* conn = wa->conn;
  // If the reply is arriving on another connection, `conn` may be closed, and even gone.
  const bool isOpen = wa->ListLink<InSendQueue>::linked();
  const bool isSent = wa->state_ == RpcWorkArea::State::WaitingForReply && isOpen;
  if (isSent) conn->TraceTimeout(*wa);
  const bool cutFrame =
      wa->state_ == RpcWorkArea::State::Xmitting && (wa->frame.begun() || wa->frame.showsTicket());
  const bool isCutOff = isSent && conn->isCutOff();
  if (!cutFrame && !(wa->spliced_ && isOpen) && !isCutOff) return wa->Complete(ETIMEDOUT);
  // The connection has to be closed. If part of the frame has left, the peer would take the next
  // frame for the rest of this one. If the frame was to show the ticket, the peer would refuse the
  // next frame. And the caller can't have its buffers back while they are still being sent. If the
  // connection is cut off, the next calls on it would wait in vain, too, for up to 16 minutes.
  //
  // Closing the connection ends the call too. Only a call whose reply is arriving on another
  // connection stays in its slot: RunCallTimer takes it next.
  wa->spliced_ = false;
  if (!std::exchange(wa->responseReceived_, true)) wa->err = ETIMEDOUT;
  conn->CloseConnection(ETIMEDOUT);
}

}  // namespace vorl::fs
