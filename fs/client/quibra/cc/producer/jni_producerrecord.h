#pragma once

#include <jni.h>

#include <atomic>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/quibra/cc/producer/producerrecord.h"

namespace vorl::fs {

// The Java methods that the library calls.
struct JavaProducerIds : JavaIds {
  // Null if Java lacks the class or a method. The first call has to come from a Java program's
  // thread: the library's own threads don't find the program's classes.
  static const JavaProducerIds* Get(JNIEnv* env);
  static jclass ResultClass(JNIEnv* env);

  using JavaIds::JavaIds;
  const jmethodID jniCbQuibraProducer =
      Method("handleJniCallbacks", "(I[J[Lcom/vorl/fs/jni/QuibraProducerResult;II)V");
  const jmethodID jniCbWithoutProducer =
      Method("handleJniCallbacks", "([J[Lcom/vorl/fs/jni/QuibraProducerResult;II)V");
  const jmethodID jniCbTopicMetadata =
      Method("handleJniTopicMetadata", "(Ljava/lang/String;[I[II)V");
};

class ProducerJavaData;

// One record of a call from Java. Part of that call's ProducerJavaData.
class ProducerRecordJNI final : public ProducerRecordCommon {
 public:
  ProducerRecordJNI(ProducerJavaData* javaData, std::string_view topicFullName,
                    std::string_view key, std::string_view value, int topicFeedID)
      : ProducerRecordCommon(key, value),
        javaData_(javaData),
        topicFullName_(topicFullName),
        topicFeedID_(topicFeedID) {}

  ProducerJavaData* javaData() const { return javaData_; }

  Address address() const override { return {topicFullName_, topicFeedID_, nullptr}; }
  // Runs the callbacks, and then lets go of the records.
  void DoCallbacks(std::span<const ProducerRecordBatch> batches, int feedIndex) override;

 private:
  ProducerJavaData* const javaData_;
  const std::string_view topicFullName_;
  const int topicFeedID_;
};

// The records of one call from Java, with a copy of their bytes. The object lives until the last of
// them has been called back, on whichever thread.
class ProducerJavaData {
 public:
  // The arguments of the call, as Java passes them. `topicKeyValue` has the topic, key and value of
  // each record in turn, and `offsets` has for each record where these three end.
  struct Arrays {
    jbyteArray topicKeyValue;
    jint topicKeyValueSz;
    jintArray offsets;
    jintArray feedids;
    jobjectArray ctxs;
    jint numrecords;
  };
  // Answers EINVAL if the arrays don't fit each other, and ENOMEM if memory is short. `*data` is
  // null if there are no records.
  static int Make(JNIEnv* env, jobject jproducer, jlong producerId, const Arrays& arrays,
                  ProducerJavaData** data);

  std::span<ProducerRecordJNI> records() { return records_; }
  jobject jproducer() const { return jproducer_.get(); }
  jlong producerId() const { return producerId_; }
  // A local reference to the object that Java has passed with the record, and gets back with its
  // result.
  jobject ResultOf(JNIEnv* env, const ProducerRecordJNI& record) const;

  // Call this when `records` of the records are done with. After the last one the object deletes
  // itself. `env` may be null.
  void DecRefCount(JNIEnv* env, int records);

 private:
  ProducerJavaData(JNIEnv* env, jobject jproducer, jlong producerId, const Arrays& arrays);

  JavaGlobal jproducer_;
  const jlong producerId_;
  JavaGlobal jctxArray_;
  const std::unique_ptr<char[]> topicKeyValue_;
  std::vector<ProducerRecordJNI> records_;
  std::atomic<int> refCount_;
};

}  // namespace vorl::fs
