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
#include "fs/proto/common.pb.h"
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
// One thread at a time calls Init, AppendRow and FinishBulkLoad; whichever it is, all is
// done for the user of the one that called Init. The first failure of any thread is
// saved and ends the load. Who destroys it without FinishBulkLoad gives the load up.
class BulkLoader {
 public:
  // A `flushSize` takes the place of the mode's.
  explicit BulkLoader(uint32_t flushSize = 0);
  ~BulkLoader();

  // Once. Client and table outlive the loader; `uuid` is copied.
  int Init(ClusterClient* client, Inode* table, const StringRef& uuid);
  // EINVAL for a row that is malformed or out of order, which is saved. Once an error is
  // saved it drops the row and answers 0. Time ranges count for documents only.
  int AppendRow(const BulkLoadRow* row);
  // Waits for all imports. 0 if each row is in the table, else the saved error.
  int FinishBulkLoad();
  // Gives up what hasn't been imported.
  void ReleaseMem();

  void UpdateSavedError(int err);
  int GetSavedError() const { return svderr_; }

  // For its spills and their import. All this is fixed by Init.

  ClusterClient* client() const { return client_; }
  Inode* table() const { return table_; }
  const CredentialsMsg& creds() const { return creds_; }
  const std::string& uuid() const { return uuid_; }
  const std::vector<uint32_t>& schemaFamilyIds() const { return schemaFamilyIds_; }
  bool isIncrBulkLoad() const { return isIncrBulkLoad_; }
  bool isJson() const { return isJson_; }
  ChunkPool* chunks() { return &chunks_; }

  // Ends early with a saved error, which it answers.
  int Sleep(uint64_t millis);

  // Since they were last printed.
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

  // row_check.cc: why the row is refused, or null. Fills rowTimes_.
  const char* CheckRow(const BulkLoadRow& row);
  int Fail(int err);
  int BeginSpill(const StringRef& key);
  void AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> spill);

  void WorkerThread();
  bool HasBatchLocked() const;
  void WritePendingSpills(std::unique_lock<std::mutex>& lock);
  void ImportBatch(std::unique_lock<std::mutex>& lock);
  void ImportSpillsFromList(SpillList list);  // import.cc
  void PrintPerfStatsLocked();
  void JoinWorkers();

  ChunkPool chunks_{SpillBlockSize};  // of all its spills

  ClusterClient* client_ = nullptr;
  Inode* table_ = nullptr;
  std::shared_ptr<const currentUserInfo> user_;  // null for the process's own
  CredentialsMsg creds_;
  std::string uuid_;
  std::vector<uint32_t> schemaFamilyIds_;
  bool isIncrBulkLoad_ = false;
  bool isJson_ = false;
  bool perfStatsEnabled_ = false;
  uint32_t flushSize_;            // a spill is closed once it has more bytes
  uint32_t numSpillsToLoad_ = 0;  // in one request, at most
  uint64_t MaxFlushPendingListSize_ = 0;
  uint32_t numWorkerThreads_ = 0;

  // The caller's alone.
  bool isInited_ = false;
  std::vector<BackgroundThread> workers_;  // while it takes rows
  std::unique_ptr<BulkLoadSpill> currentSpill_;
  bool gotFirstSpill_ = false;
  bool hasPrevRowKey_ = false;
  std::string prevRowKey_;
  int familyHint_ = 0;
  DBTimeRange rowTimes_[BulkLoadRow::MaxFamilies];  // of the values of the row at hand
  const std::unique_ptr<RowIndexHeader> documentHeader_;

  PerfStats stats_;

  std::mutex lock_;             // guards all below, and is never held over a call
  std::atomic<int> svderr_{0};  // may be read without
  SpillList flushPendingList_;  // closed, to be written
  SpillList loadPendingList_;   // written, to be imported
  uint32_t numActiveRpcs_ = 0;
  bool isEndCalled_ = false;
  uint64_t lastPrintTimeMillis_ = 0;
  std::condition_variable flushPendingListEmptyCV_;  // workers wait for work
  std::condition_variable flushPendingListFullCV_;   // the caller waits for room
  std::condition_variable sleepCV_;
};

}  // namespace vorl::fs
