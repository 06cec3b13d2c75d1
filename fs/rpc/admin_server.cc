/*
 * Lets root and the process's own user read or set the trace level, list RPC connections in pages
 * and close those to one address. RequestArrived sends local requests and those with an accepted
 * uid straight to Answer, while plain ones wait in `callers_`. From there Find looks up one caller
 * on a second thread, and Found, back on the RPC thread, starts the next lookup and then answers
 * or rejects. Answer picks the handler, and Serve does the parsing and replying around it.
 */
#include "fs/rpc/admin_server.h"

#include <netinet/in.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "fs/common/clock.h"
#include "fs/common/dispatch.h"
#include "fs/common/host/background_thread.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/socket_owner.h"

namespace vorl::fs {
namespace {

constexpr uint64_t ListingMillis = 2000;
constexpr int MaxConnectionsInReply = 1000;

}  // namespace

RpcAdminServer::RpcAdminServer() : RpcProgram(RpcAdminServerProgramId) {}

// A request that came on a plain connection, until the kernel has told which user calls.
struct RpcAdminServer::Caller : ListLink<Caller> {
  Caller(RpcAdminServer* server, RpcCallContext* ctx) : server(server), ctx(ctx) {}

  RpcAdminServer* server;
  RpcCallContext* ctx;
  sockaddr_in peer = {}, me = {};
  std::optional<uint32_t> uid = {};
  GlobalDispatchWA wa = {};

  // Runs on the asking thread. It works on the copies of the addresses in the caller, so it needs
  // neither the connection nor a lock.
  static void Find(void* arg, int) {
    auto* caller = static_cast<Caller*>(arg);
    caller->uid = OwnerOfSocket(caller->peer, caller->me);
    GlobalDispatch::ExecuteAt(CpuQ_Rpc, Found, caller, 0, 0, &caller->wa);
  }

  static void Found(void* arg, int) {
    const std::unique_ptr<Caller> caller(static_cast<Caller*>(arg));
    // Unlinking has to come first: AskForNext takes the front of the list and would otherwise ask
    // about this same caller again, after it is freed.
    caller->Unlink();
    caller->server->AskForNext();
    RpcCallContext* ctx = caller->ctx;
    // As long as this end of the connection is open, no other socket can have had the addresses of
    // the caller's end: so the kernel's answer is about the caller.
    if (!ctx->GetEnds(&caller->peer, &caller->me) || !IsAllowed(caller->uid)) {
      return ctx->RejectCall();
    }
    ctx->AnswerBy([&] { caller->server->Answer(ctx); });
  }
};

bool RpcAdminServer::IsAllowed(std::optional<uint32_t> uid) {
  return uid && (*uid == 0 || *uid == getuid());
}

void RpcAdminServer::RequestArrived(RpcCallContext* ctx) {
  const uint16_t procedure = ctx->procedureId;
  // Answer has no default case and would send nothing for an unknown id, so such ids are rejected
  // here.
  if (procedure < TraceLevelProc || procedure > RemoveIpFromBindingProc) {
    RPC_TRACE(-1, "rpcadmin: Got a request for proc %d\n", procedure);
    return ctx->RejectCall();
  }
  if (ctx->isLocal()) return Answer(ctx);
  if (!ctx->binding->secure_) return AskForUser(ctx);
  std::optional<uint32_t> uid;
  // Without valid credentials `uid` stays empty, which IsAllowed refuses.
  if (ctx->validCreds && ctx->creds.has_uid()) uid = ctx->creds.uid();
  IsAllowed(uid) ? Answer(ctx) : ctx->RejectCall();
}

void RpcAdminServer::AskForUser(RpcCallContext* ctx) {
  const uint32_t ip = ctx->socketIp;
  const bool isOfThisHost = ip >> 24 == IN_LOOPBACKNET || HostAddresses::Get().IsLocalIP(ip);
  auto caller = std::make_unique<Caller>(this, ctx);
  // StartAsking stands last so that a caller who is rejected anyway doesn't start the thread.
  if (!isOfThisHost || !ctx->GetEnds(&caller->peer, &caller->me) || !StartAsking()) {
    return ctx->RejectCall();
  }
  // If others wait already, a question is under way and its Found will go on down the list. Asking
  // here too would queue the front caller twice.
  const bool isFirst = callers_.empty();
  callers_.PushBack(caller.release());
  if (isFirst) AskForNext();
}

void RpcAdminServer::AskForNext() {
  Caller* next = callers_.Front();
  if (next) GlobalDispatch::ExecuteAt(CpuQ_SysCalls, Caller::Find, next, 0, 0, &next->wa);
}

// Starts the thread that asks the kernel, unless it runs already. The RPC thread doesn't ask, for
// the kernel may take long. False if the thread can't be started.
bool RpcAdminServer::StartAsking() {
  if (isAsking_) return true;
  // Makes the thread's work queue now, for there may be no memory for it later.
  GlobalDispatch::GetDispatchHistory(CpuQ_SysCalls, nullptr, 0);
  const auto serve = [] {
    GlobalDispatch::SetMyCpuQid(CpuQ_SysCalls, 0);
    GlobalDispatch::Dispatch(true);
  };
  // After a failure `isAsking_` stays false, so the next plain request tries again.
  return isAsking_ = StartDetachedThread(serve, DefaultStack) == 0;
}

void RpcAdminServer::Answer(RpcCallContext* ctx) {
  switch (ctx->procedureId) {
    case TraceLevelProc:
      return Serve(ctx, "trace level", &RpcAdminServer::TraceLevel);
    case QueryBindingProc:
      return Serve(ctx, "query bindings", &RpcAdminServer::QueryBindings);
    case RemoveIpFromBindingProc:
      return Serve(ctx, "remove binding", &RpcAdminServer::RemoveBinding);
  }
}

template <class Request, class Response>
void RpcAdminServer::Serve(RpcCallContext* ctx, const char* name,
                           void (RpcAdminServer::*answer)(const Request&, Response*)) {
  Request request;
  Response reply;
  if (ctx->ParseRequest(&request)) {
    (this->*answer)(request, &reply);
  } else {
    RPC_TRACE(0, "rpcadmin: Unable to parse %s proc request\n", name);
    reply.set_status(EINVAL);
  }
  ctx->SendReply(&reply);
}

void RpcAdminServer::TraceLevel(const RpcTraceRequest& request, RpcTraceResponse* reply) {
  // A negative level only reads. The reply carries the level now in force, which may differ from
  // the one requested.
  if (request.level() >= 0) RpcTrace::SetLevel(request.level());
  reply->set_status(0);
  reply->set_level(RpcTrace::level());
}

void RpcAdminServer::QueryBindings(const QueryBindingsRequest& request,
                                   QueryBindingsResponse* reply) {
  const uint64_t now = Clock::Get().SteadyMillis();
  const bool listed = now < listingEndsMillis_;
  const bool goesOn = request.start() != 0;
  // Start 0 makes a listing and any other start reads on in one, so each is refused in the other's
  // state. A listing made at 10000 ms lasts while the clock is below 12000, however often it is
  // read.
  if (listed != goesOn) return reply->set_status(listed ? EAGAIN : EINVAL);
  if (!goesOn) {
    QueryBindingsResponse listing;
    const uint32_t host = request.host();
    for (const RpcBinding::Connection* conn : RpcBindingInstance::Get().Connections()) {
      if (host == 0 || conn->binding_->HasIp(host)) conn->Describe(listing.add_connections());
    }
    listing_.Swap(&listing);
    listingEndsMillis_ = now + ListingMillis;
  }
  reply->set_status(0);
  CopyPage(request.start(), reply);
}

void RpcAdminServer::CopyPage(int start, QueryBindingsResponse* reply) const {
  const int count = listing_.connections_size();
  if (start < 0) start = count;
  // With 2500 connections, start 1000 gives 1000 to 1999 and a next start of 2000, which gives the
  // last 500. The sum is taken in 64 bits because a start near INT_MAX would overflow an int. A
  // start past the end copies nothing.
  const int end = std::min<int64_t>(int64_t{start} + MaxConnectionsInReply, count);
  for (int i = start; i < end; ++i) *reply->add_connections() = listing_.connections(i);
  reply->set_hasmore(end < count && start < end);
  if (reply->hasmore()) reply->set_start(end);
}

void RpcAdminServer::RemoveBinding(const RemoveBindingRequest& request,
                                   RemoveBindingResponse* reply) {
  const uint32_t host = request.host();
  RPC_TRACE(-1, "rpcadmin: remove connection to %u.%u.%u.%u:%u\n", IP_ARGS(host), 0);
  // Stands unless a connection matches. The loop doesn't stop at the first match, for several
  // connections may have this address.
  reply->set_status(ENOENT);
  for (RpcBinding::Connection* conn : RpcBindingInstance::Get().Connections()) {
    if (conn->ip_ != host) continue;
    conn->CloseForGood();
    reply->set_status(0);
  }
}

}  // namespace vorl::fs
