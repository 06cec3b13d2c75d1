#include "fs/client/fileclient/cc/libhbase/connection.h"

#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/api_user.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseConnection;

// Each of these tables pins its connection, so the connection may be deleted with the last one.
void CloseTables(VoduZOTableCache::List tables) {
  for (const VoduZOTableInode& table : tables) {
    GTRACE(LibHdfsApi, DEBUG, "InodeFlusher: Closing Inode %s", table.name);
    // A close that flushes would take the table's sticky error, which is for the next put or flush
    // of whatever else in this process has the table open.
    CodeOf([&] { return table.inode->DrainPutBuffers(), 0; });
    if (const int err = CodeOf(
            [&] { return table.connection->clusterClient->Close(table.inode, /*flush=*/false); })) {
      GTRACE(LibHdfsApi, ERROR, "Error while closing inode for table %s: %s(%d)", table.name,
             STRERROR(err), err);
    }
  }
}

}  // namespace

CachedTable::~CachedTable() {
  if (!entry_) return;
  for (uint64_t count = entry_->refCount; count > 1;) {
    if (entry_->refCount.compare_exchange_weak(count, count - 1)) return;
  }
  // In a forked child the lock may be held by a thread that only the parent has.
  if (!IsForkedChild()) entry_->connection->releaseVorlTableInode(entry_);
}

void VoduZOInodeFlusherHandle::doWork() {
  const std::shared_ptr<VoduZOConnectionHandle> connection = std::move(vdbConn);
  connection->RunFlusher();
}

VoduZOConnectionHandle* VoduZOConnectionHandle::Create(ClusterClient* client,
                                                       std::unique_ptr<User> user) {
  auto* const connection = new VoduZOConnectionHandle(client, std::move(user));
  connection->callersPin_.reset(connection);
  return connection;
}

VoduZOConnectionHandle::~VoduZOConnectionHandle() {
  GTRACE(LibHdfsApi, DEBUG, "Destroying VoduZOConnectionHandle");
}

void VoduZOConnectionHandle::shutdown() {
  const std::shared_ptr<VoduZOConnectionHandle> last = std::move(callersPin_);
  Lock lock(connMutex);
  inShutDown = true;
  if (numClients != 0) {
    GTRACE(LibHdfsApi, WARN, "There are still %d outstanding clients for this connection",
           numClients);
  }
  if (numAdmins != 0) {
    GTRACE(LibHdfsApi, WARN, "There are still %d outstanding admins for this connection",
           numAdmins);
  }
  if (const size_t referenced = vorlTableCache.referenced()) {
    GTRACE(LibHdfsApi, WARN, "The connection is being closed while there are pending mutations");
    GTRACE(LibHdfsApi, WARN, "There are %d tables still ref'ed", referenced);
  }
  // Don't wait for a flusher that is only queued: it may have to wait for this very thread, if a
  // callback has called this.
  connCV.wait(lock, [this] { return flusher_ != Flusher::Running; });
  vorlTableCache.ExpireAll();
  VoduZOTableCache::List unused = vorlTableCache.getOverflowInodes();
  lock.unlock();
  CloseTables(std::move(unused));
}

void VoduZOConnectionHandle::CountClients(int change) {
  Lock lock(connMutex);
  numClients += change;
}

void VoduZOConnectionHandle::CountAdmins(int change) {
  Lock lock(connMutex);
  numAdmins += change;
}

int VoduZOConnectionHandle::getVorlTableInode(const char* path, CachedTable* table) {
  GTRACE(LibHdfsApi, DEBUG, "getVorlTableInode: %s", path);
  path = WithoutOwnCluster(*clusterClient, path).data();
  CachedTable found;
  Lock lock(connMutex);
  const int err = FindOrOpen(path, lock, &found);
  QueueFlusherIfDueLocked();
  lock.unlock();
  if (err) return err;
  std::call_once(checksPaths_, [this] {
    clusterClient->putFlusher_->AddChore([connection = weak_from_this()](PutFlusher::Steps* steps) {
      const auto pinned = connection.lock();
      return pinned && pinned->CheckPaths(steps);
    });
  });
  *table = std::move(found);
  return 0;
}

int VoduZOConnectionHandle::FindOrOpen(const char* path, Lock& lock, CachedTable* table) {
  // While another thread opens the path, wait for it. If it fails, this thread tries again: the
  // table may have been created since the other one began.
  while (!(*table = vorlTableCache.Find(path)) && opening_.contains(path)) connCV.wait(lock);
  if (*table) return 0;

  const auto opening = opening_.emplace(path, false).first;
  lock.unlock();
  Inode* inode = nullptr;
  int err = CodeOf([&] {
    int failure = 0;
    inode = apiCommonOpenTable(clusterClient, path, nullptr, &failure);
    return failure;
  });
  lock.lock();
  const bool isExpired = opening->second;
  opening_.erase(opening);
  connCV.notify_all();
  if (!inode) {
    GTRACE(LibHdfsApi, ERROR, "Could not open table %s. err = %s(%lld)", path, STRERROR(err), err);
    return std::abs(err);
  }
  err = CodeOf([&] { return *table = vorlTableCache.Add(shared_from_this(), path, inode), 0; });
  if (!err) {
    if (isExpired) vorlTableCache.expireInode(table->get());
    return 0;
  }
  lock.unlock();
  clusterClient->Close(inode, /*flush=*/false);
  lock.lock();
  return err;
}

bool VoduZOConnectionHandle::CheckPaths(PutFlusher::Steps* steps) {
  Lock lock(connMutex);
  if (inShutDown) return false;
  for (const PathCheck& check : vorlTableCache.PathChecks()) {
    (*steps)[check.path].push_back([self = shared_from_this(), check] { self->CheckPath(check); });
  }
  return true;
}

// Opens the new table before it drops the old one. If the path is renamed again, it may lead
// nowhere for a moment, and an operation that had to open the table then would fail. A table whose
// time runs out is opened anew here, too: an operation would have to wait if a server hangs then.
bool VoduZOConnectionHandle::CheckPath(const PathCheck& check) {
  const ConnectionUser user(*this);
  FidMsg now;
  ClientFileAttr attr;
  if (user.error() || LookUpAnew(clusterClient, check.path, &now, &attr) || !attr.IsTable()) {
    return false;
  }
  const bool isReplaced = Fid(now) != check.table;
  if (!isReplaced && !check.isDue) return false;
  if (isReplaced) GTRACE(LibHdfsApi, INFO, "Another table is at %s now, opening that", check.path);
  int err;
  Inode* const inode = apiCommonOpenTable(clusterClient, check.path.c_str(), nullptr, &err);
  // If the user may not open the new table, the old one is dropped all the same: from now on the
  // user's operations must fail with EACCES. After any other failure the next check tries again.
  if (!inode && err != EACCES) return false;
  CachedTable entry;
  Lock lock(connMutex);
  if (!inShutDown && vorlTableCache.ExpireReplaced(check) && inode) {
    CodeOf([&] { return entry = vorlTableCache.Add(shared_from_this(), check.path, inode), 0; });
  }
  QueueFlusherIfDueLocked();
  lock.unlock();
  if (inode && !entry) clusterClient->Close(inode, /*flush=*/false);
  return true;
}

void VoduZOConnectionHandle::QueueFlusherIfDueLocked() {
  if (flusher_ != Flusher::Idle || !vorlTableCache.shouldCleanupExcessInodes()) return;
  inodeFlusherHandle.vdbConn = shared_from_this();
  if (VorlThreadPool::EnqueueHandle(&inodeFlusherHandle, /*failIfQueueFull=*/true)) {
    flusher_ = Flusher::Queued;
  } else {
    inodeFlusherHandle.vdbConn.reset();
  }
}

void VoduZOConnectionHandle::RunFlusher() {
  Lock lock(connMutex);
  flusher_ = Flusher::Running;
  VoduZOTableCache::List overflow = vorlTableCache.getOverflowInodes();
  lock.unlock();
  CloseTables(std::move(overflow));
  lock.lock();
  flusher_ = Flusher::Idle;
  connCV.notify_all();
}

void VoduZOConnectionHandle::releaseVorlTableInode(VoduZOTableInode* entry) {
  Lock lock(connMutex);
  if (inShutDown) vorlTableCache.expireInode(entry);
  vorlTableCache.Release(entry);
  if (!inShutDown) return;
  VoduZOTableCache::List unused = vorlTableCache.getOverflowInodes();
  lock.unlock();
  CloseTables(std::move(unused));
}

void VoduZOConnectionHandle::expireTable(const char* path) {
  path = WithoutOwnCluster(*clusterClient, path).data();
  Lock lock(connMutex);
  vorlTableCache.expireTable(path);
  // A thread that is opening the path now may have found the table that was there before.
  if (const auto opening = opening_.find(path); opening != opening_.end()) opening->second = true;
}

void VoduZOConnectionHandle::expireStaleInode(const CachedTable& table) {
  const PathCheck stale = {table->name, table->inode->primaryFid()};
  clusterClient->fidCache_->ForgetStale(stale.path, stale.table);
  Lock lock(connMutex);
  vorlTableCache.ExpireReplaced(stale);
}

// Reports no failure: its callers have promised a callback already. Rows that can't be handed over
// for lack of memory are sent by the periodic flusher later.
void VoduZOConnectionHandle::flushInodes() {
  const auto next = [this](const CachedTable& table) {
    Lock lock(connMutex);
    return vorlTableCache.NextRefed(table);
  };
  for (CachedTable table = next({}); table; table = next(table)) {
    CodeOf([&] { return table->inode->table().puts().HandOverOlderThan(0), 0; });
  }
}

int VoduZOConnectionHandle::FindForFlag(const char* path, CachedTable* table) {
  const int err = getVorlTableInode(path, table);
  if (err) GTRACE(LibHdfsApi, ERROR, "Unable to open table %s: %s(%lld)", path, STRERROR(err), err);
  return err;
}

int VoduZOConnectionHandle::isTableEnabled(const char* path, bool* enabled) {
  CachedTable table;
  if (const int err = FindForFlag(path, &table)) return err;
  *enabled = table->enabled;
  return 0;
}

int VoduZOConnectionHandle::setTableEnabled(const char* path, bool enabled) {
  CachedTable table;
  if (const int err = FindForFlag(path, &table)) return err;
  table->enabled = enabled;
  return 0;
}

ConnectionUser::ConnectionUser(const VoduZOConnectionHandle& connection, ClusterClient* client)
    : error_(Bind(connection, client)) {
  if (error_) {
    GTRACE(LibHdfsApi, ERROR, "Error setting the thread user: %s(%d)", STRERROR(error_), error_);
  }
}

int ConnectionUser::Bind(const VoduZOConnectionHandle& connection, ClusterClient* client) {
  ClusterClient* const own = connection.clusterClient;
  if (!client) client = own;
  const bool isNamed =
      connection.vorlUserInfo && (client == own || client->MayNameOthers() || own->MayNameOthers());
  const auto user = isNamed ? connection.vorlUserInfo->Get(client) : nullptr;
  if (isNamed && !user) return EACCES;
  int err = apiCommonSetThreadUser(client, user.get());
  if (!err && client != own && user && !ThreadIdentity::Peek()) {
    err = apiCommonSetThreadUser(own, user.get());
  }
  return std::abs(err);
}

void FlushTraceOutput() {
  if (GTrace* const trace = GT) trace->GetMyGT()->FlushOutput();
}

}  // namespace vorl::fs
