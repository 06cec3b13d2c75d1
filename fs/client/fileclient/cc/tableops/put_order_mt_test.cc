// If one thread writes a row several times, the last write must be the one that stays.

#include <deque>
#include <map>
#include <random>
#include <system_error>

#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using Random = std::mt19937;

constexpr int Keys = 6;

class PutOrder : public TableTest {
 protected:
  Inode* const table_ = MakeTable("/t", {.families = {{"f"}}, .splitKeys = {"k0003"}});
  const FidMsg fid_ = FidOf(table_);
};

TEST_F(PutOrder, ADeleteWaitsForAPutThatIsHeldBack) {
  InjectIntoTables(PutProc, {.delayMillis = standin::Fault::Long});
  TestPut put("k0001", "q", "v", ApiCommonPut::BufferedPut);
  std::vector<ApiCommonPut*> rows = {&put.put};
  ASSERT_EQ(0, apiCommonPutOrDelete(rows, table_, nullptr, true, false, false));
  auto deletion = std::async([&] {
    TestPut row("k0001", "q", "", ApiCommonPut::SyncDeleteRow);
    std::vector<ApiCommonPut*> rows = {&row.put};
    EXPECT_EQ(0, apiCommonPutOrDelete(rows, table_, nullptr, true, true, false));
  });
  EXPECT_EQ(std::future_status::timeout, deletion.wait_for(std::chrono::milliseconds(50)));
  EndDelaysUntil(deletion);
  table_->DrainPutBuffers();
  EXPECT_TRUE(servers_.Keys(fid_).empty());
}

// One thread writes for two users. Afterwards the table must hold the same as a plain map.
class PutOrderModel : public PutOrder {
 protected:
  // A new value of 10 bytes to a megabyte.
  std::string Value(Random& random) {
    size_t size = 10;
    for (int i = random() % 6; i > 0; --i) size *= 10;
    return std::to_string(++writes_) + std::string(size, '.');
  }

  void Write(Random& random) {
    const ThreadIdentity user(TestUser(54'000 + random() % 2));
    std::vector<ApiCommonPut*> rows;
    for (int i = random() % 4 ? 1 : 3; i > 0; --i) {
      const std::string key = NumberedKey(random() % Keys);
      const bool deletes = random() % 3 == 0;
      const std::string value = deletes ? "" : Value(random);
      const int type = deletes ? ApiCommonPut::SyncDeleteRow : ApiCommonPut::SyncPut;
      TestPut& write = rows_.emplace_back(key, "q", value, type + random() % 3);
      if (deletes) write.put.rc.columnFamilies.clear();
      rows.push_back(&write.put);
      expected_[key] = value;
    }
    EXPECT_EQ(0, apiCommonPutOrDelete(rows, table_, nullptr, random() % 4 == 0, random() % 2,
                                      /*isRowMut=*/false));
  }

  // One kind of fault at a time: a server may apply a put that it has delayed even after the client
  // has lost the connection and sent the put again.
  void Disturb(Random& random) {
    Heal();
    const auto changes = {&standin::TableService::Split, &standin::TableService::Merge,
                          &standin::TableService::Move};
    const standin::Fault faults[] = {
        {.times = 2, .delayMillis = 5}, {.loseReply = true, .hangUp = true}, {.drop = true}};
    try {
      (servers_.*changes.begin()[random() % 3])(fid_, NumberedKey(random() % Keys));
    } catch (const std::system_error&) {
      // A tablet begins with this key already, or the key lies in the last tablet.
    }
    InjectIntoTables(PutProc, faults[random() % std::size(faults)]);
    const int every = 2 + random() % 5;
    servers_.Inject(fid_, {.status = EAGAIN, .times = 8, .matches = [=, n = 0](auto) mutable {
                             return ++n % every == 0;
                           }});
  }

  int writes_ = 0;
  std::deque<TestPut> rows_;
  std::map<std::string, std::string> expected_;
};

TEST_F(PutOrderModel, TheServersHaveWhatAMapHas) {
  Random random(standin::SoakSeed());
  for (standin::Soak soak(40); !HasFailure() && soak.Next();) {
    Disturb(random);
    for (int i = 0; i < 25; ++i) Write(random);
    ASSERT_EQ(0, apiCommonFlushPuts(nullptr, table_));
    rows_.clear();
    for (const auto& [key, value] : expected_) {
      standin::Soak::Checked();
      const std::string stored = servers_.GetCell(fid_, key, "f", "q").value_or("");
      EXPECT_TRUE(stored == value)
          << key << " has " << stored.substr(0, 8) << " in place of " << value.substr(0, 8);
    }
  }
}

}  // namespace
}  // namespace vorl::fs
