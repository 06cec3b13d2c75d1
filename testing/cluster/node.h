#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>
#include <type_traits>
#include <utility>
#include <vector>

#include "testing/cluster/session.h"
#include "testing/cluster/wire.h"

namespace vorl::fs::standin {

// A call as its handler sees it: the request, and the reply that the handler fills in.
struct Call {
  const RpcHeader& header;
  const std::string& request;  // the request message's bytes
  const std::string& bulkIn;
  std::shared_ptr<void> watched = {};  // see Node::WatchDelayed
  const Session* session = nullptr;    // null unless the node is secure
  std::string reply = {};              // the reply message's bytes
  std::string bulkOut = {};
};
using Handler = std::function<void(Call&)>;

// A node handles the calls of one connection one after the other. A call that waits for another
// call needs a thread of its own, or it would wait for ever.
enum class Run { InTurn, OnOwnThread };

// What goes wrong with a call. Most members combine: {.loseReply = true, .hangUp = true} runs the
// handler, then closes the connection without a reply. A `garble` that says bytes += bytes sends
// the reply twice.
struct Fault {
  static constexpr int Long = 3'600'000;  // a delay that lasts until Node::EndDelays

  int times = 1;        // how many calls it hits
  int delayMillis = 0;  // how long the node waits first; other calls go on
  bool early = false;   // answered at once, before the request's bulk data is read

  // In place of the handler, one of:
  bool drop = false;  // close the connection
  int refuse = 0;     // reject the call: 2 unknown procedure, 3 bad ticket
  int status = 0;     // answer this status and nothing else

  // What becomes of the reply:
  std::function<void(Frame&)> forge = nullptr;         // changes the reply
  std::function<void(std::string&)> garble = nullptr;  // changes the reply's bytes on the wire
  bool oneByOne = false;                               // sends it byte by byte
  bool loseReply = false;                              // doesn't send it
  bool hangUp = false;                                 // closes the connection after it
};

// Makes a Fault::forge that changes the reply's message:
//
//   {.forge = Change<GetattrResponse>([](GetattrResponse* reply) { reply->clear_attr(); })}
template <class Reply>
std::function<void(Frame&)> Change(std::function<void(Reply*)> change) {
  return [change = std::move(change)](Frame& frame) {
    Reply reply;
    reply.ParsePartialFromString(frame.message);
    change(&reply);
    frame.message = reply.SerializePartialAsString();
  };
}

// A request that a node has received.
struct Request {
  int program;
  int procedure;
  int connection;  // 1 for the first that the node accepted
  std::string message;
};

struct NodeOptions {
  // The node listens at all of these, at the same port. Only loopback addresses are allowed.
  std::vector<std::string> addresses = {"127.0.0.1"};
  int port = 0;  // 0: any free one
  // 32 bytes make it a secure node: it talks only to clients whose tickets were
  // sealed with this key.
  std::string serverKey = {};
};

// A server of the stand-in cluster. It listens from its construction on and
// answers the procedures that it was taught; others are unknown to it.
//
//   standin::Node node;
//   node.Handle<LookupRequest, LookupResponse>(
//       FileServerProgramId, LookupProc,
//       [](const LookupRequest& request, LookupResponse* reply) { reply->set_status(0); });
//   node.Inject(FileServerProgramId, LookupProc, {.times = 2, .status = ENOENT});
//   ... a client calls 127.0.0.1 at node.port() ...
//   EXPECT_EQ(node.Calls(FileServerProgramId, LookupProc), 3);
//
// Any thread may call any method, except that a handler can't stop its node.
// Handlers of several connections run at once.
class Node {
 public:
  // Throws std::system_error when the port can't be had.
  explicit Node(const NodeOptions& options = {});
  ~Node();
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  int port() const { return port_; }

  // Acts like a crash: connections close, open calls get no answer, and no client can connect until
  // Start(). Waits for running handlers. The node keeps its port.
  void Stop();
  void Start();

  // On a secure node: proposes a new session key to each client from now on.
  void RenewSessionKeys() { sessions_.Renew(); }

  // `handler` takes (const Req&, Resp*) or, for bulk data, (const Req&, Resp*,
  // Call&). An exception that it throws closes the connection.
  template <class Req, class Resp, class Function>
  void Handle(int program, int procedure, Function handler, Run run = Run::InTurn) {
    Teach(program, procedure, {Typed<Req, Resp>(std::move(handler)), StatusReply<Resp>, run});
  }
  // The same for a handler that works on the messages' bytes.
  void HandleBytes(int program, int procedure, Handler handler, Run run = Run::InTurn);

  // Calls `watch` for each request of this procedure that a Fault delays, as soon as the request
  // has come. The handler gets the object that `watch` returned as Call::watched. The node releases
  // that object before it sends the reply.
  using Watch = std::function<std::shared_ptr<void>(const Frame& request)>;
  void WatchDelayed(int program, int procedure, Watch watch);

  // For a procedure that was taught as Run::InTurn. A call runs on a thread of its own if `waits`
  // returns true for its request message.
  using Waits = std::function<bool(const std::string& request)>;
  void RunOnOwnThreadIf(int program, int procedure, Waits waits);

  // Adds `text` to Complaints(). The client's connection stays open.
  void Complain(const std::string& text);

  // Handlers wait with this method. Returns false as soon as the node stops.
  bool Sleep(int millis) const;

  // Lets the next calls of a procedure go wrong. A fault that was injected earlier comes first, as
  // many times as it says.
  void Inject(int program, int procedure, Fault fault);
  // Forgets all faults that are still to come.
  void Heal();
  // Waits until a Fault delays `count` calls at once. Returns false if that takes too long.
  bool WaitForDelayed(int count, std::chrono::milliseconds atMost = std::chrono::seconds(10)) const;
  // Lets all calls that a Fault delays go on at once.
  void EndDelays();

  // How often a procedure was called, faults included.
  int Calls(int program, int procedure) const;
  // Waits until a procedure was called `count` times. Returns false after 10 seconds.
  bool WaitForCalls(int program, int procedure, int count) const;
  // The latest requests in their order of arrival: at most 10,000, and at most 8 MiB of messages in
  // all. The very latest is always there.
  std::vector<Request> Log() const;
  // Says how clients broke the protocol, and what handlers threw. Each text went to stderr, too.
  // The node closed the connection, unless the reason was a bad ticket or the text came from
  // Complain().
  std::vector<std::string> Complaints() const;

  // Changes the message of each reply that a typed handler has made, at all nodes of this process.
  // `type` is the message's full name. Set this before there are any nodes.
  static inline std::function<void(const std::string& type, std::string* reply)> rewriteReply;

 private:
  class Connection;

  struct Lesson {
    Handler handler;
    std::string (*statusReply)(int status);
    Run run;
    Watch watch = nullptr;
    Waits waits = nullptr;

    bool NeedsThread(const Frame& request) const {
      return run == Run::OnOwnThread || (waits && waits(request.message));
    }
  };
  struct Procedure {
    std::shared_ptr<const Lesson> lesson;  // null for an unknown procedure
    std::deque<Fault> faults;
    int calls = 0;
  };
  struct Plan {
    std::shared_ptr<const Lesson> lesson;
    Fault fault;
    int delaysEnded = 0;  // Node::delaysEnded_ when the request came
  };

  template <class Req, class Resp, class Function>
  static Handler Typed(Function handler) {
    return [handler = std::move(handler)](Call& call) {
      Req request;
      Resp reply;
      if (!request.ParseFromString(call.request)) {
        throw std::invalid_argument("not a " + request.GetTypeName());
      }
      if constexpr (std::is_invocable_v<const Function&, const Req&, Resp*, Call&>) {
        handler(request, &reply, call);
      } else {
        handler(request, &reply);
      }
      // Partial: a test may want a reply that lacks required fields.
      call.reply = reply.SerializePartialAsString();
      if (rewriteReply) rewriteReply(reply.GetTypeName(), &call.reply);
    };
  }

  template <class Resp>
  static std::string StatusReply(int status) {
    Resp reply;
    if constexpr (requires { reply.set_status(status); }) reply.set_status(status);
    return reply.SerializePartialAsString();
  }

  bool IsSecure() const { return !serverKey_.empty(); }
  void Teach(int program, int procedure, Lesson lesson);
  bool Reserve(const std::vector<std::string>& addresses, int port);
  void Accept(int listener);
  Plan Admit(const Frame& request, int connection);
  bool SitOut(const Plan& plan);
  void RunOnThread(std::function<void()> work);

  const std::string serverKey_;  // empty: not secure
  SessionTable sessions_;
  int port_ = 0;
  std::vector<int> listeners_;

  std::mutex startStopMtx_;             // locked before mtx_
  std::vector<std::thread> acceptors_;  // guarded by startStopMtx_

  mutable std::mutex mtx_;
  mutable std::condition_variable changed_;  // used with mtx_, which guards all below
  bool running_ = false;
  std::list<std::thread> threads_;   // of connections and of single calls
  std::list<std::thread> finished_;  // threads that have ended, to be joined
  int accepted_ = 0;
  int delayed_ = 0;      // calls in SitOut
  int delaysEnded_ = 0;  // how often EndDelays() was called
  std::map<int, Connection*> connections_;
  std::map<std::pair<int, int>, Procedure> procedures_;  // by program and procedure
  std::deque<Request> log_;
  size_t logBytes_ = 0;  // of the messages in log_
  std::vector<std::string> complaints_;
};

}  // namespace vorl::fs::standin
