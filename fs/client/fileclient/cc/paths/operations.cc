// Reading and changing attributes by path.

#include <cerrno>
#include <cstdio>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsOperations;

int WalkOnServers(PathCall* call, bool resolveLast, FidMsg* fid) {
  return call->client()->LookupFid(call->path(), fid, resolveLast,
                                   {.skipsCache = true, .trailpath = call->trail()});
}

int OnXAttrsOf(ClusterClient* client, const char* path,
               const std::function<int(ClusterClient*, const FidMsg*)>& act) {
  PathCall call(client, path);
  FidMsg fid;
  return call.Run({
      .lookUp = [&] { return WalkOnServers(&call, /*resolveLast=*/true, &fid); },
      .act = [&] { return act(call.client(), &fid); },
      .lookUpFailed = [](int) { GTRACE(LibHdfsApi, ERROR, "Failed to do path walk"); },
      .retriesAct = false,
  });
}

}  // namespace

int lookupattr(ClusterClient* clusterClient, const char* name, bool /*needSlashVorl*/,
               ClientFileAttr* fattr, FidMsg* fid) {
  PathCall call(clusterClient, name);
  const int err = call.Run({
      .lookUp = [&] { return call.LookUp(/*resolveLast=*/false, fid, fattr); },
      .act = [&] { return fattr->valid ? 0 : call.client()->GetAttr(fid, fattr); },
      .lookUpFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, DEBUG, "lookupattr: File %s, LookupFid rpc error = %lld",
                   name, code);
          },
      .actFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, ERROR, "lookupattr failed for file %s, rpc error %s(%lld)",
                   name, STRERROR(code), code);
          },
  });
  // The daemon of a mount may know a size that the server doesn't know yet.
  if (err == 0 && call.client()->isFuseClient_) {
    call.client()->GetFileSizeFromCache(fid, &fattr->fileSize);
  }
  return err;
}

int lookupattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs lookupattr -- %s", name);
  ClientFileAttr fattr;
  FidMsg fid;
  const int err = lookupattr(clusterClient, name, needSlashVorl, &fattr, &fid);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs lookupattr -- %s", name);
  return err;
}

int lookupOnServers(ClusterClient* clusterClient, const char* name) {
  PathCall call(clusterClient, name);
  FidMsg fid;
  return call.Run({.lookUp = [&] { return WalkOnServers(&call, /*resolveLast=*/false, &fid); }});
}

int Shorten(ClusterClient* client, const FidMsg& fid, const ClientFileAttr& fattr,
            uint64_t newsize) {
  if (fattr.fileType != FTRegular) {
    GTRACE(LibHdfsApiSupport, ERROR, "Truncate failed on %llu.%llu.%llu, not a regular file",
           FID_ARGS(fid));
    return fattr.fileType == FTDirectory ? EISDIR : ENXIO;
  }
  if (fattr.fileSize < newsize) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "Truncate to size %lu for %llu.%llu.%llu failed, new size greater than current size %lu",
           newsize, FID_ARGS(fid), fattr.fileSize);
    return EPERM;
  }
  if (const uint32_t opens = client->itab_->OpenCount(fid)) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "Truncate failed on open file %llu.%llu.%llu, resource busy, refcount %d", FID_ARGS(fid),
           opens);
    return EBUSY;
  }
  ClientFileAttr change;
  change.mask = TruncateBit;
  change.fileSize = newsize;
  const int err = client->SetAttr(&fid, &change, /*perm=*/true);
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "Truncate to size %lu failed for %llu.%llu.%llu with error %d",
           newsize, FID_ARGS(fid), err);
  }
  return err;
}

int truncate(ClusterClient* clusterClient, const char* name, uint64_t newsize) {
  PathCall call(clusterClient, name);
  FidMsg fid;
  ClientFileAttr fattr;
  return call.Run({
      .lookUp = [&] { return call.LookUpAnew(/*resolveLast=*/true, &fid, &fattr); },
      .act = [&] { return Shorten(call.client(), fid, fattr, newsize); },
      .lookUpFailed =
          [&](int err) {
            GTRACE(LibHdfsApiSupport, ERROR, "truncate: File %s, LookupFid rpc error = %lld", name,
                   err);
          },
      .retriesAct = false,
  });
}

int setattr(ClusterClient* clusterClient, const char* name, const AttrChange& change) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs setattr -- %s", name);
  ClientFileAttr fattr;
  fattr.mask = change.mask;
  fattr.uid = change.uid;
  fattr.gid = change.gid;
  fattr.mtime = change.mtime;
  fattr.atime = change.atime;
  fattr.mode = change.mode;
  fattr.fileSize = change.fileSize;
  GTRACE(LibHdfsApiSupport, DEBUG, "setattr: File %s, mode %o", name, change.mode);

  PathCall call(clusterClient, name);
  FidMsg fid;
  const int err = call.Run({
      .lookUp = [&] { return call.LookUpAnew(/*resolveLast=*/change.mode != -1, &fid); },
      .act = [&] { return call.client()->SetAttr(&fid, &fattr, /*perm=*/true); },
      .lookUpFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, DEBUG, "setattr: File %s, LookupFid rpc error = %lld", name,
                   code);
          },
      .actFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, ERROR, "setattr failed for file %s, %s(%lld)", name,
                   STRERROR(code), code);
          },
  });
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs setattr -- %s", name);
  return err;
}

int setXAttr(ClusterClient* clusterClient, const char* path, const char* name, int nameLen,
             const char* value, int valueLen) {
  return OnXAttrsOf(clusterClient, path, [&](ClusterClient* client, const FidMsg* fid) {
    return client->SetXAttr(fid, name, nameLen, value, valueLen);
  });
}

int getXAttr(ClusterClient* clusterClient, const char* path, const char* name, std::string* value) {
  return OnXAttrsOf(clusterClient, path, [&](ClusterClient* client, const FidMsg* fid) {
    GetXAttrResponse reply;
    const int err = client->GetXAttr(fid, name, strlen(name), &reply);
    *value = std::move(*reply.mutable_value());
    return err;
  });
}

char* readlink(ClusterClient* clusterClient, const char* path) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs readlink -- File %s", path);
  PathCall call(clusterClient, path);
  FidMsg fid;
  ClientFileAttr fattr;
  char text[MaxPathLen + 1];
  const int err = call.Run({
      .lookUp = [&] { return call.LookUp(/*resolveLast=*/false, &fid, &fattr); },
      .act =
          [&] {
            if (!fattr.IsTable()) return call.client()->Readlink(&fid, text, sizeof text);
            GTRACE(LibHdfsApiSupport, DEBUG,
                   "readlink: Current file has type table, returing fake link");
            snprintf(text, sizeof text, "vorl::table::%u.%u.%u", FID_ARGS(fid));
            return 0;
          },
      .lookUpFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, DEBUG,
                   "readlink: Received LookupFid rpc error for file %s, error = %s(%lld)", path,
                   STRERROR(code), code);
          },
      .actFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, ERROR, "readlink failed for file %s, rpc error %s(%lld)",
                   path, STRERROR(code), code);
          },
  });
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs readlink -- File %s", path);
  if (err == 0) return strdup(text);
  errno = err;
  return nullptr;
}

uint64_t getNameContainerSize(ClusterClient* clusterClient, const char* path) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs getNameContainerSize -- File %s", path);
  PathCall call(clusterClient, path);
  FidMsg fid;
  uint64_t size = 0;
  call.Run({
      .lookUp = [&] { return call.LookUp(/*resolveLast=*/false, &fid); },
      .act = [&] { return call.client()->GetNameContainerSize(&fid, &size); },
      .lookUpFailed =
          [&](int err) {
            GTRACE(LibHdfsApiSupport, DEBUG,
                   "getNameContainerSize: Received LookupFid rpc error for file %s, error = "
                   "%s(%lld)",
                   path, STRERROR(err), err);
          },
      .actFailed =
          [&](int err) {
            GTRACE(LibHdfsApiSupport, ERROR,
                   "getNameContainerSize failed for file %s, error %s(%lld)", path, STRERROR(err),
                   err);
          },
  });
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs getNameContainerSize -- File %s, result %d",
         path, size);
  return size;
}

int hasAccess(ClusterClient* clusterClient, const FidMsg* fid, int accessBits) {
  return clusterClient->hasAccess(fid, accessBits);
}

}  // namespace vorl::fs
