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

  // Any thread. A binding that was made without a cluster belongs to this
  // process's own.
  RpcBinding::Cluster ClusterOf(const RpcBinding& binding);

  // Calls to this host at `port` stay in the process from now on.
  void SetLocal(uint16_t port);

  // The RPC thread only, from here on.
  CallTable calls;
  CallTimer timer;
  // The bindings that are to log in as another user.
  List<RpcBinding, OldLogins> oldLogins;

  // The connection for a socket that a peer has opened to this process, on an
  // anonymous binding that all connections of the peer share. Null if that is
  // full.
  Connection* FindExistingOrCreateAnon(const RpcHeader& hdr, uint32_t peerIp);

  // The same on a secure process, for a peer who has shown a ticket: on a binding
  // of his own, or on that of an earlier connection of his whose session key the
  // header has. Null if there is none.
  Connection* Admit(const PeerTicket& ticket, const RpcHeader& hdr, bool opensSession,
                    uint32_t peerIp);

  // The binding whose session a peer has opened, this user if one is given, and that
  // has this key. Null if there is none.
  static RpcBinding* FindSession(const Key& key, std::optional<uint32_t> uid = {});

  // Its twin of key type RadaKey, which learns what the binding has learnt.
  RpcBinding* TwinOf(RpcBinding* binding);

  // The RPC thread calls this in each turn. Calls RpcBinding::LogInAnew for the bindings in
  // `oldLogins`.
  void LogInAnew();

  // All connections: of named bindings first, then those of peers that can't be
  // found by their address.
  std::vector<Connection*> Connections();

  // A closed anonymous binding can't be found any more; others may still hold
  // it, so it rests before it is made anew.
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

  Connection* CreateAnon(uint32_t peerIp);
  static Connection* IdleConnection(RpcBinding* binding, uint32_t ip);
  Connection* PlaceFor(RpcBinding* binding, uint32_t ip);

  static bool IsSame(const RpcBinding& binding, const RpcBinding::Options& options);
  static void VerifyBinding(RpcBinding& binding, const std::vector<uint32_t>& ips,
                            const std::string& clusterName, const RpcBinding::Options& options);

  // Held for look-ups and changes only; the RPC thread takes it too.
  std::mutex wkBindingMtx;
  Chain wellKnownConnections_[BindingTabSize];  // guarded, as is availList_
  List<RpcBinding, RestingBindings> availList_;

  List<RpcBinding, RestingBindings> unusable_;
  size_t numUnusable_ = 0;
};

}  // namespace vorl::fs
