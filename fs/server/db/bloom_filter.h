#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "fs/common/string_ref.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {

// A bloom filter, by which a server skips a spill that doesn't have a key. The
// caller owns the bits; bit i is bit i % 8 of byte i / 8.
class BloomFilter {
 public:
  void Init(char* buf, size_t len, int bitsPerKey) {
    buf_ = buf;
    bufLen_ = len;
    k_ = std::clamp(static_cast<int>(bitsPerKey * 0.69), 1, 30);
  }

  void Add(const StringRef& key) {
    EveryBitOf(key, [](char& byte, int mask) { return byte |= mask; });
  }
  // Answers false only if the key was never added.
  bool Query(const StringRef& key) const {
    return EveryBitOf(key, [](char& byte, int mask) { return byte & mask; });
  }

  static uint64_t BloomHash(const void* bytes, size_t length) {
    return MurmurHash64A(bytes, static_cast<int32_t>(length), 0xDEADF00D);
  }

 private:
  template <class Test>
  bool EveryBitOf(const StringRef& key, Test test) const {
    uint64_t hash = BloomHash(key.data_, key.size_);
    const uint64_t step = k_ > 1 ? BloomHash(&hash, sizeof(hash)) : 0;
    for (int probe = 0; probe < k_; ++probe, hash += step) {
      const uint64_t bit = hash % (8 * bufLen_);
      if (!test(buf_[bit / 8], 1 << bit % 8)) return false;
    }
    return true;
  }

  char* buf_ = nullptr;
  size_t bufLen_ = 0;
  int k_ = 0;  // the number of bits that each key sets
};

}  // namespace vorl::fs
