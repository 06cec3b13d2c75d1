#include "fs/rpc/session.h"

#include <utility>

#include "fs/common/security/security.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/rpc_trace.h"

namespace vorl::fs {

Session::Secret::Secret(const Key& k)
    : key(std::make_shared<Key>(k)), cipher(std::make_shared<Cipher>()) {
  cipher->SetKey(k);
}

bool Session::IsNeeded(const std::string& clusterName) {
  const VorlClusterOptions& options = Security::GetSecurityInstance()->vorlClusterOptions();
  return options.IsParsingDone() && options.IsSecurityEnabled(clusterName.c_str());
}

bool Session::TakeTicket(int keyType, const std::string& clusterName) {
  TicketAndKey found;
  const TicketAndKeyStore& store = Security::GetSecurityInstance()->ticketAndKeyStore();
  if (store.GetTicketAndKeyForCluster(keyType, clusterName, &found) == 0 &&
      Cipher::IsUsable(found.userkey())) {
    ticketAndKeyToUse_ = std::move(found);
    UseUserKey(ticketAndKeyToUse_.userkey());
  }
  return userCipher_ != nullptr;
}

void Session::Admit(const PeerTicket& ticket) {
  UseUserKey(ticket.userKey());
  auto peer = std::make_shared<const PeerTicket>(ticket);
  std::lock_guard<std::mutex> hold(keyMtx_);
  peer_ = std::move(peer);
}

std::shared_ptr<const PeerTicket> Session::sharedPeer() const {
  std::lock_guard<std::mutex> hold(keyMtx_);
  return peer_;
}

// A new cipher each time, as frames may still hold the last.
void Session::UseUserKey(const Key& key) {
  userCipher_ = Secret(key).cipher;
}

FrameSeal Session::Introduce(RpcHeader* hdr) const {
  if (session_) *hdr->mutable_sessionkey() = *session_.key;
  return {userCipher_, StringRef(ticketAndKeyToUse_.encryptedticket())};
}

FrameSeal Session::Seal(RpcHeader* hdr) {
  if (renewer_ && isKeyOld()) {
    if (!next_) {
      Key key;
      Security::GenerateRandomKey(&key);
      next_ = Secret(key);
    }
    *hdr->mutable_nextsessionkey() = *next_.key;
    hdr->set_keynum(keyNum_);
  }
  return {session_.cipher};
}

bool Session::isKeyOld() const {
  return session_ && RpcBindingInstance::Get().timer.era() >= renewalEra_;
}

std::shared_ptr<Cipher> Session::Open(uint8_t* section, size_t size, StringRef* plain) {
  // The answer to the challenge has the user key. What a peer sends without his
  // ticket never has it: that would be his first frame, recorded elsewhere.
  const std::shared_ptr<Cipher> cipher = session_ || peer_ ? session_.cipher : userCipher_;
  if (cipher && cipher->DecryptSection(section, size, plain) == 0) return cipher;
  const Secret& other = next_ ? next_ : prev_;
  if (!other || other.cipher->DecryptSection(section, size, plain) != 0) return nullptr;
  const std::shared_ptr<Cipher> fits = other.cipher;
  ChangeSessionKey();
  return fits;
}

void Session::Start(const Key& key, bool renewer) {
  renewer_ = renewer;
  if (session_ && !IsSmaller(key, *session_.key)) return;
  Use(Secret(key));
}

void Session::TakeProposal(const RpcHeader& hdr) {
  const Key& key = hdr.nextsessionkey();
  if (!session_ || !hdr.has_keynum() || !Cipher::IsUsable(key) || hdr.keynum() < keyNum_) return;
  if (hasPeerExpired()) return;
  if (next_ && !IsSmaller(key, *next_.key)) return;
  next_ = Secret(key);
  ChangeSessionKey();
}

void Session::End() {
  Use({});
  prev_ = next_ = {};
  keyNum_ = 0;
  peerConnections_.clear();
}

bool Session::Knows(const Key& key) const {
  const auto is = [&key](const Secret& secret) { return secret && secret.key->key() == key.key(); };
  return is(session_) || is(prev_) || is(next_);
}

bool Session::HasSeenConnection(uint32_t connId, uint32_t ip) const {
  const auto known = peerConnections_.find(connId);
  if (known == peerConnections_.end()) return false;
  RPC_TRACE(1,
            "Connection from %x has a connection id that matches the connection id of another "
            "known connection %x. This indicates a replay attack\n",
            ip, known->second);
  return true;
}

std::shared_ptr<const Key> Session::key() const {
  std::lock_guard<std::mutex> hold(keyMtx_);
  return session_.key;
}

bool Session::IsSmaller(const Key& a, const Key& b) {
  // Keys that come here have the same length, and strings compare as unsigned.
  return a.key() < b.key();
}

void Session::Use(Secret secret) {
  std::lock_guard<std::mutex> hold(keyMtx_);
  session_ = std::move(secret);
  renewalEra_ = RpcBindingInstance::Get().timer.era() + ErasOfAKey;
}

void Session::ChangeSessionKey() {
  if (!next_) return;
  prev_ = session_;
  Use(std::exchange(next_, {}));
  ++keyNum_;
}

}  // namespace vorl::fs
