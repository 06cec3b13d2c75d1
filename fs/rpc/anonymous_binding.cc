#include <netinet/in.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "fs/rpc/binding_instance.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

// The bindings of peers that connected to this process.
namespace vorl::fs {
namespace {

// Whether the header tells where the peer listens.
bool NamesAServer(const RpcHeader& hdr, uint32_t peerIp) {
  // A loopback address doesn't tell, for all processes of this host share it.
  const bool isLoopback = peerIp >> 24 == IN_LOOPBACKNET;
  return !isLoopback && hdr.ipaddr_size() > 0 && hdr.has_port();
}

}  // namespace

RpcBinding::Connection* RpcBindingInstance::FindExistingOrCreateAnon(const RpcHeader& hdr,
                                                                     uint32_t peerIp) {
  if (!NamesAServer(hdr, peerIp)) return CreateAnon(peerIp);

  const std::vector<uint32_t> ips(hdr.ipaddr().begin(), hdr.ipaddr().end());
  RpcBinding::Options options;
  options.isAnon = true;
  options.flags = hdr.flags();
  options.peerId = hdr.myid();
  constexpr uint32_t Networks = RpcBinding::AdvertiseLocalIps | RpcBinding::AdvertiseExternalIps;
  if ((hdr.flags() & Networks) == RpcBinding::AdvertiseExternalIps) {
    options.listenPort = HostAddresses::Get().externalPort;
  }
  uint32_t ip = peerIp;
  if (std::find(ips.begin(), ips.end(), peerIp) == ips.end()) {
    options.natIp = peerIp;
    ip = ips[0];
  }
  // The port is copied, for `hdr` doesn't last: PlaceFor may close a connection, which lets others
  // send, and that overwrites the header.
  const uint16_t port = hdr.port();
  // If the binding is full of old connections, PlaceFor closes them, perhaps together with the
  // binding, and the second attempt finds a place.
  RpcBinding* binding = nullptr;
  for (int i = 0; i < 2; ++i) {
    binding = GetBindingTo(ips.size(), ips.data(), port, nullptr, options);
    if (Connection* conn = PlaceFor(binding, ip)) return conn;
  }
  RPC_TRACE(-1,
            "Dropping connection as there are too many connection in Binding"
            "It might be a case of duplicate Ips or slow connections\n");
  RPC_TRACE(-1, "Connection in questions are::\n");
  for (uint32_t one : binding->Ips()) {
    RPC_TRACE(-1, "%d.%d.%d.%d:%d\n", IP_ARGS(one), binding->port_);
  }
  // If the binding was made for this peer, it has no connection that could ever close it.
  if (binding->connectState() == RpcBinding::Disconnect) binding->CloseBinding(EADDRNOTAVAIL);
  return nullptr;
}

RpcBinding::Connection* RpcBindingInstance::Admit(const PeerTicket& ticket, const RpcHeader& hdr,
                                                  bool opensSession, uint32_t peerIp) {
  Connection* conn = nullptr;
  RpcBinding* const binding = opensSession ? nullptr : FindSession(hdr.sessionkey(), ticket.uid());
  const RpcBinding* const server =
      opensSession || binding ? nullptr : FindServer(ticket, hdr, peerIp);
  // A recorded connection gives the session no ticket, and takes none of the binding's places.
  const RpcBinding* const known = binding ? binding : server;
  if (known && known->session_.HasSeenConnection(hdr.connid(), peerIp)) return nullptr;
  if (opensSession || server) {
    conn = CreateAnon(peerIp);
    // The addresses in the header aren't taken. Only the one where the peer is seen counts, and
    // none may lead a look-up to the peer's session.
    if (NamesAServer(hdr, peerIp)) {
      conn->binding_->port_ = hdr.port();
      conn->binding_->flags_ = hdr.flags() & 0xff;
      conn->binding_->peerId_ = hdr.myid();
    }
    if (server) conn->binding_->session()->Join(server->session_, server->session_.isRenewer());
  } else if (binding) {
    conn = IdleConnection(binding, peerIp);
    std::lock_guard<std::mutex> hold(wkBindingMtx);
    if (!conn) conn = AddConnectionLocked(binding, peerIp);
  }
  if (conn) conn->binding_->session()->Admit(ticket);
  return conn;
}

RpcBinding* RpcBindingInstance::FindSession(const Key& key, std::optional<uint32_t> uid,
                                            const RpcBinding* server) {
  const auto isServer = [server](const Connection& conn) {
    const uint32_t port = conn.incoming()->peerPort();  // 0 if the peer tells none
    return server->HasIp(conn.ip_) && (port == 0 || port == server->port_);
  };
  for (Connection* conn = nullptr; (conn = RpcServer::Get()->NextConnection(conn));) {
    const Session& session = *conn->binding_->session();
    const PeerTicket* peer = conn->binding_->isNamed() ? nullptr : session.peer();
    if (peer && peer->uid() == uid.value_or(peer->uid()) && session.Knows(key) &&
        (!server || isServer(*conn))) {
      return conn->binding_;
    }
  }
  return nullptr;
}

const RpcBinding* RpcBindingInstance::FindServer(const PeerTicket& ticket, const RpcHeader& hdr,
                                                 uint32_t ip) {
  if (!ticket.allowImpersonation() || ticket.impersonationScoped()) return nullptr;
  for (Connection* conn = nullptr; (conn = RpcServer::Get()->NextConnection(conn));) {
    const RpcBinding& binding = *conn->binding_;
    const Session& session = binding.session_;
    if (binding.port_ == hdr.port() && binding.HasIp(ip) && session.Knows(hdr.sessionkey()) &&
        session.MayBeOf(ticket.uid()) &&
        ClusterOf(binding).name == RpcServer::Get()->clusterName()) {
      return &binding;
    }
  }
  return nullptr;
}

RpcBinding::Connection* RpcBindingInstance::CreateAnon(uint32_t peerIp) {
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  RpcBinding* binding = AllocRpcBindingLocked();
  binding->anon_ = true;
  binding->secure_ = RpcServer::IsPartOfSecureCluster();
  binding->peerLocal_ = HostAddresses::Get().IsLocalIP(peerIp);
  return AddConnectionLocked(binding, peerIp);
}

RpcBinding::Connection* RpcBindingInstance::IdleConnection(RpcBinding* binding, uint32_t ip) {
  for (int i = 0; i < binding->numIps_; ++i) {
    Connection* conn = binding->peer_[i].get();
    if (conn->ip_ == ip && conn->connectState() == RpcBinding::Disconnect) return conn;
  }
  return nullptr;
}

RpcBinding::Connection* RpcBindingInstance::PlaceFor(RpcBinding* binding, uint32_t ip) {
  if (Connection* idle = IdleConnection(binding, ip)) return idle;
  std::vector<Connection*> inUse;
  for (int i = 0; i < binding->numIps_; ++i) {
    Connection* conn = binding->peer_[i].get();
    if (conn->ip_ == ip && conn->incoming()) inUse.push_back(conn);
  }
  // A peer connects once to each address of this host. If it has that many connections already,
  // they must be left from before it restarted.
  const HostAddresses& host = HostAddresses::Get();
  if (inUse.size() >= std::max<size_t>(1, host.local.size() + host.external.size())) {
    for (Connection* conn : inUse) {
      RPC_TRACE(-1, "Closing connection %d from %d.%d.%d.%d:%d\n", conn->incoming()->sock(),
                IP_ARGS(conn->ip_), binding->port_);
      conn->CloseConnection(ECONNRESET);
    }
    return nullptr;
  }
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  return AddConnectionLocked(binding, ip);
}

}  // namespace vorl::fs
