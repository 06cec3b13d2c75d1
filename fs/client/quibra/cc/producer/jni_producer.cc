// The native methods of QuibraJniProducer.
#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "baseutils/src/cc/await_java_memory.h"
#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/producer/jni_producerrecord.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::JniProducer;

using Producers = LiveHandles<QuibraProducer>;

void TellOfTopics(jobject jproducer, std::span<const TopicNews> news) {
  JNIEnv* const env = GetJniEnv();
  if (!env) return;
  std::string names;
  std::vector<jint> lengths, counts;
  for (const TopicNews& topic : news) {
    names += topic.topicFullName;
    lengths.push_back(DecodeForJava(topic.topicFullName).size());
    counts.push_back(topic.numPartitions);
  }
  AwaitJavaMemory([&] {
    const JavaLocal<> jnames(env, NewJavaString(env, names));
    const JavaLocal<> jlengths(env, NewJavaInts(env, lengths));
    const JavaLocal<> jcounts(env, NewJavaInts(env, counts));
    if (!jnames || !jlengths || !jcounts) return !ClearJavaException(env);
    env->CallVoidMethod(jproducer, JavaProducerIds::Get(env)->jniCbTopicMetadata, jnames.get(),
                        jlengths.get(), jcounts.get(), static_cast<jint>(news.size()));
    ClearJavaException(env);
    return true;
  });
}

void RefuseAll(JNIEnv* env, jobject jproducer, jobjectArray ctxs, jint numrecords) {
  const JavaProducerIds* ids = JavaProducerIds::Get(env);
  if (!ids) return;
  const std::vector<jlong> none(numrecords, -1);
  AwaitJavaMemory([&] {
    const JavaLocal<jlongArray> offsets(env, env->NewLongArray(numrecords));
    if (!offsets) return !ClearJavaException(env);
    env->SetLongArrayRegion(offsets, 0, numrecords, none.data());
    env->CallVoidMethod(jproducer, ids->jniCbWithoutProducer, offsets.get(), ctxs, -1, EINVAL);
    ClearJavaException(env);
    return true;
  });
}

// Sends all records. Those that are refused are called back together at the end, all with the last
// error. Until then they keep the data of the call alive.
void SendAll(JNIEnv* env, QuibraProducer* producer, std::span<ProducerRecordJNI> records) {
  std::vector<ProducerRecordBatch> refused;
  int lastErr = 0;
  for (size_t i = 0; i < records.size(); ++i) {
    const int err = producer->Send(&records[i], env);
    if (err == 0) continue;
    GTRACE(StreamsClient, ERROR, "----- jni Send:  error on message %d out of %d, error %d -----",
           i, records.size(), err);
    if (refused.empty() || refused.back().NeedToFlush()) refused.emplace_back(-1);
    refused.back().AddRecordToBatch(&records[i], 0);
    lastErr = err;
  }
  if (refused.empty()) return;
  for (ProducerRecordBatch& batch : refused) batch.err_ = lastErr;
  const CallbackScope scope(producer, CallbackScope::OfProducer);
  refused.front().records().front()->DoCallbacks(refused, -1);
}

}  // namespace

#define NATIVE(Result, name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_fs_jni_QuibraJniProducer_##name

NATIVE(jlong, OpenProducer)
(JNIEnv* env, jobject obj, jstring clientid, jint rpcTimeout, jboolean hardMount,
 jboolean parallelFlushersPerPartition, jlong bufferMaxSize, jlong bufferMaxMillis,
 jlong metadataMaxAgeMillis, jstring /*producerDefaultStreamName*/, jobject userInfo) {
  if (!JavaProducerIds::Get(env)) return 0;
  QuibraConfig config;
  if (const JavaString id(env, clientid); id) config.clientId_ = id.c_str();
  config.SetClientOptions(rpcTimeout, hardMount);
  config.parallelFlushersPerPartition_ = parallelFlushersPerPartition;
  config.bufferMaxSize_ = bufferMaxSize;
  config.bufferMaxMillis_ = bufferMaxMillis;
  config.metadataMaxAgeMillis_ = metadataMaxAgeMillis;
  // Programs with one lock need large steps, and a small heap has no room for them.
  config.uncalledStep_ = std::clamp<uint64_t>(MostHeapOf(env) / 200, 1 << 20, 6 << 20);
  const auto jproducer = std::make_shared<const JavaGlobal>(env, obj);
  if (env->ExceptionCheck() || !*jproducer) return 0;

  std::shared_ptr<QuibraProducer> producer = QuibraProducer::GetProducer(
      {.config = &config,
       .env = env,
       .user = {.userInfo = userInfo},
       .observer = [jproducer](auto news) { TellOfTopics(jproducer->get(), news); }});
  GTRACE(StreamsClient, DEBUG, "----- Exiting jni OpenProducer -----");
  return producer ? Producers::Add(std::move(producer)) : 0;
}

NATIVE(jstring, GetDefaultClusterPath)(JNIEnv* env, jobject, jlong clntPtr) {
  if (!Producers::Find(clntPtr)) {
    GTRACE(StreamsClient, ERROR, "----- jni GetDefaultClusterPath: null clntPtr -----");
    return nullptr;
  }
  const std::string_view prefix = GetDefaultClusterPrefixInfo();
  if (prefix.empty()) return nullptr;
  const jstring path = NewJavaString(env, prefix);
  if (!path) {
    GTRACE(StreamsClient, ERROR, "----- jni GetDefaultClusterPath: failed create string %s",
           prefix.data());
  }
  return path;
}

NATIVE(jint, Send)
(JNIEnv* env, jobject obj, jlong clntPtr, jlong producerId, jbyteArray topicKeyValue,
 jint topicKeyValueSz, jintArray offsets, jintArray feedids, jobjectArray ctxs, jint numrecords) {
  GTRACE(StreamsClient, DEBUG, "----- Entering jni Send %d records -----", numrecords);
  const std::shared_ptr<QuibraProducer> producer = Producers::Find(clntPtr);
  if (!producer) {
    GTRACE(StreamsClient, ERROR, "----- jni Send failed: null clntPtr -----");
    if (ctxs && numrecords >= 0 && numrecords <= env->GetArrayLength(ctxs)) {
      RefuseAll(env, obj, ctxs, numrecords);
    }
    return EINVAL;
  }
  ProducerJavaData* data;
  if (const int err = ProducerJavaData::Make(
          env, obj, producerId,
          {topicKeyValue, topicKeyValueSz, offsets, feedids, ctxs, numrecords}, &data)) {
    GTRACE(StreamsClient, ERROR, "----- jni Send failed: cannot take %d records, error %d -----",
           numrecords, err);
    return err;
  }
  if (data) SendAll(env, producer.get(), data->records());
  GTRACE(StreamsClient, DEBUG, "----- Exiting jni Send -----");
  return 0;
}

NATIVE(jint, Flush)(JNIEnv*, jobject, jlong clntPtr) {
  GTRACE(StreamsClient, DEBUG, "----- Entering jni Flush -----");
  const std::shared_ptr<QuibraProducer> producer = Producers::Find(clntPtr);
  if (!producer) {
    GTRACE(StreamsClient, ERROR, "---- jni Flush: null clntPtr -----");
    return clntPtr == 0 ? 0 : EINVAL;
  }
  const int err = producer->Flush();
  GTRACE(StreamsClient, DEBUG, "----- Exiting jni Flush -----");
  return err;
}

NATIVE(jint, GetTopicInfo)(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName) {
  const std::shared_ptr<QuibraProducer> producer = Producers::Find(clntPtr);
  if (!producer) {
    GTRACE(StreamsClient, ERROR, "----- jni GetTopicInfo: null clntPtr -----");
    return -EINVAL;
  }
  const JavaString name(env, streamTopicName);
  if (!name) {
    GTRACE(StreamsClient, ERROR, "GetTopicInfo, streamTopicName is null");
    return -EINVAL;
  }
  int count;
  const int err = producer->GetNumPartitions(name.c_str(), &count);
  return err == 0 ? count : -std::abs(err);
}

NATIVE(void, CloseProducer)(JNIEnv*, jobject, jlong clntPtr) {
  const std::shared_ptr<QuibraProducer> producer = Producers::Remove(clntPtr);
  if (!producer) return;
  GTRACE(StreamsClient, DEBUG, "----- Enter JNI CloseProducer -----");
  producer->Close();
  GTRACE(StreamsClient, DEBUG, "----- Exit JNI CloseProducer -----");
}
