#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/string_ref.h"
#include "fs/server/common/fixed_iov_writer.h"

// A block of sorted entries, with the numbers of coding.h.
//
//   entries          each:
//     shared         Varint32   bytes that its key has in common with the one before
//     nonShared      Varint32
//     valueLength    Varint32
//     the rest of the key, the value
//   restarts         Fixed32 each: where in the block entries 0, 5, 10... begin, which
//                    share nothing. An empty block has one too.
//   their number     Fixed32
namespace vorl::fs {

// Where a block lies: two Fixed32.
struct BlockHandle {
  static constexpr size_t EncodedSize = 8;

  void EncodeTo(std::string* to) const;
  // `from` has EncodedSize bytes. Answers 0.
  int DecodeFrom(const StringRef& from);

  uint32_t offset_ = 0;
  uint32_t size_ = 0;
};

// Writes blocks, one after the other, at the end of a buffer that the caller owns.
class LDBBlockBuilder {
 public:
  static constexpr int kRestartInterval = 5;

  // Begins a block.
  void InitBlockBuilder(FixedIOVWriter* fiov);
  // Each key must be greater than the one before.
  void Add(const StringRef& key, const StringRef& value);
  // Ends the block, and sets `handle` to its place. `handle` may be null.
  void Finish(BlockHandle* handle);

  // The size that the block would have if it were finished now.
  uint64_t CurrentSizeEstimate() const { return Written() + 4 * restarts_.size() + 4; }
  bool IsEmpty() const { return numEntries_ == 0; }
  int NumEntries() const { return numEntries_; }
  StringRef LastKey() const { return {last_key_.data(), lastKeySize_}; }

 private:
  uint64_t Written() const { return fiov_->CurrentOffset() - curStartOff_; }

  FixedIOVWriter* fiov_ = nullptr;
  uint64_t curStartOff_ = 0;
  int counter_ = 0;  // entries since the last restart
  int numEntries_ = 0;
  bool finished_ = true;
  std::string last_key_;  // its first lastKeySize_ bytes are the last key
  size_t lastKeySize_ = 0;
  std::vector<uint32_t> restarts_;
};

}  // namespace vorl::fs
