#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorl::fs {

// A payload that grows, in spare pages. For one thread.
class PageSink {
 public:
  PageSink() = default;
  ~PageSink();
  PageSink(const PageSink&) = delete;
  PageSink& operator=(const PageSink&) = delete;

  void AddBytes(const void* bytes, size_t length);
  // For RowColEncoder::Init, with the sink as its argument.
  static void Print(void* sink, const uint8_t* bytes, uint64_t length) {
    static_cast<PageSink*>(sink)->AddBytes(bytes, length);
  }
  // By bytes that somebody else will write.
  void Grow(size_t length) { AddBytes(nullptr, length); }

  size_t size() const { return size_; }
  // For rows, which watch it grow while they are encoded.
  size_t* count() { return &size_; }

  // Just its bytes. Good until it grows.
  std::span<const iovec> iov() const { return pages_; }
  std::vector<iovec> Slice(size_t start, size_t end) const;
  std::string Copy(size_t start, size_t end) const;
  // The row checksum of the bytes from `start` on, aligned on that.
  uint32_t ComputeCRC(size_t start) const;

 private:
  template <class Visit>
  void ForEachPiece(size_t start, size_t end, Visit visit) const;

  std::vector<iovec> pages_;  // all but the last are full
  size_t size_ = 0;
};

}  // namespace vorl::fs
