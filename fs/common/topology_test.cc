#include "fs/common/topology.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <set>
#include <string>
#include <vector>

#include "fs/common/manual_clock.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using std::string;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr char Client[] = "/dc/r1/client";
constexpr int ClientLength = sizeof(Client) - 1;

TEST(Topology, CountsTheStepsBetweenTwoPaths) {
  string deep;
  for (int i = 0; i < 2000; ++i) deep += "/x";

  struct Case {
    string from, to;
    int distance;
  };
  const Case kCases[] = {
      {"/dc/r1/host1", "/dc/r1/host1", 0},
      {"/dc/r1/host1", "/dc/r1/host2", 2},
      {"/dc/r1/host1", "/dc/r1", 1},
      {"/dc/r1/host1", "/dc/r2/host5", 4},
      {"/dc/r1", "/dc/r10", 2},
      {"/dc/r1/host1", "/dc/r10", 3},
      {"/a", "/a/b", 1},
      {"/", "/a", 2},
      {"/", "/", 0},
      {"/a/", "/a", 1},
      {"/a", "a", 1000},
      {"/a", "", 1000},
      {deep, "/y", 999},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(Topology::GetDistance(c.from.data(), c.from.size(), c.to.data(), c.to.size()),
              c.distance)
        << c.from.substr(0, 20) << ' ' << c.to;
    EXPECT_EQ(Topology::GetDistance(c.to.data(), c.to.size(), c.from.data(), c.from.size()),
              c.distance);
  }
  EXPECT_EQ(Topology::GetDistance(nullptr, 5, "/a", 2), 1000);
  EXPECT_EQ(Topology::GetDistance("/a", 2, "/a", -1), 1000);
}

std::vector<int> Sorted(std::vector<int> distances) {
  std::vector<int> indexes;
  for (size_t i = 0; i < distances.size(); ++i) indexes.push_back(static_cast<int>(i));
  Topology::SortAndShuffle(static_cast<int>(distances.size()), distances.data(), indexes.data());
  EXPECT_TRUE(std::is_sorted(distances.begin(), distances.end()));
  return indexes;
}

TEST(Topology, ShufflesOnlyTheNearest) {
  EXPECT_THAT(Sorted({}), ElementsAre());
  EXPECT_THAT(Sorted({3, 1, 2}), ElementsAre(1, 2, 0));
  EXPECT_THAT(Sorted({1000, 1000, 1000, 1000, 1000}), ElementsAre(0, 1, 2, 3, 4));
  EXPECT_THAT(Sorted({5, 1, 5, 5, 5}), ElementsAre(1, 0, 2, 3, 4));

  std::set<std::vector<int>> orders;
  ManualClock clock;
  for (int second = 0; second < 100; ++second) {
    const std::vector<int> order = Sorted({5, 2, 2, 2});
    EXPECT_EQ(order[3], 0);
    EXPECT_EQ(Sorted({5, 2, 2, 2}), order) << "another order within the second";
    orders.insert(order);
    clock.Advance(1000);
  }
  EXPECT_EQ(orders.size(), 6u);
}

TEST(Topology, LeavesTheHostsRandomNumbersAlone) {
  srand48(1);
  const long first = lrand48();
  srand48(1);
  Sorted({2, 2});
  EXPECT_EQ(lrand48(), first);
}

TEST(Topology, SortsReachableServersFirst) {
  struct Case {
    const char* what;
    std::vector<const char*> servers;
    int unreachable;
    std::vector<uint64_t> order;
  };
  const Case kCases[] = {
      {"the last one unreachable, though nearest",
       {"/b", "/dc/r2", "/dc/r1/h", "/dc/r1/client"},
       1,
       {2, 1, 0, 3}},
      {"two unreachable", {"/b", "/dc/r1", "/c/d", "/dc/r1"}, 2, {1, 0, 3, 2}},
      {"no paths", {"", "", ""}, 1, {0, 1, 2}},
      {"more unreachable servers than servers", {"/b", "/dc/r1"}, 7, {1, 0}},
      {"no servers", {}, 1, {}},
  };
  for (const Case& c : kCases) {
    rada::ContainerInfo container;
    for (const char* path : c.servers) {
      Server* server = container.add_aservers();
      server->set_serverid(container.aservers_size() - 1);
      server->set_topology(path);
    }
    for (int i = 0; i < c.unreachable; ++i) container.add_unreachableservers();
    Topology::SortActiveServers(&container, Client, ClientLength);
    std::vector<uint64_t> order;
    for (const Server& server : container.aservers()) order.push_back(server.serverid());
    EXPECT_EQ(order, c.order) << c.what;
    EXPECT_EQ(container.unreachableservers_size(), c.unreachable);
  }
}

TEST(Topology, DropsMirrorCopiesThatAreTooOld) {
  struct Copy {
    const char* path;
    uint64_t time;
  };
  struct Case {
    const char* what;
    std::vector<Copy> copies;
    std::vector<int> order;
  };
  const Case kCases[] = {
      {"older than the limit", {{"/dc/r1", 5'000'000}, {"/b", 10'000'000}}, {1}},
      {"just at the limit", {{"/b", 10'000'000}, {"/dc/r1", 6'400'000}}, {1, 0}},
      {"no times", {{"/b", 0}, {"/dc/r1", 0}}, {1, 0}},
      {"no paths", {{"", 9}, {"", 8}, {"", 9}}, {0, 1, 2}},
      {"one copy", {{"/b", 0}}, {0}},
  };
  for (const Case& c : kCases) {
    rada::ContainerRootLookupResponse reply;
    for (const Copy& copy : c.copies) {
      reply.add_mirrorcontainers()->set_containerid(reply.mirrorcontainers_size() - 1);
      rada::VolumeProperties* volume = reply.add_mirrorvolprops();
      volume->set_volumeid(reply.mirrorvolprops_size() - 1);
      if (copy.time) volume->mutable_mirrorinfo()->set_datasrcsnapcreatetimemillis(copy.time);
      if (*copy.path) volume->mutable_topology()->set_topologyrestricted(copy.path);
    }
    Topology::SortMirrorContainers(&reply, Client, ClientLength);
    std::vector<int> containers, volumes;
    for (const auto& container : reply.mirrorcontainers()) {
      containers.push_back(container.containerid());
    }
    for (const auto& volume : reply.mirrorvolprops()) volumes.push_back(volume.volumeid());
    EXPECT_EQ(containers, c.order) << c.what;
    EXPECT_EQ(volumes, c.order) << c.what;
  }
}

TEST(Topology, LeavesMirrorListsOfDifferentLengthsAlone) {
  rada::ContainerRootLookupResponse reply;
  for (int i = 0; i < 3; ++i) reply.add_mirrorcontainers();
  reply.add_mirrorvolprops()->mutable_mirrorinfo()->set_datasrcsnapcreatetimemillis(10'000'000);
  reply.add_mirrorvolprops();
  Topology::SortMirrorContainers(&reply, Client, ClientLength);
  EXPECT_EQ(reply.mirrorcontainers_size(), 3);
  EXPECT_EQ(reply.mirrorvolprops_size(), 2);
}

}  // namespace
}  // namespace vorl::fs
