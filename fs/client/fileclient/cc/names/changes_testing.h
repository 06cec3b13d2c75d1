/*
 * Gives the tests of changing names a client on a small cluster and short calls for its
 * operations. The calls act through the client, while `files_` shows the tree as the servers have
 * it, so that a test can compare the two. Look-ups and new directories leave their fid in `fid_`,
 * and List fills `listed_`; the next such call overwrites them.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

using Names = std::vector<std::string>;

class Changes : public testing::Test, protected ClientRig {
 protected:
  explicit Changes(int servers = 1) : ClientRig({.servers = servers}) {}

  int Create(const char* name, const char* path = nullptr) {
    ClientFileAttr wanted, got;
    wanted.mode = 0644;
    int err = -1;
    Inode* const inode = client_->Create(&root_, name, &wanted, path, &err, &got);
    // Create hands out an open inode for EEXIST too, and it must be closed as after success.
    EXPECT_EQ(inode != nullptr, err == 0 || err == EEXIST);
    if (inode) client_->Close(inode, false);
    return err;
  }

  int Mkdirs(const char* parent, const char* child = nullptr) {
    return client_->TraverseAndCreateDirs(parent, child, {.mode = 0755}, &fid_);
  }

  int Lookup(const char* path, bool follow = true) {
    return client_->LookupFid(path, &fid_, follow);
  }

  int List(const char* path) {
    const FidMsg dir = files_.FidOf(path);
    listed_.clear();
    return client_->Readdir(&dir, path, &listed_);
  }

  bool Cached(const char* path) {
    Fid fid;
    return client_->fidCache_->GetFidFromCache(path, &fid);
  }
  void Purge(const char* prefix) { client_->fidCache_->PurgeFidCacheEntries(1, &prefix); }

  int RemoveTree(bool batched, const char* name) {
    return batched ? client_->RmdirsBatched(&root_, name) : client_->Rmdirs(&root_, name);
  }

  standin::FileTree& files_ = cluster_.files();
  // Initialized from files_, so it has to be declared after it.
  const FidMsg root_ = files_.FidOf("/");
  FidMsg fid_;
  std::vector<ClientFileAttr> listed_;
};

}  // namespace vorl::fs
