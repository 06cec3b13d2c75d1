#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Checksums and codecs of file data. Nothing here is shared with the library that it
// checks. A `type` is a FileCompressionType.
namespace vorl::fs::standin {

// The XOR of all bytes, each in the lane of its place in the fid: the byte at p counts
// in byte p % 4 of a little-endian word. `position` is that of the first.
uint32_t BlockChecksum(std::string_view bytes, uint64_t position);

// Compresses a whole page into at most `room` bytes. Answers how many, 0 if it can't.
size_t CompressPage(uint32_t type, const char* page, char* out, size_t room);
// False unless `block` is exactly one whole page, compressed in that way.
bool DecompressPage(uint32_t type, std::string_view block, char* page);

}  // namespace vorl::fs::standin
