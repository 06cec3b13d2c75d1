#include "fs/client/fileclient/cc/core/client_identity.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

namespace vorl::fs {
namespace {

std::shared_ptr<const currentUserInfo>& OfThisThread() {
  static thread_local std::shared_ptr<const currentUserInfo> user;
  return user;
}

}  // namespace

ThreadIdentity::ThreadIdentity(std::shared_ptr<const currentUserInfo> user)
    : former_(std::exchange(OfThisThread(), std::move(user))) {}

ThreadIdentity::~ThreadIdentity() {
  OfThisThread() = std::move(former_);
}

std::shared_ptr<const currentUserInfo> ThreadIdentity::Current() {
  return OfThisThread();
}

ProcessIdentity ProcessIdentity::Read() {
  ProcessIdentity self{getuid(), {getegid()}};
  // Others may change the groups between the two calls.
  std::vector<gid_t> groups(std::max(0, getgroups(0, nullptr)));
  groups.resize(std::max(0, getgroups(groups.size(), groups.data())));
  std::erase(groups, self.clientGids[0]);
  self.clientGids.insert(self.clientGids.end(), groups.begin(), groups.end());
  return self;
}

}  // namespace vorl::fs
