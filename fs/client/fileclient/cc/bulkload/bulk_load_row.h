#pragma once

#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/common/string_ref.h"

namespace vorl::fs {

// A row for the bulk loader. The caller owns all bytes that it points to.
struct BulkLoadRow {
  static constexpr int MaxFamilies = 64;

  struct FamilyInfo {
    int id = 0;
    int len = 0;
    StringRef data;  // a cell stream, or a document
    // The range of the timestamps, without cells whose version the server chooses.
    DBTimeRange timeRange;
  };

  StringRef key;
  int nFam = 0;
  FamilyInfo famInfos[MaxFamilies];
};

}  // namespace vorl::fs
