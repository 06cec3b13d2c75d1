#include "testing/cluster/session.h"

#include <utility>

namespace vorl::fs::standin {
namespace {

constexpr size_t MaxSessions = 10'000;

}  // namespace

std::string Session::key() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return key_;
}

std::vector<std::string> Session::Keys() const {
  std::lock_guard<std::mutex> hold(mtx_);
  std::vector<std::string> keys = {key_};
  for (const std::string& key : {next_, previous_}) {
    if (!key.empty()) keys.push_back(key);
  }
  return keys;
}

void Session::Renew() {
  std::lock_guard<std::mutex> hold(mtx_);
  if (next_.empty()) next_ = RandomBytes(KeyLen);
}

void Session::Hear(const Frame& request) {
  const RpcHeader& header = request.header;
  const std::string& proposed = header.nextsessionkey().key();
  std::lock_guard<std::mutex> hold(mtx_);
  if (!next_.empty() && (request.key == next_ || header.sessionkey().key() == next_)) {
    ChangeKeyLocked(next_);
  } else if (proposed.size() == KeyLen && header.keynum() >= changes_ &&
             (next_.empty() || proposed < next_)) {  // of two proposals the smaller one counts
    ChangeKeyLocked(proposed);
  }
}

void Session::ChangeKeyLocked(std::string next) {
  previous_ = std::exchange(key_, std::move(next));
  next_.clear();
  ++changes_;
}

void Session::Seal(Frame* reply) const {
  std::lock_guard<std::mutex> hold(mtx_);
  reply->key = key_;
  if (next_.empty()) return;
  reply->header.mutable_nextsessionkey()->set_key(next_);
  reply->header.set_keynum(changes_);
}

std::shared_ptr<Session> SessionTable::Begin(uint32_t uid) {
  auto session = std::make_shared<Session>(uid);
  std::lock_guard<std::mutex> hold(mtx_);
  if (sessions_.size() == MaxSessions) sessions_.pop_front();
  sessions_.push_back(session);
  return session;
}

std::shared_ptr<Session> SessionTable::Find(const std::string& key) const {
  std::lock_guard<std::mutex> hold(mtx_);
  for (const std::shared_ptr<Session>& session : sessions_) {
    for (const std::string& known : session->Keys()) {
      if (known == key) return session;
    }
  }
  return nullptr;
}

void SessionTable::Renew() {
  std::lock_guard<std::mutex> hold(mtx_);
  for (const std::shared_ptr<Session>& session : sessions_) session->Renew();
}

void SessionTable::Forget() {
  std::lock_guard<std::mutex> hold(mtx_);
  sessions_.clear();
}

}  // namespace vorl::fs::standin
