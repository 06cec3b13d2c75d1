#include "fs/common/hash_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace vorl::fs {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

uint64_t Self(int key) {
  return key;
}
bool Equal(int a, int b) {
  return a == b;
}
using Table = HashTable<int, int>;

std::vector<int> Values(const Table& table) {
  std::vector<int> values;
  for (Table::Iterator it(&table); it.IsValid(); it.Next()) values.push_back(it.Value());
  return values;
}

TEST(HashTable, NewestEntryHidesOlder) {
  Table table(7, Self, Equal);
  table.Insert(1, 10);
  table.Insert(8, 80);  // in the same bucket as 1
  table.Insert(1, 11);
  EXPECT_EQ(table.size(), 3u);
  EXPECT_EQ(table.Lookup(1), 11);
  table.Remove(1);
  EXPECT_EQ(table.Lookup(1), 10);
  table.Remove(1);
  table.Remove(1);
  EXPECT_EQ(table.Lookup(1), 0);
  EXPECT_EQ(table.Lookup(8), 80);
  EXPECT_EQ(table.size(), 1u);
}

TEST(HashTable, IteratesByBucketNewestFirst) {
  Table table(3, Self, Equal);
  EXPECT_THAT(Values(table), IsEmpty());
  for (int key : {5, 0, 3, 2, 4}) table.Insert(key, key);
  EXPECT_THAT(Values(table), ElementsAre(3, 0, 4, 2, 5));

  for (Table::Iterator it(&table); it.IsValid(); it.Next()) {
    if (it.Key() != 4) table.Remove(it.Key());
  }
  EXPECT_THAT(Values(table), ElementsAre(4));
}

TEST(HashTable, NoBucketsMeansOne) {
  Table table(0, Self, Equal);
  for (int key = 1; key <= 3; ++key) table.Insert(key, key);
  EXPECT_EQ(table.numBuckets(), 1u);
  EXPECT_THAT(Values(table), ElementsAre(3, 2, 1));
}

TEST(HashTable, BucketIsTheHashModuloTheCount) {
  const auto self = [](uint64_t key) { return key; };
  const auto equal = [](uint64_t a, uint64_t b) { return a == b; };
  for (uint32_t count : {1u, 2u, 3u, 31u, 127u, 4096u, 16411u, (1u << 22) - 3}) {
    HashTable<uint64_t, int, decltype(self), decltype(equal)> table(count, self, equal);
    for (uint64_t base : {0ul, uint64_t{count}, 1ul << 32, ~0ul / count * count, ~0ul - 1}) {
      for (uint64_t key = base - 2; key != base + 2; ++key) {
        EXPECT_EQ(table.Hash(key), key % count) << key << " modulo " << count;
      }
    }
  }
}

TEST(HashTable, LeavesMemoryToItsArena) {
  Arena arena;
  arena.Allocate(1);
  const size_t before = arena.blocksMemSz();
  {
    Table table(16, Self, Equal, &arena);
    for (int key = 0; key < 300; ++key) table.Insert(key, -key);
    table.Remove(7);
    EXPECT_EQ(table.Lookup(299), -299);
  }
  EXPECT_GT(arena.blocksMemSz(), before);
}

TEST(HashTable, OwnsCopiesOfKeysAndValues) {
  const auto hash = [](const std::string& key) { return key.size(); };
  const auto equal = [](const std::string& a, const std::string& b) { return a == b; };
  HashTable<std::string, std::vector<int>, decltype(hash), decltype(equal)> table(2, hash, equal);
  table.Insert(std::string(100, 'x'), {1, 2, 3});
  table.Insert("gone", {4});
  table.Remove("gone");
  EXPECT_THAT(table.Lookup(std::string(100, 'x')), ElementsAre(1, 2, 3));
  EXPECT_THAT(table.Lookup("absent"), IsEmpty());
}

}  // namespace
}  // namespace vorl::fs
