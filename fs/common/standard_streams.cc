/*
 * Keeps files that the program opens away from descriptors 0 to 2, and writes messages to standard
 * error only if that was open at the start. Otherwise a file opened while descriptor 2 was free
 * would receive the messages.
 */
#include "fs/common/standard_streams.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace vorl::fs {
namespace {

constexpr int FirstOwn = STDERR_FILENO + 1;

bool IsClosed() {
  return fcntl(STDERR_FILENO, F_GETFD) < 0;
}

// Before the program could open files of its own.
const bool wasClosedWhenLoaded = IsClosed();

}  // namespace

int KeepOffStandard(int descriptor) {
  int err = errno;
  if (descriptor >= 0 && descriptor <= STDERR_FILENO) {
    // The copy is made before the old number is closed. If it fails, the descriptor becomes -1 and
    // err holds the reason.
    const int taken = std::exchange(descriptor, fcntl(descriptor, F_DUPFD_CLOEXEC, FirstOwn));
    err = errno;
    close(taken);
  }
  StandardError();  // with its first descriptor the library starts
  // close and fcntl may have changed errno. Callers such as ReadTextFile read it after a failed
  // open.
  errno = err;
  return descriptor;
}

FileToRead OpenToRead(const std::string& path) {
  const int descriptor = KeepOffStandard(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  FileToRead file(descriptor < 0 ? nullptr : fdopen(descriptor, "r"), fclose);
  // Without a stream nothing else owns the descriptor.
  if (descriptor >= 0 && !file) close(descriptor);
  return file;
}

int ReadTextFile(const std::string& path, std::string* text) {
  text->clear();
  const FileToRead file = OpenToRead(path);
  if (!file) return errno;
  char piece[4096];
  while (const size_t got = fread(piece, 1, sizeof piece, file.get())) text->append(piece, got);
  // fread answers 0 both at the end and on an error; after an error, text keeps what was read
  // before.
  return ferror(file.get()) ? errno : 0;
}

int StandardError() {
  // Decided once, at the first call. If that comes from another file's static initializer,
  // wasClosedWhenLoaded may still be false, and IsClosed decides.
  static const bool isClosed = wasClosedWhenLoaded || IsClosed();
  return isClosed ? -1 : STDERR_FILENO;
}

void TellHost(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  VTellHost(format, arguments);
  va_end(arguments);
}

void VTellHost(const char* format, va_list arguments) {
  if (StandardError() >= 0) vdprintf(StandardError(), format, arguments);
}

}  // namespace vorl::fs
