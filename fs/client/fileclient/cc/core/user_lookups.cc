#include "fs/client/fileclient/cc/core/user_lookups.h"

namespace vorl::fs {

std::shared_ptr<const currentUserInfo> FindNamedUser(ClusterClient* client,
                                                     const std::string& name) {
  const ThreadIdentity asProcess(nullptr);
  auto user = std::make_shared<currentUserInfo>();
  return client->AddCredsForUsername(name.c_str(), user.get()) ? nullptr : user;
}

bool UserLookups::Enqueue(std::function<void()> lookup) {
  if (thread_.Start([this] { Run(); }) != 0) return false;
  {
    std::lock_guard<std::mutex> hold(mtx_);
    queue_.push_back(std::move(lookup));
  }
  thread_.Wake();
  return true;
}

void UserLookups::Run() {
  constexpr uint64_t AnHour = 3'600'000;
  while (thread_.Pause(AnHour)) {
    std::unique_lock<std::mutex> lock(mtx_);
    while (!queue_.empty() && !thread_.stopping()) {
      const std::function<void()> lookup = std::move(queue_.front());
      queue_.pop_front();
      lock.unlock();
      lookup();
      lock.lock();
    }
  }
}

}  // namespace vorl::fs
