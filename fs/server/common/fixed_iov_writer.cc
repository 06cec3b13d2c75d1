/*
 * Adds chunks to the writer, spreads over them the bytes that don't fit in the last one, and gives
 * all chunks back to where they came from.
 */
#include "fs/server/common/fixed_iov_writer.h"

#include <algorithm>

#include "fs/common/assert.h"
#include "fs/server/common/chunk_pool.h"

namespace vorl::fs {

void FixedIOVWriter::Init(ChunkPool* pool) {
  allocSz_ = pool->chunkSize();
  pool_ = pool;
}

void FixedIOVWriter::CopyInSlow(const char* bytes, size_t n) {
  while (n > 0) {
    // A full chunk gets a successor only when bytes are left. With chunks of 4, 3 bytes in the
    // last and n = 6, the pieces are 1, 4 and 1.
    if (!curVec_ || curVec_->iov_len == allocSz_) NextChunk();
    const size_t piece = std::min(n, allocSz_ - curVec_->iov_len);
    Append(bytes, piece);
    bytes += piece;
    n -= piece;
  }
}

void FixedIOVWriter::NextChunk() {
  VORL_ASSERT(allocSz_ > 0);
  if (curIdx_ + 1 == maxNVecs_) {
    auto* grown = new iovec[2 * maxNVecs_];
    std::copy_n(vecs_, maxNVecs_, grown);
    if (vecs_ != inlineVecs_) delete[] vecs_;
    vecs_ = grown;
    maxNVecs_ *= 2;
    // The old array may be gone, and taking the chunk below may throw, so curVec_ must be valid by
    // then.
    curVec_ = &vecs_[curIdx_];
  }
  // The chunk counts only now, for there may have been no memory for it.
  vecs_[curIdx_ + 1] = {pool_ ? pool_->Take() : new char[allocSz_], 0};
  curVec_ = &vecs_[++curIdx_];
}

void FixedIOVWriter::ReleaseMem() {
  if (pool_) {
    pool_->GiveBack(std::span(vecs_, NVecsUsed()));
  } else {
    for (int i = 0; i <= curIdx_; ++i) delete[] static_cast<char*>(vecs_[i].iov_base);
  }
  if (vecs_ != inlineVecs_) delete[] vecs_;
  vecs_ = inlineVecs_;
  maxNVecs_ = kNumInlineVecs;
  curIdx_ = -1;
  curVec_ = nullptr;
}

}  // namespace vorl::fs
