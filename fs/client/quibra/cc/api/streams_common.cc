// The C functions for settings, names and partitions.

#include <cerrno>

#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/quibra/cc/api/bodies.h"
#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/quibraconfig.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"
#include "fs/client/quibra/cc/types.h"
#include "fs/common/host/build_version.h"
#include "fs/common/host/call_frame.h"

using namespace vorl::fs;

namespace {

constexpr char NoConfig[] = "Streams config is NULL\n";
constexpr char NoPartition[] = "Topic partition is NULL\n";
constexpr char NoTopicName[] = "Topic name is NULL\n";

}  // namespace

namespace vorl::bodies {

int streams_config_create(streams_config_t* config) {
  if (IsNull(config, "Config is NULL\n")) return EINVAL;
  *config = HandleOf<streams_config_t>(new QuibraConfig);
  return 0;
}

int streams_config_set(streams_config_t config, const char* param_name, const char* value) {
  if (IsNull(config, NoConfig) || IsNull(param_name, "Param name is NULL\n") ||
      IsNull(value, "Param value is NULL\n") || IsInvalid(config)) {
    return EINVAL;
  }
  return As<QuibraConfig>(config)->SetConfigParam(param_name, value);
}

int streams_config_print(streams_config_t config) {
  if (IsNull(config, NoConfig) || IsInvalid(config)) return EINVAL;
  As<QuibraConfig>(config)->Print();
  return 0;
}

int streams_config_destroy(streams_config_t config) {
  if (IsNull(config, NoConfig) || IsInvalid(config)) return EINVAL;
  delete As(config);
  return 0;
}

int streams_vorl_build_version_get(char** version) {
  if (IsNull(version, "Version is NULL\n")) return EINVAL;
  *version = NewText(getVorlBuildVersion());
  return 0;
}

int streams_topic_partition_create(const char* topic_name, int partition_id,
                                   streams_topic_partition_t* tp) {
  std::string_view stream;
  if (IsNull(topic_name, NoTopicName) || Refuses(!*topic_name, "Topic name has length zero\n") ||
      Refuses(partition_id < QuibraTopicFeed::NoPartition, "Partition id can not be negative\n") ||
      IsNull(tp, "Partition is NULL\n") ||
      Refuses(CheckFullPathIsValid(topic_name, &stream, nullptr), "Topic name is not valid\n")) {
    return EINVAL;
  }
  *tp = HandleOf<streams_topic_partition_t>(
      new QuibraTopicFeed(topic_name, stream.size(), partition_id, /*cacheSendBuffer=*/true));
  return 0;
}

int streams_topic_partition_get_topic_name(streams_topic_partition_t tp, const char** topic_name) {
  if (IsNull(tp, NoPartition) || IsNull(topic_name, NoTopicName) || IsInvalid(tp)) return EINVAL;
  *topic_name = As<QuibraTopicFeed>(tp)->nameForCaller();
  return 0;
}

int streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id) {
  if (IsNull(tp, NoPartition) || IsNull(partition_id, "Partition id is NULL\n") || IsInvalid(tp)) {
    return EINVAL;
  }
  *partition_id = As<QuibraTopicFeed>(tp)->topicFeedID();
  return 0;
}

int streams_topic_partition_destroy(streams_topic_partition_t tp) {
  if (IsNull(tp, NoPartition) || IsInvalid(tp)) return EINVAL;
  delete As(tp);
  return 0;
}

}  // namespace vorl::bodies

// These two functions answer no error code.

void streams_vorl_build_version_destroy(char* version) {
  delete[] version;
}

int streams_is_full_path_valid(const char* fullPath, bool* isRegex) {
  const auto check = [&] {
    return CheckFullPathIsValid(fullPath ? fullPath : "", nullptr, nullptr, isRegex);
  };
  return CodeOf(check) == 0;
}
