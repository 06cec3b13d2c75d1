#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/data/read_ahead.h"
#include "fs/client/fileclient/cc/paths/read_policy.h"

namespace vorl::fs {

class ClusterClient;
class FidMsg;
class Inode;
class PageCache;
struct currentUserInfo;

// Bit 1 reads, bit 2 writes.
enum hdfsStreamType {
  UNINITIALIZED = 0,
  INPUT_STREAM = 1,
  OUTPUT_STREAM = 2,
  READ_WRITE_STREAM = 3,
};

struct StreamOptions {
  hdfsStreamType type = INPUT_STREAM;
  int accessBits = 0;     // that the opener must have; 0: nobody asks
  bool truncate = false;  // a regular file, after that check
  bool append = false;
  bool mounted = false;  // sized and read ahead for a mount
  bool direct = false;   // no cache, and each write is sent at once
};

// Where a lending read puts its pages: room for length / 8192 + 2 of each. They go back
// through dropPages, before the stream is closed.
struct LentPages {
  iovec* iov;
  Page** pages;
  int count = 0;
  bool cutShort = false;  // the cache had no more to lend: this isn't the file's end
};

// A stream: an open file with a position, a cache of pages and read-ahead.
//
// It keeps the client that opened it, as one of its connections, and fills its cache
// as the user who opened it. Any thread may call. Reads and writes answer the number of
// bytes or a negative code: -EBADF once it is closing or the client has given the file up.
class InodePlus final : public ReadAheadStream {
 public:
  // Takes over the caller's reference to `inode`, even if there is no memory for the stream.
  static std::unique_ptr<InodePlus> Make(ClusterClient* client, Inode* inode);
  // Closes it if that isn't done, without a flush.
  ~InodePlus();

  // Once, before all else: checks access, truncates, sets the position and sizes the
  // cache. 0 or an error code.
  int prepare(const StreamOptions& options);
  int truncateToZero();
  // Waits for calls and read-ahead under way. 0 or the file's write error.
  int closeFile(bool flush);
  // Gives back the read-ahead session of a mount's stream, if it holds one.
  void returnSession();

  ClusterClient* client() const { return client_; }
  // Null once it is closed.
  Inode* inode() const { return inode_; }
  hdfsStreamType type() const { return io_type_; }
  // The user who opened it, null for the process.
  std::shared_ptr<const currentUserInfo> opener() { return RenewOpener(); }
  bool raEnabled() const { return raEnabled_; }
  int cachePages() const;
  // Whether reads should go around the cache.
  bool skipCache() const { return skipCache_; }
  // Of what callers have been handed; local bytes came through shared memory.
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

  // If it fails after some bytes it answers those; the error comes with the next.
  int64_t read(char* buf, uint32_t len);
  int64_t readll(char* buf, uint64_t position, uint32_t len);
  int64_t pread(char* buf, uint64_t position, uint32_t len);
  int64_t readv(uint32_t len, LentPages* lent);
  int64_t readvll(uint64_t position, uint32_t len, LentPages* lent);
  int64_t preadvll(uint64_t position, uint32_t len, LentPages* lent);
  // `pread`: they are from preadvll.
  void dropPages(Page** pages, int count, bool pread);

  // A mount's, before each read. True: read around the cache.
  bool updateReadAhead(uint64_t offset, uint32_t len);
  // The whole windows of `rasize` from `start` to `end`, if read-ahead is on.
  void readAhead(uint64_t start, uint64_t end, uint32_t rasize);

  // Writing (stream_write.cc). Without `pwrite` they go to the stream's position.

  int64_t write(bool pwrite, const char* buf, uint64_t position, uint32_t len);
  int64_t writev(bool pwrite, const iovec* iov, int count, uint64_t position, uint32_t len);
  // 0 or a positive code.
  int flushBuffers();

  // Of a table that libdb has opened.
  std::shared_ptr<FidMsg> tableFid;

 private:
  InodePlus(ClusterClient* client, Inode* inode);

  // Counts a call for as long as it lives, unless that is refused.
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
  std::shared_ptr<const currentUserInfo> RenewOpener();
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

  // Fixed by prepare.
  hdfsStreamType io_type_ = UNINITIALIZED;
  bool raEnabled_ = false;
  bool flushInline_ = false;
  std::unique_ptr<PageCache> pageCache_;

  std::atomic<bool> holdsSession_{false};
  std::atomic<bool> skipCache_{false};
  std::atomic<uint64_t> totalBytesRead_{0};
  std::atomic<uint64_t> localBytesRead_{0};
  std::atomic<bool> fillsAreLocal_{false};  // the last one was

  // Calls in progress. While it is closing, only who holds exitMtx_ ends one.
  static constexpr uint32_t Exiting = 1u << 31;
  std::atomic<uint32_t> rwInProgress_{0};  // and the flag

  // Held through a read at the position, fills included. Before the cache's lock, which
  // is before the inode's.
  mutable std::mutex streamMtx_;
  uint64_t curPos_ = 0;  // guarded by streamMtx_, as the next four
  uint64_t lastReadEnd_ = 0;
  uint64_t announced_ = 0;   // the policy has heard of the pages up to here,
  bool readsAhead_ = false;  // and asked for windows, since the reader goes on
  SequentialPolicy sequential_;

  std::mutex openerMtx_;                           // innermost
  std::shared_ptr<const currentUserInfo> opener_;  // guarded by openerMtx_

  std::mutex raLock_;     // no other lock is taken under it
  WindowPolicy windows_;  // guarded by raLock_
};

}  // namespace vorl::fs
