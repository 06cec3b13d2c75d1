#pragma once

#include <algorithm>
#include <string_view>

namespace vorl::fs {

// Answers the text in front of the first `separator`, or the whole text if it
// has none. Cuts that text and the separator off the front of `rest`.
inline std::string_view TakeToken(std::string_view* rest, char separator) {
  const std::string_view token = rest->substr(0, rest->find(separator));
  rest->remove_prefix(std::min(rest->size(), token.size() + 1));
  return token;
}

}  // namespace vorl::fs
