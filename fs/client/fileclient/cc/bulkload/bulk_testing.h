#pragma once

#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/bulkload/bulk_loader.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {

// The cells of a family that has only the column "q".
inline std::string OneCell(std::string_view value, int64_t timestamp = kRowColDefaultVersion) {
  std::string stream;
  RowColEncoder encoder;
  encoder.Init(AppendToString, &stream);
  encoder.PutColumn("q", 1);
  encoder.PutValue(timestamp, true);
  encoder.PutBinary(value.data(), value.size());
  return stream;
}

using RowValues = std::vector<std::pair<int, std::string>>;  // each with the id of its family

inline int Append(BulkLoader* loader, const std::string& key, const RowValues& values,
                  const DBTimeRange& told = {}) {
  BulkLoadRow row;
  row.key = StringRef(key);
  row.nFam = values.size();
  for (int i = 0; i < std::min(row.nFam, BulkLoadRow::MaxFamilies); ++i) {
    const auto& [id, value] = values[i];
    row.famInfos[i] = {id, static_cast<int>(value.size()), StringRef(value), told};
  }
  return loader->AppendRow(&row);
}

struct BulkRig : TableRig {
  using TableRig::TableRig;

  // Makes a table for a load. It has the families "f" and "g", unless `options` has others or is
  // for documents.
  Inode* TableToLoad(bool full, standin::TableOptions options = {}) {
    if (options.families.empty() && !options.json) options.families = {{"f"}, {"g"}};
    options.attr.set_bulkload(full);
    return MakeTable("/t" + std::to_string(open_.size()), options);
  }

  static int ImportProcedure(bool full) { return full ? ImportSegmentProc : ImportBucketProc; }
  int Files() { return Calls(CreateDanglingWithTimeoutProc); }
  int Imports() { return TableCalls(ImportSegmentProc) + TableCalls(ImportBucketProc); }

  void ExpectNoComplaints() {
    for (int i = 0; i < options_.servers; ++i) {
      EXPECT_EQ(std::vector<std::string>{}, cluster_.server(i).Complaints());
    }
  }
};

}  // namespace vorl::fs
