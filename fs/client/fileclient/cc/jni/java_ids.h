#pragma once

#include <jni.h>

#include <atomic>

// The IDs of a Java class's fields and methods. A record is a table of them:
//
//   struct PageFields : JavaIds {
//     using JavaIds::JavaIds;
//     const jfieldID FID_validLen = Field("validLen", "I");
//     const jmethodID JMID_clear = Method("clear", "()V", "the ERROR line if it is missing");
//   };
//
//   const PageFields* ids = IdsOf<PageFields>(env, page);
//
// An ID of one class would reach a wrong field in another, so there is a record for each class that
// was seen. Records last as long as the process. Any thread may ask for one. No lock is held
// meanwhile, since a look-up may run a Java class's initialiser.
namespace vorl::fs {

class JavaIds {
 public:
  JavaIds(JNIEnv* env, jclass of);
  JavaIds(const JavaIds&) = delete;
  JavaIds& operator=(const JavaIds&) = delete;

  const jclass type;  // a global reference

 protected:
  // These look up a member. If the class lacks it, that is logged, with the text `missing` (a
  // literal) if there is one, and the record can't be used. No Java exception is left pending.
  jfieldID Field(const char* name, const char* signature, const char* missing = nullptr);
  jmethodID Method(const char* name, const char* signature, const char* missing = nullptr);
  jmethodID StaticMethod(const char* name, const char* signature);
  // Null if the class doesn't have the field. The record can be used nevertheless.
  jfieldID OptionalField(const char* name, const char* signature);

 private:
  friend class JavaIdsCache;

  template <class Id>
  Id Required(Id id, const char* name, const char* missing);

  JNIEnv* const env_;  // used only while the record is built
  bool initSuccess;
  bool complete_;  // the class lacks no member, so the record fits its subclasses, too
  const JavaIds* next_ = nullptr;
};

// All records of one type: one for each Java class that was seen.
class JavaIdsCache {
 public:
  using Build = JavaIds* (*)(JNIEnv* env, jclass type);
  constexpr explicit JavaIdsCache(Build build) : build_(build) {}

  const JavaIds* OfObject(JNIEnv* env, jobject object);
  const JavaIds* OfClass(JNIEnv* env, jclass type);
  const JavaIds* OfName(JNIEnv* env, const char* name, const char* missing);

 private:
  const Build build_;
  std::atomic<const JavaIds*> records_{nullptr};
  std::atomic<const JavaIds*> named_{nullptr};
};

template <class Record>
inline constinit JavaIdsCache javaIdsCache{
    [](JNIEnv* env, jclass type) -> JavaIds* { return new Record(env, type); }};

// IdsOf, IdsOfClass and IdsOfName answer the record for an object, for its class, and for a class's
// name. They answer null for null, for a class that lacks a member, and while a Java exception is
// pending.

template <class Record>
const Record* IdsOf(JNIEnv* env, jobject object) {
  return static_cast<const Record*>(javaIdsCache<Record>.OfObject(env, object));
}

template <class Record>
const Record* IdsOfClass(JNIEnv* env, jclass type) {
  return static_cast<const Record*>(javaIdsCache<Record>.OfClass(env, type));
}

// Always ask for the same name with the same Record. The first time, ask on a thread that Java has
// started: on the library's own threads, Java doesn't find the program's classes.
template <class Record>
const Record* IdsOfName(JNIEnv* env, const char* name, const char* missing = nullptr) {
  return static_cast<const Record*>(javaIdsCache<Record>.OfName(env, name, missing));
}

}  // namespace vorl::fs
