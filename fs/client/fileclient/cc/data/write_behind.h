#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/location/server_name.h"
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
// So writes to the same byte reach the server one after the other, and all other writes travel at
// the same time. Handing a buffer over never waits: if it has to wait for earlier buffers, the last
// of these puts it on the writer pool.
//
// Owned by its inode and by its buffers. A buffer still uses it for a moment after it has given up
// its pin on the inode. Any thread may call.
class FileWrites : public std::enable_shared_from_this<FileWrites> {
 public:
  FileWrites(ClusterClient* client, Inode* inode) : client_(client), inode_(inode) {}

  // Use these only with a reference to the inode, or a pin on it.
  ClusterClient* client() const { return client_; }
  Inode* inode() const { return inode_; }

  // Write errors. The buffers of a file share its errors: after one, what hasn't been sent by then
  // is dropped. All streams that write to the file by then must answer the error, for the bytes may
  // have been theirs. Streams that are opened later have nothing to do with it.
  //
  // So each stream notes numErrors() when it is opened, and passes this number along with its
  // writes, as `knownErrors`. An inline write with UINT64_MAX answers only for itself: no earlier
  // error stops it, and its own isn't counted.

  uint64_t numErrors() const { return numErrors_; }
  // The file's last write error, if it has had more than `known`. Else 0.
  int ErrorSince(uint64_t known) const { return numErrors_ > known ? lastError_.load() : 0; }
  // Call this when a buffer has failed. Counts no second error for buffers that were written before
  // the first one.
  void Fail(uint64_t knownErrors, int err);

  // Set this before the first write if the file belongs to a bulk load: its bytes are worth nothing
  // before the load ends, so closing the client doesn't wait for them.
  bool isOfLoad = false;
  // Set this before the first write if the file's bytes need wire security, whatever the file's own
  // attributes say.
  bool needsWireSecurity = false;

  // Takes the bytes of `piece`, which lie in one fid, from `source`. Answers 0 or an error code.
  int Add(Piece piece, IovCursor* source, const WriteMode& mode);

  // Hands over the open buffer if it has bytes from `first` to `last`. Answers true if it did so
  // and the writer pool is over its limit.
  bool HandOver(uint64_t first = 0, uint64_t last = UINT64_MAX);
  // Returns once all buffers with bytes from `first` to `last` are written. Hands the open buffer
  // over for this. Doesn't wait for writes that come later.
  void WriteOut(uint64_t first, uint64_t last);
  // Hands over the open buffer if it was opened at this second of the steady clock, or earlier.
  void HandOverIfParkedBy(uint64_t second);

  // The server that gets the buffer that was handed over last.
  ServerName Server() const;

  bool HasBuffers() const { return wbufCount_.load(std::memory_order_acquire) > 0; }
  // The offset behind the last unwritten byte, or 0 if there is none. Bytes that will be dropped
  // after a write error don't count.
  uint64_t MaxBufPosition();

  // Truncations. A buffer has crossed a truncation if it had been handed over when the reply to the
  // truncation came, but wasn't answered yet. The server may have written it before the truncation
  // or after. All later buffers are written after it.

  // Call this when a truncation has been answered. Answers the offset behind the last unwritten
  // byte, or 0 if there is none. Locks `*lock`: until the caller unlocks it, no write changes the
  // file's size, and the caller can set it.
  uint64_t Truncated(std::unique_lock<std::mutex>* lock);
  // Waits until all buffers that have crossed the last truncation are written. False if no buffer
  // has crossed it.
  bool AwaitCrossed();
  // The offset behind the last byte that was written after the last truncation, or 0 if there is
  // none. Locks `*lock` like Truncated.
  uint64_t EndSinceTruncation(std::unique_lock<std::mutex>* lock);

  // Call this when a buffer is written or given up. Starts the buffers that have waited for it.
  void MarkBufferClean(ClientWriteBuffer* wb);

 private:
  friend class IdleFlusherList;

  int AddBehind(Piece* piece, IovCursor* source, const WriteMode& mode);
  int AddInline(Piece* piece, IovCursor* source, const WriteMode& mode);
  void CountBuffer();
  // For both, the caller holds openMtx_. True if the writer pool is over its limit.
  bool HandOverOpenLocked();
  bool HandOverLocked(ClientWriteBuffer* wb);
  void Throttle(bool poolIsFull, uint64_t knownErrors);
  void WaitUntilWritten(uint64_t youngest, uint64_t first, uint64_t last);
  template <class Done>
  void WaitUntil(Done done);
  uint64_t MaxBufPositionLocked();

  ClusterClient* const client_;
  Inode* const inode_;
  std::atomic<uint64_t> numErrors_{0};
  std::atomic<int> lastError_{0};
  std::atomic<int> wbufCount_{0};  // the open buffer, and those that are handed over
  std::atomic<uint32_t> lastCid_{0};

  // Lock order: openMtx_, then one of orderMtx_, the IdleFlusherList's and the inode's; the
  // pools' come last. Bytes are copied and compressed under openMtx_, which no sender takes.
  std::mutex openMtx_;
  ClientWriteBuffer* wbuf_ = nullptr;  // guarded by openMtx_
  uint64_t numHandedOver_ = 0;         // guarded by openMtx_, as the next three
  uint64_t numTruncations_ = 0;
  uint64_t youngestCrossed_ = 0;
  uint64_t endSinceTruncation_ = 0;  // doesn't count the open buffer

  std::mutex orderMtx_;
  std::condition_variable written_;
  // In the order of their numbers; guarded by orderMtx_.
  List<ClientWriteBuffer, ClientWriteBuffer> handedOver_;
  uint64_t highestPos_ = 0;  // no buffer in handedOver_ ends behind it; guarded by orderMtx_

  IdleFlusherList::Entry parked_{this};
  IdleFlusherList::MTimeNode mTime_{this};
};

}  // namespace vorl::fs
