#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "fs/common/arena.h"

namespace vorl::fs {

// A byte string that belongs to somebody else and need not end in a NUL.
// Whoever stores one keeps the bytes alive.
struct StringRef {
  const char* data_ = nullptr;
  uint64_t size_ = 0;

  StringRef() = default;
  StringRef(const char* data, uint64_t size) : data_(data), size_(size) {}
  explicit StringRef(const char* text) : data_(text), size_(text ? strlen(text) : 0) {}
  explicit StringRef(std::string_view text) : data_(text.data()), size_(text.size()) {}

  bool empty() const { return size_ == 0; }
  std::string_view view() const { return {data_, size_}; }
  std::string ToString() const { return std::string(view()); }

  // A copy with a NUL behind it: in the arena, or on the heap (free it with
  // delete[]) when there is none. {null, 0} for an empty source.
  static StringRef CopyMem(const StringRef& source, Arena* arena) {
    if (source.empty()) return {};
    char* copy =
        arena ? static_cast<char*>(arena->Allocate(source.size_ + 1)) : new char[source.size_ + 1];
    memcpy(copy, source.data_, source.size_);
    copy[source.size_] = '\0';
    return {copy, source.size_};
  }
};

inline bool operator==(const StringRef& a, const StringRef& b) {
  return a.view() == b.view();
}

// By unsigned bytes; a prefix comes first.
inline auto operator<=>(const StringRef& a, const StringRef& b) {
  return a.view() <=> b.view();
}

}  // namespace vorl::fs
