#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/rpc/rpc_binding.h"

// The rules that reads and writes share for going through the page pool.
namespace vorl::fs {

// An address that is meant for outsiders may only seem to be this host's.
inline bool SharesPagesWith(const RpcBinding& server) {
  return configuredLocalIO && server.peerLocal_ &&
         !(server.flags_ & RpcBinding::AdvertiseExternalIps);
}

// Then the pages that the attempt has named are to be retired. A server that refuses
// the procedure has answered, though with no reply message.
inline bool ServerMayStillUsePages(const Attempt& attempt) {
  return attempt.err != 0 && attempt.err != ENOSYS && attempt.hasLeft;
}

}  // namespace vorl::fs
