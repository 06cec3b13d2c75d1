#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

namespace vorl::fs {

// Where the lines of one trace buffer go: a log file with its older ones
// beside it (name.1 is the youngest), the host's standard error, or a stream
// of the host's choice.
//
// Owned by its buffer and guarded by that buffer's lock.
class TraceOutput {
 public:
  static constexpr uint32_t flushBufferSize_ = 4096;

  // `maxLogSize` is in MiB, for all files together. Without a log file, on
  // standard error (or output), whose buffering and end stay the host's own.
  int Open(const char* logFile, uint32_t maxLogSize, bool useStdOut);

  // The stream stays the caller's, who keeps it open.
  void SetFile(FILE* stream, bool changePerms);

  void Write(const std::string& text) {
    if (outfp) fwrite(text.data(), 1, text.size(), outfp);
  }
  void Flush() {
    if (outfp) fflush(outfp);
  }

  // To be asked once for each new time in the log; looks at the file's size
  // only now and then.
  bool IsLogFileReachedLimit();

  // True when a new file was begun.
  bool RotateLog();

 private:
  struct CloseStream {
    void operator()(FILE* stream) const { fclose(stream); }
  };

  void Use(FILE* ownStream);
  void UseHostStream();
  bool OpenLogFile(bool truncate);
  void RenameOldLogFiles();

  FILE* outfp = nullptr;                          // null only before Open or when memory is short
  std::unique_ptr<FILE, CloseStream> ownStream_;  // outfp, unless that is the caller's
  std::string logFileName;
  bool useStdOut = false;
  bool shouldRotateLog_ = false;
  int lineCount_ = 0;
  uint32_t maxSizePerLogFile_ = 0;  // MiB
  uint32_t maxNumOfLogFiles_ = 0;
};

}  // namespace vorl::fs
