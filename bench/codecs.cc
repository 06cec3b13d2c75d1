#include <cstring>
#include <vector>

#include "bench/table.h"
#include "fs/server/common/xor_crc.h"

using vorl::bench::Keep;
using vorl::fs::XorCrc32;

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "codecs, blocks of 8 KiB");
  constexpr size_t kBlock = 8192;
  std::vector<uint8_t> block(kBlock, 7), copy(kBlock);
  table.Row(
      "XOR checksum | memcpy", "GB/s", kBlock / 1e9,
      [&] { Keep(XorCrc32::ComputeUnalign(block.data(), 0, kBlock)); },
      [&] {
        memcpy(copy.data(), block.data(), kBlock);
        Keep(copy[0]);
      });
}
