// Removes names by fid. A server deletes a file with its last name. So a file that is open here
// keeps a hidden name, and gets a mark, by which its last close removes that name.

#include <cstdio>
#include <functional>
#include <optional>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/face.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseRemove;

constexpr char HiddenPrefix[] = ".fuse";

int Find(ClusterClient* client, const FidMsg* dir, const char* name, FidMsg* fid) {
  return client->LookupFid(name, fid, /*resolve_last=*/false, {.startFid = dir});
}

int Hide(ClusterClient* client, const FidMsg* dir, const char* name) {
  FidMsg file, found;
  if (const int err = Find(client, dir, name, &file)) return err;
  // The hidden name may be taken, perhaps by an earlier file that had the same name. A rename would
  // replace that file.
  const std::string hidden = HiddenPrefix + std::string(name);
  const int err = hidden.size() > NAME_MAX ? 0 : Find(client, dir, hidden.c_str(), &found);
  if (err == ENOENT) return client->MakeHidden(dir, name);
  if (err) return err;
  char byFid[48];
  snprintf(byFid, sizeof byFid, "%s%u.%u.%u", HiddenPrefix, FID_ARGS(file));
  return client->Rename(dir, dir, name, byFid);
}

int RemoveFile(ClusterClient* client, const FidMsg* dir, const char* name, const Fid& file) {
  InodeTab* const itab = client->itab_.get();
  const bool wasMarked = itab->IsMarkedForDelete(file);
  std::optional<Removals::Removal> removal;
  Inode* const open = itab->MarkDeleteOrBegin(file, *dir, &removal);
  if (!open) {
    const FidMsg self = file.ToMsg();
    const int err = client->Unlink(dir, name, &self);
    itab->OutdateAttrs(file);
    itab->Invalidate(file, /*force=*/false);
    return err;
  }
  const int err = Guarded([&] { return Hide(client, dir, name); });
  if (err && !wasMarked) itab->UnmarkDelete(open);
  itab->Release(open);
  return err;
}

int Remove(ClusterClient* client, const FuseFid* parent, const char* name, const FuseFid* child,
           bool recursive) {
  ClientFileAttr fattr;
  if (const int err = child ? lookupattr(client, FidOf(child), &fattr) : 0) return err;
  const Msg dir(parent);
  int err;
  if (fattr.fileType != FTDirectory) {
    GTRACE(LibHdfsApiSupport, DEBUG, "remove: File %s in parent %llu.%llu.%llu", name,
           FUSE_FID_ARGS(parent));
    err = child ? RemoveFile(client, dir, name, fattr.fid) : client->Unlink(dir, name);
  } else if (recursive) {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "remove: Dir %s, in parent %llu.%llu.%llu doing recursive rmdir", name,
           FUSE_FID_ARGS(parent));
    err = client->Rmdirs(dir, name);
  } else {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "remove: Dir %s, in parent %llu.%llu.%llu doing non-recursive rmdir", name,
           FUSE_FID_ARGS(parent));
    // If a volume is mounted here, the name belongs to the volume's link, but `fattr` describes the
    // volume's root. So the fid isn't passed.
    const FidMsg self = fattr.fid.IsRoot() ? FidMsg() : fattr.fid.ToMsg();
    err = client->Rmdir(dir, name, &self);
  }
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "remove: File %s, rpc error, %s(%lld) in parent %llu.%llu.%llu", name, STRERROR(err),
           err, FUSE_FID_ARGS(parent));
  }
  client->itab_->Invalidate(FidOf(parent), /*force=*/false);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit FUSE support remove -- %s in parent %llu.%llu.%llu",
         name, FUSE_FID_ARGS(parent));
  return err;
}

// Runs `step` with the client, the directory and the name.
template <class Step>
int InDirectory(hdfsFS fs, const FuseFid* parent, const char* name, Step step) {
  return MinusOne(ByFid(fs, {{fs, "fs object is NULL"}, Name(name), {parent, "pFid is NULL"}},
                        [&](ClusterClient* client) {
                          const int err = std::invoke(step, client, Msg(parent), name);
                          client->itab_->Invalidate(FidOf(parent), /*force=*/false);
                          return err;
                        }));
}

}  // namespace

int remove_ll(hdfsFS fs, const FuseFid* parent, const char* name, const FuseFid* child,
              bool recursive) {
  return Mixed(ByFid(fs, {{fs, "fs object is NULL"}, {parent, "parent fid is NULL"}, Name(name)},
                     [&](auto* client) { return Remove(client, parent, name, child, recursive); }));
}

int unlink_ll(hdfsFS fs, const FuseFid* parent, const char* name) {
  return InDirectory(fs, parent, name, [](auto* client, const FidMsg* dir, const char* leaf) {
    return client->Unlink(dir, leaf);
  });
}

int rmdir_ll(hdfsFS fs, const FuseFid* parent, const char* name) {
  return InDirectory(fs, parent, name, [](auto* client, const FidMsg* dir, const char* leaf) {
    return client->Rmdir(dir, leaf);
  });
}

int make_hidden(hdfsFS fs, const FuseFid* parent, const char* name) {
  return InDirectory(fs, parent, name, Hide);
}

int mark_delete(hdfsFS fs, const FuseFid* child, const FuseFid* parent, bool* canDelete) {
  return MinusOne(ByFid(
      fs,
      {{fs, "fs object is NULL"}, {child, "cFid is NULL"}, {parent, "pFid is NULL"}, {canDelete}},
      [&](ClusterClient* client) {
        Inode* const open = client->itab_->MarkDelete(FidOf(child), FidOf(parent));
        *canDelete = !open;
        client->itab_->DecrementRef(open);
        return 0;
      }));
}
