#include <algorithm>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/location/cidcache_owner.h"
#include "fs/client/fileclient/cc/location/radaclient.h"
#include "fs/client/fileclient/cc/location/unreachableradas.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/clusterconf.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_binding.h"

// Where the list of servers comes from: the caller that starts the client names some, each server
// knows the others, and the clusters file may have got new ones.
namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationRadaclientServers;

using Radas = RadaList::Radas;

std::filesystem::file_time_type getRadaConfFileMtime() {
  std::error_code error;
  return std::filesystem::last_write_time(ClusterConfPath(), error);
}

void LogRadas(const Radas& radas) {
  for (size_t i = 0; i < radas.size(); ++i) {
    GTRACE(Cidcache, DEBUG, "RADA binding[%u]:%lld.%lld.%lld.%lld:%lld", i,
           PEER_ARGS(radas[i]->GetPeer()));
  }
}

}  // namespace

void RadaClient::Init(int count, const uint64_t* radaIps) {
  radaConfFileMtime_ = getRadaConfFileMtime();
  radaConfLastCheckedTime_ = Clock::Get().WallSeconds();
  Radas radas;
  for (int i = 0; i < std::min<int>(count, RadaList::RadaTabSz); ++i) {
    radas.push_back(GetBindingTo({static_cast<uint32_t>(radaIps[i] >> 32)}, radaIps[i]));
  }
  SetUnreachableRadas(&radas);
  for (RpcBinding* rada : radas) radas_.Add(rada);
  LogRadas(radas_.radas());
}

RpcBinding* RadaClient::GetBindingTo(const std::vector<uint32_t>& ips, uint16_t port) const {
  RpcBinding::Options options;
  options.flags = RpcBinding::AdvertiseLocalIps | RpcBinding::AdvertiseExternalIps |
                  RpcBinding::TellPeersApart | RpcBinding::Unsent;
  return RpcBinding::GetBindingTo(ips.size(), ips.data(), port, clusterName_.c_str(), options);
}

// Moves the servers that other processes didn't reach to the end.
void RadaClient::SetUnreachableRadas(Radas* radas) {
  const std::vector<uint64_t> unreachable = ReadUnreachableRadas(unreachableRadaDir_, clusterName_);
  if (unreachable.empty()) {
    GTRACE(Cidcache, DEBUG, "No unreachable rada information in %s found for cluster %s",
           unreachableRadaDir_, clusterName_);
  }
  for (uint64_t rada : unreachable) {
    GTRACE(Cidcache, INFO, "UnReachable rada %lld.%lld.%lld.%lld:%lld found in file %s",
           PEER_ARGS(rada), unreachableRadaDir_);
  }
  uselessHint_ = unreachable.size() == radas->size();
  if (uselessHint_) return;
  const auto late = std::stable_partition(radas->begin(), radas->end(), [&](RpcBinding* rada) {
    return std::find(unreachable.begin(), unreachable.end(), rada->GetPeer()) == unreachable.end();
  });
  hinted_.assign(late, radas->end());
}

// Tells other processes of this host which servers can't be reached. If there are none, the hint
// that others have left stays: it grows old by itself. Only a hint that was of no use is replaced.
void RadaClient::ShareSuspects(Radas suspects) const {
  if (clusterName_.empty() || (suspects.empty() && !uselessHint_)) return;
  for (RpcBinding* rada : hinted_) {
    if (!RadaList::Has(suspects, rada)) suspects.push_back(rada);
  }
  std::vector<uint64_t> peers;
  for (RpcBinding* rada : suspects) peers.push_back(rada->GetPeer());
  PersistUnreachableRadas(unreachableRadaDir_, clusterName_, peers);
}

int RadaClient::TakeRadas(const rada::ContainerRootLookupResponse& reply) {
  const int clientClass = GetClientClass(reply);
  ProcessRADAIPs(reply, clientClass);
  return clientClass;
}

// The clusters file has the servers' addresses as this host sees them. So the client is inside if
// the file has internal ones, and outside if it has external ones.
int RadaClient::GetClientClass(const rada::ContainerRootLookupResponse& reply) const {
  const int clientClass = FindInConf(reply.ipports(), INTERNAL_ONLY) |
                          FindInConf(reply.externalipports(), EXTERNAL_ONLY);
  return clientClass ? clientClass : INTERNAL_ONLY;
}

int RadaClient::FindInConf(const google::protobuf::RepeatedPtrField<IPPort>& radas,
                           int clientClass) const {
  FCClusterConfParser* const conf = ccp;
  if (!conf) return 0;
  for (const IPPort& rada : radas) {
    for (const uint32_t ip : rada.hosts()) {
      if (!conf->ClusterContainsIP(clusterName_.c_str(), ip, rada.port())) continue;
      GTRACE(Cidcache, INFO, "%s (%s): %u: %d ", clusterName_,
             clientClass == INTERNAL_ONLY ? "internal" : "external", ip, rada.port());
      return clientClass;
    }
  }
  return 0;
}

void RadaClient::ProcessRADAIPs(const rada::ContainerRootLookupResponse& reply, int clientClass) {
  Radas active, unreachable;
  const auto add = [&](const google::protobuf::RepeatedPtrField<IPPort>& radas,
                       int numUnreachable) {
    const int numActive = radas.size() - std::min(radas.size(), numUnreachable);
    for (int i = 0; i < radas.size(); ++i) {
      if (radas[i].hosts().empty()) continue;
      if (active.size() + unreachable.size() == RadaList::RadaTabSz) break;
      RpcBinding* const rada =
          GetBindingTo({radas[i].hosts().begin(), radas[i].hosts().end()}, radas[i].port());
      if (!RadaList::Has(active, rada) && !RadaList::Has(unreachable, rada)) {
        (i < numActive ? active : unreachable).push_back(rada);
      }
    }
  };
  if (clientClass & INTERNAL_ONLY) add(reply.ipports(), reply.unreachableipports_size());
  if (clientClass & EXTERNAL_ONLY) add(reply.externalipports(), reply.unreachableextipports_size());
  if (active.empty() && unreachable.empty()) return;

  Radas suspects = radas_.Replace(active, unreachable);
  allRadaServersChecked_ = false;
  LogRadas(radas_.radas());
  ShareSuspects(std::move(suspects));
}

// Only one thread at a time reads the file. Others go on with the servers that are known.
bool RadaClient::RereadIfModified(bool allFailed) {
  if (clusterName_.empty()) return false;
  std::unique_lock<std::mutex> hold(rereadMtx_, std::try_to_lock);
  if (!hold) return false;
  const auto modified = getRadaConfFileMtime();
  if (modified == radaConfFileMtime_) {
    // A new server in the file didn't answer last time. It is asked again only if all servers have
    // failed: a dead one would hold up the requests that others answer.
    return allFailed && newRadaWasSilent_ && rereadRadaInfo(allFailed);
  }
  radaConfFileMtime_ = modified;
  if (allFailed) {
    GTRACE(Cidcache, DEBUG,
           "None of the RADAs are reachable and RADA conf file was modified, Re-reading RADA info");
  } else {
    GTRACE(Cidcache, DEBUG, "RADA conf file was modified, re-reading RADA info");
  }
  return rereadRadaInfo(allFailed);
}

// Adds the new servers that answer, up to the first one that knows all servers of the cluster.
bool RadaClient::rereadRadaInfo(bool allFailed) {
  newRadaWasSilent_ = false;
  const Radas found = FindNewRadas();
  if (found.empty()) {
    GTRACE(Cidcache, DEBUG, "No new RADAs found, not updating RADAs info");
    return false;
  }
  GTRACE(Cidcache, DEBUG, "Found %d new RADAs", found.size());
  rada::ContainerRootLookupRequest request;
  request.set_srcclustername(clusterName_);
  request.set_wantradaips(true);
  bool changed = false;
  for (RpcBinding* rada : found) {
    rada::ContainerRootLookupResponse reply;
    const uint64_t peer = rada->GetPeer();
    if (const int err = SendReqToRADA(rada, rada::ContainerRootLookupProc, request, &reply,
                                      /*briefly=*/!allFailed)) {
      GTRACE(Cidcache, ERROR,
             "Failed to reach new RADA, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld",
             STRERROR(err), err, PEER_ARGS(peer));
      newRadaWasSilent_ = true;
      continue;
    }
    GTRACE(Cidcache, DEBUG, "Received Rada Ips from %lld.%lld.%lld.%lld:%lld", PEER_ARGS(peer));
    if (!radas_.Add(rada)) break;
    allRadaServersChecked_ = false;
    changed = true;
    if (reply.status() != 0) {
      GTRACE(Cidcache, DEBUG,
             "ContainerLookup Failed, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld",
             STRERROR(reply.status()), reply.status(), PEER_ARGS(peer));
    } else if (reply.ipports_size() > 0) {
      ProcessRADAIPs(reply, client_->clientClass());
      GTRACE(Cidcache, DEBUG, "Updated RADAs info for the cluster %s", clusterName_);
      break;
    }
  }
  if (!changed) {
    GTRACE(Cidcache, DEBUG, "None of the new RADAs are reachable, not updating RADAs info");
  }
  return changed;
}

Radas RadaClient::FindNewRadas() const {
  const Radas known = radas_.radas();
  Radas found;
  std::vector<std::string> lines;
  ReadClusterLines(ClusterConfPath(), &lines);
  bool isListed = false;
  for (const std::string& line : lines) {
    if (line.substr(0, line.find(' ')) != clusterName_) continue;
    auto entry = ParseClusterLine(line, ClusterConfParser::MaxRADAHosts, OptionTokens::Skip);
    if (!entry) {
      GTRACE(Cidcache, ERROR, "RADA conf file has invalid entry for cluster %s", clusterName_);
      continue;
    }
    isListed = true;
    for (RADAHost& host : entry->vec_) {
      host.Update(host.Resolve());
      const std::vector<uint32_t> ips = host.GetIPs();
      if (ips.empty()) continue;
      RpcBinding* const rada = GetBindingTo(ips, host.GetPort());
      if (RadaList::Has(known, rada) || RadaList::Has(found, rada)) continue;
      found.push_back(rada);
      if (found.size() == RadaList::RadaTabSz) return found;
    }
  }
  if (!isListed) {
    GTRACE(Cidcache, ERROR, "RADA conf file doesn't have entry for the cluster %s", clusterName_);
  }
  return found;
}

}  // namespace vorl::fs
