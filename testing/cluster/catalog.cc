#include "testing/cluster/catalog.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <stdexcept>
#include <utility>

namespace vorl::fs::standin {
namespace {

constexpr int RootVolume = 1;
constexpr size_t DefaultReplicas = 3;

}  // namespace

FidMsg Catalog::RootOf(int cid) {
  FidMsg fid;
  fid.set_cid(cid);
  fid.set_cinum(16);
  fid.set_uniq(2);
  return fid;
}

int Catalog::AddServer(const std::vector<std::string>& addresses, int port) {
  Member member;
  for (const std::string& address : addresses) {
    IPAddress* ip = member.record.add_ips();
    ip->set_host(static_cast<int32_t>(ntohl(inet_addr(address.c_str()))));
    ip->set_port(port);
    ip->set_hostname("localhost");
  }
  std::lock_guard<std::mutex> hold(mtx_);
  const int number = static_cast<int>(servers_.size());
  member.record.set_serverid(number + 1);
  member.record.set_hostname("localhost");
  // Each server is a step further from the clients than the one before it. Clients shuffle servers
  // that are equally near, and a test wants to know which replica they read.
  std::string topology = "/d/r";
  for (int i = 0; i <= number; ++i) topology += "/s" + std::to_string(i);
  member.record.set_topology(topology);
  servers_.push_back(std::move(member));
  return number;
}

void Catalog::SetSeen(int server, Seen seen) {
  std::lock_guard<std::mutex> hold(mtx_);
  servers_.at(server).seen = seen;
  for (auto& [cid, container] : containers_) ElectMasterLocked(&container);
}

bool Catalog::IsAlive(uint32_t ip, int port) const {
  std::lock_guard<std::mutex> hold(mtx_);
  return std::any_of(servers_.begin(), servers_.end(), [&](const Member& server) {
    const auto& ips = server.record.ips();
    return server.seen == Seen::Alive &&
           std::any_of(ips.begin(), ips.end(), [&](const IPAddress& address) {
             return static_cast<uint32_t>(address.host()) == ip && address.port() == port;
           });
  });
}

int Catalog::AddVolume(Volume volume, const std::vector<int>& servers) {
  std::unique_lock<std::mutex> lock(mtx_);
  std::erase_if(volumes_, [&](const auto& other) {
    if (other.second.name != volume.name || other.first == RootVolume) return false;
    for (const int cid : other.second.containers) containers_.erase(cid);
    return true;
  });
  volume.id = volumes_.empty() ? RootVolume : ++lastVolume_;
  if (!volume.mountDir.empty()) volume.mountFid = RootOf(RootContainer);
  const int cid = AddContainerLocked(servers, &volume);
  volumes_[volume.id] = volume;
  lock.unlock();
  if (watcher_) watcher_->VolumeAdded(volume);
  return cid;
}

void Catalog::SetMount(const std::string& name, const std::string& mountDir,
                       const FidMsg& mountFid) {
  std::lock_guard<std::mutex> hold(mtx_);
  Volume& volume = VolumeLocked(name);
  volume.mountDir = mountDir;
  volume.mountFid = mountFid;
}

int Catalog::AddContainer(const std::vector<int>& servers, const std::string& volume) {
  std::lock_guard<std::mutex> hold(mtx_);
  return AddContainerLocked(servers,
                            volume.empty() ? &volumes_.at(RootVolume) : &VolumeLocked(volume));
}

int Catalog::AddContainerLocked(const std::vector<int>& servers, Volume* volume) {
  Container container{volume->id, {}, 0};
  PlaceLocked(servers, &container);
  const int cid = containers_.empty() ? RootContainer : ++lastContainer_;
  containers_[cid] = std::move(container);
  volume->containers.insert(cid);
  return cid;
}

void Catalog::PlaceContainer(int cid, const std::vector<int>& servers) {
  std::lock_guard<std::mutex> hold(mtx_);
  PlaceLocked(servers, &containers_.at(cid));
}

void Catalog::PlaceLocked(const std::vector<int>& servers, Container* container) {
  container->servers = servers;
  for (size_t i = 0; servers.empty() && i < std::min(DefaultReplicas, servers_.size()); ++i) {
    container->servers.push_back(static_cast<int>((containers_.size() + i) % servers_.size()));
  }
  for (const int server : container->servers) (void)servers_.at(server);
  container->master = container->servers.at(0);
  container->hidesMaster = false;
  ElectMasterLocked(container);
}

void Catalog::ElectMasterLocked(Container* container) const {
  const auto isAlive = [this](int server) { return servers_[server].seen == Seen::Alive; };
  if (isAlive(container->master)) return;
  const auto next = std::find_if(container->servers.begin(), container->servers.end(), isAlive);
  if (next == container->servers.end()) return;
  container->master = *next;
  container->hidesMaster = true;
}

int Catalog::OriginLocked(int cid) const {
  const auto found = snapshotContainers_.find(cid);
  return found == snapshotContainers_.end() ? cid : found->second.cid;
}

int Catalog::Locate(int cid, rada::ContainerInfo* info) {
  std::lock_guard<std::mutex> hold(mtx_);
  info->set_containerid(cid);
  const int origin = OriginLocked(cid);
  const auto found = containers_.find(origin);
  if (found == containers_.end()) return ENOENT;
  Container& container = found->second;
  const Volume& volume = volumes_.at(container.volume);

  info->set_volumeid(volume.id);
  info->set_rwcontainerid(origin);
  info->set_rwvolumeid(volume.id);
  info->set_namecontainer(origin == *volume.containers.begin());
  if (cid != origin) info->set_snapshotid(snapshotContainers_.at(cid).snapshot);
  if (!volume.sourceVolume.empty()) info->set_mirrorcontainer(1);

  // Live servers come first, in reverse order: clients mustn't take the first for the master.
  // Servers that clients can't reach follow, and stand in a list of their own, too. Dead servers
  // have another list.
  for (const Seen seen : {Seen::Alive, Seen::Unreachable, Seen::Dead}) {
    for (auto server = container.servers.rbegin(); server != container.servers.rend(); ++server) {
      const Member& member = servers_[*server];
      if (member.seen != seen) continue;
      *(seen == Seen::Dead ? info->add_iservers() : info->add_aservers()) = member.record;
      if (seen == Seen::Unreachable) *info->add_unreachableservers() = member.record;
    }
  }
  const Member& master = servers_[container.master];
  const bool isKnown = !std::exchange(container.hidesMaster, false);
  if (isKnown && master.seen != Seen::Dead) *info->mutable_mserver() = master.record;
  return 0;
}

const Catalog::Container* Catalog::FindLocked(int cid) const {
  const auto found = containers_.find(OriginLocked(cid));
  return found == containers_.end() ? nullptr : &found->second;
}

Catalog::Role Catalog::RoleOf(int cid, int server) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const Container* container = FindLocked(cid);
  if (!container) return Role::None;
  const std::vector<int>& servers = container->servers;
  if (std::find(servers.begin(), servers.end(), server) == servers.end()) return Role::None;
  if (OriginLocked(cid) != cid) return Role::Snapshot;
  return container->master == server ? Role::Master : Role::Replica;
}

int Catalog::VolumeIdOf(int cid) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const Container* container = FindLocked(cid);
  return container ? container->volume : 0;
}

int Catalog::ReplicasOf(int cid) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const Container* container = FindLocked(cid);
  return container ? static_cast<int>(container->servers.size()) : 0;
}

int Catalog::ContainerAfter(int cid) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const Container* container = FindLocked(cid);
  if (!container) return 0;
  const std::set<int>& all = volumes_.at(container->volume).containers;
  const auto next = all.upper_bound(OriginLocked(cid));
  return next == all.end() ? *all.begin() : *next;
}

Volume& Catalog::VolumeLocked(const std::string& name) {
  for (auto& [id, volume] : volumes_) {
    if (volume.name == name) return volume;
  }
  throw std::out_of_range("no volume " + name);
}

std::optional<Volume> Catalog::FindVolume(const VolumeKey& key) const {
  std::lock_guard<std::mutex> hold(mtx_);
  for (const auto& [id, volume] : volumes_) {
    if ((!key.name.empty() && key.name == volume.name) ||
        (!key.mountDir.empty() && key.mountDir == volume.mountDir) || key.id == id ||
        volume.containers.count(OriginLocked(key.cid)) > 0) {
      return volume;
    }
  }
  return {};
}

std::vector<Volume> Catalog::Volumes() const {
  std::lock_guard<std::mutex> hold(mtx_);
  std::vector<Volume> all;
  for (const auto& [id, volume] : volumes_) all.push_back(volume);
  return all;
}

Snapshot Catalog::AddSnapshot(const std::string& volumeName, const std::string& name,
                              const rada::SnapshotInfo& info) {
  std::unique_lock<std::mutex> lock(mtx_);
  const Volume& volume = VolumeLocked(volumeName);
  for (const auto& [id, other] : snapshots_) {
    if (other.info.rwvolumeid() == volume.id && other.info.snapshotname() == name) {
      throw std::invalid_argument("a second snapshot " + name);
    }
  }
  const int id = ++lastSnapshot_;
  Snapshot snapshot = {info, {}};
  for (const int cid : volume.containers) {
    const int copy = ++lastSnapshotContainer_;
    snapshotContainers_[copy] = {cid, id};
    snapshot.containers[cid] = copy;
  }
  snapshot.info.set_snapshotid(id);
  snapshot.info.set_snapshotname(name);
  snapshot.info.set_rwvolumeid(volume.id);
  snapshot.info.set_rwvolumename(volume.name);
  snapshot.info.set_rootcontainerid(snapshot.containers.begin()->second);
  snapshot.info.set_createtime(time(nullptr));
  snapshot.info.set_snapshotinprogress(false);
  snapshots_[id] = snapshot;
  lock.unlock();
  if (watcher_) watcher_->SnapshotAdded(snapshot);
  return snapshot;
}

std::vector<Snapshot> Catalog::Snapshots(int volume) const {
  std::lock_guard<std::mutex> hold(mtx_);
  std::vector<Snapshot> all;
  for (const auto& [id, snapshot] : snapshots_) {
    if (snapshot.info.rwvolumeid() == volume) all.push_back(snapshot);
  }
  return all;
}

bool Catalog::RemoveSnapshot(int id) {
  std::unique_lock<std::mutex> lock(mtx_);
  const auto removed = snapshots_.extract(id);
  if (!removed) return false;
  for (const auto& [cid, copy] : removed.mapped().containers) snapshotContainers_.erase(copy);
  lock.unlock();
  if (watcher_) watcher_->SnapshotRemoved(removed.mapped());
  return true;
}

}  // namespace vorl::fs::standin
