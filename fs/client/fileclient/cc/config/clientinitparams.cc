#include "fs/client/fileclient/cc/config/clientinitparams.h"

namespace vorl::fs {
namespace {

using Params = ClusterClientInitParams;

constexpr int MaxPoolPages = (2 << 17) - 1;  // beyond that there would be no pool

bool SetIdleFlush(Params& params, const char* value) {
  int64_t seconds;
  const bool isNever = ReadNumber(value, &seconds) && seconds == 0;
  if (isNever) params.idleFlusherEnabled = false;
  return isNever || SetNumber<&Params::idleFlusherTimeout, 1>(params, value);
}

constexpr ConfKey<Params> Keys[] = {
    {"fs.vorl.aggregate.writes", ClearIfFalse<&Params::aggregateWrites>},
    {"fs.vorl.threads", SetNumber<&Params::numWriters, INT32_MIN>},
    {"fs.vorl.shmpool.size", SetNumber<&Params::memPoolSize, 1, MaxPoolPages>},
    {"fs.vorl.hardmount",
     [](Params& params, const char* value) {
       return params.hardMountOverridden || ClearIfFalse<&Params::hardMount>(params, value);
     }},
    {"fs.vorl.rpc.timeout",
     [](Params& params, const char* value) {
       return params.rpcTimeoutOverridden || SetNumber<&Params::rpcTimeout, 30, 904>(params, value);
     }},
    {"fs.vorl.trace", SetText<&Params::allTrace>},
    {"fs.vorl.io.remoteonly", SetIfTrue<&Params::disableLocalIO>},
    {"fs.vorl.readbuffering", ClearIfFalse<&Params::readBuffering>},
    {"fs.vorl.uid.cache.timeout.seconds", SetNumber<&Params::uidCacheTimeoutSeconds, 0>},
    {"fs.vorl.write.idleflush.timeout", SetIdleFlush},
    {"fs.vorl.write.flush.inline", SetToTruth<&Params::flushInline>},
    {"fs.vorl.server.resolve.user", SetIfTrue<&Params::resolveUserAtServer>},
    {"fs.vorl.flush.unaligned", SetIfTrue<&Params::flushUnaligned>},
    {"fs.vorl.bind.retries", SetIfTrue<&Params::bindRetries>},
    {"fs.vorl.bailout.on.library.mismatch", ClearIfFalse<&Params::bailOutOnLibMismatch>},
    {"fs.vorl.slowops.threshold", SetNumber<&Params::slowOpsThreshold, 1>},
    {"fs.vorl.rathreads", SetNumber<&Params::maxRAThreads, 1>},
};

}  // namespace

void ApplyClientProperties(const std::vector<ConfProperty>& properties, Params* params) {
  ApplyProperties(properties, Keys, params);
}

}  // namespace vorl::fs
