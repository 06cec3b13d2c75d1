#pragma once

#include <cstdint>
#include <cstring>
#include <string>

#include "fs/common/assert.h"
#include "fs/server/common/fixed_iov_writer.h"

namespace vorl::fs {

// Numbers in stored blocks.
//
//   Fixed16, Fixed32   2 and 4 bytes, little-endian
//   Varint32           1 to 5 bytes of 7 bits, the lowest first; all but the
//                      last have their high bit set

inline void EncodeFixed16(char* to, uint16_t value) {
  memcpy(to, &value, sizeof(value));
}
inline void EncodeFixed32(char* to, uint32_t value) {
  memcpy(to, &value, sizeof(value));
}
inline uint32_t DecodeFixed32(const char* from) {
  uint32_t value;
  memcpy(&value, from, sizeof(value));
  return value;
}

constexpr int MaxVarint32 = 5;

// Answers the end of what it wrote; `to` has room for MaxVarint32 bytes.
inline char* EncodeVarint32(char* to, uint32_t value) {
  for (; value >= 0x80; value >>= 7) *to++ = static_cast<char>(value | 0x80);
  *to++ = static_cast<char>(value);
  return to;
}

// Answers the end of what it read, or null when the number doesn't end before
// `limit` or is longer than MaxVarint32 bytes. Of a fifth byte only the low 4
// bits count.
inline const char* GetVarint32Ptr(const char* from, const char* limit, uint32_t* value) {
  uint32_t result = 0;
  for (int shift = 0; shift < 7 * MaxVarint32 && from < limit; shift += 7) {
    const uint8_t byte = *from++;
    result |= static_cast<uint32_t>(byte & 0x7F) << shift;
    if (byte < 0x80) {
      *value = result;
      return from;
    }
  }
  return nullptr;
}

// Use this only for numbers that this process has written itself: it doesn't notice if one is cut
// off.
inline const char* GetVarint32Ptr(const char* from, uint32_t* value) {
  const char* end = GetVarint32Ptr(from, from + MaxVarint32, value);
  VORL_ASSERT(end != nullptr);
  return end;
}

inline void PutFixed16(FixedIOVWriter* to, uint16_t value) {
  to->CopyIn(&value, sizeof(value));
}
inline void PutFixed32(FixedIOVWriter* to, uint32_t value) {
  to->CopyIn(&value, sizeof(value));
}
inline void PutVarint32(FixedIOVWriter* to, uint32_t value) {
  char bytes[MaxVarint32];
  to->CopyIn(bytes, EncodeVarint32(bytes, value) - bytes);
}
inline void PutFixed32(std::string* to, uint32_t value) {
  to->append(reinterpret_cast<const char*>(&value), sizeof(value));
}

}  // namespace vorl::fs
