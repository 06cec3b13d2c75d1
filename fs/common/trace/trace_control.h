#pragma once

#include <atomic>
#include <cstddef>

#include "fs/common/trace/trace_tables.h"

namespace vorl::fs {

// The levels of the trace in shared memory, where a debugging tool reads and
// changes them. If the tool has new levels, it sets isPut. Then it sets
// modifyDebug, and waits until the library has taken the new levels, written
// the present ones and cleared both marks.
struct debuglevel_s {
  std::atomic<bool> modifyDebug;
  std::atomic<bool> isPut;
  // The tool's new levels: one for each module, and a last one for all modules
  // together. -1 stands for no change, 0 to 4 for a level, and 5 for the level
  // that the module started with.
  std::atomic<int> setLevel[TraceModule::Count + 1];
  std::atomic<int> traceLevel[TraceModule::Count];  // the present levels
};
static_assert(offsetof(debuglevel_s, setLevel) == 4);
static_assert(offsetof(debuglevel_s, traceLevel) == 348);
static_assert(sizeof(debuglevel_s) == 688);

// Owns this process's block with the levels. The block lies in a private
// segment, which the system removes when no process has it attached any more.
// The trace's flusher thread calls Serve.
class TraceControl {
 public:
  TraceControl() = default;
  ~TraceControl();
  TraceControl(const TraceControl&) = delete;
  TraceControl& operator=(const TraceControl&) = delete;

  // Makes the block. If that fails, a line on standard error says so, and all
  // else works without it.
  void Create();
  void Serve();

  // The segment's id, by which the tool finds the block, or -1 if there is
  // none.
  int shmid() const { return shmid_; }

 private:
  void TakeLevels();
  void PublishLevels();

  int shmid_ = -1;
  debuglevel_s* debugShm_ = nullptr;
};

}  // namespace vorl::fs
