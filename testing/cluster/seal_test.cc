#include "testing/cluster/seal.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "fs/common/security/security_testing.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs::standin {
namespace {

std::string Count(uint8_t from, int length) {
  std::string bytes(length, '\0');
  std::iota(bytes.begin(), bytes.end(), from);
  return bytes;
}

TEST(Seal, HasTheFormThatClientsKnow) {
  const std::string key = Count(0, 32);
  const std::string sealed = Seal(key, "abc", Count(0xf0, 16));
  EXPECT_EQ(Hex(sealed), "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeffd9037fb0ba3ff2a485864f02eee7f2959bf71b");
  EXPECT_EQ(Unseal(key, sealed), "abc");
  EXPECT_EQ(Seal(key, ""), "");
  EXPECT_EQ(Unseal(key, ""), "");
}

TEST(Seal, OpensNothingElse) {
  const std::string key = Count(0, 32);
  const std::string sealed = Seal(key, "abc");
  EXPECT_EQ(Unseal(Count(1, 32), sealed), std::nullopt);
  EXPECT_EQ(Unseal("short", sealed), std::nullopt);
  EXPECT_EQ(Unseal(key, sealed.substr(0, 31)), std::nullopt);
  for (size_t at = 0; at < sealed.size(); ++at) {
    std::string changed = sealed;
    changed[at] ^= 1;
    EXPECT_EQ(Unseal(key, changed), std::nullopt) << at;
  }
}

Ticket ForMary() {
  Ticket ticket;
  ticket.mutable_usercreds()->set_username("u");
  ticket.mutable_usercreds()->set_uid(1000);
  ticket.mutable_usercreds()->add_gids(100);
  return ticket;
}

const std::string kServerKey(32, 0x11);

TEST(StandinTicket, HasTheFormThatClientsKnow) {
  Ticket ticket = ForMary();
  ticket.mutable_userkey()->set_key(std::string(32, 0x22));
  ticket.set_expirytime(4102444800);
  ticket.set_creationtimesec(1);
  const TicketAndKey held = MakeTicket(ticket, kServerKey, ServerKey, Count(0xf0, 16));
  EXPECT_EQ(
      Hex(held.encryptedticket()),
      "020801f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff574f2c0ca52b98e0b322b70b6ede1cff778586c48e8c9c6dc6a681"
      "f34df15fb5178c4179d1304d5c550bc6dee0316431f31c029d051406ab7e5b82d2c45510e59c0ef6a04deefb3d37"
      "7c");
  EXPECT_EQ(held.usercreds().uid(), 1000u);
  EXPECT_EQ(held.expirytime(), 4102444800u);
}

TEST(StandinTicket, OpensOnlyWhenItCounts) {
  const auto opens = [](const Ticket& ticket, const std::string& serverKey = kServerKey) {
    return OpenTicket(MakeTicket(ticket, kServerKey).encryptedticket(), serverKey).has_value();
  };
  EXPECT_TRUE(opens(ForMary()));
  EXPECT_FALSE(opens(ForMary(), std::string(32, 0x12)));
  EXPECT_FALSE(opens(Ticket()));
  Ticket expired = ForMary(), shortKey = ForMary();
  expired.set_expirytime(1);
  EXPECT_FALSE(opens(expired));
  shortKey.mutable_userkey()->set_key("short");
  EXPECT_FALSE(opens(shortKey));
  for (const char* stump : {"", "\x02", "\x02\x08\x01"})
    EXPECT_FALSE(OpenTicket(stump, kServerKey));
}

}  // namespace
}  // namespace vorl::fs::standin
