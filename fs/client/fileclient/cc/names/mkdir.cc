// Making directories.

#include <cerrno>
#include <climits>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesMkdir;

// `path` without its last `count` components.
std::string_view WithoutLast(std::string_view path, int count) {
  for (;; --count) {
    while (path.ends_with('/')) path.remove_suffix(1);
    if (count == 0) return path;
    while (!path.empty() && !path.ends_with('/')) path.remove_suffix(1);
  }
}

// Goes down a path, and makes the directories that are missing.
class Descent {
 public:
  Descent(ClusterClient* client, const NewDirs& dirs) : client_(client), dirs_(dirs) {}

  const FidMsg& dir() const { return dir_; }

  // Starts from the directory that the path cache has for `parentName`. Answers nothing if the
  // cache is of no help.
  std::optional<int> FromCache(const char* parentName, const char* childName) {
    purges_ = client_->fidCache_->Purges();
    client_->fidCache_->DropUnchecked(parentName);
    Fid cached;
    if (!client_->fidCache_->GetFidFromCache(parentName, &cached)) {
      GTRACE(Client, DEBUG, ">TraverseAndCreateDirs:%s path not found in fidcache", parentName);
      return {};
    }
    GTRACE(Client, DEBUG, "TraverseAndCreateDirs: Path %s fid:%llu.%llu.%llu found in fidcache",
           parentName, FID_ARGS(cached));
    cached.CopyTo(&dir_);
    path_ = WithoutLast(parentName, 0);
    const int err = childName ? Into(childName, dirs_, EEXIST) : ExpectDirectory(EEXIST);
    if (err == ESTALE) {
      GTRACE(Client, DEBUG, ">TraverseAndCreateDirs:%s stale fid, doing lookup again", parentName);
      client_->DeletePathFromCache(parentName);
      return {};
    }
    if (err && childName) {
      GTRACE(Client, ERROR,
             "TraverseAndCreateDirs failed, could not create %s, error %s(%lld), parentFid "
             "%llu.%llu.%llu",
             childName, STRERROR(err), err, FID_ARGS(cached));
    }
    return err;
  }

  int FromRoot(const char* parentName, const char* childName) {
    purges_ = client_->fidCache_->Purges();
    const int atParent = childName ? ENOTDIR : EEXIST;
    PathWalkPlusRequest request;
    PathWalkPlusResponse reply;
    ClientFileAttr attr;
    bool metSymlink = false;
    int err = client_->PathWalk(
        parentName, &dir_, /*resolve_last=*/true,
        {.fattr = &attr, .metSymlink = &metSymlink, .req = &request, .resp = &reply});
    caches_ = !metSymlink;
    if (err == 0) {
      path_ = WithoutLast(parentName, 0);
      if (attr.fileType != FTDirectory) return atParent;
    } else if (err == ENOENT && reply.pstatus() == WalkAbortedOnError && dirs_.onTheWay) {
      err = MakeMissing(parentName, request, reply, atParent);
    }
    if (err || !childName) return err;
    TraceCreating(childName);
    return Into(childName, dirs_, EEXIST);
  }

 private:
  // Makes the directories that the walk hasn't found. `request` and `reply` are those of its last
  // pass, which needn't begin at the root.
  int MakeMissing(const char* parentName, const PathWalkPlusRequest& request,
                  const PathWalkPlusResponse& reply, int atEnd) {
    const int found = reply.presult_size(), all = request.pathcomponents_size();
    if (found >= all || (found > 0 && !reply.presult(found - 1).has_node())) return EINVAL;
    GTRACE(Client, DEBUG,
           "TraverseAndCreateDirs: Intermediate dirs don't exist for parentName %s, namesLeft %lld",
           parentName, all - found);
    dir_ = found > 0 ? reply.presult(found - 1).node() : request.parent();
    path_ = WithoutLast(parentName, all - found);
    NewDirs passable = dirs_;
    passable.mode |= 0300;  // the owner must be able to make the next directory in this one
    for (int i = found; i < all; ++i) {
      const char* const name = request.pathcomponents(i).c_str();
      TraceCreating(name);
      const int err = Into(name, passable, i + 1 < all ? ENOTDIR : atEnd);
      if (err == EACCES) {
        GTRACE(Client, DEBUG,
               "TraverseAndCreateDirs failed, could not create %s in Fid %llu.%llu.%llu", name,
               FID_ARGS(dir_));
      } else if (err) {
        GTRACE(Client, ERROR,
               "TraverseAndCreateDirs failed, could not create %s in Fid %llu.%llu.%llu", name,
               FID_ARGS(dir_));
      }
      if (err) return err;
    }
    return 0;
  }

  // Goes one step down, and makes the directory if it is missing. Answers `otherwise` if the name
  // is taken by something else.
  int Into(const char* name, const NewDirs& dirs, int otherwise) {
    FidMsg child;
    ClientFileAttr entry;
    const int err = client_->Mkdir(&dir_, name, dirs, &child, &entry);
    if (err != 0 && err != EEXIST) return err;
    if (err == EEXIST && entry.fileType != FTDirectory) return otherwise;
    dir_ = child;
    if (entry.fileType == FTSymlink) {
      caches_ = false;
      return ExpectDirectory(otherwise);
    }
    path_.append("/").append(name);
    // The path cache would take paths below this one for paths from the root.
    if (NamesOwnCluster(*client_, path_)) caches_ = false;
    // The path cache has to describe a volume link, and only a walk can do that.
    if (!caches_ || entry.fileType == FTVolLink) return 0;
    GTRACE(Client, DEBUG, ">TraverseAndCreateDirs: adding entry %s-->%llu.%llu.%llu to fid cache",
           path_, FID_ARGS(dir_));
    client_->fidCache_->CreateFidCacheEntry(path_, dir_, purges_);
    return 0;
  }

  int ExpectDirectory(int otherwise) {
    ClientFileAttr attr;
    if (const int err = client_->GetAttr(&dir_, &attr)) return err;
    return attr.fileType == FTDirectory ? 0 : otherwise;
  }

  void TraceCreating(const char* name) const {
    GTRACE(Client, DEBUG, "TraverseAndCreateDirs: creating %s in Fid %llu.%llu.%llu", name,
           FID_ARGS(dir_));
  }

  ClusterClient* const client_;
  const NewDirs& dirs_;
  FidMsg dir_;
  std::string path_;    // of dir_, without a slash at its end
  bool caches_ = true;  // whether to cache path_; false behind a symbolic link
  PurgeCount purges_ = 0;
};

// Mkdir's answer for a name that is taken.
int MeetExisting(ClusterClient* client, const FidMsg* parentFid, const char* name,
                 const MkdirResponse& reply, FidMsg* childFid) {
  if (!reply.has_child() || !reply.has_postchildattr()) {
    GTRACE(Client, ERROR,
           "Mkdir failed for %s in fid %llu.%llu.%llu, child/attrs not found in response", name,
           FID_ARGS(*parentFid));
    return EINVAL;
  }
  const AttrMsg& attr = reply.postchildattr();
  switch (attr.type()) {
    case FTDirectory:
      *childFid = reply.child();
      return EEXIST;
    case FTSymlink:
      GTRACE(Client, DEBUG, "Mkdir: symlink encountered for %s", name);
      return client->LookupFid(name, childFid, /*resolve_last=*/true, {.startFid = parentFid});
    case FTVolLink:
      GTRACE(Client, DEBUG, "Mkdir: vol link encountered for %s", name);
      return client->GetVolumeRootFidAndAttr(attr.volname().c_str(), attr.vollinkattr().type(),
                                             childFid, nullptr, &reply.child());
    default:
      return EEXIST;
  }
}

}  // namespace

int ClusterClient::Mkdir(const FidMsg* parentFid, const char* name, const NewDirs& dirs,
                         FidMsg* childFid, ClientFileAttr* childAttr) {
  constexpr RequestPolicy Policy = {.procedure = MkdirSUProc,
                                    .name = "MkdirSUProc",
                                    .olderProcedure = MkdirProc,
                                    .olderName = "MkdirProc",
                                    .isUpdate = true};
  if ((dirs.mask & ChunkSizeBit) && !IsValidChunkSize(dirs.chunkSize)) return EINVAL;
  MkdirRequest request;
  *request.mutable_parent() = *parentFid;
  request.set_name(name);
  request.set_needrespattrs(true);
  if (dirs.nameSizeInBytes) request.set_needcontainersize(true);
  SetattrMsg* const sattr = request.mutable_sattr();
  sattr->set_mode(dirs.mode);
  if (dirs.mask & CompressBit) sattr->set_cancompress(dirs.compress);
  if (dirs.mask & ChunkSizeBit) sattr->set_chunksize(dirs.chunkSize);
  if (const int err = AddCredentials(request.mutable_creds(), nullptr, sattr)) return err;

  const FidMsg& parent = request.parent();  // a copy, for `childFid` may be `parentFid`
  MkdirResponse reply;
  int err =
      Send(this, Policy, parent, request, &reply,
           {.words = ProfileText("Mkdir compress %d chunksize %lu", dirs.compress, dirs.chunkSize),
            .of = ProfileText(" DirName %s ", name)});
  if (err == EEXIST) {
    err = MeetExisting(this, &parent, name, reply, childFid);
  } else if (err) {
    return err;
  } else {
    if (reply.has_postparentattr()) itab_->CacheThisInode(parent, reply.postparentattr());
    if (!reply.has_child()) {
      GTRACE(Client, ERROR,
             "Mkdir failed for %s in fid %llu.%llu.%llu, child not found in response", name,
             FID_ARGS(parent));
      return EINVAL;
    }
    *childFid = reply.child();
  }
  TellContainerSize(reply, dirs.nameSizeInBytes);
  GTRACE(Client, DEBUG, "Mkdir: Dir %s, resp status %lld", name, err);
  // The attributes are filled for a link that leads nowhere, too.
  if (reply.has_postchildattr()) TellAttrs(reply.postchildattr(), reply.child(), childAttr);
  if (err != 0 && err != EEXIST) return err;
  GTRACE(Client, DEBUG, "Mkdir: Dir %s, resp fid %llu.%llu.%llu", name, FID_ARGS(*childFid));
  return err;
}

int ClusterClient::TraverseAndCreateDirs(const char* parentName, const char* childName,
                                         const NewDirs& dirs, FidMsg* returnFid) {
  const char* const child = childName ? childName : "";
  GTRACE(Client, DEBUG, ">TraverseAndCreateDirs: parentName %s, child %s", parentName, child);
  const size_t length = strlen(parentName) + (childName ? strlen(childName) + 1 : 0);
  if (length >= PATH_MAX) {
    GTRACE(Client, ERROR, "mkdirs failed, path length %lld greater than %lld or less than minimum",
           length + 1, PATH_MAX);
    return EINVAL;
  }

  // The walk takes this path for the root, and would never find a directory made there.
  if (childName && NamesOwnCluster(*this, std::string(WithoutLast(parentName, 0)) + '/' + child)) {
    parentName = "/";
    childName = nullptr;
  }

  Descent descent(this, dirs);
  const std::optional<int> cached = descent.FromCache(parentName, childName);
  const int err = cached ? *cached : descent.FromRoot(parentName, childName);
  if (err == 0) *returnFid = descent.dir();
  GTRACE(Client, DEBUG, "<TraverseAndCreateDirs: parentName %s, childName %s, err %lld", parentName,
         child, err);
  return err;
}

}  // namespace vorl::fs
