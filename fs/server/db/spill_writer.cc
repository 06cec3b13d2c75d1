/*
 * Lays out a spill's file and hands it out one region per call, as a state machine. Init builds
 * the key index and the filter first, because their sizes decide whether an existing file has room
 * and where each half begins. The values of the families are handed out before the header, key
 * index and entry, although they lie behind them in the file, because the entry has to record
 * where they went. spillEntry_ is filled in along the way, and the usage is added last, from the
 * block counts that the caller reports after flushes.
 */
#include "fs/server/db/spill_writer.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/trace/trace.h"
#include "fs/server/db/bloom_filter.h"

// Expands to three arguments, for a format of %u.%u.%u, and evaluates `fid` three times.
#define FID_PARTS(fid) (fid).cid(), (fid).cinum(), (fid).uniq()

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DbSpillWriter;
constexpr int SortedBucketBitsPerKey = 7;

// Leaves a multiple of `unit` as it is, and 0 at 0: RoundUp(8, 4) is 11 / 4 * 4 = 8, and
// RoundUp(9, 4) is 12 / 4 * 4 = 12. `unit` must not be 0.
constexpr uint64_t RoundUp(uint64_t offset, uint64_t unit) {
  return (offset + unit - 1) / unit * unit;
}

}  // namespace

int SpillWriter::Init(Spill* spill, FamilyInfoBuilder* familyInfoBuilder, const Options& options,
                      bool* createNewSpill) {
  if (options.segFid) {
    GTRACE(DB, DEBUG, "Init writing the spill for segfid %u.%u.%u, spillId %u",
           FID_PARTS(*options.segFid), options.spillId);
  }
  *this = {};
  spill_ = spill;
  familyInfoBuilder_ = familyInfoBuilder;
  options_ = options;

  const uint64_t keyIndexSize = BuildKeyIndexAndFilter();
  uint64_t reserved = keyIndexSize;
  if (options.addSpillHeader) {
    keyIndexOffset_ = sizeof(SpillHeader);
    // The entry's size is known only once the families are placed, so this keeps room for the
    // largest that GetSpillHeader lets through.
    reserved += sizeof(SpillHeader) + MaxSpillMapEntrySize;
  }
  if (options.isSortedBucket) reserved += bloomBuf_.size();
  keyIndexSize_ = keyIndexSize;

  *createNewSpill = !FitsOldFile(reserved);
  if (!*createNewSpill) {
    // keyIndexOffset_ already holds the length of the header, if there is one, so the header
    // begins on the block boundary and the index right behind it.
    keyIndexOffset_ += RoundUp(options.oldKeyIdxEnd, SpillBlockSize);
    cfOffset_ =
        options.oldCFEnd ? RoundUp(options.oldCFEnd, SpillClusterSize) : SpillFamilyDataOffset;
    // An old file's fid is known now, so Init takes this step itself and the caller must not
    // repeat it.
    UpdateSpillFid(options.oldSpillFid);
    return 0;
  }
  cfOffset_ = std::max<uint64_t>(SpillFamilyDataOffset, RoundUp(reserved, SpillClusterSize));
  // A compressed family adds less than a cluster at its end. It can add another at its start only
  // after an uncompressed one, which added none, so from an aligned start one cluster per family
  // is enough. The sum is done in 64 bits and includes `reserved`, so it also catches an index too
  // long for the 32-bit keyIndexSize_.
  const uint64_t mostPadding = uint64_t{SpillClusterSize} * spill->GetNumFamilies();
  if (cfOffset_ + spill->CFSize() + mostPadding <= UINT32_MAX) return 0;
  GTRACE(DB, ERROR, "SpillWrite: %llu bytes of index and %llu of values are too many for a file",
         keyIndexSize, spill->CFSize());
  return E2BIG;
}

// Answers the length of the index.
uint64_t SpillWriter::BuildKeyIndexAndFilter() {
  const uint64_t rows = spill_->NumKeys();
  if (options_.isSortedBucket) {
    bloomBitsPerKey_ = SortedBucketBitsPerKey;
    bloomBuf_.resize(
        std::clamp<uint64_t>(rows * bloomBitsPerKey_ / 8, SpillBloomSize, MaxSpillBloomSize));
  } else {
    // Here the size is fixed and the bits per key follow from it, the reverse of a sorted bucket.
    // The maximum avoids a division by zero for a spill without rows.
    bloomBitsPerKey_ = 8 * SpillBloomSize / std::max<uint64_t>(rows, 1);
    bloomBuf_.resize(SpillBloomSize);
  }
  BloomFilter bloom;
  bloom.Init(bloomBuf_.data(), bloomBuf_.size(), bloomBitsPerKey_);

  ldbTable_ = std::make_unique<LDBTableBuilder>(SpillBlockSize);
  for (const Spill::IdxEntry* row = spill_->GetFirstEntry(); row; row = row->next) {
    bloom.Add(row->key);
    ldbTable_->Add(row->key, row->data);
  }
  return ldbTable_->Finish();
}

// Each half has its own limit. The new index part, with all its reserved room, must end before
// SpillFamilyDataOffset, where the values begin, and the new values must keep the file within
// MaxSharedSpillFileSize. Spill 1 of a segment gets a new file in any case.
bool SpillWriter::FitsOldFile(uint64_t reserved) const {
  const Options& o = options_;
  return o.oldSpillFid && o.spillId != 1 && o.segFid && o.segFid->cid() == o.oldSpillFid->cid() &&
         RoundUp(o.oldCFEnd, SpillClusterSize) + spill_->CFSize() <= MaxSharedSpillFileSize &&
         RoundUp(o.oldKeyIdxEnd, SpillBlockSize) + reserved <= SpillFamilyDataOffset;
}

// Needs the results of BuildKeyIndexAndFilter, and must come before the first region: state_ moves
// on in GetNextWriteRegion, and the assertion then fails.
void SpillWriter::UpdateSpillFid(const FidMsg* spillFid) {
  VORL_ASSERT(state_ == StateUpdateSpillFid);
  spillFid_ = *spillFid;
  spillEntry_.Clear();
  *spillEntry_.mutable_fid() = *spillFid;
  spillEntry_.set_bloombitsperkey(bloomBitsPerKey_);
  spillEntry_.set_keyidxlength(keyIndexSize_);
  spillEntry_.set_keyidxoffset(keyIndexOffset_);
  spillEntry_.set_ldbidxlength(ldbTable_->GetLDBIndexLength());
  spillEntry_.set_keyidxfmtversion(spill_->GetFmtVersion());
  if (options_.isSortedBucket) {
    spillEntry_.set_bloomlength(bloomBuf_.size());
    spillEntry_.set_bloomoffset(0);  // reserves its room; GetSpillHeader sets it
  }
  if (spill_->isBucketBackedSpill()) {
    *spillEntry_.mutable_backingbucketfid() = spill_->backingBucketFid();
  }
  if (spill_->maxQuibraSeq() >= 0) spillEntry_.set_maxquibraseq(spill_->maxQuibraSeq());
  if (spill_->hasRowMetaInfo()) {
    spillEntry_.set_hasrowmetainfo(true);
    spillEntry_.set_basetime(spill_->baseTime());
  }
  nextState_ = StateGetFamily;
  if (options_.segFid) {
    GTRACE(DB, DEBUG, "Updating the spillfid %u.%u.%u for segfid %u.%u.%u", FID_PARTS(spillFid_),
           FID_PARTS(*options_.segFid));
  }
}

// A state that has nothing to write leaves the region at zero length, so callers must accept empty
// regions and still look at needFlush and writeDone.
int SpillWriter::GetNextWriteRegion(SpillWriteRegion* r) {
  state_ = nextState_;
  r->InitZeroLen(false, false);
  switch (state_) {
    case StateUpdateSpillFid:
    case StateGetFamily:
      GetFamilyData(r);
      break;
    case StateGetSpillHeader:
      return GetSpillHeader(r);
    case StateGetKeyIndex:
      GetKeyIndex(r);
      break;
    case StateGetSpillMapEntry:
      GetSpillMapEntry(r);
      break;
    case StateCreateBloomFilterInSortedBucket:
      CreateBloomFilter(r);
      break;
    case StateUpdateSpillMapEntry:
      UpdateSpillMapEntry(r);
      break;
  }
  return 0;
}

// familyIdx_ survives between calls, so each call goes on behind the last family and returns at
// the next one with bytes to write. Empty families get no entry. Those of a bucket-backed spill
// get one that points at their place in the bucket, and the loop goes on without a region.
void SpillWriter::GetFamilyData(SpillWriteRegion* r) {
  while (familyIdx_ < spill_->GetNumFamilies()) {
    Spill::FamilyWriter* const fw = spill_->GetFamilyWriter(familyIdx_++);
    if (fw->sz == 0) continue;
    SpillMapEntry::FamilyEntry* const entry = spillEntry_.add_families();
    entry->set_id(fw->id);
    if (spill_->GetFmtVersion() > 0) SetTimeRange(entry);
    if (spill_->isBucketBackedSpill()) {
      entry->set_offset(fw->bstartOffset);
      entry->set_length(fw->sz);
    } else if (fw->fiov.CurrentOffset() > 0) {
      // PlaceFamily may move the region up to a cluster boundary, so the offset has to be read
      // after it. The length leaves out the padding.
      PlaceFamily(fw, r);
      entry->set_offset(r->offset);
      entry->set_length(r->len);
      return;
    }
  }
  GTRACE(DB, DEBUG, "SpillWrite: fid %u.%u.%u family write done", FID_PARTS(spillFid_));
  r->needFlush = true;
  nextState_ = StateGetSpillHeader;
}

void SpillWriter::SetTimeRange(SpillMapEntry::FamilyEntry* entry) {
  const FamilyInfoBuilder::Info* const info = familyInfoBuilder_->Get(entry->id());
  // A range such as 20 to 10 holds no time at all and counts as unknown, like a missing one.
  const bool known = info && info->timeRange.mints_ <= info->timeRange.maxts_;
  const DBTimeRange range = known ? info->timeRange : AnyServerTime;
  entry->mutable_timerange()->set_mints(range.mints_);
  entry->mutable_timerange()->set_maxts(range.maxts_);
  GTRACE(DB, DEBUG, "Set time range %lld %lld for famId %d %u.%u.%u", range.mints_, range.maxts_,
         entry->id(), FID_PARTS(spillFid_));
}

void SpillWriter::PlaceFamily(Spill::FamilyWriter* fw, SpillWriteRegion* r) {
  const TableSchemaBase* const schema = spill_->GetSchema();
  const SchemaFamily* const family =
      schema->ClientCompression() ? nullptr : schema->FindFamily(fw->id);
  r->Init(cfOffset_, fw->fiov.CurrentOffset(), fw->fiov.vecs(), fw->fiov.NVecsUsed());
  // With clusters of 100 bytes, say, a cfOffset_ of 250 and 130 bytes of values give offset 300,
  // padLen 70 and a next cfOffset_ of 500. Other families begin right at cfOffset_.
  if (family && family->has_compression() && family->compression() != FCT_OFF) {
    r->canCompress = true;
    r->markCompressFailed = false;
    r->compressorType = family->compression();
    r->offset = RoundUp(cfOffset_, SpillClusterSize);
    r->padLen = RoundUp(r->len, SpillClusterSize) - r->len;
  }
  cfOffset_ = r->offset + r->len + r->padLen;
  GTRACE(DB, DEBUG, "SpillWrite: fid %u.%u.%u off 0x%llx, len %u, padLen %u", FID_PARTS(spillFid_),
         r->offset, r->len, r->padLen);
}

// Changes only the entry. spillFid_ keeps the real container, which the second call in
// GetSpillHeader and the index writer use.
void SpillWriter::Localize(uint32_t cid) {
  if (spillEntry_.fid().cid() == cid) spillEntry_.mutable_fid()->set_cid(LocalCid);
  if (spillEntry_.has_backingbucketfid() && spillEntry_.backingbucketfid().cid() == cid) {
    spillEntry_.mutable_backingbucketfid()->set_cid(LocalCid);
  }
}

// The region keeps the address of the iovec, so that has to be a member. The next call overwrites
// it.
void SpillWriter::OnePiece(uint64_t offset, void* bytes, size_t length, SpillWriteRegion* r) {
  piece_ = {bytes, length};
  r->Init(offset, length, &piece_, 1);
}

int SpillWriter::GetSpillHeader(SpillWriteRegion* r) {
  // All changes to the entry's contents come before its size is taken, as the filter's offset and
  // the header depend on that size.
  if (options_.shouldLocalizeSpillMapEntry && options_.segFid) Localize(options_.segFid->cid());
  if (options_.isSortedBucket) Localize(spillFid_.cid());
  if (!options_.uuid.empty()) spillEntry_.set_uuid(options_.uuid.data_, options_.uuid.size_);

  // Without a header the file has no entry either, and the filter follows the key index at once.
  const size_t smeSize = options_.addSpillHeader ? spillEntry_.ByteSizeLong() : 0;
  if (smeSize > MaxSpillMapEntrySize) {
    GTRACE(DB, ERROR, "SpillWrite: fid %u.%u.%u has a SpillMapEntry of %llu bytes, above %u",
           FID_PARTS(spillFid_), smeSize, MaxSpillMapEntrySize);
    return E2BIG;
  }
  // If the index begins at 100 and has 50 bytes, and the entry has 20, the filter goes to 170.
  // This relies on the offset taking the same room in the entry as the 0 that was there when the
  // size was taken.
  if (options_.isSortedBucket)
    spillEntry_.set_bloomoffset(keyIndexOffset_ + keyIndexSize_ + smeSize);
  if (options_.addSpillHeader) {
    // This copy goes into the file. It has neither the usage nor the inline filter, which
    // UpdateSpillMapEntry adds to the entry in memory later.
    spillEntry_.SerializeToString(&smeBuf_);
    spillHdr_.keyIndexLength = keyIndexSize_;
    spillHdr_.spillIndex = options_.spillId;
    spillHdr_.smeSize = smeSize;
    OnePiece(keyIndexOffset_ - sizeof(spillHdr_), &spillHdr_, sizeof(spillHdr_), r);
    GTRACE(DB, DEBUG, "SpillWrite Spill header fid %u.%u.%u off 0x%x, len %u", FID_PARTS(spillFid_),
           r->offset, r->len);
  }
  ldbTableWriter_.Init(ldbTable_.get(), &spillFid_, keyIndexOffset_, &idxHandle_);
  nextState_ = StateGetKeyIndex;
  return 0;
}

void SpillWriter::GetKeyIndex(SpillWriteRegion* r) {
  if (ldbWriteDone_) {
    GTRACE(DB, DEBUG, "SpillWrite done writing keyindex fid %u.%u.%u", FID_PARTS(spillFid_));
    nextState_ = StateGetSpillMapEntry;
    return;
  }
  ldbTableWriter_.GetNextWriteRegion(r);
  // The index writer's end mark is kept here and taken off the region, or the caller would stop
  // before the entry and the filter. The next call then gives an empty region and moves on.
  ldbWriteDone_ = r->writeDone;
  r->writeDone = false;
  GTRACE(DB, DEBUG, "SpillWrite key index fid %u.%u.%u off 0x%x, len %u, padLen %u",
         FID_PARTS(spillFid_), r->offset, r->len, r->padLen);
}

void SpillWriter::GetSpillMapEntry(SpillWriteRegion* r) {
  nextState_ = StateCreateBloomFilterInSortedBucket;
  if (!options_.addSpillHeader) return;
  OnePiece(keyIndexOffset_ + keyIndexSize_, smeBuf_.data(), smeBuf_.size(), r);
  GTRACE(DB, DEBUG, "SpillWrite SpillMapEntry fid %u.%u.%u off 0x%x, len %u, padLen %u",
         FID_PARTS(spillFid_), r->offset, r->len, r->padLen);
}

void SpillWriter::CreateBloomFilter(SpillWriteRegion* r) {
  nextState_ = StateUpdateSpillMapEntry;
  if (options_.isSortedBucket) {
    OnePiece(static_cast<uint32_t>(spillEntry_.bloomoffset()), bloomBuf_.data(), bloomBuf_.size(),
             r);
    GTRACE(DB, DEBUG, "BloomWrite: %u.%u.%u off 0x%x len %lu", FID_PARTS(spillFid_), r->offset,
           r->len);
  }
  // Set even if there is no filter to write, because the next call reads the block counts that the
  // caller adds after this flush.
  r->needFlush = true;
}

void SpillWriter::UpdateSpillMapEntry(SpillWriteRegion* r) {
  const bool backed = spill_->isBucketBackedSpill();
  const uint64_t moreLogical = backed ? spill_->bbLogicalSize_ : spill_->ccLogicalSizeDelta_;
  const uint64_t morePhysical = backed ? spill_->bbPhysicalSize_ : 0;
  SpaceUsage* const usage = spillEntry_.mutable_usage();
  // Two reports of 10 logical blocks make 20 here, plus the whole blocks in moreLogical; a part of
  // a block is dropped.
  usage->set_numlogicalblocks(numLogicalBlocks_ + moreLogical / SpillBlockSize);
  usage->set_numphysicalblocks(numPhysicalBlocks_ + morePhysical / SpillBlockSize);
  usage->set_numrows(spill_->NumKeys());
  usage->set_numrowswithdelete(spill_->NumKeysWithDelete());
  usage->set_numremoteblocks(0);
  usage->set_numspills(0);
  usage->set_numsegments(0);

  const size_t size = spillEntry_.ByteSizeLong();
  // `size` is taken before the filter is added, so the test adds SpillBloomSize to it. If the
  // filter moves to the extension, that gets the same fid, already localized. bloomBuf_ has at
  // least SpillBloomSize bytes in either mode.
  spillEntryExtnValid_ = options_.canSplitSpillMapEntry && spill_->GetFmtVersion() > 0 &&
                         size + SpillBloomSize >= MaxSpillMapEntrySize;
  if (spillEntryExtnValid_) {
    *spillEntryExtn_.mutable_fid() = spillEntry_.fid();
    GTRACE(DB, DEBUG, "splitting spillMapEntry %d spillFid %u.%u.%u size %d", options_.spillId,
           FID_PARTS(spillFid_), size);
  }
  (spillEntryExtnValid_ ? spillEntryExtn_ : spillEntry_)
      .set_bloom(bloomBuf_.data(), SpillBloomSize);
  r->writeDone = true;
}

// Takes increases, not totals. What is added after the last region no longer reaches the usage.
void SpillWriter::AddSpillUsageNumBlocks(int64_t numPhysicalBlocks, int64_t numLogicalBlocks) {
  numPhysicalBlocks_ += numPhysicalBlocks;
  numLogicalBlocks_ += numLogicalBlocks;
}

// ldbTableWriter_ still points to the table, so no more of the index may be asked for. The entry
// and its extension stay readable.
void SpillWriter::FreeMem() {
  ldbTable_.reset();
}

// Names the state of the latest region, not the next. The names must keep the order of
// SpillWriterState, whose values index them.
const char* SpillWriter::GetState() const {
  static constexpr const char* Names[] = {
      "StateUpdateSpillFid",     "StateGetFamily",        "StateGetSpillHeader",
      "StateGetKeyIndex",        "StateGetSpillMapEntry", "StateCreateBloomFilterInSortedBucket",
      "StateUpdateSpillMapEntry"};
  return Names[state_];
}

}  // namespace vorl::fs
