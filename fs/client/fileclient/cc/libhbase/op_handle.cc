#include "fs/client/fileclient/cc/libhbase/op_handle.h"

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/libhbase/call_back.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseOpHandle;

void TellOfCells(const VorlCRowConstraint& rc) {
  if (!GTrace::Records(TraceModule::LibHdfsApi, TraceLevel::DEBUG)) return;
  for (const auto& family : rc.columnFamilies) {
    GTRACE(LibHdfsApi, DEBUG, "ColumnFamily: Id: %lld, Name: %s", family->id, family->family);
    for (const VorlCKeyValue& cell : family->kvs) {
      GTRACE(LibHdfsApi, DEBUG, "  KV: Column: %s, Value: %s", Printable(cell.qualifier()),
             Printable(cell.value()));
    }
  }
}

}  // namespace

ServerName ServerOfRowsBefore(const WorkerPool& pool, Inode* inode, std::string_view start,
                              std::string_view end) {
  return pool.numSlowServers() > 0 ? inode->table().puts().ServerOfRange(start, end) : NoServer;
}

std::unique_ptr<char[]> TablePathOf(std::string_view tableName) {
  std::unique_ptr<char[]> path(getTablePath(tableName.data(), tableName.size()));
  if (path) {
    normalize(path.get());  // so that all spellings of a path share one open table
  } else {
    GTRACE(LibHdfsApi, ERROR, "Table %s could not be interpretted as Vorl Table",
           tableName.data() ? tableName : "(nil)");
  }
  return path;
}

int KnownFamilyId(Inode* inode, std::string_view name) {
  const SchemaRef schema = inode->table().schema();
  const SchemaFamily* const family = schema->FindFamily(name);
  return family ? family->id() : 0;
}

int populate_family_ids(ClusterClient* clusterClient, Inode* inode, VorlCRowConstraint* rc) {
  for (const auto& family : rc->columnFamilies) {
    if ((family->id = KnownFamilyId(inode, family->family))) continue;
    const std::string name(family->family);
    if (const int err = apiCommonGetFamilyId(clusterClient, inode, name.c_str(), &family->id)) {
      GTRACE(LibHdfsApi, ERROR, "Could not get column family id for %s, err = %s(%lld)", name,
             STRERROR(err), err);
      GTRACE(LibHdfsApi, ERROR, "Could not retrieve column family ids. err=%s(%lld)", STRERROR(err),
             err);
      return err;
    }
  }
  return 0;
}

int OpenWithFamilies(VoduZOConnectionHandle* connection, const char* path, VorlCRowConstraint* rc,
                     CachedTable* table, uint64_t* schemaVersion) {
  for (bool first = true;; first = false) {
    *table = {};
    if (const int err = connection->getVorlTableInode(path, table)) return err;
    Inode* const inode = (*table)->inode;
    *schemaVersion = inode->table().schemaVersion();
    const int err = populate_family_ids(connection->clusterClient, inode, rc);
    if (!err || !first || !connection->CheckPath({(*table)->name, inode->primaryFid()})) return err;
  }
}

bool TakeNewFamilyIds(Inode* inode, uint64_t* schemaVersion, VorlCRowConstraint* rc) {
  TableState& table = inode->table();
  // Always asks the servers. The cached schema may be newer than the operation's, and yet from a
  // time when the family was deleted and not made anew.
  table.UpdateSchema();
  const SchemaRef schema = table.schema();
  if (std::exchange(*schemaVersion, schema->version) == schema->version) return false;
  for (const auto& family : rc->columnFamilies) {
    const SchemaFamily* const known = schema->FindFamily(family->family);
    if (!known) return false;
    family->id = known->id();
  }
  rc->Sort();
  return true;
}

bool VoduZOOpHandle::HasRefusedPart() const {
  if (refused_) {
    GTRACE(LibHdfsApi, ERROR, "Not sent: its last table, row, column or time was refused");
  }
  return refused_ != 0;
}

// The bound of the pool's common queue isn't enough: operations that wait for a slow server leave
// that queue, and make room for more. So each table has the same bound for the operations that wait
// for it.
bool VoduZOOpHandle::BeginWaiting(VoduZOTableInode* table, bool failIfFull) {
  if (!table) return true;
  const uint32_t bound = getMaxThreadPoolQueueSize();
  if (table->numWaiting++ >= bound && bound != 0 && failIfFull) {
    --table->numWaiting;
    static constinit OnceAMinute line;
    if (line.IsDue()) {
      GTRACE(LibHdfsApi, ERROR,
             "Operations on table %s are refused with 105: %u of them wait already, and "
             "fs.vorl.pool.queue.max_size allows no more",
             table->name, bound);
    }
    return false;
  }
  waitsFor_ = table;
  return true;
}

void VoduZOOpHandle::EndWaiting() {
  if (VoduZOTableInode* const table = std::exchange(waitsFor_, nullptr)) --table->numWaiting;
}

int RowOpHandle::Send(VoduZOClientHandle* client, Callback callback, void* context) {
  if (RefusesForkedChild()) return ENOTCONN;
  if (!MarkPending()) {
    GTRACE(LibHdfsApi, WARN,
           "An asynchronous operation is already in progress. The results of this operation will "
           "be non-deterministic");
    return EINVAL;
  }
  vdbClient = client;
  callback_ = callback;
  userContext = context;
  const int err = CodeOf([this] { return PrepareAndEnqueue(); });
  if (err) {
    vdbInode = {};
    MarkIdle();
  }
  return err;
}

uint64_t RowOpHandle::HashOfRow() {
  return std::hash<std::string_view>()(key()) ^ reinterpret_cast<uintptr_t>(vdbInode->inode);
}

int RowOpHandle::PrepareAndEnqueue() {
  if (isMutation() && tableName().empty()) {
    GTRACE(LibHdfsApi, ERROR, "table name not set for the mutation handle");
    return EINVAL;
  }
  const std::unique_ptr<char[]> path = TablePathOf(tableName());
  if (!path || (isMutation() && HasRefusedPart())) return EINVAL;
  if (!CanBeEncoded()) {
    GTRACE(LibHdfsApi, ERROR, "Not sent: a qualifier has more than 65535 bytes");
    return EINVAL;
  }
  retriedFor_ = 0;
  int err = prepareForEnqueue(path.get());
  // A get with a refused part fails only now: if its table can't be opened, the program learns more
  // from that error.
  if (!err && HasRefusedPart()) err = EINVAL;
  if (!err) {
    ResetForSend();
    return vdbClient->enqueueOperation(this, isMutation(), vdbInode.get());
  }
  if (isMutation()) {
    GTRACE(LibHdfsApi, ERROR, "Could not open table %s. err = %s(%lld)", tableName(), STRERROR(err),
           err);
  } else {
    GTRACE(LibHdfsApi, ERROR, "Could not prepare get request for table %s. err = %s(%lld)",
           tableName(), STRERROR(err), err);
  }
  return err;
}

int RowOpHandle::prepareForEnqueue(const char* tablePath) {
  VoduZOConnectionHandle& connection = *vdbClient->vdbConn;
  const ConnectionUser user(connection);
  if (user.error()) return user.error();
  CachedTable table;
  if (const int err = OpenWithFamilies(&connection, tablePath, &rc(), &table, &schemaVersion_)) {
    if (!table) GTRACE(LibHdfsApi, ERROR, "Could not open table %s", tablePath);
    return err;
  }
  vdbInode = std::move(table);
  rc().Sort();
  TellOfCells(rc());
  return 0;
}

bool RowOpHandle::TakeRetry(int status) {
  const bool isFirst = std::exchange(retriedFor_, status) == 0;
  if (status == EINVAL) return isFirst;
  if (status != ESTALE) return false;
  if (std::exchange(retryCount, 1) != 0) {
    // The next send must open the table anew.
    CodeOf([this] { return vdbClient->vdbConn->expireStaleInode(vdbInode), 0; });
    return false;
  }
  GTRACE(LibHdfsApi, DEBUG, "First try for %s failed with error: %s(%lld)",
         isMutation() ? "flush" : "get", STRERROR(status), status);
  return true;
}

int RowOpHandle::PrepareRetry() {
  return CodeOf([this] {
    if (retriedFor_ == ESTALE) return reopenTable();
    const ConnectionUser user(*vdbClient->vdbConn);
    const bool isNew = !user.error() && TakeNewFamilyIds(vdbInode->inode, &schemaVersion_, &rc());
    return isNew ? 0 : retriedFor_;
  });
}

int RowOpHandle::reopenTable() {
  const CachedTable stale = vdbInode;
  vdbClient->vdbConn->expireStaleInode(stale);
  const int err = prepareForEnqueue(stale->name.c_str());
  if (err) {
    GTRACE(LibHdfsApi, ERROR, "Could not prepare mutation request for enqueue. err = %s(%lld)",
           STRERROR(err), err);
    GTRACE(LibHdfsApi, ERROR, "Could not re-enqueue %s request. err = %s(%lld)",
           isMutation() ? "mutation" : "get", STRERROR(err), err);
  }
  return err;
}

void RowOpHandle::Complete(int status, std::unique_ptr<VoduZOResultHandle> result) {
  VoduZOClientHandle* const client = vdbClient;
  const Callback callback = callback_;
  void* const context = userContext;
  void* const handle = opaque();
  const bool wasMutation = isMutation();
  const uint64_t number = sequenceNumber;
  vdbInode = {};
  MarkIdle();
  CallBack(callback, status, client->opaque(), handle,
           result ? result.release()->opaque() : nullptr, context);
  client->operationFlushed(wasMutation, number);
}

}  // namespace vorl::fs
