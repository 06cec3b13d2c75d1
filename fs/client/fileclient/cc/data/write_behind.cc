#include "fs/client/fileclient/cc/data/write_behind.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/writebuf.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/unsent_data.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataWriteBehind;

}  // namespace

void FileWrites::Fail(uint64_t knownErrors, int err) {
  std::lock_guard lock(orderMtx_);
  if (numErrors_ != knownErrors) return;
  lastError_ = err;  // first, for ErrorSince reads the number first
  ++numErrors_;
}

// Waits until `done` answers true. Calls it under orderMtx_. The caller must not hold openMtx_.
template <class Done>
void FileWrites::WaitUntil(Done done) {
  std::unique_lock lock(orderMtx_);
  if (done()) return;
  const WriteQueue::BlockingScope blocking;
  written_.wait(lock, done);
}

int FileWrites::Add(Piece piece, IovCursor* source, const WriteMode& mode) {
  while (piece.length > 0 && !ErrorSince(mode.knownErrors)) {
    const uint64_t from = piece.offset;
    GTRACE(Inode, DEBUG,
           "*>WBUF Enter AddClustersToBuffer: File %s, offsetInPrimary %lld fid %llu.%llu.%llu "
           "lenleft %d",
           inode_->name(), from, FID_ARGS(inode_->primaryFid()), piece.length);
    const int err =
        mode.doInline ? AddInline(&piece, source, mode) : AddBehind(&piece, source, mode);
    if (err) return err;
    GTRACE(Inode, DEBUG,
           "*>WBUF Exit AddClustersToBuffer: File %s, offsetInPrimary %lld fid %llu.%llu.%llu",
           inode_->name(), from, FID_ARGS(inode_->primaryFid()));
  }
  return ErrorSince(mode.knownErrors);
}

// Takes as much of the piece as fits into one buffer, which is sent later.
int FileWrites::AddBehind(Piece* piece, IovCursor* source, const WriteMode& mode) {
  const uint64_t from = piece->offset;
  // Counts the new bytes for the file's size. This comes before they can be sent, for a truncation
  // that is answered later must find them counted, and lowers the size again. If the file has a
  // write error, they don't count, though the server may have them.
  const auto note = [&] {
    inode_->NoteWrite(from, ErrorSince(mode.knownErrors) ? 0 : piece->offset);
  };
  std::unique_lock lock(openMtx_);
  bool poolIsFull = false;
  if (wbuf_ && !wbuf_->FlushRequired(*piece, mode)) {
    bool full = false;
    const int err = CodeOf([&] { return full = wbuf_->AddClusters(piece, source, mode), 0; });
    note();
    if (err) return err;
    if (full) poolIsFull = HandOverOpenLocked();
  } else {
    poolIsFull = HandOverOpenLocked();
    lock.unlock();
    auto wb = std::make_unique<ClientWriteBuffer>();
    if (const int err = wb->Start(shared_from_this(), *piece, mode)) return err;
    const bool full = wb->AddClusters(piece, source, mode);
    wb->Pin();

    lock.lock();
    poolIsFull |= HandOverOpenLocked();  // another thread may have opened one meanwhile
    CountBuffer();
    note();
    if (full) {
      poolIsFull |= HandOverLocked(wb.release());
    } else {
      wbuf_ = wb.release();
      client_->idleFlusherList_->Append(this);
    }
  }
  lock.unlock();
  Throttle(poolIsFull, mode.knownErrors);
  return 0;
}

int FileWrites::AddInline(Piece* piece, IovCursor* source, const WriteMode& mode) {
  const uint64_t from = piece->offset;
  const auto wb = std::make_unique<ClientWriteBuffer>();
  if (const int err = wb->Start(shared_from_this(), *piece, mode)) return err;
  wb->AddClusters(piece, source, mode);
  GTRACE(Inode, DEBUG,
         "AddClustersToBuffer: Flushing inline file %s, offsetInPrimary %lld fid %llu.%llu.%llu "
         "len %d",
         inode_->name(), wb->startPos(), FID_ARGS(wb->writeReq_.fid()),
         piece->offset - wb->startPos());
  wb->Pin();

  // The open buffer is written first, even if it has none of the same bytes.
  std::unique_lock lock(openMtx_);
  const uint64_t first = wbuf_ ? wbuf_->startPos() : 0, last = wbuf_ ? wbuf_->endPos() : 0;
  if (wbuf_) {
    lock.unlock();
    WriteOut(first, last);
    lock.lock();
    HandOverOpenLocked();
  }
  CountBuffer();
  HandOverLocked(wb.get());
  const uint64_t truncations = numTruncations_;
  lock.unlock();

  WaitUntil([&wb] { return wb->blockers_ == 0; });
  const int err = wb->FlushWrite(nullptr);

  // The bytes don't count for the file's size if the write has failed. They don't either if the
  // file was truncated meanwhile: the thread that did this asks the server for the size.
  lock.lock();
  const uint64_t end = !err && truncations == numTruncations_ ? piece->offset : 0;
  endSinceTruncation_ = std::max(endSinceTruncation_, end);
  inode_->NoteWrite(from, end);
  return err;
}

bool FileWrites::HandOverOpenLocked() {
  if (!wbuf_) return false;
  GTRACE(Inode, DEBUG, "wbuf.startPos %lu, wbuf.endPos %lu", wbuf_->startPos(), wbuf_->endPos());
  client_->idleFlusherList_->Remove(this);
  return HandOverLocked(std::exchange(wbuf_, nullptr));
}

bool FileWrites::HandOverLocked(ClientWriteBuffer* wb) {
  std::unique_lock lock(orderMtx_);
  wb->number_ = ++numHandedOver_;
  if (!wb->inline_) endSinceTruncation_ = std::max(endSinceTruncation_, wb->endPos() + 1);
  lastCid_ = wb->writeReq_.fid().cid();
  if (handedOver_.empty()) highestPos_ = 0;
  // A buffer that begins behind all others, as when a file grows, has no byte in common with them.
  ClientWriteBuffer* earlier = wb->startPos() > highestPos_ ? nullptr : handedOver_.Front();
  for (; earlier; earlier = handedOver_.Next(earlier)) {
    if (!earlier->Overlaps(wb->startPos(), wb->endPos())) continue;
    GTRACE(Inode, DEBUG, "wb[%lu, %lu] waiting for wb[%lu, %lu] \n", wb->startPos(), wb->endPos(),
           earlier->startPos(), earlier->endPos());
    earlier->blocking_ = true;
    ++wb->blockers_;
  }
  highestPos_ = std::max(highestPos_, wb->endPos());
  handedOver_.PushBack(wb);
  if (wb->blockers_ > 0 || wb->inline_) return false;
  lock.unlock();
  return g_WriteQueue.Enq(wb, WriteQueue::Files);
}

void FileWrites::CountBuffer() {
  if (wbufCount_++ == 0) UnsentData::Note(UnsentData::Files, true);
}

void FileWrites::MarkBufferClean(ClientWriteBuffer* wb) {
  {
    std::lock_guard lock(orderMtx_);
    ClientWriteBuffer* later = wb->blocking_ ? handedOver_.Next(wb) : nullptr;
    for (; later; later = handedOver_.Next(later)) {
      if (!later->Overlaps(wb->startPos(), wb->endPos())) continue;
      if (--later->blockers_ == 0 && !later->inline_) {
        g_WriteQueue.Enq(later, WriteQueue::Files);
      }
    }
    wb->Unlink();
    if (--wbufCount_ == 0) UnsentData::Note(UnsentData::Files, false);
  }
  written_.notify_all();
}

ServerName FileWrites::Server() const {
  return ServerOfCid{client_, lastCid_}();
}

void FileWrites::Throttle(bool poolIsFull, uint64_t knownErrors) {
  const auto hasRoom = [=, this] {
    return wbufCount_ <= NumWBufToWaitBehind || ErrorSince(knownErrors);
  };
  if (!hasRoom()) {
    GTRACE(Inode, DEBUG, "Enter throttle for bufs");
    WaitUntil(hasRoom);
    GTRACE(Inode, DEBUG, "Exit throttle for bufs");
  }
  if (poolIsFull && !ErrorSince(knownErrors)) {
    GTRACE(Inode, DEBUG, "Enter throttle for bgQueue");
    g_WriteQueue.Wait(WriteQueue::Files, Server());
    GTRACE(Inode, DEBUG, "Exit throttle for bgQueue");
  }
}

bool FileWrites::HandOver(uint64_t first, uint64_t last) {
  std::lock_guard lock(openMtx_);
  return wbuf_ && wbuf_->Overlaps(first, last) && HandOverOpenLocked();
}

void FileWrites::HandOverIfParkedBy(uint64_t second) {
  std::lock_guard lock(openMtx_);
  if (!wbuf_ || parked_.since > second) return;
  wbuf_->isIdle = true;
  HandOverOpenLocked();
}

void FileWrites::WriteOut(uint64_t first, uint64_t last) {
  if (!HasBuffers()) return;
  std::unique_lock lock(openMtx_);
  if (wbuf_ && wbuf_->Overlaps(first, last)) HandOverOpenLocked();
  const uint64_t youngest = numHandedOver_;
  lock.unlock();
  WaitUntilWritten(youngest, first, last);
}

void FileWrites::WaitUntilWritten(uint64_t youngest, uint64_t first, uint64_t last) {
  WaitUntil([&] {
    ClientWriteBuffer* wb = handedOver_.Front();
    for (; wb && wb->number_ <= youngest; wb = handedOver_.Next(wb)) {
      if (wb->Overlaps(first, last)) return false;
    }
    return true;
  });
}

uint64_t FileWrites::MaxBufPosition() {
  if (!HasBuffers()) return 0;
  std::lock_guard holdOpen(openMtx_);
  return MaxBufPositionLocked();
}

uint64_t FileWrites::MaxBufPositionLocked() {
  std::lock_guard holdOrder(orderMtx_);
  uint64_t end = 0;
  const auto count = [&](const ClientWriteBuffer& wb) {
    if (!ErrorSince(wb.knownErrors_)) end = std::max(end, wb.endPos() + 1);
  };
  if (wbuf_) count(*wbuf_);
  for (ClientWriteBuffer* wb = handedOver_.Front(); wb; wb = handedOver_.Next(wb)) count(*wb);
  return end;
}

uint64_t FileWrites::Truncated(std::unique_lock<std::mutex>* lock) {
  *lock = std::unique_lock(openMtx_);
  ++numTruncations_;
  endSinceTruncation_ = 0;
  const bool crossed = wbufCount_ > (wbuf_ ? 1 : 0);
  youngestCrossed_ = crossed ? numHandedOver_ : 0;
  return MaxBufPositionLocked();
}

bool FileWrites::AwaitCrossed() {
  std::unique_lock lock(openMtx_);
  const uint64_t youngest = youngestCrossed_;
  lock.unlock();
  if (youngest > 0) WaitUntilWritten(youngest, 0, UINT64_MAX);
  return youngest > 0;
}

uint64_t FileWrites::EndSinceTruncation(std::unique_lock<std::mutex>* lock) {
  *lock = std::unique_lock(openMtx_);
  return std::max(endSinceTruncation_, wbuf_ ? wbuf_->endPos() + 1 : 0);
}

}  // namespace vorl::fs
