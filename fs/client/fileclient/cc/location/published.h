#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace vorl::fs {

// A value that is read all the time and hardly ever changes. Readers take no
// lock and write nothing, so they don't slow each other down. Writers need a
// lock of their own.
template <class T>
class Published {
  static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % sizeof(uint64_t) == 0);

 public:
  // Answers false if another thread was storing a value; then `value` is a mixture.
  bool Load(T* value) const {
    const uint32_t version = version_;
#pragma GCC unroll 16
    for (size_t i = 0; i < Words; ++i) {
      const uint64_t word = words_[i];
      memcpy(reinterpret_cast<char*>(value) + i * sizeof word, &word, sizeof word);
    }
    return version % 2 == 0 && version == version_;
  }

  void Store(const T& value) {
    ++version_;
    for (size_t i = 0; i < Words; ++i) {
      uint64_t word;
      memcpy(&word, reinterpret_cast<const char*>(&value) + i * sizeof word, sizeof word);
      words_[i] = word;
    }
    ++version_;
  }

 private:
  static constexpr size_t Words = sizeof(T) / sizeof(uint64_t);

  // Odd while a value is being stored. All accesses to these members are sequentially consistent,
  // for that costs the readers nothing.
  std::atomic<uint32_t> version_{0};
  std::atomic<uint64_t> words_[Words] = {};
};

}  // namespace vorl::fs
