#pragma once

#include <cstdint>

// Decides when a stream reads ahead, and which part of the file. The classes here only decide: the
// stream that owns them locks them, and does the reading.
namespace vorl::fs {

// `count` windows of RA_SIZE bytes that follow each other.
struct Windows {
  static constexpr uint64_t RA_SIZE = 256 << 10;
  static constexpr int NUM_RA = 2;  // the largest `count`

  uint64_t start = 0;
  int count = 0;

  bool operator==(const Windows&) const = default;
};

// For streams of libhdfs: keeps windows ahead of a reader that goes on page by page. It begins anew
// in each chunk of the file, and never reads ahead into the next chunk.
class SequentialPolicy {
 public:
  static constexpr uint64_t READ_SIZE = 64 << 10;

  explicit SequentialPolicy(uint64_t chunkSize) : chunksz_(chunkSize) {}

  // Call this for each page that the reader needs. Answers the windows that are to be read now.
  Windows updateReadAhead(uint64_t position);

 private:
  const uint64_t chunksz_;
  uint64_t raPos_ = 0;  // the start of the last window that this policy has asked for
  uint64_t prevPageOff_ = 0;
  int raHits_ = 3;
};

// For a mount, whose kernel sends the requests of one reader in any order. Notes which blocks of
// 128 KiB have been read in the current window and in the next one. These windows are of 1 MiB, and
// so are larger than those of `Windows`.
class WindowPolicy {
 public:
  struct Advice {
    bool aroundCache = false;
    Windows ahead = {};

    bool operator==(const Advice&) const = default;
  };

  explicit WindowPolicy(uint64_t chunkSize) : chunksz_(chunkSize) {}

  Advice updateReadAhead(uint64_t offset);
  // True while the requests are scattered over the file, so that caching doesn't pay.
  bool skipCache() const { return skipCache_; }
  void Trace(uint64_t offset, int pagesInUse, bool aroundCache) const;

 private:
  bool NoteRequest(uint64_t window, int block);
  bool NoteBlockOfCurrentWindow(int block);
  void resetRAParams();
  Windows doReadAhead(uint64_t offset, uint64_t raOff) const;

  const uint64_t chunksz_;
  uint64_t raPos_ = 0;
  uint64_t raWindow_ = 1;  // the number of the next window
  uint16_t raMap_ = 0;  // the blocks that were read: of the current window in the low byte, of the
                        // next in the high byte
  uint8_t setBits_ = 0;
  int raHits_ = 0;
  int raMisses_ = 0;
  bool skipCache_ = false;
};

// Sets how many streams of a mount may read ahead at a time. Before the first call, none may.
void SetMaxReadAheadSessions(uint32_t sessions);
// Call this before a stream of a mount reads ahead. False if too many do already.
bool TakeReadAheadSession();
// Call this when such a stream no longer reads ahead. Does nothing if no stream is counted.
void ReturnReadAheadSession();

}  // namespace vorl::fs
