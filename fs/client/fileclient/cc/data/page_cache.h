#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

// A page of a file in memory. In a cache, all but its bytes is guarded by the
// cache's lock; the bytes are the filler's, and then only read.
//
//   Invalid --allocatePages--> Filling --the fill ends, well or not--> Valid
//
// Any state may turn Invalid, and a fill that ends then leaves it so.
class Page : public ListLink<Page> {
 public:
  enum CacheState { Valid, Invalid, Filling };
  static constexpr uint32_t length_ = BlockSize;

  Page() = default;
  ~Page() { FreeBuffer(); }

  // Sees to it that there is a buffer, and none that has been retired (shmem.h):
  // the bytes of such a one move to a new one. `shared`: of the pool, if it has one.
  // A filler calls it after its read, before anybody sees the bytes.
  void ensureBuffer(bool shared);

  bool inlru() const { return linked(); }
  void decrRef();

  char* base_ = nullptr;
  bool inShm_ = false;

  CacheState state_ = Invalid;
  int ref_ = 0;
  Fid pageFid_;
  uint64_t pageId_ = 0;

  // What the last fill brought.
  uint64_t validStart_ = 0;
  uint32_t validLen_ = 0;  // less than a page only at the file's end
  int64_t error_ = 0;      // negative; then no byte is valid
  uint64_t fetchTime_ = 0;
  uint64_t version_ = 0;  // the file's
  bool local_ = false;    // it came through shared memory

 private:
  friend class PageCache;

  void FreeBuffer();

  std::condition_variable pageCond_;
  Page* hNext_ = nullptr;
};

// The pages of one stream. It decides what is read and when; this only keeps them.
//
// Its users hold its lock for every call, and give back all pages before it ends.
class PageCache {
 public:
  // Pages get their buffers at first use; if `shared`, from the pool while it lasts.
  PageCache(int numPages, bool shared);

  void lock() { cacheMtx_.lock(); }
  void unlock() { cacheMtx_.unlock(); }

  bool shared() const { return shared_; }
  int numPages() const { return numPages_; }
  int availPages() const { return availPages_; }
  bool isEmpty() const { return availPages_ == 0; }

  // The copy that is Valid or Filling, or null.
  Page* lookup(const Fid& fid, uint64_t pageId);

  // Pages for a range, from its start and as far as they are available: each is
  // Filling and has one reference, and any earlier copy turns Invalid. `wait`: until
  // all are available, or the whole cache is. Not for who holds pages himself.
  std::vector<Page*> allocatePages(uint64_t position, uint64_t len, bool wait, const Fid& fid);

  // Pages that are in use stay as they are.
  void invalidateRange(const Fid& fid, uint64_t firstPageId, uint64_t lastPageId);

  // A page is available while nobody has a reference. The one that a reader is done
  // with goes first, the one that has just been filled last.
  enum class Reuse { First, Last };
  void hold(Page* p);
  void release(Page* p, Reuse reuse);

  // For a page that the caller holds. The lock is let go of meanwhile.
  void waitOnFillingState(Page* p);
  // Better without the lock, at which those woken would only fall asleep again.
  void signalWaitersOnFilling(Page* p);

 private:
  Page** Chain(uint64_t pageId) { return &hTable_[pageId % hTable_.size()]; }
  void insert(Page* p);
  void remove(Page* p);
  template <class Done>
  void Wait(std::condition_variable* cond, Done done);

  const int numPages_;
  const bool shared_;
  const std::unique_ptr<Page[]> pages_;

  std::mutex cacheMtx_;                // before the pools' locks
  std::condition_variable cacheCond_;  // a page has become available
  std::vector<Page*> hTable_;          // of the pages that have been used
  List<Page, Page> lru_;               // the available pages, the next to go in front
  int availPages_;
};

}  // namespace vorl::fs
