#include "fs/rpc/admin_server.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <set>
#include <thread>

#include "fs/proto/common.pb.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"
#include "testing/cluster/node.h"

namespace vorl::fs {
namespace {

constexpr uint32_t Localhost = 0x7f000001;
constexpr uint32_t Far = 0x0a000000;  // 10.0.0.0

TEST(RpcAdminServer, WhoMayUseIt) {
  const uint32_t own = getuid(), other = own + 1;
  const std::vector<uint32_t>& local = HostAddresses::Get().local;
  const struct {
    const char* what;
    uint32_t socketIp;
    bool secure;
    std::optional<uint32_t> uid;
    bool allowed;
  } kCases[] = {
      {"plain, from this host", Localhost, false, {}, true},
      {"plain, from another address of this host",
       local.empty() ? Localhost : local[0],
       false,
       {},
       true},
      {"plain, from another host", 0xc0000201, false, {}, false},
      {"plain, from another host, which says root", 0xc0000201, false, 0, false},
      {"plain, from nowhere", 0, false, {}, false},
      {"secure, root from another host", 0xc0000201, true, 0, true},
      {"secure, the process's own user", 0xc0000201, true, own, true},
      {"secure, another user of this host", Localhost, true, other, false},
      {"secure, nobody", Localhost, true, {}, false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(RpcAdminServer::IsAllowed(c.socketIp, c.secure, c.uid), c.allowed) << c.what;
  }
}

class RpcAdminServerTest : public testing::Test {
 protected:
  RpcAdminServerTest() {
    EXPECT_GE(RpcThr::Initialize(), 0);
    self_ = RpcBinding::GetBindingTo(1, &Localhost, RpcServer::Get()->port());
  }

  template <class Response, class Request>
  Response Call(uint16_t procedure, const Request& request) {
    Response reply;
    EXPECT_EQ(RpcThr::SendRequest(self_, RpcAdminServerProgramId, procedure, &request, 0, nullptr,
                                  &reply),
              0);
    return reply;
  }

  QueryBindingsResponse Query(int start, int host = 0) {
    QueryBindingsRequest request;
    request.set_start(start);
    request.set_host(host);
    return Call<QueryBindingsResponse>(QueryBindingProc, request);
  }

  RpcBinding* self_;
};

TEST_F(RpcAdminServerTest, SetsTheTraceLevel) {
  const int before = RpcTrace::level();
  const struct {
    std::optional<int> level;
    int after;
  } kCases[] = {{5, 5}, {-1, 5}, {{}, 0}, {20000, 3616}, {0, 0}};
  for (const auto& c : kCases) {
    RpcTraceRequest request;
    if (c.level) request.set_level(*c.level);
    const auto reply = Call<RpcTraceResponse>(TraceLevelProc, request);
    EXPECT_EQ(reply.status(), 0);
    EXPECT_EQ(reply.level(), c.after);
  }
  RpcTrace::SetLevel(before);
}

TEST_F(RpcAdminServerTest, RefusesWhatItDoesNotKnow) {
  const iovec nonsense = {const_cast<char*>("\xff"), 1};
  RpcTraceResponse reply;
  EXPECT_EQ(RpcThr::SendRequest(self_, RpcAdminServerProgramId, TraceLevelProc, nullptr, 1,
                                &nonsense, &reply),
            0);
  EXPECT_EQ(reply.status(), EINVAL);
  EXPECT_EQ(RpcThr::SendRequest(self_, RpcAdminServerProgramId, 4, &reply, 0, nullptr, &reply),
            ENOSYS);
}

TEST_F(RpcAdminServerTest, ListsConnectionsPageByPage) {
  for (uint32_t i = 1; i <= 2500; ++i) {
    const uint32_t ip = Far + i;
    RpcBinding::GetBindingTo(1, &ip, 5660);
  }
  std::set<uint32_t> ips;
  const auto take = [&ips](const QueryBindingsResponse& page) {
    for (const RpcConnectionInfo& info : page.connections()) {
      EXPECT_TRUE(static_cast<uint32_t>(info.ip()) >> 24 != 10 || info.port() == 5660);
      ips.insert(info.ip());
    }
  };
  EXPECT_EQ(Query(1000).status(), EINVAL) << "nothing to go on with";
  QueryBindingsResponse page = Query(0);
  take(page);
  EXPECT_EQ(Query(0).status(), EAGAIN) << "while the first can be read on";
  while (page.hasmore()) {
    EXPECT_EQ(page.connections_size(), 1000);
    page = Query(page.start());
    take(page);
  }
  for (uint32_t i = 1; i <= 2500; ++i) EXPECT_EQ(ips.count(Far + i), 1u);
  for (int start : {5000, -1, INT_MIN, INT_MAX}) {
    const QueryBindingsResponse beyond = Query(start);
    EXPECT_EQ(beyond.status(), 0) << start;
    EXPECT_EQ(beyond.connections_size(), 0) << start;
    EXPECT_FALSE(beyond.hasmore()) << start;
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(2050));
  EXPECT_EQ(Query(1000).status(), EINVAL) << "too late";
  EXPECT_EQ(Query(0, Far + 7).connections_size(), 1);
}

TEST_F(RpcAdminServerTest, DropsAnAddressForGood) {
  constexpr uint32_t Address = Localhost + 8;
  standin::Node node({.addresses = {"127.0.0.9"}});
  node.HandleBytes(TestProgramId, 1, [](standin::Call&) {});
  RpcBinding* binding = RpcBinding::GetBindingTo(1, &Address, node.port());
  const auto call = [binding] {
    return RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, 0, nullptr, nullptr);
  };
  EXPECT_EQ(call(), 0);
  RemoveBindingRequest request;
  request.set_host(Address);
  const auto remove = [&] {
    return Call<RemoveBindingResponse>(RemoveIpFromBindingProc, request).status();
  };
  EXPECT_EQ(remove(), 0);
  EXPECT_EQ(call(), ECONNREFUSED);
  request.set_host(Address + 1);
  EXPECT_EQ(remove(), ENOENT);
}

}  // namespace
}  // namespace vorl::fs
