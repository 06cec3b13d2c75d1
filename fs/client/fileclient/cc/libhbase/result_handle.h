#pragma once

#include <forward_list>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/libhbase/connection.h"
#include "fs/client/fileclient/cc/tableops/c_get.h"
#include "fs/common/host/vorl_export.h"

namespace vorl::fs {

// A row that the program has received. It doesn't need the operation that it came from.
//
// Belongs to the program, and is used by one thread at a time.
class VoduZOResultHandle final : public HandleOfType<VDB_HANDLE_TYPE::RESULT> {
 public:
  VoduZOResultHandle(CachedTable table, std::unique_ptr<VorlCResult> row)
      : vdbInode(std::move(table)), result(std::move(row)) {}

  // Call this if the row's key points into its operation: the cells get a copy of the key. `reply`
  // is the memory that the cells point into, or null.
  void DetachFromOperation(std::shared_ptr<Arena> reply = nullptr) {
    ownKey_ = result->rowKey;
    reply_ = std::move(reply);
  }

  // Makes `count` empty records, which last as long as this result. Null for lack of memory.
  hb_cell_t* allocCells(size_t count);
  // An array of a pointer for each cell; every call gives the same one. Null for lack of memory.
  const hb_cell_t** getCellsPtr();
  void populate_hb_cell(const VorlCCell& cell, hb_cell_t* record) const;

  const CachedTable vdbInode;
  const std::unique_ptr<VorlCResult> result;

 private:
  std::string ownKey_;  // the copy of the key; empty if the row itself has one
  std::shared_ptr<Arena> reply_;
  std::forward_list<std::unique_ptr<hb_cell_t[]>> cellsInUse;
  std::unique_ptr<const hb_cell_t*[]> cellsPtr;
};

}  // namespace vorl::fs

namespace vorl::db {

// Sets the name of the cell's family from its id. The name is good for as long as the table is
// open. Answers 0, or ENOMEM if the table has no such family.
VORL_EXPORT int populate_family_name(fs::ClusterClient* client, fs::Inode* inode,
                                     fs::VorlCCell* cell);

}  // namespace vorl::db
