#pragma once

#include <cstdint>
#include <optional>

#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/program.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace vorl::fs {

// Shows and changes the RPC layer of a running process. Every process serves
// this program.
//
// A caller of this program can cut the process off its cluster, so only root and the process's own
// user may call it. On a secure connection the caller's ticket tells which user calls. On a plain
// connection the kernel is asked, so the caller has to run on this host.
//
// RPC thread only.
class RpcAdminServer : public RpcProgram {
 public:
  RpcAdminServer();

  void RequestArrived(RpcCallContext* ctx) override;

  static bool IsAllowed(std::optional<uint32_t> uid);

 private:
  struct Caller;

  bool StartAsking();
  void AskForUser(RpcCallContext* ctx);
  void AskForNext();
  void Answer(RpcCallContext* ctx);

  template <class Request, class Response>
  void Serve(RpcCallContext* ctx, const char* name,
             void (RpcAdminServer::*answer)(const Request&, Response*));

  void TraceLevel(const RpcTraceRequest& request, RpcTraceResponse* reply);
  void QueryBindings(const QueryBindingsRequest& request, QueryBindingsResponse* reply);
  void RemoveBinding(const RemoveBindingRequest& request, RemoveBindingResponse* reply);
  void CopyPage(int start, QueryBindingsResponse* reply) const;

  bool isAsking_ = false;  // the thread that asks the kernel has been started
  // Callers whose user isn't known yet. The kernel is asked about one of them at a time. Otherwise
  // the answers to a flood of requests would arrive at once, and this process's own calls would
  // wait behind them in the RPC thread's queue.
  List<Caller, Caller> callers_;
  QueryBindingsResponse listing_;
  uint64_t listingEndsMillis_ = 0;  // until then `listing_` is kept, and no other is made
};

}  // namespace vorl::fs
