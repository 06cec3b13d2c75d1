// Opening files that exist.

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesOpen;

const char* NameOfType(int type) {
  switch (type) {
    case FTRegular:
      return "regular file";
    case FTDirectory:
      return "directory";
    case FTSymlink:
      return "symbolic link";
    case FTVolLink:
      return "volume link";
    case FTKvstore:
      return "kvstore file";
    default:
      return "unknown";
  }
}

bool PassesForRegular(int type) {
  return type == FTRegular || type == FTSymlink;
}

Inode* Fail(int err, int* ret) {
  *ret = err;
  return nullptr;
}

Inode* TakeReference(InodeTab* itab, const FidMsg& fid, const ClientFileAttr& fattr,
                     bool replaceAttrs, int* ret) {
  InodeRef inode(itab->CreateOrUpdate(
      fid,
      {.fattr = &fattr, .asked = fattr.asked, .getRef = true, .updateIfCreated = replaceAttrs}));
  if (!inode) return Fail(ENFILE, ret);
  if (replaceAttrs && inode->IsSizeUnsure()) RefreshAttrs(itab->client(), fid, /*truncated=*/true);
  return inode.release();
}

int ExtendTrail(char** trailpath, const char* rest) {
  if (!trailpath || !*trailpath) return PathLeavesCluster;
  const std::string whole = std::string(*trailpath) + rest;
  free(*trailpath);
  *trailpath = nullptr;
  if (whole.size() >= PATH_MAX) return ENAMETOOLONG;
  *trailpath = strdup(whole.c_str());
  return *trailpath ? PathLeavesCluster : ENOMEM;
}

// Looks up the last name of `file` in its directory, if the path cache knows that directory. This
// saves the walk from the root. Answers nothing if such a walk is needed.
std::optional<int> LookupInCachedParent(ClusterClient* client, const char* file, char** trailpath,
                                        FidMsg* fid, ClientFileAttr* fattr) {
  const char* const slash = strrchr(file, '/');
  if (!slash || slash[1] == '\0' || strlen(file) >= PATH_MAX) return {};
  if (NamesOwnCluster(*client, file)) return {};
  const PurgeCount purges = client->fidCache_->Purges();
  const std::string parentPath(file, slash);
  if (Fid cached; !client->fidCache_->GetFidFromCache(parentPath, &cached)) {
    GTRACE(Client, DEBUG, ">Open: parent dir %s not found in cache", parentPath);
    return {};
  }
  FidMsg parent;
  if (const int err = client->LookupFid(parentPath.c_str(), &parent, /*resolve_last=*/true,
                                        {.trailpath = trailpath})) {
    GTRACE(Client, DEBUG, "Open failed for file %s, parent LookupFid error %s(%lld)", file,
           STRERROR(err), err);
    return err == PathLeavesCluster ? ExtendTrail(trailpath, slash) : err;
  }
  const int err = client->LookupFid(slash + 1, fid, /*resolve_last=*/false,
                                    {.startFid = &parent, .trailpath = trailpath, .fattr = fattr});
  if (err == ESTALE) {
    // The directory has gone. If the path cache kept its entry, each further try would keep it
    // alive.
    client->fidCache_->DeleteFidCacheEntry(parentPath, nullptr);
    return {};
  }
  if (err) return err;
  // The path of a symbolic link is never cached.
  if (fattr->fileType == FTSymlink)
    return client->LookupFid(slash + 1, fid, /*resolve_last=*/true,
                             {.startFid = &parent, .trailpath = trailpath, .fattr = fattr});
  VolLinkRef link;
  if (fattr->volAttr) link = std::make_shared<ClientVolAttr>(*fattr->volAttr);
  client->fidCache_->CreateFidCacheEntry(file, *fid, purges, std::move(link), parent);
  return 0;
}

// Asks the server for the attributes, whatever is cached.
int FetchAttrs(ClusterClient* client, FidMsg* fid, ClientFileAttr* fattr) {
  if (const int err = client->DoGetAttr(fid, fattr)) return err;
  client->itab_->CreateOrUpdate(
      *fid, {.fattr = fattr, .asked = fattr->asked, .touch = true, .updateIfCreated = true});
  return 0;
}

int Lookup(ClusterClient* client, const char* file, char** trailpath, FidMsg* fid,
           ClientFileAttr* fattr) {
  Fid cached, dir;
  if (client->fidCache_->GetFidFromCache(file, &cached, nullptr, &dir)) {
    int err = ENOENT;
    if (const char* const slash = strrchr(file, '/'); slash && dir.cid() != 0) {
      // Ask the server, whatever is cached: another client may have written to the file since, or
      // renamed it and made a new one under this name.
      const FidMsg parent = dir.ToMsg();
      err = client->LookupFid(slash + 1, fid, /*resolve_last=*/false,
                              {.startFid = &parent, .fattr = fattr});
    }
    if (err == 0 && Fid(*fid) == cached) return 0;
    if (err == EAGAIN) return err;  // a soft mount has tried enough
    // The path leads to another file by now, or to nothing. Streams on the old file go on.
    client->fidCache_->DeleteFidCacheEntry(file, nullptr);
    *fattr = {};
  } else {
    GTRACE(Client, DEBUG, ">Open: file %s not found in cache", file);
    if (const auto err = LookupInCachedParent(client, file, trailpath, fid, fattr)) return *err;
  }
  bool fromCache;
  const int err =
      client->LookupFid(file, fid, /*resolve_last=*/true,
                        {.trailpath = trailpath, .fattr = fattr, .attrFromCache = &fromCache});
  if (err || !fromCache) return err;
  // Another thread has entered the path meanwhile, and the file may have been replaced again since.
  return client->LookupFid(file, fid, /*resolve_last=*/true,
                           {.skipsCache = true, .trailpath = trailpath, .fattr = fattr});
}

}  // namespace

Inode* ClusterClient::Open(const char* file, int* ret, bool failIfNotRegular, char** trailpath) {
  GTRACE(Client, DEBUG, ">Open: file %s", file);
  FidMsg fid;
  ClientFileAttr fattr;
  if (const int err = Lookup(this, file, trailpath, &fid, &fattr)) {
    TRACE_FAILED_LOOKUP(err, "Open failed for file %s, LookupFid error %s(%lld)", file,
                        STRERROR(err), err);
    return Fail(err, ret);
  }
  if (failIfNotRegular && !PassesForRegular(fattr.fileType)) {
    GTRACE(Client, ERROR, "Open failed for file %s, attempt to open a %s", file,
           NameOfType(fattr.fileType));
    return Fail(EINVAL, ret);
  }
  fattr.name = file;
  Inode* const inode = TakeReference(itab_.get(), fid, fattr, true, ret);
  GTRACE(Client, DEBUG, "<Open: File %s, chunksize %llu, allocated inode %p", file, fattr.chunkSize,
         inode);
  return inode;
}

Inode* ClusterClient::Open(const FidMsg* fid, int* ret, bool failIfNotRegular) {
  GTRACE(Client, DEBUG, ">Open: file %llu.%llu.%llu", FID_ARGS(*fid));
  Removals& removals = itab_->removals();
  const uint64_t ended = removals.Ended(*fid);
  FidMsg node = *fid;
  ClientFileAttr fattr;
  if (const int err = FetchAttrs(this, &node, &fattr)) {
    GTRACE(Client, ERROR, "GetAttr failed error %s(%lld) when trying to open file %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(node));
    return Fail(err, ret);
  }
  if (failIfNotRegular && !PassesForRegular(fattr.fileType)) {
    GTRACE(Client, ERROR, "Open failed for file %llu.%llu.%llu, attempt to open a %s",
           FID_ARGS(node), NameOfType(fattr.fileType));
    return Fail(EINVAL, ret);
  }
  char name[40];
  snprintf(name, sizeof name, "%u.%u.%u", FID_ARGS(node));
  fattr.name = name;
  InodeRef inode(TakeReference(itab_.get(), node, fattr, true, ret));
  // Another thread may have removed the file before this open counted.
  if (inode && removals.AwaitEnd(node, ended)) {
    if (const int err = FetchAttrs(this, &node, &fattr)) return Fail(err, ret);
  }
  GTRACE(Client, DEBUG, "<Open: File %llu.%llu.%llu, chunksize %llu, allocated inode %p",
         FID_ARGS(node), fattr.chunkSize, inode.get());
  return inode.release();
}

Inode* ClusterClient::OpenFid(const FidMsg* pfid, const char* file, const uint64_t* ipPorts,
                              int numIps, int* ret) {
  GTRACE(Client, DEBUG, ">OpenFid: file %s, pfid %llu.%llu.%llu, numIps %lld", file,
         FID_ARGS(*pfid), numIps);
  AddIpsToCache(pfid->cid(), ipPorts, numIps);
  FidMsg fid;
  ClientFileAttr fattr;
  if (const int err =
          LookupFid(file, &fid, /*resolve_last=*/false, {.startFid = pfid, .fattr = &fattr})) {
    TRACE_FAILED_LOOKUP(err, "OpenFid failed for file %s, LookupFid error %s(%lld)", file,
                        STRERROR(err), err);
    return Fail(err, ret);
  }
  if (fattr.fileType != FTRegular) {
    GTRACE(Client, ERROR, "OpenFid failed for file %s, attempt to open a %s", file,
           NameOfType(fattr.fileType));
    return Fail(EINVAL, ret);
  }
  Inode* const inode = TakeReference(itab_.get(), fid, fattr, true, ret);
  GTRACE(Client, DEBUG, "<OpenFid: file %s, pfid %llu.%llu.%llu, allocated inode %p", file,
         FID_ARGS(*pfid), inode);
  return inode;
}

Inode* ClusterClient::OpenFidWithParams(const FidMsg* fid, const uint64_t* ipPorts, int numIps,
                                        uint64_t chunkSize, uint64_t fileSize, int* ret) {
  GTRACE(Client, DEBUG, ">OpenFid: Fid %llu.%llu.%llu, chunksize %llu, filesize %llu",
         FID_ARGS(*fid), chunkSize, fileSize);
  AddIpsToCache(fid->cid(), ipPorts, numIps);
  ClientFileAttr fattr;
  fattr.chunkSize = chunkSize;
  fattr.fileSize = fileSize;
  fattr.fileType = FTRegular;
  fattr.fid = *fid;
  Inode* const inode = TakeReference(itab_.get(), *fid, fattr, false, ret);
  // If the file was open before, its inode may know a smaller size.
  if (inode) inode->set_filesize(fileSize);
  GTRACE(Client, DEBUG,
         "<OpenFid: Fid %llu.%llu.%llu, chunksize %llu,filesize %llu, allocated inode %p",
         FID_ARGS(*fid), chunkSize, fileSize, inode);
  return inode;
}

}  // namespace vorl::fs
