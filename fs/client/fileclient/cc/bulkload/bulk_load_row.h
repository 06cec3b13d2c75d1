#pragma once

#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/common/string_ref.h"

namespace vorl::fs {

// A row on its way into the bulk loader. All its bytes are the caller's.
struct BulkLoadRow {
  static constexpr int MaxFamilies = 64;

  struct FamilyInfo {
    int id = 0;
    int len = 0;
    StringRef data;         // a cell stream, or a document
    DBTimeRange timeRange;  // without cells that leave their version to the server
  };

  StringRef key;
  int nFam = 0;
  FamilyInfo famInfos[MaxFamilies];
};

}  // namespace vorl::fs
