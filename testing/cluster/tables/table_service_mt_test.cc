#include "testing/cluster/tables/table_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/common/rowfmt/cells/cell_stream_testing.h"
#include "fs/common/rowfmt/documents/document_merge_testing.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/plain_client.h"
#include "testing/cluster/seal.h"
#include "testing/cluster/tables/comparators.h"
#include "testing/cluster/tables/table.h"
#include "testing/cluster/tables/tables_testing.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;

class TableServers : public testing::Test {
 protected:
  void Make(const TableOptions& options) {
    isJson_ = options.json;
    table_ = tables_.Create(path_ = "/d/t" + std::to_string(++made_), options);
  }
  FidMsg TabletOf(const std::string& key) {
    FidMsg fid;
    for (const TabletDesc& desc : tables_.Tablets(table_)) {
      if (desc.startkey() <= key) fid = desc.fid();
    }
    return fid;
  }
  int MasterOf(const FidMsg& fid) {
    int server = 0;
    while (!cluster_.IsMaster(fid.cid(), server)) ++server;
    return server;
  }

  template <class Reply, class Request>
  Reply Ask(int procedure, const Request& request, const std::string& bulk = {},
            std::string* replyBulk = nullptr, int server = -1) {
    if constexpr (requires { request.tablet(); }) {
      if (server < 0) server = MasterOf(request.tablet());
    }
    thread_local std::map<std::pair<int, int>, PlainClient> clients;
    const int port = cluster_.server(std::max(server, 0)).port();
    return clients.try_emplace({number_, port}, port)
        .first->second.template Call<Reply>(DBServerProgramId, procedure, request, bulk, replyBulk);
  }
  template <class Reply, class Request>
  Reply Administer(int procedure, Request request) {
    request.mutable_creds()->set_uid(0);
    if constexpr (requires { request.table(); }) *request.mutable_table() = table_;
    if constexpr (
        requires { request.Request::desc(); } || requires { request.wantstats(); }) {
      *request.mutable_tablefid() = table_;
    }
    return Ask<Reply>(procedure, request);
  }

  PutResponse Put(const RowBatch& batch) {
    auto request =
        To<PutRequest>(TabletOf(batch.payload.substr(0, batch.rows[0].compressedkeylength())));
    *request.mutable_compressedrows() = batch.rows;
    return Ask<PutResponse>(PutProc, request, batch.payload);
  }

  // Takes a row's families off a payload. Documents are shown without their stamps.
  std::string Text(const google::protobuf::RepeatedPtrField<FamilyValueIndex>& index,
                   PayloadReader* in) const {
    std::string text;
    for (const FamilyValueIndex& family : index) {
      const std::string_view bytes = in->Take(family.length());
      Arena arena;
      text += std::to_string(family.id()) + '(' +
              (isJson_ ? Fields(*ParseDocument(bytes, true, &arena)) : CellText(bytes)) + ')';
    }
    return text;
  }
  static std::string Fields(const Document& doc) {
    std::string text;
    for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
      const DocKeyValue& field = *doc.GetKeyValueAtIndex(i);
      const DocValue& value = *field.GetValue();
      text += (i ? " " : "") + std::string(field.GetKey(), field.GetKeyLen()) + '=';
      text += value.IsDocument() ? '{' + Fields(*value.GetDocument()) + '}'
                                 : std::to_string(value.INT64Value());
    }
    return text;
  }
  // As a client sends it: only which stamps there are counts.
  static std::string Doc(const std::string& text) {
    Arena arena;
    Document* doc = VersionText::Read(text, &arena);
    doc->SetRowTs({});
    return Serialize(doc, false);
  }

  static RowConstraint Versions(int count) {
    RowConstraint constraint;
    constraint.set_maxversions(count);
    return constraint;
  }
  static RowConstraint Columns(int family, const std::vector<std::string>& names) {
    RowConstraint constraint;
    constraint.add_qualifiers()->set_family(family);
    for (const std::string& name : names) constraint.mutable_qualifiers(0)->add_qualifiers(name);
    return constraint;
  }
  static FilterMsg Parsed(const std::string& text) {
    FilterSerializer serializer(text.data(), text.size());
    const FilterMsg* filter = serializer.parseFilter();
    if (!filter) throw std::invalid_argument(text);
    return *filter;
  }

  std::string Get(const std::string& key, const RowConstraint& constraint = Versions(99)) {
    auto request = To<GetRequest>(TabletOf(key));
    request.add_keys()->set_key(key);
    *request.mutable_keys(0)->mutable_constraint() = constraint;
    std::string payload;
    const auto reply = Ask<GetResponse>(GetProc, request, {}, &payload);
    if (const int status = reply.status() ? reply.status() : reply.rows(0).rowstatus()) {
      return std::to_string(status);
    }
    PayloadReader in(payload);
    return Text(reply.rows(0).values(), &in);
  }

  std::string Scan(uint32_t budget, const FilterMsg& filter = {}, int versions = 1) {
    auto request = To<ScanRequest>({});
    request.set_bufsz(budget);
    *request.mutable_constraint() = Versions(versions);
    *request.mutable_filter() = filter;
    for (std::string text, payload;;) {
      *request.mutable_tablet() = TabletOf(request.startkey());
      const auto reply = Ask<ScanResponse>(ScanProc, request, {}, &payload);
      if (reply.status() != 0) return std::to_string(reply.status());
      EXPECT_TRUE(payload.size() <= budget || reply.rows_size() == 1);
      PayloadReader in(payload);
      for (const ScanRow& row : reply.rows()) {
        text += std::string(in.Take(row.keylength())) + ':';
        text += Text(row.values(), &in) + ' ';
      }
      EXPECT_TRUE(in.IsUsedUp());
      if (!reply.has_nextkey()) return text;
      if (reply.nextkey() <= request.startkey()) return "no progress";
      request.set_startkey(reply.nextkey());
      request.mutable_filter()->MergeFrom(reply.filter());
    }
  }

  IncrementResponse Increment(const std::string& key, const std::vector<std::string>& names) {
    auto request = To<IncrementRequest>(TabletOf(key));
    request.set_key(key);
    *request.mutable_constraint() = Columns(1, names);
    for (size_t i = 0; i < names.size(); ++i) request.add_amount(i + 1);
    return Ask<IncrementResponse>(IncrementProc, request);
  }

  // Of column 1:q.
  CheckAndPutResponse CheckAndPut(const std::string& key, const char* expected,
                                  const std::string& cells) {
    auto request = To<CheckAndPutRequest>(TabletOf(key));
    request.set_key(key);
    request.set_family(1);
    request.set_qualifier("q");
    if (expected) request.set_value(expected);
    const RowBatch batch = RowBatch().Put(key, {{1, CellStream(cells)}});
    *request.mutable_putfamilies() = batch.rows[0].families();
    request.set_putdata(CellStream(cells));
    request.set_putcrc(batch.rows[0].crc());
    return Ask<CheckAndPutResponse>(CheckAndPutProc, request);
  }

  // "status condition update"; in a JSON table the batch has the condition as its tail.
  std::string Update(const RowBatch& batch, const std::string& condition) {
    auto request = To<UpdateAndGetRequest>(TabletOf(""));
    *request.add_rows()->mutable_mutations() = batch.rows;
    request.mutable_rows(0)->set_filtermsglength(condition.size());
    const auto reply =
        Ask<UpdateAndGetResponse>(isJson_ ? JsonUpdateAndGetProc : UpdateAndGetProc, request,
                                  batch.payload + (isJson_ ? "" : condition));
    std::string text = std::to_string(reply.status());
    for (const auto& row : reply.rows()) {
      text +=
          ' ' + std::to_string(row.conditionstatus()) + ' ' + std::to_string(row.updatestatus());
    }
    return text;
  }

  static inline int fixtures_ = 0;
  const int number_ = ++fixtures_;
  Cluster cluster_{{.servers = 4}};
  TableService& tables_ = cluster_.tables();
  FidMsg table_;
  std::string path_;
  bool isJson_ = false;
  int made_ = 0;
};

TEST_F(TableServers, SpeakTheFormatsPlainAndSealed) {
  EXPECT_EQ(RowChecksum("k"), 0x6Bu);
  EXPECT_EQ(RowChecksum("abcde"), 0x64636204u);
  EXPECT_EQ(RowChecksum("abcdabcdabcde"), 0x64636204u);
  const std::string cells = Bytes({0x84, 1, 0, 'a', 0x90, 100, 0, 0, 0, 0, 0, 0, 0, 2, 'x', 'y'});
  for (const bool sealed : {false, true}) {
    Make({.families = {{"f"}}, .wireSecurity = sealed});
    const RowBatch batch = RowBatch().Put("k", {{1, cells}});
    auto put = To<PutRequest>(TabletOf("k"));
    *put.mutable_compressedrows() = batch.rows;
    std::string payload = batch.payload;
    if (sealed) {
      put.mutable_putkey()->set_key(RandomBytes(KeyLen));
      put.set_encryptedlength(payload.size() + 32);
      EXPECT_EQ(Ask<PutResponse>(PutProc, put, Seal(RandomBytes(KeyLen), payload)).status(),
                EINVAL);
      payload = Seal(put.putkey().key(), payload);
    }
    EXPECT_THAT(Ask<PutResponse>(PutProc, put, payload).rowstatus(), ElementsAre(0));
    auto get = To<GetRequest>(TabletOf("k"));
    get.add_keys()->set_key("k");
    const auto reply = Ask<GetResponse>(GetProc, get, {}, &payload);
    EXPECT_EQ(reply.has_getkey(), sealed);
    EXPECT_EQ(sealed ? Unseal(reply.getkey().key(), payload) : payload, cells);
    EXPECT_EQ(Ask<ScanResponse>(ScanProc, To<ScanRequest>(TabletOf(""))).has_scankey(), sealed);
    Put(RowBatch().Put("k", {{1, Bytes({0x81, 100, 0, 0, 0, 0, 0, 0, 0})}}));
    EXPECT_TRUE(tables_.Keys(table_).empty());
  }
}

TEST_F(TableServers, PutOddStreamsInOrderOrRefuseThem) {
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
      {"a 7=x a 8=y", "1(a 5=o)", EINVAL},
      {"b 7=x a 8=y", "1(a 5=o)", EINVAL},
  };
  Make({.families = {{"f", 3}}});
  for (const auto& c : cases) {
    tables_.Delete(table_, "k");
    tables_.PutCell(table_, "k", "f", "a", "o", 5);
    EXPECT_EQ(Put(RowBatch().Put("k", {{1, CellStream(c.write)}})).rowstatus(0), c.status);
    EXPECT_EQ(Get("k"), c.left) << c.write;
  }
  RowBatch batch;
  const std::string good = CellStream("a 9=n");
  batch.Put("k", {{1, good}}).Put("k", {{1, good}, {2, good}}).Put("k", {{1, good + 'x'}});
  batch.rows[0].set_crc(1);
  EXPECT_THAT(Put(batch).rowstatus(), ElementsAre(EINVAL, EINVAL, EINVAL));
  batch.Put("k", {{1, good}}).payload += 'x';
  EXPECT_EQ(Put(batch).status(), EINVAL);
  EXPECT_EQ(Get("k"), "1(a 5=o)");
}

TEST_F(TableServers, KeepCellsLikeAPlainMap) {
  const auto setting = [](const char* name, int usual) {
    return getenv(name) ? atoi(getenv(name)) : usual;
  };
  std::mt19937 random(setting("VORL_SOAK_SEED", 1));
  constexpr int64_t Hour = 3'600'000;  // cells are half of one away from expiring
  Make({.families = {{"f", 3, 1, 5 * Hour + Hour / 2}}});
  int64_t now = tables_.Now();
  using Column = std::map<int64_t, int, std::greater<>>;
  std::map<std::string, std::map<std::string, Column>> model;
  for (int step = 0; step < setting("VORL_SOAK_FAULTS", 600); ++step) {
    const std::string key(1, 'a' + random() % 6), name(1, 'p' + random() % 2);
    const int64_t time = now - random() % 8 * Hour;
    const std::string at = std::to_string(time);
    const auto write = [&](const std::string& text) {
      ASSERT_EQ(Put(RowBatch().Put(key, {{1, CellStream(name + ' ' + text)}})).rowstatus(0), 0);
    };
    Column& column = model[key][name];
    const int choice = random() % 16;
    if (choice < 8) {
      write(at + '=' + std::to_string(step));
      column[time] = step;
      if (column.size() > 3) column.erase(std::prev(column.end()));
    } else if (choice == 8) {
      write('!' + at);
      column.erase(time);
    } else if (choice == 9) {
      write('-' + at);
      column.erase(column.lower_bound(time), column.end());
    } else if (choice == 10) {
      Put(RowBatch().Delete(key, time));
      for (auto& [other, cells] : model[key]) cells.erase(cells.lower_bound(time), cells.end());
    } else if (choice == 11) {
      tables_.AdvanceClock(Hour);
      now += Hour;
    } else if (choice == 12) {
      tables_.Move(table_, key);
    } else if (tables_.Tablets(table_).size() > 3) {
      tables_.Merge(table_, "");
    } else {
      tables_.Split(table_, key + std::to_string(step));
    }
    const size_t versions = 1 + random() % 3;
    std::string expected;
    for (const auto& [row, columns] : model) {
      std::string text;
      for (const auto& [qualifier, cells] : columns) {
        size_t sent = 0;
        for (const auto& [stamp, value] : cells) {
          if (sent == versions || (sent > 0 && stamp < now - 5 * Hour)) break;
          if (sent++ == 0) text += ' ' + qualifier;
          text += ' ' + std::to_string(stamp) + '=' + std::to_string(value);
        }
      }
      if (!text.empty()) expected += row + ":1(" + text.substr(1) + ") ";
    }
    ASSERT_EQ(Scan(random() % 200, {}, versions), expected) << "step " << step;
  }
}

TEST_F(TableServers, MergeAndProjectDocuments) {
  Make({.families = {{.name = "g", .ttlMillis = 3'600'000, .jsonPath = "x.y"}}, .json = true});
  const struct {
    int family;
    std::string write;
    const char* left;
  } steps[] = {
      {1, Doc("~1 a+1=1"), ""},
      {1, Doc("+1-1 a+1=9 b+1={c+1=2 d+1=3}"), "1(a=9 b={c=2 d=3})"},
      {1, Doc("~1 a+1=1 b~1={c-1} e~1={f+1=4}"), "1(a=1 b={d=3})"},
      {2, Doc("+1-1 v+1=5"), "1(a=1 b={d=3})2(v=5)"},
      {2, Doc("~1 v-1"), "1(a=1 b={d=3})"},
      {2, Doc("~1 v+1=6"), "1(a=1 b={d=3})2(v=6)"},
      {1, Doc("+1-1 z+1=1"), "1(z=1)2(v=6)"},
      {1, Bytes({0x00, 0x14, 0x00}), "2(v=6)"},
  };
  for (const auto& step : steps) {
    EXPECT_EQ(Put(RowBatch().Put("k", {{step.family, step.write}})).rowstatus(0), 0);
    EXPECT_EQ(Get("k"), step.left);
  }
  RowConstraint idOnly;
  idOnly.set_idonlyprojection(true);
  EXPECT_EQ(Get("k", idOnly), "1()");
  tables_.AdvanceClock(3'600'001);
  EXPECT_EQ(Get("k", idOnly), "");
  Ask<TabletCompactResponse>(TabletCompactProc, To<TabletCompactRequest>(TabletOf("k")));
  EXPECT_EQ(tables_.Tablets(table_)[0].spaceusage().numrows(), 0);

  Put(RowBatch().Put("k", {{1, Doc("+1-1 a+1=1 b+1={c+1=2 d+1=3}")}}));
  EXPECT_EQ(Get("k", Columns(1, {"b.d", "a.x", "b.d"})), "1(b={d=3})");
  EXPECT_EQ(Get("k", Columns(1, {"b..d"})), "22");
  std::string increment = Doc("~1 a+1=1");
  increment[2] |= static_cast<char>(OP_INCREMENT << 5);
  EXPECT_EQ(Put(RowBatch().Put("k", {{1, increment}})).rowstatus(0), EINVAL);
  EXPECT_EQ(Scan(99, Parsed("KeyOnlyFilter()")), "22");
}

TEST_F(TableServers, UpdateDocumentsUnderConditions) {
  const auto condition = [](const char* id, auto state, CompareOpProto op, const char* comparator,
                            const std::string& operand) {
    state.mutable_filtercomparator()->set_compareop(op);
    state.mutable_filtercomparator()->mutable_comparator()->set_name(comparator);
    state.mutable_filtercomparator()->mutable_comparator()->set_serializedcomparator(operand);
    FilterMsg filter;
    filter.set_id(id);
    filter.set_serializedstate(state.SerializeAsString());
    return filter.SerializeAsString();
  };
  const std::string missing = condition("469dbd04", RowFilterProto(), EQUAL, NullComparator, "");
  ConditionFilterProto field;
  field.set_familyid(1);
  field.set_fieldpath("a");
  BinaryComparatorProto two;
  two.set_comparable(Doc("+1 X+1=2"));
  const std::string below = condition("8cbdcd12", field, LESS, "45a94888", two.SerializeAsString());
  const auto update = [&](const std::string& doc, const std::string& filter) {
    return Update(RowBatch().Put("k", {{1, Doc(doc)}}, filter), filter);
  };
  Make({.json = true});
  EXPECT_EQ(update("+1-1 a+1=1", below), "0 1 0");
  EXPECT_EQ(update("+1-1 a+1=1", missing), "0 0 0");
  EXPECT_EQ(update("+1-1 a+1=7", missing), "0 1 0");
  EXPECT_EQ(update("~1 a+1=2", below), "0 0 0");
  EXPECT_EQ(update("~1 a+1=3", below), "0 1 0");
  tables_.Inject(table_, {.status = EAGAIN});
  EXPECT_EQ(update("~1 a+1=4", ""), "0 0 11");
  EXPECT_EQ(Get("k"), "1(a=2)");
  EXPECT_EQ(Update(RowBatch().Delete("k", 0, "records"), ""), "0 0 0");
  EXPECT_EQ(Get("k"), "");
}

TEST_F(TableServers, UpdateCellsAllOrNone) {
  Make({.families = {{"f"}}});
  const auto twice = Increment("k", {"n", "m", "n"});
  EXPECT_EQ(twice.cells(1).newvalue(), 2);
  EXPECT_EQ(twice.cells(2).newvalue(), 4);
  EXPECT_FALSE(CheckAndPut("k", "", "q 5=x").executedput());
  EXPECT_TRUE(CheckAndPut("k", nullptr, "q 5=x").executedput());
  EXPECT_TRUE(CheckAndPut("k", "x", "q 9000000000000=y").executedput());
  EXPECT_EQ(Increment("k", {"n", "q"}).cells(1).status(), EINVAL);
  EXPECT_EQ(tables_.GetCell(table_, "k", "f", "n"), Bytes({4, 0, 0, 0, 0, 0, 0, 0}));

  auto append = To<AppendRequest>(TabletOf("k"));
  append.set_key("k");
  append.set_needresults(true);
  *append.mutable_constraint() = Columns(1, {"q"});
  append.add_values("z");
  EXPECT_THAT(Ask<AppendResponse>(AppendProc, append).newvalues(), ElementsAre("yz"));
  EXPECT_EQ(Get("k", Columns(1, {"q"})), "1(q 9000000000000=yz)");

  RowBatch batch = RowBatch().Delete("k", INT64_MAX - 1).Put("k", {{1, CellStream("a 1=b")}});
  const std::string holds = Parsed("ValueFilter(=, 'binary:yz')").SerializeAsString();
  EXPECT_EQ(Update(RowBatch(batch).Put("k", {{1, "bad"}}), holds), "22");
  EXPECT_EQ(Update(batch, holds), "0 1 0");
  EXPECT_EQ(Update(batch, holds), "0 0 0");
  EXPECT_EQ(Get("k"), "1(a 1=b)");
}

TEST_F(TableServers, TellWhyTheyRefuse) {
  FidMsg tablet;
  int server;
  const auto deny = [&] {
    for (auto action : {AccessResponse::READ, AccessResponse::WRITE}) {
      tables_.Deny(table_, 7, "f", action);
    }
  };
  const auto load = [&] {
    AttrModifyRequest request;
    request.mutable_attr()->set_bulkload(true);
    Administer<AttrModifyResponse>(AttrModifyProc, request);
  };
  const struct {
    const char* what;
    std::function<void()> happens;
    std::vector<int> statuses;  // put, get, scan, increment; a row's is negative
  } cases[] = {
      {"nothing", [] {}, {0, 0, 0, 0}},
      {"wrong server", [&] { server = (server + 3) % 4; }, {19, 19, 19, 19}},
      {"not the master", [&] { server = (server + 1) % 4; }, {3, 3, 3, 3}},
      {"split", [&] { tables_.Split(table_, "j"); }, {-34, -34, 34, 34}},
      {"merged", [&] { tables_.Merge(table_, "a"); }, {116, 116, 116, 116}},
      {"moved", [&] { tables_.Move(table_, "k"); }, {116, 116, 116, 116}},
      {"unlinked", [&] { cluster_.files().Remove(path_); }, {116, 116, 116, 116}},
      {"bulk load", load, {95, 95, 95, 95}},
      {"denied", deny, {-13, 13, 13, 13}},
  };
  for (const auto& c : cases) {
    Make({.families = {{"f"}}, .splitKeys = {"b"}});
    server = MasterOf(tablet = TabletOf("k"));
    EXPECT_NE(server, MasterOf(TabletOf("a")));
    c.happens();
    const RowBatch batch = RowBatch().Put("k", {{1, CellStream("a 1=b")}});
    auto put = To<PutRequest>(tablet);
    put.set_schemaversion(1);
    *put.mutable_compressedrows() = batch.rows;
    auto get = To<GetRequest>(tablet);
    get.add_keys()->set_key("k");
    auto scan = To<ScanRequest>(tablet);
    scan.set_startkey("k");
    auto increment = To<IncrementRequest>(tablet);
    increment.set_key("k");
    increment.add_amount(1);
    *increment.mutable_constraint() = Columns(1, {"n"});
    const auto written = Ask<PutResponse>(PutProc, put, batch.payload, nullptr, server);
    const auto got = Ask<GetResponse>(GetProc, get, {}, nullptr, server);
    EXPECT_EQ(written.schemaversionold(), written.status() == 0);
    const std::vector<int> statuses = {
        written.status() ? written.status() : -written.rowstatus(0),
        got.status() ? got.status() : -got.rows(0).rowstatus(),
        Ask<ScanResponse>(ScanProc, scan, {}, nullptr, server).status(),
        Ask<IncrementResponse>(IncrementProc, increment, {}, nullptr, server).status()};
    EXPECT_EQ(statuses, c.statuses) << c.what;
  }
  auto anonymous = To<ScanRequest>(tablet);
  anonymous.clear_creds();
  tables_.Heal(table_);
  EXPECT_EQ(Ask<ScanResponse>(ScanProc, anonymous).status(), EACCES);
  EXPECT_EQ(cluster_.server(server).Complaints().size(), 1u);
}

TEST_F(TableServers, PostponeRowsWithoutLettingOthersOvertake) {
  Make({.families = {{"f"}}});
  tables_.Inject(table_, {.status = EAGAIN, .matches = [](auto key) { return key == "b"; }});
  RowBatch batch;
  for (const char* key : {"a", "b", "b", "c"}) batch.Put(key, {{1, CellStream("q 1=x")}});
  EXPECT_THAT(Put(batch).rowstatus(), ElementsAre(0, EAGAIN, EAGAIN, 0));
  EXPECT_THAT(tables_.Keys(table_), ElementsAre("a", "c"));

  tables_.SetGetReplyLimit(1);
  MultiTabletGetRequest request;
  request.mutable_creds();
  *request.add_requests()->mutable_tablet() = TabletOf("a");
  for (const char* key : {"a", "c"}) request.mutable_requests(0)->add_keys()->set_key(key);
  request.add_requests()->mutable_tablet()->set_cid(TabletOf("a").cid());
  const auto reply = Ask<MultiTabletGetResponse>(MultiTabletGetProc, request);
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
  EXPECT_THAT(reply.quibraseqnum(), ElementsAre(10, 0, 12));
  EXPECT_THAT(tables_.Keys(table_), ElementsAre("m0", "m1"));
  tables_.Split(table_, "x");
  tables_.Move(table_, "x");
  tables_.Merge(table_, "");
  EXPECT_EQ(notices, 5);
}

TEST_F(TableServers, FilterAcrossRepliesAndTablets) {
  Make({.families = {{"f", 2}, {"g"}}, .splitKeys = {"b"}});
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
      {"TimestampsFilter(2)", "a:1(p 2=X) "},
      {"SingleColumnValueFilter('f', 'p', =, 'binary:y')", b + c},
      {"SingleColumnValueFilter('f', 'p', =, 'binary:y', true, false)", a + b},
      {"SingleColumnValueExcludeFilter('f', 'p', =, 'binary:y', true, true)", "b:2(r 3=w) "},
      {"DependentColumnFilter('f', 'q', true)", "a:1(p 1=y) "},
      {"RandomRowFilter(0.0)", ""},
      {"RandomRowFilter(1.0)", a + b + c},
  };
  for (const auto& [text, rows] : cases) {
    for (const uint32_t budget : {1, 40, 9999}) EXPECT_EQ(Scan(budget, Parsed(text)), rows) << text;
  }
  FilterMsg deep = Parsed("PrefixFilter('c')");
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
        winners[round] +=
            untilServed([&] { return CheckAndPut(key, nullptr, "q 1=x"); }).executedput();
      }
      --running;
    });
  }
  while (running > 0) {
    tables_.Split(table_, "j");
    tables_.Move(table_, "k");
    tables_.Merge(table_, "");
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Increment("k", {"n"}).cells(0).newvalue(), Threads * Rounds + 1);
  for (const auto& count : winners) EXPECT_EQ(count, 1);
}

TEST_F(TableServers, AdministerATableFromBirthToUnlink) {
  TableCreateRequest create;
  *create.mutable_parent() = cluster_.files().FidOf("/");
  create.set_name("t");
  create.set_endkeyforinitialtablet("m");
  create.mutable_tattr()->set_regionsizemb(255);
  EXPECT_EQ(Administer<TableCreateResponse>(TableCreateProc, create).status(), 137);
  create.clear_tattr();
  table_ = Administer<TableCreateResponse>(TableCreateProc, create).child();
  EXPECT_EQ(Administer<TableCreateResponse>(TableCreateProc, create).status(), EEXIST);
  EXPECT_EQ(cluster_.files().Stat("/t").subtype(), FSTKvTable);
  TabletCraftRequest craft;
  craft.set_startkey("n");
  EXPECT_EQ(Administer<TabletCraftResponse>(TabletCraftProc, craft).status(), EINVAL);
  craft.set_startkey("m");
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Administer<TabletCraftResponse>(TabletCraftProc, craft).status(), 0);
  }
  TabletLookupRequest lookup;
  lookup.set_key("x");
  const auto found = Administer<TabletLookupResponse>(TabletLookupProc, lookup);
  EXPECT_EQ(found.desc(0).startkey(), "m");
  EXPECT_EQ(found.numtotaltablets(), 2u);

  ColumnFamilyCreateRequest family;
  family.mutable_schfamily()->set_name("f");
  for (const int status : {0, EEXIST}) {
    EXPECT_EQ(Administer<ColumnFamilyCreateResponse>(ColumnFamilyCreateProc, family).status(),
              status);
  }
  AttrModifyRequest attr;
  EXPECT_EQ(Administer<AttrModifyResponse>(AttrModifyProc, attr).vn(), 3u);
  attr.mutable_attr()->set_json(true);
  EXPECT_EQ(Administer<AttrModifyResponse>(AttrModifyProc, attr).status(), EOPNOTSUPP);
  TableReplicaAddRequest replica;
  replica.mutable_desc()->set_tablepath("/copy");
  EXPECT_EQ(Administer<TableReplicaAddResponse>(TableReplicaAddProc, replica).schemavn(), 4u);
  EXPECT_EQ(Administer<TableReplicaAddResponse>(TableReplicaAddProc, replica).status(), EEXIST);
  replica.mutable_desc()->mutable_siinfo()->set_indexname("i");
  EXPECT_EQ(Administer<TableReplicaAddResponse>(TableReplicaAddProc, replica).schemavn(), 5u);
  EXPECT_EQ(Administer<TableUpstreamAddResponse>(TableUpstreamAddProc, TableUpstreamAddRequest())
                .schemavn(),
            6u);

  TableReplicaListRequest list;
  list.set_getsindexes(true);
  list.set_wantstats(true);
  tables_.HoldReplication(table_);
  const int64_t putTs = Put(RowBatch().Put("k", {{1, CellStream("a 1=b")}})).putts();
  auto indexes = Administer<TableReplicaListResponse>(TableReplicaListProc, list);
  EXPECT_EQ(indexes.replicastatus(0).putspending(), 1u);
  EXPECT_LT(indexes.replicastatus(0).lastreplicatedputts(), putTs);
  tables_.ReleaseReplication(table_);
  indexes = Administer<TableReplicaListResponse>(TableReplicaListProc, list);
  EXPECT_TRUE(indexes.replicastatus(0).replicacaughtup());
  EXPECT_EQ(indexes.replicastatus(0).lastreplicatedputts(), putTs);
  const FidMsg index = indexes.replicas(0).siinfo().indexfid();
  EXPECT_EQ(cluster_.files().Stat(index)->subtype(), FSTKvIndexTable);

  const auto split = To<TabletSplitRequest>(TabletOf("k"));
  EXPECT_TRUE(Ask<TabletSplitResponse>(TabletSplitProc, split).regiontoosmall());
  ColumnFamilyDeleteRequest drop;
  drop.set_cfname("f");
  Administer<ColumnFamilyDeleteResponse>(ColumnFamilyDeleteProc, drop);
  Administer<ColumnFamilyCreateResponse>(ColumnFamilyCreateProc, family);
  EXPECT_EQ(tables_.FamilyId(table_, "f"), 2);
  EXPECT_EQ(Get("k"), "");
  cluster_.files().Remove("/t");
  EXPECT_EQ(Administer<TabletLookupResponse>(TabletLookupProc, lookup).status(), ESTALE);
  EXPECT_FALSE(cluster_.files().Stat(index));
}

}  // namespace
}  // namespace vorl::fs::standin
