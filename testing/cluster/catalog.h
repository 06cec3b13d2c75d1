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

// What the location service makes of a server.
enum class Seen {
  Alive,
  Unreachable,  // for clients only
  Dead,
};

struct Volume {
  std::string name;
  std::string mountDir = {};  // empty: not mounted
  int64_t quotaMB = 0;        // 0: none
  int64_t usedMB = 0;

  // Of a mirror: which volume it copies, and of which cluster.
  std::string sourceVolume = {};
  std::string sourceCluster = {};

  // AddVolume fills these.
  int id = 0;
  FidMsg mountFid = {};           // where it is mounted
  std::set<int> containers = {};  // the first holds the root directory
};

struct Snapshot {
  rada::SnapshotInfo info;
  std::map<int, int> containers;  // of the volume -> of the snapshot
};

// What a stand-in cluster consists of: servers, volumes, and the containers that
// lie on the servers. Its nodes share one, and any thread may use it.
//
// Servers are told by their number, from 0. Those that don't exist throw
// std::out_of_range, like other things that a test names wrong.
class Catalog {
 public:
  static constexpr int RootContainer = 1;  // holds the cluster's root directory

  // Hears of changes once they are made, without the catalog's lock.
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

  // The root directory of the volume that begins with this container.
  static FidMsg RootOf(int cid);

  // Where `servers` is empty, three of them are taken in turn. The first of a
  // container's servers is its master.

  // Answers the volume's first container. One that has its name goes, with all containers.
  int AddVolume(Volume volume, const std::vector<int>& servers = {});
  // Adds to the root volume if none is named.
  int AddContainer(const std::vector<int>& servers = {}, const std::string& volume = {});
  // Moves a container.
  void PlaceContainer(int cid, const std::vector<int>& servers);
  // `info` has what the catalog can't know of it.
  Snapshot AddSnapshot(const std::string& volume, const std::string& name,
                       const rada::SnapshotInfo& info = {});

  // For services.

  // Set while no other thread uses the catalog.
  void SetWatcher(Watcher* watcher) { watcher_ = watcher; }
  // With an empty `mountDir` it isn't mounted any more.
  void SetMount(const std::string& volume, const std::string& mountDir, const FidMsg& mountFid);

  // Answers the new one's number.
  int AddServer(const std::vector<std::string>& addresses, int port);
  // Containers that lose their master get another one of their servers.
  void SetSeen(int server, Seen seen);
  // Whether a server at this address is alive.
  bool IsAlive(uint32_t ip, int port) const;

  // The record of a container, or a snapshot's container. 0, ENOENT if there is none,
  // ESRCH while all its servers are dead.
  int Locate(int cid, rada::ContainerInfo* info) const;
  // Whether a container, or a snapshot's container, lies on this server.
  bool IsOn(int cid, int server) const { return RoleOf(cid, server) != Role::None; }
  // A snapshot's container has no master.
  bool IsMaster(int cid, int server) const { return RoleOf(cid, server) == Role::Master; }
  enum class Role { None, Master, Replica, Snapshot };
  Role RoleOf(int cid, int server) const;

  // These take a snapshot's container for the one that it was taken of. They answer 0
  // if there is none.
  int VolumeIdOf(int cid) const;
  int ReplicasOf(int cid) const;
  // The next one of its volume; after the last, the first.
  int ContainerAfter(int cid) const;

  // One of these has to fit.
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
  };
  struct SnapshotContainer {
    int cid;  // that it was taken of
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
