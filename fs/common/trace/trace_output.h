#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

namespace vorl::fs {

// Where the lines of one trace buffer go: a log file with its older ones
// beside it (name.1 is the youngest), the host's standard error, or a stream
// of the host's choice.
//
// Text waits here until there is enough of it for a write, or a flush, and for as long
// as nobody takes it: standard error may be a full pipe that nobody reads. Whoever
// writes waits a second for its reader, and then no more until that takes something.
//
// Owned by its buffer, and used by the thread that prints.
class TraceOutput {
 public:
  static constexpr uint32_t flushBufferSize_ = 4096;

  TraceOutput() = default;
  ~TraceOutput() {
    Flush();
    CloseLogFile();
  }
  TraceOutput(const TraceOutput&) = delete;
  TraceOutput& operator=(const TraceOutput&) = delete;

  // `maxLogSize` is in MiB, for all files together. Without a log file, on
  // standard error (or output), whose buffering and end stay the host's own.
  int Open(const char* logFile, uint32_t maxLogSize, bool useStdOut);

  // The stream stays the caller's, who keeps it open.
  void SetFile(FILE* stream, bool changePerms);
  bool IsHostStream() const { return hostStream_; }
  bool IsLogFile() const { return logFile_ >= 0; }

  void Write(const std::string& text) { text_ += text; }
  // Writes what there is enough of. False while nobody takes it: then no more should come.
  bool TakesMore() { return (text_.size() < flushBufferSize_ && !hostStream_) || Push(); }
  // False if text is left.
  bool Flush();

  // To be asked once for each new time in the log; looks at the file's size
  // only now and then.
  bool IsLogFileReachedLimit();

  // True when a new file was begun.
  bool RotateLog();

 private:
  int descriptor() const;
  bool IsTaken();
  bool Push();
  bool OpenLogFile(bool truncate);
  void CloseLogFile();
  void RenameOldLogFiles();

  std::string text_;
  bool isStuck_ = false;
  FILE* hostStream_ = nullptr;
  int logFile_ = -1;
  std::string logFileName;
  bool useStdOut = false;
  int lineCount_ = 0;
  uint32_t maxSizePerLogFile_ = 0;  // MiB
  uint32_t maxNumOfLogFiles_ = 0;
};

}  // namespace vorl::fs
