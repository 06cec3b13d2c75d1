/*
 * Answers the two calls by which a peer gets a session key and later renews its ticket.
 * RequestArrived picks the handler by procedure id, and both handlers change the session of the
 * binding on which the call came in. They fail differently: a bad challenge request has its call
 * rejected, while a bad refresh gets an ordinary reply with EINVAL as its status.
 */
#include "fs/rpc/secure_server.h"

#include <cerrno>

#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {
namespace {

int TakeNewTicket(const RpcCallContext& ctx) {
  RefreshTicketReq request;
  if (!ctx.ParseRequest(&request)) {
    RPC_TRACE(0, "SecureServer: Unable to parse refreshTicket request\n");
    return EINVAL;
  }
  if (!request.has_encryptedticket()) {
    RPC_TRACE(0, "SecureServer: missing ticket in refreshTicket request\n");
    return EINVAL;
  }
  // A peer without a session has no ticket that it could renew.
  const PeerTicket* current = ctx.binding->session()->peer();
  PeerTicket ticket;
  if (!current || ticket.Open(StringRef(request.encryptedticket()), ctx.socketIp) != 0) {
    RPC_TRACE(0, "SecureServer: unable to decrypt ticket\n");
    return EINVAL;
  }
  // The user of a session never changes.
  if (ticket.uid() != current->uid()) return EINVAL;
  // This comes after all checks, so a refused request leaves the session with the ticket it had.
  ctx.binding->session()->Admit(ticket);
  RPC_TRACE(-1, "Secureserver: Updated ticket for %d.%d.%d.%d:%d\n",
            IP_ARGS(ctx.binding->LowestPeerIp()), ctx.binding->port_);
  return 0;
}

}  // namespace

SecureServer::SecureServer() : RpcProgram(SecureServerProgramId) {}

void SecureServer::RequestArrived(RpcCallContext* ctx) {
  switch (ctx->procedureId) {
    case ChallengeResponseProc:
      return RespondToChallenge(ctx);
    case RefreshTicketProc:
      return RefreshTicket(ctx);
    default:
      ctx->RejectCall();
  }
}

void SecureServer::RespondToChallenge(RpcCallContext* ctx) {
  AuthenticationReq request;
  // Only a peer that has just shown a ticket gets a session key.
  if (!ctx->isAuthRequest()) return ctx->RejectCall(NotAuthenticated);
  if (!ctx->ParseRequest(&request)) {
    RPC_TRACE(-1, "SecureServer: Unable to parse authentication request\n");
    return ctx->RejectCall(NotAuthenticated);
  }
  if (!request.has_challenge()) {
    RPC_TRACE(-1, "SecureServer: Missing challenge in authentication request\n");
    return ctx->RejectCall(NotAuthenticated);
  }
  // The exchange ids decide which side has the flag. With 5 here and 9 at the peer, peerRenews is
  // true and Start gets false. With equal ids, or none in the request, it is false and Start gets
  // true.
  const bool peerRenews =
      request.has_exchangeid() && RpcServer::Get()->exchangeId() < request.exchangeid();
  AuthenticationResp response;
  response.set_status(0);
  response.set_challengeresponse(request.challenge() + 1);
  response.set_exchangeresponse(peerRenews);
  Security::GenerateRandomKey(response.mutable_sessionkey());
  // The session has the key before the reply tells the peer about it.
  ctx->binding->session()->Start(response.sessionkey(), !peerRenews);
  ctx->SendReply(&response);
}

void SecureServer::RefreshTicket(RpcCallContext* ctx) {
  RefreshTicketResp response;
  response.set_status(TakeNewTicket(*ctx));
  ctx->SendReply(&response);
}

}  // namespace vorl::fs
