#include "fs/rpc/peer_ticket.h"

#include <unistd.h>

#include <cerrno>

#include "fs/common/security/cipher.h"
#include "fs/common/security/security.h"
#include "fs/common/security/ticket.h"

namespace vorl::fs {

int PeerTicket::Open(StringRef encryptedTicket, uint32_t clientIp) {
  const Security& security = *Security::GetSecurityInstance();
  if (const int err = security.DecryptTicket(encryptedTicket, &ticket_, clientIp)) return err;
  if (!ticket_.usercreds().has_uid() || !Cipher::IsUsable(ticket_.userkey())) return EINVAL;
  return GetTicketKeyType(encryptedTicket, &keyType_);
}

bool PeerTicket::hasExpired() const {
  return Security::IsTicketExpired(ticket_);
}

bool PeerTicket::isBlacklisted() const {
  return Security::GetSecurityInstance()->IsTicketBlacklisted(ticket_);
}

// A peer that runs as the same user as this process may always act for others: it can do all that
// this process can.
bool PeerTicket::allowImpersonation() const {
  static const uint32_t myUid = getuid();
  return uid() == myUid || ticket_.canuserimpersonate() || keyType_ == ClusterKey;
}

}  // namespace vorl::fs
