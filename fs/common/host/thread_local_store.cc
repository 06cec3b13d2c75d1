/*
 * Gives each thread a block through a pthread key and links all blocks into a ring, so that the
 * store can also free those of threads that still run. The key holds the address of a prefix in
 * front of the block. Explicit deletion, the end of a thread and the end of the store all lead to
 * the same function, which unlinks the block before it calls the user's destructor.
 */
#include "fs/common/host/thread_local_store.h"

#include <cstdlib>
#include <new>

#include "fs/common/assert.h"

namespace vorl::fs {

// Stands in front of each block.
struct alignas(std::max_align_t) ThreadLocalStore::thrdMemPrefix : Link {
  explicit thrdMemPrefix(ThreadLocalStore* owner) : ownerObject(owner) {}
  // The key's destructor gets nothing but the prefix, so the store must be found from there.
  ThreadLocalStore* const ownerObject;
};

ThreadLocalStore::ThreadLocalStore(Destructor destructor) : thrdDestr(destructor) {
  const int rc = pthread_key_create(&thrdKey, destroyLocalStore);
  VORL_ASSERT(rc == 0);
}

ThreadLocalStore::~ThreadLocalStore() {
  while (thrdQueue.next != &thrdQueue) {
    deleteLocalStore(static_cast<thrdMemPrefix*>(thrdQueue.next));
  }
  // Other threads still have values under the key. Deleting it keeps their exit from freeing those
  // blocks again.
  pthread_key_delete(thrdKey);
}

void* ThreadLocalStore::getLocalStore() const {
  auto* prefix = static_cast<thrdMemPrefix*>(pthread_getspecific(thrdKey));
  return prefix ? prefix + 1 : nullptr;
}

void* ThreadLocalStore::createLocalStore(size_t size) {
  void* memory = calloc(1, sizeof(thrdMemPrefix) + size);
  if (!memory) return nullptr;
  auto* prefix = new (memory) thrdMemPrefix(this);
  if (pthread_setspecific(thrdKey, prefix) != 0) {
    free(memory);
    return nullptr;
  }
  std::lock_guard<std::mutex> hold(thrdLock);
  prefix->next = &thrdQueue;
  prefix->prev = thrdQueue.prev;
  prefix->prev->next = thrdQueue.prev = prefix;
  return prefix + 1;
}

void ThreadLocalStore::deleteLocalStore() {
  if (void* prefix = pthread_getspecific(thrdKey)) destroyLocalStore(prefix);
}

void ThreadLocalStore::destroyLocalStore(void* memory) {
  auto* prefix = static_cast<thrdMemPrefix*>(memory);
  prefix->ownerObject->deleteLocalStore(prefix);
}

void ThreadLocalStore::deleteLocalStore(thrdMemPrefix* prefix) {
  {
    std::lock_guard<std::mutex> hold(thrdLock);
    prefix->prev->next = prefix->next;
    prefix->next->prev = prefix->prev;
  }
  // Lets a second deleteLocalStore() in this thread find nothing.
  pthread_setspecific(thrdKey, nullptr);
  if (thrdDestr) thrdDestr(prefix + 1);
  free(prefix);
}

}  // namespace vorl::fs
