// Asks how far a table's replicas are behind. Each container of the volume knows its own share.

#include "fs/client/fileclient/cc/tables/replication_stats.h"

#include <algorithm>
#include <cerrno>
#include <deque>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesReplicationStats;

using Statuses = google::protobuf::RepeatedPtrField<TableReplicaStatus>;

TableReplicaStatus* FindSameReplica(const TableReplicaStatus& status, Statuses* statuses) {
  for (TableReplicaStatus& other : *statuses) {
    if (other.replicaidx() == status.replicaidx()) return &other;
  }
  return nullptr;
}

void Merge(const TableReplicaStatus& status, TableReplicaStatus* sum) {
  // A time of 0 says that nothing is pending.
  const uint32_t a = sum->minpendingts(), b = status.minpendingts();
  sum->set_minpendingts(a == 0 ? b : b == 0 ? a : std::min(a, b));
  sum->set_maxpendingts(std::max(sum->maxpendingts(), status.maxpendingts()));
  sum->set_bucketspending(sum->bucketspending() + status.bucketspending());
  sum->set_asyncbuckets(sum->asyncbuckets() + status.asyncbuckets());
  sum->set_bytespending(sum->bytespending() + status.bytespending());
  sum->set_putspending(sum->putspending() + status.putspending());
  for (const auto& error : status.eerrors()) {
    const auto isSame = [&](const auto& known) { return known.ecode() == error.ecode(); };
    if (std::none_of(sum->eerrors().begin(), sum->eerrors().end(), isSame)) {
      *sum->add_eerrors() = error;
    }
  }
}

int GetTableReplicationStatsOnCid(ClusterClient* client, const FidMsg& table, uint32_t cid,
                                  TableReplicaStatsResponse* reply) {
  GTRACE(Client, DEBUG, "-- Enter GetTableReplicationStatsOnCid -- table %llu.%llu.%llu cid %llu",
         FID_ARGS(table), cid);
  TableReplicaStatsRequest request;
  *request.mutable_tablefid() = table;
  request.set_cid(cid);
  const int err = SendAsCaller(client, TableRequest(TableReplicaStatsProc, "TableReplicaStatsProc"),
                               Fid(cid, 0, 0), &request, reply);
  if (err) {
    GTRACE(Client, ERROR, "TableReplicaStatsProc failed error %s(%lld) on cid %lld", STRERROR(err),
           err, cid);
  } else {
    GTRACE(Client, DEBUG, "TableReplicaStatsProc: success");
  }
  GTRACE(Client, DEBUG, "-- Exit GetTableReplicationStatsOnCid -- table %llu.%llu.%llu cid %llu",
         FID_ARGS(table), cid);
  return err;
}

// Asks all containers of a page at the same time.
int AskContainers(ClusterClient* client, const FidMsg& table,
                  const rada::VolumeContainersMapResponse& page, TableActivity* report) {
  struct Question {
    Question(ClusterClient* client, const FidMsg& table, uint32_t cid)
        : work(
              [=, this] {
                err = CodeOf(
                    [&] { return GetTableReplicationStatsOnCid(client, table, cid, &reply); });
              },
              {.server = {client, cid}}) {}
    int err = 0;
    TableReplicaStatsResponse reply;
    PoolWork work;
  };
  std::deque<Question> questions;
  for (const rada::ContainerInfo& container : page.containers()) {
    const uint32_t cid = container.containerid();
    client->cidCache_.AddContainerInfo(cid, container);
    if (cid != table.cid()) questions.emplace_front(client, table, cid);
  }
  for (Question& question : questions) {
    question.work.Wait();
    if (question.err) return question.err;
    MergeTableActivityReports(question.reply.treport(), report);
  }
  return 0;
}

int AskVolume(ClusterClient* client, const FidMsg& table, TableActivity* report) {
  for (uint32_t start = 0;;) {
    rada::VolumeContainersMapResponse page;
    if (const int err = client->cidCache_.ListVolumeContainers(table.cid(), start, &page))
      return err;
    if (const int err = AskContainers(client, table, page, report)) return err;
    if (!page.hasmorecontainers()) return 0;
    const uint32_t next =
        page.containers().empty() ? 0 : uint32_t(page.containers().rbegin()->containerid()) + 1;
    if (next <= start) return EIO;
    start = next;
  }
}

}  // namespace

void MergeTableActivityReports(const TableActivity& current, TableActivity* aggregate) {
  for (const TableReplicaStatus& status : current.replicastatuses()) {
    if (TableReplicaStatus* sum = FindSameReplica(status, aggregate->mutable_replicastatuses())) {
      Merge(status, sum);
    } else {
      *aggregate->add_replicastatuses() = status;
    }
  }
}

void ReplaceReplicaStatuses(const TableActivity& merged, TableReplicaListResponse* listing) {
  Statuses statuses = merged.replicastatuses();
  for (const TableReplicaStatus& own : listing->replicastatus()) {
    TableReplicaStatus* sum = FindSameReplica(own, &statuses);
    if (!sum) {
      sum = statuses.Add();
      sum->set_replicaidx(own.replicaidx());
    }
    sum->set_copytablecompletionpct(own.copytablecompletionpct());
    sum->mutable_eerrors()->MergeFrom(own.eerrors());
  }
  listing->mutable_replicastatus()->Swap(&statuses);
}

int ClusterClient::GetTableReplicationStats(const FidMsg* table, TableActivity* report) {
  GTRACE(Client, DEBUG, "-- Enter GetTableReplicationStats -- table %llu.%llu.%llu",
         FID_ARGS(*table));
  const int err = AskVolume(this, *table, report);
  GTRACE(Client, DEBUG, "-- Exit GetTableReplicationStats -- table %llu.%llu.%llu",
         FID_ARGS(*table));
  return err;
}

}  // namespace vorl::fs
