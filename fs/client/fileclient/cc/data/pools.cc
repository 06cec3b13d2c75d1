// The part of the library's start that belongs to this folder (core/startup.h).

#include <pthread.h>
#include <sys/stat.h>

#include <atomic>
#include <memory>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

// Counts the threads that are starting the library, and one more once its pools run.
constinit std::atomic<int> inUse{0};

bool forked = false;  // set right after the fork, when the child has a single thread
// This is registered when the library is loaded, not when it starts: a program may fork while one
// of its threads connects.
const int watching = pthread_atfork(nullptr, nullptr, [] {
  forked |= inUse > 0;
  // A thread of the parent may hold the mutex just to set an option, which leaves nothing half
  // made.
  std::construct_at(&clientInitMutex);
});

// Whether the host's servers find the segments that this thread makes. They look for a segment by
// its number, and each IPC namespace has numbers of its own. If this is a Docker container with its
// own namespace, a server would take another program's segment for ours and write into it. So the
// answer is true only if the system tells that this is the host's namespace.
bool ServersFindOurSegments() {
  constexpr ino_t HostsNamespace = 0xEFFFFFFF;  // the same on all Linux hosts
  struct stat status;
  return stat("/proc/thread-self/ns/ipc", &status) == 0 && status.st_ino == HostsNamespace;
}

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
  if (!ServersFindOurSegments()) configuredLocalIO = false;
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
  // The functions that log take locks, and in a forked child any lock may be locked for ever.
  TellHostDirectly(
      "The library was in use before this process was forked, and can't be used here: connect "
      "after the fork\n");
  return true;
}

}  // namespace vorl::fs
