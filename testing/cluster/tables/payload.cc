#include "testing/cluster/tables/payload.h"

#include <cstring>

namespace vorl::fs::standin {

uint32_t RowChecksum(std::string_view bytes) {
  uint64_t sum = 0;
  size_t at = 0;
  for (uint64_t word; at + sizeof word <= bytes.size(); at += sizeof word) {
    memcpy(&word, bytes.data() + at, sizeof word);
    sum ^= word;
  }
  for (; at < bytes.size(); ++at) sum ^= uint64_t{static_cast<uint8_t>(bytes[at])} << at % 8 * 8;
  return static_cast<uint32_t>(sum ^ sum >> 32);
}

}  // namespace vorl::fs::standin
