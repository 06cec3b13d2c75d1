// Writing through a stream. The bytes go to the file's write-behind buffers.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/page_cache.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsStreamWrite;

constexpr uint32_t MaxPiece = 1 << 20;

bool Fits(uint64_t start, uint32_t len) {
  return len <= INT32_MAX && start <= uint64_t{INT64_MAX} - len;
}

}  // namespace

// Writes a range through `send`, which gets the range's start and how to write, and answers `len`
// or a negative error code.
template <class Send>
int64_t InodePlus::WriteRange(bool pwrite, uint64_t start, uint32_t len, Send send) {
  const Call call(this);
  if (!call) return -EBADF;
  if (len == 0) return 0;
  const uint64_t known = knownToWrites_;
  if (inode_->NumWriteErrors() > known) {
    // Answer the error before the bytes get their place: other streams may soon append behind that,
    // and it would stay empty.
    if (client_->isFuseClient_) knownToWrites_ = UINT64_MAX;
    return -inode_->writes()->ErrorSince(known);
  }
  bool appends = false;
  if (!pwrite) {
    // Move the position before the bytes are written. So each of several threads has its own range,
    // and needn't wait until the others have written.
    std::lock_guard<std::mutex> hold(streamMtx_);
    appends = appends_;
    start = appends ? inode_->BeginAppend(curPos_, len) : curPos_;
    if (Fits(start, len)) curPos_ = start + len;
  }
  const bool retries = known == UINT64_MAX;
  const WriteOptions options = {.flushInline = flushInline_ || retries, .knownErrors = known};
  int64_t result = -EINVAL;
  if (Fits(start, len)) {
    if (pageCache_ && !skipCache_) invalidateCachePages(start, start + len - 1);
    if (const int err = CodeOf([&] { return result = send(start, options), 0; })) result = -err;
  }
  if (client_->isFuseClient_ && (result < 0 || retries)) {
    knownToWrites_ = result < 0 ? UINT64_MAX : inode_->NumWriteErrors();
  }
  if (appends) inode_->EndAppend(start, len, /*failed=*/result < 0);
  if (result < 0 && !pwrite) {
    std::lock_guard<std::mutex> hold(streamMtx_);
    if (curPos_ == start + len) curPos_ = start;
  }
  return result;
}

int64_t InodePlus::write(bool pwrite, const char* buf, uint64_t position, uint32_t len) {
  return WriteRange(pwrite, position, len, [&](uint64_t start, const auto& options) -> int64_t {
    GTRACE(LibHdfsApiSupport, DEBUG,
           " -- Enter libhdfs write -- File %s, startOff: %llu, length: %llu", inode_->name(),
           start, len);
    for (uint32_t done = 0; done < len;) {
      const int piece = std::min(len - done, MaxPiece);
      const iovec iov = {const_cast<char*>(buf + done), static_cast<size_t>(piece)};
      const int wrote = client_->WriteBuffered(inode_, start + done, piece, 1, &iov, options);
      if (wrote < 0) {
        GTRACE(LibHdfsApiSupport, ERROR, "write failed, file %s, error: %s(%lld)", inode_->name(),
               STRERROR(wrote), -wrote);
        return wrote;
      }
      if (wrote != piece) {
        GTRACE(LibHdfsApiSupport, ERROR,
               "write failed, file %s, toWrite = %lld, wrote = %lld bytes", inode_->name(), piece,
               wrote);
        return -EIO;
      }
      GTRACE(LibHdfsApiSupport, DEBUG, "libhdfs write: File %s, bytesWritten: %d", inode_->name(),
             wrote);
      done += wrote;
    }
    GTRACE(LibHdfsApiSupport, DEBUG,
           " -- Exit libhdfs write -- File %s, startOff: %llu, length: %llu, bytesWritten: %d",
           inode_->name(), start, len, len);
    return len;
  });
}

int64_t InodePlus::writev(bool pwrite, const iovec* iov, int count, uint64_t position,
                          uint32_t len) {
  return WriteRange(pwrite, position, len, [&](uint64_t start, const auto& options) -> int64_t {
    const Fid& fid = inode_->primaryFid();
    GTRACE(LibHdfsApiSupport, INFO,
           " -- Enter writev -- File %llu.%llu.%llu , startOff: %llu, length: %llu", FID_ARGS(fid),
           start, len);
    int wrote = client_->WriteBuffered(inode_, start, len, count, iov, options);
    if (wrote < 0) {
      GTRACE(LibHdfsApiSupport, ERROR, "write failed, file %llu.%llu.%llu, error: %d",
             FID_ARGS(fid), -wrote);
    } else if (static_cast<uint32_t>(wrote) != len) {
      GTRACE(LibHdfsApiSupport, ERROR,
             "write failed, file %llu.%llu.%llu, toWrite = %lld, wrote = %lld bytes", FID_ARGS(fid),
             len, wrote);
      wrote = -EIO;
    }
    GTRACE(LibHdfsApiSupport, INFO,
           " -- Exit writev -- File %llu.%llu.%llu, startOff: %llu, length: %llu, bytesWritten: %d "
           "error: %d \n",
           FID_ARGS(fid), start, len, std::max(wrote, -1), std::max(-wrote, 0));
    return wrote;
  });
}

int InodePlus::flushBuffers() {
  const Call call(this);
  return call ? inode_->FlushBuffers(client_, 0, /*wait=*/true, knownErrors_) : EBADF;
}

// Drops the cached pages of a range that is about to be written. Pages in use may stay: the write
// changes the file's version, and so they are out of date.
void InodePlus::invalidateCachePages(uint64_t startPos, uint64_t endPos) {
  const uint64_t first = startPos / BlockSize, last = endPos / BlockSize;
  std::lock_guard<PageCache> hold(*pageCache_);
  if (first != last) {
    pageCache_->invalidateRange(inode_->primaryFid(), first, last);
  } else if (Page* const page = pageCache_->lookup(inode_->primaryFid(), first)) {
    page->state_ = Page::Invalid;
  }
}

}  // namespace vorl::fs
