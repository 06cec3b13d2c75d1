#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

#include "fs/rpc/call_table.h"
#include "fs/rpc/connection.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpcheader.pb.h"

namespace vorl::fs {

// All bindings of the process and the calls on them. Never destroyed: the RPC
// thread outlives main().
class RpcBindingInstance {
 public:
  using Connection = RpcBinding::Connection;

  static RpcBindingInstance& Get();

  // Any thread.
  RpcBinding* GetBindingTo(int count, const uint32_t* ip, uint16_t port, const char* clusterName,
                           const RpcBinding::Options& options);

  // The cluster that a binding belongs to: this process's own if the binding was made without a
  // cluster's name. Any thread.
  RpcBinding::Cluster ClusterOf(const RpcBinding& binding);

  // Calls to this host at `port` stay in the process from now on.
  void SetLocal(uint16_t port);

  // The public members below are for the RPC thread only.
  CallTable calls;
  CallTimer timer;
  // The bindings that are to log in as another user.
  List<RpcBinding, OldLogins> oldLogins;

  // Finds or makes the connection for a socket that a peer has opened to this process. It is on an
  // anonymous binding that all connections of the peer share. Null if that binding is full.
  Connection* FindExistingOrCreateAnon(const RpcHeader& hdr, uint32_t peerIp);

  // The same on a secure cluster, where the peer has shown `ticket`. If the peer opens a session,
  // or FindServer finds it, its connection gets a new binding. Otherwise the connection joins the
  // binding of the peer's earlier ones, which is found by the session key in the header. Null if
  // there is no such binding, or if it is full.
  Connection* Admit(const PeerTicket& ticket, const RpcHeader& hdr, bool opensSession,
                    uint32_t peerIp);

  // Finds the binding of a peer that has opened a session with this process, by the session key.
  // With `uid`, the peer's ticket has to name that user. With `server`, the peer has to come from
  // an address of that binding: servers tell a peer's session key to anybody who has an account and
  // names the peer's address as his own, so the key alone doesn't tell the peer. Null if there is
  // none.
  static RpcBinding* FindSession(const Key& key, std::optional<uint32_t> uid,
                                 const RpcBinding* server = nullptr);

  // Whether there is another binding to the same server, under another cluster's name, that tells
  // the server where this process listens. Only one may do so: the binding of this process's own
  // cluster, or else the one that has logged in first.
  bool IsSecondTo(const RpcBinding& binding);

  // The second binding to the same server, which shows the ticket of type RadaKey (see
  // RpcBinding::BorrowForRadaKey). The first call makes it; each call gives it the addresses that
  // `binding` has now.
  RpcBinding* TwinOf(RpcBinding* binding);

  // The RPC thread calls this in each turn. Calls RpcBinding::LogInAnew for the bindings in
  // `oldLogins`.
  void LogInAnew();

  // All connections: of named bindings first, then those of peers that can't be
  // found by their address.
  std::vector<Connection*> Connections();

  // SetUnusable takes a closed anonymous binding out of all look-ups. Callers may still have a
  // pointer to it, so it rests for some minutes. Then RecycleUnusables frees it for another peer.
  void SetUnusable(RpcBinding* binding);
  void RecycleUnusables();

 private:
  using Chain = List<Connection, InWellKnownTable>;
  static constexpr uint32_t BindingTabSize = 513;

  RpcBindingInstance() = default;

  Chain& ChainOf(uint32_t ip, uint16_t port) {
    return wellKnownConnections_[(ip + port) % BindingTabSize];
  }
  RpcBinding::Cluster ClusterOfLocked(const RpcBinding& binding);
  RpcBinding* LookupWKBindingLocked(const std::vector<uint32_t>& ips, uint16_t port,
                                    const std::string& cluster, const RpcBinding::Options& options,
                                    bool secure);
  RpcBinding* AllocRpcBindingLocked();
  void AddIpLocked(RpcBinding* binding, uint32_t ip);
  static Connection* AddConnectionLocked(RpcBinding* binding, uint32_t ip);

  // If this process and a server connect to each other at the same time, this process may be the
  // first to log in. Then the server's own connection shows the session key of that login. This
  // finds the binding to the server, or null. Other users of the server's host may know the key,
  // too (see FindSession), so the ticket has to allow its owner to act for everybody. And only the
  // first user counts: nobody takes the place of a peer that has logged in with this key.
  const RpcBinding* FindServer(const PeerTicket& ticket, const RpcHeader& hdr, uint32_t ip);
  Connection* CreateAnon(uint32_t peerIp);
  static Connection* IdleConnection(RpcBinding* binding, uint32_t ip);
  Connection* PlaceFor(RpcBinding* binding, uint32_t ip);

  static bool IsSame(const RpcBinding& binding, const RpcBinding::Options& options);
  static void VerifyBinding(RpcBinding& binding, const std::vector<uint32_t>& ips,
                            const std::string& clusterName, const RpcBinding::Options& options);

  // Hold this for look-ups and changes only: the RPC thread needs it too, and must not wait long.
  std::mutex wkBindingMtx;
  Chain wellKnownConnections_[BindingTabSize];  // guarded by wkBindingMtx, as is availList_
  List<RpcBinding, RestingBindings> availList_;

  List<RpcBinding, RestingBindings> unusable_;
  size_t numUnusable_ = 0;
};

}  // namespace vorl::fs
