#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/cells/row_records.h"

// What the readers among the members of Spill (spill.h) take, and one more of them.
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

// The families that a read wants. Borrowed.
struct ReadConstraint {
  std::span<const FamilyConstraint> families;
};

// Takes a record of a spill map into `e`: first the entry of spill `index`, then its
// extension. False for a record of another spill, and for a bad one, which is logged.
bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e);

}  // namespace vorl::fs
