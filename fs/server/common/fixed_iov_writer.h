#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <cstring>

#include "fs/common/string_ref.h"

namespace vorl::fs {

class ChunkPool;

// A buffer that grows at its end by chunks of one size, so that bytes once
// written never move and the chunks can be handed to a write as they are.
//
// Owns its chunks. All but the last are full.
class FixedIOVWriter {
 public:
  static constexpr int kNumInlineVecs = 32;

  FixedIOVWriter() = default;
  ~FixedIOVWriter() { ReleaseMem(); }

  FixedIOVWriter(const FixedIOVWriter&) = delete;
  FixedIOVWriter& operator=(const FixedIOVWriter&) = delete;

  // Sets the size of each chunk. Call this before anything is written.
  void Init(size_t allocSz) { allocSz_ = allocSz; }
  // Call this instead to take the chunks from a pool.
  void Init(ChunkPool* pool);

  void CopyIn(const void* bytes, size_t n) {
    if (n == 0) return;
    if (curVec_ && n <= allocSz_ - curVec_->iov_len) {
      Append(bytes, n);
    } else {
      CopyInSlow(static_cast<const char*>(bytes), n);
    }
  }
  void CopyIn(const StringRef& bytes) { CopyIn(bytes.data_, bytes.size_); }

  uint64_t CurrentOffset() const { return curVec_ ? curIdx_ * allocSz_ + curVec_->iov_len : 0; }

  iovec* vecs() { return vecs_; }
  int NVecsUsed() const { return curIdx_ + 1; }

  // Frees all chunks. The writer may then be used again, with the same chunk
  // size.
  void ReleaseMem();

 private:
  void Append(const void* bytes, size_t n) {
    memcpy(static_cast<char*>(curVec_->iov_base) + curVec_->iov_len, bytes, n);
    curVec_->iov_len += n;
  }
  void CopyInSlow(const char* bytes, size_t n);
  void NextChunk();

  size_t allocSz_ = 0;
  ChunkPool* pool_ = nullptr;
  iovec inlineVecs_[kNumInlineVecs];
  iovec* vecs_ = inlineVecs_;
  int maxNVecs_ = kNumInlineVecs;
  int curIdx_ = -1;
  iovec* curVec_ = nullptr;  // the last chunk
};

}  // namespace vorl::fs
