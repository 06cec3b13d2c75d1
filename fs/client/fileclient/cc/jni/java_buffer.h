#pragma once

#include <jni.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorl::fs {

// A range of bytes in a Java array or in plain memory, known to lie inside. Good for as long as the
// local reference to the array, or as the memory.
struct JavaSlice {
  static JavaSlice Of(std::string_view bytes) {
    return {nullptr, bytes.data(), 0, static_cast<jint>(bytes.size())};
  }
  // OfWhole answers nothing for a null array, and Part nothing for a range that isn't inside.
  static std::optional<JavaSlice> OfWhole(JNIEnv* env, jobject byteArray);
  std::optional<JavaSlice> Part(int64_t start, int64_t count) const;

  void CopyTo(JNIEnv* env, char* place) const;
  // Answers the bytes. If they lie in a Java array, they are first copied into `room`.
  std::string_view View(JNIEnv* env, std::string* room) const;

  jbyteArray array = nullptr;
  const char* address = nullptr;
  jint offset = 0;
  jint length = 0;
};

// A Java ByteBuffer, direct or on the heap. Leaves a local reference to the heap buffer's array in
// the caller's frame.
class JavaBuffer {
 public:
  // Answers nothing if `buffer` is null, or a heap buffer that doesn't show its array.
  static std::optional<JavaBuffer> Of(JNIEnv* env, jobject buffer);

  bool isDirect() const { return !all_.array; }
  // The bytes from 0 to the buffer's capacity.
  const JavaSlice& all() const { return all_; }
  // The bytes from the buffer's position to its limit.
  std::optional<JavaSlice> Remaining(JNIEnv* env) const;

 private:
  JavaBuffer(jobject buffer, const JavaSlice& all) : buffer_(buffer), all_(all) {}

  jobject buffer_;
  JavaSlice all_;
};

}  // namespace vorl::fs
