#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

#include "fs/common/assert.h"
#include "fs/common/compress/compressor.h"

using vorl::fs::CompressChunkSize;
using vorl::fs::Compressor;

// The LZF codec reports bad blocks on standard output, which would slow this
// down.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return freopen("/dev/null", "w", stdout) ? 0 : 1;
}

// The input begins with a type, a place to cut at and a wanted length. The
// bytes behind these are first decompressed, as if they were a block. Then they
// are compressed, and have to come back.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  struct {
    uint8_t type;
    uint8_t cut;
    uint16_t wanted;
  } choice;
  if (size < sizeof(choice)) return 0;
  memcpy(&choice, data, sizeof(choice));
  data += sizeof(choice);
  size -= sizeof(choice);
  const uint32_t type = choice.type % 4;
  const int wanted = choice.wanted % (CompressChunkSize + 1);

  std::vector<uint8_t> input(data, data + size), output(CompressChunkSize);
  const size_t cut = std::min<size_t>(choice.cut, size);
  const iovec torn[] = {{input.data(), cut}, {input.data() + cut, size - cut}};
  const int code = Compressor::Decompress(type, torn, 2, output.data(), wanted);
  VORL_ASSERT(code == wanted || code < 0);

  input.resize(CompressChunkSize);
  std::vector<uint8_t> packed(CompressChunkSize);
  iovec block = {packed.data(), packed.size()};
  uint16_t length;
  if (Compressor::Compress(type, input.data(), CompressChunkSize, &block, 1, &length, nullptr) ==
      0) {
    block.iov_len = length;
    VORL_ASSERT(Compressor::Decompress(type, &block, 1, output.data(), CompressChunkSize) ==
                CompressChunkSize);
    VORL_ASSERT(output == input);
  }
  return 0;
}
