#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/bulkload/bulk_load_row.h"
#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/common/host/background_thread.h"
#include "fs/server/common/chunk_pool.h"
#include "fs/server/db/spill_format.h"

namespace vorl::fs {

class BulkLoadSpill;
class ClusterClient;
class Inode;
class RowIndexHeader;

using SpillList = std::deque<std::unique_ptr<BulkLoadSpill>>;

// One load of sorted rows into a table (docs/bulk-load.md). The caller's thread cuts them
// into spills; the loader's workers write these as files and have them imported.
//
// Only one thread at a time may call Init, AppendRow and FinishBulkLoad. All requests are made for
// the user of the thread that called Init. The first failure of any thread is saved and ends the
// load. A loader that is destroyed without FinishBulkLoad gives the load up.
class BulkLoader {
 public:
  // `flushSize` is the size in bytes from which a spill is closed. 0: as the kind of load has it.
  explicit BulkLoader(uint32_t flushSize = 0);
  ~BulkLoader();

  // Call this once. Client and table must outlive the loader; `uuid` is copied.
  int Init(ClusterClient* client, Inode* table, const StringRef& uuid);
  // Takes the next row. If the row is malformed or out of order, saves and answers EINVAL. Once an
  // error is saved, drops the rows that still come and answers 0. The time ranges in `row` count
  // for documents only.
  int AppendRow(const BulkLoadRow* row);
  // Waits for all imports. Answers 0 if each row is in the table, else the saved error.
  int FinishBulkLoad();
  // Gives up the rows that haven't been imported.
  void ReleaseMem();

  // The load's user, for a ThreadIdentity. Bind him anew for each step, because his grant may have
  // been renewed since the last one.
  std::shared_ptr<const currentUserInfo> user() const { return user_.Present(); }

  void UpdateSavedError(int err);
  int GetSavedError() const { return svderr_; }

  // For the spills and their import. Init sets all of this, and then it stays.

  ClusterClient* client() const { return client_; }
  Inode* table() const { return table_; }
  const std::string& uuid() const { return uuid_; }
  const std::vector<uint32_t>& schemaFamilyIds() const { return schemaFamilyIds_; }
  bool isIncrBulkLoad() const { return isIncrBulkLoad_; }
  bool isJson() const { return isJson_; }
  ChunkPool* chunks() { return &chunks_; }

  // Sleeps, but not longer than until an error is saved. Answers the saved error.
  int Sleep(uint64_t millis);

  // What has happened since the statistics were last printed.
  struct PerfStats {
    std::atomic<uint64_t> numCreates{0};
    std::atomic<uint64_t> totalCreateTimeMillis{0};
    std::atomic<uint64_t> numImportRpcs{0};
    std::atomic<uint64_t> totalImportRpcTimeMillis{0};
    std::atomic<uint64_t> numImportSpills{0};
    std::atomic<uint64_t> totalImportDataSize{0};
    std::atomic<uint64_t> numRetries{0};
  };
  PerfStats& stats() { return stats_; }

 private:
  int ReadTable();
  void DeriveSizes();

  // Answers why the row is refused, or null. Fills rowTimes_. See row_check.cc.
  const char* CheckRow(const BulkLoadRow& row);
  int Fail(int err);
  int BeginSpill(const StringRef& key);
  void AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> spill);

  void WorkerThread();
  void WriteAndImport();
  bool HasBatchLocked() const;
  void WritePendingSpills(std::unique_lock<std::mutex>& lock);
  void ImportBatch(std::unique_lock<std::mutex>& lock);
  void ImportSpillsFromList(SpillList list);  // import.cc
  void PrintPerfStatsLocked();
  void JoinWorkers();

  ChunkPool chunks_{SpillBlockSize};  // the memory of all spills

  ClusterClient* client_ = nullptr;
  Inode* table_ = nullptr;
  LastingUser user_;
  std::string uuid_;
  std::vector<uint32_t> schemaFamilyIds_;
  bool isIncrBulkLoad_ = false;
  bool isJson_ = false;
  bool perfStatsEnabled_ = false;
  uint32_t flushSize_;            // a spill with more bytes is closed
  uint32_t numSpillsToLoad_ = 0;  // the most spills in one request
  uint64_t MaxFlushPendingListSize_ = 0;
  uint32_t numWorkerThreads_ = 0;

  // Used only by the thread that calls the loader.
  bool isInited_ = false;
  std::vector<BackgroundThread> workers_;  // there are some while the loader takes rows
  std::unique_ptr<BulkLoadSpill> currentSpill_;
  bool gotFirstSpill_ = false;
  bool hasPrevRowKey_ = false;
  std::string prevRowKey_;
  int familyHint_ = 0;
  DBTimeRange rowTimes_[BulkLoadRow::MaxFamilies];  // of the values of the current row
  const std::unique_ptr<RowIndexHeader> documentHeader_;

  PerfStats stats_;

  std::mutex lock_;             // guards all below; never held while a server is called
  std::atomic<int> svderr_{0};  // may be read without lock_
  SpillList flushPendingList_;  // closed spills, still to be written
  SpillList loadPendingList_;   // written spills, still to be imported
  uint32_t numActiveRpcs_ = 0;
  bool isEndCalled_ = false;
  uint64_t lastPrintTimeMillis_ = 0;
  std::condition_variable flushPendingListEmptyCV_;  // workers wait for work
  std::condition_variable flushPendingListFullCV_;   // the caller waits for room
  std::condition_variable sleepCV_;
};

}  // namespace vorl::fs
