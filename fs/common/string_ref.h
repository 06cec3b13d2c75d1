#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "fs/common/arena.h"

namespace vorl::fs {

// Points at a byte string, which need not end in a NUL. It doesn't own the
// bytes: code that stores a StringRef has to keep them alive.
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

  // Answers a copy of `source` with a NUL behind it. The copy lies in `arena`.
  // If `arena` is null, it lies on the heap, and the caller frees it with
  // delete[]. For an empty source this answers {null, 0}.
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

// Compares the bytes as unsigned numbers; a prefix comes before the longer
// string.
inline auto operator<=>(const StringRef& a, const StringRef& b) {
  return a.view() <=> b.view();
}

}  // namespace vorl::fs
