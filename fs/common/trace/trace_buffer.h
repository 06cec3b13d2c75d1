#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <mutex>
#include <string>

#include "fs/common/trace/trace_entry.h"
#include "fs/common/trace/trace_output.h"
#include "fs/common/trace/trace_printer.h"

namespace vorl::fs {

// One buffer of the trace, with the output that it is printed to.
//
// Log calls put entries into its memory. An entry becomes text only when it is printed: in the
// immediate modes at once, else together with all others. The memory is printed before it is used
// again, so that no entry gets lost.
//
// Owned by its GTrace. Any thread may log. It holds traceMtx_ from AllocEntry to FlushEntry, and
// every other public function takes that lock, too. No thread writes to the output while it holds
// the lock. Only one thread prints at a time, and takes the lock just to copy the next entry. If it
// is stuck, because nobody reads the output, new entries are dropped once the memory is full.
class GTraceSingleThread {
 public:
  using Entry = TraceEntry;
  using Header = TracePrinter::Header;

  enum Mode : uint8_t {
    Buffered = 0,
    Immediate = 1,
    ImmediateShort = 2,  // without level, module and id
  };

  GTraceSingleThread() = default;
  GTraceSingleThread(const GTraceSingleThread&) = delete;
  GTraceSingleThread& operator=(const GTraceSingleThread&) = delete;

  // 0, or EINVAL when the log file can't be created.
  int Initialize(uint32_t size, uint8_t mode, bool isFileClient, const char* logFile,
                 uint32_t maxLogSize, uint32_t maxstrlen);
  void SetHeader(const Header& header);

  // Reserves an entry with room for `words` data words, and holds the lock
  // until FlushEntry. Null, and no lock, when there is no memory for it.
  Entry* AllocEntry(uint8_t words, uint8_t** data);
  void FlushEntry(Entry* entry, bool forceFlush);
  // The size of a string's slot, a multiple of 8.
  uint32_t maxstrlen_bytes() const { return maxstrlen_bytes_; }

  // Prints all buffered entries, the oldest first, and empties the buffer. Answers false if
  // something is left because nobody reads the output. `lock` has no effect.
  bool Dump(bool lock, bool flush);
  // Prints the last lines of the process: to a log file always, to standard error only if the
  // process `hasFailed`. Writes nothing to a stream of the host's, which may be closed already.
  void DumpAtExit(bool hasFailed);
  // Calls Dump if anything has been logged since the last time. Otherwise takes no lock.
  void DumpIfUsed() {
    if (used_.load(std::memory_order_relaxed)) Dump(/*lock=*/true, /*flush=*/true);
  }
  // Prints the entries into `buffer`, the newest first, and keeps them. Answers the length of the
  // text, or `length` if the text was cut. The text is always terminated.
  int Print(char* buffer, int length);

  void SetMode(uint8_t mode);
  int Resize(uint32_t size);
  void SetFile(FILE* stream, bool changePerms);
  void FlushOutput();

  // Loads the memory that another process has saved, to be printed by Print or Dump. The offsets
  // are that process's. Answers 0 or an error code.
  int SetBuffer(const char* file, uint32_t size, uint32_t current, uint32_t next, uint32_t prev,
                uint32_t lastEntry);
  // Prints a loaded buffer on standard output. `formatFile` has a line
  // "address text" for each format of that process. 0 or EINVAL.
  int Dump(const char* formatFile, int lines);

  // Set this before Initialize, to use standard output in place of standard error if there is no
  // log file.
  bool useStdOut = false;

  // True once the host has set a module to DEBUG. The client reports this to the cluster.
  static std::atomic<bool> debugTraceEnabled_;

 private:
  static constexpr uint32_t MinBufferSize = 1024;
  static constexpr uint32_t MaxSlotBytes = 504;  // four of them fit an entry

  class Turn;
  // An entry that is being printed.
  struct Taken {
    Entry entry;
    uint64_t data[UINT8_MAX];
    const char* format;
    uint8_t mode;
  };

  std::unique_lock<std::mutex> Lock();
  bool PrintNew(bool startsAnew);
  bool TakeEntry(bool startsAnew);
  void WriteTaken();
  void PrintChain(const TraceMemory& memory, uint32_t newest, size_t room, std::string* out);

  std::mutex traceMtx_;
  std::atomic<bool> used_{false};  // changed under traceMtx_
  bool takeLocks = false;          // set by Initialize, as is maxstrlen_bytes_
  uint32_t maxstrlen_bytes_ = 64;  // read by log calls before they lock
  uint8_t mode_ = Buffered;        // guarded by traceMtx_, as all up to isPrinting_
  TraceMemory memory_;
  TraceMemory oldMemory_;  // the memory from before a resize, until it has been printed
  uint64_t dropped_ = 0;
  bool isPrinting_ = false;
  // A thread has waited a second for its turn to print, in vain. Until the printing thread is done,
  // the others don't wait that long again.
  bool isLate_ = false;
  std::condition_variable printed_;
  // All members below belong to the thread whose turn it is to print.
  TracePrinter printer_;
  TraceOutput output_;
  Taken taken_;
  std::string line_;  // the line that is being written; a member to reuse its memory
};

}  // namespace vorl::fs
