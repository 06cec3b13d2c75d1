#pragma once

#include <atomic>
#include <bit>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <span>
#include <type_traits>

#include "fs/common/host/background_thread.h"
#include "fs/common/host/thread_id.h"
#include "fs/common/string_ref.h"
#include "fs/common/trace/trace_buffer.h"
#include "fs/common/trace/trace_control.h"
#include "fs/common/trace/trace_format.h"
#include "fs/common/trace/trace_tables.h"

// How the library logs. A source file sets ThisFile once, and then logs:
//
//   namespace vorl::fs {
//   namespace {
//   constexpr auto ThisFile = TraceFile::DataWriteRpc;
//   }
//   ...
//   GTRACE(Cidcache, ERROR, "Container %u: no master, err %d", cid, err);
//
// Modules, levels and files are the constants of trace_tables.h. Unless the module records that
// level, no argument is evaluated. If there is no memory for an argument, the line is left out, and
// the code goes on. So destructors and functions that must not fail may log, too.
//
// The format is a literal; without arguments it is printed as it stands, "%%" included. %s takes a
// string of any kind (copied, and cut to 63 characters unless the library was started with more),
// %f a floating point number, and all others take integers, enums and pointers. Every number is
// stored with 64 bits: %d, %u and %x print the low 32 bits, %lld and %lx all. An entry holds up to
// 16 numbers with up to two strings before or after them, or up to four strings; the compiler
// refuses what doesn't fit.
#define GTRACE(MODULE, LEVEL, ...)                                                 \
  do {                                                                             \
    if (::vorl::fs::GTrace::Records(::vorl::fs::TraceModule::MODULE,               \
                                    ::vorl::fs::TraceLevel::LEVEL)) [[unlikely]] { \
      try {                                                                        \
        ::vorl::fs::TraceLine(ThisFile, __LINE__, ::vorl::fs::TraceModule::MODULE, \
                              ::vorl::fs::TraceLevel::LEVEL, __VA_ARGS__);         \
      } catch (const std::bad_alloc&) {                                            \
      }                                                                            \
    }                                                                              \
  } while (false)

namespace vorl::fs {

// The log of this process, which is called the trace. It exists from the library's start to the
// process's end, and GT points at it. Any thread may use it.
class GTrace {
 public:
  GTrace();
  ~GTrace();
  GTrace(const GTrace&) = delete;
  GTrace& operator=(const GTrace&) = delete;

  // `size` is the size of each buffer in bytes, `maxLogSize` that of all log files of one buffer
  // together, in MiB. `maxstrlen` is the number of bytes that are kept of each string. Answers 0 or
  // an error code.
  int Initialize(uint32_t size, uint8_t mode, bool isFileClient, const char* logFile,
                 uint32_t maxLogSize, uint8_t thrCount, uint8_t iid, uint32_t maxstrlen);

  // Whether the module records lines of this level. False for all modules until the trace has
  // started.
  static bool Records(uint8_t module, int level) {
    return level <= traceLevel[module].level.load(std::memory_order_relaxed);
  }

  // Logs a line for callers that know its file and line number only at run time. All others use
  // GTRACE.
  template <class... Args>
  void Gtrace(uint16_t fileId, uint16_t lineNo, uint8_t module, uint8_t level, uint64_t userDefID,
              std::type_identity_t<TraceFormat<Args...>> fmt, const Args&... args) noexcept {
    if (!Records(module, level)) return;
    StringRef strings[sizeof...(Args) + 1];
    uint64_t numbers[sizeof...(Args) + 1];
    StringRef* string = strings;
    uint64_t* number = numbers;
    (PutArgument(args, &string, &number), ...);
    Record({{fileId, lineNo}, module, level, TraceFormat<Args...>::Pattern, userDefID, fmt.text},
           {strings, string}, {numbers, number});
  }

  // Logs a line that the caller has formatted already. In the immediate modes it is printed as it
  // is, with no time or module before it.
  void GtraceMessage(const char* message);

  static constexpr uint8_t DefaultLevel = 5;  // stands for the level that a module started with
  static void SetModuleLevel(uint8_t module, uint8_t level);
  static int ModuleLevel(uint8_t module) { return traceLevel[module].level; }

  // Sets a module's level for the host program. The callback gets 0, or -EINVAL for a module or
  // level that doesn't exist.
  void SetTraceLevel(int module, int level, void (*callback)(void* argument, int result),
                     void* argument);

  // The calling thread's buffer.
  GTraceSingleThread* GetMyGT();
  std::span<GTraceSingleThread> Buffers() { return GTArray[0]; }
  // Prints what has been recorded so far.
  void Flush();
  // Lets the flusher thread print the last lines when the process exits. Waits for it for a second
  // at most, for the log must not keep the process from ending.
  void PrintAtExit(int exitStatus);

  // Where a debugging tool finds the levels of this process, or -1.
  int shmid() const { return control_.shmid(); }

 private:
  // What a module records: the levels up to this one.
  struct Threshold {
    std::atomic<int8_t> level{-1};
  };

  template <class T>
  static void PutArgument(const T& value, StringRef** string, uint64_t** number) {
    if constexpr (TraceKindOf<const T&>() == TraceKind::String) {
      *(*string)++ = StringRef(value);
    } else {
      *(*number)++ = Number(value);
    }
  }

  template <class T>
  static uint64_t Number(const T& value) {
    if constexpr (std::is_floating_point_v<T>) {
      return std::bit_cast<uint64_t>(static_cast<double>(value));
    } else if constexpr (std::is_pointer_v<T>) {
      return reinterpret_cast<uintptr_t>(value);
    } else {
      return static_cast<uint64_t>(value);
    }
  }

  // All of an entry that isn't an argument.
  struct Origin {
    TraceEntry::SourceInfo source;
    uint8_t module;
    uint8_t level;
    uint8_t pattern;
    uint64_t userDefID;
    const char* fmt;
  };
  void Record(const Origin& origin, std::span<const StringRef> strings,
              std::span<const uint64_t> numbers) noexcept;

  // One for each module number that an entry can hold. Numbers that no module has record only FATAL
  // lines.
  static constinit Threshold traceLevel[256];

  void FlusherThread();

  GTraceSingleThread gtSingleObj;
  std::unique_ptr<GTraceSingleThread[]> owned_[MaxInstances];
  // The buffers of each instance, one for each work queue, or one for all.
  std::span<GTraceSingleThread> GTArray[MaxInstances] = {{&gtSingleObj, 1}};

  TraceControl control_;
  BackgroundThread flusher_;
  std::mutex shutdownMtx_;
  std::condition_variable shutdownCond_;
  bool shutdown_ = false;          // guarded by shutdownMtx_, as is the rest
  std::optional<int> exitStatus_;  // set when the process exits
  bool hasEnded_ = false;          // whether the flusher has printed its last lines
};

// Null until the trace has started.
extern constinit std::atomic<GTrace*> GT;

// Starts the trace of this process. Uses `gt` if the host program has made a trace already.
// Otherwise it makes a new one, which writes to `logFile`, or to standard error if that is null.
// Any later call changes nothing. Answers 0 or an error code.
int InitGT(GTrace* gt, const char* logFile, uint32_t maxstrlen);

// What GTRACE calls. It is noexcept, so lines with plain arguments need no handler in GTRACE.
template <class... Args>
void TraceLine(uint16_t fileId, uint16_t lineNo, uint8_t module, uint8_t level,
               std::type_identity_t<TraceFormat<Args...>> fmt, const Args&... args) noexcept {
  if (GTrace* gt = GT) gt->Gtrace(fileId, lineNo, module, level, GetMyThreadId(), fmt, args...);
}

// Makes a key or name readable for a log line. Backslashes and bytes that aren't printable become
// \xHH, and an empty string becomes "(nil)". The text is cut to fit and always terminated. Answers
// `destination`.
char* DumpPrintableString(const char* source, size_t length, char* destination,
                          size_t destinationSize);
inline char* DumpPrintableString(const StringRef& source, char* destination,
                                 size_t destinationSize) {
  return DumpPrintableString(source.data_, source.size_, destination, destinationSize);
}

// Calls the callback at once with 0, for there is no information to give.
void GetTracingInfo(void* context, void (*callback)(void* argument, int result), void* argument);

}  // namespace vorl::fs
