#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

namespace vorl::fs {

// Where the lines of one trace buffer go: a log file with its older ones beside it (name.1 is the
// youngest), the host's standard error, or a stream of the host's choice.
//
// Text waits here until there is enough of it for a write, or until Flush is called. It also waits
// while nobody reads the output, for standard error may be a full pipe: the first write then waits
// a second for the reader, and later ones don't wait until the reader takes something.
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

  // Opens the log file, or answers EINVAL if that fails. `maxLogSize` is in MiB, for all files
  // together. If `logFile` is null, the text goes to standard error, or to standard output with
  // `useStdOut`. These stay as the host has set them up, and are never closed.
  int Open(const char* logFile, uint32_t maxLogSize, bool useStdOut);

  // From now on writes to `stream`. The caller keeps it open, and closes it some day.
  void SetFile(FILE* stream, bool changePerms);
  bool IsHostStream() const { return hostStream_; }
  bool IsLogFile() const { return logFile_ >= 0; }

  void Write(const std::string& text) { text_ += text; }
  // Writes the text if there is enough of it. Answers false while nobody reads the output: then
  // don't add more text.
  bool TakesMore() { return (text_.size() < flushBufferSize_ && !hostStream_) || Push(); }
  // Writes all text. Answers false if some is left, because nobody reads the output.
  bool Flush();

  // Whether the log file is full. Call this once for each new time in the log. It looks at the
  // file's size only now and then.
  bool IsLogFileReachedLimit();

  // Renames the log file and the older ones, and begins a new file. Answers false if that fails.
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
