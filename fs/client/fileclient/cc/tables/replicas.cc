// Requests about a table's replicas, to which its rows are copied, and its upstreams, from which
// rows come.

#include <cerrno>

#include "fs/client/fileclient/cc/tables/borrowed_table.h"
#include "fs/client/fileclient/cc/tables/replication_stats.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesReplicas;
constexpr int MaxOfAKind = 64;

// Logs the start and the end of an operation.
class Operation {
 public:
  Operation(const char* name, const FidMsg& table) : name_(name), table_(table) {
    GTRACE(Client, DEBUG, "-- Enter %s -- table %llu.%llu.%llu", name_, FID_ARGS(table_));
  }
  ~Operation() {
    GTRACE(Client, DEBUG, "-- Exit %s table %llu.%llu.%llu", name_, FID_ARGS(table_));
  }

  void Rename(const char* name) { name_ = name; }

  // Logs the outcome, and answers `err`.
  int Ended(int err, const char* success) const {
    if (err) {
      GTRACE(Client, ERROR, "%s failed, error %s(%lld)", name_, STRERROR(err), err);
    } else {
      GTRACE(Client, DEBUG, "%s", success);
    }
    return err;
  }

 private:
  const char* name_;
  const Fid table_;
};

template <class Request, class Reply>
int SendAbout(ClusterClient* client, const FidMsg& table, uint16_t procedure, const char* name,
              Request* request, Reply* reply) {
  *request->mutable_tablefid() = table;
  return SendAsCaller(client, TableRequest(procedure, name), table, request, reply);
}

int TooMany(const char* operation, const char* kind) {
  GTRACE(Client, ERROR, "%s failed, number of %s exceeds the maximum supported value (%lld).",
         operation, kind, MaxOfAKind);
  return EINVAL;
}

void TellWhyNotAdded(const TableReplicaDesc& desc, const TableReplicaAddResponse& reply, int err) {
  const DBInternalDefaults& defaults = DBInternalDefaults::default_instance();
  constexpr char NotSupported[] = " not supported", NoGateways[] = "gateways not configured";
  if (desc.replicaclassname() == defaults.replicaclassnameforsindex()) {
    GTRACE(Client, ERROR, "AddTableIndex failed, error %s(%lld)",
           reply.siinfo() == SI_NOT_SUPPORTED ? NotSupported
           : reply.siinfo() == SI_INCL_FIELD_SPANS_MULTI_CF
               ? "included field data may not span more than one column family"
               : NoGateways,
           err);
  } else if (desc.replicaclassname() == defaults.replicaclassnameforchangelog()) {
    GTRACE(Client, ERROR, "AddTableChangeLog failed, error %s(%lld)",
           reply.cloginfo() == CLOG_NOT_SUPPORTED ? NotSupported : NoGateways, err);
  } else {
    GTRACE(Client, ERROR, "AddTableReplica failed, error %s(%lld)", STRERROR(err), err);
  }
}

}  // namespace

int ClusterClient::AddTableReplica(const FidMsg* table, const TableReplicaDesc& desc,
                                   const TableReplAutoSetupInfo* setupInfo, uint64_t* schemaVersion,
                                   int* directCopy, int* changeLog, int* index) {
  const Operation operation("AddTableReplica", *table);
  TableReplicaAddRequest request;
  *request.mutable_desc() = desc;
  if (setupInfo) {
    *request.mutable_autosetupinfo() = *setupInfo;
    // The server itself decides as which user it replicates.
    request.mutable_autosetupinfo()->clear_repluser();
  }
  TableReplicaAddResponse reply;
  const int err =
      desc.rstate() == REPLICA_STATE_REPLICATING
          ? SendAbout(this, *table, TableReplicaAddProc, "TableReplicaAddProc", &request, &reply)
          : SendAbout(this, *table, TableReplicaAddWithCopyProc, "TableReplicaAddWithCopyProc",
                      &request, &reply);
  if (directCopy) *directCopy = reply.has_dcinfo() ? reply.dcinfo() : DC_NOT_SUPPORTED;
  if (changeLog) *changeLog = reply.has_cloginfo() ? reply.cloginfo() : CLOG_NOT_SUPPORTED;
  if (index) *index = reply.has_siinfo() ? reply.siinfo() : SI_NOT_SUPPORTED;
  if (err == E2BIG) {
    return desc.has_siinfo() ? TooMany("AddTableIndex", "indexes")
                             : TooMany("AddTableReplica", "replicas");
  }
  if (err) {
    TellWhyNotAdded(desc, reply, err);
    return err;
  }
  if (schemaVersion) *schemaVersion = reply.schemavn();
  return operation.Ended(0, "AddTableReplica: success");
}

int ClusterClient::EditTableReplica(const FidMsg* table, const char* replicaClusterName,
                                    const char* replicaTablePath, const char* replicaTopicName,
                                    bool allowAllCfs, const TableReplicaDesc& desc,
                                    uint64_t* schemaVersion) {
  if (!replicaClusterName || !replicaTablePath) return EINVAL;
  const Operation operation("EditTableReplica", *table);
  TableReplicaEditRequest request;
  request.set_replicaclustername(replicaClusterName);
  request.set_replicatablepath(replicaTablePath);
  if (replicaTopicName) request.set_replicatopicname(replicaTopicName);
  request.set_allowallcfs(allowAllCfs);
  *request.mutable_replica() = desc;
  TableReplicaEditResponse reply;
  const int err =
      SendAbout(this, *table, TableReplicaEditProc, "TableReplicaEditProc", &request, &reply);
  if (err == 0 && schemaVersion) *schemaVersion = reply.schemavn();
  return operation.Ended(err, "EditTableReplica: success");
}

int ClusterClient::RemoveTableReplica(const FidMsg* table, const TableReplicaDesc& desc) {
  Operation operation("RemoveTableReplica", *table);
  if (desc.has_siinfo()) operation.Rename("RemoveTableIndex");
  TableReplicaRemoveRequest request;
  *request.mutable_desc() = desc;
  TableReplicaRemoveResponse reply;
  return operation.Ended(
      SendAbout(this, *table, TableReplicaRemoveProc, "TableReplicaRemoveProc", &request, &reply),
      desc.has_siinfo() ? "RemoveTableIndex success" : "RemoveTableReplica success");
}

int ClusterClient::ListTableReplicas(const FidMsg* table, bool wantStats,
                                     bool skipFieldsReadPermCheck, bool refreshNow,
                                     bool getSindexes, uint64_t schemaVersion,
                                     TableReplicaListResponse* resp) {
  const Operation operation(getSindexes ? "ListTableIndexes" : "ListTableReplicas", *table);
  GTRACE(Client, DEBUG, "wantStats is %d, getSindexes is %d, refreshNow is %d", wantStats,
         getSindexes, refreshNow);
  const uid_t user = GetThreadLocalUserId();
  // If the table can't be opened, this works without its cache.
  int err = 0;
  const BorrowedTable cached(getSindexes ? OpenTableWithFid(table, nullptr, &err) : nullptr);
  const uint64_t generation = cached ? cached->indexInfo().generation() : 0;
  if (cached && !wantStats && cached->indexInfo().GetCachedIndexInfo(user, resp)) {
    GTRACE(Client, DEBUG, "TableIndexList: index info was obtained from the cache successfully");
    return 0;
  }

  GTRACE(Client, DEBUG, "Sending %s RPC for table %llu.%llu.%llu",
         getSindexes ? "TableIndexList" : "TableReplicaList", FID_ARGS(*table));
  TableReplicaListRequest request;
  if (wantStats) request.set_wantstats(true);
  request.set_getsindexes(getSindexes);
  request.set_schemavn(schemaVersion);
  request.set_skipfieldsreadpermcheck(skipFieldsReadPermCheck);
  err = SendAbout(this, *table, TableReplicaListProc, "TableReplicaListProc", &request, resp);
  if (operation.Ended(err, getSindexes ? "TableIndexList: RPC successful"
                                       : "TableReplicaList: RPC successful")) {
    return err;
  }
  // A list that was made without the permission check isn't cached, because a later call that wants
  // the check would get it.
  if (cached && !skipFieldsReadPermCheck) {
    cached->indexInfo().UpdateIndexInfoCache(user, *resp, generation);
  }
  if (!refreshNow || !wantStats) return 0;

  TableActivity merged;
  if ((err = GetTableReplicationStats(table, &merged))) {
    GTRACE(Client, ERROR, "%s failed, error %s(%lld)",
           getSindexes ? "GetTableIndexStats" : "GetTableReplicationStats", STRERROR(err), err);
    return err;
  }
  ReplaceReplicaStatuses(merged, resp);
  return 0;
}

int ClusterClient::AddTableUpstream(const FidMsg* table, const TableUpstreamDesc& desc,
                                    uint64_t* schemaVersion) {
  const Operation operation("AddTableUpstream", *table);
  TableUpstreamAddRequest request;
  *request.mutable_desc() = desc;
  TableUpstreamAddResponse reply;
  const int err =
      SendAbout(this, *table, TableUpstreamAddProc, "TableUpstreamAddProc", &request, &reply);
  if (err == E2BIG) return TooMany("AddTableUpstream", "upstreams");
  if (operation.Ended(err, "AddTableUpstream: success")) return err;
  if (schemaVersion) *schemaVersion = reply.schemavn();
  if (const BorrowedTable borrowed(this, *table); borrowed) {
    RefreshSchemaOnAllTablets(borrowed.inode(), reply.schemavn());
  }
  return 0;
}

int ClusterClient::RemoveTableUpstream(const FidMsg* table, const TableUpstreamDesc& desc) {
  const Operation operation("RemoveTableUpstream", *table);
  TableUpstreamRemoveRequest request;
  *request.mutable_desc() = desc;
  TableUpstreamRemoveResponse reply;
  return operation.Ended(
      SendAbout(this, *table, TableUpstreamRemoveProc, "TableUpstreamRemoveProc", &request, &reply),
      "RemoveTableUpstream success");
}

int ClusterClient::ListTableUpstreams(const FidMsg* table, TableUpstreamListResponse* resp) {
  const Operation operation("ListTableUpstreams", *table);
  TableUpstreamListRequest request;
  return operation.Ended(
      SendAbout(this, *table, TableUpstreamListProc, "TableUpstreamListProc", &request, resp),
      "TableUpstreamList: success");
}

}  // namespace vorl::fs
