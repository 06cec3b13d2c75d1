#pragma once

#include "fs/client/fileclient/cc/data/inodetab.h"

namespace vorl::fs {

// Keeps an inode alive for a native call, even if Java closes the file or table meanwhile. The
// client must outlive this object.
class PinnedInode {
 public:
  // Pins nothing unless `inode` is valid. It may be null.
  explicit PinnedInode(Inode* inode) {
    if (!inode || !inode->valid()) return;
    // The inode is looked up by its fid. That is safe even if the file was closed and is only
    // cached now.
    Inode* const found = inode->iTab()->PinIfCached(inode->primaryFid());
    if (found == inode) {
      inode_ = inode;
    } else if (found) {
      found->iTab()->Unpin(found);
    }
  }
  ~PinnedInode() {
    if (inode_) inode_->iTab()->Unpin(inode_);
  }
  PinnedInode(const PinnedInode&) = delete;
  PinnedInode& operator=(const PinnedInode&) = delete;

  explicit operator bool() const { return inode_ != nullptr; }
  Inode* inode() const { return inode_; }

 private:
  Inode* inode_ = nullptr;
};

}  // namespace vorl::fs
