/*
 * Gathers rows in memory as a linked list of keys and key entries, with the values that aren't
 * inlined in one region per family. A row runs from StartRow through AddData or AddDataPointer to
 * FinishRow, and is built in members that the next row uses again. AddData puts a value into the
 * region or the inline area, or holds a small one back. FinishRow places those, encodes the key
 * entry in format 0 or 2 into the arena and links it to the list.
 */
#include "fs/server/db/spill.h"

#include <algorithm>
#include <new>

#include "fs/common/clock.h"
#include "fs/common/rowfmt/cells/reduce_emitter.h"
#include "fs/common/rowfmt/documents/row_index.h"
#include "fs/common/trace/trace.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/cyclic_search.h"
#include "fs/server/db/ldb/block_builder.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DbSpill;
constexpr size_t RecordChunkSize = 512;

bool Differ(const RowTime& a, const RowTime& b) {
  return a.time() != b.time() || a.uniq() != b.uniq();
}

// Sets only the parts that differ from the base: 1000 and 990 give 10, while equal parts leave the
// field unset.
void SetDistance(const RowTime& base, const RowTime& time, RowTime* distance) {
  if (time.time() != base.time()) distance->set_time(base.time() - time.time());
  if (time.uniq() != base.uniq()) distance->set_uniq(base.uniq() - time.uniq());
}

// Writes the lengths of the records, then the records themselves, and empties
// their buffers. Answers the end of what it has written.
char* MoveSection(std::span<FixedIOVWriter* const> records, char* to) {
  for (const FixedIOVWriter* record : records) {
    EncodeFixed32(to, record->CurrentOffset());
    to += 4;
  }
  for (FixedIOVWriter* record : records) {
    for (const iovec& chunk : std::span(record->vecs(), record->NVecsUsed())) {
      to = std::copy_n(static_cast<const char*>(chunk.iov_base), chunk.iov_len, to);
    }
    // AddRowMetaInfo appends to its record without emptying it, so a record left full would carry
    // this row's bytes into the next.
    record->ReleaseMem();
  }
  return to;
}

}  // namespace

Spill::Spill(std::span<const uint32_t> familyIds, const TableSchemaBase* schema,
             bool spillV2FormatEnabled, const FidMsg* backingBucketFid, bool isJson,
             ChunkPool* pool)
    : schema_(schema),
      fmtVersion_(spillV2FormatEnabled ? 2 : 0),
      isJson_(isJson),
      baseTime_(Clock::Get().WallMillis()),
      familyStore_(new FamilyWriter[familyIds.size()]),
      families_(familyStore_.get(), familyIds.size()) {
  VORL_ASSERT(familyIds.size() <= MaxFamilies);
  if (backingBucketFid) backingBucketFid_ = *backingBucketFid;
  for (size_t i = 0; i < familyIds.size(); ++i) {
    FamilyWriter& fw = families_[i];
    fw.id = familyIds[i];
    pool ? fw.fiov.Init(pool) : fw.fiov.Init(SpillBlockSize);
    fw.rowIndexFiov.Init(RecordChunkSize);
    fw.rowMetaInfoFiov.Init(RecordChunkSize);
    const SchemaFamily* const family = schema->FindFamily(fw.id);
    // The mask has 64 bits, so a family beyond them counts as ordinary whatever its schema says.
    if (i < 64 && family && family->inmemory()) inMemMask_ |= uint64_t{1} << i;
  }
}

Spill::FamilyWriter* Spill::FamilyWithId(int id) {
  FamilyWriter* const fw =
      FindCyclic(families_, &familyHint_, [id](const FamilyWriter& one) { return one.id == id; });
  VORL_ASSERT(fw != nullptr);
  return fw;
}

bool Spill::IsInMemory(const FamilyWriter* fw) const {
  const size_t place = fw - families_.data();
  // The range is tested first, because a shift by 64 or more is undefined.
  return place < 64 && (inMemMask_ >> place & 1);
}

void Spill::StartRow(const StringRef& key, int64_t quibraSeq) {
  // A row that ended without values has left its entry unlinked, and that one is used again.
  if (!curEntry_) curEntry_ = new (arena_.AllocateAligned(sizeof(IdxEntry))) IdxEntry;
  curEntry_->key = StringRef::CopyMem(key, &arena_);
  curEntryData_.nFam = 0;
  inlineBufferLen_ = 0;
  autoInlineBufferLen_ = 0;
  rowHasIndex_ = false;
  maxQuibraSeq_ = std::max(maxQuibraSeq_, quibraSeq);
}

Spill::FamilyValue* Spill::NewValue(int id, uint32_t length) {
  VORL_ASSERT(curEntry_ && curEntryData_.nFam < SpillKeyEntryDesc::MaxValues);
  FamilyValue* const fv = &curEntryData_.values[curEntryData_.nFam++];
  *fv = {};
  fv->id = id;
  fv->length = length;
  totCFSize_ += length;
  return fv;
}

void Spill::AddData(int id, const StringRef& data, const RowIndexInfo* rowIdxStruct) {
  if (data.empty()) return;
  FamilyValue* const fv = NewValue(id, data.size_);
  FamilyWriter* const fw = FamilyWithId(id);
  fw->sz += data.size_;
  if (rowIdxStruct && serializeRowIndex(fw, rowIdxStruct)) fv->hasRowIndex = rowHasIndex_ = true;
  if (isJson_ && fmtVersion_ > 0) {
    if (!rowIdxStruct && RowColDecoder::DecodeRowIndexHeader(data.data_, data.size_, &rowHeader_)) {
      // rowHeader_ is shared by all values. It is emptied when decoding answers true, so that
      // nothing of an earlier value gets into this one's record.
      rowHeader_.Clear();
    }
    AddRowMetaInfo(fw, rowIdxStruct ? rowIdxStruct->rowIdxHeader : rowHeader_);
  }

  // This sum leaves out the values that are held back, so a value of an in-memory family can take
  // the room they counted on; PlaceHeldBackValues then sends them to the region if they no longer
  // fit. A value with a row index is never inlined.
  const size_t inlineLen = inlineBufferLen_ + data.size_;
  if (fv->hasRowIndex || inlineLen > MaxInlineSize) return WriteData(fv, fw, data);
  if (IsInMemory(fw)) return WriteDataInline(fv, data);
  // With both buffers empty, an ordinary value of 32 bytes waits and one of 33 goes to the region.
  // The second test also keeps the copy below within autoInlineBuffer_.
  if (data.size_ > MaxAutoInlineValue || inlineLen + autoInlineBufferLen_ > MaxInlineSize) {
    return WriteData(fv, fw, data);
  }
  memcpy(autoInlineBuffer_ + autoInlineBufferLen_, data.data_, data.size_);
  fw->autoInlineOff = autoInlineBufferLen_;
  autoInlineBufferLen_ += data.size_;
}

void Spill::AddDataPointer(int id, size_t bucketOff, uint32_t dataSize) {
  FamilyWriter* const fw = FamilyWithId(id);
  // The first value fixes where the family begins. 100 bytes at 5000 and 40 at 5100 get the
  // offsets 0 and 100, and sz becomes 140; a gap between them would count too.
  if (fw->sz == 0) fw->bstartOffset = bucketOff;
  NewValue(id, dataSize)->offset = bucketOff - fw->bstartOffset;
  fw->sz = bucketOff - fw->bstartOffset + dataSize;
}

void Spill::WriteData(FamilyValue* fv, FamilyWriter* fw, const StringRef& data) {
  fv->offset = fw->fiov.CurrentOffset();
  fw->fiov.CopyIn(data);
}

void Spill::WriteDataInline(FamilyValue* fv, const StringRef& data) {
  fv->inlined = true;
  fv->offset = inlineBufferLen_;
  memcpy(inlineBuffer_ + inlineBufferLen_, data.data_, data.size_);
  inlineBufferLen_ += data.size_;
}

void Spill::CopyFromRegion(const FamilyValue& value, char* to) {
  FixedIOVWriter& region = FamilyWithId(value.id)->fiov;
  const uint64_t end = uint64_t{value.offset} + value.length;
  VORL_ASSERT(end <= region.CurrentOffset());
  // Full chunks have SpillBlockSize bytes, so the quotient finds the chunk and the remainder the
  // place in it. A value of 10 bytes that begins 4 before the end of a chunk is copied as 4 and 6.
  for (uint64_t at = value.offset; at < end;) {
    const char* const chunk = static_cast<const char*>(region.vecs()[at / SpillBlockSize].iov_base);
    const uint64_t piece = std::min(end - at, SpillBlockSize - at % SpillBlockSize);
    to = std::copy_n(chunk + at % SpillBlockSize, piece, to);
    at += piece;
  }
}

bool Spill::serializeRowIndex(FamilyWriter* fw, const RowIndexInfo* rowIdxStruct) {
  const size_t entries = rowIdxStruct->rowIdx_.size();
  if (entries == 0) return false;
  FixedIOVWriter* const record = &fw->rowIndexFiov;
  // Format 0 doesn't move the record out when a row ends, so an earlier row's may still be here.
  record->ReleaseMem();
  rowIdxStruct->rowIdxHeader.SerializeToString(&serialized_);
  PutFixed32(record, serialized_.size());
  record->CopyIn(StringRef(serialized_));

  LDBBlockBuilder block;
  // The block begins behind the header, and its restarts count from there, not from the start of
  // the record.
  block.InitBlockBuilder(record);
  for (size_t i = 0; i < entries; ++i) {
    rowIdxStruct->rowIdx_[i].SerializeToString(&serialized_);
    block.Add(rowIdxStruct->rowIdxKeys_[i], StringRef(serialized_));
  }
  block.Finish(nullptr);
  GTRACE(DB, DEBUG, "Added %d entries to RI of %d to fam %d", entries, record->CurrentOffset(),
         fw->id);
  return true;
}

void Spill::AddRowMetaInfo(FamilyWriter* fw, const RowIndexHeader& rih) {
  rowMetaInfo_.Clear();
  RowIndexHeader* const stored = rowMetaInfo_.mutable_rih();
  const RowTime& base = rih.baserowtime();
  // The base is stored as its distance from baseTime_, but the root's times below as distances
  // from the base. With baseTime_ 5000, a base of 4000 and a create time of 3990, that gives 1000
  // and 10.
  stored->mutable_baserowtime()->set_time(baseTime_ - base.time());
  if (base.uniq() != 0) stored->mutable_baserowtime()->set_uniq(base.uniq());
  GTRACE(DB, DEBUG, "ByteSize of baserowtime(): %d", stored->baserowtime().ByteSizeLong());

  const RowIndexNodeInfo& root = rih.rootinfo();
  if (Differ(base, root.createtime())) {
    SetDistance(base, root.createtime(), stored->mutable_rootinfo()->mutable_createtime());
    GTRACE(DB, DEBUG, "ByteSize of create time(): %d",
           stored->rootinfo().createtime().ByteSizeLong());
  }
  if (Differ(base, root.updatetime())) {
    SetDistance(base, root.updatetime(), stored->mutable_rootinfo()->mutable_updatetime());
    GTRACE(DB, DEBUG, "ByteSize of update time(): %d",
           stored->rootinfo().updatetime().ByteSizeLong());
  }
  // A delete time of 0 differs from a base of 4000, so 4000 is stored as its distance. An unset
  // field stands for a time equal to the base.
  if (Differ(base, root.deletetime())) {
    SetDistance(base, root.deletetime(), stored->mutable_rootinfo()->mutable_deletetime());
    GTRACE(DB, DEBUG, "ByteSize of delete time(): %d",
           stored->rootinfo().deletetime().ByteSizeLong());
  }
  GTRACE(DB, DEBUG, "ByteSize of RowIndexNodeInfo %d", stored->rootinfo().ByteSizeLong());
  GTRACE(DB, DEBUG, "ByteSize of rih: %d", rih.ByteSizeLong());
  GTRACE(DB, DEBUG, "ByteSize of modObj: %d", stored->ByteSizeLong());

  rowMetaInfo_.SerializeToString(&serialized_);
  fw->rowMetaInfoFiov.CopyIn(StringRef(serialized_));
  // This stays set for the whole spill: from now on the entries in format 2 have a record for each
  // value, even an empty one.
  hasRowMetaInfo_ = true;
}

void Spill::FinishRow(const RowMeta& meta) {
  if (curEntryData_.nFam == 0) return;
  // This settles the offsets and the length of the inline area, so it must come before both are
  // copied into the key entry.
  if (autoInlineBufferLen_ > 0) PlaceHeldBackValues();
  curEntryData_.inlineBufLen = inlineBufferLen_;
  curEntry_->data = fmtVersion_ == 0 ? MakeKeyEntryV0() : MakeKeyEntryV2();

  totKeySize_ += curEntry_->key.size_;
  (lastEntry_ ? lastEntry_->next : firstEntry_) = curEntry_;
  lastEntry_ = curEntry_;
  curEntry_ = nullptr;
  curEntryData_.nFam = 0;
  ++nKeys_;
  nKeysWithDelete_ += meta.hasDeletes_;
}

void Spill::PlaceHeldBackValues() {
  const std::span<FamilyValue> values = RowValues();
  int hint = 0;
  for (FamilyWriter& fw : families_) {
    if (fw.autoInlineOff < 0) continue;
    FamilyValue* const fv = FindCyclic(
        values, &hint, [&](const FamilyValue& one) { return static_cast<int>(one.id) == fw.id; });
    const StringRef data(autoInlineBuffer_ + fw.autoInlineOff, fv->length);
    // Each value is tried by itself, in the order of the families. With 20 bytes of room, one of
    // 30 goes to the region and a later one of 10 is still inlined.
    if (inlineBufferLen_ + data.size_ <= MaxInlineSize) {
      WriteDataInline(fv, data);
    } else {
      WriteData(fv, &fw, data);
    }
    // Otherwise the next row would take this value for one of its own.
    fw.autoInlineOff = -1;
  }
}

StringRef Spill::MakeKeyEntryV2() {
  // The records of the row indexes, then those of the row meta info.
  FixedIOVWriter* records[2 * SpillKeyEntryDesc::MaxValues];
  size_t indexes = 0;
  if (rowHasIndex_) {
    for (const FamilyValue& fv : RowValues()) {
      if (fv.hasRowIndex) records[indexes++] = &FamilyWithId(fv.id)->rowIndexFiov;
    }
  }
  size_t count = indexes;
  if (hasRowMetaInfo_) {
    for (const FamilyValue& fv : RowValues()) {
      records[count++] = &FamilyWithId(fv.id)->rowMetaInfoFiov;
    }
  }

  const size_t descSize = curEntryData_.Size();
  size_t size = descSize + inlineBufferLen_;
  // Each record also needs 4 bytes for its length: 20 and 30 bytes add 24 + 34 = 58. The sum has
  // to come before MoveSection, which empties the records.
  for (size_t i = 0; i < count; ++i) size += 4 + records[i]->CurrentOffset();
  char* const entry = static_cast<char*>(arena_.Allocate(size));
  char* to = std::copy_n(reinterpret_cast<const char*>(&curEntryData_), descSize, entry);
  to = std::copy_n(inlineBuffer_, inlineBufferLen_, to);
  if (count > 0) {
    to = MoveSection({records, indexes}, to);
    MoveSection({records + indexes, count - indexes}, to);
  }
  return {entry, size};
}

// Row indexes aren't stored in this format, though a value that came with one still lies in the
// region.
StringRef Spill::MakeKeyEntryV0() {
  v0EntryData_.Clear();
  for (const FamilyValue& fv : RowValues()) {
    SpillKeyEntry::FamilyValue* const value = v0EntryData_.add_values();
    value->set_id(fv.id);
    value->set_offset(fv.offset);
    value->set_length(fv.length);
    value->set_inlined(fv.inlined);
  }
  if (inlineBufferLen_ > 0) v0EntryData_.set_inlinevalue(inlineBuffer_, inlineBufferLen_);
  v0EntryData_.SerializeToString(&serialized_);
  // The next row overwrites serialized_, so the entry gets its own bytes in the arena.
  return StringRef::CopyMem(StringRef(serialized_), &arena_);
}

}  // namespace vorl::fs
