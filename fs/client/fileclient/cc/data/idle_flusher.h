#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/client_thread.h"
#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class FileWrites;

// What a client has yet to send, and the thread that sees to it once a second:
//
// - Open buffers that nobody fills up or flushes.
// - Modification times. The server of a chunk may leave a file's time to the client,
//   which sets it once for all writes of some seconds.
//
// The thread hands both over to the writer pool, and waits for nobody: it serves all files.
//
// Owned by its client. Any thread may call.
class IdleFlusherList {
 public:
  // A file's place in a list; guarded by mtx_.
  struct Entry : ListLink<Entry> {
    explicit Entry(FileWrites* of) : file(of) {}
    FileWrites* const file;
    uint64_t since = 0;  // seconds of the steady clock
  };
  // While it is in the queue, due or being sent, it pins the file.
  struct MTimeNode final : Entry, WorkItem {
    using Entry::Entry;
    ServerName Server() override;
    void Run(JNIEnv** env) override;

    std::shared_ptr<const currentUserInfo> user;
    bool isDue = false;                  // for the pool, or for a flush that comes first
    std::shared_ptr<FileWrites> onPool;  // until the pool begins, which may find nothing to do
    uint32_t cid = 0;                    // meanwhile
    bool sending = false;                // an earlier one, if it is waiting again
  };

  // Every buffer pins its client.
  void BufferBegun();
  void BufferEnded();

  // The file has got an open buffer, or has it no more. The caller holds its openMtx_.
  void Append(FileWrites* file);
  void Remove(FileWrites* file);

  // For both, the caller has a reference to the file or a pin.

  // Its time is to be set, for the calling thread's user. Without a thread, at once.
  void EnqueueInode(FileWrites* file);
  // Returns once what has been queued for it is sent.
  void SendMtimeOf(FileWrites* file);

  // Sends all, and ends the thread. Nobody writes any more.
  void Drain();
  // No thread runs after this, nor starts.
  void JoinOnIdleFlusherThread() { thread_.Stop(); }

 private:
  void StartIdleFlusherThread();
  void RunIdleFlusher();
  void HandOverParkedBy(uint64_t second);
  void HandOverMtimesQueuedBy(uint64_t second);
  void WaitUntilSent();
  std::shared_ptr<FileWrites> ParkedBy(uint64_t second);
  void SendMtime(FileWrites* file, const char* from);
  void SendFromPool(MTimeNode* node);

  std::mutex mtx_;                 // guards all but the thread
  std::condition_variable ended_;  // the last of those, or the sending of a time
  int64_t numUnsent_ = 0;          // buffers, and times on the pool
  List<Entry, Entry> parked_;      // the oldest in front, as in the next
  List<Entry, Entry> mTimes_;

  ClientThread thread_;
};

}  // namespace vorl::fs
