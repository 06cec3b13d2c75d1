#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/core/client_thread.h"

namespace vorl::fs {

class ClusterClient;

// Notices a renewed ticket, and gives it to its client and to all bindings.
//
// Owned by the client of a secure cluster.
class TicketMonitor {
 public:
  // `seenLoads`: Security::TicketFileLoads() before the client read its ticket.
  TicketMonitor(ClusterClient* client, uint64_t seenLoads);

 private:
  static constexpr uint64_t PeriodMillis = 30'000;

  bool ReadNewTicket();

  ClusterClient* const client_;
  uint64_t seenLoads_;  // the thread's own
  ClientThread thread_;
};

}  // namespace vorl::fs
