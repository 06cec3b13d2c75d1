#include "testing/cluster/tables/tablet.h"

#include <algorithm>
#include <cerrno>

#include "testing/cluster/tables/table.h"

namespace vorl::fs::standin {

void Tablet::Pending::Add(const Pending& other) {
  puts += other.puts;
  bytes += other.bytes;
  oldest = std::min(oldest, other.oldest);
  newest = std::max(newest, other.newest);
}

std::string_view Tablet::Find(std::string_view key) const {
  const auto found = rows.find(key);
  return found == rows.end() ? std::string_view() : found->second;
}

TimeAndUniq Tablet::NextStamp(int64_t now) {
  const TimeAndUniq next = {lastStamp.time_, lastStamp.uniq_ + 1};
  return lastStamp = std::max(next, {static_cast<uint64_t>(now), 0});
}

void Tablet::Store(Rows::iterator place, std::string_view key, std::string row) {
  if (place != rows.end() && place->first == key) place = Erase(place);
  if (row.empty()) return;
  bytes += key.size() + row.size();
  rows.emplace_hint(place, key, std::move(row));
}

Tablet::Rows::iterator Tablet::Erase(Rows::iterator row) {
  bytes -= row->first.size() + row->second.size();
  return rows.erase(row);
}

int Tablet::Apply(std::span<const RowWrite> writes, int64_t now) {
  std::map<std::string_view, std::string> staged;
  for (const RowWrite& write : writes) {
    if (!Holds(write.key)) return ERANGE;
    const auto place = rows.lower_bound(write.key);
    std::string_view old;
    if (place != rows.end() && place->first == write.key) old = place->second;
    if (const auto found = staged.find(write.key); found != staged.end()) old = found->second;
    std::string row;
    if (const int error = ApplyWrite(*schema, NextStamp(now), write, old, &row)) return error;
    if (writes.size() == 1) {
      Store(place, write.key, std::move(row));
    } else {
      staged[write.key] = std::move(row);
    }
  }
  for (auto& [key, row] : staged) Store(rows.lower_bound(key), key, std::move(row));

  RaiseTo(&table->lastPutTs, now);
  if (table->heldAt < 0) return 0;
  for (const RowWrite& write : writes) {
    pending.Add({1, write.key.size(), now, now});
    for (const FamilyBytes& family : write.families) pending.bytes += family.bytes.size();
  }
  return 0;
}

void Tablet::Compact(int64_t now) {
  for (auto row = rows.begin(); row != rows.end();) {
    std::string left = Compacted(*schema, now, row->second);
    bytes -= row->second.size() - left.size();
    row->second.swap(left);
    row = row->second.empty() ? Erase(row) : std::next(row);
  }
}

void Tablet::TakeRows(Tablet* from, std::string_view key) {
  for (auto row = from->rows.lower_bound(key); row != from->rows.end();) {
    const uint64_t size = row->first.size() + row->second.size();
    from->bytes -= size;
    bytes += size;
    rows.insert(rows.end(), from->rows.extract(row++));
  }
  lastStamp = std::max(lastStamp, from->lastStamp);
}

void Tablet::Describe(SpaceUsage* usage) const {
  constexpr uint64_t BlockLen = 8192;
  usage->set_numrows(rows.size());
  usage->set_numlogicalblocks((bytes + BlockLen - 1) / BlockLen);
  usage->set_numphysicalblocks(usage->numlogicalblocks());
}

}  // namespace vorl::fs::standin
