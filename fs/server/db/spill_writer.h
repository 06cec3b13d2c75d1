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

// Lays a Spill out as its file (spill_format.h), and fills its entry. It does no I/O:
//
//   writer.Init(&spill, &times, {}, &createNewSpill);
//   if (createNewSpill) writer.UpdateSpillFid(a new file);
//   do { writer.GetNextWriteRegion(&region); ... write it ... } while (!region.writeDone);
//   writer.FreeMem();
//
// One thread at a time. Regions point into the writer and the spill, which must not
// change meanwhile. Each Init begins anew.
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

  // What it points to outlives the writing.
  struct Options {
    bool addSpillHeader = true;  // without, the entry isn't in the file either
    const FidMsg* segFid = nullptr;
    uint32_t spillId = 0;  // within that segment

    // A file of the segment that may have room, and how far its two parts are used.
    const FidMsg* oldSpillFid = nullptr;
    uint32_t oldKeyIdxEnd = 0;
    uint32_t oldCFEnd = 0;

    bool canSplitSpillMapEntry = false;        // the filter may go into an extension
    bool shouldLocalizeSpillMapEntry = false;  // LocalCid for the segment's container
    bool isSortedBucket = false;
    StringRef uuid = {};
  };

  // Builds the key index and the filter. 0, or E2BIG if offsets of 32 bits won't do.
  int Init(Spill* spill, FamilyInfoBuilder* familyInfoBuilder, const Options& options,
           bool* createNewSpill);
  void UpdateSpillFid(const FidMsg* spillFid);
  // 0, or E2BIG for an entry beyond MaxSpillMapEntrySize: then the file is of no use.
  int GetNextWriteRegion(SpillWriteRegion* r);
  // After each region with `needFlush`.
  void AddSpillUsageNumBlocks(int64_t numPhysicalBlocks, int64_t numLogicalBlocks);
  // Gives up the key index, whether or not it was written.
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

  // One for each state.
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
  iovec piece_ = {};  // of the latest region that is one of these three

  std::unique_ptr<LDBTableBuilder> ldbTable_;
  LDBTableWriter ldbTableWriter_;
  BlockHandle idxHandle_;
  bool ldbWriteDone_ = false;
  uint32_t keyIndexOffset_ = 0;
  uint32_t keyIndexSize_ = 0;

  int familyIdx_ = 0;      // the next to be told of
  uint64_t cfOffset_ = 0;  // where it may begin
};

}  // namespace vorl::fs
