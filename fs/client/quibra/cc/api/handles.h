#pragma once

#include <cstdio>

#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/quibra/cc/quibramagic.h"
#include "fs/common/host/standard_streams.h"

// How the C functions check their arguments: null pointers first, then the kinds of the handles.
// The first check that fails writes its line to standard error, and the answer is EINVAL.
//
//   if (IsNull(tp, "Topic partition is NULL\n") || IsInvalid(tp)) return EINVAL;
//   return As<QuibraTopicFeed>(tp)->Something();
namespace vorl::fs {

inline bool Refuses(bool bad, const char* line) {
  if (bad) [[unlikely]] {
    TellHost("%s", line);
  }
  return bad;
}

template <class Pointer>
bool IsNull(Pointer pointer, const char* line) {
  return Refuses(pointer == nullptr, line);
}

struct HandleKind {
  int32_t magic;
  const char* line;
  bool hasThreads = false;  // if so, a forked child can't use it
};
constexpr HandleKind KindOf(streams_config_t) {
  return {QuibraMagic::ConfigMagic, "Invalid streams_config_t\n"};
}
constexpr HandleKind KindOf(streams_topic_partition_t) {
  return {QuibraMagic::TopicFeedMagic, "Invalid streams_topic_partition_t\n"};
}
constexpr HandleKind KindOf(streams_producer_t) {
  return {QuibraMagic::ProducerMagic, "Invalid streams_producer_t\n", true};
}
constexpr HandleKind KindOf(streams_producer_record_t) {
  return {QuibraMagic::ProducerRecordMagic, "Invalid streams_producer_record_t\n"};
}
constexpr HandleKind KindOf(streams_consumer_t) {
  return {QuibraMagic::ListenerMagic, "Invalid streams_consumer_t\n", true};
}
constexpr HandleKind KindOf(streams_consumer_record_t) {
  return {QuibraMagic::ListenerRecordMagic, "Invalid streams_consumer_record_t\n", true};
}
constexpr HandleKind KindOf(streams_assign_list_t) {
  return {0x77777777, "Invalid streams_assign_list_t\n"};
}

template <class Object = QuibraMagic, class Opaque>
Object* As(Opaque* handle) {
  return static_cast<Object*>(reinterpret_cast<QuibraMagic*>(handle));
}

template <class Handle>
Handle HandleOf(QuibraMagic* object) {
  return reinterpret_cast<Handle>(object);
}

// Whether the handle is of another kind, or can't be used in this forked child. It must not be
// null. Unless it is null, `line` is written in place of the kind's own line.
template <class Handle>
bool IsInvalid(Handle handle, const char* line = nullptr) {
  const HandleKind kind = KindOf(handle);
  return Refuses(As(handle)->magic() != kind.magic, line ? line : kind.line) ||
         (kind.hasThreads && RefusesForkedChild());
}

}  // namespace vorl::fs
