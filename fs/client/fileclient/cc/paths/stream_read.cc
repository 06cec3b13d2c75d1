// Reading through a stream: one loop over the pages of the cache, and two ways to read around the
// cache.
//
// A read never waits for a free page. The pages in use may be lent to the caller of this very read,
// so it could wait for ever.

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/page_cache.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsStreamRead;

constexpr uint64_t MaxFillPages = 64;
constexpr uint64_t FillWithoutReadAhead = MaxFillPages * BlockSize;
static_assert(Windows::NUM_RA * Windows::RA_SIZE <= FillWithoutReadAhead);
// With larger pieces, 64 threads at once would use up the pages shared with a server on this host.
constexpr uint32_t UncachedPiece = 256 << 10;
constexpr uint32_t LongCopy = 1024;
constexpr uint32_t CurrentForSeconds = 3;

using HoldCache = std::lock_guard<PageCache>;
using Reuse = PageCache::Reuse;

// Cuts `len` so that the range ends at the last position that a file can have.
uint32_t WithinReach(uint64_t position, uint32_t len) {
  constexpr uint64_t End = INT64_MAX;
  return position >= End ? 0 : std::min<uint64_t>(len, End - position);
}

// Cuts a caller's buffer into pieces, one for each page of the file that the range touches.
int fillIov(iovec* iov, char* buf, uint64_t startOff, uint32_t len) {
  const int numIov = PagesTouched(startOff, len);
  GTRACE(LibHdfsApiSupport, DEBUG, "libhdfs fillIov: numIov: %lld, startOff: %llu, length: %lld",
         numIov, startOff, len);
  for (int k = 0; k < numIov; buf += iov[k++].iov_len)
    iov[k] = {buf, ShareOfPage(startOff, len, k)};
  return numIov;
}

}  // namespace

// One read through the cache. It copies to `buf`, or lends pages through `lent`.
struct InodePlus::Reading {
  char* buf = nullptr;
  LentPages* lent = nullptr;
  uint64_t position = 0;
  uint32_t len = 0;
  bool atStreamPosition = false;  // then streamMtx_ is held
  bool goesOn = false;            // it begins where the last read at the stream's position ended

  uint32_t done = 0;
  uint32_t localBytes = 0;   // bytes of the cache that have come through shared memory
  uint32_t aroundBytes = 0;  // bytes read around the cache, which CountRead has had already
};

int64_t InodePlus::read(char* buf, uint32_t len) {
  const Call call(this);
  if (!call) return -EBADF;
  std::lock_guard<std::mutex> hold(streamMtx_);
  const int64_t bytes = ReadAtPositionLocked({.buf = buf, .len = len});
  if (bytes != 0 || len == 0) return bytes;
  const int again = RecheckEnd(curPos_);
  return again > 0 ? ReadAtPositionLocked({.buf = buf, .len = len}) : again;
}

int64_t InodePlus::readv(uint32_t len, LentPages* lent) {
  *lent = {lent->iov, lent->pages};
  const Call call(this);
  if (!call) return -EBADF;
  std::lock_guard<std::mutex> hold(streamMtx_);
  return ReadAtPositionLocked({.lent = lent, .len = len});
}

int64_t InodePlus::readll(char* buf, uint64_t position, uint32_t len) {
  const Call call(this);
  if (!call) return -EBADF;
  Reading reading = {.buf = buf, .position = position, .len = len};
  return ReadThroughCache(&reading);
}

int64_t InodePlus::readvll(uint64_t position, uint32_t len, LentPages* lent) {
  *lent = {lent->iov, lent->pages};
  const Call call(this);
  if (!call) return -EBADF;
  const Fid& fid = inode_->primaryFid();
  GTRACE(LibHdfsApiSupport, INFO,
         " -- Enter fuse readvll -- File %llu.%llu.%llu , startOff: %llu, length %llu",
         FID_ARGS(fid), position, len);
  Reading reading = {.lent = lent, .position = position, .len = len};
  const int64_t bytes = ReadThroughCache(&reading);
  GTRACE(LibHdfsApiSupport, INFO,
         " -- Exit fuse readvll -- File %llu.%llu.%llu, startOff: %llu, length %llubytesRead: %ld "
         "error: %d",
         FID_ARGS(fid), position, len, std::max<int64_t>(bytes, -1), std::max<int64_t>(-bytes, 0));
  return bytes;
}

int64_t InodePlus::pread(char* buf, uint64_t position, uint32_t len) {
  const Call call(this);
  if (!call) return -EBADF;
  const int64_t bytes = ReadAroundCache(buf, position, len);
  if (bytes != 0 || len == 0) return bytes;
  const int again = RecheckEnd(position);
  return again > 0 ? ReadAroundCache(buf, position, len) : again;
}

// Call this after a read at `position` that has found no byte. Answers 0 if the file is known to
// end there, 1 if it is worth reading again, or a negative error code.
int InodePlus::RecheckEnd(uint64_t position) {
  if (position >= inode_->fileSize()) return 0;
  if (const int err = inode_->FlushBuffers(client_, 0, /*wait=*/true, knownErrors_)) return -err;
  inode_->NoteChangeFrom(0);
  return 1;
}

int64_t InodePlus::ReadAtPositionLocked(Reading reading) {
  reading.position = curPos_;
  reading.atStreamPosition = true;
  reading.goesOn = curPos_ == lastReadEnd_;
  if (!reading.goesOn) {
    announced_ = 0;
    readsAhead_ = false;
  }
  const int64_t bytes = ReadThroughCache(&reading);
  if (bytes > 0) lastReadEnd_ = curPos_ += bytes;
  return bytes;
}

int64_t InodePlus::ReadThroughCache(Reading* reading) {
  reading->len = WithinReach(reading->position, reading->len);
  int64_t result;
  try {
    while ((result = ReadNextPage(reading)) > 0) {
    }
  } catch (const std::bad_alloc&) {
    GTRACE(LibHdfsApiSupport, ERROR, "Could not allocate page, file %s", inode_->name());
    result = -ENOMEM;
  }
  // After an error, only read() answers the bytes that it has got before. The callers of the other
  // functions take a short read for the file's end.
  const bool keepsBytes = reading->buf && reading->atStreamPosition && reading->done > 0;
  if (result < 0 && !keepsBytes) {
    LentPages* const lent = reading->lent;
    if (lent) dropPages(lent->pages, std::exchange(lent->count, 0), false);
    return result;
  }
  CountRead(reading->done - reading->aroundBytes, reading->localBytes);
  return reading->done;
}

// Tells sequential_ which pages the reader needs, and queues the windows that sequential_ asks for.
// Tells it of each page one window before the reader gets to that page, so that the windows arrive
// in time.
//
// At first it is only told of pages that the present read will reach. Once it has asked for
// windows, it is also told of pages behind this read's end, until the reader jumps. A read that
// lends pages never tells of those, for the cache has no room for them while pages are lent.
void InodePlus::AnnouncePages(const Reading& reading) {
  const uint64_t reader = reading.position + reading.done;
  const bool goesFurther = readsAhead_ && !reading.lent;
  const uint64_t sure = goesFurther ? UINT64_MAX : reading.position + reading.len;
  const uint64_t until = std::min(sure, reader + Windows::RA_SIZE + 1);
  announced_ = std::max(announced_, reader);
  while (announced_ < until) {
    Windows ahead = sequential_.updateReadAhead(announced_);
    readsAhead_ |= ahead.count > 0;
    uint64_t size = Windows::RA_SIZE;
    // If the server is on the same host, a request costs more than its bytes, so one request gets
    // all windows.
    if (fillsAreLocal_ && ahead.count > 0) size *= std::exchange(ahead.count, 1);
    QueueWindows(announced_, ahead.start, ahead.count, size);
    announced_ += BlockSize - announced_ % BlockSize;
  }
}

// Reads what the next page holds. Answers 1 if there may be more to read, 0 if not, or a negative
// error code.
int64_t InodePlus::ReadNextPage(Reading* reading) {
  if (reading->done == reading->len) return 0;
  const uint64_t at = reading->position + reading->done;
  if (reading->atStreamPosition && raEnabled_) AnnouncePages(*reading);
  if (!pageCache_) return ReadRestWithoutPage(reading);
  std::unique_lock<PageCache> lock(*pageCache_);
  Page* const page = getDataIntoCache(at, *reading, lock);
  if (!page) {
    lock.unlock();
    return ReadRestWithoutPage(reading);
  }

  const int64_t error = page->error_;
  const uint32_t inPage = at % BlockSize, valid = page->validLen_;
  const uint32_t bytes = std::min(valid - std::min(inPage, valid), reading->len - reading->done);
  if (page->local_) reading->localBytes += bytes;
  if (LentPages* const lent = reading->lent; lent && bytes > 0) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Read on file %llu.%llu.%llu for page %llu",
           FID_ARGS(page->pageFid_), page->pageId_);
    lent->iov[lent->count] = {page->base_ + inPage, bytes};
    lent->pages[lent->count++] = page;
  } else {
    // Unlock the cache during a long copy, so that other threads can end their fills. The page
    // can't change meanwhile, for it is held.
    if (bytes > LongCopy) lock.unlock();
    if (bytes > 0) memcpy(reading->buf + reading->done, page->base_ + inPage, bytes);
    if (bytes > LongCopy) lock.lock();
    // A reader that goes on won't need a page again once it has read to the page's end. So this
    // page is the first to be reused.
    const bool passed = inPage + bytes == BlockSize && (reading->goesOn || reading->done > 0);
    pageCache_->release(page, passed ? Reuse::First : Reuse::Last);
  }
  lock.unlock();
  reading->done += bytes;
  if (error == 0) return valid == BlockSize;

  if (reading->lent) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "Read on file %llu.%llu.%llu for page %llu failed with error %lld",
           FID_ARGS(inode_->primaryFid()), at / BlockSize, -error);
  } else {
    GTRACE(LibHdfsApiSupport, ERROR, "Read on file %s for page %llu failed with error %lld",
           inode_->name(), at / BlockSize, -error);
  }
  return error;
}

// For a read that gets no page of the cache: reads the rest around the cache. If the read lends
// pages, it ends here instead. Answers 0 or a negative error code.
int64_t InodePlus::ReadRestWithoutPage(Reading* reading) {
  const uint64_t at = reading->position + reading->done;
  GTRACE(LibHdfsApiSupport, DEBUG, "Could not fetch page %llu of file %s\n", at / BlockSize,
         inode_->name());
  if (reading->lent) {
    reading->lent->cutShort = true;
    return 0;
  }
  const ThreadIdentity asOpener(opener_.Renew());
  const int64_t bytes =
      ReadAroundCache(reading->buf + reading->done, at, reading->len - reading->done);
  if (bytes < 0) return bytes;
  reading->aroundBytes = bytes;
  reading->done += bytes;
  return 0;
}

// Answers the page of `position`, and holds it for the caller. Null if no page is free. Unlocks the
// cache while it waits for a fill or reads from a server.
Page* InodePlus::getDataIntoCache(uint64_t position, const Reading& reading,
                                  std::unique_lock<PageCache>& lock) {
  while (Page* const page = pageCache_->lookup(inode_->primaryFid(), position / BlockSize)) {
    pageCache_->hold(page);
    if (page->state_ == Page::Filling) FillIfQueued(*page, lock);
    pageCache_->waitOnFillingState(page);
    if (IsCurrentLocked(*page)) return page;
    page->state_ = Page::Invalid;
    pageCache_->release(page, Reuse::First);
  }

  const uint64_t whole = !raEnabled_                ? FillWithoutReadAhead
                         : reading.atStreamPosition ? SequentialPolicy::READ_SIZE
                                                    : Windows::RA_SIZE;
  const uint64_t own = reading.position + reading.len - position;
  const uint64_t inPage = position % BlockSize, start = position - inPage;
  // On a mount, other clients may have made the file longer. So the server is asked for all bytes
  // that the caller wants, even behind the end that this client knows.
  const uint64_t needed = client_->isFuseClient_ ? inPage + own : 1;
  const uint64_t wanted = std::min(whole, reading.goesOn ? whole : inPage + own);
  const std::vector<Page*> pages =
      AllocateLocked(start, std::min(wanted, std::max(needed, BytesFrom(start))));
  if (pages.empty()) return nullptr;

  lock.unlock();
  readPages(pages, /*keepFirst=*/true);
  lock.lock();
  // This page is good enough even if it is out of date by now: it was fetched after the read began.
  return pages[0];
}

// If the window with this page still waits for a read-ahead thread, the reader fetches the window
// itself. All these threads may be busy for long.
void InodePlus::FillIfQueued(const Page& page, std::unique_lock<PageCache>& lock) {
  const std::vector<Page*> window = ReadAheadRunner().raList_.Take(this, page);
  if (window.empty()) return;
  lock.unlock();
  readPages(window, /*keepFirst=*/false);
  lock.lock();
}

uint64_t InodePlus::BytesFrom(uint64_t position) const {
  const uint64_t size = inode_->fileSize();
  return size - std::min(size, position);
}

bool InodePlus::IsCurrentLocked(const Page& page) const {
  if (page.state_ != Page::Valid) return false;
  if (Clock::Get().WallSeconds() - page.fetchTime_ > CurrentForSeconds) return false;
  if (page.version_ == inode_->version()) return true;
  // A page that isn't full also tells where the file ends. So it is out of date after any change,
  // even one behind the page.
  const Inode::Changes changes = inode_->changes();
  return page.validLen_ == BlockSize && page.version_ >= changes.since &&
         (page.pageId_ + 1) * BlockSize <= changes.minSeen;
}

// Takes free pages for a range that begins at the start of a page. Stops before the first page of
// the file that the cache has up to date already, or that is being filled.
std::vector<Page*> InodePlus::AllocateLocked(uint64_t start, uint64_t len) {
  const Fid& fid = inode_->primaryFid();
  const uint64_t most = std::min(PagesTouched(start, len), MaxFillPages);
  uint64_t count = 0;
  for (; count < most; ++count) {
    const Page* const page = pageCache_->lookup(fid, start / BlockSize + count);
    if (page && (page->state_ == Page::Filling || IsCurrentLocked(*page))) break;
  }
  return pageCache_->allocatePages(start, count * BlockSize, /*wait=*/false, fid);
}

void InodePlus::readPages(std::span<Page* const> pages, bool keepFirst) {
  const uint64_t start = pages[0]->pageId_ * BlockSize, size = pages.size() * BlockSize;
  const uint64_t version = inode_->changes().version;  // what is written from now on may be missing
  uint64_t localBytes = 0;
  int64_t result;
  try {
    const ThreadIdentity asOpener(opener_.Renew());
    iovec iov[MaxFillPages];
    for (size_t i = 0; i < pages.size(); ++i) iov[i] = {pages[i]->base_, BlockSize};
    bool eof;
    result = client_->ReadRPC(inode_, start, size, start + size - 1, pages.size(), iov, &eof,
                              nullptr, &localBytes);
    for (Page* page : pages) page->ensureBuffer(pageCache_->shared());
  } catch (const std::bad_alloc&) {
    result = -ENOMEM;  // go on, for other threads may wait for these pages
  }
  if (result < 0) {
    GTRACE(LibHdfsApiSupport, ERROR, "StartOff %llu readSize %llu error %lld", start, size, result);
  }

  fillsAreLocal_ = localBytes > 0;
  const uint32_t now = Clock::Get().WallSeconds();
  std::unique_lock<PageCache> lock(*pageCache_);
  for (size_t i = 0; i < pages.size(); ++i) {
    Page* const page = pages[i];
    const int64_t before = i * BlockSize;
    page->validLen_ = std::clamp<int64_t>(result - before, 0, BlockSize);
    page->error_ = std::min<int64_t>(result, 0);
    page->local_ = static_cast<int64_t>(localBytes) > before;
    page->version_ = version;
    page->fetchTime_ = now;
    if (page->state_ == Page::Filling) page->state_ = Page::Valid;
    if (i > 0 || !keepFirst) pageCache_->release(page, Reuse::Last);
  }
  lock.unlock();
  for (Page* page : pages) pageCache_->signalWaitersOnFilling(page);
}

void InodePlus::readPagesAhead(std::span<Page* const> pages) {
  readPages(pages, /*keepFirst=*/false);
}

void InodePlus::QueueWindows(uint64_t reader, uint64_t start, uint64_t count, uint64_t size) {
  if (count > 0) opener_.Renew();  // the read-ahead threads will use the opener's rights
  for (; count > 0; --count, start += size) {
    const uint64_t first = start - start % BlockSize;
    const uint64_t len = std::min(start + size - first, BytesFrom(first));
    if (len == 0) return;
    GTRACE(LibHdfsApiSupport, DEBUG, "curPos_ %llu raPos_  %llu size  %lld", reader, start, size);
    const uint32_t cid = client_->fidmap_->CachedCid(*inode_, first);
    auto window = std::make_unique<RAWorker>(this, client_->cidCache_.ServerOf(cid, false));
    WorkerPool::Waker waker;
    // Keep the cache locked until the window is queued: a reader that finds one of its pages must
    // find the window, too.
    HoldCache hold(*pageCache_);
    window->pages_ = AllocateLocked(first, len);
    if (!window->pages_.empty()) ReadAheadRunner().raList_.enq(std::move(window), &waker);
  }
}

bool InodePlus::updateReadAhead(uint64_t offset, uint32_t /*len*/) {
  const Call call(this);
  if (!call || !raEnabled_) return true;
  int pagesInUse = 0;
  if (GTrace::Records(TraceModule::FuseAPI, TraceLevel::DEBUG)) {
    HoldCache hold(*pageCache_);
    pagesInUse = pageCache_->numPages() - pageCache_->availPages();
  }
  WindowPolicy::Advice advice;
  {
    std::lock_guard<std::mutex> hold(raLock_);
    advice = windows_.updateReadAhead(offset);
    skipCache_ = windows_.skipCache();
    windows_.Trace(offset, pagesInUse, advice.aroundCache);
  }
  QueueWindows(offset, advice.ahead.start, advice.ahead.count, Windows::RA_SIZE);
  return advice.aroundCache;
}

void InodePlus::readAhead(uint64_t start, uint64_t end, uint32_t rasize) {
  const Call call(this);
  if (!call || !raEnabled_ || rasize == 0 || end < start) return;
  // If there were more windows than pages, the last windows would push out the first.
  const uint64_t count = std::min<uint64_t>((end - start + 1) / rasize, cachePages());
  QueueWindows(start, start, count, rasize);
}

int64_t InodePlus::ReadAroundCache(char* buf, uint64_t position, uint32_t len) {
  len = WithinReach(position, len);
  GTRACE(LibHdfsApiSupport, DEBUG,
         " -- Enter libhdfs read -- File %s, startOff: %llu, length: %lld", inode_->name(),
         position, len);
  SecondaryFid sfid;
  uint64_t done = 0, localBytes = 0;
  for (bool eof = false; done < len && !eof;) {
    const uint64_t at = position + done;
    const uint32_t piece = std::min<uint64_t>(len - done, UncachedPiece);
    iovec iov[UncachedPiece / BlockSize + 1];
    const int numIov = fillIov(iov, buf + done, at, piece);
    uint64_t local = 0;
    const int64_t bytes =
        client_->ReadRPC(inode_, at, piece, position + len - 1, numIov, iov, &eof, &sfid, &local);
    if (bytes < 0) {
      GTRACE(LibHdfsApiSupport, ERROR,
             "Read failed for file %s, error: %s(%lld), startOff: %llu, length: %lld",
             inode_->name(), STRERROR(bytes), -bytes, position, len - done);
      return bytes;
    }
    GTRACE(LibHdfsApiSupport, DEBUG, "libhdfs read: File %s, bytesRead: %d", inode_->name(), bytes);
    done += bytes;
    localBytes += local;
  }
  GTRACE(LibHdfsApiSupport, DEBUG,
         " -- Exit libhdfs read -- File %s, startOff: %llu, length: %llu, bytesRead: %d",
         inode_->name(), position, len, done);
  CountRead(done, localBytes);
  return done;
}

int64_t InodePlus::preadvll(uint64_t position, uint32_t len, LentPages* lent) {
  *lent = {lent->iov, lent->pages};
  const Call call(this);
  if (!call) return -EBADF;
  const Fid& fid = inode_->primaryFid();
  GTRACE(LibHdfsApiSupport, INFO,
         " -- Enter fuse preadvll -- File %llu.%llu.%llu, startOff: %llu, length %llu",
         FID_ARGS(fid), position, len);
  int64_t bytes;
  try {
    bytes = ReadIntoOwnPages(position, WithinReach(position, len), lent);
  } catch (const std::bad_alloc&) {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "preadvll: Unable to allocate page for %u.%u.%u, off %lu, length %u", FID_ARGS(fid),
           position, len);
    bytes = -ENOMEM;
  }
  if (bytes < 0) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "Read failed for file %llu.%llu.%llu, startOff %llu length %d, error %d", FID_ARGS(fid),
           position, len, -bytes);
  }
  GTRACE(LibHdfsApiSupport, INFO,
         " -- Exit fuse preadvll -- File %llu.%llu.%llu startOff: %llu, length %llu bytesRead: %ld "
         "error: %d",
         FID_ARGS(fid), position, len, std::max<int64_t>(bytes, -1), std::max<int64_t>(-bytes, 0));
  return bytes;
}

int64_t InodePlus::ReadIntoOwnPages(uint64_t position, uint32_t len, LentPages* lent) {
  if (len == 0) return 0;
  const bool shared = !inode_->canCompress();
  std::vector<std::unique_ptr<Page>> pages(PagesTouched(position, len));
  // A byte has the same offset in these pages as in the file's pages, for a server on this host
  // writes it there.
  const auto vectorOf = [&](size_t k, uint64_t bytes) -> iovec {
    pages[k]->ensureBuffer(shared);
    return {pages[k]->base_ + (k == 0 ? position % BlockSize : 0), ShareOfPage(position, bytes, k)};
  };
  for (size_t k = 0; k < pages.size(); ++k) {
    pages[k] = std::make_unique<Page>();
    lent->iov[k] = vectorOf(k, len);
  }
  uint64_t localBytes = 0;
  bool eof;
  const int64_t bytes = client_->ReadRPC(inode_, position, len, position + len - 1, pages.size(),
                                         lent->iov, &eof, nullptr, &localBytes);
  if (bytes <= 0) return bytes;

  pages.resize(PagesTouched(position, bytes));
  for (size_t k = 0; k < pages.size(); ++k) lent->iov[k] = vectorOf(k, bytes);
  for (std::unique_ptr<Page>& page : pages) lent->pages[lent->count++] = page.release();
  CountRead(bytes, localBytes);
  return bytes;
}

void InodePlus::dropPages(Page** pages, int count, bool pread) {
  if (count <= 0) return;
  if (pread) {
    for (Page*& page : std::span(pages, count)) delete std::exchange(page, nullptr);
    return;
  }
  HoldCache hold(*pageCache_);
  for (Page*& page : std::span(pages, count)) {
    if (page) pageCache_->release(std::exchange(page, nullptr), Reuse::First);
  }
}

void InodePlus::CountRead(uint64_t bytes, uint64_t localBytes) {
  // The total is raised first, so that no thread ever sees more local bytes than bytes.
  totalBytesRead_ += bytes;
  if (localBytes > 0) localBytesRead_ += localBytes;
}

}  // namespace vorl::fs
