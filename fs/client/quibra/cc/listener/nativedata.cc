#include "fs/client/quibra/cc/listener/nativedata.h"

#include <cerrno>
#include <string>
#include <vector>

namespace vorl::fs {

jlongArray NewJavaLongs(JNIEnv* env, std::span<const int64_t> numbers) {
  const jlongArray array = env->ExceptionCheck() ? nullptr : env->NewLongArray(numbers.size());
  if (array && !numbers.empty()) env->SetLongArrayRegion(array, 0, numbers.size(), numbers.data());
  return array;
}

int setListenerNativeData(JNIEnv* env, jobject resultObj, std::span<const int64_t> metaInfo,
                          std::optional<std::string_view> bytes) {
  const auto* const ids = IdsOf<QuibraNativeDataFieldsInfo>(env, resultObj);
  if (!ids) return EINVAL;
  const JavaLocal<> longs(env, NewJavaLongs(env, metaInfo));
  if (!longs) return ENOMEM;
  if (bytes) {
    const JavaLocal<> array(env, NewJavaBytes(env, StringRef(*bytes)));
    if (!array) return ENOMEM;
    env->SetObjectField(resultObj, ids->FID_NATIVEDATAbyteData, array);
  }
  env->SetObjectField(resultObj, ids->FID_NATIVEDATAlongData, longs);
  return 0;
}

int FeedToNativeResult(JNIEnv* env, const FeedHandles& feeds, jobject result) {
  std::vector<int64_t> numbers;
  std::string names;
  for (const FeedHandle& feed : feeds) {
    for (const std::string_view name : {feed->normalizedStreamName(), feed->topicName()}) {
      numbers.push_back(name.size());
      numbers.push_back(names.size());
      names += name;
    }
    numbers.push_back(feed->topicFeedID());
  }
  return setListenerNativeData(env, result, numbers, names);
}

}  // namespace vorl::fs
