#include "fs/rpc/server.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <future>
#include <memory>
#include <semaphore>

#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/guid.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/stats.h"
#include "fs/rpc/admin_server.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/secure_server.h"

namespace vorl::fs {
namespace {

void TraceFailure(const char* step) {
  RPC_TRACE(-1, "%s: %s\n", step, STRERROR(errno));
}

int ListenFailed(int sock, const char* step) {
  const int err = errno;
  RPC_TRACE(-1, "%s: error %d\n", step, err);
  if (sock >= 0) close(sock);
  return -err;
}

// Answers the socket and replaces port 0 by the one that it got.
int Listen(uint16_t* port) {
  const int sock = KeepOffStandard(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (sock < 0) return ListenFailed(sock, "socket");
  const int on = 1;
  setsockopt(sock, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in me = {};
  me.sin_family = AF_INET;
  me.sin_port = htons(*port);
  socklen_t size = sizeof me;
  auto* address = reinterpret_cast<sockaddr*>(&me);
  if (bind(sock, address, size) != 0) return ListenFailed(sock, "bind");
  if (getsockname(sock, address, &size) != 0) return ListenFailed(sock, "getsockname");
  constexpr int Backlog = 3000;
  if (listen(sock, Backlog) != 0) return ListenFailed(sock, "listen");
  *port = ntohs(me.sin_port);
  return sock;
}

bool SpliceDisabled() {
  const char* value = getenv("VORL_DISABLE_VMSPLICE");
  if (!value || atoi(value) != 1) return false;
  RPC_TRACE(-1, "Splice Disabled\n");
  return true;
}

int HalfOfAllDescriptors() {
  // On some hosts a process may have half a million descriptors, and each peer costs up to 10 KB.
  constexpr rlim_t EnoughForPeers = 10'000;
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  return static_cast<int>(std::min(limit.rlim_cur / 2, EnoughForPeers));
}

// 0 if `fd` isn't open.
ino_t InodeOf(int fd) {
  struct stat status = {};
  fstat(fd, &status);
  return status.st_ino;
}

// Starts a thread that waits until the server has been made and then calls `run` on it. If there is
// no server, the thread ends.
int StartThread(void (RpcServer::*run)(), const std::shared_future<RpcServer*>& made) {
  const auto runOnceMade = [run, made] {
    if (RpcServer* server = made.get()) (server->*run)();
  };
  return StartDetachedThread(runOnceMade, DefaultStack);
}

}  // namespace

RpcEvents::RpcEvents()
    : epollFd(KeepOffStandard(epoll_create1(EPOLL_CLOEXEC))),
      wakeupFd(KeepOffStandard(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC))) {
  epoll_event event = {};
  event.events = EPOLLIN | EPOLLET;
  if (epoll_ctl(epollFd, EPOLL_CTL_ADD, wakeupFd, &event) == 0) return;
  err = epollFd < 0 || wakeupFd < 0 ? EMFILE : errno;
  RPC_TRACE(-1, "%s: %s\n", "epoll create", STRERROR(err));
  Close();
}

void RpcEvents::Close() {
  if (epollFd >= 0) close(epollFd);
  if (wakeupFd >= 0) close(wakeupFd);
  epollFd = wakeupFd = -1;
}

std::atomic<RpcServer*> RpcServer::server_{nullptr};

int RpcServer::Start(uint16_t port, const std::string& clusterName, bool disableVmSplice) {
  // A forked child has the connections of its parent, but no thread that could use them. Its calls
  // fail at once, or they would wait for ever.
  static std::atomic<bool> isForked{false};
  static const int watching = pthread_atfork(nullptr, nullptr, [] {
    server_ = nullptr;
    isForked = true;
  });
  if (isForked || watching != 0) return -ENOTCONN;
  if (const int err = HostAddresses::Learn()) return -err;
  const uint16_t askedFor = port;
  std::promise<RpcServer*> making;
  const std::shared_future<RpcServer*> made = making.get_future();
  const int sock = Listen(&port);
  if (sock < 0) return sock;
  RpcEvents events;
  RpcServer* server = nullptr;
  const auto make = [&] {
    RpcBindingInstance::Get();  // the RPC thread must find it made
    // This starts the threads before it makes the server. If a thread can't be started, no server
    // may exist: other threads would see it at once, so it couldn't be destroyed.
    for (const auto run : {&RpcServer::AcceptRequests, &RpcServer::Run}) {
      if (const int err = StartThread(run, made)) return err;
    }
    server = new RpcServer(sock, port, clusterName, !disableVmSplice && !SpliceDisabled(), events);
    return 0;
  };
  const int err = events.err ? events.err : CodeOf(make);
  if (!err) {
    // If there is no memory for this, the process's calls to itself go over the network.
    CodeOf([port] { return RpcBindingInstance::Get().SetLocal(port), 0; });
    CodeOf([askedFor] { return HostAddresses::Get().Trace(askedFor), 0; });
  }
  making.set_value(server);
  if (!err) return port;
  events.Close();
  close(sock);
  return -err;
}

RpcServer::RpcServer(int listenSock, uint16_t port, const std::string& clusterName, bool doVmSplice,
                     const RpcEvents& events)
    : maxAccepted_(HalfOfAllDescriptors()),
      listenSock_(listenSock),
      listenInode_(InodeOf(listenSock)),
      port_(port),
      clusterName_(clusterName),
      partOfSecureCluster_(Session::IsNeeded(clusterName)),
      hostId_(GenerateUid_64()),
      doVmSplice_(doVmSplice),
      epollFd_(events.epollFd),
      wakeupFd_(events.wakeupFd),
      wakeUp_([this] { Poke(); }) {
  if (const char* level = getenv("VORL_RPCTRACE")) RpcTrace::SetLevel(atoi(level));
  RpcProgram::Export(new RpcAdminServer, CpuQ_Rpc);
  RpcProgram::Export(new SecureServer, CpuQ_Rpc);
  GlobalDispatch::SetWakeUp(0, CpuQ_Rpc, &wakeUp_);
  server_ = this;
}

void RpcServer::AcceptRequests() {
  constexpr uint64_t PauseMillis = 100;
  LogWithoutWaiting();
  for (;;) {
    const int sock =
        KeepOffStandard(accept4(listenSock_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (sock >= 0) {
      AcceptNewConnection(sock);
    } else if (const int err = errno; err == EAGAIN) {
      // This thread waits in poll and not in accept4, for accept4 reserves a descriptor for the
      // next peer while it waits. If that had the number of a closed standard stream, the host
      // program could neither open nor dup2 anything there.
      pollfd peer = {.fd = listenSock_, .events = POLLIN, .revents = 0};
      poll(&peer, 1, -1);
    } else if (err != EINTR) {
      RPC_TRACE(-1, "Accept error %d\n", err);
      if (err == EBADF || err == ENOTSOCK) listenSock_ = -1;  // no longer ours to close
      if (err == EINVAL || listenSock_ < 0) ListenAgain();
      // Most likely the process has no descriptors left, and the peer that
      // couldn't be accepted is still there.
      Clock::Get().SleepFor(PauseMillis);
    }
  }
}

// Replaces the listening socket. If this fails, the next accept fails too and brings the thread
// here again.
void RpcServer::ListenAgain() {
  // If the host program has closed our socket, the number may belong to one of its own files by
  // now.
  if (listenSock_ >= 0 && InodeOf(listenSock_) == listenInode_) close(listenSock_);
  uint16_t port = port_;
  listenSock_ = std::max(Listen(&port), -1);
  listenInode_ = InodeOf(listenSock_);
}

void RpcServer::AcceptNewConnection(int sock) {
  struct Accepted {
    int sock;
    GlobalDispatchWA wa = {};
    std::binary_semaphore isTaken{0};
  } accepted{sock};
  ++accepted_;
  RPC_TRACE(2, "Accepted newsock %d\n", sock);
  StartKeepalive(sock);
  const int on = 1;
  setsockopt(sock, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  const auto add = [](void* arg, int) {
    auto* accepted = static_cast<Accepted*>(arg);
    Get()->TakeAccepted(accepted->sock);
    accepted->isTaken.release();
  };
  GlobalDispatch::ExecuteAt(CpuQ_Rpc, add, &accepted, 0, 0, &accepted.wa);
  // Waits until the RPC thread has taken the socket. So there is never more than one socket beyond
  // the limit, or in the way of the process's own calls.
  accepted.isTaken.acquire();
}

void RpcServer::TakeAccepted(int sock) {
  if (accepted_ > maxAccepted_) {
    if (strangers_.empty()) {
      RPC_TRACE(0, "Accept error %d\n", EMFILE);
      --accepted_;
      close(sock);
      return;
    }
    strangers_.Front()->Close(EMFILE);
  }
  AddSocket(sock, nullptr);
}

// Makes the system notice a peer that has vanished while calls wait for it.
void RpcServer::StartKeepalive(int sock) {
  const int timeout = RpcBinding::timeoutSeconds_;
  if (timeout <= 99) return;
  const int on = 1, idle = timeout / 2, count = 1;
  if (setsockopt(sock, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) != 0) TraceFailure("keepalive");
  if (setsockopt(sock, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle) != 0) {
    TraceFailure("keep IDLE");
  }
  if (setsockopt(sock, IPPROTO_TCP, TCP_KEEPCNT, &count, sizeof count) != 0) {
    TraceFailure("keep CNT");
  }
}

}  // namespace vorl::fs
