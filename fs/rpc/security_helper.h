#pragma once

#include "fs/common/dispatch.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {

// Gets keys and tickets for a process that is a server itself, or talks to the
// servers of its host. The cluster's location service (RADA) hands them out to
// whoever has a ticket for it, which lies in this host's server ticket file.
//
// `radas` are asked in turn. One that is about to become master is asked again
// every 3 seconds. Functions answer 0 at once when there is nothing to do: on a
// cluster that isn't secure, or if the process has it all. Else among the codes
// are
//
//   EPERM     the ticket's user may not ask
//   ENOENT    there is no ticket file, or no RADA ticket of the cluster in it; where
//             a ticket is wanted, the user has none either
//   EROFS     no server could answer
//   ENOTCONN  the RPC layer hasn't been started
class SecurityHelper {
 public:
  // The server key, with which peers' tickets are opened, if this is the default
  // cluster, and a ticket made with it. Not on the RPC thread, which it waits for.
  static int PopulateVorlServerKeyAwait(RpcBinding* const* radas, int numOfBindings,
                                        const char* clusterName);

  // The callback runs on the caller's work queue, or on the RPC thread if he has
  // none; it may come before these return. They read files.

  // With `checkKeyPresence` it is the key that the process may have already,
  // else the ticket.
  static void PopulateVorlServerKey(RpcBinding* const* radas, int numOfBindings,
                                    const char* clusterName, bool checkKeyPresence,
                                    CallbackFunc callback, void* arg);
  // A ticket for the servers of another cluster.
  static void PopulateVorlServerTicket(RpcBinding* const* radas, int numOfBindings,
                                       const char* curClusterName, const char* targetClusterName,
                                       ServerKeyType keyType, CallbackFunc callback, void* arg);
};

}  // namespace vorl::fs
