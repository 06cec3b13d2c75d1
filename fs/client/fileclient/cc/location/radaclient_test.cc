#include "fs/client/fileclient/cc/location/radaclient.h"

#include <dlfcn.h>
#include <errno.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>
#include <memory>
#include <new>
#include <optional>
#include <sstream>
#include <thread>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/common/errors.h"
#include "fs/common/host/host_lookup_testing.h"
#include "fs/common/install_root_testing.h"
#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"

using ThreadStarter = int(pthread_t*, const pthread_attr_t*, void* (*)(void*), void*);
ThreadStarter StartThread asm("__real_pthread_create");
ThreadStarter StartThreadIfAnyIsLeft asm("__wrap_pthread_create");

static std::atomic<bool> hasThreads = true;  // whether the library can start any
int StartThreadIfAnyIsLeft(pthread_t* thread, const pthread_attr_t* attributes,
                           void* (*start)(void*), void* argument) {
  return hasThreads ? StartThread(thread, attributes, start, argument) : EAGAIN;
}

// The system's function that tells a file's time.
using FileTeller = int(const char*, struct stat*);
[[gnu::visibility("default")]] FileTeller TellOfFile asm("stat");

static std::atomic<bool> driveHangs = false;  // with the clusters file
static std::atomic<int> hanging = 0;          // the threads that wait for it
int TellOfFile(const char* path, struct stat* file) {
  static const auto real = reinterpret_cast<FileTeller*>(dlsym(RTLD_NEXT, "stat"));
  const bool waits = driveHangs && strstr(path, "vorl-clusters.conf");
  hanging += waits;
  while (waits && driveHangs) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  hanging -= waits;
  return real(path, file);
}

namespace vorl::fs {
namespace {

using rada::ContainerLookupProc;
using rada::ContainerLookupRequest;
using rada::ContainerLookupResponse;
using rada::ContainerRootLookupProc;
using rada::ContainerRootLookupRequest;
using rada::ContainerRootLookupResponse;
using standin::Fault;

constexpr uint64_t Localhost = 0x7f000001;

constexpr RadaPolicy Plain = {
    .procedure = ContainerLookupProc, .function = "Plain", .what = "Plain RPC"};

// What a server does with each call: it answers with a status, or does one of these. It repeats the
// last step of its script for ever.
constexpr int Silent = -1;
constexpr int Unknown = -2;
constexpr int Refuses = -3;
constexpr int Hangs = -4;
using Script = std::vector<int>;

Fault FaultFor(int act) {
  switch (act) {
    case Silent:
      return {.drop = true};
    case Unknown:
      return {.refuse = 2};
    case Refuses:
      return {.refuse = 3};
    case Hangs:
      return {.delayMillis = Fault::Long};
    default:
      return {.status = act};
  }
}

// Up to three servers, A, B and C.
class RadaClientTest : public testing::Test {
 protected:
  RadaClientTest() {
    ManualClock::ForGood();
    SetClusterConfParsingDone();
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

  // Sends a request. Answers the servers that it asked, the seconds that it slept between, and its
  // result: "A 1 B = 0".
  std::string Ask(RadaClient* client, const RadaPolicy& policy) {
    std::ostringstream road;
    const auto addSleeps = [&] {
      for (uint64_t millis : ManualClock::ForGood().TakeSleeps()) road << millis / 1000 << ' ';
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

  // Switching: begins soft and turns hard, as any soft mount may.
  enum Mount { Soft, Hard, Switching };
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
    RadaClient client("");
    Connect(&client, c.scripts.size());
    client.setHardMount(c.mount == Hard);
    disableHardMount = c.mount != Switching;
    EXPECT_EQ(Ask(&client, c.policy), c.road);
    EXPECT_EQ(client.isHardMount(), c.mount != Soft);
  }
}

TEST_F(RadaClientTest, AsksAnotherServerAfterABusyOne) {
  Play({{ServerAsksToRetry}, {0}});
  RadaClient client("");
  Connect(&client, 2);
  EXPECT_EQ(Ask(&client, Plain), "A = 119");
  EXPECT_EQ(Ask(&client, Plain), "B = 0");
}

TEST_F(RadaClientTest, PassesOverWhoHangs) {
  const RadaPolicy report = With([](RadaPolicy* policy) { policy->takesTime = true; });
  const RadaPolicy once = With([](RadaPolicy* policy) { policy->maxSilent = 1; });
  const struct {
    const char* what;
    int timeoutSeconds;
    std::vector<Script> scripts;
    const char* road;
    RadaPolicy policy = Plain;
  } kCases[] = {
      {"the next one serves soon", 100, {{Hangs}, {0}}, "A B = 0", once},
      {"work may last", 1, {{Hangs}, {0}}, "A 1 B = 0", report},
      {"all had their turn", 1, {{Hangs}, {Hangs, 0}}, "A B A 1 B = 0"},
      {"nobody else to ask", 1, {{Hangs, Hangs, 0}}, "A 1 A 1 A = 0"},
  };
  const int usual = RpcBinding::timeoutSeconds_;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    RpcBinding::timeoutSeconds_ = c.timeoutSeconds;
    Play(c.scripts);
    RadaClient client("");
    Connect(&client, c.scripts.size());
    auto road = std::async(std::launch::async, [&] { return Ask(&client, c.policy); });
    while (road.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
      ManualClock::ForGood().Advance(100);
    }
    EXPECT_EQ(road.get(), c.road);
  }
  RpcBinding::timeoutSeconds_ = usual;
}

TEST_F(RadaClientTest, TellsOnceThatCallsWait) {
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  const std::string both = "harbour is away, harbour is back, ";
  const struct {
    const char* what;
    bool hardMount;
    std::vector<Script> scripts;
    std::string lines;
    int millisPerTry = 0;
  } kCases[] = {
      {"the cluster dies and comes back", true, {Script(8, Silent), {Silent}}, both},
      {"the same once more", true, {Script(8, Silent), {Silent}}, both},
      {"it is away for a second", true, {{Silent, 0}}, ""},
      {"one server answers", true, {{Silent}, {0}}, ""},
      {"one server answers, the other hangs for seconds", true, {{Silent}, {0}}, "", 3000},
      {"on a soft mount", false, {Script(8, Silent), {Silent}}, "harbour is away, "},
  };
  for (auto c : kCases) {
    SCOPED_TRACE(c.what);
    if (!c.lines.empty()) c.scripts[0].push_back(0);
    Play(c.scripts);
    testing::internal::CaptureStderr();
    const auto look = [&](const std::function<void(const RadaAttempt&)>& attempted) {
      const auto client = std::make_shared<RadaClient>("harbour");
      Connect(client.get(), c.scripts.size());
      client->setHardMount(c.hardMount);
      ContainerLookupResponse reply;
      client->MakeRADARpcCall(Plain, ContainerLookupRequest(), &reply, attempted);
    };
    int tries = 0;
    look([&](const RadaAttempt&) {
      ManualClock::ForGood().Advance(c.millisPerTry);
      if (++tries == 5) look({});  // another client waits, too
    });
    std::string told;
    std::istringstream lines(testing::internal::GetCapturedStderr());
    for (std::string line; std::getline(lines, line);) {
      const size_t at = line.find("harbour is");
      if (at != std::string::npos) told += line.substr(at, 15) + ", ";
    }
    EXPECT_EQ(told, c.lines);
  }
}

TEST_F(RadaClientTest, KeepsToWhoAnswered) {
  RadaClient client("");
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

// Clients that know their cluster's name: it stands in the clusters file, and in
// a file that tells which servers others didn't reach.
class RadaListTest : public RadaClientTest {
 protected:
  RadaListTest() {
    disableHardMount = true;
    for (standin::Node& node : nodes_) {
      node.Handle<ContainerRootLookupRequest, ContainerRootLookupResponse>(
          RadaProgramId, ContainerRootLookupProc,
          [this](const ContainerRootLookupRequest& request, ContainerRootLookupResponse* reply) {
            if (request.srcclustername() == "one" && request.wantradaips()) *reply = reply_;
          });
    }
    reply_.set_status(0);
  }
  // Searches and nodes may still be at work on what no request waits for any more.
  void TearDown() override {
    for (standin::Node& node : nodes_) node.Stop();
    for (std::shared_ptr<RadaClient>& client : clients_) {
      while (client.use_count() > 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      client.reset();
    }
  }

  // Makes a client that lives as long as the test.
  RadaClient& NewClient(const std::string& clusterName = "one") {
    RadaClient& client = *clients_.emplace_back(std::make_shared<RadaClient>(clusterName));
    client.unreachableRadaDir_ = root_.path() + "/radainfo";
    return client;
  }

  std::string Address(int node) const {
    return " 127.0.0.1:" + std::to_string(nodes_[node].port());
  }

  void WriteConf(const std::string& line) {
    root_.Write("conf/vorl-clusters.conf", line + '\n');
    std::filesystem::last_write_time(ClusterConfPath(), modified_ += std::chrono::seconds(1));
  }

  std::string Unreachable() const {
    std::ostringstream text;
    text << std::ifstream(client_.unreachableRadaDir_ + "/unreachableRadas").rdbuf();
    return text.str();
  }

  void List(int node, google::protobuf::RepeatedPtrField<IPPort>* radas) const {
    IPPort* const rada = radas->Add();
    rada->add_hosts(Localhost);
    rada->set_port(nodes_[node].port());
  }

  TestInstallRoot root_;
  std::filesystem::file_time_type modified_;
  ContainerRootLookupResponse reply_;
  std::vector<std::shared_ptr<RadaClient>> clients_;
  RadaClient& client_ = NewClient();
};

TEST_F(RadaListTest, StartsWithWhomOthersReached) {
  Play({{Silent}, {Silent}, {Silent}});
  const struct {
    const char* what;
    std::string line;
    const char* road;
  } kCases[] = {
      {"nothing known", "two" + Address(0), "A 1 B 1 C 1 A 1 B 1 C 1 A 5 = 104"},
      {"two not reached", "ONE" + Address(1) + Address(0), "C 1 A 1 B 1 C 1 A 1 B 1 C 5 = 104"},
      {"none reached", "one" + Address(2) + Address(0) + Address(1),
       "A 1 B 1 C 1 A 1 B 1 C 1 A 5 = 104"},
      {"as many as there are, which counts as all", "one" + Address(0) + " 10.0.0.1:1 10.0.0.2:1",
       "A 1 B 1 C 1 A 1 B 1 C 1 A 5 = 104"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    root_.Write("radainfo/unreachableRadas", c.line + '\n');
    RadaClient& client = NewClient();
    Connect(&client, 3);
    EXPECT_EQ(Ask(&client, Plain), c.road);
  }
}

TEST_F(RadaListTest, PassesOnWhatHelped) {
  for (int node = 0; node < 3; ++node) List(node, reply_.mutable_ipports());
  const std::string a = Address(0), b = Address(1), c = Address(2);
  const struct {
    const char* what;
    std::string atFirst, later;  // what other processes have written into the file
    std::vector<Script> scripts;
    std::string left;
  } kCases[] = {
      {"it helped", a, a, {{Silent}, {0}, {0}}, a},
      {"it didn't tell all", a, a, {{Silent}, {Silent}, {0}}, b + a},
      {"it came too late", "", a, {{Silent, 0}, {0}, {0}}, a},
      {"it wasn't needed", "", a, {{0}, {0}, {0}}, a},
      {"it was no help", a + b + c, a + b + c, {{0}, {0}, {0}}, ""},
  };
  const auto write = [&](const std::string& radas) {
    root_.Write("radainfo/unreachableRadas", radas.empty() ? "" : "one" + radas + '\n');
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    write(c.atFirst);
    RadaClient& client = NewClient();
    Connect(&client, 3);
    write(c.later);
    Play(c.scripts);
    Ask(&client, Plain);
    client.TakeRadas(reply_);
    EXPECT_EQ(Unreachable(), c.left.empty() ? "" : "one" + c.left + '\n');
  }
}

TEST_F(RadaListTest, TakesOverWhomTheServersName) {
  Connect(&client_, 2);
  EXPECT_EQ(client_.TakeRadas(reply_), INTERNAL_ONLY) << "nobody named";
  Play({{0}, {0}, {0}});
  EXPECT_EQ(Ask(&client_, Plain), "A = 0");

  reply_.mutable_ipports()->Add();  // a server without an address
  List(2, reply_.mutable_ipports());
  List(1, reply_.mutable_ipports());
  reply_.mutable_unreachableipports()->Add();
  client_.TakeRadas(reply_);
  EXPECT_EQ(Unreachable(), "one" + Address(1) + Address(0) + '\n');
  Play({{Silent}, {Silent}, {Silent}});
  EXPECT_EQ(Ask(&client_, Plain), "C 1 B 1 A 1 C 1 B 1 A 1 C 5 = 104");

  // More servers than the list takes, with more addresses than a binding takes.
  for (int port = 1; port < 100; ++port) {
    IPPort* const rada = reply_.add_ipports();
    rada->set_port(port);
    for (int i = 0; i < 40; ++i) rada->add_hosts(Localhost + i);
  }
  client_.TakeRadas(reply_);
  Play({{0}, {0}, {0}});
  EXPECT_EQ(Ask(&client_, Plain), "B = 0");
  // More unreachable servers than there are servers.
  reply_.mutable_ipports()->DeleteSubrange(3, 99);
  for (int i = 0; i < 9; ++i) reply_.add_unreachableipports();
  client_.TakeRadas(reply_);
  EXPECT_THAT(Ask(&client_, Plain), testing::AnyOf("B = 0", "C = 0"));
}

// Each row is a new client of one program.
TEST_F(RadaListTest, KnowsFromWhereItSeesTheCluster) {
  WriteConf("one 10.0.0.1:7222 192.168.0.1:7222");
  FCClusterConfParser table;
  ccp = &table;
  constexpr uint32_t In = 0x0a000001, Out = 0xc0a80001;  // the next addresses aren't in the file
  const struct {
    const char* what;
    uint32_t internal, external, answered;
    int clientClass;
  } kCases[] = {
      {"nothing tells", In + 1, Out + 1, Out + 2, INTERNAL_ONLY},
      {"only the server that answers tells", In + 1, Out + 1, Out + 1, INTERNAL_EXTERNAL_BOTH},
      {"inside", In, Out + 1, In, INTERNAL_ONLY},
      {"all hosts were replaced", In + 1, Out + 1, In + 1, INTERNAL_ONLY},
      {"the file has both addresses", In, Out, In, INTERNAL_EXTERNAL_BOTH},
      {"outside", In + 1, Out, Out, EXTERNAL_ONLY},
      {"the external addresses were shut off", In + 1, Out, In + 1, INTERNAL_EXTERNAL_BOTH},
      {"new hosts answer only inside", In + 1, Out + 1, In + 1, INTERNAL_EXTERNAL_BOTH},
      {"newer hosts answer outside again", In + 2, Out + 2, Out + 2, EXTERNAL_ONLY},
  };
  for (const auto& c : kCases) {
    ContainerRootLookupResponse reply;
    reply.add_ipports()->add_hosts(c.internal);
    reply.mutable_ipports(0)->set_port(7222);
    reply.add_externalipports()->add_hosts(c.external);
    reply.mutable_externalipports(0)->set_port(7222);
    RadaClient& client = NewClient();
    client.Init(0, nullptr);
    EXPECT_EQ(client.TakeRadas(reply, uint64_t{c.answered} << 32 | 7222), c.clientClass) << c.what;
  }
  ccp = nullptr;
}

TEST_F(RadaListTest, AsksThoseLastThatAreOutOfReachFromOutside) {
  WriteConf("one" + Address(1));
  FCClusterConfParser table;
  ccp = &table;
  Connect(&client_, 3);
  reply_.add_ipports()->add_hosts(0x0a000001);
  List(1, reply_.mutable_externalipports());
  List(0, reply_.mutable_externalipports());
  reply_.add_unreachableextipports();
  EXPECT_EQ(client_.TakeRadas(reply_), EXTERNAL_ONLY);
  ccp = nullptr;
  Play({{0}, {0}, {0}});
  EXPECT_EQ(Ask(&client_, Plain), "B = 0");
}

TEST_F(RadaListTest, ANewClientOutsideFindsAClusterThatHasMoved) {
  WriteConf("one" + Address(0) + "\ntwo" + Address(0));
  FCClusterConfParser table;
  ccp = &table;
  List(0, reply_.mutable_externalipports());
  EXPECT_EQ(client_.TakeRadas(reply_), EXTERNAL_ONLY);

  WriteConf("one" + Address(1));
  Play({{Silent}, {0}, {0}});
  List(2, reply_.mutable_ipports());
  reply_.mutable_externalipports(0)->set_port(nodes_[1].port());
  RadaClient& client = NewClient();
  Connect(&client, 1);
  EXPECT_EQ(Ask(&client, Plain), "A 1 A 1 A 1 B = 0") << "C has an internal address";
  EXPECT_EQ(client.TakeRadas(reply_), EXTERNAL_ONLY);

  RadaClient& ofTwo = NewClient("two");
  Connect(&ofTwo, 1);
  EXPECT_EQ(ofTwo.getIPType(), INTERNAL_ONLY);
  ccp = nullptr;
}

TEST_F(RadaListTest, AClusterMayMoveToTheOtherSide) {
  const std::string port = Address(1).substr(Address(1).find(':'));
  const struct {
    const char* what;
    int start;          // the server that the new client knows
    std::string hosts;  // in the new clusters file, if there is one
    const char* road;
  } kCases[] = {
      {"a new host has an old address, too", 0, " 127.0.0.0;127.0.0.1" + port,
       "A 1 A 1 A 1 (B )?C = 0"},
      {"a new host stands in the clusters file", 0, Address(1), "A 1 A 1 A 1 (B )?C = 0"},
      {"only a new host knows the master", 1, "", "B B B (B )?C = 0"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    WriteConf("one" + Address(0));
    FCClusterConfParser table;
    ccp = &table;
    reply_.Clear();
    List(0, reply_.mutable_externalipports());
    EXPECT_EQ(NewClient().TakeRadas(reply_), EXTERNAL_ONLY);

    if (!c.hosts.empty()) WriteConf("one" + c.hosts);
    Play({{Silent}, {EROFS}, {0}});
    reply_.Clear();
    for (const int node : {1, 2}) List(node, reply_.mutable_ipports());
    RadaClient& client = NewClient();
    const uint64_t rada = Localhost << 32 | nodes_[c.start].port();
    client.Init(1, &rada);
    EXPECT_THAT(Ask(&client, Plain), testing::MatchesRegex(c.road));
    EXPECT_EQ(client.getIPType(), INTERNAL_EXTERNAL_BOTH) << "the cluster may move back";
    ccp = nullptr;
  }
}

// The clusters file may name a host by both addresses later on. Inside the network, the external
// one may lead nowhere.
TEST_F(RadaListTest, AClientInsideAsksNoExternalAddress) {
  standin::Node outside({.addresses = {"127.0.0.9"}, .port = nodes_[0].port()});
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  List(0, reply_.mutable_ipports());
  List(0, reply_.mutable_externalipports());
  reply_.mutable_externalipports(0)->set_hosts(0, 0x7f000009);
  EXPECT_EQ(client_.TakeRadas(reply_, Localhost << 32 | nodes_[0].port()), INTERNAL_ONLY);

  WriteConf("one 127.0.0.9;" + Address(0).substr(1));
  ManualClock::ForGood().Advance(601'000);
  Play({{0}});
  EXPECT_EQ(Ask(&client_, Plain), "A = 0");
  EXPECT_EQ(outside.Calls(RadaProgramId, ContainerRootLookupProc), 0);

  WriteConf("one 127.0.0.9;" + Address(1).substr(1));
  for (auto* radas : {reply_.mutable_ipports(), reply_.mutable_externalipports()}) {
    radas->Mutable(0)->set_port(nodes_[1].port());
  }
  Play({{Silent}, {0}});
  EXPECT_THAT(Ask(&client_, Plain), testing::EndsWith("B = 0"));
  EXPECT_EQ(client_.getIPType(), INTERNAL_ONLY) << "the new host also answers inside";
}

TEST_F(RadaListTest, FindsNewServersInTheClustersFile) {
  WriteConf("one" + Address(0));
  EXPECT_EQ(Ask(&client_, Plain), "= 32") << "who starts without servers does so on purpose";

  WriteConf("one secure=false" + Address(0));
  Connect(&client_, 1);
  Play({{0}, {0}, {0}});
  // The option has changed, which is no reason to miss the new server.
  FCClusterConfParser();
  WriteConf("two" + Address(2) + "\none secure=true" + Address(0) + Address(1));
  ManualClock::ForGood().Advance(600'000);
  EXPECT_EQ(Ask(&client_, Plain), "A = 0") << "too early";
  List(1, reply_.mutable_ipports());
  List(2, reply_.mutable_externalipports());  // which is of no use inside the network
  ManualClock::ForGood().Advance(1'000);
  EXPECT_EQ(Ask(&client_, Plain), "B = 0");

  reply_.clear_ipports();
  WriteConf("one" + Address(0) + Address(1) + " no.such.host.invalid" + Address(2));
  Play({{Silent}, {Silent}, {0}});
  EXPECT_EQ(Ask(&client_, Plain), "B 1 A 1 B 1 A 1 B 1 B 1 A 1 C = 0") << "all have failed";
  EXPECT_EQ(nodes_[2].Calls(RadaProgramId, ContainerRootLookupProc), 1);

  WriteConf("two" + Address(0));
  Play({{Silent}, {Silent}, {Silent}});
  EXPECT_EQ(Ask(&client_, Plain), "C 1 B 1 A 1 C 1 B 1 A 1 C 5 = 104") << "none to be found";
}

TEST_F(RadaListTest, ANewServerThatHangsHoldsUpOthersForSeconds) {
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  WriteConf("one" + Address(0) + Address(1));
  nodes_[1].Inject(RadaProgramId, ContainerRootLookupProc, {.delayMillis = Fault::Long});
  Play({{0}});
  ManualClock::ForGood().Advance(601'000);
  auto road = std::async(std::launch::async, [&] { return Ask(&client_, Plain); });
  ASSERT_TRUE(nodes_[1].WaitForDelayed(1));
  for (int i = 0; i < 100; ++i) PassRpcTime();
  EXPECT_EQ(road.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  nodes_[1].EndDelays();
  EXPECT_EQ(road.get(), "A = 0");
}

TEST_F(RadaListTest, TriesANewServerAgainThatWasSilent) {
  const auto probes = [&] { return nodes_[1].Calls(RadaProgramId, ContainerRootLookupProc); };
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  WriteConf("one" + Address(0) + Address(1));
  nodes_[1].Inject(RadaProgramId, ContainerRootLookupProc, {.times = 2, .drop = true});
  for (int i = 0; i < 2; ++i) {
    ManualClock::ForGood().Advance(601'000);
    EXPECT_EQ(Ask(&client_, Plain), "A = 0");
    EXPECT_EQ(probes(), 1) << "it doesn't hold up requests that others answer";
  }

  Play({{Silent}});
  EXPECT_EQ(Ask(&client_, Plain), "A 1 A 1 A 5 = 104");
  EXPECT_EQ(probes(), 2);
  EXPECT_THAT(Ask(&client_, Plain), testing::EndsWith("B = 0")) << "also who gives up early";
  EXPECT_EQ(probes(), 3);
}

TEST_F(RadaListTest, FollowsTwoMovesInARow) {
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  Play({{EROFS}, {0}, {0}});
  WriteConf("one" + Address(1));
  EXPECT_THAT(Ask(&client_, Plain), testing::EndsWith("B = 0"));
  Play({{EROFS}, {EROFS}, {0}});
  WriteConf("one" + Address(2));
  EXPECT_THAT(Ask(&client_, Plain), testing::MatchesRegex("([AB] )+C = 0")) << "without a sleep";
}

TEST_F(RadaListTest, ADeadHostInTheClustersFileHidesNoServerThatOthersName) {
  const auto probes = [&] { return nodes_[1].Calls(RadaProgramId, ContainerRootLookupProc); };
  for (const bool wasAsked : {false, true}) {
    SCOPED_TRACE(wasAsked ? "it was asked before" : "the file has just changed");
    WriteConf("one" + Address(0));
    RadaClient& client = NewClient();
    Connect(&client, 1);
    WriteConf("one" + Address(0) + Address(1));
    Play({{EROFS}, {0}, {0}});
    nodes_[1].Inject(RadaProgramId, ContainerRootLookupProc, {.times = 1000, .drop = true});
    const int before = probes();
    reply_.clear_ipports();
    List(0, reply_.mutable_ipports());
    if (wasAsked) {
      EXPECT_EQ(Ask(&client, Plain), "A A A 5 = 30");
    }
    List(2, reply_.mutable_ipports());
    EXPECT_THAT(Ask(&client, Plain), testing::EndsWith("A C = 0"));
    for (int i = 0; i < 5; ++i) {
      ManualClock::ForGood().Advance(601'000);
      EXPECT_THAT(Ask(&client, Plain), testing::EndsWith("C = 0"));
    }
    EXPECT_EQ(probes(), before + 1) << "nobody needs it";
  }
}

TEST_F(RadaListTest, OnlyARequestThatAllServersHaveFailedTakesTheSearchOnItself) {
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  WriteConf("one" + Address(0) + Address(1));
  Play({{0}, {0}});
  ManualClock::ForGood().Advance(601'000);
  hasThreads = false;
  EXPECT_EQ(Ask(&client_, Plain), "A = 0");
  Play({{Silent}, {0}});
  EXPECT_EQ(Ask(&client_, Plain), "A 1 A 1 A 1 A 1 B = 0");
  hasThreads = true;
}

TEST_F(RadaListTest, HoldsUpNobodyWhileTheDriveOfTheClustersFileHangs) {
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  Play({{Silent, Silent, Silent, Silent, 0}});
  client_.setHardMount(true);
  ManualClock::ForGood().Advance(601'000);
  driveHangs = true;
  std::vector<std::future<std::string>> roads;
  for (int i = 0; i < 4; ++i) {
    roads.push_back(std::async(std::launch::async, [&] { return Ask(&client_, Plain); }));
  }
  while (hanging == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  for (std::future<std::string>& road : roads) {
    for (int i = 0;
         i < 10'000 && road.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready;
         ++i)
      PassRpcTime();
    EXPECT_EQ(road.wait_for(std::chrono::seconds(0)), std::future_status::ready);
  }
  EXPECT_EQ(hanging, 1) << "only the search waits for the drive";
  driveHangs = false;
}

// The usual time, 1 s here, is for servers that had their turn.
TEST_F(RadaListTest, PassesOverANewServerThatHangs) {
  const int usual = RpcBinding::timeoutSeconds_.exchange(1);
  WriteConf("one" + Address(0));
  Connect(&client_, 1);
  client_.setHardMount(true);
  Play({{Hangs}, {0}, {Hangs}});
  List(2, reply_.mutable_ipports());
  auto road = std::async(std::launch::async, [&] { return Ask(&client_, Plain); });
  bool isListed = false;
  while (road.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
    PassRpcTime();
    if (isListed || nodes_[0].Calls(RadaProgramId, ContainerLookupProc) < 5) continue;
    WriteConf("one" + Address(0) + Address(1));
    isListed = true;
  }
  EXPECT_THAT(road.get(), testing::MatchesRegex("(A [0-9 ]*)+C (A )?B = 0"));
  RpcBinding::timeoutSeconds_ = usual;
}

// Clients of a cluster whose servers have names. A, B and C are at 127.0.0.1. Once the cluster has
// moved, a server with A's port answers at 127.0.0.2.
class MovedClusterTest : public RadaListTest {
 protected:
  static constexpr char Host[] = "rada.test";

  MovedClusterTest() {
    TestNames::Set(Host, "127.0.0.1");
    TestNames::whileAsked = [this] { ++lookups_; };
    WriteConf("one" + Named());
  }
  ~MovedClusterTest() override { TestNames::whileAsked = {}; }

  std::string Named() const { return ' ' + (Host + (':' + std::to_string(nodes_[0].port()))); }

  // The new server lists itself, at its new address.
  void Move() {
    TestNames::Set(Host, "127.0.0.2");
    moved_.emplace(standin::NodeOptions{.addresses = {"127.0.0.2"}, .port = nodes_[0].port()});
    moved_->Handle<ContainerRootLookupRequest, ContainerRootLookupResponse>(
        RadaProgramId, ContainerRootLookupProc,
        [this](const ContainerRootLookupRequest&, ContainerRootLookupResponse* reply) {
          reply->set_status(0);
          reply->add_ipports()->add_hosts(Localhost + 1);
          reply->mutable_ipports(0)->set_port(nodes_[0].port());
        });
    moved_->Handle<ContainerLookupRequest, ContainerLookupResponse>(
        RadaProgramId, ContainerLookupProc,
        [](const ContainerLookupRequest&, ContainerLookupResponse* reply) {
          reply->set_status(0);
        });
  }

  // The requests that the old servers have got.
  int OldCalls() const {
    int sum = 0;
    for (const standin::Node& node : nodes_) sum += node.Calls(RadaProgramId, ContainerLookupProc);
    return sum;
  }

  std::atomic<int> lookups_{0};
  std::optional<standin::Node> moved_;
};

TEST_F(MovedClusterTest, IsFoundByItsNames) {
  FCClusterConfParser table;
  ccp = &table;
  ASSERT_TRUE(table.AddVoduZOCluster(("lost.test:1," + Named().substr(1)).c_str()));
  const struct {
    const char* what;
    std::string clusterName;
  } kCases[] = {
      {"it is in the clusters file", "one"},
      {"a C program has named its hosts", "lost.test:1"},
      {"a Java program has named its host", Named().substr(1)},
  };
  Play({{Silent}});
  Move();
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    for (const bool hardMount : {false, true}) {
      RadaClient& client = NewClient(c.clusterName);
      Connect(&client, 1);
      client.setHardMount(hardMount);
      ASSERT_EQ(Ask(&client, Plain), "A 1 A 1 A 1 A = 0");
      EXPECT_EQ(Ask(&client, Plain), "A = 0");
    }
  }
  ccp = nullptr;
}

// No thread asks a vanished host again while the search may soon be over. If it takes longer,
// nobody asks one for the usual 300 seconds before all have had a second turn.
TEST_F(MovedClusterTest, IsFoundByAllThreadsWhenItsOldHostsAreSilent) {
  constexpr int Threads = 4;
  const struct {
    const char* what;
    int callsPerThread;  // the resolver answers once the old hosts have got so many
    int stepMillis;      // if time passes too fast, even servers that answer at once are too late
    uint64_t seconds;
  } kCases[] = {
      {"the resolver answers at once", 3, 5, 40},
      {"the resolver is silent at first", 4, 1, 100},
  };
  Move();
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    RadaClient& client = NewClient();
    Connect(&client, 3);
    Play({{Hangs}, {Hangs}, {Hangs}});
    const int all = OldCalls() + Threads * c.callsPerThread;
    TestNames::whileAsked = [this, all] {
      while (OldCalls() < all) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    std::vector<std::future<int>> results;
    for (int i = 0; i < Threads; ++i) {
      results.push_back(std::async(std::launch::async, [&] {
        ContainerLookupResponse reply;
        return client.MakeRADARpcCall(Plain, ContainerLookupRequest(), &reply);
      }));
    }
    const uint64_t begin = Clock::Get().SteadyMillis();
    for (std::future<int>& result : results) {
      while (result.wait_for(std::chrono::milliseconds(c.stepMillis)) != std::future_status::ready)
        PassRpcTime();
      EXPECT_EQ(result.get(), 0);
    }
    EXPECT_LT(Clock::Get().SteadyMillis() - begin, c.seconds * 1000);
    EXPECT_EQ(OldCalls(), all);
  }
}

TEST_F(MovedClusterTest, AsksTheResolverRarely) {
  TestNames::whileAsked = [this] {
    if (++lookups_ > 1) return;
    ManualClock::ForGood().Advance(6000);
    throw std::bad_alloc();  // a shortage ends only this search
  };
  Connect(&client_, 1);
  Play({{Silent}});
  hasThreads = false;
  EXPECT_EQ(Ask(&client_, Plain), "A 1 A 1 A 0 = 104") << "the search took longer than the sleep";
  EXPECT_EQ(lookups_, 1) << "there is no thread for it, so the request itself asks";
  hasThreads = true;
  for (const int lookups : {2, 3}) {
    for (int i = 0; i < 5; ++i) {
      EXPECT_EQ(Ask(&client_, Plain), "A = 104");
      EXPECT_EQ(lookups_, lookups);
    }
    ManualClock::ForGood().Advance(3000);
  }
  Ask(&client_, Plain);
  WriteConf("one" + Named());
  Ask(&client_, Plain);
  EXPECT_EQ(lookups_, 4) << "a new clusters file waits, too";
}

TEST_F(MovedClusterTest, HoldsUpNobodyWhileTheResolverIsSilent) {
  std::promise<void> speak;
  TestNames::whileAsked = [this, spoken = speak.get_future().share()] {
    ++lookups_;
    spoken.wait();
  };
  Move();
  auto owner = std::make_unique<LocatingClient>("one");
  RadaClient& client = owner->cidCache_.rada();
  client.unreachableRadaDir_ = client_.unreachableRadaDir_;
  Connect(&client, 1);
  Play({{Silent, Silent, Silent, ENOENT, Silent, 0}});
  auto road = std::async(std::launch::async, [&] { return Ask(&client, Plain); });
  while (lookups_ == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  ManualClock& clock = ManualClock::ForGood();
  clock.SetWallMillis(clock.WallMillis() + 601'000);  // time to look at the clusters file
  auto served = std::async(std::launch::async, [&] {
    ContainerLookupResponse reply;
    return client.MakeRADARpcCall(Plain, ContainerLookupRequest(), &reply);
  });
  EXPECT_EQ(served.wait_for(std::chrono::seconds(20)), std::future_status::ready)
      << "a server answers this request, so it needn't wait for the search";
  clock.Advance(3000);
  EXPECT_EQ(road.get(), "A 1 A 1 A 2 1 A 5 = 104")
      << "the server has answered, so it is worth a try";
  EXPECT_EQ(lookups_, 1);

  const std::weak_ptr<RadaClient> searching = client.weak_from_this();
  owner.reset();
  EXPECT_FALSE(searching.expired());
  speak.set_value();
  while (!searching.expired()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(moved_->Calls(RadaProgramId, ContainerRootLookupProc), 1);
}

// The longer an outage lasts, the longer requests sleep.
TEST_F(MovedClusterTest, IsAskedAtOnceIfAnotherRequestHasFoundIt) {
  Connect(&client_, 1);
  client_.setHardMount(true);
  Play({{Silent}});
  int tries = 0;
  ContainerLookupResponse reply;
  const auto attempted = [&](const RadaAttempt&) {
    if (++tries != 5) return;
    Move();
    Ask(&client_, Plain);
  };
  EXPECT_EQ(client_.MakeRADARpcCall(Plain, ContainerLookupRequest(), &reply, attempted), 0);
  EXPECT_EQ(ManualClock::ForGood().TakeSleeps(), std::vector<uint64_t>{1000});
}

TEST_F(MovedClusterTest, IsAskedForItsNewMaster) {
  const auto questions = [&] {
    return nodes_[0].Calls(RadaProgramId, ContainerRootLookupProc) +
           nodes_[1].Calls(RadaProgramId, ContainerRootLookupProc);
  };
  Connect(&client_, 2);
  client_.setHardMount(true);
  for (const int known : {0, 1}) List(known, reply_.mutable_ipports());
  Play({{EROFS}, {EROFS, EROFS, EROFS, 0}});
  EXPECT_EQ(Ask(&client_, Plain), "A B A B A 5 B 5 A 5 B = 0") << "no master for a while";
  EXPECT_EQ(questions(), 3);

  List(2, reply_.mutable_ipports());
  Play({{EROFS}, {EROFS}, {0}});
  EXPECT_THAT(Ask(&client_, Plain), testing::MatchesRegex("A B A B A A (B )?C = 0"));
  EXPECT_EQ(questions(), 4);
  EXPECT_EQ(lookups_, 0) << "the servers know best";
}

// An old server still runs, and only answers that it isn't the master.
TEST_F(MovedClusterTest, IsFoundThoughAnOldServerCantTellWhereItIs) {
  const struct {
    const char* what;
    std::function<void()> prepare;
  } kCases[] = {
      {"it names nobody", [&] { reply_.set_status(0); }},
      {"it names itself, but answers an error", [&] { reply_.set_status(ESRCH); }},
      {"it names itself, but the clusters file is new", [&] { WriteConf("one" + Named() + ' '); }},
  };
  Play({{EROFS}});
  Move();
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    RadaClient& client = NewClient();
    Connect(&client, 1);
    reply_.set_status(0);
    c.prepare();
    EXPECT_EQ(Ask(&client, Plain), "A A A A = 0");
    if (reply_.ipports().empty()) List(0, reply_.mutable_ipports());
  }
}

// An old server still runs, isn't the master any more, and names only itself.
TEST_F(MovedClusterTest, IsFoundThoughTheClustersFileIsAheadOfIt) {
  const struct {
    const char* what;
    std::string address;
    bool hasFiles = true;  // whether this process can open any
  } kCases[] = {
      {"its new host is still starting", "127.0.0.2"},
      {"its new host has no address yet", ""},
      {"its name still leads to the old host", "127.0.0.1"},
      {"the clusters file couldn't be read", "127.0.0.2", false},
  };
  List(0, reply_.mutable_ipports());
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    TestNames::Set(Host, "127.0.0.1");
    RadaClient& client = NewClient();
    Connect(&client, 1);
    Play({{0}});
    ASSERT_EQ(Ask(&client, Plain), "A = 0");
    Play({{EROFS}});
    TestNames::Set(Host, c.address);
    WriteConf("one" + Named());
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    const rlimit few = {c.hasFiles ? files.rlim_cur : 0, files.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    EXPECT_EQ(Ask(&client, Plain), "A A A 5 = 30");
    setrlimit(RLIMIT_NOFILE, &files);
    Move();
    EXPECT_EQ(Ask(&client, Plain), "A A = 0");

    const int lookups = lookups_;
    moved_->Inject(RadaProgramId, ContainerLookupProc, {.times = 9, .status = EROFS});
    EXPECT_THAT(Ask(&client, Plain), testing::EndsWith("5 = 30"));
    EXPECT_EQ(lookups_, lookups) << "the file is no longer ahead";
    moved_.reset();
  }
}

TEST_F(MovedClusterTest, IsFoundThoughOnlyOneOfItsNewHostsHasAnAddressYet) {
  Connect(&client_, 1);
  Play({{EROFS}, {EROFS}});
  List(0, reply_.mutable_ipports());
  TestNames::Set(Host, "");
  WriteConf("one" + Address(1) + Named());
  EXPECT_THAT(Ask(&client_, Plain), testing::EndsWith("B A 5 = 30"));
  Move();
  EXPECT_THAT(Ask(&client_, Plain), testing::EndsWith("A = 0"));
}

TEST_F(MovedClusterTest, IsFoundThoughOnlyItsNameTellsWhereItIs) {
  Connect(&client_, 1);
  Play({{EROFS}});
  List(0, reply_.mutable_ipports());
  Move();
  EXPECT_EQ(Ask(&client_, Plain), "A A A 5 = 30");
  ManualClock::ForGood().Advance(601'000);
  EXPECT_EQ(Ask(&client_, Plain), "A A = 0");
}

TEST_F(MovedClusterTest, IsFoundByAClientThatStartsWithItsOldHosts) {
  FCClusterConfParser table;
  ccp = &table;
  Move();
  WriteConf("one" + Named());
  Connect(&client_, 1);
  ccp = nullptr;
  Play({{EROFS}});
  List(0, reply_.mutable_ipports());
  EXPECT_EQ(Ask(&client_, Plain), "A A A A = 0");
}

TEST_F(MovedClusterTest, IsFoundAtOnceByAProgramThatWasIdle) {
  Connect(&client_, 1);
  Play({{Silent}});
  Move();
  WriteConf("one" + Named());
  ManualClock::ForGood().Advance(601'000);
  EXPECT_EQ(Ask(&client_, Plain), "A = 0");
  EXPECT_EQ(OldCalls(), 0);
}

TEST_F(MovedClusterTest, IsFoundThoughTheClustersFileWasLookedAtJustBefore) {
  Connect(&client_, 1);
  Play({{0}});
  ManualClock::ForGood().Advance(601'000);
  EXPECT_EQ(Ask(&client_, Plain), "A = 0");
  Play({{Silent}});
  Move();
  EXPECT_EQ(Ask(&client_, Plain), "A 1 A 1 A 1 A = 0");
}

TEST_F(MovedClusterTest, IsLookedForOnlyOnceAllServersHaveFailed) {
  Connect(&client_, 2);
  const auto ask = [&] {
    return std::async(std::launch::async, [&] { return Ask(&client_, Plain); });
  };
  // Time passes slowly, or on a busy machine servers that answer at once would time out, too.
  const auto await = [](std::future<std::string>& road) {
    while (road.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) PassRpcTime();
    return road.get();
  };
  Play({{Hangs}, {0}});
  auto road = ask();
  EXPECT_EQ(await(road), "A B = 0");
  EXPECT_EQ(lookups_, 0);

  Play({{Silent}, {Silent}});
  Ask(&client_, Plain);
  EXPECT_EQ(lookups_, 1);
  Play({{Hangs}, {Hangs}});
  const int before = OldCalls();
  client_.setHardMount(true);
  road = ask();
  const struct {
    const char* what;
    int calls, seconds;
  } kRounds[] = {{"slow servers have more time", 3, 20}, {"and then the usual time", 5, 60}};
  for (const auto& c : kRounds) {
    const auto pass = [] {
      PassRpcTime();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    while (OldCalls() < before + c.calls) pass();
    for (int i = 0; i < c.seconds * 10; ++i) pass();
    EXPECT_EQ(OldCalls(), before + c.calls) << c.what;
  }
  for (standin::Node& node : nodes_) {
    node.Heal();
    node.EndDelays();
  }
  EXPECT_THAT(await(road), testing::EndsWith(" = 0"));
}

}  // namespace
}  // namespace vorl::fs
