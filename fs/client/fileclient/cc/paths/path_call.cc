#include "fs/client/fileclient/cc/paths/path_call.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/common/errors.h"
#include "fs/common/take_token.h"

namespace vorl::fs {

Fid OwnFid(const FidMsg& walked, const ClientFileAttr& attr) {
  return attr.volAttr ? attr.volAttr->fid : Fid(walked);
}

PathCall::PathCall(ClusterClient* client, std::string_view path) : client_(client) {
  SetPath(path);
}

// Removes needless slashes, "." and the own cluster's name. The path cache compares paths as texts,
// and would else have one file under several of them.
void PathCall::SetPath(std::string_view path) {
  std::string tidy;
  std::string_view last;
  while (!path.empty()) {
    const std::string_view name = TakeToken(&path, '/');
    if (name.empty()) continue;
    if (name != ".") tidy.append("/").append(name);
    last = name;
  }
  path_ = WithoutOwnCluster(*client_, tidy);
  if (last == ".") path_ += "/.";
  if (path_.empty()) path_ += '/';
}

int PathCall::Run(const Steps& steps) {
  int retriesLookUp = steps.retriesLookUp, retriesAct = steps.retriesAct;
  for (;;) {
    if (steps.limitsLength && path_.size() > MaxPathLen) return ENAMETOOLONG;
    trail();
    int err = std::abs(steps.lookUp());
    const bool acted = err == 0;
    if (acted && steps.act) err = std::abs(steps.act());
    if (err == 0) return 0;
    if (steps.replyLost && *steps.replyLost) retriesAct = 0;

    if (err == PathLeavesCluster && steps.follows && trail_ && (err = Follow()) == 0) continue;
    const bool gone = err == ENOENT || err == ESTALE;
    if (gone && (acted ? retriesAct : retriesLookUp)-- > 0) {
      Forget();
      continue;
    }
    if (const auto& failed = acted ? steps.actFailed : steps.lookUpFailed) failed(err);
    return err;
  }
}

PathCall::~PathCall() {
  free(trail_);
  if (followed()) ReleaseConnection(client_);
}

int PathCall::Follow() {
  if (follows_ == MaxFollows) return ELOOP;
  ClusterClient* const former = client_;
  std::string there;
  if (const int err = FollowTrail(trail_, &client_, &there)) return err;
  if (follows_++ > 0) ReleaseConnection(former);
  if (trailLacksLeaf_) there.append("/").append(leaf());
  SetPath(there);
  return client_->AdmitThreadsUser();
}

char** PathCall::trail() {
  free(std::exchange(trail_, nullptr));
  trailLacksLeaf_ = false;
  return &trail_;
}

std::string PathCall::WholeTrail() const {
  std::string whole = WalksTrail();
  if (trail_ && trailLacksLeaf_) whole.append("/").append(leaf());
  return whole;
}

bool PathCall::HasPlainLeaf() const {
  const std::string_view name = leaf();
  return !name.empty() && name != "." && name != "..";
}

bool PathCall::direct() const {
  return !metSymlink_ && HasPlainLeaf() == (path_ != "/") && path_.find("/../") == path_.npos;
}

int PathCall::Walk(const char* path, bool resolveLast, FidMsg* fid, ClientFileAttr* fattr) {
  purges_ = client_->fidCache_->Purges();
  return client_->PathWalk(path, fid, resolveLast,
                           {.trailpath = trail(), .fattr = fattr, .metSymlink = &metSymlink_});
}

int PathCall::LookUp(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr) {
  return Walk(path(), resolveLast, fid, fattr);
}

int PathCall::LookUpAnew(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr) {
  client_->fidCache_->DropUnchecked(path_, 0);
  return LookUp(resolveLast, fid, fattr);
}

int PathCall::LookUpParent(FidMsg* fid) {
  client_->fidCache_->DropUnchecked(parent());
  const int err = Walk(parent().c_str(), /*resolveLast=*/true, fid, nullptr);
  trailLacksLeaf_ = true;
  return err;
}

int PathCall::LookUpLeaf(const FidMsg& parent, FidMsg* fid, ClientFileAttr* fattr) {
  return client_->LookupFid(leaf(), fid, /*resolve_last=*/false,
                            {.startFid = &parent, .fattr = fattr});
}

// TraverseAndCreateDirs doesn't tell where a path goes on in another cluster. So MakeParent and
// MakeDirectory then look the path up, which tells that.

int PathCall::MakeParent(const NewDirs& dirs, FidMsg* fid) {
  purges_ = client_->fidCache_->Purges();
  const int err = client_->TraverseAndCreateDirs(parent().c_str(), nullptr, dirs, fid);
  const int again = std::abs(err) == PathLeavesCluster ? LookUpParent(fid) : 0;
  return again ? again : err;
}

int PathCall::MakeDirectory(const NewDirs& dirs, FidMsg* fid) {
  // A directory can't be made under the name "/", "." or "..". Then only the way there is made.
  const bool plain = HasPlainLeaf();
  std::string dir = plain ? parent() : path_;
  if (dir.empty()) dir += '/';
  const int err = client_->TraverseAndCreateDirs(dir.c_str(), plain ? leaf() : nullptr, dirs, fid);
  const int again = std::abs(err) == PathLeavesCluster ? LookUp(/*resolveLast=*/true, fid) : 0;
  return again ? again : err;
}

Inode* PathCall::MakeLeaf(const FidMsg& dir, const ClientFileAttr& fattr, int* err,
                          ClientFileAttr* existing, bool isDevice, uint64_t* nameSizeInBytes) {
  // The new file's path may only be cached if the path cache has this very directory for parent().
  // That isn't so if the path goes through a link, or if another directory has come to this path.
  Fid cached;
  const bool isCached =
      client_->fidCache_->GetFidFromCache(parent(), &cached) && cached == Fid(dir);
  const char* const key = isCached ? path() : nullptr;
  Inode* const inode =
      isDevice
          ? client_->CreateDevice(&dir, leaf(), &fattr, key, err, existing, purges_)
          : client_->Create(&dir, leaf(), &fattr, key, err, existing, nameSizeInBytes, purges_);
  // If a file exists already, the caller may open and empty it next. The cached path may still lead
  // to a file that has moved, so drop it, unless the call above has just cached it anew.
  if (*err && !(key && inode && existing->fileType == FTRegular)) {
    client_->fidCache_->DeleteFidCacheEntry(path_, nullptr);
  }
  return inode;
}

void PathCall::Forget() const {
  for (const std::string& path : {path_, parent()}) {
    Fid fid;
    if (client_->fidCache_->DeleteFidCacheEntry(path, &fid)) {
      client_->itab_->Invalidate(fid, /*force=*/false);
    }
  }
}

void PathCall::Purge(ClusterClient* client, const std::vector<PathCall*>& calls) {
  std::vector<FidCache::ChangedPath> changed;
  for (const PathCall* call : calls) {
    // If the walk went through a link, the file is cached under another path, which isn't known
    // here. So drop all paths, for which the empty path stands. The call's purges_ is from its own
    // client's path cache, and tells nothing about that of another client.
    changed.push_back({call->direct() ? call->path() : "",
                       call->client_ == client ? call->purges_ : FidCache::JustNow});
  }
  const PurgeCount purges = client->fidCache_->PurgeChanged(changed);
  for (PathCall* call : calls) {
    if (call->client_ == client) call->purges_ = purges;
  }
}

}  // namespace vorl::fs
