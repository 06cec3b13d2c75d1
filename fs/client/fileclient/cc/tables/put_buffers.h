#pragma once

#include <sys/types.h>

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
#include <vector>

#include "fs/client/fileclient/cc/tables/key_holders.h"
#include "fs/client/fileclient/cc/tables/range_map.h"

namespace vorl::fs {

class ApiCommonPut;
class Inode;
struct DbClntPutBuffer;

// A put call that is going to flush: the buffers that its rows went into.
struct PutCall {
  struct Touched {
    std::shared_ptr<DbClntPutBuffer> buffer;
    bool withSyncRow;
  };

  bool blocks = false;  // and so learns how its rows fared
  std::vector<Touched> buffers = {};
};

// The rows of one table that its servers don't have yet.
//
//   PutRow -> a live buffer -> handed over -> the writer pool -> answered -> called back
//
// A buffer is handed over when it is full, old, the largest of too many, or asked for.
// Handing over never waits, and needs no memory: a row that is taken can leave. Buffers travel side
// by side, but rows of one key in the order in which they were put: a key is in one live buffer
// only, and a buffer leaves once all are answered that were handed over before it with a key of its
// own. So nobody waits in a circle. The buffers of one feed of a stream leave one at a time, oldest
// first.
//
// A wait is for the buffers that existed when it began, and their callbacks. Inside a
// callback it ends with their answers, for one of them may be the caller's own.
//
// Part of a TableState. Any thread may use it. Its lock is taken before that of the
// client's PutFlusher, the open-file table's and the writer pool's.
class PutBuffers {
 public:
  using Lock = std::unique_lock<std::mutex>;

  explicit PutBuffers(Inode* table) : table_(table) {}

  Inode* table() const { return table_; }
  // A ServerName for work that waits for rows of all the table, whichever servers they are for.
  uint64_t ServerOfAll() const { return reinterpret_cast<uintptr_t>(this); }
  // A ServerName for a put of this key, whose tablet is known: what PutRow would wait for. That is
  // room among the rows for the tablet's server if there is none, else among all of the table's.
  uint64_t ServerOfPut(std::string_view key);
  // A ServerName for a read that flushes this range first: what its flush would wait for. NoServer
  // if no rows of the range are on their way.
  uint64_t ServerOfRange(std::string_view start, std::string_view end);

  // For who puts many rows in a row: the flush-wait lock, to be passed as `flushLocked`.
  // A put may let go of it for a while.
  Lock LockForPuts() { return Lock(mtx_); }

  // Takes the row, unless it answers EIO for the table's sticky error, E2BIG if it is too
  // large, EINVAL, or why there is no buffer for it. `call` may be null.
  int PutRow(ApiCommonPut* row, int64_t rowSize, PutCall* call, Lock* flushLocked = nullptr);
  // All of these rows of one key, in one buffer, or none: EIO or E2BIG as above, EINVAL,
  // else ENOMEM.
  int PutRowMut(std::string_view key, std::span<ApiCommonPut* const> rows,
                std::span<const int64_t> sizes, PutCall* call);

  // Hands the call's buffers over. If it blocks: the first of their errors.
  int FlushSpecificPutBuffers(const PutCall& call);
  // Sends and waits for all users' rows that may have this key.
  void FlushRange(std::string_view key);
  // Sends all rows, and waits for those that may have a key in [start, end). An empty end is that
  // of the table. The sticky error stays for whom it concerns.
  void DrainPutBuffers(std::string_view start = {}, std::string_view end = {});
  // Sends and waits for the rows of one stream of rows that were encoded elsewhere. The first
  // error of those buffers that hadn't left yet.
  int FlushPutBuffers(uint64_t streamId);
  // Waits for nothing.
  void HandOverOlderThan(uint64_t millis);

  // For the buffers.

  void NoteAnswer(DbClntPutBuffer* buffer, int err);
  // It may be the end of the buffer, of this object and of the client.
  void MarkPutBufferClean(DbClntPutBuffer* buffer);
  // Stands around the callbacks of rows.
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

  const Buffer* GetPutBuffer(const Wanted& wanted, Lock& lock, int* err);
  const Buffer* SearchLocked(const Wanted& wanted, uid_t uid);
  int CreatePutBuffer(std::string_view key, Buffer* buffer);
  const Buffer* InsertLocked(Buffer buffer, uint64_t keyHash);
  void JoinOthersLocked(DbClntPutBuffer* buffer, uint64_t keyHash);
  void HandOverOthersWithLocked(uint64_t keyHash, uid_t uid);
  // For these rows to be added, and to leave. Without memory the table stays as it is, and the
  // caller keeps them.
  void MakeRoomLocked(const Buffer& buffer, std::span<ApiCommonPut* const> rows, PutCall* call);
  void AddLocked(const Buffer& buffer, const NewRow& row, PutCall* call);
  void CheckMemoryLimits(Lock& lock);
  DbClntPutBuffer* LargestLocked() const;
  bool HasRoomAt(uint64_t server);
  void AwaitRoomAt(uint64_t server);
  bool FewAreBehindLocked(uint64_t server) const;
  void CountBehindLocked(DbClntPutBuffer* buffer);
  void StartFollowerLocked(DbClntPutBuffer* buffer);

  void HandOverLocked(Buffer buffer);
  template <class Condition>
  void HandOverAllLocked(Condition condition);
  void StartFeedLocked(const std::string& feed);
  template <class Condition>
  void Wait(Lock& lock, std::condition_variable* changed, Condition done);
  void WaitFor(Lock& lock, std::span<const Buffer> buffers);

  Inode* const table_;

  // Guards all below, and the buffers. What each put changes lies beside it, and apart from what
  // each only reads.
  alignas(64) std::mutex mtx_;
  uint64_t unflushedPutBytes_ = 0;  // of the live ones

  alignas(64) uint64_t flushedPutBytes_ = 0;  // of those without an answer
  std::condition_variable room_;              // flushedPutBytes_ has room for one more writer
  std::condition_variable fewerAreBehind_;    // at some server
  uint64_t numbers_ = 0;
  RangeMap<std::vector<Buffer>> putbufMap_;  // the live ones, one for each user
  ByAge live_;
  std::list<DbClntPutBuffer*> liveBySize_[17];  // 8 KiB each, but for the last
  ByAge inFlight_;                              // handed over, and not done
  KeyHolders keysUnderWay_;                     // of those without an answer
  KeyHolders sharedKeys_;                       // of live ones in ranges of several users
  // By server: how many were handed over, and wait for others with their keys.
  std::map<uint64_t, int> numBehind_;
  std::map<std::string, std::deque<Buffer>, std::less<>> feeds_;  // oldest first
  int waitingCallbacks_ = 0;
};

}  // namespace vorl::fs
