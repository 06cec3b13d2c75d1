// One buffer's rows, from their arrival to their callbacks.

#include "fs/client/fileclient/cc/tables/put_buffer.h"

#include <endian.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <list>
#include <memory>
#include <span>
#include <utility>

#include "fs/client/fileclient/cc/core/busy_mark.h"
#include "fs/client/fileclient/cc/data/kept_messages.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/put_buffers.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/user_database.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesPutBuffer;

// Sorts rows by key. Rows of one key keep their order.
void SortRows(std::vector<DbClntPutBuffer::Row>* rows) {
  struct Sorted {
    uint64_t head;  // the key's first bytes decide most comparisons
    std::string_view key;
    uint32_t arrival;
    DbClntPutBuffer::Row row;
  };
  std::vector<Sorted> sorted;
  sorted.reserve(rows->size());
  for (const DbClntPutBuffer::Row& row : *rows) {
    const std::string_view key = row.put->getKey()->view();
    uint64_t head = 0;
    if (!key.empty()) memcpy(&head, key.data(), std::min(key.size(), sizeof head));
    sorted.push_back({be64toh(head), key, static_cast<uint32_t>(sorted.size()), row});
  }
  std::sort(sorted.begin(), sorted.end(), [](const Sorted& a, const Sorted& b) {
    if (a.head != b.head) return a.head < b.head;
    const int order = a.key.compare(b.key);
    return order != 0 ? order < 0 : a.arrival < b.arrival;
  });
  for (size_t i = 0; i < sorted.size(); ++i) (*rows)[i] = sorted[i].row;
}

void TellIfSlow(const SlowOperation& timer, Inode* table) {
  if (const uint64_t millis = timer.MillisIfSlow()) {
    GTRACE(Client, ERROR, "FlushPut for table %s took %lld ms", table->name(), millis);
  }
}

using ThreadsMessages = KeptMessages<PutRequest, PutResponse>;

// One request: a run of the sorted rows.
struct BatchedPutOp {
  size_t startRow = 0;
  size_t startOffset = 0;  // in the payload
  size_t endOffset = 0;
  TabletRef tablet;
  PutRequest* request = nullptr;
};

// Sends rows to their servers: those of a buffer, perhaps with those of other buffers for the same
// tablet. Lives on the stack of the thread that does so.
class Flush {
 public:
  using Row = DbClntPutBuffer::Row;

  Flush(DbClntPutBuffer* buffer, std::vector<Row>* rows)
      : buffer_(*buffer), rows_(*rows), inode_(buffer->owner->table()), table_(inode_->table()) {}

  int Run(JNIEnv* env);
  // Sends all rows in one request, and only once. This sorts them. After 0, call HasStored() for
  // each.
  int RunOnce(JNIEnv* env);
  bool HasStored(int row) const { return reply_.rowstatus(row) == 0; }
  bool schemaIsOld() const { return schemaIsOld_; }

 private:
  int PreparePutRequest(JNIEnv* env);
  int Finish(BatchedPutOp* op);
  int Send(const BatchedPutOp& op);
  int CheckRowStatuses(const BatchedPutOp& op) const;
  int Split(const BatchedPutOp& op);
  std::string_view KeyOf(const BatchedPutOp& op, int row) const {
    return rows_[op.startRow + row].put->getKey()->view();
  }
  TabletCache::Followed Relocate(BatchedPutOp* op, int status, RetryPace* pace = nullptr);
  int RequestFailed(const BatchedPutOp& op, int err) const;
  std::string TextOf(int err) const;

  DbClntPutBuffer& buffer_;
  std::vector<Row>& rows_;
  Inode* const inode_;
  TableState& table_;
  PageSink payload_;
  // The next two are lists, because an empty list needs no memory.
  std::list<BatchedPutOp> ops_;     // still to be sent
  std::list<PutRequest> requests_;  // of the ops that Split() has made
  PutRequest request_;              // has all rows
  PutResponse reply_;
  RetryPace pace_;
  bool schemaIsOld_ = false;
};

int Flush::Run(JNIEnv* env) {
  if (rows_.empty()) return 0;  // there was no memory for its first row
  ThreadsMessages::Take(&request_, &reply_);
  int err = PreparePutRequest(env);
  if (err) {
    GTRACE(Client, ERROR, "Failed to prepare put request for table %s", inode_->name());
  } else {
    ops_.push_back({0, 0, payload_.size(), buffer_.tablet, &request_});
  }
  for (; err == 0 && !ops_.empty(); ops_.pop_front()) err = Finish(&ops_.front());
  if (err == 0) ThreadsMessages::Keep(&request_, &reply_);
  err = JudgeTableError(inode_, err);
  if (err == ESTALE) table_.client()->fidCache_->ForgetStale(inode_->name(), table_.fid());
  return err;
}

int Flush::RunOnce(JNIEnv* env) {
  const SlowOperation timer;
  if (const int err = PreparePutRequest(env)) return err;
  if (const int err = Send({0, 0, payload_.size(), buffer_.tablet, &request_})) return err;
  TellIfSlow(timer, inode_);
  inode_->RaiseLastUpdateTime(reply_.putts());
  return reply_.rowstatus_size() == std::ssize(rows_) ? 0 : EINVAL;
}

int Flush::PreparePutRequest(JNIEnv* env) {
  // Even if the flush fails, the rows need this for their callbacks.
  for (const auto& row : rows_) row.put->setEnv(env);
  int err = CodeOf([&] { return SortRows(&rows_), 0; });
  RowWriter writer(&payload_, table_.json());
  for (size_t i = 0; err == 0 && i < rows_.size(); ++i) {
    err = CodeOf([&] { return writer.Add(rows_[i].put, request_.add_compressedrows()); });
  }
  return err;
}

// Sends an op until the server has taken its rows. If it has taken only some, Split() makes new ops
// of the others.
int Flush::Finish(BatchedPutOp* op) {
  BusyMark busyTablet(table_.client()->cidCache_.busyPlaces());
  for (;;) {
    if (const int err = Send(*op); err == ESTALE) {
      const Fid stale = op->tablet->fid;
      const auto [lookupErr, isFinal] = Relocate(op, err, &pace_);
      if (lookupErr) return lookupErr;
      if (isFinal) return RequestFailed(*op, err);
      GTRACE(Client, DEBUG,
             "FlushPut: Table %s, old tablet %llu.%llu.%llu, Retrying op again with updated "
             "tablet%llu.%llu.%llu",
             inode_->name(), FID_ARGS(stale), FID_ARGS(op->tablet->fid));
      continue;
    } else if (err) {
      return RequestFailed(*op, err);
    }
    if (const int err = CheckRowStatuses(*op)) return err;

    const auto& statuses = reply_.rowstatus();
    const int rows = statuses.size();
    const int written = std::count(statuses.begin(), statuses.end(), 0);
    const int busy = std::count(statuses.begin(), statuses.end(), EAGAIN);
    GTRACE(
        Client, DEBUG,
        "FlushPut: table %s, tablet %llu.%llu.%llu, [success = %lld, retry = %lld, erange = %lld "
        "] rows = %lld",
        inode_->name(), FID_ARGS(op->tablet->fid), written, busy, rows - written - busy, rows);
    if (written > 0) {
      pace_.Progress();
      inode_->RaiseLastUpdateTime(reply_.putts());
      return written == rows ? 0 : Split(*op);
    }
    busyTablet.Set(op->tablet->fid.cid(), op->tablet->fid.cinum());
    if (statuses[0] == ERANGE) {
      if (const int err = Relocate(op, ERANGE, &pace_).err) return err;
    } else {
      busy == rows ? pace_.Pause() : pace_.Relocated();
    }
  }
}

int Flush::Send(const BatchedPutOp& op) {
  PutRequest* const request = op.request;
  GTRACE(Client, DEBUG, "FlushPut: Sending putrequest op = %p, tablet %llu.%llu.%llu, rows = %lld",
         &op, FID_ARGS(op.tablet->fid), request->compressedrows_size());
  *request->mutable_creds() = buffer_.creds;
  request->set_isreplop(buffer_.isGateway);
  request->set_schemaversion(table_.schemaVersion());
  reply_.Clear();
  const int err = DBPutRPC(inode_, op.tablet->fid, request, &reply_,
                           payload_.Slice(op.startOffset, op.endOffset));
  schemaIsOld_ |= reply_.schemaversionold();
  return err;
}

// If this answers 0, the reply has a status for each row, which is 0, EAGAIN or ERANGE.
int Flush::CheckRowStatuses(const BatchedPutOp& op) const {
  const Fid& tablet = op.tablet->fid;
  if (reply_.rowstatus_size() != op.request->compressedrows_size()) {
    GTRACE(Client, ERROR,
           "Invalid put response for table %s, tablet %llu.%llu.%llu, rows  = %lld, acks = %lld",
           inode_->name(), FID_ARGS(tablet), op.request->compressedrows_size(),
           reply_.rowstatus_size());
    return -EINVAL;
  }
  for (int row = 0; row < reply_.rowstatus_size(); ++row) {
    const int status = reply_.rowstatus(row);
    if (status == 0 || status == EAGAIN || status == ERANGE) continue;
    if (status == EACCES) {
      GTRACE(Client, ERROR,
             "Put failed for table %s, error = %s, tablet %llu.%llu.%llu, Row = %lld",
             inode_->name(), TextOf(status), FID_ARGS(tablet), row);
    } else if (status == EINVAL) {
      GTRACE(Client, ERROR, "Invalid Put request for table %s,  tablet %llu.%llu.%llu, Row = %lld.",
             inode_->name(), FID_ARGS(tablet), row);
    } else {
      GTRACE(Client, ERROR,
             "Table %s, tablet %llu.%llu.%llu, unknown status %lld received for row #%lld",
             inode_->name(), FID_ARGS(tablet), status, row);
    }
    const int err = status == EACCES ? EACCES : EINVAL;
    GTRACE(Client, ERROR, "FlushPut: FATAL error for table %s, tablet %llu.%llu.%llu, error = %lld",
           inode_->name(), FID_ARGS(tablet), err);
    return err;
  }
  return 0;
}

// Makes a new op of each run of rows that weren't written. The run's first row tells to which
// tablet it goes. If a row was written, but an earlier row of the same key wasn't, both are sent
// again: alone, the earlier one would undo the later one.
int Flush::Split(const BatchedPutOp& op) {
  BatchedPutOp* run = nullptr;
  size_t offset = op.startOffset;
  for (int i = 0; i < reply_.rowstatus_size(); ++i) {
    const CompressedRow& row = op.request->compressedrows(i);
    const size_t start = std::exchange(offset, offset + row.payloadlength());
    if (reply_.rowstatus(i) == 0 && !(run && KeyOf(op, i) == KeyOf(op, i - 1))) {
      run = nullptr;
      continue;
    }
    const bool begins = !run;
    if (begins) {
      run = &ops_.emplace_back();
      *run = {op.startRow + i, start, start, op.tablet, &requests_.emplace_back()};
    }
    *run->request->add_compressedrows() = row;
    run->endOffset = offset;
    if (!begins || reply_.rowstatus(i) != ERANGE) continue;
    if (const int err = Relocate(run, ERANGE).err) return err;
  }
  return 0;
}

TabletCache::Followed Flush::Relocate(BatchedPutOp* op, int status, RetryPace* pace) {
  const SendsBuffered waits;
  return table_.tablets().FollowTablet(status, KeyOf(*op, 0), &op->tablet, pace);
}

int Flush::RequestFailed(const BatchedPutOp& op, int err) const {
  if (err == EOPNOTSUPP) {
    GTRACE(Client, ERROR,
           "Cannot perform put operation since the bulkload attribute is set on the table");
  }
  GTRACE(Client, ERROR,
         "Error in PutRPC for table %s, error = %s, tablet %llu.%llu.%llu, periodicFlush = %lld",
         inode_->name(), TextOf(err), FID_ARGS(op.tablet->fid), 1);
  return err;
}

std::string Flush::TextOf(int err) const {
  return ErrorString(inode_, GetUserName(buffer_.creds.uid()), err,
                     reply_.has_accessresp() ? &reply_.accessresp() : nullptr);
}

}  // namespace

DbClntPutBuffer::DbClntPutBuffer(PutBuffers* owner)
    : owner(owner), writer(*owner->table()->table().client()) {
  flow = owner;
}

bool DbClntPutBuffer::shouldFlush(uint64_t needed, size_t descriptor, bool encodedElsewhere) const {
  if (!writer.IsCaller(*owner->table()->table().client())) return true;
  if (encodedElsewhere != isGateway) return true;
  if (descriptorBytes + descriptor > MaxRowsInMessage || bytesUsed + needed > MaxRowSize) {
    return true;
  }
  const uint64_t target = TARGET_PUTBUFFER_SIZE.load(std::memory_order_relaxed);
  return needed > target ? hasLargeRow : bytesUsed + needed > target;
}

void DbClntPutBuffer::MakeRoom(std::span<ApiCommonPut* const> more) {
  const size_t needed = rows.size() + more.size();
  if (needed > rows.capacity()) rows.reserve(std::max(needed, 2 * rows.capacity()));
  followers.reserve(rows.capacity());
  if (!isGateway) return;
  for (ApiCommonPut* row : more) {
    const uint64_t stream = row->getARow()->streamId;
    if (std::count(streams.begin(), streams.end(), stream) == 0) streams.push_back(stream);
  }
}

// An ordinary row changes only the three members that share a cache line.
void DbClntPutBuffer::AddRow(const Row& row, uint64_t size, size_t descriptor, bool callerWaits) {
  rows.push_back(row);
  bytesUsed += size;
  descriptorBytes += descriptor;
  const uint64_t target = TARGET_PUTBUFFER_SIZE.load(std::memory_order_relaxed);
  if (size > target) hasLargeRow = true;
  if (!isGateway && !hasUnheardRow && !callerWaits && !row.put->isCalledBack()) {
    hasUnheardRow = true;
  }
}

void DbClntPutBuffer::FitRangeToRows() {
  if (rows.empty()) return;
  std::string_view least = rows.front().put->getKey()->view(), greatest = least;
  for (const Row& row : rows) {
    const std::string_view key = row.put->getKey()->view();
    if (key < least) least = key;
    if (greatest < key) greatest = key;
  }
  CodeOf([&] {
    startKey = least;
    std::string end;
    end.reserve(greatest.size() + 1);
    end.append(greatest).push_back('\0');  // the first key behind the greatest
    endKey = std::move(end);
    return 0;
  });
}

// In a buffer of its own, the row waits for no other key, and hears of no other row's failure. It
// gives that up if one of these is true:
// - The caller waits. Its answer is also for what its user has buffered here.
// - The row would have to wait for this buffer anyway, because it belongs to a feed or has no other
//   key.
bool DbClntPutBuffer::ShouldTakeOnlyRow(const Row& row, bool callerWaits) const {
  return callerWaits || !feed.empty() ||
         std::all_of(rows.begin(), rows.end(), [&](const Row& r) { return r.key == row.key; });
}

void DbClntPutBuffer::MoveToThisThread(size_t awaited) {
  const bool waits = awaited > 0;
  if (state >= Leaving || (numAwaited > 0 && !waits)) return;
  flow = waits || !WorkerPool::IsWorker() ? WorkerPool::FlowOfThisThread(waits)
                                          : owner->FlowOfWorkers();
  numAwaited = awaited;
  isIdle = false;
}

ServerName DbClntPutBuffer::Server() {
  const Fid& fid = tablet->fid;
  const ServerName server = ServerOfCid{owner->table()->iTab()->client(), fid.cid(), fid.cinum()}();
  return state < Answered ? server : CallbacksOf(owner, server);
}

void DbClntPutBuffer::Run(JNIEnv** env) {
  if (isSentByCaller) return WriteBuffer::Run(env);
  if (!*env) *env = GetJniEnv();
  if (state == Answered) return End(*env);
  owner->NoteStart(this);
  rider ? SendWithRiders(*env) : WriteBuffer::Run(env);
}

int DbClntPutBuffer::FlushWrite(JNIEnv** env) {
  const SlowOperation timer;
  const ThreadIdentity identity(writer.user());
  int err = 0;
  {
    Flush flush(this, unstored.empty() ? &rows : &unstored);
    err = CodeOf([&] { return flush.Run(*env); });
    schemaIsOld = flush.schemaIsOld();
  }
  if (err == ENOMEM) FreeSparePages();  // the payload of the flush has become spare pages by now
  owner->NoteAnswer(this, err);
  if (!err) TellIfSlow(timer, owner->table());
  return err;
}

void DbClntPutBuffer::Free(JNIEnv* env) {
  uncalledBytes == 0 ? End(env) : void(g_CallbackPool.Enq(this, WriteQueue::Tables));
}

void DbClntPutBuffer::End(JNIEnv* env) {
  CodeOf([&] {
    CallBack(env);
    const ThreadIdentity identity(writer.user());
    if (schemaIsOld) owner->table()->table().UpdateSchemaUnlessUnderWay();
    return 0;
  });
  owner->MarkPutBufferClean(this);
}

void DbClntPutBuffer::ReleaseRows() {
  bool isBrief = !isGateway;
  uint64_t numCells = 0;
  for (Row& row : rows) {
    isBrief = isBrief && row.put->hasBriefCallBack();
    if (!isBrief) numCells += row.put->getNumCells();
    if (isGateway || row.put->isCalledBack()) continue;
    row.put->releaseInternalReference();
    if (!row.put->shouldBeFreedDuringFlush()) row.put = nullptr;
  }
  // Even one small row takes some KiB, and each row of Java much more than its bytes.
  if (isBrief) return;
  uncalledBytes = bytesUsed + 4096 + 256 * rows.size();
  heapBytes = bytesUsed + 4096 + std::max<uint64_t>(256 * rows.size(), 100 * numCells);
}

void DbClntPutBuffer::CallBack(JNIEnv* env) {
  const PutBuffers::InCallback inCallback;
  // If a callback binds another user to this thread, that ends with this function.
  const ThreadIdentity forCallbacks(writer.user());
  ApiCommonPut *first = nullptr, *last = nullptr;
  for (Row& row : rows) {
    if (!row.put) continue;
    row.put->setEnv(env);
    if (row.put->isCalledBack()) {
      last ? last->setNext(row.put) : void(first = row.put);
      last = row.put;
    }
    // The callback may free a row that doesn't belong to this buffer.
    if (!row.put->shouldBeFreedDuringFlush()) row.put = nullptr;
  }
  if (last) last->setNext(nullptr);
  if (first) first->callBack(flushError);
  const auto end = std::partition(rows.begin(), rows.end(), [](const Row& row) { return row.put; });
  const std::span<const Row> owned(rows.begin(), end);
  // One loop for all of this would make Java's puts slower by a tenth.
  for (const Row& row : owned) row.put->releaseAsyncBufferedInternalReference();
  if (isGateway) {
    for (const Row& row : owned) row.put->gatewayCallback(flushError);
  }
  for (const Row& row : owned) delete row.put;
}

void DbClntPutBuffer::SendWithRiders(JNIEnv* env) {
  const ThreadIdentity identity(writer.user());
  std::vector<Row> sent;  // `key` is the address of the row's buffer
  Flush flush(this, &sent);
  const int err = CodeOf([&] {
    for (auto* buffer = this; buffer; buffer = buffer->rider) {
      buffer->unstored.reserve(buffer->rows.size());  // after the reply, that mustn't fail
      for (const Row& row : buffer->rows) {
        sent.push_back({row.put, reinterpret_cast<uintptr_t>(buffer)});
      }
    }
    return flush.RunOnce(env);
  });
  const auto keyOf = [](const Row& row) { return row.put->getKey()->view(); };
  for (size_t i = 0; !err && i < sent.size(); ++i) {
    auto& again = reinterpret_cast<DbClntPutBuffer*>(sent[i].key)->unstored;
    // An earlier row of the same key would undo this one.
    const bool isBehind = !again.empty() && keyOf(again.back()) == keyOf(sent[i]);
    if (isBehind || !flush.HasStored(i)) again.push_back(sent[i]);
  }
  // What the server hasn't stored is queued before the first callback: that may wait for all rows
  // of the table.
  DbClntPutBuffer* stored = this;
  for (DbClntPutBuffer** place = &stored; DbClntPutBuffer* const buffer = *place;) {
    if (!err && buffer->unstored.empty()) {
      place = &buffer->rider;
    } else {
      *place = std::exchange(buffer->rider, nullptr);
      g_WriteQueue.Enq(buffer, WriteQueue::Tables);
    }
  }
  if (!stored) return;
  stored->schemaIsOld = flush.schemaIsOld();
  stored->owner->NoteAnswer(stored, 0);
  for (DbClntPutBuffer *buffer = stored, *next; buffer; buffer = next) {
    next = buffer->rider;
    buffer->Free(env);
  }
}

}  // namespace vorl::fs
