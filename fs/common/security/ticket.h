#pragma once

#include <string>

#include "fs/common/string_ref.h"
#include "fs/proto/security.pb.h"

// The form in which a ticket travels and lies in files. Only servers have the
// keys that open it:
//
//   descriptorLen  1 byte
//   descriptor     TicketDescriptor, which names the key
//   ticket         Ticket, encrypted
//
// What one does with tickets are functions of Security.
namespace vorl::fs {

// 0, or EINVAL for a key that isn't one.
int SealTicket(ServerKeyType keyType, const Key& serverKey, const Ticket& ticket,
               std::string* encryptedTicket);

// Which key opens the ticket, and the part that it opens. 0, or EINVAL if that can't
// be told.
int GetTicketKeyType(StringRef encryptedTicket, ServerKeyType* keyType,
                     StringRef* encryptedPart = nullptr);

}  // namespace vorl::fs
