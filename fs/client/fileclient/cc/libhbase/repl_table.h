#pragma once

#include <cstddef>
#include <string>

#include "fs/client/fileclient/cc/libhbase/connection.h"
#include "fs/common/host/vorl_export.h"

namespace vorl::fs {

// The bytes that a buffer for a cluster's name or for a path needs, with the terminator.
constexpr size_t ReplPathRoom = 4096;

// A table that a replication request names, in any cluster. Lives on the stack, for one request at
// most, and closes the table at its end.
struct ReplTable {
  ReplTable() = default;
  ReplTable(const ReplTable&) = delete;
  ~ReplTable();

  // Sets `cluster` and `path`. `rawPath` is "/vorl/CLUSTER/PATH", or a path of the default cluster.
  // False if it names no table, or is too long.
  bool Parse(const char* rawPath);
  // Opens the table as the connection's user. Answers 0, the error if this user can't be bound to
  // the thread, or `notOpened` after any other failure.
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
// Opens the table as the user that the thread is bound to. The caller must close `*inode`.
VORL_EXPORT int vdb_set_client_inode(const char* cluster, const char* path,
                                     fs::ClusterClient** client, fs::Inode** inode);

}  // namespace vorl::db
