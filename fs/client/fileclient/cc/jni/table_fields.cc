/*
 * Copies Java byte arrays into native strings, and parses such a string into a filter message for
 * callers that need one.
 */
#include "fs/client/fileclient/cc/jni/table_fields.h"

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableFields;

}  // namespace

std::string CopyJavaBytes(JNIEnv* env, jbyteArray bytes) {
  std::string copy(LengthOf(env, bytes), '\0');
  if (!copy.empty()) {
    // This copies the elements, so there is nothing to release afterwards.
    env->GetByteArrayRegion(bytes, 0, copy.size(), reinterpret_cast<jbyte*>(copy.data()));
  }
  return copy;
}

std::string jniGetKey(JNIEnv* env, jobject object, jfieldID field) {
  return CopyJavaBytes(env, JavaLocal<jbyteArray>(env, env->GetObjectField(object, field)));
}

bool jniGetFilterMsg(JNIEnv* env, jobject object, jfieldID field, FilterMsg* filter) {
  const std::string bytes = jniGetKey(env, object, field);
  // A null or empty field means no filter: the call succeeds and leaves *filter as the caller
  // passed it.
  if (bytes.empty()) return true;
  GTRACE(JniCommon, DEBUG, "Using filter");
  if (filter->ParseFromString(bytes)) return true;
  GTRACE(JniCommon, ERROR, "Failed to parse filter object");
  return false;
}

}  // namespace vorl::fs
