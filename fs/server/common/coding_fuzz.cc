#include "fs/server/common/coding.h"

// Whatever a block holds, the reader must stay inside and must move on. And
// when the writer writes a number that has been read, the reader must read the
// same number again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vorl::fs;
  const char* from = reinterpret_cast<const char*>(data);
  const char* const limit = from + size;
  uint32_t value;
  while (const char* end = GetVarint32Ptr(from, limit, &value)) {
    char written[MaxVarint32];
    const char* writtenEnd = EncodeVarint32(written, value);
    uint32_t again;
    VORL_ASSERT(from < end && end <= limit && writtenEnd - written <= end - from);
    VORL_ASSERT(GetVarint32Ptr(written, writtenEnd, &again) == writtenEnd && again == value);
    from = end;
  }
  return 0;
}
