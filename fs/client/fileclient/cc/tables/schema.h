#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {

// One version of a table's schema. It is never changed: when the table's schema changes, another
// object takes its place, and a SchemaRef still gives the old version.
struct TableSchema {
  TableSchema() = default;
  TableSchema(const ColumnFamilyScanResponse& scan, const TableAttr& attr);

  // Both answer null if there is no such family.
  const SchemaFamily* FindFamily(uint32_t id) const;
  const SchemaFamily* FindFamily(std::string_view name) const;

  bool loaded = false;
  uint64_t version = 0;
  std::vector<SchemaFamily> families;  // in the server's order
  std::string serialized;              // the server's whole answer, for Java

  // The next four members are only for JSON tables.
  std::map<uint32_t, std::string> cfIdToJsonPath;
  std::map<std::string, uint32_t, std::less<>> jsonPathToId;
  std::vector<uint32_t> sortedCFIds;
  std::vector<uint32_t> clientCompressionTypes;  // of sortedCFIds; empty unless clients compress
};
using SchemaRef = std::shared_ptr<const TableSchema>;

// If a family's document is these three bytes, the family's data is deleted.
inline constexpr std::string_view jsondeleteCFBuf{"\x00\x14\x00", 3};

}  // namespace vorl::fs
