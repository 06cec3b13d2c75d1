#include "fs/rpc/peer_accounts.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <deque>
#include <new>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/own_process_testing.h"
#include "fs/rpc/server.h"
#include "testing/cluster/ticket.h"
#include "testing/cluster/wire.h"

// There is no memory for a message of this length, with or without room for a header.
constexpr size_t Unaffordable = 7777;

// The room that was last made for a message, until it is freed.
std::atomic<void*> g_lastRoom{nullptr};

[[gnu::noinline]] void* operator new[](size_t size) {
  return operator new(size);
}
[[gnu::noinline]] void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  if (size >= Unaffordable && size < Unaffordable + 1000) return nullptr;
  return g_lastRoom = operator new(size);
}
[[gnu::noinline]] void operator delete[](void* room) noexcept {
  void* expected = room;
  g_lastRoom.compare_exchange_strong(expected, nullptr);
  operator delete(room);
}
[[gnu::noinline]] void operator delete[](void* room, size_t) noexcept {
  operator delete[](room);
}

// What peers can make a process hold, and how long they can keep its RPC thread busy. The test does
// the work of that thread.
namespace vorl::fs {
namespace {

const std::string ServerKeyBytes(32, 's');

// Requests that nobody has answered yet.
std::deque<RpcCallContext*> g_held;

class Holder : public RpcProgram {
 public:
  Holder() : RpcProgram(TestProgramId) {}
  void RequestArrived(RpcCallContext* ctx) override { g_held.push_back(ctx); }
};

void Turn() {
  for (int i = 0; i < 20; ++i) RpcServer::Get()->Turn(false);
}

void TicksPass(int ticks) {
  for (int i = 0; i < ticks; ++i) RpcBindingInstance::Get().timer.RunCallTimer();
  Turn();
}

// Runs a test in a child process, with a server whose peers may hold 100,000 bytes and 10 requests.
void WithServer(const std::function<void()>& test, const char* cluster = "") {
  InOwnProcess([&] {
    GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
    ParseClusterOptions("secure", "secure=true");
    SetClusterConfParsingDone();
    Key key;
    key.set_key(ServerKeyBytes);
    Security::GetSecurityInstance()->keyStore().SetKey(ServerKey, key);
    auto* server = new RpcServer(-1, 1, cluster, false);
    server->accounts().maxBytes_ = 100'000;
    server->accounts().maxRequests_ = 10;
    RpcProgram::Export(new Holder, CpuQ_Rpc);
    test();
    for (RpcCallContext* ctx : g_held) ctx->RejectCall();
    Turn();
  });
}

standin::Frame Unsent(size_t msgLen, const RpcWorkArea* replyTo = nullptr) {
  standin::Frame frame;
  frame.header.set_version(1);
  frame.header.set_epoch(replyTo ? replyTo->callEpoch : 1);
  frame.header.set_program_proc(TestProgramId << 16 | 1);
  frame.header.set_sequence(replyTo ? replyTo->seqNo : 1);
  frame.header.set_callid(replyTo ? replyTo->callId : 1);
  frame.header.set_request(!replyTo);
  frame.header.set_donottimeout(true);
  frame.message.assign(msgLen, 'm');
  return frame;
}

std::string Frame(size_t msgLen, size_t bulkLen = 0, const RpcWorkArea* replyTo = nullptr) {
  standin::Frame frame = Unsent(msgLen, replyTo);
  frame.bulk.assign(bulkLen, 'b');
  return standin::Wire(-1).Encode(frame);
}

// The start of a request.
std::string Claim(size_t msgLen) {
  return Frame(msgLen).substr(0, 100);
}

// The start of a frame with a ticket.
std::string TicketClaim(uint32_t ticketLen, uint32_t msgLen) {
  const FramePrefix prefix = {.totalLen = 1'000'000,
                              .ticketLen = ticketLen,
                              .hdrLen = 50,
                              .msgLen = msgLen,
                              .encryptMsg = true};
  std::string bytes(100, 't');
  prefix.Write(true, reinterpret_cast<uint8_t*>(bytes.data()));
  return bytes;
}

// A whole ticket and header, which no key opens.
std::string BadTicket(uint32_t ticketLen) {
  return TicketClaim(ticketLen, 0) + std::string(ticketLen, 't');
}

// The start of a challenge, with a good ticket.
std::string ChallengeClaim(size_t msgLen) {
  Ticket wanted;
  wanted.mutable_usercreds()->set_uid(1000);
  const TicketAndKey ticket = standin::MakeTicket(wanted, ServerKeyBytes);
  standin::Frame frame = Unsent(msgLen);
  frame.header.set_program_proc(SecureServerProgramId << 16 | ChallengeResponseProc);
  frame.header.set_connid(1);
  frame.ticket = ticket.encryptedticket();
  frame.key = ticket.userkey().key();
  const auto noKeys = [](const std::string&) { return std::vector<std::string>(); };
  return standin::Wire(-1, noKeys).Encode(frame).substr(0, 1000);
}

// The other end of a socket. It reads nothing.
class Peer {
 public:
  explicit Peer(int sock) : sock_(sock) {}
  explicit Peer(const std::string& first, int times = 1) {
    int pair[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair), 0);
    RpcServer::Get()->AddSocket(pair[0], nullptr);
    served_ = pair[0];
    sock_ = pair[1];
    for (int i = 0; i < times; ++i) Send(first);
  }
  ~Peer() {
    close(sock_);
    Turn();
  }

  void Send(const std::string& bytes) {
    for (size_t sent = 0; sent < bytes.size();) {
      const ssize_t some =
          send(sock_, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (some < 0 && errno != EAGAIN) return;
      if (some > 0) sent += some;
      Turn();
    }
  }
  // Writes a few bytes, and gives the RPC thread no turn.
  void Write(const std::string& bytes) { EXPECT_GT(write(sock_, bytes.data(), bytes.size()), 0); }
  bool isOpen() const { return send(sock_, "", 0, MSG_NOSIGNAL) == 0; }
  // Bytes that the process has yet to read.
  int unread() const {
    int bytes = -1;
    ioctl(served_, FIONREAD, &bytes);
    return bytes;
  }

 private:
  int sock_;
  int served_ = -1;  // the process's end
};

struct Call : RpcWorkArea {
  explicit Call(RpcBinding* binding, size_t msgLen = 1) : text(msgLen, 'c') {
    message = {text.data(), text.size()};
    EXPECT_EQ(frame.SetMessage(nullptr, 1, &message), 0);
    programId = TestProgramId;
    procedureId = 0x8001;  // never times out
    cbarg_ = &code;
    doneCB_ = [](void* code, int err) { *static_cast<int*>(code) = err; };
    binding->NewCall(this);
    Turn();
  }
  std::string text;
  iovec message;
  int code = -1;
};

// A server that this process calls.
struct Callee {
  Callee() {
    sockaddr_in me = {};
    socklen_t size = sizeof me;
    EXPECT_EQ(listen(listener, 1), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&me), &size);
    const uint32_t ip = INADDR_LOOPBACK;
    binding = RpcBinding::GetBindingTo(1, &ip, ntohs(me.sin_port));
  }
  int Accept() const { return accept(listener, nullptr, nullptr); }

  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  RpcBinding* binding;
};

// Answers the oldest request that is held, with `size` bytes: one vector is the message, two are
// bulk data, and without any the bytes are part of a serialized message.
void Answer(size_t size, int vectors = 1, int* code = nullptr) {
  static char bytes[2'000'000];
  static auto* all = new std::deque<iovec[2]>;
  iovec* iov = all->emplace_back();
  iov[0] = {bytes, size};
  const auto done = [](void* code, int err) { *static_cast<int*>(code) = err; };
  RpcCallContext* ctx = g_held.front();
  g_held.pop_front();
  Key message;
  if (vectors == 0) message.set_key(bytes, size);
  ctx->SendReply(vectors == 0 ? &message : nullptr, vectors, iov, code ? +done : nullptr, code, 0);
}

TEST(PeerAccounts, LimitsAsTheyStand) {
  const PeerAccounts accounts;
  EXPECT_EQ(accounts.maxBytes_, 256u << 20);
  EXPECT_EQ(accounts.maxRequests_, 50'000u);
}

TEST(PeerAccounts, WhoHoldsMostIsClosed) {
  struct Sends {
    std::string bytes;
    int times = 1;
  };
  const struct {
    const char* what;
    std::vector<Sends> peers;
    std::string open;
    const char* cluster = "";
  } kCases[] = {
      {"claims within the limit", {{Claim(60'000)}, {Claim(39'000)}}, "++"},
      {"one claim beyond it", {{Claim(1000)}, {Claim(100'001)}}, "+-"},
      {"the last claim is small", {{Claim(30'000)}, {Claim(69'000)}, {Claim(2000)}}, "+-+"},
      {"the last claim is the largest", {{Claim(50'000)}, {Claim(51'000)}}, "+-"},
      {"whole messages", {{Frame(30'000), 3}, {Frame(20'000)}}, "-+"},
      {"bulk data", {{Claim(90'000)}, {Frame(10, 50'000)}}, "++"},
      {"as many requests as allowed", {{Frame(1), 9}, {Frame(1)}}, "++"},
      {"one request more", {{Frame(1), 3}, {Frame(1), 7}, {Frame(1)}}, "+-+"},
      {"the most requests, not the most bytes", {{Frame(50'000)}, {Frame(1), 10}}, "+-"},
      {"tickets", {{TicketClaim(60'000, 0)}, {TicketClaim(50'000, 0)}}, "-+", "secure"},
      {"the message behind a ticket", {{TicketClaim(1000, 99'000)}}, "-", "secure"},
      {"a refused ticket", {{BadTicket(60'000)}, {TicketClaim(50'000, 0)}}, "++", "secure"},
      {"one who is let in", {{ChallengeClaim(60'000)}, {TicketClaim(30'000, 0)}}, "++", "secure"},
      {"his first message", {{ChallengeClaim(60'000)}, {TicketClaim(50'000, 0)}}, "-+", "secure"},
      {"no memory for a message", {{Claim(1000)}, {Claim(Unaffordable)}}, "+-"},
      {"no memory for a ticket", {{TicketClaim(Unaffordable - 50, 0)}}, "-", "secure"},
  };
  for (const auto& c : kCases) {
    const auto test = [&c] {
      std::deque<Peer> peers;
      for (const Sends& sends : c.peers) peers.emplace_back(sends.bytes, sends.times);
      std::string open;
      for (const Peer& peer : peers) open += peer.isOpen() ? '+' : '-';
      EXPECT_EQ(open, c.open) << c.what;
    };
    WithServer(test, c.cluster);
  }
}

// If closed sockets gave their memory back only at the end of a round of events, strangers that
// come in one round would together reach the last bound.
TEST(PeerAccounts, ClaimsOfClosedSocketsAreFreeAtOnce) {
  WithServer([] {
    std::deque<Peer> peers;
    for (const size_t msgLen : {90'000, 80'000, 70'000, 60'000}) {
      peers.emplace_back("").Write(Claim(msgLen));
    }
    Turn();
    int open = 0;
    for (const Peer& peer : peers) open += peer.isOpen();
    EXPECT_EQ(open, 1);
    EXPECT_TRUE(peers.back().isOpen());
  });
}

TEST(PeerAccounts, AnswerThatHasLeftFreesAll) {
  WithServer([] {
    Peer peer(Frame(60'000));
    for (int i = 0; i < 30; ++i) {
      ASSERT_EQ(g_held.size(), 1u) << i;
      Answer(i < 3 ? 30'000 : 1);
      Turn();
      peer.Send(Frame(60'000));
    }
  });
}

TEST(PeerAccounts, RequestsOfClosedSocketsCountTowardsTheLastBound) {
  for (const bool ofBytes : {false, true}) {
    WithServer([ofBytes] {
      const std::string tenth = Frame(ofBytes ? 9950 : 1);
      if (ofBytes) RpcServer::Get()->accounts().maxRequests_ = 1000;
      EXPECT_FALSE(Peer(tenth, 11).isOpen());
      EXPECT_TRUE(Peer(tenth, 10).isOpen()) << "the hoarder has gone";
      EXPECT_EQ(g_held.size(), 20u);
      EXPECT_FALSE(Peer(tenth).isOpen());
      Answer(1);
      Turn();
      EXPECT_TRUE(Peer(tenth).isOpen());
    });
  }
}

TEST(PeerAccounts, AnswersCountBeforeTheRpcThreadHasThem) {
  for (const int vectors : {0, 1}) {
    SCOPED_TRACE(vectors);
    WithServer([vectors] {
      Peer greedy(Frame(1), 4), modest(Frame(1));
      int codes[5] = {-1, -1, -1, -1, -1};
      std::thread([&] {
        for (int i = 0; i < 5; ++i) {
          Answer(30'000, vectors, &codes[i]);
          EXPECT_EQ(g_lastRoom != nullptr, vectors == 0 && i != 3) << "waits in the queue: " << i;
        }
      }).join();
      Turn();
      // The peer's socket would have taken all answers, one after the other.
      EXPECT_FALSE(greedy.isOpen());
      EXPECT_EQ(codes[3], ENOBUFS);
      EXPECT_TRUE(modest.isOpen());
      EXPECT_EQ(codes[4], 0);
    });
  }
}

TEST(PeerAccounts, NoMemoryForAnAnswerClosesItsConnection) {
  WithServer([] {
    Peer peer(Frame(1, 10));
    Call back(g_held.back()->binding);
    int code = -1;
    Answer(Unaffordable, 0, &code);
    Turn();
    EXPECT_EQ(code, ENOMEM);
    EXPECT_EQ(back.code, ENOBUFS) << "this call's own memory was there: it may be made again";
    EXPECT_FALSE(peer.isOpen());
  });
}

TEST(PeerAccounts, NoMemoryForACall) {
  Key message;
  message.set_key(std::string(Unaffordable, 'k'));
  EXPECT_EQ(OutgoingFrame().SetMessage(&message), ENOMEM);
}

TEST(PeerAccounts, AnswerToOneMayCloseAnother) {
  WithServer([] {
    Peer modest(Frame(1), 2), hoarder(Claim(90'000));
    Answer(1'000'000, 2);
    Turn();
    EXPECT_TRUE(hoarder.isOpen()) << "bulk data is its owner's";
    std::thread([] { Answer(20'000); }).join();
    Turn();
    EXPECT_TRUE(modest.isOpen());
    EXPECT_FALSE(hoarder.isOpen());
  });
}

TEST(PeerAccounts, ServersThatThisProcessCalls) {
  const struct {
    const char* what;
    size_t msgLen;
    bool isReply;
    int code;
  } kCases[] = {
      {"a large reply", 200'000, true, 0},
      {"a large request", 200'000, false, ENOBUFS},
      {"no memory for a reply", Unaffordable, true, ENOMEM},
      {"no memory for a request", Unaffordable, false, ENOBUFS},
  };
  for (const auto& c : kCases) {
    WithServer([&c] {
      const Callee callee;
      Call call(callee.binding);
      Peer peer(callee.Accept());
      while (call.state_ != RpcWorkArea::State::WaitingForReply) Turn();
      peer.Send(Frame(c.msgLen, 0, c.isReply ? &call : nullptr));
      while (call.code == -1) Turn();
      EXPECT_EQ(call.code, c.code) << c.what;
      EXPECT_EQ(callee.binding->connectState() == RpcBinding::Connected, c.isReply) << c.what;
    });
  }
}

TEST(PeerAccounts, LocalCalls) {
  WithServer([] {
    RpcBindingInstance::Get().SetLocal(1);
    const uint32_t ip = INADDR_LOOPBACK;
    RpcBinding* self = RpcBinding::GetBindingTo(1, &ip, 1);
    std::deque<Call> calls;
    for (int i = 0; i < 25; ++i) calls.emplace_back(self, 200'000);
    EXPECT_TRUE(Peer(Claim(90'000)).isOpen());
    Answer(Unaffordable, 1);  // no memory for the caller's copy
    Answer(Unaffordable, 0);  // no memory for the program's own message
    for (int i = 2; i < 25; ++i) Answer(200'000);
    Turn();
    for (int i = 0; i < 25; ++i) EXPECT_EQ(calls[i].code, i < 2 ? ENOMEM : 0) << i;
    EXPECT_EQ(Call(self, Unaffordable).code, ENOMEM);
  });
}

TEST(Flood, IsReadInTurns) {
  RpcWorkArea nobodys;
  for (const std::string& flood : {Frame(1, 1'000'000, &nobodys), Frame(1'000'000)}) {
    WithServer([&flood] {
      RpcServer::Get()->accounts().maxBytes_ = 100'000'000;
      RpcServer::Get()->accounts().maxRequests_ = 100;
      const Callee callee;
      Call call(callee.binding);
      Peer server(callee.Accept());
      while (call.state_ != RpcWorkArea::State::WaitingForReply) Turn();

      std::deque<Peer> peers;
      for (int i = 0; i < 20; ++i) peers.emplace_back("").Write(flood.substr(0, 100'000));
      server.Write(Frame(1, 0, &call));
      for (const char* const read :
           {"########............", "........########....", "####............####"}) {
        for (Peer& peer : peers) peer.Write("b");  // makes an event, which changes no order
        std::vector<int> before;
        for (const Peer& peer : peers) before.push_back(peer.unread());
        RpcServer::Get()->Turn(false);
        EXPECT_EQ(call.code, 0) << "the reply of a server doesn't wait for them";
        std::string found;
        for (size_t i = 0; i < peers.size(); ++i) {
          const int bytes = before[i] - peers[i].unread();
          found += bytes > 0 ? '#' : '.';
          EXPECT_LE(bytes, 70'000);
        }
        EXPECT_EQ(found, read);
      }
    });
  }
}

TEST(Flood, OfSmallRequestsHoldsUpNoCallOfTheProcess) {
  WithServer([] {
    RpcServer::Get()->accounts().maxRequests_ = 10'000;
    standin::Frame refused = Unsent(0);
    refused.header.set_program_proc(SecureServerProgramId << 16 | ChallengeResponseProc);
    std::string requests;
    for (int i = 0; i < 100; ++i) requests += standin::Wire(-1).Encode(refused);
    requests += Frame(0);
    std::deque<Peer> peers;
    for (int i = 0; i < 30; ++i) peers.emplace_back("").Write(requests);
    for (int i = 0; i < 10; ++i) RpcServer::Get()->Turn(false);
    bool hasBegun = false;
    GlobalDispatchWA step;
    const auto begin = [](void* hasBegun, int) { *static_cast<bool*>(hasBegun) = true; };
    GlobalDispatch::Execute(begin, &hasBegun, 0, 0, &step);
    for (int i = 0; i < 4; ++i) RpcServer::Get()->Turn(false);
    EXPECT_TRUE(hasBegun);
    for (int i = 0; i < 1000 && g_held.size() < peers.size(); ++i) Turn();
    EXPECT_EQ(g_held.size(), peers.size()) << "their last requests arrive, too";
  });
}

TEST(IncompleteRequest, IsRefusedInSilence) {
  WithServer([] {
    const Peer peer(Frame(0));
    RpcHeader hasRequiredFields;
    testing::internal::CaptureStderr();
    EXPECT_FALSE(g_held.front()->ParseRequest(&hasRequiredFields));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  });
}

TEST(StalledPeer, IsClosedInMidMessageOrTicket) {
  for (const std::string cluster : {"", "secure"}) {
    const auto test = [&cluster] {
      RpcBinding::timeoutSeconds_ = 10;
      const std::string begun = cluster.empty() ? Claim(5000) : TicketClaim(5000, 0);
      Peer slow(begun), stalled(begun), silent("");
      TicksPass(100);
      EXPECT_TRUE(stalled.isOpen()) << cluster;
      slow.Send("x");
      TicksPass(1);
      EXPECT_FALSE(stalled.isOpen()) << cluster;
      EXPECT_TRUE(slow.isOpen()) << cluster;
      TicksPass(100);
      EXPECT_FALSE(slow.isOpen()) << cluster;
      EXPECT_TRUE(silent.isOpen()) << cluster;
    };
    WithServer(test, cluster.c_str());
  }
}

TEST(StalledPeer, IsNoneWhileItsBytesWaitToBeRead) {
  WithServer([] {
    RpcBinding::timeoutSeconds_ = 10;
    Peer slow(Claim(5000));
    std::deque<Peer> inFront;
    for (int i = 0; i < 8; ++i) inFront.emplace_back("");
    for (int i = 0; i < 101; ++i) RpcBindingInstance::Get().timer.RunCallTimer();
    for (Peer& peer : inFront) peer.Write("x");
    slow.Write("x");
    RpcServer::Get()->Turn(false);
    EXPECT_EQ(slow.unread(), 1) << "or the test shows nothing";
    EXPECT_TRUE(slow.isOpen());
  });
}

TEST(StalledPeer, OtherWaitsAreNotItsBusiness) {
  WithServer([] {
    const std::string frame = Frame(5000, 10);
    Peer inData(frame.substr(0, 100));
    inData.Send(frame.substr(100, frame.size() - 101));
    Peer calledBack(Frame(1));
    Call back(g_held.back()->binding);
    calledBack.Send(Claim(5000));
    const Callee callee;
    Call call(callee.binding);
    Peer server(callee.Accept());
    while (call.state_ != RpcWorkArea::State::WaitingForReply) Turn();
    const std::string reply = Frame(5000, 0, &call);
    server.Send(reply.substr(0, 100));

    TicksPass(3001);
    EXPECT_EQ(back.code, ETIMEDOUT);
    EXPECT_TRUE(inData.isOpen());
    server.Send(reply.substr(100));
    while (call.code == -1) Turn();
    EXPECT_EQ(call.code, 0) << "it never times out";
  });
}

}  // namespace
}  // namespace vorl::fs
