#pragma once

#include <functional>
#include <string_view>

#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/common/quibra/quibrakeyformat.h"

namespace vorl::fs {

class Arena;
class FilterMsg;
class JsonRecord;
struct ScannedRow;

// Calls `visit` for the rows of a range that pass `filter`, in the order of their keys, until it
// answers other than 0. The result is that answer, or the scan's error as a positive code.
// `purpose` ends the line in the log if the scan can't begin.
int ScanKeyRange(StreamScope& stream, const QuibraKeyFormat::Range& range, const FilterMsg& filter,
                 const std::string& purpose, const std::function<int(const ScannedRow&)>& visit);

// Decodes a row. The record lies in the arena and points into the row. Null if the row can't be
// decoded.
JsonRecord* DecodeScannedRow(const StreamScope& stream, const ScannedRow& row, Arena* arena);

}  // namespace vorl::fs
