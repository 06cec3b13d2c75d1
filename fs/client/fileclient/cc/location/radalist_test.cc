/*
 * Checks how the list moves on, reorders and limits its servers. The helpers turn small numbers
 * into bindings and back, so that a test can state an order as plain numbers. Where Replace
 * shuffles, only the group at a range of places is compared, not the order in it.
 */
#include "fs/client/fileclient/cc/location/radalist.h"

#include <gmock/gmock.h>

#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// The same number must yield the same pointer each time, since the list and the tests compare
// bindings by pointer.
RpcBinding* Rada(uint32_t number) {
  const uint32_t ip = 0x0a000000 + number;
  return RpcBinding::GetBindingTo(1, &ip, 7222);
}

std::vector<RpcBinding*> Radas(std::initializer_list<uint32_t> numbers) {
  std::vector<RpcBinding*> radas;
  for (uint32_t number : numbers) radas.push_back(Rada(number));
  return radas;
}

// The numbers of the servers at the places from `begin` to `end`.
std::vector<uint32_t> Numbers(const std::vector<RpcBinding*>& radas, size_t begin, size_t end) {
  std::vector<uint32_t> numbers;
  // An `end` past the last place means up to the end, so a list that is too short fails the match
  // instead of being read beyond its end.
  for (size_t i = begin; i < std::min(end, radas.size()); ++i) {
    numbers.push_back(radas[i]->LowestPeerIp() - 0x0a000000);
  }
  return numbers;
}

TEST(RadaList, MovesOnOnceForEachFailure) {
  RadaList list;
  EXPECT_EQ(list.GetCurrentRadaBinding(false), nullptr);
  EXPECT_EQ(list.GetCurrentRadaBinding(true), nullptr);
  for (RpcBinding* rada : Radas({1, 2, 3})) EXPECT_TRUE(list.Add(rada));
  EXPECT_FALSE(list.Add(Rada(2)));
  EXPECT_EQ(list.size(), 3);

  list.MoveOn(Rada(1), false);
  list.MoveOn(Rada(1), false);
  EXPECT_EQ(list.GetCurrentRadaBinding(false), Rada(2));
  // The master wasn't known yet, so it starts at the current server 2 and steps to 3. From 3, the
  // last place, it wraps round to 1.
  list.MoveOn(Rada(2), true);
  EXPECT_EQ(list.GetCurrentRadaBinding(true), Rada(3));
  EXPECT_EQ(list.GetCurrentRadaBinding(false), Rada(2));
  list.MoveOn(Rada(3), true);
  EXPECT_EQ(list.GetCurrentRadaBinding(true), Rada(1));
}

TEST(RadaList, TriesThoseLateThatFailed) {
  RadaList list;
  for (RpcBinding* rada : Radas({1, 2, 3, 4, 5})) list.Add(rada);
  list.MoveOn(Rada(1), false);
  list.MoveOn(Rada(2), false);
  list.MoveOn(Rada(3), true);

  // Server 3 is current here, so 1 and 2 count as failed. The suspects are 1, named but failed,
  // then 4, unreachable, then 2 and 5, which aren't named.
  const auto suspects = list.Replace(Radas({1, 6, 7, 3}), Radas({4, 8}));
  EXPECT_THAT(Numbers(suspects, 0, 9), ElementsAre(1, 4, 2, 5));
  const auto radas = list.radas();
  EXPECT_THAT(Numbers(radas, 0, 1), ElementsAre(3)) << "it works";
  EXPECT_THAT(Numbers(radas, 1, 3), UnorderedElementsAre(6, 7));
  EXPECT_THAT(Numbers(radas, 3, 4), ElementsAre(1)) << "it failed before";
  EXPECT_THAT(Numbers(radas, 4, 6), UnorderedElementsAre(4, 8));
  EXPECT_THAT(Numbers(radas, 6, 9), UnorderedElementsAre(2, 5)) << "no longer there";
  EXPECT_EQ(list.GetCurrentRadaBinding(false), Rada(3));
  EXPECT_EQ(list.GetCurrentRadaBinding(true), Rada(3));
}

TEST(RadaList, HasLimits) {
  RadaList list;
  for (RpcBinding* rada : Radas({1, 2, 3})) list.Add(rada);
  std::vector<RpcBinding*> many;
  for (uint32_t i = 10; i < 58; ++i) many.push_back(Rada(i));
  // The 48 new servers leave two of the 50 places, which go to 1 and 2; 3 is dropped and isn't
  // reported either.
  EXPECT_THAT(Numbers(list.Replace(many, {}), 0, 9), ElementsAre(1, 2));
  EXPECT_EQ(list.size(), 50);
  EXPECT_TRUE(list.Add(Rada(4))) << "it has answered, and the last one hasn't for long";
  EXPECT_THAT(Numbers(list.radas(), 49, 99), ElementsAre(4));
}

}  // namespace
}  // namespace vorl::fs
