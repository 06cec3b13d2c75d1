#include "fs/client/fileclient/cc/location/heartbeatstats.h"

#include <algorithm>
#include <iterator>

#include "fs/common/clock.h"
#include "fs/common/trace/trace_buffer.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

uint64_t IdlePercent(const CpuStats& now, const CpuStats& former) {
  constexpr uint64_t Most = 99;
  const uint64_t passed = now.uptime - former.uptime;
  return passed == 0 ? Most : std::min(Most, (now.idle - former.idle) * 100 / passed);
}

void FillNetwork(const NetworkStats& now, const NetworkStats& former,
                 rada::FileServerHeartbeatStats* stats) {
  uint64_t bytesIn = 0, bytesOut = 0, pktsIn = 0, pktsOut = 0;
  // The first interface that never got anything ends the list.
  for (size_t i = 0; i < std::size(now.bytesIn) && now.bytesIn[i] != 0; ++i) {
    bytesIn += now.bytesIn[i] - former.bytesIn[i];
    bytesOut += now.bytesOut[i] - former.bytesOut[i];
    pktsIn += now.pktsIn[i] - former.pktsIn[i];
    pktsOut += now.pktsOut[i] - former.pktsOut[i];
  }
  stats->set_networkbytesrecd(bytesIn);
  stats->set_networkbytesxmit(bytesOut);
  stats->set_pktsin(pktsIn);
  stats->set_pktsout(pktsOut);
}

}  // namespace

void HeartbeatStats::Fill(rada::FileServerHeartbeatStats* stats) {
  // A client has no disks to offer.
  serverStats->fsadd = {};
  stats->set_servercapacitysizemb(0);
  stats->set_serveravailablesizemb(0);
  stats->set_serverusedsizemb(0);

  const Stats now = *serverStats;
  const timeval time = Clock::Get().WallTime();
  stats->mutable_servertime()->set_sec(time.tv_sec);
  stats->mutable_servertime()->set_husec(time.tv_usec / 100);

  stats->set_cpuidle(IdlePercent(now.cpu, former_.cpu));
  stats->set_cpucount(now.cpu.cpuCount);
  stats->set_cpusystem(now.cpu.sys);
  stats->set_cpunice(now.cpu.nice);
  stats->set_cpuuser(now.cpu.user);

  stats->set_memorytotalmb(now.mem.totalMB);
  stats->set_memoryusedmb(now.mem.usedMB);
  stats->set_memorycached(now.mem.cached);
  stats->set_memoryshared(now.mem.shared);
  stats->set_memorybuffers(now.mem.buffers);
  stats->set_swaptotal(now.mem.swapTotal);
  stats->set_swapfree(now.mem.swapFree);

  FillNetwork(now.netw, former_.netw, stats);

  stats->set_loadoneperc(now.load.load_one_perc);
  stats->set_loadfiveperc(now.load.load_five_perc);
  stats->set_procrun(now.load.proc_run);

  stats->set_rpccount(now.rpc.callsRecd - former_.rpc.callsRecd);
  stats->set_rpcinbytes(now.rpc.bytesRecd - former_.rpc.bytesRecd);
  stats->set_rpcoutbytes(now.rpc.bytesSent - former_.rpc.bytesSent);

  stats->set_diskcount(now.disk.diskCount);
  stats->set_diskreadops(now.disk.readOps - former_.disk.readOps);
  stats->set_diskreadkbytes(now.disk.readKBytes - former_.disk.readKBytes);
  stats->set_diskwriteops(now.disk.writeOps - former_.disk.writeOps);
  stats->set_diskwritekbytes(now.disk.writeKBytes - former_.disk.writeKBytes);
  stats->set_localdiskflags(now.localdisk.flags);

  stats->set_ttmapslots(now.tt.totalMapSlots);
  stats->set_ttmapused(now.tt.runningMaps);
  stats->set_ttreduceslots(now.tt.totalReduceSlots);
  stats->set_ttreduceused(now.tt.runningReducers);

  if (GTraceSingleThread::debugTraceEnabled_) stats->set_debugloglevel(true);
  former_ = now;
}

}  // namespace vorl::fs
