#pragma once

#include "testing/cluster/cluster.h"

// What the location service can tell a client that mounts the cluster. The next heartbeat
// takes it along, whichever mount's that is.
namespace vorl::fs::standin {

inline void AskToRegisterAgain(Cluster* cluster) {
  rada::FileServerCommand command;
  command.set_work(rada::FileServerCommand::SERVER_REGISTRATION);
  cluster->location().QueueCommand(command);
}

// There is no command for that: it registers again, and hears that mounts aren't served.
// `master` is the node of the location service that it will ask.
inline void AskToShutDown(Cluster* cluster, int master = 0) {
  const auto refuse = Change<rada::FileServerRegisterResponse>(
      [](auto* reply) { reply->set_isposixclientsupported(false); });
  cluster->rada(master).Inject(RadaProgramId, rada::FileServerRegisterProc, {.forge = refuse});
  AskToRegisterAgain(cluster);
}

}  // namespace vorl::fs::standin
