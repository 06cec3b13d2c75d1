#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/server/db/cyclic_search.h"

namespace vorl::fs {

// The timestamps of a spill's cells, family by family.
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

  // Null for a family that it wasn't made with.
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

// What a cell may turn out to have that leaves its timestamp to the server.
inline constexpr DBTimeRange AnyServerTime = {0, INT64_MAX};

}  // namespace vorl::fs
