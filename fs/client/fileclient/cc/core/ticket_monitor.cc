#include "fs/client/fileclient/cc/core/ticket_monitor.h"

#include <atomic>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreTicketMonitor;

// Security::TicketFileLoads() at the last look that has ended.
constinit std::atomic<uint64_t> lookedAtLoads{0};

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
  if (isOfUse && process.shownLoads != loads) {
    // This doesn't wait for the servers: one that hangs would delay the next ticket.
    RpcBinding::RefreshTicketOnAllBinding();
    process.shownLoads = loads;
  }
  // Set last, so that requests which end meanwhile wait for the clients' new user. It is also set
  // if a client can't use the ticket. Then the monitors try again, and not each request.
  lookedAtLoads = loads;
}

void TicketMonitor::LookIfFileWasRead() noexcept {
  if (Security::GetSecurityInstance()->TicketFileLoadsSoFar() == lookedAtLoads) return;
  // In a forked child, a thread that only the parent has may hold the lock.
  if (!IsForkedChild()) CodeOf([] { return Look(), 0; });
}

}  // namespace vorl::fs
