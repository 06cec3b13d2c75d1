/*
 * Looks up users and groups with the reentrant functions of the C library and copies what they
 * find into records of its own. The FindUser and FindGroup functions share one template, which
 * provides the buffer and settles the error code.
 */
#include "fs/common/host/user_database.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace vorl::fs {
namespace {

// Group entries list their members, and some groups have very many.
constexpr size_t LargeEntry = 4 << 20;

// `find` is getpwnam_r or one of its kin, which want room for the entry's texts.
template <class Entry, class Key, class Record>
int Find(int (*find)(Key, Entry*, char*, size_t, Entry**), Key key, int roomHint,
         Record (*read)(const Entry&), Record* record) {
  // The hint is just a first size, and sysconf answers -1 if it has none.
  const long hint = sysconf(roomHint);
  std::vector<char> texts(hint > 0 ? hint : 16384);
  for (;;) {
    Entry entry;
    Entry* found = nullptr;
    const int err = find(key, &entry, texts.data(), texts.size(), &found);
    // From 16384 bytes, eight doublings reach 4 MiB, which still passes this test, so the last try
    // has 8 MiB. After that the caller gets ERANGE.
    if (err == ERANGE && texts.size() <= LargeEntry) {
      texts.resize(texts.size() * 2);
      continue;
    }
    // The entry points into `texts`, so the strings must be copied before that buffer goes.
    if (found) *record = read(*found);
    // A missing entry may come as 0 with a null result.
    return err || found ? err : ENOENT;
  }
}

HostUser ReadUser(const passwd& entry) {
  return {entry.pw_name, entry.pw_uid, entry.pw_gid};
}

HostGroup ReadGroup(const group& entry) {
  return {entry.gr_name, entry.gr_gid};
}

}  // namespace

int FindUser(const char* name, HostUser* user) {
  return Find(getpwnam_r, name, _SC_GETPW_R_SIZE_MAX, ReadUser, user);
}

int FindUser(uid_t uid, HostUser* user) {
  return Find(getpwuid_r, uid, _SC_GETPW_R_SIZE_MAX, ReadUser, user);
}

int FindGroup(const char* name, HostGroup* group) {
  return Find(getgrnam_r, name, _SC_GETGR_R_SIZE_MAX, ReadGroup, group);
}

int FindGroup(gid_t gid, HostGroup* group) {
  return Find(getgrgid_r, gid, _SC_GETGR_R_SIZE_MAX, ReadGroup, group);
}

int FindGroupsOf(const HostUser& user, std::vector<gid_t>* gids) {
  int count = 0;
  // With no room this call just sets `count` to the number needed.
  getgrouplist(user.name.c_str(), user.gid, nullptr, &count);
  gids->resize(count);
  // The list has grown since it was counted; a new call may succeed.
  if (getgrouplist(user.name.c_str(), user.gid, gids->data(), &count) < 0) return EAGAIN;
  gids->resize(count);
  const auto primary = std::find(gids->begin(), gids->end(), user.gid);
  if (primary != gids->end()) std::iter_swap(gids->begin(), primary);
  return 0;
}

std::string GetUserName(uid_t uid) {
  HostUser user;
  // Any error leads to the digits, not just ENOENT.
  return FindUser(uid, &user) == 0 ? user.name : std::to_string(uid);
}

std::string GetGroupName(gid_t gid) {
  HostGroup group;
  return FindGroup(gid, &group) == 0 ? group.name : std::to_string(gid);
}

}  // namespace vorl::fs
