#include "fs/client/fileclient/cc/tables/key_holders.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <map>
#include <random>

#include "fs/client/fileclient/cc/data/spare_pages.h"

namespace vorl::fs {
namespace {

TEST(KeyHolders, AreThoseOfAPlainMap) {
  std::mt19937 random(1);
  char buffers[8];  // only their addresses are used
  std::vector<uint64_t> keysOf[std::size(buffers)];
  size_t roomOf[std::size(buffers)] = {};
  KeyHolders holders;
  std::map<uint64_t, DbClntPutBuffer*> expected;
  const auto key = [&] {  // many of these keys have the same place, some of them the last one
    const uint64_t number = random() % 2000;
    return number << 32 | (number % 3 ? number % 64 : ~uint32_t{0});
  };
  for (int step = 0; step < 2000; ++step) {
    const int i = random() % std::size(buffers);
    auto* const buffer = reinterpret_cast<DbClntPutBuffer*>(&buffers[i]);
    std::vector<uint64_t>& keys = keysOf[i];
    if (keys.empty()) {
      for (int more = random() % 200; more > 0; --more) keys.push_back(key());
      for (const size_t part : {keys.size() / 2, keys.size()}) holders.Reserve(part, &roomOf[i]);
      std::vector<DbClntPutBuffer*> before, expectedBefore;
      holders.Enter(keys, buffer, [&](DbClntPutBuffer* other) { before.push_back(other); });
      for (const uint64_t k : keys) {
        DbClntPutBuffer* const other = std::exchange(expected[k], buffer);
        if (other && other != buffer) expectedBefore.push_back(other);
      }
      ASSERT_EQ(expectedBefore, before);
    } else {
      holders.Leave(keys, buffer);
      holders.Release(&roomOf[i]);
      for (const uint64_t k : std::exchange(keys, {})) {
        if (expected[k] == buffer) expected[k] = nullptr;
      }
    }
    for (int i = 0; i < 20; ++i) {
      const uint64_t k = key();
      ASSERT_EQ(expected[k], holders.Find(k));
    }
  }
}

TEST(KeyHolders, HaveNoMemoryWithoutAReservation) {
  FreeSparePages();
  const size_t before = mallinfo2().uordblks;
  KeyHolders holders;
  size_t rooms[2] = {};
  for (size_t& room : rooms) holders.Reserve(10'000, &room);
  for (size_t& room : rooms) holders.Release(&room);
  FreeSparePages();
  EXPECT_LT(mallinfo2().uordblks, before + 1000);
}

// A buffer gets room for more rows than will come.
TEST(KeyHolders, GrowOnlyForTheRoomThatIsKept) {
  FreeSparePages();
  const size_t before = mallinfo2().uordblks;
  KeyHolders holders;
  size_t rooms[100] = {};
  for (size_t& room : rooms) {
    holders.Reserve(1000, &room);
    holders.Release(&room, /*keys=*/10);
  }
  EXPECT_LT(mallinfo2().uordblks, before + 100'000);
  for (size_t& room : rooms) holders.Release(&room);
}

}  // namespace
}  // namespace vorl::fs
