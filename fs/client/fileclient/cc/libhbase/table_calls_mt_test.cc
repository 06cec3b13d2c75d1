// Gets, mutations and scans through the C functions for tables, and the results that they bring.

#include <map>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/client/fileclient/cc/libhbase/mutation_handle.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

using namespace std::string_literals;

using TableCalls = TableCallsTest;

// Rows.

TEST_F(TableCalls, AGetReadsWhatItNames) {
  // The cells go in out of order, g before f and b before a, while the expected texts below list
  // them sorted by family and qualifier.
  const hb_put_t put = NewMutation(hb_put_create, "r");
  hb_put_add_ts_column(put, BYTES("g"), BYTES("z"), BYTES("4"), 7);
  hb_put_add_ts_column(put, BYTES("f"), BYTES("b"), BYTES("3"), 7);
  // The family's name counts only up to its zero byte: this value comes back as the older version
  // of f:a, at time 5 beneath the one at 9.
  hb_put_add_ts_column(put, BYTES("f\0tail"s), BYTES("a"), BYTES("1"), 5);
  hb_put_add_ts_column(put, BYTES("f"), BYTES("a"), BYTES("2"), 9);
  ASSERT_EQ(Apply(put), "");

  // Each case changes a fresh get for row r and names the text that reading it must give. The end
  // of a time range is excluded: 6 to 9 yields the two cells at 7, but neither version of f:a, at
  // 5 and at 9. Errors appear as errno values, so 2 is ENOENT and 22 is EINVAL.
  const struct {
    std::function<void(hb_get_t)> change;
    const char* row;
  } kCases[] = {
      {[](hb_get_t) {}, "r f:a=2,f:b=3,g:z=4"},
      {[&](hb_get_t get) { hb_get_set_row(get, BYTES("missing")); }, ""},
      {[&](hb_get_t get) { hb_get_add_column(get, CHARS("g"), nullptr, 0); }, "r g:z=4"},
      {[&](hb_get_t get) {
         hb_get_add_column(get, CHARS("g"), BYTES("z"));
         // Naming f:b twice must not bring it twice, and the order in which columns are named must
         // not show in the result.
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
         // A filter that can't be parsed also discards the one set before it, which is why this
         // case expects all three cells and not just f:b.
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

// The same put is sent twice and gains cells in between, so nothing worked out for the first send,
// such as its size, may be reused for the second.
TEST_F(TableCalls, APutMayGrowBetweenItsSends) {
  const hb_put_t put = NewPut("r", "first", false);
  Send(put);
  EXPECT_EQ(inbox_.Take().err, 0);
  // The handle is an untyped pointer, so the cast goes through the common handle type before the
  // mutation's own. The reference stays bound to the put inside, which lets the size be compared
  // after the second send.
  VorlCPut& inside = static_cast<VoduZOMutationHandle*>(static_cast<VoduZOHandle*>(put))->put();
  const int64_t size = inside.getRowSize();
  // Even numbers go to q and odd ones to p, so the 41 calls touch just two cells. The last odd
  // number is 39 and the last even one 40, and these are the values that must be stored.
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
  // The row is changed after the mutations were built for r, so the row must be taken from the
  // handle when it is sent, not when its parts were added.
  for (const hb_mutation_t mutation : {put, increment}) {
    EXPECT_EQ(hb_mutation_set_row(mutation, BYTES("s")), 0);
  }
  EXPECT_EQ(Apply(put), "");
  EXPECT_EQ(Apply(increment), "s f:n=1" + std::string(7, '\0'));
  // Row r must not exist at all, not even as an empty leftover of the name given first.
  EXPECT_EQ(tables_.Keys(fid_), std::vector<std::string>{"s"});
}

TEST_F(TableCalls, ADeleteRemovesWhatItNames) {
  // A delete without parts takes the row. A time or a plain column removes versions up to and
  // including the given time: with 8, f:a loses its version at 5 and keeps the one at 9. The exact
  // form removes the single version at that time, so the older one shows again.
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
    // The cases leave different cells behind, so the row is cleared and filled anew for each.
    // Every value equals its timestamp, which makes the expected text tell directly which versions
    // are left.
    tables_.Delete(fid_, "r");
    tables_.PutCell(fid_, "r", "f", "a", "5", 5);
    tables_.PutCell(fid_, "r", "f", "a", "9", 9);
    tables_.PutCell(fid_, "r", "g", "z", "7", 7);
    const hb_delete_t del = NewMutation(hb_delete_create, "r");
    c.change(del);
    EXPECT_EQ(Apply(del), "");
    const hb_get_t get = NewGet("r");
    // Five is more than the two versions stored, so an older version that wrongly survived would
    // show up instead of hiding behind the newest.
    hb_get_set_num_versions(get, 5);
    EXPECT_EQ(Read(get), c.left) << "case " << &c - kCases;
  }
}

// If the refused part were just left out, a delete would take the whole row, and a read would
// answer more than was asked for.
TEST_F(TableCalls, NothingIsSentWithoutAPartThatWasRefused) {
  using Set = std::function<int(void*)>;
  // The value has eight bytes because the put's case stores it in r f:n, and the increment's case
  // then counts that same cell up. A value of another length can't be incremented.
  const hb_cell_t cell = Cell("f", "n", "12345678");
  hb_cell_t early = cell;
  early.ts = -1;
  const Set setNoTable = [&](void* op) { return hb_mutation_set_table(op, CHARS("")); };
  const Set setTable = [&](void* op) { return hb_mutation_set_table(op, CHARS(table_)); };
  const struct {
    const char* what;
    decltype(hb_put_create)* create;
    // A call that has to return EINVAL and also keep the operation from being sent.
    Set refused;
    // A valid call that makes up for the refused one, after which the same handle can be sent.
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
  // No accepted call below covers this cell. The delete by time, for example, reaches only up to 4
  // while the cell is at 5. If it disappears, a delete went out wider than it was meant.
  tables_.PutCell(fid_, "r", "f", "q", "v", 5);
  for (const auto& c : kMutations) {
    SCOPED_TRACE(c.what);
    const hb_mutation_t mutation = NewMutation(c.create, "r");
    EXPECT_EQ(c.refused(mutation), EINVAL);
    // The refusal is kept in the mutation, so a caller who ignored the return value of the setter
    // still learns of it from the answer.
    Send(mutation);
    EXPECT_EQ(inbox_.TakeAtOnce(), EINVAL);
    EXPECT_EQ(c.accepted(mutation), 0);
    // Only the absence of an error is checked, since increments and appends answer with cells
    // while puts and deletes answer with nothing.
    EXPECT_EQ(Apply(mutation).find("error"), std::string::npos);
    EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "v");
  }

  const hb_delete_t del = NewMutation(hb_delete_create, "r");
  EXPECT_EQ(hb_delete_add_column(del, BYTES("f"), BYTES("a"), -1), EINVAL);
  // A refused column is made good only by a column. Were the time enough, this delete would cover
  // the whole row up to 9, and with it f:q at 5.
  EXPECT_EQ(hb_delete_set_timestamp(del, 9), 0);
  EXPECT_EQ(Apply(del), "error 22") << "a time is no column";

  const struct {
    const char* what;
    Set refused;
    Set accepted;
    // Tells whether the operation is a scanner or a get, since the two are created, sent and read
    // through different functions.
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
  // The cases above left f:n in this row. A get that names no column would return it too, so the
  // row is reset to the one cell that the reads expect.
  tables_.Delete(fid_, "r");
  tables_.PutCell(fid_, "r", "f", "q", "v", 5);
  for (const auto& c : kReads) {
    SCOPED_TRACE(c.what);
    // An untyped pointer can hold either kind of handle, so one loop serves both.
    void* const op = c.scans ? NewScanner() : NewGet("r");
    EXPECT_EQ(c.refused(op), EINVAL);
    // For a get, the comma first sends it and then takes its answer. The failure must leave the
    // operation usable, since the accepted call below is made on the same handle.
    EXPECT_EQ(c.scans ? Consume(Next(op)) : (SendGet(op), Consume(inbox_.Take())), "error 22");
    EXPECT_EQ(c.accepted(op), 0);
    // The time ranges again include their start: 5 to 6 finds the cell at 5.
    EXPECT_EQ(c.scans ? Scan(op) : Read(op), "r f:q=v");
  }
}

TEST_F(TableCalls, ATooLongQualifierFailsNoOtherRow) {
  const hb_put_t good = NewPut("r", "v"), bad = NewPut("s", "v");
  // Cutting off one character gives 65535, the longest qualifier that is accepted. The full 65536
  // is one too many.
  const std::string name(65536, 'q');
  EXPECT_EQ(hb_put_add_column(good, BYTES("f"), BYTES(name.substr(1)), BYTES("v")), 0);
  hb_put_add_column(bad, BYTES("f"), BYTES(name), BYTES("v"));
  // The bad put has to be turned down by itself. The good one, which holds a qualifier of the
  // greatest length, is then stored as if nothing had happened.
  Send(bad);
  EXPECT_EQ(inbox_.TakeAtOnce(), EINVAL);
  hb_mutation_destroy(bad);
  EXPECT_EQ(Apply(good), "");
  const hb_delete_t del = NewMutation(hb_delete_create, "r");
  // A delete that merely dropped the overlong column would remove the whole row, so the check
  // after it makes sure that f:q is still there.
  hb_delete_add_column(del, BYTES("f"), BYTES(name), 9);
  EXPECT_EQ(Apply(del), "error 22");
  EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "v");
}

TEST_F(TableCalls, IncrementsAndAppendsAnswerTheNewValues) {
  // Counters are stored as eight bytes with the lowest first, so counter(2) is a byte of value 2
  // followed by seven zero bytes.
  const auto counter = [](char low) { return low + std::string(7, '\0'); };
  // Adds g:n before the cell in f, yet the answers list f first: the cells are matched to their
  // new values in sorted order, not in the order of the calls. The amounts differ, 1 and 2, so
  // that a mix-up would be seen.
  const auto increment = [&](const char* last) {
    const hb_increment_t mutation = NewMutation(hb_increment_create, "r");
    const hb_cell_t first = Cell("g", "n"), second = Cell("f", last);
    hb_increment_add_column(mutation, &first, 1);
    hb_increment_add_column(mutation, &second, 2);
    return mutation;
  };
  EXPECT_EQ(Apply(increment("n")), "r f:n=" + counter(2) + ",g:n=" + counter(1));
  EXPECT_EQ(Apply(increment("n")), "r f:n=" + counter(4) + ",g:n=" + counter(2));

  // The append answers the whole new value and not just the added part, hence ab and then abab.
  for (const char* expected : {"r f:text=ab", "r f:text=abab"}) {
    const hb_append_t append = NewMutation(hb_append_create, "r");
    const hb_cell_t cell = Cell("f", "text", "ab");
    hb_append_add_column(append, &cell);
    EXPECT_EQ(Apply(append), expected);
  }
  // f:text holds the four bytes abab, which are no counter. That cell fails and is answered as
  // zero, but g:n is still raised from 2 to 3, so an error can come together with a result that
  // has to be read and destroyed.
  EXPECT_EQ(Apply(increment("text")), "error 22; r f:text=" + counter(0) + ",g:n=" + counter(3));

  // The reply now has one cell more than the increment asked for. Such a reply can't be matched to
  // the columns and must become an error rather than a result.
  Forge<IncrementResponse>(IncrementProc, [](auto* reply) { reply->add_cells(); });
  EXPECT_EQ(Apply(increment("n")), "error 22");
  Heal();
  // The time is given once for the whole reply, and has to reach the cells of the result.
  Forge<IncrementResponse>(IncrementProc, [](auto* reply) { reply->set_timestamp(77); });
  const hb_increment_t stamped = increment("n");
  Send(stamped);
  const hb_result_t result = inbox_.Take().results.at(0);
  const hb_cell_t* cell = nullptr;
  ASSERT_EQ(hb_result_get_cell(result, BYTES("g"), BYTES("n"), &cell), 0);
  EXPECT_EQ(cell->ts, 77);
  // The result belongs to the receiver and is destroyed apart from the mutation, after the last
  // look at its cell.
  hb_result_destroy(result);
  hb_mutation_destroy(stamped);
}

TEST_F(TableCalls, AScanComesInBatches) {
  for (const char* key : {"a", "b", "c"}) tables_.PutCell(fid_, key, "f", "q", "1", 1);
  tables_.PutCell(fid_, "b", "f", "q", "2", 2);
  tables_.PutCell(fid_, "c", "g", "q", "3", 3);
  const struct {
    std::function<void(hb_scanner_t)> change;
    // A bar separates batches, a semicolon the rows of a batch, and a comma the cells of a row.
    // With at most two rows to a batch, a and b come first and c follows alone.
    const char* batches;
  } kCases[] = {
      {[](hb_scanner_t s) { hb_scanner_set_num_max_rows(s, 2); },
       "a f:q=1; b f:q=2 | c f:q=1,g:q=3"},
      {[](hb_scanner_t s) { hb_scanner_set_num_max_rows(s, 0); }, ""},
      {[&](hb_scanner_t s) {
         // The start row is included and the end row is not, so b to c gives b alone, here with
         // both of its versions, the newest first.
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

  // Together with a, b and c this makes 123 rows, more than one batch holds when no maximum is
  // set.
  for (int i = 0; i < 120; ++i) tables_.PutCell(fid_, "k" + std::to_string(i), "f", "q", "v");
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_table(scanner, CHARS("/none"));
  // A failed first call doesn't count as a start, so the table can still be exchanged on the same
  // scanner.
  EXPECT_EQ(Next(scanner).err, ENOENT);
  EXPECT_EQ(hb_scanner_set_table(scanner, CHARS(table_)), 0) << "it hasn't started";
  const Inbox::Answer batch = Next(scanner);
  // The default batch is 100 rows, which leaves 23 unread. From here on the table is fixed, as a
  // change would continue the scan in another place.
  EXPECT_EQ(batch.results.size(), 100u);
  Consume(batch);
  EXPECT_EQ(hb_scanner_set_table(scanner, CHARS(table_)), EINVAL);
  // A scanner may be ended before it has delivered all its rows.
  EXPECT_EQ(EndScanner(scanner), 0);
}

TEST_F(TableCalls, AScanNamesItsColumnsInTheServersOrder) {
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_start_row(scanner, BYTES(table_));  // so that its request is found in the log
  hb_scanner_add_column(scanner, BYTES("g"), nullptr, 0);
  // The columns are named in the wrong order on purpose: g before f, and b before a.
  for (const char* name : {"b", "a"}) hb_scanner_add_column(scanner, BYTES("f"), BYTES(name));
  EXPECT_EQ(Scan(scanner), "");
  std::string named;
  // The test doesn't know which server got the scan, so it searches the logs of all of them.
  for (int i = 0; i < Count; ++i) {
    for (const standin::Request& call : cluster_.server(i).Log()) {
      ScanRequest request;
      // The message is parsed only once program and procedure match, and the start key then tells
      // this scan from others.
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
  // Family 1 is f with a and b, then comes family 2, g, with no qualifier because all of it is
  // wanted.
  EXPECT_EQ(named, "1ab2");
}

TEST_F(TableCalls, AReadSeesWhatIsStillBuffered) {
  const std::string stream = table_ + "Stream";
  MakeTable(stream, {}, /*isStream=*/true);
  for (const std::string& table : {table_, stream}) {
    // The helpers work on the table named by table_, so setting it runs the same steps first on
    // the plain table and then on the stream.
    table_ = table;
    const hb_get_t get = NewGet("r");
    for (const std::string value : {"first", "second", "scanned"}) {
      const hb_put_t put = NewPut("r", value);
      // The put's answer gets an inbox of its own, so it can't be mistaken for the get's. It is
      // taken only after the read, which therefore can't owe its result to the test having waited
      // for the put.
      Inbox stored;
      hb_mutation_send(client_, put, Inbox::OnRow, &stored);
      HeldWorkers();  // waits until they have run the put
      // The first two values are read by sending one get handle twice, the third by a scan, since
      // both kinds of read must see the buffered put.
      if (value != "scanned") SendGet(get);
      EXPECT_EQ(value == "scanned" ? Scan(NewScanner()) : Consume(inbox_.Take()), "r f:q=" + value);
      EXPECT_EQ(stored.Take().err, 0);
      hb_mutation_destroy(put);
    }
    hb_get_destroy(get);
  }
}

TEST_F(TableCalls, CodesArePositive) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  tables_.Inject(fid_, {.status = EACCES, .procedure = GetProc});
  EXPECT_EQ(Get("r"), "error 13");
  Inject(ScanProc, {.status = EACCES});
  EXPECT_EQ(Scan(NewScanner()), "error 13");
  // A reply that doesn't say how the row fared must not pass for a stored row.
  Forge<PutResponse>(PutProc, [](auto* reply) { reply->clear_rowstatus(); });
  EXPECT_EQ(Apply(NewPut("r", "v")), "error 22");
}

TEST_F(TableCalls, AFamilyWithoutANameFailsItsRow) {
  for (const char* key : {"a", "b", "c"}) tables_.PutCell(fid_, key, "f", "q", "v");
  // No family of this table has the number 9, so its name can't be found. The row fails as a whole
  // instead of coming without that cell.
  Forge<GetResponse>(GetProc, [](auto* r) { r->mutable_rows(0)->mutable_values(0)->set_id(9); });
  EXPECT_EQ(Get("a"), "error 12");

  Forge<ScanResponse>(ScanProc, [](auto* r) { r->mutable_rows(1)->mutable_values(0)->set_id(9); });
  const hb_scanner_t scanner = NewScanner();
  // With two rows to a batch, the bad second row shares the first batch with a good one. The whole
  // batch fails, and the scanner stays failed.
  hb_scanner_set_num_max_rows(scanner, 2);
  EXPECT_EQ(Consume(Next(scanner)), "error 12");
  EXPECT_EQ(Consume(Next(scanner)), "error 12") << "going on would leave rows out";
  EndScanner(scanner);
}

TEST_F(TableCalls, AResultIsReadByNameAndByNumber) {
  tables_.PutCell(fid_, "r", "f", "a", "1", 5);
  tables_.PutCell(fid_, "r", "f", "b", "2", 6);
  const hb_get_t get = NewGet("r");
  // The pointer is kept in a variable because the result must hand back this very pointer, not a
  // copy of the text. The caller's string therefore has to live as long as the result.
  const char* const space = "space";
  hb_get_set_namespace(get, space, 5);
  SendGet(get);
  const hb_result_t result = inbox_.Take().results.at(0);
  // The get is destroyed before its result is read, so the result may not depend on it.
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
  // Lets the cached schema expire, so that looking for an unknown family really asks a server
  // again.
  World::Get().clock.Advance(TABLE_SCHEMA_TTL_MILLIS + 1);
  const int calls = Calls(ColumnFamilyScanProc);
  // Flushes what was logged earlier, so that it doesn't land in the captured output. The second
  // flush below brings out what the calls in between have logged.
  GT.load()->Flush();
  testing::internal::CaptureStderr();
  // The result has two cells, numbered 0 and 1, so 2 is the first number out of range.
  EXPECT_EQ(hb_result_get_cell_at(result, 2, &cell), ERANGE);
  // Cut down to 32 bits, this number would be 0 and would wrongly find the first cell.
  EXPECT_EQ(hb_result_get_cell_at(result, size_t{1} << 32, &cell), ERANGE);
  // Five searches for a missing family may cost one schema call together, not one each.
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(hb_result_get_cell(result, BYTES("h"), BYTES("a"), &cell), ENOENT);
  }
  EXPECT_EQ(Calls(ColumnFamilyScanProc), calls + 1) << "many rows may lack that family";
  EXPECT_EQ(hb_result_get_cell(result, BYTES("g"), BYTES("a"), &cell), ENOENT);
  EXPECT_EQ(hb_result_get_cell(result, BYTES("f"), BYTES("c"), &cell), ENOENT);
  // The pointer was set to the first cell above, so the failed calls have to clear it rather than
  // leave a stale cell behind.
  EXPECT_EQ(cell, nullptr);
  GT.load()->Flush();
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "none of it is an error";

  const hb_cell_t **first = nullptr, **second = nullptr;
  hb_result_get_cells(result, &first, &length);
  const hb_cell_t* const earlier = first[1];
  hb_result_get_cells(result, &second, &length);
  // The array is made once and handed out again, so pointers taken from the first call stay valid
  // after the second.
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
  cell.familyId = 9;  // unknown, so the client asks for the schema again
  EXPECT_EQ(db::populate_family_name(clusterClient_, table->inode, &cell), ENOMEM);
  // The failed search must leave the name found earlier in place, and that name must still be
  // readable after the schema was fetched again.
  EXPECT_EQ(cell.family, "g");
}

// Gets beside changes of the same row, without a wait in between.

struct TableCallsAtOnce : TableCalls {
  TableCallsAtOnce() { EXPECT_EQ(Get("r"), ""); }  // looks up the tablet

  void BeginGet(const char* key) {
    EXPECT_EQ(hb_get_send(client_, NewGet(key), Inbox::OnRow, &gets_), 0);
  }
  std::string TakeGet() {
    // Gets have their own inbox, so a test can wait for one without picking up the answer of a
    // mutation.
    const Inbox::Answer answer = gets_.Take();
    EXPECT_EQ(hb_get_destroy(answer.handle), 0);
    return Consume(answer);
  }
  void TakeMutations(int count) {
    for (; count > 0; --count) {
      const Inbox::Answer answer = inbox_.Take();
      // This fits only mutations that succeed without returning cells, such as puts. An append's
      // answer would fail here.
      EXPECT_EQ(Consume(answer), "");
      EXPECT_EQ(hb_mutation_destroy(answer.handle), 0);
    }
  }

  Inbox gets_;
};

TEST_F(TableCallsAtOnce, AGetWaitsForPutsOfItsOwnRowOnly) {
  std::atomic<bool> refusesOnlyB = false;
  const auto refuses = [&](std::string_view key) { return !refusesOnlyB || key == "b"; };
  tables_.Inject(fid_, {EAGAIN, INT_MAX, refuses, PutProc});
  {
    // While the workers are held, all four operations queue up, so the gets are sure to find the
    // puts ahead of them.
    const HeldWorkers held;
    for (const char* key : {"a", "b"}) Send(NewPut(key, key, /*bufferable=*/false));
    for (const char* key : {"a", "b"}) BeginGet(key);
  }
  HeldWorkers();  // all four have run by now
  refusesOnlyB = true;
  EXPECT_EQ(TakeGet(), "a f:q=a");
  // Gives a get that wrongly doesn't wait the time to arrive. The empty inbox would prove little
  // without this pause.
  usleep(10'000);
  EXPECT_EQ(gets_.size(), 0u) << "the server hasn't taken the other put";
  tables_.Heal(fid_);
  EXPECT_EQ(TakeGet(), "b f:q=b");
  TakeMutations(2);
}

TEST_F(TableCallsAtOnce, AGetOvertakesNoChangeOfItsRow) {
  Inject(AppendProc, {.delayMillis = standin::Fault::Long});
  const hb_mutation_t append = NewMutation(hb_append_create, "r");
  const hb_cell_t cell = Cell("f", "q", "v");
  EXPECT_EQ(hb_append_add_column(append, &cell), 0);
  const int calls = Calls(AppendProc);
  Send(append);
  // The append must have reached the server, so that the get meets a change under way and not one
  // that is still queued.
  EXPECT_TRUE(Eventually([&] { return Calls(AppendProc) == calls + 1; }));
  BeginGet("r");
  // A get of another row gets through, so the one for r is held back by the append and not by a
  // lack of workers.
  EXPECT_EQ(Get("other"), "") << "there are free workers";
  usleep(10'000);
  EXPECT_EQ(gets_.size(), 0u);
  EndDelays();
  EXPECT_EQ(TakeGet(), "r f:q=v");
  EXPECT_EQ(Consume(inbox_.Take()), "r f:q=v");
  EXPECT_EQ(hb_mutation_destroy(append), 0);
}

TEST(QueuedRows, AGetFollowsAllEarlierMutationsOfItsRow) {
  // Rows that share a place must still be told apart, or gets would wait for mutations of
  // strangers.
  constexpr uint64_t Row = 1, Other = Row + 1024;  // they share a place
  VoduZOGetHandle get("r");
  QueuedRow mutations[5];
  int order[] = {0, 1, 2, 3, 4};  // in which they run
  do {
    QueuedRows::Enter(&mutations[0], Row);
    QueuedRows::Enter(&mutations[1], Row);
    // No mutation of this row is queued yet, so the get needn't wait, although two of the row
    // sharing its place are there.
    EXPECT_FALSE(QueuedRows::Follow(&get, Other));
    QueuedRows::Enter(&mutations[2], Other);
    QueuedRows::Enter(&mutations[3], Row);
    EXPECT_TRUE(QueuedRows::Follow(&get, Row));
    QueuedRows::Enter(&mutations[4], Row);
    // Mutations 0, 1 and 3 are of the get's row and entered before it. Number 2 is of the other
    // row, and number 4 came later.
    int before = 3;
    for (const int i : order) {
      QueuedRows::Gets gets;
      QueuedRows::Leave(&mutations[i], &gets);
      // The count goes down only for the three that matter. In the order 4, 2, 1, 3, 0 the get is
      // released by 0, and by none before it.
      const bool isLast = i != 2 && i != 4 && --before == 0;
      EXPECT_EQ(gets.PopFront(), isLast ? &get : nullptr) << testing::PrintToString(order);
    }
  } while (std::ranges::next_permutation(order).found);
}

// Otherwise a row that is put all the time could never be read.
TEST_F(TableCallsAtOnce, AGetWaitsForNoLaterPutOfItsRow) {
  std::atomic<int> room = 0;
  // At zero the first test refuses without counting further down, however often the put is tried.
  // With room for one, the count drops to 0 and that put passes. The second test covers two calls
  // that both saw the last place.
  const auto refuses = [&](std::string_view) { return room == 0 || --room < 0; };
  tables_.Inject(fid_, {EAGAIN, INT_MAX, refuses, PutProc});
  Send(NewPut("r", "first", /*bufferable=*/false));
  BeginGet("r");
  HeldWorkers();  // waits until the get waits for the put
  Send(NewPut("r", "second", /*bufferable=*/false));
  HeldWorkers();
  room = 1;
  // The second put is still refused here, so the get would never be answered if it waited for that
  // one too.
  EXPECT_EQ(TakeGet(), "r f:q=first");
  tables_.Heal(fid_);
  TakeMutations(2);
}

// Gets that travel together.

TEST_F(TableCalls, QueuedGetsOfATabletShareACall) {
  tables_.Split(fid_, "k5");
  for (const char* key : {"k", "k5"}) EXPECT_EQ(Get(key), "");  // looks up both tablets
  for (const bool oneIsBad : {false, true}) {
    std::vector<std::string> keys;
    // The digit after k decides the tablet: 0 to 4 sort before k5 and the rest don't, so each
    // tablet gets 30 keys. For example, 7 gives k77 and 12 gives k212.
    for (int i = 0; i < 60; ++i) keys.push_back("k" + std::to_string(i % 10) + std::to_string(i));
    for (const std::string& key : keys) tables_.PutCell(fid_, key, "f", "q", key);
    // Two gets now ask for the same row in one call, and both must get their answer.
    keys[3] = keys[4];
    if (oneIsBad) {
      const auto isBad = [](std::string_view key) { return key == "k77"; };
      // Three refusals are just enough for k77: in the call with all 30, in its group of eight,
      // and alone.
      tables_.Inject(fid_, {EACCES, 3, isBad, GetProc});
    }
    const int calls = Calls(GetProc);
    // Answers may come in any order, so the key is found through the handle.
    std::map<void*, std::string> keyOf;
    {
      const HeldWorkers held;
      for (const std::string& key : keys) {
        const hb_get_t get = NewGet(key);
        keyOf[get] = key;
        SendGet(get);
      }
    }
    for (size_t n = 0; n < keys.size(); ++n) {
      const Inbox::Answer answer = inbox_.Take();
      const std::string& key = keyOf.at(answer.handle);
      EXPECT_EQ(Consume(answer), oneIsBad && key == "k77" ? "error 13" : key + " f:q=" + key);
      hb_get_destroy(answer.handle);
    }
    // The tablet with the bad row has 30 gets. They come together, in groups of eight and a rest,
    // and then those of one group come alone.
    EXPECT_EQ(Calls(GetProc) - calls, oneIsBad ? 2 + 4 + 8 : 2);
  }
}

// A soft mount gives up after three attempts, which may take minutes. A get that has failed in
// company must not go through them more than once again.
TEST_F(TableCalls, GetsThatNoServerAnswersAreTriedAloneAtOnce) {
  constexpr int Gets = 20;
  clusterClient_->cidCache_.setHardMount(false);
  EXPECT_EQ(Get("r"), "");  // looks up the tablet
  // Three dropped calls use up the three attempts of the shared call. Each of the 20 gets then
  // succeeds alone at the first try, which makes 23 calls.
  Inject(GetProc, {.times = 3, .drop = true});
  const int calls = Calls(GetProc);
  {
    const HeldWorkers held;
    for (int i = 0; i < Gets; ++i) SendGet(NewGet("r"));
  }
  for (int i = 0; i < Gets; ++i) {
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(Consume(answer), "");
    hb_get_destroy(answer.handle);
  }
  EXPECT_EQ(Calls(GetProc) - calls, 3 + Gets);
  // The setting belongs to the client, not to this test's gets, so it is put back.
  clusterClient_->cidCache_.setHardMount(true);
}

TEST_F(TableCalls, AGetReadsWhatWasPutJustBeforeIt) {
  Caller neighbour(table_);
  // Both callers open the table beforehand, so that nothing but the queued operations is left to
  // do once the workers are released.
  EXPECT_EQ(neighbour.Get("other"), "");  // opens the table
  EXPECT_EQ(Get("other"), "");
  const hb_get_t other = NewGet("other"), get = NewGet("r");
  const hb_put_t put = NewPut("r", "v", /*bufferable=*/false);
  hb_get_t neighbours;
  {
    const HeldWorkers held;
    // This get is queued ahead of the put. If the later get of r joined its call, it could be read
    // before the put is stored.
    SendGet(other);
    Send(put);
    SendGet(get);
    neighbours = neighbour.NewGet("r");
    neighbour.SendGet(neighbours);
  }
  for (int i = 0; i < 3; ++i) {
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(Consume(answer), answer.handle == get ? "r f:q=v" : "");
  }
  // A get from another connection must see the put as well, since it was sent after it.
  EXPECT_EQ(Consume(neighbour.inbox_.Take()), "r f:q=v");
  for (const hb_get_t each : {other, get, neighbours}) hb_get_destroy(each);
  hb_mutation_destroy(put);
}

TEST_F(TableCalls, GetsForTwoTablesInTurnShareACallForEach) {
  tables_.PutCell(fid_, "r", "f", "q", "first");
  // The same row holds a different value in the second table, so a get answered from the wrong
  // table would be noticed.
  tables_.PutCell(MakeTable(table_ + "2"), "r", "f", "q", "second");
  std::map<void*, std::string> values;
  const int calls = Calls(GetProc);
  {
    const HeldWorkers held;
    for (int i = 0; i < 20; ++i) {
      const hb_get_t get = NewGet("r");
      if (i % 2) hb_get_set_table(get, CHARS(table_ + "2"));
      values[get] = i % 2 ? "r f:q=second" : "r f:q=first";
      SendGet(get);
    }
  }
  for (int i = 0; i < 20; ++i) {
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(Consume(answer), values.at(answer.handle));
    hb_get_destroy(answer.handle);
  }
  // The gets alternate between the tables, so they have to be sorted by tablet. Joining only
  // neighbours in the queue would take 20 calls.
  EXPECT_EQ(Calls(GetProc) - calls, 2);
}

TEST_F(TableCalls, TabletsAreLookedUpSideBySide) {
  for (char key = 'a'; key <= 'z'; ++key) tables_.Split(fid_, std::string(1, key));
  EXPECT_EQ(Get("0"), "");  // opens the table
  int server = 0;
  while (!cluster_.IsMaster(fid_.cid(), server)) ++server;
  Inject(TabletLookupProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  {
    const HeldWorkers held;
    for (char key = 'a'; key <= 'z'; ++key) SendGet(NewGet(std::string(1, key)));
  }
  // Once the first lookup is let go, two must be waiting at the same time. Lookups made one after
  // another would never get there.
  EXPECT_TRUE(cluster_.server(server).WaitForDelayed(1));
  EndDelays();
  EXPECT_TRUE(cluster_.server(server).WaitForDelayed(2));
  // The fault is removed before the delays end, or lookups sent afterwards would be held up again.
  Heal();
  EndDelays();
  for (char key = 'a'; key <= 'z'; ++key) {
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(answer.err, 0);
    hb_get_destroy(answer.handle);
  }
}

// Otherwise the gets might be sorted again and again, and never go out.
TEST_F(TableCalls, GetsGoOutThoughTheirTabletIsForgottenAtOnce) {
  // The thread below uses this inode, so the table is declared first: the thread is then stopped
  // and joined before the table is let go.
  CachedTable table;
  ASSERT_EQ(inside().getVorlTableInode(table_.c_str(), &table), 0);
  // No tablet that is looked up meanwhile stays in the cache.
  std::jthread forgetter([&](std::stop_token end) {
    while (!end.stop_requested()) table->inode->table().tablets().InvalidateTabletEntry({});
  });
  const hb_get_t gets[] = {NewGet("r"), NewGet("s")};
  const int lookups = Calls(TabletLookupProc);
  // The delay gives the thread time to clear the cache around each lookup.
  Inject(TabletLookupProc, {.times = 1000, .delayMillis = 5});
  {
    const HeldWorkers held;
    for (const hb_get_t get : gets) SendGet(get);
  }
  for (const hb_get_t get : gets) {
    EXPECT_EQ(inbox_.Take().err, 0);
    hb_get_destroy(get);
  }
  EXPECT_LE(Calls(TabletLookupProc) - lookups, 2) << "one to sort the gets, and one to send them";
}

// Both connections share the inode, but a request is made for one user only.
TEST_F(TableCalls, GetsOfOtherConnectionsDontGoAlong) {
  Caller other(table_);
  const hb_get_t mine = NewGet("r"), theirs = other.NewGet("r");
  const int calls = Calls(GetProc);
  {
    // Both gets are for the same row and are queued together, so only the difference in connection
    // can keep them in separate calls.
    const HeldWorkers held;
    SendGet(mine);
    other.SendGet(theirs);
  }
  EXPECT_EQ(inbox_.Take().err + other.inbox_.Take().err, 0);
  EXPECT_EQ(Calls(GetProc) - calls, 2);
  hb_get_destroy(mine);
  hb_get_destroy(theirs);
}

}  // namespace
}  // namespace vorl::fs
