#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/config/coresite.h"

namespace vorl::fs {

// How the clients of a process work. Starts with the defaults.
struct ClusterClientInitParams {
  std::string allTrace;  // level of the clients' modules, empty for their own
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
};

void ApplyClientProperties(const std::vector<ConfProperty>& properties,
                           ClusterClientInitParams* params);

}  // namespace vorl::fs
