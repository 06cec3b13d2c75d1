#include "fs/client/fileclient/cc/data/page_cache.h"

#include <algorithm>
#include <cstring>

#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/common/assert.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataPageCache;

}  // namespace

void Page::ensureBuffer(bool shared) {
  if (base_ && !shmem.IsRetired(base_)) return;
  char* pooled = shared ? shmem.AllocPage() : nullptr;
  char* buffer = pooled ? pooled : AllocOnePage();
  if (base_) memcpy(buffer, base_, length_);
  FreeBuffer();
  base_ = buffer;
  inShm_ = pooled != nullptr;
}

void Page::FreeBuffer() {
  if (!base_) return;
  inShm_ ? shmem.FreePage(base_) : FreeOnePage(base_);
}

void Page::decrRef() {
  ref_--;
  VORL_ASSERT(ref_ >= 0);
}

PageCache::PageCache(int numPages, bool shared)
    : numPages_(numPages),
      shared_(shared),
      pages_(new Page[numPages]),
      hTable_(std::max(numPages, 1)),
      availPages_(numPages) {
  for (int i = 0; i < numPages; i++) lru_.PushBack(&pages_[i]);
}

template <class Done>
void PageCache::Wait(std::condition_variable* cond, Done done) {
  std::unique_lock callers(cacheMtx_, std::adopt_lock);
  cond->wait(callers, done);
  callers.release();
}

void PageCache::insert(Page* p) {
  Page** chain = Chain(p->pageId_);
  p->hNext_ = *chain;
  *chain = p;
}

void PageCache::remove(Page* p) {
  Page** link = Chain(p->pageId_);
  while (*link && *link != p) link = &(*link)->hNext_;
  if (*link) *link = p->hNext_;
}

Page* PageCache::lookup(const Fid& fid, uint64_t pageId) {
  for (Page* p = *Chain(pageId); p; p = p->hNext_) {
    if (p->state_ != Page::Invalid && p->pageId_ == pageId && p->pageFid_ == fid) return p;
  }
  return nullptr;
}

std::vector<Page*> PageCache::allocatePages(uint64_t position, uint64_t len, bool wait,
                                            const Fid& fid) {
  const uint64_t wanted = PagesTouched(position, len);
  const int possible = std::min<uint64_t>(wanted, numPages_);
  if (wait) Wait(&cacheCond_, [&] { return availPages_ >= possible; });

  std::vector<Page*> pages(std::min(possible, availPages_));
  // Get all buffers first. If memory runs out here, no page is left Filling for ever.
  Page* next = lru_.Front();
  for (size_t i = 0; i < pages.size(); i++, next = lru_.Next(next)) next->ensureBuffer(shared_);

  uint64_t pageId = position / BlockSize;
  for (Page*& p : pages) {
    if (Page* earlier = lookup(fid, pageId)) earlier->state_ = Page::Invalid;
    p = lru_.Front();
    hold(p);
    remove(p);
    p->pageFid_ = fid;
    p->pageId_ = pageId++;
    p->state_ = Page::Filling;
    p->error_ = 0;
    insert(p);
  }
  GTRACE(ReadAhead, DEBUG,
         "Page Cache allocated for %u.%u.%u, total pages %d, avail pages %d, num pages %d",
         FID_ARGS(fid), numPages_, availPages_, wanted);
  return pages;
}

void PageCache::invalidateRange(const Fid& fid, uint64_t firstPageId, uint64_t lastPageId) {
  for (Page* p = lru_.Front(); p; p = lru_.Next(p)) {
    if (p->pageFid_ == fid && p->pageId_ >= firstPageId && p->pageId_ <= lastPageId) {
      p->state_ = Page::Invalid;
    }
  }
}

void PageCache::hold(Page* p) {
  if (p->ref_++ > 0) return;
  p->Unlink();
  availPages_--;
}

void PageCache::release(Page* p, Reuse reuse) {
  p->decrRef();
  if (p->ref_ > 0) return;
  reuse == Reuse::First ? lru_.PushFront(p) : lru_.PushBack(p);
  availPages_++;
  // Wake all waiting threads: they want different numbers of pages, so any of them may be the one
  // that can go on.
  cacheCond_.notify_all();
}

void PageCache::waitOnFillingState(Page* p) {
  if (p->state_ != Page::Filling) return;
  Wait(&p->pageCond_, [p] { return p->state_ != Page::Filling; });
}

void PageCache::signalWaitersOnFilling(Page* p) {
  p->pageCond_.notify_all();
}

}  // namespace vorl::fs
