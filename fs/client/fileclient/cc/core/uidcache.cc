#include "fs/client/fileclient/cc/core/uidcache.h"

#include <algorithm>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreUidcache;

}  // namespace

UidCache::Groups UidCache::getGroups(uid_t uid) {
  const uint64_t lifetime = uidCacheTimeoutMillis;
  if (lifetime == 0) return getGroupsFromIdStore(uid);

  std::unique_lock<std::mutex> lock(lock_);
  const uint64_t now = Clock::Get().SteadyMillis();
  const auto found = uidTable_.find(uid);
  if (found != uidTable_.end()) {
    const auto& [gids, lastModified] = found->second;
    if (now - lastModified < (gids ? lifetime : std::min(lifetime, UnknownMillis))) return gids;
  }
  lock.unlock();
  const Groups gids = getGroupsFromIdStore(uid);
  lock.lock();
  uidTable_[uid] = {gids, now};
  return gids;
}

UidCache::Groups UidCache::getGroupsFromIdStore(uid_t uid) {
  HostUser user;
  if (const int err = FindUser(uid, &user)) {
    GTRACE(UidCache, ERROR, "GetUid failed, could not get userinfo for uid%lld, error %lld", uid,
           err);
    return nullptr;
  }
  std::vector<gid_t> gids;
  if (const int err = FindGroupsOf(user, &gids)) {
    GTRACE(UidCache, ERROR, "Failed to get group information for user %s, Error: %s", user.name,
           STRERROR(err));
    return nullptr;
  }
  return std::make_shared<const std::vector<gid_t>>(std::move(gids));
}

}  // namespace vorl::fs
