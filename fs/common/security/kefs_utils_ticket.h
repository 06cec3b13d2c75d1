#pragma once

namespace vorl::fs {

// Makes this process's ticket for services of its own host, such as the NFS
// monitor. They share a key for that: the one of the ticket for the location
// service in the server ticket file. Both go into the stores of Security, under
// KefsUtilKey and the default cluster. 0 or -1.
int PopulateKefsUtilsTicket();

}  // namespace vorl::fs
