#include "fs/rpc/connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/host/standard_streams.h"
#include "fs/common/stats.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/server.h"

namespace vorl::fs {

int RpcBinding::Connection::ConnectTo() {
  const int sock = KeepOffStandard(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (sock < 0) {
    const int err = errno;
    RPC_TRACE(-1, "socket: error %d\n", err);
    return err;
  }
  RpcServer::StartKeepalive(sock);
  const int on = 1;
  setsockopt(sock, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  sockaddr_in peer = {};
  peer.sin_family = AF_INET;
  peer.sin_port = htons(binding_->port_);
  peer.sin_addr.s_addr = htonl(ip_);
  if (connect(sock, reinterpret_cast<sockaddr*>(&peer), sizeof peer) != 0 && errno != EINPROGRESS) {
    const int err = errno;
    RPC_TRACE(-1, "connect: failed to connect to %d.%d.%d.%d(%d) error: %d\n", IP_ARGS(ip_),
              binding_->port_, err);
    close(sock);
    return err;
  }
  Incoming* const incoming = RpcServer::Get()->AddSocket(sock, this);
  if (!incoming) return errno;
  if (incoming_) RpcServer::Get()->CloseSocket(incoming_);
  incoming_ = incoming;
  connectState_ = Connecting;
  if (RpcServer::Get()->doVmSplice()) pipe_.emplace();
  return 0;
}

void RpcBinding::Connection::Writable() {
  if (connectState_ == Connecting) {
    NotifyConnected();
  } else if (writeNotifyEnabled_) {
    NotifyReadyToWrite();
  }
}

void RpcBinding::Connection::NotifyConnected() {
  int err = 0;
  socklen_t size = sizeof err;
  getsockopt(incoming_->sock(), SOL_SOCKET, SO_ERROR, &err, &size);
  if (err) {
    RPC_TRACE(0, "connect failed, ip %x, port %d, sock %d, err %d\n", ip_, binding_->port_,
              incoming_->sock(), err);
    return CloseConnection(err);
  }
  SetConnected();
}

void RpcBinding::Connection::TakeSocket(Incoming* incoming) {
  incoming_ = incoming;
  SetConnected();
}

void RpcBinding::Connection::SetConnected() {
  sockaddr_in me = {};
  socklen_t size = sizeof me;
  getsockname(incoming_->sock(), reinterpret_cast<sockaddr*>(&me), &size);
  myIp_ = ntohl(me.sin_addr.s_addr);
  myConnId_ = ++binding_->nextConnId_;
  if (!binding_->MustAuthenticate()) {
    connectState_ = Connected;
    return binding_->SetConnected();
  }
  connectState_ = Authenticating;
  if (!binding_->challenged_) binding_->Authenticate(this);
}

void RpcBinding::Connection::InitiateCall(RpcWorkArea* wa) {
  wa->seqNo = ++sequence_;
  wa->callEpoch = binding_->epoch_;
  wa->connId = myConnId_;
  RpcBindingInstance::Get().calls.Add(wa);
  Send(wa);
}

void RpcBinding::Connection::Send(RpcWorkArea* wa) {
  wa->conn = this;
  if (const int err = RpcServer::Get()->Try([this, wa] { return Frame(wa); })) {
    sequence_ -= !wa->isReply_;  // so the next request gets this number
    // If a reply can't be sent, the connection is closed, or the peer would go on waiting for it.
    // E2BIG: the longest replies are too long once they are encrypted.
    if (wa->isReply_ && (err == ENOMEM || err == E2BIG)) {
      CloseConnection(err == ENOMEM ? ENOBUFS : err);
    }
    return wa->Complete(err);
  }
  wa->state_ = RpcWorkArea::State::Xmitting;
  xmitQ_.PushBack(wa);
  toWrite_ += wa->frame.size();
  RpcServer::Get()->FlushLater(this);
}

int RpcBinding::Connection::Frame(RpcWorkArea* wa) {
  RpcHeader* hdr = RpcServer::Get()->EmptyHeader();
  FrameSeal seal;
  if (binding_->secure_) {
    seal = Seal(*wa, hdr);
    // Only one frame may leave unencrypted: the refusal of a ticket.
    if (!seal.cipher && !wa->isRefusal()) return ESTALE;
  }
  FillHeader(*wa, hdr);
  return wa->frame.SetHeader(*hdr, binding_->secure_ ? &seal : nullptr);
}

FrameSeal RpcBinding::Connection::Seal(const RpcWorkArea& wa, RpcHeader* hdr) {
  Session& session = binding_->session_;
  if (wa.isRefusal()) return {};
  if (wa.isReply_) return wa.isAuthRequest_ ? session.AnswerChallenge() : session.Seal(hdr);
  // The first request to a server shows the ticket. A peer that has connected to this process needs
  // none.
  return sequence_ == 1 && !binding_->anon_ ? session.Introduce(hdr) : session.Seal(hdr);
}

bool RpcBinding::Connection::IsReplay(uint32_t connId, uint64_t sequence) {
  if (connId == 0) {
    RPC_TRACE(1, "Connection id missing in Rpc header from %d\n", incoming_->sock());
    return true;
  }
  if (peerConnId_ == 0) {
    if (binding_->session_.HasSeenConnection(connId, ip_)) return true;
    binding_->session_.RememberConnection(connId, ip_);
    peerConnId_ = connId;
  }
  if (peerConnId_ != connId) {
    RPC_TRACE(1, "Connection id is incorrect in Rpc header, expected %u, got %u\n", peerConnId_,
              connId);
    return true;
  }
  if (sequence <= lastSeenSequence_) {
    RPC_TRACE(1, "Sequence number of request went back in time, last seen %lld, got %lld\n",
              static_cast<long long>(lastSeenSequence_), static_cast<long long>(sequence));
    return true;
  }
  lastSeenSequence_ = sequence;
  return false;
}

void RpcBinding::Connection::FillHeader(const RpcWorkArea& wa, RpcHeader* hdr) const {
  hdr->set_version(1);
  hdr->set_epoch(wa.callEpoch);
  hdr->set_program_proc(wa.programId << 16 | wa.procedureId);
  hdr->set_sequence(wa.seqNo);
  hdr->set_callid(wa.callId);
  hdr->set_request(!wa.isReply_);
  hdr->set_connid(wa.connId);
  if (wa.doNotTimeout_ || wa.asksForPatience_) hdr->set_donottimeout(true);
  if (binding_->SendHostId()) hdr->set_myid(RpcServer::Get()->hostId());
  hdr->set_flags(binding_->flags_ & 0xff & ~RpcBinding::Unsent);
  if (!binding_->isApart_) AddOwnAddresses(hdr);
}

// Tells the peer where this process listens.
void RpcBinding::Connection::AddOwnAddresses(RpcHeader* hdr) const {
  const HostAddresses& host = HostAddresses::Get();
  const uint32_t flags = binding_->flags_;
  const bool externalOnly = !host.external.empty() && flags && !(flags & AdvertiseLocalIps);
  const auto add = [hdr](const std::vector<uint32_t>& ips, uint16_t port) {
    if (ips.empty()) return;
    for (uint32_t ip : ips) hdr->add_ipaddr(ip);
    hdr->set_port(ListenPort(port));
  };
  if (flags & AdvertiseExternalIps) add(host.external, host.externalPort);
  if (!externalOnly) add(host.local, binding_->listenPort_);
  LimitHeader(hdr, myIp_, binding_->secure_);
}

void RpcBinding::Connection::NotifyReadyToWrite() {
  writeNotifyEnabled_ = false;
  for (;;) {
    if (xmitQ_.empty()) {
      toWrite_ = 0;
      binding_->SendWaiting();
      if (xmitQ_.empty()) return;
    }
    const ssize_t written = Write();
    if (written >= 0) {
      Written(written);
    } else if (errno != EINTR) {
      writeNotifyEnabled_ = true;
      if (errno == EAGAIN) return;
      RPC_TRACE(0, "ntrw: Hard error %d, sock %d\n", errno, incoming_->sock());
      // The peer has gone, but may have answered before.
      return incoming_->DataArrived(true);
    }
  }
}

// Writes the frames that wait: all together, or only the first one if its data goes through the
// pipe.
ssize_t RpcBinding::Connection::Write() {
  constexpr int MaxVectors = 1024;  // the system's limit
  iovec iov[MaxVectors];
  int count = 0;
  uint64_t bytes = 0;
  RpcWorkArea* wa = xmitQ_.Front();
  // A reply's pages are copied, for their owner gets them back as soon as the reply has left.
  const bool canSplice = !wa->isReply_ && wa->frame.dataLeft() >= SplicePipe::PageSize;
  if (pipe_ && (pipe_->holdsData() || canSplice)) {
    count = wa->frame.Rest(iov, MaxVectors, &bytes);
    const bool headLeft = wa->frame.left() > wa->frame.dataLeft();
    const uint64_t movedBefore = pipe_->moved();
    const ssize_t written = pipe_->Write(incoming_->sock(), iov, count, headLeft);
    wa->spliced_ |= pipe_->moved() > movedBefore;
    return written;
  }
  for (; wa && count < MaxVectors; wa = xmitQ_.Next(wa)) {
    count += wa->frame.Rest(iov + count, MaxVectors - count, &bytes);
  }
  msghdr out = {};
  out.msg_iov = iov;
  out.msg_iovlen = count;
  return sendmsg(incoming_->sock(), &out, MSG_NOSIGNAL);
}

void RpcBinding::Connection::Written(uint64_t bytes) {
  while (bytes > 0) {
    RpcWorkArea* wa = xmitQ_.Front();
    const uint64_t ofFrame = std::min(bytes, wa->frame.left());
    wa->frame.Advance(ofFrame);
    bytes -= ofFrame;
    if (wa->frame.left() == 0) FrameSent(wa);
  }
}

void RpcBinding::Connection::FrameSent(RpcWorkArea* wa) {
  serverStats->rpc.bytesSent += wa->frame.size();
  if (wa->isReply_) return wa->Complete(0);
  wa->state_ = RpcWorkArea::State::WaitingForReply;
  awaiting_.PushBack(wa);
  if (wa->responseReceived_) wa->Complete(wa->err);
}

bool RpcBinding::Connection::isCutOff() const {
  tcp_info line = {};
  socklen_t size = sizeof line;
  getsockopt(incoming_->sock(), IPPROTO_TCP, TCP_INFO, &line, &size);
  // On a slow line, the first pause may already be long.
  if (line.tcpi_retransmits < 2) return false;
  // The system doubles its pause each time, up to 2 minutes. So twice the pause is more than the
  // time for which the bytes have waited.
  constexpr uint64_t MostMillis = 200'000;
  return 2 * (line.tcpi_rto / 1000) >= std::min(TimeoutMillis(), MostMillis);
}

void RpcBinding::Connection::CloseConnection(int err) {
  if (!incoming_) return;
  RPC_TRACE(2, "Closing conn %x, anon %d\n", ip_, binding_->anon_);
  const bool mustReset = (pipe_ && pipe_->moved() > 0) || isCutOff();
  Incoming* incoming = std::exchange(incoming_, nullptr);
  if (mustReset) {
    // Callers get their pages back, or send their requests again, so the system must stop sending
    // them. This resets the connection, even if another process holds the socket too.
    const sockaddr nobody = {.sa_family = AF_UNSPEC, .sa_data = {}};
    connect(incoming->sock(), &nobody, sizeof nobody);
  }
  pipe_.reset();
  RpcServer::Get()->CloseSocket(incoming);
  connectState_ = Disconnect;
  writeNotifyEnabled_ = false;
  sendHostId_ = true;
  seenFrames_ = 0;
  myConnId_ = 0;
  sequence_ = 0;
  peerConnId_ = 0;
  lastSeenSequence_ = 0;
  toWrite_ = 0;
  unanswered_ = 0;
  ListLink<ToBeFlushed>::Unlink();
  if (binding_->challenged_ == this) binding_->challenged_ = nullptr;

  // The reply that was arriving here is lost. Its request may still be leaving
  // on another connection.
  if (incoming->call()) incoming->EndCall(err);
  while (RpcWorkArea* wa = awaiting_.PopFront()) {
    // A reply that is arriving on another connection ends its call there.
    if (!wa->incoming_) wa->Complete(err);
  }
  List<RpcWorkArea, InSendQueue> unsent;
  while (RpcWorkArea* wa = xmitQ_.PopFront()) {
    if (wa->responseReceived_) {
      wa->Complete(wa->err);
    } else if (wa->isReply_ || wa->isAuthRequest_) {
      wa->Complete(err);
    } else if (wa->incoming_) {
      wa->state_ = RpcWorkArea::State::WaitingForReply;
    } else {
      wa->state_ = RpcWorkArea::State::WaitingToXmit;
      wa->spliced_ = false;
      // No reply can be for this call until its request has been framed again.
      wa->callEpoch = 0;
      wa->ListLink<InCallTable>::Unlink();
      unsent.PushBack(wa);
    }
  }
  binding_->waiting_.TakeFront(&unsent);
  binding_->ConnectionClosed(err);
}

void RpcBinding::Connection::CloseForGood() {
  CloseConnection(ECONNREFUSED);
  connectState_ = BlackList;
}

void RpcBinding::Connection::Describe(RpcConnectionInfo* info) const {
  info->set_binding(reinterpret_cast<uintptr_t>(binding_));
  info->set_ip(ip_);
  info->set_port(binding_->port_);
  info->set_sock(incoming_ ? incoming_->sock() : -1);
  info->set_state(connectState_);
  info->set_wkconnection(ListLink<InWellKnownTable>::linked());
  info->set_anon(binding_->anon_);
  info->set_onc(false);
  info->set_writenotifyenabled(writeNotifyEnabled_);
  info->set_readnotifydisabled(false);
  info->set_vmspliceenabled(pipe_.has_value());
  info->set_natip(binding_->natIp_);
  info->set_connid(myConnId_);
  const uint16_t externalPort = HostAddresses::Get().externalPort;
  info->set_extport(externalPort ? externalPort : ListenPort(binding_->listenPort_));
  info->set_peerid(binding_->peerId_);
  info->set_flags(binding_->flags_);
  info->set_sessionkeyserver(binding_->session_.isRenewer());
}

void RpcBinding::Connection::TraceTimeout(const RpcWorkArea& wa) const {
  if (binding_->numIps_ < 2) return;
  RPC_TRACE(-1, "Timing out request %u.%u sent to %u.%u.%u.%u:%u\n", wa.programId, wa.procedureId,
            IP_ARGS(ip_), binding_->port_);
  CodeOf([this] {  // a log line isn't worth an exception
    return RPC_TRACE(-1, "Other ips are:%s\n", IpsAsText(binding_->Ips()).c_str()), 0;
  });
}

}  // namespace vorl::fs
