#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorl::fs {

// A payload that grows, in spare pages. Used by one thread at a time.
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
  // Adds `length` bytes, which the caller writes later.
  void Grow(size_t length) { AddBytes(nullptr, length); }

  size_t size() const { return size_; }
  // A pointer to the size, for ApiCommonPut::encodeRow(), which reads it while the payload grows.
  size_t* count() { return &size_; }

  // The payload, without the unused rest of its last page. Good until the payload grows.
  std::span<const iovec> iov() const { return pages_; }
  std::vector<iovec> Slice(size_t start, size_t end) const;
  std::string Copy(size_t start, size_t end) const;
  // The checksum of a row whose bytes go from `start` to the payload's end.
  uint32_t ComputeCRC(size_t start) const;

 private:
  template <class Visit>
  void ForEachPiece(size_t start, size_t end, Visit visit) const;

  std::vector<iovec> pages_;  // all but the last are full
  size_t size_ = 0;
};

}  // namespace vorl::fs
