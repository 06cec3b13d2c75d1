#pragma once

#include <jni.h>

#include <memory>

#include "fs/client/fileclient/cc/jni/jni_common.h"

// The clients that Java has open. A handle is the client's address.
namespace vorl::fs {

// Takes a new client over, and the reference that its authority_ is. 0 for null.
jlong HandClientToJava(ClusterClient* client, JavaGlobal authority = {});
// What an open answers. A program that gets no client mostly ends, and nobody would see
// the reason in the log: it is printed.
jlong OpenAnswer(jlong clntPtr);
// The client ends now, or with its last pin. A handle that isn't open is passed over.
void CloseJavaClient(jlong clntPtr);

// For what outlives a native call. Null if the handle isn't open. The last pin may end
// the client, which waits for its background work: don't drop it on a thread of a pool.
std::shared_ptr<ClusterClient> PinJavaClient(jlong clntPtr);

}  // namespace vorl::fs
