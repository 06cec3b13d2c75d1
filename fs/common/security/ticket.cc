/*
 * Makes, renews and checks tickets. A new ticket gets a creation time, a limited expiry and a
 * fresh user key, and then goes out twice: as plain fields for the holder, and sealed with a
 * server key for servers. On the way back, the descriptor in front of the sealed part names the
 * key type, the key store supplies the key, and the decrypted ticket must pass CheckTicket.
 * Renewal does both in a row: it opens the old ticket and issues its content again with a new
 * expiry.
 */
#include "fs/common/security/ticket.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/clock.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/cipher.h"
#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

uint64_t NowInSeconds() {
  return Clock::Get().WallTime().tv_sec;
}

// Answers the ticket's expiry time, or the end of the time in which it may be renewed, if that
// comes first.
uint64_t LimitExpiry(const Ticket& ticket) {
  const uint64_t created = ticket.creationtimesec();
  const uint64_t renewable = ticket.maxrenewaldurationsec();
  const uint64_t expiry = ticket.expirytime();
  // The test expiry > created keeps the unsigned difference from wrapping, and a duration of 0
  // sets no limit. A ticket created at 1000 with a duration of 600 that asks for 2000 gets 1600;
  // one that asks for 1500 keeps it.
  return renewable > 0 && expiry > created && expiry - created > renewable ? created + renewable
                                                                           : expiry;
}

// Copies what the ticket's holder needs to know into `holders`, for only servers can read the
// ticket itself.
void DescribeToHolder(const Ticket& ticket, TicketAndKey* holders) {
  *holders->mutable_userkey() = ticket.userkey();
  *holders->mutable_usercreds() = ticket.usercreds();
  holders->set_expirytime(ticket.expirytime());
  holders->set_creationtimesec(ticket.creationtimesec());
  holders->set_maxrenewaldurationsec(ticket.maxrenewaldurationsec());
  if (ticket.canuserimpersonate()) holders->set_canuserimpersonate(true);
  if (ticket.istenant()) holders->set_istenant(true);
  *holders->mutable_ips() = ticket.ips();
  *holders->mutable_impersonateduids() = ticket.impersonateduids();
  *holders->mutable_impersonatedgids() = ticket.impersonatedgids();
}

}  // namespace

int SealTicket(ServerKeyType keyType, const Key& serverKey, const Ticket& ticket,
               std::string* encryptedTicket) {
  std::string encryptedPart;
  const std::string plain = ticket.SerializeAsString();
  if (int err = Security::Encrypt(serverKey, StringRef(plain), &encryptedPart)) return err;
  TicketDescriptor descriptor;
  descriptor.set_keytype(keyType);
  const std::string head = descriptor.SerializeAsString();
  *encryptedTicket = static_cast<char>(head.size()) + head + encryptedPart;
  return 0;
}

int GetTicketKeyType(StringRef encryptedTicket, ServerKeyType* keyType, StringRef* encryptedPart) {
  if (encryptedTicket.empty()) return EINVAL;
  // The byte may be 128 or more, which a signed char would turn into a huge size_t.
  const size_t headLen = static_cast<uint8_t>(encryptedTicket.data_[0]);
  const StringRef rest(encryptedTicket.data_ + 1, encryptedTicket.size_ - 1);
  TicketDescriptor descriptor;
  if (rest.size_ < headLen || !descriptor.ParseFromArray(rest.data_, headLen)) return EINVAL;
  *keyType = descriptor.keytype();
  // This points into the caller's bytes, so it is valid only as long as they are.
  if (encryptedPart) *encryptedPart = {rest.data_ + headLen, rest.size_ - headLen};
  return 0;
}

int Security::GenerateTicketAndKey(ServerKeyType keyType, const Ticket& wanted,
                                   TicketAndKey* ticketAndKey) {
  if (wanted.expirytime() == 0) return EINVAL;
  Key serverKey;
  if (int err = keyStore_.GetKey(keyType, &serverKey)) return err;
  return GenerateTicketAndKeyUsingServerKey(keyType, serverKey, wanted, ticketAndKey);
}

int Security::GenerateTicketAndKeyUsingServerKey(ServerKeyType keyType, const Key& serverKey,
                                                 const Ticket& wanted, TicketAndKey* ticketAndKey) {
  Ticket ticket = wanted;
  // Renewal passes the old creation time on, so the limit counts from the first issue and not from
  // the last renewal.
  if (!ticket.has_creationtimesec()) ticket.set_creationtimesec(NowInSeconds());
  ticket.set_expirytime(LimitExpiry(ticket));
  if (!IsServerKeyType(keyType) || ticket.expirytime() == 0) return EINVAL;
  // Readers expect the next two fields in every ticket, and the two after them only if they are
  // true.
  ticket.set_maxrenewaldurationsec(ticket.maxrenewaldurationsec());
  ticket.set_isexternal(ticket.isexternal());
  if (!ticket.canuserimpersonate()) ticket.clear_canuserimpersonate();
  if (!ticket.istenant()) ticket.clear_istenant();
  GenerateRandomKey(ticket.mutable_userkey());

  // DescribeToHolder sets some fields only if they are true, so old values have to go first.
  ticketAndKey->Clear();
  DescribeToHolder(ticket, ticketAndKey);
  return SealTicket(keyType, serverKey, ticket, ticketAndKey->mutable_encryptedticket());
}

int Security::RenewTicketAndKey(ServerKeyType keyType, const TicketAndKey& inTicketAndKey,
                                uint64_t expiryTime, TicketAndKey* ticketAndKey) {
  Key serverKey;
  if (int err = keyStore_.GetKey(keyType, &serverKey)) return err;
  Ticket ticket;
  // An expired or blacklisted ticket fails here, so a ticket has to be renewed before it expires.
  if (int err = DecryptTicket(StringRef(inTicketAndKey.encryptedticket()), &ticket)) {
    LogLine("RenewTicketAndKey failed to decrypt incoming ticket err %u\n", err);
    return err;
  }
  const uint64_t now = NowInSeconds(), created = ticket.creationtimesec();
  // A creation time ahead of this clock would make the difference wrap, hence the first test. With
  // a creation time of 1000 and a duration of 600, renewal still works at 1600 and fails from 1601
  // on.
  if (now > created && now - created > ticket.maxrenewaldurationsec()) return ESTALE;
  ticket.set_expirytime(expiryTime);
  return GenerateTicketAndKeyUsingServerKey(keyType, serverKey, ticket, ticketAndKey);
}

int Security::DecryptTicket(StringRef encryptedTicket, Ticket* ticket, uint32_t clientIp) const {
  ServerKeyType keyType;
  StringRef encryptedPart;
  if (int err = GetTicketKeyType(encryptedTicket, &keyType, &encryptedPart)) return err;
  Key serverKey;
  if (int err = keyStore_.GetKey(keyType, &serverKey)) {
    LogLine("Unable to decrypt the ticket of type %d as key is unavailable\n", keyType);
    return err;
  }
  std::string plain;
  if (int err = Decrypt(serverKey, encryptedPart, &plain)) {
    LogLine("Unable to decrypt the ticket of type %d\n", keyType);
    return err;
  }
  if (!ticket->ParseFromString(plain)) return EINVAL;
  // The caller's ticket is filled in even if this check fails, so only the result tells whether it
  // counts.
  return CheckTicket(*ticket, clientIp);
}

int Security::CheckTicket(const Ticket& ticket, uint32_t clientIp) const {
  if (IsTicketExpired(ticket)) return ETIME;
  if (ticket.has_userkey() && !Cipher::IsUsable(ticket.userkey())) return EINVAL;
  if (IsTicketBlacklisted(ticket)) {
    LogLine("Blacklisted ticket from uid %u\n", ticket.usercreds().uid());
    return EKEYREVOKED;
  }
  const auto& ips = ticket.ips();
  // Without a client address, or if the ticket lists none, the ticket counts from everywhere.
  if (clientIp == 0 || ips.empty()) return 0;
  // The list holds signed numbers, so an address of 2^31 or more is in it as a negative one.
  if (std::find(ips.begin(), ips.end(), static_cast<int32_t>(clientIp)) != ips.end()) return 0;
  const uint32_t first = ips[0];
  LogLine("Client IP %d.%d.%d.%d submitted ticket for different IP %d.%d.%d.%d\n",
          IP_ARGS(clientIp), IP_ARGS(first));
  return EINVAL;
}

bool Security::IsTicketExpired(const Ticket& ticket) {
  return ticket.expirytime() < NowInSeconds();
}

bool Security::IsTicketAndKeyUsable(const TicketAndKey& ticketAndKey) {
  // Stricter than IsTicketExpired by one second: at time 100, a ticket with expiry 100 hasn't
  // expired there, but is no longer usable here.
  return NowInSeconds() < ticketAndKey.expirytime();
}

bool Security::IsTicketBlacklisted(const Ticket& ticket) const {
  if (!ticket.isexternal()) return false;
  const uint64_t millis = blacklist_.GetBlacklistTime(ticket.usercreds().uid());
  // Creation times are whole seconds, and those from the second of the blacklisting are revoked,
  // too. A blacklist time of 5999 ms covers tickets created up to second 5, while one from second
  // 6 passes.
  return millis > 0 && ticket.creationtimesec() <= millis / 1000;
}

int Security::DecryptImpersonationMsg(StringRef encryptedImpersonationMsg,
                                      ImpersonationMsg* impMsg) const {
  Key serverKey;
  // No descriptor stands in front of this message, so the key type is fixed.
  if (int err = keyStore_.GetKey(ServerKey, &serverKey)) {
    LogLine("Unable to decrypt impersonation message as server key  is unavailable\n");
    return err;
  }
  std::string plain;
  if (int err = Decrypt(serverKey, encryptedImpersonationMsg, &plain)) return err;
  if (!impMsg->ParseFromString(plain)) return EINVAL;
  if (impMsg->expirytime() >= NowInSeconds()) return 0;
  LogLine("Expired impersonation message from uid %u\n", impMsg->targetuid());
  return ETIME;
}

}  // namespace vorl::fs
