#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/common/string_ref.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/server/common/fixed_iov_writer.h"
#include "fs/server/db/spill_format.h"

namespace vorl::fs {

class RowIndexInfo;
struct ReadConstraint;
struct RowMeta;
struct TimeConstraint;

// What a spill and its writer ask about their table.
class TableSchemaBase {
 public:
  // The answer is valid until the next call. It is null for a family that no longer exists: such a
  // family counts as neither in-memory nor compressed.
  virtual const SchemaFamily* FindFamily(int familyId) const = 0;
  virtual bool ClientCompression() const = 0;

 protected:
  ~TableSchemaBase() = default;
};

// Collects the rows of a spill (spill_format.h) in memory. A SpillWriter then makes a file of them.
//
// Only one thread may use a Spill at a time. The caller has to give it valid rows: each key must be
// greater than the one before, and a row may have 64 values at most, each of another of the spill's
// families.
class Spill {
 public:
  static constexpr size_t MaxFamilies = 256;

  struct IdxEntry {
    StringRef key;
    StringRef data;  // the key entry
    IdxEntry* next = nullptr;
  };

  struct FamilyWriter {
    int id = 0;
    int autoInlineOff = -1;   // of this row's value in autoInlineBuffer_, or -1
    size_t bstartOffset = 0;  // where its values begin in the backing bucket
    size_t sz = 0;            // length of all its values, with the inlined ones
    FixedIOVWriter fiov;      // its region: the values that aren't inlined
    FixedIOVWriter rowIndexFiov;
    FixedIOVWriter rowMetaInfoFiov;
  };

  // `schema` has to outlive the spill. If there is a `backingBucketFid`, the values already lie in
  // that file. If there is a `pool`, the regions take their chunks from it; these must have
  // SpillBlockSize.
  Spill(std::span<const uint32_t> familyIds, const TableSchemaBase* schema,
        bool spillV2FormatEnabled, const FidMsg* backingBucketFid, bool isJson,
        ChunkPool* pool = nullptr);

  void StartRow(const StringRef& key, int64_t quibraSeq = -1);
  // Ignores an empty value. `rowIdxStruct` may be null.
  void AddData(int id, const StringRef& data, const RowIndexInfo* rowIdxStruct);
  // Adds a value that lies in the backing bucket. The values of a family must be added in the order
  // in which they lie there.
  void AddDataPointer(int id, size_t bucketOff, uint32_t dataSize);
  // Ends the row. A row without values isn't added.
  void FinishRow(const RowMeta& meta);

  int NumKeys() const { return nKeys_; }
  int NumKeysWithDelete() const { return nKeysWithDelete_; }
  size_t Size() const { return totKeySize_ + totCFSize_; }
  size_t CFSize() const { return totCFSize_; }
  const IdxEntry* GetFirstEntry() const { return firstEntry_; }
  const IdxEntry* GetLastEntry() const { return lastEntry_; }
  // Call these only if the spill has a row.
  const StringRef& FirstKey() const { return firstEntry_->key; }
  const StringRef& LastKey() const { return lastEntry_->key; }

  int GetNumFamilies() const { return families_.size(); }
  FamilyWriter* GetFamilyWriter(int i) { return &families_[i]; }
  // Reads back a value that isn't inlined.
  void CopyFromRegion(const SpillKeyEntryDesc::FamilyValue& value, char* to);

  int GetFmtVersion() const { return fmtVersion_; }
  const TableSchemaBase* GetSchema() const { return schema_; }
  bool isBucketBackedSpill() const { return backingBucketFid_.has_value(); }
  const FidMsg& backingBucketFid() const { return *backingBucketFid_; }
  int64_t maxQuibraSeq() const { return maxQuibraSeq_; }
  bool hasRowMetaInfo() const { return hasRowMetaInfo_; }
  uint64_t baseTime() const { return baseTime_; }

  // The spill's owner sets these numbers of bytes. They count as space that the spill uses.
  uint64_t bbPhysicalSize_ = 0;  // of the backing bucket, as is bbLogicalSize_
  uint64_t bbLogicalSize_ = 0;
  uint64_t ccLogicalSizeDelta_ = 0;  // what compression by the client has saved

  // The functions below read what is stored (spill_readers.cc), and trust nothing in it. If it is
  // malformed, or doesn't fit the caller's buffers, they log that and answer false.

  // Parses a key entry. `kd` is the start of `kdSize` bytes. They receive the descriptor as it is
  // stored, and with `needRowIndex` also the row indexes and the row meta info. The inline area
  // goes to `inlineBuf`, unless this is empty; 1023 bytes are always enough for it.
  static bool ParseKeyEntry(int fmtVersion, const StringRef& value, SpillKeyEntryDesc* kd,
                            size_t kdSize, std::span<char> inlineBuf, bool needRowIndex);
  static bool ParseKeyEntryV2(const StringRef& value, SpillKeyEntryDesc* kd, size_t kdSize,
                              std::span<char> inlineBuf, bool needRowIndex);
  static bool ParseKeyEntryV0(const StringRef& value, SpillKeyEntryDesc* kd, size_t kdSize,
                              std::span<char> inlineBuf);
  // Reads the row meta info of the value with the index `famIdx`, and makes its times absolute.
  // `ke` must have been parsed with `needRowIndex`, from a spill whose entry has `HasRowMetaInfo`
  // and this `BaseTime`.
  static bool RowMetaInfoRead(const SpillKeyEntryDesc* ke, size_t keSize, uint32_t famIdx,
                              uint64_t baseTime, RowMetaInfo* rmi);

  static const SpillMapEntry_FamilyEntry* FindFamilyEntry(const SpillMapEntry& sme, int famId,
                                                          int* lastUsedIndex);
  // Whether the spill may hold cells of the wanted times. Marks the families for which it may, and
  // removes the upper limit of their times.
  static bool CheckOverlapAndUpdateTimeConstraint(const ReadConstraint& constraint,
                                                  const SpillMapEntry& sme,
                                                  TimeConstraint* timeConstraint);
  // Whether the spill's cells are older than the wanted times in all wanted families.
  static bool CheckExpired(const ReadConstraint& constraint, const SpillMapEntry& sme,
                           const TimeConstraint& timeConstraint);
  static void ComputeTimeRangeForSpillEntries(const SpillMapEntry* spillEntries, int numEntries,
                                              DBTimeRange* trange);

 private:
  using FamilyValue = SpillKeyEntryDesc::FamilyValue;
  static constexpr uint32_t MaxInlineSize = SpillKeyEntryDesc::MaxInlineSize;
  static constexpr uint32_t MaxAutoInlineValue = 32;

  FamilyWriter* FamilyWithId(int id);
  bool IsInMemory(const FamilyWriter* fw) const;
  std::span<FamilyValue> RowValues() { return {curEntryData_.values, curEntryData_.nFam}; }
  FamilyValue* NewValue(int id, uint32_t length);
  void WriteData(FamilyValue* fv, FamilyWriter* fw, const StringRef& data);
  void WriteDataInline(FamilyValue* fv, const StringRef& data);
  void PlaceHeldBackValues();

  bool serializeRowIndex(FamilyWriter* fw, const RowIndexInfo* rowIdxStruct);
  void AddRowMetaInfo(FamilyWriter* fw, const RowIndexHeader& rih);
  StringRef MakeKeyEntryV2();
  StringRef MakeKeyEntryV0();

  Arena arena_{ArenaDbg::TagSpill};  // holds keys and key entries
  const TableSchemaBase* const schema_;
  const int fmtVersion_;
  const bool isJson_;
  const uint64_t baseTime_;
  std::optional<FidMsg> backingBucketFid_;

  const std::unique_ptr<FamilyWriter[]> familyStore_;
  const std::span<FamilyWriter> families_;
  int familyHint_ = 0;
  uint64_t inMemMask_ = 0;  // bit i is set if families_[i] is in-memory, for i < 64

  IdxEntry* firstEntry_ = nullptr;
  IdxEntry* lastEntry_ = nullptr;
  int nKeys_ = 0;
  int nKeysWithDelete_ = 0;
  size_t totCFSize_ = 0;
  size_t totKeySize_ = 0;
  int64_t maxQuibraSeq_ = -1;
  bool hasRowMetaInfo_ = false;

  // The row that is being built. Small values of ordinary families wait in autoInlineBuffer_ until
  // the row ends, for values of in-memory families come first in the inline area.
  IdxEntry* curEntry_ = nullptr;
  SpillKeyEntryDesc curEntryData_ = {};
  char inlineBuffer_[MaxInlineSize];
  uint32_t inlineBufferLen_ = 0;
  char autoInlineBuffer_[MaxInlineSize];
  uint32_t autoInlineBufferLen_ = 0;
  bool rowHasIndex_ = false;

  // These are used again for each row, to keep their memory.
  SpillKeyEntry v0EntryData_;
  RowIndexHeader rowHeader_;
  RowMetaInfo rowMetaInfo_;
  std::string serialized_;
};

}  // namespace vorl::fs
