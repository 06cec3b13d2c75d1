#include "fs/rpc/session.h"

#include <utility>

#include "fs/common/clock.h"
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

TicketAndKey Session::NewestTicket(int keyType, const std::string& clusterName) const {
  TicketAndKey found;
  const TicketAndKeyStore& store = Security::GetSecurityInstance()->ticketAndKeyStore();
  const bool isNew = store.GetTicketAndKeyForCluster(keyType, clusterName, &found) == 0 &&
                     Cipher::IsUsable(found.userkey());
  return isNew ? found : ticketAndKeyToUse_;
}

bool Session::TakeTicket(TicketAndKey ticket) {
  if (!Cipher::IsUsable(ticket.userkey())) return false;
  userCipher_ = Secret(ticket.userkey()).cipher;  // a new one, as frames may still hold the last
  ticketAndKeyToUse_ = std::move(ticket);
  return true;
}

bool Session::IsOfAnotherUser(const TicketAndKey& ticket) const {
  return ticket.usercreds().has_uid() &&
         ticket.usercreds().uid() != ticketAndKeyToUse_.usercreds().uid();
}

void Session::Admit(const PeerTicket& ticket) {
  Begin();
  auto peer = std::make_shared<const PeerTicket>(ticket);
  std::lock_guard<std::mutex> hold(keys_->mtx);
  keys_->peer = std::move(peer);
}

std::shared_ptr<const PeerTicket> Session::sharedPeer() const {
  std::lock_guard<std::mutex> hold(mtx_);
  std::lock_guard<std::mutex> holdKeys(keys_->mtx);
  return knowsPeer_ ? keys_->peer : nullptr;
}

FrameSeal Session::Introduce(RpcHeader* hdr) const {
  if (keys_->session) *hdr->mutable_sessionkey() = knowsPeer_ ? *keys_->session.key : borrowed_;
  return {userCipher_, StringRef(ticketAndKeyToUse_.encryptedticket())};
}

FrameSeal Session::Seal(RpcHeader* hdr) {
  // Others than the peer may know the present key. They don't learn the next one.
  if (knowsPeer_ && keys_->renewer && isKeyOld()) {
    if (!keys_->next) {
      Key key;
      Security::GenerateRandomKey(&key);
      keys_->next = Secret(key);
    }
    *hdr->mutable_nextsessionkey() = *keys_->next.key;
    hdr->set_keynum(keys_->num);
  }
  return {keys_->session.cipher};
}

bool Session::isKeyOld() const {
  return keys_->session && RpcBindingInstance::Get().timer.era() >= keys_->renewalEra;
}

bool Session::IsOver() const {
  if (!hasPeerExpired()) return false;
  // The second condition holds if the key was renewed after the ticket had expired, as the peer may
  // do with a key that this process has proposed.
  return isKeyOld() || peer()->ticket().expirytime() < keys_->usedSince;
}

std::shared_ptr<Cipher> Session::Open(uint8_t* section, size_t size, StringRef* plain) {
  // The answer to the challenge is encrypted with the user key. What a peer sends without its
  // ticket never is: such a frame would be the peer's first one, recorded and sent again.
  const std::shared_ptr<Cipher> cipher =
      keys_->session || peer() ? keys_->session.cipher : userCipher_;
  if (cipher && cipher->DecryptSection(section, size, plain) == 0) return cipher;
  const Secret& other = keys_->next ? keys_->next : keys_->prev;
  if (!other || other.cipher->DecryptSection(section, size, plain) != 0) return nullptr;
  const std::shared_ptr<Cipher> fits = other.cipher;
  ChangeSessionKey();
  return fits;
}

void Session::Begin() {
  if (!keysOfNext_) keysOfNext_ = std::make_shared<Keys>();
}

void Session::Start(const Key& key, bool renewer) {
  Begin();
  if (ended_ && ended_->Know(key)) keys_->peerConnections = ended_->peerConnections;
  if (!keys_->session || IsSmaller(key, *keys_->session.key)) Use(Secret(key));
  keys_->renewer = renewer;
}

void Session::Join(const Session& other, bool renewer) {
  Begin();
  ShareKeys(other.keys_);
  keys_->renewer = renewer;
}

void Session::BorrowKeys(const Session& other, const Key& key) {
  Begin();
  borrowed_ = key;
  ShareKeys(other.keys_, false);
}

void Session::TakeProposal(const RpcHeader& hdr) {
  const Key& key = hdr.nextsessionkey();
  if (!keys_->session || !hdr.has_keynum() || !Cipher::IsUsable(key) || hdr.keynum() < keys_->num) {
    return;
  }
  if (!knowsPeer_ || hasPeerExpired()) return;
  if (keys_->next && !IsSmaller(key, *keys_->next.key)) return;
  keys_->next = Secret(key);
  ChangeSessionKey();
}

void Session::End() {
  if (!keysOfNext_) return;
  if (userCipher_) ended_ = keys_;
  ShareKeys(std::move(keysOfNext_));
}

void Session::ShareKeys(std::shared_ptr<Keys> keys, bool knowsPeer) {
  std::lock_guard<std::mutex> hold(mtx_);
  knowsPeer_ = knowsPeer;
  keys_ = std::move(keys);
}

bool Session::Knows(const Key& key) const {
  return keys_->Know(key);
}

bool Session::Keys::Know(const Key& key) const {
  const auto is = [&key](const Secret& secret) { return secret && secret.key->key() == key.key(); };
  return is(session) || is(prev) || is(next);
}

bool Session::HasSeenConnection(uint32_t connId, uint32_t ip) const {
  const auto known = keys_->peerConnections.find(connId);
  if (known == keys_->peerConnections.end()) return false;
  RPC_TRACE(1,
            "Connection from %x has a connection id that matches the connection id of another "
            "known connection %x. This indicates a replay attack\n",
            ip, known->second);
  return true;
}

void Session::RememberConnection(uint32_t connId, uint32_t ip) {
  Begin();
  keys_->peerConnections.emplace(connId, ip);
}

std::shared_ptr<const Key> Session::key() const {
  std::lock_guard<std::mutex> hold(mtx_);
  std::lock_guard<std::mutex> holdKeys(keys_->mtx);
  return keys_->session.key;
}

bool Session::IsSmaller(const Key& a, const Key& b) {
  // Keys that come here have the same length, and strings compare as unsigned.
  return a.key() < b.key();
}

void Session::Use(Secret secret) {
  std::lock_guard<std::mutex> hold(keys_->mtx);
  keys_->session = std::move(secret);
  keys_->renewalEra = RpcBindingInstance::Get().timer.era() + ErasOfAKey;
  keys_->usedSince = Clock::Get().WallSeconds();
}

void Session::ChangeSessionKey() {
  if (!keys_->next) return;
  keys_->prev = keys_->session;
  Use(std::exchange(keys_->next, {}));
  ++keys_->num;
}

}  // namespace vorl::fs
