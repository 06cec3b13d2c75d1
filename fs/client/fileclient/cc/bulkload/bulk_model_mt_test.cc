// Loads rows while the cluster changes and fails, and compares the table with what it should hold.

#include <map>
#include <random>
#include <system_error>

#include "fs/client/fileclient/cc/bulkload/bulk_testing.h"
#include "fs/common/rowfmt/cells/cell_stream_testing.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using standin::Fault;

constexpr int Keys = 300;

class BulkModel : public testing::Test, protected BulkRig {
 protected:
  void Reshape() {
    const auto changes = {&standin::TableService::Split, &standin::TableService::Split,
                          &standin::TableService::Merge, &standin::TableService::Move};
    try {
      (servers_.*changes.begin()[random_() % 4])(FidOf(table_), NumberedKey(random_() % Keys));
    } catch (const std::system_error&) {
      // The key begins a tablet already, or lies in the last one.
    }
  }

  // Causes a fault that a load has to get over.
  void Disturb(bool full) {
    const Fault faults[] = {{.times = 2, .status = ENODEV},
                            {.times = 3, .delayMillis = 5},
                            {.loseReply = true, .hangUp = true},
                            {.drop = true}};
    const Fault& fault = faults[random_() % std::size(faults)];
    switch (random_() % 6) {
      case 0:
        return Inject(CreateDanglingWithTimeoutProc, fault);
      case 1:
        return Inject(FileWriteMCProc, fault);
      case 2:
        return servers_.ScriptImports(FidOf(table_), {{EBUSY}, {0}, {EBADFD}, {ERANGE}});
      case 3:
        if (dead_ < 0) cluster_.KillServer(dead_ = random_() % options_.servers);
        return;
      default:
        return InjectIntoTables(ImportProcedure(full), fault);
    }
  }

  // Causes a fault that may end the load. Answers the error that it ends with then.
  int Doom() {
    if (random_() % 2) {
      servers_.ScriptImports(FidOf(table_), {{0}, {ENOSPC}});
    } else {
      Inject(random_() % 2 ? FileWriteMCProc : CreateDanglingWithTimeoutProc, {.status = ENOSPC});
    }
    return ENOSPC;
  }

  void Load() {
    const bool full = random_() % 2;
    // The families keep three versions, so a row that is imported twice is seen.
    table_ = TableToLoad(full, {.families = {{"f", 3}, {"g", 3}}, .splitKeys = {"k0100"}});
    const Changed budget(BLQueueSize, uint64_t{1} << (20 + random_() % 10));
    const int doomedAt = random_() % 4 ? -1 : random_() % Keys;
    int excuse = 0;
    std::map<std::string, std::string> rows;

    BulkLoader loader(1 + random_() % 20'000);
    ASSERT_EQ(0, loader.Init(client_.get(), table_, {}));
    for (int i = 0; i < Keys; ++i) {
      if (random_() % 40 == 0) Reshape();
      if (random_() % 100 == 0) Disturb(full);
      if (i == doomedAt) excuse = Doom();
      RowValues values;
      for (const int id : {1, 2}) {
        if (random_() % 4 == 0) continue;
        const size_t length = random_() % 100 ? random_() % 200 : 70'000;
        const std::string value = std::to_string(random_()) + std::string(length, 'a' + i % 26);
        values.emplace_back(id, OneCell(value));
        std::string& text = rows[NumberedKey(i)];
        text += (text.empty() ? "" : ",") + std::string(id == 1 ? "f:q=" : "g:q=") + value;
      }
      ASSERT_EQ(0, Append(&loader, NumberedKey(i), values));
    }
    Reshape();
    const int result = loader.FinishBulkLoad();
    EXPECT_TRUE(result == 0 || result == excuse) << result;

    if (dead_ >= 0) cluster_.ReviveServer(std::exchange(dead_, -1));
    Heal();
    Compare(rows, result == 0);
  }

  void Compare(std::map<std::string, std::string> rows, bool complete) {
    const FidMsg fid = FidOf(table_);
    TableAttr attr;
    attr.set_bulkload(false);
    ASSERT_EQ(0, client_->ModifyTableAttr(&fid, &attr, nullptr, false, nullptr));
    TestScan scan;
    ASSERT_EQ(0, scan.Run(table_));
    if (complete) {
      EXPECT_EQ(rows.size(), scan.keys.size());
    }
    for (size_t i = 0; i < scan.keys.size(); ++i) {
      standin::Soak::Checked();
      ASSERT_TRUE(rows[scan.keys[i]] == scan.rows[i]) << scan.keys[i];
      for (const auto& [family, cells] : servers_.Get(fid, scan.keys[i])) {
        ASSERT_EQ(1, std::ranges::count(CellText(cells), '=')) << scan.keys[i];
      }
    }
  }

  std::mt19937 random_{standin::SoakSeed()};
  Inode* table_ = nullptr;
  int dead_ = -1;
};

TEST_F(BulkModel, ALoadThatSucceedsHasStoredEachRowOnce) {
  for (standin::Soak soak(12, standin::Soak::Grows); !HasFailure() && soak.Next();) Load();
  ExpectNoComplaints();

  int files = 0;
  for (const auto& write : Requests<WriteFileRequest>(FileWriteMCProc)) {
    ASSERT_EQ(0, client_->itab_->OpenCount(write.fid()));
    ++files;
  }
  EXPECT_GT(files, 0);
}

}  // namespace
}  // namespace vorl::fs
