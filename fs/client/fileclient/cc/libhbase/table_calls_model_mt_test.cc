// Threads make random calls, often from inside callbacks, while the servers misbehave.

#include <list>
#include <random>
#include <set>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

constexpr char Table[] = "/model";
constexpr int Threads = 4;

const byte_t* Bytes(const std::string& text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

// What has been acknowledged. Each key is put once, and deleted at most once.
struct Ledger {
  std::mutex mtx;
  std::set<std::string> stored, deleted;
  std::atomic<int> keys{0};
};

// One client, from its start to its end, and all that is sent on it.
class Session {
 public:
  Session(hb_connection_t connection, Ledger* ledger, unsigned seed)
      : ledger_(*ledger), random_(seed) {
    hb_client_create(connection, &client_);
  }

  void Run() {
    for (int i = 0; i < 40; ++i) Step();
    // Half of the clients end without a flush: then their end itself must send the buffered rows.
    if (Draw(2)) {
      End(client_, this);
    } else {
      hb_client_flush(client_, [](int32_t, void* client, void* self) { End(client, self); }, this);
    }
    ended_.Take();
    for (const Call& call : calls_) EXPECT_EQ(call.answers, 1) << call.key;
    standin::Soak::Checked(calls_.size());
  }

 private:
  enum Kind { Put, Delete, Get, Scan, Flush };
  struct Call {
    Session* session;
    Kind kind;
    std::string key;
    int answers = 0;                  // counted as the callback returns
    std::vector<const Call*> before;  // of a flush: the calls that were sent before it
    std::string last;                 // of a scan: its last key
  };

  static void End(hb_client_t client, void* self) {
    hb_client_destroy(client, Inbox::OnEnd, &static_cast<Session*>(self)->ended_);
  }

  int Draw(int bound) {
    std::lock_guard<std::mutex> hold(mtx_);
    return random_() % bound;
  }

  Call* NewCall(Kind kind, std::string key) {
    std::lock_guard<std::mutex> hold(mtx_);
    Call& call = calls_.emplace_back(Call{this, kind, std::move(key), 0, {}, {}});
    if (kind == Flush) call.before = ordered_;
    return &call;
  }
  // Notes that this call has been sent: later flushes must wait for it.
  void NoteSent(const Call* call) {
    std::lock_guard<std::mutex> hold(mtx_);
    ordered_.push_back(call);
  }
  void Answered(Call* call) {
    if (Draw(3) == 0) Step();
    std::lock_guard<std::mutex> hold(mtx_);
    ++call->answers;
  }

  void Step() {
    const int dice = Draw(10);
    if (dice < 7)
      return Mutate(NewCall(Put, std::to_string(Draw(10)) + "." + std::to_string(++ledger_.keys)));
    if (dice < 9) {
      Call* const flush = NewCall(Flush, "flush");
      hb_client_flush(client_, Flushed, flush);
      return NoteSent(flush);
    }
    Call* const scan = NewCall(Scan, std::to_string(Draw(100)));
    hb_scanner_t scanner;
    hb_scanner_create(client_, &scanner);
    hb_scanner_set_table(scanner, Table, strlen(Table));
    hb_scanner_set_start_row(scanner, Bytes(scan->key), scan->key.size());
    hb_scanner_set_num_max_rows(scanner, 5);
    hb_scanner_next(scanner, Scanned, scan);
  }

  void Mutate(Call* call) {
    const std::string& key = call->key;
    hb_mutation_t mutation;
    (call->kind == Put ? hb_put_create : hb_delete_create)(Bytes(key), key.size(), &mutation);
    static const std::string family = "f";
    if (call->kind == Put) {
      hb_put_add_column(mutation, Bytes(family), 1, Bytes(family), 1, Bytes(key), key.size());
    }
    hb_mutation_set_table(mutation, Table, strlen(Table));
    hb_mutation_set_bufferable(mutation, Draw(5) > 0);
    hb_mutation_send(client_, mutation, Mutated, call);
    NoteSent(call);
  }

  static void Mutated(int32_t err, hb_client_t client, void* mutation, hb_result_t, void* extra) {
    auto* const call = static_cast<Call*>(extra);
    Session& self = *call->session;
    EXPECT_EQ(hb_mutation_destroy(mutation), 0);
    EXPECT_TRUE(err == 0 || err == ESTALE) << err;
    if (err == 0) {
      std::lock_guard<std::mutex> hold(self.ledger_.mtx);
      (call->kind == Put ? self.ledger_.stored : self.ledger_.deleted).insert(call->key);
    }
    if (err == 0 && call->kind == Put && self.Draw(2)) {
      Call* const read = self.NewCall(Get, call->key);
      hb_get_t get;
      hb_get_create(Bytes(read->key), read->key.size(), &get);
      hb_get_set_table(get, Table, strlen(Table));
      hb_get_send(client, get, Got, read);
    }
    self.Answered(call);
  }

  static void Got(int32_t err, hb_client_t, hb_get_t get, hb_result_t result, void* extra) {
    auto* const call = static_cast<Call*>(extra);
    Session& self = *call->session;
    EXPECT_EQ(hb_get_destroy(get), 0);
    if (err != ESTALE) {
      EXPECT_EQ(result ? Consume(result) : std::to_string(err), call->key + " f:f=" + call->key);
    }
    if (self.Draw(4) == 0) {
      std::unique_lock<std::mutex> lock(self.ledger_.mtx);
      self.ledger_.stored.erase(call->key);
      lock.unlock();
      self.Mutate(self.NewCall(Delete, call->key));
    }
    self.Answered(call);
  }

  static void Scanned(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t n, void* extra) {
    auto* const call = static_cast<Call*>(extra);
    EXPECT_TRUE(err == 0 || err == ESTALE) << err;
    for (size_t i = 0; i < n; ++i) {
      const std::string row = Consume(rows[i]), key = row.substr(0, row.find(' '));
      EXPECT_EQ(row, key + " f:f=" + key);
      EXPECT_GT(key, std::exchange(call->last, key));
    }
    const auto destroyed = [](int32_t, hb_scanner_t, void* scan) {
      static_cast<Call*>(scan)->session->Answered(static_cast<Call*>(scan));
    };
    n > 0 && call->session->Draw(3) ? hb_scanner_next(scanner, Scanned, call)
                                    : hb_scanner_destroy(scanner, destroyed, call);
  }

  static void Flushed(int32_t err, hb_client_t, void* extra) {
    auto* const call = static_cast<Call*>(extra);
    EXPECT_EQ(err, 0);
    {
      std::lock_guard<std::mutex> hold(call->session->mtx_);
      for (const Call* earlier : call->before) EXPECT_EQ(earlier->answers, 1) << earlier->key;
    }
    call->session->Answered(call);
  }

  Ledger& ledger_;
  hb_client_t client_;
  Inbox ended_;
  std::mutex mtx_;  // guards the rest, and the calls' answers
  std::minstd_rand random_;
  std::list<Call> calls_;
  std::vector<const Call*> ordered_;
};

TEST(TableCallsModel, EachCallbackComesOnceAndInItsOrder) {
  TableServers servers;
  const FidMsg fid = servers.MakeTable(Table, {"5"});
  auto callers = std::make_unique<std::deque<Caller>>();
  for (int i = 0; i < 2; ++i) callers->emplace_back(Table);
  ClusterClient* const client = callers->front().clusterClient_;
  // The clock runs on while requests are repeated. The periodic flusher must not run then, for it
  // would send the rows that a faulty flush has left behind.
  PUT_BUFFER_PERIODIC_FLUSH_INTERVAL = 1 << 30;

  Ledger ledger;
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (unsigned t = 0; t < Threads; ++t) {
    threads.emplace_back([&, t] {
      for (unsigned seed = standin::SoakSeed() * 1'000'000 + t; !done; seed += Threads) {
        Session((*callers)[t % 2].connection_, &ledger, seed).Run();
      }
    });
  }

  std::minstd_rand random(standin::SoakSeed());
  constexpr int Procedures[] = {PutProc, PutProc, GetProc, ScanProc};
  int splits = 0;
  for (standin::Soak soak(120, standin::Soak::Grows); !HasFailure() && soak.Next();) {
    const int keys = ledger.keys;
    EXPECT_TRUE(Eventually([&] { return ledger.keys > keys + 20; }));
    standin::Node& server = servers.cluster_.server(random() % TableServers::Count);
    const int procedure = Procedures[random() % std::size(Procedures)];
    const std::string key = std::to_string(random() % 10) + "." + std::to_string(keys);
    switch (random() % 8) {
      case 0:
        ++splits <= 30 ? servers.tables_.Split(fid, key) : servers.tables_.Move(fid, key);
        break;
      case 1:
        servers.tables_.Move(fid, key);
        break;
      case 2:
      case 3:
        server.Inject(DBServerProgramId, procedure, {.loseReply = true, .hangUp = true});
        break;
      default:
        server.Inject(DBServerProgramId, procedure, {.times = 10, .status = ESTALE});
    }
  }
  done = true;
  for (std::thread& thread : threads) thread.join();

  const std::vector<std::string> keys = servers.tables_.Keys(fid);
  const std::set<std::string> there(keys.begin(), keys.end());
  EXPECT_GT(ledger.stored.size() * 2, size_t(ledger.keys));
  for (const std::string& key : ledger.stored) EXPECT_TRUE(there.contains(key)) << key;
  for (const std::string& key : ledger.deleted) EXPECT_FALSE(there.contains(key)) << key;
  callers.reset();
  EXPECT_TRUE(Eventually([&] {
    return client->itab_->OpenCount(fid) == 0 && clientStats().client.thrpoolsize == 0 &&
           clientStats().client.highprithrpoolsize == 0;
  }));
}

}  // namespace
}  // namespace vorl::fs
