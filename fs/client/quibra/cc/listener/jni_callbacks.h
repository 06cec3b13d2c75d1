#pragma once

#include <jni.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/quibra/cc/listener/callbacks.h"

// A consumer's callbacks into Java objects. What those throw is cleared.
//
// They are made on a thread of Java's. For a null object there is none; one that lacks a
// method is EINVAL.
namespace vorl::fs {

class QuibraJoinCallback;

int NewRebalanceCallbackJNI(JNIEnv* env, jobject cbObj, RebalanceCallbackRef* callback);
// With the lists of a commit that names its partitions.
int NewCommitCallbackJNI(JNIEnv* env, jobject cbObj, const FeedHandles& feeds,
                         const std::vector<int64_t>& offsets,
                         std::unique_ptr<ListenerCommitCallback>* callback);
int NewJoinCallbackJNI(JNIEnv* env, jobject cbObj, std::shared_ptr<QuibraJoinCallback>* callback);

}  // namespace vorl::fs
