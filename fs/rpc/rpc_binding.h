#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "fs/common/dispatch.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/session.h"

namespace vorl::fs {

class RpcWorkArea;
struct InSendQueue;
struct OldLogins;
struct RestingBindings;

// The handle on one service: a port of a machine that has up to 16 addresses,
// with a connection to each. All callers of a service share one binding and may
// compare bindings by their address.
//
// A binding lives as long as the process. Only an anonymous one, made for a peer that connected to
// this process, is used again: it may become another peer's 15 minutes after it was closed, or once
// 50,000 more have been closed.
class RpcBinding : public ListLink<OldLogins>, public ListLink<RestingBindings> {
 public:
  static constexpr int MaxIps = 16;
  static constexpr int MaxTimeout = 300;  // seconds, for any call

  // The bits of `flags_`. Its low 8 bits are sent in headers.
  enum Flag : uint32_t {
    AdvertiseLocalIps = 0x01,  // even if this host has external addresses
    AdvertiseExternalIps = 0x02,
    // Peers with the same address and port are told apart by their host ids.
    TellPeersApart = 0x08,
    Unsent = 0x20,
  };

  struct Options {
    ServerKeyType keyType = ServerKey;
    uint32_t flags = 0;
    uint64_t peerId = 0;      // the server's host id, if known
    uint16_t listenPort = 0;  // the port to tell the server; 0 for the one this process listens on
    uint32_t natIp = 0;       // the address at which a peer behind address translation is seen
    bool isAnon = false;      // for a peer that connected to this process
  };

  // The binding to the service at `port` of the machine with these addresses, in host byte order;
  // the first 16 count. If there is a binding to any of them, this is it, and it learns the other
  // addresses. But if `clusterName` is given, the secure binding of another cluster is never
  // answered. Never null.
  static RpcBinding* GetBindingTo(int count, const uint32_t* ip, uint16_t port,
                                  const char* clusterName, const Options& options);
  static RpcBinding* GetBindingTo(int count, const uint32_t* ip, uint16_t port,
                                  const char* clusterName = nullptr) {
    return GetBindingTo(count, ip, port, clusterName, Options());
  }

  // LowestPeerIp() is the lowest address of the server. GetPeer() combines it with the port, in the
  // low bits; this is how log lines name the binding.
  uint32_t LowestPeerIp();
  uint64_t GetPeer() { return uint64_t{LowestPeerIp()} << 32 | port_; }
  bool HasIp(uint32_t ip) const;

  // The time-out of calls that start from now on, in seconds. For calls that have to connect first,
  // connectTimeoutMillis_ counts instead, unless it is 0.
  static std::atomic<int> timeoutSeconds_;
  static std::atomic<int> connectTimeoutMillis_;
  static uint64_t TimeoutMillis();

  // Fixed once the binding is made.
  uint16_t port_ = 0;
  bool peerLocal_ = false;  // the server runs on this host

  bool secure_ = false;  // calls show a ticket and are encrypted

  std::atomic<uint8_t> numIps_{0};
  std::atomic<uint32_t> flags_{0};
  std::atomic<uint32_t> lowestIp_{0};      // cached
  std::atomic<bool> doNotTimeout_{false};  // no call on this binding times out

  // The key that this process and the server share; null unless both belong to
  // a secure cluster and are connected.
  std::shared_ptr<const Key> sessionKey() const { return session_.key(); }

  // The ticket that the peer has shown to this process; null if none.
  std::shared_ptr<const PeerTicket> peerTicket() const { return session_.sharedPeer(); }
  // The peer may act for other users, even if its ticket doesn't say so.
  std::atomic<bool> allowImpersonation_{false};

  // The row in which a location cache keeps this server. It is only a hint, for a process may have
  // several such caches.
  std::atomic<uint16_t> serverIdx{0};
  std::atomic<uint64_t> lastFailureTime{0};

  // Starts a call and doesn't wait for it. Call this on a thread that serves a work queue: the
  // call's callback runs on that queue.
  void SendRequest(RpcWorkArea* wa);

  // Call this before each call, not on the RPC thread. If the call will have to connect and show a
  // ticket, this reads the newest ticket from its file, for the RPC thread reads no files.
  void LookForNewTicket();

  // Shows the ticket that the process has now to all servers that it is connected
  // or connecting to. If it is another user's, calls that start from now on wait until the
  // calls under way have ended, and go out over new connections, as the new user's.
  //
  // `done`, if given, is called on the RPC thread once all these servers have answered, maybe much
  // later. It gets 0 or the last failure. The refresh doesn't wait for new connections.
  static void RefreshTicketOnAllBinding(CallbackFunc done = nullptr, void* arg = nullptr);

  // Refuses the tickets of these users that are older than the times (in ms since the epoch), and
  // closes the connections that were opened with them. With `reinitBlacklist` the users of earlier
  // calls are forgotten.
  static void BlacklistUsersAndCloseConnections(const uint32_t* uids,
                                                const uint64_t* blacklistTimes, int numUids,
                                                bool reinitBlacklist);
  static void RemoveFromBlacklist(const uint32_t* uids, int numUids);

  // The members below are for the RPC thread only.

  enum ConnectState : uint8_t {
    Disconnect,
    Connecting,
    Connected,
    Failed,
    Unusable,
    BlackList,  // of connections only: the address is not tried again
    Authenticating,
    Local,
    Program,
  };
  class Connection;

  RpcBinding() = default;
  ~RpcBinding();

  ConnectState connectState() const { return connectState_; }
  uint32_t epoch() const { return epoch_; }
  // Whether calls on this binding go to a server that this process has chosen, and not back to a
  // peer that has connected to this process.
  bool isNamed() const { return !anon_; }

  // Draws a new epoch. Each reply repeats the epoch of its request. This tells it from replies to
  // requests before the last login, and from what a stranger sends: so nobody may be able to guess
  // the epoch.
  static uint32_t DrawEpoch();

  Session* session() { return &session_; }

  // A binding to the same server that shows this host's RadaKey ticket: this one if it shows that
  // ticket anyway or needs none, else a twin that no look-up finds. Call GiveBack() on the answer
  // when you are done. Once all borrowers have, the twin's connections are closed.
  RpcBinding* BorrowForRadaKey();
  void GiveBack();

  void NewCall(RpcWorkArea* wa);
  void CloseAllConnections(int err);

  // For a binding with an old login: if none of its calls is under way, closes its
  // connections. Calls that wait then go out over new ones, with the process's new ticket.
  void LogInAnew();

 private:
  friend class RpcBindingInstance;
  struct Challenge;

  std::vector<uint32_t> Ips() const;
  void Remember(RpcWorkArea* wa);
  TicketAndKey NewestTicket();
  int TakeNewestTicket();
  void RefreshTicket(const std::function<void(int err)>& done);
  int ShowNewTicket(const std::function<void(int err)>& done);
  // Whether the process has become another user since the binding has connected. Then no
  // more calls start on its connections.
  bool hasOldLogin() const { return ListLink<OldLogins>::linked(); }
  void EndLogin();
  void LocalRequest(RpcWorkArea* wa);
  bool ShouldRedial();
  void ConnectToPeer();
  bool MustAuthenticate() const { return secure_ && !anon_ && connectState_ != Connected; }
  void BeginEpoch();
  static void CloseBlacklistedConnections();
  void Authenticate(Connection* conn);
  void Authenticated(Challenge* challenge, int err);
  void SetConnected();
  void EndAttempt();
  void SendWaiting();
  Connection* PickIdle();
  void ConnectionClosed(int err);
  void CloseBinding(int err);
  bool SendHostId();

  // The port that `listenPort` of the options stands for.
  static uint16_t ListenPort(uint16_t listenPort);

  // Fixed once the binding is made.
  bool anon_ = false;
  uint16_t listenPort_ = 0;
  uint32_t natIp_ = 0;
  uint64_t peerId_ = 0;

  // The cluster's name and the type of key tell which ticket to show.
  struct Cluster {
    std::string name;  // empty until a caller gives it
    ServerKeyType keyType = ServerKey;
  };
  Cluster cluster_;                   // guarded by wkBindingMtx
  std::set<std::string> otherNames_;  // other names that callers gave its cluster; guarded likewise

  // A place in peer_ is filled, under wkBindingMtx, before numIps_ counts it. From then on the
  // connection is the RPC thread's.
  std::unique_ptr<Connection> peer_[MaxIps];

  uint64_t restsSinceMillis_ = 0;  // when an anonymous binding was closed

  // Run once, when the binding has connected or failed to.
  std::vector<std::function<void()>> afterAttempt_;

  RpcBinding* twin_ = nullptr;
  // Servers know a process by the port and the addresses that it tells them, and have one session
  // with it. A second binding to the same server needs a session of its own, so it tells neither.
  // Then the server can't find the session for a further connection, so there is only one.
  std::atomic<bool> isApart_{false};
  int borrowers_ = 0;  // how many borrowers a twin has

  Session session_;
  // The connection on which the server is being asked for a session.
  Connection* challenged_ = nullptr;
  int refusal_ = 0;  // the server's error, if it refused; it counts if no other connection succeeds

  std::atomic<ConnectState> connectState_{Disconnect};  // other threads may read it
  uint32_t epoch_ = 1;                                  // 1 while the binding is closed
  uint32_t nextConnId_ = 0;
  uint32_t nextCallId_ = 0;
  uint8_t nextXmitPeer_ = 0;
  bool sendHostId_ = true;
  List<RpcWorkArea, InSendQueue> waiting_;  // calls that wait for a connection that can take them
};

}  // namespace vorl::fs
