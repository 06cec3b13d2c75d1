// What the start of the process asks of this room.

#include <pthread.h>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vorl::fs {
namespace {

bool forked = false;  // set while the process has one thread

}  // namespace

int StartPagePool(int numPages, int numRAPages) {
  return shmem.Init(numPages, numRAPages);
}

void StartWriterPool(int numWriters) {
  pthread_atfork(nullptr, nullptr, [] { forked = true; });
  g_WriteQueue.Init(numWriters, restrictFlushThreadStackSize);
}

bool IsForkedChild() {
  return forked;
}

}  // namespace vorl::fs
