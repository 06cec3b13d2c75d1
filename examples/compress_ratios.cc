// How much room each codec saves on a file, in blocks as the cluster stores
// them: one that doesn't shrink by an eighth stays as it is.
//
//   compress_ratios FILE

#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>

#include "fs/common/compressor.h"

using vorl::fs::CompressChunkSize;
using vorl::fs::Compressor;
namespace CompressionType = vorl::fs::CompressionType;

int main(int argc, char** argv) {
  if (argc != 2) {
    fprintf(stderr, "usage: %s FILE\n", argv[0]);
    return 2;
  }
  std::ifstream file(argv[1], std::ios::binary);
  std::string data((std::istreambuf_iterator<char>(file)), {});
  // A file that couldn't be opened reads as empty too, so one test covers both. Past it there is
  // at least one block.
  if (data.empty()) {
    fprintf(stderr, "%s: no such file, or nothing in it\n", argv[1]);
    return 1;
  }
  const size_t size = data.size();
  // Rounds up: one byte more than a chunk makes two blocks.
  const size_t blocks = (size + CompressChunkSize - 1) / CompressChunkSize;
  // Fills the last block with zeros, so that Compress() can read a whole chunk. The ratio still
  // uses the real size, so a small file that doesn't shrink comes out below 1.
  data.resize(blocks * CompressChunkSize);

  printf("%s: %zu bytes in %zu blocks\n\n", argv[1], size, blocks);
  printf("codec   blocks shrunk   bytes stored   ratio\n");
  for (uint8_t type : {CompressionType::LZF, CompressionType::LZ4, CompressionType::ZLIB}) {
    size_t stored = 0, shrunk = 0;
    for (size_t i = 0; i < blocks; ++i) {
      char compressed[CompressChunkSize];
      const iovec output = {compressed, sizeof(compressed)};
      uint16_t length;
      const int error = Compressor::Compress(type, &data[i * CompressChunkSize], CompressChunkSize,
                                             &output, 1, &length, nullptr);
      // `length` is used only if there was no error. Any error counts as a block that is stored
      // whole.
      shrunk += error == 0;
      stored += error == 0 ? length : CompressChunkSize;
    }
    printf("%-5s   %13zu   %12zu   %4.2fx\n", vorl::fs::CompressionName(type), shrunk, stored,
           static_cast<double>(size) / stored);
  }
  return 0;
}
