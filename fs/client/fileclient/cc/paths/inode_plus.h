#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/read_ahead.h"
#include "fs/client/fileclient/cc/paths/read_policy.h"

namespace vorl::fs {

class ClusterClient;
class FidMsg;
class Inode;
class PageCache;

// What a stream is open for: 1 stands for reading, 2 for writing.
enum hdfsStreamType {
  UNINITIALIZED = 0,
  INPUT_STREAM = 1,
  OUTPUT_STREAM = 2,
  READ_WRITE_STREAM = 3,
};

struct StreamOptions {
  hdfsStreamType type = INPUT_STREAM;
  int accessBits = 0;     // rights that the opener must have; 0: not checked
  bool truncate = false;  // empty a regular file, after the check of its rights
  bool append = false;
  bool mounted = false;  // the stream is a mount's: this decides how it caches and reads ahead
  bool direct = false;   // no cache, and each write is sent at once
};

// The pages that a read lends to its caller, instead of copying their bytes. The caller provides
// both arrays, with room for length / 8192 + 2 entries each. It gives the pages back through
// dropPages, before it closes the stream.
struct LentPages {
  iovec* iov;
  Page** pages;
  int count = 0;
  bool cutShort = false;  // the cache had no more to lend: this isn't the file's end
};

// A stream: an open file with a position, a cache of pages and read-ahead.
//
// The stream is a connection of the client that opened it, so the client lives as long as the
// stream. The cache is filled with the rights of the user who opened the stream. Any thread may
// call. Reads and writes answer the number of bytes or a negative code. That is -EBADF once the
// stream is closing, or once the client no longer knows the file.
class InodePlus final : public ReadAheadStream {
 public:
  // Takes over the caller's reference to `inode`, even if there is no memory for the stream.
  static std::unique_ptr<InodePlus> Make(ClusterClient* client, Inode* inode);
  // Closes the stream without a flush, unless closeFile has been called.
  ~InodePlus();

  // Call this once, before any other method. Checks the opener's rights, truncates the file, and
  // sets the position and the cache's size. Answers 0 or an error code.
  int prepare(const StreamOptions& options);
  int truncateToZero();
  // Waits until all calls and all read-ahead under way have ended, and closes the file. Answers
  // like flushBuffers.
  int closeFile(bool flush);
  // Gives back the read-ahead session of a mount's stream, if it holds one.
  void returnSession();

  ClusterClient* client() const { return client_; }
  // Null once the stream is closed.
  Inode* inode() const { return inode_; }
  hdfsStreamType type() const { return io_type_; }
  // The user who opened the stream. Null stands for the process's own user.
  std::shared_ptr<const currentUserInfo> opener() { return opener_.Renew(); }
  bool raEnabled() const { return raEnabled_; }
  int cachePages() const;
  // Whether reads should go around the cache.
  bool skipCache() const { return skipCache_; }
  // How many bytes callers have got from this stream. Local ones came through shared memory.
  uint64_t totalBytesRead() const { return totalBytesRead_; }
  uint64_t localBytesRead() const { return localBytesRead_; }

  uint64_t position() const;
  void seek(uint64_t position);

  // Reading (stream_read.cc).
  //
  //                    copies   lends
  //   at the position  read     readv
  //   anywhere         readll   readvll
  //   without cache    pread    preadvll

  // If read fails after some bytes, it answers their number, and the next read answers the error.
  int64_t read(char* buf, uint32_t len);
  int64_t readll(char* buf, uint64_t position, uint32_t len);
  int64_t pread(char* buf, uint64_t position, uint32_t len);
  int64_t readv(uint32_t len, LentPages* lent);
  int64_t readvll(uint64_t position, uint32_t len, LentPages* lent);
  int64_t preadvll(uint64_t position, uint32_t len, LentPages* lent);
  // Takes back pages that were lent. `pread` is true if they are from preadvll.
  void dropPages(Page** pages, int count, bool pread);

  // A mount calls this before each read. If the answer is true, it should read around the cache.
  bool updateReadAhead(uint64_t offset, uint32_t len);
  // Reads the file ahead from `start` to `end`, in whole windows of `rasize` bytes. Does nothing if
  // this stream doesn't read ahead.
  void readAhead(uint64_t start, uint64_t end, uint32_t rasize);

  // Writing (stream_write.cc). With `pwrite` the bytes go to `position`, else to the stream's own
  // position.

  int64_t write(bool pwrite, const char* buf, uint64_t position, uint32_t len);
  int64_t writev(bool pwrite, const iovec* iov, int count, uint64_t position, uint32_t len);
  // Returns once all that was written is on the servers. Answers the file's write error, if it has
  // come since this stream was opened to write.
  int flushBuffers();

  // The table's fid, if libdb has opened this stream for a table.
  std::shared_ptr<FidMsg> tableFid;

 private:
  InodePlus(ClusterClient* client, Inode* inode);

  // One read or write in progress. False if the stream refuses the call.
  class Call {
   public:
    explicit Call(InodePlus* stream) : stream_(stream->ReadWriteAllowed() ? stream : nullptr) {}
    ~Call() {
      if (stream_) stream_->EndCall();
    }
    Call(const Call&) = delete;
    explicit operator bool() const { return stream_ != nullptr; }

   private:
    InodePlus* const stream_;
  };
  struct Reading;

  bool ReadWriteAllowed();
  void EndCall();
  bool WantsReadAhead() const;
  int getCacheSize();
  int fuseCacheSize();

  int64_t ReadAtPositionLocked(Reading reading);
  int64_t ReadThroughCache(Reading* reading);
  void AnnouncePages(const Reading& reading);
  int64_t ReadNextPage(Reading* reading);
  int64_t ReadRestWithoutPage(Reading* reading);
  int64_t ReadIntoOwnPages(uint64_t position, uint32_t len, LentPages* lent);
  int64_t ReadAroundCache(char* buf, uint64_t position, uint32_t len);
  int RecheckEnd(uint64_t position);
  Page* getDataIntoCache(uint64_t position, const Reading& reading,
                         std::unique_lock<PageCache>& lock);
  void FillIfQueued(const Page& page, std::unique_lock<PageCache>& lock);
  uint64_t BytesFrom(uint64_t position) const;
  bool IsCurrentLocked(const Page& page) const;
  std::vector<Page*> AllocateLocked(uint64_t start, uint64_t len);
  void readPages(std::span<Page* const> pages, bool keepFirst);
  void readPagesAhead(std::span<Page* const> pages) override;
  void QueueWindows(uint64_t reader, uint64_t start, uint64_t count, uint64_t size);
  void CountRead(uint64_t bytes, uint64_t localBytes);

  template <class Send>
  int64_t WriteRange(bool pwrite, uint64_t start, uint32_t len, Send send);
  void invalidateCachePages(uint64_t startPos, uint64_t endPos);

  ClusterClient* const client_;
  Inode* inode_;
  const uint64_t chunksz_;

  // Set by prepare, and not changed until the stream is closed.
  hdfsStreamType io_type_ = UNINITIALIZED;
  bool raEnabled_ = false;
  bool flushInline_ = false;
  std::unique_ptr<PageCache> pageCache_;

  // How many write errors the file had had when this stream was opened to write. The stream answers
  // only later ones (FileWrites::ErrorSince). A stream that only reads answers none.
  uint64_t knownErrors_ = UINT64_MAX;
  // The same number for writes. On a mount a program may write on after an error, as on a disk. So
  // a write there answers the error once, and then this is UINT64_MAX: each write is sent before it
  // returns, and answers for itself, until one succeeds. Flush and close go on answering the error:
  // they speak of all bytes, and the answer may have gone to a child process that has merely ended.
  std::atomic<uint64_t> knownToWrites_{0};

  std::atomic<bool> holdsSession_{false};
  std::atomic<bool> skipCache_{false};
  std::atomic<uint64_t> totalBytesRead_{0};
  std::atomic<uint64_t> localBytesRead_{0};
  std::atomic<bool> fillsAreLocal_{false};  // the last fill of the cache used shared memory

  // The number of reads and writes in progress, plus the flag Exiting once the stream is closing.
  // While the flag is set, the number is only lowered under exitMtx_.
  static constexpr uint32_t Exiting = 1u << 31;
  std::atomic<uint32_t> rwInProgress_{0};

  // A read at the stream's position holds this until it ends, also while it fills the cache. Lock
  // order: this one, the cache's lock, the inode's lock.
  mutable std::mutex streamMtx_;
  uint64_t curPos_ = 0;   // guarded by streamMtx_, like the next five members
  bool appends_ = false;  // opened to append, and not moved by seek() since
  uint64_t lastReadEnd_ = 0;
  uint64_t announced_ = 0;   // sequential_ has been told of the pages up to here
  bool readsAhead_ = false;  // sequential_ has asked for windows since the reader's last jump
  SequentialPolicy sequential_;

  LastingUser opener_;  // the cache is filled with this user's rights, whichever user reads

  std::mutex raLock_;     // no other lock is taken under it
  WindowPolicy windows_;  // guarded by raLock_
};

}  // namespace vorl::fs
