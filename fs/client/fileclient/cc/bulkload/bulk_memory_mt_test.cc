// Tests of bulk loads whose workers find no memory.

#include <atomic>
#include <cstdlib>

#include "fs/client/fileclient/cc/bulkload/bulk_testing.h"
#include "fs/common/replaced_new_testing.h"

// How many allocations of the library's threads succeed before one fails; -1 if none is to fail.
static std::atomic<int> allocationsLeft = -1;

static void* AllocateIfAllowed(size_t size) {
  if (allocationsLeft >= 0 && IsLibraryThread() && allocationsLeft-- == 0) return nullptr;
  return malloc(size);
}

namespace vorl::fs {
namespace {

struct BulkLoadWithoutMemory : testing::Test, BulkRig {};

// The load may fail then, but it has to end, and to tell.
TEST_F(BulkLoadWithoutMemory, EachAllocationMayFail) {
  for (const bool full : {true, false}) {
    int failed = 0;
    for (int allocation = 0, left = -1; left < 0; ++allocation) {
      Inode* const table = TableToLoad(full);
      BulkLoader loader(/*flushSize=*/100);
      ASSERT_EQ(0, loader.Init(client_.get(), table, StringRef("")));
      allocationsLeft = allocation;
      for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(0, Append(&loader, NumberedKey(i), {{1, OneCell(std::string(100, 'v'))}}));
      }
      const int err = loader.FinishBulkLoad();
      left = allocationsLeft.exchange(-1);
      if (err) {
        ++failed;
      } else {
        ASSERT_EQ(2, servers_.Keys(FidOf(table)).size()) << allocation;
      }
    }
    EXPECT_GT(failed, 10);
  }
}

}  // namespace
}  // namespace vorl::fs
