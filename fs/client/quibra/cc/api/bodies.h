#pragma once

#include "fs/client/quibra/cc/api/streams.h"

// All functions of streams.h that answer a code, each with its number of parameters.
#define STREAMS_FUNCTIONS(FUNCTION)                        \
  FUNCTION(streams_config_create, 1)                       \
  FUNCTION(streams_config_set, 3)                          \
  FUNCTION(streams_config_print, 1)                        \
  FUNCTION(streams_config_destroy, 1)                      \
  FUNCTION(streams_vorl_build_version_get, 1)              \
  FUNCTION(streams_topic_partition_create, 3)              \
  FUNCTION(streams_topic_partition_get_topic_name, 2)      \
  FUNCTION(streams_topic_partition_get_partition_id, 2)    \
  FUNCTION(streams_topic_partition_destroy, 1)             \
  FUNCTION(streams_producer_create, 2)                     \
  FUNCTION(streams_producer_destroy, 1)                    \
  FUNCTION(streams_producer_record_create, 6)              \
  FUNCTION(streams_producer_record_get_key, 3)             \
  FUNCTION(streams_producer_record_get_value, 3)           \
  FUNCTION(streams_producer_record_get_topic_partition, 2) \
  FUNCTION(streams_producer_record_destroy, 1)             \
  FUNCTION(streams_producer_send, 4)                       \
  FUNCTION(streams_producer_flush, 1)                      \
  FUNCTION(streams_producer_get_num_partitions, 3)         \
  FUNCTION(streams_producer_send_buffer_get_size, 2)       \
  FUNCTION(streams_consumer_create, 2)                     \
  FUNCTION(streams_consumer_destroy, 1)                    \
  FUNCTION(streams_consumer_is_part_of_consumer_group, 2)  \
  FUNCTION(streams_consumer_assign_partitions, 3)          \
  FUNCTION(streams_consumer_subscribe_topics, 6)           \
  FUNCTION(streams_consumer_subscribe_regex, 6)            \
  FUNCTION(streams_consumer_unsubscribe, 1)                \
  FUNCTION(streams_consumer_get_assignment, 3)             \
  FUNCTION(streams_consumer_get_subscription, 3)           \
  FUNCTION(streams_consumer_poll, 4)                       \
  FUNCTION(streams_consumer_wakeup, 1)                     \
  FUNCTION(streams_consumer_pause, 3)                      \
  FUNCTION(streams_consumer_resume, 3)                     \
  FUNCTION(streams_consumer_record_get_topic_partition, 2) \
  FUNCTION(streams_consumer_record_get_message_count, 2)   \
  FUNCTION(streams_consumer_record_get_error, 2)           \
  FUNCTION(streams_consumer_record_destroy, 1)             \
  FUNCTION(streams_msg_get_key, 4)                         \
  FUNCTION(streams_msg_get_value, 4)                       \
  FUNCTION(streams_msg_get_offset, 3)                      \
  FUNCTION(streams_msg_get_timestamp, 3)                   \
  FUNCTION(streams_msg_get_producer, 3)                    \
  FUNCTION(streams_consumer_commit_sync, 4)                \
  FUNCTION(streams_consumer_commit_async, 6)               \
  FUNCTION(streams_consumer_commit_all_sync, 1)            \
  FUNCTION(streams_consumer_commit_all_async, 3)           \
  FUNCTION(streams_consumer_committed, 3)                  \
  FUNCTION(streams_consumer_position, 3)                   \
  FUNCTION(streams_consumer_seek, 3)                       \
  FUNCTION(streams_consumer_seek_to_beginning, 3)          \
  FUNCTION(streams_consumer_seek_to_end, 3)                \
  FUNCTION(streams_consumer_get_num_partitions, 3)         \
  FUNCTION(streams_consumer_list_topics, 5)                \
  FUNCTION(streams_consumer_list_groups, 7)                \
  FUNCTION(streams_assign_info_get_stream, 4)              \
  FUNCTION(streams_assign_info_get_topic, 4)               \
  FUNCTION(streams_assign_info_get_groupid, 4)             \
  FUNCTION(streams_assign_info_get_error, 3)               \
  FUNCTION(streams_assign_info_get_num_consumers, 3)       \
  FUNCTION(streams_assign_info_list_consumers, 4)          \
  FUNCTION(streams_assign_info_get_assignment, 5)          \
  FUNCTION(streams_assign_info_destroy, 2)                 \
  FUNCTION(streams_assign_info_destroy_all, 1)

// The bodies of these functions. frames.cc makes the C functions of them. A body that ends with an
// exception has changed nothing, and the C function answers ENOMEM.
namespace vorl::bodies {

#define STREAMS_BODY(function, count) decltype(::function) function;
STREAMS_FUNCTIONS(STREAMS_BODY)
#undef STREAMS_BODY

}  // namespace vorl::bodies
