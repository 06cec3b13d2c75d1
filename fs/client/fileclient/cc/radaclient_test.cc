#include "fs/client/fileclient/cc/radaclient.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <sstream>

#include "fs/client/fileclient/cc/locationsettings.h"
#include "fs/common/errors.h"
#include "fs/common/manual_clock.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"

namespace vorl::fs {
namespace {

using rada::ContainerLookupProc;
using rada::ContainerLookupRequest;
using rada::ContainerLookupResponse;
using standin::Fault;

constexpr uint64_t Localhost = 0x7f000001;

// For good: the RPC thread looks at it until the process ends.
ManualClock& TestClock() {
  static ManualClock& clock = *new ManualClock;
  return clock;
}

constexpr RadaPolicy Plain = {
    .procedure = ContainerLookupProc, .function = "Plain", .what = "Plain RPC"};

// What a server does with a call: answer a status, or one of these. The last one
// of a script goes on for ever.
constexpr int Silent = -1;
constexpr int Unknown = -2;
constexpr int Refuses = -3;
using Script = std::vector<int>;

Fault FaultFor(int act) {
  switch (act) {
    case Silent:
      return {.drop = true};
    case Unknown:
      return {.refuse = 2};
    case Refuses:
      return {.refuse = 3};
    default:
      return {.status = act};
  }
}

// Up to three servers, A, B and C.
class RadaClientTest : public testing::Test {
 protected:
  RadaClientTest() {
    TestClock();
    EXPECT_GE(RpcThr::Initialize(), 0);
    for (standin::Node& node : nodes_) {
      node.Handle<ContainerLookupRequest, ContainerLookupResponse>(
          RadaProgramId, ContainerLookupProc,
          [](const ContainerLookupRequest&, ContainerLookupResponse* reply) {
            reply->set_status(0);
          });
    }
  }
  ~RadaClientTest() override { disableHardMount = false; }

  void Play(const std::vector<Script>& scripts) {
    for (size_t i = 0; i < scripts.size(); ++i) {
      nodes_[i].Heal();
      for (int act : scripts[i]) {
        Fault fault = FaultFor(act);
        if (act == scripts[i].back()) fault.times = 1000;
        nodes_[i].Inject(RadaProgramId, ContainerLookupProc, fault);
      }
    }
  }

  void Connect(RadaClient* client, size_t count) {
    std::vector<uint64_t> radaIps;
    for (size_t i = 0; i < count; ++i) radaIps.push_back(Localhost << 32 | nodes_[i].port());
    client->Init(count, radaIps.data());
  }

  // The result of a request, whom it asked, and the seconds that it slept between:
  // "A 1 B = 0".
  std::string Ask(RadaClient* client, const RadaPolicy& policy) {
    std::ostringstream road;
    const auto addSleeps = [&] {
      for (uint64_t millis : TestClock().TakeSleeps()) road << millis / 1000 << ' ';
    };
    addSleeps();
    road.str("");
    ContainerLookupResponse reply;
    const int result = client->MakeRADARpcCall(
        policy, ContainerLookupRequest(), &reply, [&](const RadaAttempt& attempt) {
          addSleeps();
          for (size_t i = 0; i < std::size(nodes_); ++i) {
            if (nodes_[i].port() == static_cast<int>(attempt.rada & 65535)) road << "ABC"[i] << ' ';
          }
        });
    addSleeps();
    road << "= " << result;
    return road.str();
  }

  standin::Node nodes_[3];
};

RadaPolicy With(void (*change)(RadaPolicy*)) {
  RadaPolicy policy = Plain;
  change(&policy);
  return policy;
}

TEST_F(RadaClientTest, AsksUntilSomebodyAnswers) {
  const RadaPolicy master = With([](RadaPolicy* policy) { policy->masterFirst = true; });
  const RadaPolicy impatient = With([](RadaPolicy* policy) { policy->maxNoMaster = 3; });
  const RadaPolicy impatientMaster = With([](RadaPolicy* policy) {
    policy->masterFirst = true;
    policy->maxNoMaster = 3;
  });
  const RadaPolicy once = With([](RadaPolicy* policy) { policy->maxSilent = 1; });
  const RadaPolicy patient = With([](RadaPolicy* policy) { policy->retriesWhenAsked = true; });
  const RadaPolicy modern = With([](RadaPolicy* policy) { policy->mayBeUnknown = true; });
  const RadaPolicy starting = With([](RadaPolicy* policy) { policy->awaitsMaster = true; });
  const RadaPolicy again = With([](RadaPolicy* policy) { policy->exhausted = EAGAIN; });

  enum Mount { Soft, Hard, Switching };  // the last one to hard, as any soft one may
  const struct {
    const char* what;
    Mount mount;
    std::vector<Script> scripts;
    const char* road;
    RadaPolicy policy = Plain;
  } kCases[] = {
      {"nobody to ask", Soft, {}, "= 32"},
      {"nobody to ask, hard", Hard, {}, "= 32"},
      {"another answer than 0 is one, too", Hard, {{ENOENT}, {0}}, "A = 2"},

      {"a dead server", Soft, {{Silent}}, "A 1 A 1 A 5 = 104"},
      {"its failure has another name", Soft, {{Silent}}, "A 1 A 1 A 5 = 11", again},
      {"the caller has other plans", Soft, {{Silent}, {0}}, "A = 104", once},
      {"the next one serves", Soft, {{Silent}, {0}}, "A 1 B = 0"},
      {"three dead", Soft, {{Silent}, {Silent}, {Silent}}, "A 1 B 1 C 1 A 1 B 1 C 1 A 5 = 104"},
      {"it comes back", Hard, {{Silent, Silent, Silent, Silent, 0}}, "A 1 A 1 A 5 3 A 5 4 A = 0"},
      {"the wrong ticket", Hard, {{Refuses}, {0}}, "A = 20021"},
      {"a server that is still starting", Soft, {{Unknown, 0}}, "A 1 A = 0"},
      {"an old server", Hard, {{Unknown}, {0}}, "A = 38", modern},

      {"the third is master", Soft, {{EROFS}, {EROFS}, {0}}, "A B C = 0"},
      {"the third is master, first", Soft, {{EROFS}, {EROFS}, {0}}, "A B C = 0", master},
      {"nobody is master", Soft, {{EROFS}, {EROFS}}, "A B A B A 5 = 30"},

      {"no master known", Soft, {{ESRCH}, {ESRCH}}, "A B A 5 = 3"},
      {"no master yet", Soft, {{ESRCH}, {ESRCH, ESRCH, 0}}, "A B A 5 B 5 A 5 B = 0", starting},
      {"no master yet, but a dead server", Soft, {{ESRCH, Silent}}, "A A 5 = 104", starting},
      {"no master known, limited", Soft, {{ESRCH}}, "A A = 3", impatient},
      {"no master known, switching", Switching, {{ESRCH}, {ESRCH, 0}}, "A B A 5 B = 0"},
      {"master not ready", Soft, {{ESRCH}, {0}}, "A 1 A 1 A 1 A 1 A 5 = 3", master},
      {"master not ready, limited", Soft, {{ESRCH}, {0}}, "A 1 A 1 A = 3", impatientMaster},
      {"master soon ready", Switching, {{ESRCH, ESRCH, 0}}, "A 1 A 2 A = 0", impatientMaster},
      {"master cut off", Hard, {{ESRCH}, {0}}, "A 1 A 2 A 3 A 4 A 5 6 B = 0", master},

      {"asked to retry", Soft, {{ServerAsksToRetry}, {0}}, "A B = 0", patient},
      {"asked to retry by all", Soft, {{ServerAsksToRetry}}, "A A 5 = 119", patient},
      {"asked to retry in vain", Hard, {{ServerAsksToRetry}, {0}}, "A = 119"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Play(c.scripts);
    RadaClient client(nullptr, "");
    Connect(&client, c.scripts.size());
    client.setHardMount(c.mount == Hard);
    disableHardMount = c.mount != Switching;
    EXPECT_EQ(Ask(&client, c.policy), c.road);
    EXPECT_EQ(client.isHardMount(), c.mount != Soft);
  }
}

TEST_F(RadaClientTest, KeepsToWhoAnswered) {
  RadaClient client(nullptr, "");
  Connect(&client, 3);
  const RadaPolicy master = With([](RadaPolicy* policy) { policy->masterFirst = true; });

  Play({{EROFS}, {0}, {0}});
  EXPECT_EQ(Ask(&client, master), "A B = 0");
  EXPECT_EQ(Ask(&client, master), "B = 0");
  EXPECT_EQ(Ask(&client, Plain), "A B = 0") << "others don't need the master";

  Play({{Silent}, {Silent}, {Silent}});
  EXPECT_EQ(Ask(&client, Plain), "A 1 B 1 C 1 A 1 B 1 C 1 A 5 = 104");
  EXPECT_EQ(Ask(&client, Plain), "B = 104") << "no reason to try all again";
  Play({{0}, {0}, {0}});
  EXPECT_EQ(Ask(&client, Plain), "C = 0");
  Play({{0}, {0}, {Silent}});
  EXPECT_EQ(Ask(&client, Plain), "C 1 A = 0") << "the outage is over";
  EXPECT_EQ(Ask(&client, Plain), "A = 0");
}

}  // namespace
}  // namespace vorl::fs
