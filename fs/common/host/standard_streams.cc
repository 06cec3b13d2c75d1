#include "fs/common/host/standard_streams.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <utility>

#include "fs/common/host/await_reader.h"
#include "fs/common/host/log_line.h"

namespace vorl::fs {
namespace {

constexpr int FirstOwn = STDERR_FILENO + 1;

struct File {
  bool isOpen = false;
  mode_t type = 0;
  dev_t device = 0;
  ino_t inode = 0;
  bool operator==(const File&) const = default;
};

File FileAt(int descriptor) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return {};
  return {true, status.st_mode & S_IFMT, status.st_dev, status.st_ino};
}

// The standard streams as they were when the library was loaded. At that time, the program has
// usually opened no files of its own.
const File whenLoaded[] = {FileAt(STDIN_FILENO), FileAt(STDOUT_FILENO), FileAt(STDERR_FILENO)};

bool IsReplaced(int descriptor) {
  return FileAt(descriptor) != whenLoaded[descriptor];
}

// Whether the host has closed the standard streams, as daemons do, and then opened files of its
// own, which got their numbers. A server may have opened sockets, of which the third is a client's.
// A file in place of standard error alone doesn't tell, for a program may well send its errors to a
// file; then standard output often goes there, too.
bool HasOwnFilesThere() {
  const File error = FileAt(STDERR_FILENO);
  return (error.type == S_IFREG || error.type == S_IFSOCK) && IsReplaced(STDERR_FILENO) &&
         FileAt(STDIN_FILENO).type == error.type && IsReplaced(STDIN_FILENO) &&
         FileAt(STDOUT_FILENO) != error;
}

bool MayGrow(int descriptor, size_t length) {
  rlimit limit;
  struct stat status;
  if (getrlimit(RLIMIT_FSIZE, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return true;
  if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return true;
  const off_t end = std::max(status.st_size, lseek(descriptor, 0, SEEK_CUR));
  return end + length <= limit.rlim_cur;
}

}  // namespace

int KeepOffStandard(int descriptor) {
  int err = errno;
  if (descriptor >= 0 && descriptor <= STDERR_FILENO) {
    const int taken = std::exchange(descriptor, fcntl(descriptor, F_DUPFD_CLOEXEC, FirstOwn));
    err = errno;
    close(taken);
  }
  StandardError();  // the first call notes whether standard error is open
  errno = err;
  return descriptor;
}

FileToRead OpenToRead(const std::string& path) {
  const int descriptor = KeepOffStandard(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  FileToRead file(descriptor < 0 ? nullptr : fdopen(descriptor, "r"), fclose);
  if (descriptor >= 0 && !file) close(descriptor);
  return file;
}

int ReadTextFile(const std::string& path, std::string* text) {
  text->clear();
  const FileToRead file = OpenToRead(path);
  if (!file) return errno;
  char piece[4096];
  while (const size_t got = fread(piece, 1, sizeof piece, file.get())) text->append(piece, got);
  return ferror(file.get()) ? errno : 0;
}

bool WriteAll(int descriptor, std::string_view text) {
  if (!MayGrow(descriptor, text.size())) return false;
  const PipeSignalBlocked blocked;
  while (!text.empty()) {
    const ssize_t written = write(descriptor, text.data(), text.size());
    if (written > 0) {
      text.remove_prefix(written);
    } else if (written == 0 || errno != EINTR) {
      return false;
    }
  }
  return true;
}

int StandardError() {
  // -1 until the first call sets 1 or 0. It isn't guarded by a lock, for a forked child could find
  // that locked forever.
  static constinit std::atomic<int> isOpen{-1};
  if (int unknown = -1; isOpen == unknown) {
    isOpen.compare_exchange_strong(
        unknown, whenLoaded[STDERR_FILENO].isOpen && FileAt(STDERR_FILENO).isOpen);
  }
  // Node marks even the standard streams as to be closed on exec. But if another file is there and
  // has this mark, the program has opened that file for itself: dup2, which redirects standard
  // error, clears the mark.
  const bool isMarked = fcntl(STDERR_FILENO, F_GETFD) & FD_CLOEXEC;
  const bool isOwn = (isMarked && IsReplaced(STDERR_FILENO)) || HasOwnFilesThere();
  return !isOpen || isOwn ? -1 : STDERR_FILENO;
}

void TellHost(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  VTellHost(format, arguments);
  va_end(arguments);
}

void VTellHost(const char* format, va_list arguments) {
  char text[PATH_MAX + 1024];
  const size_t length = std::max(0, vsnprintf(text, sizeof text, format, arguments));
  LogAfterwards::Write({text, std::min(length, sizeof text - 1)});
}

void TellHostDirectly(std::string_view line) {
  const int error = StandardError();
  if (AwaitReader(error, /*isStuck=*/false)) WriteAll(error, line);
}

}  // namespace vorl::fs
