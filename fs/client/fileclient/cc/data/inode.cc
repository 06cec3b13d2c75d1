#include "fs/client/fileclient/cc/data/inode.h"

#include <algorithm>

#include "fs/client/fileclient/cc/core/client.h"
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

// Call this when a server has told the file's modification time. If the time is new, another client
// may have changed any part of the file. The replies to this client's own writes tell their times,
// so these are seldom new.
//
// Only a mount needs this. Its kernel reads anew once it hears a new time, and keeps what it gets.
// Other programs get new bytes once a page is some seconds old.
void Inode::NoteTimeLocked(const AttrMsg& told, WriteStamp asked) {
  const uint64_t mtime = MillisOf(told.mtime());
  if (!iTab_->client()->isFuseClient_ || !fattr_.valid) return;
  if (!told.has_mtime() || mtime == fattr_.mtime) return;
  if (asked < std::max(lastWritten_, lastTruncated_)) return;  // the time may be an own change's
  fattr_.mtime = mtime;
  NoteChangeFromLocked(0);
}

void Inode::SetAttrs(const ClientFileAttr& fattr, bool touch, WriteStamp asked) {
  const uint32_t now = touch ? Clock::Get().WallSeconds() : 0;
  Hold hold(sizeLock_);
  const uint64_t size = SizeAfterReplyLocked(fattr.fileSize, asked);
  lastAsked_ = std::max(lastAsked_, asked);
  // InodeTab::NoteAttrs has noted the time, unless a later request was answered first.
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
  NoteTimeLocked(attr, asked);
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
  const uint64_t mtime = MillisOf(attr.mtime());
  if (mtime <= fattr_.mtime) return;
  // This time hides a change that another client has made since the known one (NoteTimeLocked). But
  // if own writes follow each other within a second, that is rare, and readers need their pages.
  if (iTab_->client()->isFuseClient_ && mtime > fattr_.mtime + 1000) NoteChangeFromLocked(0);
  fattr_.mtime = mtime;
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
  return {version_, since_, minSeen_};
}

void Inode::NoteChangeFrom(uint64_t offset) {
  Hold hold(sizeLock_);
  NoteChangeFromLocked(offset);
}

void Inode::NoteChangeFromLocked(uint64_t offset) {
  ++version_;
  if (offset == 0) since_ = version_;
  minSeen_ = offset == 0 ? UINT64_MAX : std::min(minSeen_, offset);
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

uint64_t Inode::OpenToAppend() {
  Hold hold(sizeLock_);
  // After a truncation the size is lower. But it doesn't count the appends that are under way.
  if (appending_ == 0) appendedTo_ = std::min(appendedTo_, fattr_.fileSize);
  return fattr_.fileSize;
}

uint64_t Inode::BeginAppend(uint64_t from, uint64_t length) {
  Hold hold(sizeLock_);
  ++appending_;
  from = std::max(from, appendedTo_);
  appendedTo_ = from + length;
  return from;
}

void Inode::EndAppend(uint64_t from, uint64_t length, bool failed) {
  Hold hold(sizeLock_);
  --appending_;
  if (failed && appendedTo_ == from + length) appendedTo_ = from;
}

bool Inode::HasPendingBuffers() const {
  Hold hold(iTab_->itabMtx_);
  return ref_ > 0 && HasUnwrittenBuffers();
}

}  // namespace vorl::fs
