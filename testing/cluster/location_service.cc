#include "testing/cluster/location_service.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace vorl::fs::standin {
namespace {

constexpr char ClientTopology[] = "/d/r";

constexpr int MasterOnly[] = {
    rada::ContainerOnFileServerFailProc, rada::VolumeLookupProc,        rada::SnapshotRemoveProc,
    rada::FileServerRegisterProc,        rada::FileServerHeartbeatProc, rada::ClusterInfoProc,
};

bool IsMirror(const Volume& volume) {
  return !volume.sourceVolume.empty();
}

// Whether a look-up finds this volume in place of the one that it names.
bool IsMirrorFor(const Volume& volume, const rada::ContainerRootLookupRequest& request) {
  return request.wantmirror() && IsMirror(volume) && volume.sourceVolume == request.rootpath() &&
         (!request.has_srcclustername() || volume.sourceCluster == request.srcclustername());
}

rada::VolumeProperties Properties(const Volume& volume) {
  rada::VolumeProperties properties;
  properties.set_volumequotasizemb(volume.quotaMB);
  properties.set_volumename(volume.name);
  properties.set_volumeid(volume.id);
  properties.set_rootcontainerid(*volume.containers.begin());
  properties.set_numcontainers(static_cast<int>(volume.containers.size()));
  properties.set_mounted(!volume.mountDir.empty());
  if (properties.mounted()) {
    properties.set_mountdir(volume.mountDir);
    *properties.mutable_mountdirfid() = volume.mountFid;
  }
  if (IsMirror(volume)) {
    properties.set_ismirrorvol(true);
    properties.set_volumetype(VTMirror);
    properties.mutable_mirrorinfo()->set_srcvolumename(volume.sourceVolume);
    properties.mutable_mirrorinfo()->set_srcclustername(volume.sourceCluster);
  }
  return properties;
}

rada::VolumeQuotaInfo Quota(const Volume& volume) {
  rada::VolumeQuotaInfo quota;
  quota.set_volumequotasizemb(volume.quotaMB);
  quota.set_volumeusedsizemb(volume.usedMB);
  return quota;
}

}  // namespace

template <class Request, class Reply>
void LocationService::Teach(Node* node, int rada, int procedure,
                            int (LocationService::*answer)(const Request&, Reply*)) {
  const bool masterOnly = std::count(std::begin(MasterOnly), std::end(MasterOnly), procedure) > 0;
  node->Handle<Request, Reply>(
      RadaProgramId, procedure, [=, this](const Request& request, Reply* reply) {
        std::unique_lock<std::mutex> lock(mtx_);
        const bool refused = masterOnly && master_ != rada;
        lock.unlock();
        reply->set_status(refused ? EROFS : (this->*answer)(request, reply));
      });
}

void LocationService::Serve(Node* node, const std::vector<std::string>& addresses) {
  Member member;
  for (const std::string& address : addresses) {
    member.address.add_hosts(static_cast<int32_t>(ntohl(inet_addr(address.c_str()))));
  }
  member.address.set_port(node->port());
  std::unique_lock<std::mutex> lock(mtx_);
  const int rada = static_cast<int>(radas_.size());
  radas_.push_back(std::move(member));
  lock.unlock();

  using Self = LocationService;
  Teach(node, rada, rada::ContainerLookupProc, &Self::LookUp);
  Teach(node, rada, rada::ContainerRootLookupProc, &Self::LookUpRoot);
  Teach(node, rada, rada::ContainerOnFileServerFailProc, &Self::HearOfFailure);
  Teach(node, rada, rada::VolumeLookupProc, &Self::LookUpVolume);
  Teach(node, rada, rada::VolumePropertiesLookupProc, &Self::LookUpProperties);
  Teach(node, rada, rada::VolumeContainersMapProc, &Self::ListContainers);
  Teach(node, rada, rada::SnapshotRemoveProc, &Self::RemoveSnapshots);
  Teach(node, rada, rada::FileServerRegisterProc, &Self::Register);
  Teach(node, rada, rada::FileServerHeartbeatProc, &Self::HearHeartbeat);
  Teach(node, rada, rada::ClusterInfoProc, &Self::DescribeCluster);
  Teach(node, rada, rada::GetServerKeyProc, &Self::GetServerKey);
  Teach(node, rada, rada::ResolveUserProc, &Self::ResolveUser);
  Teach(node, rada, rada::GetZkConnectStringProc, &Self::GetConnectString);
}

void LocationService::MoveMaster(int rada) {
  std::lock_guard<std::mutex> hold(mtx_);
  (void)radas_.at(rada);
  master_ = rada;
}

void LocationService::SetSeen(int rada, Seen seen) {
  std::lock_guard<std::mutex> hold(mtx_);
  radas_.at(rada).seen = seen;
  const int count = static_cast<int>(radas_.size());
  for (int i = 0; i < count && radas_[master_].seen != Seen::Alive; ++i) {
    master_ = (master_ + 1) % count;
  }
}

int LocationService::LookUp(const rada::ContainerLookupRequest& request,
                            rada::ContainerLookupResponse* reply) {
  int status = 0;
  for (const int cid : request.containerid()) {
    if (reply->containers_size() >= request.maxcontainers()) break;
    const int error = catalog_->Locate(cid, reply->add_containers());
    if (status == 0) status = error;
  }
  return status;
}

int LocationService::LookUpRoot(const rada::ContainerRootLookupRequest& request,
                                rada::ContainerRootLookupResponse* reply) {
  if (request.wantradaips()) ListRadas(reply);
  if (request.wantclienttopo()) reply->set_clienttopo(ClientTopology);
  if (request.needzkinfo()) reply->set_zkconnectstring(ConnectString);
  if (!request.has_rootpath()) return 0;

  int status = ENOENT;
  for (const Volume& volume : catalog_->Volumes()) {
    const int root = *volume.containers.begin();
    if (IsMirrorFor(volume, request)) {
      status = catalog_->Locate(root, reply->add_mirrorcontainers());
      *reply->add_mirrorvolprops() = Properties(volume);
    } else if (volume.name == request.rootpath() && reply->mirrorcontainers_size() == 0) {
      status = catalog_->Locate(root, reply->mutable_container());
    } else {
      continue;
    }
    reply->set_ismirror(IsMirror(volume));
    if (IsMirror(volume)) reply->set_srcclustername(volume.sourceCluster);
  }
  return status;
}

void LocationService::ListRadas(rada::ContainerRootLookupResponse* reply) const {
  std::lock_guard<std::mutex> hold(mtx_);
  for (const Member& rada : radas_) {
    if (rada.seen == Seen::Alive) *reply->add_ipports() = rada.address;
  }
  for (const Member& rada : radas_) {
    if (rada.seen == Seen::Alive) continue;
    *reply->add_ipports() = rada.address;
    *reply->add_unreachableipports() = rada.address;
  }
}

int LocationService::HearOfFailure(const rada::ContainerOnFileServerFailRequest& request,
                                   rada::ContainerOnFileServerFailResponse* reply) {
  const IPAddress& server = request.fileserver();
  if (catalog_->IsAlive(server.host(), server.port())) return EAGAIN;
  return catalog_->Locate(request.containerid(), reply->mutable_container());
}

int LocationService::LookUpVolume(const rada::VolumeLookupRequest& request,
                                  rada::VolumeLookupResponse* reply) {
  const auto volume = catalog_->FindVolume({.name = request.volumename(),
                                            .mountDir = request.mountdir(),
                                            .id = request.volumeid(),
                                            .cid = request.rootcid()});
  if (!volume) return ENOENT;
  rada::VolumeInfo* info = reply->mutable_volinfo();
  info->set_volumeid(volume->id);
  *info->mutable_volproperties() = Properties(*volume);
  *info->mutable_volquota() = Quota(*volume);
  for (const Snapshot& snapshot : catalog_->Snapshots(volume->id)) {
    *info->add_snapshots() = snapshot.info;
  }
  if (request.needsrootcid()) {
    catalog_->Locate(*volume->containers.begin(), info->mutable_rootcontainer());
  }
  if (request.needclusterinfo()) DescribeCapacity(reply);
  return 0;
}

int LocationService::LookUpProperties(const rada::VolumePropertiesLookupRequest& request,
                                      rada::VolumePropertiesLookupResponse* reply) {
  const auto volume = catalog_->FindVolume({.id = request.volumeid()});
  if (!volume) return ENOENT;
  *reply->mutable_volproperties() = Properties(*volume);
  *reply->mutable_volquota() = Quota(*volume);
  return 0;
}

int LocationService::ListContainers(const rada::VolumeContainersMapRequest& request,
                                    rada::VolumeContainersMapResponse* reply) {
  const auto volume = catalog_->FindVolume({.name = request.volumename(),
                                            .mountDir = request.volumepath(),
                                            .id = request.volumeid(),
                                            .cid = request.namecontainer()});
  if (!volume) return ENOENT;
  const auto first = volume->containers.lower_bound(request.startcontainerid());
  for (auto cid = first; cid != volume->containers.end(); ++cid) {
    if (reply->containers_size() >= request.numcontainers()) {
      reply->set_hasmorecontainers(true);
      break;
    }
    catalog_->Locate(*cid, reply->add_containers());
  }
  return 0;
}

int LocationService::RemoveSnapshots(const rada::SnapshotRemoveRequest& request,
                                     rada::SnapshotRemoveResponse*) {
  std::vector<int> ids(request.snapshotids().begin(), request.snapshotids().end());
  if (request.has_snapshotid()) ids.push_back(request.snapshotid());
  if (const auto volume = catalog_->FindVolume(
          {.name = request.rwvolumename(), .mountDir = request.rwvolumepath()})) {
    for (const Snapshot& snapshot : catalog_->Snapshots(volume->id)) {
      if (snapshot.info.snapshotname() == request.snapshotname()) {
        ids.push_back(snapshot.info.snapshotid());
      }
    }
  }
  int status = ids.empty() ? ENOENT : 0;
  for (const int id : ids) {
    if (!catalog_->RemoveSnapshot(id)) status = ENOENT;
  }
  return status;
}

int LocationService::Register(const rada::FileServerRegisterRequest&,
                              rada::FileServerRegisterResponse* reply) {
  reply->set_isposixclientsupported(true);
  HandOutCommands(reply);
  return 0;
}

int LocationService::HearHeartbeat(const rada::FileServerHeartbeatRequest&,
                                   rada::FileServerHeartbeatResponse* reply) {
  HandOutCommands(reply);
  return 0;
}

void LocationService::QueueCommand(const rada::FileServerCommand& command) {
  std::lock_guard<std::mutex> hold(mtx_);
  commands_.push_back(command);
}

template <class Reply>
void LocationService::HandOutCommands(Reply* reply) {
  std::lock_guard<std::mutex> hold(mtx_);
  for (const rada::FileServerCommand& command : commands_) *reply->add_fileservercmds() = command;
  commands_.clear();
}

int LocationService::DescribeCluster(const rada::ClusterInfoRequest& request,
                                     rada::ClusterInfoResponse* reply) {
  DescribeCapacity(reply);
  if (!request.diskusageonly()) reply->set_zkconnectstring(ConnectString);
  return 0;
}

template <class Reply>
void LocationService::DescribeCapacity(Reply* reply) const {
  int64_t used = 0;
  for (const Volume& volume : catalog_->Volumes()) used += volume.usedMB;
  reply->set_clustercapacitysizemb(options_.capacityMB);
  reply->set_clusteroccupiedsizemb(used);
  reply->set_clusterfreesizemb(std::max<int64_t>(options_.capacityMB - used, 0));
}

int LocationService::GetServerKey(const rada::GetServerKeyRequest&,
                                  rada::GetServerKeyResponse* reply) {
  if (options_.serverKey.empty()) return ENOENT;
  reply->mutable_serverkey()->set_key(options_.serverKey);
  return 0;
}

void LocationService::AddUser(const User& user) {
  std::lock_guard<std::mutex> hold(mtx_);
  users_[user.name] = user;
}

int LocationService::ResolveUser(const rada::ResolveUserRequest& request,
                                 rada::ResolveUserResponse* reply) {
  std::lock_guard<std::mutex> hold(mtx_);
  const auto user = users_.find(request.username());
  if (user == users_.end()) return ENOENT;
  CredentialsMsg* creds = reply->mutable_creds();
  creds->set_uid(user->second.uid);
  creds->mutable_gids()->Add(user->second.gids.begin(), user->second.gids.end());
  if (!user->second.impersonation.empty()) {
    creds->set_encryptedimpersonationmsg(user->second.impersonation);
    user->second.impersonation += '+';  // the next grant is sealed anew
  }
  return 0;
}

int LocationService::GetConnectString(const rada::GetZkConnectStringRequest&,
                                      rada::GetZkConnectStringResponse* reply) {
  reply->set_zkconnectstring(ConnectString);
  return 0;
}

}  // namespace vorl::fs::standin
