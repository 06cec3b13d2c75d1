// The methods of ClusterClient, InodeTab and Inode that write and flush.

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/client/fileclient/cc/data/writebuf.h"
#include "fs/common/compress/compression_type.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataWrite;
constexpr int SetIdBits = S_ISUID | S_ISGID;

bool Holds(std::span<const iovec> iov, uint64_t length) {
  for (const iovec& vector : iov) {
    if (length == 0) break;
    if (!vector.iov_base && vector.iov_len > 0) return false;
    length -= std::min<uint64_t>(length, vector.iov_len);
  }
  return length == 0;
}

// Clears the set-user-id and set-group-id bits, as a write must. If that fails, the write goes on.
void ClearSetIdBits(ClusterClient* client, const Inode& inode, int mode) {
  ClientFileAttr change;
  change.mask = ModeBit | ServerMtimeBit | ServerCtimeBit;
  change.mode = mode & ~SetIdBits;
  const FidMsg fid = inode.primaryFid().ToMsg();
  client->SetAttr(&fid, &change, true, nullptr, false);
}

}  // namespace

int ClusterClient::WriteBuffered(Inode* inode, uint64_t startOff, int length, int numIov,
                                 const iovec* iov, const WriteOptions& options) {
  if (!inode || length < 0 || numIov < 0 || (numIov > 0 && !iov)) return -EINVAL;
  const uint64_t end = startOff + length;
  if (end < startOff || !Holds(std::span(iov, numIov), length)) return -EINVAL;
  if (RefusesForkedChild()) return -ENOTCONN;
  const PlainFileAttr file = inode->PlainAttrs();
  if (!IsValidChunkSize(file.chunkSize)) return -EINVAL;
  GTRACE(Client, DEBUG, " -- Enter WriteBuffered -- %s, start off %lu, len %d", inode->name(),
         startOff, length);
  if (file.mode & SetIdBits) ClearSetIdBits(this, *inode, file.mode);

  WriteMode mode = {.chunkSize = file.chunkSize,
                    .doInline = options.flushInline || confFlushInline,
                    .knownErrors = options.knownErrors};
  mode.usePrebuf = !mode.doInline && Inode::IsPrebufEnabled();
  mode.direct = mode.doInline && !file.canCompress && !confFastLocalDirectIO;
  if (const auto& compression = options.compression) {
    mode.canCompress = compression->canCompress;
    mode.compressorType = compression->compressorType;
    mode.markCompressFailed = compression->markCompressFailed;
  } else {
    const bool known = useMCProc_ && file.compressorType <= CompressionType::MaxVal;
    mode.canCompress = file.canCompress;
    mode.compressorType = CompressionType::Rank(known ? file.compressorType : 0);
  }

  FileWrites* const writes = inode->writes();
  IovCursor source(iov, numIov);
  for (uint64_t at = startOff; at < end;) {
    const Piece piece = FirstPiece(at, end - at, file.chunkSize);
    if (const int err = writes->Add(piece, &source, mode)) {
      inode->FlushBuffers(this, 0, true);
      return -err;
    }
    at = piece.end();
  }
  GTRACE(Client, DEBUG, " -- Exit WriteBuffered -- %s", inode->name());
  return length;
}

int ClusterClient::FlushBuffers(const FidMsg* fid) {
  return itab_->FlushBuffers(*fid);
}

int ClusterClient::FlushBuffersNoWait(Inode* inode) {
  return inode->FlushBuffers(this, 0, false);
}

int ClusterClient::FlushAndInvalidateReadPages(const FidMsg* fid, uint64_t size) {
  return itab_->FlushBuffers(*fid, size);
}

int InodeTab::FlushBuffers(const Fid& fid) {
  Inode* const inode = PinIfWritten(fid);
  if (!inode) return 0;
  const int err = inode->FlushBuffers(client_, 0, true);
  Unpin(inode);
  return err;
}

int InodeTab::FlushBuffers(const Fid& fid, uint64_t size) {
  Inode* const inode = PinIfCached(fid);
  if (!inode) return 0;
  const int err = inode->FlushBuffers(client_, size, true);
  inode->NoteChangeFrom(size);
  Unpin(inode);
  return err;
}

bool Inode::IsPrebufEnabled() {
  return aggregateWrites && !flushUnaligned;
}

FileWrites* Inode::writes() {
  if (FileWrites* const writes = writesIfAny_) return writes;
  std::lock_guard lock(sizeLock_);
  if (!writes_) writes_ = std::make_shared<FileWrites>(iTab_->client(), this);
  writesIfAny_ = writes_.get();
  return writes_.get();
}

void Inode::NoteWrite(uint64_t from, uint64_t end) {
  std::lock_guard lock(sizeLock_);
  NoteChangeFromLocked(from);
  fattr_.fileSize = std::max(fattr_.fileSize, end);
}

void Inode::SetAttrsAfterWrite(AttrMsg* attr) {
  attr->clear_size();
  attr->clear_type();
  std::lock_guard lock(sizeLock_);
  UpdateFattrMTimeLocked(*attr);
  attr->clear_mtime();
  GetAttrFromMsg(*attr, &fattr_);
}

uint64_t Inode::NumWriteErrors() const {
  const FileWrites* const writes = writesIfAny_;
  return writes ? writes->numErrors() : 0;
}

int Inode::FlushBuffers(ClusterClient* client, uint64_t flushToPos, bool wait,
                        uint64_t knownErrors) {
  FileWrites* const writes = writesIfAny_;
  if (!writes) return 0;
  if (RefusesForkedChild()) return ENOTCONN;
  const uint64_t last = flushToPos == 0 ? UINT64_MAX : flushToPos;
  if (wait) {
    writes->WriteOut(0, last);
    client->idleFlusherList_->SendMtimeOf(writes);
    return writes->ErrorSince(knownErrors);
  }
  if (!writes->HasBuffers()) return writes->ErrorSince(knownErrors);
  if (writes->HandOver(0, last) && !writes->ErrorSince(knownErrors)) {
    g_WriteQueue.Wait(WriteQueue::Files, writes->Server());
  }
  return 0;
}

void Inode::CheckIfReadOverlapsWrite(ClusterClient*, uint64_t startPos, uint64_t endPos,
                                     uint64_t* version) {
  GTRACE(Inode, DEBUG, "--- Enter CheckIfReadOverlapsWrite --- startPos %lu, endPos %lu", startPos,
         endPos);
  if (version) *version = changes().version;
  FileWrites* const writes = writesIfAny_;
  if (writes && !IsForkedChild()) writes->WriteOut(startPos, endPos);
}

uint64_t Inode::MaxBufPosition(bool* present) {
  FileWrites* const writes = writesIfAny_;
  const uint64_t end = writes ? writes->MaxBufPosition() : 0;
  if (present) *present = end > 0;
  return end;
}

void Inode::UpdateMtime() {
  SetattrRequest request;
  primaryFid_.CopyTo(request.mutable_node());
  request.mutable_sattr()->set_setservermtime(true);
  request.mutable_sattr()->set_setserverctime(true);
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(true);
  SetattrResponse reply;
  if (const int err =
          iTab_->client()->DoSetAttr(&request, &reply, ServerMtimeBit | ServerCtimeBit)) {
    GTRACE(Inode, ERROR, "Setting mtime for fid %llu.%llu.%llu failed with err %d",
           FID_ARGS(primaryFid_), err);
  } else if (reply.has_attr()) {
    iTab_->UpdateFattrMTime(primaryFid_, reply.attr());
  }
}

}  // namespace vorl::fs
