#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "testing/cluster/tables/rows.h"

namespace vorl::fs::standin {

struct Table;

// The rows of one key range. Owned by its table, and by the calls that still use it.
struct Tablet {
  using Rows = std::map<std::string, std::string, std::less<>>;  // see rows.h

  // What was written while replication is held.
  struct Pending {
    uint64_t puts = 0, bytes = 0;
    int64_t oldest = INT64_MAX, newest = 0;
    void Add(const Pending& other);
  };

  Tablet(std::shared_ptr<Table> table, const FidMsg& fid, std::string startKey)
      : table(std::move(table)), fid(fid), startKey(std::move(startKey)) {}

  const std::shared_ptr<Table> table;
  const FidMsg fid;
  const std::string startKey;

  // Guards all below, and must be held for every method. isGone, endKey and schema change only
  // while the table's lock is held, too, so either lock is enough to read them.
  std::mutex mtx;
  bool isGone = false;
  bool hasRefused = false;  // a call for rows, since the tablet has gone
  std::string endKey;       // empty: the table's end
  std::shared_ptr<const Schema> schema;
  Rows rows;
  uint64_t bytes = 0;  // of keys and rows
  TimeAndUniq lastStamp;
  Pending pending;

  bool Holds(std::string_view key) const {
    return key >= startKey && (endKey.empty() || key < endKey);
  }
  // Returns the stored row, or an empty string if there is none.
  std::string_view Find(std::string_view key) const;
  // Applies the writes in their order, all or none. Returns 0, ERANGE for a key that isn't in this
  // tablet, or EINVAL.
  int Apply(std::span<const RowWrite> writes, int64_t now);
  Rows::iterator Erase(Rows::iterator row);
  // Drops what has expired, and the families that the schema no longer has.
  void Compact(int64_t now);
  // Takes the rows of `from` that are at `key` or behind it.
  void TakeRows(Tablet* from, std::string_view key);
  void Describe(SpaceUsage* usage) const;

 private:
  TimeAndUniq NextStamp(int64_t now);
  // `place` is the lower bound of `key` in `rows`.
  void Store(Rows::iterator place, std::string_view key, std::string row);
};

}  // namespace vorl::fs::standin
