#include <algorithm>
#include <cerrno>
#include <mutex>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/radaclient.h"
#include "fs/client/fileclient/cc/location/unreachableradas.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/call_frame.h"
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

void LogRadas(const Radas& radas) {
  for (size_t i = 0; i < radas.size(); ++i) {
    GTRACE(Cidcache, DEBUG, "RADA binding[%u]:%lld.%lld.%lld.%lld:%lld", i,
           PEER_ARGS(radas[i]->GetPeer()));
  }
}

// The cluster's entry in the process's table. Null if there is none.
FCClusterConfEntry* FindCluster(const std::string& name) {
  FCClusterConfParser* const table = ccp;
  return table ? table->FindByName(name.c_str()) : nullptr;
}

}  // namespace

void RadaClient::Init(int count, const uint64_t* radaIps) {
  // The caller may have the servers from the table, which has read the file long ago.
  FCClusterConfParser* const table = ccp;
  radaConfFileMtime_ = table ? table->clustersFileTime() : getRadaConfFileMtime();
  radaConfLastCheckedTime_ = Clock::Get().WallSeconds();
  fileCountsUntilMillis_ = Clock::Get().SteadyMillis() + radaRereadPeriodInSec * 1000;
  // The table keeps the hosts that the clusters file had at first. If all of them have been
  // replaced since, only earlier clients tell on which side of the network this one is.
  const FCClusterConfEntry* const cluster = FindCluster(clusterName_);
  if (const int known = cluster ? cluster->clientClass_.load() : 0) clientClass_ = known;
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

IPType RadaClient::TakeRadas(const rada::ContainerRootLookupResponse& reply, uint64_t answered) {
  if (const int known = GetClientClass(reply)) {
    clientClass_ = known;
    // Later clients take this over, but not the side where `answered` is. By then the cluster may
    // have moved again.
    if (FCClusterConfEntry* const cluster = FindCluster(clusterName_)) {
      cluster->clientClass_ = known;
    }
  }
  ProcessRADAIPs(reply, answered);
  return getIPType();
}

// The clusters file has the servers' addresses as this host sees them. So the client is inside if
// the file has internal ones, and outside if it has external ones. Answers 0 if it has none of
// them.
int RadaClient::GetClientClass(const rada::ContainerRootLookupResponse& reply) const {
  return FindInConf(reply.ipports(), INTERNAL_ONLY) |
         FindInConf(reply.externalipports(), EXTERNAL_ONLY);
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

// Whether `server`, as RpcBinding::GetPeer names it, is one of these. It may have several
// addresses, and be named by another one than the list has.
//
// This makes no bindings for the list. Else a search would take the binding to the other side's
// address of a known server for a new server, and ask it.
bool RadaClient::Lists(const google::protobuf::RepeatedPtrField<IPPort>& radas,
                       uint64_t server) const {
  if (server == 0) return false;
  const RpcBinding* const binding = GetBindingTo({static_cast<uint32_t>(server >> 32)}, server);
  return std::any_of(radas.begin(), radas.end(), [&](const IPPort& rada) {
    return rada.port() == binding->port_ &&
           std::any_of(rada.hosts().begin(), rada.hosts().end(),
                       [&](uint32_t ip) { return binding->HasIp(ip); });
  });
}

bool RadaClient::ProcessRADAIPs(const rada::ContainerRootLookupResponse& reply, uint64_t answered,
                                bool onlyNews) {
  // The cluster may have moved to the other side of the network. It may also move back, so the
  // client keeps the side that it knows. If the clusters file names a host by the addresses of both
  // sides, nobody knows which one has answered. Then it counts as the internal one: a client inside
  // mustn't wait for external addresses that lead nowhere.
  if (Lists(reply.ipports(), answered)) {
    clientClass_ |= INTERNAL_ONLY;
  } else if (Lists(reply.externalipports(), answered)) {
    clientClass_ |= EXTERNAL_ONLY;
  }

  const Radas known = radas_.radas();
  bool isNews = false;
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
        isNews |= !RadaList::Has(known, rada);
      }
    }
  };
  if (clientClass_ & INTERNAL_ONLY) add(reply.ipports(), reply.unreachableipports_size());
  if (clientClass_ & EXTERNAL_ONLY)
    add(reply.externalipports(), reply.unreachableextipports_size());
  if (active.empty() && unreachable.empty()) return false;
  if (onlyNews && !isNews) return false;

  Radas suspects = radas_.Replace(active, unreachable);
  LogRadas(radas_.radas());
  ShareSuspects(std::move(suspects));
  return isNews;
}

// Starts a search for new servers, one at a time, and waits for it. Call this with `allFailed` when
// all known servers have failed a request. That request also waits for a search that another one
// has started.
//
// The search runs on a thread of its own, for the drive with the clusters file, the resolver or a
// new host may be silent for long. Requests wait for it only in its first three seconds. Answers
// true if this or another search has found new servers that the request hasn't heard of yet. The
// request then begins again with a first round.
bool RadaClient::StartSearch(bool allFailed, Progress* progress) {
  if (clusterName_.empty()) return false;
  const auto isNews = [&] { return numFinds_ != progress->numFinds; };
  std::unique_lock<std::mutex> lock(searchMtx_);
  const auto awaitSearch = [&] {
    Clock::Get().IdleUntil(lock, searchEnded_, awaitedUntilMillis_,
                           [&] { return isNews() || !isSearching_; });
  };
  if (allFailed) awaitSearch();
  const uint64_t now = Clock::Get().SteadyMillis();
  if (!isNews() && !isSearching_ && now >= awaitedUntilMillis_) {
    isSearching_ = true;
    awaitedUntilMillis_ = now + BriefMillis;
    radaConfLastCheckedTime_ = Clock::Get().WallSeconds();
    lock.unlock();
    const auto search = [=, self = shared_from_this(), answered = progress->answered] {
      const int err = CodeOf([&] { return self->FindRadas(allFailed, answered) ? 0 : ENOENT; });
      self->EndSearch(allFailed, err == 0);
    };
    if (CodeOf([&] { return StartDetachedThread(search, DefaultStack); }) != 0) {
      // There is no thread for it. A request that a known server can answer mustn't take the
      // thread's place: others may need its answer, too.
      allFailed ? search() : EndSearch(allFailed, /*found=*/false);
    }
    lock.lock();
    awaitSearch();
  }
  if (!isNews()) return false;
  // A request that had tried only the old servers may have set this since the search ended.
  allRadaServersChecked_ = false;
  progress->numFinds = numFinds_;
  progress->numTries = std::min(progress->numTries, radas_.size());
  progress->timeouts = 0;
  return true;
}

void RadaClient::EndSearch(bool allFailed, bool found) {
  std::lock_guard<std::mutex> hold(searchMtx_);
  if (found) {
    ++numFinds_;
    allRadaServersChecked_ = false;
  }
  // The next search may begin at once, unless this one has asked everybody in vain.
  if (found || !allFailed) awaitedUntilMillis_ = 0;
  isSearching_ = false;
  searchEnded_.notify_all();
}

// Looks for new servers, and answers whether it has found any. Reads the clusters file if that has
// changed. If all known servers have failed, also asks the server that has `answered`, if any, and
// then the resolver.
bool RadaClient::FindRadas(bool allFailed, RpcBinding* answered) {
  const auto modified = getRadaConfFileMtime();
  const bool isModified = modified != radaConfFileMtime_;
  // A server that was left behind by a move may name only itself. So a new file counts first.
  if (isModified) {
    if (allFailed) {
      GTRACE(
          Cidcache, DEBUG,
          "None of the RADAs are reachable and RADA conf file was modified, Re-reading RADA info");
    } else {
      GTRACE(Cidcache, DEBUG, "RADA conf file was modified, re-reading RADA info");
    }
    radaConfFileMtime_ = modified;
    if (rereadRadaInfo()) return true;
  }
  if (!allFailed) return false;
  rada::ContainerRootLookupResponse reply;
  const bool isTold = answered && AskForRadas(answered, &reply) == 0 && reply.status() == 0 &&
                      reply.ipports_size() > 0;
  if (isTold && ProcessRADAIPs(reply, answered->GetPeer(), /*onlyNews=*/true)) return true;
  return !isModified && (!isTold || Clock::Get().SteadyMillis() > fileCountsUntilMillis_) &&
         rereadRadaInfo();
}

// Asks for the cluster's servers. Answers an error code if there is no reply.
int RadaClient::AskForRadas(RpcBinding* rada, rada::ContainerRootLookupResponse* reply) const {
  rada::ContainerRootLookupRequest request;
  request.set_srcclustername(clusterName_);
  request.set_wantradaips(true);
  return SendReqToRADA(rada, rada::ContainerRootLookupProc, request, reply, BriefMillis);
}

// Reads the clusters file, and adds the new servers that answer, up to the first one that knows all
// servers of the cluster.
bool RadaClient::rereadRadaInfo() {
  fileCountsUntilMillis_ = 0;  // before a new host answers
  bool lacksAddress = false;
  const Radas found = FindNewRadas(&lacksAddress);
  if (found.empty()) {
    GTRACE(Cidcache, DEBUG, "No new RADAs found, not updating RADAs info");
    return false;
  }
  GTRACE(Cidcache, DEBUG, "Found %d new RADAs", found.size());
  bool changed = false;
  for (RpcBinding* rada : found) {
    rada::ContainerRootLookupResponse reply;
    const uint64_t peer = rada->GetPeer();
    if (const int err = AskForRadas(rada, &reply)) {
      GTRACE(Cidcache, ERROR,
             "Failed to reach new RADA, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld",
             STRERROR(err), err, PEER_ARGS(peer));
      continue;
    }
    GTRACE(Cidcache, DEBUG, "Received Rada Ips from %lld.%lld.%lld.%lld:%lld", PEER_ARGS(peer));
    radas_.Add(rada);
    changed = true;
    if (reply.status() != 0) {
      GTRACE(Cidcache, DEBUG,
             "ContainerLookup Failed, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld",
             STRERROR(reply.status()), reply.status(), PEER_ARGS(peer));
    } else if (reply.ipports_size() > 0) {
      ProcessRADAIPs(reply, peer);
      GTRACE(Cidcache, DEBUG, "Updated RADAs info for the cluster %s", clusterName_);
      break;
    }
  }
  if (changed && !lacksAddress) {
    fileCountsUntilMillis_ = Clock::Get().SteadyMillis() + radaRereadPeriodInSec * 1000;
  }
  if (!changed) {
    GTRACE(Cidcache, DEBUG, "None of the new RADAs are reachable, not updating RADAs info");
  }
  return changed;
}

// The hosts of the cluster, as its line in the clusters file has them now. A cluster that the
// program has named by its hosts isn't in that file.
std::vector<RADAHost> RadaClient::ReadHosts() const {
  std::vector<RADAHost> hosts;
  std::vector<std::string> lines;
  ReadClusterLines(ClusterConfPath(), &lines);
  for (const std::string& line : lines) {
    if (line.substr(0, line.find(' ')) != clusterName_) continue;
    auto entry = ParseClusterLine(line, ClusterConfParser::MaxRADAHosts, OptionTokens::Skip);
    if (entry) {
      hosts.insert(hosts.end(), entry->vec_.begin(), entry->vec_.end());
    } else {
      GTRACE(Cidcache, ERROR, "RADA conf file has invalid entry for cluster %s", clusterName_);
    }
  }
  if (!hosts.empty()) return hosts;
  if (FCClusterConfParser* const table = ccp) hosts = table->GetClusterHosts(clusterName_);
  if (!hosts.empty()) return hosts;
  // Java connects without that table.
  if (clusterName_.find(':') != clusterName_.npos) return {RADAHost(clusterName_)};
  GTRACE(Cidcache, ERROR, "RADA conf file doesn't have entry for the cluster %s", clusterName_);
  return {};
}

// Resolves the names of all hosts in the clusters file. Answers the servers that aren't in the list
// yet. Sets `lacksAddress` if a host has no address.
Radas RadaClient::FindNewRadas(bool* lacksAddress) const {
  const Radas known = radas_.radas();
  Radas found;
  for (RADAHost& host : ReadHosts()) {
    host.Update(host.Resolve());
    const std::vector<uint32_t> ips = host.GetIPs();
    if (ips.empty()) {
      *lacksAddress = true;
      continue;
    }
    RpcBinding* const rada = GetBindingTo(ips, host.GetPort());
    if (RadaList::Has(known, rada) || RadaList::Has(found, rada)) continue;
    found.push_back(rada);
    if (found.size() == RadaList::RadaTabSz) break;
  }
  return found;
}

}  // namespace vorl::fs
