#include "fs/common/trace/trace_output.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/standard_streams.h"

namespace vorl::fs {
namespace {

constexpr int LinesBetweenSizeChecks = 10000;
constexpr mode_t LogFileMode = 0600;

ssize_t WriteToDescriptor(void* descriptor, const char* data, size_t size) {
  return WriteAll(static_cast<int>(reinterpret_cast<intptr_t>(descriptor)), {data, size}) ? size
                                                                                          : 0;
}

// A stream with a buffer of its own, whose closing leaves the descriptor open.
FILE* OpenOnHostDescriptor(int descriptor) {
  cookie_io_functions_t calls = {};
  calls.write = WriteToDescriptor;
  return fopencookie(reinterpret_cast<void*>(static_cast<intptr_t>(descriptor)), "w", calls);
}

// For its owner only. Devices and pipes belong to others as well, /dev/null
// above all. Answers 0 or an errno code.
int RestrictFile(int descriptor) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return 0;
  return fchmod(descriptor, LogFileMode) == 0 ? 0 : errno;
}

}  // namespace

int TraceOutput::Open(const char* logFile, uint32_t maxLogSize, bool toStdOut) {
  useStdOut = toStdOut;
  if (!logFile) {
    UseHostStream();
    return 0;
  }
  logFileName = logFile;
  maxNumOfLogFiles_ = maxLogSize <= 10240 ? 5 : maxLogSize / 2048;
  maxSizePerLogFile_ = std::max(1u, maxLogSize / maxNumOfLogFiles_);
  lineCount_ = LinesBetweenSizeChecks;
  shouldRotateLog_ = true;
  if (OpenLogFile(/*truncate=*/false)) return 0;
  return EINVAL;
}

void TraceOutput::Use(FILE* ownStream) {
  ownStream_.reset(ownStream);
  outfp = ownStream;
  if (outfp) setvbuf(outfp, nullptr, _IOFBF, flushBufferSize_);
}

void TraceOutput::UseHostStream() {
  shouldRotateLog_ = false;
  Use(OpenOnHostDescriptor(useStdOut ? STDOUT_FILENO : STDERR_FILENO));
}

bool TraceOutput::OpenLogFile(bool truncate) {
  const char* name = logFileName.c_str();
  const int flags = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | (truncate ? O_TRUNC : 0);
  const int descriptor = KeepOffStandard(open(name, flags, LogFileMode));
  if (descriptor < 0) {
    TellHost("ERROR(%s) Failed to create log file %s for trace buffer\n", STRERROR(errno), name);
    return false;
  }
  if (const int err = RestrictFile(descriptor)) {
    TellHost("Failed to set permissions to file %s, err %s %d\n", name, STRERROR(err), err);
  }
  Use(fdopen(descriptor, "a"));
  return true;
}

void TraceOutput::SetFile(FILE* stream, bool changePerms) {
  if (!stream) return;
  Flush();
  ownStream_.reset();
  outfp = stream;
  shouldRotateLog_ = false;
  // Others write to these two as well, and expect their lines to appear.
  if (stream != stderr && stream != stdout) setvbuf(stream, nullptr, _IOFBF, flushBufferSize_);
  if (!changePerms) return;
  const int descriptor = fileno(stream);
  if (descriptor < 0) {
    TellHost(
        "Unable to change file permissions as                     fileno operation failed on the "
        "stream");
  } else if (const int err = RestrictFile(descriptor)) {
    TellHost("Failed to set file permissions with err %s %d\n", STRERROR(err), err);
  }
}

bool TraceOutput::IsLogFileReachedLimit() {
  if (!shouldRotateLog_ || !outfp) return false;
  if (lineCount_ < LinesBetweenSizeChecks) {
    ++lineCount_;
    return false;
  }
  lineCount_ = 0;
  struct stat status;
  return fstat(fileno(outfp), &status) == 0 && (status.st_size >> 20) >= maxSizePerLogFile_;
}

void TraceOutput::RenameOldLogFiles() {
  for (uint32_t i = maxNumOfLogFiles_ - 2; i > 0; --i) {
    rename((logFileName + "." + std::to_string(i)).c_str(),
           (logFileName + "." + std::to_string(i + 1)).c_str());
  }
}

bool TraceOutput::RotateLog() {
  Flush();
  RenameOldLogFiles();
  const std::string newest = logFileName + ".1";
  const bool renamed = rename(logFileName.c_str(), newest.c_str()) == 0;
  if (!renamed) {
    TellHost("ERROR (%s) Failed to rotate logfile %s to new logfile %s\n", STRERROR(errno),
             logFileName.c_str(), newest.c_str());
  }
  if (OpenLogFile(/*truncate=*/renamed)) return renamed;
  UseHostStream();
  return false;
}

}  // namespace vorl::fs
