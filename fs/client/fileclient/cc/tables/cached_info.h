#pragma once

#include <atomic>
#include <cstdint>

// The tablet maps and index lists that a client caches share one budget of memory. If it runs
// short, those of tables that aren't in use go first.
namespace vorl::fs {

class Inode;
class InodeTab;

// Bytes that count against the budget for as long as this object lives.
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

// Hold no lock when you call the next two functions.

// Call this before you cache something of `table`. True if the client's budget is exceeded: then
// cache nothing. In this case the function also clears what is cached of one table that isn't in
// use, so that a later call finds room.
bool TableCacheCheckMax(Inode* table);
// Call this after something was cached. If too much is cached, clears what is cached of tables that
// aren't in use.
void CheckAndReleaseCacheMemory(InodeTab* itab);

}  // namespace vorl::fs
