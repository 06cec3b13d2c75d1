#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

namespace vorl::fs {

// Never null. The id in digits if nobody has it.
using IdName = std::shared_ptr<const std::string>;

// What this host calls an id, as it did at most 30 seconds ago.
IdName apiCommonGetUserName(int uid);
IdName apiCommonGetGroupName(int gid);

// The cache behind each of them. Any thread may use it.
class IdNames {
 public:
  enum Kind { Users, Groups };
  IdNames(Kind kind, std::string (*resolve)(uint32_t id)) : kind_(kind), resolve_(resolve) {}

  IdName Get(int id);

 private:
  static constexpr uint64_t KeepMillis = 30'000;

  struct IdEntry {
    IdName name_;
    uint64_t lastTouched_;  // steady ms
  };

  IdName Lookup(int id);

  const Kind kind_;
  std::string (*const resolve_)(uint32_t id);

  std::mutex IdCacheMutex;
  std::unordered_map<int, IdEntry> entries_;  // guarded by IdCacheMutex
};

}  // namespace vorl::fs
