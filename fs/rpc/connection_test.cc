#include "fs/rpc/connection.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <functional>
#include <set>
#include <string>
#include <utility>

#include "fs/common/manual_clock.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/program.h"
#include "fs/rpc/server.h"
#include "testing/cluster/wire.h"

// One thread does the work of the RPC thread and of its peers, so that each test decides what
// happens in which order.
namespace vorl::fs {
namespace {

constexpr uint32_t Localhost = INADDR_LOOPBACK;

RpcServer* Server() {
  static RpcServer* server = [] {
    signal(SIGPIPE, SIG_IGN);  // the real RPC thread blocks it
    GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
    return new RpcServer(-1, 0, "", true);
  }();
  return server;
}

void Turn() {
  for (int i = 0; i < 20; ++i) Server()->Turn(false);
}

// Ends all calls that have a time-out.
void TimePasses() {
  for (int i = 0; i < 3001; ++i) RpcBindingInstance::Get().timer.RunCallTimer();
}

struct TestCall : RpcWorkArea {
  TestCall(uint16_t procedure, std::string* data) {
    const iovec iov[] = {{data->data(), data->size() / 2},
                         {data->data() + data->size() / 2, data->size() - data->size() / 2}};
    std::copy(iov, iov + 2, out);
    EXPECT_EQ(frame.SetMessage(nullptr, 2, out), 0);
    programId = TestProgramId;
    procedureId = procedure;
    timeoutMillis_ = RpcBinding::TimeoutMillis();
    cbarg_ = this;
    doneCB_ = [](void* arg, int err) {
      auto* call = static_cast<TestCall*>(arg);
      ++call->ended;
      call->code = err;
    };
  }
  iovec out[2];
  int ended = 0;
  int code = -1;
};

// Answers a socket that refuses all until it listens. If `*port` is 0, it receives a free one.
int BindTo(uint32_t ip, uint16_t* port) {
  const int sock = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in me = {};
  me.sin_family = AF_INET;
  me.sin_addr.s_addr = htonl(ip);
  me.sin_port = htons(*port);
  socklen_t size = sizeof me;
  auto* address = reinterpret_cast<sockaddr*>(&me);
  EXPECT_EQ(bind(sock, address, size), 0);
  getsockname(sock, address, &size);
  *port = ntohs(me.sin_port);
  return sock;
}

// A server at two addresses.
class Peer {
 public:
  explicit Peer(uint32_t ip = INADDR_ANY, uint16_t port = 0) : listener_(BindTo(ip, &port)) {
    EXPECT_EQ(listen(listener_, 10), 0);
    // Its connections outlive it. They mustn't keep the port from other tests.
    const int on = 1;
    setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    const uint32_t ips[] = {Localhost, Localhost + 1};
    binding = RpcBinding::GetBindingTo(2, ips, port);
  }
  ~Peer() { close(listener_); }

  int listener() const { return listener_; }

  // The socket on which the call arrives, and the other one.
  void Accept(const RpcWorkArea& call, int* used, int* other) {
    for (int i = 0; i < 2; ++i) {
      sockaddr_in me = {};
      socklen_t size = sizeof me;
      const int sock = accept(listener_, nullptr, nullptr);
      getsockname(sock, reinterpret_cast<sockaddr*>(&me), &size);
      *(ntohl(me.sin_addr.s_addr) == call.conn->ip_ ? used : other) = sock;
    }
  }

  RpcBinding* binding;

 private:
  const int listener_;
};

std::string ReplyTo(const RpcWorkArea& call, const std::string& message,
                    const std::string& bulk = "",
                    const std::function<void(RpcHeader*)>& forge = nullptr) {
  standin::Frame reply;
  reply.header.set_version(1);
  reply.header.set_epoch(call.callEpoch);
  reply.header.set_program_proc(TestProgramId << 16 | call.procedureId);
  reply.header.set_sequence(call.seqNo);
  reply.header.set_callid(call.callId);
  reply.header.set_request(false);
  reply.header.set_port(call.callBinding->port_);
  if (forge) forge(&reply.header);
  reply.message = message;
  reply.bulk = bulk;
  return standin::Wire(-1).Encode(reply);
}

void Send(int sock, const std::string& bytes) {
  EXPECT_EQ(send(sock, bytes.data(), bytes.size(), MSG_NOSIGNAL), ssize_t(bytes.size()));
}

// Answers all that comes until the socket has been silent for a while.
std::string Received(int sock) {
  std::string all, some(1 << 20, 0);
  pollfd silent = {sock, POLLIN, 0};
  for (int idle = 0; idle < 3; ++idle) {
    Turn();
    poll(&silent, 1, /*milliseconds=*/50);
    ssize_t got;
    while ((got = recv(sock, some.data(), some.size(), MSG_DONTWAIT)) > 0) {
      all.append(some, 0, got);
      idle = 0;
    }
  }
  return all;
}

// A server may answer on any connection. It may also refuse a request before all of it has come.
TEST(Connection, ReplyIsCutElsewhereWhileTheRequestIsLeaving) {
  Server();
  Peer peer;
  std::string data(20'000'000, 'd'), little = "little";
  TestCall first(1, &data), second(2, &little);
  peer.binding->NewCall(&first);
  Turn();
  ASSERT_EQ(first.state_, RpcWorkArea::State::Xmitting);
  int used, other;
  peer.Accept(first, &used, &other);
  Turn();

  const std::string reply = ReplyTo(first, std::string(100, 'r'));
  Send(other, reply.substr(0, reply.size() - 1));
  Turn();
  close(other);
  Turn();
  EXPECT_EQ(first.ended, 0) << "its data is still being sent";
  peer.binding->NewCall(&second);

  const std::string all = Received(used);
  EXPECT_EQ(first.ended, 1);
  EXPECT_EQ(first.code, ECONNRESET);
  EXPECT_EQ(all.size(), first.frame.size() + second.frame.size());
  EXPECT_EQ(all.substr(all.size() - little.size()), little);
  Send(used, ReplyTo(second, ""));
  Turn();
  EXPECT_EQ(second.ended, 1);
  EXPECT_EQ(second.code, 0);
  close(used);
  Turn();
}

TEST(Connection, OnlyTheFirstReplyCounts) {
  Server();
  const std::string message(60'000, '1');
  for (const size_t size : {10, 20'000'000}) {  // the large request is still being sent
    SCOPED_TRACE(size);
    Peer peer;
    std::string data(size, 'd');
    TestCall call(1, &data);
    peer.binding->NewCall(&call);
    Turn();
    int used, other;
    peer.Accept(call, &used, &other);
    Turn();
    const std::string reply = ReplyTo(call, message);
    Send(used, reply.substr(0, reply.size() - 1));
    Turn();
    Send(other, ReplyTo(call, "2"));
    Turn();
    EXPECT_EQ(call.ended, 0);
    Send(used, reply.substr(reply.size() - 1));
    Turn();
    Send(other, ReplyTo(call, "3"));
    Received(used);
    EXPECT_EQ(call.ended, 1);
    EXPECT_EQ(call.code, 0);
    EXPECT_EQ(std::string(call.reply.msg(), call.reply.msg() + call.reply.msgLen()), message);
    close(used);
    close(other);
    Turn();
  }
}

// By the epoch of a failed call the caller knows whether a server may have acted on the request.
TEST(Connection, OnlyAWholeRequestHasItsEpochWhenAllConnectionsClose) {
  Server();
  Peer peer;
  std::string data(20'000'000, 'd'), little = "little";
  TestCall whole(1, &little), cut(2, &data);
  peer.binding->NewCall(&whole);
  Turn();
  int used, other;
  peer.Accept(whole, &used, &other);
  Turn();
  peer.binding->NewCall(&cut);
  Turn();
  ASSERT_EQ(cut.state_, RpcWorkArea::State::Xmitting);
  close(used);
  close(other);
  Turn();
  EXPECT_EQ(whole.code, ECONNRESET);
  EXPECT_EQ(cut.code, ECONNRESET);
  EXPECT_NE(whole.callEpoch, 0u);
  EXPECT_EQ(cut.callEpoch, 0u);
}

struct Keeper : RpcProgram {
  Keeper() : RpcProgram(TestProgramId) {}
  void RequestArrived(RpcCallContext* ctx) override { kept = ctx; }
  RpcCallContext* kept = nullptr;
};

// When such an answer is sent, the memory of its connection may already be another peer's.
TEST(Connection, AnAnswerMayComeLongAfterItsPeerHasGone) {
  ManualClock clock;
  static auto* const keeper = new Keeper;
  RpcProgram::Export(keeper, CpuQ_Rpc);
  const int listener = socket(AF_INET, SOCK_STREAM, 0), peer = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in me = {};
  socklen_t size = sizeof me;
  auto* const address = reinterpret_cast<sockaddr*>(&me);
  ASSERT_EQ(listen(listener, 1), 0);
  getsockname(listener, address, &size);
  ASSERT_EQ(connect(peer, address, size), 0);
  Server()->AddSocket(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK), nullptr);
  close(listener);

  standin::Frame request;
  request.header.set_version(1);
  request.header.set_epoch(1);
  request.header.set_program_proc(TestProgramId << 16 | 1);
  request.header.set_sequence(1);
  request.header.set_callid(1);
  request.header.set_request(true);
  Send(peer, standin::Wire(-1).Encode(request));
  Turn();
  ASSERT_NE(keeper->kept, nullptr);
  const RpcBinding* const former = keeper->kept->binding;
  close(peer);
  Turn();
  clock.Advance(900'001);
  Turn();
  const uint32_t ip = 41;
  EXPECT_EQ(RpcBinding::GetBindingTo(1, &ip, 1), former);

  int code = 0;
  const auto end = [](void* code, int err) { *static_cast<int*>(code) = err; };
  keeper->kept->SendReply(nullptr, 0, nullptr, end, &code, 0);
  Turn();
  EXPECT_EQ(code, ESTALE);
}

// The pages of a request that has left may still be waiting in the socket. And a forked child that
// starts no other program keeps all its parent's sockets, so they stay open when the parent closes
// them.
TEST(Connection, EndsForThePeerTooWhenAChildHoldsTheSocket) {
  Server();
  for (const bool givesPages : {true, false}) {
    Peer peer;
    alignas(4096) static char pages[2 * 4096];
    std::string little = "little";
    TestCall call(1, &little);
    if (givesPages) {
      call.out[0] = {pages, sizeof pages};
      EXPECT_EQ(call.frame.SetMessage(nullptr, 2, call.out), 0);
    }
    peer.binding->NewCall(&call);
    Turn();
    int used, other;
    peer.Accept(call, &used, &other);
    const pid_t child = fork();
    if (child == 0) {
      pause();
      _exit(0);
    }
    givesPages ? TimePasses() : peer.binding->CloseAllConnections(ECONNRESET);
    EXPECT_EQ(call.ended, 1);

    char in[100'000];
    ssize_t got;
    while ((got = recv(used, in, sizeof in, MSG_DONTWAIT)) > 0) {
    }
    if (givesPages) {
      EXPECT_TRUE(got < 0 && errno == ECONNRESET) << "the system goes on sending the pages";
    } else {
      EXPECT_EQ(got, 0);
    }
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    close(used);
    close(other);
  }
}

TEST(Connection, OnlyTheOneThatIsInMidFrameClosesAtATimeout) {
  Server();
  Peer peer;
  std::string data(20'000'000, 'd'), little = "little";
  TestCall slow(1, &data), quick(2, &little);
  peer.binding->NewCall(&slow);
  Turn();
  int used, other;
  peer.Accept(slow, &used, &other);
  Turn();
  TimePasses();
  EXPECT_EQ(slow.ended, 1);
  EXPECT_EQ(slow.code, ETIMEDOUT);

  peer.binding->NewCall(&quick);
  EXPECT_EQ(Received(other).size(), quick.frame.size());
  Send(other, ReplyTo(quick, ""));
  Turn();
  EXPECT_EQ(quick.ended, 1);
  EXPECT_EQ(quick.code, 0);
  close(used);
  close(other);
}

void LosePackets(int sock, bool all) {
  const int ttl = all ? 255 : 0;  // packets with a lower one get lost
  ASSERT_EQ(setsockopt(sock, IPPROTO_IP, IP_MINTTL, &ttl, sizeof ttl), 0);
}

TEST(Connection, IsDialledAnewByTheNextCall) {
  constexpr uint16_t NoTimeout = 0x8000;
  const struct {
    const char* what;
    bool refuses;
    uint16_t flag;
    int dials;
  } kCases[] = {
      {"both addresses are lost for a while", false, 0, 1},
      {"one refuses at first, and the other one is lost for good", true, 0, 1},
      {"a call waits until the system gives up", false, NoTimeout, 0},
  };
  Server();
  RpcBinding::timeoutSeconds_ = 2;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    uint16_t port = 0;
    const int refusing = BindTo(Localhost, &port);
    Peer peer = c.refuses ? Peer(Localhost + 1, port) : Peer();
    LosePackets(peer.listener(), true);
    std::string little = "little";
    TestCall first(1 | c.flag, &little), next(2, &little);
    peer.binding->NewCall(&first);
    Turn();
    usleep(3'200'000);
    const int back = c.refuses ? refusing : peer.listener();
    EXPECT_EQ(listen(back, 10), 0);
    LosePackets(back, false);
    peer.binding->NewCall(&next);
    pollfd dialled = {back, POLLIN, 0};
    EXPECT_EQ(poll(&dialled, 1, /*milliseconds=*/300), c.dials);
    Turn();
    EXPECT_EQ(first.state_ == RpcWorkArea::State::WaitingForReply, c.dials > 0);
    peer.binding->CloseAllConnections(ECONNRESET);
    close(refusing);
  }
  RpcBinding::timeoutSeconds_ = RpcBinding::MaxTimeout;
}

// The system itself would go on sending for a quarter of an hour.
TEST(Connection, EndsAtATimeoutIfAllItsPacketsAreLost) {
  Server();
  const struct {
    const char* what;
    bool losesPackets;
    int timeoutSeconds;
    bool ends;
  } kCases[] = {
      {"the server hangs", false, 3, false},
      {"the line is silent for less than a call may take", true, 60, false},
      {"a firewall has forgotten the connection", true, 3, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    RpcBinding::timeoutSeconds_ = c.timeoutSeconds;
    Peer peer;
    std::string little = "little";
    TestCall first(1, &little), lost(2, &little);
    peer.binding->NewCall(&first);
    Turn();
    int used, other;
    peer.Accept(first, &used, &other);
    Send(used, ReplyTo(first, ""));
    Turn();
    EXPECT_EQ(first.code, 0);

    for (const int sock : {used, other}) LosePackets(sock, c.losesPackets);
    peer.binding->NewCall(&lost);
    Turn();
    sleep(4);
    const RpcBinding::Connection* const conn = lost.conn;
    TimePasses();
    EXPECT_EQ(lost.code, ETIMEDOUT);
    EXPECT_EQ(conn->incoming() == nullptr, c.ends);
    peer.binding->CloseAllConnections(ECONNRESET);
    close(used);
    close(other);
  }
  RpcBinding::timeoutSeconds_ = RpcBinding::MaxTimeout;
}

// The caller has its memory back, and the connection goes on behind the rest of the reply.
TEST(Connection, OutlivesATimeoutInMidReply) {
  Server();
  for (const size_t left : {1000, 100'000, 150'000}) {  // in the message, or in the data
    SCOPED_TRACE(left);
    Peer peer;
    std::string little = "little", data(100'000, ' ');
    const iovec place = {data.data(), data.size()};
    TestCall slow(1, &little), quick(2, &little);
    slow.reply.Expect(nullptr, 1, &place);
    peer.binding->NewCall(&slow);
    Turn();
    int used, other;
    peer.Accept(slow, &used, &other);
    Received(used);
    const std::string reply = ReplyTo(slow, std::string(60'000, 'm'), std::string(100'000, 'd'));
    Send(used, reply.substr(0, reply.size() - left));
    Turn();
    TimePasses();
    EXPECT_EQ(slow.code, ETIMEDOUT);

    data.assign(data.size(), 'o');
    peer.binding->NewCall(&quick);
    Turn();
    Send(used, reply.substr(reply.size() - left) + ReplyTo(quick, ""));
    Turn();
    EXPECT_EQ(quick.ended, 1);
    EXPECT_EQ(quick.code, 0);
    EXPECT_EQ(slow.ended, 1);
    EXPECT_EQ(data, std::string(data.size(), 'o'));
    close(used);
    close(other);
    Turn();
  }
}

// The socket of a peer that connects to this process. If it `asks`, it also sends a request, which
// says that it listens at `port`.
int ConnectToServer(uint32_t from, uint32_t port, bool asks = true) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0), peer = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in me = {}, he = {};
  socklen_t size = sizeof me;
  he.sin_family = AF_INET;
  he.sin_addr.s_addr = htonl(from);
  EXPECT_EQ(bind(peer, reinterpret_cast<sockaddr*>(&he), sizeof he), 0);
  EXPECT_EQ(listen(listener, 1), 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&me), &size);
  EXPECT_EQ(connect(peer, reinterpret_cast<sockaddr*>(&me), size), 0);
  Server()->AddSocket(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK), nullptr);
  close(listener);
  if (!asks) return peer;

  standin::Frame request;
  request.header.set_version(1);
  request.header.set_epoch(1);
  request.header.set_program_proc(SecureServerProgramId << 16);  // the process refuses this
  request.header.set_sequence(1);
  request.header.set_callid(1);
  request.header.set_request(true);
  if (port) request.header.set_port(port);
  Send(peer, standin::Wire(-1).Encode(request));
  EXPECT_NE(Received(peer), "");
  return peer;
}

TEST(Connection, AServerMayAnswerOnOneThatItHasOpened) {
  Server();
  const auto forge = [](auto set, int change) {
    return [=](RpcHeader* header) { set(header, change); };
  };
  const auto epoch = [](RpcHeader* header, int by) { header->set_epoch(header->epoch() + by); };
  const auto callId = [](RpcHeader* header, int by) { header->set_callid(header->callid() + by); };
  const auto sequence = [](RpcHeader* header, int by) {
    header->set_sequence(header->sequence() + by);
  };
  const struct {
    const char* what;
    uint32_t from;
    int portsOff;  // -1: tells none
    std::function<void(RpcHeader*)> forge;
    bool taken;
    bool secure = false;
    bool asks = true;
  } kCases[] = {
      {"the server", Localhost, 0, nullptr, true},
      {"the server, before it asks", Localhost, 0, nullptr, true, false, false},
      {"another address, before it asks", Localhost + 2, 0, nullptr, false, false, false},
      {"its other address", Localhost + 1, 0, nullptr, true},
      {"another address", Localhost + 2, 0, nullptr, false},
      {"another server of its host", Localhost, 1, nullptr, false},
      {"its port, beyond 16 bits", Localhost, 1 << 16, nullptr, false},
      {"who says no port", Localhost, -1, nullptr, false},
      {"another epoch", Localhost, 0, forge(epoch, 513), false},
      {"another call", Localhost, 0, forge(callId, 1), false},
      {"another sequence", Localhost, 0, forge(sequence, 1), false},
      {"in clear, for a call to a secure server", Localhost, 0, nullptr, false, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Peer peer;
    const int own =
        ConnectToServer(c.from, c.portsOff < 0 ? 0 : peer.binding->port_ + c.portsOff, c.asks);
    std::string little = "little";
    TestCall call(1, &little);
    peer.binding->NewCall(&call);
    Turn();
    int used, other;
    peer.Accept(call, &used, &other);
    Received(used);
    peer.binding->secure_ = c.secure;
    Send(own, ReplyTo(call, "own", "", c.forge));
    Turn();
    peer.binding->secure_ = false;
    EXPECT_EQ(call.ended, c.taken);
    Send(used, ReplyTo(call, "used"));
    Turn();
    EXPECT_EQ(call.ended, 1);
    EXPECT_EQ(call.code, 0);
    EXPECT_EQ(std::string(call.reply.msg(), call.reply.msg() + call.reply.msgLen()),
              c.taken ? "own" : "used");
    for (const int sock : {own, used, other}) close(sock);
    Turn();
  }
}

// Peers at the same address that don't listen on a port all look alike.
TEST(Connection, NobodyAnswersForAPeerWhoHasConnected) {
  Server();
  const int called = ConnectToServer(Localhost, 0);
  RpcBinding* const back = RpcBindingInstance::Get().Connections().back()->binding_;
  const int stranger = ConnectToServer(Localhost, 0);
  std::string little = "little";
  TestCall call(1, &little);
  back->NewCall(&call);
  EXPECT_NE(Received(called), "");
  Send(stranger, ReplyTo(call, ""));
  Turn();
  EXPECT_EQ(call.ended, 0);
  Send(called, ReplyTo(call, ""));
  Turn();
  EXPECT_EQ(call.ended, 1);
  close(called);
  close(stranger);
  Turn();
}

// By then the memory of the connection on which the request left may be another peer's.
TEST(Connection, AReplyOnAnotherOneMayTakeLong) {
  ManualClock clock;
  Server();
  Peer peer;
  std::string little = "little";
  TestCall call(1, &little), back(1, &little);
  peer.binding->NewCall(&call);
  Turn();
  int used, other;
  peer.Accept(call, &used, &other);
  Send(used, ReplyTo(call, ""));
  const int own = ConnectToServer(Localhost, peer.binding->port_);
  RpcBinding* const asker = RpcBindingInstance::Get().Connections().back()->binding_;
  asker->NewCall(&back);
  EXPECT_NE(Received(own), "");
  const std::string reply = ReplyTo(back, "reply");
  Send(used, reply.substr(0, reply.size() - 1));
  Turn();
  close(own);
  Turn();
  EXPECT_EQ(back.ended, 0);
  clock.Advance(1'000'000'000'000);
  Turn();
  uint32_t ip = 1000;
  while (RpcBinding::GetBindingTo(1, &ip, 1) != asker && ip < 2000) ++ip;
  EXPECT_LT(ip, 2000u);
  TimePasses();
  EXPECT_EQ(back.code, ETIMEDOUT);
  close(used);
  close(other);
  Turn();
}

TEST(Connection, EpochsAreNobodysGuess) {
  std::set<uint32_t> epochs, distances;
  uint32_t last = 0;
  for (int i = 0; i < 100; ++i) {
    const uint32_t epoch = RpcBinding::DrawEpoch();
    EXPECT_GE(epoch, 2u);
    epochs.insert(epoch);
    distances.insert(epoch - std::exchange(last, epoch));
  }
  EXPECT_GT(epochs.size(), 95u);
  EXPECT_GT(distances.size(), 95u);
}

}  // namespace
}  // namespace vorl::fs
