#pragma once

#include <atomic>
#include <cstdint>

// A client's tablet maps and index lists share one budget. Under pressure, those of
// tables that nobody uses go first.
namespace vorl::fs {

class Inode;
class InodeTab;

// Bytes that count against the budget for as long as this lives.
class CountedBytes {
 public:
  explicit CountedBytes(InodeTab* itab) : itab_(itab) {}
  ~CountedBytes() { Set(0); }
  CountedBytes(const CountedBytes&) = delete;
  CountedBytes& operator=(const CountedBytes&) = delete;

  uint64_t bytes() const { return bytes_; }
  void Set(uint64_t bytes);

 private:
  InodeTab* const itab_;
  std::atomic<uint64_t> bytes_{0};
};

// The caller of these holds no lock.

// Whether nothing more may be cached. Then one unused table gives back what it has.
bool TableCacheCheckMax(Inode* table);
// After something was cached.
void CheckAndReleaseCacheMemory(InodeTab* itab);

}  // namespace vorl::fs
