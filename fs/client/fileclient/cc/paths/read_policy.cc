#include "fs/client/fileclient/cc/paths/read_policy.h"

#include <algorithm>
#include <bit>
#include <mutex>

#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsReadPolicy;

constexpr uint64_t RA_SIZE = Windows::RA_SIZE;
constexpr uint64_t Reach = Windows::NUM_RA * RA_SIZE;
constexpr uint64_t WindowSize = 1 << 20;
constexpr uint64_t WindowBlock = 128 << 10;
constexpr int MaxCount = 65535;

std::mutex raSessionsLock;
uint32_t maxRASessions = 0;  // guarded by raSessionsLock, like curRASessions
uint32_t curRASessions = 0;

// Answers the windows from `start` on that end in the same chunk of the file as `reader`.
Windows WithinChunk(uint64_t reader, uint64_t start, uint64_t chunkSize) {
  int count = 0;
  while (count < Windows::NUM_RA &&
         (chunkSize == 0 || (start + (count + 1) * RA_SIZE) / chunkSize == reader / chunkSize)) {
    ++count;
  }
  return count ? Windows{start, count} : Windows{};
}

}  // namespace

Windows SequentialPolicy::updateReadAhead(uint64_t position) {
  const uint64_t page = position / BlockSize;
  if (page == prevPageOff_ + 1) raHits_ = std::min(raHits_, MaxCount) + 1;
  prevPageOff_ = page;
  if (position % READ_SIZE != 0) return {};

  if (raHits_ > 10 && raPos_ > position + Reach) {
    raPos_ = position;  // the reader has gone back
  } else if (raHits_ > MaxCount) {
    raHits_ = 3;
  }
  const uint64_t inChunk = chunksz_ ? position % chunksz_ : position;
  if (chunksz_ && inChunk == 0) raPos_ = position;
  if (raPos_ > position || inChunk < Reach) return {};

  const Windows windows = WithinChunk(position, position + RA_SIZE, chunksz_);
  if (windows.count > 0) raPos_ = position + windows.count * RA_SIZE;
  return windows;
}

WindowPolicy::Advice WindowPolicy::updateReadAhead(uint64_t offset) {
  const uint64_t window = offset / WindowSize;
  const bool trigger = NoteRequest(window, offset / WindowBlock % 8);
  if (raHits_ > 1) skipCache_ = false;
  if (raMisses_ > 3) {
    if (offset % WindowSize == 0) {
      resetRAParams();
      raWindow_ = window + 2;
    }
    skipCache_ = true;
    return {.aroundCache = true};
  }
  const uint64_t raOff = raPos_;
  if (!trigger || raOff / WindowSize - window >= 2) return {.aroundCache = skipCache_};
  // `trigger` is only set after two hits, and these have cleared skipCache_ above.
  raPos_ += Reach;
  return {.ahead = doReadAhead(offset, raOff)};
}

// Notes that a block has been requested. Answers true if it is time to read ahead.
bool WindowPolicy::NoteRequest(uint64_t window, int block) {
  if (window == raWindow_ - 1) return NoteBlockOfCurrentWindow(block);
  if (window == raWindow_) {
    raMap_ |= 1 << (8 + block);
  } else if (window != raWindow_ - 2) {
    raMisses_ = std::min(raMisses_ + 1, MaxCount);
  }
  return false;
}

bool WindowPolicy::NoteBlockOfCurrentWindow(int block) {
  if (raMap_ & 1 << block) return false;
  raMap_ |= 1 << block;
  ++setBits_;
  if ((raMap_ & 0xff) != 0xff) return setBits_ > 3 && raHits_ > 1;

  raMap_ >>= 8;
  setBits_ = std::popcount(raMap_);
  raPos_ = ++raWindow_ * WindowSize;
  if (setBits_ > 2) {
    ++raMisses_;
    return false;
  }
  raMisses_ = std::max(raMisses_ - 1, 0);
  raHits_ = std::min(raHits_ + 1, MaxCount);
  return raHits_ > 1;
}

void WindowPolicy::resetRAParams() {
  raMisses_ = raHits_ = raMap_ = setBits_ = 0;
}

Windows WindowPolicy::doReadAhead(uint64_t offset, uint64_t raOff) const {
  return WithinChunk(offset, raOff, chunksz_);
}

void WindowPolicy::Trace(uint64_t offset, int pagesInUse, bool aroundCache) const {
  GTRACE(FuseAPI, DEBUG,
         "curWindow - %llu raWindow - %llu raPosition - %llu raHits - %d raMisses - %d pagesinuse "
         "- %d skipcache - %d return - %d",
         offset / WindowSize, raWindow_, raPos_, raHits_, raMisses_, pagesInUse, skipCache_,
         aroundCache);
}

void SetMaxReadAheadSessions(uint32_t sessions) {
  std::lock_guard<std::mutex> hold(raSessionsLock);
  maxRASessions = sessions;
}

bool TakeReadAheadSession() {
  std::lock_guard<std::mutex> hold(raSessionsLock);
  if (curRASessions >= maxRASessions) return false;
  ++curRASessions;
  return true;
}

void ReturnReadAheadSession() {
  std::lock_guard<std::mutex> hold(raSessionsLock);
  if (curRASessions > 0) --curRASessions;
}

}  // namespace vorl::fs
