/*
 * Walks a list of buffers with one cursor. Copies and maps go through VisitRange, which seeks if
 * the offset isn't where the cursor stands, and then through Advance, which hands each piece that
 * lies in one buffer to the caller's lambda. The three cursor fields must agree, so only Rewind
 * and Advance change them.
 */
#include "fs/server/common/iov_handler.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/assert.h"

namespace vorl::fs {

void IOVHandler::AllocInit(size_t byteCount) {
  constexpr size_t BufferSize = 8192;
  ReleaseMem();
  // Rounds up: 20000 bytes take 3 buffers, with lengths of 8192, 8192 and 3616.
  niov_ = (byteCount + BufferSize - 1) / BufferSize;
  totalLen_ = byteCount;
  auto* list = new iovec[niov_];
  for (int i = 0; i < niov_; ++i) {
    list[i] = {new char[BufferSize], std::min(byteCount, BufferSize)};
    byteCount -= list[i].iov_len;
  }
  iov_ = list;
  allocVec_ = true;
  Rewind();
}

void IOVHandler::ReleaseMem() {
  if (!allocVec_) return;
  for (int i = 0; i < niov_; ++i) delete[] static_cast<char*>(iov_[i].iov_base);
  delete[] iov_;
  niov_ = 0;
  totalLen_ = 0;
  allocVec_ = false;
}

void IOVHandler::Rewind() {
  curOff_ = 0;
  curIdx_ = 0;
  curoffInIov_ = 0;
}

void IOVHandler::SeekToOffset(size_t offset) {
  VORL_ASSERT(offset < totalLen_);
  Rewind();
  Advance(offset, [](char*, size_t) { return true; });
}

// Calls `visit` with the next `byteCount` bytes, piece by piece, until it
// answers false. Moves the cursor behind the pieces for which `visit` has
// answered true.
template <class Visit>
bool IOVHandler::Advance(size_t byteCount, Visit visit) {
  while (byteCount > 0) {
    VORL_ASSERT(curIdx_ < niov_);
    const iovec& entry = iov_[curIdx_];
    const size_t piece = std::min(byteCount, entry.iov_len - curoffInIov_);
    // An empty entry gives a piece of 0 bytes: the visitor doesn't see it, but the cursor still
    // passes it. If the visitor answers false, the cursor stays before that piece.
    if (piece > 0 && !visit(static_cast<char*>(entry.iov_base) + curoffInIov_, piece)) return false;
    byteCount -= piece;
    curOff_ += piece;
    curoffInIov_ += piece;
    if (curoffInIov_ == entry.iov_len) {
      ++curIdx_;
      curoffInIov_ = 0;
    }
  }
  return true;
}

template <class Visit>
bool IOVHandler::VisitRange(size_t offset, size_t byteCount, Visit visit) {
  // Written as a difference, since offset + byteCount could wrap around.
  VORL_ASSERT(byteCount <= totalLen_ && offset <= totalLen_ - byteCount);
  // SeekToOffset refuses the end of the list, where an empty range may lie, so empty ranges don't
  // seek.
  if (byteCount > 0 && offset != curOff_) SeekToOffset(offset);
  return Advance(byteCount, visit);
}

void IOVHandler::CopyIn(const void* source, size_t byteCount, size_t offset) {
  auto* from = static_cast<const char*>(source);
  VisitRange(offset, byteCount, [&from](char* piece, size_t n) {
    memcpy(piece, from, n);
    from += n;
    return true;
  });
}

void IOVHandler::CopyOut(void* destination, size_t byteCount, size_t offset) {
  auto* to = static_cast<char*>(destination);
  VisitRange(offset, byteCount, [&to](const char* piece, size_t n) {
    memcpy(to, piece, n);
    to += n;
    return true;
  });
}

size_t IOVHandler::CopyOutIovec(const iovec* list, int count, size_t offset, size_t byteCount) {
  size_t copied = 0;
  for (int i = 0; i < count && copied < byteCount; ++i) {
    const size_t piece = std::min(list[i].iov_len, byteCount - copied);
    // After a piece the cursor stands at offset + copied, so at most one of these copies has to
    // seek.
    CopyOut(list[i].iov_base, piece, offset + copied);
    copied += piece;
  }
  return copied;
}

int IOVHandler::Map(size_t offset, size_t byteCount, iovec* list, int capacity, int* count) {
  *count = 0;
  const bool mapped = VisitRange(offset, byteCount, [=](char* piece, size_t n) {
    // Refuses only a piece that finds no room, so a part that takes exactly `capacity` entries
    // still succeeds.
    if (*count == capacity) return false;
    list[(*count)++] = {piece, n};
    return true;
  });
  return mapped ? 0 : E2BIG;
}

}  // namespace vorl::fs
