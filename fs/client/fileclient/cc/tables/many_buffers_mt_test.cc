#include <ctime>

#include "fs/client/fileclient/cc/tables/put_testing.h"

namespace vorl::fs {
namespace {

double CpuMicros() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec * 1e6 + now.tv_nsec / 1e3;
}

struct ManyBuffers : TableTest {
  // The processor time that a get's flush takes, while all other tablets have a buffered row each.
  double MicrosOfFlush(int tablets) {
    constexpr int Flushes = 1000;
    const auto key = [](int n) { return std::to_string(10'000 + n); };
    standin::TableOptions options = {.families = {{"f"}}};
    for (int n = 1; n < tablets; ++n) options.splitKeys.push_back(key(n));
    Inode* const table = MakeTable("/t" + std::to_string(tablets), options);
    for (int n = 1; n < tablets; ++n) {
      std::vector<ApiCommonPut*> rows = {new TestRow(key(n), {.type = ApiCommonPut::AsyncPut})};
      EXPECT_EQ(0, apiCommonPutOrDelete(rows, table, client_.get(), false, false, false));
    }
    const double start = CpuMicros();
    for (int n = 0; n < Flushes; ++n) table->table().puts().FlushRange("1");
    const double each = (CpuMicros() - start) / Flushes;
    table->DrainPutBuffers();
    return each;
  }
};

TEST_F(ManyBuffers, AreNoneOfAGetsBusiness) {
  const double few = MicrosOfFlush(100), many = MicrosOfFlush(3000);
  EXPECT_LT(many, 5 * few + 5);
}

}  // namespace
}  // namespace vorl::fs
