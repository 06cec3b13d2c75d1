// Two users work with one table while its servers fail. The test knows what the table should hold.

#include <atomic>
#include <deque>
#include <map>
#include <random>
#include <system_error>
#include <thread>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/common/errors.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using Random = std::mt19937;

constexpr int Threads = 4, KeysEach = 12, StepsInARound = 25;
// The length of a key tells which user writes it.
constexpr uid_t UserOf(size_t keyLength) {
  return 54'000 + keyLength;
}

// A put or a delete, and the status that its callback has got.
struct Write {
  static constexpr int Untold = -1;

  Write(const std::string& key, const std::string& value, char type, int64_t timestamp)
      : row(key, "q", value, type, timestamp), text("f:q=" + value) {
    if (type & ApiCommonPut::DeleteBit) {
      row.put.rc.columnFamilies.clear();
      text.clear();
    }
    row.put.setCallBackParam(this);
    const auto told = [](int status, void* self) {
      EXPECT_EQ(Untold, static_cast<Write*>(self)->status.exchange(status)) << "told twice";
    };
    row.put.setCallBackMethod(told, /*isBrief=*/true);
  }

  TestPut row;
  std::string text;  // what the row reads as after this write
  std::atomic<int> status{Untold};
};

// What a round has seen of failures.
struct Outcome {
  // Some row or call has failed.
  std::atomic<bool> failed{false};
  // A call has reported the failure of a row that no call had waited for.
  std::atomic<bool> reported{false};
  // A row is missing that no call had waited for.
  std::atomic<bool> missing{false};
};

// One thread and its rows. These lie between the rows of the other threads.
class Writer {
 public:
  Writer(int number, Inode* table, Outcome* outcome) : table_(table), outcome_(*outcome) {
    for (int i = 0; i < KeysEach; ++i) {
      keys_.push_back(NumberedKey(i * Threads + number) + (number % 2 ? "+" : ""));
    }
  }

  void Run(Random random) {
    const ThreadIdentity user(TestUser(UserOf(keys_[0].size())));
    for (int step = 0; step < StepsInARound; ++step) {
      const std::string& key = keys_[random() % KeysEach];
      const int what = random() % 100;
      if (what < 72) {
        const char kind = what < 65 ? ApiCommonPut::SyncPut : ApiCommonPut::SyncDeleteRow;
        Send(key, kind + random() % 3, random() % 4 == 0, random() % 2, random);
      } else if (what < 90) {
        Get(what % 3 ? std::vector{key} : keys_, what % 2);
      } else if (what < 95) {
        Scan();
      } else if (apiCommonFlushPuts(nullptr, table_) != 0) {
        outcome_.failed = outcome_.reported = true;
      }
    }
  }

  // Call this once no request is under way. Compares the rows with what the servers hold; the next
  // round starts from there.
  void Settle(standin::TableService& servers) {
    for (const std::string& key : keys_) {
      const auto value = servers.GetCell(TableRig::FidOf(table_), key, "f", "q");
      const std::string text = value ? "f:q=" + *value : "";
      Compare(key, text);
      rows_[key].before = text;
      rows_[key].writes.clear();
    }
  }

 private:
  struct Row {
    std::string before;
    std::deque<Write> writes;
  };

  void Send(const std::string& key, char type, bool flush, bool block, Random& random) {
    const std::string value = std::to_string(++time_) + std::string(random() % 8 ? 0 : 60'000, '.');
    std::deque<Write>& writes = rows_[key].writes;
    Write& write = writes.emplace_back(key, value, type, time_);
    std::vector<ApiCommonPut*> rows = {&write.row.put};
    const int err = apiCommonPutOrDelete(rows, table_, nullptr, flush, block, false);
    if (err) outcome_.failed = true;
    if (rows[0]) {
      EXPECT_EQ(EIO, err);
      outcome_.reported = true;
      writes.pop_back();
    } else if (flush && block && !write.row.put.isCalledBack()) {
      write.status = err;
    }
  }

  void Get(const std::vector<std::string>& keys, bool multi) {
    TestGets read(keys);
    ASSERT_EQ(0, read.Run(table_, multi, true));
    for (size_t i = 0; i < keys.size(); ++i) Compare(keys[i], read.rows[i]);
  }

  void Scan() {
    TestScan scan;
    scan.flush = true;
    ASSERT_EQ(0, scan.Run(table_));
    std::map<std::string, std::string> seen;
    for (size_t i = 0; i < scan.keys.size(); ++i) {
      EXPECT_TRUE(i == 0 || scan.keys[i - 1] < scan.keys[i]) << scan.keys[i];
      seen[scan.keys[i]] = scan.rows[i];
    }
    for (const std::string& key : keys_) Compare(key, seen[key]);
  }

  // The row must be as the last successful write has left it, or a later one: a write may have been
  // made though its call failed.
  void Compare(const std::string& key, const std::string& text) {
    standin::Soak::Checked();
    Row& row = rows_[key];
    for (Write& write : row.writes) {
      // A read waits until the servers have answered a row, and the row's callback comes soon
      // after.
      while (write.status == Write::Untold && write.row.put.isCalledBack()) {
        std::this_thread::yield();
      }
      if (write.status > 0) outcome_.failed = true;
    }
    for (auto write = row.writes.rbegin(); write != row.writes.rend(); ++write) {
      if (write->text == text) return;
      ASSERT_NE(0, write->status) << key << " has " << text.substr(0, 12) << " in place of "
                                  << write->text.substr(0, 12);
      if (write->status == Write::Untold) outcome_.missing = true;
    }
    EXPECT_TRUE(row.before == text) << key << " has " << text.substr(0, 12);
  }

  Inode* const table_;
  Outcome& outcome_;
  std::vector<std::string> keys_;
  std::map<std::string, Row> rows_;
  int64_t time_ = 0;
};

class TableModel : public TableTest {
 protected:
  void Reshape(Random& random) {
    const std::string key = NumberedKey(random() % (Threads * KeysEach));
    const auto changes = {&standin::TableService::Split, &standin::TableService::Merge,
                          &standin::TableService::Move};
    try {
      (servers_.*changes.begin()[random() % 3])(FidOf(table_), key);
    } catch (const std::system_error&) {
      // A tablet begins with this key already, or the key lies in the last tablet.
    }
  }

  // Answers the server that it has killed, or -1.
  int Disturb(Random& random) {
    const int number = random() % options_.servers;
    const int procedures[] = {PutProc, PutProc, GetProc, MultiTabletGetProc, ScanProc};
    const standin::Fault faults[] = {{.times = 2, .status = ENODEV},
                                     {.times = 3, .delayMillis = 5},
                                     {.loseReply = true, .hangUp = true},
                                     {.drop = true}};
    const size_t kind = random() % (std::size(faults) + 1);
    if (kind < std::size(faults)) {
      InjectIntoTables(procedures[random() % std::size(procedures)], faults[kind]);
      return -1;
    }
    cluster_.KillServer(number);
    return number;
  }

  void Round(Random& random) {
    const bool refusals = random() % 3 == 0;
    if (refusals) servers_.Inject(FidOf(table_), {.status = EACCES, .times = 2});
    if (random() % 2) servers_.Inject(FidOf(table_), {.status = EAGAIN, .times = 3});
    Reshape(random);
    std::vector<std::thread> threads;
    for (Writer& writer : writers_) threads.emplace_back(&Writer::Run, &writer, Random(random()));
    const int dead = Disturb(random);
    for (int i = 0; i < 3; ++i) {
      usleep(random() % 2000);
      Reshape(random);
    }
    for (std::thread& thread : threads) thread.join();

    table_->DrainPutBuffers();
    if (apiCommonFlushPuts(nullptr, table_) != 0) outcome_.failed = outcome_.reported = true;
    if (dead >= 0) cluster_.ReviveServer(dead);
    Heal();
    servers_.Heal(FidOf(table_));
    for (Writer& writer : writers_) writer.Settle(servers_);
    EXPECT_LE(outcome_.failed.exchange(false), refusals);
    EXPECT_LE(outcome_.missing.exchange(false), outcome_.reported.exchange(false));
  }

  Inode* const table_ = MakeTable("/t", {.families = {{"f"}}, .splitKeys = {"k0015", "k0030"}});
  Outcome outcome_;
  std::deque<Writer> writers_;
};

TEST_F(TableModel, EveryRowIsStoredOrItsFailureIsTold) {
  for (int i = 0; i < Threads; ++i) writers_.emplace_back(i, table_, &outcome_);
  Random random(standin::SoakSeed());
  for (standin::Soak soak(40); !HasFailure() && soak.Next();) Round(random);

  for (const PutRequest& put : TableRequests<PutRequest>(PutProc)) {
    for (const CompressedRow& row : put.compressedrows()) {
      ASSERT_EQ(UserOf(row.compressedkeylength()), put.creds().uid());
    }
  }
  const auto expectEitherUser = [](const auto& requests) {
    for (const auto& request : requests) ASSERT_GT(request.creds().uid(), UserOf(0));
  };
  expectEitherUser(TableRequests<GetRequest>(GetProc));
  expectEitherUser(TableRequests<MultiTabletGetRequest>(MultiTabletGetProc));
  expectEitherUser(TableRequests<ScanRequest>(ScanProc));
  expectEitherUser(TableRequests<TabletLookupRequest>(TabletLookupProc));
}

}  // namespace
}  // namespace vorl::fs
