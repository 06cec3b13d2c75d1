/*
 * Checks that calls from this process to itself give the same results in memory and through a
 * socket. The suite starts one server and one detached ServeEcho thread, which answers by
 * procedure number. Call sends a numbered request with bulk data, and compares the reply's number
 * and data with what was sent. The table pairs each procedure with data sizes and the result that
 * the caller must see.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <string>
#include <thread>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/server.h"

// This process serves itself, in memory and through sockets.
namespace vorl::fs {
namespace {

constexpr uint32_t Localhost = 0x7f000001;

enum EchoProc : uint16_t {
  Echo = 1,        // the message and the bulk data
  KeepData = 2,    // the message, without reading the bulk data
  LittleRoom = 3,  // reads into half the room first
  Unframeable = 4,
};

// Runs on a thread of its own.
void ServeEcho() {
  for (;;) {
    RpcCallContext* ctx = RpcThr::FetchNewCall();
    std::string data(ctx->dataLen, ' ');
    // Splits the data unevenly to cross a buffer boundary: 5 bytes become 1 and 4.
    iovec place[] = {{data.data(), data.size() / 3},
                     {data.data() + data.size() / 3, data.size() - data.size() / 3}};
    GetattrRequest request;
    GetattrResponse reply;
    if (!request.ParseFromArray(ctx->request.msg(), ctx->request.msgLen())) ADD_FAILURE();
    // Sends the caller's number back, so that Call can tell its own reply from another.
    reply.set_status(request.node().cinum());
    switch (ctx->procedureId) {
      case Echo:
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), 0);
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply, 2, place), 0);
        break;
      case KeepData:
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply), 0);
        break;
      case LittleRoom:
        // One piece has room for a third of the data only. This failure must not use the data up,
        // as the next read takes it whole; after that there is nothing left to read, hence EINVAL
        // again.
        EXPECT_EQ(RpcThr::GetData(ctx, 1, place), EINVAL);
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), 0);
        EXPECT_EQ(RpcThr::GetData(ctx, 2, place), EINVAL);
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply, 2, place), 0);
        break;
      case Unframeable:
        // Without its status the reply can't be sent: this side gets EINVAL, and the caller
        // ENOSYS.
        reply.clear_status();
        EXPECT_EQ(RpcThr::SendReply(ctx, &reply), EINVAL);
        break;
      default:
        RpcThr::RejectCall(ctx);
    }
  }
}

class ServeTest : public testing::TestWithParam<const char*> {
 protected:
  static void SetUpTestSuite() {
    // Runs once for both parameters, so they share the server and the thread. If Initialize fails,
    // no thread is started.
    RpcThr::ExportProgram(TestProgramId);
    ASSERT_GT(RpcThr::Initialize(), 0);
    std::thread(ServeEcho).detach();
  }

  // Bindings that differ from the process's own go through a socket.
  static RpcBinding* Binding() {
    RpcBinding::Options options;
    if (GetParam() == std::string("socket")) options.listenPort = 1;
    return RpcBinding::GetBindingTo(1, &Localhost, RpcServer::Get()->port(), nullptr, options);
  }

  static int Call(uint16_t procedure, size_t dataLen, size_t replyLen) {
    static int calls = 0;
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    request.mutable_node()->set_cinum(++calls);
    request.mutable_node()->set_uniq(1);
    GetattrResponse reply;
    std::string out(dataLen, 'o'), in(replyLen, ' ');
    const iovec from = {out.data(), dataLen}, to = {in.data(), replyLen};
    const int err = RpcThr::SendRequest(Binding(), TestProgramId, procedure, &request, 1, &from,
                                        &reply, 1, &to);
    if (err) return err;
    // The reply must fill the room exactly, so KeepData, which returns no bulk data, is called
    // with a length of 0. A mismatch gives -1, which no errno value equals.
    return reply.status() == calls && in == std::string(replyLen, 'o') ? 0 : -1;
  }
};

TEST_P(ServeTest, AnswersInEveryWay) {
  constexpr size_t Large = 10'000'000;
  const struct {
    const char* what;
    uint16_t procedure;
    size_t dataLen;
    size_t replyLen;
    int code;
  } kCases[] = {
      {"no data", Echo, 0, 0, 0},
      {"little data", Echo, 20, 20, 0},
      {"much data", Echo, Large, Large, 0},
      {"little data that nobody reads", KeepData, 20, 0, 0},
      {"much data that nobody reads", KeepData, Large, 0, 0},
      {"more data than the caller takes", Echo, 20, 19, EPROTO},
      {"room for half the data", LittleRoom, Large, Large, 0},
      {"reply that lacks a field", Unframeable, 0, 0, ENOSYS},
      {"reply that lacks a field, after much data", Unframeable, Large, 0, ENOSYS},
      {"unknown procedure", 99, 0, 0, ENOSYS},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Call(c.procedure, c.dataLen, c.replyLen), c.code) << c.what;
    // Shows that unread data or a failed reply hasn't upset the binding for the next call.
    EXPECT_EQ(Call(Echo, 5, 5), 0) << "the call after: " << c.what;
  }
}

INSTANTIATE_TEST_SUITE_P(Ways, ServeTest, testing::Values("memory", "socket"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
}  // namespace vorl::fs
