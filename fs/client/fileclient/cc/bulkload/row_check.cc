// The one place where a row of a bulk load is checked. Spills trust the rows that have passed.

#include <bitset>

#include "fs/client/fileclient/cc/bulkload/bulk_loader.h"
#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/server/db/family_info.h"
#include "fs/server/db/spill.h"

namespace vorl::fs {
namespace {

// Finds the range of the cells' timestamps. Answers false if `stream` isn't a complete cell stream.
bool ReadCellTimes(const StringRef& stream, DBTimeRange* times) {
  *times = {};
  RowColParseCtx ctx(stream.data_, stream.size_);
  while (RowColParseNext(&ctx) == 0) {
    if (ctx.state == RowColParseCtx::kFinished) return true;
    if (ctx.state != RowColParseCtx::kFoundValue || ctx.value.type == kRowColMap) continue;
    times->Widen(ctx.rctime.cellTS_);
    static_assert(AnyServerTime.maxts_ == kRowColDefaultVersion);
    if (ctx.rctime.cellTS_ == kRowColDefaultVersion) times->Widen(AnyServerTime.mints_);
  }
  return false;
}

}  // namespace

const char* BulkLoader::CheckRow(const BulkLoadRow& row) {
  if (row.nFam < 0 || row.nFam > BulkLoadRow::MaxFamilies) return "more than 64 families";
  std::bitset<Spill::MaxFamilies> seen;
  uint64_t size = row.key.size_;
  for (int i = 0; i < row.nFam; ++i) {
    const BulkLoadRow::FamilyInfo& family = row.famInfos[i];
    const uint32_t* const known = FindCyclic(schemaFamilyIds_, &familyHint_, [&](uint32_t id) {
      return id == static_cast<uint32_t>(family.id);
    });
    if (!known) return "a family that the table doesn't have";
    const size_t place = known - schemaFamilyIds_.data();
    if (seen[place]) return "a family twice";
    seen[place] = true;

    const StringRef& data = family.data;
    if (data.empty()) continue;
    if ((size += data.size_) > INT32_MAX) return "2 GiB or more";
    if (!isJson_) {
      if (!ReadCellTimes(data, &rowTimes_[i])) return "malformed cells";
    } else if (RowColDecoder::DecodeRowIndexHeader(data.data_, data.size_, documentHeader_.get())) {
      return "a document without a readable header";
    } else {
      const bool told = family.timeRange.mints_ <= family.timeRange.maxts_;
      rowTimes_[i] = told ? family.timeRange : AnyServerTime;
    }
  }
  return nullptr;
}

}  // namespace vorl::fs
