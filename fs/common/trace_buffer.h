#pragma once

#include <sys/time.h>

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "fs/common/trace_output.h"

namespace vorl::fs {

// One buffer of the trace, with the output that it is printed to.
//
// Log calls put entries into its memory; text is made of them only when they
// are printed, all at once or (in the modes 1 and 2) each at its own time. The
// buffer is printed before it is used anew, so that no entry gets lost.
//
// Owned by its GTrace. Any thread may log: from AllocEntry to FlushEntry a
// caller holds traceMtx_, and every other public function takes it.
class GTraceSingleThread {
 public:
  struct SourceInfo {
    uint16_t fileId;
    uint16_t lineNo;
  };

  // A record in the buffer, followed by `length` data words: the strings, each
  // in a slot of maxstrlen_bytes_, then the numbers. Saved buffers are read
  // back byte for byte.
  struct Entry {
    uint8_t level;
    uint8_t module;
    uint8_t length;
    uint8_t type;
    SourceInfo source;
    uint32_t nextEntry;  // offset of this entry's end
    uint32_t prevEntry;
    int64_t seconds;
    int64_t microseconds;
    uint64_t userDefID;
    uint64_t fmt;  // the format's address in the process that wrote the entry
  };
  static_assert(sizeof(Entry) == 48);

  // Whose log it is: the first line of every log file but the first.
  struct Header {
    const char* hostname = nullptr;
    uint32_t ip = 0;  // in host order
    uint32_t port = 0;
    uint32_t pid = 0;
    const char* program = nullptr;
    const char* custmsg = nullptr;  // stands in for the module's name
    timeval startTime = {};
  };

  enum Mode : uint8_t {
    Buffered = 0,
    Immediate = 1,
    ImmediateShort = 2,  // without level, module and id
  };

  GTraceSingleThread() = default;
  GTraceSingleThread(const GTraceSingleThread&) = delete;
  GTraceSingleThread& operator=(const GTraceSingleThread&) = delete;

  // 0, or 22 when the log file can't be created.
  int Initialize(uint32_t size, uint8_t mode, bool isFileClient, const char* logFile,
                 uint32_t maxLogSize, uint32_t maxstrlen);
  void SetHeader(const Header& header);

  // Reserves an entry with room for `words` data words, and holds the lock
  // until FlushEntry. Null, and no lock, when there is no memory for it.
  Entry* AllocEntry(uint8_t words, uint8_t** data);
  void FlushEntry(Entry* entry, bool forceFlush);
  // The size of a string's slot, a multiple of 8.
  uint32_t maxstrlen_bytes() const { return maxstrlen_bytes_; }

  // Prints what is buffered, oldest first, and starts anew.
  void Dump(bool lock, bool flush);

  void SetMode(uint8_t mode);
  int Resize(uint32_t size);
  void SetFile(FILE* stream, bool changePerms);
  void FlushOutput();

  // For before Initialize: without a log file, standard output.
  bool useStdOut = false;

  // A module was set to DEBUG; the client tells the cluster.
  static std::atomic<bool> debugTraceEnabled_;

 private:
  static constexpr uint32_t MinBufferSize = 1024;
  static constexpr uint32_t MaxSlotBytes = 504;

  // An entry that was found sound, and its arguments where they lie.
  struct Record {
    Entry entry;
    const uint8_t* data;
  };

  struct Memory {
    std::unique_ptr<uint8_t[]> bytes;
    uint32_t size = 0;
    uint32_t current = 0;  // end of the used part
    uint32_t prev = 0;     // the newest entry

    bool Read(uint32_t offset, Record* record) const;
  };

  std::unique_lock<std::mutex> Lock();
  void DumpLocked(bool flush);
  void PrintMemoryLocked(const Memory& memory);
  void PrintNewEntryLocked(const Record& record);

  // Each appends to line_.
  void AppendFullPrefix(const Entry& entry);
  void AppendShortPrefix(const Entry& entry);
  void AppendSource(const SourceInfo& source);
  void AppendHeader();
  void AppendMessage(const Record& record, std::string_view format);

  void WriteLineLocked();
  void WriteFullLineLocked(const Record& record, std::string_view format);
  bool FormatTime(int64_t seconds, int64_t microseconds);
  tm GetLocalTime(time_t seconds);

  std::mutex traceMtx_;
  bool takeLocks = false;  // set once, by Initialize
  uint32_t maxstrlen_bytes_ = 64;
  uint8_t mode_ = Buffered;  // guarded by traceMtx_, as all below
  Memory memory_;
  Memory oldMemory_;  // from before a resize, until it has been printed
  std::unique_ptr<Header> header_;
  TraceOutput output_;
  std::string line_;  // being made; kept for its memory

  std::string prevTimeBuffer_;  // the text of prevTime_
  timeval prevTime_ = {0, -1};  // in hundreds of microseconds
  time_t prevShortTime_ = 0;
  uint64_t previousLocalHourVal_ = 0;
  tm previousHour_ = {};
};

}  // namespace vorl::fs
