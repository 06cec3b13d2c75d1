#pragma once

#include <forward_list>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/libhbase/connection.h"
#include "fs/client/fileclient/cc/tableops/c_get.h"
#include "fs/common/host/vorl_export.h"

namespace vorl::fs {

// A row that a caller has been handed. It needs nothing of the operation that brought it.
// The caller's, and used by one thread at a time.
class VoduZOResultHandle final : public HandleOfType<VDB_HANDLE_TYPE::RESULT> {
 public:
  VoduZOResultHandle(CachedTable table, std::unique_ptr<VorlCResult> row)
      : vdbInode(std::move(table)), result(std::move(row)) {}

  // For a row whose key is its operation's. `reply` is what its cells point into, if anything.
  void DetachFromOperation(std::shared_ptr<Arena> reply = nullptr) {
    ownKey_ = result->rowKey;
    reply_ = std::move(reply);
  }

  // Records that last as long as this; or null for lack of memory.
  hb_cell_t* allocCells(size_t count);
  // The same for each call.
  const hb_cell_t** getCellsPtr();
  void populate_hb_cell(const VorlCCell& cell, hb_cell_t* record) const;

  const CachedTable vdbInode;
  const std::unique_ptr<VorlCResult> result;

 private:
  std::string ownKey_;  // empty if the row has its own
  std::shared_ptr<Arena> reply_;
  std::forward_list<std::unique_ptr<hb_cell_t[]>> cellsInUse;
  std::unique_ptr<const hb_cell_t*[]> cellsPtr;
};

}  // namespace vorl::fs

namespace vorl::db {

// Names the cell's family by its id, for as long as the table is open. 0, or ENOMEM if it has
// no such family.
VORL_EXPORT int populate_family_name(fs::ClusterClient* client, fs::Inode* inode,
                                     fs::VorlCCell* cell);

}  // namespace vorl::db
