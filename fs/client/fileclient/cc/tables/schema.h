#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {

// One version of a table's schema. Never changed: who holds it sees one version
// throughout, whatever the table does meanwhile.
struct TableSchema {
  TableSchema() = default;
  TableSchema(const ColumnFamilyScanResponse& scan, const TableAttr& attr);

  // Null for one that it doesn't have.
  const SchemaFamily* FindFamily(uint32_t id) const;
  const SchemaFamily* FindFamily(std::string_view name) const;

  bool loaded = false;
  uint64_t version = 0;
  std::vector<SchemaFamily> families;  // in the server's order
  std::string serialized;              // the server's whole answer, for Java

  // Of a JSON table only.
  std::map<uint32_t, std::string> cfIdToJsonPath;
  std::map<std::string, uint32_t, std::less<>> jsonPathToId;
  std::vector<uint32_t> sortedCFIds;
  std::vector<uint32_t> clientCompressionTypes;  // beside these, if the client compresses
};
using SchemaRef = std::shared_ptr<const TableSchema>;

// As the document of a family, this deletes it.
inline constexpr std::string_view jsondeleteCFBuf{"\x00\x14\x00", 3};

}  // namespace vorl::fs
