#include "fs/client/fileclient/cc/core/client_identity.h"

#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <new>

#include "fs/common/errors.h"
#include "fs/common/host/at_thread_end.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreClientIdentity;

// A user without groups, whom no host knows either. So AddCredentials refuses this user.
const currentUserInfo nobody = {currentUserInfo::Nobody, {}, currentUserInfo::NoGid, 0, {}};

}  // namespace

constinit thread_local ThreadIdentity* ThreadIdentity::innermost_ = nullptr;

std::shared_ptr<const currentUserInfo>& ThreadIdentity::Innermost() noexcept {
  // For a user that is bound outside of all ThreadIdentity objects. The object lies in bare memory,
  // so that the thread's end doesn't destroy it.
  struct alignas(ThreadIdentity) Bare {
    std::byte bytes[sizeof(ThreadIdentity)];
  };
  static constinit thread_local Bare outermost = {};
  if (!innermost_) new (&outermost) ThreadIdentity(nullptr);
  return innermost_->user_;
}

void ThreadIdentity::Bind(std::shared_ptr<const currentUserInfo> user) {
  static constinit thread_local AtThreadEnd forget([] { Innermost() = nullptr; });
  if (user && !forget.Arm()) throw std::bad_alloc();
  Innermost() = std::move(user);
}

void ThreadIdentity::BindNobody() noexcept {
  Innermost() = std::shared_ptr<const currentUserInfo>(std::shared_ptr<void>(), &nobody);
}

void LastingUser::Begin() {
  std::lock_guard<std::mutex> hold(mtx_);
  user_ = ThreadIdentity::Current();
}

std::shared_ptr<const currentUserInfo> LastingUser::Renew() {
  const currentUserInfo* const caller = ThreadIdentity::Peek();
  std::lock_guard<std::mutex> hold(mtx_);
  if (caller && user_ && caller != user_.get() && caller->IsSameUser(*user_)) {
    user_ = ThreadIdentity::Current();
  }
  return user_;
}

std::shared_ptr<const currentUserInfo> LastingUser::Present() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return user_;
}

ProcessIdentity ProcessIdentity::Read() {
  ProcessIdentity self{getuid(), getgid(), {getegid()}};
  // Another thread may change the groups between the two calls.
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
