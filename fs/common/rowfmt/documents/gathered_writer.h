#pragma once

#include "fs/common/rowfmt/byte_cursor.h"

namespace vorl::fs {

// Puts the small pieces of a document together before they go to the writer: a field has half a
// dozen, and a callback costs more than a short copy. Call Flush at the end, or the last pieces are
// lost. The destructor doesn't do so, for a callback may throw.
class GatheredWriter {
 public:
  explicit GatheredWriter(ByteWriter* out) : out_(out) {}
  GatheredWriter(const GatheredWriter&) = delete;
  GatheredWriter& operator=(const GatheredWriter&) = delete;

  // Number of bytes written so far, including those that still wait here.
  uint32_t Offset() const { return out_->curOffset + static_cast<uint32_t>(end_ - bytes_); }

  // Answers room for kReserve bytes. Write from its start, and then call Advance with the end of
  // what you have written.
  static constexpr uint32_t kReserve = 128;
  uint8_t* Reserve() {
    if (end_ > bytes_ + sizeof(bytes_) - kReserve) Flush();
    return end_;
  }
  void Advance(uint8_t* end) { end_ = end; }

  void Write(const void* bytes, uint32_t n) {
    if (n > static_cast<uint32_t>(bytes_ + sizeof(bytes_) - end_)) {
      Flush();
      if (n > sizeof(bytes_)) return out_->Write(bytes, n);
    }
    Copy(end_, static_cast<const uint8_t*>(bytes), n);
    end_ += n;
  }

  void Flush() {
    if (end_ != bytes_) out_->Write(bytes_, static_cast<uint32_t>(end_ - bytes_));
    end_ = bytes_;
  }

 private:
  // Names are short: two copies of a known length, which may overlap, are quicker
  // than a call.
  template <uint32_t kLength>
  static void CopyEnds(uint8_t* to, const uint8_t* from, uint32_t n) {
    memcpy(to, from, kLength);
    memcpy(to + n - kLength, from + n - kLength, kLength);
  }
  static void Copy(uint8_t* to, const uint8_t* from, uint32_t n) {
    if (n >= 8 && n <= 16) {
      CopyEnds<8>(to, from, n);
    } else if (n >= 4 && n < 8) {
      CopyEnds<4>(to, from, n);
    } else if (n) {
      memcpy(to, from, n);
    }
  }

  ByteWriter* const out_;
  uint8_t* end_ = bytes_;
  uint8_t bytes_[1024];
};

}  // namespace vorl::fs
