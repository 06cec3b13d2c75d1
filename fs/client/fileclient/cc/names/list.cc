// Listing a directory.

#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/progress.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesList;

constexpr uint32_t DefaultCount = 16384;
constexpr uint32_t FirstBudget = 64 << 10;
constexpr uint32_t MaxBudget = 1 << 20;
constexpr uint32_t SnapshotDirInode = 17;
constexpr size_t MaxNameLen = 255;

// Whether a server's entry has a valid name. Callers make paths of these names, and remove files by
// them.
bool IsName(const std::string& name) {
  return !name.empty() &&
         std::none_of(name.begin(), name.end(), [](char c) { return c == '/' || c == '\0'; });
}

bool IsDots(std::string_view name) {
  return name == "." || name == "..";
}

// The replies to a listing, one after the other.
struct Pages {
  Pages(ClusterClient* client, const FidMsg& dir, const char* dirname, bool showHidden,
        uint64_t cookie)
      : client(client), dirname(dirname ? dirname : "(nil)") {
    *request.mutable_parent() = dir;
    request.set_cookie(cookie);
    request.set_bytecount(FirstBudget);
    if (showHidden) request.set_showhidden(true);
  }

  // Fetches the next page into `reply`, and moves the request's cookie behind it.
  int Fetch() {
    constexpr RequestPolicy Policy = {.procedure = ReaddirProc, .name = "ReaddirProc"};
    if (!request.has_creds()) {
      if (const int err = client->AddCredentials(request.mutable_creds())) return err;
    }
    NotesSending sending(client->itab_.get(), &asked);
    if (const int err = Send(client, Policy, request.parent(), request, &reply,
                             {.words = "Readdir name ", .of = dirname, .steps = &sending})) {
      return err;
    }
    const uint64_t before = request.cookie();
    if (!reply.ent().empty()) request.set_cookie(reply.ent().rbegin()->cookie());
    return reply.eod() || progress.GoesOn(request.cookie() != before) ? 0 : EIO;
  }

  ClusterClient* const client;
  const char* const dirname;
  ReaddirRequest request;
  ReaddirResponse reply;
  WriteStamp asked = NoStamp;  // when `reply` was asked for
  PageProgress progress;
};

// Reserves memory for all records, for growing step by step would cost more than the records do. A
// directory's size is the number of its entries, but only a hint.
void MakeRoom(const ReaddirResponse& reply, size_t before, std::vector<ClientFileAttr>* fattrs) {
  constexpr uint64_t MostBelieved = 1 << 18;
  if (reply.eod()) return;
  fattrs->reserve(before + std::min(reply.parentattr().size(), MostBelieved));
}

void AddRecord(const Pages& pages, const ReaddirEnt& entry, std::vector<ClientFileAttr>* fattrs) {
  ClientFileAttr& record = fattrs->emplace_back();
  record.name.assign(entry.name(), 0, MaxNameLen);
  record.offset = entry.cookie();
  record.fid = entry.node();
  if (entry.has_attr()) {
    pages.client->itab_->NoteAttrs(entry.node(), entry.attr(), pages.asked, &record);
  }
}

// Fills `record` with the attributes of the volume's root. After ENOENT there is no such volume;
// after any other error there may be one, and `root` is its root if that is known.
int DescribeVolume(ClusterClient* client, const ClientVolAttr& link, bool asksServer, FidMsg* root,
                   ClientFileAttr* record) {
  const FidMsg node = link.fid.ToMsg();
  const auto find = [&] {
    return client->GetVolumeRootFidAndAttr(link.volName.c_str(), link.volLinkAttrType, root,
                                           nullptr, &node);
  };
  if (const int err = find()) return err;
  if (asksServer) client->itab_->OutdateAttrs(*root);
  int err = GetRootAttr(client, *root, record);
  if (err == 0) return 0;
  // The volume may have been removed since its root was cached, or made anew. By now the cache has
  // learnt that.
  const Fid former = *root;
  if (const int missing = find()) return missing;
  if (Fid(*root) != former) err = GetRootAttr(client, *root, record);
  return err == ENOENT ? EIO : err;  // the volume is there, and only its root is missing
}

void AddVolLinkRecord(const Pages& pages, const ReaddirEnt& entry, bool showVols,
                      std::vector<ClientFileAttr>* fattrs) {
  const std::string& volume = entry.attr().volname();
  const VolLinkAttributeType type = entry.attr().vollinkattr().type();
  GTRACE(Client, DEBUG, "Readdirplus: Vollink for vol %s vtype %lld in Rdplus", volume, type);
  ClientFileAttr record;
  TellAttrs(entry.attr(), entry.node(), &record);
  record.volAttr = ClientVolAttr{volume, type, entry.node()};
  const int err = EnterVolume(pages.client, pages.request.parent(), &record);
  if (err == ENOENT) return;
  if (showVols) {
    record.fileType = FTVolLink;
  } else {
    record.volAttr.reset();
    // The kernel hears only the name. It would check rights by the link's attributes.
    if (err && pages.client->isFuseClient_) record.fileType = 0;
  }
  record.name.assign(entry.name(), 0, MaxNameLen);
  record.offset = entry.cookie();
  fattrs->push_back(std::move(record));
}

// Whether all users that may list the directory may also pass it. Else its entries must not be
// cached, for a cached path lets its user through the directory.
bool MayPassWhoLists(const AttrMsg& dir) {
  const uint32_t readers = (dir.mode() >> 2) & 0111;
  return !dir.hasace() && (readers & ~dir.mode()) == 0;
}

// Whether the entry's path can be cached. The path of a link stands for what the link leads to.
bool IsWorthCaching(const ReaddirEnt& entry) {
  const AttrMsg& attr = entry.attr();
  return entry.has_attr() && attr.type() != FTSymlink && attr.type() != FTVolLink &&
         entry.has_node() && !IsDots(entry.name());
}

}  // namespace

int EnterVolume(ClusterClient* client, const FidMsg& dir, ClientFileAttr* entry, bool asksServer) {
  const ClientVolAttr link = *entry->volAttr;
  FidMsg root;
  ClientFileAttr record;
  const int err = DescribeVolume(client, link, asksServer, &root, &record);
  if (err == 0) {
    *entry = std::move(record);
    entry->volAttr = link;
    return 0;
  }
  GTRACE(Client, ERROR,
         "Failed to fetch attributes for volume %s, error %lldfor fid %llu.%llu.%llu", link.volName,
         err, FID_ARGS(dir));
  entry->fileType = FTDirectory;
  if (root.has_cid()) entry->fid = root;
  return err;
}

int ClusterClient::Readdir(const FidMsg* dirFid, const char* dirname,
                           std::vector<ClientFileAttr>* fattrs, const ListingOptions& options,
                           ListingEnd* end) {
  const bool isFuseCall = options.isFuseCall;
  Pages pages(this, *dirFid, dirname, options.showHidden, options.cookie);
  ReaddirRequest& request = pages.request;
  request.set_needrespattrschild(options.needsChildAttrs);
  request.set_needrespattrsparent(true);
  request.set_dircount(options.numEntries ? options.numEntries : DefaultCount);
  if (isFuseCall) request.set_bytecount(options.bufsize);

  // More entries than the path cache has room for would only push out the first ones.
  size_t roomInCache = options.dontCacheFids || !dirname ? 0 : FidCache::MaxEntries;
  std::vector<FidCache::Child> children;
  const uint64_t purges = std::min(options.purges, fidCache_->Purges());
  const size_t before = fattrs->size();
  do {
    if (const int err = pages.Fetch()) return err;
    request.set_bytecount(std::min<uint64_t>(request.bytecount() * uint64_t{4}, MaxBudget));
    GTRACE(Client, DEBUG, "Readdirplus: resp Dir = %s, eod = %lld, numents = %lld", pages.dirname,
           pages.reply.eod(), pages.reply.ent_size());
    if (!isFuseCall) MakeRoom(pages.reply, before, fattrs);
    if (pages.reply.has_parentattr() && !MayPassWhoLists(pages.reply.parentattr())) roomInCache = 0;
    children.clear();
    for (const ReaddirEnt& entry : pages.reply.ent()) {
      if (!IsName(entry.name()) || (!isFuseCall && IsDots(entry.name()))) continue;
      GTRACE(Client, DEBUG, "Readdirplus: Entry name \"%s\" node %llu.%llu.%llu cookie 0x%llx",
             entry.name(), FID_ARGS(entry.node()), entry.cookie());
      if (entry.attr().type() == FTVolLink) {
        AddVolLinkRecord(pages, entry, options.showVols, fattrs);
      } else {
        AddRecord(pages, entry, fattrs);
      }
      GTRACE(Client, DEBUG, "Readdirplus: name = %s", entry.name());
      if (children.size() < roomInCache && IsWorthCaching(entry)) {
        children.push_back({entry.name(), entry.node()});
      }
      if (dirFid->cinum() == SnapshotDirInode && entry.has_node() && !IsDots(entry.name())) {
        GTRACE(Client, DEBUG, "Readdir()::AddSnapMapEntry()");
        cidCache_.AddSnapMapEntry(entry.node().cid(), dirFid->cid());
      }
    }
    if (!children.empty()) fidCache_->CreateFidCacheEntries(dirname, children, purges, *dirFid);
    roomInCache -= children.size();
  } while (!isFuseCall && !pages.reply.eod());

  if (end) *end = {request.cookie(), pages.reply.eod()};
  GTRACE(Client, DEBUG, "Readdirplus: resp status %lld", 0);
  return 0;
}

int ClusterClient::ReaddirLite(const FidMsg* dirFid, const char* dirname,
                               std::vector<ClientFileAttr>* fattrs, bool showHidden, int count,
                               uint64_t cookie, bool allAttrs) {
  if (count < 0) return EINVAL;
  Pages pages(this, *dirFid, dirname, showHidden, cookie);
  pages.request.set_needrespattrschild(allAttrs);
  pages.request.set_needrespattrsparent(false);
  pages.request.set_dironlyattrs(!allAttrs);

  const size_t limit = count ? count : SIZE_MAX;
  while (fattrs->size() < limit && !pages.reply.eod()) {
    pages.request.set_dircount(count ? limit - fattrs->size() : DefaultCount);
    if (const int err = pages.Fetch()) return err;
    GTRACE(Client, DEBUG, "Readdirlite: resp Dir = %s, eod = %d, numents = %d", pages.dirname,
           pages.reply.eod(), pages.reply.ent_size());
    for (const ReaddirEnt& entry : pages.reply.ent()) {
      if (fattrs->size() == limit) break;
      if (!IsName(entry.name()) || IsDots(entry.name())) continue;
      GTRACE(Client, DEBUG, "Readdirlite: Entry name \"%s\" node %llu.%llu.%llu cookie 0x%llx",
             entry.name(), FID_ARGS(entry.node()), entry.cookie());
      AddRecord(pages, entry, fattrs);
    }
  }
  GTRACE(Client, DEBUG, "Readdirlite: resp status %lld", 0);
  return 0;
}

}  // namespace vorl::fs
