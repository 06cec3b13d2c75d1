#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class ClientWriteBuffer;
class ClusterClient;
class Inode;
class IovCursor;
struct WriteMode;

// The unwritten buffers of one file, and their order.
//
//   open          at most one: the next write may extend it
//   handed over   numbered, and waiting for the earlier ones that have some of its bytes
//   under way     on the writer pool, or on its writer's thread if that writes inline
//
// So writes to one byte reach the server in turn and all others travel side by side.
// Handing over never waits: a buffer is started by the last one that it waits for.
//
// Owned by its inode and by its buffers, for these still need it just after they have
// let go of the inode. Any thread may call.
class FileWrites : public std::enable_shared_from_this<FileWrites> {
 public:
  FileWrites(ClusterClient* client, Inode* inode) : client_(client), inode_(inode) {}

  // For who has a reference to the inode, or a pin.
  ClusterClient* client() const { return client_; }
  Inode* inode() const { return inode_; }

  // The first failure. It stays, and what isn't sent by then is dropped.
  int error() const { return wbufErr_.load(std::memory_order_acquire); }
  void Fail(int err);

  // Takes the bytes of one fid from `source`. 0 or an error code.
  int Add(Piece piece, IovCursor* source, const WriteMode& mode);

  // Both are about buffers with bytes from `first` to `last`, and ignore later writes.
  // True: the writer pool is over its limit.
  bool HandOver(uint64_t first = 0, uint64_t last = UINT64_MAX);
  void WriteOut(uint64_t first, uint64_t last);
  // The open buffer, if it became that no later than this second of the steady clock.
  void HandOverIfParkedBy(uint64_t second);

  // That of what was handed over last.
  uint64_t Server() const;

  bool HasBuffers() const { return wbufCount_.load(std::memory_order_acquire) > 0; }
  // Behind the last unwritten byte; 0 if there is none.
  uint64_t MaxBufPosition();

  // Truncations. What has been handed over by the reply to one and is unanswered then has
  // crossed it: the server may have made it before or after. What comes later comes after.

  // One has been answered. `*lock` keeps writes from the size until the caller has set it.
  // Answers what MaxBufPosition does.
  uint64_t Truncated(std::unique_lock<std::mutex>* lock);
  bool AwaitCrossed();
  // Behind the last byte that has come later; 0 if there is none. The lock as above.
  uint64_t EndSinceTruncation(std::unique_lock<std::mutex>* lock);

  // The buffer is written, or given up.
  void MarkBufferClean(ClientWriteBuffer* wb);

 private:
  friend class IdleFlusherList;

  int AddBehind(Piece* piece, IovCursor* source, const WriteMode& mode);
  int AddInline(Piece* piece, IovCursor* source, const WriteMode& mode);
  void CountBuffer();
  // With openMtx_.
  bool HandOverOpenLocked();
  bool HandOverLocked(ClientWriteBuffer* wb);
  void Throttle(bool poolIsFull);
  void WaitUntilWritten(uint64_t youngest, uint64_t first, uint64_t last);
  template <class Done>
  void WaitUntil(Done done);
  uint64_t MaxBufPositionLocked();

  ClusterClient* const client_;
  Inode* const inode_;
  std::atomic<int> wbufErr_{0};
  std::atomic<int> wbufCount_{0};  // open and handed over
  std::atomic<uint32_t> lastCid_{0};

  // Lock order: openMtx_, then one of orderMtx_, the IdleFlusherList's and the inode's; the
  // pools' come last. Bytes are copied and compressed under openMtx_, which no sender takes.
  std::mutex openMtx_;
  ClientWriteBuffer* wbuf_ = nullptr;  // guarded by openMtx_
  uint64_t numHandedOver_ = 0;         // guarded by openMtx_, as the next three
  uint64_t numTruncations_ = 0;
  uint64_t youngestCrossed_ = 0;
  uint64_t endSinceTruncation_ = 0;  // without the open buffer

  std::mutex orderMtx_;
  std::condition_variable written_;
  List<ClientWriteBuffer, ClientWriteBuffer> handedOver_;  // by number; guarded by orderMtx_
  uint64_t highestPos_ = 0;  // none of them ends behind it; guarded by orderMtx_

  IdleFlusherList::Entry parked_{this};
  IdleFlusherList::MTimeNode mTime_{this};
};

}  // namespace vorl::fs
