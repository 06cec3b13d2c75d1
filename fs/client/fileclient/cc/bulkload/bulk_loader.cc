/*
 * Cuts a stream of sorted rows into spills and lets worker threads write these to files and import
 * them into a table. A spill moves from currentSpill_ to flushPendingList_, then to
 * loadPendingList_, then into the batch of an import, and has one owner at a time. The lists, the
 * count of running imports and the end flag are guarded by lock_, which is released for writing
 * and importing. Init must come first, then AppendRow for the rows, then FinishBulkLoad, which
 * drains both lists and joins the workers. The first saved error stops the waiting on either side.
 */
#include "fs/client/fileclient/cc/bulkload/bulk_loader.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/bulkload/load_spill.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::BulkloadBulkLoader;
constexpr int RpcTimeoutSeconds = 300;
constexpr uint64_t MaxWorkers = 32;

struct Mode {
  uint32_t flushSize;
  uint32_t spillsInRequest;
  uint64_t budgetOfWorker;
};
// Both kinds aim at about 32 MiB in a request: 16 spills of 2 MiB here, one spill of 32 MiB for an
// incremental load.
constexpr Mode Full = {2 << 20, 16, 64 << 20};
constexpr Mode Incremental = {32 << 20, 1, 128 << 20};

bool HasValues(const BulkLoadRow& row) {
  return std::any_of(row.famInfos, row.famInfos + row.nFam,
                     [](const BulkLoadRow::FamilyInfo& family) { return !family.data.empty(); });
}

// The list must not be empty. The callers check that under the same hold of lock_.
std::unique_ptr<BulkLoadSpill> TakeFirst(SpillList* list) {
  std::unique_ptr<BulkLoadSpill> spill = std::move(list->front());
  list->pop_front();
  return spill;
}

}  // namespace

BulkLoader::BulkLoader(uint32_t flushSize)
    : flushSize_(flushSize), documentHeader_(std::make_unique<RowIndexHeader>()) {}

// Running workers use this object, so they have to be joined before its members go. The destructor
// also has to be defined here, where RowIndexHeader can be a complete type, because the header
// only declares it.
BulkLoader::~BulkLoader() {
  ReleaseMem();
}

int BulkLoader::Init(ClusterClient* client, Inode* table, const StringRef& uuid) {
  // A second call is refused even if the first one failed. The refusal isn't saved as an error, so
  // it doesn't disturb a load that is under way.
  if (std::exchange(isInited_, true)) return EINVAL;
  RpcBinding::timeoutSeconds_ = RpcTimeoutSeconds;
  client_ = client;
  table_ = table;
  uuid_ = uuid.view();
  user_.Begin();
  perfStatsEnabled_ = BLflags & 1;
  lastPrintTimeMillis_ = Clock::Get().SteadyMillis();
  GTRACE(BulkLoadClient, DEBUG, "Initializing the bulkloader client");

  CredentialsMsg creds;
  if (const int err = client->AddCredentials(&creds)) {
    GTRACE(BulkLoadClient, ERROR, "No credentials for the bulk load of table %s, error %s(%lld)",
           table->name(), STRERROR(err), err);
    return Fail(err);
  }
  // The order matters: ReadTable finds out the kind of load, DeriveSizes picks the sizes by it,
  // and the workers read the results without lock_. So all of this must be settled before the
  // first worker starts.
  if (const int err = ReadTable()) return Fail(err);
  DeriveSizes();
  workers_.reserve(numWorkerThreads_);  // so that no worker is started that can't be joined
  while (workers_.size() < numWorkerThreads_) {
    BackgroundThread worker;
    if (const int err = StartBackgroundThread([this] { WorkerThread(); }, &worker)) {
      GTRACE(BulkLoadClient, ERROR,
             "Failed to create bulkloader importsegment thread with error %d", err);
      // The workers that did start are joined, which leaves workers_ empty. AppendRow then answers
      // EINVAL, and FinishBulkLoad the saved error.
      UpdateSavedError(err);
      JoinWorkers();
      return err;
    }
    workers_.push_back(std::move(worker));
  }
  return 0;
}

int BulkLoader::ReadTable() {
  const FidMsg fid = table_->primaryFid().ToMsg();
  GetTableSchemaResponse reply;
  if (const int err = client_->GetTableAttr(&fid, false, &reply)) {
    GTRACE(BulkLoadClient, ERROR, "Get Table Attr failed for Bulk Load setup.%llu.%llu.%llu",
           FID_ARGS(fid));
    // These two errors tell the caller that another table has the path now.
    return err == ESTALE || err == -ENOENT ? err : EINVAL;
  }
  isIncrBulkLoad_ = !reply.attr().bulkload();
  GTRACE(BulkLoadClient, DEBUG, "Incremental BulkLoad is %s",
         isIncrBulkLoad_ ? "enabled" : "disabled");

  TableState& state = table_->table();
  if (const int err = state.UpdateSchema()) return err;
  isJson_ = state.json();
  const SchemaRef schema = state.schema();
  for (const SchemaFamily& family : schema->families) {
    const uint32_t id = family.id();
    // Families with greater ids are left out of the list that spills get, and so they don't count
    // towards the limit below either.
    if (id <= SpillKeyEntryDesc::MaxFamilyId) schemaFamilyIds_.push_back(id);
  }
  if (schemaFamilyIds_.size() <= Spill::MaxFamilies) return 0;
  GTRACE(BulkLoadClient, ERROR, "Table %s has %llu families, a bulk load takes at most %llu",
         table_->name(), schemaFamilyIds_.size(), Spill::MaxFamilies);
  return EINVAL;
}

// Half of the memory budget is for spills that wait, half for those that workers hold.
void BulkLoader::DeriveSizes() {
  const Mode& mode = isIncrBulkLoad_ ? Incremental : Full;
  const uint64_t budget = BLQueueSize;
  if (flushSize_ == 0) flushSize_ = mode.flushSize;
  numSpillsToLoad_ = mode.spillsInRequest;
  // With a budget of 1 GiB, a full load lets 512 / 2 = 256 spills wait and starts 1024 / 64 = 16
  // workers. An incremental load gets 512 / 32 = 16 spills and 1024 / 128 = 8 workers. A tiny
  // budget still gives one of each, since with a limit of 0 the caller would wait for room
  // forever.
  MaxFlushPendingListSize_ = std::max<uint64_t>(1, budget / 2 / mode.flushSize);
  numWorkerThreads_ = std::clamp<uint64_t>(budget / mode.budgetOfWorker, 1, MaxWorkers);
  GTRACE(BulkLoadClient, DEBUG,
         "Bulkload parameter value to be used: SpillSz=%d PendListSz=%d numSpillperRPC=%d "
         "numThrd=%d\n",
         flushSize_, MaxFlushPendingListSize_, numSpillsToLoad_, numWorkerThreads_);
}

int BulkLoader::AppendRow(const BulkLoadRow* row) {
  if (workers_.empty()) return EINVAL;
  user_.Renew();
  if (GetSavedError()) return 0;
  // Equal keys are refused too. The order is that of the bytes, not of numbers: "row10" may come
  // before "row2", but not after it. The flag is needed because an empty prevRowKey_ would
  // otherwise refuse an empty first key.
  if (hasPrevRowKey_ && row->key.view() <= prevRowKey_) {
    GTRACE(BulkLoadClient, ERROR, "received out-of-order rows for table %s", table_->name());
    return Fail(EINVAL);
  }
  if (const char* const reason = CheckRow(*row)) {
    GTRACE(BulkLoadClient, ERROR, "received a bad row for table %s: %s", table_->name(), reason);
    return Fail(EINVAL);
  }
  // This is noted before rows without values are dropped, so such a row still counts for the order
  // of the next ones.
  hasPrevRowKey_ = true;
  prevRowKey_ = row->key.view();
  // Rows without values are left out, so no spill is ever empty.
  if (!HasValues(*row)) return 0;

  // The size is checked before a row is added, so a row is never split and a spill may exceed
  // flushSize_ by its last row.
  if (!currentSpill_ || currentSpill_->Size() > flushSize_ ||
      !currentSpill_->IsKeyInSpill(row->key)) {
    if (currentSpill_) AppendToFlushPendingList(std::move(currentSpill_));
    // The wait for room may have ended because of an error, and then the old spill was dropped.
    // This row is dropped likewise.
    if (GetSavedError()) return 0;
    if (const int err = BeginSpill(row->key)) return Fail(err);
  }
  // CheckRow has filled rowTimes_ for this very row, so it must run before this.
  currentSpill_->AppendRow(*row, rowTimes_);
  return 0;
}

int BulkLoader::BeginSpill(const StringRef& key) {
  const ThreadIdentity asLoadsUser(user());
  if (const int err = BulkLoadSpill::Begin(this, key, &currentSpill_)) return err;
  // The exchange answers the old value, so the mark goes to the first spill whose Begin succeeded,
  // and to no later one.
  currentSpill_->isFirstSpill_ = !std::exchange(gotFirstSpill_, true);
  return 0;
}

// Slows the caller down to the pace of the workers: it blocks while the list is full, unless an
// error is saved. In that case the spill is freed with the parameter, after the lock has been
// released.
void BulkLoader::AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> spill) {
  std::unique_lock lock(lock_);
  while (flushPendingList_.size() >= MaxFlushPendingListSize_ && !svderr_) {
    GTRACE(BulkLoadClient, DEBUG, "WorkerThread %u waiting because flushpending list is full",
           GetMyThreadId());
    flushPendingListFullCV_.wait(lock);
  }
  if (svderr_) {
    GTRACE(BulkLoadClient, ERROR,
           "Freeing the bulkload spill %llu.%llu.%llu as the error is already set to %u.",
           FID_ARGS(spill->spillFid()), GetSavedError());
    return;
  }
  flushPendingList_.push_back(std::move(spill));
  flushPendingListEmptyCV_.notify_one();
}

// Keeps the first error and ignores 0. Don't call this with lock_ held, as it takes the lock
// itself. All three conditions are notified because workers, the caller and sleepers may each be
// waiting for something that won't come after an error.
void BulkLoader::UpdateSavedError(int err) {
  std::lock_guard lock(lock_);
  if (svderr_ || err == 0) return;
  svderr_ = err;
  flushPendingListEmptyCV_.notify_all();
  flushPendingListFullCV_.notify_all();
  sleepCV_.notify_all();
}

int BulkLoader::Fail(int err) {
  UpdateSavedError(err);
  return err;
}

int BulkLoader::Sleep(uint64_t millis) {
  std::unique_lock lock(lock_);
  Clock::Get().WaitFor(lock, sleepCV_, millis, [this] { return svderr_ != 0; });
  return svderr_;
}

void BulkLoader::WorkerThread() {
  UpdateSavedError(CodeOf([this] { return WriteAndImport(), 0; }));
}

// When an import ends, no worker is woken: the one that has finished it takes up the spills that
// have gathered meanwhile.
void BulkLoader::WriteAndImport() {
  std::unique_lock lock(lock_);
  while (!svderr_) {
    if (flushPendingList_.empty() && !HasBatchLocked()) {
      // Once the end is called, a single written spill makes a batch, so a worker leaves only when
      // both lists are empty. A spill that another worker is just writing is in neither list, but
      // that worker looks again after adding it.
      if (isEndCalled_) {
        GTRACE(BulkLoadClient, DEBUG,
               "WorkerThread %u, exiting as there is no work and end is called", GetMyThreadId());
        return;
      }
      GTRACE(BulkLoadClient, DEBUG, "WorkerThread %u, waiting..., numActiveRpcs %u",
             GetMyThreadId(), numActiveRpcs_);
      flushPendingListEmptyCV_.wait(lock);
      continue;
    }
    WritePendingSpills(lock);
    // Asked again because lock_ was released during the writes: another worker may have taken the
    // spills or begun an import.
    if (HasBatchLocked()) ImportBatch(lock);
  }
  GTRACE(BulkLoadClient, ERROR, "WorkerThread %u, exiting as error is set %u", GetMyThreadId(),
         GetSavedError());
}

// Whether there are enough written spills for an import. As long as another import is under way,
// they gather for a full request.
bool BulkLoader::HasBatchLocked() const {
  // With 16 spills to a request, 5 written ones go out at once if no import is running, else they
  // wait for more or for the end. With 1 to a request, any written spill will do, so imports run
  // side by side.
  return loadPendingList_.size() >= numSpillsToLoad_ ||
         (!loadPendingList_.empty() && (numActiveRpcs_ == 0 || isEndCalled_));
}

// Written spills keep their rows in memory. So this stops once there are enough for a request.
void BulkLoader::WritePendingSpills(std::unique_lock<std::mutex>& lock) {
  while (loadPendingList_.size() < numSpillsToLoad_ && !flushPendingList_.empty() && !svderr_) {
    const ThreadIdentity asLoadsUser(user());
    std::unique_ptr<BulkLoadSpill> spill = TakeFirst(&flushPendingList_);
    // One place has become free, and only the caller's thread waits for it.
    flushPendingListFullCV_.notify_one();
    GTRACE(BulkLoadClient, DEBUG,
           "Thread %u, writing spill to spill file %llu.%llu.%llu numload=%lld flush=%lld",
           GetMyThreadId(), FID_ARGS(spill->spillFid()), loadPendingList_.size(),
           flushPendingList_.size());
    lock.unlock();
    if (const int err = spill->WriteToFile()) {
      GTRACE(BulkLoadClient, ERROR,
             "Failed to write spillfile for table %s, with error %s(%lld) for spillfid "
             "%llu.%llu.%llu",
             table_->name(), STRERROR(err), err, FID_ARGS(spill->spillFid()));
      UpdateSavedError(err);
      // Freed before the lock is taken again, since closing its file may call a server. The null
      // pointer also keeps the failed spill out of the list below.
      spill.reset();
    }
    lock.lock();
    if (spill) loadPendingList_.push_back(std::move(spill));
  }
}

void BulkLoader::ImportBatch(std::unique_lock<std::mutex>& lock) {
  const ThreadIdentity asLoadsUser(user());
  SpillList batch;
  while (batch.size() < numSpillsToLoad_ && !loadPendingList_.empty()) {
    batch.push_back(TakeFirst(&loadPendingList_));
  }
  ++numActiveRpcs_;
  lock.unlock();
  GTRACE(BulkLoadClient, DEBUG, "Thread %u, loading the import segment list, segment count %u",
         GetMyThreadId(), batch.size());
  // The list is passed by value, so spills still in it afterwards are freed before lock_ is taken
  // again.
  ImportSpillsFromList(std::move(batch));
  lock.lock();
  PrintPerfStatsLocked();
  --numActiveRpcs_;
}

void BulkLoader::PrintPerfStatsLocked() {
  const uint64_t now = Clock::Get().SteadyMillis();
  if (!perfStatsEnabled_ || now - lastPrintTimeMillis_ <= 1000) return;
  lastPrintTimeMillis_ = now;
  // Reading and clearing are one step, so what other threads add meanwhile goes into the next
  // report instead of being lost.
  const uint64_t creates = stats_.numCreates.exchange(0);
  const uint64_t createMillis = stats_.totalCreateTimeMillis.exchange(0);
  const uint64_t imports = stats_.numImportRpcs.exchange(0);
  const uint64_t importMillis = stats_.totalImportRpcTimeMillis.exchange(0);
  const uint64_t spills = stats_.numImportSpills.exchange(0);
  const uint64_t retries = stats_.numRetries.exchange(0);
  const uint64_t bytes = stats_.totalImportDataSize.exchange(0);
  GTRACE(BulkLoadClient, INFO,
         "numreates %llu, avgctime %llu(ms), numimportrpc %llu, avgimporttime %llu(ms), numspills "
         "%llu, numretriess %llu, totaldatasize %llu",
         creates, creates ? createMillis / creates : 0, imports,
         imports ? importMillis / imports : 0, spills, retries, bytes);
}

int BulkLoader::FinishBulkLoad() {
  // There are no workers if Init wasn't called or failed, or if the load has already ended. So a
  // second call after a success answers EINVAL.
  if (workers_.empty()) return GetSavedError() ? GetSavedError() : EINVAL;
  user_.Renew();
  GTRACE(BulkLoadClient, DEBUG, "Finish bulkload is called ...");
  if (currentSpill_) {
    currentSpill_->Trace("Closing the last spill");
    // This must precede JoinWorkers, because idle workers leave as soon as the end is called and
    // nobody would write the last spill.
    AppendToFlushPendingList(std::move(currentSpill_));
  }
  JoinWorkers();
  // Read after the join, when no worker can save an error any more.
  const int err = GetSavedError();
  if (err == EOPNOTSUPP) {
    GTRACE(BulkLoadClient, ERROR,
           "Bulkload operation for table %s failed with error %u. This is most likely because "
           "table is not put in the bulkload mode or does not support bulkload mode. Retry the "
           "operation after putting the table in bulkload mode",
           table_->name(), err);
  }
  ReleaseMem();
  if (err) {
    GTRACE(BulkLoadClient, ERROR, "finish bulk load for table_ %s failed with error %u",
           table_->name(), err);
  } else {
    GTRACE(BulkLoadClient, DEBUG, "Successfully completed the bulk load for table %s",
           table_->name());
  }
  if (GTrace* const gt = GT) gt->Flush();
  return err;
}

void BulkLoader::JoinWorkers() {
  {
    // The flag changes under the lock, so a worker can't miss the wake-up between its check and
    // its wait. The lock is released before the joins because the workers need it to finish.
    std::lock_guard lock(lock_);
    isEndCalled_ = true;
    flushPendingListEmptyCV_.notify_all();
  }
  for (BackgroundThread& worker : workers_) worker.join();
  workers_.clear();
}

void BulkLoader::ReleaseMem() {
  if (!workers_.empty()) {
    // With an error saved, the workers stop instead of working off the lists. An earlier error
    // stays. After FinishBulkLoad has joined the workers this is skipped, so a finished load isn't
    // marked as cancelled.
    UpdateSavedError(ECANCELED);
    JoinWorkers();
  }
  const ThreadIdentity asLoadsUser(user());  // the written spills close their files
  // No worker is left here, so the lists are cleared without lock_.
  loadPendingList_.clear();
  flushPendingList_.clear();
  currentSpill_.reset();
}

}  // namespace vorl::fs
