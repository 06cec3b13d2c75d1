#pragma once

#include <cstdint>
#include <string>

#include "fs/server/db/ldb/block_builder.h"

// A sorted table that is only ever read: the key index of a spill.
//
//   index block    for each data block a key that is at least its last and below the
//                  next one's first, and its BlockHandle, counted from the first
//   data blocks    back to back
//   trailer        an empty block
namespace vorl::fs {

// By unsigned bytes; a prefix comes first. Negative, 0 or positive.
inline int Compare(const StringRef& a, const StringRef& b) {
  return a.view().compare(b.view());
}

// These two make a key short without lowering it. The first keeps it below `limit`.
void FindShortestSeparator(std::string* start, const StringRef& limit);
void FindShortSuccessor(std::string* key);

// Builds one in memory, for LDBTableWriter.
class LDBTableBuilder {
 public:
  static constexpr int kMinBlockKeyEntries = 10;

  // A block ends once it has this size, and kMinBlockKeyEntries.
  explicit LDBTableBuilder(uint32_t blockSize);

  // Keys rise strictly.
  void Add(const StringRef& key, const StringRef& value);
  // Answers the table's length. One beyond 32 bits is of no use.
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
