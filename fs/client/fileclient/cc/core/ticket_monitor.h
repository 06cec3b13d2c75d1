#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/core/client_thread.h"

namespace vorl::fs {

class ClusterClient;

// Notices a new ticket, and gives it to all clients and all bindings of the process. The ticket may
// be another user's. Then no client may go on as the former user, for all clients share the
// bindings.
//
// Owned by the client of a secure cluster.
class TicketMonitor {
 public:
  // The client gets its first ticket from the next Look().
  explicit TicketMonitor(ClusterClient* client);
  ~TicketMonitor();

  // Looks for a new ticket now. Each monitor does it every 30 seconds; call it before you hand
  // out a client. Any thread may do so. It may read a file, but waits for no server.
  static void Look();
  // Does the same if the ticket file has been read anew since the last look, and else costs next to
  // nothing. Call it after each request. If the request needed a new connection, that has logged in
  // with the newest ticket, and the next request must name that ticket's user.
  static void LookIfFileWasRead() noexcept;

 private:
  static constexpr uint64_t PeriodMillis = 30'000;

  struct Process;
  static Process& OfProcess();

  ClusterClient* const client_;
  // Security::TicketFileLoads() when the client got its ticket. Guarded by Process::mtx.
  uint64_t seenLoads_ = 0;
  ClientThread thread_;
};

}  // namespace vorl::fs
