#pragma once

#include <fcntl.h>
#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <vector>

#include "requests.h"

namespace vorl::mount {

// The size that the kernel has of a file.
//
// While programs here only read a file, the kernel must learn no larger size from a reply. It would
// take over the size first, and only then drop the page with the old end. Meanwhile programs would
// read zeros behind that end. So the daemon makes the kernel drop its pages and take over the size,
// and then replies.
//
// Any thread may call.
class KernelSize {
 public:
  KernelSize(fuse_ino_t id, off_t size) : id_(id), known_(size) {}

  // Call one of these before the reply by which the kernel learns the size. Told() and Opened() may
  // wait in the kernel until reads, writes and truncations of this file are answered. So never call
  // them for one of these, or with a lock that these need.

  enum class With { Name, AttributesAlone };
  void Told(off_t size, With reply = With::AttributesAlone);
  // For the reply to a change. The kernel takes over any size from it, even one from before the
  // file has grown. So this puts the size that the kernel has into `attr`, and returns for how many
  // seconds the kernel may keep these attributes.
  double ToldOfChange(struct stat* attr);
  // Returns an error code or 0. After a success, call Closed() at the file's release.
  int Opened(int flags);
  void Closed(int flags) { --CountOf(flags); }

  // Exists while a read waits for the servers. The kernel asks for bytes up to `end`.
  class Reading {
   public:
    Reading(KernelSize* size, off_t end);
    ~Reading();

   private:
    KernelSize& size_;
    const off_t end_;
  };
  // Returns whether a read that ends here may lack bytes that another host has appended since.
  bool EndsEarly(off_t end) const { return end < Newest(known_); }
  // The kernel takes this size for the file's end only if it knows a larger one.
  void ReadShort(off_t end);
  void Written(off_t end);
  void Truncated(off_t size);
  // Hold this lock while you find the file's end and write there, and while an open empties the
  // file. The kernel keeps all other truncations apart from writes. Unlock before you reply, for
  // then the kernel may forget the file.
  std::unique_lock<std::mutex> TakeEnd() { return std::unique_lock(end_); }

 private:
  using Turn = std::unique_lock<std::mutex>;

  static off_t Newest(off_t known) { return known < 0 ? ~known : known; }
  std::atomic<int>& CountOf(int flags) {
    return (flags & O_ACCMODE) == O_RDONLY ? readers_ : writers_;
  }
  Turn TakeTurn();
  int Renew(const Turn& turn);
  off_t FarthestRead() const;
  void Forget();
  void Store(off_t size, off_t oldEnd);

  const fuse_ino_t id_;
  std::mutex end_;       // see TakeEnd()
  std::mutex renewing_;  // held while the kernel takes over a size
  // How often programs have the file open, for reading only and for writing.
  std::atomic<int> readers_{0}, writers_{0};
  // The ends of the reads that are under way. The file's end may move meanwhile. Guarded by
  // `readsMtx`.
  std::vector<off_t> reads_;
  std::atomic<std::chrono::steady_clock::time_point> lastRead_{};  // when the last read ended
  // The newest size that the daemon knows. If the kernel may have another one, the complement (~)
  // of that size, which is negative.
  std::atomic<off_t> known_;
};

// Returns the size that belongs to the kernel's id for a file.
KernelSize& KernelSizeOf(fuse_ino_t id);

// Ends the session as soon as no thread waits in the kernel for requests that must still be
// answered. Signal handlers may call this.
void EndSession();

}  // namespace vorl::mount
