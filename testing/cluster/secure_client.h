#pragma once

#include <functional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "testing/cluster/plain_client.h"

namespace vorl::fs::standin {

// A PlainClient for secure nodes.
class SecureClient : public PlainClient {
 public:
  // `sessionKey` is the key of another connection to this node. Without one the constructor asks
  // the node for a key, and throws if it gets none.
  SecureClient(int port, const TicketAndKey& ticket, std::string sessionKey = {})
      : PlainClient(port, "127.0.0.1", [this](const std::string&) { return Keys(); }),
        ticket_(ticket),
        sessionKey_(std::move(sessionKey)) {
    if (!sessionKey_.empty()) return;
    AuthenticationReq challenge;
    challenge.set_challenge(~uint64_t{0});
    const auto answer =
        Call<AuthenticationResp>(SecureServerProgramId, ChallengeResponseProc, challenge);
    if (answer.status() != 0 || answer.challengeresponse() != 0) throw std::runtime_error("no key");
    sessionKey_ = answer.sessionkey().key();
  }

  const std::string& sessionKey() const { return sessionKey_; }
  // Proposes a new session key with each request, until the node uses it.
  void Propose(std::string key) { proposed_ = std::move(key); }

  // If set, changes each frame before it is sent.
  std::function<void(Frame&)> forge_;

 private:
  std::vector<std::string> Keys() const {
    if (sessionKey_.empty()) return {ticket_.userkey().key()};
    return {sessionKey_, proposed_};
  }

  void Exchange(Frame* frame) override {
    RpcHeader* header = &frame->header;
    if (std::exchange(isNew_, false)) {
      frame->ticket = ticket_.encryptedticket();
      frame->key = ticket_.userkey().key();
      if (!sessionKey_.empty()) header->mutable_sessionkey()->set_key(sessionKey_);
    } else {
      frame->key = sessionKey_;
      if (!proposed_.empty()) {
        header->mutable_nextsessionkey()->set_key(proposed_);
        header->set_keynum(changes_);
      }
    }
    if (forge_) forge_(*frame);
    PlainClient::Exchange(frame);
    if (frame->key.empty()) throw std::runtime_error("a reply in the clear");
    if (header->has_nextsessionkey()) {
      ChangeKey(header->nextsessionkey().key());
    } else if (frame->key == proposed_) {
      ChangeKey(std::exchange(proposed_, {}));
    }
  }

  void ChangeKey(std::string key) {
    sessionKey_ = std::move(key);
    ++changes_;
  }

  const TicketAndKey ticket_;
  std::string sessionKey_, proposed_;
  bool isNew_ = true;
  int changes_ = 0;
};

}  // namespace vorl::fs::standin
