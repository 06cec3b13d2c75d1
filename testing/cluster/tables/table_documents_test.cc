// What table servers do with the rows of JSON tables.
#include <gmock/gmock.h>

#include <random>

#include "testing/cluster/soak.h"
#include "testing/cluster/tables/table_servers_testing.h"

namespace vorl::fs::standin {
namespace {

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
      {2, Doc("+1-1 w+1=5"), "1(a=1 b={d=3})"},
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
  Ask<TabletCompactResponse>(TabletCompactProc, To<TabletCompactRequest>(TabletOf("k")));
  RowConstraint nothing = Columns(1, {});
  EXPECT_EQ(Get("k", nothing), "");
  nothing.set_readallcfs(true);
  EXPECT_EQ(Get("k", nothing), "1()");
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

// A document without stamps, and what a change makes of it.
struct PlainNode {
  enum Kind { Number, Map, Array };
  enum Action { Replace, Set, Change, Delete };

  Kind kind = Map;
  Action action = Replace;  // what a write does with this node
  int number = 0;
  // An array's children are named by their index, which has one digit.
  std::map<std::string, PlainNode> children = {};

  // In the documents that this makes, a name that stands for a map never stands for an array: a
  // change inside an array would remove a map of that name.
  static PlainNode Random(std::mt19937& random, Kind kind, Action action, int depth) {
    PlainNode node = {kind, action, static_cast<int>(random() % 100)};
    for (int i = 0; kind != Number && action != Delete && i < 3; ++i) {
      if (random() % 3 == 0) continue;
      const auto inner = static_cast<Action>(random() % 4);
      const Kind innerKind = depth == 0 || random() % 3 == 0 ? Number : i == 2 ? Array : Map;
      const bool isWhole = action == Replace || (inner == Change && innerKind == Number);
      node.children[std::string(1, (kind == Array ? '0' : 'a') + i)] =
          Random(random, innerKind, isWhole ? Replace : inner, depth - 1);
    }
    return node;
  }

  // Applies a write to this node. Returns false if nothing is left of it.
  bool Take(const PlainNode& write, bool exists) {
    if (write.action == Delete) return false;
    const bool fits = exists && kind == write.kind;
    if (write.action == Change && !fits) return exists && write.kind != Array;
    if (write.action == Replace || !fits) children.clear();
    kind = write.kind;
    number = write.number;
    for (const auto& [name, change] : write.children) {
      const bool had = children.count(name);
      if (!children[name].Take(change, had)) children.erase(name);
    }
    return true;
  }

  const char* Stamps() const {
    return action == Replace ? "+1-1" : action == Set ? "+1" : action == Change ? "~1" : "-1";
  }
  // Returns the node in the form that VersionText reads, or without `isWrite` as Get() shows it.
  std::string Text(bool isWrite) const {
    std::string text;
    for (const auto& [name, child] : children) {
      if (!text.empty()) text += ' ';
      if (isWrite || kind == Map) text += name + (isWrite ? child.Stamps() : "");
      if (isWrite && child.action == Delete) continue;
      if (isWrite || kind == Map) text += '=';
      text += child.kind == Number ? std::to_string(child.number)
              : child.kind == Map  ? '{' + child.Text(isWrite) + '}'
                                   : '[' + child.Text(isWrite) + ']';
    }
    return text;
  }
};

std::string Compressed(const std::string& doc, int codec) {
  Arena arena;
  return std::string(
      Document::CompressSerializedDoc(StringRef(std::string_view(doc)), codec, &arena).view());
}

TEST_F(TableServers, KeepDocumentsLikeAPlainTree) {
  constexpr int64_t Hour = 3'600'000;
  std::mt19937 random(SoakSeed());
  Make({.json = true});
  ColumnFamilyModifyRequest mortal;
  mortal.set_cfname("default");
  mortal.mutable_schfamily()->set_ttl(Hour + Hour / 2);
  Administer<ColumnFamilyModifyResponse>(ColumnFamilyModifyProc, mortal);
  std::map<std::string, PlainNode> model;
  std::map<std::string, int> hoursLeft;
  Soak soak(120);
  for (int step = 0;; ++step, Soak::Checked()) {
    const std::string key(1, 'a' + random() % 4);
    std::string text;
    const int choice = random() % 20;
    if (choice < 15) {
      const auto action = static_cast<PlainNode::Action>(choice < 4 ? choice : 1 + choice % 2);
      const PlainNode write = PlainNode::Random(random, PlainNode::Map, action, 2);
      text = write.Stamps() + (' ' + write.Text(true));
      const std::string doc = Doc(text);
      const RowBatch batch =
          RowBatch().Put(key, {{1, random() % 2 ? doc : Compressed(doc, 1 + random() % 3)}});
      ASSERT_TRUE(random() % 2 ? Put(batch).rowstatus(0) == 0 : Update(batch, "") == "0 0 0");
      const bool had = model.count(key);
      if (!model[key].Take(write, had)) model.erase(key);
      hoursLeft[key] = 2;
    } else if (choice == 15) {
      Put(RowBatch().Delete(key, 0));
      model.erase(key);
    } else if (choice == 16) {
      tables_.AdvanceClock(Hour);
      for (auto& [other, hours] : hoursLeft) {
        if (--hours == 0) model.erase(other);
      }
    } else {
      if (!soak.Next()) break;
      Reshape(key, step);
    }

    std::string expected;
    for (const auto& [other, doc] : model) expected += other + ":1(" + doc.Text(false) + ") ";
    ASSERT_EQ(Scan(random() % 400), expected) << step << ": " << key << ' ' << text;
    PlainNode projected = model.count(key) ? model[key] : PlainNode();
    projected.children.erase("b");
    ASSERT_EQ(Get(key, Columns(1, {"c", "a"})),
              projected.children.empty() ? "" : "1(" + projected.Text(false) + ')')
        << step;
  }
}

TEST_F(TableServers, KeepACompressedBodyUntilItIsChanged) {
  Make({.json = true});
  std::string text = "+1-1 a+1=[0+1=7 1+1=8]";
  for (int i = 100; i < 400; ++i) text += " f" + std::to_string(i) + "+1=1";
  const std::string plain = Doc(text), small = Compressed(plain, FCT_ZLIB);
  ASSERT_LT(small.size(), plain.size());
  for (int i = 0; i < 2; ++i) Put(RowBatch().Put("k", {{1, small}}));
  EXPECT_TRUE(tables_.Get(table_, "k")["default"].ends_with(small.substr(2)));
  EXPECT_EQ(Get("k", Columns(1, {"f399", "a[1]"})), "1(a=[8] f399=1)");

  std::string damaged = small;
  damaged[damaged.size() / 2] ^= 0x55;
  for (const std::string& bad : {damaged, small + 'x', small.substr(0, small.size() - 1)}) {
    EXPECT_EQ(Put(RowBatch().Put("k", {{1, bad}})).rowstatus(0), EINVAL);
  }
  Put(RowBatch().Put("k", {{1, Doc("~1 f100+1=2")}}));
  EXPECT_EQ(Get("k", Columns(1, {"f100", "f399"})), "1(f100=2 f399=1)");
}

TEST_F(TableServers, RefuseFieldsThatAreOutOfOrder) {
  Make({.json = true});
  for (const char* text : {"+1-1 a+1=1 b+1=2", "+1 m+1={a+1=1 b+1=2}", "~1 a+1=1 b-1"}) {
    std::string doc = Doc(text);
    doc[doc.rfind('b')] = 'a';
    EXPECT_EQ(Put(RowBatch().Put("k", {{1, doc}})).rowstatus(0), EINVAL) << text;
  }
}

TEST_F(TableServers, KeepTheKeysOfArrayElements) {
  Make({.json = true});
  Arena arena;
  // Makes a write to the only element of "a". The element gets this key.
  const auto write = [&](const char* text, const ArrayIndexDescriptor& key, TimeAndUniq row = {}) {
    Document* doc = VersionText::Read(text, &arena);
    doc->SetRowTs(row);
    *doc->getArrayDoc(StringRef("a", 1))->GetKeyValueAtIndex(0)->GetArrayIndexDescriptor() = key;
    return RowBatch().Put("k", {{1, Serialize(doc, false)}});
  };
  const auto fresh = ArrayIndexDescriptor::AssociativeFromIndex(0);
  // Sends the writes in one request, so that their stamps differ only in the uniquifier.
  const auto together = [&](std::initializer_list<RowBatch> writes) {
    RowBatch all;
    for (const RowBatch& one : writes) all.rows.MergeFrom(one.rows), all.payload += one.payload;
    EXPECT_THAT(Put(all).rowstatus(), testing::Each(0));
  };
  together({write("+1-1 a+1=[0+1=1]", fresh), write("~1 a~1=[0+1=2]", fresh),
            write("~1 a~1=[0+1=3]", fresh)});
  EXPECT_EQ(Get("k"), "1(a=[1 2 3])");

  const std::string stored = tables_.Get(table_, "k")["default"];
  Document* read = ParseDocument(stored, true, &arena);
  const auto keyOf = [&](int i) {
    return *read->getArrayDoc(StringRef("a", 1))->GetKeyValueAtIndex(i)->GetArrayIndexDescriptor();
  };
  tables_.AdvanceClock(1000);
  together({write("~1 a~1=[0+1=6]", keyOf(1), read->GetRowTs()), write("~1 a~1=[0-1]", keyOf(0)),
            write("~1 a~1=[0+1=7]", keyOf(2), read->GetRowTs())});
  EXPECT_EQ(Get("k"), "1(a=[6 7])");

  // A document that was read wins over later changes when it is put back.
  Put(RowBatch().Put("k", {{1, stored}}));
  EXPECT_EQ(Get("k"), "1(a=[1 2 3])");
  together({RowBatch().Put("k", {{1, Serialize(read, false)}}), write("~1 a~1=[0-1]", keyOf(1))});
  EXPECT_EQ(Get("k"), "1(a=[1 3])");
}

TEST_F(TableServers, StampAboveWhatCameFromAnotherTablet) {
  Make({.json = true});
  tables_.AdvanceClock(-3'600'000);  // the clock never goes back, so it stands still
  const auto set = [&](const char* text) { Put(RowBatch().Put("k", {{1, Doc(text)}})); };
  set("+1-1 a+1=9");
  set("~1 a+1=8");
  tables_.Move(table_, "k");
  set("~1 a+1=1");
  EXPECT_EQ(Get("k"), "1(a=1)");
}

TEST_F(TableServers, NumberFieldsAsTheyWereInserted) {
  TableOptions ordered = {.json = true};
  ordered.attr.set_insertionorder(true);
  Make(ordered);
  for (const char* text : {"+1-1 z+1=1", "~1 a+1=2"}) Put(RowBatch().Put("k", {{1, Doc(text)}}));
  Arena arena;
  const std::string stored = tables_.Get(table_, "k")["default"];
  EXPECT_EQ(*ParseDocument(stored, true, &arena)->GetKeyValueAtOrderIndex(0)->GetKey(), 'z');
}

FilterMsg Envelope(const char* id, const google::protobuf::MessageLite& state) {
  FilterMsg filter;
  filter.set_id(id);
  filter.set_serializedstate(state.SerializeAsString());
  return filter;
}

template <class State>
FilterMsg Comparing(const char* id, State state, CompareOpProto op, const char* comparator,
                    const google::protobuf::MessageLite& operand,
                    ComparatorModeProto mode = CMP_VALUE) {
  FilterComparatorProto* comparison = state.mutable_filtercomparator();
  comparison->set_compareop(op);
  comparison->set_comparatormode(mode);
  comparison->mutable_comparator()->set_name(comparator);
  comparison->mutable_comparator()->set_serializedcomparator(operand.SerializeAsString());
  return Envelope(id, state);
}

FilterMsg Exists(bool wanted) {
  return Comparing("469dbd04", RowFilterProto(), wanted ? NOT_EQUAL : EQUAL, NullComparator,
                   NullComparatorProto());
}

FilterMsg KeyMatches(CompareOpProto op, const char* pattern, int flags = 0) {
  RegexStringComparatorProto regex;
  regex.set_pattern(pattern);
  regex.set_isutf8(true);
  regex.set_patternflags(flags);
  return Comparing("469dbd04", RowFilterProto(), op, "e2d7ba40", regex);
}

FilterMsg Both(FilterListProto::OperatorProto how, const FilterMsg& a, const FilterMsg& b) {
  FilterListProto list;
  list.set_operator_(how);
  *list.add_filters() = a;
  *list.add_filters() = b;
  return Envelope("a42ebf64", list);
}

class Conditions : public TableServers {
 protected:
  static FilterMsg Field(int family, const char* path, CompareOpProto op, const std::string& value,
                         ComparatorModeProto mode = CMP_UNKNOWN) {
    ConditionFilterProto field;
    field.set_familyid(family);
    field.set_fieldpath(path);
    BinaryComparatorProto operand;
    operand.set_comparable(Doc("+1 X+1=" + value));
    return Comparing("8cbdcd12", field, op, "45a94888", operand, mode);
  }
};

TEST_F(Conditions, GuardUpdates) {
  const auto update = [&](const std::string& doc, const FilterMsg& filter) {
    const std::string condition = filter.SerializeAsString();
    return Update(RowBatch().Put("k", {{1, Doc(doc)}}, condition), condition);
  };
  const FilterMsg below = Field(1, "a", LESS, "2");
  const FilterMsg either = Both(FilterListProto::MUST_PASS_ONE, below, Exists(false));
  Make({.json = true});
  EXPECT_EQ(update("+1-1 a+1=1", below), "0 1 22");
  EXPECT_EQ(update("+1-1 a+1=1", Exists(true)), "0 1 22");
  EXPECT_EQ(update("+1-1 a+1=1", either), "0 0 0");
  EXPECT_EQ(update("+1-1 a+1=7", Exists(false)), "0 1 22");
  EXPECT_EQ(update("~1 a+1=2", either), "0 0 0");
  EXPECT_EQ(update("~1 a+1=3", either), "0 1 22");

  const std::string exists = Exists(true).SerializeAsString();
  const RowBatch erase = RowBatch().Delete("k", 0, "records" + exists);
  RowBatch damaged = erase;
  damaged.payload.back() ^= 1;
  EXPECT_EQ(Update(damaged, exists), "0 0 22");
  EXPECT_EQ(Update(RowBatch().Delete("k", 0), exists), "0 0 22");
  tables_.Inject(table_, {.status = EAGAIN});
  auto twice = To<UpdateAndGetRequest>(TabletOf("k"));
  *twice.add_rows()->mutable_mutations() = erase.rows;
  twice.mutable_rows(0)->set_filtermsglength(exists.size());
  *twice.add_rows() = twice.rows(0);
  const auto postponed =
      Ask<UpdateAndGetResponse>(JsonUpdateAndGetProc, twice, erase.payload + erase.payload);
  for (const int row : {0, 1}) {
    EXPECT_EQ(postponed.rows().at(row).conditionstatus(), 0);
    EXPECT_EQ(postponed.rows().at(row).updatestatus(), EAGAIN);
  }
  EXPECT_EQ(Get("k"), "1(a=2)");
  EXPECT_EQ(Update(erase, exists), "0 0 0");
  EXPECT_EQ(Get("k"), "");
}

TEST_F(Conditions, ChooseTheRowsOfAScan) {
  Make({.families = {{.name = "g", .jsonPath = "g"}}, .splitKeys = {"b"}, .json = true});
  Put(RowBatch().Put("a", {{1, Doc("+1-1 n+1=1 v+1={s+1=9}")}}));
  Put(RowBatch().Put("b", {{1, Doc("+1-1 n+1=text")}, {2, Doc("+1-1 v+1={s+1=5}")}}));
  Put(RowBatch().Put("bc", {{1, Doc("+1-1 n+1=[0+1=3 1+1=4]")}}));
  const std::string a = "a:1(n=1 v={s=9}) ", b = "b:1(n=?)2(v={s=5}) ", c = "bc:1(n=[3 4]) ";
  const FilterMsg unknown = Envelope("17544506", NullComparatorProto());
  const struct {
    const char* what;
    FilterMsg filter;
    std::string rows;
  } cases[] = {
      {"exists", Exists(true), a + b + c},
      {"doesn't exist", Exists(false), ""},
      {"pattern", KeyMatches(EQUAL, "c"), c},
      {"one pattern, not the other",
       Both(FilterListProto::MUST_PASS_ALL, KeyMatches(NOT_EQUAL, "c$"), KeyMatches(EQUAL, "^b")),
       b},
      {"union",
       Both(FilterListProto::MUST_PASS_ONE, KeyMatches(EQUAL, "a"), KeyMatches(EQUAL, "c")), a + c},
      {"in its own family", Field(2, "v.s", GREATER_OR_EQUAL, "5"), b},
      {"only what can be compared", Field(1, "n", NOT_EQUAL, "7"), a},
      {"text", Field(1, "n", GREATER, "tex"), b},
      {"an element", Field(1, "n[1]", EQUAL, "4"), c},
      {"a missing field", Field(1, "none", NOT_EQUAL, "7"), ""},
      {"an unknown family", Field(3, "n", EQUAL, "1"), "22"},
      {"a malformed path", Field(1, "n..n", EQUAL, "1"), "22"},
      {"a size", Field(1, "n", EQUAL, "1", CMP_SIZE), "22"},
      {"a pattern's order", KeyMatches(LESS, "c"), "22"},
      {"a pattern's flags", KeyMatches(EQUAL, "C", 2), "22"},
      {"an unknown filter", unknown, "22"},
      {"in a list", Both(FilterListProto::MUST_PASS_ONE, Exists(true), unknown), "22"},
  };
  for (const auto& one : cases) {
    for (const uint32_t budget : {1, 9999})
      EXPECT_EQ(Scan(budget, one.filter), one.rows) << one.what;
  }
}

}  // namespace
}  // namespace vorl::fs::standin
