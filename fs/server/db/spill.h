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
  // Good until the next call. A family that is gone gives null, and is then neither in
  // memory nor compressed.
  virtual const SchemaFamily* FindFamily(int familyId) const = 0;
  virtual bool ClientCompression() const = 0;

 protected:
  ~TableSchemaBase() = default;
};

// The rows of a spill (spill_format.h) in memory, for a SpillWriter to lay out.
//
// One thread at a time. It trusts its caller: keys rise strictly, and a row has at most
// 64 values, each of another of the spill's families.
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
    int autoInlineOff = -1;   // of its value in this row, if that is held back
    size_t bstartOffset = 0;  // where its values begin in the backing bucket
    size_t sz = 0;            // of all its values, the inlined too
    FixedIOVWriter fiov;      // its region
    FixedIOVWriter rowIndexFiov;
    FixedIOVWriter rowMetaInfoFiov;
  };

  // `schema` outlives it. With a `backingBucketFid` the values lie in that file already.
  // A `pool` gives the regions their chunks, of SpillBlockSize.
  Spill(std::span<const uint32_t> familyIds, const TableSchemaBase* schema,
        bool spillV2FormatEnabled, const FidMsg* backingBucketFid, bool isJson,
        ChunkPool* pool = nullptr);

  void StartRow(const StringRef& key, int64_t quibraSeq = -1);
  // An empty value is none. `rowIdxStruct` may be null.
  void AddData(int id, const StringRef& data, const RowIndexInfo* rowIdxStruct);
  // A family's values come in the order in which they lie in the backing bucket.
  void AddDataPointer(int id, size_t bucketOff, uint32_t dataSize);
  // A row without values leaves no trace.
  void FinishRow(const RowMeta& meta);

  int NumKeys() const { return nKeys_; }
  int NumKeysWithDelete() const { return nKeysWithDelete_; }
  size_t Size() const { return totKeySize_ + totCFSize_; }
  size_t CFSize() const { return totCFSize_; }
  const IdxEntry* GetFirstEntry() const { return firstEntry_; }
  const IdxEntry* GetLastEntry() const { return lastEntry_; }
  // These two need a row.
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

  // For its owner to set; they count as space that it uses. In bytes.
  uint64_t bbPhysicalSize_ = 0;  // of the backing bucket
  uint64_t bbLogicalSize_ = 0;
  uint64_t ccLogicalSizeDelta_ = 0;  // what compression by the client has saved

  // Reading what is stored (spill_readers.cc). Nothing in it is trusted: what is
  // malformed, or doesn't fit the caller's buffers, is logged and gives false.

  // `kd` is the start of `kdSize` bytes. They receive the descriptor as it is stored,
  // and with `needRowIndex` the sections behind the inline area. That area goes to
  // `inlineBuf`, unless this is empty; 1023 bytes hold any.
  static bool ParseKeyEntry(int fmtVersion, const StringRef& value, SpillKeyEntryDesc* kd,
                            size_t kdSize, std::span<char> inlineBuf, bool needRowIndex);
  static bool ParseKeyEntryV2(const StringRef& value, SpillKeyEntryDesc* kd, size_t kdSize,
                              std::span<char> inlineBuf, bool needRowIndex);
  static bool ParseKeyEntryV0(const StringRef& value, SpillKeyEntryDesc* kd, size_t kdSize,
                              std::span<char> inlineBuf);
  // Of value `famIdx`, with absolute times. `ke` was parsed with `needRowIndex`, from a
  // spill with `HasRowMetaInfo` and this `BaseTime`.
  static bool RowMetaInfoRead(const SpillKeyEntryDesc* ke, size_t keSize, uint32_t famIdx,
                              uint64_t baseTime, RowMetaInfo* rmi);

  static const SpillMapEntry_FamilyEntry* FindFamilyEntry(const SpillMapEntry& sme, int famId,
                                                          int* lastUsedIndex);
  // Whether it may hold cells of the wanted times. The families for which that is so are
  // marked, and lose their upper limit.
  static bool CheckOverlapAndUpdateTimeConstraint(const ReadConstraint& constraint,
                                                  const SpillMapEntry& sme,
                                                  TimeConstraint* timeConstraint);
  // Whether all wanted families lie wholly before the wanted times.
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

  Arena arena_{ArenaDbg::TagSpill};  // of keys and key entries
  const TableSchemaBase* const schema_;
  const int fmtVersion_;
  const bool isJson_;
  const uint64_t baseTime_;
  std::optional<FidMsg> backingBucketFid_;

  const std::unique_ptr<FamilyWriter[]> familyStore_;
  const std::span<FamilyWriter> families_;
  int familyHint_ = 0;
  uint64_t inMemMask_ = 0;  // by their places

  IdxEntry* firstEntry_ = nullptr;
  IdxEntry* lastEntry_ = nullptr;
  int nKeys_ = 0;
  int nKeysWithDelete_ = 0;
  size_t totCFSize_ = 0;
  size_t totKeySize_ = 0;
  int64_t maxQuibraSeq_ = -1;
  bool hasRowMetaInfo_ = false;

  // The row that is being built. Small values of ordinary families wait in the second
  // buffer, for those of in-memory families have the first claim to the inline area.
  IdxEntry* curEntry_ = nullptr;
  SpillKeyEntryDesc curEntryData_ = {};
  char inlineBuffer_[MaxInlineSize];
  uint32_t inlineBufferLen_ = 0;
  char autoInlineBuffer_[MaxInlineSize];
  uint32_t autoInlineBufferLen_ = 0;
  bool rowHasIndex_ = false;

  // Used again for each row.
  SpillKeyEntry v0EntryData_;
  RowIndexHeader rowHeader_;
  RowMetaInfo rowMetaInfo_;
  std::string serialized_;
};

}  // namespace vorl::fs
