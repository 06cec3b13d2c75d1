#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/jni/jni_common.h"

// The clients that Java has open. A handle is a number that no other client of the process gets.
// See client_hold.h for how natives use it.
namespace vorl::fs {

// Takes a new client over and answers its handle for Java, or 0 if `client` is null. Also keeps
// `authority`, the Java reference that `client->authority_` points to.
jlong HandClientToJava(ClusterClient* client, JavaGlobal authority = {});
// Every native that opens a client returns through this function. If there is no client (`clntPtr`
// is 0), it prints the log first: a program without a client mostly ends, and nobody would see the
// reason.
jlong OpenAnswer(jlong clntPtr);
// Closes a handle; one that isn't open is ignored. Returns once all that is buffered has been sent,
// but doesn't wait for the calls of other threads: while one holds the client, it lives on.
void CloseJavaClient(jlong clntPtr);

}  // namespace vorl::fs
