#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// How the stand-in encrypts, in code of its own (AES-256-GCM):
//
//   iv      16 bytes
//   text    encrypted, as long as the plain text
//   tag     16 bytes
//
// An empty text stays empty.
namespace vorl::fs::standin {

constexpr size_t KeyLen = 32;
constexpr size_t IvLen = 16;

std::string RandomBytes(size_t size);
std::string NextIv();  // never the same twice

// Throws std::invalid_argument for a key or an IV of the wrong length.
std::string Seal(const std::string& key, std::string_view text, const std::string& iv = NextIv());
// Returns nothing if the text was sealed with another key, or changed since.
std::optional<std::string> Unseal(const std::string& key, std::string_view sealed);

}  // namespace vorl::fs::standin
