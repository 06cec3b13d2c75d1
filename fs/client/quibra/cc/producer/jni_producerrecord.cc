#include "fs/client/quibra/cc/producer/jni_producerrecord.h"

#include <algorithm>
#include <cerrno>
#include <new>

#include "baseutils/src/cc/await_java_memory.h"
#include "fs/client/fileclient/cc/core/java_vm.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ProducerJniProducerrecord;

constexpr int MaxRecordPerCB = 400;

struct ResultIds : JavaIds {
  using JavaIds::JavaIds;
};

// Records whose result Java gets in one call. They have the same Java producer and the same error.
class CallbackGroup {
 public:
  CallbackGroup(JNIEnv* env, int feedIndex) : env_(env), feedIndex_(feedIndex) {}

  void Add(const ProducerRecordJNI* record, int err, int64_t offset) {
    if (count_ > 0 && (count_ == MaxRecordPerCB || err != err_ || !IsOfSameProducer(record))) {
      Deliver();
    }
    err_ = err;
    records_[count_] = record;
    offsets_[count_++] = offset;
  }

  // Tells Java the result. The records are gone after this.
  void Deliver() {
    if (env_) AwaitJavaMemory([this] { return CallJava(); });
    for (int first = 0, end; first < count_; first = end) {
      ProducerJavaData* const data = records_[first]->javaData();
      for (end = first + 1; end < count_ && records_[end]->javaData() == data;) ++end;
      data->DecRefCount(env_, end - first);
    }
    count_ = 0;
  }

 private:
  bool IsOfSameProducer(const ProducerRecordJNI* record) const {
    const ProducerJavaData *last = records_[count_ - 1]->javaData(), *next = record->javaData();
    return last == next || (last->producerId() == next->producerId() &&
                            (!env_ || env_->IsSameObject(last->jproducer(), next->jproducer())));
  }

  // False if Java has no memory for the arrays.
  bool CallJava() {
    const JavaLocal<jlongArray> offsets(env_, env_->NewLongArray(MaxRecordPerCB));
    const JavaLocal<jobjectArray> results(
        env_,
        offsets ? env_->NewObjectArray(MaxRecordPerCB, JavaProducerIds::ResultClass(env_), nullptr)
                : nullptr);
    if (!results) return !ClearJavaException(env_);
    env_->SetLongArrayRegion(offsets, 0, count_, offsets_);
    for (int i = 0; i < count_; ++i) {
      const JavaLocal<> result(env_, records_[i]->javaData()->ResultOf(env_, *records_[i]));
      env_->SetObjectArrayElement(results, i, result);
    }
    env_->CallVoidMethod(records_[0]->javaData()->jproducer(),
                         JavaProducerIds::Get(env_)->jniCbQuibraProducer, count_, offsets.get(),
                         results.get(), feedIndex_, err_);
    if (ClearJavaException(env_)) {
      GTRACE(StreamsClient, ERROR, "The callback for %d records ended with an exception", count_);
    }
    return true;
  }

  JNIEnv* const env_;
  const int feedIndex_;
  int err_ = 0;
  int count_ = 0;
  const ProducerRecordJNI* records_[MaxRecordPerCB];
  jlong offsets_[MaxRecordPerCB];
};

bool Holds(JNIEnv* env, jarray array, int64_t elements) {
  return array && elements >= 0 && elements <= env->GetArrayLength(array);
}

std::vector<jint> CopyOf(JNIEnv* env, jintArray array, size_t elements) {
  std::vector<jint> copy(elements);
  env->GetIntArrayRegion(array, 0, elements, copy.data());
  return copy;
}

}  // namespace

jclass JavaProducerIds::ResultClass(JNIEnv* env) {
  const ResultIds* result = IdsOfName<ResultIds>(env, "com/vorl/fs/jni/QuibraProducerResult");
  return result ? result->type : nullptr;
}

const JavaProducerIds* JavaProducerIds::Get(JNIEnv* env) {
  if (!ResultClass(env)) return nullptr;
  return IdsOfName<JavaProducerIds>(env, "com/vorl/fs/jni/QuibraJniProducer");
}

void ProducerRecordJNI::DoCallbacks(std::span<const ProducerRecordBatch> batches, int feedIndex) {
  CallbackGroup group(GetJniEnv(), feedIndex);
  for (const ProducerRecordBatch& batch : batches) {
    int64_t offset = batch.offset_;
    for (const ProducerRecordCommon* record : batch.records()) {
      group.Add(static_cast<const ProducerRecordJNI*>(record), batch.err_, offset);
      if (batch.err_ == 0) ++offset;
    }
  }
  group.Deliver();
}

ProducerJavaData::ProducerJavaData(JNIEnv* env, jobject jproducer, jlong producerId,
                                   const Arrays& arrays)
    : jproducer_(env, jproducer),
      producerId_(producerId),
      jctxArray_(env, arrays.ctxs),
      topicKeyValue_(new(std::nothrow) char[arrays.topicKeyValueSz]),
      refCount_(arrays.numrecords) {}

int ProducerJavaData::Make(JNIEnv* env, jobject jproducer, jlong producerId, const Arrays& arrays,
                           ProducerJavaData** data) {
  constexpr int64_t EndsOfRecord = 3;
  const int count = arrays.numrecords;
  *data = nullptr;
  if (!Holds(env, arrays.topicKeyValue, arrays.topicKeyValueSz) ||
      !Holds(env, arrays.offsets, EndsOfRecord * count) || !Holds(env, arrays.feedids, count) ||
      !Holds(env, arrays.ctxs, count)) {
    return EINVAL;
  }
  if (count == 0) return 0;
  // These are copies, for Java may change its arrays while they are being checked.
  const std::vector<jint> ends = CopyOf(env, arrays.offsets, EndsOfRecord * count);
  const std::vector<jint> feedids = CopyOf(env, arrays.feedids, count);
  if (ends.front() < 0 || !std::is_sorted(ends.begin(), ends.end()) ||
      ends.back() > arrays.topicKeyValueSz) {
    return EINVAL;
  }

  std::unique_ptr<ProducerJavaData> made(new ProducerJavaData(env, jproducer, producerId, arrays));
  char* const bytes = made->topicKeyValue_.get();
  if (!bytes || !made->jproducer_ || !made->jctxArray_) return ENOMEM;
  env->GetByteArrayRegion(arrays.topicKeyValue, 0, ends.back(), reinterpret_cast<jbyte*>(bytes));
  made->records_.reserve(count);
  jint start = 0;
  auto end = ends.begin();
  const auto next = [&] {
    const std::string_view piece(bytes + start, *end - start);
    start = *end++;
    return piece;
  };
  for (const jint feedid : feedids) {
    const std::string_view topic = next(), key = next(), value = next();
    made->records_.emplace_back(made.get(), topic, key, value, feedid);
  }
  *data = made.release();
  return 0;
}

jobject ProducerJavaData::ResultOf(JNIEnv* env, const ProducerRecordJNI& record) const {
  return env->GetObjectArrayElement(static_cast<jobjectArray>(jctxArray_.get()),
                                    &record - records_.data());
}

void ProducerJavaData::DecRefCount(JNIEnv* env, int records) {
  if ((refCount_ -= records) > 0) return;
  jproducer_.Reset(env);
  jctxArray_.Reset(env);
  delete this;
}

}  // namespace vorl::fs
