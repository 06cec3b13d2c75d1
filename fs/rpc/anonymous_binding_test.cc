#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <utility>
#include <vector>

#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/server.h"
#include "testing/cluster/ticket.h"

// There is no RPC thread here: the tests do its work.
namespace vorl::fs {
namespace {

using Connection = RpcBinding::Connection;

// What a peer says with its first request.
struct Peer {
  std::vector<uint32_t> ips;
  uint32_t port = 5000;
  uint64_t id = 0;
};

RpcServer* Server() {
  GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
  static auto* server = new RpcServer(-1, 1, "", false);
  return server;
}

RpcHeader Introduce(const Peer& peer) {
  RpcHeader hdr;
  for (uint32_t ip : peer.ips) hdr.add_ipaddr(ip);
  if (peer.port) hdr.set_port(peer.port);
  hdr.set_myid(peer.id);
  hdr.set_flags(RpcBinding::TellPeersApart);
  return hdr;
}

void GiveSocket(Connection* conn) {
  int pair[2];
  EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair), 0);
  conn->TakeSocket(Server()->AddSocket(pair[0], conn));
}

// Null if the peer is turned away.
Connection* Connect(uint32_t from, const Peer& peer) {
  Server();
  Connection* conn = RpcBindingInstance::Get().FindExistingOrCreateAnon(Introduce(peer), from);
  if (conn) GiveSocket(conn);
  return conn;
}

// Opens a connection, sends a request and resets it. Answers the socket at which
// all this arrives.
int SendAndReset(RpcHeader hdr) {
  hdr.set_version(1);
  hdr.set_epoch(1);
  hdr.set_program_proc(RpcAdminServerProgramId << 16 | QueryBindingProc);
  hdr.set_sequence(1);
  hdr.set_callid(1);
  hdr.set_request(true);
  OutgoingFrame frame;
  EXPECT_EQ(frame.SetMessage(nullptr), 0);
  EXPECT_EQ(frame.SetHeader(hdr), 0);
  iovec bytes;
  uint64_t size = 0;
  frame.Rest(&bytes, 1, &size);

  const int listener = socket(AF_INET, SOCK_STREAM, 0), peer = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in me = {};
  socklen_t length = sizeof me;
  auto* address = reinterpret_cast<sockaddr*>(&me);
  EXPECT_EQ(listen(listener, 1), 0);
  EXPECT_EQ(getsockname(listener, address, &length), 0);
  EXPECT_EQ(connect(peer, address, length), 0);
  EXPECT_EQ(send(peer, bytes.iov_base, size, 0), static_cast<ssize_t>(size));
  const linger reset = {.l_onoff = 1, .l_linger = 0};
  setsockopt(peer, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
  close(peer);
  const int arrived = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
  close(listener);
  return arrived;
}

TEST(AnonymousBinding, OneForEachPeer) {
  constexpr uint32_t A = 0x0a000001, B = A + 1, Outside = 0xc0000207, Loopback = 0x7f000001;
  const Peer peer = {{A, B}};
  RpcBinding* first = Connect(A, peer)->binding_;
  const struct {
    const char* what;
    Connection* conn;
    bool same;
  } kCases[] = {
      {"its other address", Connect(B, peer), true},
      {"another port", Connect(A, {{A, B}, 5001}), false},
      {"another process by its id", Connect(A, {{A, B}, 5000, 7}), false},
      {"seen at another address", Connect(Outside, peer), false},
      {"no address told", Connect(A, {}), false},
      {"no port told", Connect(A, {{A, B}, 0}), false},
      {"from this host", Connect(Loopback, peer), false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(c.conn->binding_ == first, c.same) << c.what;
    EXPECT_EQ(c.conn->binding_->connectState(), RpcBinding::Connected) << c.what;
  }
  RpcBinding* named = RpcBinding::GetBindingTo(1, &A, 5000);
  EXPECT_NE(named, first) << "calls to a server must not go to who claims to be it";
}

TEST(AnonymousBinding, ASessionKnowsWhereItsPeerListens) {
  constexpr uint32_t A = 0x0a000501, B = A + 1, Outside = 0xc0000209, Loopback = 0x7f000001;
  Server();
  Key key;
  key.set_key(std::string(32, 's'));
  Security::GetSecurityInstance()->keyStore().SetKey(ServerKey, key);
  Ticket wanted;
  wanted.mutable_usercreds()->set_uid(1000);
  PeerTicket ticket;
  ASSERT_EQ(ticket.Open(StringRef(standin::MakeTicket(wanted, key.key()).encryptedticket()), 0), 0);
  const Peer peer = {{B, A}, 5000, 7};
  const struct {
    const char* what;
    uint32_t from;
    Peer peer;
    bool known;
  } kCases[] = {
      {"a server", A, peer, true},
      {"its second session", A, peer, true},
      {"seen at another address", Outside, peer, true},
      {"no address told", A, {{}, 5000, 7}, false},
      {"no port told", A, {{B, A}, 0, 7}, false},
      {"from this host", Loopback, peer, false},
  };
  RpcBinding* before = nullptr;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Connection* conn = RpcBindingInstance::Get().Admit(ticket, Introduce(c.peer), true, c.from);
    GiveSocket(conn);
    RpcBinding* binding = conn->binding_;
    EXPECT_NE(binding, std::exchange(before, binding));
    EXPECT_EQ(binding->GetPeer(), uint64_t{c.from} << 32 | (c.known ? 5000 : 0));
    EXPECT_EQ(binding->numIps_, 1);
    EXPECT_EQ(binding->flags_, c.known ? uint32_t{RpcBinding::TellPeersApart} : 0);
    RpcConnectionInfo info;
    conn->Describe(&info);
    EXPECT_EQ(info.peerid(), c.known ? 7u : 0);
    EXPECT_NE(Connect(c.from, c.peer)->binding_, binding) << "no address finds it";
  }
}

// The peer's earlier connections were never closed.
TEST(AnonymousBinding, PeerThatRestarts) {
  const HostAddresses& host = HostAddresses::Get();
  const size_t most = std::max<size_t>(1, host.local.size() + host.external.size());
  const Peer peer = {{0x0a000101}};
  std::vector<Connection*> before;
  for (size_t i = 0; i < most; ++i) before.push_back(Connect(peer.ips[0], peer));
  for (Connection* conn : before) {
    EXPECT_EQ(conn->connectState(), RpcBinding::Connected);
    EXPECT_EQ(conn->binding_, before[0]->binding_);
  }
  Connection* after = Connect(peer.ips[0], peer);
  ASSERT_TRUE(after);
  EXPECT_EQ(after->connectState(), RpcBinding::Connected);
  EXPECT_EQ(before[0]->binding_->connectState(), RpcBinding::Unusable);
}

// Once a peer has reset its connection, nothing tells any more where it came from.
TEST(AnonymousBinding, NoneForWhoHasGone) {
  const Peer peer = {{0x0a000301}};
  Connection* conn = Connect(peer.ips[0], peer);
  for (int i = 0; i < 20; ++i) {
    Server()->AddSocket(SendAndReset(Introduce(peer)), nullptr);
    Server()->Turn(false);
  }
  EXPECT_EQ(conn->connectState(), RpcBinding::Connected);
  EXPECT_EQ(conn->binding_->numIps_, 1);
}

TEST(AnonymousBinding, TurnsAwayWhoHasNoPlace) {
  Peer peer;
  for (uint32_t i = 0; i < 17; ++i) peer.ips.push_back(0x0a000201 + i);
  Connection* first = Connect(peer.ips[15], peer);
  ASSERT_TRUE(first);
  EXPECT_FALSE(Connect(peer.ips[16], peer));
  EXPECT_EQ(first->connectState(), RpcBinding::Connected);
  EXPECT_EQ(first->binding_->connectState(), RpcBinding::Connected);
}

TEST(AnonymousBinding, NoneIsLeftOfWhoIsTurnedAway) {
  Server();
  Peer peer;
  for (uint32_t i = 0; i < 17; ++i) peer.ips.push_back(0x0a000401 + i);
  const size_t before = RpcBindingInstance::Get().Connections().size();
  EXPECT_FALSE(Connect(peer.ips[16], peer));
  EXPECT_EQ(RpcBindingInstance::Get().Connections().size(), before);
}

}  // namespace
}  // namespace vorl::fs
