/*
 * Runs a Scanner over a range of a table's keys, and turns the raw column family pieces of a row
 * into a JsonRecord. The two functions share no state: a visitor given to the scan can decode
 * those rows that it needs.
 */
#include "fs/client/quibra/cc/listener/key_scan.h"

#include <vector>

#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerKeyScan;

}  // namespace

int ScanKeyRange(StreamScope& stream, const QuibraKeyFormat::Range& range, const FilterMsg& filter,
                 const std::string& purpose, const std::function<int(const ScannedRow&)>& visit) {
  Scanner scanner;
  scanner.filter_ = filter;
  const StringRef start(range.startKey), end(range.endKey);
  if (const int err = scanner.Init(stream.cluster(), stream.inode(), &start, &end, RowConstraint(),
                                   /*shouldFlush=*/false, /*shouldDecompress=*/true)) {
    GTRACE(StreamsListener, ERROR, "Cannot initialize scanner (err %d), cannot process %s", err,
           purpose);
    return stream.EndsWith(err);
  }
  for (;;) {
    std::span<ScannedRow> rows;
    if (const int err = scanner.Next(INT32_MAX, &rows)) {
      GTRACE(StreamsListener, ERROR, "Scanner failed to get a row with error %d", err);
      return stream.EndsWith(err);
    }
    // An empty batch without an error is the end of the range.
    if (rows.empty()) return 0;
    for (const ScannedRow& row : rows) {
      if (const int err = visit(row)) return err;
    }
  }
}

JsonRecord* DecodeScannedRow(const StreamScope& stream, const ScannedRow& row, Arena* arena) {
  if (row.err || row.rowLength == 0) return nullptr;
  // Sized in full beforehand, because `pointers` refers to its elements and growth would move
  // them.
  std::vector<PerCFRowCol> pieces(row.families);
  std::vector<PerCFRowCol*> pointers;
  const char* next = row.data + row.keyLength;
  // The step is in the loop's head, so `continue` still moves `next`. With a key of 4 bytes and
  // lengths 3, 0 and 5, the pieces start at 4 and 7.
  for (int i = 0; i < row.families; next += row.fLengths[i++]) {
    if (row.fLengths[i] == 0) continue;  // the row has nothing in this family
    pointers.push_back(&(pieces[i] = {row.fIds[i], StringRef(next, row.fLengths[i])}));
  }
  auto* const record = new (arena->AllocateAligned(sizeof(JsonRecord))) JsonRecord(
      row.data, row.keyLength, arena, /*isRoot=*/true, /*isArray=*/false, /*createDocument=*/false);
  const int err =
      JsonCoDec::decode(arena, stream.inode(), pointers.data(), pointers.size(), record);
  return err ? nullptr : record;
}

}  // namespace vorl::fs
