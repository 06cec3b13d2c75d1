#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <future>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/common/dispatch.h"
#include "fs/common/errors.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/install_root_testing.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/server.h"
#include "testing/cluster/node.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs {
namespace {

using standin::Change;
using standin::Fault;
using standin::Frame;

constexpr uint32_t Ips[] = {0x7f000001, 0x7f000002};
const std::string ClusterKeyBytes(32, 's'), FileKey(32, 'f');

// Runs `work` on the RPC thread and waits for it. The RPC thread deletes the promise that it sets,
// or this thread might do so too early.
void OnRpcThread(std::function<void()> work) {
  struct Job {
    std::function<void()> work;
    std::promise<void> done = {};
    GlobalDispatchWA wa = {};
  };
  auto* job = new Job{std::move(work)};
  std::future<void> done = job->done.get_future();
  const auto run = [](void* arg, int) {
    const std::unique_ptr<Job> job(static_cast<Job*>(arg));
    job->work();
    job->done.set_value();
  };
  GlobalDispatch::ExecuteAt(CpuQ_Rpc, run, job, 0, 0, &job->wa);
  done.wait();
}

std::future<int> StartRefresh() {
  auto* ended = new std::promise<int>;
  std::future<int> err = ended->get_future();
  const auto end = [](void* arg, int err) {
    const std::unique_ptr<std::promise<int>> ended(static_cast<std::promise<int>*>(arg));
    ended->set_value(err);
  };
  RpcBinding::RefreshTicketOnAllBinding(end, ended);
  return err;
}

int RefreshTickets() {
  return StartRefresh().get();
}

// A call that a test starts on the RPC thread.
struct StartedCall : RpcWorkArea {
  StartedCall() {
    frame.SetMessage(nullptr);
    reply.Expect(&response);
    programId = FileServerProgramId;
    procedureId = GetattrProc;
    timeoutMillis_ = RpcBinding::TimeoutMillis();
    cbarg_ = &ended;
    doneCB_ = [](void* arg, int err) { static_cast<std::promise<int>*>(arg)->set_value(err); };
  }

  int Await() {
    const int code = ended.get_future().get();
    OnRpcThread([] {});  // now the RPC thread has left the callback
    return code;
  }
  // The user that the server has taken this process for.
  uint32_t User() {
    EXPECT_EQ(Await(), 0);
    EXPECT_EQ(reply.Parse(), 0);
    return response.attr().uid();
  }

  GetattrResponse response;
  std::promise<int> ended;
};

// A server with two addresses, whose replies have the request's inode number as
// their status, the session's user, and the request's bulk data.
class SecureBindingTest : public testing::Test {
 protected:
  SecureBindingTest() {
    // The process stays with the first ticket file that it finds.
    static const TestInstallRoot root;
    root_ = &root;
    root.Write("conf/vorlfilekey", FileKey);
    setenv("VORL_TICKETFILE_LOCATION", (root.path() + "/ticket").c_str(), 1);
    EXPECT_GE(RpcThr::Initialize(), 0);
    for (const char* cluster : {"secure", "ticketless"}) {
      ParseClusterOptions(cluster, "secure=true");
    }
    SetClusterConfParsingDone();
    WriteTicket({});
    node_.Handle<GetattrRequest, GetattrResponse>(
        FileServerProgramId, GetattrProc,
        [this](const GetattrRequest& request, GetattrResponse* reply, standin::Call& call) {
          reply->set_status(request.node().cinum());
          reply->mutable_attr()->set_uid(call.session->uid());
          call.bulkOut = call.bulkIn;
          wasToldPort_ = call.header.has_port();
        });
  }

  void WriteTicket(Ticket ticket, const std::string& serverKey = ClusterKeyBytes) {
    ticket.mutable_usercreds()->set_uid(1000);
    root_->Write("ticket", standin::TicketFileLine("secure", standin::MakeTicket(ticket, serverKey),
                                                   FileKey));
  }

  RpcBinding* Bind(int ips = 1, const char* cluster = "secure") {
    return RpcBinding::GetBindingTo(ips, Ips, node_.port(), cluster);
  }

  // The server notes each ticket that it is shown in place of an old one.
  void TakeNewTickets() {
    node_.Handle<RefreshTicketReq, RefreshTicketResp>(
        SecureServerProgramId, RefreshTicketProc,
        [this](const RefreshTicketReq& request, RefreshTicketResp* reply) {
          shown_ = request.encryptedticket();
          reply->set_status(refusal_);
        });
  }

  // The process becomes this user, and notices it.
  void LogIn(uint32_t uid) {
    SetUser(uid);
    EXPECT_EQ(RefreshTickets(), 0);
  }
  static void SetUser(uint32_t uid, const char* cluster = "secure") {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(
        ServerKey, cluster, standin::MakeTicket(ticket, ClusterKeyBytes));
  }

  // Answers the call's code, or -1 for a reply that isn't the right one. `user` gets the user that
  // the server has taken this process for.
  int Call(RpcBinding* binding, size_t data = 0, uint32_t* user = nullptr) {
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    const int number = ++calls_;
    request.mutable_node()->set_cinum(number);
    request.mutable_node()->set_uniq(1);
    GetattrResponse reply;
    std::string out(data, 'o'), in(data, ' ');
    const iovec from = {out.data(), data}, to = {in.data(), data};
    const int err = RpcThr::SendRequest(binding, FileServerProgramId, GetattrProc, &request, &reply,
                                        {.data = {&from, 1}, .replyData = {&to, 1}});
    if (err) return err;
    if (user) *user = reply.attr().uid();
    return reply.status() == number && in == out ? 0 : -1;
  }
  uint32_t UserOfCall(RpcBinding* binding) {
    uint32_t user = 0;
    EXPECT_EQ(Call(binding, 0, &user), 0);
    return user;
  }

  const TestInstallRoot* root_;
  std::string shown_;
  int refusal_ = 0;
  std::atomic<bool> wasToldPort_{false};
  standin::Node node_{{.addresses = {"127.0.0.1", "127.0.0.2"}, .serverKey = ClusterKeyBytes}};
  std::atomic<int> calls_{0};
};

TEST_F(SecureBindingTest, OneSessionForAllConnections) {
  RpcBinding* binding = Bind(2);
  EXPECT_EQ(binding->sessionKey(), nullptr);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Call(binding, i * 1000), 0) << i;
  ASSERT_NE(binding->sessionKey(), nullptr);
  EXPECT_EQ(binding->sessionKey()->key().size(), 32u);
  EXPECT_EQ(node_.Calls(SecureServerProgramId, ChallengeResponseProc), 1);
  std::set<int> connections;
  for (const standin::Request& call : node_.Log()) connections.insert(call.connection);
  EXPECT_EQ(connections.size(), 2u);
  EXPECT_TRUE(node_.Complaints().empty());

  node_.Stop();
  EXPECT_EQ(Call(binding), ECONNRESET);
  // The session ends with the last of the two connections.
  EXPECT_TRUE(Eventually([&] { return !binding->sessionKey(); }));
  node_.Start();
  EXPECT_EQ(Call(binding), 0);
}

// A server would take both for one peer, and answer on the connections of either.
TEST_F(SecureBindingTest, TwoNamesOfAClusterMeanTwoSessions) {
  ParseClusterOptions("alias", "secure=true");
  SetUser(1000, "alias");
  // Another cluster's location service may name these addresses before they are used.
  RpcBinding::GetBindingTo(2, Ips, node_.port());
  RpcBinding* const alias = Bind(2, "alias");
  RpcBinding* const binding = Bind(2);
  const auto countConnections = [this](RpcBinding* to, bool tellsPort) {
    std::set<int> connections;
    for (int i = 0; i < 20; ++i) {
      EXPECT_EQ(Call(to), 0);
      EXPECT_EQ(wasToldPort_, tellsPort);
      connections.insert(node_.Log().back().connection);
    }
    return connections.size();
  };
  EXPECT_EQ(countConnections(binding, true), 2u);
  EXPECT_EQ(countConnections(alias, false), 1u) << "the server couldn't tell whose another one is";
  RpcThr::CloseBinding(binding);
  RpcThr::CloseBinding(alias);
  EXPECT_EQ(countConnections(alias, true), 2u) << "now it is the first";
  EXPECT_EQ(countConnections(binding, false), 1u);
  RpcThr::CloseBinding(alias);
  EXPECT_EQ(countConnections(alias, true), 2u) << "the other one is still the second";
  RpcBinding* const atAnotherPort =
      RpcBinding::GetBindingTo(2, Ips, node_.port(), "secure", {.listenPort = 1});
  EXPECT_EQ(countConnections(atAnotherPort, true), 2u) << "another peer, for the server";
}

TEST_F(SecureBindingTest, TheSecondNameMayLearnAnAddressFirst) {
  ParseClusterOptions("alias", "secure=true");
  SetUser(1000, "alias");
  RpcBinding* const first = Bind(1);
  EXPECT_EQ(Call(first), 0);
  EXPECT_TRUE(wasToldPort_);
  Bind(1, "alias");
  Bind(2, "alias");
  EXPECT_EQ(Bind(2), first);
  EXPECT_EQ(Call(first), 0);
  EXPECT_TRUE(wasToldPort_);
}

// This process isn't secure itself, and has no session keys to give away.
TEST_F(SecureBindingTest, PlainPeersGetNoSession) {
  const RpcBinding::Options throughSocket = {.listenPort = 1};
  RpcBinding* self =
      RpcBinding::GetBindingTo(1, Ips, RpcServer::Get()->port(), nullptr, throughSocket);
  AuthenticationReq challenge;
  challenge.set_challenge(1);
  AuthenticationResp response;
  EXPECT_EQ(RpcThr::SendRequest(self, SecureServerProgramId, ChallengeResponseProc, &challenge,
                                &response),
            InvalidTicket);
  RefreshTicketReq refresh;
  refresh.set_encryptedticket(standin::MakeTicket({}, ClusterKeyBytes).encryptedticket());
  RefreshTicketResp refreshed;
  EXPECT_EQ(
      RpcThr::SendRequest(self, SecureServerProgramId, RefreshTicketProc, &refresh, &refreshed), 0);
  EXPECT_EQ(refreshed.status(), EINVAL);
}

TEST_F(SecureBindingTest, NeverTakesAPlainBindingToTheSameServer) {
  EXPECT_FALSE(Bind(1, nullptr)->secure_);
  EXPECT_TRUE(Bind()->secure_);
  EXPECT_EQ(Call(Bind()), 0);
}

TEST_F(SecureBindingTest, RawRequestsAreEncryptedToo) {
  GetattrRequest request;
  request.mutable_node()->set_cinum(5);
  const std::string bytes = request.SerializeAsString();
  GetattrResponse reply;
  const auto take = [](uint32_t size, const uint8_t* msg, void* arg) {
    static_cast<GetattrResponse*>(arg)->ParseFromArray(msg, size);
  };
  EXPECT_EQ(RpcThr::SendRawRequest(Bind(), FileServerProgramId, GetattrProc, bytes.data(),
                                   bytes.size(), take, &reply),
            0);
  EXPECT_EQ(reply.status(), 5);
}

// The call that fails would have been the first on its connection, which shows the ticket. Now the
// next call has to do so.
TEST_F(SecureBindingTest, ACallThatIsTooLongOnceEncryptedSpoilsNoOther) {
  RpcBinding* binding = Bind(2);
  EXPECT_EQ(Call(binding), 0);
  std::string message(MaxMsgLen, 'm');
  const iovec all = {message.data(), message.size()};
  GetattrResponse reply;
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(RpcThr::SendRequest(binding, FileServerProgramId, GetattrProc, nullptr, &reply,
                                  {.data = {&all, 1}}),
              E2BIG);
  }
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Call(binding), 0);
}

TEST_F(SecureBindingTest, TicketsThatDontCount) {
  EXPECT_EQ(Call(Bind(1, "ticketless")), NoTicket);
  EXPECT_EQ(node_.Calls(SecureServerProgramId, ChallengeResponseProc), 0);

  // The cluster "secure" has a ticket in the file, and its binding goes to the same server.
  Ticket expired;
  expired.set_expirytime(1);
  const struct {
    const char* what;
    Ticket ticket;
    std::string serverKey;
    int code;
  } kCases[] = {
      {"expired", expired, ClusterKeyBytes, InvalidTicket},
      {"of another cluster", {}, std::string(32, 'x'), InvalidTicket},
      {"good", {}, ClusterKeyBytes, 0},
  };
  RpcBinding* binding = RpcBinding::GetBindingTo(1, Ips + 1, node_.port(), "secure");
  for (const auto& c : kCases) {
    // The file changes under the running client.
    WriteTicket(c.ticket, c.serverKey);
    EXPECT_EQ(Call(binding), c.code) << c.what;
  }
}

TEST_F(SecureBindingTest, HandsNewTicketsToServers) {
  TakeNewTickets();
  // The process may not have noticed yet that an earlier test's server has gone.
  EXPECT_TRUE(Eventually([] { return RefreshTickets() == 0; }));
  EXPECT_EQ(node_.Calls(SecureServerProgramId, RefreshTicketProc), 0) << "not connected";

  EXPECT_EQ(Call(Bind()), 0);
  Security& security = *Security::GetSecurityInstance();
  WriteTicket({});
  TicketAndKey ticket;
  ASSERT_EQ(security.GetTicketAndKeyForCluster(ServerKey, "secure", &ticket), 0);
  node_.Inject(SecureServerProgramId, RefreshTicketProc, {.times = 5, .refuse = 2});
  EXPECT_EQ(RefreshTickets(), 0);
  EXPECT_EQ(shown_, ticket.encryptedticket());
  EXPECT_EQ(node_.Calls(SecureServerProgramId, RefreshTicketProc), 6);
  refusal_ = EINVAL;
  EXPECT_EQ(RefreshTickets(), EINVAL);
  EXPECT_EQ(node_.Calls(SecureServerProgramId, RefreshTicketProc), 7) << "an answer is no failure";
}

TEST_F(SecureBindingTest, AnotherUserStartsOnceTheFormerOnesCallsHaveEnded) {
  RpcBinding* binding = Bind(2);
  EXPECT_EQ(UserOfCall(binding), 1000u);
  const struct {
    const char* what;
    bool hangUp;  // in place of a reply
    std::vector<uint32_t> logins;
  } kCases[] = {
      {"once", false, {2000}},
      {"twice", false, {3000, 2001}},
      {"there and back", false, {3000, 2001}},
      {"the server hangs up", true, {2002}},
  };
  uint32_t former = 1000;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    const int before = node_.Calls(FileServerProgramId, GetattrProc);
    node_.Inject(FileServerProgramId, GetattrProc, {.delayMillis = Fault::Long, .drop = c.hangUp});
    uint32_t user = 0, nextUser = 0;
    auto underWay = std::async(std::launch::async, [&] { return Call(binding, 1000, &user); });
    ASSERT_TRUE(node_.WaitForDelayed(1));
    for (const uint32_t uid : c.logins) LogIn(uid);
    auto next = std::async(std::launch::async, [&] { return Call(binding, 1000, &nextUser); });
    EXPECT_EQ(next.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    node_.EndDelays();
    EXPECT_EQ(underWay.get(), c.hangUp ? ECONNRESET : 0);
    EXPECT_EQ(next.get(), 0);
    EXPECT_EQ(user, c.hangUp ? 0 : former);
    EXPECT_EQ(nextUser, c.logins.back());
    EXPECT_EQ(node_.Calls(FileServerProgramId, GetattrProc), before + 2);
    former = nextUser;
  }
  EXPECT_EQ(node_.Calls(SecureServerProgramId, RefreshTicketProc), 0) << "they would refuse it";
  EXPECT_TRUE(node_.Complaints().empty());
}

TEST_F(SecureBindingTest, CallsThatWaitForALoginGoOutAsTheNextUser) {
  RpcBinding* binding = Bind();
  binding->LookForNewTicket();
  const auto logIn = [](uint32_t uid) {
    SetUser(uid);
    StartRefresh();
  };
  // The RPC thread runs each of the functions below to its end before it looks at the socket.
  StartedCall connecting, framed, authenticating;
  OnRpcThread([&] {
    binding->NewCall(&connecting);
    EXPECT_EQ(binding->connectState(), RpcBinding::Connecting);
    logIn(2000);
  });
  EXPECT_EQ(connecting.User(), 2000u);
  OnRpcThread([&] {
    logIn(2001);
    binding->NewCall(&framed);
    EXPECT_EQ(binding->connectState(), RpcBinding::Connected);
  });
  EXPECT_EQ(framed.User(), 2000u) << "whose request it is";
  EXPECT_EQ(UserOfCall(binding), 2001u);

  RpcThr::CloseBinding(binding);
  node_.Inject(SecureServerProgramId, ChallengeResponseProc, {.delayMillis = Fault::Long});
  OnRpcThread([&] { binding->NewCall(&authenticating); });
  EXPECT_TRUE(node_.WaitForDelayed(1));
  logIn(2002);
  EXPECT_EQ(authenticating.User(), 2002u) << "it waits for no answer to the former user";
  EXPECT_TRUE(node_.Complaints().empty());
}

TEST_F(SecureBindingTest, CallsGoOnWhileUsersChange) {
  RpcBinding* binding = Bind(2);
  EXPECT_EQ(Call(binding), 0);
  std::atomic<uint32_t> noticed{0};
  std::atomic<bool> done{false};
  std::vector<std::thread> callers;
  for (int i = 0; i < 8; ++i) {
    callers.emplace_back([&, i] {
      while (!done) {
        const uint32_t earliest = noticed;
        uint32_t user = 0;
        EXPECT_EQ(Call(binding, i * 10'000, &user), 0);
        EXPECT_GE(user, earliest);
      }
    });
  }
  for (uint32_t uid = 2000; uid < 2100; ++uid) {
    const int before = calls_;
    LogIn(uid);
    noticed = uid;
    while (calls_ < before + static_cast<int>(uid % 20)) std::this_thread::yield();
  }
  done = true;
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(node_.Calls(FileServerProgramId, GetattrProc), calls_) << "none goes out twice";
  EXPECT_TRUE(node_.Complaints().empty());
}

// A server gets the first ticket late, when the second is there already.
TEST_F(SecureBindingTest, ServersEndWithTheNewestTicket) {
  TakeNewTickets();
  EXPECT_EQ(Call(Bind()), 0);
  TicketAndKeyStore& store = Security::GetSecurityInstance()->ticketAndKeyStore();
  int calls = 0;
  for (const int refusal : {0, int{UnknownProcedure}}) {
    node_.Inject(SecureServerProgramId, RefreshTicketProc,
                 {.delayMillis = Fault::Long, .refuse = refusal});
    store.SetTicketAndKey(ServerKey, "secure", standin::MakeTicket({}, ClusterKeyBytes));
    std::future<int> first = StartRefresh();
    EXPECT_TRUE(node_.WaitForCalls(SecureServerProgramId, RefreshTicketProc, calls + 1));
    const TicketAndKey newest = standin::MakeTicket({}, ClusterKeyBytes);
    store.SetTicketAndKey(ServerKey, "secure", newest);
    EXPECT_EQ(RefreshTickets(), 0);
    EXPECT_EQ(shown_, newest.encryptedticket());
    node_.EndDelays();
    EXPECT_EQ(first.get(), 0);
    EXPECT_EQ(shown_, newest.encryptedticket()) << refusal;
    calls = node_.Calls(SecureServerProgramId, RefreshTicketProc);
  }
}

TEST_F(SecureBindingTest, ANewTicketReachesWhoIsStillAuthenticating) {
  TakeNewTickets();
  RpcBinding* binding = Bind();
  int challenges = 0;
  for (const int status : {0, EACCES}) {
    shown_.clear();
    std::promise<void> mayAnswer;
    const auto hold = [=, asked = mayAnswer.get_future().share()](AuthenticationResp* answer) {
      asked.wait();
      answer->set_status(status);
    };
    node_.Inject(SecureServerProgramId, ChallengeResponseProc,
                 {.forge = Change<AuthenticationResp>(hold)});
    auto call = std::async(std::launch::async, [&] { return Call(binding); });
    EXPECT_TRUE(node_.WaitForCalls(SecureServerProgramId, ChallengeResponseProc, ++challenges));
    const TicketAndKey renewed = standin::MakeTicket({}, ClusterKeyBytes);
    TicketAndKeyStore& store = Security::GetSecurityInstance()->ticketAndKeyStore();
    TicketAndKey old;
    store.GetTicketAndKeyForCluster(ServerKey, "secure", &old);
    store.SetTicketAndKey(ServerKey, "secure", renewed);
    std::future<int> refreshed = StartRefresh();
    OnRpcThread([] {});  // the refresh has seen the binding
    mayAnswer.set_value();
    EXPECT_EQ(call.get(), status);
    EXPECT_EQ(refreshed.get(), 0);
    EXPECT_TRUE(shown_ == (status ? "" : renewed.encryptedticket())) << status;
    store.SetTicketAndKey(ServerKey, "secure", old);
    RpcThr::CloseBinding(binding);
  }
}

TEST_F(SecureBindingTest, ANewTicketReachesWhoIsStillConnecting) {
  node_.Handle<RefreshTicketReq, RefreshTicketResp>(
      SecureServerProgramId, RefreshTicketProc,
      [](const RefreshTicketReq&, RefreshTicketResp* reply) { reply->set_status(0); });
  RpcBinding* binding = Bind();
  binding->LookForNewTicket();
  StartedCall call;
  std::future<int> refreshed;
  // The RPC thread takes both from its queue before it looks at the socket.
  OnRpcThread([&] {
    binding->SendRequest(&call);
    refreshed = StartRefresh();
  });
  EXPECT_EQ(refreshed.get(), 0);
  EXPECT_EQ(node_.Calls(SecureServerProgramId, RefreshTicketProc), 1);
  EXPECT_EQ(call.Await(), 0);
}

TEST_F(SecureBindingTest, AnswersToTheChallenge) {
  using Answer = AuthenticationResp;
  const struct {
    const char* what;
    std::function<void(Answer*)> change;
    int code;
  } kCases[] = {
      {"no status", [](Answer* answer) { answer->clear_status(); }, EINVAL},
      {"a status", [](Answer* answer) { answer->set_status(5); }, 5},
      {"a negative status", [](Answer* answer) { answer->set_status(-5); }, EPROTO},
      {"no response", [](Answer* answer) { answer->clear_challengeresponse(); }, EINVAL},
      {"the challenge itself",
       [](Answer* answer) { answer->set_challengeresponse(answer->challengeresponse() - 1); },
       EACCES},
      {"no session key", [](Answer* answer) { answer->clear_sessionkey(); }, EINVAL},
      {"a short session key",
       [](Answer* answer) { answer->mutable_sessionkey()->mutable_key()->resize(31); }, EINVAL},
  };
  RpcBinding* binding = Bind();
  for (const auto& c : kCases) {
    node_.Inject(SecureServerProgramId, ChallengeResponseProc, {.forge = Change(c.change)});
    EXPECT_EQ(Call(binding), c.code) << c.what;
    EXPECT_EQ(binding->sessionKey(), nullptr) << c.what;
  }
  // The RPC thread is busy until the refusal and the close have both arrived.
  for (const int code : {EACCES, ENOSYS}) {
    std::promise<void> busy, held;
    std::thread holder;
    const auto refuse = [&](Frame& frame) {
      Change<Answer>([](Answer* answer) { answer->set_status(EACCES); })(frame);
      if (code == ENOSYS) frame.header.set_program_proc(ReservedProgramId << 16 | UnknownProcedure);
      holder = std::thread([&] {
        OnRpcThread([&] {
          busy.set_value();
          const RpcBinding::Connection* last = nullptr;
          while (auto* next = RpcServer::Get()->NextConnection(last)) last = next;
          const int sock = last->incoming()->sock();
          pollfd socket = {sock, POLLRDHUP, 0};
          poll(&socket, 1, -1);
        });
      });
      busy.get_future().wait();
      held.set_value();
    };
    node_.Inject(SecureServerProgramId, ChallengeResponseProc, {.forge = refuse, .hangUp = true});
    EXPECT_EQ(Call(binding), code);
    held.get_future().wait();
    holder.join();
  }

  node_.Inject(SecureServerProgramId, ChallengeResponseProc, {.drop = true});
  EXPECT_EQ(Call(binding), ECONNRESET);
  EXPECT_EQ(Call(binding), 0);
}

TEST_F(SecureBindingTest, ARefusalIsForgottenOnceAnotherAddressAccepts) {
  RpcBinding* binding = Bind(2);
  node_.Inject(SecureServerProgramId, ChallengeResponseProc, {.status = EACCES});
  EXPECT_EQ(Call(binding), 0);
  StartedCall call;
  OnRpcThread([&] {
    binding->NewCall(&call);
    binding->CloseAllConnections(ECONNRESET);
  });
  EXPECT_EQ(call.Await(), ECONNRESET);
}

TEST_F(SecureBindingTest, ForgedReplies) {
  const auto inClear = [](Frame& reply) { reply.key.clear(); };
  const auto underOtherKey = [](Frame& reply) { reply.key = std::string(32, 'k'); };
  const auto otherConnection = [](Frame& reply) { reply.header.set_connid(77); };
  const auto changed = [](std::string& bytes) { bytes.back() ^= 1; };
  const auto shortHeader = [](std::string& bytes) { bytes[9] = 31; };
  const struct {
    const char* what;
    Fault fault;
    int code;
  } kCases[] = {
      {"replayed", {.garble = [](std::string& b) { b += b; }}, 0},
      {"in clear", {.forge = inClear}, EFAULT},
      {"under another key", {.forge = underOtherKey}, EFAULT},
      {"for another connection", {.forge = otherConnection}, EPROTO},
      {"the last bit changed", {.garble = changed}, EFAULT},
      {"a header too short to be encrypted", {.garble = shortHeader}, EFAULT},
  };
  RpcBinding* binding = Bind();
  for (const auto& c : kCases) {
    node_.Inject(FileServerProgramId, GetattrProc, c.fault);
    EXPECT_EQ(Call(binding), c.code) << c.what;
    EXPECT_EQ(Call(binding), 0) << "the call after: " << c.what;
  }
}

TEST_F(SecureBindingTest, EitherSideRenewsTheKey) {
  RpcBinding* binding = Bind(2);
  std::string trace;
  const auto changes = [&](const char* who) {
    testing::internal::CaptureStderr();
    RpcTrace::SetLevel(3);
    const std::string before = binding->sessionKey()->key();
    for (int i = 0; i < 10; ++i) EXPECT_EQ(Call(binding, 1000), 0) << who;
    const std::string after = binding->sessionKey()->key();
    for (int i = 0; i < 10; ++i) EXPECT_EQ(Call(binding, 1000), 0) << who;
    EXPECT_EQ(binding->sessionKey()->key(), after) << who << " does it once";
    RpcTrace::SetLevel(0);
    trace = testing::internal::GetCapturedStderr();
    EXPECT_EQ(trace.find("hanging session key") != trace.npos, before != after) << who;
    EXPECT_EQ(trace.find("hanging session key"), trace.rfind("hanging session key")) << who;
    return before != after;
  };
  EXPECT_EQ(Call(binding), 0);
  EXPECT_FALSE(changes("nobody"));
  node_.RenewSessionKeys();
  EXPECT_TRUE(changes("the server"));
  EXPECT_NE(trace.find("Got new session key, changing session key for 127.0.0.1:"), trace.npos);

  node_.Inject(SecureServerProgramId, ChallengeResponseProc,
               {.forge = Change<AuthenticationResp>(
                    [](AuthenticationResp* answer) { answer->set_exchangeresponse(true); })});
  RpcThr::CloseBinding(binding);
  EXPECT_EQ(Call(binding), 0);
  EXPECT_FALSE(changes("nobody"));
  OnRpcThread([&] { binding->session()->MakeKeyDue(); });
  EXPECT_TRUE(changes("the client"));
  EXPECT_NE(trace.find(" Changing session key for 127.0.0.1:"), trace.npos);
  EXPECT_TRUE(node_.Complaints().empty());
}

// The key changes while calls are under way, first renewed by the server and then by the client.
TEST_F(SecureBindingTest, CallsGoOnWhileTheKeyChanges) {
  RpcBinding* binding = Bind(2);
  for (const bool clientRenews : {false, true}) {
    node_.Inject(SecureServerProgramId, ChallengeResponseProc,
                 {.forge = Change<AuthenticationResp>([=](AuthenticationResp* answer) {
                    answer->set_exchangeresponse(clientRenews);
                  })});
    RpcThr::CloseBinding(binding);
    EXPECT_EQ(Call(binding), 0);
    const std::string before = binding->sessionKey()->key();
    std::atomic<int> calls{0}, failures{0};
    std::vector<std::thread> callers;
    for (int i = 0; i < 8; ++i) {
      callers.emplace_back([&] {
        GetattrRequest request;
        request.mutable_node()->set_cinum(5);
        GetattrResponse reply;
        while (++calls < 1000) {
          failures +=
              RpcThr::SendRequest(binding, FileServerProgramId, GetattrProc, &request, &reply) != 0;
        }
      });
    }
    while (calls < 100) std::this_thread::yield();
    if (clientRenews) {
      OnRpcThread([&] { binding->session()->MakeKeyDue(); });
    } else {
      node_.RenewSessionKeys();
    }
    for (std::thread& caller : callers) caller.join();
    EXPECT_EQ(failures, 0) << clientRenews;
    // The calls may all have ended before the side that renews the key proposed another.
    for (int more = 0; more < 1000 && binding->sessionKey()->key() == before; ++more) {
      EXPECT_EQ(Call(binding), 0);
    }
    EXPECT_NE(binding->sessionKey()->key(), before) << clientRenews;
  }
  EXPECT_TRUE(node_.Complaints().empty());
}

}  // namespace
}  // namespace vorl::fs
