#pragma once

#include <jni.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/quibra/cc/listener/callbacks.h"

// A consumer's callbacks into Java objects. Exceptions of these are cleared.
//
// Make the callbacks on a thread that comes from Java. For a null object there is no callback. If
// the object lacks a method, the answer is EINVAL.
namespace vorl::fs {

class QuibraJoinCallback;

int NewRebalanceCallbackJNI(JNIEnv* env, jobject cbObj, RebalanceCallbackRef* callback);
// `feeds` and `offsets` are those of a commit that names its partitions. Java gets them back in the
// callback.
int NewCommitCallbackJNI(JNIEnv* env, jobject cbObj, const FeedHandles& feeds,
                         const std::vector<int64_t>& offsets,
                         std::unique_ptr<ListenerCommitCallback>* callback);
int NewJoinCallbackJNI(JNIEnv* env, jobject cbObj, std::shared_ptr<QuibraJoinCallback>* callback);

}  // namespace vorl::fs
