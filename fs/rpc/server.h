#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "fs/common/host/call_frame.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/incoming.h"
#include "fs/rpc/peer_accounts.h"
#include "fs/rpc/rpcheader.pb.h"

namespace vorl::fs {

// The descriptors of the RPC thread: it waits at the first, and other threads wake it with the
// second.
struct RpcEvents {
  RpcEvents();
  void Close();

  int epollFd = -1;
  int wakeupFd = -1;
  int err = 0;  // why they couldn't be opened; then both are closed
};

// The RPC thread with its sockets, and the port on which this process listens.
// One for the process, never destroyed.
//
// Unless a comment says otherwise, members are the RPC thread's.
class RpcServer {
 public:
  static RpcServer* Get() { return server_.load(std::memory_order_acquire); }

  // Whether this process's own cluster is secure. Then peers need a ticket.
  static bool IsPartOfSecureCluster() { return Get() && Get()->partOfSecureCluster_; }

  // Starts the server and its threads. Answers the port that it listens on, or a negative errno
  // value: then nothing is left of the attempt.
  static int Start(uint16_t port, const std::string& clusterName, bool disableVmSplice);

  // Starts no threads: Start does that. A test that makes a server itself calls Turn in place of
  // the RPC thread.
  RpcServer(int listenSock, uint16_t port, const std::string& clusterName, bool doVmSplice,
            const RpcEvents& events = RpcEvents());

  // One turn of the RPC thread: does the work in its queue and handles what has happened on the
  // sockets. Waits for events if it may and there is no more work.
  void Turn(bool mayWait);

  // Any thread: makes the RPC thread look at its queue.
  void Poke();

  uint16_t port() const { return port_; }
  const std::string& clusterName() const { return clusterName_; }
  uint64_t hostId() const { return hostId_; }
  // Of two processes that share a session key, the one with the larger number renews it.
  uint64_t exchangeId() const { return hostId_ & ~uint64_t{0} >> 8; }
  bool doVmSplice() const { return doVmSplice_; }

  // Watches a socket until it is closed. If `conn` is null, the socket is a stranger's (see
  // incoming.h). Null, with errno, if there is no memory or the system has no watch left: then the
  // socket is closed already.
  Incoming* AddSocket(int sock, RpcBinding::Connection* conn);
  void CloseSocket(Incoming* incoming);
  // Goes through the connections that have a socket: answers the one after `conn`, the first for
  // null, and null at the end.
  RpcBinding::Connection* NextConnection(const RpcBinding::Connection* conn);
  // Reads from the socket when it has its turn, at the end of this round of events or of a later
  // one.
  void FinishLater(Incoming* incoming);
  // A server has answered a challenge, and a step in this thread's queue will start the session.
  // The server's own connections may show the session key already, so that step comes before this
  // thread next reads from peers that have connected to this process.
  void LetSessionStart() { ++startingSessions_; }
  void SessionStarts() { --startingSessions_; }
  // Closes the socket if no more of its ticket or message comes for the time-out of a call.
  void WaitForBytes(Incoming* incoming) { waiting_.PushBack(incoming); }

  // Any thread.
  PeerAccounts& accounts() { return accounts_; }
  // Closes the sockets whose accounts have been evicted. Each turn does it too.
  void CloseEvicted();

  // Writes what a connection has to send once the calls that are waiting for
  // the RPC thread right now have been framed too: one write for all.
  void FlushLater(RpcBinding::Connection* conn);

  // An empty header, to fill in or to parse into. The next call of this method clears it. Call this
  // only within Try.
  RpcHeader* EmptyHeader() {
    header_->Clear();
    return &*header_;
  }
  // Runs a step of the RPC thread that allocates memory, for nothing else there catches exceptions.
  // If the step fails, the caller ends the call or closes the connection that it was for. Answers
  // as CodeOf does.
  template <class Step>
  int Try(Step step) {
    const int err = CodeOf(step);
    // A message that has met bad_alloc may be half made, and can't even be cleared.
    if (err) header_.emplace();
    return err;
  }

  static void StartKeepalive(int sock);

  // How many sockets of peers may be open. Half of the descriptors that the process may have, for
  // the host program needs some too, but 10,000 at most; tests change it. A peer that connects
  // beyond this takes the place of the oldest socket that has joined no binding. If all have joined
  // one, the new peer is turned away.
  std::atomic<int> maxAccepted_;
  int accepted() const { return accepted_; }

 private:
  static constexpr int MaxEvents = 64;

  void Run();             // the RPC thread
  void AcceptRequests();  // the accept thread
  void AcceptNewConnection(int sock);
  void ListenAgain();
  void TakeAccepted(int sock);

  void Flush();
  int WaitMillis();
  void HandleEvent(Incoming* incoming, uint32_t events);
  void FinishSockets(bool isBusy);
  void CloseStalled();

  static std::atomic<RpcServer*> server_;

  int listenSock_;     // the accept thread's; -1 while it has none
  ino_t listenInode_;  // tells that socket from another file that has got its number
  const uint16_t port_;
  const std::string clusterName_;
  const bool partOfSecureCluster_;
  const uint64_t hostId_;
  const bool doVmSplice_;
  const int epollFd_;
  const int wakeupFd_;
  std::atomic<int> accepted_{0};        // sockets of peers, open now
  std::atomic<bool> poked_{false};      // a wake-up is under way
  const std::function<void()> wakeUp_;  // called when the RPC thread's queue gets work

  List<Incoming, OpenSockets> sockets_;
  List<Incoming, StrangerSockets> strangers_;  // that have joined no binding, oldest first
  List<Incoming, UnfinishedSockets> unfinished_;
  // Sockets of peers that have connected to this process. Each round of events reads from a few of
  // them only: a stranger with many sockets must not hold up the replies that this process awaits.
  List<Incoming, UnfinishedSockets> unfinishedPeers_;
  List<Incoming, WaitingSockets> waiting_;  // the longest wait first
  List<Incoming, OpenSockets> closed_;      // events of this round may still name them
  List<RpcBinding::Connection, ToBeFlushed> toFlush_;
  GlobalDispatchWA flushWA_;
  bool flushQueued_ = false;
  int startingSessions_ = 0;
  std::optional<RpcHeader> header_{std::in_place};
  PeerAccounts accounts_;
};

}  // namespace vorl::fs
