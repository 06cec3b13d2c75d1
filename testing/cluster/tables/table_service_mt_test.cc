/*
 * Sends requests to the table servers' procedures and compares replies and stored rows with
 * expected texts or with a model. A test first calls Make for a table, then writes with Put,
 * Update or a request of its own, and reads back with Get or Scan; the TableService in tables_
 * reshapes tablets, orders faults and moves the clock behind the servers' backs. In the texts,
 * "1(a 7=y 5=o)" is family 1 with column a, whose version 7 is "y" and version 5 is "o". A bare
 * number such as "22" is an error status.
 */
#include "testing/cluster/tables/table_service.h"

#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <thread>

#include "testing/cluster/seal.h"
#include "testing/cluster/soak.h"
#include "testing/cluster/tables/gate.h"
#include "testing/cluster/tables/table_servers_testing.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;

TEST_F(TableServers, SpeakTheFormatsPlainAndSealed) {
  // The values fit an xor of little-endian 32-bit words, the last one filled up with zeros. "abcd"
  // is 0x64636261, and xor with "e", 0x65, gives 0x64636204. In the longer string "abcd" occurs
  // three times; two of them cancel out, so the result is the same.
  EXPECT_EQ(RowChecksum("k"), 0x6Bu);
  EXPECT_EQ(RowChecksum("abcde"), 0x64636204u);
  EXPECT_EQ(RowChecksum("abcdabcdabcde"), 0x64636204u);
  // Spelled out rather than made by CellStream, so a mistake that the helper and the servers had
  // in common would still show.
  const std::string cells = Bytes({0x84, 1, 0, 'a', 0x90, 100, 0, 0, 0, 0, 0, 0, 0, 2, 'x', 'y'});
  for (const bool sealed : {false, true}) {
    Make({.families = {{"f"}}, .wireSecurity = sealed});
    const RowBatch batch = RowBatch().Put("k", {{1, cells}});
    auto put = To<PutRequest>(TabletOf("k"));
    *put.mutable_compressedrows() = batch.rows;
    std::string payload = batch.payload;
    if (sealed) {
      put.mutable_putkey()->set_key(RandomBytes(KeyLen));
      // The payload is still plain here, and sealing adds 32 bytes. Below, the length is right but
      // the key is wrong; after that the key is right but the length is one short. Both must be
      // refused.
      put.set_encryptedlength(payload.size() + 32);
      EXPECT_EQ(Ask<PutResponse>(PutProc, put, Seal(RandomBytes(KeyLen), payload)).status(),
                EINVAL);
      payload = Seal(put.putkey().key(), payload);
      PutRequest shorter = put;
      shorter.set_encryptedlength(payload.size() - 1);
      EXPECT_EQ(Ask<PutResponse>(PutProc, shorter, payload).status(), EINVAL);
    }
    EXPECT_THAT(Ask<PutResponse>(PutProc, put, payload).rowstatus(), ElementsAre(0));
    auto get = To<GetRequest>(TabletOf("k"));
    get.add_keys()->set_key("k");
    const auto reply = Ask<GetResponse>(GetProc, get, {}, &payload);
    EXPECT_EQ(reply.has_getkey(), sealed);
    EXPECT_EQ(sealed ? Unseal(reply.getkey().key(), payload) : payload, cells);
    const auto scanned = Ask<ScanResponse>(ScanProc, To<ScanRequest>(TabletOf("")), {}, &payload);
    // A scan puts the row's key in front of its cells.
    EXPECT_EQ(sealed ? Unseal(scanned.scankey().key(), payload) : payload, 'k' + cells);
    // Sealed replies must each have a fresh key. In a plain table both keys are empty and thus
    // equal.
    EXPECT_EQ(scanned.scankey().key() != reply.getkey().key(), sealed);
    MultiTabletGetRequest twice;
    twice.mutable_creds();
    *twice.add_requests() = *twice.add_requests() = get;
    twice.add_requests();  // names no tablet
    const auto both = Ask<MultiTabletGetResponse>(MultiTabletGetProc, twice, {}, &payload,
                                                  MasterOf(get.tablet()));
    EXPECT_EQ(sealed ? Unseal(both.multitabletgetkey().key(), payload) : payload, cells + cells);
    // Offsets count from the start of each response's own part: the second part lies behind the
    // first in the payload, yet it starts at 0.
    EXPECT_EQ(both.responses(1).rows(0).offset(), 0u);
    EXPECT_EQ(Administer<GetTableSchemaResponse>(GetTableSchemaProc, GetTableSchemaRequest())
                  .wiresecurityenabled(),
              sealed);

    auto update = To<UpdateAndGetRequest>(TabletOf("k"));
    *update.add_rows()->mutable_mutations() = batch.rows;
    // By now the variable holds the last reply's bytes, so it has to be filled again.
    payload = batch.payload;
    if (sealed) {
      *update.mutable_putencryptkey() = put.putkey();
      payload = Seal(put.putkey().key(), payload);
      update.set_encryptedlength(payload.size());
    }
    EXPECT_EQ(Ask<UpdateAndGetResponse>(UpdateAndGetProc, update, payload).status(), 0);
    // This stream leaves the row without a visible cell, and Keys must then leave it out.
    Put(RowBatch().Put("k", {{1, Bytes({0x81, 100, 0, 0, 0, 0, 0, 0, 0})}}));
    EXPECT_TRUE(tables_.Keys(table_).empty());
  }
}

TEST_F(TableServers, PutOddStreamsInOrderOrRefuseThem) {
  // In `write`, "7=x" puts a version, "!5" deletes just version 5, and "-7" deletes all versions
  // up to 7, of the column named before it or, ahead of any name, of the whole family. The steps
  // work in order: "a 7=x -7" leaves nothing, while "a -9 3=x" keeps the 3. Columns must rise, so
  // "b" before "a" is refused, and so is "a" twice.
  const struct {
    const char *write, *left;
    int status;
  } cases[] = {
      {"a 7=x 7=y", "1(a 7=y 5=o)", 0},
      {"a 6=x 8=y 7=z", "1(a 8=y 7=z 6=x)", 0},
      {"a 7=x -7", "", 0},
      {"a -9 3=x", "1(a 3=x)", 0},
      {"-9 b 3=x", "1(b 3=x)", 0},
      {"a 7=x !5 b 1=y 1=z", "1(a 7=x b 1=z)", 0},
      {"a !9 -6", "", 0},
      {"a 4=x 3=y 2=z", "1(a 5=o 4=x 3=y)", 0},
      {"a 7=x a 8=y", "1(a 5=o)", EINVAL},
      {"b 7=x a 8=y", "1(a 5=o)", EINVAL},
  };
  Make({.families = {{"f", 3}}});
  for (const auto& c : cases) {
    // Brings the row back to the single version 5=o. In a family that keeps three versions, "a 4=x
    // 3=y 2=z" then makes four, and the oldest, 2=z, drops out.
    tables_.Delete(table_, "k");
    tables_.PutCell(table_, "k", "f", "a", "o", 5);
    EXPECT_EQ(Put(RowBatch().Put("k", {{1, CellStream(c.write)}})).rowstatus(0), c.status);
    EXPECT_EQ(Get("k"), c.left) << c.write;
  }
  // Collects eight rows, each wrong in its own way: a false checksum, which is set last; a family
  // that the table lacks; a byte too many in the stream; an external value; bytes left over after
  // a put and after a delete; a family length far beyond the payload; and a delete that carries
  // families.
  RowBatch batch;
  const std::string good = CellStream("a 9=n");
  const std::string external = Bytes({0x84, 1, 0, 'a', 0x88}) + std::string(8 + 12, '\1');
  batch.Put("k", {{1, good}}).Put("k", {{1, good}, {2, good}}).Put("k", {{1, good + 'x'}});
  batch.Put("k", {{1, external}}).Put("k", {{1, good}}, "left over").Delete("k", 9, "left over");
  batch.Put("k", {{1, good}}).rows.rbegin()->mutable_families(0)->set_length(UINT32_MAX);
  batch.Put("k", {{1, good}}).rows.rbegin()->set_isdelete(true);
  batch.rows[0].set_crc(1);
  EXPECT_THAT(Put(batch).rowstatus(), testing::AllOf(testing::SizeIs(8), testing::Each(EINVAL)));
  // An empty stream is valid, in contrast to the rows above. It changes nothing, as the last line
  // of the test confirms.
  EXPECT_THAT(Put(RowBatch().Put("k", {{1, ""}})).rowstatus(), ElementsAre(0));
  // The extra byte belongs to no row, so the request as a whole is refused and not a single row.
  batch.Put("k", {{1, good}}).payload += 'x';
  EXPECT_EQ(Put(batch).status(), EINVAL);
  // The two empty rows add nothing to the payload. A total kept in 32 bits would therefore match
  // the first row's bytes, and the false lengths would go unnoticed.
  batch = RowBatch().Put("k", {{1, good}}).Put("", {}).Put("", {});
  // In 32 bits, these two lengths add up to 0.
  for (const int row : {1, 2}) batch.rows[row].set_payloadlength(1u << 31);
  EXPECT_EQ(Put(batch).status(), EINVAL);
  EXPECT_EQ(Get("k"), "1(a 5=o)");
}

TEST_F(TableServers, FillInTheirOwnTime) {
  // INT64_MAX asks for the servers' time. The other stamp is an ordinary one that lies ahead of
  // the clock.
  const std::string now = std::to_string(INT64_MAX), future = "9000000000000";
  Make({.families = {{"f", 3}, {"g"}}});
  const uint64_t before = tables_.Now();
  const PutResponse reply =
      Put(RowBatch().Put("k", {{1, CellStream("a " + now + "=x " + future + "=y")},
                               {2, CellStream("b " + now + "=z")}}));
  // The reply tells which time was filled in. Both families must have got this same stamp.
  const std::string at = std::to_string(reply.putts());
  EXPECT_GE(reply.putts(), before);
  EXPECT_EQ(Get("k"), "1(a " + future + "=y " + at + "=x)2(b " + at + "=z)");
  // Here INT64_MAX means "up to the servers' time", so x goes while y, which lies in the future,
  // stays. Column b is in another family and isn't touched.
  Put(RowBatch().Put("k", {{1, CellStream("a -" + now)}}));
  EXPECT_EQ(Get("k"), "1(a " + future + "=y)2(b " + at + "=z)");

  auto erase = To<CheckAndPutRequest>(TabletOf("k"));
  erase.set_key("k");
  erase.set_putisdelete(true);
  // This is RowChecksum("k"), since the delete carries no bytes besides the key.
  erase.set_putcrc(0x6B);
  EXPECT_FALSE(Ask<CheckAndPutResponse>(CheckAndPutProc, erase).executedput()) << "the row exists";
  // Without a family, the condition was that the row doesn't exist. Now it is that column b holds
  // "z", which is true. The delete that follows reaches up to the servers' time, so the future
  // version in family 1 survives it.
  erase.set_family(2);
  erase.set_qualifier("b");
  erase.set_value("z");
  EXPECT_TRUE(Ask<CheckAndPutResponse>(CheckAndPutProc, erase).executedput());
  EXPECT_EQ(Get("k"), "1(a " + future + "=y)");
}

// A model of one family. It keeps three versions of each column, and each version for the time Ttl,
// but the newest for ever.
struct PlainCells {
  static constexpr int64_t Hour = 3'600'000;
  // Cells are some full hours old, so none is nearer than half an hour to its end.
  static constexpr int64_t Ttl = 5 * Hour + Hour / 2;
  using Column = std::map<int64_t, std::string, std::greater<>>;

  void Put(const std::string& key, const std::string& name, int64_t time, std::string value) {
    Column& column = rows[key][name];
    column[time] = std::move(value);
    // The newest version comes first in the map, so the last one is the oldest. A put that is
    // older than three existing versions is dropped again at once.
    if (column.size() > 3) column.erase(std::prev(column.end()));
  }
  // Renders a row as the servers should return it. Just the first wanted qualifier is compared,
  // because the others that the test asks for are duplicates or don't exist.
  std::string Text(const std::string& key, const RowConstraint& wanted) {
    std::string text;
    for (const auto& [name, cells] : rows[key]) {
      if (wanted.qualifiers_size() > 0 && wanted.qualifiers(0).qualifiers(0) != name) continue;
      int sent = 0;
      for (const auto& [time, value] : cells) {
        // Versions come newest first, so all that follow an expired one are expired too. A version
        // six hours old is past Ttl, but it's still shown if it is the column's newest.
        if (sent == wanted.maxversions() || (time < now - Ttl && time != cells.begin()->first)) {
          break;
        }
        // The range includes its start but not its end. Versions outside it are passed over before
        // `sent` is raised, so they don't use up maxversions.
        if (wanted.has_mintimestamp() &&
            (time < wanted.mintimestamp() || time >= wanted.maxtimestamp())) {
          continue;
        }
        if (sent++ == 0) text += ' ' + name;
        text += ' ' + std::to_string(time) + '=' + value;
      }
    }
    return text.empty() ? "" : "1(" + text.substr(1) + ')';
  }

  // Moves only when the test moves it, together with the servers' clock.
  int64_t now;
  std::map<std::string, std::map<std::string, Column>> rows = {};
};

// Does the same random step to the servers and to the model, then compares one row and a scan of
// the whole table. The seed comes from SoakSeed, and the loop can end only in the branch that
// reshapes tablets.
TEST_F(TableServers, KeepCellsLikeAPlainMap) {
  constexpr int64_t Hour = PlainCells::Hour;
  std::mt19937 random(SoakSeed());
  // The numbers are maxVersions, minVersions and ttlMillis, which match the model's three versions
  // and its exception for the newest.
  Make({.families = {{"f", 3, 1, PlainCells::Ttl}}});
  PlainCells model = {tables_.Now()};
  // Gives a time from 0 to 7 full hours ago, and so on both sides of the limit of five and a half.
  const auto anyTime = [&] { return model.now - static_cast<int64_t>(random() % 8) * Hour; };
  Soak soak(90);
  for (int step = 0;; ++step, Soak::Checked()) {
    SCOPED_TRACE(step);
    // Six keys with two columns each are few enough that steps often meet in the same column.
    const std::string key(1, 'a' + random() % 6), name(1, 'p' + random() % 2);
    const int64_t time = anyTime();
    const std::string at = std::to_string(time), value = std::to_string(step);
    const auto row = [&](const std::string& text) {
      return RowBatch().Put(key, {{1, CellStream(name + ' ' + text)}});
    };
    PlainCells::Column& column = model.rows[key][name];
    // May be the same column as the one above, when the name is "q". So each branch below must
    // work out its expectation before it changes the model.
    const PlainCells::Column& checked = model.rows[key]["q"];
    // Of 20 choices, 8 put a cell, 4 delete, 2 check and put, 1 updates if a column is missing, 1
    // appends, 1 moves the clock, and 3 reshape tablets.
    const int choice = random() % 20;
    if (choice < 8) {
      ASSERT_EQ(Put(row(at + '=' + value)).rowstatus(0), 0);
      model.Put(key, name, time, value);
    } else if (choice == 8) {
      Put(row('!' + at));
      column.erase(time);
    } else if (choice == 9) {
      Put(row('-' + at));
      // In this descending order, lower_bound finds the first version that isn't newer than
      // `time`. With versions 9, 7 and 5 and time 7, it points at 7, so 7 and 5 are erased.
      column.erase(column.lower_bound(time), column.end());
    } else if (choice < 12) {
      // Deleting the row and deleting without a column name come to the same thing here, because
      // the table has one family.
      Put(choice == 10 ? RowBatch().Delete(key, time)
                       : RowBatch().Put(key, {{1, CellStream('-' + at)}}));
      for (auto& [other, cells] : model.rows[key])
        cells.erase(cells.lower_bound(time), cells.end());
    } else if (choice < 14) {
      // The call expects one of the column's versions, or that there is none.
      const auto expected = std::next(checked.begin(), random() % (checked.size() + 1));
      // The condition looks at the newest version alone. Expecting an older one must fail, and so
      // must expecting none while there is one. In an empty column begin() is also end(), so
      // expecting none holds.
      const bool holds = expected == checked.begin();
      const char* text = expected == checked.end() ? nullptr : expected->second.c_str();
      ASSERT_EQ(CheckAndPut(key, text, name + ' ' + at + '=' + value).executedput(), holds);
      if (holds) model.Put(key, name, time, value);
    } else if (choice == 14) {
      UpdateAndGetRequest::RowWithCondition missing;
      missing.set_checkfornonexist(true);
      *missing.mutable_checkconstraint() = Columns(1, {"q"});
      // The middle number tells whether the update was carried out.
      ASSERT_EQ(Update(row(at + '=' + value), "", missing), checked.empty() ? "0 1 0" : "0 0 0");
      if (checked.empty()) model.Put(key, name, time, value);
    } else if (choice == 15) {
      auto append = To<AppendRequest>(TabletOf(key));
      append.set_key(key);
      *append.mutable_constraint() = Columns(1, {name});
      append.add_values("+");
      const int64_t stamped = Ask<AppendResponse>(AppendProc, append).timestamp();
      ASSERT_GE(stamped, model.now);
      // The servers choose the stamp, so the model has to take it from the reply. It is at least
      // as new as any other version here, so the longer value becomes the newest.
      model.Put(key, name, stamped, (column.empty() ? "" : column.begin()->second) + '+');
    } else if (choice == 16) {
      tables_.AdvanceClock(Hour);
      model.now += Hour;
    } else {
      if (!soak.Next()) break;
      // The model has no counterpart to this: a split, merge or move must leave what clients read
      // unchanged.
      Reshape(key, step);
    }

    // Unsorted, repeated and unknown names in the list must make no difference to the result.
    RowConstraint wanted = random() % 2 ? Columns(1, {name, "z", "a", name}) : RowConstraint();
    wanted.set_maxversions(1 + random() % 3);
    if (random() % 2) {
      // The two ends are drawn independently, so the range may be empty or even reversed. Then
      // neither side may return anything.
      wanted.set_mintimestamp(anyTime());
      wanted.set_maxtimestamp(anyTime() + Hour);
    }
    ASSERT_EQ(Get(key, wanted), model.Text(key, wanted));
    std::string expected;
    for (const auto& [other, columns] : model.rows) {
      const std::string text = model.Text(other, Versions(wanted.maxversions()));
      if (!text.empty()) expected += other + ':' + text + ' ';
    }
    // The first argument limits how much one reply may bring. Wherever that cuts the scan, the
    // joined result has to be the same.
    ASSERT_EQ(Scan(random() % 200, {}, wanted.maxversions()), expected);
  }
}

// Each row is read in a way that wants less than what is stored: fewer versions, one family, one
// column, a time range or a filter. If stored bytes were passed on unchecked, the surplus would
// show up.
TEST_F(TableServers, SendStoredBytesOnlyWhenAllOfThemAreWanted) {
  Make({.families = {{"f", 2}, {"g"}, {.name = "h", .ttlMillis = 1000}}});
  Put(RowBatch().Put("versions", {{1, CellStream("a 2=x 1=y")}}));
  Put(RowBatch().Put("plain", {{1, CellStream("a 1=x b 2=y")}, {2, CellStream("c 3=z")}}));
  // Version 1 is long past the family's one second, and minVersions is 0, so not even the newest
  // version remains.
  Put(RowBatch().Put("expired", {{3, CellStream("a 1=x")}}));
  RowConstraint early, late;
  // The maximum is exclusive, so this range still has version 1 but not version 2.
  early.set_maxtimestamp(2);
  late.set_mintimestamp(3);
  EXPECT_EQ(Get("versions", {}), "1(a 2=x)");
  EXPECT_EQ(Get("expired"), "");
  EXPECT_EQ(Get("plain", Columns(2, {})), "2(c 3=z)");
  EXPECT_EQ(Get("plain", Columns(1, {"b"})), "1(b 2=y)");
  EXPECT_EQ(Get("plain", early), "1(a 1=x)");
  EXPECT_EQ(Get("plain", late), "2(c 3=z)");
  EXPECT_EQ(Get("plain", {}, Parsed("ValueFilter(=, 'binary:y')")), "1(b 2=y)");
  // The table has the families 1 to 3, so asking for 4 is an error rather than an empty result.
  EXPECT_EQ(Get("plain", Columns(4, {})), "22");
}

TEST_F(TableServers, TellWhereAScanGoesOn) {
  Make({.families = {{"f"}}, .splitKeys = {"m", "x"}});
  RowBatch many;
  // Makes 10,001 rows, from "x10000" to "x20000". All numbers have five digits, so the keys sort
  // as the numbers do.
  for (int i = 0; i <= 10'000; ++i) {
    many.Put('x' + std::to_string(10'000 + i), {{1, CellStream("q 1=v")}});
  }
  Put(many);
  for (const char* key : {"a", "b", "c"}) tables_.PutCell(table_, key, "f", "q", "v");
  // The table has the tablets "" to "m", "m" to "x" and "x" to the end, and a scan stays within
  // one of them. If the wanted range reaches beyond the tablet, `next` is where the next tablet
  // starts: an end of "m0" goes on at "m", but an end of "m" is done. In the last case the filter
  // matches no row; the scan gives up after 10,000 of them and names the 10,001st, "x20000".
  const struct {
    const char *what, *start, *end;
    int maxRows;  // negative: absent
    const char* filter;
    int rows;
    const char* next;
  } cases[] = {
      {"the tablet's end", "b", "", -1, nullptr, 2, "m"},
      {"an empty tablet", "m", "", -1, nullptr, 0, "x"},
      {"the table's end", "x20000", "", -1, nullptr, 1, "none"},
      {"the range ends at a row", "", "c", -1, nullptr, 2, "none"},
      {"the range ends with the tablet", "", "m", -1, nullptr, 3, "none"},
      {"the range goes on", "", "m0", -1, nullptr, 3, "m"},
      {"so many rows", "", "", 2, nullptr, 2, "c"},
      {"at least one", "", "", 0, nullptr, 1, "b"},
      {"the page is full", "", "", -1, "PageFilter(3)", 3, "none"},
      {"behind the stop row", "", "", -1, "InclusiveStopFilter('a')", 1, "none"},
      {"enough looked at", "x", "", -1, "RowFilter(=, 'binary:y')", 0, "x20000"},
  };
  for (const auto& c : cases) {
    auto scan = To<ScanRequest>(TabletOf(c.start));
    scan.set_startkey(c.start);
    scan.set_endkey(c.end);
    scan.set_bufsz(65536);
    if (c.maxRows >= 0) scan.set_maxrows(c.maxRows);
    if (c.filter) *scan.mutable_filter() = Parsed(c.filter);
    const auto reply = Ask<ScanResponse>(ScanProc, scan);
    EXPECT_EQ(reply.rows_size(), c.rows) << c.what;
    // A missing next key means that the scan is finished, which differs from a reply without rows:
    // the empty tablet still sends the client on to "x".
    EXPECT_EQ(reply.has_nextkey() ? reply.nextkey() : "none", c.next) << c.what;
  }
}

TEST_F(TableServers, UpdateCellsAllOrNone) {
  Make({.families = {{"f"}}});
  // Column n is named twice, and the third step must build on the first. With the amounts 1, 2 and
  // 3, n becomes 1, m becomes 2, and n becomes 4.
  const auto twice = Increment("k", {"n", "m", "n"});
  EXPECT_EQ(twice.cells(1).newvalue(), 2);
  EXPECT_EQ(twice.cells(2).newvalue(), 4);
  // An empty expected value isn't the same as none: the column doesn't exist yet, so this fails,
  // while nullptr succeeds further down.
  EXPECT_FALSE(CheckAndPut("k", "", "q 5=x").executedput());
  CheckAndPutRequest damaged = CheckAndPutOf(TabletOf("k"), "k", nullptr, "q 5=x");
  // Changes the data after its checksum was computed.
  damaged.mutable_putdata()->back() = 'y';
  EXPECT_EQ(Ask<CheckAndPutResponse>(CheckAndPutProc, damaged).status(), EINVAL);
  EXPECT_TRUE(CheckAndPut("k", nullptr, "q 5=x").executedput());
  EXPECT_TRUE(CheckAndPut("k", "x", "q 9000000000000=y").executedput());
  // Column q holds text, which can't be counted up. The call must then leave n alone as well, so
  // the next line still finds 4.
  EXPECT_EQ(Increment("k", {"n", "q"}).cells(1).status(), EINVAL);
  EXPECT_EQ(tables_.GetCell(table_, "k", "f", "n"), Bytes({4, 0, 0, 0, 0, 0, 0, 0}));

  auto append = To<AppendRequest>(TabletOf("k"));
  append.set_key("k");
  append.set_needresults(true);
  *append.mutable_constraint() = Columns(1, {"q"});
  append.add_values("z");
  EXPECT_THAT(Ask<AppendResponse>(AppendProc, append).newvalues(), ElementsAre("yz"));
  // The old value is stamped in the future. The appended one has to keep that stamp, since with
  // the servers' time it would stay hidden behind the old value.
  EXPECT_EQ(Get("k", Columns(1, {"q"})), "1(q 9000000000000=yz)");

  // The delete covers stamp 1 too, but rows are applied in order, so the put that follows it
  // survives.
  RowBatch batch = RowBatch().Delete("k", INT64_MAX - 1).Put("k", {{1, CellStream("a 1=b")}});
  const std::string holds = Parsed("ValueFilter(=, 'binary:yz')").SerializeAsString();
  // These calls work on copies and each spoils one thing: the stream, the row's key, the filter or
  // the payload's length. None may change the row, because the valid update below still needs the
  // value "yz".
  EXPECT_EQ(Update(RowBatch(batch).Put("k", {{1, "bad"}}), holds), "22");
  EXPECT_EQ(Update(RowBatch(batch).Delete("other", 1), holds), "22");
  EXPECT_EQ(Update(batch, "no filter"), "22");
  RowBatch longer = batch;
  longer.payload += 'x';
  EXPECT_EQ(Update(longer, ""), "22");
  auto twoRows = To<UpdateAndGetRequest>(TabletOf("k"));
  // An update may name just one row, even if both are valid in themselves.
  for (int i = 0; i < 2; ++i) *twoRows.add_rows()->mutable_mutations() = batch.rows;
  EXPECT_EQ(
      Ask<UpdateAndGetResponse>(UpdateAndGetProc, twoRows, batch.payload + batch.payload).status(),
      EINVAL);
  // Narrows the condition to column n, so the "yz" in column q doesn't count and nothing is done.
  UpdateAndGetRequest::RowWithCondition elsewhere;
  *elsewhere.mutable_checkconstraint() = Columns(1, {"n"});
  EXPECT_EQ(Update(batch, holds, elsewhere), "0 0 0");
  EXPECT_EQ(Update(batch, holds), "0 1 0");
  // The first of these two equal updates deleted the "yz" that the condition asks for, so the
  // second finds nothing to match.
  EXPECT_EQ(Update(batch, holds), "0 0 0");
  EXPECT_EQ(Get("k"), "1(a 1=b)");
}

// Calls all procedures on rows, for the row "k" of one tablet.
class RowProcedures : public TableServers {
 protected:
  // Calls all procedures and returns their statuses. If a call succeeds but its reply has an error
  // for the row, the result is that error with a minus sign.
  std::vector<int> CallAll() {
    const auto named = [&](auto request) {
      request.set_key("k");
      *request.mutable_constraint() = Columns(family_, {"n"});
      return request;
    };
    const RowBatch batch =
        RowBatch().Put("k", {{family_, isJson_ ? Doc("+1-1 a+1=1") : CellStream("a 1=b")}});
    // The order of the calls below is the order of `statuses` in the next test, which picks out
    // procedures by their index here.
    std::vector<int> all;

    PutRequest put;
    *put.mutable_compressedrows() = batch.rows;
    const auto written = Call<PutResponse>(PutProc, put, batch.payload);
    all.push_back(written.status() ? written.status() : -written.rowstatus(0));

    ScanRequest scan;
    scan.set_startkey("k");
    *scan.mutable_constraint() = Columns(family_, {});
    all.push_back(Call<ScanResponse>(ScanProc, scan).status());

    const auto statusOf = [](const GetResponse& got) {
      return got.status() ? got.status() : -got.rows(0).rowstatus();
    };
    GetRequest get;
    *get.add_keys() = named(GetRequest::Row());
    all.push_back(statusOf(Call<GetResponse>(GetProc, get)));

    IncrementRequest increment = named(IncrementRequest());
    increment.add_amount(1);
    all.push_back(Call<IncrementResponse>(IncrementProc, increment).status());

    CheckAndPutRequest check = CheckAndPutOf(tablet_, "k", nullptr, "a 1=b");
    check.mutable_putfamilies(0)->set_id(family_);
    all.push_back(Call<CheckAndPutResponse>(CheckAndPutProc, check).status());

    AppendRequest append = named(AppendRequest());
    append.add_values("x");
    all.push_back(Call<AppendResponse>(AppendProc, append).status());

    UpdateAndGetRequest update;
    *update.add_rows()->mutable_mutations() = batch.rows;
    for (const int procedure : {UpdateAndGetProc, JsonUpdateAndGetProc}) {
      const auto reply = Call<UpdateAndGetResponse>(procedure, update, batch.payload);
      all.push_back(reply.status() ? reply.status() : -reply.rows(0).updatestatus());
    }

    MultiTabletGetRequest gets;
    *gets.add_requests()->mutable_tablet() = tablet_;
    gets.mutable_requests(0)->add_keys()->set_key("k");
    *gets.mutable_constraint() = Columns(family_, {});
    const auto got = Call<MultiTabletGetResponse>(MultiTabletGetProc, gets);
    all.push_back(got.status() ? got.status() : statusOf(got.responses(0)));
    return all;
  }

  template <class Reply, class Request>
  Reply Call(int procedure, Request request, const std::string& bulk = {}) {
    // Requests that have a tablet field get the current tablet. MultiTabletGetRequest has none and
    // names its tablets itself.
    if constexpr (requires { request.tablet(); }) *request.mutable_tablet() = tablet_;
    // A helper may have filled in credentials already. They are dropped, so that uid_ alone
    // decides who calls, or that nobody is named.
    request.clear_creds();
    if (uid_) request.mutable_creds()->set_uid(*uid_);
    request.set_schemaversion(version_);
    const Reply reply = Ask<Reply>(procedure, request, bulk, nullptr, server_);
    if (reply.status() == 0) {
      // Version 1 counts as outdated and 99 doesn't. The server still serves the call and merely
      // reports the difference.
      EXPECT_EQ(reply.schemaversionold(), version_ == 1) << procedure;
    }
    if constexpr (requires { reply.accessresp(); }) {
      if (reply.status() == EACCES && uid_) {
        // The reply must name the family that was denied, which has the id 1 in both kinds of
        // table.
        EXPECT_EQ(reply.accessresp().family(), 1) << procedure;
      }
    }
    return reply;
  }

  // Starts each case from a fresh table, tablet and caller, because a case may spoil any of them.
  // The id 1 is "f" in a plain table but "default" in a JSON table.
  void Begin(bool isJson) {
    Make({.families = {{.name = "f", .jsonPath = "f"}, {.name = "g", .jsonPath = "g"}},
          .splitKeys = {"b"},
          .json = isJson});
    server_ = MasterOf(tablet_ = TabletOf("k"));
    family_ = 1;
    uid_ = 7;
    version_ = 99;
  }

  FidMsg tablet_;
  int server_ = 0, family_ = 0, version_ = 0;
  std::optional<uint32_t> uid_;
};

TEST_F(RowProcedures, TellWhyTheyRefuse) {
  const auto deny = [&](AccessResponse::Action action, uint32_t uid = 7, const char* family = "") {
    // The parameters are copied, as the function runs long after deny has returned. isJson_ is
    // read through `this` at that later time, when Begin has made the table of the right kind.
    return [=, this] {
      tables_.Deny(table_, uid, *family ? family : isJson_ ? "default" : "f", action);
    };
  };
  const auto load = [&] {
    AttrModifyRequest request;
    request.mutable_attr()->set_bulkload(true);
    Administer<AttrModifyResponse>(AttrModifyProc, request);
  };
  const auto all = [](int status) { return std::vector<int>(9, status); };
  // A positive status is the whole call's, a negative one the single row's. After the split at "k"
  // the old tablet still exists but ends before "k", hence 34. A merge or move replaces the
  // tablet, so its old id is stale and gives 116.
  const struct {
    const char* what;
    std::function<void()> happens;
    std::vector<int> statuses;  // of procedures 1 to 6 and 8 to 10
  } cases[] = {
      {"nothing", [] {}, all(0)},
      {"old schema", [&] { version_ = 1; }, all(0)},
      {"wrong server", [&] { server_ = (server_ + 3) % 4; }, all(19)},
      {"not the master", [&] { server_ = (server_ + 1) % 4; }, all(3)},
      {"split", [&] { tables_.Split(table_, "k"); }, {-34, 34, -34, 34, 34, 34, 34, -34, -34}},
      {"merged", [&] { tables_.Merge(table_, "a"); }, all(116)},
      {"moved", [&] { tables_.Move(table_, "k"); }, all(116)},
      {"unlinked", [&] { cluster_.files().Remove(path_); }, all(116)},
      {"bulk load", load, all(95)},
      {"unknown family", [&] { family_ = 9; }, {-22, 22, -22, 22, 22, 22, 22, -22, -22}},
      {"no credentials", [&] { uid_.reset(); }, all(13)},
      {"may not read", deny(AccessResponse::READ), {0, 13, 13, 0, 13, 0, 0, 0, 13}},
      {"may not write", deny(AccessResponse::WRITE), {-13, 0, 0, 13, 13, 0, 13, -13, 0}},
      {"may not append", deny(AccessResponse::APPEND), {0, 0, 0, 0, 0, 13, 0, 0, 0}},
      {"another may not", deny(AccessResponse::WRITE, 8), all(0)},
      {"not to another family", deny(AccessResponse::WRITE, 7, "g"), all(0)},
      {"not from another family", deny(AccessResponse::READ, 7, "g"), all(0)},
  };
  for (const auto& c : cases) {
    for (const bool isJson : {false, true}) {
      SCOPED_TRACE(c.what + std::string(isJson ? ", JSON" : ""));
      Begin(isJson);
      EXPECT_NE(server_, MasterOf(TabletOf("a")));
      c.happens();
      std::vector<int> expected = c.statuses;
      // A procedure for the other kind of table answers EINVAL, but only if the call gets that
      // far. Statuses that are all 0 or differ between procedures show that it does. Nine times
      // 116, as after a move, shows a refusal before that point, so the expectation stays.
      const bool passesGate = !uid_ ? false : expected != all(expected[0]) || expected[0] == 0;
      // The indexes 3 to 6 are increment, check-and-put, append and update, which need a plain
      // table. Index 7 is the JSON update.
      for (const int forOtherKind : isJson ? std::vector{3, 4, 5, 6} : std::vector{7}) {
        if (passesGate) expected[forOtherKind] = EINVAL;
      }
      const size_t complaints = cluster_.server(server_).Complaints().size();
      EXPECT_EQ(CallAll(), expected);
      // A call without credentials must leave one complaint on the server, which makes nine. The
      // other refusals are normal and leave none.
      EXPECT_EQ(cluster_.server(server_).Complaints().size() - complaints, uid_ ? 0u : 9u);
    }
  }
}

TEST_F(TableServers, DenyDeletesAndConditionsToo) {
  Make({.families = {{"f"}, {"g"}}});
  Put(RowBatch().Put("k", {{2, CellStream("a 1=x")}}));
  tables_.Deny(table_, 7, "g", AccessResponse::WRITE);
  tables_.Deny(table_, 7, "g", AccessResponse::READ);
  // Deleting a row touches all its families, so the ban on writing to "g" is enough to refuse it.
  const PutResponse reply = Put(RowBatch().Delete("k", 9));
  EXPECT_THAT(reply.rowstatus(), ElementsAre(EACCES));
  EXPECT_EQ(reply.accessresp().action(), AccessResponse::WRITE);
  EXPECT_EQ(reply.accessresp().family(), 2);
  const RowBatch allowed = RowBatch().Put("k", {{1, CellStream("a 1=y")}});
  // The update writes to family 1, which is allowed. But its condition has no constraint and so
  // would read "g", and its outcome would tell something about "g".
  EXPECT_EQ(Update(allowed, Parsed("ValueFilter(=, 'binary:x')").SerializeAsString()), "13");
  EXPECT_EQ(Update(RowBatch(allowed).Delete("k", 9), ""), "13");
  EXPECT_EQ(Get("k"), "13");
  tables_.Heal(table_);
  EXPECT_EQ(Get("k"), "2(a 1=x)");
}

TEST_F(TableServers, LayOutTheRowsOfAGet) {
  Make({.families = {{"f"}, {"g"}}});
  const std::string x = CellStream("q 1=x"), y = CellStream("q 1=yy");
  Put(RowBatch().Put("a", {{1, x}}).Put("b", {{1, y}}));
  auto get = To<GetRequest>(TabletOf("a"));
  // The keys are out of order on purpose: the payload must follow the request and not the tablet's
  // order. The missing row takes no bytes and is no error, so "a" starts right behind "b", at
  // y.size().
  for (const char* key : {"b", "missing", "a"}) {
    get.add_keys()->set_key(key);
    *get.mutable_keys()->rbegin()->mutable_constraint() = Columns(1, {});
  }
  std::string payload;
  const auto reply = Ask<GetResponse>(GetProc, get, {}, &payload);
  EXPECT_EQ(payload, y + x);
  EXPECT_TRUE(reply.rows(1).rowstatus() == 0 && reply.rows(1).values().empty());
  EXPECT_EQ(reply.rows(2).offset(), y.size());

  MultiTabletGetRequest filtered;
  filtered.mutable_creds();
  *filtered.add_requests() = get;
  *filtered.mutable_filter() = Parsed("ValueFilter(=, 'binary:x')");
  Ask<MultiTabletGetResponse>(MultiTabletGetProc, filtered, {}, &payload, MasterOf(get.tablet()));
  EXPECT_EQ(payload, x);

  tables_.Deny(table_, 7, "g", AccessResponse::READ);
  // Without its constraint, the third row asks for "g" too. That refuses the whole call, and not
  // even the bytes of the permitted rows may be sent.
  get.mutable_keys(2)->clear_constraint();
  EXPECT_EQ(Ask<GetResponse>(GetProc, get, {}, &payload).status(), EACCES);
  EXPECT_EQ(payload, "");
}

TEST_F(TableServers, StaySealedWhileATableIsRemoved) {
  Make({.families = {{"f"}}, .splitKeys = {"m"}, .wireSecurity = true});
  tables_.PutCell(table_, "z", "f", "q", "secret");
  // Built before the removal, because the tablet can't be looked up afterwards.
  const auto scan = [&] {
    auto request = To<ScanRequest>(TabletOf("z"));
    request.set_startkey("z");
    return request;
  }();
  std::vector<std::string> payloads;  // one for each tablet that has gone
  tables_.inside().onTabletChanged = [&](const FidMsg&) {
    Ask<ScanResponse>(ScanProc, scan, {}, &payloads.emplace_back());
  };
  cluster_.files().Remove(path_);
  // The callback runs once for each of the two tablets. At the first call the tablet with "z" is
  // still there, and its reply must be sealed although the removal has begun. At the second it has
  // gone, and the reply is empty.
  EXPECT_THAT(payloads, ElementsAre(testing::Not(testing::IsEmpty()), ""));
  EXPECT_EQ(payloads.at(0).find("secret"), std::string::npos);
}

TEST_F(TableServers, RefuseACallWhoseTabletWentWhileItWaited) {
  Make({.families = {{"f"}}});
  // Imitates a call that finds the tablet, but gets its lock only after the tablet was removed.
  const std::shared_ptr<Tablet> tablet = tables_.inside().FindTablet(TabletOf("k"));
  {
    // The braces end the lock before the calls below, which need the same mutexes.
    std::scoped_lock hold(tablet->table->mtx, tablet->mtx);
    tablet->isGone = true;
  }
  EXPECT_EQ(Put(RowBatch().Put("k", {{1, CellStream("a 1=x")}})).status(), ESTALE);
  EXPECT_EQ(Ask<TabletSplitResponse>(TabletSplitProc, To<TabletSplitRequest>(tablet->fid)).status(),
            ESTALE);
}

TEST_F(TableServers, KeepRowsWhenAServerDies) {
  Make({.families = {{"f"}}});
  Put(RowBatch().Put("k", {{1, CellStream("a 1=x")}}));
  cluster_.KillServer(MasterOf(TabletOf("k")));
  EXPECT_EQ(Get("k"), "1(a 1=x)");
}

TEST_F(TableServers, PostponeRowsWithoutLettingOthersOvertake) {
  Make({.families = {{"f"}}});
  // This fault strikes once, and with procedure 0 it is meant for puts and updates. So the get
  // below uses up the other fault and leaves this one for the batch.
  tables_.Inject(table_, {.status = EAGAIN, .matches = [](auto key) { return key == "b"; }});
  tables_.Inject(table_, {.status = ENOENT, .procedure = GetProc});
  EXPECT_EQ(Get("b"), "2");
  RowBatch batch;
  for (const char* key : {"a", "b", "b", "c"}) batch.Put(key, {{1, CellStream("q 1=x")}});
  // The fault is used up by the first "b", yet the second must wait as well: if it were applied
  // now, the client's retry of the first would come after it.
  EXPECT_THAT(Put(batch).rowstatus(), ElementsAre(0, EAGAIN, EAGAIN, 0));
  EXPECT_THAT(tables_.Keys(table_), ElementsAre("a", "c"));

  // The first row is still sent, since the limit isn't reached before it. From then on it is, so
  // the second row gets EFBIG.
  tables_.SetGetReplyLimit(1);
  MultiTabletGetRequest request;
  request.mutable_creds();
  *request.add_requests()->mutable_tablet() = TabletOf("a");
  for (const char* key : {"a", "c"}) request.mutable_requests(0)->add_keys()->set_key(key);
  // Names no existing tablet. The error belongs in this request's own response, and the first one
  // is answered all the same.
  request.add_requests()->mutable_tablet()->set_cid(TabletOf("a").cid());
  const auto reply = Ask<MultiTabletGetResponse>(MultiTabletGetProc, request, {}, nullptr,
                                                 MasterOf(TabletOf("a")));
  EXPECT_EQ(reply.responses(0).rows(0).values_size(), 1);
  EXPECT_EQ(reply.responses(0).rows(1).rowstatus(), EFBIG);
  EXPECT_EQ(reply.responses(1).status(), ESTALE);
}

TEST_F(TableServers, LetOtherServicesPlaceRowsAndHearOfChanges) {
  struct Numbering : StreamHook {
    int Admit(const FidMsg&, const PutRequest&, int, const RowWrite& write, PutResponse*) override {
      return write.key == "refused" ? ENOENT : 0;
    }
    int Place(Tablet* tablet, int number, const RowWrite&, std::string* key,
              PutResponse* reply) override {
      *key += std::to_string(tablet->rows.size());
      reply->set_quibraseqnum(number, 10 + number);
      return 0;
    }
  } hook;
  std::atomic<int> notices = 0;
  tables_.inside().streamHook = &hook;
  tables_.inside().onTabletChanged = [&](const FidMsg&) { ++notices; };
  TableOptions stream = {.json = true};
  stream.attr.set_isquibratable(true);
  Make(stream);
  RowBatch batch;
  for (const char* key : {"m", "refused", "m"}) batch.Put(key, {{1, Doc("+1-1 a+1=1")}});
  const PutResponse reply = Put(batch);
  EXPECT_THAT(reply.rowstatus(), ElementsAre(0, ENOENT, 0));
  // The number is the row's index in the batch, so the last row gets 12, and the refused row in
  // between is filled with -1.
  EXPECT_THAT(reply.quibraseqnum(), ElementsAre(10, -1, 12));
  EXPECT_THAT(tables_.Keys(table_), ElementsAre("m0", "m1"));
  tables_.Split(table_, "x");
  tables_.Move(table_, "x");
  tables_.Merge(table_, "");
  EXPECT_EQ(notices, 5);
}

TEST_F(TableServers, TakeARunOfRowsWholeOrNotAtAll) {
  TableOptions loading = {.families = {{"f"}}, .splitKeys = {"m"}};
  loading.attr.set_bulkload(true);
  Make(loading);
  const FidMsg tablet = TabletOf("a");
  const int number = MasterOf(tablet);
  const TableServer server = {&cluster_.server(number), number, &tables_.inside()};
  const std::string good = CellStream("q 1=x"), more = CellStream("r 1=y");
  // Applies a run of two rows through a Visit made for imports, which may enter although the table
  // is being loaded. The first row is valid each time, so a failure must come from `last`.
  const auto import = [&](const RowWrite& last) {
    Visit visit(server.tables);
    const RowWrite run[] = {{"a", {{1, good}}}, last};
    const int refusal = visit.Enter(server, tablet, Visit::Import);
    return refusal != 0 ? refusal : visit.Apply(run);
  };
  // "m" belongs to the second tablet. Neither this nor the bad stream after it may leave row "a"
  // behind.
  EXPECT_EQ(import({"m", {{1, good}}}), ERANGE);
  EXPECT_EQ(import({"b", {{1, "bad"}}}), EINVAL);
  EXPECT_TRUE(tables_.Keys(table_).empty());
  // A key may occur twice in a run, and its columns are then joined.
  EXPECT_EQ(import({"a", {{1, more}}}), 0);
  EXPECT_EQ(CellText(tables_.Get(table_, "a")["f"]), "q 1=x r 1=y");
}

TEST_F(TableServers, FilterAcrossRepliesAndTablets) {
  Make({.families = {{"f", 2}, {"g"}}, .splitKeys = {"b"}});
  // Row "a" lies in the first tablet and the other two in the second, so page counts and stop rows
  // must survive the step from one tablet to the next. Column p has an older version "y" behind
  // "X": a filter on "y" must find it, although a scan without that filter shows just the newest
  // version.
  Put(RowBatch().Put("a", {{1, CellStream("p 2=X 1=y q 1=z")}}));
  Put(RowBatch().Put("b", {{1, CellStream("p 3=y")}, {2, CellStream("r 3=w")}}));
  Put(RowBatch().Put("c", {{1, CellStream("q 1=z")}}));
  const std::string a = "a:1(p 2=X q 1=z) ", b = "b:1(p 3=y)2(r 3=w) ", c = "c:1(q 1=z) ";
  const std::pair<const char*, std::string> cases[] = {
      {"RowFilter(>, 'binary:a')", b + c},
      {"RowFilter(!=, 'regexstring:[ab]')", c},
      {"RowFilter(=, 'regexstring:[')", "22"},
      {"PrefixFilter('b')", b},
      {"InclusiveStopFilter('b')", a + b},
      {"FuzzyRowFilter('b', '0')", b},
      {"PageFilter(2)", a + b},
      {"RowFilter(!=, 'binary:a') AND PageFilter(1)", b},
      {"WHILE RowFilter(!=, 'binary:b')", a},
      {"(WHILE RowFilter(!=, 'binary:a')) OR PrefixFilter('c')", c},
      {"SKIP ValueFilter(!=, 'binary:y')", c},
      {"ValueFilter(=, 'binary:y')", "a:1(p 1=y) b:1(p 3=y) "},
      {"ValueFilter(=, 'substring:x')", "a:1(p 2=X) "},
      {"FamilyFilter(=, 'binaryprefix:g')", "b:2(r 3=w) "},
      {"QualifierFilter(>, 'binary:q') OR PrefixFilter('c')", "b:2(r 3=w) " + c},
      {"ColumnPrefixFilter('r')", "b:2(r 3=w) "},
      {"MultipleColumnPrefixFilter('r', 'q')", "a:1(q 1=z) b:2(r 3=w) " + c},
      {"ColumnRangeFilter('p', false, 'r', false)", "a:1(q 1=z) " + c},
      {"ColumnCountGetFilter(1)", "a:1(p 2=X) b:1(p 3=y) " + c},
      {"ColumnPaginationFilter(1, 1)", "a:1(q 1=z) b:2(r 3=w) "},
      {"FirstKeyOnlyFilter() AND KeyOnlyFilter()", "a:1(p 2=) b:1(p 3=) c:1(q 1=) "},
      {"PrefixFilter('c') AND KeyOnlyFilter(true)", "c:1(q 1=" + Bytes({0, 0, 0, 1}) + ") "},
      {"FirstKeyValueMatchingQualifiersFilter('p')", "a:1(p 2=X) b:1(p 3=y) " + c},
      {"RowFilter(<=, 'binary:b') AND ValueFilter(>=, 'binary:y')", "a:1(p 1=y q 1=z) b:1(p 3=y) "},
      {"RowFilter(<, 'binary:b') OR (SKIP PageFilter(2))", a + b},
      {"TimestampsFilter(2)", "a:1(p 2=X) "},
      {"SingleColumnValueFilter('f', 'p', =, 'binary:y')", b + c},
      {"SingleColumnValueFilter('f', 'p', =, 'binary:y', true, false)", a + b},
      {"SingleColumnValueExcludeFilter('f', 'p', =, 'binary:y', true, true)", "b:2(r 3=w) "},
      {"DependentColumnFilter('f', 'q', true)", "a:1(p 1=y) "},
      {"RandomRowFilter(0.0)", ""},
      {"RandomRowFilter(1.0)", a + b + c},
  };
  for (const auto& [text, rows] : cases) {
    // A budget of 1 forces many small replies and 9999 allows large ones. What a filter has
    // counted so far must carry over, or PageFilter(2) would start anew with each reply.
    for (const uint32_t budget : {1, 40, 9999}) EXPECT_EQ(Scan(budget, Parsed(text)), rows) << text;
  }
  FilterMsg deep = Parsed("PrefixFilter('c')");
  // Wraps the filter once per round, so after the round `levels` it is that many filters deep.
  // 1000 levels still work and 1001 are refused. SKIP around this filter doesn't change which rows
  // match, so the result stays row "c".
  for (int levels = 2; levels <= 1001; ++levels) {
    SkipFilterProto skip;
    *skip.mutable_filter() = deep;
    deep.set_id("f3df8d05");
    deep.set_serializedstate(skip.SerializeAsString());
    if (levels < 1000) continue;
    EXPECT_EQ(Scan(99, deep), levels == 1000 ? c : "22");
  }
}

TEST_F(TableServers, UpdateAtomicallyWhileTabletsChange) {
  constexpr int Threads = 8, Rounds = 50;
  Make({.families = {{"f"}}});
  // Repeats a call that met a tablet which had just been replaced or cut. These refusals come
  // before anything is applied, so a repeated increment doesn't count twice. Other statuses go
  // back to the caller.
  const auto untilServed = [](auto call) {
    for (;;) {
      const auto reply = call();
      if (reply.status() != ESTALE && reply.status() != ERANGE) return reply;
    }
  };
  std::atomic<int> running = Threads, winners[Rounds] = {};
  std::vector<std::thread> threads;
  for (int i = 0; i < Threads; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < Rounds; ++round) {
        untilServed([&] { return Increment("k", {"n"}); });
        const std::string key = "r" + std::to_string(round);
        // All threads try to create the same row in each round, and exactly one of them may
        // succeed.
        winners[round] +=
            untilServed([&] { return CheckAndPut(key, nullptr, "q 1=x"); }).executedput();
      }
      --running;
    });
  }
  // Each pass splits the table, moves the upper part and merges both again, so the next pass
  // starts from a single tablet.
  while (running > 0) {
    tables_.Split(table_, "j");
    tables_.Move(table_, "k");
    tables_.Merge(table_, "");
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  for (std::thread& thread : threads) thread.join();
  // Eight threads with 50 rounds make 400, and this call itself adds 1, so a lost or doubled
  // increment would show.
  EXPECT_EQ(Increment("k", {"n"}).cells(0).newvalue(), Threads * Rounds + 1);
  for (const auto& count : winners) EXPECT_EQ(count, 1);
}

}  // namespace
}  // namespace vorl::fs::standin
