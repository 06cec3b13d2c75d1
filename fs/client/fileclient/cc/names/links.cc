// Renaming, hard links and symbolic links.

#include <cerrno>
#include <cstring>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesLinks;

constexpr size_t MaxHiddenName = 1023;

// After a change of a file, replaces its cached attributes by `attr` if that is `known`, else drops
// them.
void Refresh(InodeTab* itab, const FidMsg& fid, bool known, const AttrMsg& attr,
             WriteStamp asked = NoStamp) {
  if (known) {
    itab->CacheThisInode(fid, attr, asked);
  } else {
    itab->Invalidate(fid, /*force=*/true);
  }
}

}  // namespace

int ClusterClient::Rename(const FidMsg* srcParentFid, const FidMsg* dstParentFid, const char* src,
                          const char* dst, const FidMsg* file, bool* replyLost) {
  RenameRequest request;
  *request.mutable_srcparent() = *srcParentFid;
  *request.mutable_dstparent() = *dstParentFid;
  request.set_srcname(src);
  request.set_dstname(dst);
  request.set_needrespattrs(true);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  // An open file must learn its new place, or its deferred unlink would hit another file. So the
  // file is looked up now: after the rename it would be too late to fail.
  const bool tracksPlaces = isFuseClient_;
  FidMsg moved;
  if (tracksPlaces) {
    if (const int err = LookUpEntry(this, *srcParentFid, src, &moved, nullptr)) return err;
    file = &moved;
  }

  RenameResponse reply;
  TakesName steps(this, request.creds(), *srcParentFid, src, file);
  int err = Send(this, FileUpdate(RenameProc, "RenameProc"), *dstParentFid, request, &reply,
                 {.words = ProfileText("Rename srcFid %u.%u.%u  dstFid  %u.%u.%u",
                                       FID_ARGS(*srcParentFid), FID_ARGS(*dstParentFid)),
                  .of = ProfileText(" src %s dst %s ", src, dst),
                  .steps = &steps});
  if (replyLost) *replyLost |= steps.replyLost();
  if (err == ENOENT && steps.replyLost() && steps.file()) {
    std::optional<Fid> found;
    err = AskMaster(this, request.creds(), *dstParentFid, dst, &found);
    if (err == 0 && found != steps.file()) err = ENOENT;
  }
  GTRACE(Client, DEBUG,
         "Rename: src %s, dst %s, srcFid %llu.%llu.%llu, dstFid %llu.%llu.%llu, err %llu", src, dst,
         FID_ARGS(*srcParentFid), FID_ARGS(*dstParentFid), err);
  if (err) return err;
  Refresh(itab_.get(), *srcParentFid, reply.has_postsrcparentattr(), reply.postsrcparentattr());
  Refresh(itab_.get(), *dstParentFid, reply.has_postdstparentattr(), reply.postdstparentattr());
  if (!tracksPlaces) return 0;
  itab_->Renamed(moved, *srcParentFid, src, *dstParentFid, dst);
  itab_->OutdateAttrs(moved);  // its change time is new
  return 0;
}

int ClusterClient::MakeHidden(const FidMsg* parentFid, const char* path) {
  if (!path || !*path) return EINVAL;
  const std::string hidden = (std::string(".fuse") + path).substr(0, MaxHiddenName);
  return Rename(parentFid, parentFid, path, hidden.c_str());
}

int ClusterClient::Link(const FidMsg* srcFid, const FidMsg* dstDirFid, const char* linkName,
                        ClientFileAttr* attrs) {
  HardLinkRequest request;
  *request.mutable_sourcefid() = *srcFid;
  *request.mutable_targetdirfid() = *dstDirFid;
  request.set_linkname(linkName);
  request.set_needrespattrs(true);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  const WriteStamp asked = itab_->Stamp();
  HardLinkResponse reply;
  bool replyLost = false;
  const int err =
      Send(this, FileUpdate(HardLinkProc, "HardlinkProc"), *dstDirFid, request, &reply,
           {.words = ProfileText("Hardlink targetDirFid %u.%u.%u name ", FID_ARGS(*dstDirFid)),
            .of = linkName,
            .replyLost = &replyLost});
  GTRACE(Client, DEBUG,
         "Hardlink: link name %s, srcFid %llu.%llu.%llu, targetDirFid %llu.%llu.%llu, err %llu",
         linkName, FID_ARGS(*srcFid), FID_ARGS(*dstDirFid), err);
  // After a lost reply the link may be there. But another client may have made it, to the same
  // file, and if the link is a lock, two clients would hold it. So EEXIST stays, and the caller
  // finds out by the file's link count.
  if (replyLost) {
    itab_->OutdateAttrs(*dstDirFid);
    itab_->OutdateAttrs(*srcFid);
  }
  if (err) return err;
  Refresh(itab_.get(), *dstDirFid, reply.has_posttargetdirattr(), reply.posttargetdirattr());
  Refresh(itab_.get(), *srcFid, reply.has_postsourceattr(), reply.postsourceattr(), asked);
  if (attrs && reply.has_postsourceattr()) {
    itab_->NoteAttrs(*srcFid, reply.postsourceattr(), asked, attrs);
  }
  return 0;
}

int ClusterClient::createSymlink(const FidMsg* ParentFid, const char* target, const char* fname,
                                 FidMsg* childFid, ClientFileAttr* childAttrs) {
  SymlinkRequest request;
  *request.mutable_parent() = *ParentFid;
  request.set_name(fname);
  request.set_symname(target);
  if (childAttrs) request.set_needrespattrs(true);
  request.mutable_sattr()->set_mode(0777);
  if (const int err = AddCredentials(request.mutable_creds(), nullptr, request.mutable_sattr()))
    return err;

  SymlinkResponse reply;
  bool replyLost = false;
  const int err = Send(this, FileUpdate(SymlinkProc, "SymlinkProc"), *ParentFid, request, &reply,
                       {.words = ProfileText("Symlink Target = %s", target),
                        .of = ProfileText(", File = %s", fname),
                        .replyLost = &replyLost});
  GTRACE(Client, DEBUG, "createSymlink: Target = %s, File = %s, Err = %lld", target, fname, err);
  if (replyLost) itab_->OutdateAttrs(*ParentFid);  // see Link()
  if (err) return err;
  if (!reply.has_child()) return childFid || childAttrs ? EINVAL : 0;
  const FidMsg& child = reply.child();
  if (childFid) *childFid = child;
  if (reply.has_postchildattr()) TellAttrs(reply.postchildattr(), child, childAttrs);
  if (reply.has_postparentattr()) itab_->CacheThisInode(*ParentFid, reply.postparentattr());
  GTRACE(Client, DEBUG, "createSymlink: resp fid %llu cnum %lld fid %llu.%llu.%llu", child.cid(),
         child.cinum(), FID_ARGS(child));
  return 0;
}

int ClusterClient::Readlink(const FidMsg* fid, char* path, int len) {
  constexpr RequestPolicy Policy = {.procedure = ReadlinkProc, .name = "ReadlinkProc"};
  if (len < 1) return EINVAL;
  ReadlinkRequest request;
  *request.mutable_node() = *fid;
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  ReadlinkResponse reply;
  int err = Send(this, Policy, *fid, request, &reply, {.words = "Readlink"});
  if (err == 0 && !reply.has_symname()) err = EINVAL;
  if (err) {
    GTRACE(Client, ERROR, "Readlink failed, error %s(%lld), Fid %llu.%llu.%llu", STRERROR(err), err,
           FID_ARGS(*fid));
    return err;
  }
  GTRACE(Client, DEBUG, "Readlink: resp status %lld for fid %llu.%llu.%llu", err, FID_ARGS(*fid));
  strncpy(path, reply.symname().c_str(), len - 1);
  path[len - 1] = '\0';
  GTRACE(Client, DEBUG, "Readlink: resp target %s", path);
  return 0;
}

}  // namespace vorl::fs
