#pragma once

#include <jni.h>

namespace vorl::fs {

class ClusterClient;
struct JavaClient;

// Keeps a client that Java has open alive: for the length of a native call, or for an object that
// Java keeps beyond one, such as a scanner. Java may close the client meanwhile.
//
// If Java has closed the client, the last hold ends it, on a thread of its own: the end waits for
// buffered rows and for their done(), which may need a lock that the thread of this hold has, or
// may even be what calls here. So any thread may drop a hold.
class ClientHold {
 public:
  // Both hold nothing if Java has no such client open. While a client is closing, only a put's
  // done() can still get a hold on it.
  explicit ClientHold(jlong clntPtr);
  explicit ClientHold(const ClusterClient* client);
  ~ClientHold();
  ClientHold(const ClientHold&) = delete;
  ClientHold& operator=(const ClientHold&) = delete;

  explicit operator bool() const { return open_ != nullptr; }
  ClusterClient* get() const { return client_; }

 private:
  void Take(JavaClient* open);

  JavaClient* open_ = nullptr;
  ClusterClient* client_ = nullptr;
};

// A thread has one of these on its stack while it runs the done() of a put.
class InDone {
 public:
  InDone() { ++depth_; }
  ~InDone() { --depth_; }
  InDone(const InDone&) = delete;
  InDone& operator=(const InDone&) = delete;

  static bool IsOnStack() { return depth_ > 0; }

 private:
  static inline constinit thread_local int depth_ = 0;
};

}  // namespace vorl::fs
