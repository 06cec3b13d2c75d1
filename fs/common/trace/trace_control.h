#pragma once

#include <atomic>
#include <cstddef>

#include "fs/common/trace/trace_tables.h"

namespace vorl::fs {

// The levels of the trace in shared memory, where a debugging tool reads and
// changes them. The tool sets modifyDebug to be served, and before that isPut
// when it has new levels; the library clears each when it is done with it.
struct debuglevel_s {
  std::atomic<bool> modifyDebug;
  std::atomic<bool> isPut;
  // For each module, and at the end for all at once: -1 for no change, 0 to 4
  // a level, 5 the module's own.
  std::atomic<int> setLevel[TraceModule::Count + 1];
  std::atomic<int> traceLevel[TraceModule::Count];  // as they are
};
static_assert(offsetof(debuglevel_s, setLevel) == 4);
static_assert(offsetof(debuglevel_s, traceLevel) == 348);
static_assert(sizeof(debuglevel_s) == 688);

// This process's block, in a private segment that goes away with the last who
// has it attached. Served by the trace's flusher thread.
class TraceControl {
 public:
  TraceControl() = default;
  ~TraceControl();
  TraceControl(const TraceControl&) = delete;
  TraceControl& operator=(const TraceControl&) = delete;

  // Without a block all else works, so a failure is only told on standard error.
  void Create();
  void Serve();

  // Under which the tool finds the block; -1 when there is none.
  int shmid() const { return shmid_; }

 private:
  void TakeLevels();
  void PublishLevels();

  int shmid_ = -1;
  debuglevel_s* debugShm_ = nullptr;
};

}  // namespace vorl::fs
