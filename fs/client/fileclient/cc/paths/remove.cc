// Removing by path.

#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsRemove;

int RemoveLeaf(const PathCall& call, const FidMsg& parent, const FidMsg& fid, bool isDirectory,
               bool recursive) {
  if (!isDirectory) {
    GTRACE(LibHdfsApiSupport, DEBUG, "remove: File %s", call.path());
    return call.client()->Unlink(&parent, call.leaf(), &fid);
  }
  if (recursive) {
    GTRACE(LibHdfsApiSupport, DEBUG, "remove: Dir %s, doing recursive rmdir", call.path());
    return call.client()->Rmdirs(&parent, call.leaf());
  }
  GTRACE(LibHdfsApiSupport, DEBUG, "remove: Dir %s, doing non-recursive rmdir", call.path());
  return call.client()->Rmdir(&parent, call.leaf(), &fid);
}

int EmptyDirectory(ClusterClient* client, const char* path) {
  if (!client || !path || !*path) return EINVAL;
  PathCall call(client, path);
  FidMsg parent, fid;
  ClientFileAttr fattr;
  // Look the name up in its parent directory: only this always tells whether it is a volume link.
  const bool plain = call.HasPlainLeaf();
  if (const int err = call.Run({
          .lookUp = [&] { return plain ? call.LookUpParent(&parent) : 0; },
          .act =
              [&] {
                return plain ? call.LookUpLeaf(parent, &fid, &fattr)
                             : call.LookUp(/*resolveLast=*/false, &fid, &fattr);
              },
          .follows = false,
      })) {
    GTRACE(LibHdfsApiSupport, DEBUG, "RemoveRecursive: Path %s, LookupFid rpc error = %lld", path,
           err);
    return err;
  }
  const bool isLink = fattr.volAttr && fattr.volAttr->volLinkAttrType != VolLinkAttrTypeDefault;
  if (fattr.fileType != FTDirectory || isLink) {
    GTRACE(LibHdfsApiSupport, DEBUG, "RemoveRecursive: Path %s is not a directory", path);
    return EINVAL;
  }
  const int err = client->RmdirsBatched(&fid, nullptr);
  call.Purge(client);
  if (err) {
    GTRACE(LibHdfsApiSupport, DEBUG, "RemoveRecursive: Path %s failed error =%lld", path, err);
  }
  return err;
}

}  // namespace

int remove(ClusterClient* clusterClient, const char* name, bool recursive) {
  PathCall call(clusterClient, name);
  FidMsg parent, fid;
  ClientFileAttr fattr;
  // Run() may repeat these look-ups. The removal further below isn't repeated: if it fails with
  // ENOENT, it may have been done.
  int err = call.Run({
      .lookUp = [&] { return call.HasPlainLeaf() ? call.LookUpParent(&parent) : EINVAL; },
      .act = [&] { return LookUpEntry(call.client(), parent, call.leaf(), &fid, &fattr); },
      .lookUpFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, DEBUG, "remove: File %s, LookupFid rpc error = %lld", name,
                   code);
          },
      .actFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, ERROR, "remove: File %s, LookupFid rpc error = %s(%lld)",
                   name, STRERROR(code), code);
          },
  });
  if (err) return err;

  if ((err = RemoveLeaf(call, parent, fid, IsEmptiedFirst(fattr), recursive))) {
    GTRACE(LibHdfsApiSupport, ERROR, "remove: File %s, rpc error, %s(%lld)", name, STRERROR(err),
           err);
  }
  call.Purge(call.client());
  call.client()->itab_->Invalidate(fid, /*force=*/false);
  call.client()->itab_->Invalidate(parent, /*force=*/false);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs remove -- %s", name);
  return err;
}

int removeRecursive(ClusterClient* clusterClient, const char* path) {
  const int err = EmptyDirectory(clusterClient, path);
  if (err) errno = err;
  return err;
}

}  // namespace vorl::fs
