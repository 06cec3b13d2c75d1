#include <netinet/in.h>

#include <algorithm>
#include <future>
#include <map>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/libhbase/mutation_handle.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using namespace std::string_literals;

using TableCalls = TableCallsTest;

// Rows.

TEST_F(TableCalls, AGetReadsWhatItNames) {
  const hb_put_t put = NewMutation(hb_put_create, "r");
  hb_put_add_ts_column(put, BYTES("g"), BYTES("z"), BYTES("4"), 7);
  hb_put_add_ts_column(put, BYTES("f"), BYTES("b"), BYTES("3"), 7);
  hb_put_add_ts_column(put, BYTES("f\0tail"s), BYTES("a"), BYTES("1"), 5);
  hb_put_add_ts_column(put, BYTES("f"), BYTES("a"), BYTES("2"), 9);
  ASSERT_EQ(Apply(put), "");

  const struct {
    std::function<void(hb_get_t)> change;
    const char* row;
  } kCases[] = {
      {[](hb_get_t) {}, "r f:a=2,f:b=3,g:z=4"},
      {[&](hb_get_t get) { hb_get_set_row(get, BYTES("missing")); }, ""},
      {[&](hb_get_t get) { hb_get_add_column(get, CHARS("g"), nullptr, 0); }, "r g:z=4"},
      {[&](hb_get_t get) {
         hb_get_add_column(get, CHARS("g"), BYTES("z"));
         for (const char* name : {"b", "a", "b"}) hb_get_add_column(get, CHARS("f"), BYTES(name));
       },
       "r f:a=2,f:b=3,g:z=4"},
      {[](hb_get_t get) { hb_get_set_num_versions(get, 2); }, "r f:a=2,f:a=1,f:b=3,g:z=4"},
      {[](hb_get_t get) { hb_get_set_timestamp(get, 5); }, "r f:a=1"},
      {[](hb_get_t get) { hb_get_set_timerange(get, 6, 9); }, "r f:b=3,g:z=4"},
      {[&](hb_get_t get) { hb_get_set_filter(get, BYTES("QualifierFilter(=, 'binary:b')")); },
       "r f:b=3"},
      {[&](hb_get_t get) {
         hb_get_set_filter(get, BYTES("QualifierFilter(=, 'binary:b')"));
         EXPECT_EQ(hb_get_set_filter(get, BYTES("Nonsense(")), EINVAL);
       },
       "r f:a=2,f:b=3,g:z=4"},
      {[&](hb_get_t get) { hb_get_add_column(get, CHARS("h"), nullptr, 0); }, "error 2"},
      {[&](hb_get_t get) { hb_get_set_table(get, CHARS("/none")); }, "error 2"},
      {[&](hb_get_t get) { hb_get_set_table(get, CHARS("unmapped")); }, "error 22"},
  };
  for (const auto& c : kCases) {
    const hb_get_t get = NewGet("r");
    c.change(get);
    EXPECT_EQ(Read(get), c.row) << "case " << &c - kCases;
  }
}

TEST_F(TableCalls, APutMayGrowBetweenItsSends) {
  const hb_put_t put = NewPut("r", "first", false);
  Send(put);
  EXPECT_EQ(inbox_.Take().err, 0);
  VorlCPut& inside = static_cast<VoduZOMutationHandle*>(static_cast<VoduZOHandle*>(put))->put();
  const int64_t size = inside.getRowSize();
  for (int i = 0; i <= 40; ++i) {
    hb_put_add_column(put, BYTES("f"), BYTES(i % 2 ? "p" : "q"), BYTES(std::to_string(i)));
  }
  Send(put);
  EXPECT_EQ(inbox_.Take().err, 0);
  EXPECT_GT(inside.getRowSize(), size);
  hb_mutation_destroy(put);
  EXPECT_EQ(Get("r"), "r f:p=39,f:q=40") << "the last call for a cell counts";
}

TEST_F(TableCalls, AMutationGoesToTheRowThatWasSetLast) {
  const hb_put_t put = NewPut("r", "v");
  const hb_increment_t increment = NewIncrement("r");
  for (const hb_mutation_t mutation : {put, increment}) {
    EXPECT_EQ(hb_mutation_set_row(mutation, BYTES("s")), 0);
  }
  EXPECT_EQ(Apply(put), "");
  EXPECT_EQ(Apply(increment), "s f:n=1" + std::string(7, '\0'));
  EXPECT_EQ(tables_.Keys(fid_), std::vector<std::string>{"s"});
}

TEST_F(TableCalls, ADeleteRemovesWhatItNames) {
  const struct {
    std::function<void(hb_delete_t)> change;
    const char* left;
  } kCases[] = {
      {[](hb_delete_t) {}, ""},
      {[](hb_delete_t del) { hb_delete_set_timestamp(del, 6); }, "r f:a=9,g:z=7"},
      {[&](hb_delete_t del) { hb_delete_add_column(del, BYTES("f"), nullptr, 0, INT64_MAX); },
       "r g:z=7"},
      {[&](hb_delete_t del) { hb_delete_add_column(del, BYTES("f"), BYTES("a"), 8); },
       "r f:a=9,g:z=7"},
      {[&](hb_delete_t del) { hb_delete_add_column_exact(del, BYTES("f"), BYTES("a"), 9); },
       "r f:a=5,g:z=7"},
  };
  for (const auto& c : kCases) {
    tables_.Delete(fid_, "r");
    tables_.PutCell(fid_, "r", "f", "a", "5", 5);
    tables_.PutCell(fid_, "r", "f", "a", "9", 9);
    tables_.PutCell(fid_, "r", "g", "z", "7", 7);
    const hb_delete_t del = NewMutation(hb_delete_create, "r");
    c.change(del);
    EXPECT_EQ(Apply(del), "");
    const hb_get_t get = NewGet("r");
    hb_get_set_num_versions(get, 5);
    EXPECT_EQ(Read(get), c.left) << "case " << &c - kCases;
  }
}

// Else a delete would take the whole row, and a read would answer more than was asked for.
TEST_F(TableCalls, NothingIsSentWithoutAPartThatWasRefused) {
  using Set = std::function<int(void*)>;
  const hb_cell_t cell = Cell("f", "n", "12345678");
  hb_cell_t early = cell;
  early.ts = -1;
  const Set setNoTable = [&](void* op) { return hb_mutation_set_table(op, CHARS("")); };
  const Set setTable = [&](void* op) { return hb_mutation_set_table(op, CHARS(table_)); };
  const struct {
    const char* what;
    decltype(hb_put_create)* create;
    Set refused;
    Set accepted;
  } kMutations[] = {
      {"a delete's column", hb_delete_create,
       [&](void* op) { return hb_delete_add_column(op, BYTES("f"), BYTES("a"), -1); },
       [&](void* op) { return hb_delete_add_column(op, BYTES("f"), BYTES("a"), 9); }},
      {"a delete's exact column", hb_delete_create,
       [&](void* op) { return hb_delete_add_column_exact(op, BYTES("f"), BYTES(""), 9); },
       [&](void* op) { return hb_delete_add_column_exact(op, BYTES("f"), BYTES("a"), 9); }},
      {"a delete's column, given to a put's function", hb_delete_create,
       [&](void* op) { return hb_put_add_cell(op, &cell); },
       [&](void* op) { return hb_delete_add_column(op, BYTES("f"), BYTES("a"), 9); }},
      {"a delete's time", hb_delete_create,
       [](void* op) { return hb_delete_set_timestamp(op, -1); },
       [](void* op) { return hb_delete_set_timestamp(op, 4); }},
      {"a delete's row", hb_delete_create,
       [&](void* op) { return hb_mutation_set_row(op, BYTES("")); },
       [&](void* op) { return hb_mutation_set_row(op, BYTES("s")); }},
      {"a put's value", hb_put_create,
       [&](void* op) { return hb_put_add_column(op, BYTES("f"), BYTES("n"), BYTES("")); },
       [&](void* op) { return hb_put_add_cell(op, &cell); }},
      {"a put's table", hb_put_create, setNoTable, setTable},
      {"an increment's time", hb_increment_create,
       [&](void* op) { return hb_increment_add_column(op, &early, 1); },
       [&](void* op) { return hb_increment_add_column(op, &cell, 1); }},
      {"an append's time", hb_append_create,
       [&](void* op) { return hb_append_add_column(op, &early); },
       [&](void* op) { return hb_append_add_column(op, &cell); }},
  };
  tables_.PutCell(fid_, "r", "f", "q", "v", 5);
  for (const auto& c : kMutations) {
    SCOPED_TRACE(c.what);
    const hb_mutation_t mutation = NewMutation(c.create, "r");
    EXPECT_EQ(c.refused(mutation), EINVAL);
    Send(mutation);
    EXPECT_EQ(inbox_.TakeAtOnce(), EINVAL);
    EXPECT_EQ(c.accepted(mutation), 0);
    EXPECT_EQ(Apply(mutation).find("error"), std::string::npos);
    EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "v");
  }

  const hb_delete_t del = NewMutation(hb_delete_create, "r");
  EXPECT_EQ(hb_delete_add_column(del, BYTES("f"), BYTES("a"), -1), EINVAL);
  EXPECT_EQ(hb_delete_set_timestamp(del, 9), 0);
  EXPECT_EQ(Apply(del), "error 22") << "a time is no column";

  const struct {
    const char* what;
    Set refused;
    Set accepted;
    bool scans = false;
  } kReads[] = {
      {"a get's column", [&](void* op) { return hb_get_add_column(op, CHARS(""), nullptr, 0); },
       [&](void* op) { return hb_get_add_column(op, CHARS("f"), BYTES("q")); }},
      {"a get's time", [](void* op) { return hb_get_set_timestamp(op, -1); },
       [](void* op) { return hb_get_set_timerange(op, 5, 6); }},
      {"a get's row", [&](void* op) { return hb_get_set_row(op, BYTES("")); },
       [&](void* op) { return hb_get_set_row(op, BYTES("r")); }},
      {"a scan's column",
       [&](void* op) { return hb_scanner_add_column(op, nullptr, 1, nullptr, 0); },
       [&](void* op) { return hb_scanner_add_column(op, BYTES("f"), BYTES("q")); }, true},
      {"a scan's time", [](void* op) { return hb_scanner_set_timerange(op, 6, 5); },
       [](void* op) { return hb_scanner_set_timestamp(op, 5); }, true},
  };
  tables_.Delete(fid_, "r");
  tables_.PutCell(fid_, "r", "f", "q", "v", 5);
  for (const auto& c : kReads) {
    SCOPED_TRACE(c.what);
    void* const op = c.scans ? NewScanner() : NewGet("r");
    EXPECT_EQ(c.refused(op), EINVAL);
    EXPECT_EQ(c.scans ? Consume(Next(op)) : (SendGet(op), Consume(inbox_.Take())), "error 22");
    EXPECT_EQ(c.accepted(op), 0);
    EXPECT_EQ(c.scans ? Scan(op) : Read(op), "r f:q=v");
  }
}

TEST_F(TableCalls, ATooLongQualifierFailsNoOtherRow) {
  const hb_put_t good = NewPut("r", "v"), bad = NewPut("s", "v");
  const std::string name(65536, 'q');
  EXPECT_EQ(hb_put_add_column(good, BYTES("f"), BYTES(name.substr(1)), BYTES("v")), 0);
  hb_put_add_column(bad, BYTES("f"), BYTES(name), BYTES("v"));
  Send(bad);
  EXPECT_EQ(inbox_.TakeAtOnce(), EINVAL);
  hb_mutation_destroy(bad);
  EXPECT_EQ(Apply(good), "");
  const hb_delete_t del = NewMutation(hb_delete_create, "r");
  hb_delete_add_column(del, BYTES("f"), BYTES(name), 9);
  EXPECT_EQ(Apply(del), "error 22");
  EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "v");
}

TEST_F(TableCalls, IncrementsAndAppendsAnswerTheNewValues) {
  const auto counter = [](char low) { return low + std::string(7, '\0'); };
  const auto increment = [&](const char* last) {
    const hb_increment_t mutation = NewMutation(hb_increment_create, "r");
    const hb_cell_t first = Cell("g", "n"), second = Cell("f", last);
    hb_increment_add_column(mutation, &first, 1);
    hb_increment_add_column(mutation, &second, 2);
    return mutation;
  };
  EXPECT_EQ(Apply(increment("n")), "r f:n=" + counter(2) + ",g:n=" + counter(1));
  EXPECT_EQ(Apply(increment("n")), "r f:n=" + counter(4) + ",g:n=" + counter(2));

  for (const char* expected : {"r f:text=ab", "r f:text=abab"}) {
    const hb_append_t append = NewMutation(hb_append_create, "r");
    const hb_cell_t cell = Cell("f", "text", "ab");
    hb_append_add_column(append, &cell);
    EXPECT_EQ(Apply(append), expected);
  }
  EXPECT_EQ(Apply(increment("text")), "error 22; r f:text=" + counter(0) + ",g:n=" + counter(3));

  Forge<IncrementResponse>(IncrementProc, [](auto* reply) { reply->add_cells(); });
  EXPECT_EQ(Apply(increment("n")), "error 22");
  Heal();
  Forge<IncrementResponse>(IncrementProc, [](auto* reply) { reply->set_timestamp(77); });
  const hb_increment_t stamped = increment("n");
  Send(stamped);
  const hb_result_t result = inbox_.Take().results.at(0);
  const hb_cell_t* cell = nullptr;
  ASSERT_EQ(hb_result_get_cell(result, BYTES("g"), BYTES("n"), &cell), 0);
  EXPECT_EQ(cell->ts, 77);
  hb_result_destroy(result);
  hb_mutation_destroy(stamped);
}

TEST_F(TableCalls, AScanComesInBatches) {
  for (const char* key : {"a", "b", "c"}) tables_.PutCell(fid_, key, "f", "q", "1", 1);
  tables_.PutCell(fid_, "b", "f", "q", "2", 2);
  tables_.PutCell(fid_, "c", "g", "q", "3", 3);
  const struct {
    std::function<void(hb_scanner_t)> change;
    const char* batches;
  } kCases[] = {
      {[](hb_scanner_t s) { hb_scanner_set_num_max_rows(s, 2); },
       "a f:q=1; b f:q=2 | c f:q=1,g:q=3"},
      {[](hb_scanner_t s) { hb_scanner_set_num_max_rows(s, 0); }, ""},
      {[&](hb_scanner_t s) {
         hb_scanner_set_start_row(s, BYTES("b"));
         hb_scanner_set_end_row(s, BYTES("c"));
         hb_scanner_set_num_versions(s, 2);
       },
       "b f:q=2,f:q=1"},
      {[&](hb_scanner_t s) { hb_scanner_add_column(s, BYTES("g"), BYTES("q")); }, "c g:q=3"},
      {[](hb_scanner_t s) { hb_scanner_set_timestamp(s, 2); }, "b f:q=2"},
      {[](hb_scanner_t s) { hb_scanner_set_timerange(s, 2, 4); }, "b f:q=2; c g:q=3"},
      {[&](hb_scanner_t s) { hb_scanner_set_filter(s, BYTES("PrefixFilter('a')")); }, "a f:q=1"},
      {[&](hb_scanner_t s) { hb_scanner_add_column(s, BYTES("h"), nullptr, 0); }, "error 2"},
  };
  for (const auto& c : kCases) {
    const hb_scanner_t scanner = NewScanner();
    c.change(scanner);
    EXPECT_EQ(Scan(scanner), c.batches) << "case " << &c - kCases;
  }

  for (int i = 0; i < 120; ++i) tables_.PutCell(fid_, "k" + std::to_string(i), "f", "q", "v");
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_table(scanner, CHARS("/none"));
  EXPECT_EQ(Next(scanner).err, ENOENT);
  EXPECT_EQ(hb_scanner_set_table(scanner, CHARS(table_)), 0) << "it hasn't started";
  const Inbox::Answer batch = Next(scanner);
  EXPECT_EQ(batch.results.size(), 100u);
  Consume(batch);
  EXPECT_EQ(hb_scanner_set_table(scanner, CHARS(table_)), EINVAL);
  EXPECT_EQ(EndScanner(scanner), 0);
}

TEST_F(TableCalls, AScanNamesItsColumnsInTheServersOrder) {
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_start_row(scanner, BYTES(table_));  // to know its request by
  hb_scanner_add_column(scanner, BYTES("g"), nullptr, 0);
  for (const char* name : {"b", "a"}) hb_scanner_add_column(scanner, BYTES("f"), BYTES(name));
  EXPECT_EQ(Scan(scanner), "");
  std::string named;
  for (int i = 0; i < Count; ++i) {
    for (const standin::Request& call : cluster_.server(i).Log()) {
      ScanRequest request;
      if (call.program != DBServerProgramId || call.procedure != ScanProc ||
          !request.ParseFromString(call.message) || request.startkey() != table_) {
        continue;
      }
      for (const Qualifier& family : request.constraint().qualifiers()) {
        named += std::to_string(family.family());
        for (const std::string& name : family.qualifiers()) named += name;
      }
    }
  }
  EXPECT_EQ(named, "1ab2");
}

TEST_F(TableCalls, AReadSeesWhatIsStillBuffered) {
  for (const bool scans : {false, true}) {
    const std::string value = scans ? "second" : "first";
    const hb_put_t put = NewPut("r", value);
    Inbox stored;
    hb_mutation_send(client_, put, Inbox::OnRow, &stored);
    HeldWorkers();  // they are through with the put
    EXPECT_EQ(scans ? Scan(NewScanner()) : Get("r"), "r f:q=" + value);
    EXPECT_EQ(stored.Take().err, 0);
    hb_mutation_destroy(put);
  }
}

TEST_F(TableCalls, CodesArePositive) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  tables_.Inject(fid_, {.status = EACCES, .procedure = GetProc});
  EXPECT_EQ(Get("r"), "error 13");
  Inject(ScanProc, {.status = EACCES});
  EXPECT_EQ(Scan(NewScanner()), "error 13");
  Forge<PutResponse>(PutProc, [](auto* reply) { reply->clear_rowstatus(); });
  EXPECT_EQ(Apply(NewPut("r", "v")), "error 22");
}

TEST_F(TableCalls, AFamilyWithoutANameFailsItsRow) {
  for (const char* key : {"a", "b", "c"}) tables_.PutCell(fid_, key, "f", "q", "v");
  Forge<GetResponse>(GetProc, [](auto* r) { r->mutable_rows(0)->mutable_values(0)->set_id(9); });
  EXPECT_EQ(Get("a"), "error 12");

  Forge<ScanResponse>(ScanProc, [](auto* r) { r->mutable_rows(1)->mutable_values(0)->set_id(9); });
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_num_max_rows(scanner, 2);
  EXPECT_EQ(Consume(Next(scanner)), "error 12");
  EXPECT_EQ(Consume(Next(scanner)), "error 12") << "going on would leave rows out";
  EndScanner(scanner);
}

TEST_F(TableCalls, AResultIsReadByNameAndByNumber) {
  tables_.PutCell(fid_, "r", "f", "a", "1", 5);
  tables_.PutCell(fid_, "r", "f", "b", "2", 6);
  const hb_get_t get = NewGet("r");
  const char* const space = "space";
  hb_get_set_namespace(get, space, 5);
  SendGet(get);
  const hb_result_t result = inbox_.Take().results.at(0);
  hb_get_destroy(get);

  const char* name = nullptr;
  size_t length = 0;
  EXPECT_EQ(hb_result_get_namespace(result, &name, &length), 0);
  EXPECT_TRUE(name == space && length == 5);
  EXPECT_EQ(hb_result_get_table(result, &name, &length), 0);
  EXPECT_EQ(std::string(name, length), table_);
  EXPECT_EQ(hb_result_get_cell_count(result, &length), 0);
  EXPECT_EQ(length, 2u);

  const hb_cell_t *cell = nullptr, *byName = nullptr;
  ASSERT_EQ(hb_result_get_cell(result, BYTES("f"), BYTES("b"), &byName), 0);
  ASSERT_EQ(hb_result_get_cell_at(result, 0, &cell), 0);
  EXPECT_EQ(cell->ts, 5);
  EXPECT_EQ(TextOf(byName->value, byName->value_len), "2");
  World::Get().clock.Advance(TABLE_SCHEMA_TTL_MILLIS + 1);
  const int calls = Calls(ColumnFamilyScanProc);
  GT.load()->Flush();
  testing::internal::CaptureStderr();
  EXPECT_EQ(hb_result_get_cell_at(result, 2, &cell), ERANGE);
  EXPECT_EQ(hb_result_get_cell_at(result, size_t{1} << 32, &cell), ERANGE);
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(hb_result_get_cell(result, BYTES("h"), BYTES("a"), &cell), ENOENT);
  }
  EXPECT_EQ(Calls(ColumnFamilyScanProc), calls + 1) << "many rows may lack that family";
  EXPECT_EQ(hb_result_get_cell(result, BYTES("g"), BYTES("a"), &cell), ENOENT);
  EXPECT_EQ(hb_result_get_cell(result, BYTES("f"), BYTES("c"), &cell), ENOENT);
  EXPECT_EQ(cell, nullptr);
  GT.load()->Flush();
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "none of it is an error";

  const hb_cell_t **first = nullptr, **second = nullptr;
  hb_result_get_cells(result, &first, &length);
  const hb_cell_t* const earlier = first[1];
  hb_result_get_cells(result, &second, &length);
  EXPECT_EQ(first, second);
  EXPECT_EQ(earlier->ts, 6);
  hb_result_destroy(result);
}

TEST_F(TableCalls, AFamilysNameStaysWithItsTable) {
  CachedTable table;
  ASSERT_EQ(inside().getVorlTableInode(table_.c_str(), &table), 0);
  VorlCCell cell;
  cell.familyId = 2;
  ASSERT_EQ(db::populate_family_name(clusterClient_, table->inode, &cell), 0);
  cell.familyId = 9;  // this brings another schema
  EXPECT_EQ(db::populate_family_name(clusterClient_, table->inode, &cell), ENOMEM);
  EXPECT_EQ(cell.family, "g");
}

// Gets that travel together.

TEST_F(TableCalls, QueuedGetsOfATabletShareACallAndKeepTheirOrder) {
  tables_.Split(fid_, "k5");
  for (const bool oneIsBad : {false, true}) {
    std::vector<std::string> keys;
    for (int i = 0; i < 60; ++i) keys.push_back("k" + std::to_string(i % 10) + std::to_string(i));
    for (const std::string& key : keys) tables_.PutCell(fid_, key, "f", "q", key);
    keys[3] = keys[4];
    if (oneIsBad) {
      const auto isBad = [](std::string_view key) { return key == "k77"; };
      tables_.Inject(fid_, {EACCES, 2, isBad, GetProc});
    }
    const int calls = Calls(GetProc);
    std::map<void*, size_t> places;
    {
      const HeldWorkers held;
      for (size_t i = 0; i < keys.size(); ++i) {
        const hb_get_t get = NewGet(keys[i]);
        places[get] = i;
        SendGet(get);
      }
    }
    size_t next[2] = {};
    for (size_t n = 0; n < keys.size(); ++n) {
      const Inbox::Answer answer = inbox_.Take();
      const size_t place = places.at(answer.handle);
      const std::string& key = keys[place];
      EXPECT_EQ(Consume(answer), oneIsBad && place == 7 ? "error 13" : key + " f:q=" + key);
      EXPECT_TRUE(oneIsBad || place >= std::exchange(next[key >= "k5"], place + 1)) << place;
      hb_get_destroy(answer.handle);
    }
    EXPECT_TRUE(oneIsBad || Calls(GetProc) - calls == 2);
  }
}

TEST_F(TableCalls, GetsOfOtherTablesDontGoAlong) {
  tables_.PutCell(fid_, "r", "f", "q", "first");
  tables_.PutCell(MakeTable(table_ + "2"), "r", "f", "q", "second");
  const hb_get_t first = NewGet("r"), second = NewGet("r");
  hb_get_set_table(second, CHARS(table_ + "2"));
  {
    const HeldWorkers held;
    SendGet(first);
    SendGet(second);
  }
  EXPECT_EQ(Consume(inbox_.Take()), "r f:q=first");
  EXPECT_EQ(Consume(inbox_.Take()), "r f:q=second");
  hb_get_destroy(first);
  hb_get_destroy(second);
}

// They share the inode, but a request is of one user.
TEST_F(TableCalls, GetsOfOtherConnectionsDontGoAlong) {
  Caller other(table_);
  const hb_get_t mine = NewGet("r"), theirs = other.NewGet("r");
  const int calls = Calls(GetProc);
  {
    const HeldWorkers held;
    SendGet(mine);
    other.SendGet(theirs);
  }
  EXPECT_EQ(inbox_.Take().err + other.inbox_.Take().err, 0);
  EXPECT_EQ(Calls(GetProc) - calls, 2);
  hb_get_destroy(mine);
  hb_get_destroy(theirs);
}

// The one retry.

TEST_F(TableCalls, AStaleTableIsRetriedOnceInAHandlesLife) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  const struct {
    int procedure;
    void* op;
    int tries = 2;  // of a request
  } kCases[] = {{GetProc, NewGet("r")},
                {PutProc, NewPut("r", "v")},
                {PutProc, NewPut("r", "v", false)},
                {IncrementProc, NewIncrement("r"), 1}};
  for (const auto& c : kCases) {
    for (const int expected : {0, ESTALE}) {
      const int calls = Calls(c.procedure);
      Inject(c.procedure, {.times = c.tries, .status = ESTALE});
      c.procedure == GetProc ? SendGet(c.op) : Send(c.op);
      // One that has been retried needs no flush.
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
    cluster_.AddVolume({.name = "anew"});  // in place of the other
  };
  const struct {
    const char* what;
    std::function<std::string(Caller&)> run;
    std::string first, later;  // after the volume is back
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
  ASSERT_EQ(others.Init(&rada, 1, 0, 0, 0, nullptr, nullptr, false, false), 0);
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
  // It shares its buffer with a row that has nothing to do with that family.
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

  // Somebody reads the schema while the family is missing.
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

  // Who has had rows would get them again.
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

// Flushes.

TEST_F(TableCalls, AFlushWaitsForEarlierMutationsOnly) {
  SendFlush();
  EXPECT_EQ(inbox_.TakeAtOnce(), 0);

  // The later put's row stays under way.
  const FidMsg elsewhere = World::Get().one.tables().Create(table_ + "2", {.families = {{"f"}}});
  const hb_put_t later = NewPut("d", "4");
  hb_mutation_set_table(later, CHARS(table_ + "2"));
  HeldWorkers held;
  for (const char* key : {"a", "b", "c"}) Send(NewPut(key, "1"));
  SendFlush();
  SendFlush();
  Send(later);
  held.Release(1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(hb_mutation_destroy(inbox_.Take().handle), 0);
  EXPECT_EQ(inbox_.Take().handle, client_);
  EXPECT_EQ(inbox_.Take().handle, client_);
  EXPECT_EQ(tables_.Keys(fid_).size(), 3u);
  EXPECT_EQ(tables_.Keys(elsewhere).size(), 0u);

  // By now it is dequeued, and its table's entry has expired.
  const HeldWorkers last(1);
  inside().expireTable((table_ + "2").c_str());
  tables_.Inject(elsewhere, {.status = EACCES});
  SendFlush();
  EXPECT_EQ(inbox_.Take().err, EACCES);
  EXPECT_EQ(inbox_.Take().err, 0);
  hb_mutation_destroy(later);
}

TEST_F(TableCalls, APutThatTheBuffersDontTakeCompletesAtOnce) {
  EXPECT_EQ(Apply(NewMutation(hb_put_create, "no cells")), "");
  CachedTable table;
  inside().getVorlTableInode(table_.c_str(), &table);
  table->inode->table().set_periodic_flush_failed(EACCES);
  EXPECT_EQ(Apply(NewPut("r", "v")), "error 5");
  EXPECT_TRUE(tables_.Keys(fid_).empty());
}

TEST_F(TableCalls, FlushesFireOneAtATimeAndBeforeTheClientsEnd) {
  struct Slow {
    Inbox entered;
    std::promise<void> leave;
  } slow;
  const auto waits = [](int32_t, hb_client_t, void* extra) {
    const std::future<void> leave = static_cast<Slow*>(extra)->leave.get_future();
    static_cast<Slow*>(extra)->entered.Add({});
    leave.wait();
  };
  std::thread flusher([&] { hb_client_flush(client_, waits, &slow); });
  slow.entered.Take();
  const hb_put_t put = NewPut("r", "v");
  Send(put);
  Inbox flushed, ended;
  hb_client_flush(client_, Inbox::OnEnd, &flushed);
  hb_client_destroy(client_, Inbox::OnEnd, &ended);
  hb_client_destroy(client_, Inbox::OnEnd, &ended);
  EXPECT_EQ(ended.TakeAtOnce(), EINVAL);
  hb_mutation_destroy(inbox_.Take().handle);
  usleep(20'000);  // for a mistake to show
  EXPECT_EQ(flushed.size() + ended.size(), 0u);

  slow.leave.set_value();
  EXPECT_EQ(ended.Take().handle, std::exchange(client_, nullptr));
  EXPECT_EQ(flushed.size(), 1u);
  flushed.Take();
  flusher.join();
}

TEST_F(TableCalls, AClientsEndWaitsForWhatItsCallbacksSend) {
  const auto thenPut = [](int32_t, hb_client_t client, hb_get_t get, hb_result_t, void* caller) {
    hb_get_destroy(get);
    auto* const self = static_cast<Caller*>(caller);
    hb_mutation_send(client, self->NewPut("r", "v"), Inbox::OnRow, &self->inbox_);
  };
  {
    const HeldWorkers held;
    hb_get_send(client_, NewGet("r"), thenPut, static_cast<Caller*>(this));
    hb_client_destroy(client_, Inbox::OnEnd, &inbox_);
  }
  EXPECT_EQ(hb_mutation_destroy(inbox_.Take().handle), 0);
  EXPECT_EQ(inbox_.Take().handle, std::exchange(client_, nullptr));
  EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "v");
}

// Lifetimes.

TEST_F(TableCalls, WhatIsPendingIsNeitherSentNorDestroyed) {
  const hb_get_t get = NewGet("r");
  const hb_put_t put = NewPut("s", "v", false);
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_end_row(scanner, BYTES("a"));
  {
    const HeldWorkers held;
    Inbox second;
    SendGet(get);
    Send(put);
    hb_scanner_next(scanner, Inbox::OnBatch, &inbox_);
    hb_admin_destroy(admin_, Inbox::OnEnd, &inbox_);

    hb_get_send(client_, get, Inbox::OnRow, &second);
    hb_mutation_send(client_, put, Inbox::OnRow, &second);
    hb_scanner_next(scanner, Inbox::OnBatch, &second);
    hb_scanner_destroy(scanner, Inbox::OnEnd, &second);
    EXPECT_EQ(hb_scanner_destroy(scanner, nullptr, nullptr), EINVAL);
    hb_admin_destroy(std::exchange(admin_, nullptr), Inbox::OnEnd, &second);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(second.TakeAtOnce(), EINVAL);
    EXPECT_EQ(hb_get_destroy(get), EINVAL);
    EXPECT_EQ(hb_mutation_destroy(put), EINVAL);
  }
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Consume(inbox_.Take()), "");
  EXPECT_EQ(Read(get), "");
  EXPECT_EQ(Apply(put), "");
  EXPECT_EQ(Scan(scanner), "");
}

TEST_F(TableCalls, AllMayBeDestroyedInAnyOrder) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  tables_.PutCell(fid_, "s", "f", "q", "v");
  std::string order = "acgnrs";
  do {
    SCOPED_TRACE(order);
    Caller caller(table_);
    const hb_get_t get = caller.NewGet("r");
    caller.SendGet(get);
    const Inbox::Answer got = caller.inbox_.Take();
    const hb_scanner_t scanner = caller.NewScanner();
    hb_scanner_set_num_max_rows(scanner, 1);
    const Inbox::Answer scanned = caller.Next(scanner);
    for (const char step : order) {
      if (step == 'a') caller.EndAdmin();
      if (step == 'c') caller.EndClient();
      if (step == 'g') hb_get_destroy(get);
      if (step == 'n') caller.EndConnection();
      if (step == 'r') {
        const hb_cell_t* cell;
        EXPECT_EQ(hb_result_get_cell(got.results.at(0), BYTES("f"), BYTES("q"), &cell), 0);
        EXPECT_EQ(Consume(got) + Consume(scanned), "r f:q=vr f:q=v");
      }
      if (step == 's') {
        EXPECT_EQ(Consume(caller.Next(scanner)), caller.client_ ? "s f:q=v" : "error 22");
        EXPECT_EQ(caller.EndScanner(scanner), 0);
      }
    }
    ASSERT_EQ(OpenCount(fid_), 0);
  } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(TableCalls, CallbacksMayDestroyEverything) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  const auto afterScan = [](int32_t, hb_scanner_t scanner, hb_result_t* rows, size_t, void*) {
    hb_result_destroy(rows[0]);
    hb_scanner_destroy(scanner, nullptr, nullptr);
  };
  static const auto afterClient = [](int32_t, hb_client_t, void* extra) {
    auto* const caller = static_cast<Caller*>(extra);
    hb_admin_destroy(std::exchange(caller->admin_, nullptr), nullptr, nullptr);
    caller->EndConnection();
    caller->inbox_.Add({});
  };
  const auto afterGet = [](int32_t, hb_client_t client, hb_get_t get, hb_result_t row,
                           void* extra) {
    hb_get_destroy(get);
    hb_result_destroy(row);
    hb_client_destroy(client, afterClient, extra);
  };
  const hb_scanner_t scanner = NewScanner();
  {
    const HeldWorkers held;
    hb_scanner_next(scanner, afterScan, nullptr);
    hb_get_send(std::exchange(client_, nullptr), NewGet("r"), afterGet, static_cast<Caller*>(this));
  }
  inbox_.Take();
  EXPECT_EQ(OpenCount(fid_), 0);
}

TEST_F(TableCalls, AConnectionEndsBeforeItsQueuedFlusher) {
  const auto ends = [](int32_t, hb_client_t, hb_get_t get, hb_result_t, void* caller) {
    hb_get_destroy(get);
    static_cast<Caller*>(caller)->EndConnection();
    static_cast<Caller*>(caller)->inbox_.Add({});
  };
  {
    const HeldWorkers held;
    hb_get_send(client_, NewGet("r"), ends, static_cast<Caller*>(this));
    const std::string other = table_ + "2";
    MakeTable(other);
    for (int i = 0; i < 2; ++i) {
      inside().expireTable(other.c_str());
      hb_admin_table_enabled(admin_, nullptr, other.c_str());
    }
    EXPECT_EQ(clientStats().client.thrpoolsize, 2u);
  }
  inbox_.Take();
  EXPECT_EQ(Apply(NewPut("r", "v")), "") << "a client works on without its connection";
  EXPECT_TRUE(Eventually([&] { return OpenCount(fid_) == 0; }));
}

TEST_F(TableCalls, AConnectionEndsAfterItsRunningFlusher) {
  // The flusher waits for this row before it closes the table.
  Caller other(table_);
  const hb_put_t put = other.NewPut("r", "v");
  EXPECT_EQ(Get("r"), "");
  other.Send(put);
  HeldWorkers();
  const int calls = Calls(PutProc);
  Inject(PutProc, {.delayMillis = Fault::Long});
  inside().expireTable(table_.c_str());
  hb_admin_table_enabled(admin_, nullptr, "/none");  // any look-up queues it
  EXPECT_TRUE(Eventually([&] { return Calls(PutProc) > calls; }));

  Inbox ended;
  std::thread ending([&] {
    EndConnection();
    ended.Add({OpenCount(fid_)});
  });
  usleep(20'000);  // for a mistake to show
  EXPECT_EQ(ended.size(), 0u);
  EXPECT_TRUE(Eventually([&] { return EndDelays(), ended.size() == 1; }));
  ending.join();
  EXPECT_EQ(ended.Take().err, 1) << "the other connection's open";
  EXPECT_EQ(other.inbox_.Take().err, 0);
  hb_mutation_destroy(put);
}

TEST_F(TableCalls, WhatHasEndedTakesNoMoreWork) {
  const auto clientEnded = [](int32_t, hb_client_t client, void* caller) {
    auto* const self = static_cast<Caller*>(caller);
    Inbox refused;
    const hb_put_t put = self->NewPut("r", "v");
    hb_mutation_send(client, put, Inbox::OnRow, &refused);
    hb_client_flush(client, Inbox::OnEnd, &refused);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(refused.TakeAtOnce(), EINVAL);
    hb_mutation_destroy(put);
    self->inbox_.Add({});
  };
  hb_client_destroy(std::exchange(client_, nullptr), clientEnded, static_cast<Caller*>(this));
  inbox_.Take();

  const auto adminEnded = [](int32_t, hb_admin_t admin, void* inbox) {
    const auto listed = [](int32_t err, hb_admin_t, const char*, void*, void* extra) {
      static_cast<Inbox*>(extra)->Add({err});
    };
    Inbox refused;
    hb_admin_repl_list_upstream(admin, "/t", listed, &refused);
    static_cast<Inbox*>(inbox)->Add({refused.TakeAtOnce()});
  };
  hb_admin_destroy(std::exchange(admin_, nullptr), adminEnded, &inbox_);
  EXPECT_EQ(inbox_.Take().err, EINVAL);
}

TEST_F(TableCalls, AResultNeedsNothingOfItsOperation) {
  const std::string key(40, 'k');
  for (const bool increments : {true, false}) {
    auto callers = std::make_unique<Caller>(table_);
    void* const op = increments ? callers->NewIncrement(key) : callers->NewGet(key);
    Inbox::Answer answers[2];
    for (Inbox::Answer& answer : answers) {
      increments ? callers->Send(op) : callers->SendGet(op);
      answer = callers->inbox_.Take();
    }
    increments ? hb_mutation_destroy(op) : hb_get_destroy(op);
    callers.reset();  // with the key and the names
    EXPECT_EQ(Consume(answers[0]), key + " f:n=" + (increments ? "1" : "b") + std::string(7, 0));
    EXPECT_EQ(Consume(answers[1]), key + " f:n=b" + std::string(7, 0));
  }
}

// The cache of open tables.

TEST_F(TableCalls, ATableIsOpenedOnceUntilItIsOld) {
  for (int i = 0; i < 3; ++i) Get("r");
  EXPECT_EQ(OpenCount(fid_), 1);
  const char* const table = table_.c_str();
  EXPECT_EQ(hb_admin_table_disable(admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), HB_ERROR_TABLE_DISABLED);
  EXPECT_EQ(hb_admin_table_enabled(Caller(table_).admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enable(admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), 0);
  hb_admin_table_disable(admin_, nullptr, table);

  World::Get().clock.Advance(3'600'000);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), HB_ERROR_TABLE_DISABLED);
  World::Get().clock.Advance(1);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), 0);
  EXPECT_TRUE(Eventually([&] { return OpenCount(fid_) == 1; }));
}

TEST_F(TableCalls, ASlowOpenHoldsUpOnlyWhoWantsThatTable) {
  Get("r");
  const std::string slow = table_ + "2";
  const FidMsg slowFid = MakeTable(slow);
  const int calls = Calls(ColumnFamilyScanProc);
  Inject(ColumnFamilyScanProc, {.delayMillis = Fault::Long});
  const auto open = [&] { return hb_admin_table_enabled(admin_, nullptr, slow.c_str()); };
  std::future<int> opens[] = {std::async(std::launch::async, open),
                              std::async(std::launch::async, open)};
  ASSERT_TRUE(Eventually([&] { return Calls(ColumnFamilyScanProc) > calls; }));
  EXPECT_EQ(Apply(NewPut("r", "v")), "");
  for (std::future<int>& one : opens) {
    while (one.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) EndDelays();
    EXPECT_EQ(one.get(), 0);
  }
  EXPECT_EQ(OpenCount(slowFid), 1);
}

TEST_F(TableCalls, AnotherCallersStickyErrorStays) {
  int err;
  Inode* const others = clusterClient_->OpenTable(table_.c_str(), nullptr, &err);
  const hb_put_t put = NewPut("r", "v");
  Send(put);
  ASSERT_TRUE(Eventually([] { return clientStats().client.thrpoolsize == 0; }));
  HeldWorkers();  // they are through with the put
  others->table().set_periodic_flush_failed(EACCES);
  SendFlush();
  EXPECT_EQ(inbox_.Take().err + inbox_.Take().err, 0);
  hb_mutation_destroy(put);

  hb_columndesc family;
  hb_coldesc_create(BYTES("h"), &family);
  EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table_.c_str(), family), 0);
  hb_coldesc_destroy(family);
  const auto listed = [](int32_t err, hb_admin_t, const char*, void*, void* inbox) {
    static_cast<Inbox*>(inbox)->Add({err});
  };
  hb_admin_repl_list_upstream(admin_, table_.c_str(), listed, &inbox_);
  EXPECT_EQ(inbox_.Take().err, 0);
  EndClient();
  EndConnection();
  EXPECT_EQ(OpenCount(fid_), 1);
  EXPECT_EQ(clusterClient_->Close(others, /*flush=*/true), EACCES);
}

// Tables that change their names.

class RenamedTables : public TableCalls {
 protected:
  RenamedTables() { tables_.PutCell(fid_, "r", "f", "q", "old"); }
  ~RenamedTables() override { HealLookups(); }

  void Rename() { cluster_.files().Rename(table_, table_ + std::to_string(++renamed_)); }
  void Replace() {
    Rename();
    fid_ = MakeTable(table_);
    tables_.PutCell(fid_, "r", "f", "q", "new");
  }
  int Lookups() {
    int calls = 0;
    for (int i = 0; i < Count; ++i) {
      calls += cluster_.server(i).Calls(FileServerProgramId, PathWalkPlusProc);
    }
    return calls;
  }
  void InjectLookups(const Fault& fault) {
    for (int i = 0; i < Count; ++i) {
      cluster_.server(i).Inject(FileServerProgramId, PathWalkPlusProc, fault);
    }
  }
  void HealLookups() {
    Heal();
    EndDelays();
  }
  // Lets the connection begin to look where its table's path leads by now.
  void PassTime() {
    const int lookups = Lookups();
    World::Get().clock.Advance(TABLE_SCHEMA_TTL_MILLIS);
    EXPECT_TRUE(Eventually([&] { return Lookups() > lookups; }));
  }
  // The same, and to end it: the next begins only then. Each takes two look-ups at most.
  void PassTimeInVain() {
    const int lookups = Lookups();
    for (int i = 0; i < 100 && Lookups() < lookups + 3; ++i) {
      World::Get().clock.Advance(TABLE_SCHEMA_TTL_MILLIS);
      usleep(10'000);
    }
    EXPECT_GE(Lookups(), lookups + 3);
  }

  int renamed_ = 0;
};

TEST_F(RenamedTables, ANewTableHasItsPathAtOnce) {
  hb_columndesc family;
  hb_coldesc_create(BYTES("f"), &family);
  const std::string name = table_;
  const std::string spellings[] = {name, "/vorl/one" + name, '/' + name + '/'};
  for (const bool madeByOthers : {false, true}) {
    for (const std::string& opened : spellings) {
      for (const std::string& made : spellings) {
        table_ = opened;
        Get("r");
        table_ = name;
        Rename();
        if (madeByOthers) MakeTable(name);
        EXPECT_EQ(hb_admin_table_create(admin_, nullptr, made.c_str(), &family, 1),
                  madeByOthers ? EEXIST : 0);
        FidMsg cached;
        EXPECT_EQ(clusterClient_->LookupFid(name.c_str(), nullptr, nullptr, &cached, true), 0);
        EXPECT_EQ(Fid(cached), Fid(cluster_.files().FidOf(name)));
        table_ = opened;
        EXPECT_EQ(Apply(NewPut("s", "1")), "");
        EXPECT_EQ(tables_.GetCell(cluster_.files().FidOf(name), "s", "f", "q"), "1")
            << opened << " " << made;
      }
    }
  }
  hb_coldesc_destroy(family);
}

TEST_F(RenamedTables, WhoIsOpeningTheOldOneKeepsItForHimself) {
  const int calls = Calls(ColumnFamilyScanProc);
  Inject(ColumnFamilyScanProc, {.delayMillis = Fault::Long});
  std::future<int> open = std::async(
      std::launch::async, [&] { return hb_admin_table_enabled(admin_, nullptr, table_.c_str()); });
  ASSERT_TRUE(Eventually([&] { return Calls(ColumnFamilyScanProc) > calls; }));
  Rename();
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table_.c_str(), nullptr, 0), 0);
  HealLookups();
  EXPECT_EQ(open.get(), 0);
  const FidMsg made = cluster_.files().FidOf(table_);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table_.c_str()), 0);
  EXPECT_EQ(OpenCount(made), 1);
}

TEST_F(RenamedTables, ATableThatTakesThePathOverIsNoticedInTime) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  PassTime();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "r f:q=new"; }));
  EXPECT_EQ(Apply(NewPut("s", "1")), "");
  EXPECT_EQ(tables_.GetCell(fid_, "s", "f", "q"), "1");
}

TEST_F(RenamedTables, TheNewTableIsOpenBeforeTheOldOneGoes) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  PassTime();
  EXPECT_TRUE(Eventually([&] { return OpenCount(fid_) == 1; }));
  Rename();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "r f:q=new"; })) << "nothing is at its path";
}

TEST_F(RenamedTables, ALateLookBringsNoFormerTableBack) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  const FidMsg former = fid_;
  Inject(ColumnFamilyScanProc, {.delayMillis = Fault::Long});
  PassTime();
  ASSERT_TRUE(Eventually([this] {
    int delayed = 0;
    for (int i = 0; i < Count; ++i) {
      delayed += cluster_.server(i).WaitForDelayed(1, std::chrono::milliseconds(0));
    }
    return delayed == 1;
  }));
  EXPECT_EQ(OpenCount(former), 1);
  Heal();
  Rename();
  fid_ = MakeTable(table_);
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table_.c_str(), nullptr, 0), EEXIST);
  EXPECT_EQ(Apply(NewPut("r", "newest")), "");
  EndDelays();
  EXPECT_TRUE(Eventually([&] { return OpenCount(former) == 0; }));
  EXPECT_EQ(Get("r"), "r f:q=newest");
}

// Else the user would go on with the old one, and hear of nothing.
TEST_F(RenamedTables, ATableThatIsRefusedTakesThePathOverToo) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  Inject(ColumnFamilyScanProc, {.times = 1000, .status = EACCES});
  PassTime();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "error 13"; }));
}

TEST_F(RenamedTables, NothingElseTakesATablesPlace) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Rename();
  PassTimeInVain();
  EXPECT_EQ(Get("r"), "r f:q=old") << "nothing is there";
  cluster_.files().MakeFile(table_);
  PassTimeInVain();
  EXPECT_EQ(Get("r"), "r f:q=old") << "a file is there";
  cluster_.files().Remove(table_);
  MakeTable(table_);
  InjectLookups({.times = 1000, .status = EACCES});
  PassTimeInVain();
  EXPECT_EQ(Get("r"), "r f:q=old") << "nobody knows";
}

TEST_F(RenamedTables, NoOperationWaitsForALookAtItsPath) {
  const Fid old = fid_;
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  InjectLookups({.times = 1000, .delayMillis = Fault::Long});
  PassTime();
  const int lookups = Lookups();
  EXPECT_EQ(Get("r"), "r f:q=old");
  World::Get().clock.Advance(TABLE_SCHEMA_TTL_MILLIS);
  EXPECT_EQ(Get("r"), "r f:q=old");
  usleep(10'000);
  EXPECT_EQ(Lookups(), lookups) << "one look at a time";
  clusterClient_->fidCache_->EnterWalked(table_, old, FidCache::JustNow, nullptr,
                                         /*byLink=*/false);
  HealLookups();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "r f:q=new"; }));
}

// Administration.

TEST_F(TableCalls, ADirectoryIsntDeletedWithWhatItHolds) {
  const std::string dir = table_ + "2";
  cluster_.files().MakeDir(dir);
  MakeTable(dir + "/t");
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, dir.c_str()), ENOTEMPTY);
  EXPECT_EQ(hb_admin_table_exists(admin_, nullptr, (dir + "/t").c_str()), 0);
}

TEST_F(TableCalls, NoTableIsDeletedInADirectoryThatWasRenamed) {
  const std::string dir = table_ + "-dir", path = dir + "/t";
  MakeTable(path);
  EXPECT_EQ(Caller(path).Get("r"), "");
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, (dir + "/u").c_str(), nullptr, 0), 0);
  cluster_.files().Rename(dir, dir + "-old");
  MakeTable(path);
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, path.c_str()), 0);
  EXPECT_FALSE(cluster_.files().Exists(path));
  EXPECT_TRUE(cluster_.files().Exists(dir + "-old/t"));
}

TEST_F(TableCalls, AChangedTableIsOpenedAnew) {
  hb_columndesc family;
  hb_coldesc_create(BYTES("h"), &family);
  for (const auto change :
       {hb_admin_table_add_column_family, hb_admin_table_modify_column_family}) {
    EXPECT_EQ(hb_admin_table_disable(admin_, nullptr, table_.c_str()), 0);
    EXPECT_EQ(change(admin_, nullptr, table_.c_str(), family), 0);
    EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table_.c_str()), 0);
  }
  hb_coldesc_destroy(family);
}

TEST_F(TableCalls, TablesAndFamiliesAreMadeAsDescribed) {
  table_ += "/t";
  cluster_.files().Remove(PathOfTest());
  cluster_.files().MakeDir(PathOfTest());
  const char* const table = table_.c_str();
  hb_columndesc f, g;
  hb_coldesc_create(BYTES("f"), &f);
  hb_coldesc_create(BYTES("g"), &g);
  hb_coldesc_set_maxversions(f, 4);
  hb_coldesc_set_minversions(f, 2);
  hb_coldesc_set_ttl(f, 30 * 86400);
  hb_coldesc_set_inmemory(f, 5);
  const auto families = [&] {
    const FidMsg fid = cluster_.files().FidOf(table_);
    ColumnFamilyScanResponse listed;
    clusterClient_->ListColumnFamily(&fid, false, false, &listed);
    std::string text;
    for (const ColumnFamilyAttr& attr : listed.cfattrlist()) {
      const SchemaFamily& family = attr.schfamily();
      text += family.name() + std::to_string(family.maxversions());
      if (family.inmemory()) {
        text += "/" + std::to_string(family.minversions()) + "/" + std::to_string(family.ttl());
      }
    }
    return text;
  };

  const hb_columndesc withNull[] = {f, nullptr}, twice[] = {f, f, g};
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table, withNull, 2), EINVAL);
  EXPECT_EQ(hb_admin_table_exists(admin_, nullptr, table), ENOENT);
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table, twice, 3), EEXIST);
  EXPECT_EQ(hb_admin_table_exists(admin_, nullptr, table), 0);
  EXPECT_EQ(cluster_.files().Stat(table_).mode() & 0777, 0644u);
  EXPECT_EQ(families(), "f4/2/2592000000");
  EXPECT_EQ(Apply(NewPut("r", "v")), "");

  hb_coldesc_set_maxversions(g, 7);
  EXPECT_EQ(hb_admin_table_modify_column_family(admin_, nullptr, table, g), ENOENT);
  EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table, g), 0);
  hb_coldesc_set_maxversions(g, 8);
  EXPECT_EQ(hb_admin_table_modify_column_family(admin_, nullptr, table, g), 0);
  EXPECT_EQ(families(), "f4/2/2592000000g8");

  EXPECT_EQ(Get("r"), "r f:q=v");
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), ENOENT);
  EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table, g), ENOENT);
  hb_coldesc_destroy(f);
  hb_coldesc_destroy(g);
}

}  // namespace
}  // namespace vorl::fs
