#include "fs/server/db/write_context.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

const uint8_t* Bytes(const char* text) {
  return reinterpret_cast<const uint8_t*>(text);
}

TEST(WriteContext, AppendsUpToItsEndAndNotPastIt) {
  uint8_t buffer[4] = {};
  WriteContext context{buffer, 3};
  WriteContextPrinter(&context, Bytes("ab"), 2);
  WriteContextPrinter(&context, nullptr, 0);
  WriteContextPrinter(&context, Bytes("c"), 1);
  EXPECT_EQ(3, context.i);
  EXPECT_STREQ("abc", reinterpret_cast<char*>(buffer));
  EXPECT_DEATH(WriteContextPrinter(&context, Bytes("d"), 1), "c->i \\+ len <= c->len");
  // A length that wraps around must not look small.
  EXPECT_DEATH(WriteContextPrinter(&context, Bytes("d"), uint64_t{1} << 32), "c->i \\+ len");
}

}  // namespace
}  // namespace vorl::fs
