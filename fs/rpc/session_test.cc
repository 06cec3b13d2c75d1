#include "fs/rpc/session.h"

#include <gtest/gtest.h>

#include "fs/common/manual_clock.h"
#include "fs/common/security/security.h"
#include "fs/common/security/security_testing.h"

namespace vorl::fs {
namespace {

TEST(Session, SettlesOnTheSmallestKey) {
  const struct {
    const char* what;
    char offered;
    char settled;
  } kCases[] = {{"the first", '\x80', '\x80'},
                {"a greater one", '\x81', '\x80'},
                {"a smaller one", '\x7f', '\x7f'},
                {"the same", '\x7f', '\x7f'}};
  Session session;
  for (const auto& c : kCases) {
    session.Start(MakeKey(c.offered), true);
    EXPECT_EQ(session.key()->key(), MakeKey(c.settled).key()) << c.what;
  }
}

// Two ends of one binding, of which `renewer` has to propose the next key.
struct Ends {
  Ends() {
    renewer.Start(MakeKey('1'), true);
    other.Start(MakeKey('1'), false);
  }

  // Whether the frame that `from` writes can be read.
  static bool Send(Session* from, Session* to) {
    RpcHeader hdr;
    const std::shared_ptr<Cipher> cipher = from->Seal(&hdr).cipher;
    uint8_t section[50] = {};
    StringRef plain;
    if (cipher->EncryptSection(section, sizeof section) != 0) return false;
    const bool readable = to->Open(section, sizeof section, &plain) != nullptr;
    to->TakeProposal(hdr);
    return readable;
  }

  Session renewer, other;
};

TEST(Session, ChangesTheKeyOnceWhenItIsDue) {
  Ends ends;
  const std::string first = ends.renewer.key()->key();
  EXPECT_TRUE(Ends::Send(&ends.renewer, &ends.other));
  EXPECT_EQ(ends.other.key()->key(), first) << "too early";

  ends.renewer.MakeKeyDue();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(Ends::Send(&ends.renewer, &ends.other));
  const std::string second = ends.other.key()->key();
  EXPECT_NE(second, first);
  EXPECT_TRUE(ends.renewer.Knows(MakeKey(second))) << "a new connection may show it first";
  EXPECT_EQ(ends.renewer.key()->key(), first) << "until the other side uses the next";
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(Ends::Send(&ends.other, &ends.renewer));
  EXPECT_EQ(ends.renewer.key()->key(), second);
  EXPECT_TRUE(ends.other.Knows(MakeKey(first))) << "frames may still be on their way";
  EXPECT_TRUE(Ends::Send(&ends.renewer, &ends.other));
  EXPECT_EQ(ends.other.key()->key(), second);
}

TEST(Session, NothingOutlivesItsEnd) {
  Ends ends;
  ends.renewer.MakeKeyDue();
  Ends::Send(&ends.renewer, &ends.other);
  Ends::Send(&ends.other, &ends.renewer);
  const Key first = MakeKey('1'), second = *ends.renewer.key();
  ASSERT_TRUE(ends.renewer.Knows(first) && ends.renewer.Knows(second));
  ends.renewer.RememberConnection(1, 0x7f000001);
  ends.renewer.End();
  EXPECT_FALSE(ends.renewer.Knows(first) || ends.renewer.Knows(second));
  EXPECT_FALSE(ends.renewer.HasSeenConnection(1, 0x7f000001)) << "the next peer counts anew";
}

// The ticket is valid for 100 seconds.
PeerTicket MakePeerTicket() {
  const Key serverKey = MakeKey('s');
  Security::GetSecurityInstance()->keyStore().SetKey(ServerKey, serverKey);
  Ticket wanted;
  wanted.mutable_usercreds()->set_uid(1000);
  wanted.set_expirytime(Clock::Get().WallTime().tv_sec + 100);
  TicketAndKey ticket;
  EXPECT_EQ(Security::GenerateTicketAndKeyUsingServerKey(ServerKey, serverKey, wanted, &ticket), 0);
  PeerTicket peer;
  EXPECT_EQ(peer.Open(StringRef(ticket.encryptedticket()), 0), 0);
  return peer;
}

TEST(Session, TheUserKeyIsForTheFirstFrameOnly) {
  const PeerTicket peer = MakePeerTicket();
  Session server;
  server.Admit(peer);
  Cipher userCipher;
  ASSERT_EQ(userCipher.SetKey(peer.userKey()), 0);
  uint8_t section[50] = {};
  ASSERT_EQ(userCipher.EncryptSection(section, sizeof section), 0);
  StringRef plain;
  EXPECT_FALSE(server.Open(section, sizeof section, &plain));
}

TEST(Session, EndsInPlaceOfARenewalWhenTheTicketHasExpired) {
  ManualClock clock;
  const uint64_t start = clock.WallMillis();
  const PeerTicket peer = MakePeerTicket();
  // It must not matter which side has to propose the next key.
  for (const bool serverRenews : {true, false}) {
    SCOPED_TRACE(serverRenews);
    clock.SetWallMillis(start);
    Session client, server;
    client.Start(MakeKey('1'), !serverRenews);
    server.Start(MakeKey('1'), serverRenews);
    server.Admit(peer);
    clock.Advance(101'000);
    EXPECT_FALSE(server.IsOver()) << "not due";
    RpcHeader proposal;
    *proposal.mutable_nextsessionkey() = MakeKey('0');
    proposal.set_keynum(0);
    server.TakeProposal(proposal);
    EXPECT_EQ(server.key()->key(), MakeKey('1').key()) << "no new key for an old ticket";
    client.MakeKeyDue();
    server.MakeKeyDue();
    EXPECT_TRUE(server.IsOver());
    EXPECT_FALSE(client.IsOver()) << "it holds no ticket of the server's";
  }
}

TEST(Session, AnExpiredTicketGetsNoKeyThroughTheOtherSession) {
  ManualClock clock;
  Session from, to;
  from.Start(MakeKey('1'), false);
  from.Admit(MakePeerTicket());
  to.Join(from, false);
  clock.Advance(101'000);
  RpcHeader proposal;
  *proposal.mutable_nextsessionkey() = MakeKey('0');
  proposal.set_keynum(0);
  to.TakeProposal(proposal);
  EXPECT_EQ(from.key()->key(), MakeKey('1').key());
  from.End();
  EXPECT_FALSE(to.IsOver()) << "not due";
  to.MakeKeyDue();
  EXPECT_TRUE(to.IsOver());
}

}  // namespace
}  // namespace vorl::fs
