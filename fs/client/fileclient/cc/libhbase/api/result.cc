// Reading results.

#include <cerrno>

#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"

using namespace vorl::fs;

namespace {

// Reads the row key, names and cells of a result. Keys and names are handed out as views of the
// result's own bytes, while cells are copied into hb_cell_t records that come from the result
// handle. A lookup by column first turns the family name into an id through the table's schema,
// then searches the families of the row by that id. What the functions give out depends on the
// handle, so it must not be used after vdb_result_destroy().
constexpr auto ThisFile = TraceFile::ApiResult;

VoduZOResultHandle* ResultOf(vdb_result_t handle) {
  return As<VoduZOResultHandle>(handle, "result handle");
}

template <class Byte>
int32_t GetBytes(vdb_result_t handle, std::string_view VorlCResult::* field, const Byte** bytes,
                 const char* ofBytes, size_t* length, const char* ofLength) {
  auto* const row = ResultOf(handle);
  if (!row || IsNull(bytes, ofBytes) || IsNull(length, ofLength)) return EINVAL;
  // The leading star binds before the pointer to member, so this reads the chosen field of the
  // object behind `result`. The bytes aren't copied and need not end in a null, so callers must
  // use the length.
  const std::string_view found = *row->result.*field;
  *bytes = reinterpret_cast<const Byte*>(found.data());
  *length = found.size();
  return 0;
}

// Programs may look for a family that the table doesn't have, in row after row. So the servers are
// asked only if the cached schema has expired.
int FindFamilyId(const CachedTable& table, std::string_view name, int* id) {
  // An id of 0 means that the name isn't known. A name found here returns at once, with no
  // ConnectionUser and no schema call.
  if ((*id = KnownFamilyId(table->inode, name))) return 0;
  const ConnectionUser user(*table->connection);
  if (user.error()) return user.error();
  table->inode->table().UseCachedOrGetSchema();
  // Looks once more, because the call above may have brought in a newer schema that has the
  // family.
  if ((*id = KnownFamilyId(table->inode, name))) return 0;
  GTRACE(LibHdfsApi, DEBUG, "Invalid column family name %s. err=%d(%lld)", name, ENOENT, ENOENT);
  return ENOENT;
}

int32_t HandOut(VoduZOResultHandle* row, const VorlCCell& cell, const hb_cell_t** out) {
  // The record comes from the row handle, not from the program. The output is written only after
  // the record is filled in.
  hb_cell_t* const record = row->allocCells(1);
  if (!record) {
    GTRACE(LibHdfsApi, ERROR, "Could not create hb_cell_t");
    return ENOMEM;
  }
  row->populate_hb_cell(cell, record);
  *out = record;
  return 0;
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_result_get_key(vdb_result_t result, const byte_t** key, size_t* len) {
  return GetBytes(result, &VorlCResult::rowKey, key, "row key pointer", len, "row key len pointer");
}

int32_t vdb_result_get_table(vdb_result_t result, const char** name, size_t* len) {
  return GetBytes(result, &VorlCResult::tableName, name, "table name pointer", len,
                  "table name len pointer");
}

int32_t vdb_result_get_namespace(vdb_result_t result, const char** ns, size_t* len) {
  return GetBytes(result, &VorlCResult::nsName, ns, "namespace pointer", len,
                  "namespace len pointer");
}

int32_t vdb_result_get_cell_count(vdb_result_t handle, size_t* count) {
  auto* const row = ResultOf(handle);
  if (!row || IsNull(count, "cell count pointer")) return EINVAL;
  *count = row->result->getCellCount();
  return 0;
}

int32_t vdb_result_get_cell(vdb_result_t handle, const byte_t* family, size_t family_len,
                            const byte_t* qualifier, size_t qual_len, const hb_cell_t** out) {
  auto* const row = ResultOf(handle);
  if (!row || IsEmpty(family, family_len, "family name") ||
      IsEmpty(qualifier, qual_len, "qualifier", "qualifier name") ||
      IsNull(out, "cell handle pointer")) {
    return EINVAL;
  }
  const std::string_view name = Name(family, family_len), column = Bytes(qualifier, qual_len);
  int id;
  // A family that the table lacks returns here and leaves the output as it was. If only the cell
  // is missing, the output has been set to null by the time ENOENT is returned.
  if (const int err = FindFamilyId(row->vdbInode, name, &id)) return err;
  *out = nullptr;
  for (const auto& candidate : row->result->columnFamilies) {
    if (candidate->id != id) continue;
    // If this entry doesn't have the column, the loop goes on, so a later entry with the same
    // family id can still match.
    if (VorlCCell cell; candidate->getCell(column, &cell) == 0) return HandOut(row, cell, out);
    GTRACE(LibHdfsApi, DEBUG, "Could not find cell with qualifier %s", column);
  }
  GTRACE(LibHdfsApi, DEBUG, "Could not find cell with family %s, qualifier %s", name, column);
  return ENOENT;
}

int32_t vdb_result_get_cell_at(vdb_result_t handle, size_t index, const hb_cell_t** out) {
  auto* const row = ResultOf(handle);
  if (!row || IsNull(out, "cell handle pointer")) return EINVAL;
  VorlCCell cell;
  // An index above 4294967295 gives ERANGE without asking the result for a cell.
  if (const int err = index > UINT32_MAX ? ERANGE : row->result->getCellAt(index, &cell)) {
    GTRACE(LibHdfsApi, DEBUG, "Could not retrieve cell at %d: %d(%s)", index, err, STRERROR(err));
    return err;
  }
  return HandOut(row, cell, out);
}

int32_t vdb_result_get_cells(vdb_result_t handle, const hb_cell_t*** cells, size_t* count) {
  auto* const row = ResultOf(handle);
  if (!row || IsNull(cells, "cells pointer") || IsNull(count, "number of cells pointer")) {
    return EINVAL;
  }
  *count = 0;
  const hb_cell_t** const pointers = row->getCellsPtr();
  // All records come from one allocation sized by the cell count of the row. The loops below fill
  // one record per cell of each family, so those counts must not add up to more.
  hb_cell_t* const records = pointers ? row->allocCells(row->result->getCellCount()) : nullptr;
  if (!records) {
    GTRACE(LibHdfsApi, ERROR, "Could not create hb_cell_t %s",
           pointers ? "array" : "pointer array");
    // By now the count is already 0, while the array pointer of the program is unchanged.
    return ENOMEM;
  }
  *cells = pointers;
  VorlCCell cell;
  for (const auto& family : row->result->columnFamilies) {
    // `i` starts again for each family, but the count runs on and serves as the index into both
    // arrays. Families with 2 and 3 cells fill records 0 to 4, and the count ends at 5.
    for (uint32_t i = 0; i < family->getCellCount(); ++i, ++*count) {
      family->getCellAt(i, &cell);
      row->populate_hb_cell(cell, &records[*count]);
      pointers[*count] = &records[*count];
    }
  }
  return 0;
}

// Deletes at once, with no idle check like the one for mutations. A null handle gives EINVAL.
int32_t vdb_result_destroy(vdb_result_t handle) {
  auto* const row = ResultOf(handle);
  if (!row) return EINVAL;
  delete row;
  return 0;
}

}  // namespace vorl::bodies
