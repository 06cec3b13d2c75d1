/*
 * Makes keys and hexadecimal text for tests.
 */
#pragma once

#include <string>
#include <string_view>

#include "fs/proto/security.pb.h"

namespace vorl::fs {

inline Key MakeKey(std::string bytes) {
  Key key;
  key.set_key(std::move(bytes));
  return key;
}
inline Key MakeKey(char byte) {
  // This repeats the byte to 32, the length that a file key needs.
  return MakeKey(std::string(32, byte));
}

inline std::string Hex(std::string_view bytes) {
  std::string hex;
  for (uint8_t byte : bytes) hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  return hex;
}

}  // namespace vorl::fs
