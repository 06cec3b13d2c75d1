#pragma once

#include <optional>
#include <string>

#include "fs/proto/security.pb.h"
#include "testing/cluster/seal.h"

// Tickets are what clients of a secure cluster show to its servers. They travel
// as
//
//   descriptorLen  1 byte
//   descriptor     TicketDescriptor: the kind of key that sealed the ticket
//   ticket         Ticket, sealed
namespace vorl::fs::standin {

// Seals `ticket`. Adds a validity of one day and a user key if they are missing.
TicketAndKey MakeTicket(Ticket ticket, const std::string& serverKey,
                        ServerKeyType keyType = ServerKey, const std::string& iv = NextIv());

// Returns nothing if the ticket was sealed with another key, lacks its user or the user's key, or
// has expired.
std::optional<Ticket> OpenTicket(const std::string& encryptedTicket, const std::string& serverKey);

// Returns a line of a ticket file. `fileKey` is the key in conf/vorlfilekey below the install root.
std::string TicketFileLine(const std::string& cluster, const TicketAndKey& ticket,
                           const std::string& fileKey);

}  // namespace vorl::fs::standin
