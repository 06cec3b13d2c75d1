#pragma once

#include "fs/common/dispatch.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {

// Gets keys and tickets for a process that is a server itself, or talks to the servers of its host.
// The cluster's location service (RADA) gives them to a process that has a ticket for RADA itself;
// that ticket lies in this host's server ticket file.
//
// `radas` are RADA's servers, which are asked in turn. One that is about to become master is asked
// again every 3 seconds. All functions end with 0 at once when there is nothing to do: on a cluster
// that isn't secure, or if the process has the key or ticket already. Otherwise they may end with
//
//   EPERM     the user of this host's ticket may not ask for this
//   ENOENT    there is no ticket file, or no RADA ticket of the cluster in it; and if the user's
//             own ticket would do, there is none either
//   EROFS     no server could answer
//   ENOTCONN  the RPC layer hasn't been started
class SecurityHelper {
 public:
  // Gets the cluster's server key and makes a ticket with it. If this is the default cluster, keeps
  // the key too, for it opens peers' tickets. Waits for the RPC thread, so don't call it there.
  static int PopulateVorlServerKeyAwait(RpcBinding* const* radas, int numOfBindings,
                                        const char* clusterName);

  // The same without waiting: `callback` gets the result. It runs on the calling thread's work
  // queue, or on the RPC thread if there is none; it may run before the function returns. The
  // function reads files.
  //
  // With `checkKeyPresence` there is nothing to do if the process has the server key, without it if
  // the process has the ticket.
  static void PopulateVorlServerKey(RpcBinding* const* radas, int numOfBindings,
                                    const char* clusterName, bool checkKeyPresence,
                                    CallbackFunc callback, void* arg);
  // Gets a ticket for the servers of another cluster. `callback` runs as above.
  static void PopulateVorlServerTicket(RpcBinding* const* radas, int numOfBindings,
                                       const char* curClusterName, const char* targetClusterName,
                                       ServerKeyType keyType, CallbackFunc callback, void* arg);
};

}  // namespace vorl::fs
