#pragma once

#include <cerrno>
#include <iterator>
#include <map>
#include <string>
#include <string_view>
#include <utility>

namespace vorl::fs {

// A range of keys includes its start, but not its end. Keys compare as unsigned bytes. An empty end
// is the end of all keys, so ["", "") has all of them.

inline bool IsBeforeEnd(std::string_view key, std::string_view end) {
  return end.empty() || key < end;
}

inline bool RangeHolds(std::string_view start, std::string_view end, std::string_view key) {
  return start <= key && IsBeforeEnd(key, end);
}

// Whether a range has keys in common with [start, end). Even [k, k) meets the range that holds k.
inline bool RangeMeets(std::string_view rangeStart, std::string_view rangeEnd,
                       std::string_view start, std::string_view end) {
  return IsBeforeEnd(start, rangeEnd) && (rangeStart <= start || IsBeforeEnd(rangeStart, end));
}

// Ranges without common keys, in their order, each with a value. Not thread-safe: its owner locks.
template <class T>
class RangeMap {
 public:
  struct RangeMapValue {
    std::string endKey;
    T value;
  };
  // Maps each range's start to its end and value.
  using Ranges = std::map<std::string, RangeMapValue, std::less<>>;
  using Iterator = typename Ranges::iterator;

  // Answers 0, or EEXIST if the new range meets one in the map.
  int Insert(std::string_view start, std::string_view end, T value) {
    if (FindFirstInRange(start, end)) return EEXIST;
    ranges_.emplace(start, RangeMapValue{std::string(end), std::move(value)});
    return 0;
  }

  // Removes the range that has exactly this start and end. False if there is none.
  bool Remove(std::string_view start, std::string_view end) {
    const Iterator range = ranges_.find(start);
    if (range == ranges_.end() || range->second.endKey != end) return false;
    ranges_.erase(range);
    return true;
  }
  // Answers the next range.
  Iterator Remove(Iterator range) { return ranges_.erase(range); }
  void Clear() { ranges_.clear(); }

  // The value of the range that holds the key; null if none does.
  T* Lookup(std::string_view key) {
    const Iterator range = Find(key);
    return range != end() && range->first <= key ? &range->second.value : nullptr;
  }
  // The value of the first range that meets [start, end); null if none does.
  T* FindFirstInRange(std::string_view start, std::string_view end) {
    const Iterator range = Find(start);
    return Meets(range, start, end) ? &range->second.value : nullptr;
  }

  // The range that holds the key. If none does, the first range behind the key.
  Iterator Find(std::string_view key) {
    const Iterator behind = ranges_.upper_bound(key);
    if (behind == ranges_.begin()) return behind;
    const Iterator before = std::prev(behind);
    return IsBeforeEnd(key, before->second.endKey) ? before : behind;
  }
  // For a walk that began with Find(start): whether it is still within [start, end).
  bool Meets(Iterator range, std::string_view start, std::string_view end) {
    return range != ranges_.end() && (range->first <= start || IsBeforeEnd(range->first, end));
  }

  Iterator begin() { return ranges_.begin(); }
  Iterator end() { return ranges_.end(); }
  size_t Count() const { return ranges_.size(); }

 private:
  Ranges ranges_;
};

}  // namespace vorl::fs
