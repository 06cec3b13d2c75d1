// Opening tables.

#include <cerrno>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tables/put_flusher.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesOpenTable;
constexpr size_t LongestName = 254;

}  // namespace

Inode* ClusterClient::OpenTableWithFid(const FidMsg* fid, ClientFileAttr* fattr, int* err) {
  GTRACE(Client, DEBUG, "-- Enter OpenTableWithFid -- %llu.%llu.%llu", FID_ARGS(*fid));
  FidMsg table = *fid;
  ClientFileAttr own;
  if (!fattr) fattr = &own;
  *err = fattr->valid ? 0 : GetAttr(&table, fattr);
  if (*err == 0 && !fattr->IsTable()) *err = EINVAL;
  if (*err) return nullptr;

  InodeRef inode(
      itab_->CreateOrUpdate(table, {.fattr = fattr, .getRef = true, .updateIfCreated = true}));
  if (!inode) {
    *err = ENFILE;
    return nullptr;
  }
  GTRACE(Client, DEBUG, "OpenTableWithFid for %s table %llu.%llu.%llu",
         fattr->filesubType == FSTKvTable ? "primary" : "index", FID_ARGS(table));
  if ((*err = CodeOf([&] { return inode->table().UseCachedOrGetSchema(); }))) {
    GTRACE(Client, ERROR,
           "Failed to update schema information for table fid = %llu.%llu.%llu, error = %lld",
           FID_ARGS(table), *err);
    return nullptr;
  }
  if (!rootVolumeName_.empty()) putFlusher_->StartPeriodicFlusher();
  GTRACE(Client, DEBUG, "-- Exit OpenTableWithFid -- %llu.%llu.%llu err=%lld", FID_ARGS(table), 0);
  return inode.release();
}

Inode* ClusterClient::OpenTable(const char* path, char** trailpath, int* err) {
  GTRACE(Client, DEBUG, "-- Enter OpenTable -- path %s, clusterclient %p", path, this);
  for (bool first = true;; first = false) {
    // The caller may keep this table open for good. So the cached answer is dropped: another table
    // may have taken the path over some seconds ago.
    fidCache_->DeleteFidCacheEntry(path, nullptr);
    FidMsg fid;
    ClientFileAttr fattr;
    if ((*err = LookupFid(path, &fid, /*resolve_last=*/true,
                          {.trailpath = trailpath, .fattr = &fattr}))) {
      GTRACE(Client, DEBUG,
             "OpenTable failed for path %s, LookupFid error %s(%lld) for fid %llu.%llu.%llu", path,
             STRERROR(*err), *err, FID_ARGS(fid));
      return nullptr;
    }
    if (Inode* const inode = OpenTableWithFid(&fid, &fattr, err)) {
      const std::string_view name = std::string_view(path).substr(0, LongestName);
      if ((*err = CodeOf([&] { return inode->SetName(name), 0; }))) {
        Close(inode, /*flush=*/false);
        return nullptr;
      }
      GTRACE(Client, DEBUG, "-- Exit OpenTable -- %s, allocated inode %p", path, inode);
      return inode;
    }
    if (!first || (*err != ENOENT && *err != ESTALE)) {
      GTRACE(Client, ERROR,
             "OpenTable failed for path %s, OpenTableWithFid error %s(%lld) for fid %llu.%llu.%llu",
             path, STRERROR(*err), *err, FID_ARGS(fid));
      return nullptr;
    }
    fidCache_->ForgetStale(path, fid);
  }
}

int LookUpAnew(ClusterClient* client, std::string_view path, FidMsg* now, ClientFileAttr* attr) {
  return client->LookupFid(std::string(path).c_str(), now, /*resolve_last=*/true,
                           {.skipsCache = true, .fattr = attr});
}

int JudgeTableError(Inode* table, std::string_view path, int err) {
  if (err != -ENOENT) return err;
  FidMsg now;
  const int walkErr = LookUpAnew(table->iTab()->client(), path, &now);
  return walkErr == 0 && Fid(now).cid() != table->primaryFid().cid() ? ESTALE : err;
}

int JudgeTableError(Inode* table, int err) {
  if (err != -ENOENT) return err;
  const std::string name = table->name();
  // A name may have been cut, and after a rename it is no path any more. Such names are of no use.
  const bool isPath = name.size() < LongestName && name.starts_with('/');
  return isPath ? JudgeTableError(table, name, err) : err;
}

int ClusterClient::FetchOpenTableAttrs(const FidMsg* table, bool wantAttrs, bool wantStats,
                                       GetTableOpenAttrsResponse* resp) {
  GTRACE(Client, DEBUG, "-- Enter FetchTableOpenAttrs -- table %llu.%llu.%llu", FID_ARGS(*table));
  GetTableOpenAttrsRequest request;
  *request.mutable_table() = *table;
  request.set_wantbasicattrs(wantAttrs);
  request.set_wantbasicstats(wantStats);
  const int err = SendAsCaller(this, TableRequest(GetTableOpenAttrsProc, "GetTableOpenAttrsProc"),
                               *table, &request, resp);
  if (err) {
    GTRACE(Client, ERROR, "FetchOpenTableAttrs failed for fid %llu.%llu.%llu", FID_ARGS(*table));
  } else {
    GTRACE(Client, DEBUG, "FetchOpenTableAttrs: success for fid %llu.%llu.%llu", FID_ARGS(*table));
  }
  GTRACE(Client, DEBUG, "-- Exit FetchTableOpenAttrs -- table %llu.%llu.%llu", FID_ARGS(*table));
  return err;
}

}  // namespace vorl::fs
