#include "fs/client/fileclient/cc/core/ticket_monitor.h"

#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreTicketMonitor;

}  // namespace

struct TicketMonitor::Process {
  std::mutex mtx;  // guards all below, and is held while the ticket file is read
  std::vector<TicketMonitor*> monitors;
  uint64_t shownLoads = 0;  // Security::TicketFileLoads() when the bindings got their ticket
};

// Never destroyed: threads may look as the process ends.
TicketMonitor::Process& TicketMonitor::OfProcess() {
  static auto& process = *new Process;
  return process;
}

TicketMonitor::TicketMonitor(ClusterClient* client) : client_(client) {
  {
    std::lock_guard<std::mutex> hold(OfProcess().mtx);
    OfProcess().monitors.push_back(this);
  }
  const int err = thread_.Start([this] {
    while (thread_.Pause(PeriodMillis)) Look();
  });
  if (err) {
    GTRACE(Client, ERROR, "StartMonitorThread : Monitor thread start failed %s (%d)", STRERROR(err),
           err);
  }
}

TicketMonitor::~TicketMonitor() {
  thread_.Stop();
  std::lock_guard<std::mutex> hold(OfProcess().mtx);
  std::erase(OfProcess().monitors, this);
}

void TicketMonitor::Look() {
  Process& process = OfProcess();
  std::lock_guard<std::mutex> hold(process.mtx);
  if (process.monitors.empty()) return;
  const uint64_t loads = Security::GetSecurityInstance()->TicketFileLoads();
  bool isOfUse = false;
  for (TicketMonitor* monitor : process.monitors) {
    if (monitor->seenLoads_ != loads) {
      if (const int err = monitor->client_->UpdateCredentials()) {
        GTRACE(Client, ERROR, "Failed to read credential from new ticket err %d", err);
        continue;
      }
      monitor->seenLoads_ = loads;
    }
    isOfUse = true;
  }
  if (!isOfUse || process.shownLoads == loads) return;
  // This doesn't wait for the servers: one that hangs would delay the next ticket.
  RpcBinding::RefreshTicketOnAllBinding();
  process.shownLoads = loads;
}

}  // namespace vorl::fs
