#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/rpc/rpc_binding.h"

// The rules that reads and writes share for going through the page pool.
namespace vorl::fs {

// Whether this server is on the same host, and may use the page pool. Not if its address is one
// that is meant for clients outside the cluster: that may only seem to be this host's.
inline bool SharesPagesWith(const RpcBinding& server) {
  return configuredLocalIO && server.peerLocal_ &&
         !(server.flags_ & RpcBinding::AdvertiseExternalIps);
}

// Whether the server may still read or write the pages that the attempt has named. They must then
// be retired (shmem.h). ENOSYS comes from the server itself, which doesn't know the procedure.
inline bool ServerMayStillUsePages(const Attempt& attempt) {
  return attempt.err != 0 && attempt.err != ENOSYS && attempt.hasLeft;
}

}  // namespace vorl::fs
