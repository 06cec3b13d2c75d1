#pragma once

namespace vorl::fs {

class Server;
namespace rada {
class ContainerInfo;
class ContainerRootLookupResponse;
}  // namespace rada

// Sorts servers by their distance from a client. Servers and clients have a
// path that places them in the network, widest level first: /data/rack1/node7.
// The path need not end in a NUL.
//
// If several servers are the nearest, they come in random order, so that
// clients spread over them.
class Topology {
 public:
  // These two stand in place of a distance, and are larger than any real one.
  static constexpr int UnknownDistance = 1000;  // a path is missing or malformed
  static constexpr int StaleDistance = 1001;    // a mirror copy too old to use

  // Answers the number of steps from `from` up to the level that both paths
  // share, and down to `to`: 2 within a rack, 4 between racks.
  static int GetDistance(const char* from, int fromLength, const char* to, int toLength);

  // Sorts `distances`, and moves each of the `indexes` along with its distance.
  // Shuffles the indexes that have the smallest distance.
  static void SortAndShuffle(int count, int* distances, int* indexes);

  // Fills `indexes` with the servers' positions, the nearest first.
  static void SortAndShuffleServers(const Server* const* servers, int count, int* indexes,
                                    const char* clientPath, int clientPathLength);

  // Sorts a container's active servers: first the reachable servers, the
  // nearest first, then the unreachable ones, also the nearest first.
  static void SortActiveServers(rada::ContainerInfo* container, const char* clientPath,
                                int clientPathLength);

  // Sorts the mirror copies in a reply and removes those that are much older
  // than the newest.
  static void SortMirrorContainers(rada::ContainerRootLookupResponse* reply, const char* clientPath,
                                   int clientPathLength);
};

}  // namespace vorl::fs
