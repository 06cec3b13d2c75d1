#pragma once

#include <jni.h>

#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "fs/common/string_ref.h"

namespace google::protobuf {
class MessageLite;
}

// What native methods share. A native method runs on the thread of its Java caller, which gets an
// exception once the method returns. While an exception is pending, JNI forbids nearly everything
// except releasing objects. So what is below does nothing then, and returns null.
namespace vorl::fs {

template <class Array>
struct JavaArrayTraits;

template <>
struct JavaArrayTraits<jbyteArray> {
  using Element = jbyte;
  static constexpr auto Take = &JNIEnv::GetByteArrayElements;
  static constexpr auto Release = &JNIEnv::ReleaseByteArrayElements;
};

template <>
struct JavaArrayTraits<jintArray> {
  using Element = jint;
  static constexpr auto Take = &JNIEnv::GetIntArrayElements;
  static constexpr auto Release = &JNIEnv::ReleaseIntArrayElements;
};

template <>
struct JavaArrayTraits<jlongArray> {
  using Element = jlong;
  static constexpr auto Take = &JNIEnv::GetLongArrayElements;
  static constexpr auto Release = &JNIEnv::ReleaseLongArrayElements;
};

// The elements of a Java array, for as long as this lives. Null for a null array
// and when memory is short, but not for an empty array.
template <class Array>
class JavaArray {
 public:
  using Traits = JavaArrayTraits<Array>;
  using Element = typename Traits::Element;

  enum Use { ReadOnly = JNI_ABORT, Write = 0 };  // only with Write does Java see changes

  JavaArray(JNIEnv* env, Array array, Use use = ReadOnly)
      : env_(env),
        array_(array),
        use_(use),
        data_(array && !env->ExceptionCheck() ? (env->*Traits::Take)(array, nullptr) : nullptr),
        size_(data_ ? env->GetArrayLength(array) : 0) {}
  ~JavaArray() {
    if (data_) (env_->*Traits::Release)(array_, data_, use_);
  }
  JavaArray(const JavaArray&) = delete;
  JavaArray& operator=(const JavaArray&) = delete;

  explicit operator bool() const { return data_ != nullptr; }
  Element* data() const { return data_; }
  int size() const { return size_; }
  Element* begin() const { return data_; }
  Element* end() const { return data_ + size_; }

  StringRef bytes() const { return {reinterpret_cast<char*>(data_), size_ * sizeof(Element)}; }

 private:
  JNIEnv* const env_;
  const Array array_;
  const Use use_;
  Element* const data_;
  const int size_;
};

using JavaBytes = JavaArray<jbyteArray>;
using JavaInts = JavaArray<jintArray>;
using JavaLongs = JavaArray<jlongArray>;

// The same for the text of a Java string. The text is in the JVM's own UTF-8.
class JavaString {
 public:
  JavaString(JNIEnv* env, jstring string)
      : env_(env),
        string_(string),
        text_(string && !env->ExceptionCheck() ? env->GetStringUTFChars(string, nullptr)
                                               : nullptr) {}
  ~JavaString() {
    if (text_) env_->ReleaseStringUTFChars(string_, text_);
  }
  JavaString(const JavaString&) = delete;
  JavaString& operator=(const JavaString&) = delete;

  explicit operator bool() const { return text_ != nullptr; }
  const char* c_str() const { return text_; }

 private:
  JNIEnv* const env_;
  const jstring string_;
  const char* const text_;
};

// Holds a local reference, and releases it at the end. Use it for what is made in a loop, or on a
// thread of the library: only a return to Java would release it otherwise, and such a thread never
// returns.
template <class Ref = jobject>
class JavaLocal {
 public:
  JavaLocal(JNIEnv* env, jobject ref) : env_(env), ref_(static_cast<Ref>(ref)) {}
  JavaLocal(JavaLocal&& other) : env_(other.env_), ref_(other.Release()) {}
  ~JavaLocal() {
    if (ref_) env_->DeleteLocalRef(ref_);
  }

  operator Ref() const { return ref_; }
  Ref get() const { return ref_; }  // for JNI functions with "..." as their last parameter
  Ref Release() { return std::exchange(ref_, nullptr); }

 private:
  JNIEnv* const env_;
  Ref ref_;
};

// The same for all local references that are made while this lives. There may be `capacity` at a
// time.
class LocalFrame {
 public:
  LocalFrame(JNIEnv* env, int capacity) : env_(env), open_(env->PushLocalFrame(capacity) == 0) {}
  ~LocalFrame() { End(nullptr); }
  LocalFrame(const LocalFrame&) = delete;
  LocalFrame& operator=(const LocalFrame&) = delete;

  // False if memory was short when this was made.
  explicit operator bool() const { return open_; }
  // Ends the frame now. Returns a reference to `survivor` that is valid outside it.
  jobject End(jobject survivor) {
    return std::exchange(open_, false) ? env_->PopLocalFrame(survivor) : survivor;
  }

 private:
  JNIEnv* const env_;
  bool open_;
};

// Takes UTF-8, standard or the JVM's own; a byte that is neither becomes U+FFFD.
jstring NewJavaString(JNIEnv* env, std::string_view text);
inline jstring NewJavaString(JNIEnv* env, const char* text) {
  return text ? NewJavaString(env, std::string_view(text)) : nullptr;
}
std::u16string DecodeForJava(std::string_view text);

jbyteArray NewJavaBytes(JNIEnv* env, StringRef bytes);
jbyteArray NewJavaBytes(JNIEnv* env, const google::protobuf::MessageLite& message);
// Returns false if the bytes don't parse, or if the array is null.
bool ParseJavaBytes(JNIEnv* env, jbyteArray bytes, google::protobuf::MessageLite* message);
jintArray NewJavaInts(JNIEnv* env, std::span<const jint> ints);

// Drops a pending exception. Returns whether there was one.
bool ClearJavaException(JNIEnv* env);

// `className` is like "java/lang/Error".
void ThrowJava(JNIEnv* env, const char* className, const char* text);

}  // namespace vorl::fs
