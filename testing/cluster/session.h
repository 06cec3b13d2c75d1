#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "testing/cluster/seal.h"
#include "testing/cluster/wire.h"

// The server's side of secure connections.
//
// A client shows its ticket with the first request of each connection, which is
// sealed with the ticket's user key. On its first connection that request is a
// challenge (program 4001, procedure 1), and the answer to it, under the same
// key, brings a session key. The first request of a further connection has the
// session key in its header. All else is sealed with the session key.
//
// Either side may propose the next session key in the headers of what it sends. It repeats the
// proposal until a message comes back that was sealed with the new key.
namespace vorl::fs::standin {

// What a server shares with one client, over all of the client's connections.
// Any thread may use it.
class Session {
 public:
  explicit Session(uint32_t uid) : uid_(uid) {}

  uint32_t uid() const { return uid_; }  // the user whose ticket began the session
  std::string key() const;
  // The keys that may have sealed a request, the likeliest first.
  std::vector<std::string> Keys() const;

  // Proposes another key to the client.
  void Renew();
  // Call this with each request: it shows which key the client uses, and may propose another one.
  void Hear(const Frame& request);
  void Seal(Frame* reply) const;

 private:
  void ChangeKeyLocked(std::string next);

  const uint32_t uid_;
  mutable std::mutex mtx_;  // guards all below
  std::string key_ = RandomBytes(KeyLen);
  std::string previous_, next_;  // empty if there is none
  uint32_t changes_ = 0;
};

// The sessions of a secure node. Any thread may use them.
class SessionTable {
 public:
  std::shared_ptr<Session> Begin(uint32_t uid);
  // Null if no session has the key.
  std::shared_ptr<Session> Find(const std::string& key) const;
  void Renew();
  void Forget();

 private:
  mutable std::mutex mtx_;
  std::deque<std::shared_ptr<Session>> sessions_;  // the latest 10,000; guarded by mtx_
};

}  // namespace vorl::fs::standin
