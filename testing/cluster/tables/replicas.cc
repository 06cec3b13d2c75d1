// Replicas, indexes and upstreams: their lists and their progress. No row is copied.
#include <algorithm>

#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {
namespace {

constexpr size_t MaxListLen = 64;

bool IsIndex(const TableReplicaDesc& desc) {
  return desc.has_siinfo() ||
         desc.replicaclassname() == DBInternalDefaults().replicaclassnameforsindex();
}

bool IsSame(const TableReplicaDesc& a, const TableReplicaDesc& b) {
  if (!a.siinfo().indexname().empty() && !b.siinfo().indexname().empty()) {
    return a.siinfo().indexname() == b.siinfo().indexname();
  }
  return a.clustername() == b.clustername() && a.tablepath() == b.tablepath() &&
         a.topicname() == b.topicname();
}
bool IsSame(const TableUpstreamDesc& a, const TableUpstreamDesc& b) {
  return a.clustername() == b.clustername() && a.tablepath() == b.tablepath();
}

template <class Desc>
auto Find(std::vector<Desc>& list, const Desc& desc) {
  return std::find_if(list.begin(), list.end(), [&](const Desc& in) { return IsSame(in, desc); });
}

template <class Desc>
int Add(const Desc& desc, uint32_t* lastIdx, std::vector<Desc>* list) {
  if (Find(*list, desc) != list->end()) return EEXIST;
  if (list->size() == MaxListLen) return E2BIG;
  list->emplace_back(desc).set_idx(++*lastIdx);
  return 0;
}

// Returns the list that an edit is about. The edit itself doesn't say whether it means a replica or
// an index.
std::vector<TableReplicaDesc>& ListWith(const TableReplicaDesc& desc, Schema* schema) {
  const bool isReplica = !IsIndex(desc) && Find(schema->replicas, desc) != schema->replicas.end();
  return isReplica ? schema->replicas : schema->indexes;
}

uint64_t Commit(Tables* tables, Table* table, Schema next) {
  next.attr.set_hasreplication(!next.replicas.empty());
  next.attr.set_hassecondaryindex(!next.indexes.empty());
  return table->ChangeLocked(std::move(next), tables->Now());
}

int MakeIndexTable(Tables* tables, const Table& table, const CredentialsMsg& creds,
                   TableReplicaDesc* index) {
  TableCreateRequest request;
  *request.mutable_creds() = creds;
  *request.mutable_parent() = table.fid;
  request.set_skipdirconnect(true);
  request.set_isindextable(true);
  request.mutable_tattr()->set_json(table.schema->attr.json());
  if (const auto file = tables->files().Stat(table.fid)) {
    request.mutable_sattr()->set_mode(file->mode());
  }
  TableCreateResponse made;
  const int error = tables->Create(request, &made);
  *index->mutable_siinfo()->mutable_indexfid() = made.child();
  return error;
}

int AddReplica(Tables* tables, Table* table, const TableReplicaAddRequest& request,
               TableReplicaAddResponse* reply) {
  Schema next = *table->schema;
  const bool isIndex = IsIndex(request.desc());
  std::vector<TableReplicaDesc>& list = isIndex ? next.indexes : next.replicas;
  int error = Add(request.desc(), &next.lastReplica, &list);
  if (error == 0 && isIndex) error = MakeIndexTable(tables, *table, request.creds(), &list.back());
  if (error != 0) return error;
  list.back().set_rstate(REPLICA_STATE_REPLICATING);  // no rows have to be copied first
  reply->set_schemavn(Commit(tables, table, std::move(next)));
  reply->set_dcinfo(DC_ENABLED);
  reply->set_cloginfo(CLOG_ENABLED);
  reply->set_siinfo(SI_ENABLED);
  return 0;
}

int EditReplica(Tables* tables, Table* table, const TableReplicaEditRequest& request,
                TableReplicaEditResponse* reply) {
  TableReplicaDesc named;
  named.set_clustername(request.replicaclustername());
  named.set_tablepath(request.replicatablepath());
  named.set_topicname(request.replicatopicname());
  Schema next = *table->schema;
  std::vector<TableReplicaDesc>& list = ListWith(named, &next);
  const auto replica = Find(list, named);
  if (replica == list.end()) return ENOENT;

  TableReplicaDesc change = request.replica();
  change.clear_idx();
  change.clear_siinfo();  // an edit can't change what an index is for
  if (!change.qualifiers().empty()) replica->clear_qualifiers();
  replica->MergeFrom(change);
  if (request.allowallcfs()) replica->clear_qualifiers();
  const auto isSame = [&](const TableReplicaDesc& other) { return IsSame(other, *replica); };
  if (std::count_if(list.begin(), list.end(), isSame) > 1) return EEXIST;
  reply->set_schemavn(Commit(tables, table, std::move(next)));
  return 0;
}

int RemoveReplica(Tables* tables, Table* table, const TableReplicaRemoveRequest& request,
                  TableReplicaRemoveResponse*) {
  Schema next = *table->schema;
  std::vector<TableReplicaDesc>& list = ListWith(request.desc(), &next);
  const auto replica = Find(list, request.desc());
  if (replica == list.end()) return ENOENT;
  if (&list == &next.indexes) tables->files().Discard(replica->siinfo().indexfid());
  list.erase(replica);
  Commit(tables, table, std::move(next));
  return 0;
}

int64_t ReplicatedUpTo(const Table& table) {
  const int64_t heldAt = table.heldAt;
  return heldAt < 0 ? table.lastPutTs.load() : heldAt;
}

// Reports the progress of the tablets in container `cid`, or of all tablets if there is no `cid`.
void Report(const Table& table, const std::vector<TableReplicaDesc>& list,
            std::optional<uint32_t> cid,
            google::protobuf::RepeatedPtrField<TableReplicaStatus>* statuses) {
  Tablet::Pending pending;
  uint32_t buckets = 0;
  for (const auto& [key, tablet] : table.tablets) {
    if (cid && tablet->fid.cid() != *cid) continue;
    std::lock_guard<std::mutex> hold(tablet->mtx);
    pending.Add(tablet->pending);
    buckets += tablet->pending.puts > 0;
  }
  for (const TableReplicaDesc& replica : list) {
    TableReplicaStatus* status = statuses->Add();
    status->set_replicaidx(replica.idx());
    status->set_replicatype(replica.has_siinfo() ? INDEX : TABLEREPLICA);
    // In seconds: ms don't fit.
    status->set_minpendingts(pending.puts > 0 ? pending.oldest / 1000 : 0);
    status->set_maxpendingts(pending.newest / 1000);
    status->set_bucketspending(buckets);
    status->set_putspending(pending.puts);
    status->set_bytespending(pending.bytes);
    status->set_copytablecompletionpct(100);
    status->set_lastreplicatedputts(ReplicatedUpTo(table));
    status->set_replicacaughtup(pending.puts == 0);
  }
}

int ListReplicas(Tables*, Table* table, const TableReplicaListRequest& request,
                 TableReplicaListResponse* reply) {
  const auto& list = request.getsindexes() ? table->schema->indexes : table->schema->replicas;
  reply->mutable_replicas()->Add(list.begin(), list.end());
  if (request.wantstats()) Report(*table, list, {}, reply->mutable_replicastatus());
  return 0;
}

int ReportOfContainer(const TableServer& server, const TableReplicaStatsRequest& request,
                      TableReplicaStatsResponse* reply, Call&) {
  if (const int refusal = server.Check(request.cid())) return refusal;
  const std::shared_ptr<Table> table = server.tables->FindTable(request.tablefid());
  if (!table) return ESTALE;
  std::lock_guard<std::mutex> hold(table->mtx);
  TableActivity* report = reply->mutable_treport();
  report->set_cid(request.cid());
  *report->mutable_tablefid() = table->fid;
  for (const auto* list : {&table->schema->replicas, &table->schema->indexes}) {
    Report(*table, *list, request.cid(), report->mutable_replicastatuses());
  }
  return 0;
}

int ReplicationTime(Tables*, Tablet* tablet, const TabletBucketReplTimeRequest& request,
                    TabletBucketReplTimeResponse* reply) {
  const bool endsBehind = !tablet->endKey.empty() && request.has_endkey() &&
                          (request.endkey().empty() || request.endkey() > tablet->endKey);
  if (endsBehind || (request.has_startkey() && !tablet->Holds(request.startkey()))) return ERANGE;
  const Table& table = *tablet->table;
  reply->set_timestamp(ReplicatedUpTo(table));
  // The tablet's own `pending` doesn't help here: a split leaves all of it with the lower half.
  reply->set_replicacaughtup(reply->timestamp() >= table.lastPutTs || table.heldAt < 0);
  return 0;
}

int AddUpstream(Tables* tables, Table* table, const TableUpstreamAddRequest& request,
                TableUpstreamAddResponse* reply) {
  Schema next = *table->schema;
  if (const int error = Add(request.desc(), &next.lastUpstream, &next.upstreams)) return error;
  reply->set_schemavn(table->ChangeLocked(std::move(next), tables->Now()));
  return 0;
}

int RemoveUpstream(Tables* tables, Table* table, const TableUpstreamRemoveRequest& request,
                   TableUpstreamRemoveResponse*) {
  Schema next = *table->schema;
  const auto upstream = Find(next.upstreams, request.desc());
  if (upstream == next.upstreams.end()) return ENOENT;
  next.upstreams.erase(upstream);
  table->ChangeLocked(std::move(next), tables->Now());
  return 0;
}

int ListUpstreams(Tables*, Table* table, const TableUpstreamListRequest&,
                  TableUpstreamListResponse* reply) {
  reply->mutable_upstreams()->Add(table->schema->upstreams.begin(), table->schema->upstreams.end());
  return 0;
}

int LookUpGateways(const TableServer& server, const GatewayLookupRequest&,
                   GatewayLookupResponse* reply, Call&) {
  std::lock_guard<std::mutex> hold(server.tables->gatewaysMtx);
  const std::vector<IPPort>& gateways = server.tables->gateways;
  reply->mutable_ipports()->Add(gateways.begin(), gateways.end());
  reply->set_source(gateways.empty() ? GW_SOURCE_NONE : GW_SOURCE_CONF);
  return 0;
}

}  // namespace

void ServeReplicas(const TableServer& server) {
  server.Administer(TableReplicaAddProc, &TableReplicaAddRequest::tablefid, AddReplica);
  server.Administer(TableReplicaAddWithCopyProc, &TableReplicaAddRequest::tablefid, AddReplica);
  server.Administer(TableReplicaEditProc, &TableReplicaEditRequest::tablefid, EditReplica);
  server.Administer(TableReplicaRemoveProc, &TableReplicaRemoveRequest::tablefid, RemoveReplica);
  server.Administer(TableReplicaListProc, &TableReplicaListRequest::tablefid, ListReplicas);
  server.Teach<TableReplicaStatsRequest, TableReplicaStatsResponse>(TableReplicaStatsProc,
                                                                    ReportOfContainer);
  server.Administer(TabletBucketReplTimeRequestProc, &TabletBucketReplTimeRequest::tabletfid,
                    ReplicationTime, TableServer::AnyReplica);
  server.Administer(TableUpstreamAddProc, &TableUpstreamAddRequest::tablefid, AddUpstream);
  server.Administer(TableUpstreamRemoveProc, &TableUpstreamRemoveRequest::tablefid, RemoveUpstream);
  server.Administer(TableUpstreamListProc, &TableUpstreamListRequest::tablefid, ListUpstreams);
  server.Teach<GatewayLookupRequest, GatewayLookupResponse>(GatewayLookupProc, LookUpGateways);
}

}  // namespace vorl::fs::standin
