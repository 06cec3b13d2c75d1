#pragma once

#include <sys/types.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/fileclient/cc/data/uncalled_bytes.h"
#include "fs/client/fileclient/cc/location/server_name.h"
#include "fs/client/fileclient/cc/tables/key_holders.h"
#include "fs/client/fileclient/cc/tables/range_map.h"
#include "fs/common/lock_soon.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class ApiCommonPut;
class Inode;
struct DbClntPutBuffer;
struct TabletEntry;

// A put call that is going to flush: the buffers that its rows went into.
struct PutCall {
  struct Touched {
    std::shared_ptr<DbClntPutBuffer> buffer;
    // Whether a row of this call is in it that gets no callback, and one that gets a callback.
    bool withSyncRow = false;
    bool withCallback = false;
  };

  bool blocks = false;  // waits for the servers' answers, and so learns of its rows' errors
  std::vector<Touched> buffers = {};
};

// A read that waits for the puts of its row without a thread.
class RowReader : public ListLink<RowReader> {
 public:
  // The servers have answered all puts of the row that were under way when the wait began. Called
  // once, by the thread that has sent them, which mustn't wait here. This may destroy the reader.
  // `waker` rings once all readers of this answer have been called, so that their gets can share a
  // request. It is for the C functions' normal pool only.
  virtual void EndWaitForRow(WorkerPool::Waker* waker) = 0;

 protected:
  ~RowReader() = default;
};

// The rows of one table that its servers don't have yet.
//
//   PutRow -> a live buffer -> handed over -> the writer pool -> answered -> called back
//
// A buffer is handed over when it is full or old, when a flush asks for it, or when it is the
// largest of a table with too many bytes in its buffers. Handing over never waits, and needs no
// memory, so every row that was taken can be sent.
//
// Buffers are sent side by side, but rows of one key must arrive in the order in which they were
// put. So a key is in one live buffer only, and a buffer that was handed over waits until all older
// ones with one of its keys are answered. Since buffers wait only for older ones, they can't block
// each other. The buffers of one feed of a stream are sent one at a time, the oldest first.
//
// A flush waits for the buffers that existed when it began, and for their callbacks. Within a
// callback it waits only for their answers, because the callback may belong to one of them.
//
// Part of a TableState. Any thread may use it. Its lock is taken before those of the client's
// PutFlusher, the open-file table, the writer pool, and the CidCache's CidTable and SnapMap.
class PutBuffers {
 public:
  using Lock = std::unique_lock<std::mutex>;

  // A thread that waits for its only row sends it itself, for that wakes fewer threads. But if at
  // least so many buffers of the table are under way, the row goes to the writer pool, where it can
  // share a request with others.
  static constexpr size_t FewUnderWay = 8;

  explicit PutBuffers(Inode* table) : table_(table) {}

  Inode* table() const { return table_; }
  // The flow of rows that a worker sends without waiting for them. Workers do so for all threads of
  // the program, so these rows have one flow for each table, and can share requests.
  const void* FlowOfWorkers() const { return &mtx_; }
  // A ServerName for work that waits for rows of all the table, whichever servers they are for.
  ServerName ServerOfAll() const { return reinterpret_cast<uintptr_t>(this); }
  // A ServerName for a put of this key, whose tablet is known: it stands for what PutRow() would
  // wait for. If rows of this table are under way, and too many rows wait for the tablet's server,
  // PutRow() waits until there are fewer. Otherwise it waits at most for room among all rows of the
  // table.
  ServerName ServerOfPut(std::string_view key);
  // A ServerName for a read that flushes this range first: it stands for what the flush would wait
  // for. NoServer if no rows of the range are on their way. [k, k) stands for the key k alone.
  ServerName ServerOfRange(std::string_view start, std::string_view end);

  // Call this once if you put many rows one after the other, and pass the lock to each PutRow() as
  // `flushLocked`. PutRow() may release it for a while.
  Lock LockForPuts() { return LockSoon(&mtx_); }

  // Takes the row and answers 0, or doesn't take it and answers EIO for the table's sticky error,
  // E2BIG if the row is too large, EINVAL if it is malformed, or the error that kept a buffer from
  // being made. `call` may be null.
  int PutRow(ApiCommonPut* row, int64_t rowSize, PutCall* call, Lock* flushLocked = nullptr);
  // The same for the only row of a call that flushes. The row is handed over at once, and so is
  // what its user has buffered for the same tablet. The row joins that buffer if the buffer's
  // ShouldTakeOnlyRow() says so. Otherwise it gets a buffer of its own: it waits only for rows with
  // its key, and no row with another key waits for it. If the call blocks, and this answers 0, the
  // call must go on to FlushSpecificPutBuffers(), for that may have to send the row. If it doesn't
  // block, `call` gets no buffer, and there is nothing left to flush.
  int PutOnlyRow(ApiCommonPut* row, int64_t rowSize, PutCall* call);
  // Takes all these rows of one key into one buffer, or none of them. Answers 0; EIO, E2BIG or
  // EINVAL for the same reasons as PutRow(); or ENOMEM for any other.
  int PutRowMut(std::string_view key, std::span<ApiCommonPut* const> rows,
                std::span<const int64_t> sizes, PutCall* call);

  // Hands the call's buffers over. If the call blocks, also waits for their answers, and answers
  // the first of their errors. Waits for a buffer's callbacks only if one of them is for this call.
  int FlushSpecificPutBuffers(const PutCall& call);
  // Sends all users' rows with this key, and waits until the servers have answered them. Rows with
  // other keys are only sent if they share a buffer with one of these, or would wait for long.
  void FlushRange(std::string_view key);
  // The same, but doesn't wait. If there is nothing to wait for, answers false. Otherwise the
  // reader gets its call once the rows are answered, which can be as soon as the caller releases
  // the lock. In a stream this does nothing, and answers false. `locked` comes from LockForPuts(),
  // and is good for many keys.
  bool BeginWaitForRow(std::string_view key, RowReader* reader, const Lock& locked);
  // Sends all rows, and waits for those that may have a key in [start, end). An empty `end` is the
  // end of the table. A flush also waits for callbacks, a read must not. Doesn't take the table's
  // sticky error, which is for the next put or flush.
  void DrainPutBuffers(std::string_view start = {}, std::string_view end = {},
                       bool awaitsCallbacks = true);
  // Sends the rows of one stream of rows that came already encoded, and waits for them. Answers the
  // first error of those buffers that were live when the call began.
  int FlushPutBuffers(uint64_t streamId);
  // Hands over all buffers of this age, and waits for nothing.
  void HandOverOlderThan(uint64_t millis);

  // The next functions are called by the buffers themselves.

  // The writer pool has begun a buffer that others may have joined. From now on, none joins it.
  void NoteStart(DbClntPutBuffer* buffer);
  void NoteAnswer(DbClntPutBuffer* withRiders, int err);
  // Call this after the buffer's callbacks. It may free the buffer, this object and the client.
  void MarkPutBufferClean(DbClntPutBuffer* done);
  // A thread has an InCallback on its stack while it runs the callbacks of rows.
  struct InCallback {
    InCallback();
    ~InCallback();
  };

 private:
  using Buffer = std::shared_ptr<DbClntPutBuffer>;
  using ByAge = std::map<uint64_t, Buffer>;

  struct Wanted {
    std::string_view key;
    uint64_t keyHash;
    uint64_t size;
    size_t descriptor;  // see DescriptorSize
    bool encodedElsewhere;
  };

  struct NewRow {
    ApiCommonPut* put;
    uint64_t keyHash;
    uint64_t size;
    size_t descriptor;
  };

  int CheckRow(ApiCommonPut* row, int64_t size, Wanted* wanted) const;
  const Buffer* GetPutBuffer(const Wanted& wanted, const PutCall* call, Lock& lock, int* err);
  const Buffer* SearchLocked(const Wanted& wanted, uid_t uid);
  int CreatePutBuffer(std::string_view key, Buffer* buffer);
  const Buffer* InsertLocked(Buffer buffer, const Wanted& wanted);
  void IndexLocked(std::span<const Buffer> buffers);
  void IndexWithOthersLocked(DbClntPutBuffer* buffer, uint64_t keyHash);
  void HandOverOthersWithLocked(uint64_t keyHash, uid_t uid);
  // Gets all memory that is needed to add these rows and to send them. If there isn't enough, this
  // throws, the table stays as it is, and the rows still belong to the caller.
  void MakeRoomLocked(const Buffer& buffer, std::span<ApiCommonPut* const> rows, PutCall* call);
  void AddLocked(const Buffer& buffer, const NewRow& row, PutCall* call);
  void CheckMemoryLimits(Lock& lock);
  DbClntPutBuffer* LargestLocked() const;
  bool HasRoomLocked(ServerName server) const;
  uint64_t MostUncalledLocked() const;
  void AwaitRoomAt(ServerName server, Lock& lock);
  bool FewAreBehindLocked(ServerName server) const;
  void CountBehindLocked(DbClntPutBuffer* buffer);
  void UncountBehindLocked(DbClntPutBuffer* buffer);
  bool ShareRequestLocked(DbClntPutBuffer* buffer);
  void NoteAnswerLocked(DbClntPutBuffer* buffer, int err, WorkerPool::Waker* waker);
  void EnqueueLocked(DbClntPutBuffer* buffer, WorkerPool::Waker* waker = nullptr);

  void AskForLocked(Buffer buffer, size_t awaited = 1, WorkerPool::Waker* waker = nullptr);
  void HandOverLocked(Buffer buffer, WorkerPool::Waker* waker = nullptr);
  void HandOverRangeLocked(std::string_view key);
  Buffer HandOverKeyLocked(std::string_view key);
  template <class Visit>
  void ForEachLiveLocked(Visit visit);
  void StartFeedLocked(const std::string& feed);
  template <class Condition>
  void Wait(Lock& lock, std::condition_variable* changed, Condition done);
  void WaitFor(Lock& lock, std::span<const Buffer> buffers);
  void WaitUntil(Lock& lock, DbClntPutBuffer& buffer, int state);
  void WaitForRange(Lock& lock, std::string_view start, std::string_view end, uint64_t last,
                    bool awaitsCallbacks);

  // The `heapBytes` of all answered buffers, of all tables.
  static inline std::atomic<uint64_t> heapOfAllTables_ = 0;

  Inode* const table_;

  // Guards all below, and the buffers. What every put changes lies in the mutex's cache line. What
  // every put only reads lies in others.
  alignas(64) std::mutex mtx_;
  uint64_t unflushedPutBytes_ = 0;  // of live buffers

  alignas(64) uint64_t flushedPutBytes_ = 0;  // of buffers that were handed over and have no answer
  UncalledBytes uncalled_;                    // of answered buffers
  std::condition_variable room_;              // flushedPutBytes_ has room for one more writer
  std::condition_variable calledRoom_;        // and so have these two together
  std::condition_variable fewerAreBehind_;    // a count in numBehind_ is back at its limit
  uint64_t numbers_ = 0;
  RangeMap<std::vector<Buffer>> putbufMap_;  // live buffers by range, in each one for each user
  ByAge live_;
  // Live buffers by size, in steps of 8 KiB. The last list has all larger ones.
  std::list<DbClntPutBuffer*> liveBySize_[17];
  ByAge inFlight_;           // buffers that were handed over and aren't done
  KeyHolders keysUnderWay_;  // of buffers that were handed over and have no answer
  // Of live buffers in ranges where several users have one, or where a read has looked for a key.
  KeyHolders liveKeys_;
  // For each server: how many buffers were handed over, and wait for older ones with the same keys
  // or for the start of the buffer that they have joined.
  std::map<uint64_t, int> numBehind_;
  // The buffers of each feed, the oldest first.
  std::map<std::string, std::deque<Buffer>, std::less<>> feeds_;
  int waitingCallbacks_ = 0;
  // The buffers in the writer pool's queue that others may join. What they must have in common: the
  // tablet, the user, whether the rows came already encoded, and the flow. For buffers that are
  // awaited alone, null stands for all flows. These buffers are Leaving, so what TermsOf() answers
  // for them stays the same.
  using Terms = std::tuple<const TabletEntry*, uid_t, bool, const void*>;
  static Terms TermsOf(const DbClntPutBuffer& buffer);
  std::map<Terms, DbClntPutBuffer*> joinable_;
};

}  // namespace vorl::fs
