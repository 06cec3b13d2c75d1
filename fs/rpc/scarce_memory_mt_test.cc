// The RPC layer's own threads in a process that is short of memory.

#include <sys/eventfd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/own_process_testing.h"
#include "fs/rpc/refused_memory_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/server.h"
#include "testing/cluster/node.h"
#include "testing/cluster/secure_client.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs {
namespace {

constexpr uint32_t Ips[] = {0x7f000001, 0x7f000002};
const std::string ClusterKeyBytes(32, 's');

TicketAndKey MakeTicket(uint32_t uid = getuid()) {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(uid);
  ticket.set_isexternal(true);
  return standin::MakeTicket(ticket, ClusterKeyBytes);
}

enum Procedure { Answer = 1, NeverAnswer };

// This process, a server that it calls, and peers that call it.
class Neighbours {
 public:
  explicit Neighbours(bool secure)
      : secure_(secure),
        server_(
            {.addresses = {"127.0.0.1", "127.0.0.2"}, .serverKey = secure ? ClusterKeyBytes : ""}) {
    ParseClusterOptions("secure", "secure=true");
    SetClusterConfParsingDone();
    setenv("VORL_TICKETFILE_LOCATION", "/nonexistent", 1);
    Security& security = *Security::GetSecurityInstance();
    Key key;
    key.set_key(ClusterKeyBytes);
    security.keyStore().SetKey(ServerKey, key);
    LogIn();
    port_ = RpcThr::Initialize({.clusterName = secure ? "secure" : ""});
    for (const Procedure procedure : {Answer, NeverAnswer}) {
      server_.HandleBytes(TestProgramId, procedure, [this](standin::Call& call) {
        if (secure_) seenUid_ = call.session->uid();
      });
    }
    server_.Inject(TestProgramId, NeverAnswer, {.loseReply = true});
    binding_ = RpcBinding::GetBindingTo(2, Ips, server_.port());
  }

  // The process becomes another user.
  void LogIn() {
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(ServerKey, "secure",
                                                                         MakeTicket(++uid_));
  }

  int Call(Procedure procedure = Answer) {
    const int err = RpcThr::SendRequest(binding_, TestProgramId, procedure, nullptr, nullptr);
    EXPECT_TRUE(err || !secure_ || seenUid_ == uid_) << "the former user's call";
    return err;
  }

  int Calls(Procedure procedure) const { return server_.Calls(TestProgramId, procedure); }

  using Peer = std::unique_ptr<standin::PlainClient>;
  // Throws if this process doesn't serve it.
  Peer NewPeer() {
    Peer peer = secure_ ? std::make_unique<standin::SecureClient>(port_, MakeTicket())
                        : std::make_unique<standin::PlainClient>(port_);
    RpcTraceRequest request;
    request.set_level(-1);
    peer->Call<RpcTraceResponse>(RpcAdminServerProgramId, TraceLevelProc, request);
    return peer;
  }

  // Does all that needs the RPC layer's threads, from connecting to closing. Answers the first
  // failure.
  int DoAll() {
    int first = 0;
    const auto note = [&first](int err) { first = first ? first : err; };
    note(Call());
    note(RefreshTickets());
    LogIn();
    note(RefreshTickets());
    note(Call());
    try {
      NewPeer();
    } catch (const std::runtime_error&) {
      note(ENOBUFS);
    }
    RpcThr::CloseBinding(binding_);
    return first;
  }

  RpcBinding* binding() const { return binding_; }

 private:
  static int RefreshTickets() {
    static std::promise<int> ended;
    ended = {};
    RpcBinding::RefreshTicketOnAllBinding([](void*, int err) { ended.set_value(err); });
    return ended.get_future().get();
  }

  const bool secure_;
  uint32_t uid_ = 1000;
  std::atomic<uint32_t> seenUid_{0};
  standin::Node server_;
  int port_;
  RpcBinding* binding_;
};

TEST(ScarceMemory, AnyAllocationMayFail) {
  const int refusals = eventfd(0, EFD_NONBLOCK);
  for (const bool secure : {false, true}) {
    int nth = 0;
    // Each allocation is refused in a new process, for some things are allocated only once.
    for (eventfd_t wasRefused = 1; wasRefused;) {
      SCOPED_TRACE((secure ? "secure: " : "plain: ") + std::to_string(++nth));
      InOwnProcess([&] {
        Neighbours neighbours(secure);
        for (const bool lasts : {false, true}) {
          const auto start = std::chrono::steady_clock::now();
          g_lasts = lasts;
          g_untilRefused = nth;
          const int err = neighbours.DoAll();
          if (g_untilRefused.exchange(0) == 0) eventfd_write(refusals, 1);
          EXPECT_TRUE(err == 0 || err == ENOMEM || err == ENOBUFS) << err;
          EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
        }
        EXPECT_EQ(neighbours.DoAll(), 0);
      });
      wasRefused = 0;
      eventfd_read(refusals, &wasRefused);
    }
    EXPECT_GT(nth, 10);
  }
}

TEST(ScarceMemory, EndingNeedsNone) {
  for (const bool secure : {false, true}) {
    SCOPED_TRACE(secure);
    InOwnProcess([secure] {
      Neighbours neighbours(secure);
      EXPECT_EQ(neighbours.Call(), 0);
      std::future<int> unanswered =
          std::async(std::launch::async, [&] { return neighbours.Call(NeverAnswer); });
      EXPECT_TRUE(Eventually([&] { return neighbours.Calls(NeverAnswer) == 1; }));
      std::vector<Neighbours::Peer> peers;
      for (int i = 0; i < 3; ++i) peers.push_back(neighbours.NewPeer());

      g_lasts = true;
      g_untilRefused = 1;
      RpcThr::CloseBinding(neighbours.binding());
      EXPECT_EQ(unanswered.get(), ECONNRESET);
      peers.pop_back();  // hangs up
      const uint32_t uid = getuid();
      const uint64_t now = Clock::Get().WallMillis() + 1000;
      if (secure) {
        RpcBinding::BlacklistUsersAndCloseConnections(&uid, &now, 1, false);
      } else {
        peers.clear();
      }
      EXPECT_TRUE(Eventually([] { return RpcServer::Get()->accepted() == 0; }));
      g_untilRefused = 0;
      EXPECT_EQ(neighbours.Call(), 0);
    });
  }
}

}  // namespace
}  // namespace vorl::fs
