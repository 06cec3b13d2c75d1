#include "fs/client/fileclient/cc/core/startup.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_thr.h"

namespace vorl::fs {

std::mutex clientInitMutex;

namespace {

using Params = ClusterClientInitParams;

constexpr auto ThisFile = TraceFile::CoreStartup;
constexpr int MaxBindAttempts = 300;
constexpr int MinRpcTimeout = 30;
constexpr int MinPoolPages = 2560;
constexpr uint64_t MiB = 1 << 20;

std::atomic<bool> clientInit{false};
bool commonInitDone = false;  // guarded by clientInitMutex, like the next
bool optionsApplied = false;

int StartRpc(bool retryOnBindError) {
  for (int attempt = 1;; ++attempt) {
    const int result = RpcThr::Initialize({.disableVmSplice = true});
    if (result >= 0) return 0;
    if (!retryOnBindError || result != -EADDRINUSE || attempt == MaxBindAttempts) {
      TellHost("Failed to initialize Rpc, error %s(%d)\n", STRERROR(-result), result);
      return result;
    }
    Clock::Get().SleepFor(1000);
  }
}

// Text that is no number counts as 0.
int Decimal(const char* text) {
  return std::clamp<long long>(strtoll(text, nullptr, 10), INT_MIN, INT_MAX);
}

template <class T>
void SetIfPositive(Setting<T>& setting, int value, uint64_t unit = 1) {
  if (value > 0) setting = value * unit;
}

int MakePagePool(Params* params) {
  if (params->memPoolSize > 0) params->memPoolSize = std::max(params->memPoolSize, MinPoolPages);
  int pages, raPages;
  getEnvShMemVariables(std::max(params->memPoolSize, 0), &pages, &raPages);
  GTRACE(Client, DEBUG, "shmemsize: %d raSize: %d", pages, raPages);
  const int err = StartPagePool(pages, raPages);
  if (err) {
    TellHost("shmem init of %d pages failed, error: %s(%d)\n", pages, STRERROR(err), err);
  }
  return err;
}

void ApplyRequestOptions(const Params& params) {
  if (params.rpcTimeout >= MinRpcTimeout) SetRpcTimeout(params.rpcTimeout);
  GTRACE(Client, DEBUG, "connect timeout value : %d\n", params.connectTimeout);
  if (params.connectTimeout > 0) {
    RpcBinding::connectTimeoutMillis_ =
        std::min(params.connectTimeout, RpcBinding::timeoutSeconds_ * 1000);
  }
  if (!params.hardMount) DisableHardMount(true);
  if (const char* seconds = getenv("VORL_CIDCACHE_EXPIRE_SECS")) {
    SetExpireCidCacheInSecs(Decimal(seconds));
    GTRACE(Client, DEBUG, "CidCache expiry = %lld", expireCidCacheInSecs.load());
  }
  SetIfPositive(slowOpsTraceThreshold, params.slowOpsThreshold);

  resolveUserAtServer = params.resolveUserAtServer;
  uidCacheTimeoutMillis = std::min(params.uidCacheTimeoutSeconds, UINT64_MAX / 1000) * 1000;
  if (params.uidCacheTimeoutSeconds == 0) {
    GTRACE(Client, INFO, "Uid cache is disabled");
  } else {
    GTRACE(Client, INFO, "Uid cache timeout set to %d seconds", params.uidCacheTimeoutSeconds);
  }
}

void ApplyFileOptions(const Params& params) {
  if (params.disableLocalIO) configuredLocalIO = false;
  aggregateWrites = params.aggregateWrites;
  idleFlusherEnabled = params.idleFlusherEnabled;
  idleFlusherTimeout = params.idleFlusherTimeout;
  flushUnaligned = params.flushUnaligned;
  if (params.flushInline) confFlushInline = true;
}

void ApplyTableOptions(const Params& params) {
  if (const int64_t tablets = int64_t{params.tabletLruLimitKB} * 8; tablets > 513) {
    TabletLRUlimit = tablets;
    GTRACE(Client, DEBUG, "Configuring tablet lru limit to %d", tablets);
  } else if (tablets > 0) {
    GTRACE(Client, DEBUG, "Ingnoring config for tablet lru limit as %d", tablets);
  }
  SetIfPositive(TARGET_PUTBUFFER_SIZE, params.dbPutBufSize);
  SetIfPositive(PUT_BUFFER_MEMORY_THRESHOLD, params.dbPutThresholdMB, MiB);
  SetIfPositive(UNCALLED_PUTS_THRESHOLD, params.dbPutThresholdMB, MiB);
  SetIfPositive(PUT_BUFFER_PERIODIC_FLUSH_INTERVAL, params.dbPutThresholdSec);
  SetIfPositive(TABLE_SCHEMA_TTL_MILLIS, params.dbTableSchemaTTLMillis);
  SetIfPositive(TABLET_MAP_TTL_MILLIS, params.dbTabletMapTTLMillis);
  SetIfPositive(TABLE_CACHE_MAX_LRU_SIZE, params.dbTableCacheMaxLruSizeMB, MiB);
  SetIfPositive(TABLE_CACHE_MAX_SIZE, params.dbTableCacheMaxSizeMB, MiB);
  TABLE_CACHE_MAX_LRU_SIZE = std::min<uint64_t>(TABLE_CACHE_MAX_LRU_SIZE, TABLE_CACHE_MAX_SIZE);
  GTRACE(Client, DEBUG,
         "PutBuffer memory threshold = %llu MB, flush interval = %lld secs, bufferSize =  %lld "
         "bytes",
         PUT_BUFFER_MEMORY_THRESHOLD / MiB, PUT_BUFFER_PERIODIC_FLUSH_INTERVAL.load(),
         TARGET_PUTBUFFER_SIZE.load());
  GTRACE(Client, DEBUG, "Schema ttl = %llu milliseconds", TABLE_SCHEMA_TTL_MILLIS.load());
  GTRACE(Client, DEBUG, "TabletMap ttl = %llu milliseconds", TABLET_MAP_TTL_MILLIS.load());
  GTRACE(Client, DEBUG, "tableCacheMaxLruSize = %lld bytes", TABLE_CACHE_MAX_LRU_SIZE.load());
  GTRACE(Client, DEBUG, "tableCacheMaxSize = %lld bytes", TABLE_CACHE_MAX_SIZE.load());

  SetIfPositive(BLQueueSize, params.blQueueSizeMB, MiB);
  SetIfPositive(BLflags, params.blFlags);
  GTRACE(Client, DEBUG, "BulkLoader queueSz= %lldMB flags=%lld", BLQueueSize / MiB, BLflags.load());

  numThreadPoolThreads = params.numThreadPoolThreads;
  maxThreadPoolQueueSize = params.maxThreadPoolQueueSize;
  maxThreadPoolBatchSize = params.maxThreadPoolBatchSize;
  numHighPriThreadPoolThreads = params.highPriThreadPoolThreads;
}

}  // namespace

int StartClientProcess(JNIEnv* env, Params* params, bool initRpcServer) {
  if (!clientInit) {
    const LogAfterwards afterwards;
    const StartLock hold;
    if (!clientInit) {
      Params defaults;
      if (!params) params = &defaults;
      if (const int err = common_init(initRpcServer, params->bindRetries)) return err;
      if (const int err = StartClusterTable()) return err;
      hadoop_common_init(env, params);
      clientInit = true;
    }
  }
  RecordJavaVm(env);
  return 0;
}

int common_init(bool initRpcServer, bool retryOnBindError) {
  InitGT(nullptr, nullptr, 64);
  if (initRpcServer) {
    if (const int err = StartRpc(retryOnBindError)) return err;
  }
  if (commonInitDone) return 0;

  uint32_t ip = 0;
  RpcThr::GetLocalIpAddresses(&ip, 1);
  const uint32_t pid = getpid();
  ReadaheadClientId = uint64_t{ip} << 32 | pid;
  ScanaheadClientId = uint64_t{ip} << 32 | pid << 16;
  SetRpcTimeout(300);

  int shmid;
  if (Stats* shared = Stats::CreateAnonymousShm(sizeof(Stats), &shmid, StatsProcessIdClient)) {
    SetClientStats(shared);
  } else {
    GTRACE(Client, WARN, "Failed to allocate shared memory for saving client statistics");
  }
  commonInitDone = true;
  return 0;
}

int StartClusterTable() {
  if (ccp) return 0;
  auto table = std::make_unique<FCClusterConfParser>(ClusterClient::PutClient);
  if (const int err = table->shortage()) return err;
  ccp = table.release();
  return 0;
}

int hadoop_common_init(JNIEnv* env, Params* params) {
  if (optionsApplied) return 0;
  ClusterClient::SetTracing(params->allTrace.c_str());
  ApplyRequestOptions(*params);
  ApplyFileOptions(*params);
  ApplyTableOptions(*params);
  checkAndSetPrivilegedProcess();
  RecordJavaVm(env);
  // The pools can be made only once, so they come last: if memory is short before, all of this is
  // tried again.
  const int err = MakePagePool(params);
  StartWriterPool(params->numWriters);
  optionsApplied = true;
  return err;
}

void getEnvShMemVariables(int defSize, int* finalSize, int* raSize) {
  *finalSize = defSize;
  if (const char* text = getenv("VORL_CLIENT_SHMEM")) {
    if (Decimal(text) >= MinPoolPages) {
      *finalSize = Decimal(text);
    } else {
      GTRACE(Client, ERROR, "Minimum value for VORL_CLIENT_SHMEM is 2560 pages (i.e, 20 MB)");
    }
  }
  const char* const text = getenv("VORL_CLIENT_RASHARE");
  int share = text ? Decimal(text) : 0;
  if (share < 0 || share > 100) {
    GTRACE(Client, ERROR,
           "Invalid value for env variable VORL_CLIENT_RASHARE, value should be between 0 to 100 "
           "percentage");
    share = 0;
  }
  *raSize = std::min<int64_t>(*finalSize, *finalSize * (share / 100.0f));
}

void checkAndSetPrivilegedProcess() {
  const char* const daemon = getenv("VORL_DAEMON");
  if (daemon && *daemon && strcmp(daemon, VORL_PRIVILEGED_DAEMON) == 0) isPrivilegedProcess = true;
}

int SetRpcTimeout(int seconds) {
  if (seconds < MinRpcTimeout) {
    TellHost("seconds should be either 0 or >= %d \n", MinRpcTimeout);
    errno = EINVAL;
    return -1;
  }
  const int perAttempt = (seconds - 2) / 3;
  if (perAttempt > RpcBinding::MaxTimeout) return -1;
  RpcBinding::timeoutSeconds_ = perAttempt;
  return 0;
}

}  // namespace vorl::fs
