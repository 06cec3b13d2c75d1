#pragma once

#include <algorithm>
#include <string_view>

namespace vorl::fs {

// Cuts the text up to `separator`, or all of it, off the front of `rest`, and
// the separator too.
inline std::string_view TakeToken(std::string_view* rest, char separator) {
  const std::string_view token = rest->substr(0, rest->find(separator));
  rest->remove_prefix(std::min(rest->size(), token.size() + 1));
  return token;
}

}  // namespace vorl::fs
