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

// Keeps what a client still has to send, and a thread that looks after it once a second:
//
// - Open buffers that nobody fills up or flushes.
// - Modification times. The server of a chunk may leave a file's time to the client,
//   which sets it once for all writes of some seconds.
//
// The thread hands both over to the writer pool. It never waits for a server, for it serves all
// files.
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
  // A modification time that is to be set. While it is queued, due or being sent, it pins the
  // file's inode.
  struct MTimeNode final : Entry, WorkItem {
    using Entry::Entry;
    ServerName Server() override;
    void Run(JNIEnv** env) override;

    std::shared_ptr<const currentUserInfo> user;
    bool isDue = false;  // out of the queue, to be sent by the pool or by a flush that comes first
    std::shared_ptr<FileWrites> onPool;  // keeps the file while this node is an item of the pool
    uint32_t cid = 0;                    // the file's container; set while `onPool` is
    bool sending = false;  // a thread is sending a time; the next one may be queued already
  };

  // Each write buffer calls BufferBegun before it can be sent, and BufferEnded once it is written
  // or given up. The client isn't destroyed in between.
  void BufferBegun(const FileWrites& file);
  void BufferEnded(const FileWrites& file);

  // Append is called when the file has got an open buffer, and Remove when it has none any more.
  // The caller holds the file's openMtx_.
  void Append(FileWrites* file);
  void Remove(FileWrites* file);

  // For the next two methods, the caller has a reference to the file's inode or a pin on it.

  // Has the file's modification time set in a few seconds, as the calling thread's user. Sets it at
  // once if the thread of this object isn't running.
  void EnqueueInode(FileWrites* file);
  // If a time is queued for the file, sends it now. Returns once it has been sent.
  void SendMtimeOf(FileWrites* file);

  // Sends all that is left, also what is written meanwhile. Doesn't wait for the files of bulk
  // loads.
  void SendAll();
  // Sends all that is left, and ends the thread. Call this when nothing writes through the client
  // any more.
  void Drain();
  // Ends the thread. It can't be started again.
  void JoinOnIdleFlusherThread() { thread_.Stop(); }

 private:
  void StartIdleFlusherThread();
  void RunIdleFlusher();
  void HandOverParkedBy(uint64_t second);
  void HandOverMtimesQueuedBy(uint64_t second);
  std::shared_ptr<FileWrites> ParkedBy(uint64_t second);
  void SendMtime(FileWrites* file, const char* from);
  void SendFromPool(MTimeNode* node);
  int64_t& CountOf(const FileWrites& file);

  std::mutex mtx_;                 // guards all but the thread
  std::condition_variable ended_;  // a count is 0, a time has been sent, or parked_ has grown
  int64_t numUnsent_ = 0;          // buffers, and times on the pool, but none of bulk loads
  int64_t numOfLoads_ = 0;         // those of bulk loads
  List<Entry, Entry> parked_;      // files with an open buffer; the oldest in front
  List<Entry, Entry> mTimes_;      // times that are queued; the oldest in front

  ClientThread thread_;
};

}  // namespace vorl::fs
