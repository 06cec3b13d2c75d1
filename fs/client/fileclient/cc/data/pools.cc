// What the start of the process asks of this room.

#include <pthread.h>

#include <atomic>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

// Threads that are starting the library, and one for good once its pools run.
constinit std::atomic<int> inUse{0};

bool forked = false;  // set while the process has one thread
// From the moment the library is loaded: a program may fork while a thread of it connects.
const int watching = pthread_atfork(nullptr, nullptr, [] { forked |= inUse > 0; });

}  // namespace

StartLock::StartLock() {
  ++inUse;
  clientInitMutex.lock();
}

StartLock::~StartLock() {
  clientInitMutex.unlock();
  --inUse;
}

int StartPagePool(int numPages, int numRAPages) {
  return shmem.Init(numPages, numRAPages);
}

void StartWriterPool(int numWriters) {
  ++inUse;
  g_WriteQueue.Init(numWriters, restrictFlushThreadStackSize);
}

bool IsForkedChild() {
  return forked;
}

bool RefusesForkedChild() {
  static std::atomic<bool> told{false};
  if (!forked || told.exchange(true)) return forked;
  // Past all that formats or logs: any lock may be held for good here.
  WriteAll(StandardError(),
           "The library was in use before this process was forked, and can't be used here: connect "
           "after the fork\n");
  return true;
}

}  // namespace vorl::fs
