#include "fs/rpc/incoming.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/stats.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/call.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {
namespace {

constexpr uint32_t Challenge = SecureServerProgramId << 16 | ChallengeResponseProc;

// How much is read from one socket before the others have their turn. It is less for peers that
// have connected to this process, for anybody can do that.
constexpr uint64_t BytesInARow = 4 << 20;
constexpr uint64_t BytesOfPeersInARow = 64 << 10;
constexpr int FramesOfPeersInARow = 4;

// False, and all zeros, if the peer has reset the connection.
bool GetPeer(int sock, sockaddr_in* peer) {
  *peer = {};
  socklen_t size = sizeof *peer;
  const bool connected = getpeername(sock, reinterpret_cast<sockaddr*>(peer), &size) == 0;
  if (peer->sin_family != AF_INET) *peer = {};
  return connected;
}

sockaddr_in PeerOf(int sock) {
  sockaddr_in peer;
  GetPeer(sock, &peer);
  return peer;
}

}  // namespace

Incoming::Incoming(RpcServer* server, int sock, RpcBinding::Connection* conn)
    : server_(server),
      accepted_(!conn),
      conn_(conn),
      secure_(conn ? conn->binding_->secure_ : RpcServer::IsPartOfSecureCluster()),
      peerIp_(conn ? conn->ip_ : 0),
      peerPort_(conn ? conn->binding_->port_ : 0),
      sock_(sock),
      account_(server->accounts().Open(this)) {}

Incoming::~Incoming() = default;

void Incoming::MarkClosed() {
  sock_ = -1;
  ListLink<OpenSockets>::Unlink();
  ListLink<StrangerSockets>::Unlink();
  ListLink<UnfinishedSockets>::Unlink();
  ListLink<WaitingSockets>::Unlink();
  server_->accounts().Close(account_.get());
  // These are freed now and not with this object, for other sockets may need the memory before this
  // round of events is over.
  request_ = nullptr;
  introduction_ = nullptr;
  charge_ = {};
}

void Incoming::DataArrived(bool hungUp) {
  hungUp_ |= hungUp;
  accepted_ ? server_->FinishLater(this) : ReadOn();
}

void Incoming::ReadOn() {
  const int err = server_->Try([this] { return ReadAll(), 0; });
  if (err && !closed()) Close(ENOBUFS);
}

void Incoming::ReadAll() {
  frames_ = 0;
  TakeBuffered();
  const uint64_t most = accepted_ ? BytesOfPeersInARow : BytesInARow;
  for (uint64_t taken = 0; taken < most;) {
    if (closed() || mustWait() || isUnfinished()) return;
    uint64_t asked = 0;
    const ssize_t got = Read(most - taken, &asked);
    if (got <= 0) {
      if (got < 0 && errno == EINTR) continue;
      if (got < 0 && errno == EAGAIN && !hungUp_) return;
      return Close(ECONNRESET);
    }
    TakeBuffered();
    if (closed()) return;
    // A short read has emptied the socket, and what comes next makes a new event. But after a
    // hang-up there are no more events, so the loop reads to the end.
    if (static_cast<uint64_t>(got) < asked && !hungUp_) return;
    taken += got;
  }
  server_->FinishLater(this);
}

// Reads the piece that is arriving and whatever comes behind it, with a single system call. If the
// piece is longer than `most`, reads only `most` bytes of it.
ssize_t Incoming::Read(uint64_t most, uint64_t* asked) {
  constexpr int MaxVectors = 1024;  // the system's limit
  iovec iov[MaxVectors];
  uint64_t direct = 0;
  int count = place_.Fill(iov, MaxVectors, std::min(left_, most), &direct);
  *asked = direct;
  if (count < MaxVectors && (direct == 0 || direct == left_)) {
    iov[count++] = {buffer_ + end_, BufferSize - end_};
    *asked += BufferSize - end_;
  }
  const ssize_t got = readv(sock_, iov, count);
  if (got <= 0) return got;
  const uint64_t placed = std::min<uint64_t>(got, direct);
  place_.Advance(placed);
  left_ -= placed;
  end_ += got - placed;
  return got;
}

void Incoming::TakeBuffered() {
  while (!closed() && !mustWait()) {
    if (piece_ == Piece::Header) {
      if (accepted_ && frames_ == FramesOfPeersInARow) return server_->FinishLater(this);
      if (!TakeHeader()) return;
      ++frames_;
      continue;
    }
    const uint64_t here = std::min<uint64_t>(left_, end_ - begin_);
    place_.CopyIn(buffer_ + begin_, here);
    begin_ += here;
    left_ -= here;
    if (left_ > 0) {
      begin_ = end_ = 0;
      if (accepted_ && isInMidSection()) {
        lastByteEra_ = RpcBindingInstance::Get().timer.era();
        server_->WaitForBytes(this);
      }
      return;
    }
    const Piece arrived = std::exchange(piece_, Piece::Header);
    if (arrived == Piece::Message) MessageArrived();
    if (arrived == Piece::Bulk) EndCall(0);
    if (arrived == Piece::Ticket) TicketArrived();
  }
}

// Takes a frame's header from the buffer. False if some of it is yet to come, or if the socket had
// to be closed.
bool Incoming::TakeHeader() {
  uint8_t* start = buffer_ + begin_;
  const size_t here = end_ - begin_;
  const size_t prefixLen = FramePrefix::Size(secure_);
  if (here >= prefixLen) {
    const FramePrefix prefix = FramePrefix::Read(secure_, start);
    if (prefix.totalLen == 0) {  // no frame: some peers write this to be noticed
      begin_ += prefixLen;
      return true;
    }
    const FramePrefix::Fault fault = prefix.Check(secure_);
    if (fault != FramePrefix::Fault::None) {
      TraceFault(prefix, fault);
      Close(E2BIG);
      return false;
    }
    if (prefix.ticketLen > 0) {
      begin_ += prefixLen;
      TraceStart(prefix);
      ExpectTicket(prefix);
      return !closed();
    }
    if (here >= prefixLen + prefix.hdrLen) {
      begin_ += prefixLen + prefix.hdrLen;
      TraceStart(prefix);
      FrameArrives(prefix, start + prefixLen);
      return true;
    }
  }
  memmove(buffer_, start, here);
  begin_ = 0;
  end_ = here;
  return false;
}

void Incoming::FrameArrives(const FramePrefix& prefix, uint8_t* header) {
  RpcHeader* hdr = server_->EmptyHeader();
  if (!OpenHeader(prefix, header, hdr)) return Close(EFAULT);
  serverStats->rpc.bytesRecd += prefix.totalLen + 4;
  if (cipher_) TakeProposal(*hdr);
  if (hdr->request()) return RequestArrives(prefix, *hdr);
  // A frame that nobody takes is read all the same, to get to the next one.
  Expect(Piece::Unwanted, prefix.msgLen + prefix.BulkLen(secure_));
  if (conn_) return ReplyArrives(prefix, *hdr);
  // A peer may answer a call before it makes one itself. Strangers don't know the call's epoch.
  const auto any = [](const RpcWorkArea&) { return true; };
  if (!RpcBindingInstance::Get().calls.Find(hdr->callid(), hdr->epoch(), any)) return;
  // This is copied, for joining the binding may send what waits there, which overwrites the header.
  const RpcHeader reply = *hdr;
  JoinBinding(reply) ? ReplyArrives(prefix, reply) : Close(EMULTIHOP);
}

void Incoming::TakeProposal(const RpcHeader& hdr) {
  RpcBinding* binding = conn_->binding_;
  const uint32_t keyNum = binding->session()->keyNum();
  binding->session()->TakeProposal(hdr);
  if (binding->session()->keyNum() == keyNum) return;
  RPC_TRACE(2, "Got new session key, changing session key for %d.%d.%d.%d:%d\n",
            PEER_ARGS(binding->GetPeer()));
}

// False if the header isn't what the binding's peer would send.
bool Incoming::OpenHeader(const FramePrefix& prefix, uint8_t* header, RpcHeader* hdr) {
  cipher_ = nullptr;
  if (prefix.encryptMsg) {
    if (!conn_) return false;
    StringRef plain;
    Session* session = conn_->binding_->session();
    const uint32_t keyNum = session->keyNum();
    cipher_ = session->Open(header, prefix.hdrLen, &plain);
    if (session->keyNum() != keyNum) {
      RPC_TRACE(1, "Changing session key for %d.%d.%d.%d:%d\n",
                PEER_ARGS(conn_->binding_->GetPeer()));
    }
    if (cipher_) return ParseRpcHeader(plain, hdr);
    RPC_TRACE(1,
              "Unable to decrypt packet data using session key. Packet from %x:%d appears to be "
              "tampered\n",
              conn_->ip_, conn_->binding_->port_);
    return false;
  }
  if (!ValidateRpcHeader(prefix, header, hdr)) return false;
  // On a secure binding only the peer's RPC layer may answer unencrypted, for it may lack the key.
  const uint32_t program = hdr->program_proc() >> 16;
  if (!secure_ || (conn_ && !hdr->request() && program == ReservedProgramId)) return true;
  const sockaddr_in peer = PeerOf(sock_);
  RPC_TRACE(-1,
            "Received an unencrypted %s %d.%d on secure binding from %d.%d.%d.%d:%d. Closing "
            "connection\n",
            hdr->request() ? "request" : "response for", program, hdr->program_proc() & 0xffff,
            IP_ARGS(ntohl(peer.sin_addr.s_addr)), ntohs(peer.sin_port));
  return false;
}

void Incoming::ExpectTicket(const FramePrefix& prefix) {
  // A ticket comes only with a peer's first request. If the peer has connected to this process,
  // that is its first frame, too.
  if ((conn_ && accepted_) || !prefix.encryptMsg) return Close(EFAULT);
  if (!ChargeFrame(prefix)) return Close(ENOBUFS);
  server_->CloseEvicted();
  if (closed()) return;
  const size_t size = prefix.ticketLen + prefix.hdrLen;
  introduction_ = std::make_unique<Introduction>();
  introduction_->prefix = prefix;
  introduction_->sections.reset(new (std::nothrow) uint8_t[size]);
  if (!introduction_->sections) return Close(ENOBUFS);
  message_ = {introduction_->sections.get(), size};
  Expect(Piece::Ticket, size, IovCursor(&message_, 1));
}

// Charges the frame to its peer, before anything is allocated for it. This may evict other sockets.
// They aren't closed before the header has been used, for closing lets others send, which
// overwrites the header.
bool Incoming::ChargeFrame(const FramePrefix& prefix) {
  charge_ = PeerAccounts::Charge(account_);
  return charge_.Add({.bytes = prefix.SectionsLen(), .requests = 1});
}

void Incoming::TicketArrived() {
  const std::unique_ptr<Introduction>& shown = introduction_;
  const FramePrefix prefix = shown->prefix;
  uint8_t* section = shown->sections.get();
  const StringRef ticket(reinterpret_cast<char*>(section), prefix.ticketLen);
  RpcHeader* hdr = server_->EmptyHeader();
  const uint32_t ip = ntohl(PeerOf(sock_).sin_addr.s_addr);
  int err = shown->ticket.Open(ticket, ip);
  if (!err) {
    cipher_ = std::make_shared<Cipher>();
    cipher_->SetKey(shown->ticket.userKey());
    StringRef plain;
    err = cipher_->DecryptSection(section + prefix.ticketLen, prefix.hdrLen, &plain);
    if (!err && !ParseRpcHeader(plain, hdr)) err = EINVAL;
  }
  if (conn_) {
    // This process has connected to the peer, so the session tells who the peer is, whatever the
    // ticket says.
    const bool isPeer =
        !err && hdr->request() && conn_->binding_->session()->Knows(hdr->sessionkey());
    isPeer ? RequestArrives(prefix, *hdr) : Close(EFAULT);
  } else if (err) {
    RPC_TRACE(1,
              "Unable to decrypt server ticket from %d using server key, ipAddress = %d.%d.%d.%d "
              "Err = %d\n",
              sock_, IP_ARGS(ip), err);
    Expect(Piece::Unwanted, prefix.msgLen + prefix.BulkLen(true));
    if (!Refuse()) Close(EPIPE);
  } else if (hdr->request()) {
    RequestArrives(prefix, *hdr);
  } else {
    Close(EFAULT);
  }
  introduction_ = nullptr;
  charge_ = {};
}

// Tells a stranger that its ticket isn't accepted. Nothing else has been written to this socket, so
// it has room for the frame.
bool Incoming::Refuse() {
  RpcHeader* hdr = server_->EmptyHeader();
  hdr->set_version(1);
  hdr->set_epoch(RpcBinding::DrawEpoch());
  hdr->set_program_proc(ReservedProgramId << 16 | NotAuthenticated);
  hdr->set_sequence(0);
  hdr->set_callid(0);
  hdr->set_request(false);
  OutgoingFrame frame;
  const FrameSeal inClear;
  frame.SetMessage(nullptr);
  frame.SetHeader(*hdr, &inClear);
  iovec all;
  uint64_t size = 0;
  frame.Rest(&all, 1, &size);
  return send(sock_, all.iov_base, size, MSG_NOSIGNAL) == static_cast<ssize_t>(size);
}

void Incoming::RequestArrives(const FramePrefix& prefix, const RpcHeader& hdr) {
  RpcProgram* program = RpcProgram::Lookup(hdr.program_proc() >> 16);
  if (!program) {
    RPC_TRACE(-1, "prog: %d, proc %d, RpcProgram not found\n", hdr.program_proc() >> 16,
              hdr.program_proc() & 0xffff);
    return Close(ENOSYS);
  }
  if (!introduction_ && !ChargeFrame(prefix)) return Close(ENOBUFS);
  request_ = std::make_unique<RpcCallContext>();
  request_->charge_ = std::move(charge_);
  request_->program = program;
  request_->procedureId = hdr.program_proc() & 0xffff;
  // The reply repeats these.
  RpcWorkArea& wa = request_->wa_;
  wa.isReply_ = true;
  wa.callEpoch = hdr.epoch();
  wa.seqNo = hdr.sequence();
  wa.callId = hdr.callid();
  wa.connId = hdr.connid();
  wa.doNotTimeout_ = hdr.donottimeout();
  if (!conn_) {
    wa.isAuthRequest_ = introduction_ && hdr.program_proc() == Challenge;
    if (!JoinBinding(hdr)) return Close(EMULTIHOP);
  }
  if (cipher_ && conn_->IsReplay(wa.connId, wa.seqNo)) return Close(EFAULT);
  if (conn_->binding_->session()->IsOver()) return TicketExpired();
  conn_->CountFrame();
  server_->CloseEvicted();
  if (!closed()) ExpectMessage(prefix, &request_->request);
}

// Gives a stranger its connection. From now on it is a peer, which this process may call too.
bool Incoming::JoinBinding(const RpcHeader& hdr) {
  // A peer without an address of its own could pass for any server that it names.
  sockaddr_in peer;
  if (!GetPeer(sock_, &peer)) return false;
  peerIp_ = ntohl(peer.sin_addr.s_addr);
  peerPort_ = hdr.port();
  RpcBindingInstance& instance = RpcBindingInstance::Get();
  if (introduction_) {
    conn_ = instance.Admit(introduction_->ticket, hdr, request_->isAuthRequest(), peerIp_);
  } else {
    conn_ = instance.FindExistingOrCreateAnon(hdr, peerIp_);
  }
  if (!conn_) {
    RPC_TRACE(-1, "Unable to obtain binding for request from %d.%d.%d.%d:%d. Closing connection\n",
              IP_ARGS(peerIp_), ntohs(peer.sin_port));
    return false;
  }
  ListLink<StrangerSockets>::Unlink();
  conn_->TakeSocket(this);
  return true;
}

void Incoming::TicketExpired() {
  RpcBinding* binding = conn_->binding_;
  RPC_TRACE(0, "Closing the binding %d.%d.%d.%d:%d as ticket obtained for user %d got expired\n",
            IP_ARGS(binding->LowestPeerIp()), binding->port_, binding->session()->peer()->uid());
  binding->CloseAllConnections(ETIME);
}

void Incoming::RequestArrived() {
  RpcBinding* binding = conn_->binding_;
  RpcCallContext* ctx = request_.get();
  ctx->dataLen = bulkLen_;
  ctx->binding = binding;
  ctx->bindingEpoch = binding->epoch();
  ctx->conn_ = conn_;
  ctx->myConnId_ = conn_->myConnId();
  if (binding->secure_) ctx->SetCaller(binding->session()->peer());
  ctx->socketIp = peerIp_;
  ++serverStats->rpc.callsRecd;
  RPC_TRACE(2, ">RequestArrived%d.%d.%d.%d:%d %d.%d e:%d seq:%lld len:%d mtr:%d\n",
            IP_ARGS(conn_->ip_), binding->port_, ctx->program->programId_, ctx->procedureId,
            ctx->wa_.callEpoch, static_cast<long long>(ctx->wa_.seqNo), ctx->request.msgLen(),
            ctx->dataLen);
  if (bulkLen_ > 0) Expect(Piece::Untaken, bulkLen_);
  request_.release()->Dispatch();
}

void Incoming::TakeData(RpcWorkArea* wa, IovCursor place) {
  call_ = wa;
  wa->incoming_ = this;
  Expect(Piece::Bulk, left_, place);
  // Some of the data may have arrived before this call. No event will tell of it any more, so it is
  // read now.
  DataArrived(false);
}

void Incoming::DropData() {
  Expect(Piece::Unwanted, left_);
  DataArrived(false);
}

void Incoming::SessionStarted() {
  // If the answer has come on another connection, this one may be in the middle of any frame.
  if (piece_ != Piece::Withheld) return;
  Expect(Piece::Header, 0);
  DataArrived(false);
}

void Incoming::ReplyArrives(const FramePrefix& prefix, const RpcHeader& hdr) {
  RpcBinding* binding = conn_->binding_;
  const uint32_t program = hdr.program_proc() >> 16;
  const uint32_t procedure = hdr.program_proc() & 0xffff;
  if (program == ReservedProgramId && procedure == NotAuthenticated) {
    return binding->CloseAllConnections(InvalidTicket);
  }
  RpcWorkArea* wa = FindCall(hdr);
  if (!wa && hdr.epoch() != binding->epoch()) {
    RPC_TRACE(0, "Dropping reply, seqno %llu binding epoch %u hdr epoch %u sock %d\n",
              static_cast<unsigned long long>(hdr.sequence()), binding->epoch(), hdr.epoch(),
              sock_);
  }
  // A second reply to the same call doesn't count either, whether the first is still arriving or
  // has arrived.
  if (!wa || wa->incoming_ || wa->responseReceived_) return;
  RPC_TRACE(2, ">ReplyArrived %d.%d.%d.%d:%d %d.%d e:%u seq:%llu len:%d mtr:%llu\n",
            IP_ARGS(conn_->ip_), binding->port_, program, procedure, hdr.epoch(),
            static_cast<unsigned long long>(hdr.sequence()), prefix.msgLen,
            static_cast<unsigned long long>(prefix.BulkLen(secure_)));
  if (hdr.sequence() != wa->seqNo || (secure_ && hdr.connid() != wa->connId)) {
    RPC_TRACE(-1, "Wrong call, closing connection\n");
    return Close(EPROTO);
  }
  conn_->CountFrame();
  call_ = wa;
  wa->incoming_ = this;
  if (program == ReservedProgramId) return EndCall(ENOSYS);
  ExpectMessage(prefix, &wa->reply);
}

// Finds the call that a reply is for. If this process and the peer have connected to each other,
// the peer may answer on either connection.
RpcWorkArea* Incoming::FindCall(const RpcHeader& hdr) const {
  CallTable& calls = RpcBindingInstance::Get().calls;
  const auto isOwn = [this](const RpcWorkArea& wa) { return wa.callBinding == conn_->binding_; };
  RpcWorkArea* own = calls.Find(hdr.callid(), hdr.epoch(), isOwn);
  if (own) return own;
  return calls.Find(hdr.callid(), hdr.epoch(), [&](const RpcWorkArea& wa) {
    // Once a reply is arriving, the connection on which the call has left may be gone.
    return wa.seqNo == hdr.sequence() && !wa.incoming_ && MayAnswer(wa);
  });
}

// Whether a call of another binding has gone to the same peer. On a plain cluster any user of the
// peer's host could make this look so, but doesn't know the epoch of the calls to the peer.
bool Incoming::MayAnswer(const RpcWorkArea& wa) const {
  RpcBinding *own = conn_->binding_, *other = wa.callBinding;
  if (other->secure_) {
    const bool isSamePeer = other->isNamed() || own->session()->peer();
    return isSamePeer && cipher_ && other->session()->SharesKeysWith(*own->session());
  }
  const Incoming& asked = *wa.conn->incoming();
  return !own->secure_ && peerPort_ && asked.peerPort_ == peerPort_ &&
         (asked.peerIp_ == peerIp_ || other->HasIp(peerIp_));
}

void Incoming::ExpectMessage(const FramePrefix& prefix, IncomingMessage* message) {
  bulkLen_ = prefix.BulkLen(secure_);
  msgXor_ = prefix.msgXor;
  message_ = {message->MakeRoom(prefix.msgLen), prefix.msgLen};
  // The rest of a reply is read all the same, for other calls wait for theirs on this connection.
  if (!message_.iov_base) return call_ ? EndCall(ENOMEM) : Close(ENOBUFS);
  Expect(Piece::Message, prefix.msgLen, IovCursor(&message_, 1));
}

void Incoming::MessageArrived() {
  if (!MessageIsSound()) return Close(EFAULT);
  if (request_) return RequestArrived();
  if (bulkLen_ == 0) {
    // The frames behind the answer to a challenge may need the session key that came with it.
    // Challenge::Finish calls SessionStarted only for the connection on which it has asked, but the
    // server may answer on another one.
    if (call_->isAuthRequest_ && call_->conn == conn_) Expect(Piece::Withheld, 0);
    return EndCall(0);
  }
  IovCursor place;
  const int err = call_->reply.PlaceData(bulkLen_, &place);
  Expect(err ? Piece::Unwanted : Piece::Bulk, bulkLen_, place);
  if (err) EndCall(err);
  if (bulkLen_ > end_ - begin_) {
    // The sender waits to hear that the first part came before it sends more.
    const int on = 1;
    setsockopt(sock_, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
  }
}

bool Incoming::MessageIsSound() {
  IncomingMessage& arrived = request_ ? request_->request : call_->reply;
  if (cipher_) {
    if (arrived.Decrypt(cipher_.get())) return true;
    const RpcWorkArea& wa = request_ ? request_->wa_ : *call_;
    RPC_TRACE(1, "Unable to decrypt message for prog %d, proc %d\n", wa.programId, wa.procedureId);
    return false;
  }
  const uint8_t found = ComputeXor(arrived.msg(), arrived.msgLen());
  if (found == msgXor_) return true;
  RPC_TRACE(1, "proto xor failed, msgLen %u expected %u found %u \n", arrived.msgLen(), msgXor_,
            found);
  return false;
}

void Incoming::EndCall(int err) {
  RpcWorkArea* wa = std::exchange(call_, nullptr);
  wa->incoming_ = nullptr;
  if (wa->state_ == RpcWorkArea::State::Xmitting) {
    // The call's buffers are still being sent, so it ends once they have left.
    wa->responseReceived_ = true;
    wa->err = err;
  } else {
    wa->Complete(err);
  }
}

void Incoming::ForgetCall() {
  call_ = nullptr;
  Expect(Piece::Unwanted, left_ + (piece_ == Piece::Message ? bulkLen_ : 0));
}

void Incoming::Expect(Piece piece, uint64_t size, IovCursor place) {
  piece_ = piece;
  left_ = size;
  place_ = place;
}

void Incoming::Close(int err) {
  if (conn_) {
    conn_->CloseConnection(err);
  } else {
    server_->CloseSocket(this);
  }
}

void Incoming::TraceStart(const FramePrefix& prefix) const {
  constexpr int Above = 4;
  if (RpcTrace::level() <= Above) return;
  const sockaddr_in peer = PeerOf(sock_);
  RPC_TRACE(Above,
            "*** Start: tLen %d, ticketLen %d, hdrLen %d, reqLen %d, received from "
            "%d.%d.%d.%d:%d\n",
            prefix.totalLen, prefix.ticketLen, prefix.hdrLen, prefix.msgLen,
            IP_ARGS(ntohl(peer.sin_addr.s_addr)), ntohs(peer.sin_port));
}

void Incoming::TraceFault(const FramePrefix& prefix, FramePrefix::Fault fault) const {
  const sockaddr_in peer = PeerOf(sock_);
  const uint32_t ip = ntohl(peer.sin_addr.s_addr);
  const int port = ntohs(peer.sin_port);
  if (fault == FramePrefix::Fault::TotalLen) {
    RPC_TRACE(-1, "totalLen bad, %d, received from %d.%d.%d.%d:%d\n", prefix.totalLen, IP_ARGS(ip),
              port);
  } else if (fault == FramePrefix::Fault::HdrLen) {
    RPC_TRACE(-1, "hdrlen bad, %d, received from %d.%d.%d.%d:%d\n", prefix.hdrLen, IP_ARGS(ip),
              port);
  } else {
    RPC_TRACE(-1,
              "lengths all wrong total=%d, ticket=%d, hdr=%d, msg=%d, received from "
              "%d.%d.%d.%d:%d\n",
              prefix.totalLen, prefix.ticketLen, prefix.hdrLen, prefix.msgLen, IP_ARGS(ip), port);
  }
}

}  // namespace vorl::fs
