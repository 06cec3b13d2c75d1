/*
 * Reads stored spills: their key entries, the records of a spill map, and the time ranges of the
 * families. A key entry is parsed into a local descriptor and copied to the caller's buffers after
 * the last check, so a refused one leaves them untouched. That copy lacks the inline area, and it
 * is the form from which row meta info is read later. The time checks work on an entry that its
 * records have already filled. Bad input is logged and answered with false.
 */
#include "fs/server/db/spill_readers.h"

#include <algorithm>

#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/cyclic_search.h"
#include "fs/server/db/spill.h"

// Returns from the function around it, so it fits only where that function answers bool.
#define REFUSE(...)                 \
  do {                              \
    GTRACE(DB, ERROR, __VA_ARGS__); \
    return false;                   \
  } while (false)

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DbSpillReaders;
constexpr size_t MaxStoredInlineSize = 1023;  // the most that its length of 10 bits can tell

bool IsValueCount(uint32_t nFam) {
  return nFam > 0 && nFam <= SpillKeyEntryDesc::MaxValues;
}

// Takes the descriptor from the front of `in`.
bool TakeDescriptor(std::string_view* in, SpillKeyEntryDesc* desc) {
  if (in->size() < SpillKeyEntryDesc::SizeWith(1)) REFUSE("Invalid Key entry of sz %d", in->size());
  // Copies up to 772 bytes before the count is known, so `desc` may pick up bytes from behind the
  // descriptor or keep unset values. The size check below makes sure that the first `nFam` values
  // are real: 2 values need 4 + 2 * 12 = 28 bytes.
  memcpy(desc, in->data(), std::min(in->size(), sizeof(*desc)));
  if (!IsValueCount(desc->nFam)) REFUSE("Invalid Key entry with %d values", +desc->nFam);
  if (in->size() < desc->Size()) {
    REFUSE("Invalid Key entry sz %d found, expectedSz at least %d", in->size(),
           desc->Size() + desc->inlineBufLen);
  }
  in->remove_prefix(desc->Size());
  return true;
}

// Takes `count` lengths and their records from the front of `in`. `record` receives the record with
// the index `wanted`.
bool TakeSection(std::string_view* in, size_t count, size_t wanted = 0,
                 std::string_view* record = nullptr) {
  // Has 64 bits, so that 64 lengths of nearly 4 GiB can't wrap. It starts behind the lengths: with
  // two of them, 1 and 2, it goes from 8 to 9 and 11. The loop stops once it passes the end of
  // `in`, so no length is read from outside.
  uint64_t end = 4 * count;
  for (size_t i = 0; i < count && end <= in->size(); ++i) {
    const uint32_t length = DecodeFixed32(in->data() + 4 * i);
    if (record && i == wanted) *record = in->substr(end, length);
    end += length;
  }
  if (end > in->size()) REFUSE("Invalid Key entry: a section of %llu bytes is cut short", end);
  in->remove_prefix(end);
  return true;
}

size_t NumRowIndexes(const SpillKeyEntryDesc& desc) {
  return std::count_if(desc.values, desc.values + desc.nFam,
                       [](const auto& value) { return value.hasRowIndex; });
}

// Copies a parsed entry to the caller's buffers. Both parsers end with this, and nothing else
// writes to these buffers.
bool HandOver(const SpillKeyEntryDesc& desc, std::string_view inlineArea, std::string_view sections,
              SpillKeyEntryDesc* kd, size_t kdSize, std::span<char> inlineBuf) {
  for (const auto& value : std::span(desc.values, desc.nFam)) {
    // Adds in 64 bits, because an offset of 2 and a length of 0xFFFFFFFF would give 1 in 32 bits
    // and pass.
    if (value.inlined && uint64_t{value.offset} + value.length > inlineArea.size()) {
      REFUSE("Invalid Key entry: the value of family %d lies outside the inline area", +value.id);
    }
  }
  // An empty `inlineBuf` says that the caller doesn't want the inlined values. One value with
  // sections of 5 and 6 bytes needs a `kdSize` of 16 + 11 = 27.
  if (desc.Size() + sections.size() > kdSize ||
      (!inlineBuf.empty() && inlineArea.size() > inlineBuf.size())) {
    REFUSE("Key entry is too large for buffers of %llu and %llu bytes", kdSize, inlineBuf.size());
  }
  char* const to = reinterpret_cast<char*>(kd);
  // Stops behind the last value in use, since the caller's buffer may be shorter than a full
  // descriptor. The sections follow at once, where RowMetaInfoRead expects them.
  memcpy(to, &desc, desc.Size());
  std::copy(sections.begin(), sections.end(), to + desc.Size());
  if (!inlineBuf.empty()) std::copy(inlineArea.begin(), inlineArea.end(), inlineBuf.begin());
  return true;
}

// Looks up the families of one read in one spill.
class WantedFamilies {
 public:
  WantedFamilies(const ReadConstraint& constraint, const SpillMapEntry& sme)
      : constraint_(constraint), sme_(sme) {}

  // Answers null unless the read wants the family and the spill has it.
  const SpillMapEntry::FamilyEntry* Find(int id) {
    const SpillMapEntry::FamilyEntry* const entry = Spill::FindFamilyEntry(sme_, id, &smeHint_);
    const auto isIt = [id](const FamilyConstraint& family) { return family.familyId == id; };
    return entry && FindCyclic(constraint_.families, &constraintHint_, isIt) ? entry : nullptr;
  }

 private:
  const ReadConstraint& constraint_;
  const SpillMapEntry& sme_;
  int constraintHint_ = 0;
  int smeHint_ = 0;
};

// Parsing replaces what `e` held, so an extension merged earlier would be lost. The flag is
// cleared whatever the record says; with it set, FillFromExtension would refuse the entry.
bool FillFromMainRecord(const std::string& record, SpillMapEntry* e) {
  if (!e->ParseFromString(record)) REFUSE("Invalid SpillMapEntry: parse failed");
  if (!e->has_fid()) REFUSE("Invalid SpillMapEntry: no fid");
  for (int i = 0; i < e->families_size(); ++i) {
    if (!e->families(i).has_id()) {
      REFUSE("Invalid SpillMapEntry: no familyId, for %d FamilyEntry", i);
    }
  }
  e->set_isspillempty(false);
  return true;
}

// Merges only if all three parts of the fids agree, so that an entry can't get the filter of
// another file. MergeFrom overwrites single fields and appends to repeated ones.
bool FillFromExtension(const std::string& record, uint32_t index, SpillMapEntry* e) {
  if (e->isspillempty()) REFUSE("Invalid SpillMapEntry: empty spillmap entry has extension");
  if (!e->has_fid()) REFUSE("Invalid SpillMapEntry: no fid");
  SpillMapEntry extn;
  if (!extn.ParseFromString(record)) REFUSE("Invalid SpillMapEntry: parse failed for extn entry");
  if (!extn.has_fid()) REFUSE("Invalid SpillMapEntry: no fid in extn entry");
  const FidMsg& fid = extn.fid();
  if (fid.cid() != e->fid().cid() || fid.cinum() != e->fid().cinum() ||
      fid.uniq() != e->fid().uniq()) {
    REFUSE("Invalid SpillMapEntries: fids mismatch");
  }
  if (!extn.has_bloom()) REFUSE("Invalid SpillMapEntry: no bloom in extn entry");
  e->MergeFrom(extn);
  GTRACE(DB, DEBUG, "merging spillMapEntry %d spillFid %u.%u.%u", index, fid.cid(), fid.cinum(),
         fid.uniq());
  return true;
}

}  // namespace

bool Spill::ParseKeyEntry(int fmtVersion, const StringRef& value, SpillKeyEntryDesc* kd,
                          size_t kdSize, std::span<char> inlineBuf, bool needRowIndex) {
  if (fmtVersion == 0) return ParseKeyEntryV0(value, kd, kdSize, inlineBuf);
  if (fmtVersion != 1 && fmtVersion != 2) REFUSE("Invalid fmtversion %d", fmtVersion);
  return ParseKeyEntryV2(value, kd, kdSize, inlineBuf, needRowIndex);
}

bool Spill::ParseKeyEntryV2(const StringRef& value, SpillKeyEntryDesc* kd, size_t kdSize,
                            std::span<char> inlineBuf, bool needRowIndex) {
  std::string_view in = value.view();
  SpillKeyEntryDesc desc;
  if (!TakeDescriptor(&in, &desc)) return false;
  if (in.size() < desc.inlineBufLen) {
    REFUSE("Invalid Key entry sz %d found, expectedSz at least %d", value.size_,
           desc.Size() + desc.inlineBufLen);
  }
  const std::string_view inlineArea = in.substr(0, desc.inlineBufLen);
  in.remove_prefix(inlineArea.size());

  // Stays at the start of the sections while `in` moves behind each one taken, so HandOver gets
  // exactly the checked bytes. Without `needRowIndex` it gets none, and what lies there isn't
  // looked at.
  const char* const sections = in.data();
  if (needRowIndex) {
    if (!TakeSection(&in, NumRowIndexes(desc))) return false;
    // Nothing in the descriptor tells whether there is row meta info; bytes left behind the row
    // indexes do.
    if (!in.empty() && !TakeSection(&in, desc.nFam)) return false;
  }
  return HandOver(desc, inlineArea, {sections, in.data()}, kd, kdSize, inlineBuf);
}

bool Spill::ParseKeyEntryV0(const StringRef& value, SpillKeyEntryDesc* kd, size_t kdSize,
                            std::span<char> inlineBuf) {
  SpillKeyEntry entry;
  // ParseFromArray takes its size as an int, hence the first check. The last two protect the copy
  // below: `values` has room for 64, and in 10 bits an inline length of 1024 would become 0.
  if (value.size_ > INT32_MAX || !entry.ParseFromArray(value.data_, value.size_) ||
      !IsValueCount(entry.values_size()) || entry.inlinevalue().size() > MaxStoredInlineSize) {
    REFUSE("Invalid key entry");
  }
  SpillKeyEntryDesc desc = {};
  desc.inlineBufLen = entry.inlinevalue().size();
  for (const SpillKeyEntry::FamilyValue& stored : entry.values()) {
    FamilyValue& fv = desc.values[desc.nFam++];
    fv.id = stored.id();
    fv.inlined = stored.inlined();
    fv.offset = stored.offset();
    fv.length = stored.length();
  }
  return HandOver(desc, entry.inlinevalue(), {}, kd, kdSize, inlineBuf);
}

// Needs a `ke` that ParseKeyEntry has filled with `needRowIndex` set. `famIdx` is a position among
// the entry's values, not a family id.
bool Spill::RowMetaInfoRead(const SpillKeyEntryDesc* ke, size_t keSize, uint32_t famIdx,
                            uint64_t baseTime, RowMetaInfo* rmi) {
  std::string_view in(reinterpret_cast<const char*>(ke), keSize), record;
  SpillKeyEntryDesc desc;
  if (!TakeDescriptor(&in, &desc) || !TakeSection(&in, NumRowIndexes(desc)) ||
      !TakeSection(&in, desc.nFam, famIdx, &record)) {
    return false;
  }
  if (famIdx >= desc.nFam) REFUSE("RowMetaInfo: no value %u among %u", famIdx, +desc.nFam);
  const bool parsed = rmi->ParseFromArray(record.data(), record.size());
  if (!parsed) GTRACE(DB, ERROR, "RowMetaInfo: parse failed.");

  RowTime* const base = rmi->mutable_rih()->mutable_baserowtime();
  // The base comes first, as the other times count back from it. With a `baseTime` of 5000, a
  // stored 100 gives 4900, and a stored 10 for the creation then gives 4890. A difference that was
  // left out reads as 0 and gives the base itself.
  base->set_time(baseTime - base->time());
  RowIndexNodeInfo* const root = rmi->mutable_rih()->mutable_rootinfo();
  for (RowTime* time :
       {root->mutable_createtime(), root->mutable_updatetime(), root->mutable_deletetime()}) {
    time->set_time(base->time() - time->time());
    time->set_uniq(base->uniq() - time->uniq());
  }
  return parsed;
}

const SpillMapEntry_FamilyEntry* Spill::FindFamilyEntry(const SpillMapEntry& sme, int famId,
                                                        int* lastUsedIndex) {
  return FindCyclic(sme.families(), lastUsedIndex,
                    [famId](const auto& family) { return family.id() == famId; });
}

bool Spill::CheckOverlapAndUpdateTimeConstraint(const ReadConstraint& constraint,
                                                const SpillMapEntry& sme,
                                                TimeConstraint* timeConstraint) {
  WantedFamilies wanted(constraint, sme);
  bool any = false;
  for (TimeConstraint::Info& info : timeConstraint->families_) {
    const SpillMapEntry::FamilyEntry* const entry = wanted.Find(info.familyId);
    if (!entry) continue;
    const TimeRange& held = entry->timerange();
    // Both ends belong to a range, so 10 to 20 overlaps 0 to 10. A family without a time range may
    // hold any time and counts as overlapping.
    if (entry->has_timerange() &&
        (info.timeRange.maxts_ < held.mints() || info.timeRange.mints_ > held.maxts())) {
      continue;
    }
    // Opens the end for further calls with the same constraint: once 20 to 25 has matched, a spill
    // with the times 30 to 40 matches too.
    info.timeRange.maxts_ = INT64_MAX;
    info.overlaps = any = true;
  }
  return any;
}

// Compares only with the start of the wanted range, so a spill whose times lie behind that range
// isn't expired. One that has no family of the read is.
bool Spill::CheckExpired(const ReadConstraint& constraint, const SpillMapEntry& sme,
                         const TimeConstraint& timeConstraint) {
  WantedFamilies wanted(constraint, sme);
  for (const TimeConstraint::Info& info : timeConstraint.families_) {
    const SpillMapEntry::FamilyEntry* const entry = wanted.Find(info.familyId);
    if (!entry) continue;
    if (!entry->has_timerange() || entry->timerange().maxts() >= info.timeRange.mints_)
      return false;
  }
  return true;
}

// An empty range runs from INT64_MAX to INT64_MIN, so the first range found replaces both ends.
// Families without a range don't show in the result.
void Spill::ComputeTimeRangeForSpillEntries(const SpillMapEntry* spillEntries, int numEntries,
                                            DBTimeRange* trange) {
  *trange = {};
  for (int i = 0; i < numEntries; ++i) {
    if (spillEntries[i].isspillempty()) continue;
    for (const SpillMapEntry::FamilyEntry& family : spillEntries[i].families()) {
      if (!family.has_timerange()) continue;
      trange->mints_ = std::min(trange->mints_, family.timerange().mints());
      trange->maxts_ = std::max(trange->maxts_, family.timerange().maxts());
    }
  }
}

bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e) {
  const uint32_t key = kv.key().intkey();
  if (key == index) return FillFromMainRecord(kv.value(), e);
  // As the key isn't the index itself, it can match here only with the extension bit set:
  // 0x80000003 for index 3.
  return (key & ~SpillMapExtnBit) == index && FillFromExtension(kv.value(), index, e);
}

}  // namespace vorl::fs
