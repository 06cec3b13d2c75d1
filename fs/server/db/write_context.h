#pragma once

#include <cstdint>
#include <cstring>

#include "fs/common/assert.h"

namespace vorl::fs {

// A buffer to write into. Its owner has made it large enough for all that will
// be written.
struct WriteContext {
  uint8_t* buf;
  uint32_t len;
  uint32_t i = 0;  // bytes written
};

// A printer callback that writes into a WriteContext, its `arg`.
inline void WriteContextPrinter(void* arg, const uint8_t* bytes, uint64_t len) {
  auto* c = static_cast<WriteContext*>(arg);
  VORL_ASSERT(c->i + len <= c->len);
  if (len) memcpy(c->buf + c->i, bytes, len);
  c->i += static_cast<uint32_t>(len);
}

}  // namespace vorl::fs
