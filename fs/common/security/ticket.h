#pragma once

#include <string>

#include "fs/common/string_ref.h"
#include "fs/proto/security.pb.h"

// The form in which a ticket is sent and stored. Only servers have the keys that decrypt it:
//
//   descriptorLen  1 byte
//   descriptor     TicketDescriptor, which names the key
//   ticket         Ticket, encrypted
//
// Security has the functions that make, renew and check tickets.
namespace vorl::fs {

// Brings `ticket` into this form. Answers 0, or EINVAL if the key has a wrong length.
int SealTicket(ServerKeyType keyType, const Key& serverKey, const Ticket& ticket,
               std::string* encryptedTicket);

// Tells the type of the key that decrypts the ticket, and which part of it is encrypted. Answers 0,
// or EINVAL if this is no ticket.
int GetTicketKeyType(StringRef encryptedTicket, ServerKeyType* keyType,
                     StringRef* encryptedPart = nullptr);

}  // namespace vorl::fs
