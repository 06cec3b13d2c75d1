#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/server/db/cyclic_search.h"

namespace vorl::fs {

// Collects the range of the cells' timestamps for each column family of a
// spill.
class FamilyInfoBuilder {
 public:
  struct Info {
    int familyId;
    DBTimeRange timeRange = {};
  };

  explicit FamilyInfoBuilder(std::span<const uint32_t> familyIds) {
    families_.reserve(familyIds.size());
    for (const uint32_t id : familyIds) families_.push_back({static_cast<int>(id)});
  }

  // Answers null if the constructor didn't get this family's id.
  Info* Get(int familyId) {
    return FindCyclic(families_, &hint_, [&](const Info& one) { return one.familyId == familyId; });
  }

  void Widen(int familyId, const DBTimeRange& by) {
    Info* const info = Get(familyId);
    if (!info || by.mints_ > by.maxts_) return;
    info->timeRange.Widen(by.mints_);
    info->timeRange.Widen(by.maxts_);
  }
  void Widen(const FamilyInfoBuilder& by) {
    for (const Info& info : by.families_) Widen(info.familyId, info.timeRange);
  }

 private:
  std::vector<Info> families_;
  int hint_ = 0;
};

// The range for a cell whose timestamp the server will choose: it may be any.
inline constexpr DBTimeRange AnyServerTime = {0, INT64_MAX};

}  // namespace vorl::fs
