#pragma once

#include <cstdint>

#include "fs/common/dispatch.h"

namespace vorl::fs {

class RpcCallContext;

// Replies of this program come from the peer's RPC layer, which has refused the
// call. The procedure tells why.
constexpr uint16_t ReservedProgramId = 1;
enum RejectReason : uint16_t {
  UnknownProcedure = 2,
  NotAuthenticated = 3,
};

// A service that this process offers to all that connect to it.
//
//   class Clock : public RpcProgram {
//    public:
//     Clock() : RpcProgram(ClockProgramId) {}
//     void RequestArrived(RpcCallContext* ctx) override { ... ctx->SendReply(&reply); }
//   };
//   RpcProgram::Export(new Clock, CpuQ_Rpc);
class RpcProgram {
 public:
  explicit RpcProgram(uint16_t programId) : programId_(programId) {}
  virtual ~RpcProgram() = default;

  // Serves the program from now on, as long as the process lives: it must never be destroyed. Its
  // requests run on the work queue `cpuQ`. Any thread.
  static void Export(RpcProgram* program, int cpuQ);
  // Null if there is none.
  static RpcProgram* Lookup(uint16_t programId);

  // Gets a request, to be answered through its context.
  virtual void RequestArrived(RpcCallContext* ctx) = 0;

  // The queue on which a procedure's requests run.
  virtual int CpuQ(uint16_t) { return cpuQ_; }

  const uint16_t programId_;

 private:
  int cpuQ_ = CpuQ_Rpc;
};

}  // namespace vorl::fs
