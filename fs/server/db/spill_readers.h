#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/cells/row_records.h"

// The types for those functions of Spill (spill.h) that read stored spills, and one more such
// function.
namespace vorl::fs {

class KvMsg;
class SpillMapEntry;

// The times that a read wants, family by family.
struct TimeConstraint {
  struct Info {
    int familyId = 0;
    DBTimeRange timeRange = {};
    bool overlaps = false;
  };

  std::vector<Info> families_;
};

// The families that a read wants. The caller owns the list.
struct ReadConstraint {
  std::span<const FamilyConstraint> families;
};

// Reads a record of a spill map into `e`. Call this first with the entry of the spill `index`, and
// then with the extension of that entry, if it has one. Answers false if the record belongs to
// another spill, or if it is bad, which is logged.
bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e);

}  // namespace vorl::fs
