#include "fs/rpc/call_table.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"

namespace vorl::fs {

uint64_t CallTimer::Ticks(uint64_t millis) {
  // A longer one would go around the wheel and hold up the calls behind it.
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
  if (wa->state_ == RpcWorkArea::State::WaitingForReply) conn->TraceTimeout(*wa);
  const bool cutFrame =
      wa->state_ == RpcWorkArea::State::Xmitting && (wa->frame.begun() || wa->frame.showsTicket());
  if (!cutFrame && !wa->spliced_) return wa->Complete(ETIMEDOUT);
  // In the middle of a frame the peer would take the next one for its rest, and
  // without the ticket it wouldn't take the next one at all. And
  // buffers that are still being sent can't go back to the caller.
  //
  // This ends the call too. One whose reply is arriving elsewhere stays in its
  // slot, where it comes first again.
  wa->spliced_ = false;
  if (!std::exchange(wa->responseReceived_, true)) wa->err = ETIMEDOUT;
  conn->CloseConnection(ETIMEDOUT);
}

}  // namespace vorl::fs
