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
// A binding lives as long as the process, unless it is anonymous: such a one may
// be another peer's 15 minutes after it was closed, or once 50,000 more have been.
class RpcBinding : public ListLink<OldLogins>, public ListLink<RestingBindings> {
 public:
  static constexpr int MaxIps = 16;
  static constexpr int MaxTimeout = 300;  // seconds, for any call

  // Of `flags_`; the low 8 bits travel in headers.
  enum Flag : uint32_t {
    AdvertiseLocalIps = 0x01,  // even if this host has external addresses
    AdvertiseExternalIps = 0x02,
    TellPeersApart = 0x08,  // by their host ids too
    Unsent = 0x20,
  };

  struct Options {
    ServerKeyType keyType = ServerKey;
    uint32_t flags = 0;
    uint64_t peerId = 0;      // the server's host id, if known
    uint16_t listenPort = 0;  // to tell the server; 0 for this process's own
    uint32_t natIp = 0;       // where a peer behind address translation is seen
    bool isAnon = false;      // for a peer that connected to this process
  };

  // The binding to the service at `port` of the machine with these addresses, in
  // host byte order; the first 16 count. An existing binding is found by any of them, and
  // learns the others. But with a cluster's name, no other cluster's secure binding is
  // found. Never null.
  static RpcBinding* GetBindingTo(int count, const uint32_t* ip, uint16_t port,
                                  const char* clusterName, const Options& options);
  static RpcBinding* GetBindingTo(int count, const uint32_t* ip, uint16_t port,
                                  const char* clusterName = nullptr) {
    return GetBindingTo(count, ip, port, clusterName, Options());
  }

  // The lowest address, and with the port in the low bits the name of the
  // binding in log lines.
  uint32_t LowestPeerIp();
  uint64_t GetPeer() { return uint64_t{LowestPeerIp()} << 32 | port_; }

  // The time-out of calls that start from now on: in seconds, and in
  // milliseconds for those that have to connect first (0: no other).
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
  std::atomic<bool> doNotTimeout_{false};  // for all calls on it

  // The key that this process and the server share; null unless both belong to
  // a secure cluster and are connected.
  std::shared_ptr<const Key> sessionKey() const { return session_.key(); }

  // The ticket that the peer has shown to this process; null if none.
  std::shared_ptr<const PeerTicket> peerTicket() const { return session_.sharedPeer(); }
  // The peer may act for others, even if his ticket doesn't say so.
  std::atomic<bool> allowImpersonation_{false};

  // For the owner's use.
  std::atomic<uint16_t> serverIdx{0};
  std::atomic<uint64_t> lastFailureTime{0};

  // Starts a call without waiting for it, from a thread that serves a work
  // queue: there the call's callback will run.
  void SendRequest(RpcWorkArea* wa);

  // Whoever makes a call does this first, as the RPC thread reads no files: if
  // the call will have to show a ticket, it shall be the newest.
  void LookForNewTicket();

  // Shows the ticket that the process has now to all servers that it is connected
  // or connecting to. If it is another user's, calls that start from now on wait until the
  // calls under way have ended, and go out over new connections, as the new user's.
  //
  // Ends, maybe much later, with `done` on the RPC thread if there is one: 0 or the last
  // failure. It doesn't wait for new connections.
  static void RefreshTicketOnAllBinding(CallbackFunc done = nullptr, void* arg = nullptr);

  // Refuses the tickets of these users that are older than the times (in ms since
  // the epoch), and closes the connections that were opened with them. With
  // `reinitBlacklist` earlier users are forgotten.
  static void BlacklistUsersAndCloseConnections(const uint32_t* uids,
                                                const uint64_t* blacklistTimes, int numUids,
                                                bool reinitBlacklist);
  static void RemoveFromBlacklist(const uint32_t* uids, int numUids);

  // From here on, for the RPC thread.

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

  bool HasIp(uint32_t ip) const;
  ConnectState connectState() const { return connectState_; }
  uint32_t epoch() const { return epoch_; }
  // For calls to a server, not back to a peer who has connected here.
  bool isNamed() const { return !anon_; }

  // An epoch tells replies from those to earlier incarnations of the binding, and
  // from those of strangers: nobody may guess it.
  static uint32_t DrawEpoch();

  Session* session() { return &session_; }

  // A binding to the same server that shows this host's RadaKey ticket: this one
  // if that makes no difference, else a twin that no look-up finds. The twin's
  // connections are closed when all who borrowed it have given it back.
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

  // Which ticket to show.
  struct Cluster {
    std::string name;  // empty until somebody tells it
    ServerKeyType keyType = ServerKey;
  };
  Cluster cluster_;                   // guarded by wkBindingMtx
  std::set<std::string> otherNames_;  // that have been given to its cluster, likewise

  // A place is filled, under wkBindingMtx, before numIps_ counts it. From then
  // on the connection is the RPC thread's.
  std::unique_ptr<Connection> peer_[MaxIps];

  uint64_t restsSinceMillis_ = 0;  // of an anonymous one that has been closed

  // Run once, when the binding has connected or failed to.
  std::vector<std::function<void()>> afterAttempt_;

  RpcBinding* twin_ = nullptr;
  bool isTwin_ = false;  // so servers mustn't take it for the other, which they know by address
  int borrowers_ = 0;    // of a twin

  Session session_;
  Connection* challenged_ = nullptr;  // on which the server is being asked for a session
  int refusal_ = 0;  // what he has answered; it counts if no other connection succeeds

  std::atomic<ConnectState> connectState_{Disconnect};  // others may look
  uint32_t epoch_ = 1;                                  // while it is closed
  uint32_t nextConnId_ = 0;
  uint32_t nextCallId_ = 0;
  uint8_t nextXmitPeer_ = 0;
  bool sendHostId_ = true;
  List<RpcWorkArea, InSendQueue> waiting_;  // for a connection that can take them
};

}  // namespace vorl::fs
