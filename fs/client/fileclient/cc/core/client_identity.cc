#include "fs/client/fileclient/cc/core/client_identity.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreClientIdentity;

// A plain pointer, for exit handlers make requests after the destructors of their
// thread have run.
thread_local std::shared_ptr<const currentUserInfo>* threadUser = nullptr;

struct ForgetAtThreadEnd {
  ~ForgetAtThreadEnd() { delete std::exchange(threadUser, nullptr); }
};

std::shared_ptr<const currentUserInfo>& OfThisThread() {
  if (!threadUser) {
    threadUser = new std::shared_ptr<const currentUserInfo>;
    thread_local ForgetAtThreadEnd forget;
  }
  return *threadUser;
}

}  // namespace

ThreadIdentity::ThreadIdentity(std::shared_ptr<const currentUserInfo> user)
    : former_(std::exchange(OfThisThread(), std::move(user))) {}

ThreadIdentity::~ThreadIdentity() {
  OfThisThread() = std::move(former_);
}

std::shared_ptr<const currentUserInfo> ThreadIdentity::Current() {
  return threadUser ? *threadUser : nullptr;
}

const currentUserInfo* ThreadIdentity::Peek() {
  return threadUser ? threadUser->get() : nullptr;
}

void ThreadIdentity::Bind(std::shared_ptr<const currentUserInfo> user) {
  OfThisThread() = std::move(user);
}

ProcessIdentity ProcessIdentity::Read() {
  ProcessIdentity self{getuid(), getgid(), {getegid()}};
  // Others may change the groups between the two calls.
  std::vector<gid_t> groups(std::max(0, getgroups(0, nullptr)));
  groups.resize(std::max(0, getgroups(groups.size(), groups.data())));
  std::erase(groups, self.clientGids[0]);
  self.clientGids.insert(self.clientGids.end(), groups.begin(), groups.end());
  GTRACE(Client, DEBUG, "InitCreds: number of groups = %lld", self.clientGids.size());
  GTRACE(Client, DEBUG, "InitCreds: default user ID = %llu", self.clientUid);
  return self;
}

int GetUid(const char* username, uid_t* uid) {
  HostUser user;
  int err = username ? FindUser(username, &user) : EINVAL;
  if (err == ENOENT) err = EINVAL;
  if (err) {
    GTRACE(Client, ERROR, "GetUid failed, could not get userinfo for user %s, error: %s(%lld)",
           username ? username : "(nil)", STRERROR(err), err);
    return err;
  }
  *uid = user.uid;
  return 0;
}

int GetGid(const char* groupname, gid_t* gid) {
  HostGroup group;
  int err = groupname ? FindGroup(groupname, &group) : EINVAL;
  if (err == ENOENT) err = EINVAL;
  if (err) {
    GTRACE(Client, ERROR, "GetGid failed, could not get groupinfo for group %s, error: %s(%lld)",
           groupname ? groupname : "(nil)", STRERROR(err), err);
    return err;
  }
  *gid = group.gid;
  return 0;
}

}  // namespace vorl::fs
