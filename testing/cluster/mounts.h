#pragma once

#include "testing/cluster/cluster.h"

// Commands of the location service to a client that mounts the cluster. The reply to the next
// heartbeat carries them. If there are several mounts, any one of them may get the command.
namespace vorl::fs::standin {

inline void AskToRegisterAgain(Cluster* cluster) {
  rada::FileServerCommand command;
  command.set_work(rada::FileServerCommand::SERVER_REGISTRATION);
  cluster->location().QueueCommand(command);
}

// Makes a mount shut down. There is no command for that: the mount is asked to register again, and
// the reply says that the cluster doesn't serve mounts. `master` is the node of the location
// service that the mount will register with.
inline void AskToShutDown(Cluster* cluster, int master = 0) {
  const auto refuse = Change<rada::FileServerRegisterResponse>(
      [](auto* reply) { reply->set_isposixclientsupported(false); });
  cluster->rada(master).Inject(RadaProgramId, rada::FileServerRegisterProc, {.forge = refuse});
  AskToRegisterAgain(cluster);
}

}  // namespace vorl::fs::standin
