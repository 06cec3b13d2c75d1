#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/quibra/cc/listener/callbacks.h"

// How results travel to Java: in the two arrays of a NativeData, whose class tells their layout.
// These functions answer 0, EINVAL if the object lacks those fields, or ENOMEM with an exception
// pending.
namespace vorl::fs {

struct QuibraNativeDataFieldsInfo : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID FID_NATIVEDATAlongData = Field("long_data", "[J");
  const jfieldID FID_NATIVEDATAbyteData = Field("byte_data", "[B");
};

// Without `bytes` the object keeps the bytes that it has.
int setListenerNativeData(JNIEnv* env, jobject resultObj, std::span<const int64_t> metaInfo,
                          std::optional<std::string_view> bytes = {});
int FeedToNativeResult(JNIEnv* env, const FeedHandles& feeds, jobject result);

jlongArray NewJavaLongs(JNIEnv* env, std::span<const int64_t> numbers);

}  // namespace vorl::fs
