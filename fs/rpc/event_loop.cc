#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/stats.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {
namespace {

constexpr uint32_t HangUp = EPOLLERR | EPOLLHUP | EPOLLRDHUP;

}  // namespace

void RpcServer::Run() {
  GlobalDispatch::SetMyCpuQid(CpuQ_Rpc, 0);
  LogWithoutWaiting();
  RpcBindingInstance::Get().timer.Start();
  for (;;) Turn(true);
}

void RpcServer::Turn(bool mayWait) {
  const bool moreWork = GlobalDispatch::Dispatch(true);
  CloseEvicted();
  RpcBindingInstance::Get().RecycleUnusables();
  RpcBindingInstance::Get().LogInAnew();
  while (Incoming* incoming = closed_.PopFront()) delete incoming;

  epoll_event events[MaxEvents];
  const int count =
      epoll_wait(epollFd_, events, MaxEvents, mayWait && !moreWork ? WaitMillis() : 0);
  // Nobody needs to wake this thread until it looks at its queue again.
  GlobalDispatch::MarkInDispatch();
  if (count < 0 && errno != EINTR) {
    RPC_TRACE(-1, "*** epoll failed %d, error %d %s\n", count, errno, STRERROR(errno));
  }
  for (int i = 0; i < count; ++i) {
    if (auto* incoming = static_cast<Incoming*>(events[i].data.ptr)) {
      HandleEvent(incoming, events[i].events);
    } else {
      // This comes before the thread looks at its queue. Otherwise a wake-up could get lost.
      poked_ = false;
    }
  }
  FinishSockets(moreWork);
  CloseStalled();
}

int RpcServer::WaitMillis() {
  if (!unfinished_.empty() || !unfinishedPeers_.empty()) return 0;
  constexpr int Slack = 10;
  timeval sleep;
  if (!GlobalDispatch::TimeTillFirstEvent(&sleep)) return -1;
  return sleep.tv_sec * 1000 + sleep.tv_usec / 1000 + Slack;
}

void RpcServer::Poke() {
  if (poked_.exchange(true)) return;
  ++serverStats->rpc.pokes;
  // Each write makes an event of its own, so the counter never has to be read.
  eventfd_write(wakeupFd_, 1);
}

Incoming* RpcServer::AddSocket(int sock, RpcBinding::Connection* conn) {
  std::unique_ptr<Incoming> incoming;
  const int err = CodeOf([&] {
    incoming = std::make_unique<Incoming>(this, sock, conn);
    // With EPOLLET the socket is reported writable when it connects, and later only after a write
    // has found it full.
    epoll_event event = {};
    event.events = EPOLLET | EPOLLIN | EPOLLOUT | EPOLLRDHUP;
    event.data.ptr = incoming.get();
    return epoll_ctl(epollFd_, EPOLL_CTL_ADD, sock, &event) == 0 ? 0 : errno;
  });
  if (err) {
    RPC_TRACE(-1, "%s: %s\n", "epoll-ctl-add pollout for connect", STRERROR(err));
    if (!conn) --accepted_;  // before the peer sees its connection close
    close(sock);
    if (incoming) incoming->MarkClosed();
    incoming = nullptr;
    errno = err;
    return nullptr;
  }
  sockets_.PushBack(incoming.get());
  if (!conn) strangers_.PushBack(incoming.get());
  return incoming.release();
}

void RpcServer::CloseSocket(Incoming* incoming) {
  // A forked child may hold the socket open. Even then the peer has to be told that the connection
  // has ended, and the events must stop.
  shutdown(incoming->sock(), SHUT_RDWR);
  epoll_ctl(epollFd_, EPOLL_CTL_DEL, incoming->sock(), nullptr);
  close(incoming->sock());
  if (incoming->accepted()) --accepted_;
  incoming->MarkClosed();
  closed_.PushBack(incoming);
}

RpcBinding::Connection* RpcServer::NextConnection(const RpcBinding::Connection* conn) {
  Incoming* incoming = conn ? sockets_.Next(conn->incoming()) : sockets_.Front();
  while (incoming && !incoming->conn()) incoming = sockets_.Next(incoming);
  return incoming ? incoming->conn() : nullptr;
}

void RpcServer::FlushLater(RpcBinding::Connection* conn) {
  toFlush_.PushBack(conn);
  if (std::exchange(flushQueued_, true)) return;
  const auto flush = [](void* arg, int) { static_cast<RpcServer*>(arg)->Flush(); };
  GlobalDispatch::Execute(flush, this, 0, 0, &flushWA_);
}

void RpcServer::Flush() {
  while (RpcBinding::Connection* conn = toFlush_.PopFront()) conn->NotifyReadyToWrite();
  flushQueued_ = false;
}

void RpcServer::HandleEvent(Incoming* incoming, uint32_t events) {
  if (incoming->closed()) return;
  RpcBinding::Connection* conn = incoming->conn();
  const bool hungUp = events & HangUp;
  if (hungUp) {
    RPC_TRACE(1, "Pollerr: sock %d, event %x\n", incoming->sock(), events);
    // A failed connect looks readable too.
    const bool readable =
        events & EPOLLIN && !(conn && conn->connectState() == RpcBinding::Connecting);
    return readable ? incoming->DataArrived(true) : incoming->Close(ECONNRESET);
  }
  if (conn && events & EPOLLOUT) conn->Writable();
  if (events & EPOLLIN && !incoming->closed()) incoming->DataArrived(false);
}

void RpcServer::FinishLater(Incoming* incoming) {
  if (incoming->isUnfinished()) return;  // the socket keeps its place in the list
  (incoming->accepted() ? unfinishedPeers_ : unfinished_).PushBack(incoming);
}

// `isBusy`: this thread's queue holds more work than it could do in this round. More requests would
// only make the queue longer, and this process's own calls wait there too.
void RpcServer::FinishSockets(bool isBusy) {
  while (startingSessions_ > 0) GlobalDispatch::Dispatch(true);
  const int peers = isBusy ? 1 : 8;
  List<Incoming, UnfinishedSockets> now;
  now.TakeFront(&unfinished_);
  for (int i = 0; i < peers && !unfinishedPeers_.empty(); ++i) {
    now.PushBack(unfinishedPeers_.Front());
  }
  while (Incoming* incoming = now.PopFront()) incoming->ReadOn();
}

void RpcServer::CloseEvicted() {
  while (Incoming* incoming = accounts_.TakeEvicted()) incoming->Close(ENOBUFS);
}

void RpcServer::CloseStalled() {
  while (Incoming* incoming = waiting_.Front()) {
    const uint64_t waited = RpcBindingInstance::Get().timer.era() - incoming->lastByteEra();
    if (waited <= CallTimer::Ticks(RpcBinding::TimeoutMillis())) return;
    waiting_.PopFront();
    // The socket stays open if the whole section has arrived by now, or if more of it waits to be
    // read.
    if (incoming->isInMidSection() && !incoming->isUnfinished()) incoming->Close(ETIMEDOUT);
  }
}

}  // namespace vorl::fs
