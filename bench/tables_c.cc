// The C functions for tables, beside the operation layer called directly.

#include <malloc.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <random>
#include <string>
#include <vector>

#include "bench/crew.h"
#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "testing/cluster/tables/table_service.h"

using namespace vorl::fs;
using vorl::bench::Crew;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;

namespace {

constexpr int Servers = 3;
constexpr size_t KeyLength = 16;
constexpr size_t FlushEvery = 5000;

const byte_t* Bytes(std::string_view text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

// Lets the main thread wait for a callback.
class Signal {
 public:
  static void Raise(int32_t err, void*, void* signal) {
    Must(err == 0, "a call has failed");
    auto* const self = static_cast<Signal*>(signal);
    std::lock_guard<std::mutex> hold(self->mtx_);
    self->raised_ = true;
    // The mutex is still held here, so the waiter can't return from Await(), and perhaps destroy
    // this Signal, before notify_one is done.
    self->changed_.notify_one();
  }
  void Await() {
    std::unique_lock<std::mutex> lock(mtx_);
    // The exchange clears the flag, which makes the Signal ready for its next use. A Raise() that
    // comes before Await() isn't lost, as the flag stays set, but two of them before one Await()
    // count as one.
    changed_.wait(lock, [this] { return std::exchange(raised_, false); });
  }

 private:
  std::mutex mtx_;
  std::condition_variable changed_;
  bool raised_ = false;
};

// A table of three tablets or one, and rows with random keys for it.
struct Rows {
  // `path` takes the number that ++tables gives, and the body reads the same number again. For 100
  // bytes a row the value gets 83: 100 less 16 for the key and 1 more. The subtraction is
  // unsigned, so rowBytes must be at least 17.
  Rows(StandinProcess* standin, ClusterClient* client, size_t count, size_t rowBytes,
       bool isSplit = true)
      : path("/t" + std::to_string(++tables)), value(rowBytes - KeyLength - 1, 'v') {
    standin->Run([number = tables, isSplit](standin::Cluster& cluster) {
      std::vector<std::string> splitKeys;
      // The keys are hex digits, so 55 and aa cut their range into thirds: from 00, from 55 and
      // from aa.
      if (isSplit) splitKeys = {"55", "aa"};
      return Fid(cluster.tables().Create("/t" + std::to_string(number),
                                         {.families = {{"f"}}, .splitKeys = splitKeys}));
    });
    int err;
    Must(inode = client->OpenTable(path.c_str(), nullptr, &err), "no table");
    // The seed is the row count, so tables with the same count get the same keys, in each run.
    std::mt19937_64 random(count);
    for (size_t i = 0; i < count; ++i) {
      char key[KeyLength + 1];
      snprintf(key, sizeof key, "%016lx", random());
      keys.emplace_back(key);
    }
  }

  static inline int tables = 0;
  const std::string path;
  const std::string value;
  std::vector<std::string> keys;
  Inode* inode;
};

// Puts of other rows than those of a Rows, each of which is sent again as soon as it is stored.
class EndlessPuts {
 public:
  // Callbacks may come while the loop is still sending. They find left_ at its full count already,
  // and it can't fall before the destructor sets ends_. `count` must be above 0, or the destructor
  // would wait forever.
  EndlessPuts(hb_client_t client, const Rows& rows, int count) : left_(count) {
    for (int i = 0; i < count; ++i) {
      // "put 0" and its like begin with a letter beyond the hex digits, so they equal no key of a
      // Rows and, in a split table, all sort into the last tablet. A deque doesn't move its
      // strings as it grows, so the bytes handed to hb_put_create stay in place.
      const std::string& key = keys_.emplace_back("put " + std::to_string(i));
      hb_put_t put;
      hb_put_create(Bytes(key), key.size(), &put);
      hb_mutation_set_table(put, rows.path.data(), rows.path.size());
      hb_put_add_column(put, Bytes("f"), 1, Bytes("q"), 1, Bytes("v"), 1);
      // Nothing in this class flushes, so these puts mustn't wait in a buffer for a flush.
      hb_mutation_set_bufferable(put, false);
      hb_mutation_send(client, put, Stored, this);
    }
  }
  // Each put learns of the end in its next callback. The wait is needed because those callbacks
  // use this object.
  ~EndlessPuts() {
    ends_ = true;
    ended_.Await();
  }
  int stored() const { return stored_; }

 private:
  static void Stored(int32_t err, hb_client_t client, hb_put_t put, hb_result_t, void* of) {
    Must(err == 0, "a put has failed");
    auto* const puts = static_cast<EndlessPuts*>(of);
    ++puts->stored_;
    if (!puts->ends_) return void(hb_mutation_send(client, put, Stored, of));
    hb_mutation_destroy(put);
    // Once left_ has been lowered, the object may be gone unless this was the last put, so nothing
    // else of it may be touched here.
    if (--puts->left_ == 0) Signal::Raise(0, nullptr, &puts->ended_);
  }

  std::deque<std::string> keys_;
  std::atomic<int> left_, stored_ = 0;
  std::atomic<bool> ends_ = false;
  Signal ended_;
};

class Bench {
 public:
  Bench(Table* table, StandinProcess* standin) : table_(*table), standin_(*standin) {
    hb_connection_t connection;
    Must(hb_connection_create(nullptr, nullptr, &connection) == 0, "no connection");
    hb_client_create(connection, &client_);
    direct_ = connectVoduZOCluster("default");
  }

  void Gets();
  void Puts(const char* what, size_t count, size_t rowBytes);
  void UnbufferedPuts();
  void Scan();
  void Memory();

 private:
  // In an instant run 40,000 becomes 400 and 300 becomes 3. Counts below 100 would become 0, and a
  // Get() with 0 outstanding would wait forever.
  size_t Many(size_t count) const { return table_.instant() ? count / 100 : count; }
  void Put(const Rows& rows);
  void PutDirectly(const Rows& rows);
  void Get(const Rows& rows, size_t count, size_t outstanding);
  void GetDirectly(const Rows& rows, size_t number);

  Table& table_;
  StandinProcess& standin_;
  hb_client_t client_;
  ClusterClient* direct_;
  Signal signal_;
};

// Both sides build each row, and free it in its callback.
void Bench::Put(const Rows& rows) {
  const auto stored = [](int32_t err, hb_client_t, hb_put_t put, hb_result_t, void*) {
    Must(err == 0, "a put has failed");
    hb_mutation_destroy(put);
  };
  for (size_t i = 1; i <= rows.keys.size(); ++i) {
    hb_put_t put;
    hb_put_create(Bytes(rows.keys[i - 1]), KeyLength, &put);
    hb_mutation_set_table(put, rows.path.data(), rows.path.size());
    hb_put_add_column(put, Bytes("f"), 1, Bytes("q"), 1, Bytes(rows.value), rows.value.size());
    hb_mutation_send(client_, put, stored, nullptr);
    if (i % FlushEvery != 0 && i != rows.keys.size()) continue;
    hb_client_flush(client_, Signal::Raise, &signal_);
    signal_.Await();
  }
}

void Bench::PutDirectly(const Rows& rows) {
  std::vector<ApiCommonPut*> one(1);
  for (size_t i = 1; i <= rows.keys.size(); ++i) {
    auto* const put = new VorlCPut;
    put->key = StringRef(rows.keys[i - 1]);
    put->type = ApiCommonPut::AsyncPut;
    // The family goes by its id here and by its name in Put(). The table has one family, f, with
    // the id 1.
    put->rc.addFamilyById(1).addColVal("q", rows.value);
    put->setCallBackParam(put);
    put->setCallBackMethod([](int err, void* self) {
      Must(err == 0, "a put has failed");
      delete static_cast<VorlCPut*>(self);
    });
    one[0] = put;
    Must(apiCommonPutOrDelete(one, rows.inode, direct_, false, false, false) == 0, "no put");
    if (i % FlushEvery == 0 || i == rows.keys.size()) apiCommonFlushPuts(direct_, rows.inode);
  }
}

// Each callback sends its get again, with another key.
void Bench::Get(const Rows& rows, size_t count, size_t outstanding) {
  struct Run {
    static void Answered(int32_t err, hb_client_t client, hb_get_t get, hb_result_t row, void* of) {
      Must(err == 0 && row, "a get has failed");
      hb_result_destroy(row);
      static_cast<Run*>(of)->SendOrEnd(client, get);
    }
    void SendOrEnd(hb_client_t client, hb_get_t get) {
      // Each call takes a number of its own, and numbers from `count` on retire their get instead
      // of sending it. With 40,000 gets and 4096 outstanding, `sent` ends at 44,096.
      if (const size_t number = sent++; number < count) {
        hb_get_set_row(get, Bytes(rows.keys[number % rows.keys.size()]), KeyLength);
        hb_get_send(client, get, Answered, this);
        return;
      }
      hb_get_destroy(get);
      // The last get to retire wakes Get(), whose stack holds this Run, so nothing may use the Run
      // after that.
      if (--left == 0) Signal::Raise(0, nullptr, signal);
    }

    const Rows& rows;
    const size_t count;
    Signal* const signal;
    // `left` starts at the full number, so gets that retire early, while others have yet to be
    // made, can't bring it to 0.
    std::atomic<size_t> left, sent = 0;
  } run = {rows, count, &signal_, outstanding};
  for (size_t i = 0; i < outstanding; ++i) {
    hb_get_t get;
    hb_get_create(Bytes("k"), 1, &get);
    hb_get_set_table(get, rows.path.data(), rows.path.size());
    run.SendOrEnd(client_, get);
  }
  signal_.Await();
}

void Bench::GetDirectly(const Rows& rows, size_t number) {
  VorlCGet get;
  get.rowKey = StringRef(rows.keys[number % rows.keys.size()]);
  std::vector<ApiCommonGet*> one = {&get};
  Must(apiCommonGet(one, true, rows.inode, direct_, nullptr, false) == 0, "a get has failed");
  apiCommonFreeArenas(get.arena);
}

void Bench::Gets() {
  constexpr int Threads = 10;
  const Rows rows(&standin_, direct_, Many(10'000), 100);
  PutDirectly(rows);
  const size_t count = Many(40'000), outstanding = Many(4096);
  Crew crew(Threads);
  table_.Row(
      "4096 gets outstanding | 10 threads' (3x)", "k/s", count / 1e3,
      [&] { Get(rows, count, outstanding); },
      [&] {
        crew.Do([&](int thread) {
          for (size_t i = thread; i < count; i += Threads) GetDirectly(rows, i);
        });
      });
  const int calls = standin_.Calls(GetProc, DBServerProgramId);
  Get(rows, count, outstanding);
  // The mean comes from the growth of the servers' call counter during this one run: 40,000 gets
  // in 2,000 calls would give 20.
  table_.Print("  gets in a call | at least", "",
               1.0 * count / (standin_.Calls(GetProc, DBServerProgramId) - calls), 20);
  table_.Row(
      "one get at a time, awaited | direct (0.625x)", "k/s", 1e-3, [&] { Get(rows, 1, 1); },
      [&] { GetDirectly(rows, 0); });
  const auto besidePuts = [&](const char* what, const Rows& of) {
    table_.Row(
        what, "k/s", count / 1e3,
        [&] {
          // Its destructor runs after Get(), so the gets have the puts beside them from first to
          // last, and the wait for the last puts belongs to this side's work.
          const EndlessPuts puts(client_, of, 100);
          Get(of, count, Many(300));
        },
        [&] { Get(of, count, Many(300)); });
  };
  // With one tablet the gets and the puts meet in it. In `rows` the gets spread over three, while
  // the puts go to the last.
  const Rows tablet(&standin_, direct_, Many(10'000), 100, /*isSplit=*/false);
  PutDirectly(tablet);
  besidePuts("gets beside 100 puts | gets alone (0.5x)", tablet);
  besidePuts("  the same in three tablets (0.5x)", rows);
}

void Bench::Puts(const char* what, size_t count, size_t rowBytes) {
  const Rows rows(&standin_, direct_, Many(count), rowBytes);
  table_.Row(what, "k/s", rows.keys.size() / 1e3, [&] { Put(rows); }, [&] { PutDirectly(rows); });
}

// The servers take 5 ms for each request.
void Bench::UnbufferedPuts() {
  const Rows rows(&standin_, direct_, 0, 100);
  const auto forEachServer = [this](void (*act)(standin::Node*)) {
    standin_.Run([act](standin::Cluster& cluster) {
      for (int i = 0; i < Servers; ++i) act(&cluster.server(i));
      return 0;
    });
  };
  forEachServer([](standin::Node* server) {
    server->Inject(DBServerProgramId, PutProc, {.times = 1 << 30, .delayMillis = 5});
  });
  {
    // The enclosing block ends the puts, and waits for them, before the servers are healed.
    const EndlessPuts puts(client_, rows, 400);
    // Both counters are read again after the pause, so what came before it doesn't count. 800 puts
    // in 40 calls would give 20.
    const int calls = standin_.Calls(PutProc, DBServerProgramId), stored = puts.stored();
    usleep(table_.instant() ? 100'000 : 1'000'000);
    table_.Print(
        "400 unbuffered puts: in a call | at least", "",
        1.0 * (puts.stored() - stored) / (standin_.Calls(PutProc, DBServerProgramId) - calls), 20);
  }
  forEachServer([](standin::Node* server) { server->Heal(); });
}

void Bench::Scan() {
  const Rows rows(&standin_, direct_, Many(50'000), 1000);
  PutDirectly(rows);
  struct Run {
    static void Answered(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t n, void* of) {
      Must(err == 0, "a scan has failed");
      auto* const run = static_cast<Run*>(of);
      for (size_t i = 0; i < n; ++i) hb_result_destroy(rows[i]);
      run->seen += n;
      // An empty batch is the end of the scan. Raise() is then the callback of the destroy, so
      // Await() returns after the scanner has been dealt with.
      n > 0 ? hb_scanner_next(scanner, Answered, run)
            : hb_scanner_destroy(scanner, Signal::Raise, run->signal);
    }
    Signal* signal;
    size_t seen = 0;
  };
  const auto ours = [&] {
    hb_scanner_t scanner;
    hb_scanner_create(client_, &scanner);
    hb_scanner_set_table(scanner, rows.path.data(), rows.path.size());
    Run run = {&signal_};
    hb_scanner_next(scanner, Run::Answered, &run);
    signal_.Await();
    Must(run.seen == rows.keys.size(), "a scan has missed rows");
  };
  // 50,000 rows of 1000 bytes are 50 MB, which is the row count divided by 1e3.
  table_.Row("scan of 1 KB rows | Scanner (0.7x)", "MB/s", rows.keys.size() / 1e3, ours, [&] {
    Scanner scanner;
    const StringRef unbounded;
    scanner.Init(direct_, rows.inode, &unbounded, &unbounded, {}, true, false);
    std::span<ScannedRow> batch;
    do {
      Must(scanner.Next(100, &batch) == 0, "a scan has failed");
    } while (!batch.empty());
  });
}

void Bench::Memory() {
  const Rows rows(&standin_, direct_, Many(50'000), 100);
  double used[2];
  // A round is 50,000 puts and as many gets, so ten rounds make a million calls. The first round
  // is the base that the later ones are held against.
  for (int round = 0; round < 10; ++round) {
    Put(rows);
    Get(rows, rows.keys.size(), Many(4096));
    const struct mallinfo2 heap = mallinfo2();
    // Round 0 fills used[0]. The others overwrite used[1], which ends up with the last one.
    // uordblks leaves out the blocks that malloc maps separately, so hblkhd adds those.
    used[round > 0] = (heap.uordblks + heap.hblkhd) / 1048576.0;
  }
  table_.Print("heap: 100,000 calls + 10 MiB | a million", "MiB", used[0] + 10, used[1]);
}

}  // namespace

int main(int argc, char** argv) {
  StandinProcess standin({.servers = Servers});
  Table table(argc, argv, "tables from C (goal)");
  Bench bench(&table, &standin);
  bench.Gets();
  bench.Puts("puts of 100 B | direct (0.5x)", 50'000, 100);
  bench.Puts("puts of 10 KB | direct (0.85x)", 10'000, 10'000);
  bench.UnbufferedPuts();
  bench.Scan();
  bench.Memory();
}
