#include <cerrno>
#include <memory>
#include <new>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {

// The call that opens a session. The server proves that it could open the
// ticket, and this process that it has the key inside.
struct RpcBinding::Challenge {
  RpcWorkArea call;
  AuthenticationReq request;
  AuthenticationResp response;
  uint32_t connId;

  int Verdict() {
    if (const int err = call.reply.Parse()) return err;
    if (!response.has_status()) return EINVAL;
    // Callers expect positive codes.
    if (response.status() != 0) return response.status() > 0 ? response.status() : EPROTO;
    if (!response.has_challengeresponse() || !Cipher::IsUsable(response.sessionkey())) {
      return EINVAL;
    }
    return response.challengeresponse() == request.challenge() + 1 ? 0 : EACCES;
  }

  void StartSession() const {
    Session* session = call.callBinding->session();
    const Key& key = response.sessionkey();
    const bool renewer = !response.has_exchangeresponse() || response.exchangeresponse();
    RpcBindingInstance& instance = RpcBindingInstance::Get();
    // Another cluster's location service may name any address as its server's.
    const bool isOfOwnCluster =
        instance.ClusterOf(*call.callBinding).name == RpcServer::Get()->clusterName();
    const RpcBinding* const peer =
        isOfOwnCluster ? instance.FindSession(key, {}, call.callBinding) : nullptr;
    if (peer) return session->Join(peer->session_, renewer);
    // A server may also come from an address that the binding doesn't know. It still has one key
    // for both directions, but isn't taken for the peer with that key.
    const RpcBinding* const back = instance.FindSession(key, {});
    back ? session->BorrowKeys(back->session_, key) : session->Start(key, renewer);
  }

  // The connection is being read or closed when this is called, so Finish does the rest from the
  // queue. By then the server may have closed the connection.
  static void Ended(void* arg, int err) {
    auto* challenge = static_cast<Challenge*>(arg);
    const bool isAnswered = err == 0 || err == ENOSYS;
    if (err == 0) err = challenge->Verdict();
    if (isAnswered && err) challenge->call.callBinding->refusal_ = err;
    GlobalDispatch::ExecuteAt(CpuQ_Rpc, Finish, challenge, err, 0, &challenge->call.globalWA);
    RpcServer::Get()->LetSessionStart();
  }

  static void Finish(void* arg, int err) {
    const std::unique_ptr<Challenge> challenge(static_cast<Challenge*>(arg));
    RpcServer::Get()->SessionStarts();
    RpcBinding* binding = challenge->call.callBinding;
    // The answer counts only if the challenge's connection is still open. If it has been closed,
    // the server is asked on another one.
    Connection* const conn = binding->challenged_;
    if (!conn || conn->myConnId() != challenge->connId) return;
    binding->Authenticated(challenge.get(), err);
    if (conn->myConnId() == challenge->connId) conn->incoming()->SessionStarted();
  }
};

void RpcBinding::LookForNewTicket() {
  const ConnectState state = connectState_;
  const bool willConnect = !anon_ && state != Connected && state != Local;
  if (!secure_ || !willConnect || MyCpuQid() == CpuQ_Rpc) return;
  const Cluster cluster = RpcBindingInstance::Get().ClusterOf(*this);
  TicketAndKey unused;
  Security::GetSecurityInstance()->GetTicketAndKeyForCluster(cluster.keyType, cluster.name.c_str(),
                                                             &unused);
}

void RpcBinding::BlacklistUsersAndCloseConnections(const uint32_t* uids,
                                                   const uint64_t* blacklistTimes, int numUids,
                                                   bool reinitBlacklist) {
  auto wa = std::make_unique<GlobalDispatchWA>();
  Security::GetSecurityInstance()->blacklist().Update(uids, blacklistTimes, numUids,
                                                      reinitBlacklist);
  if (!RpcServer::Get()) return;
  const auto close = [](void* arg, int) {
    delete static_cast<GlobalDispatchWA*>(arg);
    CloseBlacklistedConnections();
  };
  GlobalDispatchWA* const step = wa.release();
  GlobalDispatch::ExecuteAt(CpuQ_Rpc, close, step, 0, 0, step);
}

void RpcBinding::CloseBlacklistedConnections() {
  RpcServer& server = *RpcServer::Get();
  for (Connection* conn = server.NextConnection(nullptr); conn;) {
    const PeerTicket* peer = conn->binding_->session_.peer();
    if (!peer || !peer->isBlacklisted()) {
      conn = server.NextConnection(conn);
      continue;
    }
    RPC_TRACE(-1,
              "Closing connection to %d.%d.%d.%d:%d for uid %u because the ticket is "
              "blacklisted\n",
              IP_ARGS(conn->ip_), conn->binding_->port_, peer->uid());
    conn->CloseConnection(ECONNABORTED);
    conn = server.NextConnection(nullptr);  // this may have closed other connections
  }
}

void RpcBinding::RemoveFromBlacklist(const uint32_t* uids, int numUids) {
  Security::GetSecurityInstance()->blacklist().Remove(uids, numUids);
}

RpcBinding* RpcBinding::BorrowForRadaKey() {
  RpcBindingInstance& instance = RpcBindingInstance::Get();
  const bool showsTicket = secure_ && !anon_ && connectState_ != Local;
  if (!showsTicket || instance.ClusterOf(*this).keyType == RadaKey) return this;
  RpcBinding* twin = instance.TwinOf(this);
  ++twin->borrowers_;
  return twin;
}

void RpcBinding::GiveBack() {
  if (borrowers_ > 0 && --borrowers_ == 0) CloseAllConnections(ECONNRESET);
}

TicketAndKey RpcBinding::NewestTicket() {
  const Cluster cluster = RpcBindingInstance::Get().ClusterOf(*this);
  return session_.NewestTicket(cluster.keyType, cluster.name);
}

int RpcBinding::TakeNewestTicket() {
  const int err = CodeOf([this] { return session_.TakeTicket(NewestTicket()) ? 0 : NoTicket; });
  if (err == NoTicket) {
    RPC_TRACE(0, "Unable to connect to the peer %d.%d.%d.%d:%d as ticket is not present\n",
              IP_ARGS(LowestPeerIp()), port_);
  }
  return err;
}

// Asks the server for a session on `conn`. Other connections that come up meanwhile wait for the
// answer.
void RpcBinding::Authenticate(Connection* conn) {
  BeginEpoch();
  const bool isTwin = borrowers_ > 0;
  isApart_ = isTwin || RpcBindingInstance::Get().IsSecondTo(*this);
  connectState_ = Authenticating;
  challenged_ = conn;
  auto* challenge = new (std::nothrow) Challenge;
  if (!challenge) return conn->CloseConnection(ENOMEM);
  challenge->connId = conn->myConnId();
  challenge->request.set_challenge(Security::GenerateRandomNumber());
  challenge->request.set_exchangeid(RpcServer::Get()->exchangeId());

  RpcWorkArea& call = challenge->call;
  call.frame.SetMessage(&challenge->request);
  call.reply.Expect(&challenge->response);
  call.callBinding = this;
  call.programId = SecureServerProgramId;
  call.procedureId = ChallengeResponseProc;
  call.isAuthRequest_ = true;
  call.timeoutMillis_ = TimeoutMillis();
  call.cbarg_ = challenge;
  call.doneCB_ = Challenge::Ended;
  Remember(&call);
  conn->InitiateCall(&call);
}

void RpcBinding::Authenticated(Challenge* challenge, int err) {
  Connection* conn = std::exchange(challenged_, nullptr);
  if (!err) err = CodeOf([challenge] { return challenge->StartSession(), 0; });
  if (err) {
    RPC_TRACE(0, "Authentication to %d.%d.%d.%d:%d failed with %d\n", IP_ARGS(LowestPeerIp()),
              port_, err);
    return conn->CloseConnection(err);
  }
  RPC_TRACE(4, "Authentication complete for %d.%d.%d.%d:%d\n", IP_ARGS(LowestPeerIp()), port_);
  conn->MarkAuthenticated();
  for (int i = 0; i < numIps_; ++i) {
    if (isApart_ && peer_[i].get() != conn) peer_[i]->CloseConnection(ECONNABORTED);
    peer_[i]->MarkAuthenticated();
  }
  SetConnected();
}

}  // namespace vorl::fs
