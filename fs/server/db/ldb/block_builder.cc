/*
 * Appends sorted entries to the caller's buffer as blocks, cutting from each key what it shares
 * with the one before. A block goes through InitBlockBuilder, Add for its entries and Finish;
 * InitBlockBuilder may then begin the next one behind it in the same buffer. Restart offsets count
 * from curStartOff_, so a block's bytes don't depend on where it lies.
 */
#include "fs/server/db/ldb/block_builder.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "fs/server/common/coding.h"

namespace vorl::fs {
namespace {

size_t CommonPrefix(const StringRef& a, const StringRef& b) {
  const size_t limit = std::min(a.size_, b.size_);
  size_t same = 0;
  for (uint64_t x, y; same + sizeof(x) <= limit; same += sizeof(x)) {
    memcpy(&x, a.data_ + same, sizeof(x));
    memcpy(&y, b.data_ + same, sizeof(y));
    // On a little-endian machine the lowest set bit of the XOR lies in the first byte that
    // differs: bit 17 gives 17 / 8 = 2 more equal bytes.
    if (x != y) return same + std::countr_zero(x ^ y) / 8;
  }
  while (same < limit && a.data_[same] == b.data_[same]) ++same;
  return same;
}

bool Follows(const StringRef& key, const StringRef& last, size_t common) {
  // One key is a prefix of the other, so the longer one follows. Equal keys fail here.
  if (common == key.size_ || common == last.size_) return key.size_ > last.size_;
  return static_cast<uint8_t>(key.data_[common]) > static_cast<uint8_t>(last.data_[common]);
}

}  // namespace

void BlockHandle::EncodeTo(std::string* to) const {
  VORL_ASSERT(size_ > 0);
  PutFixed32(to, offset_);
  PutFixed32(to, size_);
}

int BlockHandle::DecodeFrom(const StringRef& from) {
  offset_ = DecodeFixed32(from.data_);
  size_ = DecodeFixed32(from.data_ + 4);
  return 0;
}

void LDBBlockBuilder::InitBlockBuilder(FixedIOVWriter* fiov) {
  fiov_ = fiov;
  curStartOff_ = fiov->CurrentOffset();
  counter_ = 0;
  numEntries_ = 0;
  finished_ = false;
  lastKeySize_ = 0;
  restarts_.assign(1, 0);
}

void LDBBlockBuilder::Add(const StringRef& key, const StringRef& value) {
  VORL_ASSERT(!finished_);
  const size_t common = CommonPrefix(key, LastKey());
  VORL_ASSERT(numEntries_ == 0 || Follows(key, LastKey(), common));
  // A restart writes the whole key, but the order has been checked with the true common length.
  size_t shared = common;
  if (counter_ == kRestartInterval) {
    restarts_.push_back(Written());
    counter_ = 0;
    shared = 0;
  }

  char lengths[3 * MaxVarint32];
  char* end = EncodeVarint32(lengths, shared);
  end = EncodeVarint32(end, key.size_ - shared);
  end = EncodeVarint32(end, value.size_);
  fiov_->CopyIn(lengths, end - lengths);
  fiov_->CopyIn(key.data_ + shared, key.size_ - shared);
  fiov_->CopyIn(value);

  if (last_key_.size() < key.size_) last_key_.resize(key.size_);
  std::copy(key.data_, key.data_ + key.size_, last_key_.data());
  lastKeySize_ = key.size_;
  ++numEntries_;
  ++counter_;
}

void LDBBlockBuilder::Finish(BlockHandle* handle) {
  VORL_ASSERT(!finished_);
  finished_ = true;
  fiov_->CopyIn(restarts_.data(), restarts_.size() * sizeof(restarts_[0]));
  PutFixed32(fiov_, restarts_.size());
  if (!handle) return;
  handle->offset_ = curStartOff_;
  // Written() now counts the restarts and their number too.
  handle->size_ = Written();
}

}  // namespace vorl::fs
