#include "fs/client/fileclient/cc/core/client_stats.h"

#include <atomic>

#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constinit Stats privateStats{};
constinit std::atomic<Stats*> currentStats{&privateStats};

constexpr int Any = -1;

struct Counted {
  int program;
  int procedure;
  StatsCounter ClientStats::* inProgress;
  StatsCounter ClientStats::* completed;
};

#define COUNTERS(kind) &ClientStats::kind##rpcsinprogress, &ClientStats::kind##rpcscompleted
constexpr Counted Kinds[] = {
    {Any, Any, &ClientStats::rpcsinprogress, &ClientStats::totalrpcscompleted},
    {FileServerProgramId, Any, COUNTERS(fs)},
    {FileServerProgramId, CreateProc, COUNTERS(create)},
    {FileServerProgramId, UnlinkProc, COUNTERS(unlink)},
    {FileServerProgramId, PathWalkPlusProc, COUNTERS(pathwalk)},
    {FileServerProgramId, FileReadProc, COUNTERS(read)},
    {FileServerProgramId, FileReadMCProc, COUNTERS(read)},
    {FileServerProgramId, FileWriteProc, COUNTERS(write)},
    {FileServerProgramId, FileWriteMCProc, COUNTERS(write)},
    {DBServerProgramId, PutProc, COUNTERS(put)},
    {DBServerProgramId, ScanProc, COUNTERS(scan)},
    {DBServerProgramId, GetProc, COUNTERS(get)},
    {DBServerProgramId, IncrementProc, COUNTERS(incr)},
    {DBServerProgramId, AppendProc, COUNTERS(app)},
    {DBServerProgramId, MultiTabletGetProc, COUNTERS(multitabletget)},
    {DBServerProgramId, GetTableSchemaProc, COUNTERS(schema)},
    {DBServerProgramId, ColumnFamilyScanProc, COUNTERS(cfscan)},
    {QuibraServerProgramId, MessageFetchProc, COUNTERS(messagefetch)},
};
#undef COUNTERS

bool Counts(const Counted& kind, int program, int procedure) {
  return (kind.program == Any || kind.program == program) &&
         (kind.procedure == Any || kind.procedure == procedure);
}

}  // namespace

Stats& clientStats() {
  return *currentStats.load(std::memory_order_acquire);
}

void SetClientStats(Stats* stats) {
  currentStats = stats;
}

void ClientStatsRpcStart(uint16_t progId, uint16_t procId) {
  ClientStats& stats = clientStats().client;
  for (const Counted& kind : Kinds) {
    if (Counts(kind, progId, procId)) ++(stats.*kind.inProgress);
  }
}

void ClientStatsRpcEnd(uint16_t progId, uint16_t procId) {
  ClientStats& stats = clientStats().client;
  for (const Counted& kind : Kinds) {
    if (!Counts(kind, progId, procId)) continue;
    --(stats.*kind.inProgress);
    ++(stats.*kind.completed);
  }
}

}  // namespace vorl::fs
