#pragma once

namespace vorl::fs {

// Makes the ticket with which this process calls services of its own host, such
// as the NFS monitor. It is encrypted with a key that these services know, too:
// the user key of the location service's ticket, which lies in the server
// ticket file. Stores the key and the ticket in Security, with the type
// KefsUtilKey and for the default cluster. Answers 0 or -1.
int PopulateKefsUtilsTicket();

}  // namespace vorl::fs
