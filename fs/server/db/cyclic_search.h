#pragma once

#include <cstddef>
#include <iterator>

namespace vorl::fs {

// The first of `items` that matches, from `*hint` on and around; null if none does.
// The hint is left behind it, so who asks in their order finds each at once.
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
