#include "fs/client/fileclient/cc/location/posixclient.h"

#include <errno.h>

#include <algorithm>
#include <string>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/hostname.h"
#include "fs/client/fileclient/cc/location/nfsmonitor.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/build_version.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationPosixclient;

// How often a heartbeat looks whether the host's network has changed.
constexpr int HeartbeatsPerDeviceCheck = 8;
// A check that takes longer is logged, for it delays the heartbeat.
constexpr uint64_t MaxDeviceCheckMillis = 4000;

void FillClientInfo(const char* mntPath, int type, const std::string& owner,
                    rada::PosixClientInfo* info) {
  info->set_clienttype(type == 0 ? rada::TANVEL : type == 1 ? rada::MORIX : rada::QUELDAN);
  info->set_owner(owner);
  info->set_mountpath(mntPath);
}

void AddLocalAddresses(rada::FileServerRegisterRequest* request) {
  uint32_t ips[RpcBinding::MaxIps];
  const int count = RpcThr::GetLocalIpAddresses(ips, RpcBinding::MaxIps);
  for (int i = 0; i < count; ++i) {
    IPAddress* const address = request->add_serveraddresses();
    address->set_host(ips[i]);
    address->set_hostname(request->hostname());
  }
}

// Makes an id for a client. The client gets the same id when it starts again. Other clients have
// another mount path or another address. But two mounts in Docker containers may have both in
// common, and then get the same id.
uint64_t DeriveId(const std::string& mntPath, const rada::FileServerRegisterRequest& request) {
  constexpr uint32_t Seed = 0x7fffffff;
  const uint64_t hash = MurmurHash64A(mntPath.data(), mntPath.size(), Seed);
  const auto& addresses = request.serveraddresses();
  const uint32_t ip = addresses.empty() ? 0 : addresses[0].host();
  return (hash & INT64_MAX) ^ ip;
}

void PopulateDeviceInfo(const std::vector<NetworkDevice>& devices,
                        rada::FileServerRegisterRequest* request) {
  for (const NetworkDevice& device : devices) {
    InterfaceInfo* const info = request->add_devices();
    info->set_serverid(request->fileserverid());
    info->set_hostname(request->hostname());
    info->set_devicename(device.name);
    info->set_macaddress(device.macAddress);
    if (device.ip == 0) continue;
    info->set_ip(device.ip);
    info->set_netmask(device.netmask);
  }
}

}  // namespace

PosixClient::PosixClient(CidCache* cidCache)
    : cidCache_(cidCache), nfsMonitor_(std::make_unique<NfsMonitor>(cidCache->clusterName())) {}

PosixClient::~PosixClient() = default;

int PosixClient::RegisterPosixClient(const char* mntPath, int posixClientType, uint64_t* fsId,
                                     bool* shutdown, bool registerAsNfs, int hbInterval) {
  const int err = Register(mntPath, posixClientType, fsId, shutdown, registerAsNfs, hbInterval);
  if (err) *shutdown = true;
  return err;
}

int PosixClient::Register(const char* mntPath, int posixClientType, uint64_t* fsId, bool* shutdown,
                          bool registerAsNfs, int hbInterval) {
  CidCacheOwner& client = *cidCache_->client();
  rada::FileServerRegisterRequest request;
  if (const int err = ReadHostname(request.mutable_hostname())) return err;
  AddLocalAddresses(&request);
  if (*fsId == 0) *fsId = DeriveId(mntPath, request);
  request.set_fileserverid(*fsId);
  request.set_buildversion(getVorlBuildVersion());
  request.set_heartbeatintervalmillisec(hbInterval * 1000);
  request.set_nfsserver(true);
  if (!registerAsNfs) {
    request.set_registerasclient(true);
    FillClientInfo(mntPath, posixClientType, client.userName(), request.mutable_posixclientinfo());
  } else if (const int err = nfsMonitor_->GenerateNfsMonTicket()) {
    return err;
  }
  const std::vector<NetworkDevice> devices = SelectDevices(readNetworkLinks_());
  PopulateDeviceInfo(devices, &request);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  stats_.Fill(request.mutable_hbstats());

  // The reply brings keys of the cluster, too. A client has no use for them.
  rada::FileServerRegisterResponse reply;
  if (const int err = SendRegistration(request, mntPath, &reply)) return err;
  devices_ = devices;
  if (registerAsNfs || reply.isposixclientsupported()) {
    nfsMonitor_->HandleFileServerCmds(reply.fileservercmds());
  } else {
    *shutdown = true;
  }
  return 0;
}

int PosixClient::SendRegistration(const rada::FileServerRegisterRequest& request,
                                  const char* mntPath, rada::FileServerRegisterResponse* reply) {
  constexpr RadaPolicy Policy = {
      .procedure = rada::FileServerRegisterProc,
      .function = "RegisterPosixClient",
      .what = "Registration RPC",
      .maxNoMaster = 3,
      .mayBeUnknown = true,
      .takesTime = true,
  };
  RadaAttempt last = {};
  const int result =
      cidCache_->rada().MakeRADARpcCall(Policy, request, reply, [&](const RadaAttempt& attempt) {
        last = attempt;
        GTRACE(Cidcache, INFO,
               "Registering to RADA %lld.%lld.%lld.%lld:%lld, return %lld, with mount path %s, "
               "user %s return ",
               PEER_ARGS(attempt.rada), attempt.err, mntPath, cidCache_->client()->userName());
        if (attempt.err == ENOSYS) {
          GTRACE(Cidcache, ERROR,
                 "Registration RPC failed possibly due to use of non impersonated ticket. Please "
                 "use an impersonated ticket");
        } else if (attempt.err) {
          GTRACE(Cidcache, ERROR,
                 "Registration for mount path %s RPC error %s(%lld) to RADA "
                 "%lld.%lld.%lld.%lld:%lld failed",
                 mntPath, STRERROR(attempt.err), attempt.err, PEER_ARGS(attempt.rada));
        }
      });
  if (result) {
    GTRACE(Cidcache, ERROR,
           "Heartbeating to RADA %lld.%lld.%lld.%lld:%lld failed with err %lld, status %lld",
           PEER_ARGS(last.rada), last.err, last.status);
  }
  return result;
}

int PosixClient::PosixClientHeartbeat(uint64_t fsId, bool* reregister, bool heartbeatAsNfs) {
  bool isOutdated = ++numHeartBeats_ % HeartbeatsPerDeviceCheck == 0 && ChangeInDeviceInfo();
  const int err = isOutdated ? GiveUpAddresses() : SendHeartbeat(fsId, heartbeatAsNfs, &isOutdated);
  if (isOutdated && reregister) {
    *reregister = true;
    numHeartBeats_ = 0;
  }
  return err;
}

// Answers whether the host's devices have changed since the last check. Remembers the new ones.
bool PosixClient::ChangeInDeviceInfo() {
  const uint64_t start = Clock::Get().SteadyMillis();
  std::vector<NetworkDevice> devices = SelectDevices(readNetworkLinks_());
  const uint64_t millis = Clock::Get().SteadyMillis() - start;
  if (millis > MaxDeviceCheckMillis) {
    GTRACE(Cidcache, ERROR, "*** PopulateDeviceInfo() took %f seconds ***", millis / 1000.0);
  }
  const bool areKnown =
      std::is_permutation(devices.begin(), devices.end(), devices_.begin(), devices_.end());
  devices_ = std::move(devices);
  return !areKnown;
}

int PosixClient::GiveUpAddresses() {
  GTRACE(Cidcache, DEBUG,
         "Change in device information. Relenquish all vips and re-register with RADA");
  NFSMonRequest request;
  request.add_fileservercmds()->set_work(rada::FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS);
  return nfsMonitor_->SendReqToNfsMon(request);
}

int PosixClient::SendHeartbeat(uint64_t fsId, bool heartbeatAsNfs, bool* reregister) {
  constexpr RadaPolicy Policy = {
      .procedure = rada::FileServerHeartbeatProc,
      .function = "PosixClientHeartbeat",
      .what = "Heartbeat RPC",
      .masterFirst = true,
      .maxNoMaster = 3,
      .takesTime = true,
  };
  rada::FileServerHeartbeatRequest request;
  request.set_fileserverid(fsId);
  request.set_nfsserver(true);
  if (!heartbeatAsNfs) request.set_nfsclientheartbeat(true);
  *request.mutable_failedvips() = nfsMonitor_->failedVips();
  if (const int err = cidCache_->client()->AddCredentials(request.mutable_creds())) return err;
  stats_.Fill(request.mutable_hbstats());

  rada::FileServerHeartbeatResponse reply;
  const int err =
      cidCache_->rada().MakeRADARpcCall(Policy, request, &reply, [](const RadaAttempt& attempt) {
        if (attempt.err) {
          GTRACE(Cidcache, ERROR,
                 "Heartbeat RPC error %s(%lld) to RADA %lld.%lld.%lld.%lld:%lld failed",
                 STRERROR(attempt.err), attempt.err, PEER_ARGS(attempt.rada));
        } else if (attempt.status == ESRCH || attempt.status == EROFS) {
          GTRACE(Cidcache, INFO, "Heartbeating to RADA %lld.%lld.%lld.%lld:%lld, return %lld",
                 PEER_ARGS(attempt.rada), attempt.status);
        } else if (attempt.status) {
          GTRACE(Cidcache, ERROR,
                 "Heartbeating to RADA %lld.%lld.%lld.%lld:%lld failed with status %lld",
                 PEER_ARGS(attempt.rada), attempt.status);
        }
      });
  if (err) return err;
  // The location service has got the heartbeat, so this succeeds even if a command fails.
  *reregister = nfsMonitor_->HandleFileServerCmds(reply.fileservercmds());
  return 0;
}

}  // namespace vorl::fs
