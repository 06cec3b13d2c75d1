#pragma once

#include <jni.h>

#include <span>

#include "fs/common/string_ref.h"

// What native methods share. A native runs on the thread of its Java caller, who
// sees an exception once it returns. While one is pending, JNI forbids nearly
// everything but letting go of things: then what is below does nothing, and
// answers null.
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

// The same for the text of a Java string, in the JVM's own UTF-8.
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

jbyteArray NewJavaBytes(JNIEnv* env, StringRef bytes);
jintArray NewJavaInts(JNIEnv* env, std::span<const jint> ints);

// `className` is like "java/lang/Error".
void ThrowJava(JNIEnv* env, const char* className, const char* text);

}  // namespace vorl::fs
