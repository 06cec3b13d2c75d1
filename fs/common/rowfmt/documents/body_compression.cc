/*
 * Compresses the body of a serialized document chunk by chunk, leaving its header readable, and
 * undoes this. Each function that takes a whole document first parses the header to find where the
 * body begins. On the way back, Deserialize checks the lengths of all chunks before Decompress
 * touches the first, so the copying loop needs no checks of its own. ParseCompressedBody does the
 * same within a parse and hands the result to ParseFields.
 */
#include "fs/common/rowfmt/documents/body_compression.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "fs/common/rowfmt/documents/document_context.h"

namespace vorl::fs {
namespace {

constexpr uint8_t kMagic = 'Z';

// Shorter documents don't get shorter by compression. Longer ones are sent uncompressed.
constexpr uint64_t kMinCompressed = 32;
// In chunks of 8192 bytes this makes 32768 chunks, which fits the 2 bytes of numChunks.
constexpr uint64_t kMaxCompressed = 256 << 20;

// Goes through memcpy because the lengths can lie at odd addresses.
uint32_t LoadU16(const uint8_t* p) {
  uint16_t v;
  memcpy(&v, p, sizeof(v));
  return v;
}

uint8_t* StoreU16(uint8_t* p, uint32_t v) {
  const auto low = static_cast<uint16_t>(v);
  memcpy(p, &low, sizeof(low));
  return p + sizeof(low);
}

// Prints the message and answers EINVAL, so that a check can report and return in one statement.
[[gnu::format(printf, 1, 2)]] int Malformed(const char* format, ...) {
  va_list args;
  va_start(args, format);
  vprintf(format, args);
  va_end(args);
  return EINVAL;
}

// Reads the header of a serialized document, and goes no further.
int FindBody(const StringRef& doc, ByteReader* body) {
  *body = ByteReader(doc.data_, static_cast<uint32_t>(doc.size_));
  // The header document is thrown away on return; `body` refers to the caller's bytes and stays
  // usable, with its position at the size of the header.
  Arena arena;
  Document header(&arena, true, false);
  DocumentSerializeContext ctx;
  return header.ParseDocHeader(body, &ctx);
}

// Needs at least one byte, so callers ask only after FindBody has succeeded.
bool IsCompressed(const StringRef& doc) {
  return doc.data_[0] & RootTimeDescriptor::kHasCompression;
}

}  // namespace

uint32_t RowColCompressionDesc::CompressedLength(uint32_t chunk) const {
  return LoadU16(lengths + 2 * chunk);
}

int RowColCompressionDesc::Deserialize(ByteReader* in) {
  const uint8_t* start = in->Take(2);
  // Missing bytes count as 0, which is not the magic, so input that is too short fails in the next
  // check.
  const uint8_t magic = start ? start[0] : 0, flags = start ? start[1] : 0;
  if (magic != kMagic) {
    return Malformed("invalid magic in compression desc, expected %x found %x\n", kMagic, magic);
  }
  compressionType = flags >> 4;
  if (!IsValidCompressionType(compressionType)) {
    return Malformed("invalid compressionType %u from flags %u\n", compressionType, flags);
  }
  // The largest unit count is 7, so a chunk has at most 57344 bytes and its length fits in 2
  // bytes. Flags 0x21 mean type 2 and chunks of 8192.
  chunkSize = (flags & 7) * CompressChunkSize;
  if (!chunkSize) return Malformed("invalid chunkSize %u from flags %u\n", chunkSize, flags);

  const uint8_t* count = in->Take(2);
  if (!count) return Malformed("input buf insufficient for nchunks\n");
  numChunks = LoadU16(count);
  const uint8_t* last = in->Take(2);
  if (!last) return Malformed("input buf insufficient for uncompressedSz of last chunk\n");
  lastLength = LoadU16(last);
  if (lastLength > chunkSize) {
    return Malformed("uncompressedSz %u of last chunk is > chunkSize %u\n", lastLength, chunkSize);
  }
  // Counted before Take, so that the message can name the first chunk whose length is missing.
  const uint32_t numLengths = in->Left() / 2;
  lengths = in->Take(2 * numChunks);
  if (!lengths) {
    return Malformed("input buf insufficient for compressedSz for chunk %u\n", numLengths);
  }
  uint32_t bytesLeft = in->Left();
  for (uint32_t i = 0; i < numChunks; ++i) {
    if (const int err = CheckChunk(i, bytesLeft)) return err;
    // Cannot wrap below 0, as CheckChunk has refused a chunk longer than what is left.
    bytesLeft -= CompressedLength(i);
  }
  return 0;
}

// Equal lengths mark a chunk that is stored as it is, and this is the only kind allowed when
// chunkSize is above CompressChunkSize.
int RowColCompressionDesc::CheckChunk(uint32_t i, uint32_t bytesLeft) const {
  const uint32_t compressed = CompressedLength(i), uncompressed = UncompressedLength(i);
  if (compressed > chunkSize) {
    return Malformed("compressedSz %u of chunk at index %u is > chunkSize %u\n", compressed, i,
                     chunkSize);
  }
  if (compressed > uncompressed) {
    return Malformed("compressedSz %u of chunk at index %u is > uncompressedSz %u\n", compressed, i,
                     uncompressed);
  }
  // A compressed chunk has at least one byte, and codecs take no blocks larger than
  // CompressChunkSize.
  if (compressed < uncompressed && (!compressed || chunkSize > CompressChunkSize)) {
    return Malformed("compressedSz %u of chunk at index %u is from no codec\n", compressed, i);
  }
  if (compressed > bytesLeft) {
    return Malformed("input buffer incomplete for decompression of chunk %u expected %u found %u\n",
                     i, compressed, bytesLeft);
  }
  return 0;
}

uint32_t RowColCompressor::Compress(const uint8_t* body, uint32_t size, uint32_t compressionType,
                                    uint8_t* out) {
  // The table of lengths starts at byte 6 and the chunks behind its last entry. A body of 20000
  // bytes has 3 chunks, so they start at byte 12. Both areas are then filled side by side in one
  // loop.
  uint8_t* lengths = out + RowColCompressionDesc::ComputeSerializedSize(0);
  uint8_t* chunk = out + RowColCompressionDesc::ComputeSerializedSize(size);
  uint32_t numChunks = 0, length = 0;
  for (uint32_t offset = 0; offset < size; offset += length) {
    length = std::min<uint32_t>(size - offset, CompressChunkSize);
    const uint8_t* input = body + offset;
    uint8_t padded[CompressChunkSize];
    // Only the last chunk can be short. It is filled up to a full block for the codec, but
    // `length` keeps its real size.
    if (length < CompressChunkSize) {
      memset(std::copy_n(input, length, padded), 0, CompressChunkSize - length);
      input = padded;
    }
    const iovec room = {chunk, length - 1};  // one byte less, or nothing is gained
    uint16_t compressed;
    if (Compressor::Compress(compressionType, input, CompressChunkSize, &room, 1, &compressed,
                             nullptr) != 0) {
      // Also reached when the result doesn't fit the room. No chunk thus takes more than its own
      // length, which keeps the output within the body plus its descriptor.
      memcpy(chunk, input, length);
      compressed = static_cast<uint16_t>(length);
    }
    chunk += compressed;
    lengths = StoreU16(lengths, compressed);
    ++numChunks;
  }
  out[0] = kMagic;
  // The low bits say one unit: chunks are written with CompressChunkSize bytes.
  out[1] = static_cast<uint8_t>(compressionType << 4 | 1);
  // After the loop `length` is that of the last chunk, or 0 for an empty body.
  StoreU16(StoreU16(out + 2, numChunks), length);
  return static_cast<uint32_t>(chunk - out);
}

int RowColCompressor::Decompress(ByteReader* in, uint8_t* out, uint32_t outSize, uint32_t* used) {
  RowColCompressionDesc desc;
  if (const int err = desc.Deserialize(in)) return err;
  // Compares with OutputSize, not the real size, because the codec writes a whole block even for a
  // short last chunk.
  if (desc.OutputSize() > outSize) {
    return Malformed("output buffer insufficient for decompression, expected %u found %u\n",
                     desc.OutputSize(), outSize);
  }
  for (uint32_t i = 0; i < desc.numChunks; ++i) {
    const uint32_t length = desc.UncompressedLength(i), compressed = desc.CompressedLength(i);
    // Take can't fail here, since Deserialize has checked that all chunks are present.
    const iovec chunk = {const_cast<uint8_t*>(in->Take(compressed)), compressed};
    if (compressed == length) {
      memcpy(out, chunk.iov_base, length);
    } else if (const int result =
                   Compressor::Decompress(desc.compressionType, &chunk, 1, out, length);
               result < 0) {
      printf("decompress failed %d for chunk %u clen %u ulen %u\n", result, i, compressed, length);
      // The codec's errors are negative; callers here expect positive ones.
      return -result;
    }
    out += length;
  }
  *used = desc.TotalUncompressedSize();
  return 0;
}

// Answers `doc` itself, still in the caller's memory, when it is too short, too long, malformed,
// already compressed or the type is unknown. Otherwise the result lies in the arena.
StringRef Document::CompressSerializedDoc(const StringRef& doc, uint32_t compressionType,
                                          Arena* arena) {
  if (!RowColCompressionDesc::IsValidCompressionType(compressionType)) return doc;
  if (doc.size_ < kMinCompressed || doc.size_ > kMaxCompressed) return doc;
  ByteReader body;
  if (FindBody(doc, &body) != 0 || IsCompressed(doc)) return doc;
  const uint32_t headerSize = body.i, bodySize = body.Left();
  // Enough for the worst case, in which every chunk is stored as it is.
  auto* out = static_cast<uint8_t*>(arena->Allocate(
      headerSize + RowColCompressionDesc::ComputeSerializedSize(bodySize) + bodySize));
  memcpy(out, doc.data_, headerSize);
  out[0] |= RootTimeDescriptor::kHasCompression;
  const uint32_t used =
      RowColCompressor::Compress(body.Take(bodySize), bodySize, compressionType, out + headerSize);
  return {reinterpret_cast<const char*>(out), headerSize + used};
}

// Uncompresses nothing: the size of the body follows from the number of chunks and the length of
// the last one.
int Document::ComputeSizePostUncompression(const StringRef& doc, bool* compressed, uint32_t* size) {
  ByteReader body;
  if (const int err = FindBody(doc, &body)) return err;
  *compressed = IsCompressed(doc);
  *size = body.size;
  if (!*compressed) return 0;
  *size = body.i;
  RowColCompressionDesc chunks;
  const int err = chunks.Deserialize(&body);
  if (!err) *size += chunks.TotalUncompressedSize();
  return err;
}

// `out` may need more room than ComputeSizePostUncompression says: a compressed body of 100 bytes
// in one chunk of 8192 needs 8192 bytes behind the header.
int Document::DecompressSerializedDoc(const StringRef& doc, uint8_t* out, uint32_t outSize,
                                      uint32_t* used) {
  ByteReader body;
  if (const int err = FindBody(doc, &body)) return err;
  // Without compression the whole document is copied and the work is done.
  const uint32_t copied = IsCompressed(doc) ? body.i : body.size;
  if (copied > outSize) return EINVAL;
  memcpy(out, doc.data_, copied);
  *used = copied;
  if (!IsCompressed(doc)) return 0;
  // The body will be plain, so the flag copied with the header has to go.
  out[0] &= ~RootTimeDescriptor::kHasCompression;
  // Decompress reports the body alone, so the header is added afterwards. After an error `used`
  // means nothing.
  const int err = RowColCompressor::Decompress(&body, out + copied, outSize - copied, used);
  *used += copied;
  return err;
}

int Document::ParseCompressedBody(ByteReader* in, DocumentSerializeContext* ctx) {
  // The extra chunk is for the zeros behind a short last one: a body of 10000 bytes takes two
  // blocks, 16384 bytes, and gets 18192. If the expected size is too small, Decompress refuses.
  const uint32_t room = uncompressedDocBodySize_ + CompressChunkSize;
  auto* bytes = static_cast<uint8_t*>(arena_->Allocate(room));
  uint32_t size;
  if (const int err = RowColCompressor::Decompress(in, bytes, room, &size)) {
    printf("decompression of doc failed %d\n", err);
    return err;
  }
  // Ends at the real size, so the zeros that filled up the last block are not parsed.
  ByteReader body(bytes, size);
  return ParseFields(&body, ctx);
}

}  // namespace vorl::fs
