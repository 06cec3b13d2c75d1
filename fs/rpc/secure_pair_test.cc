/*
 * Tests the RPC layer of a secure cluster with two processes: a forked server that answers test
 * procedures, and the test process that calls it. Some tests go through the regular client in
 * RpcThr. Others write single frames with chosen tickets, keys, sequence numbers and connection
 * ids, and check whether the server replies, sends an error or closes the connection. The fixture
 * forks first, reads the server's port from a pipe and only then starts its own RPC threads. One
 * server lasts for the whole suite, so its clock, its blacklist and its sessions carry over from
 * one test to the next.
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <new>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/security_helper.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/ticket.h"
#include "testing/cluster/wire.h"

// There is no memory to encrypt a message of this length.
constexpr size_t Unaffordable = 77'000;

// Replaces the nothrow array form for the whole program, and so in both processes. Sizes from
// 77,000 to 77,999 fail, which leaves room for what encryption may add to the message. Other sizes
// go to the throwing form; if that throws, noexcept ends the process.
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  return size >= Unaffordable && size < Unaffordable + 1000 ? nullptr : operator new[](size);
}

namespace vorl::fs {
namespace {

constexpr uint32_t Ips[] = {0x7f000001, 0x7f000002};
// Must differ from the uid that the server runs as, because that user may act for others. The
// server is forked and has the same getuid().
const int MyUid = getuid() + 1;
// The server keeps these bytes as its key, and the tests seal their tickets with them. A ticket
// sealed with other bytes is refused.
const std::string ClusterKeyBytes(32, 's');

// The low 16 bits of program_proc. Serve does what the name says and then, except for
// AnswerTooMuch, goes on to the common reply.
enum Procedure {
  Echo = 1,
  BlacklistMe,
  HearThatIAmBlacklisted,  // from the location service
  TellMyPort,
  MakeMyKeyDue,
  PassAnHour,
  GoBackAnHour,
  CallPlainCluster,
  TellMyTicketsAge,
  AnswerTooMuch,
  TellWhetherIMayActForOthers,
};

// Each process calls this for itself after the fork, since options parsed in one don't reach the
// other.
void JoinCluster() {
  ParseClusterOptions("secure", "secure=true");
  SetClusterConfParsingDone();
  setenv("VORL_TICKETFILE_LOCATION", "/nonexistent", 1);
}

void FetchServerKeyWithBlacklisted(uint32_t uid, uint64_t millis) {
  standin::Cluster cluster({.name = "far", .secure = true, .serverKey = ClusterKeyBytes});
  ParseClusterOptions("far", "secure=true");
  // The changed reply must be in place before the fetch below asks for it.
  cluster.rada().Inject(RadaProgramId, rada::GetServerKeyProc,
                        {.forge = standin::Change<rada::GetServerKeyResponse>([=](auto* reply) {
                           rada::BlacklistedAeMsg* const user = reply->add_blacklistedaes();
                           user->set_id(uid);
                           user->set_blacklisttime(millis);
                         })});
  RpcBinding* const rada = RpcBinding::GetBindingTo(1, Ips, cluster.rada().port(), "far");
  SecurityHelper::PopulateVorlServerKeyAwait(&rada, 1, "far");
}

// The server, which is another process. It answers with the uid that it takes the caller for, and
// with the caller's data.
void Serve(int tell) {
  // The loop below has no end, so without this the server would outlive a test process that dies
  // before TearDownTestSuite.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // Exists in the server only: PassAnHour moves the server's time and leaves the clock of the test
  // process alone.
  ManualClock clock(Clock::Get().WallMillis());
  JoinCluster();
  Key key;
  key.set_key(ClusterKeyBytes);
  // Both types get the same bytes, so the server can open tickets of either type; what the holder
  // may do then depends on the type.
  for (const ServerKeyType type : {ServerKey, ClusterKey}) {
    Security::GetSecurityInstance()->keyStore().SetKey(type, key);
  }
  RpcThr::ExportProgram(TestProgramId);
  const int port = RpcThr::Initialize({.clusterName = "secure"});
  // The parent waits in read() for this number, so it can't connect too early. On failure _exit
  // leaves without running the exit handlers copied from the test process.
  if (write(tell, &port, sizeof port) != sizeof port) _exit(1);
  for (;;) {
    RpcCallContext* ctx = RpcThr::FetchNewCall();
    std::string data(ctx->dataLen, ' ');
    const iovec place = {data.data(), data.size()};
    GetattrResponse reply;
    const uint32_t uid = ctx->creds.uid();
    reply.set_status(ctx->validCreds ? uid : 0);
    // Taken before any procedure acts, so it is both the time of the blacklisting and the base
    // from which the clock is moved.
    const uint64_t now = clock.WallMillis();
    if (ctx->procedureId == BlacklistMe) {
      RpcBinding::BlacklistUsersAndCloseConnections(&uid, &now, 1, false);
    }
    if (ctx->procedureId == HearThatIAmBlacklisted) FetchServerKeyWithBlacklisted(uid, now);
    // Replaces the uid in the status with 0 or 1.
    if (ctx->procedureId == TellWhetherIMayActForOthers) reply.set_status(ctx->allowImpersonation);
    if (ctx->procedureId == TellMyPort) reply.set_status(ctx->binding->port_);
    if (ctx->procedureId == TellMyTicketsAge) {
      reply.set_status(ctx->binding->peerTicket()->ticket().creationtimesec());
    }
    // The request's cid is the wanted length. The message is raw bytes and no GetattrResponse, and
    // the call's data stays unread. The string gets its memory from plain operator new, so a
    // message of 77,000 bytes can be built and only nothrow array allocations of about that size
    // fail.
    if (ctx->procedureId == AnswerTooMuch) {
      GetattrRequest request;
      ctx->ParseRequest(&request);
      std::string message(request.node().cid(), 'm');
      const iovec all = {message.data(), message.size()};
      RpcThr::SendReply(ctx, nullptr, 1, &all);
      continue;
    }
    if (ctx->procedureId == MakeMyKeyDue) ctx->binding->session()->MakeKeyDue();
    // An hour in milliseconds. The reply to this call goes out when the clock has already moved.
    if (ctx->procedureId == PassAnHour) clock.SetWallMillis(now + 3'600'000);
    if (ctx->procedureId == GoBackAnHour) clock.SetWallMillis(now - 3'600'000);
    if (ctx->procedureId == CallPlainCluster) {
      // Nobody has given options or a ticket for "plain". The error of this inner call travels
      // back as the status of the outer one, which itself succeeds.
      RpcBinding* out = RpcBinding::GetBindingTo(1, Ips, 1, "plain");
      reply.set_status(RpcThr::SendRequest(out, TestProgramId, Echo, nullptr, &reply));
    }
    // Fills the buffer that the next line sends back, so the order matters.
    RpcThr::GetData(ctx, 1, &place);
    RpcThr::SendReply(ctx, &reply, 1, &place);
  }
}

// A client that writes its frames itself, so it can break the rules.
class Stranger {
 public:
  // The wire asks for the keys through this object, so it can find keys that Learn adds later. The
  // captured pointer also means that a Stranger must stay where it was built. With INADDR_ANY the
  // kernel picks the source address.
  Stranger(int port, const std::vector<std::string>& keys, uint32_t from = INADDR_ANY)
      : keys_(keys), wire_(Connect(port, from), [this](const std::string&) { return keys_; }) {}

  // One counter serves all strangers and gives sequence, call id and connection id the same
  // number, so a later frame has a higher sequence than an earlier one. Frames that continue a
  // connection must have their connid set back to that of its first frame. No ticket or key is set
  // here, so the frame goes in clear unless the caller adds them.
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
    // The server closed the connection without a word, or sent something that can't be read as a
    // reply.
    if (!wire_.ReadReply(reply)) return ECONNRESET;
    const uint32_t procedure = reply->header.program_proc();
    // Errors come as frames of program 1. For example, 0x10003 is program 1, procedure 3, and
    // gives InvalidTicket; another procedure of program 1 gives ENOSYS.
    return procedure >> 16 != 1 ? 0 : (procedure & 0xffff) == 3 ? InvalidTicket : ENOSYS;
  }
  int Ask(const standin::Frame& request) {
    standin::Frame reply;
    return Ask(request, &reply);
  }
  // From now on replies may be encrypted with this key too.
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

  // Declared before wire_, so it is built before the wire can ask for it and destroyed after it.
  std::vector<std::string> keys_;
  standin::Wire wire_;
};

// The tests share one server. A test that changes its state has to undo that, as with
// GoBackAnHour, or use uids of its own, as the blacklist test does.
class SecurePairTest : public testing::Test {
 protected:
  // Forks the server before this process has any threads.
  static void SetUpTestSuite() {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    server_ = fork();
    // Serve doesn't return: it loops until it is killed, or leaves with _exit. So the child never
    // gets to the tests.
    if (server_ == 0) Serve(ends[1]);
    ASSERT_EQ(read(ends[0], &port_, sizeof port_), static_cast<ssize_t>(sizeof port_));
    JoinCluster();
    ASSERT_GT(RpcThr::Initialize(), 0);
    // The ticket for calls through RpcThr. Its uid is the one that the static Call() expects back.
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(ServerKey, "secure",
                                                                         MakeTicket(MyUid));
  }
  static void TearDownTestSuite() {
    // Nothing else ends the server's loop; waitpid then reaps it.
    kill(server_, SIGKILL);
    waitpid(server_, nullptr, 0);
  }

  static TicketAndKey MakeTicket(uint32_t uid, const std::string& serverKey = ClusterKeyBytes) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    return standin::MakeTicket(ticket, serverKey);
  }

  // The ticket is good only for callers from this address, given in host byte order like Ips.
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
    // The server answers with the challenge plus one, so the highest number also tests the
    // overflow: the answer is 0.
    request.set_challenge(~uint64_t{0});
    frame.message = request.SerializeAsString();
    frame.ticket = ticket.encryptedticket();
    frame.key = ticket.userkey().key();
    return frame;
  }

  // A client that has a session, with one connection.
  class Member {
   public:
    // Sends the challenge under the ticket's user key and takes the session key from the reply.
    // Later replies come under that session key, so the peer has to learn it before the first
    // Call.
    explicit Member(const Ticket& ticket, ServerKeyType keyType = ServerKey)
        : ticket_(standin::MakeTicket(ticket, ClusterKeyBytes, keyType)),
          peer_(port_, {ticket_.userkey().key()}) {
      standin::Frame opening = Challenge(ticket_), reply;
      EXPECT_EQ(peer_.Ask(opening, &reply), 0);
      AuthenticationResp response;
      EXPECT_TRUE(response.ParseFromString(reply.message));
      // Later frames on this connection must carry the same id; the server cuts the connection
      // over another one.
      connId_ = opening.header.connid();
      sessionKey_ = response.sessionkey().key();
      peer_.Learn(sessionKey_);
    }

    // Sends under the session key and without a ticket, since a second ticket in mid-session ends
    // the connection. The reply stays in reply_ for status(), which makes sense only after a Call
    // that returned 0.
    int Call(int procedure, int program = TestProgramId, const std::string& message = "") {
      standin::Frame frame = Stranger::Request(program, procedure);
      frame.header.set_connid(connId_);
      frame.key = sessionKey_;
      frame.message = message;
      return peer_.Ask(frame, &reply_);
    }

    // The status in the last reply.
    int status() const {
      GetattrResponse response;
      EXPECT_TRUE(response.ParseFromString(reply_.message));
      return response.status();
    }

    // The first frame of a further connection.
    standin::Frame Join() const {
      // Shows the ticket under its user key and names the session by its key in the header. The
      // connid is a fresh one from Request. Tests keep the frame to send it twice.
      standin::Frame frame = Stranger::Request(TestProgramId, Echo);
      frame.ticket = ticket_.encryptedticket();
      frame.key = ticket_.userkey().key();
      frame.header.mutable_sessionkey()->set_key(sessionKey_);
      return frame;
    }

    const TicketAndKey& ticket() const { return ticket_; }

   private:
    // Declared before peer_, whose initializer takes the user key from it.
    const TicketAndKey ticket_;
    Stranger peer_;
    uint32_t connId_;
    std::string sessionKey_;
    standin::Frame reply_;
  };

  // Goes through the regular client. Returns the RPC error if there is one, 0 if the server saw
  // MyUid and echoed the data, else -1. The reply buffer starts as blanks and the data is all 'o',
  // so an echo that never arrived shows, except at size 0.
  static int Call(RpcBinding* binding, size_t size) {
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    GetattrResponse reply;
    std::string out(size, 'o'), in(size, ' ');
    const iovec from = {out.data(), size}, to = {in.data(), size};
    const int err = RpcThr::SendRequest(binding, TestProgramId, Echo, &request, &reply,
                                        {.data = {&from, 1}, .replyData = {&to, 1}});
    return err ? err : reply.status() == MyUid && in == out ? 0 : -1;
  }

  static inline pid_t server_;
  static inline int port_;
};

TEST_F(SecurePairTest, KnowsTheCallerOnAllConnections) {
  RpcBinding* binding = RpcBinding::GetBindingTo(2, Ips, port_, "secure");
  // Sizes run from 0 to 19,000 bytes. After CloseBinding the same binding must connect and prove
  // itself anew.
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Call(binding, i * 1000), 0) << i;
  RpcThr::CloseBinding(binding);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Call(binding, i * 1000), 0) << i;
}

TEST_F(SecurePairTest, KnowsWhereTheCallerListens) {
  const std::vector<uint32_t>& ips = HostAddresses::Get().local;
  if (ips.empty()) GTEST_SKIP() << "this host has loopback addresses only";
  RpcBinding* binding =
      RpcBinding::GetBindingTo(1, ips.data(), port_, "secure", {.listenPort = 4711});
  GetattrResponse reply;
  EXPECT_EQ(RpcThr::SendRequest(binding, TestProgramId, TellMyPort, nullptr, &reply), 0);
  EXPECT_EQ(reply.status(), 4711);
}

TEST_F(SecurePairTest, ASecureProcessCallsNobodyInClear) {
  GetattrResponse reply;
  EXPECT_EQ(RpcThr::SendRequest(RpcBinding::GetBindingTo(1, Ips, port_, "secure"), TestProgramId,
                                CallPlainCluster, nullptr, &reply),
            0);
  // The error must be the missing ticket and not a failed connection to port 1.
  EXPECT_EQ(reply.status(), NoTicket);
}

TEST_F(SecurePairTest, LetsNobodyInWithoutTicketAndKey) {
  const TicketAndKey mine = MakeTicket(MyUid), other = MakeTicket(2000);
  const std::string userKey = mine.userkey().key(), wrongKey(32, 'w');

  // Stays in scope to the end of the test, so the session whose key the cases use keeps its first
  // connection.
  Stranger opener(port_, {userKey});
  standin::Frame answer;
  ASSERT_EQ(opener.Ask(Challenge(mine), &answer), 0);
  AuthenticationResp response;
  ASSERT_TRUE(response.ParseFromString(answer.message));
  EXPECT_EQ(response.challengeresponse(), 0) << "wraps";
  const std::string sessionKey = response.sessionkey().key();
  ASSERT_EQ(sessionKey.size(), 32u);

  // The first frame of a further connection. An empty key leaves the session key out of the
  // header.
  const auto call = [&](const TicketAndKey& ticket, const std::string& key) {
    standin::Frame frame = Stranger::Request(TestProgramId, Echo);
    frame.ticket = ticket.encryptedticket();
    frame.key = ticket.userkey().key();
    if (!key.empty()) frame.header.mutable_sessionkey()->set_key(key);
    return frame;
  };
  // Takes the frame by value, so each case alters its own copy.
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
      {"a ticket that names nobody", Challenge(standin::MakeTicket({}, ClusterKeyBytes)),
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

// Somebody between client and server has recorded a connection and cut it.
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
  // Knows only the session key: the reply to a joining frame comes under that one, although the
  // frame itself goes under the user key.
  Stranger second(port_, {sessionKey});
  EXPECT_EQ(second.Ask(recorded), 0);
  // The server cuts the connection over this frame, so the replays below meet a connection that
  // has ended.
  EXPECT_EQ(second.Ask(Stranger::Request(TestProgramId, Echo)), ECONNRESET) << "in clear";
  EXPECT_EQ(Stranger(port_, {sessionKey}).Ask(recorded), ECONNRESET);

  for (uint32_t from = Ips[0] + 10; from < Ips[0] + 30; ++from) {
    EXPECT_EQ(Stranger(port_, {sessionKey}, from).Ask(recorded), ECONNRESET);
  }
  // Beyond the ids that Request has given out so far, so this is a new connection and no replay.
  // It comes from an address not used in this test and must still find room in the session after
  // the twenty refusals.
  recorded.header.set_connid(recorded.header.connid() + 1000);
  EXPECT_EQ(Stranger(port_, {sessionKey}, Ips[1]).Ask(recorded), 0) << "they took no places";
}

TEST_F(SecurePairTest, AReplayBringsNoOlderTicketBack) {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(MyUid);
  ticket.set_creationtimesec(1);
  Member member(ticket);
  const standin::Frame recorded = member.Join();
  const std::string& sessionKey = recorded.header.sessionkey().key();
  // Accepted once, so the refusal further down comes from the repetition and not from a faulty
  // frame.
  EXPECT_EQ(Stranger(port_, {sessionKey}).Ask(recorded), 0);
  ticket.set_creationtimesec(2);
  RefreshTicketReq renewal;
  renewal.set_encryptedticket(standin::MakeTicket(ticket, ClusterKeyBytes).encryptedticket());
  EXPECT_EQ(member.Call(RefreshTicketProc, SecureServerProgramId, renewal.SerializeAsString()), 0);

  EXPECT_EQ(Stranger(port_, {sessionKey}).Ask(recorded), ECONNRESET);
  // The session must still hold the renewed ticket, created at 2, and not the recorded one,
  // created at 1.
  ASSERT_EQ(member.Call(TellMyTicketsAge), 0);
  EXPECT_EQ(member.status(), 2);
}

TEST_F(SecurePairTest, FewMayActForOthers) {
  const struct {
    const char* what;
    uint32_t uid;
    bool isAllowed;
    ServerKeyType keyType;
    int mayAct;
  } kCases[] = {
      {"any user", 1234, false, ServerKey, 0},
      {"one whose ticket says so", 1234, true, ServerKey, 1},
      {"a service of the cluster", 1234, false, ClusterKey, 1},
      {"the user that the server runs as", getuid(), false, ServerKey, 1},
  };
  for (const auto& c : kCases) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(c.uid);
    ticket.set_canuserimpersonate(c.isAllowed);
    Member member(ticket, c.keyType);
    ASSERT_EQ(member.Call(TellWhetherIMayActForOthers), 0) << c.what;
    EXPECT_EQ(member.status(), c.mayAct) << c.what;
  }
}

TEST_F(SecurePairTest, NobodyWaitsForAnAnswerThatCantBeEncrypted) {
  RpcBinding* binding = RpcBinding::GetBindingTo(1, Ips, port_, "secure");
  GetattrRequest request;
  GetattrResponse reply;
  char unread[10] = {};
  const iovec data = {unread, sizeof unread};
  // The first length meets the failing operator new[] in the server, the second is the longest
  // message. Either way the caller must get an error soon instead of waiting for a reply.
  for (const size_t length : {Unaffordable, size_t{MaxMsgLen}}) {
    request.mutable_node()->set_cid(length);
    EXPECT_EQ(RpcThr::SendRequest(binding, TestProgramId, AnswerTooMuch, &request, &reply,
                                  {.data = {&data, 1}}),
              ECONNRESET)
        << length;
  }
  // The failures cost a connection but not the binding, which serves the next call.
  EXPECT_EQ(Call(binding, 10), 0);
}

TEST_F(SecurePairTest, BlacklistedUsersAreThrownOut) {
  const auto ticketOf = [](uint32_t uid, bool isExternal, uint64_t created) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    ticket.set_isexternal(isExternal);
    ticket.set_creationtimesec(created);
    return ticket;
  };
  for (const Procedure how : {BlacklistMe, HearThatIAmBlacklisted}) {
    SCOPED_TRACE(how);
    // 3002 and 3003, so the second round doesn't meet users blacklisted in the first. Uid 3000 is
    // blacklisted in neither.
    const uint32_t uid = 3000 + how;
    // Only external users with this uid and a ticket from before the blacklisting are thrown out,
    // in all their sessions. The others differ in one point each: another uid, a ticket that isn't
    // external, or a creation time of 2^40 seconds, far after the blacklisting.
    Member user(ticketOf(uid, true, 1)), elsewhere(ticketOf(uid, true, 2));
    Member other(ticketOf(3000, true, 1)), server(ticketOf(uid, false, 1));
    Member later(ticketOf(uid, true, uint64_t{1} << 40));
    EXPECT_EQ(user.Call(Echo), 0);
    // The result is ignored, because the server may close the connection before its reply gets
    // out.
    user.Call(how);
    EXPECT_EQ(user.Call(Echo), ECONNRESET);
    EXPECT_EQ(elsewhere.Call(Echo), ECONNRESET);
    EXPECT_EQ(other.Call(Echo), 0);
    EXPECT_EQ(server.Call(Echo), 0);
    EXPECT_EQ(later.Call(Echo), 0);
    EXPECT_EQ(Stranger(port_, {user.ticket().userkey().key()}).Ask(Challenge(user.ticket())),
              InvalidTicket);
  }
}

TEST_F(SecurePairTest, AnExpiredTicketLastsAsLongAsTheKey) {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(MyUid);
  // Half an hour from now, so PassAnHour takes the server 1800 seconds beyond it.
  ticket.set_expirytime(Clock::Get().WallSeconds() + 1800);
  // After the hour, expires has an expired ticket and a due key and is cut off. The other two lack
  // one of these: renews has got a new ticket, and the key of keyIsYoung isn't due.
  Member expires(ticket), renews(ticket), keyIsYoung(ticket);
  RefreshTicketReq renewal;
  renewal.set_encryptedticket(MakeTicket(MyUid).encryptedticket());
  EXPECT_EQ(renews.Call(RefreshTicketProc, SecureServerProgramId, renewal.SerializeAsString()), 0);
  const standin::Frame first = expires.Join();
  const std::string& sessionKey = first.header.sessionkey().key();
  // A second connection in the session of expires. It sends nothing while the hour passes.
  Stranger idle(port_, {sessionKey});
  EXPECT_EQ(idle.Ask(first), 0);
  EXPECT_EQ(renews.Call(MakeMyKeyDue), 0);
  EXPECT_EQ(expires.Call(MakeMyKeyDue), 0);
  EXPECT_EQ(expires.Call(Echo), 0) << "not yet";

  EXPECT_EQ(renews.Call(PassAnHour), 0);
  EXPECT_EQ(expires.Call(Echo), ECONNRESET);
  EXPECT_EQ(renews.Call(Echo), 0);
  EXPECT_EQ(keyIsYoung.Call(Echo), 0);

  // Restores the time for the tests that follow. The ticket is valid again too, so the refusal
  // below can only mean that the connection was closed along with the session.
  EXPECT_EQ(renews.Call(GoBackAnHour), 0);
  standin::Frame next = Stranger::Request(TestProgramId, Echo);
  next.header.set_connid(first.header.connid());
  next.key = sessionKey;
  EXPECT_EQ(idle.Ask(next), ECONNRESET) << "his other connection went with the first";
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
  // Marks the replay case: the loop leaves a sequence of 1 alone and renumbers the others. The
  // opening frames come later in the count, so 1 is an old number for them.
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
  // Each case is the second frame of a fresh session. The loop fills in what depends on that
  // session: key, connection id and sequence.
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
    // The proposed key is known from the start, so the reply can be read whether or not the server
    // switches to it.
    peer.Learn(next);

    standin::Frame frame = c.frame;
    frame.key = response.sessionkey().key();
    frame.header.set_connid(c.connection ? c.connection : opening.header.connid());
    // The frames were numbered before the opening, so their own sequence would count as old. With
    // the opening at 40, say, this one becomes 41.
    if (frame.header.sequence() != 1) frame.header.set_sequence(opening.header.sequence() + 1);
    EXPECT_EQ(peer.Ask(frame, &reply), c.code);
    // After an error there is no status to read, and no session worth asking again.
    if (c.code) continue;
    GetattrResponse status;
    ASSERT_TRUE(status.ParseFromString(reply.message));
    EXPECT_EQ(status.status(), c.status);
    // The server answers under a proposed key at once if it has the right length, and otherwise
    // stays with the current one.
    EXPECT_EQ(reply.key, c.newKey ? next : frame.key);
    // The same frame has a sequence that is now used up, so even a call that was just accepted
    // ends the connection.
    EXPECT_EQ(peer.Ask(frame), ECONNRESET) << "sent again";
  }
}

}  // namespace
}  // namespace vorl::fs
