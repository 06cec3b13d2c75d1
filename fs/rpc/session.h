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
// The process that connects shows a ticket, in a frame that is encrypted with the user key inside
// the ticket. The server answers with the session key, which all connections of the binding share.
// On each later connection the first frame shows the ticket too, and the session key in place of a
// challenge.
//
// One of the two sides renews the session key every 55 minutes. It proposes the
// next one with each of its frames, until the other side uses it.
//
// If a server has connected to this process too, one session may serve both directions. Then the
// two bindings share their keys, and the ticket that the server has shown.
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

  // Takes the ticket that a peer has shown when it connected to this process.
  void Admit(const PeerTicket& ticket);
  const PeerTicket* peer() const { return knowsPeer_ ? keys_->peer.get() : nullptr; }
  // Like peer(), but for any thread. The caller may keep the answer.
  std::shared_ptr<const PeerTicket> sharedPeer() const;
  // Whether no other user has shown a ticket in this session, or in one that shares its keys.
  bool MayBeOf(uint32_t uid) const {
    return !keys_->peer || (knowsPeer_ && keys_->peer->uid() == uid);
  }
  // Whether the session has to end because the peer's ticket has expired. The session goes on until
  // the session key that was in use at that time has to be renewed. It doesn't matter which side
  // would propose the next key, for the peer decides that.
  bool IsOver() const;

  // These three tell how a frame has to be encrypted, and which ticket it shows. They fill in the
  // header's fields that are about keys. Without a session, Seal answers no cipher.
  FrameSeal Introduce(RpcHeader* hdr) const;  // the first of a connection
  FrameSeal AnswerChallenge() const { return {Secret(peer()->userKey()).cipher}; }
  FrameSeal Seal(RpcHeader* hdr);

  // Decrypts a header in place. Answers the cipher, which the frame's message needs too, or null if
  // no key fits.
  std::shared_ptr<Cipher> Open(uint8_t* section, size_t size, StringRef* plain);

  // Starts the session with the key that the server has chosen in its answer to the challenge. If
  // there are several such keys the smallest wins, so that both sides end with the same one.
  // `renewer` tells whether this process has to renew the key.
  void Start(const Key& key, bool renewer);
  // The same if that key belongs already to `other`, another session with this peer. From now on
  // both share their keys and the peer's ticket.
  void Join(const Session& other, bool renewer);
  // The same if the server may not be the peer of `other`, for others may have learnt that peer's
  // key. The sessions share their keys, but not the ticket. The server is told no key but `key`,
  // which it knows already, and can't change the session key.
  void BorrowKeys(const Session& other, const Key& key);
  bool SharesKeysWith(const Session& other) const { return keys_ == other.keys_; }
  // Call this with each header from the peer, which may propose the next key in it.
  void TakeProposal(const RpcHeader& hdr);
  // Call this when the binding's last connection has been closed.
  void End();

  // Whether this process proposes the next key.
  bool isRenewer() const { return keys_->renewer; }
  // For tests: treats the key as if it were 55 minutes old.
  void MakeKeyDue() { keys_->renewalEra = 0; }

  // How often the key has changed.
  uint32_t keyNum() const { return keys_->num; }

  // Whether `key` is the session's present, previous or next key.
  bool Knows(const Key& key) const;
  // Any thread. Null before the session has started.
  std::shared_ptr<const Key> key() const;

  // Whether a connection with this number has been seen in this session. The peer gives each of its
  // connections another number, so one that comes again is a recorded one, replayed from `ip`.
  bool HasSeenConnection(uint32_t connId, uint32_t ip) const;
  void RememberConnection(uint32_t connId, uint32_t ip);

 private:
  static constexpr uint64_t ErasOfAKey = 33'000;  // 55 minutes

  struct Secret {
    Secret() = default;
    explicit Secret(const Key& key);
    explicit operator bool() const { return key != nullptr; }

    std::shared_ptr<const Key> key;
    std::shared_ptr<Cipher> cipher;  // always has this key
  };

  struct Keys {
    mutable std::mutex mtx;  // the RPC thread holds it to change session.key and peer
    std::shared_ptr<const PeerTicket> peer;
    Secret session, prev, next;
    uint32_t num = 0;
    bool renewer = false;
    uint64_t renewalEra = 0;  // when the next key is due, in ticks of the call timer
    uint64_t usedSince = 0;   // when `session` came into use, in seconds since the epoch

    std::unordered_map<uint32_t, uint32_t> peerConnections;  // number and address

    bool Know(const Key& key) const;
  };

  static bool IsSmaller(const Key& a, const Key& b);
  bool isKeyOld() const;
  bool hasPeerExpired() const { return peer() && peer()->hasExpired(); }
  void Begin();
  void ShareKeys(std::shared_ptr<Keys> keys, bool knowsPeer = true);
  void Use(Secret secret);
  void ChangeSessionKey();

  TicketAndKey ticketAndKeyToUse_;
  std::shared_ptr<Cipher> userCipher_;  // has the user key of that ticket

  // The RPC thread holds it to change keys_ and knowsPeer_. Lock order: mtx_ before Keys::mtx.
  mutable std::mutex mtx_;
  std::shared_ptr<Keys> keys_ = std::make_shared<Keys>();
  bool knowsPeer_ = true;  // whether keys_->peer belongs to this session's peer
  Key borrowed_;           // the key that the server has given, if knowsPeer_ is false
  // Replaces keys_ when the session ends, which must not need memory. Made before keys_ is first
  // changed; null until then.
  std::shared_ptr<Keys> keysOfNext_;
  // Those of the last session that this process has logged in to. The server gives the same key
  // again if it hasn't noticed yet that all connections are lost.
  std::shared_ptr<const Keys> ended_;
};

}  // namespace vorl::fs
