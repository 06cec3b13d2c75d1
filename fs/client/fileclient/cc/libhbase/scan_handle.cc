#include "fs/client/fileclient/cc/libhbase/scan_handle.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/libhbase/call_back.h"
#include "fs/client/fileclient/cc/libhbase/queued_rows.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseScanHandle;

constexpr uint32_t MaxRowsInBatch = 100;

}  // namespace

VoduZOScanHandle::VoduZOScanHandle(VoduZOClientHandle* client)
    : VoduZOOpHandle(VDB_OPERATION_TYPE::SCAN), vdbClient(client->shared_from_this()) {}

VoduZOScanHandle::~VoduZOScanHandle() = default;

int VoduZOScanHandle::Next(hb_scanner_cb callback, void* context) {
  if (RefusesForkedChild()) return ENOTCONN;
  if (!MarkPending()) {
    GTRACE(LibHdfsApi, ERROR, "An asynchronous operation is already in progress.");
    return EINVAL;
  }
  scanNextCb = callback;
  userContext = context;
  const int err = scanStarted ? Enqueue() : StartAndEnqueue();
  if (err) MarkIdle();
  return err;
}

// After a failure the program may still change the scanner, so nothing of this attempt is kept.
int VoduZOScanHandle::StartAndEnqueue() {
  int err = vdbClient->IsGone() ? EINVAL : CodeOf([this] { return Start(); });
  scanStarted = err == 0;
  if (!err && !(err = Enqueue())) return 0;
  scanStarted = false;
  scanner.reset();
  vdbInode = {};
  return err;
}

int VoduZOScanHandle::Enqueue() {
  const bool hasOthers = !QueuedRows::IsEmpty() || VorlThreadPool::Normal().HasQueued();
  // What comes from the other pool is never refused, so it must not fill a queue that is full.
  queuesBehind_ = hasOthers && !VorlThreadPool::Scans().IsFull(0, NoServer);
  return vdbClient->enqueueOperation(this, false, scanNextCb ? vdbInode.get() : nullptr);
}

int VoduZOScanHandle::Start() {
  VoduZOConnectionHandle& connection = *vdbClient->vdbConn;
  const ConnectionUser user(connection);
  if (const int err = user.error()) {
    GTRACE(LibHdfsApi, ERROR, "Unable to set the thread user: %s(%d)", STRERROR(err), err);
    return err;
  }
  const std::unique_ptr<char[]> path = TablePathOf(vorlScan.tableName);
  if (!path) return EINVAL;
  if (const int err = OpenWithFamilies(&connection, path.get(), &vorlScan.rowConstraint, &vdbInode,
                                       &schemaVersion_)) {
    if (!vdbInode) GTRACE(LibHdfsApi, ERROR, "Could not open table %s.", path.get());
    return err;
  }
  if (HasRefusedPart()) return EINVAL;
  vorlScan.rowConstraint.Sort();
  scanner.reset(apiCommonGetScanner(&vorlScan, vdbInode->inode, connection.clusterClient));
  if (scanner) return 0;
  GTRACE(LibHdfsApi, ERROR, "Failed to create scanner for table %s", vorlScan.tableName);
  return HB_ERROR_NO_SCANNER;
}

int VoduZOScanHandle::Destroy(hb_scanner_destroy_cb callback, void* context) {
  if (RefusesForkedChild()) return ENOTCONN;
  if (!MarkPending()) {
    GTRACE(LibHdfsApi, WARN, "An asynchronous operation is already in progress.");
    return EINVAL;
  }
  scanNextCb = nullptr;
  scanDestroyCb = callback;
  userContext = context;
  if (Enqueue() != 0) destroy();
  return 0;
}

ServerName VoduZOScanHandle::Server() {
  if (!vdbInode) return NoServer;
  const WorkerPool& pool = IsScan() ? VorlThreadPool::Scans() : VorlThreadPool::Normal();
  const std::string_view next = lastKey_.empty() ? vorlScan.startKey.view() : lastKey_;
  const ServerName rows =
      scanNextCb ? ServerOfRowsBefore(pool, vdbInode->inode, next, vorlScan.stopKey.view())
                 : NoServer;
  return rows != NoServer ? rows : vdbInode->inode->table().tablets().ServerOf(next);
}

void VoduZOScanHandle::doWork() {
  if (std::exchange(queuesBehind_, false)) {
    VorlThreadPool::EnqueueHandle(this, /*failIfQueueFull=*/false);
    return;
  }
  EndWaiting();
  VoduZOClientHandle* const client = vdbClient.get();  // doesn't end before this operation
  scanNextCb ? CallBackWithBatch() : destroy();
  client->operationFlushed(false, UINT64_MAX);
}

void VoduZOScanHandle::CallBackWithBatch() {
  GTRACE(LibHdfsApi, DEBUG, "Handling ScanNext");
  std::vector<hb_result_t> batch;
  const int err = CodeOf([&] { return ReadBatch(&batch); });
  const hb_scanner_cb callback = scanNextCb;
  void* const context = userContext;
  void* const handle = opaque();
  MarkIdle();
  CallBack(callback, err, handle, err ? nullptr : batch.data(), batch.size(), context);
}

int VoduZOScanHandle::ReadBatch(std::vector<hb_result_t>* batch) {
  const ConnectionUser user(*vdbClient->vdbConn);
  if (user.error()) return user.error();
  if (failure_ || (failure_ = CodeOf([&] { return TakeBatch(batch); }))) {
    GTRACE(LibHdfsApi, ERROR, "Failed to scan rows of table %s. err=%s(%lld)", vdbInode->name,
           STRERROR(failure_), failure_);
    // The next scanner must open the table that is at the path now.
    if (failure_ == ESTALE) vdbClient->vdbConn->expireStaleInode(vdbInode);
  }
  return failure_;
}

int VoduZOScanHandle::TakeBatch(std::vector<hb_result_t>* batch) {
  int count = 0;
  int err = FillRows(&count);
  if (std::abs(err) == EINVAL && BeginAnew()) err = FillRows(&count);
  if ((err = JudgeTableError(vdbInode->inode, err))) return std::abs(err);
  if (count > 0) lastKey_ = rows_[count - 1]->rowKey;
  batch->reserve(count + 1);  // so that the callback gets an array even without rows
  std::vector<std::unique_ptr<VoduZOResultHandle>> results(count);
  for (int i = 0; i < count; ++i) {
    results[i] = std::make_unique<VoduZOResultHandle>(vdbInode, std::move(rows_[i]));
  }
  for (auto& result : results) batch->push_back(result.release()->opaque());
  return 0;
}

// Begins the scan anew, with the families' new ids. Does so only once, and only if no row has been
// handed out yet.
bool VoduZOScanHandle::BeginAnew() {
  Inode* const inode = vdbInode->inode;
  if (!lastKey_.empty() || std::exchange(beganAnew_, true) ||
      !TakeNewFamilyIds(inode, &schemaVersion_, &vorlScan.rowConstraint)) {
    return false;
  }
  scanner->Close();
  scanner.reset(apiCommonGetScanner(&vorlScan, inode, vdbClient->vdbConn->clusterClient));
  return scanner != nullptr;
}

int VoduZOScanHandle::FillRows(int* count) {
  rows_.resize(std::min(vorlScan.maxRows, MaxRowsInBatch));
  std::vector<ApiCommonResult*> empty;
  empty.reserve(rows_.size());
  for (std::unique_ptr<VorlCResult>& row : rows_) {
    if (!row) row = std::make_unique<VorlCResult>();
    row->nsName = vorlScan.nsName;
    row->tableName = vorlScan.tableName;
    empty.push_back(row.get());
  }
  int err = apiCommonScanNext(empty, vdbInode->inode, scanner.get(), count);
  for (int i = 0; !err && i < *count; ++i) {
    err = rows_[i]->populateFamilyNames(vdbInode->inode, &vorlScan.familyIdMap);
  }
  return err;
}

void VoduZOScanHandle::destroy() {
  int status = CodeOf([this] { return ConnectionUser(*vdbClient->vdbConn).error(); });
  // Closes the scanner even if the user can't be bound, because it may be fetching rows.
  if (const int err = scanner ? CodeOf([this] { return scanner->Close(); }) : 0) {
    GTRACE(LibHdfsApi, ERROR, "Failed to close the scanner: %s(%d)", STRERROR(err), err);
    status = std::abs(err);
  }
  scanner.reset();
  vdbInode = {};
  if (scanDestroyCb) CallBack(scanDestroyCb, status, opaque(), userContext);
  delete this;
}

}  // namespace vorl::fs
