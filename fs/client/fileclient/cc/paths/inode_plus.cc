// How a stream is opened, prepared and closed.

#include "fs/client/fileclient/cc/paths/inode_plus.h"

#include <cerrno>
#include <new>
#include <utility>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/page_cache.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsInodePlus;

constexpr uint64_t ReadAheadAbove = 8 << 20;  // the size of the largest file without read-ahead
constexpr int PagesWithoutReadAhead = 65;
constexpr int PagesWithReadAhead = 160;
constexpr int PagesOfMount = 256;

}  // namespace

std::unique_ptr<InodePlus> InodePlus::Make(ClusterClient* client, Inode* inode) {
  InodeRef reference(inode);
  std::unique_ptr<InodePlus> stream(new InodePlus(client, inode));
  reference.release();
  return stream;
}

InodePlus::InodePlus(ClusterClient* client, Inode* inode)
    : client_(client),
      inode_(inode),
      chunksz_(inode->chunkSize()),
      sequential_(chunksz_),
      windows_(chunksz_) {
  opener_.Begin();
  HoldConnection(client_);
}

InodePlus::~InodePlus() {
  closeFile(/*flush=*/false);
  ReleaseConnection(client_);
}

int InodePlus::prepare(const StreamOptions& options) {
  io_type_ = options.type;
  skipCache_ = flushInline_ = options.direct;
  const FidMsg fid = inode_->primaryFid().ToMsg();
  if (const int err = options.accessBits ? client_->hasAccess(&fid, options.accessBits) : 0) {
    GTRACE(LibHdfsApi, ERROR, "Open failed for file %s, err %d", inode_->name(), err);
    return err;
  }
  if (options.truncate && inode_->Attrs().fileType == FTRegular) {
    if (const int err = truncateToZero()) return err;
  }
  if (io_type_ & OUTPUT_STREAM) knownToWrites_ = knownErrors_ = inode_->NumWriteErrors();
  appends_ = options.append;
  if (appends_) curPos_ = inode_->OpenToAppend();

  const int numPages = options.direct ? 0 : options.mounted ? fuseCacheSize() : getCacheSize();
  if (numPages == 0 || !(io_type_ & INPUT_STREAM)) return 0;
  try {
    pageCache_ = std::make_unique<PageCache>(numPages, /*shared=*/!inode_->canCompress());
  } catch (const std::bad_alloc&) {
    GTRACE(LibHdfsApi, ERROR, "Unable to create ra cache for file %s", inode_->name());
    returnSession();
    return ENOMEM;
  }
  return 0;
}

int InodePlus::truncateToZero() {
  const FidMsg fid = inode_->primaryFid().ToMsg();
  ClientFileAttr change;
  change.mask = TruncateBit;
  const int err = client_->SetAttr(&fid, &change, /*perm=*/true);
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "Unable to truncate file %s, error %s(%lld)", inode_->name(),
           STRERROR(err), err);
  }
  return err;
}

bool InodePlus::WantsReadAhead() const {
  if (ReadAheadRunner().numThreads() == 0) return false;
  return io_type_ == READ_WRITE_STREAM ||
         (io_type_ == INPUT_STREAM && inode_->fileSize() > ReadAheadAbove);
}

int InodePlus::getCacheSize() {
  const Fid& fid = inode_->primaryFid();
  if ((raEnabled_ = WantsReadAhead())) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Read ahead is enabled for %u.%u.%u\n", FID_ARGS(fid));
    return PagesWithReadAhead;
  }
  GTRACE(LibHdfsApiSupport, DEBUG, "Read ahead is not enabled for %u.%u.%u\n", FID_ARGS(fid));
  return PagesWithoutReadAhead;
}

int InodePlus::fuseCacheSize() {
  const Fid& fid = inode_->primaryFid();
  // Take a session also for a stream that won't read ahead: the mount's daemon gives one back for
  // each stream.
  holdsSession_ = TakeReadAheadSession();
  if (!(raEnabled_ = holdsSession_ && WantsReadAhead())) {
    GTRACE(FuseAPI, DEBUG, "Read ahead is not enabled for %u.%u.%u\n", FID_ARGS(fid));
    return PagesWithoutReadAhead;
  }
  GTRACE(FuseAPI, DEBUG, "Read ahead is enabled for %u.%u.%u\n", FID_ARGS(fid));
  const bool twoChunksFit = chunksz_ != 0 && chunksz_ <= ccp.load()->fuseChunkSize;
  return twoChunksFit ? 2 * chunksz_ / BlockSize + 1 : PagesOfMount;
}

void InodePlus::returnSession() {
  if (holdsSession_.exchange(false)) ReturnReadAheadSession();
}

int InodePlus::cachePages() const {
  return pageCache_ ? pageCache_->numPages() : 0;
}

uint64_t InodePlus::position() const {
  std::lock_guard<std::mutex> hold(streamMtx_);
  return curPos_;
}

void InodePlus::seek(uint64_t position) {
  std::lock_guard<std::mutex> hold(streamMtx_);
  curPos_ = position;
  appends_ = false;
}

// Whether a read or write may begin. If so, it is counted as in progress until EndCall.
bool InodePlus::ReadWriteAllowed() {
  if (rwInProgress_++ & Exiting) {
    EndCall();
    // The log gets no name, for the closed stream's inode may belong to another file by now.
    GTRACE(LibHdfsApiSupport, ERROR, "File %s is closed, cannot perform op ", "(nil)");
    return false;
  }
  if (inode_->valid()) return true;

  GTRACE(LibHdfsApiSupport, ERROR, "File %s doesn't have valid inode, cannot perform op ",
         inode_->name());
  EndCall();
  return false;
}

// Another thread may destroy the stream as soon as the call is no longer counted and exitMtx_ is
// free.
void InodePlus::EndCall() {
  for (uint32_t calls = rwInProgress_; !(calls & Exiting);) {
    if (rwInProgress_.compare_exchange_weak(calls, calls - 1)) return;
  }
  std::lock_guard<std::mutex> hold(exitMtx_);
  if (--rwInProgress_ == Exiting) exitCond_.notify_all();
}

int InodePlus::closeFile(bool flush) {
  {
    std::unique_lock<std::mutex> lock(exitMtx_);
    if (rwInProgress_.fetch_or(Exiting) & Exiting) return 0;
    exitCond_.wait(lock, [this] { return rwInProgress_ == Exiting; });
  }
  // Only calls of the stream queue read-ahead, and none is in progress now. So no more will come.
  waitForReadAhead();
  pageCache_.reset();
  return client_->Close(std::exchange(inode_, nullptr), flush, knownErrors_);
}

}  // namespace vorl::fs
