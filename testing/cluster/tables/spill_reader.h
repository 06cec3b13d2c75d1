#pragma once

#include <cstdint>
#include <deque>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "testing/cluster/tables/rows.h"

// Reads a spill file as a table server does. This code shares nothing with the library that writes
// such files. It is strict, for no real server is at hand to refuse a wrong file.
//
//   0        "SPIL", K (4 bytes), the spill's index (1), S (2), 0 (1); little-endian
//   12       key index, K bytes: index block, data blocks, an empty block
//   12 + K   SpillMapEntry, S bytes; in a sorted bucket the bloom filter follows
//   512 KiB  a region for each family; behind a longer index, from the next 64 KiB on
//
// The reader takes only files of one spill, whose key entries have version 1 or 2.
namespace vorl::fs::standin {

// Says what is wrong with a file or a request.
struct SpillBreach : std::runtime_error {
  using runtime_error::runtime_error;
};

class SpillReader {
 public:
  // Checks the whole file, and throws SpillBreach if anything is wrong. The bytes must outlive this
  // reader. Of the schema it uses only `attr.json` and the families' ids and compression.
  SpillReader(std::string_view file, const Schema& schema);

  const SpillMapEntry& entry() const { return entry_; }
  const std::vector<RowWrite>& rows() const { return rows_; }

  // These throw unless what a request says of the file is true.
  void CheckKeys(std::string_view startKey, std::string_view endKey) const;
  void CheckEntry(const SpillMapEntry& sent) const;

 private:
  struct Region {
    const SpillMapEntry::FamilyEntry* family;
    std::string_view left;  // bytes that no row has referred to yet
    bool hasValues = false;
  };

  void ReadRegions(std::string_view file, uint64_t indexEnd, uint64_t reserved);
  void ReadKeyIndex(std::string_view index);
  void ReadRow(std::string key, std::string_view keyEntry);
  Region& RegionOf(int family);
  void CheckCells(const FamilyBytes& value);
  void CheckMetaInfo(std::string_view record, std::string_view document) const;

  const Schema& schema_;
  SpillMapEntry entry_;
  uint32_t smeSize_ = 0;
  std::vector<Region> regions_;
  std::deque<std::string> keys_;
  std::vector<RowWrite> rows_;
};

// Whether a bloom filter has all bits of a key.
bool BloomHas(std::string_view filter, uint32_t bitsPerKey, std::string_view key);

}  // namespace vorl::fs::standin
