// Making tables.

#include <cerrno>

#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"
#include "fs/common/string_ref.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesCreateTable;
constexpr RequestPolicy CreatePolicy = TableRequest(TableCreateProc, "TableCreateProc");

TableCreateRequest NewTable(const FidMsg& parent, const SetattrMsg& sattr, const TableAttr* attr,
                            const TableAces* aces, int auditValue) {
  TableCreateRequest request;
  *request.mutable_parent() = parent;
  *request.mutable_sattr() = sattr;
  if (auditValue != -1) request.mutable_sattr()->set_audit(auditValue == 1);
  if (attr) *request.mutable_tattr() = *attr;
  if (aces) *request.mutable_tableaces() = *aces;
  return request;
}

// Makes a tablet from each split key to the next. Each request names the container of the tablet
// before it, so that neighbours lie in different containers.
int CraftTablets(ClusterClient* client, const FidMsg& parent, const TableCreateResponse& table,
                 const TableAttr* attr, const StringRef* splitKeys, int numSplits) {
  TabletCraftRequest request;
  *request.mutable_table() = table.child();
  if (attr) *request.mutable_tattr() = *attr;
  request.set_prevcid(table.tablet().cid());
  for (int i = 0; i < numSplits; ++i) {
    GTRACE(Client, DEBUG, "Creating tablet for split %lld", i);
    request.set_startkey(splitKeys[i].ToString());
    request.clear_endkey();
    if (i + 1 < numSplits) request.set_endkey(splitKeys[i + 1].ToString());
    TabletCraftResponse reply;
    if (const int err = SendAsCaller(client, TableRequest(TabletCraftProc, "TabletCraftProc"),
                                     parent, &request, &reply)) {
      return err;
    }
    request.set_prevcid(reply.tablet().cid());
  }
  return 0;
}

}  // namespace

int ClusterClient::CreateTableRPC(const char* tableName, const FidMsg* parentFid,
                                  const char* userName, int mode, const TableAttr* attr,
                                  const TableAces* aces, FidMsg* tableFid, int auditValue) {
  if (!tableName) return EINVAL;
  GTRACE(Client, DEBUG, "-- Enter CreateTable -- table %s, pfid %llu.%llu.%llu", tableName,
         FID_ARGS(*parentFid));
  TableCreateRequest request = NewTable(*parentFid, {}, attr, aces, auditValue);
  request.set_name(tableName);
  request.mutable_sattr()->set_mode(mode);
  TableCreateResponse reply;
  int err = AddCredentials(request.mutable_creds(), userName, request.mutable_sattr());
  if (err == 0) err = Send(this, CreatePolicy, *parentFid, request, &reply);
  if (err) {
    GTRACE(Client, ERROR, "CreateTable failed for table %s, error %s(%lld) for fid %llu.%llu.%llu",
           tableName, STRERROR(err), err, FID_ARGS(*parentFid));
  }
  GTRACE(Client, DEBUG, "-- Exit CreateTable -- table %s, pfid %llu.%llu.%llu, error = %lld",
         tableName, FID_ARGS(*parentFid), err);
  if (err == 0) *tableFid = reply.child();
  return err;
}

int ClusterClient::CreatePreSplitTableRPC(const char* tableName, const FidMsg* parentFid,
                                          const char* userName, int mode, const TableAttr* attr,
                                          const TableAces* aces, const StringRef* splitKeys,
                                          int numSplits, FidMsg* tableFid, int auditValue) {
  SetattrMsg sattr;
  sattr.set_mode(mode);
  CredentialsMsg owner;
  if (const int err = AddCredentials(&owner, userName, &sattr)) return err;
  FidMsg table;
  if (const int err = CreatePreSplitOrphanTable(tableName, parentFid, sattr, attr, aces, splitKeys,
                                                numSplits, &table, auditValue)) {
    return err;
  }
  if (const int err = DirConnectTable(parentFid, tableName, &table)) return err;
  *tableFid = table;
  return 0;
}

int ClusterClient::CreatePreSplitOrphanTable(const char* tableName, const FidMsg* parentFid,
                                             const SetattrMsg& sattr, const TableAttr* attr,
                                             const TableAces* aces, const StringRef* splitKeys,
                                             int numSplits, FidMsg* tableFid, int auditValue) {
  if (!tableName || numSplits < 0 || (numSplits > 0 && !splitKeys)) return EINVAL;
  const FidMsg& parent = *parentFid;
  GTRACE(Client, DEBUG, "-- Enter CreatePreSplitTable -- table %s, pfid %llu.%llu.%llu", tableName,
         FID_ARGS(parent));
  for (int i = 0; i + 1 < numSplits; ++i) {
    if (splitKeys[i + 1] > splitKeys[i]) continue;
    GTRACE(Client, ERROR,
           "CreatePreSplitTable tableName %s, pfid %llu.%llu.%llu splitKeys not sorted, key at idx "
           "%lld <= key at idx %lld",
           tableName, FID_ARGS(parent), i + 1, i);
    return EINVAL;
  }

  TableCreateRequest request = NewTable(parent, sattr, attr, aces, auditValue);
  request.set_skipdirconnect(true);
  if (numSplits > 0) request.set_endkeyforinitialtablet(splitKeys[0].ToString());
  TableCreateResponse reply;
  if (const int err = SendAsCaller(this, CreatePolicy, parent, &request, &reply)) {
    GTRACE(Client, ERROR, "CreateTable failed tableName %s, pfid %llu.%llu.%llu, error = %lld",
           tableName, FID_ARGS(parent), err);
    return err;
  }
  if (const int err = CraftTablets(this, parent, reply, attr, splitKeys, numSplits)) {
    GTRACE(Client, ERROR, "CreateTablet failed tableName %s, pfid %llu.%llu.%llu, error = %lld",
           tableName, FID_ARGS(parent), err);
    return err;
  }
  GTRACE(Client, DEBUG,
         "-- Exit CreatePreSplitTable -- table %s, pfid %llu.%llu.%llu, error = %lld", tableName,
         FID_ARGS(parent), 0);
  *tableFid = reply.child();
  return 0;
}

int ClusterClient::DirConnectTable(const FidMsg* parentFid, const char* tableName,
                                   const FidMsg* tableFid) {
  if (!tableName) return EINVAL;
  RequestPolicy policy = TableRequest(DirConnectProc, "DirConnectProc");
  policy.program = FileServerProgramId;
  DirConnectRequest request;
  *request.mutable_parent() = *parentFid;
  *request.mutable_child() = *tableFid;
  request.set_name(tableName);
  DirConnectResponse reply;
  const int err = SendAsCaller(this, policy, *parentFid, &request, &reply);
  if (err) {
    GTRACE(Client, ERROR, "DirConnect failed for table %s, pfid %llu.%llu.%llu, error = %lld",
           tableName, FID_ARGS(*parentFid), err);
  }
  return err;
}

}  // namespace vorl::fs
