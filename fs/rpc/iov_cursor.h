#pragma once

#include <sys/uio.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace vorl::fs {

// A position in a list of vectors, which belongs to the caller and has to stay. The position only
// moves forward.
class IovCursor {
 public:
  IovCursor() = default;
  IovCursor(const iovec* iov, int count) : iov_(iov), count_(count) { SkipFull(); }

  static uint64_t TotalLen(const iovec* iov, int count) {
    uint64_t total = 0;
    for (int i = 0; i < count; ++i) total += iov[i].iov_len;
    return total;
  }

  bool hasRoom() const { return count_ > 0; }

  // Fills `out` with the next `limit` bytes as vectors, or with fewer if that takes more than `max`
  // vectors. Answers how many vectors it has filled, and adds their bytes to `bytes`.
  int Fill(iovec* out, int max, uint64_t limit, uint64_t* bytes) const {
    int filled = 0;
    size_t offset = offset_;
    for (int i = 0; i < count_ && filled < max && limit > 0; ++i, offset = 0) {
      if (iov_[i].iov_len == offset) continue;
      const size_t take = std::min<uint64_t>(iov_[i].iov_len - offset, limit);
      out[filled++] = {static_cast<uint8_t*>(iov_[i].iov_base) + offset, take};
      limit -= take;
      *bytes += take;
    }
    return filled;
  }

  void Advance(uint64_t n) {
    Walk(n, [](uint8_t*, size_t) {});
  }

  // Copies into the vectors.
  void CopyIn(const uint8_t* from, uint64_t n) {
    Walk(n, [&from](uint8_t* to, size_t size) {
      memcpy(to, from, size);
      from += size;
    });
  }

 private:
  template <class Visit>
  void Walk(uint64_t n, Visit visit) {
    while (n > 0 && count_ > 0) {
      const size_t take = std::min<uint64_t>(iov_->iov_len - offset_, n);
      visit(static_cast<uint8_t*>(iov_->iov_base) + offset_, take);
      offset_ += take;
      n -= take;
      SkipFull();
    }
  }

  void SkipFull() {
    for (; count_ > 0 && iov_->iov_len == offset_; ++iov_, --count_) offset_ = 0;
  }

  const iovec* iov_ = nullptr;  // the vector that the cursor is in
  int count_ = 0;               // number of vectors from `iov_` on
  size_t offset_ = 0;
};

}  // namespace vorl::fs
