#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vorl::fs {

class RowColEncoder;

struct CellDelete {
  // The kinds are in the order in which a stream has them.
  enum Kind { WholeFamily, UpToVersion, ExactVersion };

  Kind kind;
  std::string_view qualifier;  // empty for the whole family
  int64_t ts;
};

// Writes the deletes of one family as a cell stream of its own, which names each column once. Sorts
// the deletes first. 0, or the encoder's error; then `failed` is the place of the delete that the
// encoder refused.
int EncodeCellDeletes(std::span<CellDelete> deletes, RowColEncoder* out, size_t* failed);

}  // namespace vorl::fs
