// The C functions of producers and their records.
#include <cerrno>

#include "fs/client/quibra/cc/api/bodies.h"
#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::StreamsProducer;

constexpr char NoProducer[] = "producer handle is NULL\n";
constexpr char NoRecord[] = "producer record is NULL\n";

std::string_view Bytes(const void* data, uint32_t size) {
  return {static_cast<const char*>(data), size};
}

int HandOut(std::string_view bytes, const void** data, uint32_t* size) {
  *data = bytes.data();
  *size = bytes.size();
  return 0;
}

}  // namespace

namespace vorl::bodies {

int streams_producer_create(streams_config_t config, streams_producer_t* producer) {
  if (IsNull(producer, "Producer is NULL\n") || (config && IsInvalid(config))) return EINVAL;
  if (RefusesForkedChild()) return ENOTCONN;
  *producer = HandleOf<streams_producer_t>(
      QuibraProducer::Create({.config = config ? As<QuibraConfig>(config) : nullptr}).get());
  return 0;
}

int streams_producer_destroy(streams_producer_t producer) {
  if (IsNull(producer, "Producer is NULL\n") || IsInvalid(producer)) return EINVAL;
  return As<QuibraProducer>(producer)->Close();
}

int streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                          streams_producer_cb callback, void* ctx) {
  if (IsNull(producer, NoProducer) || IsNull(record, "record handle is NULL\n") ||
      IsNull(callback, "callback is NULL\n") ||
      IsInvalid(producer, "Invalid streams_producer_t send\n") || IsInvalid(record) ||
      Refuses(As<ProducerRecordC>(record)->inUse(),
              "Cannot send the record again before callback is returned\n")) {
    return EINVAL;
  }
  auto* const sender = As<QuibraProducer>(producer);
  auto* const sent = As<ProducerRecordC>(record);
  sent->BeginUse(callback, ctx);
  const int err = CodeOf([&] { return sender->Send(sent); });
  if (err != 0) {
    const CallbackScope scope(sender, CallbackScope::OfProducer);
    sent->CallBack(err, -1, -1);
  }
  return err;
}

int streams_producer_flush(streams_producer_t producer) {
  if (IsNull(producer, NoProducer) || IsInvalid(producer)) return EINVAL;
  return As<QuibraProducer>(producer)->Flush();
}

int streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                        int* num_partitions) {
  if (IsNull(producer, NoProducer) || IsNull(topic_name, "topic name is NULL\n") ||
      IsNull(num_partitions, "num_partitions is NULL\n") || IsInvalid(producer)) {
    return EINVAL;
  }
  const int err = As<QuibraProducer>(producer)->GetNumPartitions(topic_name, num_partitions);
  if (err != 0) {
    GTRACE(StreamsProducer, ERROR, "fetching topic %s metadata failed (err %d)",
           PrintableName(topic_name), err);
  }
  return err;
}

int streams_producer_send_buffer_get_size(streams_producer_t producer, int* count) {
  if (IsNull(producer, NoProducer) || IsNull(count, "count is NULL\n") || IsInvalid(producer)) {
    return EINVAL;
  }
  As<QuibraProducer>(producer)->GetSendBuffersSize(count);
  return 0;
}

int streams_producer_record_create(streams_topic_partition_t tp, const void* key, uint32_t key_size,
                                   const void* value, uint32_t value_size,
                                   streams_producer_record_t* record) {
  if (IsNull(tp, "topic partition is NULL\n") ||
      Refuses(!value && value_size > 0, "value is NULL\n") ||
      Refuses(value && value_size == 0, "value is not NULL but value size is 0\n") ||
      Refuses(!key && key_size > 0, "key is NULL\n") ||
      Refuses(key && key_size == 0, "key is not NULL, but size is zero\n") ||
      IsNull(record, NoRecord) || IsInvalid(tp)) {
    return EINVAL;
  }
  *record = HandleOf<streams_producer_record_t>(
      new ProducerRecordC(As<QuibraTopicFeed>(tp), Bytes(key, key_size), Bytes(value, value_size)));
  return 0;
}

int streams_producer_record_get_key(streams_producer_record_t record, const void** key,
                                    uint32_t* key_size) {
  if (IsNull(record, NoRecord) || IsNull(key, "key is NULL\n") ||
      IsNull(key_size, "key size is NULL\n") || IsInvalid(record)) {
    return EINVAL;
  }
  return HandOut(As<ProducerRecordC>(record)->key(), key, key_size);
}

int streams_producer_record_get_value(streams_producer_record_t record, const void** value,
                                      uint32_t* value_size) {
  if (IsNull(record, NoRecord) || IsNull(value, "value is NULL\n") ||
      IsNull(value_size, "value size is NULL\n") || IsInvalid(record)) {
    return EINVAL;
  }
  return HandOut(As<ProducerRecordC>(record)->value(), value, value_size);
}

int streams_producer_record_get_topic_partition(streams_producer_record_t record,
                                                streams_topic_partition_t* tp) {
  if (IsNull(record, NoRecord) || IsNull(tp, "topic_partition_t is NULL\n") || IsInvalid(record)) {
    return EINVAL;
  }
  *tp = HandleOf<streams_topic_partition_t>(As<ProducerRecordC>(record)->topicFeed());
  return 0;
}

int streams_producer_record_destroy(streams_producer_record_t record) {
  if (IsNull(record, NoRecord) || IsInvalid(record) ||
      Refuses(As<ProducerRecordC>(record)->inUse(),
              "Cannot destroy the record before the callback is returned\n")) {
    return EINVAL;
  }
  delete As<ProducerRecordC>(record);
  return 0;
}

}  // namespace vorl::bodies
