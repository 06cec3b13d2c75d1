/*
 * Tests how tickets are sealed, opened, generated and renewed, and how impersonation grants, the
 * blacklist and group lists behave. Most cases start from MakeTicket, change one thing and compare
 * the errno code that comes back. The fixture holds a single server key and a clock that moves
 * only when a test sets it, so each time limit can be tried on the exact second where the answer
 * changes.
 */
#include "fs/common/security/ticket.h"

#include <gmock/gmock.h>

#include <cerrno>

#include "fs/common/manual_clock.h"
#include "fs/common/random.h"
#include "fs/common/security/security.h"
#include "fs/common/security/security_testing.h"

namespace vorl::fs {
namespace {

// Makes a ticket for user 1000, created at second 1000, which expires at second
// 2000.
Ticket MakeTicket() {
  Ticket ticket;
  ticket.mutable_usercreds()->set_uid(1000);
  ticket.mutable_usercreds()->add_gids(100);
  ticket.set_creationtimesec(1000);
  ticket.set_expirytime(2000);
  return ticket;
}

// Compares the sealed bytes with a fixed string, so any change of the layout, the cipher's use or
// the order of the fields fails here, even if sealing and opening still agree with each other.
TEST(Ticket, HasTheFormThatServersKnow) {
  Ticket ticket = MakeTicket();
  ticket.mutable_usercreds()->set_username("u");
  *ticket.mutable_userkey() = MakeKey(0x22);
  ticket.set_expirytime(4102444800);
  ticket.set_creationtimesec(1);
  // Set although the values are 0 and false: these fields record whether they were set, so setting
  // them can change the serialized bytes.
  ticket.set_maxrenewaldurationsec(0);
  ticket.set_isexternal(false);
  // Sealing takes its IV from this thread's buffer. With f0 to ff in it the output is repeatable,
  // and the same 16 bytes can be seen in the expected string behind the first three.
  for (int i = 0; i < 16; ++i) GetThreadSpecificIV()[i] = 0xf0 + i;
  std::string sealed;
  ASSERT_EQ(0, SealTicket(ServerKey, MakeKey(0x11), ticket, &sealed));
  EXPECT_EQ(
      "020801f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff574f2c0ca52b98e0b322b70b6ede1cff778586c48e8c9c6dc6a681"
      "f34df15fb5178c4179d1304d5c550bc6dee0316431f31c029d051406ab7e5b82d2c45510e59c0ef6a04deefb3d37"
      "7c",
      Hex(sealed));
}

class TicketTest : public ::testing::Test {
 protected:
  // The clock stands at second 1500, between the creation (1000) and the expiry (2000) of
  // MakeTicket's ticket. ServerKey is the only type that gets a key here, and tests rely on the
  // others being absent.
  TicketTest() {
    security_.keyStore().SetKey(ServerKey, MakeKey(0x11));
    clock_.SetWallMillis(1'500'000);
  }

  // Seals with the fixture's key whatever the type, so a ticket for another type differs in the
  // type it names and not in the key used.
  std::string Seal(const Ticket& ticket, ServerKeyType keyType = ServerKey) {
    std::string sealed;
    EXPECT_EQ(0, SealTicket(keyType, MakeKey(0x11), ticket, &sealed));
    return sealed;
  }

  // Declared before security_, so the clock is constructed first and destroyed last.
  ManualClock clock_;
  Security security_;
};

TEST_F(TicketTest, WhichTicketsCount) {
  const uint32_t user = 1000;
  // In milliseconds, while tickets count in seconds. A ticket from second 1000 (1'000'000) is not
  // newer than this and is revoked; one from second 1001 (1'001'000) is. The cases that aren't
  // external show that the blacklist doesn't touch them, though they too were created at 1000.
  const uint64_t blacklisted = 1'000'999;
  security_.blacklist().Update(&user, &blacklisted, 1, false);

  struct Case {
    const char* what;
    std::function<void(Ticket*)> change;
    int err;
  };
  // The clock reads 1500, so an expiry of 1500 still counts and 1499 doesn't. All cases are opened
  // for the address 0xc0a80001; a ticket without addresses is good for any, and one with a list
  // needs a match.
  const Case kCases[] = {
      {"good", [](Ticket*) {}, 0},
      {"no user key", [](Ticket* t) { t->clear_userkey(); }, 0},
      {"a short user key", [](Ticket* t) { t->mutable_userkey()->set_key("short"); }, EINVAL},
      {"ends now", [](Ticket* t) { t->set_expirytime(1500); }, 0},
      {"has ended", [](Ticket* t) { t->set_expirytime(1499); }, ETIME},
      {"from outside, blacklisted", [](Ticket* t) { t->set_isexternal(true); }, EKEYREVOKED},
      {"from outside, newer",
       [](Ticket* t) {
         t->set_isexternal(true);
         t->set_creationtimesec(1001);
       },
       0},
      {"for this address",
       [](Ticket* t) {
         t->add_ips(0x0a000001);
         // The value is above the largest int32_t, so it is stored as a negative number. It must
         // still match the address given to DecryptTicket.
         t->add_ips(static_cast<int32_t>(0xc0a80001));
       },
       0},
      {"for another address", [](Ticket* t) { t->add_ips(0x0a000001); }, EINVAL},
  };
  for (const Case& c : kCases) {
    Ticket ticket = MakeTicket(), opened;
    *ticket.mutable_userkey() = MakeKey(0x22);
    c.change(&ticket);
    EXPECT_EQ(c.err, security_.DecryptTicket(StringRef(Seal(ticket)), &opened, 0xc0a80001))
        << c.what;
  }
  // Without an address argument the ticket's list isn't checked, so the ticket that was refused
  // above opens here.
  Ticket elsewhere = MakeTicket(), opened;
  elsewhere.add_ips(0x0a000001);
  EXPECT_EQ(0, security_.DecryptTicket(StringRef(Seal(elsewhere)), &opened));
}

TEST_F(TicketTest, WhatIsNoTicket) {
  const std::string good = Seal(MakeTicket());
  std::string changed = good;
  // Flips one bit in the last byte, which leaves the length as it was, so only the integrity check
  // can notice.
  changed.back() ^= 1;
  struct Case {
    const char* what;
    std::string bytes;
    int err;
  };
  // The first byte gives the descriptor's length: 3 with only two bytes behind it runs past the
  // end. In a good ticket the descriptor takes 3 bytes with its length, hence substr(0, 3). The 31
  // bytes kept in the next case leave 15 after the 16 of the IV. Note that a bare descriptor
  // answers ETIME, not EINVAL.
  const Case kCases[] = {
      {"nothing", "", EINVAL},
      {"a descriptor that runs past the end", {"\x03\x08\x01", 3}, EINVAL},
      {"no descriptor in it", "\x02zz", EINVAL},
      {"nothing behind the descriptor", good.substr(0, 3), ETIME},
      {"too short for a tag", good.substr(0, 3 + 31), EINVAL},
      {"cut", good.substr(0, good.size() - 1), EINVAL},
      {"changed", changed, EINVAL},
      {"a key that isn't here", Seal(MakeTicket(), KefsUtilKey), ENOENT},
      {"a key that doesn't exist", Seal(MakeTicket(), ServerKeyTypeMax), EINVAL},
  };
  for (const Case& c : kCases) {
    Ticket ticket;
    EXPECT_EQ(c.err, security_.DecryptTicket(StringRef(c.bytes), &ticket)) << c.what;
  }
}

// Generates a ticket and opens its sealed half, to show that the holder's readable copy and the
// servers' copy agree on key, credentials, expiry and impersonated ids.
TEST_F(TicketTest, HoldersCanReadWhatTheyNeed) {
  Ticket wanted = MakeTicket();
  wanted.set_maxrenewaldurationsec(500);
  wanted.add_impersonateduids(7);
  TicketAndKey mine;
  ASSERT_EQ(ENOENT, security_.GenerateTicketAndKey(RadaKey, wanted, &mine));
  ASSERT_EQ(0, security_.GenerateTicketAndKey(ServerKey, wanted, &mine));
  // Creation at 1000 plus a renewal span of 500 gives 1500, which is earlier than the 2000 asked
  // for. The clock is at 1500 too, so the ticket can just be opened below.
  EXPECT_EQ(1500, mine.expirytime()) << "not beyond the last renewal";
  EXPECT_FALSE(mine.has_canuserimpersonate() || mine.has_istenant());

  Ticket theirs;
  ASSERT_EQ(0, security_.DecryptTicket(StringRef(mine.encryptedticket()), &theirs));
  EXPECT_EQ(32, mine.userkey().key().size());
  EXPECT_EQ(mine.userkey().key(), theirs.userkey().key());
  EXPECT_EQ(mine.usercreds().SerializeAsString(), theirs.usercreds().SerializeAsString());
  EXPECT_EQ(1500, theirs.expirytime());
  EXPECT_TRUE(theirs.has_isexternal() && !theirs.isexternal());
  EXPECT_EQ(7, mine.impersonateduids(0));
  EXPECT_EQ(7, theirs.impersonateduids(0));

  wanted.set_expirytime(0);
  EXPECT_EQ(EINVAL, security_.GenerateTicketAndKey(ServerKey, wanted, &mine));
}

// With a span of 100 the first ticket ends at 1000 + 100 = 1100, and a renewal that asks for 5000
// is cut to 1100 as well. With a span of 0 the new end isn't cut, but renewal works at second 1000
// and is ESTALE at 1001, long before the ticket's own expiry of 2000.
TEST_F(TicketTest, RenewalEndsInTime) {
  struct Case {
    uint64_t span, second;
    int err;
  };
  const Case kCases[] = {
      {100, 1100, 0},
      {100, 1101, ETIME},  // it has expired at 1100 already
      {0, 1000, 0},
      {0, 1001, ESTALE},
  };
  for (const Case& c : kCases) {
    Ticket wanted = MakeTicket();
    wanted.set_maxrenewaldurationsec(c.span);
    wanted.set_canuserimpersonate(true);
    TicketAndKey first, second;
    // The clock still has the time of the case before, or 1500 in the first, which is past that
    // ticket's end at 1100. Generating must succeed all the same.
    ASSERT_EQ(0, security_.GenerateTicketAndKey(ServerKey, wanted, &first));
    clock_.SetWallMillis(c.second * 1000);
    EXPECT_EQ(c.err, security_.RenewTicketAndKey(ServerKey, first, 5000, &second))
        << c.span << " at " << c.second;
    if (c.err) continue;
    EXPECT_EQ(c.span ? 1100 : 5000, second.expirytime());
    // The creation time is carried over, so repeated renewals can't push the limit back. The user
    // key, in contrast, must be a new one.
    EXPECT_EQ(1000, second.creationtimesec());
    EXPECT_TRUE(second.canuserimpersonate());
    EXPECT_NE(first.userkey().key(), second.userkey().key());
  }
}

// The grant ends at 1500 and the clock is at 1500, so it still opens; once the clock has moved on,
// the same bytes answer ETIME.
TEST_F(TicketTest, GrantsToActForOthersEnd) {
  ImpersonationMsg grant, opened;
  grant.set_targetuid(7);
  grant.set_expirytime(1500);
  std::string sealed;
  ASSERT_EQ(0, Security::Encrypt(MakeKey(0x11), StringRef(grant.SerializeAsString()), &sealed));
  EXPECT_EQ(0, security_.DecryptImpersonationMsg(StringRef(sealed), &opened));
  EXPECT_EQ(7, opened.targetuid());
  clock_.Advance(1000);
  EXPECT_EQ(ETIME, security_.DecryptImpersonationMsg(StringRef(sealed), &opened));
  EXPECT_EQ(EINVAL, security_.DecryptImpersonationMsg(StringRef("not one"), &opened));
}

// User 1 comes twice in one update, with 5000 and then 3000, and the later time stays. A user
// without an entry reads as 0.
TEST(Blacklist, TimesNeverGoBack) {
  AeHashTable blacklist;
  const uint32_t users[] = {1, 2, 1};
  const uint64_t times[] = {5000, 70, 3000};
  blacklist.Update(users, times, 3, false);
  EXPECT_EQ(5000, blacklist.GetBlacklistTime(1));
  blacklist.Remove(users, 1);
  EXPECT_EQ(0, blacklist.GetBlacklistTime(1));
  EXPECT_EQ(70, blacklist.GetBlacklistTime(2));
  // With true as the last argument the update replaces the whole table: user 2, who isn't in it,
  // loses the entry.
  blacklist.Update(users, times, 1, true);
  EXPECT_EQ(5000, blacklist.GetBlacklistTime(1));
  EXPECT_EQ(0, blacklist.GetBlacklistTime(2));
}

TEST(Credentials, GroupsInTheirOrder) {
  const CredentialsMsg creds = MakeCredentials(5, 0, 100, {100, 7, 0, 8});
  EXPECT_EQ(5, creds.uid());
  // The second and third arguments come first, and the list follows in its own order without the
  // groups equal to either: 100 and 0 are dropped, 7 and 8 stay. The two leading groups are both
  // kept even if they are equal, as the next check shows.
  EXPECT_THAT(creds.gids(), ::testing::ElementsAre(0, 100, 7, 8));
  EXPECT_THAT(MakeCredentials(5, 100, 100, {100}).gids(), ::testing::ElementsAre(100, 100));
}

}  // namespace
}  // namespace vorl::fs
