#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/data/pieces.h"

namespace vorl::fs {

// Pages in a segment of shared memory, which a file server on this host reads and
// fills in place.
//
// Another process writes into the segment, so nothing in it is believed: all
// bookkeeping lies in private memory. Init comes first; then any thread may call.
class Shmem {
 public:
  Shmem() = default;
  ~Shmem();
  Shmem(const Shmem&) = delete;
  Shmem& operator=(const Shmem&) = delete;

  // 0 or an error code. After an error, and with no pages or 2 GiB of them, there
  // is no segment and every taker is refused.
  int Init(int numTotalPages, int numRAPages);

  // Null if none is left.
  char* AllocPage();
  void FreePage(void* page);
  // The same within the share of read-ahead, which is a cap and reserves nothing.
  char* AllocRAPage();
  void FreeRAPage(void* page);

  // `n` whole pages, or none.
  bool AllocIov(iovec* iov, int n);
  // Up to the first null base; each becomes null.
  void FreeIov(iovec* iov, int n);

  // For pages that a server may still use, because a call that named them has ended
  // without a reply. They are never handed out again; their owner frees them as
  // usual. A base may lie anywhere in its page; those outside the pool are skipped.
  void Retire(std::span<const iovec> pages);
  // The same if their owner reads on in them, while a server may still write: at their
  // addresses he has memory of his own from now on, with the same bytes. False if there is
  // none, and then he must not use them.
  bool Detach(std::span<const iovec> pages);
  // Not where the system's pages are larger than these.
  static bool CanDetach();
  // False for an address outside the pool.
  bool IsRetired(const void* address) const {
    return Contains(address) && retired_[GetPageIndex(address)].load(std::memory_order_relaxed);
  }

  bool Contains(const void* address) const { return OffsetOf(address) < shmSize_; }
  uint32_t GetShmOff(const void* address) const { return OffsetOf(address); }
  int GetPageIndex(const void* address) const { return OffsetOf(address) / BlockSize; }

  int GetShmid() const { return shmid_; }
  char* GetShmBase() const { return base_; }
  size_t GetShmSize() const { return shmSize_; }
  int TotalPages() const { return shmSize_ / BlockSize; }
  int GetNumAvailPages() const;
  int GetNumRAPages() const { return numRAPages_; }
  int GetNumAvailRAPages() const;

 private:
  uintptr_t OffsetOf(const void* address) const {
    return reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(base_);
  }
  int CreateSegment(size_t size);
  char* AllocLocked();
  void FreeLocked(void* page);

  int shmid_ = 0;
  char* base_ = nullptr;
  size_t shmSize_ = 0;
  int numRAPages_ = 0;
  std::vector<std::atomic<bool>> retired_;  // of each page; set by its owner

  mutable std::mutex mtx_;  // no other lock is taken under it
  std::vector<int> avail_;  // page numbers, the next to go last; guarded by mtx_
  int availRAPages_ = 0;    // guarded by mtx_
};

// The pool of this process. It is never destroyed.
extern Shmem& shmem;

// The group that the platform's servers run in on this host, or 0.
gid_t GetVorlGid();

}  // namespace vorl::fs
