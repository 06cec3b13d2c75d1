#include "testing/cluster/node.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <deque>
#include <mutex>
#include <optional>
#include <system_error>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/security.pb.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs::standin {
namespace {

constexpr size_t LogLen = 10'000;
constexpr size_t LogBytes = 8 << 20;
constexpr uint32_t RejectProgram = 1;
constexpr int UnknownProcedure = 2;
constexpr int BadTicket = 3;

int ProgramOf(const RpcHeader& header) {
  return header.program_proc() >> 16;
}
int ProcedureOf(const RpcHeader& header) {
  return header.program_proc() & 0xffff;
}

// What the reply's header has in place of program and procedure when a call is refused.
uint32_t Refusal(int reason) {
  return RejectProgram << 16 | reason;
}

bool IsChallenge(const RpcHeader& header) {
  return ProgramOf(header) == SecureServerProgramId && ProcedureOf(header) == ChallengeResponseProc;
}

sockaddr_in Address(const std::string& ip, int port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  if (inet_pton(AF_INET, ip.c_str(), &address.sin_addr) != 1) {
    throw std::system_error(EINVAL, std::generic_category(), ip);
  }
  // A node obeys every client, so only programs on this machine may reach it.
  if (ntohl(address.sin_addr.s_addr) >> 24 != IN_LOOPBACKNET) {
    throw std::system_error(EACCES, std::generic_category(), ip);
  }
  return address;
}

// Returns a listening socket, or -1 if the port is taken.
int Listen(const std::string& ip, int port) {
  const sockaddr_in address = Address(ip, port);
  const int sock = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  setsockopt(sock, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(sock, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
      listen(sock, SOMAXCONN) == 0) {
    return sock;
  }
  const int error = errno;
  close(sock);
  if (error != EADDRINUSE) throw std::system_error(error, std::generic_category(), ip);
  return -1;
}

// False if a node of this process had this port lately. A client remembers an address for as long
// as its process lives, and would take a new node at that port for the old one.
bool IsNewToThisProcess(int port) {
  constexpr size_t Remembered = 2000;  // far fewer than the system has free ports
  static std::mutex mtx;
  static auto& recent = *new std::deque<int>;
  const std::lock_guard<std::mutex> hold(mtx);
  if (std::find(recent.begin(), recent.end(), port) != recent.end()) return false;
  if (recent.size() == Remembered) recent.pop_front();
  recent.push_back(port);
  return true;
}

// Returns a free port that no node of this process had lately. Returns 0 if the system has offered
// another one, or if another process was quicker to listen there: then the caller should try again.
int FreePort(const std::string& ip) {
  const int sock = Listen(ip, 0);
  if (sock < 0) return 0;
  sockaddr_in address = {};
  socklen_t length = sizeof address;
  getsockname(sock, reinterpret_cast<sockaddr*>(&address), &length);
  close(sock);
  const int port = ntohs(address.sin_port);
  return IsNewToThisProcess(port) ? port : 0;
}

RpcHeader ReplyHeader(const RpcHeader& request) {
  RpcHeader reply;
  reply.set_version(1);
  reply.set_epoch(request.epoch());
  reply.set_program_proc(request.program_proc());
  reply.set_sequence(request.sequence());
  reply.set_callid(request.callid());
  reply.set_request(false);
  reply.set_connid(request.connid());
  if (request.has_donottimeout()) reply.set_donottimeout(request.donottimeout());
  return reply;
}

// Teaches a secure node the procedures that give clients a session key and check their new tickets.
void ServeClients(Node* node, const std::string& serverKey) {
  node->Handle<AuthenticationReq, AuthenticationResp>(
      SecureServerProgramId, ChallengeResponseProc,
      [](const AuthenticationReq& request, AuthenticationResp* reply, Call& call) {
        if (!request.has_challenge()) throw std::invalid_argument("a challenge without a number");
        reply->set_status(0);
        reply->set_challengeresponse(request.challenge() + 1);
        reply->mutable_sessionkey()->set_key(call.session->key());
        reply->set_exchangeresponse(false);
      });
  node->Handle<RefreshTicketReq, RefreshTicketResp>(
      SecureServerProgramId, RefreshTicketProc,
      [serverKey](const RefreshTicketReq& request, RefreshTicketResp* reply, Call& call) {
        const std::optional<Ticket> ticket = OpenTicket(request.encryptedticket(), serverKey);
        const bool good = ticket && ticket->usercreds().uid() == call.session->uid();
        reply->set_status(good ? 0 : EINVAL);
      });
}

}  // namespace

// Serves one client connection on a thread of its own. Lives as long as that thread and the threads
// of the connection's single calls.
class Node::Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(Node* node, int socket, int number)
      : node_(node), wire_(socket, KeyFinderFor(node)), number_(number) {}

  void Serve();
  void ShutDown() { wire_.ShutDown(); }
  void DismissSpareThreads();

 private:
  KeyFinder KeyFinderFor(Node* node);
  bool Identify(const Frame& request);
  bool RefuseTicket(Frame* request);
  void AnswerOnThread(Frame request, const Plan& plan);
  std::function<void()> AwaitWork();
  void Answer(const Frame& request, const Plan& plan, std::shared_ptr<void> watched = {});
  bool Act(const Frame& request, const Plan& plan, std::shared_ptr<void> watched, Frame* reply);
  void Seal(const Frame& request, Frame* reply) const;
  void Send(Frame* reply, const Fault& fault);

  Node* const node_;
  Wire wire_;
  const int number_;

  // For a secure connection. Only the thread that reads sets these. Other threads use session_,
  // too, which doesn't change once it is set.
  uint32_t ticketUid_ = 0;
  std::shared_ptr<Session> session_;

  // A thread that has answered a call waits a moment for the next call, because making a new thread
  // takes as long as many calls.
  std::mutex spareMtx_;  // guards all below; no lock is taken under it
  std::condition_variable spareWake_;
  std::deque<std::function<void()>> forSpares_;
  size_t spares_ = 0;
  bool dismissed_ = false;
};

KeyFinder Node::Connection::KeyFinderFor(Node* node) {
  if (!node->IsSecure()) return nullptr;
  return [this, node](const std::string& ticket) -> std::vector<std::string> {
    if (ticket.empty()) return session_ ? session_->Keys() : std::vector<std::string>();
    const std::optional<Ticket> opened = OpenTicket(ticket, node->serverKey_);
    if (!opened) return {};
    ticketUid_ = opened->usercreds().uid();
    return {opened->userkey().key()};
  };
}

// Finds out whose session a request belongs to. False if that can't be told.
bool Node::Connection::Identify(const Frame& request) {
  if (!request.ticket.empty() && !session_) {
    session_ = IsChallenge(request.header)
                   ? node_->sessions_.Begin(ticketUid_)
                   : node_->sessions_.Find(request.header.sessionkey().key());
  }
  if (!session_) return false;
  session_->Hear(request);
  return true;
}

void Node::Connection::Serve() {
  Frame request;
  while (wire_.ReadHead(&request)) {
    if (request.badTicket) {
      if (!RefuseTicket(&request)) break;
      continue;
    }
    if (node_->IsSecure() && !Identify(request)) {
      node_->Complain("a ticket without a session key that is in use");
      break;
    }
    const Plan plan = node_->Admit(request, number_);
    if (plan.fault.early) {
      request.bulk.clear();  // still has the previous request's
      Answer(request, plan);
    }
    if (!wire_.ReadBulk(&request)) break;
    if (plan.fault.early) continue;
    if (plan.fault.delayMillis > 0 || (plan.lesson && plan.lesson->NeedsThread(request))) {
      AnswerOnThread(std::exchange(request, {}), plan);
    } else {
      Answer(request, plan);
    }
  }
  if (!wire_.complaint().empty()) node_->Complain(wire_.complaint());
  ShutDown();
}

// Refuses a request with a bad ticket. The request's header can't be read, so the reply names no
// call: it is for the whole connection.
bool Node::Connection::RefuseTicket(Frame* request) {
  if (!wire_.ReadBulk(request)) return false;
  node_->Complain("a ticket that doesn't count");
  Frame reply;
  reply.header = ReplyHeader(request->header);
  reply.header.set_program_proc(Refusal(BadTicket));
  wire_.Write(reply);
  return true;
}

void Node::Connection::AnswerOnThread(Frame request, const Plan& plan) {
  std::shared_ptr<void> watched;
  if (plan.fault.delayMillis > 0 && plan.lesson && plan.lesson->watch) {
    watched = plan.lesson->watch(request);
  }
  std::function<void()> work = [this, request = std::move(request), plan,
                                watched = std::move(watched)]() mutable {
    if (node_->SitOut(plan)) Answer(request, plan, std::move(watched));
  };
  if (std::unique_lock<std::mutex> lock(spareMtx_); forSpares_.size() < spares_) {
    forSpares_.push_back(std::move(work));
    lock.unlock();
    return spareWake_.notify_one();
  }
  node_->RunOnThread([self = shared_from_this(), work = std::move(work)]() mutable {
    do {
      std::exchange(work, nullptr)();
    } while ((work = self->AwaitWork()));
  });
}

// Waits a moment for the next call that needs a thread. Returns null if none comes.
std::function<void()> Node::Connection::AwaitWork() {
  std::unique_lock<std::mutex> lock(spareMtx_);
  ++spares_;
  spareWake_.wait_for(lock, std::chrono::milliseconds(100),
                      [this] { return dismissed_ || !forSpares_.empty(); });
  --spares_;
  if (forSpares_.empty()) return nullptr;
  std::function<void()> work = std::move(forSpares_.front());
  forSpares_.pop_front();
  return work;
}

void Node::Connection::DismissSpareThreads() {
  std::lock_guard<std::mutex> hold(spareMtx_);
  dismissed_ = true;
  spareWake_.notify_all();
}

void Node::Connection::Answer(const Frame& request, const Plan& plan,
                              std::shared_ptr<void> watched) {
  const Fault& fault = plan.fault;
  Frame reply;
  if (!fault.drop && Act(request, plan, std::move(watched), &reply)) {
    Seal(request, &reply);
    if (fault.forge) fault.forge(reply);
    if (!fault.loseReply) Send(&reply, fault);
    if (!fault.hangUp) return;
  }
  ShutDown();
}

// Fills in the reply. Returns false if the connection has to be closed instead.
bool Node::Connection::Act(const Frame& request, const Plan& plan, std::shared_ptr<void> watched,
                           Frame* reply) {
  reply->header = ReplyHeader(request.header);
  const int refuse = plan.fault.refuse || plan.lesson ? plan.fault.refuse : UnknownProcedure;
  if (refuse != 0) {
    reply->header.set_program_proc(Refusal(refuse));
  } else if (plan.fault.status != 0) {
    reply->message = plan.lesson->statusReply(plan.fault.status);
  } else {
    Call call{request.header, request.message, request.bulk, std::move(watched), session_.get()};
    try {
      plan.lesson->handler(call);
    } catch (const std::exception& e) {
      node_->Complain(e.what());
      return false;
    }
    reply->message = std::move(call.reply);
    reply->bulk = std::move(call.bulkOut);
  }
  return true;
}

void Node::Connection::Seal(const Frame& request, Frame* reply) const {
  // A client without a good ticket may have no key, so this reply isn't sealed.
  if (reply->header.program_proc() == Refusal(BadTicket)) return;
  if (IsChallenge(request.header)) {
    reply->key = request.key;
  } else if (session_) {
    session_->Seal(reply);
  }
}

void Node::Connection::Send(Frame* reply, const Fault& fault) {
  if (!fault.garble && !fault.oneByOne) return wire_.Write(*reply);
  std::string bytes = wire_.Encode(*reply);
  if (fault.garble) fault.garble(bytes);
  wire_.WriteBytes(bytes, fault.oneByOne);
}

Node::Node(const NodeOptions& options) : serverKey_(options.serverKey) {
  if (IsSecure()) ServeClients(this, serverKey_);
  // A port that is free at the first address may be taken at another, so this tries several ports.
  // Each listener is bound to a port that is chosen before, not to port 0: only so does it keep its
  // port while the node is stopped.
  constexpr int Attempts = 100;
  for (int i = 0; listeners_.empty(); ++i) {
    const int port = options.port ? options.port : FreePort(options.addresses.at(0));
    if (port != 0 && Reserve(options.addresses, port)) break;
    if (options.port || i == Attempts) {
      throw std::system_error(EADDRINUSE, std::generic_category(), std::to_string(port));
    }
  }
  Start();
}

Node::~Node() {
  Stop();
  for (int listener : listeners_) close(listener);
}

bool Node::Reserve(const std::vector<std::string>& addresses, int port) {
  port_ = port;
  for (const std::string& address : addresses) {
    const int sock = Listen(address, port);
    if (sock >= 0) {
      listeners_.push_back(sock);
      continue;
    }
    for (int listener : listeners_) close(listener);
    listeners_.clear();
    return false;
  }
  return true;
}

void Node::Start() {
  std::lock_guard<std::mutex> holdStart(startStopMtx_);
  if (!acceptors_.empty()) return;
  {
    std::lock_guard<std::mutex> hold(mtx_);
    running_ = true;
  }
  for (int listener : listeners_) {
    if (listen(listener, SOMAXCONN) != 0) {
      throw std::system_error(errno, std::generic_category(), std::to_string(port_));
    }
    acceptors_.emplace_back([this, listener] { Accept(listener); });
  }
}

void Node::Stop() {
  std::lock_guard<std::mutex> holdStop(startStopMtx_);
  for (int listener : listeners_) shutdown(listener, SHUT_RDWR);
  for (std::thread& acceptor : acceptors_) acceptor.join();
  acceptors_.clear();

  std::unique_lock<std::mutex> lock(mtx_);
  running_ = false;
  changed_.notify_all();
  for (auto& [number, connection] : connections_) connection->ShutDown();
  changed_.wait(lock, [this] { return threads_.empty(); });
  for (std::thread& thread : finished_) thread.join();
  finished_.clear();
  sessions_.Forget();
}

void Node::Accept(int listener) {
  for (;;) {
    const int sock = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (sock < 0 && errno == EINVAL) return;  // the listener was shut down
    if (sock < 0) {
      Sleep(10);  // out of descriptors, perhaps
      continue;
    }
    std::unique_lock<std::mutex> lock(mtx_);
    const int number = ++accepted_;
    auto connection = std::make_shared<Connection>(this, sock, number);
    connections_[number] = connection.get();
    lock.unlock();
    RunOnThread([this, connection, number] {
      connection->Serve();
      connection->DismissSpareThreads();
      std::lock_guard<std::mutex> hold(mtx_);
      connections_.erase(number);
    });
  }
}

void Node::RunOnThread(std::function<void()> work) {
  std::list<std::thread> finished;
  {
    std::lock_guard<std::mutex> hold(mtx_);
    finished.swap(finished_);
    const auto thread = threads_.emplace(threads_.end());
    *thread = std::thread([this, thread, work = std::move(work)]() mutable {
      work();
      work = nullptr;  // frees what the work holds while the node still lives
      std::lock_guard<std::mutex> hold(mtx_);
      finished_.splice(finished_.end(), threads_, thread);
      changed_.notify_all();
    });
  }
  for (std::thread& thread : finished) thread.join();
}

bool Node::Sleep(int millis) const {
  std::unique_lock<std::mutex> lock(mtx_);
  return !changed_.wait_for(lock, std::chrono::milliseconds(millis), [this] { return !running_; });
}

// Waits as long as the call's Fault says. Returns false if the node has stopped.
bool Node::SitOut(const Plan& plan) {
  int delayMillis = plan.fault.delayMillis;
  // A delay of 1 ms stands for a slow network. It is too short for WaitForDelayed() or EndDelays(),
  // and counting it would wake all calls that are delayed here.
  if (delayMillis == 1) std::this_thread::sleep_for(std::chrono::milliseconds(delayMillis--));
  std::unique_lock<std::mutex> lock(mtx_);
  if (delayMillis <= 0 || delaysEnded_ != plan.delaysEnded) return running_;
  ++delayed_;
  changed_.notify_all();
  changed_.wait_for(lock, std::chrono::milliseconds(delayMillis),
                    [&] { return !running_ || delaysEnded_ != plan.delaysEnded; });
  if (delaysEnded_ == plan.delaysEnded) --delayed_;
  return running_;
}

bool Node::WaitForDelayed(int count, std::chrono::milliseconds atMost) const {
  std::unique_lock<std::mutex> lock(mtx_);
  return changed_.wait_for(lock, atMost, [&] { return delayed_ >= count; });
}

void Node::EndDelays() {
  std::lock_guard<std::mutex> hold(mtx_);
  delayed_ = 0;
  ++delaysEnded_;
  changed_.notify_all();
}

void Node::HandleBytes(int program, int procedure, Handler handler, Run run) {
  // Any message with a status will do: nearly all replies have it in the same field.
  Teach(program, procedure, {std::move(handler), StatusReply<GetattrResponse>, run});
}

void Node::Teach(int program, int procedure, Lesson lesson) {
  auto learnt = std::make_shared<const Lesson>(std::move(lesson));
  std::lock_guard<std::mutex> hold(mtx_);
  procedures_[{program, procedure}].lesson = std::move(learnt);
}

void Node::WatchDelayed(int program, int procedure, Watch watch) {
  std::lock_guard<std::mutex> hold(mtx_);
  std::shared_ptr<const Lesson>& lesson = procedures_[{program, procedure}].lesson;
  if (!lesson) throw std::out_of_range("no procedure to watch");
  lesson = std::make_shared<const Lesson>(
      Lesson{lesson->handler, lesson->statusReply, lesson->run, std::move(watch), lesson->waits});
}

void Node::RunOnOwnThreadIf(int program, int procedure, Waits waits) {
  std::lock_guard<std::mutex> hold(mtx_);
  std::shared_ptr<const Lesson>& lesson = procedures_[{program, procedure}].lesson;
  if (!lesson) throw std::out_of_range("no such procedure");
  lesson = std::make_shared<const Lesson>(
      Lesson{lesson->handler, lesson->statusReply, lesson->run, lesson->watch, std::move(waits)});
}

void Node::Inject(int program, int procedure, Fault fault) {
  std::lock_guard<std::mutex> hold(mtx_);
  procedures_[{program, procedure}].faults.push_back(std::move(fault));
}

void Node::Heal() {
  std::lock_guard<std::mutex> hold(mtx_);
  for (auto& [number, procedure] : procedures_) procedure.faults.clear();
}

// Logs the request and decides how to answer it.
Node::Plan Node::Admit(const Frame& request, int connection) {
  const int program = ProgramOf(request.header);
  const int number = ProcedureOf(request.header);
  std::lock_guard<std::mutex> hold(mtx_);
  logBytes_ += request.message.size();
  while (log_.size() == LogLen || (logBytes_ > LogBytes && !log_.empty())) {
    logBytes_ -= log_.front().message.size();
    log_.pop_front();
  }
  log_.push_back({program, number, connection, request.message});
  Procedure& procedure = procedures_[{program, number}];
  ++procedure.calls;
  changed_.notify_all();
  Plan plan{procedure.lesson, {}, delaysEnded_};
  if (!procedure.faults.empty()) {
    plan.fault = procedure.faults.front();
    if (--procedure.faults.front().times <= 0) procedure.faults.pop_front();
  }
  return plan;
}

void Node::Complain(const std::string& text) {
  fprintf(stderr, "stand-in node at port %d: %s\n", port_, text.c_str());
  std::lock_guard<std::mutex> hold(mtx_);
  complaints_.push_back(text);
}

int Node::Calls(int program, int procedure) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const auto found = procedures_.find({program, procedure});
  return found == procedures_.end() ? 0 : found->second.calls;
}

bool Node::WaitForCalls(int program, int procedure, int count) const {
  std::unique_lock<std::mutex> lock(mtx_);
  return changed_.wait_for(lock, std::chrono::seconds(10), [&] {
    const auto found = procedures_.find({program, procedure});
    return found != procedures_.end() && found->second.calls >= count;
  });
}

std::vector<Request> Node::Log() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return {log_.begin(), log_.end()};
}

std::vector<std::string> Node::Complaints() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return complaints_;
}

}  // namespace vorl::fs::standin
