#include "fs/client/fileclient/cc/libhbase/repl_table.h"

#include <cstdlib>
#include <cstring>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"

namespace vorl::fs {

// Closes the table without a flush. A flush would take the table's sticky error, which is for the
// next put or flush of whatever else in this process has the table open.
ReplTable::~ReplTable() {
  if (inode) client->Close(inode, /*flush=*/false);
  if (client) ReleaseConnection(client);
}

bool ReplTable::Parse(const char* rawPath) {
  constexpr std::string_view Clusters = "/vorl/";
  const MallocedText name(parseClusterName(rawPath));
  if (!name) return false;
  cluster = name.get();
  path = rawPath;
  if (path.starts_with(Clusters))
    path.erase(0, path.find(cluster, Clusters.size()) + cluster.size());
  return path.find_first_not_of('/') != path.npos && cluster.size() < ReplPathRoom &&
         path.size() < ReplPathRoom;
}

int ReplTable::Open(const VoduZOConnectionHandle& connection, int notOpened) {
  if (!(client = GetClusterClient(cluster.c_str(), nullptr))) return notOpened;
  const ConnectionUser user(connection, client);
  if (user.error()) return user.error();
  int err = 0;
  inode = apiCommonOpenTable(client, path.c_str(), nullptr, &err);
  return inode ? 0 : notOpened;
}

}  // namespace vorl::fs

int vorl::db::vdb_set_cluster_table(const char* rawPath, char* cluster, char* path) {
  fs::ReplTable table;
  if (!rawPath || !table.Parse(rawPath)) return -1;
  strcpy(cluster, table.cluster.c_str());
  strcpy(path, table.path.c_str());
  return 0;
}

int vorl::db::vdb_set_client_inode(const char* cluster, const char* path,
                                   fs::ClusterClient** client, fs::Inode** inode) {
  int err = 0;
  if ((*client = fs::GetClusterClient(cluster, &err))) {
    *inode = fs::apiCommonOpenTable(*client, path, nullptr, &err);
  }
  return std::abs(err);
}
