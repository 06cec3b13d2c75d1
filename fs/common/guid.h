#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// An identifier that is unique in the whole world. Its first word is a hash of the host's hardware
// address, the time and a random number, its second word is the time.
union GUID {
  uint8_t id8[16];
  uint64_t id64[2];
};

void GenerateGuid(GUID* guid);
// Writes a new identifier as text, "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX". `text` has room for 40
// bytes.
void GenerateGuidAsString(char* text);
uint64_t GenerateUid_64();

// Answers the identifier's bucket in a hash table of 8192 buckets.
inline uint64_t GUIDHashFunc(const GUID& guid) {
  return (guid.id64[0] + guid.id64[1]) & 0x1FFF;
}
inline bool GUIDEquals(const GUID& a, const GUID& b) {
  return a.id64[0] == b.id64[0] && a.id64[1] == b.id64[1];
}

// Writes the hardware address of the first network interface that has one into `address`, and
// answers 0. Answers 1 if there is none, or -1 if no socket can be opened; then `address` stays as
// it is.
int GetMACAddress(void* address, size_t size);

}  // namespace vorl::fs
