/*
 * Sorts the deletes of one family and writes them through a RowColEncoder. Neighbours in the
 * sorted list decide where a column begins and ends, so an unsorted list would name a column
 * twice. The first error stops the loop, with the earlier entries already written.
 */
#include "fs/common/rowfmt/cells/cell_deletes.h"

#include <algorithm>
#include <tuple>

#include "fs/common/rowfmt/cells/rowcol_encoder.h"

namespace vorl::fs {
namespace {

bool ComesBefore(const CellDelete& a, const CellDelete& b) {
  // The swapped ts puts newer deletes first: for one column, UpToVersion 5 and 8 and ExactVersion
  // 9 come out as 8, 5, 9.
  return std::tie(a.qualifier, a.kind, b.ts) < std::tie(b.qualifier, b.kind, a.ts);
}

// A column's name may be empty, like a family delete's, so equal qualifiers aren't enough.
// Checking `a` will do, for in sorted order no family delete follows a column's.
bool ShareColumn(const CellDelete& a, const CellDelete& b) {
  return a.kind != CellDelete::WholeFamily && a.qualifier == b.qualifier;
}

// Writes a delete of the whole family that isn't the stream's last entry.
// RowColEncoder::BuildRowDelete can't do that, for it ends the stream.
int PutFamilyDeleteBeforeMore(int64_t ts, RowColEncoder* out) {
  uint8_t token[RowColTimeForm::kMaxTokenSz];
  const uint8_t* end =
      RowColTimeForm().WriteToken(token, kRowColDeleteAll, false, RowColTime::OfCell(ts));
  return out->CopyEncodedBuffer(token, end - token);
}

int Put(std::span<const CellDelete> deletes, size_t i, RowColEncoder* out) {
  const CellDelete& cell = deletes[i];
  const bool isLast = i + 1 == deletes.size();
  if (cell.kind == CellDelete::WholeFamily) {
    return isLast ? out->BuildRowDelete(cell.ts) : PutFamilyDeleteBeforeMore(cell.ts, out);
  }
  if (i == 0 || !ShareColumn(deletes[i - 1], cell)) {
    if (const int err = out->PutColumn(cell.qualifier.data(), cell.qualifier.size())) return err;
  }
  // The flag tells the encoder that the column ends here: after it, another column may start, but
  // no further value.
  if (const int err = out->PutValue(cell.ts, isLast || !ShareColumn(cell, deletes[i + 1]))) {
    return err;
  }
  return cell.kind == CellDelete::ExactVersion ? out->PutDeleteExact() : out->PutDelete();
}

}  // namespace

int EncodeCellDeletes(std::span<CellDelete> deletes, RowColEncoder* out, size_t* failed) {
  if (!std::is_sorted(deletes.begin(), deletes.end(), ComesBefore)) {
    std::sort(deletes.begin(), deletes.end(), ComesBefore);
  }
  out->Reset();
  for (size_t i = 0; i < deletes.size(); ++i) {
    if (const int err = Put(deletes, i, out)) {
      *failed = i;
      return err;
    }
  }
  return 0;
}

}  // namespace vorl::fs
