#pragma once

#include <sys/types.h>

#include <atomic>
#include <mutex>

#include "requests.h"

namespace vorl::mount {

// The size that the kernel has of a file, as far as the daemon can be sure of it. Any thread may
// call.
class KernelSize {
 public:
  explicit KernelSize(off_t size) : size_(size) {}

  // Call one of these before the reply by which the kernel learns the size.

  // The kernel drops this size if the file has changed since the kernel asked.
  void Told(off_t size) {
    if (size != size_) size_ = Unsure;
  }
  // The kernel takes this size for the file's end only if it knows a larger one.
  void ReadShort(off_t end) {
    if (end < size_) size_ = Unsure;
  }
  void Written(off_t end) {
    off_t size = size_;
    while (size != Unsure && size < end && !size_.compare_exchange_weak(size, end)) continue;
  }
  void Truncated(off_t size) { size_ = size; }

  // Call this before the reply to an open, so that the program finds the size that the file has
  // now. Costs no request if the kernel surely has that size. Returns an error code or 0. After a
  // success with `writes`, call WriterClosed() at the file's release.
  int Opened(fuse_ino_t id, bool writes, bool truncates);
  void WriterClosed() { --writers_; }

 private:
  static constexpr off_t Unsure = -1;

  int Refresh(fuse_ino_t id, const FuseFid& fid);

  std::mutex opening_;           // held while the kernel takes over a size
  std::atomic<int> writers_{0};  // how often programs have the file open for writing
  std::atomic<off_t> size_;
};

// Returns the size that belongs to the kernel's id for a file.
KernelSize& KernelSizeOf(fuse_ino_t id);

}  // namespace vorl::mount
