#include "fs/rpc/binding_instance.h"

#include <algorithm>
#include <cassert>
#include <new>

#include "fs/common/clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"

namespace vorl::fs {
namespace {

constexpr uint64_t RestMillis = 900'000;
// A stranger that connects again and again must not fill the memory.
constexpr size_t MaxResting = 50'000;

std::vector<uint32_t> Distinct(int count, const uint32_t* ip) {
  std::vector<uint32_t> ips;
  for (int i = 0; i < count && ips.size() < RpcBinding::MaxIps; ++i) {
    if (std::find(ips.begin(), ips.end(), ip[i]) == ips.end()) ips.push_back(ip[i]);
  }
  return ips;
}

}  // namespace

RpcBinding* RpcBinding::GetBindingTo(int count, const uint32_t* ip, uint16_t port,
                                     const char* clusterName, const Options& options) {
  return RpcBindingInstance::Get().GetBindingTo(count, ip, port, clusterName, options);
}

RpcBindingInstance& RpcBindingInstance::Get() {
  static auto* instance = new RpcBindingInstance;
  return *instance;
}

RpcBinding* RpcBindingInstance::GetBindingTo(int count, const uint32_t* ip, uint16_t port,
                                             const char* clusterName,
                                             const RpcBinding::Options& options) {
  const std::vector<uint32_t> ips = Distinct(count, ip);
  const std::string cluster = clusterName ? clusterName : "";
  // A binding that is made before the clusters file has been looked for stays plain for good.
  assert(cluster.empty() || WasClusterConfSought());
  const bool secure =
      RpcServer::IsPartOfSecureCluster() || (!cluster.empty() && Session::IsNeeded(cluster));
  // Writes log lines once the lock below is free, for the RPC thread needs it.
  const LogAfterwards afterwards;
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  RpcBinding* binding = LookupWKBindingLocked(ips, port, cluster, options, secure);
  if (!binding) {
    binding = AllocRpcBindingLocked();
    binding->port_ = port;
    binding->listenPort_ = options.listenPort;
    binding->natIp_ = options.natIp;
    binding->anon_ = options.isAnon;
    binding->secure_ = secure;
    binding->peerId_ = options.peerId;
    binding->peerLocal_ = !ips.empty() && HostAddresses::Get().IsLocalIP(ips[0]);
  }
  binding->flags_ |= options.flags & 0xff;
  if (binding->cluster_.name.empty()) binding->cluster_ = {cluster, options.keyType};
  // If the binding has as many addresses as the list, the list is taken to have no new ones.
  if (binding->numIps_ < ips.size()) {
    for (uint32_t one : ips) {
      if (!LookupWKBindingLocked({one}, port, cluster, options, secure)) AddIpLocked(binding, one);
    }
  }
  return binding;
}

RpcBinding::Cluster RpcBindingInstance::ClusterOf(const RpcBinding& binding) {
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  return ClusterOfLocked(binding);
}

RpcBinding::Cluster RpcBindingInstance::ClusterOfLocked(const RpcBinding& binding) {
  RpcBinding::Cluster cluster = binding.cluster_;
  if (cluster.name.empty()) cluster.name = RpcServer::Get()->clusterName();
  return cluster;
}

bool RpcBindingInstance::IsSecondTo(const RpcBinding& binding) {
  const RpcBinding::Options options = {.flags = binding.flags_,
                                       .peerId = binding.peerId_,
                                       .listenPort = binding.listenPort_,
                                       .natIp = binding.natIp_};
  const auto isFirst = [](const RpcBinding& other) {
    const std::string& cluster = other.cluster_.name;  // ClusterOf would need memory for a copy
    const RpcBinding::ConnectState state = other.connectState_;
    const bool logsIn = state == RpcBinding::Authenticating || state == RpcBinding::Connected;
    return cluster.empty() || cluster == RpcServer::Get()->clusterName() ||
           (logsIn && !other.isApart_);
  };
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  for (int i = 0; i < binding.numIps_; ++i) {
    const uint32_t ip = binding.peer_[i]->ip_;
    Chain& chain = ChainOf(ip, binding.port_);
    for (Connection* conn = chain.Front(); conn; conn = chain.Next(conn)) {
      const RpcBinding& other = *conn->binding_;
      if (conn->ip_ == ip && other.port_ == binding.port_ && &other != &binding && other.secure_ &&
          IsSame(other, options) && isFirst(other)) {
        return true;
      }
    }
  }
  return false;
}

RpcBinding* RpcBindingInstance::TwinOf(RpcBinding* binding) {
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  RpcBinding*& twin = binding->twin_;
  if (!twin) {
    twin = AllocRpcBindingLocked();
    twin->port_ = binding->port_;
    twin->natIp_ = binding->natIp_;
    twin->secure_ = true;
    twin->peerId_ = binding->peerId_;
    twin->peerLocal_ = binding->peerLocal_;
  }
  twin->flags_ = binding->flags_.load();
  twin->cluster_ = {binding->cluster_.name, RadaKey};
  for (int i = twin->numIps_; i < binding->numIps_; ++i) {
    AddConnectionLocked(twin, binding->peer_[i]->ip_);
  }
  return twin;
}

void RpcBindingInstance::SetLocal(uint16_t port) {
  const HostAddresses& host = HostAddresses::Get();
  std::vector<uint32_t> ips = host.loopback;
  ips.insert(ips.end(), host.local.begin(), host.local.end());
  RpcBinding* binding = GetBindingTo(ips.size(), ips.data(), port, nullptr, {});
  binding->doNotTimeout_ = true;
  binding->connectState_ = RpcBinding::Local;
}

RpcBinding* RpcBindingInstance::LookupWKBindingLocked(const std::vector<uint32_t>& ips,
                                                      uint16_t port, const std::string& cluster,
                                                      const RpcBinding::Options& options,
                                                      bool secure) {
  for (uint32_t ip : ips) {
    Chain& chain = ChainOf(ip, port);
    for (Connection* conn = chain.Front(); conn; conn = chain.Next(conn)) {
      RpcBinding* binding = conn->binding_;
      // What is meant for a secure cluster never goes out in clear.
      if (conn->ip_ != ip || binding->port_ != port || binding->secure_ < secure ||
          !IsSame(*binding, options)) {
        continue;
      }
      VerifyBinding(*binding, ips, cluster, options);
      // A secure binding acts as this process's user in the binding's own cluster. Another
      // cluster's location service may give any address for its servers, so calls to that cluster
      // mustn't go out here.
      if (cluster.empty() || !binding->secure_ || ClusterOfLocked(*binding).name == cluster) {
        return binding;
      }
    }
  }
  return nullptr;
}

// Whether the binding fits the options, once address and port do. Any peer may connect to this
// process and claim to be a server, so a look-up of a server never finds an anonymous binding, nor
// the reverse.
bool RpcBindingInstance::IsSame(const RpcBinding& binding, const RpcBinding::Options& options) {
  const bool apart = options.flags & RpcBinding::TellPeersApart;
  if (binding.anon_ != options.isAnon ||
      RpcBinding::ListenPort(binding.listenPort_) != RpcBinding::ListenPort(options.listenPort) ||
      binding.natIp_ != options.natIp ||
      static_cast<bool>(binding.flags_ & RpcBinding::TellPeersApart) != apart) {
    return false;
  }
  const bool unknownId = !options.isAnon && (!binding.peerId_ || !options.peerId);
  return !apart || binding.peerId_ == options.peerId || unknownId;
}

void RpcBindingInstance::AddIpLocked(RpcBinding* binding, uint32_t ip) {
  if (Connection* conn = AddConnectionLocked(binding, ip))
    ChainOf(ip, binding->port_).PushBack(conn);
}

// Null if the binding is full.
RpcBindingInstance::Connection* RpcBindingInstance::AddConnectionLocked(RpcBinding* binding,
                                                                        uint32_t ip) {
  const int place = binding->numIps_;
  if (place == RpcBinding::MaxIps) return nullptr;
  binding->peer_[place] = std::make_unique<Connection>(binding, ip);
  binding->numIps_ = place + 1;
  return binding->peer_[place].get();
}

// Writes a log line for each further cluster name under which a server is known, though that is
// nothing unusual.
void RpcBindingInstance::VerifyBinding(RpcBinding& binding, const std::vector<uint32_t>& ips,
                                       const std::string& clusterName,
                                       const RpcBinding::Options& options) {
  if (clusterName.empty() || binding.cluster_.name.empty() ||
      clusterName == binding.cluster_.name || !binding.otherNames_.insert(clusterName).second) {
    return;
  }
  const std::vector<uint32_t> known = binding.Ips();
  const auto isNew = [&known](uint32_t ip) {
    return std::find(known.begin(), known.end(), ip) == known.end();
  };
  constexpr uint32_t Telling = RpcBinding::AdvertiseExternalIps | RpcBinding::TellPeersApart;
  if (binding.peerId_ != options.peerId) {
    RPC_TRACE(-1, "Old peerId %llu new peerId %llu\n",
              static_cast<unsigned long long>(binding.peerId_),
              static_cast<unsigned long long>(options.peerId));
  } else if ((binding.flags_ ^ options.flags) & Telling) {
    RPC_TRACE(-1, "%u %u \n", binding.flags_.load(), options.flags);
  } else if (const auto ip = std::find_if(ips.begin(), ips.end(), isNew); ip != ips.end()) {
    RPC_TRACE(-1, "This node now has an IP address %d.%d.%d.%d that was not reported earlier\n",
              IP_ARGS(*ip));
  }
  RPC_TRACE(-1,
            "This node was earlier reported as belonging to cluster %s, with the IP addresses:%s\n",
            binding.cluster_.name.c_str(), IpsAsText(known).c_str());
  RPC_TRACE(-1,
            "This node is now reported to belong to cluster %s and has the following IP "
            "addresses:%s\n",
            clusterName.c_str(), IpsAsText(ips).c_str());
}

std::vector<RpcBindingInstance::Connection*> RpcBindingInstance::Connections() {
  std::vector<Connection*> all;
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  for (Chain& chain : wellKnownConnections_) {
    for (Connection* conn = chain.Front(); conn; conn = chain.Next(conn)) all.push_back(conn);
  }
  RpcServer& server = *RpcServer::Get();
  for (Connection* conn = nullptr; (conn = server.NextConnection(conn));) {
    if (!conn->ListLink<InWellKnownTable>::linked()) all.push_back(conn);
  }
  return all;
}

RpcBinding* RpcBindingInstance::AllocRpcBindingLocked() {
  RpcBinding* binding = availList_.PopFront();
  if (!binding) return new RpcBinding;
  binding->~RpcBinding();
  return new (binding) RpcBinding;
}

void RpcBindingInstance::SetUnusable(RpcBinding* binding) {
  std::lock_guard<std::mutex> hold(wkBindingMtx);
  for (int i = 0; i < binding->numIps_; ++i) {
    binding->peer_[i]->ListLink<InWellKnownTable>::Unlink();
  }
  binding->restsSinceMillis_ = Clock::Get().SteadyMillis();
  unusable_.PushBack(binding);
  ++numUnusable_;
}

void RpcBindingInstance::RecycleUnusables() {
  if (unusable_.empty()) return;
  const uint64_t now = Clock::Get().SteadyMillis();
  while (RpcBinding* binding = unusable_.Front()) {
    if (binding->restsSinceMillis_ + RestMillis >= now && numUnusable_ <= MaxResting) return;
    std::lock_guard<std::mutex> hold(wkBindingMtx);
    availList_.PushBack(binding);
    --numUnusable_;
  }
}

}  // namespace vorl::fs
