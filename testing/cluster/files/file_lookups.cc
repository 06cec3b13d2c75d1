// The procedures of a file server that look at names and attributes.

#include <algorithm>
#include <cerrno>

#include "testing/cluster/files/file_server.h"
#include "testing/cluster/files/file_service.h"

namespace vorl::fs::standin {
namespace {

// The most bytes in one reply to a listing, even if a client asks for more: a frame has room for 16
// MiB.
constexpr size_t MaxListingLen = 4 << 20;

int GetRoot(const Inodes&, const GetRootRequest& request, GetRootResponse* reply) {
  *reply->mutable_fid() = Catalog::RootOf(static_cast<int>(request.cid()));
  return 0;
}

int GetAttributes(const Inodes& inodes, const GetattrRequest& request, GetattrResponse* reply) {
  const Inode* inode = inodes.Find(request.node());
  if (!inode) return ESTALE;
  inode->Describe(reply->mutable_attr());
  if (request.node().uniq() == 0) reply->mutable_attr()->set_childuniq(inode->fid.uniq);
  return 0;
}

int GetRights(const Inodes& inodes, const PermissionRequest& request, PermissionResponse* reply) {
  const Inode* inode = inodes.Find(request.fid());
  if (!inode) return ESTALE;
  const Caller caller = request.creds();
  uint32_t granted = 0;
  if (caller.May(Caller::Read, *inode)) granted |= AccessRead;
  if (caller.May(Caller::Write, *inode)) granted |= AccessModify | AccessExtend | AccessDelete;
  if (caller.May(Caller::Search, *inode)) granted |= AccessLookup | AccessExecute;
  reply->set_access(granted & request.access());
  if (request.needrespattrs()) inode->Describe(reply->mutable_attr());
  return 0;
}

int Walk(const Inodes& inodes, const PathWalkPlusRequest& request, PathWalkPlusResponse* reply) {
  reply->set_pstatus(WalkAbortedOnError);
  Inode* at = inodes.Find(request.parent());
  if (!at) return ESTALE;
  if (request.pathcomponents().empty()) return EINVAL;
  // A client sends a single "." when the last name of its path has led into this container. It
  // needs no right to that inode, which may be a file.
  const bool isArrival = request.pathcomponents_size() == 1 && request.pathcomponents(0) == ".";

  PathWalkStatus stop = WalkDone;
  for (const std::string& name : request.pathcomponents()) {
    if (const int error = isArrival ? 0 : inodes.Lookup(request.creds(), at->fid, name, &at)) {
      return error;
    }
    PathWalkComponentResult* result = reply->add_presult();
    at->fid.CopyTo(result->mutable_node());
    at->Describe(result->mutable_attr());
    if (const uint32_t origin = inodes.OriginOf(at->fid.cid)) {
      result->mutable_snapmap()->set_snapcid(at->fid.cid);
      result->mutable_snapmap()->set_rwcid(origin);
    }
    if (at->fid.cid != request.parent().cid()) stop = WalkAbortedAtContainer;
    if (at->Is(FTSymlink)) stop = WalkAbortedAtSymlink;
    if (at->Is(FTVolLink)) stop = WalkAbortedAtVolLink;
    if (stop != WalkDone) break;
  }
  reply->clear_pstatus();
  if (stop != WalkDone) reply->set_pstatus(stop);
  return 0;
}

// Fills one reply to a listing. Each entry is encoded on its own and added to the reply's unknown
// fields: a message for each entry would cost seven allocations.
class Listing {
 public:
  Listing(const ReaddirRequest& request, ReaddirResponse* reply)
      : request_(request),
        maxCount_(request.dircount() == 0 ? UINT32_MAX : request.dircount()),
        maxLen_(request.bytecount() == 0 ? MaxListingLen
                                         : std::min<size_t>(request.bytecount(), MaxListingLen)),
        otherLen_(reply->ByteSizeLong() + 4),  // 4 bytes for `status` and `eod`
        encoded_(reply->mutable_unknown_fields()) {}

  // Returns false if there is no room for the entry. The first entry always fits, or a client that
  // asks for few bytes would never get on.
  bool Add(const std::string& name, uint64_t cookie, const Inode& inode) {
    if (cookie <= request_.cookie()) return true;
    if (inode.attr.vollinkattr().hidden() && !request_.showhidden()) return true;
    if (count_ == maxCount_) return false;
    one_.Clear();
    ReaddirEnt* entry = one_.add_ent();
    inode.fid.CopyTo(entry->mutable_node());
    entry->set_name(name);
    entry->set_cookie(cookie);
    if (request_.dironlyattrs() ? inode.directory != nullptr : request_.needrespattrschild()) {
      inode.Describe(entry->mutable_attr());
    }
    const size_t before = encoded_->size();
    one_.AppendPartialToString(encoded_);
    if (++count_ == 1 || otherLen_ + encoded_->size() <= maxLen_) return true;
    encoded_->resize(before);
    return false;
  }

 private:
  const ReaddirRequest& request_;
  const uint32_t maxCount_;
  const size_t maxLen_, otherLen_;
  std::string* const encoded_;
  uint32_t count_ = 0;
  ReaddirResponse one_;  // with nothing but the entry at hand
};

int List(const Inodes& inodes, const ReaddirRequest& request, ReaddirResponse* reply) {
  const Inode* inode = inodes.Find(request.parent());
  if (!inode) return ESTALE;
  if (!inode->directory) return ENOTDIR;
  if (!Caller(request.creds()).May(Caller::Read, *inode)) return EACCES;
  if (request.needrespattrsparent()) inode->Describe(reply->mutable_parentattr());

  Listing listing(request, reply);
  bool all = listing.Add(".", Directory::DotCookie, *inode) &&
             listing.Add("..", Directory::DotDotCookie, *inodes.Find(inode->Parent()));
  const auto& entries = inode->directory->byCookie;
  for (auto next = entries.upper_bound(request.cookie()); all && next != entries.end(); ++next) {
    const auto& [name, entry] = *next->second;
    all = listing.Add(name, entry.cookie, *inodes.Find(entry.fid));
  }
  reply->set_eod(all);
  return 0;
}

int ReadLink(const Inodes& inodes, const ReadlinkRequest& request, ReadlinkResponse* reply) {
  const Inode* link = inodes.Find(request.node());
  if (!link) return ESTALE;
  if (!link->Is(FTSymlink)) return EINVAL;
  reply->set_symname(link->target);
  if (request.needrespattrs()) link->Describe(reply->mutable_attr());
  return 0;
}

int GetXAttr(const Inodes& inodes, const GetXAttrRequest& request, GetXAttrResponse* reply) {
  const Inode* inode = inodes.Find(request.node());
  if (!inode) return ESTALE;
  if (!Caller(request.creds()).May(Caller::Read, *inode, false)) return EACCES;
  const auto found = inode->xattrs.find(request.name());
  if (found == inode->xattrs.end()) return ENOENT;
  reply->set_value(found->second);
  return 0;
}

int ListXAttrs(const Inodes& inodes, const ListXAttrRequest& request, ListXAttrResponse* reply) {
  const Inode* inode = inodes.Find(request.node());
  if (!inode) return ESTALE;
  if (!Caller(request.creds()).May(Caller::Read, *inode, false)) return EACCES;
  for (const auto& [name, value] : inode->xattrs) {
    if (name != "ace") reply->add_names(name);
  }
  return reply->names().empty() ? ENOENT : 0;
}

int GetPath(const Inodes& inodes, const GetPathForFidRequest& request,
            GetPathForFidResponse* reply) {
  const Inode* inode = inodes.Find(request.node());
  if (!inode) return ESTALE;
  if (const int error = inodes.PathOf(*inode, reply->mutable_pathname())) return error;
  reply->set_volid(inodes.catalog().VolumeIdOf(static_cast<int>(inode->fid.cid)));
  reply->set_issnap(inodes.OriginOf(inode->fid.cid) != 0);
  return 0;
}

int StatContainer(const Inodes& inodes, const ContainerStatRequest& request,
                  ContainerStatResponse* reply) {
  reply->set_nblocks(inodes.BlocksOf(request.cid()));
  return 0;
}

bool Fits(const KvStoreKey& key, const Inode& store) {
  const FSKeyType type = store.directory ? VarKey : store.attr.keytype();
  return key.type() == InvalidKey || type == InvalidKey || key.type() == type;
}

int LookUpKey(const Inodes& inodes, const KvstoreLookupRequest& request,
              KvstoreLookupResponse* reply) {
  const Inode* store = inodes.Find(request.fid());
  if (!store) return ESTALE;
  if (!store->pairs || !Fits(request.key(), *store)) return EINVAL;
  if (!Caller(request.creds()).May(Caller::Read, *store)) return EACCES;
  const auto found = store->pairs->find(SortKey(request.key()));
  if (found == store->pairs->end()) return ENOENT;
  reply->set_value(found->second.value());
  return 0;
}

// Answers one page of a scan. Both bounds belong to the range; a bound without a type is open.
// `sortKey` turns a bound into a key of `pairs`, and `toPair` turns an element of `pairs` into a
// pair of the reply.
template <class Map, class SortKeyOf, class ToPair>
void ScanPage(const Map& pairs, SortKeyOf sortKey, ToPair toPair, const KvstoreScanRequest& request,
              KvstoreScanResponse* reply) {
  const auto isOpen = [](const KvStoreKey& key) { return key.type() == InvalidKey; };
  const std::string last = sortKey(request.endkey());
  auto next =
      isOpen(request.startkey()) ? pairs.begin() : pairs.lower_bound(sortKey(request.startkey()));
  reply->set_hasmore(false);
  for (; next != pairs.end() && (isOpen(request.endkey()) || next->first <= last); ++next) {
    KvMsg pair = toPair(*next);
    if (reply->kvmsg_size() == FileService::ScanPageLen) {
      reply->set_hasmore(true);
      *reply->mutable_cookie() = pair.key();
      return;
    }
    if (request.keysonly()) pair.clear_value();
    *reply->add_kvmsg() = std::move(pair);
  }
}

int Scan(const Inodes& inodes, const KvstoreScanRequest& request, KvstoreScanResponse* reply) {
  const Inode* store = inodes.Find(request.fid());
  if (!store) return ESTALE;
  if (!store->pairs && !(store->directory && request.scandir())) return EINVAL;
  if (!Fits(request.startkey(), *store) || !Fits(request.endkey(), *store)) return EINVAL;
  if (!Caller(request.creds()).May(Caller::Read, *store)) return EACCES;
  if (store->pairs) {
    const auto toPair = [](const auto& stored) { return stored.second; };
    ScanPage(*store->pairs, SortKey, toPair, request, reply);
    return 0;
  }
  const auto nameOf = [](const KvStoreKey& key) { return key.varkey(); };
  const auto toPair = [](const auto& entry) {
    KvMsg pair;
    pair.mutable_key()->set_type(VarKey);
    pair.mutable_key()->set_varkey(entry.first);
    pair.set_value(entry.second.fid.ToMsg().SerializeAsString());
    return pair;
  };
  ScanPage(store->directory->byName, nameOf, toPair, request, reply);
  return 0;
}

}  // namespace

void ServeLookups(const FileServer& server) {
  server.Read(GetRootProc, &GetRootRequest::cid, GetRoot);
  server.Read(GetattrProc, &GetattrRequest::node, GetAttributes);
  server.Read(PermissionProc, &PermissionRequest::fid, GetRights);
  server.Read(PathWalkPlusProc, &PathWalkPlusRequest::parent, Walk);
  server.Read(ReaddirProc, &ReaddirRequest::parent, List);
  server.Read(ReadlinkProc, &ReadlinkRequest::node, ReadLink);
  server.Read(GetXAttrProc, &GetXAttrRequest::node, GetXAttr);
  server.Read(ListXAttrProc, &ListXAttrRequest::node, ListXAttrs);
  server.Read(GetPathForFidProc, &GetPathForFidRequest::node, GetPath);
  server.Read(ContainerStatProc, &ContainerStatRequest::cid, StatContainer);
  server.Read(KvstoreLookupProc, &KvstoreLookupRequest::fid, LookUpKey);
  server.Read(KvstoreScanProc, &KvstoreScanRequest::fid, Scan);
}

}  // namespace vorl::fs::standin
