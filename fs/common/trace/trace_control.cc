/*
 * Shares the trace's levels with a debugging tool through a shared memory segment. Create lays out
 * the block and writes the present levels; after that, Serve answers one request per call, taking
 * new levels before it publishes, so that the tool reads what is then in force. Without a block,
 * Serve does nothing.
 */
#include "fs/common/trace/trace_control.h"

#include <sys/shm.h>

#include <cerrno>

#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr size_t SegmentSize = 1234;  // what the tool expects
static_assert(sizeof(debuglevel_s) <= SegmentSize);

constexpr int AllModules = TraceModule::Count;
constexpr int NoChange = -1;

}  // namespace

TraceControl::~TraceControl() {
  if (debugShm_) shmdt(debugShm_);
}

void TraceControl::Create() {
  constexpr const char* Here = "createFileClientShm";
  const int id = shmget(IPC_PRIVATE, SegmentSize, IPC_CREAT | IPC_EXCL | 0644);
  if (id < 0) {
    TellHost("%s(%d): Shmget failed for IPC_PRIVATE : errno %d \n", Here, __LINE__, errno);
    return;
  }
  void* memory = shmat(id, nullptr, 0);
  // Saved at once, since shmctl may change errno before the failure is reported.
  const int err = errno;
  shmctl(id, IPC_RMID, nullptr);  // takes effect when the last process has detached
  if (memory == reinterpret_cast<void*>(-1)) {
    TellHost("%s(%d): Could not attach to shared memory id %d,  errno %d\n", Here, __LINE__, id,
             err);
    return;
  }
  shmid_ = id;
  debugShm_ = new (memory) debuglevel_s;
  debugShm_->modifyDebug = false;
  // Zero is a level, so an untouched slot needs a mark of its own.
  for (std::atomic<int>& level : debugShm_->setLevel) level = NoChange;
  PublishLevels();
}

void TraceControl::Serve() {
  if (!debugShm_ || !debugShm_->modifyDebug) return;
  if (debugShm_->isPut) TakeLevels();
  PublishLevels();
  // Cleared last, because the tool waits for it before it reads the levels.
  debugShm_->modifyDebug = false;
}

void TraceControl::TakeLevels() {
  for (int i = 0; i <= AllModules; ++i) {
    const int level = debugShm_->setLevel[i];
    // Values out of range, such as 6 or -7, stay in their slot.
    if (level < 0 || level > GTrace::DefaultLevel) continue;
    if (i < AllModules) {
      GTrace::SetModuleLevel(i, level);
    } else {
      // This slot comes last and so overrides single modules.
      for (int module = 0; module < AllModules; ++module) GTrace::SetModuleLevel(module, level);
    }
    debugShm_->setLevel[i] = NoChange;
  }
  debugShm_->isPut = false;
}

void TraceControl::PublishLevels() {
  for (int module = 0; module < AllModules; ++module) {
    debugShm_->traceLevel[module] = GTrace::ModuleLevel(module);
  }
}

}  // namespace vorl::fs
