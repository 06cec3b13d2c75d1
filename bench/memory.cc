#include <memory_resource>

#include "bench/table.h"
#include "fs/common/arena.h"

using vorl::bench::Keep;

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "memory");
  table.Row(
      "100 requests of 16 to 64 bytes", "M/s", 100 / 1e6,
      [] {
        vorl::fs::Arena arena;
        for (int i = 0; i < 100; ++i) Keep(arena.AllocateAligned(16 + i * 7 % 49));
      },
      [] {
        std::pmr::monotonic_buffer_resource arena;
        for (int i = 0; i < 100; ++i) Keep(arena.allocate(16 + i * 7 % 49, 8));
      });
}
