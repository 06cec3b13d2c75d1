#include "fs/client/quibra/cc/quibraconfig.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <variant>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

using Config = QuibraConfig;

constexpr const char* ResetWords[] = {"none", "latest", "earliest"};  // indexed by AutoResetOffset

struct ConfigKey {
  const char* name;
  std::variant<std::string Config::*, bool Config::*, int32_t Config::*, int64_t Config::*,
               AutoResetOffset Config::*>
      member;
  int32_t least = 0, most = INT32_MAX;  // the limits of a 32-bit value
  bool Config::* isSet = nullptr;       // becomes true when the value is set
  bool printed = true;
};

// The settings, in the order in which they are printed. The texts aren't taken from the schema's
// defaults: protobuf makes those under a lock, and if the process forks meanwhile, the child would
// wait for that lock for ever.
constexpr ConfigKey Keys[] = {
    {"client.id", &Config::clientId_},
    {.name = "fs.vorl.rpc.timeout",
     .member = &Config::rpcTimeout_,
     .least = Config::kMinRpcTimout,
     .isSet = &Config::rpcTimeoutIsSet_},
    {.name = "fs.vorl.hardmount", .member = &Config::hardMount_, .isSet = &Config::hardMountIsSet_},
    {"streams.parallel.flushers.per.partition", &Config::parallelFlushersPerPartition_},
    {"buffer.memory", &Config::bufferMaxSize_},
    {"streams.buffer.max.time.ms", &Config::bufferMaxMillis_},
    {"metadata.max.age.ms", &Config::metadataMaxAgeMillis_},
    {"streams.producer.default.stream", &Config::producerDefaultStreamName_},
    {.name = "message.max.bytes",
     .member = &Config::maxMessageSize_,
     .most = Config::kMaxMaxMessageSize},
    {"group.id", &Config::groupId_},
    {"enable.auto.commit", &Config::autoCommitEnabled_},
    {"auto.commit.interval.ms", &Config::autoCommitIntervalMS_},
    {"max.partition.fetch.bytes", &Config::fetchMsgMaxBytesPerPartition_},
    {"fetch.min.bytes", &Config::fetchMinBytes_},
    {"auto.offset.reset", &Config::autoOffsetReset_},
    {"streams.consumer.default.stream", &Config::consumerDefaultStreamName_},
    {.name = "streams.negativeoffset.record.on.eof",
     .member = &Config::negativeOffsetOnEof_,
     .printed = false},
};

// Reads a number with at most 19 digits, which can't overflow.
bool ParseDigits(std::string_view text, uint64_t* number) {
  *number = 0;
  for (const char c : text) {
    if (c < '0' || c > '9') return false;
    *number = *number * 10 + (c - '0');
  }
  return true;
}

int Parse(const ConfigKey&, const char* value, std::string* out) {
  *out = value;
  return 0;
}

int Parse(const ConfigKey&, const char* value, bool* out) {
  return Config::GetBool(value, out);
}

int Parse(const ConfigKey&, const char* value, int64_t* out) {
  return Config::GetInt64(value, out);
}

int Parse(const ConfigKey& key, const char* value, int32_t* out) {
  int32_t number;
  if (const int err = Config::GetInt32(value, &number)) return err;
  if (number < key.least || number > key.most) {
    const bool low = number < key.least;
    TellHost("QuibraConfig::SetConfigParam param %s, invalid value %d, must be %s %d\n", key.name,
             number, low ? "atleast" : "at most", low ? key.least : key.most);
    return EINVAL;
  }
  *out = number;
  return 0;
}

int Parse(const ConfigKey&, const char* value, AutoResetOffset* out) {
  for (const AutoResetOffset way : {RESET_NONE, RESET_LATEST_OFFSET, RESET_EARLIEST_OFFSET}) {
    if (strcmp(value, ResetWords[way]) != 0) continue;
    *out = way;
    return 0;
  }
  TellHost("QuibraConfig::SetAutoOffsetReset %s is invalid (latest/earliest/none)\n", value);
  return EINVAL;
}

std::string Show(const std::string& text) {
  return text.empty() ? "(null)" : text.substr(0, 63);
}

std::string Show(bool truth) {
  return truth ? "true" : "false";
}

std::string Show(AutoResetOffset way) {
  return way <= RESET_EARLIEST_OFFSET ? ResetWords[way] : "invalid";
}

template <class Number>
std::string Show(Number number) {
  return std::to_string(number);
}

}  // namespace

int QuibraConfig::SetConfigParam(const char* param_name, const char* value) {
  // The value of a setting that the library doesn't know is never printed: programs pass on
  // settings of other libraries, passwords among them.
  constexpr char Hidden[] = "...";
  if (!param_name || !value) {
    TellHost("QuibraConfig::SetConfigParam param %s, value %s cannot be NULL\n",
             param_name ? param_name : "(null)", value ? Hidden : "(null)");
    return EINVAL;
  }
  if (!*param_name || !*value) {
    TellHost("QuibraConfig::SetConfigParam param %s, value %s cannot be empty string\n", param_name,
             *value ? Hidden : "");
    return EINVAL;
  }
  for (const ConfigKey& key : Keys) {
    if (strcmp(key.name, param_name) != 0) continue;
    const int err =
        std::visit([&](auto member) { return Parse(key, value, &(this->*member)); }, key.member);
    if (err == 0 && key.isSet) this->*key.isSet = true;
    DeriveScanInterval();
    return err;
  }
  TellHost("QuibraConfig invalid param_name %s\n", param_name);
  return EINVAL;
}

int QuibraConfig::GetBool(const char* value, bool* out) {
  std::string word = value;
  for (char& c : word) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  if (word != "true" && word != "false") return EINVAL;
  *out = word == "true";
  return 0;
}

int QuibraConfig::GetInt64(const char* value, int64_t* out) {
  if (strlen(value) > 19) {
    TellHost("QuibraConfig::GetInt64 %s cannot be a long\n", value);
    return EINVAL;
  }
  uint64_t number;
  if (!ParseDigits(value, &number)) return EINVAL;
  if (number > INT64_MAX) {
    TellHost("QuibraConfig::GetInt64 value %s, negative value not allowed\n", value);
    return EINVAL;
  }
  *out = number;
  return 0;
}

int QuibraConfig::GetInt32(const char* value, int32_t* out) {
  if (strlen(value) > 10) {
    TellHost("QuibraConfig::GetInt32 %s cannot be an int\n", value);
    return EINVAL;
  }
  uint64_t number;
  if (!ParseDigits(value, &number)) return EINVAL;
  if (number > INT32_MAX) {
    TellHost("QuibraConfig::GetInt32 value %s is too large for an int\n", value);
    return EINVAL;
  }
  *out = number;
  return 0;
}

void QuibraConfig::Print() const {
  printf("***** Printing StreamsConfiguration *****\n");
  for (const ConfigKey& key : Keys) {
    if (!key.printed) continue;
    const std::string text =
        std::visit([this](auto member) { return Show(this->*member); }, key.member);
    printf("%s: \t%s\n", key.name, text.c_str());
  }
  printf("***** Done printing StreamsConfiguration *****\n");
}

}  // namespace vorl::fs
