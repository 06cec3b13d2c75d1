#include "fs/client/fileclient/cc/paths/init.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/read_ahead.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/client/fileclient/cc/tableops/api_user.h"
#include "fs/common/host/log_line.h"
#include "fs/common/host/shortage.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/install_root.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

using Params = ClusterClientInitParams;

constexpr int DefaultRAThreads = 10;
constexpr int MaxBatchSize = 1024;

// Set under clientInitMutex. That also guards the three variables below, and Startup() until
// `started` is set.
std::atomic<bool> started{false};
bool optionsRead = false;
bool g_skipCoreSiteXml = false;
int hdfsNumWriterThreads = 0;  // 0: not chosen
// Made when the library is loaded. If a thread made it when it first needs it, a child that is
// forked meanwhile would wait for that thread for ever.
StartupOptions& startupOptions = *new StartupOptions;

template <auto Member>
bool SetAnyNumber(Params& params, const char* value) {
  return SetNumber<Member, INT32_MIN>(params, value);
}

// An id of 2^31 or more becomes the negative number with the same bits.
template <auto Member>
bool SetId(Params& params, const char* value) {
  params.*Member = static_cast<int>(strtoll(value, nullptr, 10));
  return true;
}

// These keys count in core-site.xml and in dbclient.conf.
constexpr ConfKey<Params> PoolKeys[] = {
    {"fs.vorl.pool.threads", SetAnyNumber<&Params::numThreadPoolThreads>},
    {"fs.vorl.highpri.pool.threads", SetAnyNumber<&Params::highPriThreadPoolThreads>},
    {"fs.vorl.pool.queue.max_size", SetAnyNumber<&Params::maxThreadPoolQueueSize>},
    {"db.vorl.table.threshold.sec", SetAnyNumber<&Params::tableOpenThresholdSec>},
};

constexpr ConfKey<Params> DbClientKeys[] = {
    {"fs.vorl.threads", SetAnyNumber<&Params::numWriters>},
    {"fs.vorl.pool.batch.size", SetAnyNumber<&Params::maxThreadPoolBatchSize>},
    {"fs.vorl.trace", SetText<&Params::allTrace>},
};

bool SetCappedBatchSize(Params& params, const char* value) {
  if (strtoll(value, nullptr, 10) <= MaxBatchSize) {
    return SetAnyNumber<&Params::maxThreadPoolBatchSize>(params, value);
  }
  params.maxThreadPoolBatchSize = MaxBatchSize;
  TellHost("Capping the thread pool batch size to %d\n", MaxBatchSize);
  return true;
}

constexpr ConfKey<Params> CoreSiteKeys[] = {
    {"fs.vorl.connect.timeout", SetNumber<&Params::connectTimeout, 1>},
    {"fs.vorl.pool.batch.size", SetCappedBatchSize},
    {"db.vorl.putbuffer.threshold.mb", SetAnyNumber<&Params::dbPutThresholdMB>},
    {"db.vorl.putbuffer.threshold.sec", SetAnyNumber<&Params::dbPutThresholdSec>},
    {"db.vorl.tableschema.ttl.millis", SetAnyNumber<&Params::dbTableSchemaTTLMillis>},
    {"db.vorl.tabletmap.ttl.millis", SetAnyNumber<&Params::dbTabletMapTTLMillis>},
    {"db.vorl.tablecache.max_lrusize.mb", SetAnyNumber<&Params::dbTableCacheMaxLruSizeMB>},
    {"db.vorl.tablecache.max_size.mb", SetAnyNumber<&Params::dbTableCacheMaxSizeMB>},
    {"hadoop.spoofed.user.username", SetText<&Params::spoofedUser>},
    {"hadoop.spoofed.user.uid", SetId<&Params::spoofedUid>},
    {"hadoop.spoofed.user.groupname", SetText<&Params::spoofedGroup>},
    {"hadoop.spoofed.user.gid", SetId<&Params::spoofedGid>},
};

constexpr ConfKey<StartupOptions> CleanerKeys[] = {
    {"fs.vorl.stale.client.cleanup.interval", SetNumber<&StartupOptions::staleClientCleanInt, 1>},
};

void SettleWriterThreads(Params* params) {
  if (hdfsNumWriterThreads != 0) params->numWriters = hdfsNumWriterThreads;
  if (params->numWriters < 1) params->numWriters = params->aggregateWrites ? 8 : 64;
  hdfsNumWriterThreads = params->numWriters;
}

// Reads core-site.xml. Changes nothing if it fails.
int parseOptions() {
  int err;
  std::vector<ConfProperty> properties = ReadCoreSite(&err);
  if (IsShortage(err)) return err;
  // Here a property without a value counts for one key only. The cluster table, which reads the
  // same file, knows more such keys.
  std::erase_if(properties, [](const ConfProperty& property) {
    return property.value.empty() &&
           strcasecmp(property.name.c_str(), "hbase.table.namespace.mappings") != 0;
  });
  SiteOptions site;
  ApplySiteProperties(properties, &site);
  if (!site.workingDir.empty() && setWorkingDirectory(site.workingDir.c_str()) != 0) return errno;

  Params& params = Startup().clientInitParams;
  params.fuseChunkSize = site.fuseChunkSize;
  Startup().site = std::move(site);
  ApplyClientProperties(properties, &params);
  ApplyProperties(properties, PoolKeys, &params);
  ApplyProperties(properties, CoreSiteKeys, &params);
  ApplyProperties(properties, CleanerKeys, &Startup());
  SettleWriterThreads(&params);
  return 0;
}

// Does the steps of the start that are left. Each step does nothing if an earlier call or Java has
// done it already.
int StartLocked(const char* logFile, int maxstrlen) {
  if (const int err = InitGT(nullptr, logFile, maxstrlen)) return err;
  if (!optionsRead && !g_skipCoreSiteXml) {
    if (const int err = parseOptions()) return err;
  }
  optionsRead = true;

  Params& params = Startup().clientInitParams;
  if (const int err = apiCommonInitSpoofedUser(params.spoofedUser.c_str(), params.spoofedUid,
                                               params.spoofedGroup.c_str(), params.spoofedGid)) {
    return err;
  }
  if (const int err = common_init(/*initRpcServer=*/true, params.bindRetries)) return err;
  if (const int err = StartClusterTable()) return err;
  hadoop_common_init(nullptr, &params);  // fails without a page pool, but all else works then

  // If one of these threads can't be started, streams work without read-ahead.
  ReadAheadRunner().Start(params.maxRAThreads > 0 ? params.maxRAThreads : DefaultRAThreads);
  if (WorkingDirectory().empty() && setWorkingDirectory(HomeDirectory) != 0) return errno;
  const int interval = Startup().staleClientCleanInt;
  return interval > 0 ? StartStaleClientCleaner(interval) : 0;
}

std::vector<ConfProperty> ReadKeysAndValues(FILE* file) {
  std::vector<ConfProperty> properties;
  for (char line[8192]; fgets(line, sizeof line, file);) {
    char* rest;
    const char* const key = strtok_r(line, "=\n", &rest);
    const char* const value = key ? strtok_r(nullptr, "=\n", &rest) : nullptr;
    if (value) properties.push_back({key, value});
  }
  return properties;
}

void SetWriterThreadsLocked(int threads) {
  hdfsNumWriterThreads = Startup().clientInitParams.numWriters = threads;
}

void SetRpcTimeoutLocked(int seconds) {
  Startup().clientInitParams.rpcTimeout = seconds;
  Startup().clientInitParams.rpcTimeoutOverridden = true;
}

}  // namespace

StartupOptions& Startup() {
  return startupOptions;
}

RARunner& ReadAheadRunner() {
  static RARunner& g_RARunner = *new RARunner;
  return g_RARunner;
}

int init(const char* /*user*/, const char* logFile, int maxstrlen) {
  if (started) return 0;
  const LogAfterwards afterwards;
  const StartLock hold;
  if (started) return 0;
  const int err = std::abs(StartLocked(logFile, maxstrlen));
  started = err == 0;
  return err;
}

int getDbClientConf() {
  const std::string path = InstallRoot() + "/conf/dbclient.conf";
  const FileToRead file = OpenToRead(path);
  if (!file) {
    const int err = errno;
    TellHost(
        "Open dbClientConfFile file %s failed: %s (%d).             Metrics will not be "
        "recorded into DB\nTables can't be used without this file. It may be empty.\n",
        path.c_str(), strerror(err), err);
    errno = err;
    return -1;
  }
  const std::vector<ConfProperty> properties = ReadKeysAndValues(file.get());
  const StartLock hold;
  if (started) return 0;
  ApplyProperties(properties, PoolKeys, &Startup().clientInitParams);
  ApplyProperties(properties, DbClientKeys, &Startup().clientInitParams);
  return 0;
}

void SetDBClientOptions(JNIEnv* env, GTrace* gt, int numThreads, int /*dbPutBufferMaxMemMb*/,
                        int rpcTimeout, const bool* doHardMount, const bool* skipCoreSiteXml) {
  setJNIEnv(env);
  const StartLock hold;
  if (started) return;
  if (numThreads > 0) SetWriterThreadsLocked(numThreads);
  if (numThreads != 0) restrictFlushThreadStackSize = false;
  if (rpcTimeout != 0) SetRpcTimeoutLocked(rpcTimeout);
  if (doHardMount) {
    Startup().clientInitParams.hardMount = *doHardMount;
    Startup().clientInitParams.hardMountOverridden = true;
  }
  if (skipCoreSiteXml) g_skipCoreSiteXml = *skipCoreSiteXml;
  if (gt) InitGT(gt, nullptr, 64);
}

int setWriterThreads(int threads) {
  if (threads <= 0) {
    errno = EINVAL;
    return -1;
  }
  const std::lock_guard<std::mutex> hold(clientInitMutex);
  const int previous = hdfsNumWriterThreads;
  if (!started) SetWriterThreadsLocked(threads);
  return previous;
}

// A JNIEnv is valid on its own thread only, so this keeps the Java machine that it belongs to.
void setJNIEnv(JNIEnv* env) {
  RecordJavaVm(env);
}

int SetRpcTimeoutForGood(int seconds) {
  int result;
  {
    const LogAfterwards afterwards;
    const std::lock_guard<std::mutex> hold(clientInitMutex);
    result = SetRpcTimeout(seconds);
    if (result == 0 && !started) SetRpcTimeoutLocked(seconds);
  }
  if (result != 0) errno = EINVAL;
  return result;
}

int getTableOpenThresholdSec() {
  return Startup().clientInitParams.tableOpenThresholdSec;
}

const char* getDefaultClusterName() {
  FCClusterConfParser* const table = ccp;
  return table ? table->GetDefaultClusterName() : nullptr;
}

}  // namespace vorl::fs
