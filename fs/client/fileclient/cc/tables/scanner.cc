#include "fs/client/fileclient/cc/tables/scanner.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/reply_rows.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/random.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesScanner;

// The first replies are small and aren't fetched ahead: many scans want only a few rows.
constexpr int SmallFetches = 3;
constexpr uint32_t SmallReplyBytes = 64 << 10;
constexpr uint32_t LargeReplyBytes = 128 << 10;

// The low 16 bits tell the scanners of a process apart.
uint64_t NewClientId() {
  static std::atomic<uint32_t> globSeqNumber_ = [] {
    uint32_t first;
    GenerateRandomBlock(&first, sizeof first);
    return first;
  }();
  return (globSeqNumber_++ & 0xffff) | ScanaheadClientId;
}

}  // namespace

std::string Scanner::name() const {
  return inode_->name();
}

int Scanner::Init(ClusterClient* client, Inode* inode, const StringRef* startKey,
                  const StringRef* stopKey, const RowConstraint& constraint, bool shouldFlush,
                  bool shouldDecompress) {
  return InitInternal(client, inode, startKey, stopKey, constraint, shouldFlush, shouldDecompress,
                      /*streamsConsumer=*/false, 1, SmallReplyBytes);
}

int Scanner::InitInternal(ClusterClient* client, Inode* inode, const StringRef* startKey,
                          const StringRef* stopKey, const RowConstraint& constraint,
                          bool shouldFlush, bool shouldDecompress, bool streamsConsumer,
                          int maxNFetcherBuffer, unsigned long maxFetcherBufferSize) {
  client_ = client;
  inode_ = inode;
  GTRACE(Client, DEBUG, " -- Enter Scanner Init -- table %s", name());
  user_.Begin();
  clientId_ = NewClientId();
  shouldFlush_ = shouldFlush;
  shouldDecompress_ = shouldDecompress;
  isIndex_ = inode->PlainAttrs().filesubType == FSTKvIndexTable;
  maxNFetcherBuffer_ = maxNFetcherBuffer;
  maxFetcherBufferSize_ = maxFetcherBufferSize;
  expectedSize_ = SmallReplyBytes;

  scanReq_.set_startkey(startKey->ToString());
  scanReq_.set_endkey(stopKey->ToString());
  if (!stopKey->empty() && *stopKey == *startKey) scanReq_.mutable_endkey()->push_back('\0');
  *scanReq_.mutable_constraint() = constraint;
  scanReq_.set_bufsz(SmallReplyBytes);
  scanReq_.set_clientid(clientId_);
  if (streamsConsumer) scanReq_.set_streamsconsumer(true);
  const int err = client->AddCredentials(scanReq_.mutable_creds());
  fetchererr_ = err;
  scanFinished_ = err != 0;
  GTRACE(Client, DEBUG, " -- Exit Scanner Init -- table %s", name());
  return err;
}

int Scanner::Close() {
  scanFinished_ = true;
  if (fetchJob_) {
    GTRACE(Client, DEBUG, " -- Scanner Close -- table %s, waiting background thread to finish",
           name());
    fetchJob_.reset();
  }
  std::lock_guard<std::mutex> hold(fetchMutex_);
  GTRACE(Client, DEBUG, "Scanner Close called with buffered size %d",
         (binfo_ ? binfo_->size_ : 0) + fetcherBufferSize_);
  do {
    UpdateBufferInfo(DequeueLocked(), nullptr);
  } while (binfo_);
  return 0;
}

// Fetching.

bool Scanner::HasRoom() const {
  return numFetcherBuffer_ < maxNFetcherBuffer_ && fetcherBufferSize_ < maxFetcherBufferSize_;
}

void Scanner::FetchData(NextKeyFunction nextKey, RowDecoder decoder, int* sizeAddedToBuffer) {
  const ThreadIdentity user(user_.Renew());
  std::lock_guard<std::mutex> hold(fetchMutex_);
  int sizeAdded = 0;
  if (!HasRoom() || scanFinished_) {
    GTRACE(Client, DEBUG,
           "Exiting fetch data: Another thread already fetched rows, background refill not needed");
  } else if (const int err = CodeOf([&] { return FetchLocked(nextKey, decoder, &sizeAdded); })) {
    fetchererr_ = err;
    scanFinished_ = true;
  }
  if (sizeAddedToBuffer) *sizeAddedToBuffer = sizeAdded;
  GTRACE(Client, DEBUG, " -- Exit Scanner FetchData -- table %s, err %lld needsRefill %d", name(),
         fetchererr_.load(), HasRoom());
}

void Scanner::GrowRequestLocked() {
  if (numScans_ <= SmallFetches) ++numScans_;
  if (numScans_ > SmallFetches) {
    scanReq_.set_bufsz(LargeReplyBytes);
    scanReq_.clear_maxrows();
  } else if (isIndex_) {
    scanReq_.set_maxrows(numScans_ == 1 ? 128 : 512);
  }
}

int Scanner::FetchLocked(NextKeyFunction nextKey, RowDecoder decoder, int* sizeAdded) {
  const SlowOperation slow;
  GrowRequestLocked();
  auto buffer = std::make_unique<BufferInfo>();
  for (;;) {
    *scanReq_.mutable_filter() = filter_;
    const int err = CallLocked(buffer.get());
    if (scanFinished_) return 0;  // the scanner is being closed
    if (err) return err;
    if (scanResp_.has_nextkey() && scanResp_.nextkey() <= scanReq_.startkey()) {
      return FailureLocked(EIO, scanReq_.tablet());
    }
    if (scanResp_.has_filter()) filter_.MergeFrom(scanResp_.filter());
    CountLocked(scanResp_, buffer->size_);
    GTRACE(Client, DEBUG, "Scanner FetchData: Scan of table %s received %lld rows memoryadded %d",
           name(), scanResp_.rows_size(), buffer->size_);
    if (scanResp_.rows_size() > 0 || !scanResp_.has_nextkey()) break;
    GTRACE(Client, DEBUG,
           "Scanner FetchData: No data returned from current tablet during scan for table %s, "
           "moving to next one.",
           name());
    scanReq_.set_startkey(scanResp_.nextkey());
  }

  if (const int err = PopulateFetchedRows(scanResp_, buffer.get(), decoder)) {
    return FailureLocked(err, scanReq_.tablet());
  }
  AdvanceLocked(scanResp_, buffer->rows_, nextKey);
  *sizeAdded = buffer->totalMemUsage_;
  QueueLocked(std::move(buffer));
  if (!scanResp_.has_nextkey()) {
    GTRACE(Client, DEBUG, "Scanner FetchData: Finished scanning for table %s", name());
    if (!nextKey) scanFinished_ = true;
  }
  if (std::exchange(schemaIsOld_, false)) inode_->table().UpdateSchema();
  if (const uint64_t millis = slow.MillisIfSlow()) {
    GTRACE(Client, ERROR, "Scanner FetchData for table %s took %lld ms", name(), millis);
  }
  return 0;
}

// Gets one reply from the tablet that holds the start key, even if that has just split or moved.
int Scanner::CallLocked(BufferInfo* buffer) {
  TableState& table = inode_->table();
  TabletRef tablet;
  for (RetryPace pace; !scanFinished_;) {
    if (const int err = table.tablets().GetTabletEntry(scanReq_.startkey(), &tablet)) {
      GTRACE(Client, ERROR, "Unable to get tablet entry for table %s, Unexpected error: %s(%lld).",
             name(), STRERROR(err), err);
      return err;
    }
    scanReq_.set_schemaversion(table.schemaVersion());
    scanReq_.set_schemaversionpri(table.schemaVersionPri());
    GTRACE(Client, DEBUG, "Scanner FetchData: Sending ScanRPC for table %s with bufferSize %d ",
           name(), scanReq_.bufsz());
    if (const int err = client_->AddCredentials(scanReq_.mutable_creds())) return err;
    const Fid asked = tablet->fid;
    const int err =
        DBScanRPC(inode_, asked, &scanReq_, &scanResp_, &buffer->buffer_, &buffer->size_);
    GTRACE(Client, DEBUG, "Scanner FetchData: Received ScanRPC for table %s with bufferSize %d ",
           name(), buffer->size_);
    schemaIsOld_ |= scanResp_.schemaversionold();
    if (!IsTabletStale(err)) return err ? FailureLocked(err, asked) : 0;

    if (scanFinished_) break;  // a look-up might hold up the thread that closes the scanner
    const auto [lookupErr, isFinal] =
        table.tablets().FollowTablet(err, scanReq_.startkey(), &tablet, &pace);
    if (err == ERANGE) {
      GTRACE(Client, DEBUG, "Scanner FetchData: ERANGE during scan for table %s, trying again",
             name());
      continue;
    }
    if (lookupErr || isFinal) return FailureLocked(ESTALE, asked);
    GTRACE(Client, DEBUG,
           "Scanner FetchData: Got ESTALE during scan for table %s, trying again after refreshing "
           "tablet-map",
           name());
  }
  return ECANCELED;
}

// Logs a failure, and answers the code that the scan ends with. Callers rely on the codes' signs.
int Scanner::FailureLocked(int err, const Fid& tablet) const {
  switch (err) {
    case EINVAL:
      if (!inode_->table().json()) {
        GTRACE(Client, ERROR,
               "Invalid Scan Request for table %s. Terminating Scan on tablet %llu.%llu.%llu",
               name(), FID_ARGS(tablet));
      }
      return -err;
    case EFBIG:
      return -err;
    case EOPNOTSUPP:
      GTRACE(Client, ERROR,
             "Scanner initialization failed since bulkload attribute is set on the table");
      return -err;
    default:
      GTRACE(Client, ERROR,
             "Failed scanner initialization for table %s, Unexpected error: %s(%lld) for fid "
             "%llu.%llu.%llu",
             name(), STRERROR(err), err, FID_ARGS(tablet));
      return err == EACCES ? -err : err;
  }
}

void Scanner::CountLocked(const ScanResponse& resp, uint64_t bytes) {
  clientStats().client.scannumrows += resp.rows_size();
  clientStats().client.scannumrowsprocessed += resp.numrowsprocessed();
  nemptyscans_ = resp.rows().empty() ? nemptyscans_ + 1 : 0;
  expectedSize_ = resp.rows().empty() ? 0 : bytes;
}

// Moves the start key behind the rows of the reply.
//
// A scan without an end must stay within its range, whatever keys a reply has: once outside, it
// would never find a row again.
void Scanner::AdvanceLocked(const ScanResponse& resp, const std::vector<ScannedRow>& rows,
                            NextKeyFunction nextKey) {
  const auto isAhead = [this](std::string_view key) {
    return RangeHolds(scanReq_.startkey(), scanReq_.endkey(), key);
  };
  if (resp.has_nextkey() && (!nextKey || isAhead(resp.nextkey()))) {
    scanReq_.set_startkey(resp.nextkey());
    return;
  }
  const auto last = std::find_if(rows.rbegin(), rows.rend(),
                                 [&](const ScannedRow& row) { return isAhead(row.key().view()); });
  if (!nextKey || last == rows.rend()) return;
  StringRef next;
  nextKey(last->key(), &next);
  const std::unique_ptr<const char[]> nextBytes(next.data_);
  scanReq_.set_startkey(next.ToString());
  GTRACE(Client, DEBUG, "StartKey:[%s]", Printable(scanReq_.startkey()));
}

void Scanner::QueueLocked(std::unique_ptr<BufferInfo> buffer) {
  ++numFetcherBuffer_;
  fetcherBufferSize_ += buffer->size_;
  BufferInfo* const queued = buffer.release();
  (fetcherTail_ ? fetcherTail_->bnext_ : fetcherHead_) = queued;
  fetcherTail_ = queued;
}

void Scanner::UpdateScanAheadBuffer(const ScanResponse* resp, iovec* payload,
                                    NextKeyFunction nextKey, RowDecoder decoder,
                                    int* sizeAddedToBuffer) {
  std::lock_guard<std::mutex> hold(fetchMutex_);
  CountLocked(*resp, payload->iov_len);
  GTRACE(Client, DEBUG,
         "UpdateScanAheadBuffer: Scan of table %s received %lld rows %llu numRowsProcessed", name(),
         resp->rows_size(), resp->numrowsprocessed());
  int sizeAdded = 0;
  if (resp->rows().empty()) {
    GTRACE(Client, DEBUG, "UpdateScanAheadBuffer: %d rows fetched, ignore updating buffer.", 0);
    AdvanceLocked(*resp, {}, nextKey);
  } else {
    auto buffer = std::make_unique<BufferInfo>();
    buffer->buffer_.reset(static_cast<char*>(payload->iov_base));
    buffer->size_ = payload->iov_len;
    *payload = {};
    const int err = CodeOf([&] {
      if (ReplyRows::LengthOf(*resp) != buffer->size_) return EIO;
      if (const int failure = PopulateFetchedRows(*resp, buffer.get(), decoder)) return failure;
      AdvanceLocked(*resp, buffer->rows_, nextKey);
      sizeAdded = buffer->totalMemUsage_;
      QueueLocked(std::move(buffer));
      return 0;
    });
    if (err && !fetchererr_) fetchererr_ = FailureLocked(err, scanReq_.tablet());
    if (err) scanFinished_ = true;
  }
  if (sizeAddedToBuffer) *sizeAddedToBuffer = sizeAdded;
}

// Consuming.

Scanner::BufferInfo* Scanner::DequeueLocked() {
  BufferInfo* const first = fetcherHead_;
  if (!first) return nullptr;
  fetcherHead_ = std::exchange(first->bnext_, nullptr);
  if (!fetcherHead_) fetcherTail_ = nullptr;
  --numFetcherBuffer_;
  fetcherBufferSize_ -= first->size_;
  return first;
}

void Scanner::UpdateBufferInfo(BufferInfo* buffer, BufferInfo** usedUp) {
  BufferInfo* const old = std::exchange(binfo_, buffer);
  rowIterator_ = 0;
  if (old && usedUp) {
    old->bnext_ = std::exchange(*usedUp, old);
  } else {
    delete old;
  }
}

ScannedRow* Scanner::CurrentRow() const {
  return binfo_ && rowIterator_ < binfo_->rows_.size() ? &binfo_->rows_[rowIterator_] : nullptr;
}

// Has buffered rows sent, so that the next fetch finds them. Runs on the consumer's thread while no
// fetch is under way: a fetch on the pool would wait for other work of the same pool. Waits only
// for rows that the scan may still come to, for others may lie on a hung server.
void Scanner::FlushBeforeFetch() {
  if (!shouldFlush_ || scanFinished_) return;
  GTRACE(Client, DEBUG, "Scanner FetchData: Flush before fetch for table %s", name());
  inode_->table().puts().DrainPutBuffers(scanReq_.startkey(), scanReq_.endkey(),
                                         /*awaitsCallbacks=*/false);
}

// Runs on g_ScanQueue, and goes on for as long as the consumer waits for replies. To start a
// new job for each reply would cost two more wake-ups, during which the server is idle.
void Scanner::FetchAhead() {
  do {
    FetchData();
  } while (HandOver());
}

// Passes the fetched reply to the consumer, if the consumer waits and the job may go on. False if
// the job must end: then the consumer finds the reply in the queue, or the error in fetchererr_.
bool Scanner::HandOver() {
  std::unique_lock<std::mutex> lock(fetchMutex_);
  // The job also ends if the next fetch needs a flush, for which the consumer's thread is there,
  // and if other work waits for a thread of the pool.
  const bool goesOn = fetcherHead_ && !scanFinished_ && !shouldFlush_ && !g_ScanQueue.HasQueued();
  std::unique_lock<std::mutex> handOverLock(handOverMutex_);
  const bool taken = goesOn && std::exchange(consumerWaits_, false);
  if (taken) handedOver_ = DequeueLocked();
  fetchJobEnds_ = !taken;
  handOverLock.unlock();
  lock.unlock();
  handOver_.notify_one();
  return taken;
}

// Waits for the next reply from the running job. Null if the job ends instead.
Scanner::BufferInfo* Scanner::AwaitHandOver() {
  const WriteQueue::BlockingScope blocking;
  std::unique_lock<std::mutex> lock(handOverMutex_);
  consumerWaits_ = true;
  handOver_.wait(lock, [this] { return handedOver_ || fetchJobEnds_; });
  consumerWaits_ = false;
  return std::exchange(handedOver_, nullptr);
}

void Scanner::BeginBuffer(BufferInfo* buffer) {
  UpdateBufferInfo(buffer, nullptr);
  GTRACE(Client, DEBUG,
         " -- Scanner Next Got New Buffer -- table %s, Error = %s(%lld), totalRows = %lld, "
         "bufferSize = %lld",
         name(), STRERROR(0), 0, buffer->rows_.size(), buffer->size_);
}

int Scanner::TakeNextBuffer() {
  user_.Renew();
  if (fetchJob_) {
    GTRACE(Client, DEBUG, "Scanner::Next() waiting for scanRPC");
    if (BufferInfo* const next = AwaitHandOver()) {
      BeginBuffer(next);
      return 0;
    }
    fetchJob_.reset();
  }
  std::unique_lock<std::mutex> lock(fetchMutex_);
  if (!fetcherHead_ && !scanFinished_) {
    lock.unlock();
    GTRACE(Client, DEBUG, "Scanner::Next() calling scanRPC");
    FlushBeforeFetch();
    FetchData();
    lock.lock();
  }
  if (fetchererr_ || !fetcherHead_) return fetchererr_;
  BufferInfo* const next = DequeueLocked();
  const bool fetchesAhead = numScans_ > SmallFetches && !scanFinished_;
  const ServerOfCid server = {client_, scanReq_.tablet().cid()};
  lock.unlock();
  BeginBuffer(next);

  if (fetchesAhead && !g_ScanQueue.IsFull(WriteQueue::Tables, server())) {
    FlushBeforeFetch();
    fetchJobEnds_ = false;
    // FetchData() binds the scan's user for each fetch. If the job's thread acted for him, too,
    // FetchData() would take over the grant that he has now, though he may have a newer one by
    // then.
    fetchJob_.emplace([this] { FetchAhead(); },
                      PoolTerms{.server = server, .user = nullptr, .pool = g_ScanQueue});
  }
  return 0;
}

int Scanner::Next(int numRows, std::span<ScannedRow>* rows) {
  GTRACE(Client, DEBUG, " -- Enter Scanner Next -- table %s, numRows = %lld", name(), numRows);
  const int err = CurrentRow() ? 0 : TakeNextBuffer();
  *rows = {};
  if (ScannedRow* const first = CurrentRow(); first && numRows > 0) {
    *rows = {first, std::min<size_t>(numRows, binfo_->rows_.size() - rowIterator_)};
    rowIterator_ += rows->size();
  }
  GTRACE(Client, DEBUG,
         " -- Exit Scanner Next -- table %s, Error = %s(%lld), retRows = %lld, numRows = %lld",
         name(), STRERROR(err), err, rows->size(), numRows);
  return err;
}

int Scanner::Next(int numRows, ScannedRow* rows, int* retRows) {
  std::span<ScannedRow> found;
  const int err = Next(numRows, &found);
  std::copy(found.begin(), found.end(), rows);
  *retRows = found.size();
  return err;
}

int Scanner::GetRowFromBuffer(ScannedRow** row, int* bufferMemFreed, BufferInfo** usedUp) {
  GTRACE(Client, DEBUG,
         " -- Enter GetRowFromBuffer -- table %s, rowIterator at %d and totalRows %d", name(),
         rowIterator_, binfo_ ? binfo_->rows_.size() : 0);
  int freed = 0;
  std::unique_lock<std::mutex> lock(fetchMutex_, std::defer_lock);
  if (!CurrentRow() && lock.try_lock()) {
    do {
      if (binfo_) freed += binfo_->totalMemUsage_;
      UpdateBufferInfo(DequeueLocked(), usedUp);
    } while (binfo_ && binfo_->rows_.empty());
  }
  *row = CurrentRow();
  const int err = *row ? 0 : fetchererr_.load();
  if (bufferMemFreed) *bufferMemFreed = freed;
  GTRACE(Client, DEBUG,
         " -- Exit GetRowFromBuffer Poll -- table %s, Error = %s(%lld), rowIterator at %d and "
         "totalRows %d",
         name(), STRERROR(err), err, rowIterator_, binfo_ ? binfo_->rows_.size() : 0);
  return err;
}

int Scanner::MemoryUsage() {
  std::lock_guard<std::mutex> hold(fetchMutex_);
  uint64_t bytes = binfo_ ? binfo_->totalMemUsage_ : 0;
  for (const BufferInfo* b = fetcherHead_; b; b = b->bnext_) bytes += b->totalMemUsage_;
  return bytes;
}

}  // namespace vorl::fs
