#pragma once

#include <algorithm>
#include <compare>
#include <span>

#include "fs/common/rowfmt/cells/rowcol_time.h"
#include "fs/common/string_ref.h"

// Small records about rows and their families.
namespace vorl::fs {

// A range of cell timestamps, both ends included. Empty at first.
struct DBTimeRange {
  int64_t mints_ = INT64_MAX;
  int64_t maxts_ = INT64_MIN;

  void Widen(int64_t cellTS) {
    mints_ = std::min(mints_, cellTS);
    maxts_ = std::max(maxts_, cellTS);
  }
};

struct RowColEntryTime {
  int64_t entryTS = 0;
  uint32_t msUniq = 0;

  friend auto operator<=>(const RowColEntryTime&, const RowColEntryTime&) = default;
};

// One cell, as a filter sees it. Its bytes belong to the row.
struct KeyValue {
  int familyId_ = 0;
  StringRef qualifier_;
  StringRef value_;
  int64_t version_ = 0;
};

// What a reader wants of a column family: the fields at these paths, in ascending order. The paths
// belong to the reader.
struct FamilyConstraint {
  int32_t familyId = 0;
  std::span<const StringRef> fields;
};

}  // namespace vorl::fs
