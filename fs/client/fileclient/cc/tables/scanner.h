#pragma once

#include <sys/uio.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"
#include "fs/common/arena.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {

class ClusterClient;
class JsonRecord;
class RpcBinding;

// Reads a range of keys, tablet after tablet, as the user who began it. From its fourth
// reply on, it fetches the next one while its consumer is busy with the last.
//
// One thread at a time consumes and closes. A table's consumer calls Next. A stream's has
// other threads bring the replies, and polls. Its table stays open until Close has returned.
class Scanner {
 public:
  // One reply.
  struct BufferInfo {
    std::unique_ptr<char[]> buffer_;
    uint64_t size_ = 0;  // as it came
    uint64_t totalMemUsage_ = 0;
    Arena scratchMem_{ArenaDbg::TagPrefetchScanner};
    std::vector<ScannedRow> rows_;
    BufferInfo* bnext_ = nullptr;
  };
  // Sets `next` to the key behind `key`, from new[].
  using NextKeyFunction = void (*)(const StringRef& key, StringRef* next);
  // Its answer is the row's `err`. What it makes may lie in the arena.
  using RowDecoder = int (*)(Inode* inode, Arena* arena, ScannedRow* row);

  Scanner() = default;
  ~Scanner() { Close(); }

  // The stop key is left out, unless it is the start key too; an empty one is the table's
  // end. An error means that it can't be told who is asking.
  int Init(ClusterClient* client, Inode* inode, const StringRef* startKey, const StringRef* stopKey,
           const RowConstraint& constraint, bool shouldFlush, bool shouldDecompress);
  int InitInternal(ClusterClient* client, Inode* inode, const StringRef* startKey,
                   const StringRef* stopKey, const RowConstraint& constraint, bool shouldFlush,
                   bool shouldDecompress, bool streamsConsumer, int maxNFetcherBuffer,
                   unsigned long maxFetcherBufferSize);
  // Waits for a fetch that is under way. All rows are gone then. Always 0.
  int Close();

  // Up to `numRows` rows of one reply, good until the next call; none at the end. An error
  // comes without rows, and again at each later call.
  int Next(int numRows, std::span<ScannedRow>* rows);
  int Next(int numRows, ScannedRow* rows, int* retRows);
  // tableops/json_read.cc. All of the record lies in the arena. Null at the end, and after
  // a failure: `err` tells them apart.
  JsonRecord* jsonScanNext(Arena* arena, int* err = nullptr);

  // For streams. Any argument but the reply and its payload may be null.

  // One reply with rows, unless enough are waiting. With `nextKey` the scan has no end: it
  // goes on behind the last row. A failure is left in fetchererr_.
  void FetchData(bool* needsRefill, NextKeyFunction nextKey, RowDecoder decoder,
                 int* sizeAddedToBuffer);
  // The same with an answer to scanReq_ that came another way. A payload with rows is taken
  // over; it is from new[]. One that doesn't fit the reply is the error EIO.
  void UpdateScanAheadBuffer(const ScanResponse* resp, iovec* payload, bool* needsRefill,
                             NextKeyFunction nextKey, RowDecoder decoder, int* sizeAddedToBuffer);
  // Never waits. The row is null if none is at hand; who takes it advances rowIterator_.
  // Replies that are used up go to the head of `usedUp`, for the caller to delete.
  int GetRowFromBuffer(ScannedRow** row, int* bufferMemFreed, BufferInfo** usedUp);
  int MemoryUsage();
  // For another reply. Under the same rules as the fields that it compares.
  bool HasRoom() const;
  ClusterClient* getClient() const { return client_; }

  FilterMsg filter_;  // set before the first fetch; then it gathers the servers' state
  uint64_t clientId_ = 0;

  // The consumer's own.
  BufferInfo* binfo_ = nullptr;
  uint32_t rowIterator_ = 0;

  std::atomic<int> fetchererr_{0};  // the first one stays

  // Held for a whole fetch, its calls included. Guards the fields down to `private`.
  //
  // A stream's consumer uses them without it too, for by its own rule nobody fetches then: the
  // work that has taken a partition, between its fetches; else whoever holds listenerMtx_.
  std::mutex fetchMutex_;
  ScanRequest scanReq_;
  int numFetcherBuffer_ = 0;
  int maxNFetcherBuffer_ = 0;
  uint64_t fetcherBufferSize_ = 0;
  uint64_t maxFetcherBufferSize_ = 0;
  int nemptyscans_ = 0;  // in a row
  int expectedSize_ = 0;
  RpcBinding* const* lastBindings_ = nullptr;
  int numBindings_ = 0;

 private:
  void GrowRequestLocked();
  int FetchLocked(NextKeyFunction nextKey, RowDecoder decoder, int* sizeAdded);
  int CallLocked(BufferInfo* buffer);
  int FailureLocked(int err, const Fid& tablet) const;
  void CountLocked(const ScanResponse& resp, uint64_t bytes);
  void AdvanceLocked(const ScanResponse& resp, const std::vector<ScannedRow>& rows,
                     NextKeyFunction nextKey);
  void QueueLocked(std::unique_ptr<BufferInfo> buffer);
  int PopulateFetchedRows(const ScanResponse& resp, BufferInfo* buffer, RowDecoder decoder) const;
  BufferInfo* DequeueLocked();
  void UpdateBufferInfo(BufferInfo* buffer, BufferInfo** usedUp);
  ScannedRow* CurrentRow() const;
  void BeginBuffer(BufferInfo* buffer);
  int TakeNextBuffer();
  void FetchAhead();
  bool HandOver();
  BufferInfo* AwaitHandOver();
  void FlushBeforeFetch();
  std::string name() const;

  ClusterClient* client_ = nullptr;
  Inode* inode_ = nullptr;
  std::shared_ptr<const currentUserInfo> user_;
  bool shouldFlush_ = false;
  bool shouldDecompress_ = false;
  bool isIndex_ = false;

  std::optional<PoolWork> fetchJob_;  // the consumer's
  std::atomic<bool> scanFinished_{false};

  // Between the consumer and his running job.
  std::mutex handOverMutex_;  // taken after fetchMutex_
  std::condition_variable handOver_;
  bool consumerWaits_ = false;
  bool fetchJobEnds_ = false;
  BufferInfo* handedOver_ = nullptr;

  // Guarded by fetchMutex_.
  ScanResponse scanResp_;
  BufferInfo* fetcherHead_ = nullptr;
  BufferInfo* fetcherTail_ = nullptr;
  int numScans_ = 0;
  bool schemaIsOld_ = false;
};

}  // namespace vorl::fs
