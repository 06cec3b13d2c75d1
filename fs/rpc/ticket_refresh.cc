#include <algorithm>
#include <cerrno>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "fs/common/host/call_frame.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {
namespace {

// All refreshes that were asked for together.
struct Round {
  CallbackFunc done;
  void* arg;
  GlobalDispatchWA wa = {};
  int counter = 1;  // refreshes that are under way, plus 1 while more may be started
  int err = 0;

  void End(int failure) {
    if (failure) err = failure;
    if (--counter > 0) return;
    if (done) done(arg, err);
    delete this;
  }
};

// Hands a newer ticket to one server. Deletes itself at the end.
class Refresh {
 public:
  using Done = std::function<void(int err)>;

  Refresh(RpcBinding* binding, Done done) : binding_(binding), done_(std::move(done)) {}

  // 0, or ENOMEM: then nothing has been sent, and Answered() won't be called.
  int Send() {
    return CodeOf([this] {
      request_.set_encryptedticket(newest());
      if (const int err = call_.frame.SetMessage(&request_)) return err;
      call_.reply.Expect(&response_);
      call_.programId = SecureServerProgramId;
      call_.procedureId = RefreshTicketProc;
      call_.timeoutMillis_ = RpcBinding::TimeoutMillis();
      call_.cbarg_ = this;
      call_.doneCB_ = [](void* arg, int err) { static_cast<Refresh*>(arg)->Answered(err); };
      binding_->SendRequest(&call_);
      return 0;
    });
  }

 private:
  static constexpr int MaxRetries = 5;

  const std::string& newest() const { return binding_->session()->encryptedTicket(); }

  void Answered(int err) {
    const uint64_t peer = binding_->GetPeer();
    if (err && ++retries_ <= MaxRetries) {
      RPC_TRACE(-1, "Failed to refresh ticket to %d.%d.%d.%d:%d retry %u\n", PEER_ARGS(peer),
                retries_);
      return SendAgain();
    }
    // There may be a newer ticket, which the server has got before this one. The server must end
    // with the newest.
    const bool isConnected = binding_->connectState() == RpcBinding::Connected;
    if (!err && isConnected && request_.encryptedticket() != newest()) return SendAgain();
    if (!err) err = call_.reply.Parse();
    if (!err) err = response_.status();
    if (err) {
      RPC_TRACE(-1, "Failed to update ticket to %d.%d.%d.%d:%d error %d\n", PEER_ARGS(peer), err);
    }
    End(err);
  }

  void SendAgain() {
    if (const int err = Send()) End(err);
  }

  void End(int err) {
    done_(err);
    delete this;
  }

  RpcBinding* const binding_;
  const Done done_;
  int retries_ = 0;
  RefreshTicketReq request_;
  RefreshTicketResp response_;
  RpcWorkArea call_;
};

}  // namespace

void RpcBinding::RefreshTicketOnAllBinding(CallbackFunc done, void* arg) {
  auto* round = new Round{done, arg};
  const auto start = [](void* arg, int) {
    auto* round = static_cast<Round*>(arg);
    RpcServer& server = *RpcServer::Get();
    for (Connection* conn = nullptr; (conn = server.NextConnection(conn));) {
      RpcBinding* binding = conn->binding_;
      // A twin is closed soon, and a retry here would open it for good.
      if (!binding->secure_ || binding->anon_ || binding->borrowers_ > 0) continue;
      const auto isOpen = [](const std::unique_ptr<Connection>& one) { return one->incoming(); };
      const auto* first = std::find_if(binding->peer_, binding->peer_ + binding->numIps_, isOpen);
      if (first->get() != conn) continue;  // once for each binding
      ++round->counter;
      binding->RefreshTicket([round](int err) { round->End(err); });
    }
    round->End(0);
  };
  GlobalDispatch::ExecuteAt(CpuQ_Rpc, start, round, 0, 0, &round->wa);
}

void RpcBinding::RefreshTicket(const std::function<void(int err)>& done) {
  if (CodeOf([this, &done] { return ShowNewTicket(done); }) == 0) return;
  // There was no memory to show the new ticket on this connection. A new login shows the new ticket
  // too, and can wait for memory.
  EndLogin();
  done(0);
}

// Unless this fails, `done` is called, maybe later.
int RpcBinding::ShowNewTicket(const std::function<void(int err)>& done) {
  const bool isConnecting = connectState_ == Connecting || connectState_ == Authenticating;
  // A binding that isn't connected, or has to log in anew, shows the new ticket when it connects.
  if (hasOldLogin() || (!isConnecting && connectState_ != Connected)) return done(0), 0;
  TicketAndKey ticket = NewestTicket();
  if (session_.IsOfAnotherUser(ticket)) {
    EndLogin();
    return done(0), 0;
  }
  if (isConnecting) {
    // A challenge that is under way needs the user key of the old ticket.
    afterAttempt_.push_back([this, done] { RefreshTicket(done); });
    return 0;
  }
  session_.TakeTicket(std::move(ticket));
  auto refresh = std::make_unique<Refresh>(this, done);
  const int err = refresh->Send();
  if (!err) refresh.release();  // deletes itself
  return err;
}

// Servers let nobody become another user within a session. Requests that already wait for their
// socket were made for the former user, and go out in that user's session.
void RpcBinding::EndLogin() {
  RpcBindingInstance::Get().oldLogins.PushBack(this);
}

void RpcBinding::LogInAnew() {
  // The reply to a call may come on any of the connections, so all are closed together.
  const auto isBusy = [](const std::unique_ptr<Connection>& conn) { return conn->isBusy(); };
  if (std::any_of(peer_, peer_ + numIps_, isBusy)) return;
  CloseAllConnections(ECONNRESET);
  ListLink<OldLogins>::Unlink();
  if (!waiting_.empty()) ConnectToPeer();
}

void RpcBindingInstance::LogInAnew() {
  for (RpcBinding *binding = oldLogins.Front(), *next; binding; binding = next) {
    next = oldLogins.Next(binding);
    binding->LogInAnew();
  }
}

}  // namespace vorl::fs
