#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/config/coresite.h"

namespace vorl::fs {

// The options of a process's clients. A new record has the defaults.
struct ClusterClientInitParams {
  std::string allTrace;  // log level for all modules of the clients; empty: each keeps its own
  bool aggregateWrites = true;
  bool disableLocalIO = false;
  int memPoolSize = 2560;  // pages of 8 KiB
  int numWriters = 8;
  bool readBuffering = true;
  int rpcTimeout = 0;        // seconds
  int slowOpsThreshold = 0;  // ms
  bool idleFlusherEnabled = true;
  int idleFlusherTimeout = 3;  // seconds
  bool flushUnaligned = false;
  bool hardMount = true;
  int maxRAThreads = 0;
  bool resolveUserAtServer = false;
  bool bindRetries = false;
  bool bailOutOnLibMismatch = true;
  uint64_t uidCacheTimeoutSeconds = 1800;
  bool flushInline = false;
  int connectTimeout = 0;  // ms
  bool setSeperateAuditPath = false;
  uint64_t fuseChunkSize = 2 << 20;

  // True if the program has set the option itself before the start. Then core-site.xml doesn't
  // change it.
  bool rpcTimeoutOverridden = false;
  bool hardMountOverridden = false;

  // The next four have no effect, though core-site.xml and Java may set them.
  std::string spoofedUser = "root";
  std::string spoofedGroup = "root";
  int spoofedUid = 0;
  int spoofedGid = 0;

  // Tables. 0 leaves the process's setting as it is.
  int dbPutBufSize = 0;  // bytes
  int dbPutThresholdMB = 0;
  int dbPutThresholdSec = 0;
  int dbTableSchemaTTLMillis = 10000;
  int dbTabletMapTTLMillis = 3600000;
  int dbTableCacheMaxLruSizeMB = 128;
  int dbTableCacheMaxSizeMB = 150;
  int tabletLruLimitKB = 0;
  int blQueueSizeMB = 0;
  int blFlags = 0;

  // The pools of the table interfaces.
  int numThreadPoolThreads = 10;
  int maxThreadPoolQueueSize = 10000;
  int maxThreadPoolBatchSize = 128;
  uint32_t highPriThreadPoolThreads = 2;
  int tableOpenThresholdSec = 3600;
};

void ApplyClientProperties(const std::vector<ConfProperty>& properties,
                           ClusterClientInitParams* params);

}  // namespace vorl::fs
