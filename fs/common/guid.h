#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// An identifier that nobody else makes: a hash of who, when and chance in the
// first word, the time in the second.
union GUID {
  uint8_t id8[16];
  uint64_t id64[2];
};

void GenerateGuid(GUID* guid);
// As text, "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX"; `text` has room for 40 bytes.
void GenerateGuidAsString(char* text);
uint64_t GenerateUid_64();

// A bucket among 8192.
inline uint64_t GUIDHashFunc(const GUID& guid) {
  return (guid.id64[0] + guid.id64[1]) & 0x1FFF;
}
inline bool GUIDEquals(const GUID& a, const GUID& b) {
  return a.id64[0] == b.id64[0] && a.id64[1] == b.id64[1];
}

// The hardware address of the first network interface that has one. Answers 0,
// or 1 when there is none and -1 without a socket; `address` then stays as it is.
int GetMACAddress(void* address, size_t size);

}  // namespace vorl::fs
