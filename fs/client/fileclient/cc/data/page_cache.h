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

// A page of a file in memory. In a cache, all its members are guarded by the cache's lock, but not
// its bytes: the thread that fills the page writes them, and from then on they are only read.
//
//   Invalid --allocatePages--> Filling --the fill ends, well or not--> Valid
//
// A page may become Invalid at any time. If it is being filled then, it stays Invalid when the fill
// ends.
class Page : public ListLink<Page> {
 public:
  enum CacheState { Valid, Invalid, Filling };
  static constexpr uint32_t length_ = BlockSize;

  Page() = default;
  ~Page() { FreeBuffer(); }

  // Gives the page a buffer, if it has none. If its buffer has been retired (shmem.h), copies the
  // bytes to a new one. With `shared`, the new buffer is from the page pool, if that has one left.
  // A thread that fills the page calls this after its read, too, before other threads see the
  // bytes.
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
  uint64_t version_ = 0;  // the file's version (Inode::changes)
  bool local_ = false;    // the bytes came through shared memory

 private:
  friend class PageCache;

  void FreeBuffer();

  std::condition_variable pageCond_;
  Page* hNext_ = nullptr;
};

// The pages of one stream. The stream decides what is read and when; the cache only keeps the
// pages.
//
// Callers hold the cache's lock for every call, and give back all pages before the cache is
// destroyed.
class PageCache {
 public:
  // Pages get their buffers at first use. With `shared` these are from the page pool, as long as it
  // has any.
  PageCache(int numPages, bool shared);

  void lock() { cacheMtx_.lock(); }
  void unlock() { cacheMtx_.unlock(); }

  bool shared() const { return shared_; }
  int numPages() const { return numPages_; }
  int availPages() const { return availPages_; }
  bool isEmpty() const { return availPages_ == 0; }

  // The page of the file, if this cache has it and its state is Valid or Filling; else null.
  Page* lookup(const Fid& fid, uint64_t pageId);

  // Takes available pages for a range of the file, from the start of the range on. If there aren't
  // enough, takes what there is. The pages are Filling and have one reference each. Earlier copies
  // of them become Invalid. With `wait`, first waits until enough pages are available, or the whole
  // cache is. A caller that holds pages of this cache must not wait.
  std::vector<Page*> allocatePages(uint64_t position, uint64_t len, bool wait, const Fid& fid);

  // Makes the pages of a range Invalid, but for those in use.
  void invalidateRange(const Fid& fid, uint64_t firstPageId, uint64_t lastPageId);

  // A page is available while it has no reference. When it is released, `reuse` tells whether it is
  // the first or the last to be taken for other bytes: First for a page that a reader is done with,
  // Last for a page that has just been filled.
  enum class Reuse { First, Last };
  void hold(Page* p);
  void release(Page* p, Reuse reuse);

  // Waits until a page that the caller holds is no longer Filling. Unlocks the cache meanwhile.
  void waitOnFillingState(Page* p);
  // Wakes the threads in waitOnFillingState. This is the one method that is better called without
  // the cache's lock, or the woken threads would have to wait for that.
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

  std::mutex cacheMtx_;                // taken before the page pools' locks
  std::condition_variable cacheCond_;  // a page has become available
  std::vector<Page*> hTable_;          // finds the pages that have been used
  List<Page, Page> lru_;               // the available pages; the front one is reused next
  int availPages_;
};

}  // namespace vorl::fs
