#include <gtest/gtest.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/cluster/ticket.h"
#include "testing/cluster/wire.h"

namespace vorl::fs {
namespace {

constexpr uint32_t Ips[] = {0x7f000001, 0x7f000002};
const int MyUid = getuid() + 1;
const std::string ClusterKeyBytes(32, 's');

enum Procedure { Echo = 1, BlacklistMe = 2, CallPlainCluster = 20 };

void JoinCluster() {
  ParseClusterOptions("secure", "secure=true");
  SetClusterConfParsingDone();
  setenv("VORL_TICKETFILE_LOCATION", "/nonexistent", 1);
}

// Another process. It answers whom it takes the caller for, and his data.
void Serve(int tell) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  JoinCluster();
  Key key;
  key.set_key(ClusterKeyBytes);
  Security::GetSecurityInstance()->keyStore().SetKey(ServerKey, key);
  RpcThr::ExportProgram(TestProgramId);
  const int port = RpcThr::Initialize({.clusterName = "secure"});
  if (write(tell, &port, sizeof port) != sizeof port) _exit(1);
  for (;;) {
    RpcCallContext* ctx = RpcThr::FetchNewCall();
    std::string data(ctx->dataLen, ' ');
    const iovec place = {data.data(), data.size()};
    GetattrResponse reply;
    const uint32_t uid = ctx->creds.uid();
    reply.set_status(ctx->validCreds ? uid : 0);
    if (ctx->procedureId == BlacklistMe) {
      const uint64_t now = Clock::Get().WallMillis();
      RpcBinding::BlacklistUsersAndCloseConnections(&uid, &now, 1, false);
    }
    if (ctx->procedureId == CallPlainCluster) {
      RpcBinding* out = RpcBinding::GetBindingTo(1, Ips, 1, "plain");
      reply.set_status(RpcThr::SendRequest(out, TestProgramId, Echo, nullptr, 0, nullptr, &reply));
    }
    RpcThr::GetData(ctx, 1, &place);
    RpcThr::SendReply(ctx, &reply, 1, &place);
  }
}

// A client of the test's own, who can do wrong.
class Stranger {
 public:
  Stranger(int port, const std::vector<std::string>& keys, uint32_t from = INADDR_ANY)
      : keys_(keys), wire_(Connect(port, from), [this](const std::string&) { return keys_; }) {}

  static standin::Frame Request(int program, int procedure) {
    static int calls = 0;
    standin::Frame frame;
    frame.header.set_version(1);
    frame.header.set_epoch(1);
    frame.header.set_program_proc(program << 16 | procedure);
    frame.header.set_sequence(++calls);
    frame.header.set_callid(calls);
    frame.header.set_request(true);
    frame.header.set_connid(calls);
    return frame;
  }

  // 0 for a reply, else why there is none.
  int Ask(const standin::Frame& request, standin::Frame* reply) {
    wire_.Write(request);
    if (!wire_.ReadReply(reply)) return ECONNRESET;
    const uint32_t procedure = reply->header.program_proc();
    return procedure >> 16 != 1 ? 0 : (procedure & 0xffff) == 3 ? InvalidTicket : ENOSYS;
  }
  int Ask(const standin::Frame& request) {
    standin::Frame reply;
    return Ask(request, &reply);
  }
  // What replies may be encrypted with from now on, too.
  void Learn(const std::string& key) { keys_.push_back(key); }

 private:
  static int Connect(int port, uint32_t from) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(from);
    const int sock = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(bind(sock, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(sock, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    return sock;
  }

  std::vector<std::string> keys_;
  standin::Wire wire_;
};

class SecurePairTest : public testing::Test {
 protected:
  // Before this process has any threads.
  static void SetUpTestSuite() {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    server_ = fork();
    if (server_ == 0) Serve(ends[1]);
    ASSERT_EQ(read(ends[0], &port_, sizeof port_), static_cast<ssize_t>(sizeof port_));
    JoinCluster();
    ASSERT_GT(RpcThr::Initialize(), 0);
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(ServerKey, "secure",
                                                                         MakeTicket(MyUid));
  }
  static void TearDownTestSuite() {
    kill(server_, SIGKILL);
    waitpid(server_, nullptr, 0);
  }

  static TicketAndKey MakeTicket(uint32_t uid, const std::string& serverKey = ClusterKeyBytes) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    return standin::MakeTicket(ticket, serverKey);
  }

  static TicketAndKey MakeTicketFor(uint32_t ip) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(MyUid);
    ticket.add_ips(ip);
    return standin::MakeTicket(ticket, ClusterKeyBytes);
  }

  // The first frame of a connection that opens a session.
  static standin::Frame Challenge(const TicketAndKey& ticket) {
    standin::Frame frame = Stranger::Request(SecureServerProgramId, ChallengeResponseProc);
    AuthenticationReq request;
    request.set_challenge(~uint64_t{0});
    frame.message = request.SerializeAsString();
    frame.ticket = ticket.encryptedticket();
    frame.key = ticket.userkey().key();
    return frame;
  }

  static int Call(RpcBinding* binding, size_t size) {
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    GetattrResponse reply;
    std::string out(size, 'o'), in(size, ' ');
    const iovec from = {out.data(), size}, to = {in.data(), size};
    const int err =
        RpcThr::SendRequest(binding, TestProgramId, Echo, &request, 1, &from, &reply, 1, &to);
    return err ? err : reply.status() == MyUid && in == out ? 0 : -1;
  }

  static inline pid_t server_;
  static inline int port_;
};

TEST_F(SecurePairTest, KnowsTheCallerOnAllConnections) {
  RpcBinding* binding = RpcBinding::GetBindingTo(2, Ips, port_, "secure");
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Call(binding, i * 1000), 0) << i;
  RpcThr::CloseBinding(binding);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Call(binding, i * 1000), 0) << i;
}

TEST_F(SecurePairTest, ASecureProcessCallsNobodyInClear) {
  GetattrResponse reply;
  EXPECT_EQ(RpcThr::SendRequest(RpcBinding::GetBindingTo(1, Ips, port_, "secure"), TestProgramId,
                                CallPlainCluster, nullptr, 0, nullptr, &reply),
            0);
  EXPECT_EQ(reply.status(), NoTicket);
}

TEST_F(SecurePairTest, LetsNobodyInWithoutTicketAndKey) {
  const TicketAndKey mine = MakeTicket(MyUid), other = MakeTicket(2000);
  const std::string userKey = mine.userkey().key(), wrongKey(32, 'w');

  Stranger opener(port_, {userKey});
  standin::Frame answer;
  ASSERT_EQ(opener.Ask(Challenge(mine), &answer), 0);
  AuthenticationResp response;
  ASSERT_TRUE(response.ParseFromString(answer.message));
  EXPECT_EQ(response.challengeresponse(), 0) << "wraps";
  const std::string sessionKey = response.sessionkey().key();
  ASSERT_EQ(sessionKey.size(), 32u);

  const auto call = [&](const TicketAndKey& ticket, const std::string& key) {
    standin::Frame frame = Stranger::Request(TestProgramId, Echo);
    frame.ticket = ticket.encryptedticket();
    frame.key = ticket.userkey().key();
    if (!key.empty()) frame.header.mutable_sessionkey()->set_key(key);
    return frame;
  };
  const auto change = [](standin::Frame frame, const std::function<void(standin::Frame*)>& how) {
    how(&frame);
    return frame;
  };
  Ticket expired;
  expired.mutable_usercreds()->set_uid(MyUid);
  expired.set_expirytime(1);
  const struct {
    const char* what;
    standin::Frame first;
    int code;
  } kCases[] = {
      {"ticket and session key", call(mine, sessionKey), 0},
      {"no session key", call(mine, ""), ECONNRESET},
      {"another session key", call(mine, wrongKey), ECONNRESET},
      {"another user's session key", call(other, sessionKey), ECONNRESET},
      {"the session key alone",
       change(Stranger::Request(TestProgramId, Echo),
              [&](auto* frame) { frame->key = sessionKey; }),
       ECONNRESET},
      {"in clear", Stranger::Request(TestProgramId, Echo), ECONNRESET},
      {"a challenge in clear", Stranger::Request(SecureServerProgramId, 1), ECONNRESET},
      {"a ticket of another cluster", Challenge(MakeTicket(MyUid, wrongKey)), InvalidTicket},
      {"an expired ticket", Challenge(standin::MakeTicket(expired, ClusterKeyBytes)),
       InvalidTicket},
      {"a challenge from another address", Challenge(MakeTicketFor(0x0a000001)), InvalidTicket},
      {"a call from another address", call(MakeTicketFor(0x0a000001), sessionKey), InvalidTicket},
      {"a call from the ticket's address", call(MakeTicketFor(Ips[0]), sessionKey), 0},
      {"no ticket at all", change(Challenge(mine), [](auto* frame) { frame->ticket = "t"; }),
       InvalidTicket},
      {"a ticket without its user key",
       change(Challenge(mine), [&](auto* frame) { frame->key = wrongKey; }), InvalidTicket},
      {"a challenge without the number",
       change(Challenge(mine), [](auto* frame) { frame->message.clear(); }), InvalidTicket},
      {"administration by another user",
       change(call(mine, sessionKey),
              [](auto* frame) {
                frame->header.set_program_proc(RpcAdminServerProgramId << 16 | TraceLevelProc);
              }),
       ENOSYS},
      {"an unknown procedure",
       change(call(mine, sessionKey),
              [](auto* frame) { frame->header.set_program_proc(SecureServerProgramId << 16 | 3); }),
       ENOSYS},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Stranger(port_, {userKey, sessionKey}).Ask(c.first), c.code) << c.what;
  }
  EXPECT_EQ(Call(RpcBinding::GetBindingTo(1, Ips, port_, "secure"), 10), 0) << "it lives on";
}

// Somebody on the way has recorded a connection, and ended it.
TEST_F(SecurePairTest, ClosedConnectionsCantBeReplayed) {
  const TicketAndKey mine = MakeTicket(MyUid);
  Stranger first(port_, {mine.userkey().key()});
  standin::Frame answer;
  ASSERT_EQ(first.Ask(Challenge(mine), &answer), 0);
  AuthenticationResp response;
  ASSERT_TRUE(response.ParseFromString(answer.message));
  const std::string sessionKey = response.sessionkey().key();

  standin::Frame recorded = Stranger::Request(TestProgramId, Echo);
  recorded.ticket = mine.encryptedticket();
  recorded.key = mine.userkey().key();
  recorded.header.mutable_sessionkey()->set_key(sessionKey);
  Stranger second(port_, {sessionKey});
  EXPECT_EQ(second.Ask(recorded), 0);
  EXPECT_EQ(second.Ask(Stranger::Request(TestProgramId, Echo)), ECONNRESET) << "in clear";
  EXPECT_EQ(Stranger(port_, {sessionKey}).Ask(recorded), ECONNRESET);

  for (uint32_t from = Ips[0] + 10; from < Ips[0] + 30; ++from) {
    EXPECT_EQ(Stranger(port_, {sessionKey}, from).Ask(recorded), ECONNRESET);
  }
  recorded.header.set_connid(recorded.header.connid() + 1000);
  EXPECT_EQ(Stranger(port_, {sessionKey}, Ips[1]).Ask(recorded), 0) << "they took no places";
}

TEST_F(SecurePairTest, BlacklistedUsersAreThrownOut) {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(3000);
  ticket.set_isexternal(true);
  ticket.set_creationtimesec(1);
  const TicketAndKey old = standin::MakeTicket(ticket, ClusterKeyBytes);
  Stranger peer(port_, {old.userkey().key()});
  standin::Frame opening = Challenge(old), reply;
  ASSERT_EQ(peer.Ask(opening, &reply), 0);
  AuthenticationResp response;
  ASSERT_TRUE(response.ParseFromString(reply.message));
  const auto call = [&](int procedure) {
    standin::Frame frame = Stranger::Request(TestProgramId, procedure);
    frame.header.set_connid(opening.header.connid());
    frame.key = response.sessionkey().key();
    return frame;
  };
  peer.Learn(response.sessionkey().key());
  EXPECT_EQ(peer.Ask(call(Echo)), 0);
  peer.Ask(call(BlacklistMe));
  EXPECT_EQ(peer.Ask(call(Echo)), ECONNRESET);
  EXPECT_EQ(Stranger(port_, {old.userkey().key()}).Ask(Challenge(old)), InvalidTicket);
}

TEST_F(SecurePairTest, SessionsCantBeTakenOver) {
  const TicketAndKey mine = MakeTicket(MyUid);
  const std::string userKey = mine.userkey().key(), next(32, 'n');
  const auto refresh = [](const TicketAndKey& ticket) {
    standin::Frame frame = Stranger::Request(SecureServerProgramId, RefreshTicketProc);
    RefreshTicketReq request;
    request.set_encryptedticket(ticket.encryptedticket());
    frame.message = request.SerializeAsString();
    return frame;
  };
  standin::Frame again = Stranger::Request(TestProgramId, Echo);
  again.header.set_sequence(1);
  standin::Frame challenge = Challenge(mine);
  challenge.ticket.clear();
  standin::Frame secondTicket = Stranger::Request(TestProgramId, Echo);
  secondTicket.ticket = mine.encryptedticket();
  standin::Frame proposal = Stranger::Request(TestProgramId, Echo);
  proposal.header.mutable_nextsessionkey()->set_key(next);
  proposal.header.set_keynum(0);
  standin::Frame shortProposal = proposal;
  shortProposal.header.mutable_nextsessionkey()->set_key("short");
  const struct {
    const char* what;
    standin::Frame frame;
    int connection;  // 0: the right one
    int code;
    int status;
    bool newKey;
  } kCases[] = {
      {"a call", Stranger::Request(TestProgramId, Echo), 0, 0, MyUid, false},
      {"a call from before", again, 0, ECONNRESET, 0, false},
      {"a call of another connection", Stranger::Request(TestProgramId, Echo), 77, ECONNRESET, 0,
       false},
      {"a challenge without a ticket", challenge, 0, InvalidTicket, 0, false},
      {"another ticket in mid-session", secondTicket, 0, ECONNRESET, 0, false},
      {"a newer ticket", refresh(MakeTicket(MyUid)), 0, 0, 0, false},
      {"a ticket of another user", refresh(MakeTicket(2000)), 0, 0, EINVAL, false},
      {"a ticket for this address", refresh(MakeTicketFor(Ips[0])), 0, 0, 0, false},
      {"a ticket for another address", refresh(MakeTicketFor(0x0a000001)), 0, 0, EINVAL, false},
      {"no ticket", refresh({}), 0, 0, EINVAL, false},
      {"another key", proposal, 0, 0, MyUid, true},
      {"a key that is none", shortProposal, 0, 0, MyUid, false},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    std::string sessionKey;
    Stranger peer(port_, {userKey});
    standin::Frame reply, opening = Challenge(mine);
    ASSERT_EQ(peer.Ask(opening, &reply), 0);
    AuthenticationResp response;
    ASSERT_TRUE(response.ParseFromString(reply.message));
    peer.Learn(response.sessionkey().key());
    peer.Learn(next);

    standin::Frame frame = c.frame;
    frame.key = response.sessionkey().key();
    frame.header.set_connid(c.connection ? c.connection : opening.header.connid());
    if (frame.header.sequence() != 1) frame.header.set_sequence(opening.header.sequence() + 1);
    EXPECT_EQ(peer.Ask(frame, &reply), c.code);
    if (c.code) continue;
    GetattrResponse status;
    ASSERT_TRUE(status.ParseFromString(reply.message));
    EXPECT_EQ(status.status(), c.status);
    EXPECT_EQ(reply.key, c.newKey ? next : frame.key);
  }
}

}  // namespace
}  // namespace vorl::fs
