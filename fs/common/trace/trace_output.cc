#include "fs/common/trace/trace_output.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/host/await_reader.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

constexpr int LinesBetweenSizeChecks = 10000;
constexpr mode_t LogFileMode = 0600;

// Lets only the owner read and write a log file. Leaves devices and pipes as
// they are, for others use them as well, above all /dev/null. Answers 0 or an
// errno code.
int RestrictFile(int descriptor) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return 0;
  return fchmod(descriptor, LogFileMode) == 0 ? 0 : errno;
}

}  // namespace

int TraceOutput::Open(const char* logFile, uint32_t maxLogSize, bool toStdOut) {
  useStdOut = toStdOut;
  hostStream_ = nullptr;
  CloseLogFile();
  if (!logFile) return 0;
  logFileName = logFile;
  maxNumOfLogFiles_ = maxLogSize <= 10240 ? 5 : maxLogSize / 2048;
  maxSizePerLogFile_ = std::max(1u, maxLogSize / maxNumOfLogFiles_);
  lineCount_ = LinesBetweenSizeChecks;
  return OpenLogFile(/*truncate=*/false) ? 0 : EINVAL;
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
  logFile_ = descriptor;
  return true;
}

void TraceOutput::CloseLogFile() {
  if (logFile_ < 0) return;
  Flush();
  close(logFile_);
  logFile_ = -1;
}

void TraceOutput::SetFile(FILE* stream, bool changePerms) {
  if (!stream) return;
  Flush();
  CloseLogFile();
  hostStream_ = stream;
  // Other code writes to these two as well, and expects its lines to appear at
  // once.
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

// The descriptor that the text goes to, or -1 if there is none.
int TraceOutput::descriptor() const {
  if (hostStream_) return fileno(hostStream_);
  return IsLogFile() ? logFile_ : useStdOut ? STDOUT_FILENO : StandardError();
}

bool TraceOutput::IsTaken() {
  isStuck_ = !AwaitReader(descriptor(), isStuck_);
  return !isStuck_;
}

// Writes the text in pieces of flushBufferSize_ at most. If a pipe has any
// room, it has room for such a piece, so the write doesn't block.
bool TraceOutput::Push() {
  while (!text_.empty()) {
    if (!IsTaken()) return false;
    const size_t lines = text_.rfind('\n', flushBufferSize_ - 1) + 1;
    const size_t size = lines > 0 ? lines : std::min<size_t>(text_.size(), flushBufferSize_);
    if (hostStream_) {
      const PipeSignalBlocked blocked;
      fwrite(text_.data(), 1, size, hostStream_);
    } else {
      WriteAll(descriptor(), {text_.data(), size});
    }
    text_.erase(0, size);
  }
  return true;
}

bool TraceOutput::Flush() {
  if (!Push()) return false;
  if (hostStream_ && IsTaken()) {
    const PipeSignalBlocked blocked;
    fflush(hostStream_);
  }
  return true;
}

bool TraceOutput::IsLogFileReachedLimit() {
  if (!IsLogFile()) return false;
  if (lineCount_ < LinesBetweenSizeChecks) {
    ++lineCount_;
    return false;
  }
  lineCount_ = 0;
  struct stat status;
  return fstat(logFile_, &status) == 0 && (status.st_size >> 20) >= maxSizePerLogFile_;
}

void TraceOutput::RenameOldLogFiles() {
  for (uint32_t i = maxNumOfLogFiles_ - 2; i > 0; --i) {
    rename((logFileName + "." + std::to_string(i)).c_str(),
           (logFileName + "." + std::to_string(i + 1)).c_str());
  }
}

bool TraceOutput::RotateLog() {
  CloseLogFile();
  RenameOldLogFiles();
  const std::string newest = logFileName + ".1";
  const bool renamed = rename(logFileName.c_str(), newest.c_str()) == 0;
  if (!renamed) {
    TellHost("ERROR (%s) Failed to rotate logfile %s to new logfile %s\n", STRERROR(errno),
             logFileName.c_str(), newest.c_str());
  }
  return OpenLogFile(/*truncate=*/renamed) && renamed;
}

}  // namespace vorl::fs
