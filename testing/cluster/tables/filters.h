#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "testing/cluster/tables/comparators.h"
#include "testing/cluster/tables/rows.h"

namespace vorl::fs::standin {

inline bool IsSameColumn(const Cell& a, const Cell& b) {
  return a.family == b.family && a.qualifier == b.qualifier;
}

// The filter of one request. It sees rows in the order of their keys, and is used by one thread.
class Filter {
 public:
  // What becomes of a cell.
  enum Mark : uint8_t { Drop, Keep, KeepKey, KeepLength };
  using Marks = std::vector<Mark>;

  struct Row {
    std::string_view key;
    std::span<const Cell> cells = {};             // of a binary table
    std::span<const FamilyBytes> documents = {};  // of a JSON table

    bool exists() const { return !cells.empty() || !documents.empty(); }
  };

  // Returns 0 or EINVAL. An empty message means no filter: then `filter` becomes null.
  static int Make(const FilterMsg& message, const Schema& schema, std::unique_ptr<Filter>* filter);

  virtual ~Filter() = default;

  // Returns whether the row passes. `marks` has one entry for each cell. The filter may drop cells,
  // and doesn't look at those that were dropped before.
  virtual bool Passes(const Row& row, Marks* marks) = 0;
  // Tells the filter that the row of the latest Passes() was sent.
  virtual void Sent() {}
  // True once no later row can pass.
  virtual bool IsDone() const { return false; }
  // Returns the filter as a message, with the state that it has reached.
  virtual FilterMsg Save() const = 0;
};

}  // namespace vorl::fs::standin
