#pragma once

#include <cstdint>
#include <string>

#include "fs/server/db/ldb/block_builder.h"

// A sorted table that never changes: the key index of a spill.
//
//   index block    for each data block a key and its BlockHandle. The key is at least
//                  the block's last and below the next block's first. The offset
//                  counts from the first data block.
//   data blocks    back to back
//   trailer        an empty block
namespace vorl::fs {

// Compares the bytes as unsigned numbers; a prefix comes before the longer key. Answers a negative
// number, 0 or a positive one.
inline int Compare(const StringRef& a, const StringRef& b) {
  return a.view().compare(b.view());
}

// These make a key shorter, if they can, but never smaller in the order of Compare.
// FindShortestSeparator also keeps it below `limit`.
void FindShortestSeparator(std::string* start, const StringRef& limit);
void FindShortSuccessor(std::string* key);

// Builds such a table in memory, for an LDBTableWriter.
class LDBTableBuilder {
 public:
  static constexpr int kMinBlockKeyEntries = 10;

  // A data block ends once it has `blockSize` bytes and kMinBlockKeyEntries entries.
  explicit LDBTableBuilder(uint32_t blockSize);

  // Each key must be greater than the one before.
  void Add(const StringRef& key, const StringRef& value);
  // Ends the table and answers its length. If that needs more than 32 bits, the table is of no use.
  uint64_t Finish();

  uint32_t NumEntries() const { return numEntries_; }
  uint32_t GetLDBIndexLength() const { return idxFiov_.CurrentOffset(); }

 private:
  friend class LDBTableWriter;

  void MoveToNextBlock();
  void AddIndexEntry();

  const uint32_t blockSize_;
  uint32_t numEntries_ = 0;
  FixedIOVWriter idxFiov_;
  FixedIOVWriter dataFiov_;
  LDBBlockBuilder idxBlock_;
  LDBBlockBuilder dataBlock_;
  bool finished_ = false;

  // The index entry of a block waits for the first key of the next.
  bool pending_index_entry = false;
  std::string lastKey_;
  BlockHandle pendingHandle_;
};

}  // namespace vorl::fs
