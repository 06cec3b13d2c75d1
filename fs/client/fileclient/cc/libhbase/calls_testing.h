#pragma once

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/libhbase/connection.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/common/eventually_testing.h"
#include "testing/cluster/tables/table_service.h"

// Helpers for tests of the C functions for tables, each of which takes several calls. The World's
// clock stands still, so buffered rows are sent only if the test flushes them.
namespace vorl::fs {

// Collects callbacks, in their order. The test passes the Inbox as their `extra`.
class Inbox {
 public:
  struct Answer {
    int err = 0;
    void* handle = nullptr;
    std::vector<hb_result_t> results = {};
    std::thread::id thread = std::this_thread::get_id();
  };

  static void OnRow(int32_t err, hb_client_t, void* op, hb_result_t result, void* inbox) {
    Answer answer = {err, op};
    if (result) answer.results = {result};
    static_cast<Inbox*>(inbox)->Add(std::move(answer));
  }
  static void OnBatch(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t n, void* inbox) {
    EXPECT_EQ(err != 0, rows == nullptr);
    static_cast<Inbox*>(inbox)->Add({err, scanner, std::vector<hb_result_t>(rows, rows + n)});
  }
  // The callback for flushes, and for the end of clients, admins and scanners.
  static void OnEnd(int32_t err, void* handle, void* inbox) {
    static_cast<Inbox*>(inbox)->Add({err, handle});
  }

  ~Inbox() { EXPECT_EQ(size(), 0u) << "callbacks that nobody has expected"; }

  void Add(Answer answer) {
    std::lock_guard<std::mutex> hold(mtx_);
    answers_.push_back(std::move(answer));
    changed_.notify_all();
  }
  Answer Take() {
    std::unique_lock<std::mutex> lock(mtx_);
    if (!changed_.wait_for(lock, std::chrono::seconds(60), [&] { return !answers_.empty(); })) {
      fputs("A callback hasn't come.\n", stderr);
      abort();
    }
    const Answer first = answers_.front();
    answers_.pop_front();
    return first;
  }
  // The code of a callback that has come already, and on this thread; else -1.
  int TakeAtOnce() {
    if (size() == 0) return -1;
    const Answer answer = Take();
    return answer.thread == std::this_thread::get_id() ? answer.err : -1;
  }
  size_t size() {
    std::lock_guard<std::mutex> hold(mtx_);
    return answers_.size();
  }

 private:
  std::mutex mtx_;
  std::condition_variable changed_;
  std::deque<Answer> answers_;
};

// Keeps the normal pool's workers busy, so that operations that are sent meanwhile stay queued.
class HeldWorkers final : ClientAsyncHandle {
 public:
  explicit HeldWorkers(int count = numThreadPoolThreads) : wanted_(count) {
    std::unique_lock<std::mutex> lock(mtx_);
    // Enqueues one item after the other: a single worker would take several at once.
    for (int i = 1; i <= count; ++i) {
      VorlThreadPool::EnqueueHandle(this, false);
      changed_.wait(lock, [&] { return held_ == i; });
    }
  }
  ~HeldWorkers() { Release(wanted_); }

  void Release(int count) {
    std::unique_lock<std::mutex> lock(mtx_);
    wanted_ -= count;
    changed_.notify_all();
    changed_.wait(lock, [&] { return held_ == wanted_; });
  }

 private:
  void doWork() override {
    std::unique_lock<std::mutex> lock(mtx_);
    ++held_;
    changed_.notify_all();
    changed_.wait(lock, [&] { return held_ > wanted_; });
    --held_;
    changed_.notify_all();
  }

  std::mutex mtx_;
  std::condition_variable changed_;
  int wanted_;
  int held_ = 0;
};

inline std::string TextOf(const byte_t* bytes, size_t length) {
  return {reinterpret_cast<const char*>(bytes), length};
}

// Writes a result as a text such as "row f:a=1,f:b=2", and destroys it.
inline std::string Consume(hb_result_t result) {
  const hb_cell_t** cells = nullptr;
  size_t count = 0;
  EXPECT_EQ(hb_result_get_cells(result, &cells, &count), 0);
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    const hb_cell_t& cell = *cells[i];
    text += (i ? "," : TextOf(cell.row, cell.row_len) + " ") +
            TextOf(cell.family, cell.family_len) + ":" +
            TextOf(cell.qualifier, cell.qualifier_len) + "=" + TextOf(cell.value, cell.value_len);
  }
  EXPECT_EQ(hb_result_destroy(result), 0);
  return text;
}

// Writes a callback's code, if it isn't 0, as "error N", and then its results, divided by "; ".
inline std::string Consume(const Inbox::Answer& answer) {
  std::string text = answer.err ? "error " + std::to_string(answer.err) : "";
  for (const hb_result_t result : answer.results) {
    text += (text.empty() ? "" : "; ") + Consume(result);
  }
  return text;
}

// Two arguments: a copy of the text that has no terminator, and its length.
#define BYTES(text) Keep(text), std::string_view(text).size()
#define CHARS(text) reinterpret_cast<const char*>(Keep(text)), std::string_view(text).size()

// A connection with a client and an admin, which the destructor ends. A test that has ended one of
// them itself must set that member to null.
class Caller {
 public:
  explicit Caller(const std::string& table, const char* hosts = nullptr, const char* user = nullptr)
      : table_(table) {
    EXPECT_EQ(hb_connection_create_as_user(hosts, nullptr, user, &connection_), 0);
    EXPECT_EQ(hb_client_create(connection_, &client_), 0);
    EXPECT_EQ(hb_admin_create(connection_, &admin_), 0);
    clusterClient_ = inside().clusterClient;
  }
  ~Caller() {
    if (client_) EndClient();
    if (admin_) EndAdmin();
    if (connection_) EndConnection();
  }

  void EndClient() {
    hb_client_destroy(std::exchange(client_, nullptr), Inbox::OnEnd, &inbox_);
    EXPECT_EQ(inbox_.Take().err, 0);
  }
  void EndAdmin() {
    hb_admin_destroy(std::exchange(admin_, nullptr), Inbox::OnEnd, &inbox_);
    EXPECT_EQ(inbox_.Take().err, 0);
  }
  void EndConnection() { EXPECT_EQ(hb_connection_destroy(std::exchange(connection_, nullptr)), 0); }

  VoduZOConnectionHandle& inside() const {
    return *static_cast<VoduZOConnectionHandle*>(static_cast<VoduZOHandle*>(connection_));
  }
  int OpenCount(const FidMsg& table) const { return clusterClient_->itab_->OpenCount(table); }

  byte_t* Keep(std::string_view text) {
    byte_t* const copy = kept_.emplace_back(new byte_t[text.size()]).get();
    std::copy(text.begin(), text.end(), copy);
    return copy;
  }

  // The next functions make operations on table_.

  hb_get_t NewGet(std::string_view key) {
    hb_get_t get = nullptr;
    EXPECT_EQ(hb_get_create(BYTES(key), &get), 0);
    EXPECT_EQ(hb_get_set_table(get, CHARS(table_)), 0);
    return get;
  }
  hb_mutation_t NewMutation(decltype(hb_put_create)* create, std::string_view key) {
    hb_mutation_t mutation = nullptr;
    EXPECT_EQ(create(BYTES(key), &mutation), 0);
    EXPECT_EQ(hb_mutation_set_table(mutation, CHARS(table_)), 0);
    return mutation;
  }
  // A put of `value` into the column f:q.
  hb_put_t NewPut(std::string_view key, std::string_view value, bool bufferable = true) {
    const hb_put_t put = NewMutation(hb_put_create, key);
    EXPECT_EQ(hb_put_add_column(put, BYTES("f"), BYTES("q"), BYTES(value)), 0);
    EXPECT_EQ(hb_mutation_set_bufferable(put, bufferable), 0);
    return put;
  }
  hb_cell_t Cell(std::string_view family, std::string_view qualifier, std::string_view value = "") {
    return {nullptr, 0, BYTES(family), BYTES(qualifier), BYTES(value), INT64_MAX, 0, nullptr};
  }
  hb_increment_t NewIncrement(std::string_view key) {
    const hb_increment_t increment = NewMutation(hb_increment_create, key);
    const hb_cell_t cell = Cell("f", "n");
    EXPECT_EQ(hb_increment_add_column(increment, &cell, '1'), 0);
    return increment;
  }
  hb_scanner_t NewScanner() {
    hb_scanner_t scanner = nullptr;
    EXPECT_EQ(hb_scanner_create(client_, &scanner), 0);
    EXPECT_EQ(hb_scanner_set_table(scanner, CHARS(table_)), 0);
    return scanner;
  }

  // The next functions send, and don't wait. The callbacks come to inbox_.

  void SendGet(hb_get_t get) { EXPECT_EQ(hb_get_send(client_, get, Inbox::OnRow, &inbox_), 0); }
  void Send(hb_mutation_t mutation) {
    EXPECT_EQ(hb_mutation_send(client_, mutation, Inbox::OnRow, &inbox_), 0);
  }
  void SendFlush() { EXPECT_EQ(hb_client_flush(client_, Inbox::OnEnd, &inbox_), 0); }

  // The next functions wait for the callback. All but Next() destroy what they are given.

  std::string Read(hb_get_t get) {
    SendGet(get);
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(answer.handle, get);
    EXPECT_EQ(hb_get_destroy(get), 0);
    return Consume(answer);
  }
  std::string Get(std::string_view key) { return Read(NewGet(key)); }
  std::string Apply(hb_mutation_t mutation) {
    Send(mutation);
    SendFlush();
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(answer.handle, mutation);
    EXPECT_EQ(hb_mutation_destroy(mutation), 0);
    EXPECT_EQ(inbox_.Take().err, 0);
    return Consume(answer);
  }
  Inbox::Answer Next(hb_scanner_t scanner) {
    EXPECT_EQ(hb_scanner_next(scanner, Inbox::OnBatch, &inbox_), 0);
    return inbox_.Take();
  }
  int EndScanner(hb_scanner_t scanner) {
    EXPECT_EQ(hb_scanner_destroy(scanner, Inbox::OnEnd, &inbox_), 0);
    return inbox_.Take().err;
  }
  // All rows of the scan as a text, its batches divided by " | ".
  std::string Scan(hb_scanner_t scanner) {
    std::string text;
    for (bool more = true; more;) {
      const Inbox::Answer batch = Next(scanner);
      more = !batch.results.empty();
      if (more || batch.err) text += (text.empty() ? "" : " | ") + Consume(batch);
    }
    EXPECT_EQ(EndScanner(scanner), 0);
    return text;
  }

  std::string table_;
  Inbox inbox_;
  hb_connection_t connection_ = nullptr;
  hb_client_t client_ = nullptr;
  hb_admin_t admin_ = nullptr;
  ClusterClient* clusterClient_;

 private:
  std::vector<std::unique_ptr<byte_t[]>> kept_;
};

// The table servers of a cluster of the World.
struct TableServers {
  static constexpr int Count = 3;

  explicit TableServers(standin::Cluster& of = World::Get().one) : cluster_(of) {}
  ~TableServers() { Heal(); }

  // Gives the fault to each server.
  void Inject(int procedure, const standin::Fault& fault) {
    for (int i = 0; i < Count; ++i) cluster_.server(i).Inject(DBServerProgramId, procedure, fault);
  }
  template <class Reply>
  void Forge(int procedure, std::function<void(Reply*)> change) {
    Inject(procedure, {.forge = standin::Change<Reply>(std::move(change))});
  }
  void Heal() {
    for (int i = 0; i < Count; ++i) cluster_.server(i).Heal();
  }
  void EndDelays() {
    for (int i = 0; i < Count; ++i) cluster_.server(i).EndDelays();
  }
  int Calls(int procedure) {
    int calls = 0;
    for (int i = 0; i < Count; ++i) calls += cluster_.server(i).Calls(DBServerProgramId, procedure);
    return calls;
  }
  // Makes a table with the families f and g.
  FidMsg MakeTable(const std::string& path, std::vector<std::string> splitKeys = {},
                   bool isStream = false) {
    standin::TableOptions options = {.families = {{"f", 5}, {"g"}},
                                     .splitKeys = std::move(splitKeys)};
    options.attr.set_isquibratable(isStream);
    return tables_.Create(path, options);
  }

  standin::Cluster& cluster_;
  standin::TableService& tables_ = cluster_.tables();
};

inline std::string PathOfTest() {
  return std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
}

// Each test has a table and a connection of its own, in cluster "one".
class TableCallsTest : public testing::Test, protected TableServers, protected Caller {
 protected:
  TableCallsTest() : Caller(PathOfTest()) {}

  FidMsg fid_ = MakeTable(table_);
};

}  // namespace vorl::fs
