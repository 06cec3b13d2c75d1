// Attributes, rights and space, by fid.

#include <cinttypes>
#include <cstdio>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/server_attr.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseAttributes;

// These describe the files called ".dfs_attributes".
constexpr int TextWithoutDigits = 28;
constexpr time_t AttributeFileTime = 1'454'911'765;
constinit std::atomic<uint32_t> dfs_inum{0};

int FromCache(ClusterClient* client, const FuseFid* fid, FuseFileAttr* attr) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support getattrcache -- %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  ClientFileAttr fattr;
  int err = client->GetAttrFromCache(Msg(fid), &fattr);
  if (err == 0) err = fuseConvertToFuseFileAttrs(&fattr, attr);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support getattrStat -- %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  return err;
}

int GetAttributes(ClusterClient* client, const FuseFid* fid, FuseFileAttr* attr, fetch_loc_t from) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support getattrStat -- %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  if (from == CACHE && FromCache(client, fid, attr) == 0) return 0;
  ClientFileAttr fattr;
  int err = from == SERVER ? GetAttrOfServer(client, FidOf(fid), &fattr)
                           : lookupattr(client, FidOf(fid), &fattr);
  if (err == 0) err = fuseConvertToFuseFileAttrs(&fattr, attr);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support getattrStat -- %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  return err;
}

int OfAttributeFile(ClusterClient* client, const FuseFid* parent, const FuseFid& child,
                    FuseFileAttr* attr) {
  ClientFileAttr fattr;
  if (const int err = lookupattr(client, FidOf(parent), &fattr)) {
    GTRACE(LibHdfsApiSupport, ERROR, "get attr for parent %llu.%llu.%llu failed with error %d",
           FUSE_FID_ARGS(parent), err);
    return err;
  }
  fattr.fid = FidOf(&child);
  if (const int err = fuseConvertToFuseFileAttrs(&fattr, attr)) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "%s: Unable to convert FuseFileAttrs for parent fid%llu.%llu.%llu", "dfs_getattr_ll",
           FUSE_FID_ARGS(parent));
    return err;
  }
  struct stat& stbuf = attr->stbuf;
  stbuf.st_size = dfs_attr_get_size(attr);
  stbuf.st_blocks = 1;
  stbuf.st_nlink = 1;
  stbuf.st_atim.tv_sec = stbuf.st_mtim.tv_sec = stbuf.st_ctim.tv_sec = AttributeFileTime;
  stbuf.st_mode = (stbuf.st_mode & ~(S_IFMT | S_ISVTX | 0111)) | S_IFREG;
  return 0;
}

bool FitsTheWire(const timespec& time) {
  return time.tv_sec >= 0 && time.tv_sec <= UINT32_MAX && time.tv_nsec >= 0 &&
         time.tv_nsec < 1'000'000'000;
}

bool CanBeSet(const struct stat& stbuf, int mask) {
  return (!(mask & MtimeBit) || FitsTheWire(stbuf.st_mtim)) &&
         (!(mask & AtimeBit) || FitsTheWire(stbuf.st_atim)) &&
         (!(mask & TruncateBit) || stbuf.st_size >= 0);
}

int SetAttributes(ClusterClient* client, const ClientFileAttr& change, bool checkPermissions,
                  FuseFileAttr* result) {
  const FidMsg fid = change.fid.ToMsg();
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support setattr -- %llu.%llu.%llu",
         FID_ARGS(fid));
  GTRACE(LibHdfsApiSupport, DEBUG, "setattr: File %llu.%llu.%llu, mode %o", FID_ARGS(fid),
         change.mode);
  ClientFileAttr after;
  int err = client->SetAttr(&fid, &change, checkPermissions, &after, /*flush=*/true);
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "setattr failed: %s(%lld) for file %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(fid));
  } else if (result) {
    err = fuseConvertToFuseFileAttrs(&after, result);
  }
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support setattr -- %llu.%llu.%llu",
         FID_ARGS(fid));
  return err;
}

int ClusterSpace(Half half, hdfsFS fs, const char* noHandle, uint64_t* capacity, uint64_t* used) {
  return MinusOne(OnClient(half, fs, {{fs, noHandle}, capacity && used}, [&](auto* client) {
    return client->cidCache_.getDiskStatus(capacity, used);
  }));
}

}  // namespace

namespace vorl::fs {

int lookupattr(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support lookupattr -- %llu.%llu.%llu",
         FID_ARGS(fid));
  FidMsg node = fid.ToMsg();
  // The kernel may ask for these while a program lists the directory where a volume is mounted. The
  // program doesn't need the volume for that.
  const bool isKnown = fid.IsRoot() && GetRootAttr(client, fid, fattr) == 0;
  const int err = isKnown ? 0 : client->GetAttr(&node, fattr);
  if (err == 0) {
    client->GetFileSizeFromCache(&node, &fattr->fileSize);
  } else if (err != ESTALE) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "lookupattr failed: rpc error %s(%lld) for file %llu.%llu.%llu", STRERROR(err), err,
           FID_ARGS(fid));
  }
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support lookupattr -- %llu.%llu.%llu",
         FID_ARGS(fid));
  return err;
}

void TakeOpenSize(ClusterClient* client, ClientFileAttr* fattr) {
  FidMsg fid = fattr->fid.ToMsg();
  const uint64_t told = fattr->fileSize;
  if (client->GetFileSizeFromCache(&fid, &fattr->fileSize) != 0) return;
  // Another client has made the file longer. The client's own streams have to know it, too: so ask
  // the server, however young the cached attributes are.
  if (told > fattr->fileSize) client->itab_->OutdateAttrs(fattr->fid);
  // Replies to other requests don't refresh what is known of an open file. Without this, the file
  // would never be seen to grow.
  if (client->GetAttr(&fid, nullptr) == 0) client->GetFileSizeFromCache(&fid, &fattr->fileSize);
}

}  // namespace vorl::fs

int getattr_ll(hdfsFS fs, const FuseFid* fid, FuseFileAttr* attr, fetch_loc_t from) {
  return MinusOne(ByFid(fs,
                        {{attr, "getAttrStat failed because stat buffer is not allocated"},
                         {fid, "lookupattr failed for NULL fid"}},
                        [&](auto* client) { return GetAttributes(client, fid, attr, from); }));
}

int getattrcache_ll(hdfsFS fs, const FuseFid* fid, FuseFileAttr* attr) {
  return MinusOne(ByFid(fs, {{fid}}, [&](ClusterClient* client) {
    if (attr) return FromCache(client, fid, attr);
    GTRACE(LibHdfsApiSupport, ERROR,
           "getattrcache failed because stat buffer is not allocated %llu.%llu.%llu",
           FUSE_FID_ARGS(fid));
    return EINVAL;
  }));
}

int dfs_getattr_ll(hdfsFS fs, const FuseFid* parent, FuseFid child, FuseFileAttr* attr) {
  return Quiet([&] {
    return ByFid(fs, {{parent, "lookupattr failed for NULL fid"}, {attr}},
                 [&](auto* client) { return OfAttributeFile(client, parent, child, attr); });
  });
}

uint32_t dfs_get_inum() {
  return dfs_inum++ & 0x0FFF'FFFF;
}

int dfs_get_nr_char_in_number(int64_t number) {
  return snprintf(nullptr, 0, "%" PRId64, number);
}

int dfs_attr_get_size(const FuseFileAttr* attr) {
  if (!attr) return MinusOne(EINVAL);
  return TextWithoutDigits + dfs_get_nr_char_in_number(attr->chunkSize) + !attr->canCompress;
}

int inode_filetype_ll(hdfsFS fs, const FuseFid* fid, int* mode) {
  return MinusOne(ByFid(fs, {{fid, "inode_filetype_ll: fid is NULL "}, {mode}}, [&](auto* client) {
    FidMsg node = FidOf(fid).ToMsg();
    ClientFileAttr fattr;
    const int err = client->GetAttrFromCache(&node, &fattr) ? client->DoGetAttr(&node, &fattr) : 0;
    if (err) {
      GTRACE(LibHdfsApiSupport, ERROR,
             "inode_filetype_ll: Failed on fid %llu.%llu.%lluwith error %d", FID_ARGS(node), err);
      return err;
    }
    *mode = fattr.mode;
    return 0;
  }));
}

int setattr_ll(hdfsFS fs, const FuseFid* fid, int mask, const FuseFileAttr* attr, short replication,
               FuseFileAttr* result, bool checkPermissions) {
  return MinusOne(ByFid(fs, {fid && attr && CanBeSet(attr->stbuf, mask)}, [&](auto* client) {
    ClientFileAttr change;
    fuseConvertToClientAttrs(attr, mask, &change);
    change.fid = FidOf(fid);
    change.replication = replication;
    change.mask = mask;
    return SetAttributes(client, change, checkPermissions, result);
  }));
}

int access_ll(hdfsFS fs, const FuseFid* fid, int mask, bool isDir, int* allowed) {
  return MinusOne(ByFid(fs, {{fs, "fs object is NULL"}, fid && allowed}, [&](auto* client) {
    int granted = 0;
    if (const int err =
            client->GetUserPermission(Msg(fid), posix2vorl_access(mask, isDir), &granted)) {
      return err;
    }
    *allowed = vorl2posix_access(granted, isDir);
    GTRACE(LibHdfsApiSupport, DEBUG, "access_ll : fid %llu.%llu.%llu mask 0x%x, allowed 0x%x",
           FUSE_FID_ARGS(fid), mask, *allowed);
    return 0;
  }));
}

int statfs_ll(hdfsFS fs, const FuseFid* fid, uint64_t* capacity, uint64_t* used) {
  return MinusOne(ByFid(fs, {{fs, "fs is NULL"}, fid && capacity && used}, [&](auto* client) {
    return client->cidCache_.GetDiskStatusForFid(Msg(fid), capacity, used);
  }));
}

int get_diskstatus(hdfsFS fs, uint64_t* capacity, uint64_t* used) {
  return ClusterSpace(Half::ByFid, fs, "fs is NULL", capacity, used);
}

int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used) {
  return ClusterSpace(Half::ByPath, fs, "Null fs", capacity, used);
}

uint64_t getNameContainerSize_ll(hdfsFS fs, const FuseFid* fid) {
  uint64_t size = 0;
  const int code = ByFid(fs, {{fid}}, [&](ClusterClient* client) {
    GTRACE(LibHdfsApiSupport, DEBUG,
           " -- Enter FUSE support getNameContainerSize -- File %llu.%llu.%llu",
           FUSE_FID_ARGS(fid));
    const int err = client->GetNameContainerSize(Msg(fid), &size);
    if (err) {
      GTRACE(LibHdfsApiSupport, ERROR,
             "getNameContainerSize failed: %s(%lld) for file %llu.%llu.%llu", STRERROR(err), err,
             FUSE_FID_ARGS(fid));
    }
    GTRACE(LibHdfsApiSupport, DEBUG,
           " -- Exit FUSE support getNameContainerSize -- File %llu.%llu.%llu", FUSE_FID_ARGS(fid));
    return err;
  });
  return MinusOne(code) ? UINT64_MAX : size;
}

char*** getBlockInfo_ll(hdfsFS, const FuseFid*, long, long, bool) {
  return nullptr;
}
