// The native methods of com.vorl.fs.jni.QuibraJniListener.

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/quibra/cc/listener/commit.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/client/quibra/cc/listener/jni_callbacks.h"
#include "fs/client/quibra/cc/listener/listenerresultset.h"
#include "fs/client/quibra/cc/listener/listing.h"
#include "fs/client/quibra/cc/listener/nativedata.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

using namespace vorl::fs;

// JNI finds a native method by its symbol, so the name pasted on here must match the Java
// declaration exactly, and extern "C" keeps C++ from mangling it.
#define VORL_LISTENER(Result, name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_fs_jni_QuibraJniListener_##name

namespace {

constexpr auto ThisFile = TraceFile::JniListener;

constexpr char BadPointer[] = "Listener pointer is invalid";
constexpr char BadListener[] = "Listener passed is invalid";
constexpr char NoClient[] = "Client cannot be null";
constexpr char NoNames[] = "StreamTopicNames array is invalid";

// A consumer that Java has opened. Java has only a number for it.
struct JavaListener {
  // Calls under way hold their own shared reference to this, so they can finish after
  // CloseListener has removed the entry.
  std::shared_ptr<ListenerImpl> listener;
  // Made from the `obj` that OpenListener receives, because a local reference ends when that
  // native method returns.
  JavaGlobal javaObj_;
};
using Listeners = LiveHandles<JavaListener>;

// The answer is always EINVAL, which isn't zero. So a caller can log and leave in one statement:
// `return Refuse(...)` for an error code, `!Refuse(...)` for false, `-Refuse(...)` for a negative
// code.
int Refuse(const char* line) {
  GTRACE(StreamsListener, ERROR, "%s", line);
  return EINVAL;
}

// Finds a consumer by its number, and keeps it alive. If there is none, `line` goes to the log, and
// the answer is null.
std::shared_ptr<ListenerImpl> Find(jlong clntPtr, const char* line = BadPointer) {
  // The copied shared_ptr is what keeps the consumer alive for the caller, so callers hold it in a
  // local variable until they are done, even where they pass on only the raw pointer.
  if (const std::shared_ptr<JavaListener> found = Listeners::Find(clntPtr)) return found->listener;
  Refuse(line);
  return nullptr;
}

// Copies the characters while JavaString still holds them, so the result doesn't depend on the
// Java string. Callers treat an empty optional as a null name.
std::optional<std::string> TextOf(JNIEnv* env, jobject string) {
  const JavaString text(env, static_cast<jstring>(string));
  return text ? std::optional<std::string>(text.c_str()) : std::nullopt;
}

// The reference to the element sits in a temporary that lasts until TextOf has returned its copy.
std::optional<std::string> TextAt(JNIEnv* env, jobjectArray strings, int index) {
  return TextOf(env, JavaLocal<>(env, env->GetObjectArrayElement(strings, index)));
}

// Null for an invalid name.
FeedHandle NewFeed(const std::string& name, int feedId) {
  // A view into `name`, of which only the size is used: the feed gets the full name and the length
  // of its stream part.
  std::string_view stream;
  if (CheckFullPathIsValid(name, &stream, nullptr)) return nullptr;
  return std::make_shared<QuibraTopicFeed>(name, stream.size(), feedId);
}

// Copies of Java's parallel arrays.
class JavaFeeds {
 public:
  // These answer 0 or EINVAL.
  int Read(JNIEnv* env, jobjectArray streamTopicNames, jintArray feedIds) {
    // After a failure the vectors may be partly filled, so a caller must give up the whole object,
    // as those here do by returning at once.
    return getFeedsFromJniData(env, streamTopicNames, feedIds) ? 0 : Refuse(BadData);
  }
  // Names and ids are read first, because their count is what the offsets are measured against.
  // Two names, two ids and three offsets are refused. The sign of an offset isn't looked at here;
  // Commit does that for itself.
  int Read(JNIEnv* env, jobjectArray streamTopicNames, jintArray feedIds, jlongArray javaOffsets) {
    if (const int err = Read(env, streamTopicNames, feedIds)) return err;
    const JavaLongs longs(env, javaOffsets);
    if (!longs || static_cast<size_t>(longs.size()) != handles.size()) return Refuse(BadData);
    offsets.assign(longs.begin(), longs.end());
    return 0;
  }

  // These own the feeds. A commit's callback gets them too, and so can use the feeds after this
  // object is gone.
  FeedHandles handles;
  // Raw pointers to the feeds in `handles`, in the same order, and valid only as long as those
  // handles. Growth of `handles` moves the shared pointers but not the feeds, so earlier entries
  // here stay good.
  std::vector<const QuibraTopicFeed*> feeds;
  std::vector<int64_t> offsets;

 private:
  static constexpr char BadData[] = "Error readin Java data";

  bool getFeedsFromJniData(JNIEnv* env, jobjectArray streamTopicNames, jintArray feedIds) {
    const JavaInts ids(env, feedIds);
    // The null check has to stand before GetArrayLength, which needs a real array. Arrays of
    // different lengths are refused before any element is read.
    if (!ids || !streamTopicNames || env->GetArrayLength(streamTopicNames) != ids.size()) {
      return false;
    }
    for (int i = 0; i < ids.size(); ++i) {
      const std::optional<std::string> name = TextAt(env, streamTopicNames, i);
      // Refuse gives EINVAL, so its negation is false. Read then logs its own general line after
      // this one.
      if (!name) return !Refuse("getFeedFromJniData failed:  null streamTopicName");
      // The handle is stored before it is tested, so an invalid name leaves a null at the end of
      // `handles`. `feeds` never gets that null, since the loop ends first.
      if (!handles.emplace_back(NewFeed(*name, ids.data()[i]))) {
        GTRACE(StreamsListener, ERROR, "Creating QuibraTopicFeed for %s failed with %d",
               PrintableName(*name), EINVAL);
        return false;
      }
      feeds.push_back(handles.back().get());
    }
    return true;
  }
};

struct StringArrayResult : JavaIds {
  using JavaIds::JavaIds;
  // The signature stands for one string, two int arrays and an int, without a result. The
  // CallVoidMethod below must pass its arguments in just this order and these types.
  const jmethodID jniSetStringArrayMethod =
      Method("SetStringArrayElements", "(Ljava/lang/String;[I[II)V");
};

// `partitions` may be null.
int TopicsToQuibraStringArrayWrapper(JNIEnv* env, const std::vector<std::string>& topics,
                                     const std::vector<jint>* partitions, jobject result) {
  const auto* const ids = IdsOf<StringArrayResult>(env, result);
  if (!ids) return EINVAL;
  // The names go to Java as one string without separators, plus their lengths. For "/s:a" and
  // "/s:bc" that is "/s:a/s:bc" with the lengths 4 and 5, and a count of 2. This takes one string
  // object instead of one for each topic.
  std::string all;
  std::vector<jint> sizes;
  for (const std::string& topic : topics) {
    all += topic;
    sizes.push_back(topic.size());
  }
  const JavaLocal<> names(env, NewJavaString(env, all));
  const JavaLocal<> lengths(env, NewJavaInts(env, sizes));
  // Without partition counts, as in SubscriptionList, Java's method gets a null array here.
  const JavaLocal<> counts(env, partitions ? NewJavaInts(env, *partitions) : nullptr);
  // JNI doesn't allow a call into Java while an exception is pending, so a failed allocation above
  // must end things here. The exception is left pending, and Java sees it when the native method
  // returns.
  if (env->ExceptionCheck()) return ENOMEM;
  env->CallVoidMethod(result, ids->jniSetStringArrayMethod, names.get(), lengths.get(),
                      counts.get(), static_cast<jint>(topics.size()));
  // An exception from the Java method itself is cleared, and the caller learns of it only as
  // EINVAL.
  return ClearJavaException(env) ? EINVAL : 0;
}

using Query = int (ListenerImpl::*)(const QuibraTopicFeed&, int64_t*);

// The common part of QueryCursor and QueryPosition, which differ only in the member function they
// pass and in the name for the log. It names one feed, asks the consumer, and puts a single number
// into `nativeresult`, which stays untouched if an earlier step fails.
int AnswerQuery(JNIEnv* env, jlong clntPtr, jstring streamTopicName, jint feedId,
                jobject nativeresult, const char* native, Query query) {
  const auto listener = Find(clntPtr);
  if (!listener) return EINVAL;
  const std::optional<std::string> name = TextOf(env, streamTopicName);
  if (!name) {
    GTRACE(StreamsListener, DEBUG, "%s failed, streamTopicName is null", native);
    return EINVAL;
  }
  const FeedHandle feed = NewFeed(*name, feedId);
  if (!feed) {
    GTRACE(StreamsListener, ERROR, "%s failed, invalid topic name, err %lld", native, EINVAL);
    return EINVAL;
  }
  // Has no value until the query sets it, so it may be read only after an answer of 0.
  int64_t offset;
  if (const int err = (*listener.*query)(*feed, &offset)) {
    GTRACE(StreamsListener, DEBUG, "%s failed, err %lld", native, err);
    return err;
  }
  // A list of one number, and no message bytes. If Java can't take the number, that error becomes
  // the answer.
  return setListenerNativeData(env, nativeresult, {&offset, 1});
}

// Pause and Resume in one. `change` has no result, so once the consumer is found and the arrays
// are read, the answer is 0. With no consumer, the arrays aren't read at all.
int SetPolling(JNIEnv* env, jlong clntPtr, jobjectArray topics, jintArray feedids,
               void (ListenerImpl::*change)(FeedSpan)) {
  const auto listener = Find(clntPtr, NoClient);
  JavaFeeds named;
  if (!listener || named.Read(env, topics, feedids)) return EINVAL;
  (*listener.*change)(named.feeds);
  return 0;
}

// The array must not be null, which the native method checks before it calls this. Names are all
// copied before the subscription is touched, so a null at index 1 of 3 logs "1/3" and changes
// nothing.
int SubscribeTopics(JNIEnv* env, ListenerImpl* listener, jobjectArray streamTopicNames,
                    jobject callbackObj) {
  std::vector<std::string> names;
  for (int i = 0, count = env->GetArrayLength(streamTopicNames); i < count; ++i) {
    const std::optional<std::string> name = TextAt(env, streamTopicNames, i);
    if (!name) {
      GTRACE(StreamsListener, ERROR, "Received null string for topic subscription %d/%d", i, count);
      return EINVAL;
    }
    names.push_back(*name);
  }
  RebalanceCallbackRef callback;
  if (const int err = NewRebalanceCallbackJNI(env, callbackObj, &callback)) return err;
  // The views point into `names`, which therefore must stay as it is until the call returns.
  return listener->subscriptions().SubscribeTopics(
      std::vector<std::string_view>(names.begin(), names.end()), std::move(callback));
}

}  // namespace

// A consumer's life.

VORL_LISTENER(jlong, OpenListener)
(JNIEnv* env, jobject obj, jstring clientId, jstring groupId, jint rpcTimeout, jboolean hardMount,
 jboolean autoCommitEnabled, jlong autoCommitIntervalMillis, jlong metadataMaxAgeMillis,
 jint fetchMsgMaxBytesPerPartition, jint fetchMinBytes, jint fetchMaxWaitMs,
 jstring autoResetEarliest, jstring defaultStream, jlong bufferMaxSize,
 jboolean negativeOffsetOnEof, jobject userInfo) {
  QuibraConfig config;
  // For these three texts, null and an empty string come to the same.
  config.clientId_ = TextOf(env, clientId).value_or("");
  config.groupId_ = TextOf(env, groupId).value_or("");
  config.consumerDefaultStreamName_ = TextOf(env, defaultStream).value_or("");
  const std::optional<std::string> reset = TextOf(env, autoResetEarliest);
  // Reading the strings may have left an exception pending. Java then gets it on return, and the 0
  // doesn't matter.
  if (env->ExceptionCheck()) return 0;
  // An optional without a value equals no text. So for null, and for any word but these two, the
  // config keeps the reset it was constructed with.
  if (reset == "earliest") config.autoOffsetReset_ = RESET_EARLIEST_OFFSET;
  if (reset == "none") config.autoOffsetReset_ = RESET_NONE;
  config.SetClientOptions(rpcTimeout, hardMount);
  config.autoCommitEnabled_ = autoCommitEnabled;
  config.autoCommitIntervalMS_ = autoCommitIntervalMillis;
  config.metadataMaxAgeMillis_ = metadataMaxAgeMillis;
  config.DeriveScanInterval();
  config.fetchMsgMaxBytesPerPartition_ = fetchMsgMaxBytesPerPartition;
  config.fetchMinBytes_ = fetchMinBytes;
  config.fetchMaxWaitMs_ = fetchMaxWaitMs;
  config.bufferMaxSize_ = bufferMaxSize;
  config.negativeOffsetOnEof_ = negativeOffsetOnEof;

  std::shared_ptr<ListenerImpl> listener = ListenerImpl::GetListener(&config, env, userInfo);
  // 0 tells Java that there is no consumer.
  if (!listener) return 0;
  // Java gets a number to look up and not an address, so a late call with the number of a closed
  // consumer finds nothing instead of reading freed memory.
  return Listeners::Add(
      std::make_shared<JavaListener>(JavaListener{std::move(listener), JavaGlobal(env, obj)}));
}

VORL_LISTENER(void, CloseListener)(JNIEnv*, jobject, jlong clntPtr) {
  // The entry goes first and the consumer is closed after that, so new calls with this number are
  // refused while Close runs. A second close finds no entry and does nothing.
  if (const std::shared_ptr<JavaListener> open = Listeners::Remove(clntPtr))
    open->listener->Close();
}

// What a consumer reads.

VORL_LISTENER(jint, SubscribeTopics)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jobject callbackObj) {
  const auto listener = Find(clntPtr);
  if (!listener) return EINVAL;
  // Has to come before the helper, which takes the length of the array straight away.
  if (!streamTopicNames) return Refuse(NoNames);
  const int err = SubscribeTopics(env, listener.get(), streamTopicNames, callbackObj);
  if (err) GTRACE(StreamsListener, ERROR, "TopicSubscription failed with error: %lld", err);
  return err;
}

VORL_LISTENER(jint, SubscribeRegex)
(JNIEnv* env, jobject, jlong clntPtr, jstring regex, jobject callbackObj) {
  const auto listener = Find(clntPtr);
  if (!listener) return EINVAL;
  const std::optional<std::string> pattern = TextOf(env, regex);
  if (!pattern) return Refuse("Regex topic name is invalid");
  RebalanceCallbackRef callback;
  int err = NewRebalanceCallbackJNI(env, callbackObj, &callback);
  // Reached only with a usable callback, so a bad callback object leaves the former subscription
  // as it was.
  if (!err) err = listener->subscriptions().SubscribeRegex(*pattern, nullptr, std::move(callback));
  if (err) GTRACE(StreamsListener, ERROR, "RegexSubscription failed with error: %lld", err);
  return err;
}

VORL_LISTENER(jint, AssignFeeds)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds) {
  const auto listener = Find(clntPtr);
  if (!listener) return EINVAL;
  // The two null checks only give the log a more exact line; Read would refuse null arrays as
  // well.
  if (!feedIds) return Refuse("Feeds array is invalid");
  if (!streamTopicNames) return Refuse(NoNames);
  JavaFeeds named;
  if (const int err = named.Read(env, streamTopicNames, feedIds)) return err;
  const int err = listener->subscriptions().SubscribeFeeds(named.feeds);
  if (err) GTRACE(StreamsListener, ERROR, "TopicFeedSubscription failed with error %d", err);
  return err;
}

VORL_LISTENER(jint, Unsubscribe)(JNIEnv*, jobject, jlong clntPtr) {
  const auto listener = Find(clntPtr);
  return listener ? listener->subscriptions().Unsubscribe() : EINVAL;
}

VORL_LISTENER(jint, AssignmentList)(JNIEnv* env, jobject, jlong clntPtr, jobject result) {
  const auto listener = Find(clntPtr);
  FeedHandles feeds;
  // On an error `result` isn't touched. That goes for SubscriptionList too.
  const int err = listener ? listener->subscriptions().GetAssignmentList(&feeds) : EINVAL;
  return err ? err : FeedToNativeResult(env, feeds, result);
}

VORL_LISTENER(jint, SubscriptionList)(JNIEnv* env, jobject, jlong clntPtr, jobject result) {
  const auto listener = Find(clntPtr);
  std::vector<std::string> topics;
  const int err = listener ? listener->subscriptions().GetSubscriptionList(&topics) : EINVAL;
  return err ? err : TopicsToQuibraStringArrayWrapper(env, topics, nullptr, result);
}

// Reading.

VORL_LISTENER(jint, Poll)
(JNIEnv* env, jobject, jlong clntPtr, jlong timeout, jobject nativeresult) {
  const auto listener = Find(clntPtr, BadListener);
  if (!listener) return EINVAL;
  // This has to be known before any message counts as read.
  if (!IdsOf<QuibraNativeDataFieldsInfo>(env, nativeresult)) {
    return Refuse("NativeResult to be used for resultset is not valid");
  }
  // 0 is allowed, for a poll that doesn't wait.
  if (timeout < 0) return Refuse("Timout for Listener::Poll cannot be -ve");
  ListenerResultSet result(listener->config());
  const int err = listener->Poll(&result, timeout);
  // Runs even if Poll failed, so the Java object is filled in either case and Java needn't tell
  // old contents from new.
  const std::vector<int64_t> numbers = result.EncodeJniResultSet();
  const int unencoded = setListenerNativeData(
      env, nativeresult, numbers, numbers.empty() ? std::nullopt : std::optional(result.bytes()));
  // Poll has already counted these messages as read. If Java couldn't take them, they are handed
  // back, or the program would never see them.
  if (unencoded) listener->Unread(result);
  // An error of Poll goes before one of the encoding.
  return err ? err : unencoded;
}

VORL_LISTENER(void, Wakeup)(JNIEnv*, jobject, jlong clntPtr) {
  // There is no result, so a bad number shows only in the log.
  if (const auto listener = Find(clntPtr, BadListener)) listener->Wakeup();
}

VORL_LISTENER(jint, Pause)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray topics, jintArray feedids) {
  return SetPolling(env, clntPtr, topics, feedids, &ListenerImpl::Pause);
}

VORL_LISTENER(jint, Resume)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray topics, jintArray feedids) {
  return SetPolling(env, clntPtr, topics, feedids, &ListenerImpl::Resume);
}

// Offsets.

VORL_LISTENER(jint, Commit)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds,
 jlongArray offsets, jboolean sync, jobject callbackObj) {
  const auto listener = Find(clntPtr);
  JavaFeeds named;
  if (!listener || named.Read(env, streamTopicNames, feedIds, offsets)) return EINVAL;
  // One negative offset refuses the whole commit: with 5 and -1, the 5 isn't committed either. No
  // callback exists yet at this point, so Java gets only the error code.
  if (std::any_of(named.offsets.begin(), named.offsets.end(), [](int64_t at) { return at < 0; })) {
    return Refuse("cursor value is negative");
  }
  Committer::Callback callback;
  int err = NewCommitCallbackJNI(env, callbackObj, named.handles, named.offsets, &callback);
  if (!err) {
    // Ownership of the callback passes to the committer. With `sync` false, the callback may be
    // needed after this method has returned, which is why it was given the handles and not the raw
    // pointers.
    err = listener->commits().CommitFeeds(named.feeds, named.offsets, sync, std::move(callback));
  }
  if (err) GTRACE(StreamsListener, ERROR, "Commit failed with err:%lld", err);
  return err;
}

VORL_LISTENER(jint, CommitAll)
(JNIEnv* env, jobject, jlong clntPtr, jboolean sync, jobject callbackObj) {
  const auto listener = Find(clntPtr);
  Committer::Callback callback;
  // The empty lists stand for a commit that names no partitions. Every failure up to here is
  // answered with EINVAL, whatever the exact code was.
  if (!listener || NewCommitCallbackJNI(env, callbackObj, {}, {}, &callback)) return EINVAL;
  return listener->commits().CommitAll(sync, std::move(callback));
}

VORL_LISTENER(jint, Seek)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds,
 jlongArray offsets) {
  const auto listener = Find(clntPtr);
  JavaFeeds named;
  if (!listener || named.Read(env, streamTopicNames, feedIds, offsets)) return EINVAL;
  // Negative offsets aren't refused here as they are in Commit, but reach ListenerImpl::Seek as
  // they are.
  const int err = listener->Seek(named.feeds, named.offsets);
  if (err) GTRACE(StreamsListener, ERROR, "Seek failed with err:%lld", err);
  return err;
}

VORL_LISTENER(jint, QueryCursor)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName, jint feedId, jobject nativeresult) {
  return AnswerQuery(env, clntPtr, streamTopicName, feedId, nativeresult, "QueryCursor",
                     &ListenerImpl::QueryCommitted);
}

VORL_LISTENER(jint, QueryPosition)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName, jint feedId, jobject nativeresult) {
  return AnswerQuery(env, clntPtr, streamTopicName, feedId, nativeresult, "QueryPosition",
                     &ListenerImpl::QueryPosition);
}

// Topics and groups.

VORL_LISTENER(jint, GetTopicInfo)(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName) {
  const auto listener = Find(clntPtr, NoClient);
  // The answer is otherwise a number of feeds, so errors are negative here, unlike in the other
  // methods. A positive EINVAL would look like a count.
  if (!listener) return -EINVAL;
  const std::optional<std::string> name = TextOf(env, streamTopicName);
  return name ? FeedCount(listener.get(), *name) : -Refuse("GetTopicInfo, streamTopicName is null");
}

VORL_LISTENER(jint, GetTopicsFromStream)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamName, jobject result) {
  const auto listener = Find(clntPtr, NoClient);
  if (!listener) return EINVAL;
  const JavaString name(env, streamName);
  // A null name is let through to the listing. Only a string that exists but couldn't be read is
  // an error.
  if (streamName && !name) return ENOMEM;
  std::vector<ListedTopic> listed;
  if (const int err = GetTopicsFromStream(listener.get(), name.c_str(), &listed)) return err;
  std::vector<std::string> topics;
  std::vector<jint> partitions;
  // The two vectors stay parallel: the count at an index belongs to the topic at that index. The
  // loop takes topics by plain reference so that the names can be moved out.
  for (ListedTopic& topic : listed) {
    topics.push_back(std::move(topic.fullName));
    partitions.push_back(topic.numPartitions);
  }
  return TopicsToQuibraStringArrayWrapper(env, topics, &partitions, result);
}

VORL_LISTENER(jbyteArray, Join)
(JNIEnv* env, jobject, jlong clntPtr, jbyteArray serialDesc, jobject callbackObj) {
  JoinGroupResponse response;
  // Java always expects a serialized response, not an error code. So the response starts as a
  // refusal, and each path that fails below simply falls through to the end with it.
  response.set_joinstatus(ARGUMENTS_INVALID);
  JoinGroupDesc desc;
  std::shared_ptr<QuibraJoinCallback> callback;
  if (const auto listener = Find(clntPtr, "listener cannot be null")) {
    if (!ParseJavaBytes(env, serialDesc, &desc)) {
      Refuse(serialDesc ? "Could not parse JoinGroupDesc byte array"
                        : "Could not get JoinGroupDesc");
    } else if (NewJoinCallbackJNI(env, callbackObj, &callback) == 0) {
      // The only place where the refusal is replaced, once consumer, description and callback are
      // all good.
      response = listener->group().Join(desc, std::move(callback));
    }
  }
  return NewJavaBytes(env, response);
}
