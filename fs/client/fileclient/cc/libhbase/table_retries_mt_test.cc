// The C functions for tables repeat a call once if its table, or a column family, was replaced.

#include <netinet/in.h>

#include <future>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {
namespace {

using standin::Fault;

using TableCalls = TableCallsTest;

TEST_F(TableCalls, AStaleTableIsRetriedOnceInAHandlesLife) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  const struct {
    int procedure;
    void* op;
    int tries = 14;  // how often one run of the operation sends its request
  } kCases[] = {{GetProc, NewGet("r")},
                {PutProc, NewPut("r", "v")},
                {PutProc, NewPut("r", "v", false)},
                {IncrementProc, NewIncrement("r"), 7}};
  for (const auto& c : kCases) {
    for (const int expected : {0, ESTALE}) {
      const int calls = Calls(c.procedure);
      Inject(c.procedure, {.times = c.tries, .status = ESTALE});
      c.procedure == GetProc ? SendGet(c.op) : Send(c.op);
      // Only the first send needs a flush. An operation that has been retried once goes on without.
      Inbox flush;
      if (expected == 0) hb_client_flush(client_, Inbox::OnEnd, &flush);
      const Inbox::Answer answer = inbox_.Take();
      EXPECT_EQ(answer.err, expected) << "case " << &c - kCases;
      EXPECT_EQ(Calls(c.procedure) - calls, c.tries + (expected == 0));
      Consume(answer);
      if (expected == 0) flush.Take();
      Heal();
    }
    c.procedure == GetProc ? hb_get_destroy(c.op) : hb_mutation_destroy(c.op);
  }
}

TEST_F(TableCalls, ARetryFindsWhatThePathLeadsToNow) {
  for (const bool put : {false, true}) {
    EXPECT_EQ(Get("none"), "");
    cluster_.files().Remove(table_);
    fid_ = tables_.Create(table_, {.families = {{put ? "other" : "f"}, {put ? "f" : "other"}}});
    tables_.PutCell(fid_, "r", "f", "q", "new");
    EXPECT_EQ(put ? Apply(NewPut("s", "put")) : Get("r"), put ? "" : "r f:q=new");
  }
  EXPECT_EQ(tables_.GetCell(fid_, "s", "f", "q"), "put");
  Caller other(table_);
  EXPECT_EQ(other.Get("none"), "");
  cluster_.files().Remove(table_);
  EXPECT_EQ(Get("r"), "error 2");
  EXPECT_EQ(other.Apply(other.NewPut("s", "put")), "error 2");
}

TEST_F(TableCalls, AFamilyThatOnlyTheNewTableHasIsFound) {
  const hb_get_t get = NewGet("r");
  hb_get_add_column(get, CHARS("new"), nullptr, 0);
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_add_column(scanner, BYTES("new"), nullptr, 0);
  for (const bool scan : {false, true}) {
    EXPECT_EQ(Get("none"), "");
    scan ? cluster_.files().Remove(table_) : cluster_.files().Rename(table_, table_ + "-old");
    fid_ = tables_.Create(table_, {.families = {{"f"}, {"new"}}});
    tables_.PutCell(fid_, "r", "new", "q", "v");
    EXPECT_EQ(scan ? Scan(scanner) : Read(get), "r new:q=v");
    cluster_.files().Remove(table_);
    fid_ = MakeTable(table_);
  }
}

TEST_F(TableCalls, ARetryFindsTheTableOfAVolumeThatWasMadeAnew) {
  const std::string path = "/anew/t";
  const auto make = [&] {
    cluster_.AddVolume({.name = "anew", .mountDir = "/anew"});
    fid_ = MakeTable(path);
    tables_.PutCell(fid_, "r", "f", "q", "new");
  };
  const auto remove = [&] {
    cluster_.files().Remove("/anew");
    cluster_.AddVolume({.name = "anew"});  // a new volume in place of the old one
  };
  const struct {
    const char* what;
    std::function<std::string(Caller&)> run;
    std::string first, later;  // the first and all later answers once the volume is back
  } kCases[] = {
      {"get", [](Caller& c) { return c.Get("r"); }, "r f:q=new", "r f:q=new"},
      {"put", [](Caller& c) { return c.Apply(c.NewPut("s", "1")); }, "", ""},
      {"put at once", [](Caller& c) { return c.Apply(c.NewPut("s", "1", false)); }, "", ""},
      {"increment", [](Caller& c) { return c.Apply(c.NewIncrement("s")).substr(0, 7); }, "s f:n=1",
       "s f:n=b"},
      {"scan", [](Caller& c) { return c.Scan(c.NewScanner()); }, "error 116", "r f:q=new"},
  };
  make();
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Caller caller(path);
    EXPECT_EQ(caller.Get("r"), "r f:q=new");
    remove();
    EXPECT_EQ(c.run(caller), "error 2");
    make();
    EXPECT_EQ(c.run(caller), c.first);
    EXPECT_EQ(c.run(caller), c.later);
  }
}

TEST_F(TableCalls, AStaleAnswerIsTheLastOfAReplacedTable) {
  const auto replace = [&] {
    cluster_.files().Remove(table_);
    fid_ = MakeTable(table_);
    tables_.PutCell(fid_, "r", "f", "q", "new");
  };
  const hb_get_t get = NewGet("r");
  const auto read = [&] { return SendGet(get), Consume(inbox_.Take()); };
  EXPECT_EQ(read(), "");
  replace();
  EXPECT_EQ(read(), "r f:q=new") << "it has its retry";
  replace();
  EXPECT_EQ(read(), "error 116");
  EXPECT_EQ(read(), "r f:q=new");
  hb_get_destroy(get);
  replace();
  EXPECT_EQ(Scan(NewScanner()), "error 116");
  EXPECT_EQ(Scan(NewScanner()), "r f:q=new");
}

TEST_F(TableCalls, ALateStaleAnswerLeavesTheNewTableAlone) {
  for (const int procedure : {GetProc, PutProc}) {
    const std::string row = procedure == GetProc ? "r" : "s";
    Inject(procedure, {.delayMillis = Fault::Long, .status = ESTALE});
    const int calls = Calls(procedure);
    std::future<std::string> late = std::async(std::launch::async, [&] {
      return procedure == GetProc ? Get(row) : Apply(NewPut(row, "late"));
    });
    ASSERT_TRUE(Eventually([&] { return Calls(procedure) > calls; }));
    cluster_.files().Remove(table_);
    fid_ = MakeTable(table_);
    clusterClient_->DeletePathFromCache(table_.c_str());
    int err;
    Inode* const open = clusterClient_->OpenTable(table_.c_str(), nullptr, &err);
    Heal();
    EndDelays();
    EXPECT_EQ(late.get(), "");
    EXPECT_TRUE(open->valid()) << procedure;
    clusterClient_->Close(open, false);
  }
  EXPECT_EQ(tables_.GetCell(fid_, "s", "f", "q"), "late");
}

TEST_F(TableCalls, ARetryKeepsNothingOfTheFirstRun) {
  Forge<IncrementResponse>(IncrementProc, [](auto* r) { r->mutable_cells(0)->set_status(ESTALE); });
  Inject(IncrementProc, {.status = EACCES});
  EXPECT_EQ(Apply(NewIncrement("r")), "error 13");
}

TEST_F(TableCalls, AFamilyThatWasMadeAnewIsFoundByItsNewId) {
  ClusterClient others("one");
  others.cidCache_.rada().unreachableRadaDir_ = cluster_.installRoot().path() + "/radainfo";
  const uint64_t rada = uint64_t{INADDR_LOOPBACK} << 32 | cluster_.rada().port();
  ASSERT_EQ(others.Init({.ips = {&rada, 1}}), 0);
  const auto get = [this] {
    const hb_get_t get = NewGet("r");
    hb_get_add_column(get, CHARS("f"), BYTES("q"));
    return Read(get);
  };
  const auto scan = [this] {
    const hb_scanner_t scanner = NewScanner();
    hb_scanner_add_column(scanner, BYTES("f"), BYTES("q"));
    return Scan(scanner);
  };
  // Puts a row of that family, and with it a row of another family, which shares its buffer.
  const auto put = [this] {
    const hb_put_t mine = NewPut("r", "v"), other = NewMutation(hb_put_create, "s");
    hb_put_add_column(other, BYTES("g"), BYTES("q"), BYTES("v"));
    for (const hb_put_t put : {other, mine}) Send(put);
    SendFlush();
    std::string result;
    for (int i = 0; i < 3; ++i) result += Consume(inbox_.Take());
    for (const hb_put_t put : {other, mine}) hb_mutation_destroy(put);
    return result;
  };
  const struct {
    const char* what;
    std::function<std::string()> run;
    std::string result;
  } kCases[] = {
      {"get", get, "r f:q=new"},
      {"scan", scan, "r f:q=new"},
      {"put", put, ""},
      {"put at once", [this] { return Apply(NewPut("r", "v", false)); }, ""},
      {"increment", [this] { return Apply(NewIncrement("r")); }, "r f:n=1" + std::string(7, 0)},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(others.DeleteColumnFamily(&fid_, "f"), 0);
      ASSERT_EQ(others.CreateColumnFamily(&fid_, "f", {}), 0);
      tables_.PutCell(fid_, "r", "f", "q", "new");
      EXPECT_EQ(c.run(), c.result);
    }
  }
  for (const auto& c : kCases) {
    for (const int procedure : {GetProc, ScanProc, PutProc, IncrementProc}) {
      Inject(procedure, {.status = EINVAL});
    }
    EXPECT_TRUE(c.run().starts_with("error 22")) << c.what << ": another reason";
    Heal();
  }

  ASSERT_EQ(others.CreateColumnFamily(&fid_, "h", {}), 0);
  Forge<IncrementResponse>(IncrementProc, [](auto* r) { r->mutable_cells(0)->set_status(EINVAL); });
  const int increments = Calls(IncrementProc);
  EXPECT_TRUE(Apply(NewIncrement("r")).starts_with("error 22"));
  EXPECT_EQ(Calls(IncrementProc), increments + 1) << "its other counters would count twice";

  // The client fetches the schema while the family is missing.
  CachedTable table;
  inside().getVorlTableInode(table_.c_str(), &table);
  Inject(PutProc, {.delayMillis = Fault::Long, .status = EINVAL});
  const int calls = Calls(PutProc);
  std::future<std::string> late =
      std::async(std::launch::async, [&] { return Apply(NewPut("r", "late", false)); });
  ASSERT_TRUE(Eventually([&] { return Calls(PutProc) > calls; }));
  ASSERT_EQ(others.DeleteColumnFamily(&fid_, "f"), 0);
  ASSERT_EQ(table->inode->table().UpdateSchema(), 0);
  ASSERT_EQ(others.CreateColumnFamily(&fid_, "f", {}), 0);
  Heal();
  EndDelays();
  EXPECT_EQ(late.get(), "");
  EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "late");

  // A scan that has handed out rows can't begin anew, for the program would get them again.
  const auto fill = [this] {
    for (const char* row : {"a", "b", "c", "d"}) {
      tables_.PutCell(fid_, row, "f", "q", std::string(70'000, 'x'));
    }
  };
  fill();
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_add_column(scanner, BYTES("f"), BYTES("q"));
  hb_scanner_set_num_max_rows(scanner, 1);
  EXPECT_TRUE(Consume(Next(scanner)).starts_with("a "));
  ASSERT_EQ(others.DeleteColumnFamily(&fid_, "f"), 0);
  ASSERT_EQ(others.CreateColumnFamily(&fid_, "f", {}), 0);
  fill();
  EXPECT_TRUE(Scan(scanner).ends_with("error 22"));
}

}  // namespace
}  // namespace vorl::fs
