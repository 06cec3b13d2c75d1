// The procedures that find, make and reshape tablets.
#include <algorithm>

#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {
namespace {

void Describe(const Tablet& tablet, TabletDesc* desc) {
  *desc->mutable_fid() = tablet.fid;
  desc->set_startkey(tablet.startKey);
  desc->set_endkey(tablet.endKey);
}

// When a tablet has moved or was merged, its old server refuses calls a moment before the map is up
// to date: the first look-up after such a refusal still finds the old tablet. Returns that tablet,
// or null.
const Tablet* TakeFormer(Table* table, const std::string& key) {
  Tablet* const former = table->former;
  if (!former || !former->Holds(key)) return nullptr;
  std::lock_guard<std::mutex> hold(former->mtx);
  if (!former->hasRefused) return nullptr;
  table->former = nullptr;
  return former;
}

int Lookup(Tables*, Table* table, const TabletLookupRequest& request, TabletLookupResponse* reply) {
  const std::shared_ptr<Tablet> first = table->TabletAtLocked(request.key());
  if (!first) return ENOENT;
  if (const Tablet* const former = TakeFormer(table, request.key())) {
    Describe(*former, reply->add_desc());
    reply->set_version(table->mapVersion - 1);
    reply->set_numtotaltablets(table->tablets.size());
    return 0;
  }
  auto next = table->tablets.find(first->startKey);
  for (uint32_t left = std::max(request.numfids(), 1u); left > 0 && next != table->tablets.end();
       --left, ++next) {
    Describe(*next->second, reply->add_desc());
  }
  reply->set_version(table->mapVersion);
  reply->set_numtotaltablets(table->tablets.size());
  return 0;
}

int Partitions(Tables*, Tablet* tablet, const GetPartitionSplitsRequest&,
               GetPartitionSplitsResponse* reply) {
  reply->add_startkeys(tablet->startKey);
  return 0;
}

int Stat(Tables*, Tablet* tablet, const TabletStatRequest&, TabletStatResponse* reply) {
  std::lock_guard<std::mutex> hold(tablet->mtx);
  tablet->Describe(reply->mutable_usage());
  return 0;
}

int Craft(Tables* tables, Table* table, const TabletCraftRequest& request,
          TabletCraftResponse* reply) {
  return tables->CraftLocked(table->shared_from_this(), request.startkey(), request.endkey(),
                             reply->mutable_tablet());
}

int Split(Tables* tables, Tablet* tablet, const TabletSplitRequest& request,
          TabletSplitResponse* reply) {
  std::optional<std::string> key;
  if (request.has_splitkey()) key = request.splitkey();
  bool tooSmall;
  const int status = tables->SplitLocked(tablet, key, &tooSmall);
  if (tooSmall) reply->set_regiontoosmall(true);
  return status;
}

int Merge(Tables* tables, Tablet* tablet, const TabletMergeRequest&, TabletMergeResponse*) {
  return tables->MergeLocked(tablet);
}

int Compact(Tables* tables, Tablet* tablet, const TabletCompactRequest&, TabletCompactResponse*) {
  std::lock_guard<std::mutex> hold(tablet->mtx);
  tablet->Compact(tables->Now());
  return 0;
}

}  // namespace

void ServeTablets(const TableServer& server) {
  server.Administer(TabletLookupProc, &TabletLookupRequest::table, Lookup, TableServer::AnyReplica);
  server.Administer(GetPartitionSplitsProc, &GetPartitionSplitsRequest::tablet, Partitions);
  server.Administer(TabletStatProc, &TabletStatRequest::tablet, Stat);
  server.Administer(TabletCraftProc, &TabletCraftRequest::table, Craft);
  server.Administer(TabletSplitProc, &TabletSplitRequest::tablet, Split);
  server.Administer(TabletMergeProc, &TabletMergeRequest::tablet, Merge);
  server.Administer(TabletCompactProc, &TabletCompactRequest::tablet, Compact);
}

}  // namespace vorl::fs::standin
