#pragma once

#include <cstdint>
#include <cstring>

// Short forms of a field's name, to compare names quickly: documents do this more than anything
// else.
namespace vorl::fs {

// The first 8 bytes of the name as a number, which sorts like them. A shorter name is filled up
// with zeros.
inline uint64_t NamePrefix(const char* name, uint32_t length) {
  const auto load = [name](uint32_t at) {
    uint32_t bytes;
    memcpy(&bytes, name + at, sizeof(bytes));
    return __builtin_bswap32(bytes);
  };
  if (length >= 8) return uint64_t{load(0)} << 32 | load(4);
  if (length >= 4) {  // adds the last four bytes, without those that are among the first four
    const uint64_t last = load(length - 4);
    return uint64_t{load(0)} << 32 | static_cast<uint32_t>(last << 8 * (8 - length));
  }
  uint64_t prefix = 0;
  for (uint32_t i = 0; i < length; ++i) {
    prefix |= uint64_t{static_cast<uint8_t>(name[i])} << 8 * (7 - i);
  }
  return prefix;
}

// Picks one of 64 bits for a name. Different names mostly get different bits.
inline uint64_t NameBit(const char* name, uint32_t length) {
  uint32_t last = 0;  // the last bytes of the name, for most names differ there
  if (length >= sizeof(last)) {
    memcpy(&last, name + length - sizeof(last), sizeof(last));
  } else {
    for (uint32_t i = 0; i < length; ++i) last = last << 8 | static_cast<uint8_t>(name[i]);
  }
  return uint64_t{1} << ((last + length) * 0x9E3779B1u >> 26);
}

}  // namespace vorl::fs
