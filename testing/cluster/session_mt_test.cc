#include "testing/cluster/session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/node.h"
#include "testing/cluster/secure_client.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs::standin {
namespace {

constexpr int Program = FileServerProgramId;
constexpr int Procedure = GetRootProc;

class SecureNodeTest : public testing::Test {
 protected:
  SecureNodeTest() {
    node_.Handle<GetRootRequest, GetRootResponse>(
        Program, Procedure, [](const GetRootRequest& request, GetRootResponse* reply) {
          reply->set_status(request.cid());
        });
  }

  TicketAndKey TicketOf(uint32_t uid, const std::string& serverKey = std::string(32, 'k')) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    return MakeTicket(ticket, serverKey);
  }

  static int Ask(SecureClient* client, int number = 5) {
    GetRootRequest request;
    request.set_cid(number);
    return client->Call<GetRootResponse>(Program, Procedure, request).status();
  }

  Node node_{{.serverKey = std::string(32, 'k')}};
  const TicketAndKey ticket_ = TicketOf(1000);
};

TEST_F(SecureNodeTest, HandsOutAKeyForAllConnectionsOfAClient) {
  SecureClient first(node_.port(), ticket_);
  EXPECT_EQ(first.sessionKey().size(), KeyLen);
  EXPECT_EQ(Ask(&first), 5);
  SecureClient second(node_.port(), ticket_, first.sessionKey());
  EXPECT_EQ(Ask(&second), 5);
  EXPECT_EQ(Ask(&second, 6), 6);
  EXPECT_EQ(node_.Calls(SecureServerProgramId, ChallengeResponseProc), 1);

  SecureClient wrong(node_.port(), ticket_, std::string(KeyLen, 'x'));
  EXPECT_THROW(Ask(&wrong), std::runtime_error);
  EXPECT_EQ(node_.Complaints().back(), "a ticket without a session key that is in use");
}

}  // namespace
}  // namespace vorl::fs::standin
