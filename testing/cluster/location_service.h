#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "fs/proto/rada.pb.h"
#include "testing/cluster/catalog.h"
#include "testing/cluster/node.h"

namespace vorl::fs::standin {

struct User {
  std::string name;
  uint32_t uid;
  std::vector<uint32_t> gids;
  std::string impersonation = {};  // sealed; clients pass it on
};

// The location service (RADA) of a cluster. It runs on several nodes, numbered from 0. One node is
// the master. The others answer EROFS to the procedures that only the master serves.
//
// Any thread may use it. It has to outlive its nodes, like all services.
class LocationService {
 public:
  struct Options {
    int64_t capacityMB;
    std::string serverKey;  // empty: there is none
  };
  // Where the coordination service would be, if there were one.
  static constexpr char ConnectString[] = "127.0.0.1:5181";

  LocationService(Catalog* catalog, const Options& options)
      : catalog_(catalog), options_(options) {}

  // Adds the node, which listens at these addresses.
  void Serve(Node* node, const std::vector<std::string>& addresses);

  void MoveMaster(int rada);
  // If the master isn't alive any more, the next live node becomes master.
  void SetSeen(int rada, Seen seen);

  void AddUser(const User& user);
  // The next reply to a registration or a heartbeat carries this command.
  void QueueCommand(const rada::FileServerCommand& command);

 private:
  struct Member {
    IPPort address;
    Seen seen = Seen::Alive;
  };

  template <class Request, class Reply>
  void Teach(Node* node, int rada, int procedure,
             int (LocationService::*answer)(const Request&, Reply*));

  // The procedures. Each returns the status of its reply.
  int LookUp(const rada::ContainerLookupRequest& request, rada::ContainerLookupResponse* reply);
  int LookUpRoot(const rada::ContainerRootLookupRequest& request,
                 rada::ContainerRootLookupResponse* reply);
  int HearOfFailure(const rada::ContainerOnFileServerFailRequest& request,
                    rada::ContainerOnFileServerFailResponse* reply);
  int LookUpVolume(const rada::VolumeLookupRequest& request, rada::VolumeLookupResponse* reply);
  int LookUpProperties(const rada::VolumePropertiesLookupRequest& request,
                       rada::VolumePropertiesLookupResponse* reply);
  int ListContainers(const rada::VolumeContainersMapRequest& request,
                     rada::VolumeContainersMapResponse* reply);
  int RemoveSnapshots(const rada::SnapshotRemoveRequest& request,
                      rada::SnapshotRemoveResponse* reply);
  int Register(const rada::FileServerRegisterRequest& request,
               rada::FileServerRegisterResponse* reply);
  int HearHeartbeat(const rada::FileServerHeartbeatRequest& request,
                    rada::FileServerHeartbeatResponse* reply);
  int DescribeCluster(const rada::ClusterInfoRequest& request, rada::ClusterInfoResponse* reply);
  int GetServerKey(const rada::GetServerKeyRequest& request, rada::GetServerKeyResponse* reply);
  int ResolveUser(const rada::ResolveUserRequest& request, rada::ResolveUserResponse* reply);
  int GetConnectString(const rada::GetZkConnectStringRequest& request,
                       rada::GetZkConnectStringResponse* reply);

  void ListRadas(rada::ContainerRootLookupResponse* reply) const;
  template <class Reply>
  void DescribeCapacity(Reply* reply) const;
  template <class Reply>
  void HandOutCommands(Reply* reply);

  Catalog* const catalog_;
  const Options options_;

  mutable std::mutex mtx_;  // guards all below
  std::vector<Member> radas_;
  int master_ = 0;
  std::map<std::string, User> users_;
  std::vector<rada::FileServerCommand> commands_;
};

}  // namespace vorl::fs::standin
