// Asks the servers where a table's tablets are.

#include "fs/client/fileclient/cc/tables/tablet_lookup.h"

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"
#include "fs/common/errors.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesTabletLookup;
constexpr int TabletsInAPage = 50;

// Asks for `numFids` tablets from `key` on. If `numFids` is 0, it isn't sent, and one tablet comes.
int SendLookup(Inode* table, std::string_view key, int numFids, TabletLookupResponse* reply) {
  ClusterClient* const client = table->iTab()->client();
  TabletLookupRequest request;
  table->primaryFid().CopyTo(request.mutable_table());
  request.set_key(key.data(), key.size());
  if (numFids) request.set_numfids(numFids);
  if (const int err =
          SendAsCaller(client, TableRequest(TabletLookupProc, "TabletLookupProc", false),
                       table->primaryFid(), &request, reply)) {
    return err;
  }
  for (const TabletDesc& desc : reply->desc()) {
    if (!desc.has_rwcid()) break;
    client->cidCache_.AddSnapMapEntry(desc.fid().cid(), desc.rwcid());
  }
  return 0;
}

bool Holds(const TabletDesc& desc, std::string_view key) {
  return desc.has_fid() && RangeHolds(desc.startkey(), desc.endkey(), key);
}

int LookupPartitionRPC(Inode* table, TabletEntry* te) {
  const SlowOperation timer;
  ClusterClient* const client = table->iTab()->client();
  GTRACE(Client, DEBUG, " -- Enter LookupPartitionRPC : table name=%s, tablet fid = %llu.%llu.%llu",
         table->name(), FID_ARGS(te->fid));
  // Only a master knows partitions. A snapshot or mirror may have no master, but needs none.
  if (int id, err; client->cidCache_.IsSnapOrMirror(te->fid.cid()) &&
                   !client->cidCache_.GetBinding(te->fid.cid(), true, &id, &err)) {
    return 0;
  }
  GetPartitionSplitsRequest request;
  te->fid.CopyTo(request.mutable_tablet());
  GetPartitionSplitsResponse reply;
  const int err =
      SendAsCaller(client, TableRequest(GetPartitionSplitsProc, "GetPartitionSplitsProc"), te->fid,
                   &request, &reply);
  if (err) {
    GTRACE(Client, ERROR,
           "LookupPartitionRPC failed for table name=%s, tablet fid = %llu.%llu.%llu, error = %lld",
           table->name(), FID_ARGS(te->fid), err);
  } else {
    te->partitionStartKeys.assign(reply.startkeys().begin(), reply.startkeys().end());
  }
  GTRACE(Client, DEBUG,
         " -- Exit LookupPartitionRPC table name=%s table fid = %llu.%llu.%llu, error = %lld",
         table->name(), FID_ARGS(table->primaryFid()), err);
  if (const uint64_t millis = err ? 0 : timer.MillisIfSlow()) {
    GTRACE(Client, ERROR, "LookupPartition RPC for table %s took %lld ms", table->name(), millis);
  }
  return err;
}

}  // namespace

int LookupTabletRPC(Inode* table, std::string_view key, TabletEntry* te, bool isIncrBL) {
  const SlowOperation timer;
  const Fid& fid = table->primaryFid();
  GTRACE(Client, DEBUG,
         " -- Enter LookupTablet RPC key=[%s], table name=%s, table fid = %llu.%llu.%llu",
         Printable(key), table->name(), FID_ARGS(fid));
  TabletLookupResponse reply;
  int err = SendLookup(table, key, 0, &reply);
  if (err == 0 && (reply.desc().empty() || !Holds(reply.desc(0), key))) err = EIO;
  if (err) {
    GTRACE(Client, ERROR,
           "LookupTabletRPC failed for key=[%s], table name=%s, table fid = %llu.%llu.%llu",
           Printable(key), table->name(), FID_ARGS(fid));
    GTRACE(Client, ERROR, " -> error %s(%lld)", STRERROR(err), err);
  } else {
    *te = {reply.desc(0).fid(), reply.desc(0).startkey(), reply.desc(0).endkey()};
    if (const uint64_t millis = timer.MillisIfSlow()) {
      GTRACE(Client, ERROR, "LookupTablet RPC for table %s took %lld ms", table->name(), millis);
    }
    if (isIncrBL) err = LookupPartitionRPC(table, te);
  }
  GTRACE(
      Client, DEBUG,
      " -- Exit LookupTablet -- RPC key=[%s], table name=%s, table fid = %llu.%llu.%llu, error = "
      "%lld",
      Printable(key), table->name(), FID_ARGS(fid), err);
  return err;
}

int ClusterClient::GetTabletsRPC(Inode* table, std::string_view key, int numFids,
                                 TabletLookupResponse* resp) {
  const Fid& fid = table->primaryFid();
  GTRACE(Client, DEBUG,
         " -- Enter GetTablets RPC key=[%s], table name=%s, table fid = %llu.%llu.%llu",
         Printable(key), table->name(), FID_ARGS(fid));
  const int err = numFids < 0 ? EINVAL : SendLookup(table, key, numFids, resp);
  if (err) {
    GTRACE(Client, ERROR,
           "GetTabletsRPC failed for key=[%s], table name=%s, table fid = %llu.%llu.%llu, error = "
           "%lld",
           Printable(key), table->name(), FID_ARGS(fid), err);
  }
  GTRACE(
      Client, DEBUG,
      " -- Exit GetTablets RPC key=[%s], table name=%s, table fid = %llu.%llu.%llu, error = %lld",
      Printable(key), table->name(), FID_ARGS(fid), err);
  return err;
}

int ForEachTabletPage(Inode* table, const std::function<bool(const TabletLookupResponse&)>& visit) {
  std::string key;
  do {
    TabletLookupResponse page;
    if (const int err = table->iTab()->client()->GetTabletsRPC(table, key, TabletsInAPage, &page)) {
      GTRACE(Client, ERROR, "GetTabletsRPC failed for startkey = [%s]", Printable(key));
      return err;
    }
    if (page.desc().empty()) return EIO;
    for (int i = 0; i < page.desc_size(); ++i) {
      const TabletDesc& desc = page.desc(i);
      if (!Holds(desc, key) || (i > 0 && (key.empty() || desc.startkey() != key))) return EIO;
      key = desc.endkey();
    }
    if (!visit(page)) break;
  } while (!key.empty());
  return 0;
}

}  // namespace vorl::fs
