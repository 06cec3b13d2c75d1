// The native methods of com.vorl.fs.jni.QuibraJniAdmin.

#include <cerrno>
#include <memory>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/quibra/cc/admin/quibraadmin.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::JniAdmin;

using Admins = LiveHandles<QuibraAdmin>;

struct ErrorFields : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID error = Field("error", "I");
};

// Calls `work` with the administrator and the text of `name`. `kind` is what the log calls the
// name.
template <class Work>
int WithName(JNIEnv* env, jlong clntPtr, jstring name, const char* kind, Work work) {
  const std::shared_ptr<QuibraAdmin> admin = Admins::Find(clntPtr);
  if (!admin) return EINVAL;
  const JavaString text(env, name);
  if (!text) {
    GTRACE(StreamsClient, ERROR, "Could not extract %s from java string", kind);
    return EINVAL;
  }
  return work(*admin, text.c_str());
}

// Changes a topic. Java expects 0 from an administrator that it has closed.
template <class Work>
jint Change(JNIEnv* env, jlong clntPtr, jstring jtopic, Work work) {
  return clntPtr == 0 ? 0 : WithName(env, clntPtr, jtopic, "topic", work);
}

jbyteArray Answer(JNIEnv* env, int err, const google::protobuf::MessageLite& message,
                  jobject errorValue) {
  if (err == 0) return NewJavaBytes(env, message);
  if (const auto* const ids = IdsOf<ErrorFields>(env, errorValue)) {
    env->SetIntField(errorValue, ids->error, err);
  }
  return nullptr;
}

}  // namespace

extern "C" {

JNIEXPORT jlong JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_OpenAdmin(JNIEnv* env, jobject,
                                                                      jobject userInfo) {
  auto admin = std::make_shared<QuibraAdmin>(nullptr, env, userInfo);
  return admin->initError() ? 0 : Admins::Add(std::move(admin));
}

JNIEXPORT void JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_CloseAdmin(JNIEnv*, jobject,
                                                                      jlong clntPtr) {
  std::shared_ptr<QuibraAdmin> admin = Admins::Remove(clntPtr);
  if (!admin) return;
  GTRACE(StreamsClient, DEBUG, " -- Enter JNI CloseAdmin -- ");
  admin.reset();
  GTRACE(StreamsClient, DEBUG, " -- Exit JNI CloseAdmin -- ");
}

JNIEXPORT jint JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_CreateTopic(JNIEnv* env, jobject,
                                                                       jlong clntPtr,
                                                                       jstring jtopic,
                                                                       jint nfeeds) {
  return Change(env, clntPtr, jtopic, [nfeeds](QuibraAdmin& admin, const char* topic) {
    return admin.CreateTopic(topic, nfeeds);
  });
}

JNIEXPORT jint JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_CreateTopicWithDefaultFeeds(
    JNIEnv* env, jobject, jlong clntPtr, jstring jtopic) {
  return Change(env, clntPtr, jtopic,
                [](QuibraAdmin& admin, const char* topic) { return admin.CreateTopic(topic); });
}

JNIEXPORT jint JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_EditTopic(JNIEnv* env, jobject,
                                                                     jlong clntPtr, jstring jtopic,
                                                                     jint nfeeds) {
  return Change(env, clntPtr, jtopic, [nfeeds](QuibraAdmin& admin, const char* topic) {
    return admin.EditTopic(topic, nfeeds);
  });
}

JNIEXPORT jint JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_DeleteTopic(JNIEnv* env, jobject,
                                                                       jlong clntPtr,
                                                                       jstring jtopic) {
  return Change(env, clntPtr, jtopic,
                [](QuibraAdmin& admin, const char* topic) { return admin.DeleteTopic(topic); });
}

JNIEXPORT jbyteArray JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_GetTopicMetaEntry(
    JNIEnv* env, jobject, jlong clntPtr, jstring jtopic, jobject errorValue) {
  QuibraTopicMetaEntry entry;
  const int err = WithName(
      env, clntPtr, jtopic, "topic",
      [&](QuibraAdmin& admin, const char* name) { return admin.GetTopicMetaEntry(name, &entry); });
  return Answer(env, err, entry, errorValue);
}

JNIEXPORT jbyteArray JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_StatTopicFeed(
    JNIEnv* env, jobject, jlong clntPtr, jstring jtopic, jint feedId, jboolean headOnly,
    jobject errorValue) {
  TopicFeedStatInfo fstat;
  const int err =
      WithName(env, clntPtr, jtopic, "topic", [&](QuibraAdmin& admin, const char* name) {
        return admin.StatTopicFeed(name, feedId, headOnly, &fstat);
      });
  return Answer(env, err, fstat, errorValue);
}

JNIEXPORT jbyteArray JNICALL Java_com_vorl_fs_jni_QuibraJniAdmin_StatFeedsOnTablet(
    JNIEnv* env, jobject, jlong clntPtr, jstring jstream, jint cid, jint cinum, jint uniq,
    jobject errorValue, jobject userInfo) {
  TopicFeedStatResponse reply;
  const StreamUser user = {.userInfo = userInfo};
  const int err =
      WithName(env, clntPtr, jstream, "stream", [&](QuibraAdmin& admin, const char* name) {
        return admin.StatFeedsOnTablet(name, Fid(cid, cinum, uniq), &reply, &user);
      });
  return Answer(env, err, reply, errorValue);
}

}  // extern "C"
