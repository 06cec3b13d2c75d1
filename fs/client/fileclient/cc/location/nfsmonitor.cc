#include "fs/client/fileclient/cc/location/nfsmonitor.h"

#include <netinet/in.h>

#include "fs/common/security/kefs_utils_ticket.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_thr.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationNfsmonitor;

}  // namespace

int NfsMonitor::GenerateNfsMonTicket() {
  if (nfsMonTicketPresent_) return 0;
  const bool isSecure =
      Security::GetSecurityInstance()->vorlClusterOptions().IsSecurityEnabled(clusterName_.c_str());
  const int err = isSecure ? PopulateKefsUtilsTicket() : 0;
  if (err) {
    GTRACE(Cidcache, ERROR, "Could not generate the ticket to communicate to nfsmon, err %d", err);
  }
  nfsMonTicketPresent_ = err == 0;
  return err;
}

int NfsMonitor::SendReqToNfsMon(const NFSMonRequest& request) {
  const uint32_t localhost = INADDR_LOOPBACK;
  RpcBinding* const monitor = RpcBinding::GetBindingTo(1, &localhost, port_, clusterName_.c_str(),
                                                       {.keyType = KefsUtilKey});
  NFSMonResponse reply;
  const int err =
      RpcThr::SendRequest(monitor, NFSServerMonitorProgramId, NFSMonProc, &request, &reply);
  if (err || reply.status()) {
    GTRACE(Cidcache, ERROR, "NFSMonProc failed with status %lld, err %lld",
           err ? 0 : reply.status(), err);
    return err ? err : reply.status();
  }
  savedMonResp_.Swap(&reply);
  return 0;
}

bool NfsMonitor::HandleFileServerCmds(
    const google::protobuf::RepeatedPtrField<rada::FileServerCommand>& commands) {
  if (commands.empty()) GTRACE(Cidcache, DEBUG, "No commands are sent in the heartbeat");
  using Command = rada::FileServerCommand;
  bool reregister = false;
  NFSMonRequest forNfsMon;
  for (const Command& command : commands) {
    switch (command.work()) {
      case Command::NO_WORK:
      case Command::VOLUME_PROPERTIES:
        break;
      case Command::SERVER_REGISTRATION:
        GTRACE(Cidcache, INFO, "RADA asked to reregister");
        reregister = true;
        break;
      case Command::RELINQUISH_ALL_VIPS_REREG:
        GTRACE(Cidcache, INFO, "RADA asked to relenquish all ips and reregister");
        reregister = true;
        *forNfsMon.add_fileservercmds() = command;
        break;
      case Command::TAKEOVER_VIRTUAL_IP:
      case Command::RELINQUISH_VIRTUAL_IP:
      case Command::RELINQUISH_ALL_VIRTUAL_IPS:
        *forNfsMon.add_fileservercmds() = command;
        break;
      default:
        GTRACE(Cidcache, WARN, "Unknown command received from RADA %d", command.work());
    }
  }
  if (forNfsMon.fileservercmds_size() > 0) SendReqToNfsMon(forNfsMon);
  return reregister;
}

}  // namespace vorl::fs
