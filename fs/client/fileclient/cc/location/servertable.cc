#include "fs/client/fileclient/cc/location/servertable.h"

#include <algorithm>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationServertable;

// A port of a server, with the addresses where it is served.
struct IPs {
  uint16_t port;  // 0: none
  uint16_t ipsCount;
  uint32_t ip[RpcBinding::MaxIps];
  int type;  // the sides that the addresses are seen from, an IPType
};

using Hosts = std::vector<uint32_t>;

Hosts HostsOf(const google::protobuf::RepeatedPtrField<IPAddress>& addresses) {
  Hosts hosts;
  for (const IPAddress& address : addresses) hosts.push_back(address.host());
  return hosts;
}

// The ports and addresses of a server that a client of one class can use, sorted by port and by
// side: inside or outside the cluster's network.
class PortBuckets {
 public:
  PortBuckets(const Server& server, int addressClass) {
    const bool inside = addressClass & INTERNAL_ONLY, outside = addressClass & EXTERNAL_ONLY;
    const Hosts internal = HostsOf(server.ips()), external = HostsOf(server.externalips());
    int primaryPort = 0;
    if (external.empty() || inside) {
      const int type = outside && !inside ? EXTERNAL_ONLY : INTERNAL_ONLY;
      for (const IPAddress& address : server.ips()) {
        primaryPort = address.port();
        Add(primaryPort, type, {static_cast<uint32_t>(address.host())}, type);
      }
      for (int port : server.secondaryports()) Add(port, type, internal, type);
    }
    if (external.empty() || !outside) return;
    if (!inside) {
      for (int port : server.externalports()) Add(port, EXTERNAL_ONLY, external, EXTERNAL_ONLY);
      return;
    }
    // For a client on both sides, the external addresses go with the ports of the internal ones.
    const int ports = std::min(server.externalports_size(), 1 + server.secondaryports_size());
    for (int i = 0; i < ports; ++i) {
      Add(i == 0 ? primaryPort : server.secondaryports(i - 1), INTERNAL_ONLY, external,
          INTERNAL_EXTERNAL_BOTH);
    }
  }

  int GetBindingTo(const std::string& clusterName, uint64_t peerId, RpcBinding** bindings) const {
    int count = 0;
    for (const IPs& bucket : buckets_) {
      if (bucket.port == 0) break;
      RpcBinding::Options options;
      options.flags = bucket.type | RpcBinding::TellPeersApart;
      options.peerId = peerId;
      bindings[count++] = RpcBinding::GetBindingTo(bucket.ipsCount, bucket.ip, bucket.port,
                                                   clusterName.c_str(), options);
    }
    return count;
  }

 private:
  // If there are more ports than buckets, the first bucket is used again.
  int portIdx(uint16_t port, int type) const {
    for (int i = 0; i < FServer::MaxBindings; ++i) {
      const IPs& bucket = buckets_[i];
      if ((bucket.port == 0 || bucket.port == port) && (bucket.type == 0 || bucket.type == type)) {
        return i;
      }
    }
    return 0;
  }

  void Add(int port, int type, const Hosts& hosts, int seenFrom) {
    if (hosts.empty() || port <= 0 || port > UINT16_MAX) return;
    IPs& bucket = buckets_[portIdx(port, type)];
    bucket.port = port;
    bucket.type |= seenFrom;
    for (uint32_t host : hosts) {
      GTRACE(Cidcache, DEBUG, "%s: %s ip %u port %u ", "bucketIps",
             type == EXTERNAL_ONLY ? "external" : "internal", host, port);
      if (bucket.ipsCount < RpcBinding::MaxIps) bucket.ip[bucket.ipsCount++] = host;
    }
  }

  IPs buckets_[FServer::MaxBindings] = {};
};

std::string_view HostNameOf(const Server& server) {
  for (const IPAddress& address : server.ips()) {
    if (!address.hostname().empty()) return address.hostname();
  }
  return {};
}

}  // namespace

void FServer::markDown() {
  uint32_t alive = 0;
  markedDownAt_.compare_exchange_strong(alive, Clock::Get().WallSeconds());
}

int ServerTable::AddServer(const Server& server, int addressClass) {
  RpcBinding* bindings[FServer::MaxBindings];
  const int count =
      PortBuckets(server, addressClass).GetBindingTo(clusterName_, server.serverid(), bindings);
  if (count == 0) return 0;
  const std::string_view hostname = HostNameOf(server);
  const char* const name = hostname.empty() ? nullptr : Intern(hostname);

  std::lock_guard<std::mutex> hold(mtx_);
  int row = Find(bindings[0]);
  if (row == 0) {
    row = serverCount_;
    if (row == MaxRows) return 0;
    auto& rows = rows_[row / RowsAtOnce];
    if (!rows) rows = std::make_unique<FServer[]>(RowsAtOnce);
    FServer& added = (*this)[row];
    std::copy_n(bindings, count, added.rpcBinding_);
    added.numBindings_ = count;
    serverCount_ = row + 1;
    bindings[0]->serverIdx = row;
    GTRACE(Cidcache, DEBUG,
           "PopulateEntry: Adding binding %p with server index %lld for peer with %lld IPs:",
           bindings[0], row, bindings[0]->numIps_);
  }
  if (name) (*this)[row].hostname_ = name;
  return row;
}

FServer* ServerTable::Get(int row) const {
  return row > 0 && row < serverCount_ ? &(*this)[row] : nullptr;
}

// Other caches of the process use the same binding, and have rows of their own for the server. So
// the row that the binding has is only a hint.
int ServerTable::Find(RpcBinding* binding) const {
  const int hint = binding->serverIdx;
  if (const FServer* server = Get(hint); server && server->bindings()[0] == binding) return hint;
  for (int row = 1; row < serverCount_; ++row) {
    if ((*this)[row].bindings()[0] != binding) continue;
    binding->serverIdx = row;
    return row;
  }
  return 0;
}

const char* ServerTable::Intern(std::string_view text) {
  std::lock_guard<std::mutex> hold(mtx_);
  const auto found = texts_.find(text);
  return (found == texts_.end() ? *texts_.emplace(text).first : *found).c_str();
}

}  // namespace vorl::fs
