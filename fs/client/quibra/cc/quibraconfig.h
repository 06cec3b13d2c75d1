#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "fs/client/quibra/cc/quibramagic.h"

namespace vorl::fs {

enum AutoResetOffset { RESET_NONE = 0, RESET_LATEST_OFFSET = 1, RESET_EARLIEST_OFFSET = 2 };

// The settings of a producer, consumer or administrator. Each client has a copy of its own. Not
// thread-safe.
class QuibraConfig : public QuibraMagic {
 public:
  static constexpr int32_t kMinRpcTimout = 30;
  static constexpr int32_t kMaxMaxMessageSize = 1000000000;

  QuibraConfig() : QuibraMagic(ConfigMagic) {}

  // Answers 0, or EINVAL with nothing changed. Most mistakes are also told on standard error.
  int SetConfigParam(const char* param_name, const char* value);
  static int GetBool(const char* value, bool* out);
  static int GetInt64(const char* value, int64_t* out);
  static int GetInt32(const char* value, int32_t* out);

  // Prints the settings to standard output.
  void Print() const;

  // For Java, which always gives both options. An option counts as set only if it differs from the
  // default.
  void SetClientOptions(int32_t rpcTimeout, bool hardMount) {
    rpcTimeoutIsSet_ = rpcTimeout != rpcTimeout_;
    hardMountIsSet_ = hardMount != hardMount_;
    rpcTimeout_ = rpcTimeout;
    hardMount_ = hardMount;
  }

  void DeriveScanInterval() {
    unknownTopicsScanInterval_ = std::max<int64_t>(10000, metadataMaxAgeMillis_ / 10);
  }

  std::string clientId_;
  int32_t rpcTimeout_ = 300;  // seconds
  bool hardMount_ = true;
  // While these are false, the options of core-site.xml count.
  bool rpcTimeoutIsSet_ = false;
  bool hardMountIsSet_ = false;
  int64_t bufferMaxSize_ = 32 << 20;
  int64_t metadataMaxAgeMillis_ = 300000;

  // Producers.
  bool parallelFlushersPerPartition_ = true;
  int64_t bufferMaxMillis_ = 3000;
  std::string producerDefaultStreamName_;
  int32_t maxMessageSize_ = 1 << 20;
  // While no callback of a partition returns, its messages may take so much more memory after each
  // pause of their sender.
  uint64_t uncalledStep_ = 1 << 20;

  // Consumers.
  std::string groupId_;  // empty: no group
  bool autoCommitEnabled_ = true;
  int64_t autoCommitIntervalMS_ = 1000;
  int32_t fetchMsgMaxBytesPerPartition_ = 1 << 20;
  int32_t fetchMinBytes_ = 1;
  int32_t fetchMaxWaitMs_ = 500;  // only Java can set it
  AutoResetOffset autoOffsetReset_ = RESET_LATEST_OFFSET;
  std::string consumerDefaultStreamName_;
  int64_t unknownTopicsScanInterval_ = 30000;  // ms; follows metadataMaxAgeMillis_
  bool negativeOffsetOnEof_ = false;
};

}  // namespace vorl::fs
