#include <liblzf/lzf.h>
#include <lz4.h>
#include <zlib.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "bench/table.h"
#include "fs/common/compress/compressor.h"
#include "fs/server/common/xor_crc.h"

using vorl::bench::Keep;
using vorl::fs::Compressor;
using vorl::fs::XorCrc32;
namespace CompressionType = vorl::fs::CompressionType;

namespace {

constexpr int BlockSize = vorl::fs::CompressChunkSize;
using Block = std::vector<uint8_t>;

// Rows as applications store them: about half of a block can be saved.
std::vector<Block> SampleBlocks(int count) {
  const char* const words[] = {"active", "pending", "eu-west", "us-east", "invoice", "customer"};
  std::mt19937_64 random(1);
  std::string text;
  while (text.size() < static_cast<size_t>(count) * BlockSize) {
    char row[200];
    snprintf(row, sizeof(row),
             "{\"id\":%lu,\"state\":\"%s\",\"region\":\"%s\",\"key\":\"%016lx\"}\n",
             random() % 100000000, words[random() % 6], words[random() % 6], random());
    text += row;
  }
  std::vector<Block> blocks;
  for (int i = 0; i < count; ++i) {
    blocks.emplace_back(text.begin() + i * BlockSize, text.begin() + (i + 1) * BlockSize);
  }
  return blocks;
}

// A compression library that is called directly. Both functions return how many bytes they have
// written.
struct Peer {
  const char* compressRow;
  const char* decompressRow;
  uint8_t type;
  int (*compress)(const uint8_t* in, int length, uint8_t* out, int room);
  int (*decompress)(const uint8_t* in, int length, uint8_t* out, int room);
};

int ZlibCompress(const uint8_t* in, int length, uint8_t* out, int room) {
  z_stream stream = {};
  deflateInit2(&stream, 6, Z_DEFLATED, 13, 6, Z_DEFAULT_STRATEGY);
  stream.next_in = const_cast<uint8_t*>(in);
  stream.avail_in = length;
  stream.next_out = out;
  stream.avail_out = room;
  deflate(&stream, Z_FINISH);
  deflateEnd(&stream);
  return static_cast<int>(stream.total_out);
}

int ZlibDecompress(const uint8_t* in, int length, uint8_t* out, int room) {
  uLongf size = room;
  uncompress(out, &size, in, length);
  return static_cast<int>(size);
}

const Peer peers[] = {
    {"LZF compress | liblzf", "LZF decompress | liblzf", CompressionType::LZF,
     [](const uint8_t* in, int length, uint8_t* out, int room) {
       return static_cast<int>(lzf_compress(in, length, out, room));
     },
     [](const uint8_t* in, int length, uint8_t* out, int room) {
       return static_cast<int>(lzf_decompress(in, length, out, room));
     }},
    {"LZ4 compress | liblz4", "LZ4 decompress | liblz4", CompressionType::LZ4,
     [](const uint8_t* in, int length, uint8_t* out, int room) {
       return LZ4_compress_default(reinterpret_cast<const char*>(in), reinterpret_cast<char*>(out),
                                   length, room);
     },
     [](const uint8_t* in, int length, uint8_t* out, int room) {
       return LZ4_decompress_safe(reinterpret_cast<const char*>(in), reinterpret_cast<char*>(out),
                                  length, room);
     }},
    {"zlib compress | libz", "zlib decompress | libz", CompressionType::ZLIB, ZlibCompress,
     ZlibDecompress},
};

void MeasureCodec(vorl::bench::Table* table, const Peer& peer, const std::vector<Block>& blocks) {
  Block ours(2 * BlockSize), theirs(2 * BlockSize);
  size_t next[2] = {0, 0};
  auto turn = [&](int side) { return next[side]++ % blocks.size(); };

  table->Row(
      peer.compressRow, "MB/s", BlockSize / 1e6,
      [&] {
        const iovec out = {ours.data(), ours.size()};
        uint16_t length;
        Keep(Compressor::Compress(peer.type, blocks[turn(0)].data(), BlockSize, &out, 1, &length,
                                  nullptr));
      },
      [&] {
        Keep(peer.compress(blocks[turn(1)].data(), BlockSize, theirs.data(), theirs.size()));
      });

  std::vector<Block> packed;
  for (const Block& block : blocks) {
    packed.emplace_back(2 * BlockSize);
    packed.back().resize(
        peer.compress(block.data(), BlockSize, packed.back().data(), packed.back().size()));
  }
  table->Row(
      peer.decompressRow, "MB/s", BlockSize / 1e6,
      [&] {
        Block& block = packed[turn(0)];
        const iovec in = {block.data(), block.size()};
        Keep(Compressor::Decompress(peer.type, &in, 1, ours.data(), BlockSize));
      },
      [&] {
        const Block& block = packed[turn(1)];
        Keep(peer.decompress(block.data(), block.size(), theirs.data(), BlockSize));
      });
}

}  // namespace

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "codecs, blocks of 8 KiB");
  const std::vector<Block> blocks = SampleBlocks(64);
  Block copy(BlockSize);
  table.Row(
      "XOR checksum | memcpy", "GB/s", BlockSize / 1e9,
      [&] { Keep(XorCrc32::ComputeUnalign(blocks[0].data(), 0, BlockSize)); },
      [&] {
        memcpy(copy.data(), blocks[0].data(), BlockSize);
        Keep(copy[0]);
      });
  for (const Peer& peer : peers) MeasureCodec(&table, peer, blocks);
}
