#include <fuzzer/FuzzedDataProvider.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <string>
#include <vector>

#include "fs/common/assert.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/incoming.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

// What a hostile peer can send: as a stranger that has connected to this process, and as the server
// that a call waits for. This thread does the work of the RPC thread.
using namespace vorl::fs;

namespace {

RpcServer* g_server;
int g_listener;
uint16_t g_port;

// Answers in every way that there is.
class Answerer : public RpcProgram {
 public:
  using RpcProgram::RpcProgram;

  void RequestArrived(RpcCallContext* ctx) override {
    static char data[5000];
    static const iovec room = {data, sizeof data};
    const auto reply = [](void* arg, int) {
      static_cast<RpcCallContext*>(arg)->SendReply(nullptr);
    };
    switch (ctx->procedureId % 3) {
      case 0:
        return ctx->GetData(1, &room, reply, ctx);
      case 1:
        return reply(ctx, 0);
      case 2:
        return ctx->RejectCall();
    }
  }
};

// A correct frame, except for what the input changes.
std::string Frame(FuzzedDataProvider* in, const RpcWorkArea& call) {
  RpcHeader hdr;
  const auto mostly = [in](uint64_t right) {
    return in->ConsumeProbability<float>() < 0.9f ? right : in->ConsumeIntegral<uint64_t>();
  };
  hdr.set_version(mostly(1));
  hdr.set_epoch(mostly(call.callEpoch));
  const uint32_t program = in->PickValueInArray<uint32_t>(
      {TestProgramId, RpcAdminServerProgramId, SecureServerProgramId, FileServerProgramId});
  hdr.set_program_proc(mostly(program << 16 | in->ConsumeIntegralInRange(0, 3)));
  hdr.set_sequence(mostly(call.seqNo));
  hdr.set_callid(mostly(call.callId));
  hdr.set_request(mostly(call.callId == 0));  // without a call to answer, the frame is a request
  const std::string section = hdr.SerializeAsString();
  const std::string msg =
      in->ConsumeBool() ? std::string("\x08\x00", 2) : in->ConsumeRandomLengthString();
  const std::string bulk(in->ConsumeIntegralInRange(0, 10'000), 'b');
  const auto* bytes = reinterpret_cast<const uint8_t*>(msg.data());

  FramePrefix prefix;
  prefix.hdrLen = mostly(section.size());
  prefix.msgLen = mostly(msg.size());
  prefix.totalLen = mostly(PlainPrefixLen - 4 + section.size() + msg.size() + bulk.size());
  prefix.hdrXor = ComputeXor(reinterpret_cast<const uint8_t*>(section.data()), section.size());
  prefix.msgXor = mostly(ComputeXor(bytes, msg.size()));
  std::string frame(PlainPrefixLen, 0);
  prefix.Write(false, reinterpret_cast<uint8_t*>(frame.data()));
  return frame + section + msg + bulk;
}

// A frame that was seen on the wire: a request, a reply with bulk data or a refusal. The input
// changes some of its bytes.
std::string KnownFrame(FuzzedDataProvider* in) {
  const std::string hex = in->PickValueInArray({
      "000000200017020000e10d080115010000001d03002909200128013001600190010b0805",
      "0000002100140200007a08080115010000001d030029092001280130006001080044415441",
      "0000001b00140000005a00080115010000001d020001002001280130006001",
  });
  std::string frame;
  for (size_t i = 0; i < hex.size(); i += 2) frame += std::stoi(hex.substr(i, 2), nullptr, 16);
  for (int changes = in->ConsumeIntegralInRange(0, 3); changes > 0; --changes) {
    frame[in->ConsumeIntegralInRange<size_t>(0, frame.size() - 1)] = in->ConsumeIntegral<char>();
  }
  return frame;
}

std::string AnyBytes(FuzzedDataProvider* in, const RpcWorkArea& call) {
  switch (in->ConsumeIntegralInRange(0, 9)) {
    case 0:
      return in->ConsumeRandomLengthString();
    case 1:
    case 2:
      return KnownFrame(in);
    default:
      return Frame(in, call);
  }
}

// Sends the input piece by piece, on any of the connections, and hangs up.
void Talk(FuzzedDataProvider* in, std::vector<int> socks, const RpcWorkArea& call) {
  while (in->remaining_bytes() > 0 && !socks.empty()) {
    const auto sock = socks.begin() + in->ConsumeIntegralInRange<size_t>(0, socks.size() - 1);
    const std::string bytes = AnyBytes(in, call);
    const size_t cut = in->ConsumeIntegralInRange<size_t>(0, bytes.size());
    for (const auto& part : {bytes.substr(0, cut), bytes.substr(cut)}) {
      if (send(*sock, part.data(), part.size(), MSG_NOSIGNAL | MSG_DONTWAIT) < 0) break;
      g_server->Turn(false);
    }
    if (in->ConsumeProbability<float>() < 0.1f) {
      close(*sock);
      socks.erase(sock);
      g_server->Turn(false);
    }
  }
  for (int sock : socks) close(sock);
  g_server->Turn(false);
}

void AsStranger(FuzzedDataProvider* in) {
  int pair[2];
  VORL_ASSERT(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair) == 0);
  g_server->AddSocket(pair[0], nullptr);
  Talk(in, {pair[1]}, RpcWorkArea());
}

void AsServer(FuzzedDataProvider* in) {
  constexpr uint32_t Ips[] = {INADDR_LOOPBACK, INADDR_LOOPBACK + 1};
  static RpcBinding* binding = RpcBinding::GetBindingTo(2, Ips, g_port);
  // The larger request can't leave before the peer reads.
  static char request[4 << 20];
  const iovec from[] = {{request, in->ConsumeBool() ? sizeof request : 10}, {request, 1}};
  GetattrResponse reply;
  char data[5000];
  const iovec to[] = {{data, 1000}, {data + 1000, 4000}};
  static int ended;
  ended = 0;
  RpcWorkArea call;
  call.timeoutMillis_ = 1000;
  call.doneCB_ = [](void*, int) { ++ended; };
  call.reply.Expect(&reply, 2, to);
  VORL_ASSERT(call.frame.SetMessage(nullptr, 2, from) == 0);
  binding->NewCall(&call);
  std::vector<int> socks;
  for (int i = 0; i < 2; ++i) socks.push_back(accept(g_listener, nullptr, nullptr));
  // The connection completes, the request leaves.
  for (int i = 0; i < 100 && call.state_ != RpcWorkArea::State::WaitingForReply; ++i) {
    g_server->Turn(false);
  }
  Talk(in, socks, call);
  // The administration program has another thread find out who a caller is. A request with bulk
  // data keeps its connection open until that thread has answered.
  const uint64_t start = Clock::Get().SteadyMillis();
  while (binding->connectState() != RpcBinding::Disconnect &&
         Clock::Get().SteadyMillis() - start < 10'000) {
    g_server->Turn(false);
  }
  VORL_ASSERT(ended == 1);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  RpcTrace::SetLevel(-1);
  signal(SIGPIPE, SIG_IGN);  // the real RPC thread blocks it
  GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
  g_server = new RpcServer(-1, 0, "", true);
  for (uint16_t program : {TestProgramId, RadaProgramId}) {
    RpcProgram::Export(new Answerer(program), CpuQ_Rpc);
  }
  g_listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in me = {};
  me.sin_family = AF_INET;
  socklen_t size = sizeof me;
  auto* address = reinterpret_cast<sockaddr*>(&me);
  VORL_ASSERT(bind(g_listener, address, size) == 0 && listen(g_listener, 10) == 0 &&
              getsockname(g_listener, address, &size) == 0);
  g_port = ntohs(me.sin_port);
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FuzzedDataProvider in(data, size);
  in.ConsumeBool() ? AsStranger(&in) : AsServer(&in);
  return 0;
}
