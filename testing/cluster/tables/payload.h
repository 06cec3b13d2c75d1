#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The bytes that follow a message of a table server: rows back to back, each its key and then its
// families. This code shares nothing with the library that the stand-in tests.
namespace vorl::fs::standin {

// The XOR of a row's bytes, taken four at a time as little-endian words.
uint32_t RowChecksum(std::string_view bytes);

// Cuts a payload into pieces. A request may claim any lengths: the reader never goes beyond the
// end.
class PayloadReader {
 public:
  explicit PayloadReader(std::string_view bytes) : left_(bytes) {}

  // Returns the next `length` bytes. If there are fewer, returns nothing, now and ever after.
  std::string_view Take(uint64_t length) {
    failed_ |= length > left_.size();
    if (failed_) return {};
    const std::string_view taken = left_.substr(0, length);
    left_.remove_prefix(length);
    return taken;
  }
  bool failed() const { return failed_; }
  // True if the lengths have added up to the whole payload.
  bool IsUsedUp() const { return !failed_ && left_.empty(); }

 private:
  std::string_view left_;
  bool failed_ = false;
};

}  // namespace vorl::fs::standin
