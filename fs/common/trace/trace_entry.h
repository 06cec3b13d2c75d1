#pragma once

#include <sys/time.h>

#include <cstdint>
#include <cstring>
#include <memory>

namespace vorl::fs {

// A record in a trace buffer, little-endian, followed by its arguments:
// `length` words of 8 bytes, strings first, each in a slot of the same size,
// then numbers. Saved buffers are read back byte for byte.
struct TraceEntry {
  struct SourceInfo {
    uint16_t fileId;
    uint16_t lineNo;
  };

  uint8_t level;
  uint8_t module;
  uint8_t length;
  uint8_t type;  // a TracePattern
  SourceInfo source;
  uint32_t nextEntry;  // offset of this entry's end
  uint32_t prevEntry;
  int64_t seconds;
  int64_t microseconds;
  uint64_t userDefID;
  uint64_t fmt;  // the format's address in the process that wrote the entry
};
static_assert(sizeof(TraceEntry) == 48);

// The entries of a buffer, one behind the other.
struct TraceMemory {
  std::unique_ptr<uint8_t[]> bytes;
  uint32_t size = 0;
  uint32_t current = 0;    // end of the used part
  uint32_t printed = 0;    // end of the part that has been printed
  uint32_t prev = 0;       // the newest entry
  uint32_t lastEntry = 0;  // the newest of an older chain, which only saved buffers have
  bool saved = false;      // read from a file: its formats lie in another process

  // Copies the entry at `offset`, and points `data` at its arguments. Answers
  // false if the entry isn't sound or doesn't end at `limit` or before.
  bool Read(uint32_t offset, uint32_t limit, TraceEntry* entry, const uint8_t** data) const {
    if (offset > limit || limit - offset < sizeof *entry) return false;
    memcpy(entry, &bytes[offset], sizeof *entry);
    *data = &bytes[offset + sizeof *entry];
    const uint64_t end = uint64_t{offset} + sizeof *entry + 8 * entry->length;
    return end <= limit && entry->nextEntry == end;
  }
};

}  // namespace vorl::fs
