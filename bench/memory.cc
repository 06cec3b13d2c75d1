/*
 * Compares two building blocks of the library with their peers in the standard library: the arena
 * with a monotonic buffer resource, and the hash table with std::unordered_map. Both hash tables
 * get the same hash, equality, keys and number of buckets, so only the tables themselves differ.
 * Each is measured for lookups in a filled table and for building and dropping a new one, at a
 * small and a large size.
 */
#include <cstring>
#include <memory_resource>
#include <string>
#include <unordered_map>
#include <vector>

#include "bench/table.h"
#include "fs/common/arena.h"
#include "fs/common/hash_table.h"
#include "fs/server/common/murmur_hash.h"

using vorl::bench::Keep;

namespace {

// The path cache's hash and equality, for both tables.
struct NameHash {
  uint64_t operator()(const char* name) const {
    return vorl::fs::MurmurHash64A(name, strlen(name), 0x7FFFFFFF);
  }
};
// The keys are plain pointers, so without this the standard table would compare addresses and not
// the names.
struct SameName {
  bool operator()(const char* a, const char* b) const { return strcmp(a, b) == 0; }
};

using Table = vorl::fs::HashTable<const char*, int, NameHash, SameName>;
using Peer = std::unordered_map<const char*, int, NameHash, SameName>;

// Only the first half of the paths is inserted: with a count of 100, paths 0 to 99 are found and
// 100 to 199 are missed. The tables hold pointers into these strings, so `paths` must be complete
// before the first insert and must outlive both tables.
void HashTableRows(vorl::bench::Table* table, int count, uint32_t buckets) {
  std::vector<std::string> paths;
  for (int i = 0; i < 2 * count; ++i) paths.push_back("/user/x/folder/" + std::to_string(i));

  Table ours(buckets, NameHash(), SameName());
  Peer theirs(buckets);
  const auto fill = [&](auto insert) {
    for (int i = 0; i < count; ++i) insert(paths[i].c_str(), i);
  };
  fill([&](const char* key, int value) { ours.Insert(key, value); });
  fill([&](const char* key, int value) { theirs.emplace(key, value); });

  const std::string size = std::to_string(count) + " paths: ";
  table->Row((size + "look up, half are there").c_str(), "M/s", paths.size() / 1e6,
             [&] {
               for (const std::string& path : paths) Keep(ours.Lookup(path.c_str()));
             },
             [&] {
               for (const std::string& path : paths) {
                 const auto found = theirs.find(path.c_str());
                 Keep(found == theirs.end() ? 0 : found->second);
               }
             });
  // The table is local to the timed function, so its destruction is measured too. The strings
  // exist already and cost nothing here.
  table->Row((size + "build and drop").c_str(), "M/s", count / 1e6,
             [&] {
               Table fresh(buckets, NameHash(), SameName());
               fill([&](const char* key, int value) { fresh.Insert(key, value); });
             },
             [&] {
               Peer fresh(buckets);
               fill([&](const char* key, int value) { fresh.emplace(key, value); });
             });
}

}  // namespace

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "memory");
  table.Row(
      "100 requests of 16 to 64 bytes", "M/s", 100 / 1e6,
      [] {
        vorl::fs::Arena arena;
        // The sizes go 16, 23, 30 and so on up to 58, then start again at i = 7.
        for (int i = 0; i < 100; ++i) Keep(arena.AllocateAligned(16 + i * 7 % 49));
      },
      [] {
        std::pmr::monotonic_buffer_resource arena;
        // Without the 8, allocate() would align each block for max_align_t.
        for (int i = 0; i < 100; ++i) Keep(arena.allocate(16 + i * 7 % 49, 8));
      });
  // There are more buckets than entries, about 0.79 and 0.61 entries for each bucket, so the
  // standard table needn't rehash while it is filled.
  HashTableRows(&table, 100, 127);
  HashTableRows(&table, 10'000, 16411);
}
