#pragma once

#include <cstdint>
#include <optional>

#include "fs/rpc/program.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace vorl::fs {

// Shows and changes the RPC layer of a running process. Every process serves
// this program. RPC thread only.
class RpcAdminServer : public RpcProgram {
 public:
  RpcAdminServer();

  void RequestArrived(RpcCallContext* ctx) override;

  // Whether a peer may use it, who could cut the process off its cluster. On a
  // secure connection the ticket tells: root and the process's own user may. On
  // a plain one anybody on this host, for want of anything better.
  static bool IsAllowed(uint32_t socketIp, bool secure, std::optional<uint32_t> uid);

 private:
  template <class Request, class Response>
  void Serve(RpcCallContext* ctx, const char* name,
             void (RpcAdminServer::*answer)(const Request&, Response*));

  void TraceLevel(const RpcTraceRequest& request, RpcTraceResponse* reply);
  void QueryBindings(const QueryBindingsRequest& request, QueryBindingsResponse* reply);
  void RemoveBinding(const RemoveBindingRequest& request, RemoveBindingResponse* reply);
  void CopyPage(int start, QueryBindingsResponse* reply) const;

  QueryBindingsResponse listing_;
  uint64_t listingEndsMillis_ = 0;  // until then it can be read on, and no other is made
};

}  // namespace vorl::fs
