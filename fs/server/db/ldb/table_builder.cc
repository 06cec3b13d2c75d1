/*
 * Cuts sorted entries into data blocks and gives each block an entry in the index. MoveToNextBlock
 * ends a block but leaves its last key and handle pending, because the index key can be chosen
 * only when the next key, or the end of the table, is known. Finish settles the last pending
 * entry, then writes the trailer and ends the index.
 */
#include "fs/server/db/ldb/table_builder.h"

#include <algorithm>

#include "fs/server/db/spill_format.h"

namespace vorl::fs {

void FindShortestSeparator(std::string* start, const StringRef& limit) {
  const std::string_view bound = limit.view();
  const auto [mine, other] =
      std::mismatch(start->begin(), start->end(), bound.begin(), bound.end());
  if (mine == start->end() || other == bound.end()) return;
  const int raised = static_cast<uint8_t>(*mine) + 1;
  // The raised byte must stay below the limit's: abcx before abe becomes abd, but before abd it
  // stays as it is.
  if (raised >= static_cast<uint8_t>(*other)) return;
  *mine = static_cast<char>(raised);
  start->erase(mine + 1, start->end());
}

void FindShortSuccessor(std::string* key) {
  const size_t at = key->find_first_not_of('\xff');
  if (at == std::string::npos) return;
  (*key)[at] = static_cast<char>(static_cast<uint8_t>((*key)[at]) + 1);
  key->resize(at + 1);
}

LDBTableBuilder::LDBTableBuilder(uint32_t blockSize) : blockSize_(blockSize) {
  idxFiov_.Init(SpillBlockSize);
  dataFiov_.Init(SpillBlockSize);
  idxBlock_.InitBlockBuilder(&idxFiov_);
  dataBlock_.InitBlockBuilder(&dataFiov_);
}

void LDBTableBuilder::Add(const StringRef& key, const StringRef& value) {
  if (pending_index_entry) {
    // The new block has no last key to compare with, so the order across the border is checked
    // here.
    VORL_ASSERT(Compare(key, StringRef(lastKey_)) > 0);
    FindShortestSeparator(&lastKey_, key);
    AddIndexEntry();
  }
  ++numEntries_;
  dataBlock_.Add(key, value);
  if (dataBlock_.CurrentSizeEstimate() >= blockSize_ &&
      dataBlock_.NumEntries() >= kMinBlockKeyEntries) {
    MoveToNextBlock();
  }
}

void LDBTableBuilder::MoveToNextBlock() {
  if (dataBlock_.IsEmpty()) return;
  // InitBlockBuilder makes LastKey() empty, so the key is copied first.
  lastKey_ = dataBlock_.LastKey().view();
  dataBlock_.Finish(&pendingHandle_);
  dataBlock_.InitBlockBuilder(&dataFiov_);
  pending_index_entry = true;
}

void LDBTableBuilder::AddIndexEntry() {
  std::string handle;
  pendingHandle_.EncodeTo(&handle);
  idxBlock_.Add(StringRef(lastKey_), StringRef(handle));
  pending_index_entry = false;
}

uint64_t LDBTableBuilder::Finish() {
  VORL_ASSERT(!finished_);
  finished_ = true;
  MoveToNextBlock();
  if (pending_index_entry) {
    FindShortSuccessor(&lastKey_);
    AddIndexEntry();
  }
  // dataBlock_ has no entries here: MoveToNextBlock has either begun a new block or found this one
  // empty.
  dataBlock_.Finish(nullptr);  // the trailer
  idxBlock_.Finish(nullptr);
  return idxFiov_.CurrentOffset() + dataFiov_.CurrentOffset();
}

}  // namespace vorl::fs
