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

// The filter of one request, which sees rows in the order of their keys. One thread's.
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

  // 0 or EINVAL. An empty message is no filter: null.
  static int Make(const FilterMsg& message, const Schema& schema, std::unique_ptr<Filter>* filter);

  virtual ~Filter() = default;

  // `marks` has one for each cell; those that were dropped before aren't looked at.
  virtual bool Passes(const Row& row, Marks* marks) = 0;
  // The row that it was asked about last has been sent.
  virtual void Sent() {}
  // No later row can pass.
  virtual bool IsDone() const { return false; }
  // With the state that it has reached.
  virtual FilterMsg Save() const = 0;
};

}  // namespace vorl::fs::standin
