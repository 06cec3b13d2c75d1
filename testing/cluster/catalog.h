#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs::standin {

// The state that the location service believes a server to be in.
enum class Seen {
  Alive,
  Unreachable,  // it runs, but clients can't reach it
  Dead,
};

struct Volume {
  std::string name;
  std::string mountDir = {};  // empty: not mounted
  int64_t quotaMB = 0;        // 0: none
  int64_t usedMB = 0;

  // For a mirror: the volume that it copies, and that volume's cluster.
  std::string sourceVolume = {};
  std::string sourceCluster = {};

  // AddVolume fills these.
  int id = 0;
  FidMsg mountFid = {};           // the link in the tree that mounts it
  std::set<int> containers = {};  // the first holds the root directory
};

struct Snapshot {
  rada::SnapshotInfo info;
  std::map<int, int> containers;  // id of a volume's container -> id of its copy in the snapshot
};

// What a stand-in cluster consists of: servers, volumes, and the containers that lie on the
// servers. Its nodes share one catalog, and any thread may use it.
//
// Servers are numbered from 0. A method that adds or changes something throws std::out_of_range if
// a test names a server, container or volume that doesn't exist.
class Catalog {
 public:
  static constexpr int RootContainer = 1;  // holds the cluster's root directory

  // Its methods are called after each change, without the catalog's lock.
  class Watcher {
   public:
    virtual ~Watcher() = default;
    virtual void VolumeAdded(const Volume& volume) = 0;
    virtual void SnapshotAdded(const Snapshot& snapshot) = 0;
    virtual void SnapshotRemoved(const Snapshot& snapshot) = 0;
  };

  Catalog() = default;
  Catalog(const Catalog&) = delete;
  Catalog& operator=(const Catalog&) = delete;

  // The root directory of the volume whose first container is `cid`.
  static FidMsg RootOf(int cid);

  // In the next three methods, `servers` are the servers of a container, its master first. If the
  // list is empty, the catalog chooses three servers in turn.

  // Adds a volume and returns the id of its first container. An older volume of the same name is
  // removed with all its containers.
  int AddVolume(Volume volume, const std::vector<int>& servers = {});
  // Adds a container to this volume, or to the root volume if none is named. Returns its id.
  int AddContainer(const std::vector<int>& servers = {}, const std::string& volume = {});
  // Moves a container to other servers.
  void PlaceContainer(int cid, const std::vector<int>& servers);
  // `info` has those fields of the snapshot's record that the catalog can't fill itself.
  Snapshot AddSnapshot(const std::string& volume, const std::string& name,
                       const rada::SnapshotInfo& info = {});

  // The methods below are for the cluster's services.

  // Call this while no other thread uses the catalog.
  void SetWatcher(Watcher* watcher) { watcher_ = watcher; }
  // Notes where a volume is mounted. If `mountDir` is empty, it isn't mounted any more.
  void SetMount(const std::string& volume, const std::string& mountDir, const FidMsg& mountFid);

  // Returns the new server's number.
  int AddServer(const std::vector<std::string>& addresses, int port);
  // If a container's master isn't alive any more, another of the container's servers becomes
  // master. The next description of the container doesn't name it yet.
  void SetSeen(int server, Seen seen);
  // Whether a server at this address is alive.
  bool IsAlive(uint32_t ip, int port) const;

  // Describes a container, or a snapshot's container. Returns 0, or ENOENT if there is none.
  int Locate(int cid, rada::ContainerInfo* info);
  // Whether a container, or a snapshot's container, lies on this server.
  bool IsOn(int cid, int server) const { return RoleOf(cid, server) != Role::None; }
  // A snapshot's container has no master.
  bool IsMaster(int cid, int server) const { return RoleOf(cid, server) == Role::Master; }
  enum class Role { None, Master, Replica, Snapshot };
  Role RoleOf(int cid, int server) const;

  // For a snapshot's container, these answer for the container that it is a copy of. They return 0
  // if there is no such container.
  int VolumeIdOf(int cid) const;
  int ReplicasOf(int cid) const;
  // Returns the next container of the same volume; after the last one, the first.
  int ContainerAfter(int cid) const;

  // FindVolume() returns the first volume that matches any one of these.
  struct VolumeKey {
    std::string name = {};
    std::string mountDir = {};
    int id = 0;
    int cid = 0;  // any container, or a snapshot's container
  };
  std::optional<Volume> FindVolume(const VolumeKey& key) const;
  std::vector<Volume> Volumes() const;

  std::vector<Snapshot> Snapshots(int volume) const;
  bool RemoveSnapshot(int id);

 private:
  struct Member {
    Server record;
    Seen seen = Seen::Alive;
  };
  struct Container {
    int volume;
    std::vector<int> servers;
    int master;
    bool hidesMaster = false;  // until the container is described once
  };
  struct SnapshotContainer {
    int cid;  // the container that this one is a copy of
    int snapshot;
  };

  int AddContainerLocked(const std::vector<int>& servers, Volume* volume);
  void PlaceLocked(const std::vector<int>& servers, Container* container);
  void ElectMasterLocked(Container* container) const;
  int OriginLocked(int cid) const;
  const Container* FindLocked(int cid) const;
  Volume& VolumeLocked(const std::string& name);

  Watcher* watcher_ = nullptr;

  mutable std::mutex mtx_;  // guards all below
  std::vector<Member> servers_;
  std::map<int, Volume> volumes_;
  std::map<int, Container> containers_;
  std::map<int, Snapshot> snapshots_;
  std::map<int, SnapshotContainer> snapshotContainers_;

  // Ids are never used again. Each kind has a range of its own.
  int lastVolume_ = 10;
  int lastContainer_ = 2048;
  int lastSnapshot_ = 256'000'048;
  int lastSnapshotContainer_ = 256'000'048;
};

}  // namespace vorl::fs::standin
