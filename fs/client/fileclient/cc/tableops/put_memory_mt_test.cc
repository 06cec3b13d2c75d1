// Tests of puts that find no memory. Each allocation of a put fails once.

#include <atomic>
#include <cstdlib>
#include <deque>
#include <future>
#include <map>
#include <new>
#include <thread>

#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/client/fileclient/cc/tables/put_testing.h"
#include "fs/common/host/unsent_data.h"
#include "fs/common/replaced_new_testing.h"

namespace {

// How many allocations of this thread succeed before one fails; -1 if none is to fail. After the
// failure there is memory again, or a caller that waits for its rows would wait forever.
thread_local constinit int allocationsLeft = -1;
// The same for all threads of the library together.
std::atomic<int> libraryAllocationsLeft = -1;

}  // namespace

static void* AllocateIfAllowed(size_t size) {
  if (libraryAllocationsLeft >= 0 && IsLibraryThread() && libraryAllocationsLeft-- == 0) {
    return nullptr;
  }
  return allocationsLeft < 0 || allocationsLeft-- > 0 ? malloc(size) : nullptr;
}

namespace vorl::fs {
namespace {

// This test comes first, for the pool's threads keep the messages of successful flushes. Later,
// they would need no memory for one.
TEST_F(TableTest, RowsAreCalledBackOnceWhicheverThreadFindsNoMemory) {
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    std::atomic<int> calls = 0, failures = 0;
    const std::string value = std::to_string(allocation);
    const auto row = [&](const char* key, char type) {
      return new TestRow(key, {.type = type, .value = value, .done = [&](int err) {
                                 if (err) ++failures;
                                 ++calls;
                               }});
    };
    std::vector<ApiCommonPut*> rows = {row("a", ApiCommonPut::AsyncPut),
                                       row("b", ApiCommonPut::AsyncPut),
                                       row("c", ApiCommonPut::SyncPut)};
    libraryAllocationsLeft = allocation;
    ASSERT_EQ(0, apiCommonPutOrDelete(rows, table, nullptr, /*shouldFlush=*/true,
                                      /*shouldBlock=*/false, /*isRowMut=*/false));
    table->DrainPutBuffers();
    table->table().check_and_clear_periodic_flush();  // or the next put reports that "c" was lost
    left = libraryAllocationsLeft.exchange(-1);
    ASSERT_EQ(2, calls) << allocation;
    ASSERT_EQ(0, TestRow::references) << allocation;
    ASSERT_EQ(0, TestRow::alive) << allocation;
    if (failures == 0) {
      ASSERT_EQ(value, servers_.GetCell(FidOf(table), "b", "f", "q")) << allocation;
    }
  }
}

// The rows of these calls wait for the same older buffer, and so are queued together.
TEST_F(TableTest, RowsThatShareARequestAreStoredWhicheverAllocationFails) {
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    std::atomic<int> calls = 0;
    const auto put = [&](std::initializer_list<const char*> keys, const std::string& value) {
      std::vector<ApiCommonPut*> rows;
      for (const char* key : keys) {
        rows.push_back(new TestRow(key, {.type = ApiCommonPut::AsyncPut,
                                         .value = value,
                                         .hasBriefCallBack = true,
                                         .done = [&](int) { ++calls; }}));
      }
      ASSERT_EQ(0, apiCommonPutOrDelete(rows, table, nullptr, /*shouldFlush=*/true,
                                        /*shouldBlock=*/false, /*isRowMut=*/false));
    };
    InjectIntoTables(PutProc, {.delayMillis = standin::Fault::Long});
    put({"a", "b", "c"}, "old");
    const std::string value = std::to_string(allocation);
    for (const char* key : {"a", "b", "c"}) put({key}, value);
    libraryAllocationsLeft = allocation;
    EndDelaysUntil(std::async(std::launch::async, [&] { table->DrainPutBuffers(); }));
    left = libraryAllocationsLeft.exchange(-1);
    ASSERT_EQ(6, calls) << allocation;
    ASSERT_EQ(0, TestRow::references) << allocation;
    ASSERT_EQ(0, TestRow::alive) << allocation;
    for (const char* key : {"a", "b", "c"}) {
      ASSERT_EQ(value, servers_.GetCell(FidOf(table), key, "f", "q")) << allocation;
    }
  }
}

TEST_F(TableTest, APutThatItsThreadSendsWithoutMemoryFailsAlone) {
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    const std::string value = std::to_string(allocation);
    std::vector<ApiCommonPut*> rows = {new TestRow("a", {.value = value})};
    allocationsLeft = allocation;
    const int err = apiCommonPutOrDelete(rows, table, nullptr, /*shouldFlush=*/true,
                                         /*shouldBlock=*/true, /*isRowMut=*/false);
    left = std::exchange(allocationsLeft, -1);
    ASSERT_EQ(err ? ENOMEM : 0, std::abs(err)) << allocation;
    delete rows[0];
    ASSERT_EQ(0, apiCommonFlushPuts(nullptr, table)) << allocation;
    ASSERT_EQ(0, TestRow::references) << allocation;
    ASSERT_EQ(0, TestRow::alive) << allocation;
    if (err) continue;
    ASSERT_EQ(value, servers_.GetCell(FidOf(table), "a", "f", "q")) << allocation;
  }
}

// Two users put rows into the same range, and use each other's keys. They also fill buffers whose
// keys are just being sent.
TEST_F(TableTest, APutWithoutMemoryIsRefusedOrStored) {
  struct Step {
    uid_t uid;
    const char* key;
    bool flush = false;
    bool block = false;
    bool isRowMut = false;
    size_t size = 10;
  };
  const Step steps[] = {{1, "a"},
                        {2, "b"},
                        {2, "a"},
                        {1, "c", true},
                        {1, "c"},
                        {1, "d"},
                        {2, "c", true},
                        {1, "c", false, false, false, 200'000},
                        {2, "b"},
                        {1, "b", true},
                        {2, "d", true, true},
                        {1, "d", false, false, true}};
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  std::map<std::string, std::string> expected;
  int writes = 0, refused = 0;
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    std::deque<TestPut> puts;
    left = allocation;
    for (const Step& step : steps) {
      const std::string value = std::to_string(++writes) + std::string(step.size, '.');
      std::vector<ApiCommonPut*> rows;
      for (int i = 0; i <= 2 * step.isRowMut; ++i) {
        // A waiting thread would send a synchronous row itself, and find no memory for that.
        const char type = step.block ? ApiCommonPut::AsyncPut : ApiCommonPut::SyncPut;
        rows.push_back(&puts.emplace_back(step.key, "q", value, type).put);
      }
      const ThreadIdentity user(TestUser(54'000 + step.uid));
      allocationsLeft = left;
      const int err =
          apiCommonPutOrDelete(rows, table, nullptr, step.flush, step.block, step.isRowMut);
      left = std::exchange(allocationsLeft, -1);
      ASSERT_EQ(err ? ENOMEM : 0, err) << allocation;
      for (const ApiCommonPut* row : rows) ASSERT_EQ(err != 0, row != nullptr) << allocation;
      err ? void(++refused) : void(expected[step.key] = value);
    }
    ASSERT_EQ(0, apiCommonFlushPuts(nullptr, table)) << allocation;
    for (const auto& [key, value] : expected) {
      ASSERT_TRUE(value == servers_.GetCell(FidOf(table), key, "f", "q")) << allocation << key;
    }
  }
  EXPECT_GT(refused, 10);
}

// A put with `shouldFlush` may find no memory to send its buffer. If its call then returned 0,
// nothing would send the row soon. It has to wait for a buffer that has its key and other puts'
// rows, and that one for earlier buffers with the same keys.
TEST_F(TableTest, AnUnbufferedPutWithoutMemoryIsRefusedOrSent) {
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    std::deque<TestPut> puts;
    std::atomic<int> answered = 0;
    const auto put = [&](const char* key, const std::string& value, bool flush) {
      VorlCPut& row = puts.emplace_back(key, "q", value, ApiCommonPut::AsyncPut).put;
      row.setCallBackParam(&answered);
      row.setCallBackMethod([](int, void* count) { ++*static_cast<std::atomic<int>*>(count); });
      std::vector<ApiCommonPut*> rows = {&row};
      if (flush) allocationsLeft = left;
      const int err = apiCommonPutOrDelete(rows, table, nullptr, flush, /*shouldBlock=*/false,
                                           /*isRowMut=*/false);
      if (flush) left = std::exchange(allocationsLeft, -1);
      return err;
    };
    const std::string value = std::to_string(allocation);
    InjectIntoTables(PutProc, {.times = 2, .delayMillis = standin::Fault::Long});
    for (const char* key : {"a", "b"}) put(key, std::string(100'000, 'o'), true);  // two requests
    put("a", value, false);
    put("b", value, false);
    left = allocation;
    const int err = put("a", value, true);
    ASSERT_EQ(err ? ENOMEM : 0, err) << allocation;
    EndDelaysUntil(std::async([&] {
      while (answered < (err ? 2 : 5)) std::this_thread::yield();
    }));
    ASSERT_EQ(0, apiCommonFlushPuts(nullptr, table));
    for (const char* key : {"a", "b"}) {
      ASSERT_EQ(value, servers_.GetCell(FidOf(table), key, "f", "q")) << allocation;
    }
  }
}

// Closing a table and reading a row flush the put buffers, and must not fail because memory is
// short.
TEST_F(TableTest, AFlushThatFindsNoMemoryIsMadeAllTheSame) {
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  const std::function<void()> flushes[] = {[&] { table->DrainPutBuffers(); },
                                           [&] { table->table().puts().FlushRange("a"); }};
  int puts = 0;
  for (const auto& flush : flushes) {
    for (int allocation = 0, left = -1; left < 0; ++allocation) {
      const std::string value = std::to_string(++puts);
      TestPut put("a", "q", value, ApiCommonPut::AsyncPut);
      std::vector<ApiCommonPut*> rows = {&put.put};
      ASSERT_EQ(0, apiCommonPutOrDelete(rows, table, nullptr, /*shouldFlush=*/false,
                                        /*shouldBlock=*/false, /*isRowMut=*/false));
      allocationsLeft = allocation;
      flush();
      left = std::exchange(allocationsLeft, -1);
      ASSERT_EQ(value, servers_.GetCell(FidOf(table), "a", "f", "q"));
      table->DrainPutBuffers();  // until `put` has been called back
    }
  }
}

// If a put finds no memory, the buffer that was made for its row may stay empty. It must not count
// as unsent.
TEST_F(TableTest, APutWithoutMemoryLeavesNothingUnsent) {
  const standin::TableOptions options = {.families = {{"f"}}};
  Inode* const table = MakeTable("/t", options);
  TabletRef tablet;  // known already, so that only the put itself needs memory
  ASSERT_EQ(0, table->table().tablets().GetTabletEntry("a", &tablet));
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    TestPut put("a", "q", "value");
    std::vector<ApiCommonPut*> rows = {&put.put};
    allocationsLeft = allocation;
    apiCommonPutOrDelete(rows, table, nullptr, /*shouldFlush=*/false, /*shouldBlock=*/false,
                         /*isRowMut=*/false);
    left = std::exchange(allocationsLeft, -1);
    table->DrainPutBuffers();
    ASSERT_EQ(0, UnsentData::NumHolders(UnsentData::Tables)) << allocation;
  }
}

}  // namespace
}  // namespace vorl::fs
