#pragma once

#include <pthread.h>

#include <cstddef>
#include <mutex>

namespace vorl::fs {

// Keeps a block of memory for each thread that wants one. The block is freed
// when its thread ends or when the store is destroyed, whichever comes first.
//
// Don't destroy a store while a thread that has a block is just ending.
class ThreadLocalStore {
 public:
  // Called with a block before it is freed; may be null.
  using Destructor = void (*)(void* block);

  explicit ThreadLocalStore(Destructor destructor);
  ~ThreadLocalStore();

  ThreadLocalStore(const ThreadLocalStore&) = delete;
  ThreadLocalStore& operator=(const ThreadLocalStore&) = delete;

  // The calling thread's block, null while it has none.
  void* getLocalStore() const;
  // Makes the calling thread's block, filled with zeros. Call this only if the
  // thread has none. Answers null if there is no memory.
  void* createLocalStore(size_t size);
  void deleteLocalStore();

 private:
  struct Link {
    Link* next = this;
    Link* prev = this;
  };
  struct thrdMemPrefix;

  static void destroyLocalStore(void* prefix);
  void deleteLocalStore(thrdMemPrefix* prefix);

  pthread_key_t thrdKey;
  const Destructor thrdDestr;
  std::mutex thrdLock;
  Link thrdQueue;  // every thread's block, the oldest first; guarded by thrdLock
};

}  // namespace vorl::fs
