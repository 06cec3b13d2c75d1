#include "fs/rpc/server.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/own_process_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/cluster/node.h"

namespace {

constexpr uint32_t Localhost = 0x7f000001, Near = 0x0a010005, Far = 0xc0a80109;

// How many more threads the system gives; below 0, any number.
int g_threadsLeft = -1;
// What the next accept fails with.
std::atomic<int> g_acceptError{0};
// How many more descriptors epoll takes; below 0, any number.
std::atomic<int> g_watchesLeft{-1};

}  // namespace

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attr, void* (*run)(void*),
                              void* arg) noexcept {
  if (g_threadsLeft >= 0 && g_threadsLeft-- == 0) return EAGAIN;
  const auto real = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  return real(thread, attr, run, arg);
}

extern "C" int accept4(int listener, sockaddr* peer, socklen_t* size, int flags) {
  const auto real = reinterpret_cast<decltype(&accept4)>(dlsym(RTLD_NEXT, "accept4"));
  errno = g_acceptError.exchange(0);
  return errno ? -1 : real(listener, peer, size, flags);
}

extern "C" int epoll_ctl(int epoll, int operation, int fd, epoll_event* event) noexcept {
  static const auto real = reinterpret_cast<decltype(&epoll_ctl)>(dlsym(RTLD_NEXT, "epoll_ctl"));
  if (operation == EPOLL_CTL_ADD && g_watchesLeft >= 0 && g_watchesLeft-- == 0) {
    errno = ENOMEM;
    return -1;
  }
  return real(epoll, operation, fd, event);
}

// The host has these addresses, on whichever machine the test runs.
extern "C" int getifaddrs(ifaddrs** first) noexcept {
  static ifaddrs interfaces[3];
  static sockaddr_in addresses[3];
  static char name[] = "if";
  for (int i = 0; const uint32_t ip : {Localhost, Near, Far}) {
    addresses[i].sin_family = AF_INET;
    addresses[i].sin_addr.s_addr = htonl(ip);
    interfaces[i].ifa_name = name;
    interfaces[i].ifa_flags = IFF_UP;
    interfaces[i].ifa_addr = reinterpret_cast<sockaddr*>(&addresses[i]);
    if (i > 0) interfaces[i - 1].ifa_next = &interfaces[i];
    ++i;
  }
  *first = interfaces;
  return 0;
}
extern "C" void freeifaddrs(ifaddrs*) noexcept {}

// How a process starts its RPC layer and listens.
namespace vorl::fs {
namespace {

using testing::HasSubstr;

class Peer {
 public:
  // Connects, and waits until the process listens if need be.
  Peer() {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(RpcServer::Get()->port());
    address.sin_addr.s_addr = htonl(Localhost);
    const int sock = socket(AF_INET, SOCK_STREAM, 0);
    while (connect(sock, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    wire_ = std::make_unique<standin::Wire>(sock);
  }

  // Whether the process answers a request. If it doesn't know the program, it closes the connection
  // and writes a log line.
  bool IsServed(int program = RpcAdminServerProgramId) {
    standin::Frame frame;
    frame.header.set_version(1);
    frame.header.set_epoch(1);
    frame.header.set_program_proc(program << 16 | QueryBindingProc);
    frame.header.set_sequence(5);
    frame.header.set_callid(6);
    frame.header.set_request(true);
    wire_->Write(frame);
    return wire_->ReadReply(&frame);
  }

 private:
  std::unique_ptr<standin::Wire> wire_;
};

int PortOf(int sock) {
  sockaddr_in me = {};
  socklen_t size = sizeof me;
  getsockname(sock, reinterpret_cast<sockaddr*>(&me), &size);
  return ntohs(me.sin_port);
}

// The descriptor that will be made next.
int NextDescriptor() {
  const int fd = dup(STDOUT_FILENO);
  close(fd);
  return fd;
}

// These tests change a descriptor that another thread uses. The sanitizer would complain about
// fstat, but doesn't see a direct system call.
ino_t Inode(int fd) {
  struct stat status = {};
  syscall(SYS_fstat, fd, &status);
  return status.st_ino;
}

TEST(ServerStart, CanBeTriedAgainWhenThereWasNoThread) {
  for (const int threads : {0, 1}) {
    InOwnProcess([threads] {
      // This socket keeps other programs from the port, but not the process itself, which asks for
      // reuse too.
      const int keeper = socket(AF_INET, SOCK_STREAM, 0), on = 1;
      setsockopt(keeper, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
      sockaddr_in any = {};
      any.sin_family = AF_INET;
      ASSERT_EQ(bind(keeper, reinterpret_cast<sockaddr*>(&any), sizeof any), 0);
      const uint16_t port = PortOf(keeper);

      const int next = NextDescriptor();
      g_threadsLeft = threads;
      EXPECT_EQ(RpcThr::Initialize({.port = port}), -EAGAIN);
      EXPECT_EQ(NextDescriptor(), next);
      ASSERT_EQ(RpcThr::Initialize({.port = port}), port);
      EXPECT_TRUE(Peer().IsServed());
    });
  }
}

TEST(ServerStart, CanBeTriedAgainWhenThereWereFewDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer opens descriptors of its own";
#endif
  for (int spare = 0; spare < 4; ++spare) {
    SCOPED_TRACE(spare);
    InOwnProcess([spare] {
      const int next = NextDescriptor();
      rlimit before = {};
      getrlimit(RLIMIT_NOFILE, &before);
      const rlimit few = {static_cast<rlim_t>(next + spare), before.rlim_max};
      setrlimit(RLIMIT_NOFILE, &few);
      const int first = RpcThr::Initialize();
      setrlimit(RLIMIT_NOFILE, &before);
      ASSERT_EQ(first < 0, spare < 3);
      EXPECT_EQ(NextDescriptor() == next, first < 0);
      EXPECT_GE(RpcThr::Initialize(), 0);
      EXPECT_TRUE(Peer().IsServed());
    });
  }
}

TEST(ServerStart, CanBeTriedAgainWhenThereWasNoWatch) {
  InOwnProcess([] {
    const int next = NextDescriptor();
    g_watchesLeft = 0;
    EXPECT_EQ(RpcThr::Initialize(), -ENOMEM);
    EXPECT_EQ(NextDescriptor(), next);
    EXPECT_GT(RpcThr::Initialize(), 0);
    EXPECT_TRUE(Peer().IsServed());
  });
}

TEST(Watches, ARefusedOneCostsOneConnection) {
  InOwnProcess([] {
    RpcThr::Initialize();
    const int accepted = RpcServer::Get()->accepted();
    g_watchesLeft = 0;
    EXPECT_FALSE(Peer().IsServed());
    EXPECT_EQ(RpcServer::Get()->accepted(), accepted);
    EXPECT_TRUE(Peer().IsServed());

    standin::Node node;
    node.HandleBytes(TestProgramId, 1, [](standin::Call&) {});
    RpcBinding* const binding = RpcBinding::GetBindingTo(1, &Localhost, node.port());
    const auto call = [binding] {
      return RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, nullptr);
    };
    g_watchesLeft = 0;
    EXPECT_EQ(call(), ENOBUFS) << "which is tried again";
    EXPECT_EQ(call(), 0);
  });
}

TEST(ServerStart, Environment) {
  constexpr uint32_t Outside = 0xcb007107;
  constexpr uint32_t Both = RpcBinding::AdvertiseLocalIps | RpcBinding::AdvertiseExternalIps;
  const struct {
    const char* name;
    const char* value;
    uint32_t flags;
    std::vector<uint32_t> ips;  // that a server is told
    int port;                   // 0: the process's own
    int extport;
    bool splices;
  } kCases[] = {
      {"VORL_NOTHING", "", 0, {Near, Far}, 0, 0, true},
      {"VORL_SUBNETS", "192.168.1/24", 0, {Far}, 0, 0, true},
      {"VORL_EXTERNAL", "203.0.113.7;99", 0, {Near, Far}, 0, 99, true},
      {"VORL_EXTERNAL", "203.0.113.7,10.1.0.5;99", 2, {Outside}, 99, 99, true},
      {"VORL_EXTERNAL", "203.0.113.7", 2, {Outside}, 0, 0, true},
      {"VORL_EXTERNAL", "203.0.113.7;99", Both, {Outside, Near, Far}, 0, 99, true},
      {"VORL_DISABLE_VMSPLICE", "1", 0, {Near, Far}, 0, 0, false},
      {"VORL_DISABLE_VMSPLICE", "2", 0, {Near, Far}, 0, 0, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(std::string(c.name) + "=" + c.value + ", flags " + std::to_string(c.flags));
    InOwnProcess([&c] {
      setenv(c.name, c.value, 1);
      const int own = RpcThr::Initialize();
      standin::Node node;
      node.HandleBytes(TestProgramId, 1,
                       [](standin::Call& call) { call.reply = call.header.SerializeAsString(); });
      RpcBinding* binding =
          RpcBinding::GetBindingTo(1, &Localhost, node.port(), nullptr, {.flags = c.flags});
      RpcHeader seen;
      ASSERT_EQ(RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, &seen), 0);
      EXPECT_THAT(seen.ipaddr(), testing::ElementsAreArray(c.ips));
      EXPECT_EQ(seen.port(), c.port ? c.port : own);

      QueryBindingsResponse listing;
      ASSERT_EQ(RpcThr::SendRequest(RpcBinding::GetBindingTo(1, &Localhost, own),
                                    RpcAdminServerProgramId, QueryBindingProc, nullptr, &listing),
                0);
      int found = 0;
      for (const RpcConnectionInfo& info : listing.connections()) {
        if (info.port() != node.port()) continue;
        ++found;
        EXPECT_EQ(info.vmspliceenabled(), c.splices);
        EXPECT_EQ(info.extport(), c.extport ? c.extport : own);
      }
      EXPECT_EQ(found, 1);
    });
  }
}

TEST(ServerStart, OwnPortNeedNotBeNamed) {
  InOwnProcess([] {
    const auto bind = [](uint16_t port, uint16_t listenPort) {
      return RpcBinding::GetBindingTo(1, &Far, port, nullptr, {.listenPort = listenPort});
    };
    RpcBinding* early = bind(1, 0);
    const int own = RpcThr::Initialize();
    EXPECT_EQ(bind(1, own), early);
    RpcBinding* named = bind(2, own);
    EXPECT_EQ(bind(2, 0), named);
    EXPECT_NE(bind(2, own + 1), named);
  });
}

TEST(ServerTrace, LinesComeAtTheirLevels) {
  const struct {
    const char* line;
    int from;
  } kLines[] = {
      {" SUBNET: prefix a01, shift 16\n", 1},
      {" External Ips: cb007107 \n", 1},
      {" External Ports: instance 0 port 98 \n", 1},
      {" External Ports: instance 1 port 97 \n", 1},
      {" External port for instance 0 server 0 : 99 \n", 1},
      {" Using IP 127.0.0.1:0\n", 1},
      {" Using IP 10.1.0.5:0\n", 1},
      {" *** Start: tLen 25, ticketLen 0, hdrLen 18, reqLen 0, received from 127.0.0.1:", 5},
      {" -->totalLen ", 5},
      {", callid:6, seq:5\n", 5},
  };
  for (const int level : {0, 1, 4, 5}) {
    InOwnProcess([&] {
      setenv("VORL_SUBNETS", "10.1/16", 1);
      setenv("VORL_EXTERNAL", "203.0.113.7;99,98:97", 1);
      setenv("VORL_RPCTRACE", std::to_string(level).c_str(), 1);
      testing::internal::CaptureStderr();
      RpcThr::Initialize();
      Peer peer;
      EXPECT_TRUE(peer.IsServed());
      const std::string text = testing::internal::GetCapturedStderr();
      for (const auto& c : kLines) {
        EXPECT_EQ(text.find(c.line) != text.npos, level >= c.from) << c.line << level << text;
      }
    });
  }
}

TEST(ServerTrace, StrangersWriteTenLinesASecond) {
  InOwnProcess([] {
    ManualClock& clock = ManualClock::ForGood();
    RpcThr::Initialize();
    const auto linesOf = [](int strangers) {
      testing::internal::CaptureStderr();
      for (int i = 0; i < strangers; ++i) EXPECT_FALSE(Peer().IsServed(TestProgramId));
      return testing::internal::GetCapturedStderr();
    };
    const auto count = [](const std::string& text) {
      int lines = 0;
      for (size_t at = 0; (at = text.find("not found\n", at)) != text.npos; ++at) ++lines;
      return lines;
    };
    EXPECT_EQ(count(linesOf(25)), 10);
    clock.Advance(999);
    EXPECT_EQ(linesOf(1), "");
    clock.Advance(1);
    EXPECT_THAT(linesOf(1), HasSubstr(" (16 lines dropped) prog: "));
    EXPECT_THAT(linesOf(1), testing::Not(HasSubstr("dropped")));
    RpcTrace::SetLevel(1);
    EXPECT_EQ(count(linesOf(25)), 25);
  });
}

TEST(ServerTrace, FullPipeStopsNoThread) {
  // At level 0 the RPC thread has a log line to write, at level 3 the accept thread has one too.
  for (const int level : {0, 3}) {
    InOwnProcess([level] {
      int ends[2];
      ASSERT_EQ(pipe2(ends, O_NONBLOCK), 0);
      char text[4096] = {};
      while (write(ends[1], text, sizeof text) > 0) {
      }
      fcntl(ends[1], F_SETFL, 0);
      RpcThr::Initialize();
      const int usual = dup(STDERR_FILENO);
      dup2(ends[1], STDERR_FILENO);
      RpcTrace::SetLevel(level);

      EXPECT_FALSE(Peer().IsServed(TestProgramId));
      Peer next;
      EXPECT_TRUE(next.IsServed());
      EXPECT_EQ(fcntl(STDERR_FILENO, F_GETFL) & O_NONBLOCK, 0);
      while (read(ends[0], text, sizeof text) > 0) {
      }
      EXPECT_FALSE(next.IsServed(TestProgramId));
      EXPECT_GT(read(ends[0], text, sizeof text - 1), 0);
      EXPECT_THAT(text, HasSubstr(" lines dropped) "));
      dup2(usual, STDERR_FILENO);
    });
  }
}

// Only the thread that writes a log line about a server waits for the pipe.
TEST(ServerTrace, FullPipeHoldsNoLock) {
  InOwnProcess([] {
    RpcThr::Initialize();
    const auto bind = [](const char* cluster) {
      return RpcBinding::GetBindingTo(1, &Far, 1, cluster);
    };
    SetClusterConfParsingDone();
    bind("first");
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_NONBLOCK), 0);
    char text[4096] = {};
    while (write(ends[1], text, sizeof text) > 0) {
    }
    fcntl(ends[1], F_SETFL, 0);
    const int usual = dup(STDERR_FILENO);
    dup2(ends[1], STDERR_FILENO);
    std::atomic<bool> isBound{false};
    std::thread teller([&] {
      bind("second");
      isBound = true;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_FALSE(isBound);
    bind("first");
    EXPECT_TRUE(Peer().IsServed());
    std::string told;
    for (bool isOver = false; !isOver;) {
      isOver = isBound;
      for (ssize_t got; (got = read(ends[0], text, sizeof text)) > 0;) told.append(text, got);
    }
    teller.join();
    EXPECT_THAT(told, HasSubstr("This node is now reported to belong to cluster second"));
    bind("second");
    EXPECT_LT(read(ends[0], text, sizeof text), 0) << "once is enough";
    dup2(usual, STDERR_FILENO);
  });
}

TEST(Listener, SilentPeersMakeWay) {
  InOwnProcess([] {
    RpcThr::Initialize();
    RpcServer::Get()->maxAccepted_ = 3;
    Peer known;
    ASSERT_TRUE(known.IsServed());
    Peer oldest, younger, newcomer;
    EXPECT_TRUE(newcomer.IsServed());
    EXPECT_EQ(RpcServer::Get()->accepted(), 3);
    EXPECT_FALSE(oldest.IsServed());
    EXPECT_TRUE(younger.IsServed());
    EXPECT_FALSE(Peer().IsServed()) << "all have joined";
    EXPECT_TRUE(known.IsServed());
  });
}

// A new listening socket would lose the peers that wait to be accepted.
TEST(Listener, StaysForWantOfDescriptors) {
  InOwnProcess([] {
    const int listener = NextDescriptor();
    RpcThr::Initialize();
    const ino_t before = Inode(listener);
    g_acceptError = EMFILE;
    // The accept that waits already serves the first peer. The next accept fails.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(Peer().IsServed());
    EXPECT_EQ(g_acceptError, 0);
    EXPECT_EQ(Inode(listener), before);
  });
}

TEST(Listener, KeepsNoNumberForTheNextPeer) {
  InOwnProcess([] {
    close(STDIN_FILENO);
    RpcThr::Initialize();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // until it accepts
    EXPECT_EQ(dup2(STDERR_FILENO, STDIN_FILENO), STDIN_FILENO) << strerror(errno);
  });
}

TEST(Listener, ListensAgainAfterItHasFailed) {
  const struct {
    const char* what;
    int (*openInItsPlace)();
  } kCases[] = {
      {"shut down", nullptr},
      {"a file in its place", [] { return open("/dev/null", O_RDONLY); }},
      {"a descriptor that allows nothing", [] { return open("/", O_PATH); }},
      {"another socket in its place", [] { return socket(AF_INET, SOCK_STREAM, 0); }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    InOwnProcess([&c] {
      const int listener = NextDescriptor();
      const int port = RpcThr::Initialize();
      ASSERT_EQ(PortOf(listener), port);
      const ino_t before = Inode(listener);
      const int hosts = c.openInItsPlace ? c.openInItsPlace() : -1;
      hosts >= 0 ? dup2(hosts, listener) : syscall(SYS_shutdown, listener, SHUT_RDWR);
      // An accept that was waiting may serve one more.
      for (int served = 0; served < 3;) served += Peer().IsServed();
      if (hosts >= 0) {
        EXPECT_EQ(Inode(listener), Inode(hosts));
      } else {
        EXPECT_NE(Inode(listener), before);
      }
    });
  }
}

}  // namespace
}  // namespace vorl::fs
