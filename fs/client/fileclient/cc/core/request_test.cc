#include "fs/client/fileclient/cc/core/request.h"

#include <gmock/gmock.h>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using standin::Fault;

constexpr RequestPolicy Read = {.procedure = GetRootProc};
constexpr RequestPolicy Update = {.procedure = GetRootProc, .isUpdate = true};
constexpr RequestPolicy Mkdir = {
    .procedure = MkdirSUProc, .olderProcedure = MkdirProc, .isUpdate = true};
constexpr RequestPolicy Write = {
    .procedure = FileWriteMCProc, .olderProcedure = FileWriteProc, .isUpdate = true};
constexpr int Lookup = rada::ContainerLookupProc;
constexpr int Report = rada::ContainerOnFileServerFailProc;

void Garbled(std::string& bytes) {
  bytes[4] = bytes[5] = '\xff';
}

// A request to a container on server 0, told as a story: "0" is an attempt at that
// server, "/12" its procedure if that isn't the policy's, "1s" a sleep, "~" one of
// 100 to 500 ms, and "= 11" the result.
class Story : public ClientRig, private RequestSteps {
 public:
  explicit Story(const std::vector<int>& servers = {0}) : cid_(cluster_.AddContainer(servers)) {
    request_.set_cid(cid_);
    client_->AddCredentials(request_.mutable_creds());
    int id, err;
    EXPECT_NE(nullptr, client_->cidCache_.GetBinding(cid_, true, &id, &err));
  }

  std::string Tell(const RequestPolicy& policy) {
    procedure_ = policy.procedure;
    for (int i = 0; i < options_.servers; ++i) {
      for (const int procedure : {policy.procedure, policy.olderProcedure}) {
        cluster_.server(i).Handle<GetRootRequest, GetRootResponse>(
            policy.program, procedure, [this, i](const GetRootRequest&, GetRootResponse* reply) {
              reply->set_status(cluster_.IsOn(cid_, i) ? 0 : ENODEV);
            });
      }
    }
    text_.clear();
    GetRootResponse reply;
    const int result = Send(client_.get(), policy, Fid::RootOf(cid_), request_, &reply,
                            {.steps = this, .replyLost = &replyLost_});
    NoteSleeps();
    return text_ + "= " + std::to_string(result);
  }

  int RadaCalls(int procedure) { return cluster_.rada().Calls(RadaProgramId, procedure); }

  const int cid_;
  GetRootRequest request_;
  int sendResult_ = 0;  // if not 0, replaces the result of the send
  bool replyLost_ = false;
  // The policy's verdict on each attempt.
  std::string verdicts_;
  // Called before each attempt, with the number of earlier ones.
  std::function<void(int attempts)> meanwhile_ = [](int) {};

 private:
  int BeforeAttempt(Attempt* attempt) override {
    NoteSleeps();
    meanwhile_(attempts_++);
    int server = 0;
    while (cluster_.server(server).port() != attempt->binding->port_) ++server;
    text_ += std::to_string(server);
    if (attempt->procedure != procedure_) text_ += "/" + std::to_string(attempt->procedure);
    text_ += ' ';
    return 0;
  }
  bool EndsWith(Attempt* attempt) override {
    if (sendResult_) attempt->err = sendResult_;
    return false;
  }
  void AfterPolicy(const Attempt&, int* result, bool*) override {
    verdicts_ += std::to_string(*result) + ' ';
  }
  void NoteSleeps() {
    for (const uint64_t millis : clock().TakeSleeps()) {
      text_ += millis >= 100 && millis <= 500 ? "~ " : std::to_string(millis / 1000) + "s ";
    }
  }

  int procedure_ = 0;
  int attempts_ = 0;
  std::string text_;
};

TEST(RequestLoop, FollowsThePolicy) {
  enum Mount { Hard, Soft };
  constexpr auto Of = [](uint16_t program, uint16_t procedure) {
    return RequestPolicy{.program = program, .procedure = procedure, .isUpdate = true};
  };
  const struct {
    const char* what;
    RequestPolicy policy;
    Mount mount;
    Fault fault;
    int sendResult;
    const char* story;
  } cases[] = {
      {"all is well", Read, Hard, {.times = 0}, 0, "0 = 0"},
      {"a plain refusal", Update, Hard, {.status = EACCES}, 0, "0 = 13"},
      {"a negative status", Read, Hard, {.status = -5}, 0, "0 = 71"},
      {"a status that is good too",
       {.procedure = GetRootProc, .goodStatus = 28},
       Hard,
       {.status = 28},
       0,
       "0 = 0"},
      {"38 as a status", Mkdir, Hard, {.status = ENOSYS}, 0, "0 = 38"},
      {"stale once", Read, Hard, {.status = ESTALE}, 0, "0 0 = 0"},
      {"stale twice", Update, Hard, {.times = 2, .status = ESTALE}, 0, "0 0 = 116"},
      {"a read times out", Read, Soft, {.times = 0}, ETIMEDOUT, "0 1s 0 1s 0 = 11"},
      {"an update times out", Update, Soft, {.times = 0}, ETIMEDOUT, "0 ~ 0 ~ 0 = 11"},
      {"a hard mount counts anew",
       Read,
       Hard,
       {.times = 11, .drop = true},
       0,
       "0 1s 0 2s 0 3s 0 4s 0 5s 0 6s 0 7s 0 8s 0 9s 0 0s 0 1s 0 = 0"},
      {"asked to retry", Update, Hard, {.times = 2, .status = 119}, 0, "0 1s 0 2s 0 = 0"},
      {"asked too often", Read, Soft, {.times = 3, .status = 119}, 0, "0 1s 0 1s 0 = 11"},
      {"no master for a read", Read, Soft, {.times = 3, .status = ESRCH}, 0, "0 ~ 0 ~ 0 = 11"},
      {"not the master", Update, Hard, {.status = ESRCH}, 0, "0 ~ 0 = 0"},
      {"not there yet", Read, Hard, {.times = 2, .status = ENODEV}, 0, "0 0 1s 0 = 0"},
      {"the only replica lacks it", Read, Soft, {.status = ENODEV}, 0, "0 = 11"},
      {"a send that answers 3", Update, Soft, {.times = 0}, ESRCH, "0 ~ 0 ~ 0 = 11"},
      {"a 7 that isn't the request's", Read, Soft, {.times = 0}, E2BIG, "0 1s 0 1s 0 = 11"},
      {"a garbled reply", Read, Hard, {.garble = Garbled}, 0, "0 1s 0 = 0"},
      {"a forked child", Update, Hard, {.times = 0}, ENOTCONN, "0 = 107"},
      {"an older server", Mkdir, Soft, {.refuse = 2}, 0, "0 0/12 = 0"},
      {"no older procedure will do", Of(28, FileWriteMCProc), Hard, {.refuse = 2}, 0, "0 = 38"},
      {"no hard links", Of(28, HardLinkProc), Hard, {.refuse = 2}, 0, "0 = 38"},
      {"a table server's 122", Of(35, 122), Hard, {.refuse = 2}, 0, "0 = 38"},
      {"any program's 8", Of(37, 8), Hard, {.refuse = 2}, 0, "0 = 38"},
      {"a stream server's 124", Of(37, 124), Hard, {.refuse = 2}, 0, "0 ~ 0 = 0"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Story story;
    story.client_->cidCache_.setHardMount(c.mount == Hard);
    if (c.fault.times) story.Inject(c.policy.procedure, c.fault, c.policy.program);
    story.sendResult_ = c.sendResult;
    EXPECT_EQ(c.story, story.Tell(c.policy));
    if (c.sendResult == ESRCH) {
      EXPECT_EQ(0, story.RadaCalls(Report));
    }
    EXPECT_EQ(c.fault.refuse == 0 || c.policy.olderProcedure == 0, story.client_->useSUProc_);
    if (c.policy.program != 28) {
      EXPECT_TRUE(story.client_->useMCProc_);
    }
  }
}

TEST(RequestLoop, BlamesNoServerForARequestThatIsTooLong) {
  Story story;
  story.request_.mutable_creds()->set_encryptedimpersonationmsg(std::string(16 << 20, 'x'));
  EXPECT_EQ("0 = 7", story.Tell(Update));
  EXPECT_EQ(0, story.RadaCalls(Report));

  resolveUserAtServer = true;
  CredentialsMsg creds;
  EXPECT_EQ(EINVAL, story.client_->AddCredentials(&creds, std::string(16 << 20, 'x').c_str()));
  EXPECT_THAT(story.clock().TakeSleeps(), testing::IsEmpty());
  resolveUserAtServer = false;
}

TEST(RequestLoop, EndsWithATicketThatIsRefusedUnlessItSendsWhatWasBuffered) {
  enum Who { Server, LocationService };
  const struct {
    const char* what;
    RequestPolicy policy;
    Who refuses;
    bool buffered, hard;
    const char* story;
  } cases[] = {
      {"a read", Read, Server, false, true, "0 = 20021"},
      {"an update", Update, Server, false, true, "0 = 20021"},
      {"on a soft mount", Update, Server, true, false, "0 = 20021"},
      {"what was buffered", Update, Server, true, true, "0 1s 0 2s 0 = 0"},
      {"a server fails, and can't be reported", Update, LocationService, false, true, "0 = 20021"},
      {"the same with buffered data", Update, LocationService, true, true, "0 1s 0 2s 0 = 0"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Story story;
    story.client_->cidCache_.setHardMount(c.hard);
    const Fault refusal = {.times = 2, .refuse = 3};
    if (c.refuses == Server) {
      story.Inject(GetRootProc, refusal);
    } else {
      story.Inject(GetRootProc, {.times = 2, .drop = true});
      story.cluster_.rada().Inject(RadaProgramId, Report, refusal);
    }
    std::optional<SendsBuffered> buffered;
    if (c.buffered) buffered.emplace();
    EXPECT_EQ(c.story, story.Tell(c.policy));
    if (c.refuses == Server) {
      EXPECT_EQ(0, story.RadaCalls(Report));
    }
    int id = 0, err;
    story.client_->cidCache_.GetBinding(story.cid_, false, &id, &err);
    EXPECT_TRUE(story.client_->cidCache_.IsServerAlive(id));
  }
}

TEST(RequestLoop, SendsWhatWasBufferedOnceItIsToldWhereTo) {
  Story story;
  story.client_->cidCache_.RemoveEntryForCid(story.cid_);
  story.cluster_.rada().Inject(RadaProgramId, Lookup, {.times = 2, .refuse = 3});
  const SendsBuffered buffered;
  EXPECT_EQ("1s 2s 0 = 0", story.Tell(Update));
}

TEST(RequestLoop, AsksTheLocationServiceWhatTheFailureCallsFor) {
  const struct {
    const char* what;
    RequestPolicy policy;
    Fault fault;
    int lookups, reports;
  } cases[] = {
      {"stale", Read, {.status = ESTALE}, 1, 0},
      {"no master for a read", Read, {.status = ESRCH}, 1, 0},
      {"not the master", Update, {.status = ESRCH}, 1, 1},
      {"the master lacks it", Update, {.status = ENODEV}, 1, 1},
      {"a live master is silent", Update, {.drop = true}, 0, 1},
      {"asked to retry", Update, {.status = 119}, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Story story;
    const int before = story.RadaCalls(Lookup);
    story.Inject(GetRootProc, c.fault);
    EXPECT_THAT(story.Tell(c.policy), testing::EndsWith(" 0 = 0"));
    EXPECT_EQ(c.lookups, story.RadaCalls(Lookup) - before);
    EXPECT_EQ(c.reports, story.RadaCalls(Report));
  }
}

TEST(RequestLoop, WaitsForALocationServiceThatCannotNameAMaster) {
  const struct {
    const char* what;
    bool hard;
    Fault answer;
    const char* story;
  } cases[] = {
      {"it is out of reach",
       true,
       {.times = 4, .status = ECONNRESET},
       "0 15s 0 5s 0 3s 0 3s 0 = 0"},
      {"on a soft mount", false, {.times = 4, .status = ECONNRESET}, "0 1s 0 1s 0 = 11"},
      {"it doesn't know the container",
       true,
       {.times = 2, .status = ENOENT},
       "0 ~ 0 ~ 0 ~ 0 ~ 0 = 0"},
      {"the same on a soft mount", false, {.times = 4, .status = ENOENT}, "0 ~ 0 ~ 0 = 11"},
      // The client asks the location service several times, with sleeps in between, and gives up
      // with EAGAIN.
      {"it is silent", false, {.times = 100, .drop = true}, "0 1s 1s 5s 1s 0 1s 0 = 11"},
  };
  for (const auto& c : cases) {
    Story story;
    story.client_->cidCache_.setHardMount(c.hard);
    story.Inject(GetRootProc, {.times = 4, .drop = true});
    story.cluster_.rada().Inject(RadaProgramId, Report, c.answer);
    EXPECT_EQ(c.story, story.Tell(Update)) << c.what;
  }
}

TEST(RequestLoop, FindsNoServerForAContainerThatHasGone) {
  Story story;
  story.Inject(GetRootProc, {.drop = true});
  for (const int procedure : {Report, Lookup}) {
    story.cluster_.rada().Inject(RadaProgramId, procedure, {.status = ENOENT});
  }
  EXPECT_EQ("0 ~ = 2", story.Tell(Update));
}

TEST(RequestLoop, LeavesAFailedReplicaAlone) {
  for (const Fault& fault : {Fault{.drop = true}, Fault{.status = ENODEV}}) {
    Story story({0, 1});
    const int near = story.Tell(Read)[0] - '0';
    story.cluster_.server(near).Inject(28, GetRootProc, fault);
    story.Tell(Read);
    EXPECT_EQ(std::to_string(1 - near) + " = 0", story.Tell(Read));
  }
}

TEST(RequestLoop, TakesUpdatesAndSomeReadsToTheMaster) {
  Story story({0, 1});
  // From now on, reads avoid server 0.
  story.cluster_.server(0).Inject(28, GetRootProc, {.status = ENODEV});
  story.Tell(Read);
  EXPECT_EQ("1 = 0", story.Tell(Read));
  EXPECT_EQ("0 = 0", story.Tell(Update));
  constexpr RequestPolicy FromMaster = {.procedure = GetRootProc, .readsFromMaster = true};
  EXPECT_EQ("0 = 0", story.Tell(FromMaster));
  story.cluster_.KillServer(0);
  EXPECT_THAT(story.Tell(FromMaster), testing::EndsWith(" 1 = 0"));
}

TEST(RequestLoop, TellsAWriteThatItsServerWantsItAgain) {
  Story story;
  story.Inject(FileWriteMCProc, {.refuse = 2});
  story.Inject(FileWriteProc, {.status = 119});
  EXPECT_EQ("0 0/23 1s 0/23 = 0", story.Tell(Write));
  EXPECT_EQ("11 119 0 ", story.verdicts_);
  EXPECT_TRUE(story.client_->useSUProc_);
}

// Other work for the container then waits apart from that of its server.
TEST(RequestLoop, MarksItsContainerAsBusyWhileItHasToWaitForIt) {
  const struct {
    const char* what;
    Fault fault;
    bool isBusy;
  } cases[] = {
      {"asked to retry", {.status = 119}, true},
      {"not the master", {.status = ESRCH}, true},
      {"no replica", {.status = ENODEV}, true},
      {"a server that is gone", {.drop = true}, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Story story;
    const auto name = [&] { return story.client_->cidCache_.ServerOf(story.cid_, true); };
    const ServerName server = name();
    story.Inject(GetRootProc, c.fault);
    int attempts = 0;
    story.meanwhile_ = [&](int earlier) {
      EXPECT_EQ(name() != server, c.isBusy && earlier > 0);
      ++attempts;
    };
    EXPECT_THAT(story.Tell(Update), testing::EndsWith("= 0"));
    EXPECT_EQ(attempts, 2);
    EXPECT_EQ(name(), server);
  }
}

TEST(RequestLoop, FindsAContainerThatHasMovedWhileItsOldServerLives) {
  for (const RequestPolicy& policy : {Update, Read}) {
    Story story;
    story.cluster_.PlaceContainer(story.cid_, {2});
    story.meanwhile_ = [](int attempts) { ASSERT_LT(attempts, 5); };
    story.client_->cidCache_.setHardMount(!policy.isUpdate);
    EXPECT_EQ(policy.isUpdate ? "0 ~ 2 = 0" : "0 0 1s 2 = 0", story.Tell(policy));
  }
}

TEST(RequestLoop, GoesToTheNextMasterWhenOneDiesInMidCall) {
  Story story({0, 1});
  story.cluster_.server(0).Inject(28, GetRootProc, {.loseReply = true});
  std::thread fate([&] {
    story.cluster_.server(0).WaitForCalls(28, GetRootProc, 1);
    story.cluster_.KillServer(0);
  });
  EXPECT_EQ("0 ~ 1 = 0", story.Tell(Update));
  EXPECT_TRUE(story.replyLost_);
  fate.join();
}

TEST(RequestLoop, TellsALostReplyFromARequestThatNeverArrived) {
  const struct {
    const char* what;
    RequestPolicy policy;
    Fault fault;
    bool serverIsDead, replyLost;
  } cases[] = {
      {"the reply is lost", Update, {.loseReply = true, .hangUp = true}, false, true},
      {"the reply is garbled", Update, {.garble = Garbled}, false, true},
      {"refused", Update, {.status = ESTALE}, false, false},
      {"unknown to the server", Mkdir, {.refuse = 2}, false, false},
      {"nobody listens", Update, {.times = 0}, true, false},
  };
  for (const auto& c : cases) {
    Story story({2, 1});  // the client has never talked to them
    story.Inject(c.policy.procedure, c.fault);
    if (c.serverIsDead) story.cluster_.KillServer(2);
    EXPECT_THAT(story.Tell(c.policy), testing::EndsWith("= 0")) << c.what;
    EXPECT_EQ(c.replyLost, story.replyLost_) << c.what;
  }
}

TEST(RequestLoop, SendsNothingToAServerThatIsMarkedDown) {
  for (const bool checksAlive : {true, false}) {
    Story story;
    int id, err;
    story.client_->cidCache_.GetBinding(story.cid_, false, &id, &err);
    bool down = false;
    story.meanwhile_ = [&](int) {
      if (!std::exchange(down, true)) story.client_->cidCache_.RemoveServer(story.cid_, false, id);
    };
    EXPECT_EQ(checksAlive ? "0 1s 0 = 0" : "0 = 0",
              story.Tell({.procedure = GetRootProc, .checksAlive = checksAlive}));
    EXPECT_EQ(1, story.Calls(GetRootProc));
    EXPECT_FALSE(story.replyLost_);
  }
}

TEST(RequestLoop, EndsWhenItsMountTurnsSoft) {
  Story story;
  story.Inject(GetRootProc, {.times = 100, .status = 119});
  story.meanwhile_ = [&](int attempts) { story.client_->cidCache_.setHardMount(attempts < 4); };
  EXPECT_EQ("0 1s 0 2s 0 3s 0 4s 0 = 11", story.Tell(Update));
}

TEST(RequestLoop, GivesUpAnUpdateThatTheLocationServiceRefuses) {
  Story story;
  story.Inject(GetRootProc, {.drop = true});
  story.cluster_.rada().Inject(RadaProgramId, Report, {.status = EPERM});
  EXPECT_EQ("0 = 104", story.Tell(Update));
}

TEST(RequestLoop, CountsCalls) {
  Story story;
  const ClientStats before = clientStats().client;
  story.Inject(CreateProc, {.status = ESTALE});
  story.Tell({.procedure = CreateProc});
  story.Tell({.program = 35, .procedure = 1});
  const ClientStats& after = clientStats().client;
  EXPECT_EQ(3, after.totalrpcscompleted - before.totalrpcscompleted);
  EXPECT_EQ(2, after.fsrpcscompleted - before.fsrpcscompleted);
  EXPECT_EQ(2, after.createrpcscompleted - before.createrpcscompleted);
  EXPECT_EQ(1, after.putrpcscompleted - before.putrpcscompleted);
  EXPECT_EQ(0, after.rpcsinprogress + after.fsrpcsinprogress + after.putrpcsinprogress);
}

TEST_F(ClientTest, TriesTheNewerReadsAndWritesAgain) {
  for (int round = 0; round < 2; ++round) {
    client_->useMCProc_ = false;
    for (int i = 0; i < 8192; ++i) client_->CheckIfNewRpcsEnabled();
    EXPECT_FALSE(client_->useMCProc_);
    client_->CheckIfNewRpcsEnabled();
    EXPECT_TRUE(client_->useMCProc_);
  }
}

// An operation that takes decisions of its own, with a server that echoes bulk data.
class Steps : public ClientTest, protected RequestSteps {
 protected:
  Steps() {
    cluster_.server(0).Handle<GetRootRequest, GetRootResponse>(
        28, GetRootProc, [](const GetRootRequest&, GetRootResponse* reply, standin::Call& call) {
          reply->set_status(0);
          call.bulkOut = call.bulkIn;
        });
  }

  int Ask(const google::protobuf::MessageLite& request = GetRootRequest()) {
    return Send(client_.get(), Update, Fid::RootOf(cid_), request, &reply_, {.steps = this});
  }

  int BeforeAttempt(Attempt* attempt) override { return before_(attempt); }
  bool EndsWith(Attempt* attempt) override {
    last_ = *attempt;
    return attempt->status == endsWith_;
  }
  void AfterPolicy(const Attempt& attempt, int*, bool* again) override {
    *again |= attempt.status == repeats_;
  }
  int NoServer(int err) override { return -err; }

  int cid_ = cluster_.AddContainer({0});
  std::function<int(Attempt*)> before_ = [](Attempt*) { return 0; };
  int endsWith_ = -1;
  int repeats_ = -1;
  Attempt last_;
  GetRootResponse reply_;
};

TEST_F(Steps, CarryBulkDataWithEachAttempt) {
  char out[] = "bytes", in[16] = {};
  const iovec from = {out, 5}, to = {in, sizeof in};
  before_ = [&](Attempt* attempt) {
    attempt->data = {&from, 1};
    attempt->replyData = {&to, 1};
    return 0;
  };
  Inject(GetRootProc, {.drop = true});
  EXPECT_EQ(0, Ask());
  EXPECT_EQ(5, last_.replyDataLen);
  EXPECT_STREQ("bytes", in);
}

TEST_F(Steps, OverruleThePolicy) {
  endsWith_ = ESTALE;
  repeats_ = EBADE;
  Inject(GetRootProc, {.status = ESTALE});
  EXPECT_EQ(ESTALE, Ask());
  Inject(GetRootProc, {.status = EBADE});
  EXPECT_EQ(0, Ask());
  EXPECT_EQ(3, Calls(GetRootProc));

  Inject(GetRootProc, {.status = 119});
  before_ = [again = false](Attempt*) mutable { return std::exchange(again, true) ? ENOMEM : 0; };
  EXPECT_EQ(ENOMEM, Ask());
  EXPECT_EQ(4, Calls(GetRootProc));
  EXPECT_FALSE(reply_.has_status()) << "that reply belongs to an earlier attempt";

  cid_ = 4711;
  EXPECT_EQ(-ENOENT, Ask());
  EXPECT_EQ(ENOENT, Send(client_.get(), Read, Fid::RootOf(cid_), GetRootRequest(), &reply_));
}

TEST_F(Steps, EndAtOnceWithWhatCannotBeFramed) {
  client_->cidCache_.setHardMount(false);
  EXPECT_EQ(E2BIG, Ask(FileTimeMsg())) << "it lacks a required field";
  const iovec huge = {nullptr, size_t{1} << 31};
  before_ = [&](Attempt* attempt) {
    attempt->data = {&huge, 1};
    return 0;
  };
  EXPECT_EQ(E2BIG, Ask());
}

TEST_F(ClientTest, WithoutCachesAsksForTheRootEachTime) {
  const auto client = Connect(/*dontCache=*/true);
  const int before = cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc);
  FidMsg root;
  client->GetRootFid(&root);
  EXPECT_EQ(before + 1, cluster_.rada().Calls(RadaProgramId, rada::ContainerRootLookupProc));
}

TEST_F(ClientTest, TakesTheServersThatItsCallerKnows) {
  const uint64_t server = uint64_t{INADDR_LOOPBACK} << 32 | cluster_.server(1).port();
  EXPECT_EQ(nullptr, client_->AddIpsToCache(4711, nullptr, 1));
  EXPECT_EQ(nullptr, client_->AddIpsToCache(4711, &server, 0));
  RpcBinding* const binding = client_->AddIpsToCache(4711, &server, 1);
  ASSERT_NE(nullptr, binding);
  EXPECT_EQ(cluster_.server(1).port(), binding->port_);
  int id, err;
  EXPECT_EQ(binding, client_->cidCache_.GetBinding(4711, true, &id, &err));
}

}  // namespace
}  // namespace vorl::fs
