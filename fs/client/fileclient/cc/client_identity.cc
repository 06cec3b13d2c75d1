#include "fs/client/fileclient/cc/client_identity.h"

#include <pwd.h>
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

std::string GetUserName(uid_t uid) {
  constexpr size_t MaxBuffer = 2 << 20;
  std::vector<char> buffer(1024);
  passwd entry;
  passwd* found = nullptr;
  while (getpwuid_r(uid, &entry, buffer.data(), buffer.size(), &found) == ERANGE &&
         buffer.size() < MaxBuffer) {
    buffer.resize(buffer.size() * 2);
  }
  return found ? found->pw_name : std::to_string(uid);
}

}  // namespace vorl::fs
