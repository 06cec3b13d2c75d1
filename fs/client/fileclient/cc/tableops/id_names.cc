/*
 * Answers the names of users and groups from two separate caches and asks the host on a miss. Get
 * first tries Lookup, which drops an entry that is too old or empty, then resolves the ID without
 * the lock and stores the answer.
 */
#include "fs/client/fileclient/cc/tableops/id_names.h"

#include "fs/common/clock.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsIdNames;

}  // namespace

IdName IdNames::Lookup(int id) {
  const uint64_t now = Clock::Get().SteadyMillis();
  std::lock_guard<std::mutex> hold(IdCacheMutex);
  const auto found = entries_.find(id);
  if (found == entries_.end()) return nullptr;
  const IdEntry& entry = found->second;
  // A hit doesn't renew the time: a name stored at 1000 is served up to 30999. `now` was read
  // before locking and may be below `lastTouched_`, so a subtraction could wrap around.
  if (now < entry.lastTouched_ + KeepMillis && !entry.name_->empty()) return entry.name_;
  entries_.erase(found);
  return nullptr;
}

IdName IdNames::Get(int id) {
  if (IdName name = Lookup(id)) {
    GTRACE(ApiCommon, DEBUG, "IdLookup: Found %s: %s, id: %lld", kind_ == Users ? "user" : "group",
           *name, id);
    return name;
  }
  // This may ask a directory server, so the lock isn't held.
  const IdName name = std::make_shared<const std::string>(resolve_(id));
  const uint64_t now = Clock::Get().SteadyMillis();
  {
    std::lock_guard<std::mutex> hold(IdCacheMutex);
    // If another thread has stored this ID meanwhile, its entry stays, and this call still answers
    // its own name.
    entries_.try_emplace(id, IdEntry{name, now});
  }
  GTRACE(ApiCommon, DEBUG, "IdInsert: Inserted %s, %lld", *name, id);
  if (kind_ == Users) {
    GTRACE(ApiCommon, DEBUG, "GetUserName: Inserting to uid-table %s, %lld", *name, id);
  } else {
    GTRACE(ApiCommon, DEBUG, "GetGroupName: Inserting to gid-table %s, %lld", *name, id);
  }
  return name;
}

IdName apiCommonGetUserName(int uid) {
  static IdNames& uidToNameTable = *new IdNames(IdNames::Users, GetUserName);
  return uidToNameTable.Get(uid);
}

IdName apiCommonGetGroupName(int gid) {
  static IdNames& gidToNameTable = *new IdNames(IdNames::Groups, GetGroupName);
  return gidToNameTable.Get(gid);
}

}  // namespace vorl::fs
