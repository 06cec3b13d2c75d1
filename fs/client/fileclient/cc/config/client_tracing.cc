#include "fs/client/fileclient/cc/config/client_tracing.h"

#include <strings.h>

#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

using M = TraceModule;
constexpr uint8_t ClientModules[] = {
    M::Cidcache,
    M::Client,
    M::Fidcache,
    M::Fidmap,
    M::Inode,
    M::JniCommon,
    M::Shmem,
    M::Table,
    M::FSCommon,
    M::LibHdfsApi,
    M::LibHdfsApiSupport,
    M::LibHdfsFCClusterConf,
    M::Tabletcache,
    M::BulkLoadClient,
    M::ApiCommon,
    M::StreamsClient,
    M::StreamsProducer,
    M::StreamsListener,
    M::FuseAPI,
    M::Fuse,
    M::Fusell,
    M::FuseOps,
    M::FuseMonitor,
    M::FuseIno,
    M::NFSExport,
    M::NFSHandle,
};

constexpr const char* Levels[] = {"FATAL", "ERROR", "WARN", "INFO", "DEBUG", "DEFAULT"};
static_assert(std::size(Levels) == GTrace::DefaultLevel + 1);

constexpr uint8_t PrintAtOnce = 1;

}  // namespace

void SetClientTracing(const char* level) {
  GTrace* trace = GT;
  if (!trace) return;
  for (uint8_t i = 0; i < std::size(Levels); ++i) {
    if (strcasecmp(level, Levels[i]) != 0) continue;
    for (const uint8_t module : ClientModules) GTrace::SetModuleLevel(module, i);
    for (GTraceSingleThread& buffer : trace->Buffers()) buffer.SetMode(PrintAtOnce);
  }
}

}  // namespace vorl::fs
