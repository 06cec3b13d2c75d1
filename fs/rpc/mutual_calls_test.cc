#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <semaphore>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/common/errors.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/ticket.h"
#include "testing/cluster/wire.h"

// Services of a secure cluster that call each other.
namespace vorl::fs {
namespace {

using standin::Frame;
using standin::Wire;

constexpr char Cluster[] = "secure", Another[] = "another";
constexpr uint32_t Localhost = INADDR_LOOPBACK;
const std::string ClusterKeyBytes(32, 's'), OtherKey(32, 'o');

enum Procedure { Answer = 1, AnswerOnceReleased, CallBack };
std::binary_semaphore held{0}, released{0};

TicketAndKey MakeTicket(uint64_t expiry = 0, const std::string& clusterKey = ClusterKeyBytes,
                        uint32_t uid = 4000) {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(uid);
  if (expiry) ticket.set_expirytime(expiry);
  return standin::MakeTicket(ticket, clusterKey);
}

// Makes this process a server of the cluster, once, and answers its port. Its replies tell whether
// it knows its caller.
int PortOfProcess(const TicketAndKey& ticket) {
  static const int port = [&] {
    for (const char* cluster : {Cluster, Another}) ParseClusterOptions(cluster, "secure=true");
    SetClusterConfParsingDone();
    setenv("VORL_TICKETFILE_LOCATION", "/nonexistent", 1);
    Key key;
    key.set_key(ClusterKeyBytes);
    Security::GetSecurityInstance()->keyStore().SetKey(ServerKey, key);
    for (const char* cluster : {Cluster, Another}) {
      Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(ServerKey, cluster,
                                                                           ticket);
    }
    const int port = RpcThr::Initialize({.clusterName = Cluster, .programIds = {TestProgramId}});
    std::thread([] {
      for (;;) {
        RpcCallContext* const ctx = RpcThr::FetchNewCall();
        if (ctx->procedureId == AnswerOnceReleased) {
          held.release();
          released.acquire();
        }
        GetattrResponse reply;
        reply.set_status(ctx->validCreds);
        if (ctx->procedureId == CallBack) {
          EXPECT_EQ(RpcThr::SendRequest(ctx->binding, TestProgramId, Answer, nullptr, &reply), 0);
        }
        RpcThr::SendReply(ctx, &reply);
      }
    }).detach();
    return port;
  }();
  return port;
}

// The other service. It has connected to this process, which calls it too.
class Service {
 public:
  // With one session for both directions, the service answers the process's challenge with the
  // session key that the process gave it.
  explicit Service(bool hasOneSession = true, uint32_t listensAt = Localhost, int port = 0,
                   const char* cluster = Cluster) {
    Connect();
    keys_ = {ticket_.userkey().key()};
    Frame opening = Request(SecureServerProgramId, ChallengeResponseProc, ownId_);
    AuthenticationReq challenge;
    challenge.set_challenge(1);
    opening.message = challenge.SerializeAsString();
    opening.ticket = ticket_.encryptedticket();
    opening.key = ticket_.userkey().key();
    if (port) opening.header.set_port(port);
    own_->Write(opening);
    AuthenticationResp session;
    EXPECT_TRUE(own_->ReadReply(&opening) && session.ParseFromString(opening.message));
    ownKey_ = session.sessionkey().key();
    keys_ = {ownKey_, OtherKey};
    BeCalled(hasOneSession ? ownKey_ : OtherKey, listensAt, cluster);
  }
  // Opens a connection to the process, in place of the last one.
  void Connect() {
    own_.emplace(ConnectToProcess(), [this](const std::string&) { return keys_; });
  }
  static int ConnectToProcess() {
    const sockaddr_in address = AddressOf(PortOfProcess(processTicket_));
    const int sock = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(connect(sock, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return sock;
  }
  ~Service() {
    own_->ShutDown();
    called_->ShutDown();
  }

  Frame Request(int program, int procedure, int connId) {
    Frame frame;
    frame.header.set_version(1);
    frame.header.set_epoch(1);
    frame.header.set_program_proc(program << 16 | procedure);
    frame.header.set_sequence(++requests_);
    frame.header.set_callid(requests_);
    frame.header.set_request(true);
    frame.header.set_connid(connId);
    frame.key = ownKey_;
    return frame;
  }

  // The first frame of a further connection, which belongs to the session with this key.
  Frame Introduction(const TicketAndKey& ticket, const std::string& sessionKey, int connId) {
    Frame first = Request(TestProgramId, Answer, connId);
    first.ticket = ticket.encryptedticket();
    first.key = ticket.userkey().key();
    first.header.mutable_sessionkey()->set_key(sessionKey);
    first.header.set_port(port());
    return first;
  }
  // Whether the process answers this frame on a new connection.
  bool LetsIn(const Frame& first) const {
    const auto find = [this, &first](const std::string&) {
      std::vector<std::string> keys = keys_;
      keys.push_back(first.key);
      return keys;
    };
    Wire wire(ConnectToProcess(), find);
    wire.Write(first);
    Frame reply;
    return wire.ReadReply(&reply);
  }

  // Sends a request on the connection that the process has opened. Answers the reply's status.
  int AskWhereCalled(const std::string& key) {
    Frame call = Request(TestProgramId, Answer, calledId_), reply;
    call.key = key;
    called_->Write(call);
    GetattrResponse response;
    EXPECT_TRUE(called_->ReadReply(&reply) && response.ParseFromString(reply.message));
    return response.status();
  }

  // Lets the process call the service, and answers the request that arrives.
  Frame StartCall() {
    call_ = std::async(std::launch::async, [this] {
      GetattrResponse reply;
      const int err = RpcThr::SendRequest(binding_, TestProgramId, 1, nullptr, &reply);
      return err ? err : reply.status();
    });
    Frame called;
    EXPECT_TRUE(called_->ReadHead(&called) && called_->ReadBulk(&called));
    return called;
  }
  int EndOfCall() { return call_.get(); }
  // Closes the connection that the process has opened, and waits until it has noticed.
  void LoseCalls() {
    called_->ShutDown();
    EXPECT_TRUE(Eventually([&] { return binding_->connectState() == RpcBinding::Disconnect; }));
  }
  int port() const { return binding_->port_; }
  void MakeKeyDue() { binding_->session()->MakeKeyDue(); }

  static Frame ReplyTo(Frame called, int status) {
    called.header.set_request(false);
    called.header.clear_sessionkey();
    called.ticket.clear();
    GetattrResponse reply;
    reply.set_status(status);
    called.message = reply.SerializeAsString();
    return called;
  }

  Wire& own() { return *own_; }
  Wire& called() { return *called_; }
  const std::string& ownKey() const { return ownKey_; }
  void Learn(const std::string& key) { keys_.push_back(key); }
  const TicketAndKey& ticket() const { return ticket_; }

  // Gives the process another ticket, and waits until it has noticed.
  static void LogIn(const TicketAndKey& ticket) {
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(ServerKey, Cluster,
                                                                         ticket);
    auto* noticed = new std::promise<void>;
    const std::future<void> done = noticed->get_future();
    const auto notice = [](void* arg, int) {
      const std::unique_ptr<std::promise<void>> noticed(static_cast<std::promise<void>*>(arg));
      noticed->set_value();
    };
    RpcBinding::RefreshTicketOnAllBinding(notice, noticed);
    done.wait();
  }
  static void LogInAgain() { LogIn(processTicket_); }

  static constexpr int ownId_ = 1, calledId_ = 2;
  static inline const TicketAndKey processTicket_ = MakeTicket();

  static Frame AnswerToChallenge(const Frame& called, const std::string& key) {
    AuthenticationReq challenge;
    EXPECT_TRUE(challenge.ParseFromString(called.message));
    AuthenticationResp session;
    session.set_status(0);
    session.set_challengeresponse(challenge.challenge() + 1);
    session.mutable_sessionkey()->set_key(key);
    session.set_exchangeresponse(false);
    Frame answer = ReplyTo(called, 0);
    answer.message = session.SerializeAsString();
    return answer;
  }

  // Listens, and answers the process's challenge. Writes `behind` together with that answer.
  void BeCalled(const std::string& key, uint32_t ip, const char* cluster,
                const Frame* behind = nullptr, int port = 0) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address = AddressOf(port, ip);
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(listener, 1), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    RpcBinding::GetBindingTo(1, &ip, ntohs(address.sin_port), Cluster);
    binding_ = RpcBinding::GetBindingTo(1, &ip, ntohs(address.sin_port), cluster);
    auto first = std::async(std::launch::async, [this] {
      return RpcThr::SendRequest(binding_, TestProgramId, 1, nullptr, nullptr);
    });
    called_.emplace(accept(listener, nullptr, nullptr), [this](const std::string& ticket) {
      return ticket.empty() ? keys_ : std::vector{processTicket_.userkey().key()};
    });
    close(listener);
    Frame frame;
    EXPECT_TRUE(called_->ReadHead(&frame));
    called_->WriteBytes(
        called_->Encode(AnswerToChallenge(frame, key)) + (behind ? called_->Encode(*behind) : ""),
        false);
    EXPECT_TRUE(called_->ReadHead(&frame));
    called_->Write(ReplyTo(frame, 0));
    EXPECT_EQ(first.get(), 0);
  }

 private:
  static sockaddr_in AddressOf(int port, uint32_t ip = Localhost) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(ip);
    return address;
  }

  const TicketAndKey ticket_ = MakeTicket();
  std::vector<std::string> keys_;
  std::string ownKey_;
  std::optional<Wire> own_, called_;
  RpcBinding* binding_ = nullptr;
  std::future<int> call_;
  int requests_ = 0;
};

TEST(MutualCalls, AServerWithOneSessionAnswersOnEitherConnection) {
  const struct {
    const char* what;
    bool hasOneSession;
    std::function<void(Frame*)> forge;
    bool taken;
  } kCases[] = {
      {"one session", true, [](Frame*) {}, true},
      {"two sessions", false, [](Frame*) {}, false},
      {"in clear", true,
       [](Frame* reply) {
         reply->key.clear();
         reply->header.set_program_proc(ReservedProgramId << 16 | UnknownProcedure);
       },
       false},
      {"another epoch", true,
       [](Frame* reply) { reply->header.set_epoch(reply->header.epoch() ^ 1); }, false},
      {"another call", true, [](Frame* reply) { reply->header.set_callid(77); }, false},
      {"another sequence", true, [](Frame* reply) { reply->header.set_sequence(77); }, false},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Service service(c.hasOneSession);
    const Frame called = service.StartCall();
    Frame reply = Service::ReplyTo(called, 1), sync;
    reply.key = service.ownKey();
    c.forge(&reply);
    service.own().Write(reply);
    service.own().Write(service.Request(TestProgramId, 1, Service::ownId_));
    EXPECT_TRUE(service.own().ReadReply(&sync)) << "the connection goes on";
    service.called().Write(Service::ReplyTo(called, 2));
    EXPECT_EQ(service.EndOfCall(), c.taken ? 1 : 2);
  }
}

TEST(MutualCalls, ACallBackMayBeAnsweredOnEitherConnection) {
  Service service;
  for (Wire* wire : {&service.own(), &service.called()}) {
    service.own().Write(service.Request(TestProgramId, CallBack, Service::ownId_));
    Frame call, reply;
    ASSERT_TRUE(service.own().ReadHead(&call));
    wire->Write(Service::ReplyTo(call, 7));
    GetattrResponse response;
    ASSERT_TRUE(service.own().ReadReply(&reply) && response.ParseFromString(reply.message));
    EXPECT_EQ(response.status(), 7);
  }
}

TEST(MutualCalls, ANewLoginWaitsForTheReplyToACallBack) {
  Service service;
  service.own().Write(service.Request(TestProgramId, CallBack, Service::ownId_));
  Frame call, reply;
  ASSERT_TRUE(service.own().ReadHead(&call));
  const std::string bytes = service.called().Encode(Service::ReplyTo(call, 7));
  service.called().WriteBytes(bytes.substr(0, bytes.size() - 1), false);
  service.own().Write(service.Request(SecureServerProgramId, 9, Service::ownId_));
  ASSERT_TRUE(service.own().ReadReply(&reply)) << "the process has read that by now";
  Service::LogIn(MakeTicket(0, ClusterKeyBytes, 4001));
  service.own().Write(service.Request(SecureServerProgramId, 9, Service::ownId_));
  ASSERT_TRUE(service.own().ReadReply(&reply));
  service.called().WriteBytes(bytes.substr(bytes.size() - 1), false);
  GetattrResponse response;
  ASSERT_TRUE(service.own().ReadReply(&reply) && response.ParseFromString(reply.message));
  EXPECT_EQ(response.status(), 7);
  Service::LogInAgain();
}

TEST(MutualCalls, OneSessionChangesItsKeyForBothConnections) {
  Service service;
  const std::string second(32, '2'), third(32, '3');
  service.Learn(second);
  service.Learn(third);
  const auto propose = [](Frame frame, const std::string& key, int changes) {
    frame.header.mutable_nextsessionkey()->set_key(key);
    frame.header.set_keynum(changes);
    return frame;
  };
  Frame reply;
  service.own().Write(propose(service.Request(TestProgramId, 1, Service::ownId_), second, 0));
  ASSERT_TRUE(service.own().ReadReply(&reply));
  EXPECT_EQ(reply.key, second);
  const Frame called = service.StartCall();
  EXPECT_EQ(called.key, second);
  service.called().Write(propose(Service::ReplyTo(called, 5), third, 1));
  EXPECT_EQ(service.EndOfCall(), 5);
  Frame next = service.Request(TestProgramId, 1, Service::ownId_);
  next.key = third;
  service.own().Write(next);
  ASSERT_TRUE(service.own().ReadReply(&reply));
  EXPECT_EQ(reply.key, third);
}

// The process calls the service back, and logs in there at the same time.
TEST(MutualCalls, AnAnswerMayComeRightBehindTheSessionKey) {
  Service service;
  service.own().Write(service.Request(TestProgramId, CallBack, Service::ownId_));
  Frame call, reply;
  ASSERT_TRUE(service.own().ReadHead(&call));
  const Frame answer = Service::ReplyTo(call, 7);
  service.BeCalled(service.ownKey(), Localhost, Cluster, &answer);
  ASSERT_FALSE(testing::Test::HasFailure());
  GetattrResponse response;
  ASSERT_TRUE(service.own().ReadReply(&reply) && response.ParseFromString(reply.message));
  EXPECT_EQ(response.status(), 7);
}

// A server with two addresses, which the process calls. `handle` gets each frame together with the
// connection that brought it and the other one.
class ServerWithTwoAddresses {
 public:
  using Handler = std::function<void(Wire* from, Wire* other, Frame frame)>;

  ServerWithTwoAddresses(const char* cluster, std::vector<std::string> keys, Handler handle)
      : keys_(std::move(keys)), handle_(std::move(handle)) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(listen(listener, 2), 0);
    sockaddr_in address;
    socklen_t size = sizeof address;
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    const uint32_t ips[] = {Localhost, Localhost + 1};
    port_ = ntohs(address.sin_port);
    RpcBinding* const binding = RpcBinding::GetBindingTo(2, ips, port_, cluster);
    calls_ = std::async(std::launch::async, [binding] {
      int err = 0;
      for (int i = 0; i < 4 && !err; ++i) {
        err = RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, nullptr);
      }
      return err;
    });
    const auto find = [this](const std::string& ticket) {
      return ticket.empty() ? keys_ : std::vector{Service::processTicket_.userkey().key()};
    };
    for (auto& wire : wires_) wire.emplace(accept(listener, nullptr, nullptr), find);
    close(listener);
    for (int i = 0; i < 2; ++i) {
      threads_[i] = std::thread([this, from = &*wires_[i], other = &*wires_[1 - i]] {
        for (Frame frame; from->ReadReply(&frame);) handle_(from, other, frame);
      });
    }
  }
  ~ServerWithTwoAddresses() {
    for (auto& wire : wires_) wire->ShutDown();
    for (std::thread& thread : threads_) thread.join();
  }

  int port() const { return port_; }
  // The process calls both connections, each twice. Answers the first failure.
  int EndOfCalls() { return calls_.get(); }

 private:
  const std::vector<std::string> keys_;
  const Handler handle_;
  int port_;
  std::future<int> calls_;
  std::optional<Wire> wires_[2];
  std::thread threads_[2];
};

bool IsChallenge(const Frame& frame) {
  return frame.header.program_proc() >> 16 == SecureServerProgramId;
}

// Meanwhile a request of the server's arrives where the process has asked.
TEST(MutualCalls, AServerMayAnswerTheChallengeOnItsOtherConnection) {
  Service another;
  const auto sync = [&another] {
    Frame reply;
    another.own().Write(another.Request(TestProgramId, Answer, Service::ownId_));
    EXPECT_TRUE(another.own().ReadReply(&reply)) << "what came before has been read by now";
  };
  std::atomic<bool> isAnswered{false};
  const auto handle = [&](Wire* from, Wire* other, Frame frame) {
    if (!frame.header.request()) {
      isAnswered = true;
    } else if (IsChallenge(frame)) {
      Frame request = another.Request(TestProgramId, Answer, Service::calledId_);
      request.key = Service::processTicket_.userkey().key();
      request.message = std::string(1000, 'm');
      const std::string bytes = from->Encode(request);
      from->WriteBytes(bytes.substr(0, bytes.size() / 2), false);
      sync();
      other->Write(Service::AnswerToChallenge(frame, OtherKey));
      sync();
      from->WriteBytes(bytes.substr(bytes.size() / 2), false);
    } else {
      frame.key = OtherKey;
      from->Write(Service::ReplyTo(frame, 0));
    }
  };
  ServerWithTwoAddresses server(Cluster, {OtherKey}, handle);
  EXPECT_EQ(server.EndOfCalls(), 0);
  EXPECT_TRUE(Eventually([&] { return isAnswered.load(); }));
}

// Others than the peer may know the key that its session has had.
TEST(MutualCalls, AServerFromElsewhereIsShownNoLaterKey) {
  Service peer;
  const std::string next(32, 'n');
  peer.Learn(next);
  Frame proposal = peer.Request(TestProgramId, Answer, Service::ownId_), reply;
  proposal.header.mutable_nextsessionkey()->set_key(next);
  proposal.header.set_keynum(0);
  peer.own().Write(proposal);
  ASSERT_TRUE(peer.own().ReadReply(&reply));
  ASSERT_EQ(reply.key, next);

  std::string shown;
  const auto handle = [&](Wire* from, Wire*, Frame frame) {
    if (IsChallenge(frame)) return from->Write(Service::AnswerToChallenge(frame, peer.ownKey()));
    if (!frame.ticket.empty()) shown = frame.header.sessionkey().key();
    frame.key = next;
    from->Write(Service::ReplyTo(frame, 0));
  };
  EXPECT_EQ(ServerWithTwoAddresses(Another, {next}, handle).EndOfCalls(), 0);
  EXPECT_EQ(shown, peer.ownKey());
}

// The process has logged in before the service's own connection came up. So that connection shows
// the session key of that login. Others may know the key, too.
TEST(MutualCalls, TheServicesOwnConnectionMayComeSecond) {
  Ticket scoped;
  scoped.mutable_usercreds()->set_uid(4000);
  scoped.set_canuserimpersonate(true);
  const TicketAndKey other = standin::MakeTicket(scoped, ClusterKeyBytes);
  scoped.add_impersonateduids(4001);
  const TicketAndKey trusted = MakeTicket(0, ClusterKeyBytes, getuid());
  const struct {
    const char* what;
    TicketAndKey ticket;
    bool taken;
    uint32_t listensAt = Localhost;
    const char* cluster = Cluster;
    int port = 0;  // added to its own
    std::string key = OtherKey;
  } kCases[] = {
      {"the process's user", trusted, true},
      {"a user who may act for all others", other, true},
      {"another user", MakeTicket(), false},
      {"a user who may act for some others", standin::MakeTicket(scoped, ClusterKeyBytes), false},
      {"from another address", trusted, false, Localhost + 1},
      {"a server of another cluster", trusted, false, Localhost, Another},
      {"another server, which has given the same key", trusted, false, Localhost, Cluster, 1},
      {"with another key", trusted, false, Localhost, Cluster, 0, std::string(32, 'a')},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Service service(/*hasOneSession=*/false, c.listensAt, 0, c.cluster);
    const Frame called = service.StartCall();
    service.Connect();
    Frame first = service.Introduction(c.ticket, c.key, 3), reply;
    first.header.set_port(service.port() + c.port);
    const Frame answer = Service::ReplyTo(called, 1);
    service.own().WriteBytes(service.own().Encode(first) + service.own().Encode(answer), false);
    EXPECT_EQ(service.own().ReadReply(&reply), c.taken);
    service.called().Write(Service::ReplyTo(called, 2));
    EXPECT_EQ(service.EndOfCall(), c.taken ? 1 : 2);
    if (!c.taken) continue;

    const bool isOther = c.ticket.usercreds().uid() == 4000;
    EXPECT_FALSE(service.LetsIn(service.Introduction(isOther ? trusted : other, OtherKey, 4)))
        << "the service has shown its ticket before";

    Frame call = service.Request(TestProgramId, CallBack, 3);
    call.key = OtherKey;
    service.own().Write(call);
    ASSERT_TRUE(service.own().ReadHead(&call));
    service.called().Write(Service::ReplyTo(call, 7));
    GetattrResponse response;
    ASSERT_TRUE(service.own().ReadReply(&reply) && response.ParseFromString(reply.message));
    EXPECT_EQ(response.status(), 7);

    service.own().ShutDown();
    service.called().Write(Service::ReplyTo(service.StartCall(), 5));
    EXPECT_EQ(service.EndOfCall(), 5) << "calls go where a look-up has found the service";
    EXPECT_TRUE(service.LetsIn(service.Introduction(c.ticket, OtherKey, 5))) << "it may come again";
  }
}

TEST(MutualCalls, TheServicesOwnConnectionMayComeWithTheSessionKey) {
  const TicketAndKey trusted = MakeTicket(0, ClusterKeyBytes, getuid());
  Service another;
  for (int i = 0; i < 5; ++i) {
    GlobalDispatchWA others[100];
    Wire own(Service::ConnectToProcess(), [](const std::string&) { return std::vector{OtherKey}; });
    ServerWithTwoAddresses server(Cluster, {OtherKey}, [&](Wire* from, Wire*, Frame frame) {
      if (!IsChallenge(frame)) {
        frame.key = OtherKey;
        return from->Write(Service::ReplyTo(frame, 0));
      }
      Frame first = another.Introduction(trusted, OtherKey, 3);
      first.header.set_port(server.port());
      // The RPC thread is held up, and then finds both frames at once, and other work.
      GlobalDispatchWA wa;
      const auto wait = [](void*, int) {
        held.release();
        released.acquire();
      };
      GlobalDispatch::ExecuteAt(CpuQ_Rpc, wait, nullptr, 0, 0, &wa);
      held.acquire();
      for (GlobalDispatchWA& one : others) {
        GlobalDispatch::ExecuteAt(CpuQ_Rpc, [](void*, int) {}, nullptr, 0, 0, &one);
      }
      from->Write(Service::AnswerToChallenge(frame, OtherKey));
      own.Write(first);
      released.release();
    });
    Frame reply;
    EXPECT_TRUE(own.ReadReply(&reply));
    EXPECT_EQ(server.EndOfCalls(), 0);
  }
}

// A server gives the same session key as long as it hasn't noticed that all connections are lost.
TEST(MutualCalls, ARecordedConnectionOfTheServiceIsRefusedInTheNextSession) {
  const TicketAndKey trusted = MakeTicket(0, ClusterKeyBytes, getuid());
  Service service(/*hasOneSession=*/false);
  const Frame first = service.Introduction(trusted, OtherKey, 3);
  EXPECT_TRUE(service.LetsIn(first));
  service.LoseCalls();
  service.BeCalled(OtherKey, Localhost, Cluster, nullptr, service.port());
  EXPECT_FALSE(service.LetsIn(first));
  EXPECT_EQ(service.AskWhereCalled(OtherKey), 0) << "the service hasn't logged in again";
  EXPECT_TRUE(service.LetsIn(service.Introduction(trusted, OtherKey, 4)));
}

// Another user may have learnt the session key, and propose it in a session of his own.
TEST(MutualCalls, NobodyKeepsTheServicesOwnConnectionOut) {
  Service service(/*hasOneSession=*/false);
  Frame proposal = service.Request(TestProgramId, Answer, Service::ownId_), reply;
  proposal.header.mutable_nextsessionkey()->set_key(OtherKey);
  proposal.header.set_keynum(0);
  service.own().Write(proposal);
  ASSERT_TRUE(service.own().ReadReply(&reply));
  ASSERT_EQ(reply.key, OtherKey);
  const TicketAndKey trusted = MakeTicket(0, ClusterKeyBytes, getuid());
  EXPECT_TRUE(service.LetsIn(service.Introduction(trusted, OtherKey, 3)));
}

TEST(MutualCalls, ANewSessionSharesNoKey) {
  Service service(/*hasOneSession=*/false);
  Frame opening = service.Introduction(MakeTicket(0, ClusterKeyBytes, getuid()), OtherKey, 3);
  opening.header.set_program_proc(SecureServerProgramId << 16 | ChallengeResponseProc);
  AuthenticationReq challenge;
  challenge.set_challenge(1);
  opening.message = challenge.SerializeAsString();
  EXPECT_TRUE(service.LetsIn(opening));
  EXPECT_EQ(service.AskWhereCalled(OtherKey), 0) << "the service hasn't logged in with this key";
}

// The service logs in only on its own connection.
TEST(MutualCalls, OneSessionKnowsItsPeerOnBothConnections) {
  for (const bool hasOneSession : {true, false}) {
    SCOPED_TRACE(hasOneSession);
    Service service(hasOneSession);
    const auto ask = [&](int program, int procedure, const std::string& message = "") {
      Frame call = service.Request(program, procedure, Service::calledId_), reply;
      call.message = message;
      call.key = hasOneSession ? service.ownKey() : OtherKey;
      service.called().Write(call);
      GetattrResponse response;
      EXPECT_TRUE(service.called().ReadReply(&reply) && response.ParseFromString(reply.message));
      return response.status();
    };
    EXPECT_EQ(ask(TestProgramId, Answer), hasOneSession);
    RefreshTicketReq renewal;
    renewal.set_encryptedticket(MakeTicket().encryptedticket());
    EXPECT_EQ(ask(SecureServerProgramId, RefreshTicketProc, renewal.SerializeAsString()),
              hasOneSession ? 0 : EINVAL);
    service.own().ShutDown();
    EXPECT_EQ(ask(TestProgramId, Answer), hasOneSession);
  }
}

// A server may come from an address that isn't known to be its own. But other servers may tell a
// peer's session key to anybody who names this process's address, so the key isn't enough to be
// taken for that peer.
TEST(MutualCalls, AServerFromElsewhereSharesTheKeyButNotTheLogin) {
  const struct {
    const char* what;
    uint32_t listensAt;
    int port = 0;
    const char* cluster = Cluster;
  } kCases[] = {{"another address", Localhost + 1},
                {"another port", Localhost, 1},
                {"another cluster", Localhost, 0, Another}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Service service(true, c.listensAt, c.port, c.cluster);
    Frame reply;
    service.called().Write(service.Request(TestProgramId, Answer, Service::calledId_));
    GetattrResponse response;
    ASSERT_TRUE(service.called().ReadReply(&reply) && response.ParseFromString(reply.message));
    EXPECT_EQ(response.status(), 0);

    reply = Service::ReplyTo(service.StartCall(), 1);
    reply.key = service.ownKey();
    service.own().Write(reply);
    EXPECT_EQ(service.EndOfCall(), 1);

    service.own().Write(service.Request(TestProgramId, CallBack, Service::ownId_));
    Frame call;
    ASSERT_TRUE(service.own().ReadHead(&call));
    service.called().Write(Service::ReplyTo(call, 6));
    service.called().Write(service.Request(SecureServerProgramId, 9, Service::calledId_));
    ASSERT_TRUE(service.called().ReadReply(&reply)) << "the process has read the answer by now";
    service.own().Write(Service::ReplyTo(call, 7));
    ASSERT_TRUE(service.own().ReadReply(&reply) && response.ParseFromString(reply.message));
    EXPECT_EQ(response.status(), 7);

    const TicketAndKey trusted = MakeTicket(0, ClusterKeyBytes, getuid());
    EXPECT_FALSE(service.LetsIn(service.Introduction(trusted, service.ownKey(), 3)))
        << "the session has a peer";

    service.MakeKeyDue();
    call = service.StartCall();
    EXPECT_FALSE(call.header.has_nextsessionkey()) << "this would be the peer's next key";
    EXPECT_EQ(call.header.has_port(), c.cluster == Cluster)
        << "only its own cluster's binding does";
    reply = Service::ReplyTo(call, 1);
    reply.header.mutable_nextsessionkey()->set_key(OtherKey);
    reply.header.set_keynum(0);
    service.called().Write(reply);
    EXPECT_EQ(service.EndOfCall(), 1);
    service.own().Write(service.Request(TestProgramId, Answer, Service::ownId_));
    ASSERT_TRUE(service.own().ReadReply(&reply));
    EXPECT_EQ(reply.key, service.ownKey()) << "the peer knows no other";
    EXPECT_TRUE(reply.header.has_nextsessionkey());
  }
}

// A server is called only where a look-up has found it, though it may come from elsewhere.
TEST(MutualCalls, AConnectionOfAServerJoinsNoBindingToIt) {
  Service service;
  service.own().ShutDown();
  Frame reply;
  service.called().Write(service.Request(TestProgramId, Answer, Service::calledId_));
  ASSERT_TRUE(service.called().ReadReply(&reply)) << "the process has noticed the end by now";
  service.Connect();
  Frame call = service.Request(TestProgramId, Answer, 3);
  call.ticket = service.ticket().encryptedticket();
  call.key = service.ticket().userkey().key();
  call.header.mutable_sessionkey()->set_key(service.ownKey());
  service.own().Write(call);
  EXPECT_FALSE(service.own().ReadReply(&reply));
}

// Calls in both directions are under way when the process becomes another user.
TEST(MutualCalls, ANewLoginWaitsForBothSides) {
  Service service;
  service.called().Write(service.Request(TestProgramId, AnswerOnceReleased, Service::calledId_));
  held.acquire();
  const Frame called = service.StartCall();
  Service::LogIn(MakeTicket(0, ClusterKeyBytes, 4001));
  Frame reply = Service::ReplyTo(called, 5);
  reply.key = service.ownKey();
  service.own().Write(reply);
  EXPECT_EQ(service.EndOfCall(), 5) << "on its own connection, whose session is still the same";
  released.release();
  EXPECT_TRUE(service.called().ReadReply(&reply));
  EXPECT_FALSE(service.called().ReadHead(&reply)) << "it ends with the former user";
  service.own().Write(service.Request(TestProgramId, Answer, Service::ownId_));
  EXPECT_TRUE(service.own().ReadReply(&reply)) << "that one is the service's";
  Service::LogInAgain();
}

TEST(MutualCalls, ACallBackMayBringATicket) {
  const auto nothing = [](Frame*) {};
  const struct {
    const char* what;
    TicketAndKey ticket;
    std::function<void(Frame*)> forge;
    int code;
  } kCases[] = {
      {"his own", MakeTicket(), nothing, 0},
      {"of another cluster", MakeTicket(0, OtherKey), nothing, ECONNRESET},
      {"expired", MakeTicket(1), nothing, ECONNRESET},
      {"without the session key", MakeTicket(),
       [](Frame* call) { call->header.clear_sessionkey(); }, ECONNRESET},
      {"with another session key", MakeTicket(),
       [](Frame* call) { call->header.mutable_sessionkey()->set_key(OtherKey); }, ECONNRESET},
      {"without the ticket's key", MakeTicket(), [](Frame* call) { call->key = OtherKey; },
       ECONNRESET},
      {"with a reply", MakeTicket(), [](Frame* call) { call->header.set_request(false); },
       ECONNRESET},
      {"with the number of his other connection", MakeTicket(),
       [](Frame* call) { call->header.set_connid(Service::ownId_); }, ECONNRESET},
      {"for a new session", MakeTicket(),
       [](Frame* call) {
         call->header.set_program_proc(SecureServerProgramId << 16 | ChallengeResponseProc);
       },
       InvalidTicket},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Service service;
    service.own().Write(service.Request(TestProgramId, 1, Service::ownId_));
    Frame reply;
    ASSERT_TRUE(service.own().ReadReply(&reply));
    Frame call = service.Request(TestProgramId, 1, Service::calledId_);
    call.ticket = c.ticket.encryptedticket();
    call.key = c.ticket.userkey().key();
    call.header.mutable_sessionkey()->set_key(service.ownKey());
    c.forge(&call);
    const auto ask = [&] {
      service.called().Write(call);
      if (!service.called().ReadReply(&reply)) return ECONNRESET;
      return reply.header.program_proc() >> 16 == ReservedProgramId ? InvalidTicket : 0;
    };
    EXPECT_EQ(ask(), c.code);
    if (c.code) continue;
    EXPECT_EQ(reply.key, service.ownKey());
    EXPECT_EQ(ask(), ECONNRESET) << "sent again";
  }
}

TEST(MutualCalls, ABindingWithoutANameIsOfTheOwnCluster) {
  const Service inTheCluster;
  RpcBinding* const own = RpcBinding::GetBindingTo(1, &Localhost, 1);
  EXPECT_NE(RpcBinding::GetBindingTo(1, &Localhost, 1, "other"), own);
  EXPECT_EQ(RpcBinding::GetBindingTo(1, &Localhost, 1, Cluster), own);
}

}  // namespace
}  // namespace vorl::fs
