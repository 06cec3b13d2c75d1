#include "fs/client/fileclient/cc/jni/java_buffer.h"

#include <cstring>

#include "fs/client/fileclient/cc/jni/jni_common.h"

namespace vorl::fs {
namespace {

struct CapacityMethod : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID capacity = Method("capacity", "()I");
};

// Calls a method of the buffer that answers an int. Answers -1 if it throws.
jint Ask(JNIEnv* env, jobject buffer, jmethodID method) {
  const jint answer = env->CallIntMethod(buffer, method);
  return ClearJavaException(env) ? -1 : answer;
}

}  // namespace

std::optional<JavaSlice> JavaSlice::OfWhole(JNIEnv* env, jobject byteArray) {
  if (!byteArray) return std::nullopt;
  const auto array = static_cast<jbyteArray>(byteArray);
  return JavaSlice{array, nullptr, 0, env->GetArrayLength(array)};
}

std::optional<JavaSlice> JavaSlice::Part(int64_t start, int64_t count) const {
  if (start < 0 || count < 0 || start + count > length) return std::nullopt;
  return JavaSlice{array, address, static_cast<jint>(offset + start), static_cast<jint>(count)};
}

void JavaSlice::CopyTo(JNIEnv* env, char* place) const {
  if (length == 0) return;
  if (array) {
    env->GetByteArrayRegion(array, offset, length, reinterpret_cast<jbyte*>(place));
  } else {
    memcpy(place, address + offset, length);
  }
}

std::string_view JavaSlice::View(JNIEnv* env, std::string* room) const {
  if (!array) return {address + offset, static_cast<size_t>(length)};
  room->resize(length);
  CopyTo(env, room->data());
  return *room;
}

std::optional<JavaBuffer> JavaBuffer::Of(JNIEnv* env, jobject buffer) {
  if (!buffer) return std::nullopt;
  if (const jlong capacity = env->GetDirectBufferCapacity(buffer); capacity >= 0) {
    const auto* address = static_cast<const char*>(env->GetDirectBufferAddress(buffer));
    if (!address && capacity > 0) return std::nullopt;
    return JavaBuffer(buffer, JavaSlice::Of({address, static_cast<size_t>(capacity)}));
  }
  const auto* ids = ByteBufferMethods::GetInfo(env);
  const auto* more = IdsOfName<CapacityMethod>(env, "java/nio/ByteBuffer");
  if (!ids || !more) return std::nullopt;
  const jobject array = env->CallObjectMethod(buffer, ids->bytebufferArrayMethod);
  if (ClearJavaException(env) || !array) return std::nullopt;
  const jint start = Ask(env, buffer, ids->bytebufferArrayOffsetMethod);
  const auto all = JavaSlice::OfWhole(env, array)->Part(start, Ask(env, buffer, more->capacity));
  return all ? std::optional(JavaBuffer(buffer, *all)) : std::nullopt;
}

std::optional<JavaSlice> JavaBuffer::Remaining(JNIEnv* env) const {
  const auto* ids = ByteBufferMethods::GetInfo(env);
  if (!ids) return std::nullopt;
  const int64_t position = Ask(env, buffer_, ids->bytebufferPositionMethod);
  return all_.Part(position, Ask(env, buffer_, ids->bytebufferLimitMethod) - position);
}

}  // namespace vorl::fs
