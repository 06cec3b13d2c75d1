#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/random.h"
#include "fs/common/stats.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {

std::atomic<int> RpcBinding::timeoutSeconds_{RpcBinding::MaxTimeout};
std::atomic<int> RpcBinding::connectTimeoutMillis_{0};

uint64_t RpcBinding::TimeoutMillis() {
  return uint64_t{1000} * std::max(0, timeoutSeconds_.load());
}

RpcBinding::~RpcBinding() = default;

uint32_t RpcBinding::LowestPeerIp() {
  if (const uint32_t lowest = lowestIp_) return lowest;
  const auto isLower = [](const auto& a, const auto& b) { return a->ip_ < b->ip_; };
  if (numIps_ > 0) lowestIp_ = (*std::min_element(peer_, peer_ + numIps_, isLower))->ip_;
  return lowestIp_;
}

uint16_t RpcBinding::ListenPort(uint16_t listenPort) {
  const RpcServer* server = RpcServer::Get();
  return listenPort == 0 && server ? server->port() : listenPort;
}

bool RpcBinding::HasIp(uint32_t ip) const {
  const auto leadsThere = [ip](const std::unique_ptr<Connection>& conn) { return conn->ip_ == ip; };
  return std::any_of(peer_, peer_ + numIps_, leadsThere);
}

std::vector<uint32_t> RpcBinding::Ips() const {
  std::vector<uint32_t> ips;
  for (int i = 0; i < numIps_; ++i) ips.push_back(peer_[i]->ip_);
  return ips;
}

void RpcBinding::SendRequest(RpcWorkArea* wa) {
  LookForNewTicket();
  wa->callBinding = this;
  const auto start = [](void* arg, int) {
    auto* wa = static_cast<RpcWorkArea*>(arg);
    wa->callBinding->NewCall(wa);
  };
  GlobalDispatch::SaveCpuQidAndExecuteAt(CpuQ_Rpc, &wa->srcCpuQid_, start, wa, 0, 0, &wa->globalWA);
}

void RpcBinding::NewCall(RpcWorkArea* wa) {
  constexpr uint16_t NoTimeout = 0x8000;
  wa->callBinding = this;
  wa->doNotTimeout_ = wa->procedureId & NoTimeout;
  wa->procedureId &= ~NoTimeout;
  wa->callEpoch = 0;

  if (connectState_ == Local) return LocalRequest(wa);
  // Only the peer can connect an anonymous binding again.
  if (anon_ && connectState_ == Disconnect) CloseBinding(EADDRNOTAVAIL);
  if (connectState_ == Unusable) return wa->Complete(EADDRNOTAVAIL);

  Remember(wa);
  waiting_.PushBack(wa);
  if (connectState_ == Connected) {
    SendWaiting();
  } else if (connectState_ == Disconnect || ShouldRedial()) {
    ConnectToPeer();
  }
}

// Whether it is time to connect with new sockets, for the present ones have waited too long. While
// no answer comes, the system pauses longer before each further try, up to a minute. New sockets
// begin with short pauses.
bool RpcBinding::ShouldRedial() {
  const auto waitsInVain = [](const std::unique_ptr<Connection>& conn) {
    return conn->connectState() == Connecting && conn->isCutOff();
  };
  if (connectState_ != Connecting || doNotTimeout_) return false;
  if (std::none_of(peer_, peer_ + numIps_, waitsInVain)) return false;
  // A call without a time-out ends only when the system gives up the present sockets.
  RpcWorkArea* wa = waiting_.Front();
  while (wa && !wa->doNotTimeout_) wa = waiting_.Next(wa);
  return !wa;
}

// Numbers a new call and starts its time-out.
void RpcBinding::Remember(RpcWorkArea* wa) {
  wa->responseReceived_ = false;
  wa->spliced_ = false;
  wa->callId = ++nextCallId_;
  ++serverStats->rpc.callsMade;
  RPC_TRACE(3, ">Rpc %d.%d.%d.%d:%d %d.%d e:%u callid:%u\n", IP_ARGS(LowestPeerIp()), port_,
            wa->programId, wa->procedureId, epoch_, wa->callId);
  RpcBindingInstance::Get().timer.RememberWA(wa);
  wa->state_ = RpcWorkArea::State::WaitingToXmit;
}

void RpcBinding::ConnectToPeer() {
  ListLink<OldLogins>::Unlink();  // this login uses the newest ticket
  if (const int failure = secure_ ? TakeNewestTicket() : 0) return CloseBinding(failure);
  connectState_ = Connecting;
  bool started = false;
  int err = ECONNREFUSED;  // if no address may be tried
  for (int i = 0; i < numIps_; ++i) {
    if (peer_[i]->connectState() == BlackList) continue;
    const int failure = peer_[i]->ConnectTo();
    RPC_TRACE(2, "Connect to peer %x %d, err %d\n", peer_[i]->ip_, port_, failure);
    if (failure) err = failure;
    started |= peer_[i]->connectState() == Connecting;
  }
  if (!started) CloseBinding(err);
}

void RpcBinding::SetConnected() {
  BeginEpoch();
  connectState_ = Connected;
  refusal_ = 0;
  // This comes before SendWaiting, so that further connections show a ticket that was renewed
  // meanwhile.
  EndAttempt();
  SendWaiting();
}

void RpcBinding::EndAttempt() {
  std::vector<std::function<void()>> steps;
  steps.swap(afterAttempt_);
  for (const auto& step : steps) step();
}

uint32_t RpcBinding::DrawEpoch() {
  constexpr uint32_t OfClosedBinding = 1;
  uint32_t epoch = 0;
  while (epoch <= OfClosedBinding) GenerateRandomBlock(&epoch, sizeof epoch);
  return epoch;
}

// Draws a new epoch when the first connection has come up.
void RpcBinding::BeginEpoch() {
  if (connectState_ == Connected || connectState_ == Authenticating) return;
  epoch_ = DrawEpoch();
}

void RpcBinding::SendWaiting() {
  if (hasOldLogin()) return;
  while (!waiting_.empty()) {
    Connection* conn = PickIdle();
    if (!conn) return;
    conn->InitiateCall(waiting_.PopFront());
  }
}

// Picks a connection that can take a call. The connections take turns, so that all of them are
// used.
RpcBinding::Connection* RpcBinding::PickIdle() {
  const int ips = numIps_;
  for (int i = 0; i < ips; ++i) {
    Connection* conn = peer_[nextXmitPeer_ % ips].get();
    nextXmitPeer_ = (nextXmitPeer_ + 1) % ips;
    if (conn->CanTake()) return conn;
  }
  return nullptr;
}

void RpcBinding::ConnectionClosed(int err) {
  const auto in = [this](ConnectState state) -> Connection* {
    for (int i = 0; i < numIps_; ++i) {
      if (peer_[i]->connectState() == state) return peer_[i].get();
    }
    return nullptr;
  };
  if (in(Connected)) return SendWaiting();
  session_.End();
  if (Connection* next = in(Authenticating)) {
    if (!challenged_) Authenticate(next);
  } else if (in(Connecting)) {
    connectState_ = Connecting;
  } else {
    CloseBinding(err);
  }
}

void RpcBinding::CloseAllConnections(int err) {
  RPC_TRACE(0, "Closing all connections of %d.%d.%d.%d:%d with err %d\n", IP_ARGS(LowestPeerIp()),
            port_, err);
  for (int i = 0; i < numIps_; ++i) peer_[i]->CloseConnection(err);
}

void RpcBinding::CloseBinding(int err) {
  if (connectState_ == Unusable) return;
  if (refusal_) err = std::exchange(refusal_, 0);
  // ENOBUFS tells that there was no memory for the connection: the call may be made again. ENOMEM
  // would tell that there is none for the call's own request or reply.
  if (err == ENOMEM) err = ENOBUFS;
  RPC_TRACE(2, "Closing binding, e:%d\n", err);
  epoch_ = 1;
  sendHostId_ = true;
  connectState_ = Disconnect;
  if (anon_) {
    connectState_ = Unusable;
    RpcBindingInstance::Get().SetUnusable(this);
  }
  // Calls that wait for a new login don't end with the old one.
  if (!hasOldLogin()) {
    while (RpcWorkArea* wa = waiting_.Front()) wa->Complete(err);
  }
  EndAttempt();
}

// Whether headers have to carry this process's host id: until every connection in use has sent it
// often enough.
bool RpcBinding::SendHostId() {
  if (!sendHostId_) return false;
  const auto needsIt = [](const std::unique_ptr<Connection>& conn) {
    return conn->connectState() != Disconnect && conn->sendHostId();
  };
  sendHostId_ = std::any_of(peer_, peer_ + numIps_, needsIt);
  return sendHostId_;
}

}  // namespace vorl::fs
