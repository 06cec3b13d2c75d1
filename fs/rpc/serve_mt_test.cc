/*
 * Tests the RPC server by letting the process call itself and by writing hand-made frames to raw
 * sockets. StartServing brings up the one server and a detached ServeEcho thread, which chooses
 * its behaviour by procedure number. ServeTest calls through RpcThr::SendRequest and checks what
 * comes back, while RawPeer writes encoded bytes, so it can also break off, damage or flood. The
 * tests share the server, g_gaveUp, the time-out and the limit on accepted sockets, so one that
 * changes a setting puts it back.
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <pthread.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>
#include <memory>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/server.h"
#include "testing/cluster/wire.h"

// This process serves itself, in memory and through sockets.
namespace vorl::fs {
namespace {

constexpr uint32_t Localhost = 0x7f000001;

enum EchoProc : uint16_t {
  Echo = 1,        // the message and the bulk data
  KeepData = 2,    // the message, without reading the bulk data
  LittleRoom = 3,  // reads into half the room first
  Unframeable = 4,
  MissData = 5,  // bulk data that never comes, as the peer hangs up
  SendMuch = 6,  // a long reply to a peer that reads nothing
  EchoLast = 7,  // as Echo, on a thread that is being cancelled
};

// Tells a test that ServeEcho is done with a peer that was lost or didn't read. Each release needs
// one AwaitGivingUp, or a later test would pass on a stale signal.
std::binary_semaphore g_gaveUp{0};

void AwaitGivingUp() {
  EXPECT_TRUE(g_gaveUp.try_acquire_for(std::chrono::seconds(20)));
}

// Runs on a thread of its own.
void ServeEcho() {
  // A single thread takes the calls, so a SendReply that waits for its peer also delays the calls
  // after it.
  for (;;) {
    RpcCallContext* ctx = RpcThr::FetchNewCall();
    std::string data(ctx->dataLen, ' ');
    // Two pieces make the transfer cross a buffer boundary: 20 bytes are split into 6 and 14, and
    // with no data both pieces are empty.
    iovec place[] = {{data.data(), data.size() / 3},
                     {data.data() + data.size() / 3, data.size() - data.size() / 3}};
    GetattrRequest request;
    GetattrResponse reply;
    if (!request.ParseFromArray(ctx->request.msg(), ctx->request.msgLen())) ADD_FAILURE();
    reply.set_status(request.node().cinum());
    switch (ctx->procedureId) {
      case Echo:
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), 0);
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply, 2, place), 0);
        break;
      case EchoLast:
        // Cancellation is deferred by default, so it stays pending while GetData and SendReply
        // run, and they must finish in spite of it. ServeEcho's own thread isn't the one
        // cancelled, so its loop lives on.
        std::thread([&] {
          pthread_cancel(pthread_self());
          EXPECT_EQ(RpcThr::GetData(ctx, 2, place), 0);
          EXPECT_EQ(RpcThr::SendReply(ctx, &reply, 2, place), 0);
        }).join();
        break;
      case KeepData:
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply), 0);
        break;
      case LittleRoom:
        // The first piece holds 3,333,333 of 10,000,000 bytes, so this fails but must leave the
        // data for the next read. The third read fails because the data has been handed over
        // already.
        EXPECT_EQ(RpcThr::GetData(ctx, 1, place), EINVAL);
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), 0);
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), EINVAL);
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply, 2, place), 0);
        break;
      case Unframeable:
        reply.clear_status();
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply), E2BIG);
        break;
      case SendMuch: {
        static std::string much(50'000'000, 'm');
        const iovec all = {much.data(), much.size()};
        // The connection can't take 50 MB while the peer doesn't read, so this waits until the
        // time-out, which the test has lowered to one second.
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply, 1, &all), ETIMEDOUT);
        g_gaveUp.release();
        break;
      }
      case MissData: {
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), ECONNRESET);
        // The connection is gone by now, and either error may report that. The signal follows both
        // checks, so the test can't end before them.
        const int err = RpcThr::SendReply(ctx, &reply);
        EXPECT_TRUE(err == ENOTCONN || err == ESTALE) << err;
        g_gaveUp.release();
        break;
      }
      default:
        RpcThr::RejectCall(ctx);
    }
  }
}

void StartServing() {
  // Later callers find the server made and return, so the tests can run alone or in any order. The
  // thread starts only if Initialize gives a positive result.
  if (RpcServer::Get()) return;
  RpcThr::ExportProgram(TestProgramId);
  ASSERT_GT(RpcThr::Initialize(), 0);
  std::thread(ServeEcho).detach();
}

class ServeTest : public testing::TestWithParam<const char*> {
 protected:
  ServeTest() { StartServing(); }

  // Calls on a binding that differs from the process's own go through a socket.
  static RpcBinding* Binding() {
    RpcBinding::Options options;
    if (GetParam() == std::string("socket")) options.listenPort = 1;
    return RpcBinding::GetBindingTo(1, &Localhost, RpcServer::Get()->port(), nullptr, options);
  }

  // Answers 0 if the reply matches in number, length and content, the error if the call fails, and
  // -1 for a wrong result, which no errno value equals.
  static int Call(uint16_t procedure, size_t dataLen, size_t room) {
    static int calls = 0;
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    request.mutable_node()->set_cinum(++calls);
    request.mutable_node()->set_uniq(1);
    GetattrResponse reply;
    std::string out(dataLen, 'o'), in(room, ' ');
    const iovec from = {out.data(), dataLen}, to = {in.data(), room};
    // 77 is no length used in these cases, so a count that was never written shows up; a failed
    // call must set it to 0.
    uint32_t got = 77;
    const int err =
        RpcThr::SendRequest(Binding(), TestProgramId, procedure, &request, &reply,
                            {.data = {&from, 1}, .replyData = {&to, 1}, .replyDataLen = &got});
    if (err) return got == 0 ? err : -1;
    if (procedure == KeepData) out.clear();
    // Only the start is compared, for the room may be larger: 20 bytes in room for 21 leave the
    // last one blank.
    return reply.status() == calls && got == out.size() && in.starts_with(out) ? 0 : -1;
  }
};

TEST_P(ServeTest, AnswersInEveryWay) {
  constexpr size_t Large = 10'000'000;
  const struct {
    const char* what;
    uint16_t procedure;
    size_t dataLen;
    size_t room;
    int code;
  } kCases[] = {
      {"no data", Echo, 0, 0, 0},
      {"little data", Echo, 20, 20, 0},
      {"much data", Echo, Large, Large, 0},
      {"less data than room", Echo, 20, 21, 0},
      {"room, but no data", Echo, 0, 20, 0},
      {"little data that nobody reads", KeepData, 20, 0, 0},
      {"much data that nobody reads", KeepData, Large, 0, 0},
      {"more data than the caller takes", Echo, 20, 19, EPROTO},
      {"room for half the data", LittleRoom, Large, Large, 0},
      {"a cancelled thread that answers", EchoLast, Large, Large, 0},
      {"reply that lacks a field", Unframeable, 0, 0, ENOSYS},
      {"reply that lacks a field, after much data", Unframeable, Large, 0, ENOSYS},
      {"unknown procedure", 99, 0, 0, ENOSYS},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Call(c.procedure, c.dataLen, c.room), c.code) << c.what;
    EXPECT_EQ(Call(Echo, 5, 5), 0) << "the call after: " << c.what;
  }
}

// A peer that needn't keep to the protocol.
class RawPeer {
 public:
  explicit RawPeer(int room = 1 << 20) : sock_(socket(AF_INET, SOCK_STREAM, 0)), wire_(sock_) {
    // Set before connect, since TCP settles its window scaling when the connection is made.
    setsockopt(sock_, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(RpcServer::Get()->port());
    address.sin_addr.s_addr = htonl(Localhost);
    EXPECT_EQ(connect(sock_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }

  // Only encodes the request; the caller writes it. The number rises with each call and serves as
  // sequence, call id and cinum alike.
  std::string Request(uint16_t procedure, const std::string& bulk = "",
                      int program = TestProgramId) {
    standin::Frame frame;
    frame.header.set_version(1);
    frame.header.set_epoch(1);
    frame.header.set_program_proc(program << 16 | procedure);
    frame.header.set_sequence(++calls_);
    frame.header.set_callid(calls_);
    frame.header.set_request(true);
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    request.mutable_node()->set_cinum(calls_);
    request.mutable_node()->set_uniq(1);
    frame.message = request.SerializeAsString();
    frame.bulk = bulk;
    return wire_.Encode(frame);
  }

  standin::Wire& wire() { return wire_; }

  // Unread answers don't count, as POLLIN isn't asked for; a hang-up or a reset does, since poll
  // reports POLLHUP and POLLERR unasked.
  bool IsClosedInTime() const {
    pollfd end = {.fd = sock_, .events = POLLRDHUP, .revents = 0};
    return poll(&end, 1, 20'000) == 1;
  }

 private:
  const int sock_;
  standin::Wire wire_;
  int calls_ = 0;
};

TEST(Serve, WhatPeersSend) {
  StartServing();
  const auto damaged = [](std::string request) {
    request.back() ^= 1;
    return request;
  };
  const std::string large(1'000'000, 'l');
  RawPeer a, b, c, d, e, f;
  struct {
    const char* what;
    RawPeer* peer;
    std::string bytes;
    std::vector<std::string> replies;  // their bulk data, or "refused"
  } kCases[] = {
      {"several at once",
       &a,
       a.Request(Echo, "one") + a.Request(Echo) + a.Request(Echo, large) + a.Request(Echo, "two"),
       {"one", "", large, "two"}},
      {"data that nobody reads, then another",
       &b,
       b.Request(KeepData, large) + b.Request(Echo, "x"),
       {"", "x"}},
      {"what no program knows, then what one does",
       &f,
       f.Request(99) + f.Request(99, "", RpcAdminServerProgramId) +
           f.Request(ChallengeResponseProc, "", SecureServerProgramId) + f.Request(Echo, "x"),
       {"refused", "refused", "refused", "x"}},
      {"a program that isn't served", &c, c.Request(Echo, "", FileServerProgramId), {}},
      {"a damaged message", &d, damaged(d.Request(Echo)), {}},
      {"a wake-up, which is no frame", &e, std::string(11, '\0') + e.Request(Echo, "z"), {"z"}},
  };
  for (auto& c : kCases) {
    SCOPED_TRACE(c.what);
    // Another thread writes, or large requests and large replies would wait for each other.
    std::thread writer([&c] { c.peer->wire().WriteBytes(c.bytes, false); });
    standin::Frame reply;
    for (const std::string& bulk : c.replies) {
      ASSERT_TRUE(c.peer->wire().ReadReply(&reply));
      // The upper 16 bits are the program; a refusal carries ReservedProgramId there.
      const bool refused = reply.header.program_proc() >> 16 == ReservedProgramId;
      EXPECT_TRUE((refused ? "refused" : reply.bulk) == bulk);
    }
    writer.join();
    if (c.replies.empty()) {
      while (c.peer->wire().ReadReply(&reply)) {
      }
    }
  }
}

TEST(Serve, PeerThatHangsUp) {
  StartServing();
  RawPeer peer;
  std::string request = peer.Request(MissData, std::string(100'000, 'm'));
  // One byte short: GetData can't complete, and the shutdown makes it fail with ECONNRESET.
  request.resize(request.size() - 1);
  peer.wire().WriteBytes(request, false);
  peer.wire().ShutDown();
  AwaitGivingUp();
}

TEST(Serve, PeerThatReadsNothing) {
  StartServing();
  // Lowered before the peer asks, so SendReply gives up well within the 20 seconds of
  // AwaitGivingUp. It is restored only after that wait has ended.
  RpcBinding::timeoutSeconds_ = 1;
  RawPeer peer;
  peer.wire().WriteBytes(peer.Request(SendMuch), false);
  AwaitGivingUp();
  RpcBinding::timeoutSeconds_ = RpcBinding::MaxTimeout;
}

// The answers to such a peer pile up in this process.
TEST(Serve, PeerThatAsksAndNeverListens) {
  StartServing();
  RawPeer peer(4096);
  constexpr int Requests = 200'000;
  std::string requests;
  for (int i = 0; i < Requests; ++i) requests += peer.Request(1, "", SecureServerProgramId);
  peer.wire().WriteBytes(requests, false);
  EXPECT_TRUE(peer.IsClosedInTime());

  // Once these answers have been thrown away, other peers are served again.
  const auto serves = [] {
    standin::Frame reply;
    RawPeer other;
    other.wire().WriteBytes(other.Request(Echo), false);
    return other.wire().ReadReply(&reply);
  };
  // The server recovers in its own time, so this tries up to 1,000 times, 10 ms apart.
  for (int i = 0; i < 1000 && !serves(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_TRUE(serves());
}

TEST(Serve, LeavesDescriptorsToTheHostProgram) {
  StartServing();
  RpcServer& server = *RpcServer::Get();
  const auto serves = [](RawPeer* peer) {
    standin::Frame reply;
    peer->wire().WriteBytes(peer->Request(Echo), false);
    return peer->wire().ReadReply(&reply);
  };
  auto first = std::make_unique<RawPeer>();
  // This peer must be served before the limit drops: one that had joined no binding would be
  // closed in favour of the newcomer.
  ASSERT_TRUE(serves(first.get()));
  // The limit becomes the number of sockets open now. With 1 open, the next raises the count to 2,
  // and TakeAccepted closes it unless a stranger can make way.
  const int usual = server.maxAccepted_.exchange(server.accepted());
  RawPeer tooMany;
  EXPECT_FALSE(serves(&tooMany));
  EXPECT_TRUE(serves(first.get()));

  // Once a peer has left there is room again.
  first.reset();
  bool hasRoom = false;
  // The server notices the departure on its own threads, so the first attempts may still be turned
  // away.
  for (int i = 0; i < 1000 && !hasRoom; ++i) {
    RawPeer next;
    hasRoom = serves(&next);
    if (!hasRoom) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_TRUE(hasRoom);
  server.maxAccepted_ = usual;
}

INSTANTIATE_TEST_SUITE_P(Ways, ServeTest, testing::Values("memory", "socket"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
}  // namespace vorl::fs
