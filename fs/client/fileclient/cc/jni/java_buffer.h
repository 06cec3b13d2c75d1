#pragma once

#include <jni.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorl::fs {

// Bytes that are known to lie inside a Java array, or else at an address. Good for as long
// as the local reference to the array, or the memory.
struct JavaSlice {
  static JavaSlice Of(std::string_view bytes) {
    return {nullptr, bytes.data(), 0, static_cast<jint>(bytes.size())};
  }
  // These two have nothing for null, and for a range that isn't inside.
  static std::optional<JavaSlice> OfWhole(JNIEnv* env, jobject byteArray);
  std::optional<JavaSlice> Part(int64_t start, int64_t count) const;

  void CopyTo(JNIEnv* env, char* place) const;
  // Copies into `room` only what lies in an array.
  std::string_view View(JNIEnv* env, std::string* room) const;

  jbyteArray array = nullptr;
  const char* address = nullptr;
  jint offset = 0;
  jint length = 0;
};

// A ByteBuffer, direct or not. It holds a local reference, which is left to the caller's frame.
class JavaBuffer {
 public:
  // Nothing for null, and for a heap buffer that doesn't show its array.
  static std::optional<JavaBuffer> Of(JNIEnv* env, jobject buffer);

  bool isDirect() const { return !all_.array; }
  // From 0 to its capacity.
  const JavaSlice& all() const { return all_; }
  // From its position to its limit.
  std::optional<JavaSlice> Remaining(JNIEnv* env) const;

 private:
  JavaBuffer(jobject buffer, const JavaSlice& all) : buffer_(buffer), all_(all) {}

  jobject buffer_;
  JavaSlice all_;
};

}  // namespace vorl::fs
