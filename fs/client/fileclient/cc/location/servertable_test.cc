#include "fs/client/fileclient/cc/location/servertable.h"

#include <gtest/gtest.h>

#include <vector>

#include "fs/proto/common.pb.h"

namespace vorl::fs {
namespace {

// What a server says of itself. Its internal addresses are 10.0.N.x, its external ones 20.0.N.x.
// Each test has another N.
struct Record {
  std::vector<int> ports;  // of the internal addresses
  std::vector<int> secondary;
  std::vector<int> externalPorts;  // unless empty, the server has two external addresses
};

Server ServerOf(const Record& record, int number) {
  Server server;
  for (size_t i = 0; i < record.ports.size(); ++i) {
    IPAddress* const address = server.add_ips();
    address->set_host(0x0a000000 + number * 256 + i);
    address->set_port(record.ports[i]);
  }
  for (int port : record.secondary) server.add_secondaryports(port);
  for (int port : record.externalPorts) server.add_externalports(port);
  for (int i = 0; i < (record.externalPorts.empty() ? 0 : 2); ++i) {
    server.add_externalips()->set_host(0x14000000 + number * 256 + i);
  }
  return server;
}

// Port, addresses and the side that they are seen from, of each binding.
std::string Bindings(const ServerTable& table, int row) {
  std::string text;
  const FServer* const server = table.Get(row);
  for (const RpcBinding* binding : server ? server->bindings() : ServerBindings()) {
    text += std::to_string(binding->port_) + 'x' + std::to_string(binding->numIps_) +
            (binding->flags_ & RpcBinding::AdvertiseLocalIps ? "in" : "") +
            (binding->flags_ & RpcBinding::AdvertiseExternalIps ? "out " : " ");
  }
  return text;
}

TEST(ServerTable, BindsWhatAClientCanReach) {
  constexpr int Inside = 1, Outside = 2, Both = 3;
  const struct {
    const char* what;
    Record record;
    int addressClass;
    const char* bindings;
  } kCases[] = {
      {"one port", {{5660, 5660}, {}, {}}, Inside, "5660x2in "},
      {"further ports of the same addresses",
       {{5660}, {5692, 5724}, {}},
       Inside,
       "5660x1in 5692x1in 5724x1in "},
      {"no external addresses for a client outside", {{5660}, {}, {}}, Outside, "5660x1out "},
      {"external addresses that a client inside ignores",
       {{5660}, {}, {7001}},
       Inside,
       "5660x1in "},
      {"external addresses alone", {{5660}, {5692}, {7001, 7002}}, Outside, "7001x2out 7002x2out "},
      {"both: external addresses at the internal ports",
       {{5660}, {5692}, {7001, 7002}},
       Both,
       "5660x3inout 5692x3inout "},
      {"more external ports than internal ones",
       {{5660}, {}, {7001, 7002, 7003}},
       Both,
       "5660x3inout "},
      {"a fifth port takes the place of the first",
       {{1}, {2, 3, 4, 5}, {}},
       Inside,
       "5x1in 2x1in 3x1in 4x1in "},
      {"more addresses than a binding takes",
       {std::vector<int>(40, 5660), {}, {}},
       Inside,
       "5660x16in "},
      {"ports that don't exist", {{0, 70000, -1, 5660}, {0}, {}}, Inside, "5660x1in "},
      {"no address", {{}, {5660}, {}}, Inside, ""},
      {"no external port for a client outside", {{5660}, {}, {0}}, Outside, ""},
  };
  ServerTable table("");
  int number = 0;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    const Server server = ServerOf(c.record, ++number);
    const int row = table.AddServer(server, c.addressClass);
    EXPECT_EQ(c.bindings, Bindings(table, row));
    EXPECT_EQ(row, table.AddServer(server, c.addressClass)) << "it is known by now";
  }
}

TEST(ServerTable, RowsBelongToOneTable) {
  ServerTable one(""), other("");
  EXPECT_EQ(nullptr, one.Get(0));
  EXPECT_EQ(nullptr, one.Get(1));
  std::vector<FServer*> rows;
  for (int i = 1; i <= 100; ++i) {
    EXPECT_EQ(i, one.AddServer(ServerOf({{i}, {}, {}}, 100), 1));
    rows.push_back(one.Get(i));
  }
  // The other table gets the same servers in reverse, so it gives them other row numbers.
  for (int i = 100; i >= 1; --i) {
    EXPECT_EQ(101 - i, other.AddServer(ServerOf({{i}, {}, {}}, 100), 1));
  }
  other.Get(1)->markDown();
  for (int i = 1; i <= 100; ++i) {
    EXPECT_EQ(i, one.AddServer(ServerOf({{i}, {}, {}}, 100), 1));
    EXPECT_EQ(rows[i - 1], one.Get(i)) << "it stays at its place";
    EXPECT_FALSE(one.Get(i)->isDown());
  }
  EXPECT_EQ(nullptr, one.Get(101));
  EXPECT_EQ(nullptr, one.Get(-1));
}

TEST(ServerTable, ANameOutlivesItsSuccessor) {
  ServerTable table("");
  Server server = ServerOf({{5660}, {}, {}}, 101);
  const int row = table.AddServer(server, 1);
  EXPECT_EQ(nullptr, table.Get(row)->hostname());
  server.mutable_ips(0)->set_hostname("node1");
  table.AddServer(server, 1);
  const char* const name = table.Get(row)->hostname();
  server.mutable_ips(0)->set_hostname("node1.example");
  table.AddServer(server, 1);
  EXPECT_STREQ("node1", name);
  EXPECT_STREQ("node1.example", table.Get(row)->hostname());
}

}  // namespace
}  // namespace vorl::fs
