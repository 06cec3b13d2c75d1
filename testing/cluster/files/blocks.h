#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Checksums and codecs of file data. This code shares nothing with the library that the stand-in
// tests. A `type` is a FileCompressionType.
namespace vorl::fs::standin {

// Returns the XOR of all bytes, as a little-endian word: the byte at place p of the fid counts in
// the word's byte p % 4. `position` is the place of the first byte.
uint32_t BlockChecksum(std::string_view bytes, uint64_t position);

// Compresses a whole page into at most `room` bytes. Returns how many, or 0 if it can't.
size_t CompressPage(uint32_t type, const char* page, char* out, size_t room);
// False unless `block` is exactly one whole page, compressed in that way.
bool DecompressPage(uint32_t type, std::string_view block, char* page);

}  // namespace vorl::fs::standin
