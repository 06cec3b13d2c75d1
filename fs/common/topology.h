#pragma once

namespace vorl::fs {

class Server;
namespace rada {
class ContainerInfo;
class ContainerRootLookupResponse;
}  // namespace rada

// Which servers are near. Servers and clients have a path that places them in
// the network, widest level first: /data/rack1/node7.
//
// Those that are equally near come in random order, so that clients spread
// over them. A path need not end in a NUL.
class Topology {
 public:
  // In place of a distance. Neither is near anything.
  static constexpr int UnknownDistance = 1000;  // a path is missing or malformed
  static constexpr int StaleDistance = 1001;    // a mirror copy too old to use

  // The steps up from one to the level that they share, and down to the other:
  // 2 within a rack, 4 between racks.
  static int GetDistance(const char* from, int fromLength, const char* to, int toLength);

  // Sorts the distances, and the indexes with them.
  static void SortAndShuffle(int count, int* distances, int* indexes);

  // Fills `indexes` with the servers' positions, the nearest first.
  static void SortAndShuffleServers(const Server* const* servers, int count, int* indexes,
                                    const char* clientPath, int clientPathLength);

  // Sorts a container's active servers: first the reachable ones, the nearest
  // first, then as many as are unreachable.
  static void SortActiveServers(rada::ContainerInfo* container, const char* clientPath,
                                int clientPathLength);

  // Sorts the mirror copies in a reply and removes those that are much older
  // than the newest.
  static void SortMirrorContainers(rada::ContainerRootLookupResponse* reply, const char* clientPath,
                                   int clientPathLength);
};

}  // namespace vorl::fs
