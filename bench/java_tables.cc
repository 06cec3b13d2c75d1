// Rows from Java, beside the same rows through the operation layer from C++.

#include <deque>
#include <string>
#include <vector>

#include "bench/crew.h"
#include "bench/java_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tableops/row_update.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "testing/cluster/tables/acknowledge.h"
#include "testing/cluster/tables/table_service.h"

using namespace vorl::fs;
using vorl::bench::Crew;
using vorl::bench::JavaProcess;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;

namespace {

constexpr int Servers = 3;
// Put() hands over whole batches of PerCall rows, so every count given to Prepare() must be a
// multiple of 1000. KeyLength is the 16 hex digits of a 64-bit number.
constexpr size_t PerCall = 1000, KeyLength = 16;

// Adds 1 to column "n" of family 1 in the row "counter". The one qualifier, the one amount and
// getNumColumns() must agree, and processResponse() reads only the first cell for the same reason.
// The key is a member, so there is nothing for releaseKey() to free.
class AddOne final : public ApiCommonIncrement {
 public:
  void encodeRowConstraintMsg(RowConstraint* columns, bool, bool) override {
    Qualifier* const family = columns->add_qualifiers();
    family->set_family(1);
    family->add_qualifiers("n");
  }
  int getNumColumns() override { return 1; }
  void encodeIncDeltas(IncrementRequest* request) override { request->add_amount(1); }
  StringRef* getKey() override { return &key_; }
  void releaseKey(StringRef*) override {}
  int processResponse(IncrementResponse* reply) override { return reply->cells(0).status(); }

 private:
  StringRef key_{"counter"};
};

// Runs the same table work from Java and from C++. Prepare() sets the table, inode and rows that
// Put(), Get() and Scan() then use, so each of them works on the table prepared last, and Get()
// and Scan() need a Put() before them.
class Bench {
 public:
  Bench(Table* table, StandinProcess* standin, JavaProcess* java)
      : table_(*table), standin_(*standin), java_(*java), client_(standin->Connect()) {}

  void SingleRows();
  void Scans();
  // Call these last: after Puts() has begun, the servers keep no rows.
  void Puts();
  void StalledServers();
  void References();

 private:
  // Makes a new table, and the same rows on both sides.
  void Prepare(size_t count, size_t rowBytes);
  void Put(size_t thread = 0, size_t threads = 1);
  void Get(size_t count);
  void Scan();
  // Measures Java's work for the command `line` beside the same work in C++, `here`. First runs the
  // command a few times, so that the JVM has compiled its code.
  void Row(const char* what, double thousands, const std::string& line,
           const std::function<void()>& here);
  template <class Work>
  void OnServers(Work work) {
    standin_.Run([work](standin::Cluster& cluster) {
      for (int i = 0; i < Servers; ++i) work(cluster.server(i));
      return 0;
    });
  }

  Table& table_;
  StandinProcess& standin_;
  JavaProcess& java_;
  const std::unique_ptr<ClusterClient> client_;
  int tables_ = 0;
  Inode* inode_ = nullptr;
  std::string value_;
  // A deque doesn't move its elements when it grows at the end, so the keys stay where they were
  // when the puts took their references.
  std::deque<std::string> keys_;
  std::deque<VorlCPut> puts_;
};

// In instant mode each count becomes 1000, which is why the callers compute their rates from
// puts_.size() and not from the count they asked for.
void Bench::Prepare(size_t count, size_t rowBytes) {
  if (table_.instant()) count = PerCall;
  // The capture raises tables_ here, before the work is sent, so the path built below has the same
  // number as the new table: first /t1, then /t2.
  standin_.Run([number = ++tables_](standin::Cluster& cluster) {
    return Fid(cluster.tables().Create("/t" + std::to_string(number), {.families = {{"f"}}}));
  });
  const std::string path = "/t" + std::to_string(tables_);
  int err;
  Must((inode_ = client_->OpenTable(path.c_str(), nullptr, &err)), "no table");
  java_.Ask("rows " + path + " " + std::to_string(count) + " " + std::to_string(rowBytes));
  // The puts go before the keys and the value that they were made from.
  puts_.clear();
  keys_.clear();
  // Key, qualifier "q" and value add up to rowBytes: for 100 bytes, 16 + 1 + 83. A rowBytes below
  // 17 would wrap around to a huge length.
  value_.assign(rowBytes - KeyLength - 1, 'v');
  for (size_t i = 0; i < count; ++i) {
    char key[KeyLength + 1];
    // The multiplier is odd, so different numbers give different keys even when the product
    // overflows 64 bits, and the keys are scattered instead of rising with i. Row 1 gets
    // 9e3779b97f4a7c15 and row 2 gets 3c6ef372fe94f82a.
    snprintf(key, sizeof key, "%016lx", i * 0x9e3779b97f4a7c15);
    VorlCPut& put = puts_.emplace_back();
    put.key = StringRef(keys_.emplace_back(key));
    put.type = ApiCommonPut::BufferedPut;
    put.rc.addFamilyById(1).addColVal("q", value_, kRowColDefaultVersion);
    // The puts are buffered, so the failure of a single row is reported through this callback,
    // apart from the result of the call that handed the row over.
    put.setCallBackMethod([](int status, void*) { Must(status == 0, "a row has failed"); });
  }
}

// Puts this thread's share of the rows and flushes. The threads take batches in turn: of 8, thread
// 3 puts the rows from 3000, then from 11,000, and so on, so no row is put twice. With the 1000
// rows of instant mode only thread 0 has a batch; the others just flush.
void Bench::Put(size_t thread, size_t threads) {
  std::vector<ApiCommonPut*> call(PerCall);
  for (size_t first = thread * PerCall; first < puts_.size(); first += threads * PerCall) {
    for (size_t i = 0; i < PerCall; ++i) call[i] = &puts_[first + i];
    Must(apiCommonPutOrDelete(call, inode_, nullptr, false, false, false) == 0, "a put has failed");
  }
  Must(apiCommonFlushPuts(nullptr, inode_) == 0, "a flush has failed");
}

// Reads the first `count` rows in one call. The count must be at least 1, because the arena is
// freed through the first get, and no more than the rows prepared.
void Bench::Get(size_t count) {
  std::vector<VorlCGet> gets(count);
  std::vector<ApiCommonGet*> all;
  for (VorlCGet& get : gets) {
    get.rowKey = puts_[all.size()].key;
    all.push_back(&get);
  }
  Must(apiCommonGet(all, false, inode_, client_.get(), nullptr, false) == 0, "a get has failed");
  apiCommonFreeArenas(gets[0].arena);
}

// Both bounds are the same empty key, so the scan covers the whole table, which the final count
// confirms.
void Bench::Scan() {
  Scanner scanner;
  const StringRef open;
  Must(scanner.Init(client_.get(), inode_, &open, &open, {}, false, false) == 0, "no scanner");
  std::vector<VorlCResult> results(PerCall);
  std::vector<ApiCommonResult*> all;
  for (VorlCResult& result : results) all.push_back(&result);
  size_t seen = 0;
  // The 1 only lets the loop begin. Each call overwrites `count` with the rows it returned, the
  // loop header adds that to `seen`, and a call that returns 0 rows ends the scan.
  for (int count = 1; count > 0; seen += count) {
    Must(apiCommonScanNext(all, inode_, &scanner, &count) == 0, "a scan has failed");
  }
  Must(seen == puts_.size(), "a scan has missed rows");
}

void Bench::Row(const char* what, double thousands, const std::string& line,
                const std::function<void()>& here) {
  for (int i = 0; i < (table_.instant() ? 0 : 10); ++i) java_.Ask(line);
  table_.Row(what, "k/s", thousands, [&] { java_.Ask(line); }, here);
}

void Bench::SingleRows() {
  Prepare(PerCall, 100);
  Put();
  AddOne addOne;
  const auto increment = [&] {
    Must(apiCommonIncrement(&addOne, inode_, nullptr, false) == 0, "an increment has failed");
  };
  const int times = table_.instant() ? 2 : 500;
  // Java repeats the work itself, so "get 500 100" is one line for 500 gets of 100 rows. That
  // keeps the cost of passing lines between the processes out of each single get.
  const std::string often = " " + std::to_string(times);
  const struct {
    const char* what;
    std::string line;
    int procedure, rows;
    std::function<void()> once;
  } kinds[] = {
      {"get of one row | C++", "get" + often + " 1", GetProc, 1, [&] { Get(1); }},
      {"gets of 100 rows | C++", "get" + often + " 100", GetProc, 100, [&] { Get(100); }},
      {"increment | C++", "increment" + often, IncrementProc, 1, increment},
  };
  for (const auto& kind : kinds) {
    Row(kind.what, times * kind.rows / 1e3, kind.line, [&] {
      for (int i = 0; i < times; ++i) kind.once();
    });
    // Runs Java's side once more by itself, because Row() also runs the C++ side and would mix up
    // the counts. Each repetition must cost exactly one remote call: 500 gets of 100 rows make 500
    // calls, not 50,000.
    const int before = standin_.Calls(kind.procedure, DBServerProgramId);
    java_.Ask(kind.line);
    Must(standin_.Calls(kind.procedure, DBServerProgramId) == before + times, "other remote calls");
  }
}

void Bench::Scans() {
  Prepare(5000, 10'000);
  Put();
  Row("scan of 10 KB rows | C++", puts_.size() / 1e3, "scan", [&] { Scan(); });
  Prepare(100'000, 100);
  Put();
  Row("scan of 100 B rows | C++", puts_.size() / 1e3, "scan", [&] { Scan(); });
  // Here both sides are Java: the command "bare" takes the place of the C++ scan, so the row shows
  // how much of a scan's time JNI accounts for.
  Row("scan of 100 B rows | bare JNI", puts_.size() / 1e3, "scan", [&] { java_.Ask("bare"); });
}

// The servers keep no rows here: if they did, they would set the pace for both sides.
void Bench::Puts() {
  OnServers([](standin::Node& node) { standin::AcknowledgePutsOnly(&node); });
  for (const bool small : {true, false}) {
    Prepare(small ? 200'000 : 16'000, small ? 100 : 10'000);
    // Both thread counts write the same rows to the same table. The threads share the rows out
    // between them, so the work, and with it the rate's numerator, is the same for 1 and 8.
    for (const int threads : {1, 8}) {
      Crew crew(threads);
      const std::string what = std::string("puts of ") + (small ? "100 B" : "10 KB") +
                               (threads == 1 ? ", 1 thread" : ", 8 threads") + " | C++";
      Row(what.c_str(), puts_.size() / 1e3, "put " + std::to_string(threads),
          [&] { crew.Do([&](int thread) { Put(thread, threads); }); });
    }
  }
}

// Checks that a writer is held back when the servers stop answering, instead of buffering without
// end. "stall" answers with the number of rows taken and the bytes by which the allocated memory
// grew.
void Bench::StalledServers() {
  Prepare(120'000, 1000);
  OnServers([](standin::Node& node) {
    node.Inject(DBServerProgramId, PutProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  });
  double taken, grown;
  Must(sscanf(java_.Ask("stall").c_str(), "%lf %lf", &taken, &grown) == 2, "no figures");
  // If all 120,000 rows had been taken, nothing would have made the writer wait, and the figures
  // below would say nothing about a limit. The few rows of instant mode may all fit, so there the
  // check is skipped.
  Must(table_.instant() || taken < puts_.size(), "the writer hasn't waited");
  // The delays have to end before "resume", or Java would go on waiting for the stalled puts.
  OnServers([](standin::Node& node) {
    node.Heal();
    node.EndDelays();
  });
  java_.Ask("resume");
  // With 40,000 rows taken at an estimated 1000 bytes each, the first figure would be about 114
  // MiB. The comparison is printed, not enforced.
  table_.Print("stalled servers: 3 x buffered | allocated", "MiB",
               3 * taken * puts_[0].sizeEstimate() / (1 << 20), grown / (1 << 20));
}

void Bench::References() {
  Prepare(100'000, 100);
  java_.Ask("references");  // the first call makes some references itself
  const std::string before = java_.Ask("references");
  // Ten rounds put a million rows in all, so even one reference left behind for each row would
  // stand out clearly in the second count.
  for (int i = 0; i < 10; ++i) java_.Ask("put 1");
  Must(std::stoi(java_.Ask("references")) <= std::stoi(before), "puts have left references behind");
}

}  // namespace

int main(int argc, char** argv) {
  StandinProcess standin({.servers = Servers});
  Table table(argc, argv, "tables from Java");
  // Java gets all its heap at the start. Otherwise this would measure how the heap grows.
  if (!table.instant()) setenv("JDK_JAVA_OPTIONS", "-Xms1g -Xmx1g -XX:+AlwaysPreTouch", 0);
  JavaProcess java("JavaTables.java");
  java.Ask("load " BARE_JNI);
  Bench bench(&table, &standin, &java);
  bench.SingleRows();
  bench.Scans();
  bench.Puts();
  bench.StalledServers();
  bench.References();
}
