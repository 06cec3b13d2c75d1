// Repeats in this instance's caches what another instance of the library has done on the cluster.
// The functions by path look up the fids, and then do the same as those by fid.

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/path_call.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseSecondary;

void Truncated(ClusterClient* client, const FuseFid* fid, uint64_t size) {
  // IncrementVersion needs the file's old end, which LocalTruncate replaces.
  client->itab_->IncrementVersion(FidOf(fid), size);
  client->LocalTruncate(Msg(fid), nullptr, size);
  client->itab_->OutdateAttrs(FidOf(fid));
}

void Unlinked(ClusterClient* client, const Fid& parent, const Fid& child) {
  InodeTab& itab = *client->itab_;
  if (Inode* const open = itab.MarkDelete(child, parent)) {
    itab.HiddenElsewhere(open);
    itab.DecrementRef(open);
  }
  itab.OutdateAttrs(child);
  itab.Invalidate(parent, /*force=*/false);
}

void RenamedIn(ClusterClient* client, const Fid& parent) {
  client->itab_->Invalidate(parent, /*force=*/true);
}

// Finds the directory of a name that has gone or changed, and drops the path from the path cache.
int FindParent(ClusterClient* client, const char* path, FidMsg* parent) {
  PathCall call(client, path);
  const int err = call.Run({.lookUp = [&] { return call.LookUpParent(parent); }, .follows = false});
  call.Purge(client);
  return err;
}

}  // namespace

void* fuseGetFid(hdfsFS fs, const char* path) {
  FuseFid* result = nullptr;
  MinusOne(ByPath(fs, path, {}, [&](ClusterClient* client, const char* absolute) {
    PathCall call(client, absolute);
    FidMsg fid;
    const auto lookUp = [&] { return call.LookUp(/*resolveLast=*/false, &fid); };
    if (const int err = call.Run({.lookUp = lookUp, .follows = false})) return err;
    if (!(result = static_cast<FuseFid*>(malloc(sizeof *result)))) return ENOMEM;
    *result = FuseFidOf(fid);
    return 0;
  }));
  return result;
}

int fuseTruncateSecondary(hdfsFS fs, const char*, void* fid, uint64_t size, uint8_t freeFid) {
  return MinusOne(OnClient(Half::ByPath, fs, {{fid}}, [&](ClusterClient* client) {
    Truncated(client, static_cast<FuseFid*>(fid), size);
    if (freeFid) free(fid);
    return 0;
  }));
}

int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* fid, uint8_t freeFid) {
  return MinusOne(ByPath(fs, path, {{fid}}, [&](ClusterClient* client, const char* absolute) {
    FidMsg parent;
    if (const int err = FindParent(client, absolute, &parent)) return err;
    Unlinked(client, parent, FidOf(static_cast<FuseFid*>(fid)));
    if (freeFid) free(fid);
    return 0;
  }));
}

int fuseRenameSecondary(hdfsFS fs, const char* srcPath, const char* dstPath) {
  return MinusOne(ByPath(fs, srcPath, {}, [&](ClusterClient* client, const char* src) {
    std::string dst;
    if (const int err = ResolvePath(dstPath, &dst)) return err;
    FidMsg parent;
    if (const int err = FindParent(client, src, &parent)) return err;
    RenamedIn(client, parent);
    if (FindParent(client, dst.c_str(), &parent) == 0) RenamedIn(client, parent);
    return 0;
  }));
}

int rename_ll_secondary(hdfsFS fs, const FuseFid* srcParent, const FuseFid* dstParent) {
  return MinusOne(ByFid(fs, {srcParent && dstParent}, [&](ClusterClient* client) {
    RenamedIn(client, FidOf(srcParent));
    RenamedIn(client, FidOf(dstParent));
    return 0;
  }));
}

int unlink_ll_secondary(hdfsFS fs, const FuseFid* parent, const FuseFid* child) {
  return MinusOne(ByFid(fs, {parent && child}, [&](ClusterClient* client) {
    Unlinked(client, FidOf(parent), FidOf(child));
    return 0;
  }));
}

int setattr_ll_secondary(hdfsFS fs, const FuseFid* fid, int mask, const struct stat* stbuf) {
  const bool truncates = mask & TruncateBit;
  return MinusOne(
      ByFid(fs, {{fid}, !truncates || (stbuf && stbuf->st_size >= 0)}, [&](auto* client) {
        if (truncates) Truncated(client, fid, stbuf->st_size);
        // A write error isn't answered here. It stays with the file, for its writers.
        if (mask & (UserBit | GroupBit | ModeBit)) {
          client->FlushAndInvalidateReadPages(Msg(fid), 0);
          client->fidCache_->PurgeBelow(FidOf(fid));
        } else if (!truncates) {
          client->FlushBuffers(Msg(fid));
        }
        client->itab_->OutdateAttrs(FidOf(fid));
        return 0;
      }));
}

int flush_ll_secondary(hdfsFS fs, const FuseFid* fid, uint64_t size) {
  const NoCancellation untilItIsFlushed;
  if (!fs || !fid) {
    GTRACE(LibHdfsApiSupport, DEBUG, "flush_ll_secondary failed with EINVAL");
    return MinusOne(EINVAL);
  }
  return Mixed(ByFid(fs, {}, [&](ClusterClient* client) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Enter: flush_ll_secondary fid %llu.%llu.%llu",
           FUSE_FID_ARGS(fid));
    const int err = client->FlushAndInvalidateReadPages(Msg(fid), size);
    GTRACE(LibHdfsApiSupport, DEBUG, "Exit: flush_ll_secondary fid %llu.%llu.%llu",
           FUSE_FID_ARGS(fid));
    return err;
  }));
}

int fuseIncrVersion(hdfsFS fs, const FuseFid* fid, uint64_t offset) {
  return MinusOne(ByFid(fs, {{fs, "NULL fs"}, {fid}}, [&](ClusterClient* client) {
    client->itab_->IncrementVersion(FidOf(fid), offset);
    return 0;
  }));
}

int invalidate_inode(hdfsFS fs, const FuseFid* fid, bool force) {
  return Quiet([&] {
    return ByFid(fs, {{fs, "fs is NULL"}, {fid, "fid is NULL"}}, [&](ClusterClient* client) {
      client->itab_->Invalidate(FidOf(fid), force);
      return 0;
    });
  });
}
