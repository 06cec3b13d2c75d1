#include "fs/client/fileclient/cc/libhbase/result_handle.h"

#include <cerrno>
#include <new>

#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {
namespace {

// The pointers in an hb_cell_t aren't constant, because programs fill in such records, too.
void Point(std::string_view bytes, byte_t** pointer, size_t* length) {
  *pointer = reinterpret_cast<byte_t*>(const_cast<char*>(bytes.data()));
  *length = bytes.size();
}

}  // namespace

hb_cell_t* VoduZOResultHandle::allocCells(size_t count) {
  std::unique_ptr<hb_cell_t[]> cells(new (std::nothrow) hb_cell_t[count]());
  return cells ? cellsInUse.emplace_front(std::move(cells)).get() : nullptr;
}

const hb_cell_t** VoduZOResultHandle::getCellsPtr() {
  if (!cellsPtr) cellsPtr.reset(new (std::nothrow) const hb_cell_t*[result->getCellCount()]());
  return cellsPtr.get();
}

void VoduZOResultHandle::populate_hb_cell(const VorlCCell& cell, hb_cell_t* record) const {
  Point(ownKey_.empty() ? result->rowKey : ownKey_, &record->row, &record->row_len);
  Point(cell.family, &record->family, &record->family_len);
  Point(cell.qualifier, &record->qualifier, &record->qualifier_len);
  Point(cell.value, &record->value, &record->value_len);
  record->ts = cell.ts;
}

}  // namespace vorl::fs

int vorl::db::populate_family_name(fs::ClusterClient*, fs::Inode* inode, fs::VorlCCell* cell) {
  const std::string* const name = inode->table().GetKeptFamilyName(cell->familyId);
  if (!name) return ENOMEM;
  cell->family = *name;
  cell->CopyIfWanted();
  return 0;
}
