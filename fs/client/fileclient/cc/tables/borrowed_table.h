#pragma once

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {

// A reference to a table for the length of some other business. It is closed without a
// flush, which would take a sticky error from those whom it concerns.
class BorrowedTable {
 public:
  // Takes over a reference; null is none.
  explicit BorrowedTable(Inode* inode) : inode_(inode) {}
  // Asks no server, so the inode may have no attributes.
  BorrowedTable(ClusterClient* client, const Fid& fid)
      : inode_(client->itab_->CreateOrUpdate(fid, nullptr, nullptr, /*getRef=*/true, false, false,
                                             nullptr, /*isTable=*/true)) {}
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
