#pragma once

#include <optional>
#include <string>

#include "fs/proto/security.pb.h"
#include "testing/cluster/seal.h"

// Tickets are what clients of a secure cluster show to its servers. They travel
// as
//
//   descriptorLen  1 byte
//   descriptor     TicketDescriptor: the kind of key that it was sealed with
//   ticket         Ticket, sealed
namespace vorl::fs::standin {

// Makes a ticket from what is to stand in it. A day's validity and a user key
// are added if they are missing.
TicketAndKey MakeTicket(Ticket ticket, const std::string& serverKey,
                        ServerKeyType keyType = ServerKey, const std::string& iv = NextIv());

// Nothing if it was sealed with another key, lacks its user or the user's key, or
// has expired.
std::optional<Ticket> OpenTicket(const std::string& encryptedTicket, const std::string& serverKey);

// A line of a ticket file. The file key lies in conf/vorlfilekey below the install
// root.
std::string TicketFileLine(const std::string& cluster, const TicketAndKey& ticket,
                           const std::string& fileKey);

}  // namespace vorl::fs::standin
