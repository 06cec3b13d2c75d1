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
// Another process writes into the segment, so nothing in it is believed: all bookkeeping lies in
// private memory. Call Init first. After that, any thread may call any method.
class Shmem {
 public:
  Shmem() = default;
  ~Shmem();
  Shmem(const Shmem&) = delete;
  Shmem& operator=(const Shmem&) = delete;

  // Answers 0 or an error code. After an error there is no segment, and no page can be allocated.
  // The same is true if `numTotalPages` is 0, or makes 2 GiB or more.
  int Init(int numTotalPages, int numRAPages);

  // Null if no page is left.
  char* AllocPage();
  void FreePage(void* page);
  // Allocates a page for read-ahead, which may have at most `numRAPages` at a time. No pages are
  // reserved for it. Null if there is none.
  char* AllocRAPage();
  void FreeRAPage(void* page);

  // Allocates `n` pages. If fewer are free, allocates none and answers false.
  bool AllocIov(iovec* iov, int n);
  // Frees the pages up to the first null base, and sets their bases to null.
  void FreeIov(iovec* iov, int n);

  // Call this for pages that a server may still use, because a request that named them has ended
  // without a reply. They are never allocated again; their owner frees them as usual. A base may
  // lie anywhere in its page. Bases outside the pool are skipped.
  void Retire(std::span<const iovec> pages);
  // Retires pages that their owner goes on using. Puts private memory with the same bytes at their
  // addresses, so that the server no longer changes what the owner has there. False if there is no
  // memory: then the owner must not use the pages any more.
  bool Detach(std::span<const iovec> pages);
  // False if the system's pages are larger than those of this pool. Then Detach must not be called.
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
  std::vector<std::atomic<bool>> retired_;  // whether a page is retired; set by its owner

  mutable std::mutex mtx_;  // no other lock is taken under it
  std::vector<int> avail_;  // numbers of free pages, the next one last; guarded by mtx_
  int availRAPages_ = 0;    // guarded by mtx_
};

// The pool of this process. It is never destroyed.
extern Shmem& shmem;

// The group that the platform's servers run in on this host, or 0.
gid_t GetVorlGid();

}  // namespace vorl::fs
