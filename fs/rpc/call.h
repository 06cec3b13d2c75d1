#pragma once

#include <cstdint>

#include "fs/common/dispatch.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/incoming_message.h"
#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/program.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {

class Incoming;

struct InSendQueue;  // for calls that wait in a binding, are being sent, or await a reply
struct InCallTable;
struct InTimer;

// A call: one request and the reply, the time-out or the failure that ends it.
//
// The caller owns this record, fills it and hands it to the RPC thread. From then until the
// completion callback is entered, which happens once for each call, the record and all that it
// points at belong to the RPC thread.
//
//   WaitingToXmit -> Xmitting -> WaitingForReply -> Invalid
//
// A connection that closes sends a call from Xmitting back to WaitingToXmit.
// The reply may arrive on any connection of the binding, and before the last
// byte of the request has left.
//
// A request that came from a peer has such a record too: it reads the bulk data
// (InDataRead) and then carries the reply, whose call ends once it has left.
class RpcWorkArea : public ListLink<InSendQueue>,
                    public ListLink<InCallTable>,
                    public ListLink<InTimer> {
 public:
  enum class State : uint8_t { Invalid, WaitingToXmit, Xmitting, WaitingForReply, InDataRead };

  // Whether this reply tells a peer that its ticket isn't accepted.
  bool isRefusal() const {
    return isReply_ && programId == ReservedProgramId && procedureId == NotAuthenticated;
  }

  // Ends the call, whatever its state, with the completion callback. The record may be gone
  // afterwards.
  void Complete(int err);

  // The caller fills in the members below. The completion callback runs on the work queue
  // srcCpuQid_, or at once on the RPC thread if that is 0: then it must do no more than wake
  // another thread.
  OutgoingFrame frame;
  IncomingMessage reply;
  uint16_t programId = 0;
  uint16_t procedureId = 0;  // with bit 15: the call never times out
  uint64_t timeoutMillis_ = 0;
  bool asksForPatience_ = false;  // the peer is told that the call never times out, though it does
  uint16_t srcCpuQid_ = 0;
  CallbackFunc doneCB_ = nullptr;
  void* cbarg_ = nullptr;
  GlobalDispatchWA globalWA;

  // The members below are the RPC thread's.
  RpcBinding* callBinding = nullptr;
  RpcBinding::Connection* conn = nullptr;  // on which the call is or was last sent
  Incoming* incoming_ = nullptr;           // the socket on which its reply is arriving
  State state_ = State::Invalid;
  bool isReply_ = false;
  bool doNotTimeout_ = false;
  bool isAuthRequest_ = false;     // opens a session, so it can't move to another connection
  bool spliced_ = false;           // the system may still be sending from the call's buffers
  bool responseReceived_ = false;  // the reply came before the request had left; `err` is its code
  int err = 0;
  uint32_t callId = 0;
  uint32_t callEpoch = 0;  // the binding's epoch when the request was framed; 0 until then
  uint32_t connId = 0;
  uint64_t seqNo = 0;
  uint64_t timeoutEra_ = 0;
};

}  // namespace vorl::fs
