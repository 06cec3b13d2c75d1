#include "fs/client/fileclient/cc/paths/path_call.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/common/errors.h"
#include "fs/common/take_token.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

PathCall::PathCall(ClusterClient* client, std::string_view path) : client_(client) {
  SetPath(path);
}

// The path cache goes by texts, so a file should have one.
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
  bool retriesLookUp = steps.retriesLookUp, retriesAct = steps.retriesAct;
  for (;;) {
    if (path_.size() > MaxPathLen) return ENAMETOOLONG;
    trail();
    int err = std::abs(steps.lookUp());
    const bool acted = err == 0;
    if (acted && steps.act) err = std::abs(steps.act());
    if (err == 0) return 0;

    if (err == PathLeavesCluster && steps.follows && trail_ && (err = Follow()) == 0) continue;
    const bool gone = err == ENOENT || err == ESTALE;
    if (gone && std::exchange(acted ? retriesAct : retriesLookUp, false)) {
      Forget();
      continue;
    }
    if (const auto& failed = acted ? steps.actFailed : steps.lookUpFailed) failed(err);
    return err;
  }
}

int PathCall::Follow() {
  if (++follows_ > MaxFollows) return ELOOP;
  std::string there;
  if (const int err = FollowTrail(trail_, &client_, &there)) return err;
  if (trailLacksLeaf_) there.append("/").append(leaf());
  SetPath(there);
  return 0;
}

char** PathCall::trail() {
  free(std::exchange(trail_, nullptr));
  trailLacksLeaf_ = false;
  return &trail_;
}

bool PathCall::HasPlainLeaf() const {
  const std::string_view name = leaf();
  return !name.empty() && name != "." && name != "..";
}

bool PathCall::direct() const {
  return !metSymlink_ && HasPlainLeaf() == (path_ != "/") && path_.find("/../") == path_.npos;
}

int PathCall::Walk(const char* path, bool resolveLast, FidMsg* fid, ClientFileAttr* fattr) {
  PathWalkPlusRequest request;
  PathWalkPlusResponse reply;
  return client_->PathWalk(path, nullptr, trail(), fid, resolveLast, &request, &reply, nullptr,
                           fattr, nullptr, nullptr, false, &metSymlink_);
}

int PathCall::LookUp(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr) {
  return Walk(path(), resolveLast, fid, fattr);
}

int PathCall::LookUpParent(FidMsg* fid) {
  const int err = Walk(parent().c_str(), /*resolveLast=*/true, fid, nullptr);
  trailLacksLeaf_ = true;
  return err;
}

int PathCall::LookUpLeaf(const FidMsg& parent, FidMsg* fid, ClientFileAttr* fattr) {
  return client_->LookupFid(leaf(), nullptr, nullptr, fid, /*resolve_last=*/false, &parent, fattr);
}

void PathCall::Forget() const {
  for (const std::string& path : {path_, parent()}) {
    Fid fid;
    if (client_->fidCache_->DeleteFidCacheEntry(path, &fid)) {
      client_->itab_->Invalidate(fid, /*force=*/false);
    }
  }
}

void PathCall::Purge(ClusterClient* client) const {
  // Under which text the file itself is cached, nobody knows.
  const char* const prefix = direct() ? path() : "";
  client->fidCache_->PurgeFidCacheEntries(1, &prefix);
}

}  // namespace vorl::fs
