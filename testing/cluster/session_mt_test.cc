#include "testing/cluster/session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <set>
#include <stdexcept>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/node.h"
#include "testing/cluster/secure_client.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr int Program = FileServerProgramId;
constexpr int Procedure = GetRootProc;

const std::string kServerKey(KeyLen, 's');

TicketAndKey TicketOf(uint32_t uid, const std::string& serverKey = kServerKey) {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(uid);
  return MakeTicket(ticket, serverKey);
}

class SecureNodeTest : public testing::Test {
 protected:
  SecureNodeTest() {
    node_.Handle<GetRootRequest, GetRootResponse>(
        Program, Procedure, [](const GetRootRequest& request, GetRootResponse* reply) {
          reply->set_status(request.cid());
        });
  }

  static int Ask(PlainClient* client) {
    GetRootRequest request;
    request.set_cid(5);
    return client->Call<GetRootResponse>(Program, Procedure, request).status();
  }

  Node node_{{.serverKey = kServerKey}};
  const TicketAndKey ticket_ = TicketOf(1000);
};

TEST_F(SecureNodeTest, AllConnectionsOfAClientHaveOneKey) {
  SecureClient first(node_.port(), ticket_);
  EXPECT_EQ(Ask(&first), 5);
  SecureClient second(node_.port(), ticket_, first.sessionKey());
  EXPECT_EQ(Ask(&second), 5);
  EXPECT_EQ(Ask(&second), 5);
  EXPECT_EQ(node_.Calls(SecureServerProgramId, ChallengeResponseProc), 1);
  EXPECT_NE(SecureClient(node_.port(), ticket_).sessionKey(), first.sessionKey());

  node_.Stop();
  node_.Start();
  SecureClient late(node_.port(), ticket_, first.sessionKey());
  EXPECT_THROW(Ask(&late), std::runtime_error);
  EXPECT_THAT(node_.Complaints(), ElementsAre("a ticket without a session key that is in use"));
}

TEST_F(SecureNodeTest, EitherSideRenewsTheKey) {
  SecureClient client(node_.port(), ticket_);
  std::set<std::string> keys = {client.sessionKey()};
  const auto ask = [&] {
    EXPECT_EQ(Ask(&client), 5);
    keys.insert(client.sessionKey());
    return keys.size();
  };
  EXPECT_EQ(ask(), 1u);
  node_.RenewSessionKeys();
  EXPECT_EQ(ask(), 2u);
  EXPECT_EQ(ask(), 2u);
  client.Propose(std::string(KeyLen, 'p'));
  EXPECT_EQ(ask(), 3u);
  EXPECT_EQ(ask(), 3u);
  EXPECT_THAT(node_.Complaints(), IsEmpty());
}

TEST(Session, StillTakesTheKeyBefore) {
  Session session(1000);
  const std::string old = session.key();
  session.Renew();
  ASSERT_EQ(session.Keys().size(), 2u);
  Frame request;
  request.key = session.Keys()[1];
  session.Hear(request);
  EXPECT_THAT(session.Keys(), ElementsAre(request.key, old));
}

TEST_F(SecureNodeTest, RefusesTicketsThatDontCount) {
  const auto connect = [&](const TicketAndKey& ticket) { SecureClient(node_.port(), ticket); };
  EXPECT_THROW(connect(TicketOf(1000, std::string(KeyLen, 'x'))), std::runtime_error);
  EXPECT_THAT(node_.Complaints(), ElementsAre("a ticket that doesn't count"));
  node_.Inject(SecureServerProgramId, ChallengeResponseProc, {.refuse = 3});
  EXPECT_THROW(connect(ticket_), std::runtime_error);
  EXPECT_NO_THROW(connect(ticket_));
}

TEST_F(SecureNodeTest, ClosesOnBrokenRequests) {
  const struct {
    const char* complaint;
    std::function<void(Frame&)> forge;
  } kCases[] = {
      {"a request in the clear", [](Frame& request) { request.key.clear(); }},
      {"sealed with an unknown key", [](Frame& request) { request.key[0] ^= 1; }},
      {"a second ticket",
       [&](Frame& request) {
         request.ticket = ticket_.encryptedticket();
         request.key = ticket_.userkey().key();
       }},
      {"a sequence that doesn't rise", [](Frame& request) { request.header.set_sequence(1); }},
      {"another connection's id", [](Frame& request) { request.header.set_connid(2); }},
      {"no connection's id", [](Frame& request) { request.header.clear_connid(); }},
  };
  for (const auto& c : kCases) {
    SecureClient client(node_.port(), ticket_);
    client.forge_ = c.forge;
    EXPECT_THROW(Ask(&client), std::runtime_error) << c.complaint;
    EXPECT_EQ(node_.Complaints().back(), c.complaint);
  }
  EXPECT_EQ(node_.Calls(Program, Procedure), 0);
}

TEST_F(SecureNodeTest, TakesNewTicketsOfTheSameUser) {
  SecureClient client(node_.port(), ticket_);
  const auto refresh = [&](const TicketAndKey& ticket) {
    RefreshTicketReq request;
    request.set_encryptedticket(ticket.encryptedticket());
    return client.Call<RefreshTicketResp>(SecureServerProgramId, RefreshTicketProc, request)
        .status();
  };
  EXPECT_EQ(refresh(TicketOf(1000)), 0);
  EXPECT_EQ(refresh(TicketOf(1001)), EINVAL);
  EXPECT_EQ(refresh({}), EINVAL);
}

}  // namespace
}  // namespace vorl::fs::standin
