#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

namespace vorl::fs {

// A user's or group's name, never null. If the host knows no name for an ID, this is the ID in
// digits.
using IdName = std::shared_ptr<const std::string>;

// Answers the host's name for an ID. The answer may be up to 30 seconds old.
IdName apiCommonGetUserName(int uid);
IdName apiCommonGetGroupName(int gid);

// The cache behind each of these two functions. Any thread may use it.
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
