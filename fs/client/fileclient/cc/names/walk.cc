// Resolves a path to a fid. The servers do the walking; the client sends a further pass where they
// stop: at a symbolic link, a volume link or another container.

#include <google/protobuf/arena.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesWalk;

constexpr int MaxLinks = 31;  // the most symbolic links on a path, and the most volume links
constexpr int MaxCrossings = 1024;

// Splits the path into names. The servers resolve "." and "..".
void GetPathComponents(std::string_view path, PathWalkPlusRequest* req) {
  req->clear_pathcomponents();
  while (!path.empty()) {
    const std::string_view name = path.substr(0, path.find('/'));
    if (!name.empty()) req->add_pathcomponents(name.data(), name.size());
    path.remove_prefix(std::min(name.size() + 1, path.size()));
  }
  if (req->pathcomponents().empty()) req->add_pathcomponents(".");
}

// One walk, on its caller's stack.
struct Walk {
  int Run(const FidMsg* startFid, FidMsg* returnFid);

  int SendPass();
  const PathWalkComponentResult& last() const { return resp.presult(resp.presult_size() - 1); }
  bool StoppedAtLastName() const { return resp.presult_size() == req.pathcomponents_size(); }
  Fid DirOfLastName() const;
  int Arrive(FidMsg* returnFid);
  int FollowSymLink();
  int LeaveCluster();
  int CrossVolLink();
  int FindVolume();
  bool HasNewVolume();
  void CrossContainer();
  void GoOnFrom(const Fid& dir);

  ClusterClient& client;
  PathWalkPlusRequest& req;
  PathWalkPlusResponse& resp;
  std::string path;  // a symbolic link replaces it
  char** const trailpath = nullptr;
  const bool resolve_last;
  ClientFileAttr* const fattr;
  const char* const username = nullptr;
  const bool skipsCache = false;
  const bool entersVolumes = true;  // false: if the last name is a volume link, the walk ends there

  int symLinks = 0;
  int volLinks = 0;
  int crossings = 0;
  bool byLink = false;  // the walk went through a volume link that is no mount
  WriteStamp asked = NoStamp;
  VolLinkRef volAttr = {};

  struct Volume {
    std::string name;
    VolLinkAttributeType type;
    Fid link;
    uint32_t cid = 0;  // the container of its root
  };
  // For a walk that has just gone to the root.
  Volume RootVolume() const {
    return {client.rootVolumeName_, VolLinkAttrTypeMirror, {}, req.parent().cid()};
  }
  // The volume that was entered last. Empty while the walk is below `startFid`, for its caller
  // wants that very directory.
  Volume volume = {};
};

int Walk::Run(const FidMsg* startFid, FidMsg* returnFid) {
  const PurgeCount purges = client.fidCache_->Purges();
  GetPathComponents(path, &req);
  const int numComponents = req.pathcomponents_size();
  if (startFid) {
    *req.mutable_parent() = *startFid;
  } else {
    client.GetRootFid(req.mutable_parent());
    volume = RootVolume();
  }
  if (const int err = client.AddCredentials(req.mutable_creds(), username)) return err;

  for (int err = 0, numCompRcvd = 0;;) {
    if (!err && (err = SendPass()) == ENOENT && HasNewVolume()) err = SendPass();
    if (err) return err;
    numCompRcvd += resp.presult_size();
    GTRACE(Client, DEBUG,
           "PathWalk: File %s, resp status %lld, PathWalk status %lld, number of components %u "
           "numRcvdEntries = %lld, number of components received %u",
           path, 0, resp.pstatus(), numComponents, resp.presult_size(), numCompRcvd);
    // A missing status means WalkDone. One with an unknown number reads as missing, too, but such a
    // walk may have stopped early.
    const bool hasStatus = resp.has_pstatus() || StoppedAtLastName();
    switch (const int pstatus = hasStatus ? resp.pstatus() : 0) {
      case WalkDone:
        if ((err = Arrive(returnFid))) return err;
        if (!startFid && !username && !skipsCache) {
          GTRACE(Client, DEBUG, "PathWalk: Adding %s Fid %llu.%llu.%llu to Fidcache", path,
                 FID_ARGS(*returnFid));
          client.fidCache_->EnterWalked(path, *returnFid, purges, volAttr, byLink, DirOfLastName());
        }
        GTRACE(Client, DEBUG, "PathWalk: WalkDone File %s, resp fid %llu.%llu.%llu", path,
               FID_ARGS(*returnFid));
        return 0;
      case WalkAbortedAtSymlink:
        if (++symLinks > MaxLinks) return ELOOP;
        volAttr.reset();
        if (StoppedAtLastName() && !resolve_last) return Arrive(returnFid);
        err = FollowSymLink();
        GTRACE(Client, DEBUG, "PathWalk: WalkAbortedAtSymlink File %s, Processed symlink, err %lld",
               path, err);
        break;
      case WalkAbortedAtVolLink:
        if (++volLinks > MaxLinks) return ELOOP;
        if (StoppedAtLastName()) {
          const AttrMsg& link = last().attr();
          volAttr = std::make_shared<ClientVolAttr>(
              ClientVolAttr{link.volname(), link.vollinkattr().type(), Fid(last().node())});
          if (!entersVolumes) return Arrive(returnFid);
        }
        err = CrossVolLink();
        GTRACE(Client, DEBUG, "PathWalk: WalkAbortedAtVolLink File %s, Processed volLink, err %lld",
               path, err);
        break;
      case WalkAbortedAtContainer:
        if (++crossings > MaxCrossings) return ELOOP;
        CrossContainer();
        break;
      default:
        GTRACE(Client, ERROR, "PathWalk failed with unknown status %lld for fid %llu.%llu.%llu",
               pstatus, FID_ARGS(req.parent()));
        return EINVAL;
    }
  }
}

// Sends the names that are left. After a 0, last() is a result of this pass and has a fid.
int Walk::SendPass() {
  constexpr RequestPolicy Policy = {.procedure = PathWalkPlusProc, .name = "PathWalkPlusProc"};
  GTRACE(Client, DEBUG, "Pathwalk of %s started, pfid %llu.%llu.%llu", path,
         FID_ARGS(req.parent()));
  resp.Clear();
  NotesSending sending(client.itab_.get(), &asked);
  if (const int err =
          Send(&client, Policy, req.parent(), req, &resp,
               {.words = "PathWalkPlus path ", .of = path.c_str(), .steps = &sending})) {
    return err;
  }
  const int results = resp.presult_size();
  return results > 0 && results <= req.pathcomponents_size() && last().has_node() ? 0 : EINVAL;
}

// Answers the directory in which the last pass has found the path's last name. Empty if that isn't
// known, or if the pass has ended at ".", as behind a volume link.
Fid Walk::DirOfLastName() const {
  if (*req.pathcomponents().rbegin() == ".") return {};
  const int results = resp.presult_size();
  return results > 1 ? resp.presult(results - 2).node() : req.parent();
}

int Walk::Arrive(FidMsg* returnFid) {
  const Fid fid = last().node();
  fid.CopyTo(returnFid);
  if (last().has_attr()) {
    client.itab_->CreateOrUpdate(fid, {.attrMsg = &last().attr(),
                                       .asked = asked,
                                       .touch = true,
                                       .updateIfCreated = !client.isFuseClient_});
    if (fattr) client.itab_->NoteAttrs(fid, last().attr(), asked, fattr);
  } else if (fattr) {
    if (const int err = client.GetAttr(returnFid, fattr, username)) return err;
  }
  if (fattr && volAttr) fattr->volAttr = *volAttr;
  return 0;
}

int Walk::FollowSymLink() {
  char buffer[MaxPathLen + 2];  // one byte more than fits, to notice a longer target
  if (const int err = client.Readlink(&last().node(), buffer, sizeof buffer)) return err;
  const std::string_view target = buffer;
  if (target.empty()) return EINVAL;
  if (target.size() > MaxPathLen) return ENAMETOOLONG;

  const std::string_view here = WithoutOwnCluster(client, target);
  const bool leaves = here.size() == target.size() &&
                      (target.starts_with("/vorl/") || target.starts_with("vorlfs://"));
  const int rcvd = resp.presult_size(), sent = req.pathcomponents_size();
  path = here;
  if (leaves) {
    GTRACE(Client, DEBUG, "AddTrailPath: path = %s, rcvd = %lld, sent = %lld, req.size = %lld",
           path, rcvd, sent, sent);
  } else {
    GTRACE(Client, DEBUG, "ProcessSymLinkInResponse: path = %s, rcvd = %lld, sent = %lld", path,
           rcvd, sent);
    // The path becomes a key of the path cache, whose purges go by texts such as "/a/b".
    while (path.ends_with('/')) path.pop_back();
  }
  for (int i = rcvd; i < sent; ++i) path.append("/").append(req.pathcomponents(i));
  if (path.size() > MaxPathLen) return ENAMETOOLONG;
  if (leaves) return LeaveCluster();

  // A relative target starts at the root, too.
  GetPathComponents(WithoutOwnCluster(client, path), &req);
  client.GetRootFid(req.mutable_parent());
  volume = RootVolume();
  return 0;
}

int Walk::LeaveCluster() {
  if (!trailpath) return PathLeavesCluster;
  GTRACE(Client, DEBUG, "AddTrailPath: trailpath %s", path);
  *trailpath = strdup(path.c_str());
  return *trailpath ? int{PathLeavesCluster} : ENOMEM;
}

int Walk::CrossVolLink() {
  const AttrMsg& link = last().attr();
  if (link.volname().empty()) return EINVAL;
  const VolLinkAttributeType type = link.vollinkattr().type();
  GTRACE(Client, DEBUG, "PathWalk: crossing volume %s vtype %llu", link.volname(), type);
  byLink |= type != VolLinkAttrTypeDefault;
  volume = {link.volname(), type, last().node()};
  if (const int err = FindVolume()) return err;
  GoOnFrom(Fid::RootOf(volume.cid));
  return 0;
}

int Walk::FindVolume() {
  const FidMsg link = volume.link.ToMsg();
  return client.cidCache_.GetCidForVolume(volume.name.c_str(), volume.type, &volume.cid, &link);
}

// Whether the volume has another root by now, so that the pass is worth another try. The volume may
// have been made anew, or the mirror that this client has used may have been removed. By now the
// volume cache has learnt that the old root is gone. If a server has answered, the root is there,
// and only the path is missing. The client's own root also counts if the volume has named new
// servers for it.
bool Walk::HasNewVolume() {
  const Fid former = Fid::RootOf(volume.cid);
  if (resp.status() != 0 || volume.name.empty() || Fid(req.parent()) != former) return false;
  const bool isRoot = volume.link == Fid();
  if (isRoot && !client.cidCache_.IsGone(former.cid())) return false;
  if (FindVolume() != 0) return false;
  if (isRoot && client.rootCid_ == former.cid()) client.rootCid_ = volume.cid;
  const Fid root = Fid::RootOf(volume.cid);
  root.CopyTo(req.mutable_parent());
  return isRoot || root != former;
}

void Walk::CrossContainer() {
  for (const PathWalkComponentResult& result : resp.presult()) {
    if (!result.has_snapmap()) continue;
    GTRACE(Client, DEBUG, "PathWalk()::AddSnapMapEntry()");
    client.cidCache_.AddSnapMapEntry(result.snapmap().snapcid(), result.snapmap().rwcid());
  }
  GoOnFrom(last().node());
}

// Lets the next pass begin at `dir`, with the names that this pass hasn't resolved.
void Walk::GoOnFrom(const Fid& dir) {
  req.mutable_pathcomponents()->DeleteSubrange(0, resp.presult_size());
  if (req.pathcomponents().empty()) req.add_pathcomponents(".");
  dir.CopyTo(req.mutable_parent());
}

// The messages of a walk. A reply has six for each name, and an arena gives them their memory at
// once.
class WalkMessages {
 public:
  template <class Message>
  Message* New() {
    return google::protobuf::Arena::CreateMessage<Message>(&arena_);
  }

 private:
  alignas(8) char memory_[6144];
  google::protobuf::Arena arena_{memory_, sizeof memory_};
};

// Answers false if the path cache can't answer, so that a walk is needed.
bool AnswerFromCache(ClusterClient* client, std::string_view path, FidMsg* returnFid,
                     ClientFileAttr* fattr) {
  Fid fid;
  VolLinkRef link;
  if (!client->fidCache_->GetFidFromCache(path, &fid, fattr ? &link : nullptr)) return false;
  fid.CopyTo(returnFid);
  if (!fattr || client->GetAttr(returnFid, fattr) == 0) {
    if (link) fattr->volAttr = *link;
    return true;
  }
  client->fidCache_->DeleteFidCacheEntry(path, nullptr);
  return false;
}

}  // namespace

int ClusterClient::LookupFid(const char* start, FidMsg* returnFid, bool resolve_last,
                             const WalkOptions& options) {
  GTRACE(Client, DEBUG, "Lookupfid : start = %s, end = %s", start ? start : "(nil)",
         options.end ? options.end : "(nil)");
  return PathWalk(start, returnFid, resolve_last, options);
}

int ClusterClient::PathWalk(const char* start, FidMsg* returnFid, bool resolve_last,
                            const WalkOptions& options) {
  if (options.attrFromCache) *options.attrFromCache = false;
  if (options.metSymlink) *options.metSymlink = false;
  const char* const end = options.end;
  if (!start || !returnFid || (end && end + 1 < start)) return EINVAL;
  std::string_view path(start, end ? strnlen(start, end + 1 - start) : strlen(start));
  if (path.size() > MaxPathLen) return ENAMETOOLONG;
  ClientFileAttr* const fattr = options.fattr;
  if (fattr) fattr->volAttr.reset();
  if (!options.startFid) path = WithoutOwnCluster(*this, path);
  if (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);

  // The cache's entries belong to the thread's user, not to the one that `username` names.
  if (!options.startFid && !options.username && !options.skipsCache &&
      AnswerFromCache(this, path, returnFid, fattr)) {
    if (options.attrFromCache) *options.attrFromCache = fattr != nullptr;
    return 0;
  }
  WalkMessages messages;
  Walk walk = {.client = *this,
               .req = options.req ? *options.req : *messages.New<PathWalkPlusRequest>(),
               .resp = options.resp ? *options.resp : *messages.New<PathWalkPlusResponse>(),
               .path = std::string(path),
               .trailpath = options.trailpath,
               .resolve_last = resolve_last,
               .fattr = fattr,
               .username = options.username,
               .skipsCache = options.skipsCache};
  const int err = walk.Run(options.startFid, returnFid);
  if (options.metSymlink) *options.metSymlink = walk.symLinks > 0;
  return err;
}

int LookUpEntry(ClusterClient* client, const FidMsg& dir, const char* name, FidMsg* fid,
                ClientFileAttr* fattr) {
  WalkMessages messages;
  Walk walk = {.client = *client,
               .req = *messages.New<PathWalkPlusRequest>(),
               .resp = *messages.New<PathWalkPlusResponse>(),
               .path = name,
               .resolve_last = false,
               .fattr = fattr,
               .entersVolumes = false};
  return walk.Run(&dir, fid);
}

bool IsEmptiedFirst(const ClientFileAttr& entry) {
  return entry.fileType == FTDirectory ||
         (entry.volAttr && entry.volAttr->volLinkAttrType == VolLinkAttrTypeDefault);
}

int ClusterClient::GetParentFid(const char* path, FidMsg* fid, ClientFileAttr* fattr) {
  const char* const slash = path ? strrchr(path, '/') : nullptr;
  if (!slash || !fid || !fattr) return EINVAL;
  GTRACE(Client, DEBUG, "-- GetParentFid  %s", path);
  // The callers are about to make a name in that directory.
  fidCache_->DropUnchecked({path, std::max(path + 1, slash)});
  // The walk brings the attributes, and starts anew by itself if a cached fid is stale.
  const int err = LookupFid(path, fid, /*resolve_last=*/true, {.end = slash, .fattr = fattr});
  if (err) {
    GTRACE(Client, ERROR,
           "GetParentFid failed for path %s, LookupFid error %s(%lld) for fid %llu.%llu.%llu", path,
           STRERROR(err), err, FID_ARGS(*fid));
  }
  return err;
}

void ClusterClient::GetRootFid(FidMsg* fid) {
  const uint32_t now = Clock::Get().WallSeconds();
  const uint64_t lifetime = expireCidCacheInSecs;
  const bool due = dontCache_ || (lifetime != 0 && rootCidLastRefreshed_ + lifetime < now);
  if (due && !rootVolumeName_.empty() &&
      GetVolumeRootFidAndAttr(rootVolumeName_.c_str(), VolLinkAttrTypeMirror, fid, nullptr,
                              nullptr) == 0) {
    rootCid_ = fid->cid();
    rootCidLastRefreshed_ = now;
    return;
  }
  Fid::RootOf(rootCid_).CopyTo(fid);
}

int ClusterClient::GetVolumeRootFidAndAttr(const char* volName, VolLinkAttributeType vtype,
                                           FidMsg* f, ClientFileAttr* fattr, const FidMsg* link) {
  uint32_t cid = 0;
  if (const int err = cidCache_.GetCidForVolume(volName, vtype, &cid, link)) return err;
  Fid::RootOf(cid).CopyTo(f);
  return fattr ? GetAttr(f, fattr) : 0;
}

int ClusterClient::GetRootInfo(FidMsg* f) {
  constexpr RequestPolicy Policy = {.procedure = GetRootProc, .name = "GetRootProc"};
  GetRootRequest request;
  request.set_cid(f->cid());
  if (const int err = AddCredentials(request.mutable_creds())) return err;
  GetRootResponse reply;
  int err = Send(this, Policy, *f, request, &reply, {.words = "GetRoot"});
  if (err == 0 && !reply.has_fid()) err = EINVAL;
  if (err) {
    GTRACE(Client, ERROR, "GetRoot rpc failed, error %lld for fid %llu.%llu.%llu", err,
           FID_ARGS(*f));
    return err;
  }
  *f = reply.fid();
  GTRACE(Client, DEBUG, "root fid : %llu.%llu.%llu", FID_ARGS(*f));
  return 0;
}

}  // namespace vorl::fs
