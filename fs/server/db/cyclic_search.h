#pragma once

#include <cstddef>
#include <iterator>

namespace vorl::fs {

// Finds an item that matches, or answers null. The search begins at the index `*hint`, and goes on
// with the first item after the last. Then `*hint` is the index behind the item that was found. So
// callers that look for the items in their order find each one at once.
template <class Items, class Matches>
auto* FindCyclic(Items& items, int* hint, Matches matches) {
  const size_t count = std::size(items);
  size_t at = static_cast<unsigned>(*hint);
  if (at > count && count > 0) at %= count;
  for (size_t left = count; left > 0; --left, ++at) {
    if (at == count) at = 0;
    if (!matches(items[at])) continue;
    *hint = static_cast<int>(at + 1);
    return &items[at];
  }
  return static_cast<decltype(&items[0])>(nullptr);
}

}  // namespace vorl::fs
