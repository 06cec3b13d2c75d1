#include "fs/common/topology.h"

#include <stdlib.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/common/clock.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

std::string_view Path(const char* path, int length) {
  return path && length > 0 ? std::string_view(path, length) : std::string_view();
}

bool LevelEndsAt(std::string_view path, size_t position) {
  return position == path.size() || path[position] == '/';
}

int Distance(std::string_view from, const std::string& to) {
  return Topology::GetDistance(from.data(), static_cast<int>(from.size()), to.data(),
                               static_cast<int>(to.size()));
}

// Uses a random generator of its own: the process-wide one belongs to the host
// program.
void Shuffle(int count, int* indexes) {
  drand48_data generator;
  srand48_r(Clock::Get().WallTime().tv_sec, &generator);
  for (int i = count - 1; i >= 0; --i) {
    long random;
    lrand48_r(&generator, &random);
    std::swap(indexes[i], indexes[random % count]);
  }
}

// Puts the list's elements from `first` on into the given order. Moves only
// pointers.
template <class List>
void Reorder(List* list, int first, const std::vector<int>& order) {
  const auto begin = list->pointer_begin() + first;
  const std::vector<typename List::value_type*> old(begin, begin + order.size());
  for (size_t i = 0; i < order.size(); ++i) begin[i] = old[order[i]];
}

using ServerList = google::protobuf::RepeatedPtrField<Server>;

void SortServers(ServerList* servers, int first, int count, std::string_view clientPath) {
  std::vector<int> order(count);
  Topology::SortAndShuffleServers(servers->data() + first, count, order.data(), clientPath.data(),
                                  static_cast<int>(clientPath.size()));
  Reorder(servers, first, order);
}

uint64_t DataTime(const rada::VolumeProperties& volume) {
  return volume.mirrorinfo().datasrcsnapcreatetimemillis();
}

}  // namespace

int Topology::GetDistance(const char* fromPath, int fromLength, const char* toPath, int toLength) {
  const std::string_view from = Path(fromPath, fromLength), to = Path(toPath, toLength);
  if (!from.starts_with('/') || !to.starts_with('/')) return UnknownDistance;

  size_t split = std::mismatch(from.begin(), from.end(), to.begin(), to.end()).first - from.begin();
  // /r1 and /r10 share no level, though they begin alike.
  if (!LevelEndsAt(from, split) || !LevelEndsAt(to, split)) split = from.rfind('/', split - 1);
  const auto steps = std::count(from.begin() + split, from.end(), '/') +
                     std::count(to.begin() + split, to.end(), '/');
  // Even the deepest path is nearer than one that is unknown.
  return static_cast<int>(std::min<ptrdiff_t>(steps, UnknownDistance - 1));
}

void Topology::SortAndShuffle(int count, int* distances, int* indexes) {
  if (count < 2) return;
  std::vector<std::pair<int, int>> entries(count);
  for (int i = 0; i < count; ++i) entries[i] = {distances[i], indexes[i]};
  std::stable_sort(entries.begin(), entries.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  for (int i = 0; i < count; ++i) {
    distances[i] = entries[i].first;
    indexes[i] = entries[i].second;
  }

  if (distances[0] >= UnknownDistance) return;
  const auto nearest = std::upper_bound(distances, distances + count, distances[0]) - distances;
  if (nearest > 1) Shuffle(static_cast<int>(nearest), indexes);
}

void Topology::SortAndShuffleServers(const Server* const* servers, int count, int* indexes,
                                     const char* clientPath, int clientPathLength) {
  std::iota(indexes, indexes + count, 0);
  if (count < 2) return;
  std::vector<int> distances(count);
  for (int i = 0; i < count; ++i) {
    distances[i] = Distance(Path(clientPath, clientPathLength), servers[i]->topology());
  }
  SortAndShuffle(count, distances.data(), indexes);
}

void Topology::SortActiveServers(rada::ContainerInfo* container, const char* clientPath,
                                 int clientPathLength) {
  // The location service lists the unreachable servers last.
  const int active = container->aservers_size();
  const int unreachable = std::min(container->unreachableservers_size(), active);
  const std::string_view client = Path(clientPath, clientPathLength);
  SortServers(container->mutable_aservers(), 0, active - unreachable, client);
  SortServers(container->mutable_aservers(), active - unreachable, unreachable, client);
}

void Topology::SortMirrorContainers(rada::ContainerRootLookupResponse* reply,
                                    const char* clientPath, int clientPathLength) {
  const int count = reply->mirrorcontainers_size();
  const auto& volumes = reply->mirrorvolprops();
  if (count < 2 || count != volumes.size()) return;

  uint64_t newest = 0;
  for (const auto& volume : volumes) newest = std::max(newest, DataTime(volume));
  const uint64_t tolerance = VorlClusterDefaults().mirrortimeskewtolerancesec() * 1000;

  std::vector<int> distances(count), order(count);
  std::iota(order.begin(), order.end(), 0);
  int stale = 0;
  for (int i = 0; i < count; ++i) {
    if (newest - DataTime(volumes[i]) > tolerance) {
      distances[i] = StaleDistance;
      ++stale;
    } else {
      distances[i] =
          Distance(Path(clientPath, clientPathLength), volumes[i].topology().topologyrestricted());
    }
  }
  SortAndShuffle(count, distances.data(), order.data());
  Reorder(reply->mutable_mirrorcontainers(), 0, order);
  Reorder(reply->mutable_mirrorvolprops(), 0, order);
  reply->mutable_mirrorcontainers()->DeleteSubrange(count - stale, stale);
  reply->mutable_mirrorvolprops()->DeleteSubrange(count - stale, stale);
}

}  // namespace vorl::fs
