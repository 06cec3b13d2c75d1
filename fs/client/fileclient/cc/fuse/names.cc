// Looking up, making and moving names, by fid.

#include <cstring>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/server_attr.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseNames;

constexpr char AttributeFile[] = ".dfs_attributes";
constexpr uint32_t AttributeFileCid = 2047, AttributeFileUniq = 0xC0FFEE;

// Fills `attr` for a file that a reply has named. If its attributes weren't in that reply, asks for
// them.
int Tell(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr, FuseFileAttr* attr) {
  fattr->fid = fid;
  if (fattr->valid) {
    TakeOpenSize(client, fattr);
  } else if (const int err = lookupattr(client, fid, fattr)) {
    return err;
  }
  return fuseConvertToFuseFileAttrs(fattr, attr);
}

int LookUpAttributeFile(hdfsFS fs, const FuseFid* parent, FuseFid* fid, FuseFileAttr* attr) {
  GTRACE(LibHdfsApiSupport, DEBUG, "FUSE lookup_ll dfs lookupattr ");
  *fid = {AttributeFileCid - libIndex, dfs_get_inum(), AttributeFileUniq};
  FuseFileAttr unwanted = {};
  if (dfs_getattr_ll(fs, parent, *fid, attr ? attr : &unwanted) == 0) return 0;
  GTRACE(LibHdfsApiSupport, ERROR, "Couldn't get childs attribute ");
  GTRACE(LibHdfsApiSupport, ERROR, "get attr for %s in parent %llu.%llu.%llu failed with error %d",
         AttributeFile, FUSE_FID_ARGS(parent), EINVAL);
  return EINVAL;
}

int LookUp(ClusterClient* client, FuseFid parent, const char* name, FuseFid* fid,
           FuseFileAttr* attr) {
  // The kernel may lock the directory meanwhile. If this waited for a volume that is down, it would
  // hold up all others that are mounted there.
  const FidMsg dir = FidOf(&parent).ToMsg();
  FidMsg child;
  ClientFileAttr fattr;
  int err = LookUpEntry(client, dir, name, &child, &fattr);
  if (err == 0 && fattr.volAttr) {
    err = EnterVolume(client, dir, &fattr, /*asksServer=*/true);
    child = fattr.fid.ToMsg();
  }
  if (err) {
    GTRACE(LibHdfsApiSupport, DEBUG, "lookup for %s in parent %llu.%llu.%llu failed with error %d",
           name, FUSE_FID_ARGS(&parent), err);
    return err;
  }
  *fid = FuseFidOf(child);
  return attr ? Tell(client, child, &fattr, attr) : 0;
}

int Walk(ClusterClient* client, const char* path, bool resolveLast, pathwalk_resp_t* resp) {
  // The path cache may be out of date, for no call by fid purges it.
  FidMsg fid;
  ClientFileAttr fattr;
  if (const int err =
          client->LookupFid(path, &fid, resolveLast, {.skipsCache = true, .fattr = &fattr})) {
    GTRACE(LibHdfsApiSupport, ERROR, "Could not find the path %s, error %d \n", path, err);
    return err;
  }
  resp->clusterid = client->clusterId_;
  resp->fid = FuseFidOf(fid);
  Tell(client, fid, &fattr, &resp->attr);
  GTRACE(LibHdfsApiSupport, DEBUG, "pathwalk: DoPathWalk File %s, resp fid %llu.%llu.%llu", path,
         FID_ARGS(fid));
  return 0;
}

int ReadLink(ClusterClient* client, const FuseFid* fid, char** result) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support readlink -- File %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  char text[MaxPathLen + 1];
  int err = client->Readlink(Msg(fid), text, sizeof text);
  if (ClientFileAttr fattr;
      err == EINVAL && lookupattr(client, FidOf(fid), &fattr) == 0 && fattr.IsTable()) {
    snprintf(text, sizeof text, "vorl::table::%u.%u.%u", FUSE_FID_ARGS(fid));
    err = 0;
  } else if (err && err != EINVAL) {
    GTRACE(LibHdfsApiSupport, ERROR, "readlink failed: rpc error %s(%lld) for file", STRERROR(err),
           err);
  }
  if (err == 0 && !(*result = strdup(text))) err = ENOMEM;
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support readlink -- File %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  return err;
}

// One call of create_ll.
struct Creation {
  // If this answers EEXIST, `existed` tells whether the caller may take the file that is there.
  int MakeFile(ClusterClient* client, int flags, uint64_t* nameSizeInBytes) {
    AddConfiguredChunkSize(&wanted);
    int err = 0;
    Inode* const inode =
        client->Create(Msg(&parent), name, &wanted, nullptr, &err, &made, nameSizeInBytes);
    if (!inode) return std::abs(err) == EISDIR ? EEXIST : std::abs(err);
    GTRACE(LibHdfsApiSupport, DEBUG, "<VorlClient::create %s, in parent %llu.%llu.%llu inode %p",
           name, FUSE_FID_ARGS(&parent), inode);
    // A write error isn't answered here. It stays with the file, for its writers.
    client->Close(inode, /*flush=*/true);
    existed = err == EEXIST && !(flags & O_EXCL) && made.fileType == FTRegular;
    return err;
  }

  int MakeDevice(ClusterClient* client, const dev_t* device) {
    if (!IsDeviceMode(wanted.mode)) return EINVAL;
    FillDeviceAttrs(&wanted, device, wanted.mode);
    int err = 0;
    client->CreateDevice(Msg(&parent), name, &wanted, nullptr, &err, &made);
    return std::abs(err);
  }

  int Answer(int err, FuseFid* fid, FuseFileAttr* attr) const {
    if (err && !existed) {
      GTRACE(LibHdfsApiSupport, ERROR,
             "Create failed for file %s, error: %s(%lld) in parent %llu.%llu.%llu", name,
             STRERROR(err), err, FUSE_FID_ARGS(&parent));
      return err;
    }
    if (attr && (err = fuseConvertToFuseFileAttrs(&made, attr))) return err;
    if (fid) *fid = FuseFidOf(made.fid);
    return err;
  }

  const FuseFid parent;
  const char* const name;
  ClientFileAttr wanted = {};
  ClientFileAttr made = {};
  bool existed = false;
};

int MakeDirectory(ClusterClient* client, FuseFid parent, const char* name, ClientFileAttr wanted,
                  FuseFid* fid, FuseFileAttr* attr) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support mkdir -- %s in parent %llu.%llu.%llu",
         name, FUSE_FID_ARGS(&parent));
  AddConfiguredChunkSize(&wanted);
  FidMsg child;
  ClientFileAttr entry;
  int err = std::abs(client->Mkdir(Msg(&parent), name,
                                   {.mask = wanted.mask,
                                    .mode = wanted.mode,
                                    .compress = wanted.canCompress,
                                    .chunkSize = wanted.chunkSize},
                                   &child, &entry));
  // If a link has the name, Mkdir has followed it, and `err` is about the link's target. But for
  // the caller the name is taken.
  if (entry.valid && entry.fileType != FTDirectory) err = EEXIST;
  if (err == 0) {
    *fid = FuseFidOf(child);
    err = Tell(client, child, &entry, attr);
  }
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "mkdir for %s in parent %llu.%llu.%llu failed with error %d",
           name, FUSE_FID_ARGS(&parent), err);
  }
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support mkdirs -- %s in parent %llu.%llu.%llu",
         name, FUSE_FID_ARGS(&parent));
  return err;
}

int Move(ClusterClient* client, const FuseFid* srcParent, const char* src, const FuseFid* dstParent,
         const char* dst) {
  if (client->itab_->IsMarkedForDelete(FidOf(srcParent))) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Source parent fid %llu.%llu.%llu is marked for delete",
           FUSE_FID_ARGS(srcParent));
    return ENOENT;
  }
  if (client->itab_->IsMarkedForDelete(FidOf(dstParent))) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Destination parent fid %llu.%llu.%llu is marked for delete",
           FUSE_FID_ARGS(dstParent));
    return ENOENT;
  }
  GTRACE(LibHdfsApiSupport, DEBUG,
         "rename: src %s, dst %s, srcParentFid %llu.%llu.%llu, dstParentFid %llu.%llu.%llu", src,
         dst, FUSE_FID_ARGS(srcParent), FUSE_FID_ARGS(dstParent));
  const int err = client->Rename(Msg(srcParent), Msg(dstParent), src, dst);
  if (err) GTRACE(LibHdfsApiSupport, ERROR, "rename: file %s, errno %lld", src, err);
  return err;
}

}  // namespace

int lookup_ll(hdfsFS fs, const FuseFid* parent, const char* name, FuseFid* fid,
              FuseFileAttr* attr) {
  return Code(ByFid(fs, {parent && fid, Name(name)}, [&](ClusterClient* client) {
    const FuseFid dir = *parent;  // a copy, for `fid` may be `parent`
    return strcmp(name, AttributeFile) == 0 ? LookUpAttributeFile(fs, &dir, fid, attr)
                                            : LookUp(client, dir, name, fid, attr);
  }));
}

int getattr_by_name_ll(hdfsFS fs, const FuseFid* parent, const char* name, FuseFileAttr* attr) {
  FuseFid fid;
  const int err = attr ? lookup_ll(fs, parent, name, &fid, attr) : EINVAL;
  if (err) GTRACE(LibHdfsApiSupport, ERROR, "getattr: LookupFid failed with error %d", err);
  return MinusOne(err);
}

int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr) {
  return MinusOne(ByFid(fs, {path && strcmp(path, "/") == 0, fid && attr}, [&](auto* client) {
    FidMsg root;
    ClientFileAttr fattr;
    if (const int err = client->LookupFid(path, &root, /*resolve_last=*/false, {.fattr = &fattr})) {
      GTRACE(LibHdfsApiSupport, DEBUG, "lookupattr: File %s, LookupFid rpc error = %lld", path,
             err);
      return err;
    }
    *fid = FuseFidOf(root);
    return Tell(client, root, &fattr, attr);
  }));
}

int pathwalk(hdfsFS fs, const char* path, int resolveLast, pathwalk_resp_t* resp) {
  return MinusOne(ByFid(fs, {{fs, "Invalid client argument \n"}, path && resp},
                        [&](auto* client) { return Walk(client, path, resolveLast, resp); }));
}

char* readlink_ll(hdfsFS fs, const FuseFid* fid) {
  char* text = nullptr;
  MinusOne(ByFid(fs, {{fid}}, [&](auto* client) { return ReadLink(client, fid, &text); }));
  return text;
}

int create_ll(hdfsFS fs, const FuseFid* parent, const char* name, int flags, mode_t umask,
              mode_t mode, uint64_t* nameSizeInBytes, const dev_t* device, FuseFid* fid,
              FuseFileAttr* attr) {
  return Code(ByFid(fs, {{parent}, Name(name)}, [&](ClusterClient* client) {
    Creation creation = {*parent, name};
    GTRACE(LibHdfsApiSupport, DEBUG,
           " -- Enter FUSE support Create -- %s, in parent %llu.%llu.%llu", name,
           FUSE_FID_ARGS(parent));
    creation.wanted.mode = mode & ~(umask & ALLPERMS);
    const int status = !device || S_ISREG(mode) ? creation.MakeFile(client, flags, nameSizeInBytes)
                                                : creation.MakeDevice(client, device);
    GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support Create -- %s, in parent %llu.%llu.%llu",
           name, FUSE_FID_ARGS(parent));
    return creation.Answer(status, fid, attr);
  }));
}

int mkdir_ll(hdfsFS fs, const FuseFid* parent, const char* name, int mask, int mode, bool compress,
             FuseFid* fid, FuseFileAttr* attr) {
  return MinusOne(ByFid(fs, {parent && fid && attr, Name(name)}, [&](ClusterClient* client) {
    ClientFileAttr wanted;
    wanted.mask = mask;
    wanted.mode = mode;
    wanted.canCompress = compress;
    return MakeDirectory(client, *parent, name, wanted, fid, attr);
  }));
}

int symlink_ll(hdfsFS fs, const char* target, const FuseFid* parent, const char* name, int,
               FuseFid* fid, FuseFileAttr* attr) {
  int untold = 0;
  const int code = ByFid(fs, {parent && target && *target, Name(name)}, [&](auto* client) {
    if (strlen(target) > MaxPathLen) return ENAMETOOLONG;
    FidMsg child;
    ClientFileAttr fattr;
    if (const int err = client->createSymlink(Msg(parent), target, name, &child, &fattr)) {
      GTRACE(LibHdfsApiSupport, ERROR,
             "createsymlink failed for file %s, rpc error %s(%lld) in parent%llu.%llu.%llu", name,
             STRERROR(err), err, FUSE_FID_ARGS(parent));
      return err;
    }
    if (attr) untold = Tell(client, child, &fattr, attr);
    if (fid && !untold) *fid = FuseFidOf(child);
    return 0;
  });
  return untold ? MinusOne(untold) : Mixed(code);
}

int link_ll(hdfsFS fs, const FuseFid* file, const FuseFid* dir, const char* name,
            FuseFileAttr* attr) {
  return MinusOne(ByFid(fs, {file && dir && attr, Name(name)}, [&](ClusterClient* client) {
    if (file->cid != dir->cid) return EXDEV;
    ClientFileAttr fattr;
    if (const int err = client->Link(Msg(file), Msg(dir), name, &fattr)) return err;
    return Tell(client, FidOf(file), &fattr, attr);
  }));
}

int rename_ll(hdfsFS fs, const FuseFid* srcParent, const char* srcName, const FuseFid* dstParent,
              const char* dstName) {
  if (!srcParent || !dstParent || !srcName) {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "FUSE support rename: non-NULL parameter expected, found NULL");
    return Code(EINVAL);
  }
  if (!dstName) dstName = srcName;
  return Code(ByFid(fs, {Name(srcName), Name(dstName)}, [&](ClusterClient* client) {
    GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support rename -- %s <-> %s", srcName,
           dstName);
    const int err = Move(client, srcParent, srcName, dstParent, dstName);
    GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support rename -- ");
    return err;
  }));
}
