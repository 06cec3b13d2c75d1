/*
 * Makes tickets and opens them again. MakeTicket() fills gaps in the ticket, seals it with the
 * server's key and copies what the holder needs, such as the user's key, next to the sealed bytes.
 * OpenTicket() splits those bytes at the length in their first byte and gives the ticket back only
 * if it unseals, parses and passes its checks. TicketFileLine() seals the whole result once more,
 * with another key, and writes it as text.
 */
#include "testing/cluster/ticket.h"

#include <openssl/evp.h>

#include <ctime>
#include <string_view>

namespace vorl::fs::standin {
namespace {

constexpr uint64_t DaySecs = 24 * 60 * 60;

std::string Base64(const std::string& bytes) {
  // Every three bytes begun take four characters: 4 bytes give (4 + 2) / 3 * 4 = 8, and one more
  // for the zero.
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // ends with a zero
  EVP_EncodeBlock(reinterpret_cast<uint8_t*>(text.data()),
                  reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  text.pop_back();
  return text;
}

}  // namespace

TicketAndKey MakeTicket(Ticket ticket, const std::string& serverKey, ServerKeyType keyType,
                        const std::string& iv) {
  const uint64_t now = time(nullptr);
  if (!ticket.has_userkey()) ticket.mutable_userkey()->set_key(RandomBytes(KeyLen));
  if (!ticket.has_creationtimesec()) ticket.set_creationtimesec(now);
  if (!ticket.has_expirytime()) ticket.set_expirytime(now + DaySecs);
  if (!ticket.has_maxrenewaldurationsec()) ticket.set_maxrenewaldurationsec(0);
  if (!ticket.has_isexternal()) ticket.set_isexternal(false);

  TicketDescriptor descriptor;
  descriptor.set_keytype(keyType);
  const std::string clear = descriptor.SerializeAsString();

  TicketAndKey held;
  // One byte holds the length, so the descriptor can't be longer than 255 bytes.
  held.set_encryptedticket(static_cast<char>(clear.size()) + clear +
                           Seal(serverKey, ticket.SerializeAsString(), iv));
  *held.mutable_userkey() = ticket.userkey();
  *held.mutable_usercreds() = ticket.usercreds();
  held.set_expirytime(ticket.expirytime());
  held.set_creationtimesec(ticket.creationtimesec());
  held.set_maxrenewaldurationsec(ticket.maxrenewaldurationsec());
  if (ticket.canuserimpersonate()) held.set_canuserimpersonate(true);
  if (ticket.istenant()) held.set_istenant(true);
  *held.mutable_ips() = ticket.ips();
  *held.mutable_impersonateduids() = ticket.impersonateduids();
  *held.mutable_impersonatedgids() = ticket.impersonatedgids();
  return held;
}

std::optional<Ticket> OpenTicket(const std::string& encryptedTicket, const std::string& serverKey) {
  if (encryptedTicket.empty()) return std::nullopt;
  // Without the cast, a length above 127 would be negative where char is signed.
  const size_t clearLen = 1 + static_cast<uint8_t>(encryptedTicket[0]);
  if (encryptedTicket.size() <= clearLen) return std::nullopt;
  const auto text = Unseal(serverKey, std::string_view(encryptedTicket).substr(clearLen));
  Ticket ticket;
  // A ticket is still valid in the very second of its expirytime.
  if (!text || !ticket.ParseFromString(*text) || !ticket.usercreds().has_uid() ||
      ticket.userkey().key().size() != KeyLen ||
      ticket.expirytime() < static_cast<uint64_t>(time(nullptr))) {
    return std::nullopt;
  }
  return ticket;
}

std::string TicketFileLine(const std::string& cluster, const TicketAndKey& ticket,
                           const std::string& fileKey) {
  return cluster + ' ' + Base64(Seal(fileKey, ticket.SerializeAsString())) + '\n';
}

}  // namespace vorl::fs::standin
