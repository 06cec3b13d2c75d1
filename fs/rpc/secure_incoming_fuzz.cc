#include <fuzzer/FuzzedDataProvider.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

#include "fs/common/assert.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

// What a stranger can send to a process of a secure cluster: with a good ticket and the right keys,
// or with slightly wrong ones. This thread does the work of the RPC thread.
using namespace vorl::fs;

namespace {

RpcServer* g_server;
TicketAndKey g_ticket;

std::shared_ptr<Cipher> CipherFor(const Key& key) {
  auto cipher = std::make_shared<Cipher>();
  cipher->SetKey(key);
  return cipher;
}

// The key of the session that the stranger has opened. Without one, the ticket's user key.
Key SessionKey() {
  for (RpcBinding::Connection* conn = nullptr; (conn = g_server->NextConnection(conn));) {
    if (const auto key = conn->binding_->sessionKey()) return *key;
  }
  return g_ticket.userkey();
}

// The stranger's next frame. The first one shows the ticket.
std::string Frame(FuzzedDataProvider* in, bool first, uint64_t sequence) {
  const auto mostly = [in] { return in->ConsumeProbability<float>() < 0.9f; };
  RpcHeader hdr;
  hdr.set_version(1);
  hdr.set_epoch(1);
  const uint32_t program = mostly() ? SecureServerProgramId : in->ConsumeIntegral<uint16_t>();
  hdr.set_program_proc(program << 16 | in->ConsumeIntegralInRange(1, 3));
  hdr.set_sequence(mostly() ? sequence : in->ConsumeIntegral<uint64_t>());
  hdr.set_callid(1);
  hdr.set_request(mostly());
  hdr.set_connid(mostly() ? 1 : in->ConsumeIntegral<uint32_t>());
  if (!mostly()) *hdr.mutable_sessionkey() = SessionKey();
  if (!mostly()) {
    hdr.mutable_nextsessionkey()->set_key(in->ConsumeBytesAsString(32));
    hdr.set_keynum(in->ConsumeIntegral<uint8_t>());
  }
  AuthenticationReq challenge;
  challenge.set_challenge(1);
  std::string text = mostly() ? challenge.SerializeAsString() : in->ConsumeRandomLengthString();
  const iovec message = {text.data(), text.size()};

  OutgoingFrame frame;
  FrameSeal seal = {CipherFor(first ? g_ticket.userkey() : SessionKey())};
  if (first == mostly()) seal.ticket = StringRef(g_ticket.encryptedticket());
  if (frame.SetMessage(nullptr, 1, &message) != 0 || frame.SetHeader(hdr, &seal) != 0) return {};
  iovec all[2];
  uint64_t size = 0;
  std::string bytes;
  const int count = frame.Rest(all, 2, &size);
  for (int i = 0; i < count; ++i) bytes.append(static_cast<char*>(all[i].iov_base), all[i].iov_len);
  // Changes a byte of the lengths, the ticket or the encrypted sections.
  if (!mostly())
    bytes[in->ConsumeIntegral<uint16_t>() % bytes.size()] ^= in->ConsumeIntegral<char>();
  return bytes;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  RpcTrace::SetLevel(-1);
  GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
  ParseClusterOptions("secure", "secure=true");
  SetClusterConfParsingDone();
  Key serverKey;
  serverKey.set_key(std::string(32, 's'));
  Security::GetSecurityInstance()->keyStore().SetKey(ServerKey, serverKey);
  Ticket wanted;
  wanted.mutable_usercreds()->set_uid(1000);
  wanted.set_expirytime(UINT32_MAX);
  VORL_ASSERT(
      Security::GenerateTicketAndKeyUsingServerKey(ServerKey, serverKey, wanted, &g_ticket) == 0);
  g_server = new RpcServer(-1, 0, "secure", false);
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FuzzedDataProvider in(data, size);
  int pair[2];
  VORL_ASSERT(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair) == 0);
  g_server->AddSocket(pair[0], nullptr);
  for (uint64_t sequence = 1; in.remaining_bytes() > 0; ++sequence) {
    const std::string bytes = Frame(&in, sequence == 1, sequence);
    const size_t cut = in.ConsumeIntegralInRange<size_t>(0, bytes.size());
    for (const auto& part : {bytes.substr(0, cut), bytes.substr(cut)}) {
      if (send(pair[1], part.data(), part.size(), MSG_NOSIGNAL | MSG_DONTWAIT) < 0) break;
      g_server->Turn(false);
    }
  }
  close(pair[1]);
  g_server->Turn(false);
  return 0;
}
