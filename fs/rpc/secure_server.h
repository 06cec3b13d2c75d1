#pragma once

#include "fs/rpc/program.h"

namespace vorl::fs {

// Program 4001: peers get the session key here, and renew their tickets.
//
// A request that shows a ticket gets here only if the ticket is valid. Runs on the RPC thread, to
// which sessions belong.
class SecureServer : public RpcProgram {
 public:
  SecureServer();
  void RequestArrived(RpcCallContext* ctx) override;

 private:
  static void RespondToChallenge(RpcCallContext* ctx);
  static void RefreshTicket(RpcCallContext* ctx);
};

}  // namespace vorl::fs
