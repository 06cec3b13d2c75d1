#include "fs/client/fileclient/cc/core/ticket_monitor.h"

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreTicketMonitor;

}  // namespace

TicketMonitor::TicketMonitor(ClusterClient* client, uint64_t seenLoads)
    : client_(client), seenLoads_(seenLoads) {
  const int err = thread_.Start([this] {
    while (thread_.Pause(PeriodMillis)) {
      // Nobody waits for the servers: one that hangs would hold up the next ticket.
      if (ReadNewTicket()) RpcBinding::RefreshTicketOnAllBinding();
    }
  });
  if (err) {
    GTRACE(Client, ERROR, "StartMonitorThread : Monitor thread start failed %s (%d)", STRERROR(err),
           err);
  }
}

bool TicketMonitor::ReadNewTicket() {
  const uint64_t loads = Security::GetSecurityInstance()->TicketFileLoads();
  if (loads == seenLoads_) return false;
  if (const int err = client_->UpdateCredentials()) {
    GTRACE(Client, ERROR, "Failed to read credential from new ticket err %d", err);
    return false;
  }
  seenLoads_ = loads;
  return true;
}

}  // namespace vorl::fs
