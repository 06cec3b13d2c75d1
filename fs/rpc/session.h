#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "fs/common/security/cipher.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/peer_ticket.h"

namespace vorl::fs {

// The keys of a secure binding.
//
// Who connects shows a ticket, in a frame that is encrypted with the user key
// inside the ticket, and is given the session key. All connections of the
// binding share that one. Of later connections the first frame shows the ticket
// too, and the session key in place of a challenge.
//
// One of the two sides renews the session key every 55 minutes. It proposes the
// next one with each of its frames, until the other side uses it.
//
// A server that has connected to this process too may have one session for both
// directions. Then the two bindings share their keys.
//
// RPC thread only, except where a comment says otherwise.
class Session {
 public:
  // Whether the clusters file calls this cluster secure. Any thread.
  static bool IsNeeded(const std::string& clusterName);

  // The ticket that this process has now for the cluster, from memory. If it has none, the
  // last one that TakeTicket got.
  TicketAndKey NewestTicket(int keyType, const std::string& clusterName) const;
  // Servers are shown this ticket from now on. False if its key can't be used.
  bool TakeTicket(TicketAndKey ticket);
  // Whether the ticket names another user than the last one that TakeTicket got.
  bool IsOfAnotherUser(const TicketAndKey& ticket) const;

  const std::string& encryptedTicket() const { return ticketAndKeyToUse_.encryptedticket(); }

  // The peer's ticket, on the side that connections come to.
  void Admit(const PeerTicket& ticket);
  const PeerTicket* peer() const { return peer_.get(); }
  // Any thread may look at it as long as it likes.
  std::shared_ptr<const PeerTicket> sharedPeer() const;
  // Whether it is time for another key, but not for this peer. It doesn't matter
  // who would propose the key: the peer chooses that.
  bool IsOver() const;

  // What a frame goes out with. These fill the header's fields that are about
  // keys. Without a session there is no cipher.
  FrameSeal Introduce(RpcHeader* hdr) const;  // the first of a connection
  FrameSeal AnswerChallenge() const { return {userCipher_}; }
  FrameSeal Seal(RpcHeader* hdr);

  // Decrypts a header in place. Answers what the frame's message needs too, or
  // null if no key fits.
  std::shared_ptr<Cipher> Open(uint8_t* section, size_t size, StringRef* plain);

  // The peer's answer to the challenge. Of several keys the smallest one wins,
  // so that both sides end with the same.
  void Start(const Key& key, bool renewer);
  // The same if the answer is a key of the peer's other session.
  void Join(const Session& other, bool renewer);
  bool SharesKeysWith(const Session& other) const { return keys_ == other.keys_; }
  // A frame of the peer's may propose the next key.
  void TakeProposal(const RpcHeader& hdr);
  // The last connection has gone.
  void End();

  // Whether this process proposes the next key.
  bool isRenewer() const { return keys_->renewer; }
  // As if the key were 55 minutes old, for tests.
  void MakeKeyDue() { keys_->renewalEra = 0; }

  // How often the key has changed.
  uint32_t keyNum() const { return keys_->num; }

  // Whether it is the session's, was so lately or will be soon.
  bool Knows(const Key& key) const;
  // Any thread. Null before the session has started.
  std::shared_ptr<const Key> key() const;

  // The peer gives each connection a number, and none twice. So a closed connection
  // that comes back is a recorded one: whether the one that comes from `ip` is.
  bool HasSeenConnection(uint32_t connId, uint32_t ip) const;
  void RememberConnection(uint32_t connId, uint32_t ip);

 private:
  static constexpr uint64_t ErasOfAKey = 33'000;  // 55 minutes

  struct Secret {
    Secret() = default;
    explicit Secret(const Key& key);
    explicit operator bool() const { return key != nullptr; }

    std::shared_ptr<const Key> key;
    std::shared_ptr<Cipher> cipher;  // keyed for good
  };

  struct Keys {
    mutable std::mutex mtx;  // the RPC thread holds it to change session.key
    Secret session, prev, next;
    uint32_t num = 0;
    bool renewer = false;
    uint64_t renewalEra = 0;  // of the call timer, when the next key is due
    uint64_t usedSince = 0;   // in seconds since the epoch

    std::unordered_map<uint32_t, uint32_t> peerConnections;  // number and address
  };

  static bool IsSmaller(const Key& a, const Key& b);
  bool isKeyOld() const;
  bool hasPeerExpired() const { return peer_ && peer_->hasExpired(); }
  void Begin();
  void UseUserKey(const Key& key);
  void ShareKeys(std::shared_ptr<Keys> keys);
  void Use(Secret secret);
  void ChangeSessionKey();

  TicketAndKey ticketAndKeyToUse_;
  std::shared_ptr<Cipher> userCipher_;  // of one of the two

  // The RPC thread holds it to change peer_ and keys_. Before Keys::mtx.
  mutable std::mutex mtx_;
  std::shared_ptr<const PeerTicket> peer_;
  std::shared_ptr<Keys> keys_ = std::make_shared<Keys>();
  // Replaces keys_ when the session ends, which must not need memory. Made before keys_ is first
  // changed; null until then.
  std::shared_ptr<Keys> keysOfNext_;
};

}  // namespace vorl::fs
