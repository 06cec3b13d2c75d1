#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Encryption of this cluster's own (AES-256-GCM):
//
//   iv      16 bytes
//   text    as long as it was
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
// Nothing if it was sealed with another key, or changed since.
std::optional<std::string> Unseal(const std::string& key, std::string_view sealed);

}  // namespace vorl::fs::standin
