#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>
#include <string>

#include "fs/proto/dbserver.pb.h"
#include "fs/server/db/family_info.h"
#include "fs/server/db/ldb/table_writer.h"
#include "fs/server/db/spill.h"

namespace vorl::fs {

// Makes the file of a Spill (spill_format.h), and the SpillMapEntry that describes it. It does no
// I/O:
//
//   writer.Init(&spill, &times, {}, &createNewSpill);
//   if (createNewSpill) writer.UpdateSpillFid(a new file);
//   do { writer.GetNextWriteRegion(&region); ... write it ... } while (!region.writeDone);
//   writer.FreeMem();
//
// Only one thread may use a writer at a time. Regions point into the writer and the spill, which
// must not change until the region is written. Init makes the writer ready for another spill.
class SpillWriter {
 public:
  enum SpillWriterState {
    StateUpdateSpillFid,
    StateGetFamily,
    StateGetSpillHeader,
    StateGetKeyIndex,
    StateGetSpillMapEntry,
    StateCreateBloomFilterInSortedBucket,
    StateUpdateSpillMapEntry,
  };

  // All that the options point to has to exist until the last region is written.
  struct Options {
    bool addSpillHeader = true;  // if false, the file has no entry either
    const FidMsg* segFid = nullptr;
    uint32_t spillId = 0;  // within that segment

    // A file of the segment that may have room for this spill, and where the used space of its two
    // parts ends.
    const FidMsg* oldSpillFid = nullptr;
    uint32_t oldKeyIdxEnd = 0;
    uint32_t oldCFEnd = 0;

    bool canSplitSpillMapEntry = false;        // the bloom filter may go into an extension
    bool shouldLocalizeSpillMapEntry = false;  // write LocalCid for the segment's container
    bool isSortedBucket = false;
    StringRef uuid = {};
  };

  // Builds the key index and the bloom filter. `createNewSpill` then tells whether the spill needs
  // a new file. Answers 0, or E2BIG if an offset wouldn't fit into 32 bits.
  int Init(Spill* spill, FamilyInfoBuilder* familyInfoBuilder, const Options& options,
           bool* createNewSpill);
  void UpdateSpillFid(const FidMsg* spillFid);
  // Sets `r` to the next region. Answers 0, or E2BIG if the entry is larger than
  // MaxSpillMapEntrySize: then the file is of no use.
  int GetNextWriteRegion(SpillWriteRegion* r);
  // Call this after each region with `needFlush`, with the numbers of blocks that the file has got
  // since the last call.
  void AddSpillUsageNumBlocks(int64_t numPhysicalBlocks, int64_t numLogicalBlocks);
  // Frees the key index, even if it hasn't been written.
  void FreeMem();

  // These are complete after the last region.
  const SpillMapEntry& GetSpillMapEntry() const { return spillEntry_; }
  const SpillMapEntry* GetSpillMapEntryExtn() const {
    return spillEntryExtnValid_ ? &spillEntryExtn_ : nullptr;
  }
  uint32_t GetSpillHeaderSmeSize() const { return spillHdr_.smeSize; }
  const SpaceUsage& GetSpillUsage() const { return spillEntry_.usage(); }

  bool GetAddSpillHeader() const { return options_.addSpillHeader; }
  const char* GetState() const;

 private:
  uint64_t BuildKeyIndexAndFilter();
  bool FitsOldFile(uint64_t reserved) const;
  void Localize(uint32_t cid);

  // Each of these makes the region for one state.
  void GetFamilyData(SpillWriteRegion* r);
  int GetSpillHeader(SpillWriteRegion* r);
  void GetKeyIndex(SpillWriteRegion* r);
  void GetSpillMapEntry(SpillWriteRegion* r);
  void CreateBloomFilter(SpillWriteRegion* r);
  void UpdateSpillMapEntry(SpillWriteRegion* r);

  void SetTimeRange(SpillMapEntry::FamilyEntry* entry);
  void PlaceFamily(Spill::FamilyWriter* fw, SpillWriteRegion* r);
  void OnePiece(uint64_t offset, void* bytes, size_t length, SpillWriteRegion* r);

  Spill* spill_ = nullptr;
  FamilyInfoBuilder* familyInfoBuilder_ = nullptr;
  Options options_;
  SpillWriterState state_ = StateUpdateSpillFid;
  SpillWriterState nextState_ = StateUpdateSpillFid;
  FidMsg spillFid_;

  SpillMapEntry spillEntry_;
  SpillMapEntry spillEntryExtn_;
  bool spillEntryExtnValid_ = false;
  int64_t numPhysicalBlocks_ = 0;
  int64_t numLogicalBlocks_ = 0;

  SpillHeader spillHdr_;
  std::string smeBuf_;
  std::string bloomBuf_;
  int bloomBitsPerKey_ = 0;
  iovec piece_ = {};  // the latest region, if it is one of the three above

  std::unique_ptr<LDBTableBuilder> ldbTable_;
  LDBTableWriter ldbTableWriter_;
  BlockHandle idxHandle_;
  bool ldbWriteDone_ = false;
  uint32_t keyIndexOffset_ = 0;
  uint32_t keyIndexSize_ = 0;

  int familyIdx_ = 0;      // the next family to write
  uint64_t cfOffset_ = 0;  // where that family may begin
};

}  // namespace vorl::fs
