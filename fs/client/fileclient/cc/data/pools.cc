// What the start of the process asks of this room.

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vorl::fs {

int StartPagePool(int numPages, int numRAPages) {
  return shmem.Init(numPages, numRAPages);
}

void StartWriterPool(int numWriters) {
  g_WriteQueue.Init(numWriters, restrictFlushThreadStackSize);
}

}  // namespace vorl::fs
