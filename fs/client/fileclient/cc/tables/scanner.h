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

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"
#include "fs/common/arena.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {

class ClusterClient;
class JsonRecord;
class RpcBinding;

// Reads a range of keys, tablet after tablet, as the user who began the scan. From the fourth reply
// on, it fetches the next reply while its consumer is still busy with the last one.
//
// One thread at a time consumes the rows and closes the scanner. For a table, that thread calls
// Next(). For a stream, other threads fetch the replies, and the consumer takes the rows with
// GetRowFromBuffer(). The table must stay open until Close() has returned.
class Scanner {
 public:
  // One reply.
  struct BufferInfo {
    std::unique_ptr<char[]> buffer_;
    uint64_t size_ = 0;  // the bytes that came, before they were decompressed
    uint64_t totalMemUsage_ = 0;
    Arena scratchMem_{ArenaDbg::TagPrefetchScanner};
    std::vector<ScannedRow> rows_;
    BufferInfo* bnext_ = nullptr;
  };
  // Sets `next` to the key behind `key`, from new[].
  using NextKeyFunction = void (*)(const StringRef& key, StringRef* next);
  // Decodes a row. The answer becomes the row's `err`. What this allocates may lie in the arena.
  using RowDecoder = int (*)(Inode* inode, Arena* arena, ScannedRow* row);

  Scanner() = default;
  ~Scanner() { Close(); }

  // The scan ends before the stop key, but if that is the start key, too, it reads this one row. An
  // empty stop key is the table's end. Fails only if the user has no credentials.
  int Init(ClusterClient* client, Inode* inode, const StringRef* startKey, const StringRef* stopKey,
           const RowConstraint& constraint, bool shouldFlush, bool shouldDecompress);
  int InitInternal(ClusterClient* client, Inode* inode, const StringRef* startKey,
                   const StringRef* stopKey, const RowConstraint& constraint, bool shouldFlush,
                   bool shouldDecompress, bool streamsConsumer, int maxNFetcherBuffer,
                   unsigned long maxFetcherBufferSize);
  // Waits for a fetch that is under way, and frees all rows. Always answers 0.
  int Close();

  // Gives up to `numRows` rows of one reply, which are good until the next call, or none at the
  // end. An error comes without rows, and again at each later call.
  int Next(int numRows, std::span<ScannedRow>* rows);
  int Next(int numRows, ScannedRow* rows, int* retRows);
  // Gives the next row as a document, which lies in the arena. Null at the end and after a failure:
  // `err` tells which. Defined in tableops/json_read.cc.
  JsonRecord* jsonScanNext(Arena* arena, int* err = nullptr);

  // The next functions are for streams. Any argument but the reply and its payload may be null.

  // Fetches one reply with rows, unless enough replies wait for the consumer. With `nextKey` the
  // scan has no end: it goes on behind the last row. An error is stored in fetchererr_.
  void FetchData(NextKeyFunction nextKey = nullptr, RowDecoder decoder = nullptr,
                 int* sizeAddedToBuffer = nullptr);
  // Like FetchData(), but takes a reply to scanReq_ that the caller has fetched itself, in one
  // request for several scanners. If the reply has rows, takes over the payload, which must be from
  // new[]. If the payload doesn't fit the reply, the error is EIO.
  void UpdateScanAheadBuffer(const ScanResponse* resp, iovec* payload, NextKeyFunction nextKey,
                             RowDecoder decoder, int* sizeAddedToBuffer);
  // Gives the next row, or null if none has been fetched yet, and never waits. If you take the row,
  // advance rowIterator_. Replies that are used up go to the head of the list `*usedUp`, for the
  // caller to delete.
  int GetRowFromBuffer(ScannedRow** row, int* bufferMemFreed, BufferInfo** usedUp);
  int MemoryUsage();
  // Whether there is room for another reply. Call it only when you may use the fields below that
  // fetchMutex_ guards.
  bool HasRoom() const;
  ClusterClient* getClient() const { return client_; }

  FilterMsg filter_;  // set before the first fetch; then it gathers the servers' state
  uint64_t clientId_ = 0;

  // Only the consumer uses these two: the reply that it reads, and the next row there.
  BufferInfo* binfo_ = nullptr;
  uint32_t rowIterator_ = 0;

  std::atomic<int> fetchererr_{0};  // the first error stays

  // Held for a whole fetch, also while it waits for a server. Guards the fields down to `private`.
  //
  // Streams also use these fields without the mutex, when no fetch can run: a work item that has
  // taken a partition does so between its fetches. If no work item has it, a thread that holds
  // listenerMtx_ may do so.
  std::mutex fetchMutex_;
  ScanRequest scanReq_;
  int numFetcherBuffer_ = 0;
  int maxNFetcherBuffer_ = 0;
  uint64_t fetcherBufferSize_ = 0;
  uint64_t maxFetcherBufferSize_ = 0;
  int nemptyscans_ = 0;  // the number of replies without rows since the last one with rows
  int expectedSize_ = 0;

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
  LastingUser user_;
  bool shouldFlush_ = false;
  bool shouldDecompress_ = false;
  bool isIndex_ = false;

  std::optional<PoolWork> fetchJob_;  // used by the consumer only
  std::atomic<bool> scanFinished_{false};

  // The members down to handedOver_ pass replies from the running fetchJob_ to the consumer.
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
