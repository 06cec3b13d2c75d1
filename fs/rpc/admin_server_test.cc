/*
 * Tests who may call the admin program, how the kernel is asked about callers, and what each
 * procedure replies. The program's own definitions of `socket` and `getifaddrs` stand before the C
 * library's, so a test can make the kernel's answer fail or wait, or hide the host's addresses,
 * through the globals below. Tests that change such state or the process's user run inside
 * InOwnProcess. Those built on the RpcAdminServerTest fixture instead call the process's own
 * server through a binding to it.
 */
#include "fs/rpc/admin_server.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <future>
#include <set>
#include <stdexcept>
#include <thread>

#include "fs/proto/common.pb.h"
#include "fs/rpc/own_process_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"
#include "testing/cluster/node.h"
#include "testing/cluster/plain_client.h"

namespace {

// What the kernel does when it is asked who has a socket.
enum class Kernel { Answers, Fails, Waits, IsAsked };
// Shared by the test and the thread that asks. A test sets Waits, the hook in `socket` turns it
// into IsAsked once a question has come, and the test lets the question go on by storing another
// value and notifying.
std::atomic<Kernel> g_kernel{Kernel::Answers};
std::atomic<int> g_questions{0};
// Whether the process finds any addresses of its host except loopback ones.
bool g_hasAddresses = true;

}  // namespace

// Only netlink sockets for socket diagnosis are counted and held up; other sockets go straight to
// the C library.
extern "C" int socket(int family, int type, int protocol) noexcept {
  static const auto real = reinterpret_cast<decltype(&socket)>(dlsym(RTLD_NEXT, "socket"));
  if (family == AF_NETLINK && protocol == NETLINK_SOCK_DIAG) {
    ++g_questions;
    errno = EMFILE;
    if (g_kernel == Kernel::Fails) return -1;
    if (g_kernel == Kernel::Waits) {
      g_kernel = Kernel::IsAsked;
      g_kernel.notify_all();
      // Returns once the value is no longer IsAsked, and the real call follows. So the question is
      // answered from the state of the sockets after the wait, not before it.
      g_kernel.wait(Kernel::IsAsked);
    }
  }
  return real(family, type, protocol);
}

extern "C" int getifaddrs(ifaddrs** first) noexcept {
  static const auto real = reinterpret_cast<decltype(&getifaddrs)>(dlsym(RTLD_NEXT, "getifaddrs"));
  const int err = real(first);
  for (ifaddrs* one = *first; one && !err && !g_hasAddresses; one = one->ifa_next) {
    // An interface may be listed without an address, so code that walks the list has to cope with
    // null here. The entry itself stays in the chain for freeifaddrs.
    if (!(one->ifa_flags & IFF_LOOPBACK)) one->ifa_addr = nullptr;
  }
  return err;
}

namespace vorl::fs {
namespace {

constexpr uint32_t Localhost = 0x7f000001;
constexpr uint32_t Far = 0x0a000000;  // 10.0.0.0

// Whether the process answers this client when it asks for the trace level.
bool Serves(standin::PlainClient* client) {
  RpcTraceRequest request;
  // A negative level changes nothing, so this can be called without disturbing a test that checks
  // the level.
  request.set_level(-1);
  try {
    client->Call<RpcTraceResponse>(RpcAdminServerProgramId, TraceLevelProc, request);
    return true;
  } catch (const std::runtime_error&) {
    return false;
  }
}

TEST(RpcAdminServer, IsForRootAndTheProcessUser) {
  if (getuid() != 0) GTEST_SKIP() << "only root can open sockets for others";
  constexpr uid_t Own = 1234, Other = 1235, Outsider = 65534;
  const struct {
    const char* what;
    uid_t process;
    uid_t caller;
    bool allowed;
  } kCases[] = {
      {"root", Own, 0, true},
      {"the process's own user", Own, Own, true},
      {"another user of this host", Own, Other, false},
      {"somebody from outside", Own, Outsider, false},
      {"somebody from outside, who reads like the process's user", Outsider, Outsider, false},
  };
  // In the last case both uids are 65534, which IsAllowed would take for a match. The refusal
  // therefore depends on that uid never getting as far as the comparison.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    InOwnProcess([&c] {
      const int port = RpcThr::Initialize();
      // A socket belongs to the filesystem uid of the thread that opens it, so this is set before
      // the client is made. The change to the process's user comes last, since it gives up root
      // and with it the right to act for others.
      setfsuid(c.caller);
      standin::PlainClient client(port);
      ASSERT_EQ(setuid(c.process), 0);
      EXPECT_EQ(Serves(&client), c.allowed);
    });
  }
}

// A proxy that runs as root may pass on the requests of other hosts, under their addresses.
TEST(RpcAdminServer, IsNotForOtherHosts) {
  InOwnProcess([] {
    ifaddrs* interfaces = nullptr;
    getifaddrs(&interfaces);
    char ip[INET_ADDRSTRLEN] = "";
    for (const ifaddrs* one = interfaces; one; one = one->ifa_next) {
      const auto* address = reinterpret_cast<const sockaddr_in*>(one->ifa_addr);
      // Keeps the last IPv4 address that isn't a loopback one. The search has to come before
      // `g_hasAddresses` is cleared, or the hook would hide the addresses from it too.
      if (!address || address->sin_family != AF_INET || one->ifa_flags & IFF_LOOPBACK) continue;
      inet_ntop(AF_INET, &address->sin_addr, ip, sizeof ip);
    }
    freeifaddrs(interfaces);
    if (!*ip) return;  // it can't be shown on this machine
    g_hasAddresses = false;
    // Connecting to the host's own outer address makes the kernel use it as the source as well.
    // The server can't find it among its addresses, so the caller looks like another host.
    standin::PlainClient client(RpcThr::Initialize(), ip);
    EXPECT_FALSE(Serves(&client));
  });
}

TEST(RpcAdminServer, NobodyWaitsForTheKernel) {
  InOwnProcess([] {
    const int port = RpcThr::Initialize();
    standin::PlainClient client(port), other(port);
    // No socket means no uid, and an unknown user is refused rather than let in.
    g_kernel = Kernel::Fails;
    EXPECT_FALSE(Serves(&client));
    g_kernel = Kernel::Waits;
    auto late = std::async(std::launch::async, [&] { return Serves(&client); });
    // Returns when the value is no longer Waits, that is, when the asking thread is held in
    // `socket`. Only then does the next call show that the RPC thread is still free.
    g_kernel.wait(Kernel::Waits);
    EXPECT_THROW(other.Call<RpcTraceResponse>(SecureServerProgramId, 3, RpcTraceRequest()),
                 std::runtime_error);
    // The first caller must still be waiting, or the call before this would have proved nothing.
    EXPECT_EQ(late.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    g_kernel = Kernel::Answers;
    g_kernel.notify_all();
    EXPECT_TRUE(late.get());
  });
}

// If the kernel were asked about all callers at once, its answers would stand in the RPC thread's
// queue before the process's own calls.
TEST(RpcAdminServer, AsksAboutOneCallerAfterTheOther) {
  InOwnProcess([] {
    // This thread plays the RPC thread: answers from the kernel are handled only when it calls
    // Turn, so the test decides when they are.
    GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
    auto* server = new RpcServer(-1, 1, "", false);
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in me = {};
    socklen_t size = sizeof me;
    // The socket was never bound, so listen makes the kernel choose a port, which getsockname then
    // reads.
    listen(listener, 5);
    getsockname(listener, reinterpret_cast<sockaddr*>(&me), &size);
    g_kernel = Kernel::Waits;
    std::vector<std::future<bool>> callers;
    for (int i = 0; i < 5; ++i) {
      callers.push_back(std::async(std::launch::async, [&me] {
        standin::PlainClient client(ntohs(me.sin_port));
        return Serves(&client);
      }));
      server->AddSocket(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK), nullptr);
    }
    while (g_kernel == Kernel::Waits) server->Turn(false);
    for (int i = 0; i < 100; ++i) {  // until all requests have arrived
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      server->Turn(false);
    }
    g_kernel = Kernel::Answers;
    g_kernel.notify_all();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // Nothing has called Turn since the kernel was let go, so Found hasn't run and the second
    // question hasn't been sent. Asking about all at once would have given 5 here.
    EXPECT_EQ(g_questions, 1);
    for (std::future<bool>& caller : callers) {
      while (caller.wait_for(std::chrono::seconds(0)) == std::future_status::timeout) {
        server->Turn(false);
      }
      EXPECT_TRUE(caller.get());
    }
  });
}

// One caller sends a request and closes its connection. Then another connects from the same port,
// so the kernel names the user of the second one when it is asked about the first.
TEST(RpcAdminServer, TakesNobodyForWhoGetsHisPort) {
  InOwnProcess([] {
    sockaddr_in process = {}, port = {};
    process.sin_family = AF_INET;
    process.sin_port = htons(RpcThr::Initialize());
    process.sin_addr.s_addr = htonl(Localhost);
    socklen_t size = sizeof port;
    const auto connectFrom = [&](sockaddr_in* from) {
      const int sock = socket(AF_INET, SOCK_STREAM, 0);
      EXPECT_EQ(bind(sock, reinterpret_cast<sockaddr*>(from), sizeof *from), 0);
      EXPECT_EQ(connect(sock, reinterpret_cast<sockaddr*>(&process), sizeof process), 0);
      return sock;
    };
    port = process;
    // Port 0 lets the kernel choose for the first connection. The chosen port is then read back
    // into `port`, so the second connection binds to the same one.
    port.sin_port = 0;
    const int first = connectFrom(&port);
    getsockname(first, reinterpret_cast<sockaddr*>(&port), &size);
    RpcTraceRequest change;
    change.set_level(7);
    standin::Frame frame;
    frame.header.set_version(1);
    frame.header.set_epoch(1);
    frame.header.set_program_proc(RpcAdminServerProgramId << 16 | TraceLevelProc);
    frame.header.set_sequence(1);
    frame.header.set_callid(1);
    frame.header.set_request(true);
    frame.message = change.SerializeAsString();
    g_kernel = Kernel::Waits;
    // With a linger time of 0, closing resets the connection and skips TIME_WAIT, so the port can
    // be bound again at once.
    const linger reset = {.l_onoff = 1, .l_linger = 0};
    setsockopt(first, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    {
      standin::Wire wire(first);
      wire.Write(frame);
      // The request must have arrived and its question be held before the connection closes at the
      // end of this block. Otherwise it might be dropped without ever reaching the check.
      g_kernel.wait(Kernel::Waits);
    }
    connectFrom(&port);
    g_kernel = Kernel::Answers;
    g_kernel.notify_all();
    // This caller queues behind the first, so its answer shows that the first has been dealt with.
    // The level is still 0 only if the 7 was refused, although the port's new owner is an allowed
    // user.
    standin::PlainClient next(RpcServer::Get()->port());
    EXPECT_TRUE(Serves(&next));
    EXPECT_EQ(RpcTrace::level(), 0);
  });
}

class RpcAdminServerTest : public testing::Test {
 protected:
  RpcAdminServerTest() {
    EXPECT_GE(RpcThr::Initialize(), 0);
    self_ = RpcBinding::GetBindingTo(1, &Localhost, RpcServer::Get()->port());
  }

  template <class Response, class Request>
  Response Call(uint16_t procedure, const Request& request) {
    Response reply;
    // Checks only that the call itself went through. What the procedure made of the request is in
    // the reply's status, which is left to the test.
    EXPECT_EQ(RpcThr::SendRequest(self_, RpcAdminServerProgramId, procedure, &request, &reply), 0);
    return reply;
  }

  QueryBindingsResponse Query(int start, int host = 0) {
    QueryBindingsRequest request;
    request.set_start(start);
    request.set_host(host);
    return Call<QueryBindingsResponse>(QueryBindingProc, request);
  }

  RpcBinding* self_;
};

TEST_F(RpcAdminServerTest, SetsTheTraceLevel) {
  const int before = RpcTrace::level();
  const struct {
    // The cases build on each other: -1 reads the 5 set before it. A missing level is read as 0
    // and so does set it. 20000 comes back as 3616, which is 20000 - 16384.
    std::optional<int> level;
    int after;
  } kCases[] = {{5, 5}, {-1, 5}, {{}, 0}, {20000, 3616}, {0, 0}};
  for (const auto& c : kCases) {
    RpcTraceRequest request;
    if (c.level) request.set_level(*c.level);
    const auto reply = Call<RpcTraceResponse>(TraceLevelProc, request);
    EXPECT_EQ(reply.status(), 0);
    EXPECT_EQ(reply.level(), c.after);
  }
  RpcTrace::SetLevel(before);
}

TEST_F(RpcAdminServerTest, RefusesWhatItDoesNotKnow) {
  // A lone 0xff byte announces another byte that never comes, so no protobuf message can be parsed
  // from it. The call still succeeds, and EINVAL is in the reply, whereas an unknown procedure
  // fails the call itself.
  const iovec nonsense = {const_cast<char*>("\xff"), 1};
  RpcTraceResponse reply;
  EXPECT_EQ(RpcThr::SendRequest(self_, RpcAdminServerProgramId, TraceLevelProc, nullptr, &reply,
                                {.data = {&nonsense, 1}}),
            0);
  EXPECT_EQ(reply.status(), EINVAL);
  EXPECT_EQ(RpcThr::SendRequest(self_, RpcAdminServerProgramId, 4, &reply, &reply), ENOSYS);
}

TEST_F(RpcAdminServerTest, ListsConnectionsPageByPage) {
  for (uint32_t i = 1; i <= 2500; ++i) {
    const uint32_t ip = Far + i;
    RpcBinding::GetBindingTo(1, &ip, 5660);
  }
  std::set<uint32_t> ips;
  const auto take = [&ips](const QueryBindingsResponse& page) {
    for (const RpcConnectionInfo& info : page.connections()) {
      EXPECT_TRUE(static_cast<uint32_t>(info.ip()) >> 24 != 10 || info.port() == 5660);
      ips.insert(info.ip());
    }
  };
  // Has to come before the first Query(0), while no listing is being kept.
  EXPECT_EQ(Query(1000).status(), EINVAL) << "nothing to go on with";
  QueryBindingsResponse page = Query(0);
  take(page);
  EXPECT_EQ(Query(0).status(), EAGAIN) << "while the first can be read on";
  while (page.hasmore()) {
    EXPECT_EQ(page.connections_size(), 1000);
    page = Query(page.start());
    take(page);
  }
  for (uint32_t i = 1; i <= 2500; ++i) EXPECT_EQ(ips.count(Far + i), 1u);
  // These need the listing to be alive still, or they would get EINVAL. INT_MAX also shows that
  // adding the page size doesn't wrap round to a valid range.
  for (int start : {5000, -1, INT_MIN, INT_MAX}) {
    const QueryBindingsResponse beyond = Query(start);
    EXPECT_EQ(beyond.status(), 0) << start;
    EXPECT_EQ(beyond.connections_size(), 0) << start;
    EXPECT_FALSE(beyond.hasmore()) << start;
  }
  // Longer than the 2000 ms a listing is kept, so going on is refused and a new listing, here of
  // one host, can be made.
  std::this_thread::sleep_for(std::chrono::milliseconds(2050));
  EXPECT_EQ(Query(1000).status(), EINVAL) << "too late";
  EXPECT_EQ(Query(0, Far + 7).connections_size(), 1);
}

TEST_F(RpcAdminServerTest, DropsAnAddressForGood) {
  constexpr uint32_t Address = Localhost + 8;
  standin::Node node({.addresses = {"127.0.0.9"}});
  node.HandleBytes(TestProgramId, 1, [](standin::Call&) {});
  RpcBinding* binding = RpcBinding::GetBindingTo(1, &Address, node.port());
  const auto call = [binding] {
    return RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, nullptr);
  };
  EXPECT_EQ(call(), 0);
  RemoveBindingRequest request;
  request.set_host(Address);
  // Holds `request` by reference, so the later change of host applies to the next call.
  const auto remove = [&] {
    return Call<RemoveBindingResponse>(RemoveIpFromBindingProc, request).status();
  };
  EXPECT_EQ(remove(), 0);
  // The node is still there, so the refusal comes from the removal. The same binding is used again
  // to show that it doesn't simply reconnect.
  EXPECT_EQ(call(), ECONNREFUSED);
  request.set_host(Address + 1);
  EXPECT_EQ(remove(), ENOENT);
}

}  // namespace
}  // namespace vorl::fs
