#include "fs/client/fileclient/cc/tables/put_buffers.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>

#include "fs/client/fileclient/cc/tables/put_buffer.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/put_flusher.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/assert.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/unsent_data.h"
#include "fs/common/lock_soon.h"
#include "fs/rpc/iov_cursor.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesPutBuffers;

// How long a live buffer stays at most if other rows of its range are read while the table has
// buffers under way.
constexpr uint64_t BesideReadsMillis = 10;

// If callbacks put as many rows as they are called for, there is never room. So a writer goes on
// without it once so many bytes have returned. It then fills a buffer, which may count as 2 MiB.
constexpr uint64_t PatienceBytes = 8 << 20;

thread_local int callbackDepth = 0;

bool IsWellFormed(ApiCommonPut* row, int64_t size) {
  if (size <= 0) return false;
  const ARow* const encoded = row->getARow();
  return !encoded ||
         (encoded->crow && encoded->numPutVec >= 0 && (encoded->putVec || !encoded->numPutVec) &&
          IovCursor::TotalLen(encoded->putVec, encoded->numPutVec) ==
              encoded->crow->payloadlength());
}

// A server that is slow to take rows may still answer everything else at once. So operations that
// wait for rows use names of their own, and not the server's.

// A ServerName for puts that find no room among the rows for this server.
ServerName RoomAt(ServerName server) {
  return server | RoomBit;
}

// A ServerName for reads that wait until this server has answered rows that were put earlier.
ServerName AnswersOf(ServerName server) {
  return server | AnswersBit;
}

// The name of the key's feed, with a ':'. Empty if the key belongs to no feed.
std::string_view FeedOf(std::string_view key) {
  const size_t colon = key.find(':');
  return key.substr(0, colon == 0 || colon == std::string_view::npos ? 0 : colon + 1);
}

// Limits a new buffer to the feed of `key`, if it has one. All keys of a feed begin with its name
// and ':', so they lie before its name and ';', the next character.
void CutToFeed(std::string_view key, DbClntPutBuffer* buffer) {
  buffer->feed = FeedOf(key);
  if (buffer->feed.empty()) return;
  std::string end = buffer->feed;
  end.back() = ';';
  buffer->startKey = std::max(buffer->startKey, buffer->feed);
  if (IsBeforeEnd(end, buffer->endKey)) buffer->endKey = end;
}

uint64_t HashOf(std::string_view key) {
  return std::hash<std::string_view>()(key);
}

void TellIfSlow(const SlowOperation& timer, const char* what, Inode* table) {
  if (const uint64_t millis = timer.MillisIfSlow()) {
    GTRACE(Client, ERROR, "%s for table %s took %lld ms", what, table->name(), millis);
  }
}

// Call this when `bytes` have become fewer. Writers may wait at `room` until these are at most
// `limit`. An answer, or the end of callbacks, makes room for the rows of one more buffer, which
// one writer fills. If all writers were woken each time, they would share that room, and soon wait
// again.
void WakeWriters(std::condition_variable* room, uint64_t bytes, uint64_t limit) {
  if (bytes <= limit / 2) {
    room->notify_all();
  } else if (bytes <= limit) {
    room->notify_one();
  }
}

// The oldest wanted buffer with a number above `after` and not above `last`. Null if there is none.
template <class ByAge, class Condition>
auto NextOf(const ByAge& buffers, uint64_t after, uint64_t last, Condition isWanted) {
  const auto end = buffers.upper_bound(last);
  const auto found = std::find_if(buffers.upper_bound(after), end,
                                  [&](const auto& entry) { return isWanted(*entry.second); });
  return found == end ? nullptr : found->second;
}

// Tells whether a buffer may have rows in [start, end).
auto MeetsRange(std::string_view start, std::string_view end) {
  return [=](const DbClntPutBuffer& buffer) {
    return RangeMeets(buffer.startKey, buffer.endKey, start, end);
  };
}

}  // namespace

PutBuffers::InCallback::InCallback() {
  ++callbackDepth;
}

PutBuffers::InCallback::~InCallback() {
  --callbackDepth;
}

// Answers 0 and fills `wanted` if the table takes this row. Otherwise answers the error for
// PutRow(). EIO clears the table's sticky error.
int PutBuffers::CheckRow(ApiCommonPut* row, int64_t size, Wanted* wanted) const {
  const std::string_view key = row->getKey()->view();
  if (size > MaxRowSize || key.size() > MaxRowsInMessage) {
    GTRACE(Client, ERROR, "Skipping a large row for table %s, key = %s, size = %lu, limit = %lld",
           table_->name(), Printable(key), size, MaxRowSize + 1);
    return E2BIG;
  }
  if (!IsWellFormed(row, size)) return EINVAL;
  if (table_->table().check_and_clear_periodic_flush()) return EIO;
  *wanted = {key, HashOf(key), static_cast<uint64_t>(size), DescriptorSize(row),
             row->getARow() != nullptr};
  return 0;
}

int PutBuffers::PutRow(ApiCommonPut* row, int64_t rowSize, PutCall* call, Lock* flushLocked) {
  const SlowOperation timer;
  Wanted wanted;
  int err = CheckRow(row, rowSize, &wanted);
  if (err) return err;
  Lock own = flushLocked ? Lock() : LockSoon(&mtx_);
  const Buffer* const buffer = GetPutBuffer(wanted, call, flushLocked ? *flushLocked : own, &err);
  if (!buffer) return err;
  MakeRoomLocked(*buffer, {&row, 1}, call);
  AddLocked(*buffer, {row, wanted.keyHash, wanted.size, wanted.descriptor}, call);
  TellIfSlow(timer, "PutRow", table_);
  return 0;
}

int PutBuffers::PutOnlyRow(ApiCommonPut* row, int64_t rowSize, PutCall* call) {
  const SlowOperation timer;
  Wanted wanted;
  int err = CheckRow(row, rowSize, &wanted);
  if (err) return err;
  Buffer fresh;
  if ((err = CreatePutBuffer(wanted.key, &fresh))) return err;
  WorkerPool::Waker waker;  // the worker will need the lock
  Lock lock = LockSoon(&mtx_);
  CheckMemoryLimits(lock);
  if (!call->blocks) AwaitRoomAt(fresh->Server(), lock);
  // The user's buffered rows leave now, too, for the program may wait for their callbacks. If the
  // row doesn't join them, they don't wait for older puts of its key.
  const Buffer* found = SearchLocked(wanted, fresh->creds.uid());
  if (found && !(*found)->ShouldTakeOnlyRow({row, wanted.keyHash}, call->blocks)) {
    AskForLocked(*std::exchange(found, nullptr), /*awaited=*/0, &waker);
  }
  if (!found) found = InsertLocked(std::move(fresh), wanted);
  // If the call doesn't wait for this row, the table may be gone once the row is answered. So the
  // call doesn't note the buffer, and doesn't come back to flush it.
  PutCall* const flushes = call->blocks ? call : nullptr;
  MakeRoomLocked(*found, {&row, 1}, flushes);
  AddLocked(*found, {row, wanted.keyHash, wanted.size, wanted.descriptor}, flushes);
  DbClntPutBuffer& buffer = **found;
  // If other calls have rows in this buffer, their threads flush it, too.
  buffer.isSentByCaller = buffer.rows.size() == 1 && buffer.feed.empty() && !buffer.isGateway &&
                          call->blocks && !row->isCalledBack() &&
                          !keysUnderWay_.Find(wanted.keyHash) && inFlight_.size() < FewUnderWay;
  AskForLocked(*found, call->blocks, &waker);
  // This uses the table, too, so it needs the lock.
  TellIfSlow(timer, "PutRow", table_);
  return 0;
}

int PutBuffers::PutRowMut(std::string_view key, std::span<ApiCommonPut* const> rows,
                          std::span<const int64_t> sizes, PutCall* call) {
  if (rows.empty()) return 0;
  Wanted wanted = {key, HashOf(key), 0, 0, rows[0]->getARow() != nullptr};
  for (size_t i = 0; i < rows.size(); ++i) {
    if (!IsWellFormed(rows[i], sizes[i]) ||
        (rows[i]->getARow() != nullptr) != wanted.encodedElsewhere) {
      return EINVAL;
    }
    wanted.size += sizes[i];
    wanted.descriptor += DescriptorSize(rows[i]);
  }
  if (std::max(key.size(), wanted.descriptor) > MaxRowsInMessage) return E2BIG;
  if (table_->table().check_and_clear_periodic_flush()) return EIO;

  Lock lock(mtx_);
  int err = 0;
  const Buffer* const buffer = GetPutBuffer(wanted, call, lock, &err);
  if (!buffer) {
    GTRACE(Client, DEBUG, " -- Error PutRowMut -- table: %s, totalBytes=%lld err=%lld",
           table_->name(), wanted.size, err);
    return ENOMEM;
  }
  MakeRoomLocked(*buffer, rows, call);
  for (size_t i = 0; i < rows.size(); ++i) {
    // Each row has its own hash: should a caller pass rows with other keys, reads still find them.
    AddLocked(*buffer,
              {rows[i], HashOf(rows[i]->getKey()->view()), static_cast<uint64_t>(sizes[i]),
               DescriptorSize(rows[i])},
              call);
  }
  if (call && call->blocks) AskForLocked(*buffer);
  return 0;
}

// Finds or makes the buffer for a row. The answer is good for as long as the lock is held.
const PutBuffers::Buffer* PutBuffers::GetPutBuffer(const Wanted& wanted, const PutCall* call,
                                                   Lock& lock, int* err) {
  const uid_t uid = table_->iTab()->client()->GetThreadLocalUserId();
  if (unflushedPutBytes_ > PUT_BUFFER_MEMORY_THRESHOLD) CheckMemoryLimits(lock);
  if (const Buffer* found = SearchLocked(wanted, uid)) return found;

  CheckMemoryLimits(lock);
  Buffer fresh;
  lock.unlock();
  *err = CodeOf([&] { return CreatePutBuffer(wanted.key, &fresh); });
  lock.lock();
  if (*err) return nullptr;
  // A thread that waits for each of its buffers can't fill the writer pool's queue.
  if (!call || !call->blocks || !call->buffers.empty()) AwaitRoomAt(fresh->Server(), lock);
  // Another thread may have been faster.
  if (const Buffer* found = SearchLocked(wanted, fresh->creds.uid())) return found;
  return InsertLocked(std::move(fresh), wanted);
}

// Finds the live buffer for a row. If the user has a live buffer for the row's range that can't
// take the row, hands that buffer over, and answers null.
const PutBuffers::Buffer* PutBuffers::SearchLocked(const Wanted& wanted, uid_t uid) {
  HandOverOthersWithLocked(wanted.keyHash, uid);
  const std::vector<Buffer>* const range = putbufMap_.Lookup(wanted.key);
  if (!range) return nullptr;
  for (const Buffer& buffer : *range) {
    if (buffer->creds.uid() != uid) continue;
    // Rows of a feed need a buffer of their own: only then do messages arrive in their order.
    const bool ofItsFeed = !table_->table().quibra() || buffer->feed == FeedOf(wanted.key);
    const bool isFull =
        buffer->shouldFlush(wanted.size, wanted.descriptor, wanted.encodedElsewhere);
    if (ofItsFeed && !isFull) return &buffer;
    HandOverLocked(buffer);
    break;
  }
  return nullptr;
}

int PutBuffers::CreatePutBuffer(std::string_view key, Buffer* made) {
  TableState& table = table_->table();
  const auto buffer = std::make_shared<DbClntPutBuffer>(this);
  int err = table.client()->AddCredentials(&buffer->creds);
  if (err) {
    GTRACE(Client, ERROR, " CreatePutBuffer: table: %s, failed to add credentials, rc %lld",
           table_->name(), err);
  } else if ((err = table.tablets().GetTabletEntry(key, &buffer->tablet))) {
    GTRACE(Client, ERROR,
           " CreatePutBuffer: table: %s, %llu.%llu.%llu failed to get tablet entry rc %lld",
           table_->name(), FID_ARGS(table.fid()), err);
  }
  if (err) {
    GTRACE(Client, ERROR, "Failed to create put buffer -- table: %s, key %s", table_->name(),
           Printable(key));
    return err;
  }
  buffer->startKey = buffer->tablet->startKey;
  buffer->endKey = buffer->tablet->endKey;
  if (table.quibra()) CutToFeed(key, buffer.get());
  *made = buffer;
  return 0;
}

const PutBuffers::Buffer* PutBuffers::InsertLocked(Buffer buffer, const Wanted& wanted) {
  buffer->isGateway = wanted.encodedElsewhere;
  const std::string &start = buffer->startKey, &end = buffer->endKey;
  // Hands over buffers whose ranges overlap this one's, but aren't the same: they were made for
  // tablets that have split or merged since.
  auto range = putbufMap_.Find(start);
  for (; putbufMap_.Meets(range, start, end); range = putbufMap_.Find(start)) {
    if (range->first == start && range->second.endKey == end) break;
    HandOverLocked(range->second.value.front());
  }
  // After a split, a feed has several ranges, and its user may have a live buffer in each. The
  // lower range must have the older one. Otherwise messages could overtake earlier ones with lower
  // keys.
  if (const auto feed = feeds_.find(buffer->feed); feed != feeds_.end()) {
    const std::deque<Buffer>& buffers = feed->second;  // the live ones are the last
    for (auto older = buffers.rbegin(); older != buffers.rend(); ++older) {
      if ((*older)->state != DbClntPutBuffer::Live) break;
      const bool isOfUser = (*older)->creds.uid() == buffer->creds.uid();
      if (isOfUser && start < (*older)->startKey) HandOverLocked(*older);
    }
  }
  if (buffer->feed.empty()) IndexWithOthersLocked(buffer.get(), wanted.keyHash);

  buffer->ctime = Clock::Get().SteadyMillis();
  // Steps that need memory come first. If one of them fails, those before it are undone.
  buffer->number = numbers_ + 1;
  ByAge byAge = {{buffer->number, buffer}};
  std::list<DbClntPutBuffer*> bySize = {buffer.get()};
  auto* const feed = buffer->feed.empty() ? nullptr : &feeds_[buffer->feed];
  PutFlusher& flusher = *table_->iTab()->client()->putFlusher_;
  flusher.BufferBegun(table_);
  std::vector<Buffer>* users = putbufMap_.Lookup(start);
  try {
    if (feed) feed->push_back(buffer);
    if (users) {
      users->push_back(buffer);
    } else {
      putbufMap_.Insert(start, end, {buffer});
    }
  } catch (...) {
    if (feed && !feed->empty() && feed->back() == buffer) feed->pop_back();
    flusher.BufferEnded(table_);
    throw;
  }
  ++numbers_;
  live_.merge(byAge);
  buffer->inSizeClass = bySize.begin();
  liveBySize_[0].splice(liveBySize_[0].end(), bySize);
  return &putbufMap_.Lookup(start)->back();
}

// Enters all keys of these live buffers in liveKeys_. Keys that the buffers get later are entered
// one by one.
void PutBuffers::IndexLocked(std::span<const Buffer> buffers) {
  for (const Buffer& buffer : buffers) {
    if (buffer->isIndexed) continue;
    liveKeys_.Reserve(buffer->rows.capacity(), &buffer->roomInLive);
    liveKeys_.Enter(buffer->keys(), buffer.get());
    buffer->isIndexed = true;
  }
}

// If other users have buffers for the range of this new one, several live buffers could get the
// same key. So the keys of all of them are entered in liveKeys_.
void PutBuffers::IndexWithOthersLocked(DbClntPutBuffer* buffer, uint64_t keyHash) {
  const std::vector<Buffer>* const others = putbufMap_.Lookup(buffer->startKey);
  if (!others) return;
  IndexLocked(*others);
  buffer->isIndexed = true;
  HandOverOthersWithLocked(keyHash, buffer->creds.uid());
}

void PutBuffers::HandOverOthersWithLocked(uint64_t keyHash, uid_t uid) {
  const DbClntPutBuffer* const holder = liveKeys_.Find(keyHash);
  if (holder && holder->creds.uid() != uid) HandOverLocked(live_.at(holder->number));
}

void PutBuffers::MakeRoomLocked(const Buffer& buffer, std::span<ApiCommonPut* const> rows,
                                PutCall* call) {
  buffer->MakeRoom(rows);
  const size_t keys = buffer->rows.capacity();
  if (buffer->feed.empty()) keysUnderWay_.Reserve(keys, &buffer->roomUnderWay);
  if (buffer->isIndexed) liveKeys_.Reserve(keys, &buffer->roomInLive);
  if (!call) return;
  const auto isBuffer = [&](const PutCall::Touched& t) { return t.buffer == buffer; };
  if (std::none_of(call->buffers.rbegin(), call->buffers.rend(), isBuffer)) {
    call->buffers.push_back({buffer});
  }
}

void PutBuffers::AddLocked(const Buffer& buffer, const NewRow& row, PutCall* call) {
  buffer->AddRow({row.put, row.keyHash}, row.size, row.descriptor, call && call->blocks);
  if (buffer->isIndexed) liveKeys_.Enter(std::span(&row.keyHash, 1), buffer.get());
  if (unflushedPutBytes_ + flushedPutBytes_ == 0) UnsentData::Note(UnsentData::Tables, true);
  unflushedPutBytes_ += row.size;
  const int sizeClass = std::min<uint64_t>(buffer->bytesUsed >> 13, std::size(liveBySize_) - 1);
  if (sizeClass != buffer->sizeClass) {
    auto& larger = liveBySize_[sizeClass];
    larger.splice(larger.end(), liveBySize_[std::exchange(buffer->sizeClass, sizeClass)],
                  buffer->inSizeClass);
  }
  if (!call) return;
  const auto touched = std::find_if(call->buffers.rbegin(), call->buffers.rend(),
                                    [&](const PutCall::Touched& t) { return t.buffer == buffer; });
  const bool hasCallback = buffer->isGateway || row.put->isCalledBack();
  (hasCallback ? touched->withCallback : touched->withSyncRow) = true;
}

void PutBuffers::CheckMemoryLimits(Lock& lock) {
  const uint64_t limit = PUT_BUFFER_MEMORY_THRESHOLD;
  if (unflushedPutBytes_ > limit) {
    const DbClntPutBuffer* const largest = LargestLocked();
    GTRACE(Client, DEBUG, "CheckMemoryLimits for table %s, Flushing PutBuffer %p size = %lld",
           table_->name(), largest, largest->bytesUsed);
    HandOverLocked(live_.at(largest->number));
  }
  const auto hasRoom = [this, limit] { return flushedPutBytes_ <= limit; };
  if (hasRoom()) return;
  const SlowOperation timer;
  GTRACE(Client, DEBUG, "START flushing table %s, bytes = %llu, limit = %llu, buffers = %lld",
         table_->name(), flushedPutBytes_, limit, inFlight_.size());
  WorkerPool::GoOn(ServerOfAll());
  Wait(lock, &room_, hasRoom);
  TellIfSlow(timer, "Waiting for flushedPutBytes to go below PUT_BUFFER_MEMORY_THRESHOLD", table_);
}

// The largest live buffer, or nearly the largest: the oldest one of its size class.
DbClntPutBuffer* PutBuffers::LargestLocked() const {
  return std::find_if(std::rbegin(liveBySize_), std::rend(liveBySize_),
                      [](const auto& sizeClass) { return !sizeClass.empty(); })
      ->front();
}

// Buffers for a server wait in the writer pool's queue, or for older buffers with the same keys. If
// too many wait in one of these two ways, only threads that write to this server must wait. But a
// table without rows on their way to a server has its next buffer at once, however much others have
// queued. Rows that are answered, but not called back yet, don't count.
bool PutBuffers::HasRoomLocked(ServerName server) const {
  return flushedPutBytes_ == 0 ||
         (FewAreBehindLocked(server) && !g_WriteQueue.IsFull(WriteQueue::Tables, server));
}

// How many bytes of this table may be under way or wait for their callbacks.
uint64_t PutBuffers::MostUncalledLocked() const {
  const uint64_t ofAll = UNCALLED_PUTS_THRESHOLD;
  // What the other tables have, and what this one's cells take beyond uncalled_.
  const uint64_t taken = heapOfAllTables_ - uncalled_.all();
  return std::max<uint64_t>(PUT_BUFFER_MEMORY_THRESHOLD, ofAll - std::min(ofAll, taken));
}

void PutBuffers::AwaitRoomAt(ServerName server, Lock& lock) {
  const auto fewAreUncalled = [&] {
    return flushedPutBytes_ + uncalled_.counted() <= MostUncalledLocked();
  };
  if (callbackDepth == 0 && !fewAreUncalled()) {
    WorkerPool::GoOn(ServerOfAll());
    uncalled_.AwaitRoom(lock, calledRoom_, fewAreUncalled, PatienceBytes);
  }
  if (HasRoomLocked(server)) return;
  lock.unlock();
  const SlowOperation timer;
  GTRACE(Client, DEBUG, "Table %s, Waiting for background threads. Too many pending requests.",
         table_->name());
  WorkerPool::GoOn(RoomAt(server));
  g_WriteQueue.Wait(WriteQueue::Tables, server);
  lock.lock();
  Wait(lock, &fewerAreBehind_, [&] { return FewAreBehindLocked(server); });
  TellIfSlow(timer, "Waiting for background threads", table_);
}

ServerName PutBuffers::ServerOfPut(std::string_view key) {
  const ServerName server = table_->table().tablets().ServerOf(key);
  const Lock lock(mtx_);
  return HasRoomLocked(server) ? ServerOfAll() : RoomAt(server);
}

bool PutBuffers::FewAreBehindLocked(ServerName server) const {
  const auto behind = numBehind_.find(server);
  return behind == numBehind_.end() || behind->second <= WriteQueue::SoftLimit;
}

// Counts a buffer that waits: for older ones, or for `buffer`, which it has joined. Without memory
// it isn't counted.
void PutBuffers::CountBehindLocked(DbClntPutBuffer* buffer) {
  CodeOf([&] {
    if (buffer->numCounted == 0) buffer->countedAt = buffer->Server();
    ++numBehind_[buffer->countedAt];
    return ++buffer->numCounted, 0;
  });
}

void PutBuffers::UncountBehindLocked(DbClntPutBuffer* buffer) {
  const int fewer = std::exchange(buffer->numCounted, 0);
  if (fewer == 0) return;
  const auto behind = numBehind_.find(buffer->countedAt);
  const bool wereMany = behind->second > WriteQueue::SoftLimit;
  behind->second -= fewer;
  // Wakes all threads that wait, for each may wait for another server. Does so only when the count
  // gets back to the limit.
  if (wereMany && behind->second <= WriteQueue::SoftLimit) fewerAreBehind_.notify_all();
  if (behind->second == 0) numBehind_.erase(behind);
}

void PutBuffers::EnqueueLocked(DbClntPutBuffer* buffer, WorkerPool::Waker* waker) {
  buffer->state = DbClntPutBuffer::Leaving;
  if (buffer->isSentByCaller || ShareRequestLocked(buffer)) return;
  WorkerPool::Waker own;
  g_WriteQueue.Enq(buffer, WriteQueue::Tables, waker ? waker : &own);
}

PutBuffers::Terms PutBuffers::TermsOf(const DbClntPutBuffer& buffer) {
  return {buffer.tablet.get(), buffer.creds.uid(), buffer.isGateway,
          buffer.numAwaited == 1 ? nullptr : buffer.flow};
}

// Buffers share requests: while one waits in the writer pool's queue, others join it. The rows keep
// their own buffers, so no put fails because of another buffer's row, or waits until the server
// takes that. Answers whether `buffer` has joined another one.
//
// Buffers that are awaited alone join each other. All others join only buffers with the same flow:
// a buffer of another thread may have to wait for many turns of that thread. The buffers of feeds
// have their own order.
bool PutBuffers::ShareRequestLocked(DbClntPutBuffer* buffer) {
  if (!buffer->feed.empty()) return false;
  const uint64_t target = TARGET_PUTBUFFER_SIZE.load(std::memory_order_relaxed);
  buffer->sharedBytes = buffer->bytesUsed;
  bool hasJoined = false;
  CodeOf([&] {
    DbClntPutBuffer*& first = joinable_[TermsOf(*buffer)];
    hasJoined = first && first->writer.HasSameRights(buffer->writer) &&
                first->sharedBytes + buffer->bytesUsed <= target;
    if (hasJoined) {
      first->sharedBytes += buffer->bytesUsed;
      buffer->rider = std::exchange(first->rider, buffer);
      CountBehindLocked(first);
    } else if (!first || buffer->bytesUsed < first->sharedBytes) {
      first = buffer;
    }
    return 0;
  });
  return hasJoined;
}

void PutBuffers::NoteStart(DbClntPutBuffer* buffer) {
  const Lock lock(mtx_);
  const auto place = joinable_.find(TermsOf(*buffer));
  if (place != joinable_.end() && place->second == buffer) joinable_.erase(place);
  UncountBehindLocked(buffer);
}

// Call this if the calling thread needs the rows of this buffer, or starts them. `awaited` is the
// number of buffers for which it waits. MoveToThisThread() tells in whose turn the rows leave. The
// older rows of their feed leave in the same turn. If the thread waits for a single row, so do the
// older ones of its key.
void PutBuffers::AskForLocked(Buffer buffer, size_t awaited, WorkerPool::Waker* waker) {
  if (buffer->state >= DbClntPutBuffer::Leaving) return;
  if (!buffer->feed.empty()) {
    const std::deque<Buffer>& feed = feeds_[buffer->feed];
    for (auto older = feed.begin(); *older != buffer; ++older) (*older)->MoveToThisThread(awaited);
  }
  buffer->MoveToThisThread(awaited);
  HandOverLocked(buffer, waker);
  if (awaited == 0) return;
  // What an awaited buffer waits for was moved when that buffer was asked for. A buffer with
  // several rows may wait for several others, but knows only one of them. The rest keep their
  // turns.
  for (auto* older = buffer->older; older && older->numAwaited == 0; older = older->older) {
    older->MoveToThisThread(awaited);
  }
}

// Hands over a buffer if it is live, and the older ones of its feed before it.
void PutBuffers::HandOverLocked(Buffer buffer, WorkerPool::Waker* waker) {
  if (buffer->state != DbClntPutBuffer::Live) return;
  if (!buffer->feed.empty()) {
    const std::deque<Buffer>& feed = feeds_[buffer->feed];
    for (auto older = feed.begin(); *older != buffer; ++older) HandOverLocked(*older);
  }
  GTRACE(Client, DEBUG, "Removing from putbufMap for table %s: startKey %s, endKey %s",
         table_->name(), Printable(buffer->startKey), Printable(buffer->endKey));
  keysUnderWay_.Enter(buffer->keys(), buffer.get(), [&](DbClntPutBuffer* older) {
    if (!older->followers.empty() && older->followers.back() == buffer.get()) return;
    older->followers.push_back(buffer.get());
    ++buffer->numBefore;
    buffer->older = older;
  });
  // This buffer gets no more rows, so its spare room goes back. Otherwise the table of keys would
  // outgrow the processor's caches.
  keysUnderWay_.Release(&buffer->roomUnderWay, buffer->keys().size());
  if (buffer->isIndexed) liveKeys_.Leave(buffer->keys(), buffer.get());
  liveKeys_.Release(&buffer->roomInLive);
  std::vector<Buffer>* const range = putbufMap_.Lookup(buffer->startKey);
  std::erase(*range, buffer);
  if (range->empty()) putbufMap_.Remove(buffer->startKey, buffer->endKey);
  buffer->FitRangeToRows();
  inFlight_.insert(live_.extract(buffer->number));
  liveBySize_[buffer->sizeClass].erase(buffer->inSizeClass);
  unflushedPutBytes_ -= buffer->bytesUsed;
  flushedPutBytes_ += buffer->bytesUsed;
  buffer->state = DbClntPutBuffer::Behind;
  if (!buffer->feed.empty()) {
    StartFeedLocked(buffer->feed);
  } else if (buffer->numBefore > 0) {
    CountBehindLocked(buffer.get());
  } else {
    EnqueueLocked(buffer.get(), waker);
  }
}

// Gives the next buffer of a feed to the writer pool once the callbacks of the buffer before it
// have returned, so that callbacks come in order, too. But while a callback itself waits for rows,
// the next buffer leaves as soon as the one before it is answered: otherwise that callback might
// wait for ever.
void PutBuffers::StartFeedLocked(const std::string& name) {
  for (const Buffer& buffer : feeds_[name]) {
    if (buffer->state == DbClntPutBuffer::Answered && waitingCallbacks_ > 0) continue;
    if (buffer->state == DbClntPutBuffer::Behind) EnqueueLocked(buffer.get());
    return;
  }
}

// Calls `visit` with each live buffer, the oldest first. It may hand that buffer over: this may
// take older buffers along, but no younger ones. So `next` stays valid.
template <class Visit>
void PutBuffers::ForEachLiveLocked(Visit visit) {
  for (auto next = live_.begin(); next != live_.end();) visit((next++)->second);
}

template <class Condition>
void PutBuffers::Wait(Lock& lock, std::condition_variable* changed, Condition done) {
  if (done()) return;
  const bool inCallback = callbackDepth > 0;
  if (inCallback && waitingCallbacks_++ == 0) {
    for (const auto& [name, buffers] : feeds_) StartFeedLocked(name);
  }
  WriteQueue::BlockingScope blocking;
  if (changed == &room_) {
    // Not every waiting writer is woken when there is room, so each one also looks by itself.
    while (!room_.wait_for(lock, std::chrono::milliseconds(100), done)) continue;
  } else {
    changed->wait(lock, done);
  }
  waitingCallbacks_ -= inCallback;
}

void PutBuffers::WaitFor(Lock& lock, std::span<const Buffer> buffers) {
  const auto enough = callbackDepth > 0 ? DbClntPutBuffer::Answered : DbClntPutBuffer::Done;
  for (const Buffer& buffer : buffers) WaitUntil(lock, *buffer, enough);
}

// The caller keeps the buffer alive.
void PutBuffers::WaitUntil(Lock& lock, DbClntPutBuffer& buffer, int state) {
  if (buffer.state < state) WorkerPool::GoOn(AnswersOf(buffer.Server()));
  Wait(lock, state == DbClntPutBuffer::Done ? &buffer.done : &buffer.answered,
       [&] { return buffer.state >= state; });
}

// Waits for those buffers under way that may have rows in [start, end), up to the one with the
// number `last`.
void PutBuffers::WaitForRange(Lock& lock, std::string_view start, std::string_view end,
                              uint64_t last, bool awaitsCallbacks) {
  Buffer next;
  for (uint64_t done = 0; (next = NextOf(inFlight_, done, last, MeetsRange(start, end)));
       done = next->number) {
    awaitsCallbacks ? WaitFor(lock, {&next, 1}) : WaitUntil(lock, *next, DbClntPutBuffer::Answered);
  }
}

int PutBuffers::FlushSpecificPutBuffers(const PutCall& call) {
  Lock lock(mtx_);
  const size_t awaited = call.blocks ? call.buffers.size() : 0;
  for (const PutCall::Touched& touched : call.buffers) AskForLocked(touched.buffer, awaited);
  if (!call.blocks) return 0;
  if (const Buffer& first = call.buffers.front().buffer; first->isSentByCaller) {
    lock.unlock();
    WorkerPool::GoOn(first->Server());
    JNIEnv* none = nullptr;
    first->Run(&none);
    lock.lock();
  }
  // Waits for all of them, even after an error or without memory: until they are answered, the rows
  // belong to the buffers. The callbacks of other calls' rows may need a lock that this thread
  // holds.
  for (const PutCall::Touched& touched : call.buffers) {
    touched.withCallback ? WaitFor(lock, {&touched.buffer, 1})
                         : WaitUntil(lock, *touched.buffer, DbClntPutBuffer::Answered);
  }
  for (const PutCall::Touched& touched : call.buffers) {
    if (touched.buffer->flushError) return touched.buffer->flushError;
  }
  return 0;
}

void PutBuffers::FlushRange(std::string_view key) {
  Lock lock(mtx_);
  // Buffers of a feed don't enter their keys. So in a stream this sends the whole range of the key.
  if (table_->table().quibra()) {
    const uint64_t last = numbers_;
    HandOverRangeLocked(key);
    return WaitForRange(lock, key, key, last, /*awaitsCallbacks=*/false);
  }
  const Buffer latest = HandOverKeyLocked(key);
  if (latest) WaitUntil(lock, *latest, DbClntPutBuffer::Answered);
}

bool PutBuffers::BeginWaitForRow(std::string_view key, RowReader* reader, const Lock& locked) {
  VORL_ASSERT(locked.mutex() == &mtx_ && locked.owns_lock());
  const Buffer latest = table_->table().quibra() ? nullptr : HandOverKeyLocked(key);
  if (latest) latest->readers.PushBack(reader);
  return latest != nullptr;
}

void PutBuffers::HandOverRangeLocked(std::string_view key) {
  while (const auto* range = putbufMap_.Lookup(key)) HandOverLocked(range->front());
}

// Call this for a thread that needs the key. Hands over the live buffer that has it. Answers the
// youngest buffer with the key that has no answer yet: it is sent after all older ones. Null if
// there is none.
PutBuffers::Buffer PutBuffers::HandOverKeyLocked(std::string_view key) {
  const uint64_t hash = HashOf(key);
  if (const std::vector<Buffer>* const range = putbufMap_.Lookup(key)) {
    if (CodeOf([&] { return IndexLocked(*range), 0; })) {
      HandOverRangeLocked(key);  // there is no memory to find out which buffer has the key
    } else if (DbClntPutBuffer* const holder = liveKeys_.Find(hash)) {
      AskForLocked(live_.at(holder->number));
    } else if (inFlight_.empty() ||
               Clock::Get().SteadyMillis() - range->front()->ctime >= BesideReadsMillis) {
      // Nobody waits for these rows here. But a program that reads and puts in turn may wait for
      // their callbacks, and these would come seconds later.
      HandOverRangeLocked(key);
    }
  }
  DbClntPutBuffer* const latest = keysUnderWay_.Find(hash);
  if (!latest) return nullptr;
  const Buffer& buffer = inFlight_.at(latest->number);
  AskForLocked(buffer);
  return buffer;
}

void PutBuffers::DrainPutBuffers(std::string_view start, std::string_view end,
                                 bool awaitsCallbacks) {
  Lock lock(mtx_);
  GTRACE(Client, DEBUG, " -- Enter FlushPutBuffers -- table %s, numPutBuffers = %lld",
         table_->name(), inFlight_.size());
  const uint64_t last = numbers_;
  ForEachLiveLocked(
      [&, isWanted = MeetsRange(start, end), awaited = live_.size()](const Buffer& buffer) {
        if (isWanted(*buffer)) AskForLocked(buffer, awaited);
      });
  ForEachLiveLocked([this](const Buffer& buffer) { HandOverLocked(buffer); });
  WaitForRange(lock, start, end, last, awaitsCallbacks);
  GTRACE(Client, DEBUG, " -- Exit FlushPutBuffers -- table %s", table_->name());
}

// Looks only at buffers that were handed over. A flush doesn't find rows that still wait in live
// buffers at their server: it hands these buffers over itself, and later calls of this see them.
ServerName PutBuffers::ServerOfRange(std::string_view start, std::string_view end) {
  const Lock lock(mtx_);
  const Buffer found = NextOf(inFlight_, 0, numbers_, MeetsRange(start, end));
  return found ? AnswersOf(found->Server()) : NoServer;
}

int PutBuffers::FlushPutBuffers(uint64_t streamId) {
  const auto isOfStream = [streamId](const DbClntPutBuffer& buffer) {
    return std::count(buffer.streams.begin(), buffer.streams.end(), streamId) > 0;
  };
  Lock lock(mtx_);
  GTRACE(Client, DEBUG, " -- Enter FlushPutBuffers -- table %s, streamId = %lld", table_->name(),
         streamId);
  std::vector<Buffer> buffers;
  for (const ByAge* some : {&inFlight_, &live_}) {
    for (const auto& [number, buffer] : *some) {
      if (isOfStream(*buffer)) buffers.push_back(buffer);
    }
  }
  const auto wereLive = std::find_if(buffers.begin(), buffers.end(), [](const Buffer& buffer) {
    return buffer->state == DbClntPutBuffer::Live;
  });
  std::for_each(wereLive, buffers.end(),
                [&](const Buffer& buffer) { AskForLocked(buffer, buffers.size()); });
  WaitFor(lock, buffers);
  const auto failed = std::find_if(wereLive, buffers.end(),
                                   [](const Buffer& buffer) { return buffer->flushError; });
  if (failed != buffers.end()) return (*failed)->flushError;
  return 0;
}

void PutBuffers::HandOverOlderThan(uint64_t millis) {
  Lock lock(mtx_);
  const uint64_t now = Clock::Get().SteadyMillis();
  ForEachLiveLocked([&](const Buffer& buffer) {
    // A started second counts. Else what was put just after the last round would wait for two more.
    buffer->isIdle = now - buffer->ctime + 999 >= millis;
    if (buffer->isIdle) HandOverLocked(buffer);
  });
}

void PutBuffers::NoteAnswer(DbClntPutBuffer* withRiders, int err) {
  for (auto* buffer = withRiders; buffer; buffer = buffer->rider) buffer->ReleaseRows();
  List<RowReader, RowReader> readers;
  {
    WorkerPool::Waker waker;  // for the followers, whose workers will need the lock
    const Lock lock(mtx_);
    for (auto* buffer = withRiders; buffer; buffer = buffer->rider) {
      NoteAnswerLocked(buffer, err, &waker);
      readers.TakeFront(&buffer->readers);
    }
    WakeWriters(&room_, flushedPutBytes_, PUT_BUFFER_MEMORY_THRESHOLD);
  }
  // Only now, or the threads that are woken would wait for the lock. The buffers stay until the
  // calling thread has marked them clean.
  for (auto* buffer = withRiders; buffer; buffer = buffer->rider) buffer->answered.notify_all();
  WorkerPool::Waker waker;
  while (RowReader* const reader = readers.PopFront()) reader->EndWaitForRow(&waker);
}

void PutBuffers::NoteAnswerLocked(DbClntPutBuffer* buffer, int err, WorkerPool::Waker* waker) {
  if (err && buffer->hasUnheardRow) {
    GTRACE(Client, ERROR, "Marking Flush-failed for table %s", table_->name());
    table_->table().set_periodic_flush_failed(err);
  }
  buffer->flushError = err;
  buffer->state = DbClntPutBuffer::Answered;
  flushedPutBytes_ -= buffer->bytesUsed;
  uncalled_.Add(buffer->uncalledBytes);
  heapOfAllTables_ += buffer->heapBytes;
  // A buffer has no bytes if there was no memory for its first row.
  if (buffer->bytesUsed > 0 && unflushedPutBytes_ + flushedPutBytes_ == 0) {
    UnsentData::Note(UnsentData::Tables, false);
  }
  if (!buffer->feed.empty()) StartFeedLocked(buffer->feed);
  keysUnderWay_.Leave(buffer->keys(), buffer);
  keysUnderWay_.Release(&buffer->roomUnderWay);
  for (DbClntPutBuffer* follower : buffer->followers) {
    if (follower->older == buffer) follower->older = nullptr;
    if (--follower->numBefore > 0) continue;
    UncountBehindLocked(follower);
    EnqueueLocked(follower, waker);
  }
}

void PutBuffers::MarkPutBufferClean(DbClntPutBuffer* done) {
  Inode* const table = table_;
  {
    Lock lock(mtx_);
    const Buffer buffer = std::move(inFlight_.extract(done->number).mapped());
    buffer->state = DbClntPutBuffer::Done;
    uncalled_.Remove(buffer->uncalledBytes);
    heapOfAllTables_ -= buffer->heapBytes;
    if (const auto feed = feeds_.find(buffer->feed); feed != feeds_.end()) {
      std::erase(feed->second, buffer);
      StartFeedLocked(feed->first);
      if (feed->second.empty()) feeds_.erase(feed);
    }
    const uint64_t bytes = flushedPutBytes_ + uncalled_.counted(), limit = MostUncalledLocked();
    lock.unlock();  // or the threads that are woken would wait for it
    buffer->done.notify_all();
    WakeWriters(&calledRoom_, bytes, limit);
  }
  table->iTab()->client()->putFlusher_->BufferEnded(table);
}

void Inode::DrainPutBuffers() {
  if (TableState* const state = table_.state) state->puts().DrainPutBuffers();
}

int Inode::FlushPutBuffers() {
  DrainPutBuffers();
  TableState* const state = table_.state;
  return state ? state->check_and_clear_periodic_flush() : 0;
}

}  // namespace vorl::fs
