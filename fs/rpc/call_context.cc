#include "fs/rpc/call_context.h"

#include <google/protobuf/message_lite.h>
#include <sys/socket.h>

#include <cerrno>
#include <memory>
#include <new>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/stats.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"

namespace vorl::fs {

void RpcCallContext::SetCaller(const PeerTicket* ticket) {
  validCreds = ticket;
  allowImpersonation = binding->allowImpersonation_ || (ticket && ticket->allowImpersonation());
  if (!ticket) return;
  creds = ticket->creds();
  keyType = ticket->keyType();
  impersonationScoped = ticket->impersonationScoped();
  isTenantUser_ = ticket->isTenantUser();
}

void RpcCallContext::Dispatch() {
  dataWaits_ = dataLen > 0;
  if (conn_) conn_->RequestArrived();
  const auto arrived = [](void* arg, int) {
    auto* ctx = static_cast<RpcCallContext*>(arg);
    ctx->AnswerBy([ctx] { ctx->program->RequestArrived(ctx); });
  };
  GlobalDispatch::ExecuteAt(program->CpuQ(procedureId), arrived, this, 0, 0, &wa_.globalWA);
}

bool RpcCallContext::ParseRequest(google::protobuf::MessageLite* msg) const {
  // This parses in two steps, for ParseFromArray would report a missing field on standard error,
  // where no limit on log lines holds.
  return msg->ParsePartialFromArray(request.msg(), static_cast<int>(request.msgLen())) &&
         msg->IsInitialized();
}

void RpcCallContext::GetData(int iovlen, const iovec* iov, CallbackFunc doneCB, void* cbarg,
                             int atQid) {
  if (IovCursor::TotalLen(iov, iovlen) < dataLen) iovlen = 0;
  place_ = IovCursor(iov, iovlen);
  const auto read = [](void* arg, int) { static_cast<RpcCallContext*>(arg)->ReadData(); };
  StartStep(read, doneCB, cbarg, atQid);
}

void RpcCallContext::SendReply(const google::protobuf::MessageLite* reply, int iovlen,
                               const iovec* iov, CallbackFunc doneCB, void* cbarg, int atQid) {
  replySentCB_ = doneCB;
  replySentArg_ = cbarg;
  replyErr_ = wa_.frame.SetMessage(reply, iovlen, iov);
  if (replyErr_) return RejectCall(UnknownProcedure, atQid);
  // The peer is charged here and not on the RPC thread, whose queue has no bound.
  const uint64_t msgLen = reply || iovlen == 1 ? wa_.frame.msgLen() : 0;
  overdrawn_ = !isLocal() && !charge_.Add({.bytes = msgLen});
  if (overdrawn_) wa_.frame.FreeMem();
  // The reply may wait long until its peer reads it, so the request is freed now. But vectors may
  // point into the request, and then it has to stay.
  if (iovlen == 0) request.FreeMem();
  StartAnswer(program->programId_, procedureId, atQid);
}

void RpcCallContext::RejectCall(RejectReason reason, int atQid) {
  request.FreeMem();
  wa_.frame.SetMessage(nullptr);
  StartAnswer(ReservedProgramId, reason, atQid);
}

void RpcCallContext::FailForMemory() {
  replyErr_ = ENOMEM;
  StartAnswer(program->programId_, procedureId, MyCpuQid());
}

void RpcCallContext::StartAnswer(uint16_t programId, uint16_t procedure, int atQid) {
  wa_.programId = programId;
  wa_.procedureId = procedure;
  const auto answer = [](void* arg, int) { static_cast<RpcCallContext*>(arg)->Answer(); };
  StartStep(answer, Answered, this, atQid);
}

void RpcCallContext::StartStep(CallbackFunc step, CallbackFunc doneCB, void* cbarg, int atQid) {
  wa_.doneCB_ = doneCB;
  wa_.cbarg_ = cbarg;
  wa_.callBinding = binding;
  wa_.timeoutMillis_ = RpcBinding::TimeoutMillis();
  wa_.srcCpuQid_ = atQid;
  GlobalDispatch::ExecuteAt(CpuQ_Rpc, step, this, 0, 0, &wa_.globalWA);
}

// All functions below run on the RPC thread.

void RpcCallContext::ReadData() {
  if (dataLen == 0) return wa_.Complete(0);
  if (!place_.hasRoom() || !dataWaits_) return wa_.Complete(EINVAL);
  if (callerWA_) {
    dataWaits_ = false;
    callerWA_->frame.CopyData(place_);
    return wa_.Complete(0);
  }
  RpcBinding::Connection* conn = LiveConnection();
  if (!conn) return wa_.Complete(WhyGone());
  dataWaits_ = false;
  wa_.state_ = RpcWorkArea::State::InDataRead;
  RpcBindingInstance::Get().timer.RememberWA(&wa_);
  conn->incoming()->TakeData(&wa_, place_);
}

void RpcCallContext::Answer() {
  if (callerWA_) return AnswerLocally();
  RpcBinding::Connection* conn = LiveConnection();
  if (!conn) return wa_.Complete(WhyGone());
  conn->RequestAnswered();
  // A lack of memory isn't answered with a rejection, which would tell that the procedure is
  // unknown.
  if (overdrawn_ || replyErr_ == ENOMEM) {
    conn->CloseConnection(ENOBUFS);
    return wa_.Complete(overdrawn_ ? ENOBUFS : ENOMEM);
  }
  RPC_TRACE(3, "<Rpc %d.%d.%d.%d:%d %d.%d e:%d seq:%lld callId %u  connId %u len:%d\n",
            IP_ARGS(binding->LowestPeerIp()), binding->port_, wa_.programId, wa_.procedureId,
            wa_.callEpoch, static_cast<long long>(wa_.seqNo), wa_.callId, wa_.connId,
            static_cast<int>(wa_.frame.msgLen()));
  const bool dropData = std::exchange(dataWaits_, false);
  RpcBindingInstance::Get().timer.RememberWA(&wa_);
  conn->Send(&wa_);
  // By now this context may have been deleted, and the socket closed.
  if (dropData && conn->incoming()) conn->incoming()->DropData();
}

void RpcCallContext::AnswerLocally() {
  const OutgoingFrame& from = wa_.frame;
  IncomingMessage& to = callerWA_->reply;
  int err = 0;
  if (replyErr_ == ENOMEM) {
    err = ENOMEM;
  } else if (wa_.programId == ReservedProgramId) {
    err = wa_.procedureId == NotAuthenticated ? InvalidTicket : ENOSYS;
  } else if (uint8_t* room = to.MakeRoom(from.msgLen())) {
    from.CopyMessage(room);
    IovCursor place;
    if (from.bulkLen() > 0) err = to.PlaceData(from.bulkLen(), &place);
    if (!err) from.CopyData(place);
  } else {
    err = ENOMEM;
  }
  callerWA_->Complete(err);
  wa_.Complete(0);
}

void RpcCallContext::Answered(void* arg, int err) {
  std::unique_ptr<RpcCallContext> ctx(static_cast<RpcCallContext*>(arg));
  const CallbackFunc doneCB = ctx->replySentCB_;
  void* cbarg = ctx->replySentArg_;
  if (ctx->replyErr_) err = ctx->replyErr_;
  ctx.reset();
  if (doneCB) doneCB(cbarg, err);
}

// Answers the connection that brought the request, or null if it has been closed. The reply is of
// no use on another one: when a connection closes, the peer gives up the calls that it sent there.
RpcBinding::Connection* RpcCallContext::LiveConnection() const {
  // With another epoch the binding may belong to another peer, and the connection may be deleted.
  if (binding->epoch() != bindingEpoch) return nullptr;
  return conn_->myConnId() == myConnId_ ? conn_ : nullptr;
}

int RpcCallContext::WhyGone() const {
  return binding->epoch() == bindingEpoch ? ENOTCONN : ESTALE;
}

bool RpcCallContext::GetEnds(sockaddr_in* peer, sockaddr_in* me) const {
  const RpcBinding::Connection* conn = LiveConnection();
  if (!conn) return false;
  const int sock = conn->incoming()->sock();
  socklen_t peerSize = sizeof *peer, mySize = sizeof *me;
  return getpeername(sock, reinterpret_cast<sockaddr*>(peer), &peerSize) == 0 &&
         getsockname(sock, reinterpret_cast<sockaddr*>(me), &mySize) == 0;
}

void RpcBinding::LocalRequest(RpcWorkArea* wa) {
  RpcProgram* program = RpcProgram::Lookup(wa->programId);
  if (!program) return wa->Complete(ENOSYS);
  const OutgoingFrame& from = wa->frame;
  if (from.msgLen() > MaxMsgLen) return wa->Complete(E2BIG);
  std::unique_ptr<RpcCallContext> ctx(new (std::nothrow) RpcCallContext);
  uint8_t* room = ctx ? ctx->request.MakeRoom(from.msgLen()) : nullptr;
  if (!room) return wa->Complete(ENOMEM);
  from.CopyMessage(room);
  ctx->program = program;
  ctx->procedureId = wa->procedureId;
  ctx->dataLen = from.bulkLen();
  ctx->binding = this;
  ctx->bindingEpoch = epoch_;
  ctx->callerWA_ = wa;
  wa->callEpoch = epoch_;
  ++serverStats->rpc.localCallsRecd;
  RPC_TRACE(3, ">LRpc %d.%d.%d.%d:%d %d.%d len:%d dlen:%d\n", IP_ARGS(LowestPeerIp()), port_,
            wa->programId, wa->procedureId, ctx->request.msgLen(), ctx->dataLen);
  ctx.release()->Dispatch();
}

}  // namespace vorl::fs
