#include "fs/client/fileclient/cc/data/inode.h"

#include <algorithm>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/common/assert.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataInode;

using Hold = std::lock_guard<std::mutex>;

}  // namespace

ClientFileAttr Inode::Attrs() const {
  Hold hold(sizeLock_);
  return {fattr_, name_, {}};
}

PlainFileAttr Inode::PlainAttrs() const {
  Hold hold(sizeLock_);
  return fattr_;
}

uint64_t Inode::fileSize() const {
  Hold hold(sizeLock_);
  return fattr_.fileSize;
}

uint64_t Inode::chunkSize() const {
  Hold hold(sizeLock_);
  return fattr_.chunkSize;
}

bool Inode::canCompress() const {
  Hold hold(sizeLock_);
  return fattr_.canCompress;
}

bool Inode::IsTable() const {
  Hold hold(sizeLock_);
  return fattr_.IsTable();
}

std::string Inode::name() const {
  Hold hold(sizeLock_);
  return name_;
}

void Inode::SetName(std::string_view name) {
  Hold hold(sizeLock_);
  name_ = name;
}

uint64_t Inode::SizeAfterReplyLocked(uint64_t told, WriteStamp asked) const {
  if (asked != NoStamp && asked < std::max(lastTruncated_, lastAsked_)) return fattr_.fileSize;
  if (unwritten_ > 0 || asked < lastWritten_) return std::max(told, fattr_.fileSize);
  return told;
}

void Inode::SetAttrs(const ClientFileAttr& fattr, bool touch, WriteStamp asked) {
  const uint32_t now = touch ? Clock::Get().WallSeconds() : 0;
  Hold hold(sizeLock_);
  const uint64_t size = SizeAfterReplyLocked(fattr.fileSize, asked);
  lastAsked_ = std::max(lastAsked_, asked);
  fattr_ = fattr;
  fattr_.fid = primaryFid_;
  fattr_.fileSize = size;
  if (!fattr.name.empty()) name_ = fattr.name;
  if (touch) lastTouched_ = now;
}

void Inode::SetAttrsFromMsg(const AttrMsg& attr, bool touch, WriteStamp asked) {
  const uint32_t now = touch ? Clock::Get().WallSeconds() : 0;
  Hold hold(sizeLock_);
  uint64_t size = fattr_.fileSize;
  if (attr.has_size()) {
    size = SizeAfterReplyLocked(attr.size(), asked);
    lastAsked_ = std::max(lastAsked_, asked);
  }
  GetAttrFromMsg(attr, &fattr_);
  fattr_.fid = primaryFid_;
  fattr_.fileSize = size;
  if (touch) lastTouched_ = now;
}

void Inode::UpdateFattrMTime(const AttrMsg& attr) {
  Hold hold(sizeLock_);
  UpdateFattrMTimeLocked(attr);
}

void Inode::UpdateFattrMTimeLocked(const AttrMsg& attr) {
  if (MillisOf(attr.mtime()) <= fattr_.mtime) return;
  fattr_.mtime = MillisOf(attr.mtime());
  GTRACE(Inode, DEBUG, "mtime in millisec =  %llu", fattr_.mtime);
}

void Inode::set_filesize(uint64_t size) {
  Hold hold(sizeLock_);
  fattr_.fileSize = std::max(fattr_.fileSize, size);
}

uint64_t Inode::lastUpdateTime() const {
  Hold hold(sizeLock_);
  return lastUpdateTime_;
}

void Inode::RaiseLastUpdateTime(uint64_t time) {
  Hold hold(sizeLock_);
  lastUpdateTime_ = std::max(lastUpdateTime_, time);
}

uint64_t Inode::NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid) const {
  Hold hold(sizeLock_);
  const uint64_t last = std::max<uint64_t>(fattr_.fileSize, 1) - 1;
  if (start > last) return 0;
  const uint64_t end = start + std::min(std::max<uint64_t>(len, 1) - 1, last - start);
  const uint64_t chunkSize = fattr_.chunkSize;
  uint64_t count = chunkSize == 0 ? 1 : end / chunkSize - start / chunkSize + 1;
  if (usePrimaryFid && chunkSize > PrimaryPartSize && start < PrimaryPartSize &&
      end >= PrimaryPartSize) {
    ++count;
  }
  GTRACE(Inode, DEBUG, "NumChunks: File %s, start off = %llu len = %llu, numChunks = %lld", name_,
         start, len, count);
  return count;
}

Inode::Changes Inode::changes() const {
  Hold hold(sizeLock_);
  return {version_, minSeen_};
}

void Inode::NoteChangeFrom(uint64_t offset) {
  Hold hold(sizeLock_);
  NoteChangeFromLocked(offset);
}

void Inode::NoteChangeFromLocked(uint64_t offset) {
  minSeen_ = std::min(minSeen_, offset);
  ++version_;
}

void Inode::BufferBegun() {
  Hold hold(sizeLock_);
  ++unwritten_;
}

void Inode::BufferEnded() {
  Hold hold(sizeLock_);
  VORL_ASSERT(unwritten_ > 0);
  --unwritten_;
  lastWritten_ = ++iTab_->stamp_;
}

bool Inode::HasUnwrittenBuffers() const {
  Hold hold(sizeLock_);
  return unwritten_ > 0;
}

bool Inode::IsSizeUnsure() const {
  Hold hold(sizeLock_);
  return sizeIsUnsure_;
}

bool Inode::HasHadBuffersSince(WriteStamp asked) const {
  Hold hold(sizeLock_);
  return unwritten_ > 0 || asked < lastWritten_;
}

bool Inode::HasPendingBuffers() const {
  Hold hold(iTab_->itabMtx_);
  return ref_ > 0 && HasUnwrittenBuffers();
}

}  // namespace vorl::fs
