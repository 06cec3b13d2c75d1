#pragma once

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {

// A reference to an open table, for as long as this object lives. Closes the table without a flush:
// a flush would take the table's sticky error, which is for the next put or flush of whatever else
// in this process has the table open.
class BorrowedTable {
 public:
  // Takes over the caller's reference. `inode` may be null.
  explicit BorrowedTable(Inode* inode) : inode_(inode) {}
  // Opens the table without asking a server, so the inode may have no attributes.
  BorrowedTable(ClusterClient* client, const Fid& fid)
      : inode_(client->itab_->CreateOrUpdate(fid, {.getRef = true})) {}
  ~BorrowedTable() {
    if (inode_) inode_->iTab()->Release(inode_);
  }
  BorrowedTable(const BorrowedTable&) = delete;
  BorrowedTable& operator=(const BorrowedTable&) = delete;

  explicit operator bool() const { return inode_ != nullptr; }
  Inode* inode() const { return inode_; }
  TableState* operator->() const { return &inode_->table(); }

 private:
  Inode* const inode_;
};

}  // namespace vorl::fs
