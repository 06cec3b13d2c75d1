#pragma once

#include <cstdint>

#include "fs/common/string_ref.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {

// Tells who a peer is and what it may do, by the ticket that it has shown.
class PeerTicket {
 public:
  // Takes a ticket that came from `clientIp`. 0, EINVAL if it doesn't name its user or the user
  // key, or what Security::DecryptTicket answers.
  int Open(StringRef encryptedTicket, uint32_t clientIp);

  const Ticket& ticket() const { return ticket_; }
  uint32_t uid() const { return ticket_.usercreds().uid(); }
  const CredentialsMsg& creds() const { return ticket_.usercreds(); }
  const Key& userKey() const { return ticket_.userkey(); }
  ServerKeyType keyType() const { return keyType_; }
  bool hasExpired() const;
  bool isBlacklisted() const;

  bool allowImpersonation() const;
  bool impersonationScoped() const {
    return allowImpersonation() && ticket_.impersonateduids_size() > 0;
  }
  bool isTenantUser() const { return ticket_.istenant(); }

 private:
  Ticket ticket_;
  ServerKeyType keyType_ = ServerKey;
};

}  // namespace vorl::fs
