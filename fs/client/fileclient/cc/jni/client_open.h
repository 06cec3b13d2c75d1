#pragma once

#include <jni.h>

#include <memory>

#include "fs/client/fileclient/cc/jni/jni_common.h"

// The clients that Java has open. A handle is the client's address.
namespace vorl::fs {

// Takes a new client over and answers its handle for Java, or 0 if `client` is null. Also keeps
// `authority`, the Java reference that `client->authority_` points to.
jlong HandClientToJava(ClusterClient* client, JavaGlobal authority = {});
// Every native that opens a client returns through this function. If there is no client (`clntPtr`
// is 0), it prints the log first: a program without a client mostly ends, and nobody would see the
// reason.
jlong OpenAnswer(jlong clntPtr);
// Closes a handle; one that isn't open is ignored. The client ends now, or when its last pin does
// (see PinJavaClient).
void CloseJavaClient(jlong clntPtr);

// Keeps a client alive for an object that outlives the native call, such as a scanner. Answers null
// if the handle isn't open. When the last pin is dropped, the client may end, and waits for its
// background work: so don't drop a pin on a thread of a pool.
std::shared_ptr<ClusterClient> PinJavaClient(jlong clntPtr);

}  // namespace vorl::fs
