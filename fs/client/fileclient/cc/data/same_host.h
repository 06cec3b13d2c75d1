#pragma once

#include <atomic>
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

// Whether a server on this host has ever used the page pool as it should.
inline constinit std::atomic<bool> poolHasServed{false};

// Whether a server on this host may have answered this only because it doesn't get at the page
// pool: it may run in a container, or lack the right to attach shared memory. Then the request is
// worth another attempt over the network.
inline bool MayLackPool(int status) {
  return !poolHasServed && (status == EINVAL || status == EIDRM || status == EACCES ||
                            status == EIO || status == EBADE);
}

// Call this after a success. If a request went over the network because MayLackPool() was true, all
// later ones do, too.
inline void NoteSuccess(bool usedPool, bool lackedPool) {
  if (usedPool && !poolHasServed) poolHasServed = true;
  if (lackedPool && !poolHasServed) configuredLocalIO = false;
}

}  // namespace vorl::fs
