#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace vorl::fs {

// The groups of users, as this host knew them at most uidCacheTimeoutMillis ago.
//
// Part of a client; any thread may use it. The host is asked without the lock.
class UidCache {
 public:
  using Groups = std::shared_ptr<const std::vector<gid_t>>;

  // Answers the user's groups, the primary group first. Answers null if the host doesn't know the
  // user.
  Groups getGroups(uid_t uid);

 private:
  // How long a failed look-up is remembered. The host is asked again soon, but not at each request
  // of an unknown user.
  static constexpr uint64_t UnknownMillis = 5000;

  struct UidEntry {
    Groups gids;                // null if the look-up has failed
    uint64_t lastModified = 0;  // steady ms
  };

  static Groups getGroupsFromIdStore(uid_t uid);

  std::mutex lock_;
  std::unordered_map<uid_t, UidEntry> uidTable_;  // guarded by lock_
};

}  // namespace vorl::fs
