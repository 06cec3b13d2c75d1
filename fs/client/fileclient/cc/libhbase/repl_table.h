#pragma once

#include <cstddef>
#include <string>

#include "fs/client/fileclient/cc/libhbase/connection.h"
#include "fs/common/host/vorl_export.h"

namespace vorl::fs {

// With its terminator, for a cluster's name and for a path in it.
constexpr size_t ReplPathRoom = 4096;

// A table of any cluster that replication is about, open for one request at most. Lives on
// its user's stack.
struct ReplTable {
  ReplTable() = default;
  ReplTable(const ReplTable&) = delete;
  ~ReplTable();

  // "/vorl/CLUSTER/PATH", or a path of the default cluster. False if it names no table, or is
  // too long.
  bool Parse(const char* rawPath);
  // As the connection's user. 0, why he can't be bound, or else `notOpened`.
  int Open(const VoduZOConnectionHandle& connection, int notOpened);

  std::string cluster;
  std::string path;
  ClusterClient* client = nullptr;
  Inode* inode = nullptr;
};

}  // namespace vorl::fs

namespace vorl::db {

// ReplTable::Parse, into buffers of ReplPathRoom bytes. 0 or -1.
VORL_EXPORT int vdb_set_cluster_table(const char* rawPath, char* cluster, char* path);
// Opens it as the thread's user. The caller closes it.
VORL_EXPORT int vdb_set_client_inode(const char* cluster, const char* path,
                                     fs::ClusterClient** client, fs::Inode** inode);

}  // namespace vorl::db
