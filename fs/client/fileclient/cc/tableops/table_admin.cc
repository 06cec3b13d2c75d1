// What the faces (C and Java) need to create, open and change tables and their families.

#include <cerrno>
#include <climits>
#include <cstring>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsTableAdmin;

}  // namespace

Inode* apiCommonOpenTable(ClusterClient* client, const char* path, char** trailpath, int* err) {
  return client->OpenTable(path, trailpath, err);
}

void apiCommonForgetDirectory(ClusterClient* client, const char* path) {
  if (const char* const slash = path ? strrchr(path, '/') : nullptr) {
    client->fidCache_->DeleteFidCacheEntry(std::string_view(path, slash - path), nullptr);
  }
}

int apiCommonCreateTable(ClusterClient* client, const char* path, FidMsg* fid, const char* user,
                         int mode, const TableAttr* attr, const TableAces* aces,
                         const StringRef* splitKeys, uint32_t numSplitKeys, int auditValue) {
  apiCommonForgetDirectory(client, path);
  FidMsg parent;
  ClientFileAttr parentAttr;
  if (const int err = client->GetParentFid(path, &parent, &parentAttr)) {
    GTRACE(ApiCommon, ERROR,
           "CreateTable failed to get Parent fid for path %s, fid = %llu.%llu.%llu", path,
           FID_ARGS(*fid));
    return err;
  }
  if (parentAttr.fileType != FTDirectory) {
    GTRACE(ApiCommon, ERROR,
           "CreateTable failed invalid parent path not a directory %s, fid = %llu.%llu.%llu", path,
           FID_ARGS(parent));
    return EINVAL;
  }
  const char* const name = strrchr(path, '/') + 1;
  if (!*name) {
    GTRACE(ApiCommon, ERROR,
           "CreateTable failed, Cannot set name for the table %s, fid = %llu.%llu.%llu", path,
           FID_ARGS(*fid));
    return EINVAL;
  }
  if (splitKeys && numSplitKeys > INT_MAX) return EINVAL;
  const int err =
      splitKeys ? client->CreatePreSplitTableRPC(name, &parent, user, mode, attr, aces, splitKeys,
                                                 numSplitKeys, fid, auditValue)
                : client->CreateTableRPC(name, &parent, user, mode, attr, aces, fid, auditValue);
  // The path cache may still have another table at this path, which has been renamed. Drop that
  // after a failure, too: then another client has made the new table.
  client->fidCache_->DeleteFidCacheEntry(path, nullptr);
  return err;
}

int apiCommonCreateColumnFamily(ClusterClient* client, const FidMsg* fid, const char* cfName,
                                const ColumnFamilyAttr* schFamily) {
  return schFamily ? client->CreateColumnFamily(fid, cfName, *schFamily) : EINVAL;
}

int apiCommonModifyColumnFamily(ClusterClient* client, const FidMsg* fid, const char* cfName,
                                const ColumnFamilyAttr* schFamily) {
  return schFamily ? client->ModifyColumnFamily(fid, cfName, *schFamily) : EINVAL;
}

int apiCommonDeleteColumnFamily(ClusterClient* client, const FidMsg* fid, const char* cfName) {
  return client->DeleteColumnFamily(fid, cfName);
}

int apiCommonGetFamilyId(ClusterClient*, Inode* inode, const char* cfName, int* id) {
  uint32_t found;
  const int err = inode->table().GetFamilyId(cfName, &found);
  *id = found;
  return err;
}

char* apiCommonGetFamilyName(ClusterClient*, Inode* inode, int id) {
  const std::optional<std::string> name = inode->table().GetFamilyName(id);
  return name ? strcpy(new char[name->size() + 1], name->c_str()) : nullptr;
}

uint64_t apiCommonGetLastUpdateTime(Inode* inode) {
  return inode->lastUpdateTime();
}

void apiCommonFreeArenas(Arena* head) {
  while (head) {
    GTRACE(ApiCommon, DEBUG, "-- FreeArenas -- delete addr: %p", head);
    delete std::exchange(head, head->getNext());
    ++clientStats().client.aafree;
  }
}

}  // namespace vorl::fs
