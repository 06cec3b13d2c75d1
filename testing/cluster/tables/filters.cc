/*
 * Builds filters from their messages and runs them over rows. Filter::Make hands the message to
 * MakeAny, which looks up a maker by the message's id; the makers of wrappers and lists call
 * MakeAny again for what they hold, so the result is a tree. Passes accepts or refuses a row and
 * also lowers the marks of its cells, one mark for each cell. Sent tells the tree that the last
 * row went out, which is what page filters count. Save turns a filter back into a message, with
 * its progress where the message has room for it, so that Make can carry on from there.
 */
#include "testing/cluster/tables/filters.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <string>
#include <utility>

#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs::standin {
namespace {

// Makers call each other recursively, so this bounds the depth of the stack. The outermost filter
// is at level 1.
constexpr int MaxLevels = 1000;
// These ids have names because Save writes them as well. The ids of stateless filters occur only
// in the table in MakeAny, since such filters give back the message they came with.
constexpr char ListId[] = "a42ebf64", SkipId[] = "f3df8d05", WhileId[] = "a96ebe5a",
               PageId[] = "36affe15", StopId[] = "e73dbdb8", FuzzyId[] = "d5cd0f36",
               PrefixId[] = "e560ec58";

using Row = Filter::Row;
using Marks = Filter::Marks;
using FilterPtr = std::unique_ptr<Filter>;
// All that a filter without a state consists of. Null if the filter's message makes no sense.
using Test = std::function<bool(const Row&, Marks*)>;

FilterMsg Envelope(const char* id, const google::protobuf::MessageLite& state) {
  FilterMsg message;
  message.set_id(id);
  message.set_serializedstate(state.SerializeAsString());
  return message;
}

class Stateless : public Filter {
 public:
  Stateless(FilterMsg message, Test test) : message_(std::move(message)), test_(std::move(test)) {}
  bool Passes(const Row& row, Marks* marks) override { return test_(row, marks); }
  FilterMsg Save() const override { return message_; }

 private:
  const FilterMsg message_;
  const Test test_;
};

// Filters on keys that know when no later key can pass.

bool Admits(const PrefixFilterProto& filter, std::string_view key) {
  return key.starts_with(filter.prefix());
}
bool IsBeyond(const PrefixFilterProto& filter, std::string_view key) {
  // Relies on rows coming in ascending order of their keys. With the prefix "ab", the key "ac" is
  // beyond, "abz" is cut to "ab" and isn't, and "a" sorts before the prefix, so matches may still
  // follow.
  return key.substr(0, filter.prefix().size()) > filter.prefix();
}

bool IsBeyond(const InclusiveStopFilterProto& filter, std::string_view key) {
  // The stop key itself isn't beyond, which makes the stop inclusive. Without a stop key the
  // filter never ends.
  return filter.has_stoprowkey() && key > filter.stoprowkey();
}
bool Admits(const InclusiveStopFilterProto&, std::string_view) {
  // Bounded::Passes has asked IsBeyond already, and that is the whole condition here.
  return true;
}

// Returns the fuzzy key with `filler`'s bytes at the places where any byte will do. Once `filler`
// has ended, these places get 0xff.
std::string Filled(const BytesBytesPairProto& fuzzy, std::string_view filler) {
  std::string key = fuzzy.first();
  for (size_t i = 0; i < key.size(); ++i) {
    // A byte other than 0 in the second string marks a place where any byte will do. The two
    // strings must have the same length, which MakeBounded checks.
    if (fuzzy.second()[i] != 0) key[i] = i < filler.size() ? filler[i] : '\xff';
  }
  return key;
}
bool Admits(const FuzzyRowFilterProto& filter, std::string_view key) {
  // Filling in the key's own bytes makes the free places match by themselves, so only the fixed
  // ones decide. A key shorter than the fuzzy key fails, since it can't start with something
  // longer than itself.
  return std::any_of(filter.fuzzykeysdata().begin(), filter.fuzzykeysdata().end(),
                     [&](const auto& fuzzy) { return key.starts_with(Filled(fuzzy, key)); });
}
bool IsBeyond(const FuzzyRowFilterProto& filter, std::string_view key) {
  // With 0xff at its free places, a fuzzy key becomes the greatest one it can match. If "a" is
  // fixed and one free byte follows, "az" isn't beyond but "b" is. The filter ends only when the
  // key is past all the fuzzy keys, and at once if there are none.
  return std::all_of(
      filter.fuzzykeysdata().begin(), filter.fuzzykeysdata().end(),
      [&](const auto& fuzzy) { return key.substr(0, fuzzy.first().size()) > Filled(fuzzy, {}); });
}

// Runs any state that has overloads of Admits and IsBeyond. Once a key lies beyond, `done_` stays
// set and no later row passes.
template <class State>
class Bounded : public Filter {
 public:
  Bounded(const char* id, const State& state) : id_(id), state_(state) {
    if constexpr (HasDone) done_ = state.done();
  }
  bool Passes(const Row& row, Marks*) override {
    // Asked before looking at whether the row exists, so even the key of a missing row can end the
    // filter.
    done_ |= IsBeyond(state_, row.key);
    return !done_ && row.exists() && Admits(state_, row.key);
  }
  bool IsDone() const override { return done_; }
  FilterMsg Save() const override {
    State state = state_;
    if constexpr (HasDone) state.set_done(done_);
    return Envelope(id_, state);
  }

 private:
  // Some messages have a field for the end and some don't. For those without it, a restored filter
  // starts as not done and finds out again from the next key that is beyond.
  static constexpr bool HasDone = requires(State state) { state.done(); };
  // Only the pointer is kept, so the id has to be a constant that outlives the filter.
  const char* const id_;
  const State state_;
  bool done_ = false;
};

// Counts rows in Sent and not in Passes, because a row that passes here may still be refused by
// another filter. The count lives in the message itself, so Save carries it over: with a page size
// of 3 and one row sent, the restored filter lets two more through.
class Page : public Filter {
 public:
  explicit Page(const PageFilterProto& state) : state_(state) {}
  bool Passes(const Row& row, Marks*) override { return row.exists() && !IsDone(); }
  void Sent() override {
    if (!IsDone()) state_.set_rowsaccepted(state_.rowsaccepted() + 1);
  }
  bool IsDone() const override { return state_.rowsaccepted() >= state_.pagesize(); }
  FilterMsg Save() const override { return Envelope(PageId, state_); }

 private:
  PageFilterProto state_;
};

// The filters SKIP and WHILE, with which a row passes as a whole or not at all.
class Wrapper : public Filter {
 public:
  Wrapper(FilterPtr inner, bool ends) : inner_(std::move(inner)), ends_(ends) {}
  bool Passes(const Row& row, Marks* marks) override {
    if (ended_) return false;
    // Cells that were dropped before this filter ran must not count against the row. If one of
    // five cells is dropped already and the inner filter drops another, the count goes from 1 to 2
    // and the whole row fails.
    const auto dropped = std::count(marks->begin(), marks->end(), Drop);
    const bool passes =
        inner_->Passes(row, marks) && std::count(marks->begin(), marks->end(), Drop) == dropped;
    // Only WHILE ends at its first refused row. SKIP leaves `ended_` false and goes on to the next
    // one.
    ended_ = ends_ && !passes;
    return passes;
  }
  void Sent() override { inner_->Sent(); }
  bool IsDone() const override { return ended_ || inner_->IsDone(); }
  FilterMsg Save() const override {
    SkipFilterProto state;  // the message of WHILE has the same field
    // A WHILE filter's message has no field that says that the filter has ended. A page filter for
    // no rows stands for that.
    *state.mutable_filter() = ended_ ? Envelope(PageId, PageFilterProto()) : inner_->Save();
    return Envelope(ends_ ? WhileId : SkipId, state);
  }

 private:
  const FilterPtr inner_;
  const bool ends_;
  bool ended_ = false;
};

// Several filters as one. Each sees every row, so that each learns when it is done.
class List : public Filter {
 public:
  List(bool all, std::vector<FilterPtr> members)
      : all_(all), members_(std::move(members)), passed_(members_.size()) {}

  bool Passes(const Row& row, Marks* marks) override {
    // A list without members lets every existing row pass and leaves the marks alone.
    if (members_.empty()) return row.exists();
    // Collects the union for a list of which one member has to pass. Each member starts from the
    // same marks, and a cell stays if any passing member keeps it: if one drops the first cell and
    // another the second, both stay. Where members keep a cell differently, the greater mark wins,
    // so the order of the values in Mark matters.
    Marks either(marks->size(), Drop);
    for (size_t i = 0; i < members_.size(); ++i) {
      Marks own = *marks;
      passed_[i] = members_[i]->Passes(row, &own);
      if (!passed_[i]) continue;
      for (size_t j = 0; j < own.size(); ++j) either[j] = std::max(either[j], own[j]);
      // If all have to pass, the next member sees only what this one has left, so the order of
      // members matters to filters that count cells.
      if (all_) marks->swap(own);
    }
    if (!all_) marks->swap(either);
    const size_t passed = std::count(passed_.begin(), passed_.end(), true);
    return all_ ? passed == members_.size() : passed > 0;
  }
  void Sent() override {
    for (size_t i = 0; i < members_.size(); ++i) {
      // A member that refused the row must not count it, even though the list let it pass through
      // another member. This reads the results of the last Passes, so Sent has to come before the
      // next row is tested.
      if (passed_[i]) members_[i]->Sent();
    }
  }
  bool IsDone() const override {
    const size_t done = std::count_if(members_.begin(), members_.end(),
                                      [](const FilterPtr& member) { return member->IsDone(); });
    // One finished member ends a list in which all must pass; otherwise all members have to be
    // finished. The check for more than 0 keeps an empty list from being done, as 0 would equal
    // its size.
    return done > 0 && (all_ || done == members_.size());
  }
  FilterMsg Save() const override {
    FilterListProto state;
    state.set_operator_(all_ ? FilterListProto::MUST_PASS_ALL : FilterListProto::MUST_PASS_ONE);
    for (const FilterPtr& member : members_) *state.add_filters() = member->Save();
    return Envelope(ListId, state);
  }

 private:
  const bool all_;
  const std::vector<FilterPtr> members_;
  std::vector<bool> passed_;  // which members have passed the last row
};

// Drops the cells for which `keeps` returns false. Asks only about cells that are left, in their
// order. Returns whether it has kept any.
template <class Keeps>
bool Sift(const Row& row, Marks* marks, Keeps keeps) {
  bool any = false;
  for (size_t i = 0; i < marks->size(); ++i) {
    // Skipping dropped cells keeps filters that count from counting what an earlier filter has
    // removed.
    if ((*marks)[i] == Filter::Drop) continue;
    const bool kept = keeps(row.cells[i]);
    if (!kept) (*marks)[i] = Filter::Drop;
    any |= kept;
  }
  return any;
}

// Makes a test out of `keeps`. Each row gets a copy of `keeps`, so that it may count cells.
template <class Keeps>
Test EachCell(Keeps keeps) {
  return [keeps](const Row& row, Marks* marks) { return Sift(row, marks, keeps); };
}

// `part` picks the bytes to compare from a cell. It returns a view, so they must belong to the
// cell or its family and not to a temporary.
Test Comparing(const FilterComparatorProto& comparison, std::string_view (*part)(const Cell&)) {
  const BytesTest test = MakeBytesTest(comparison);
  if (!test) return nullptr;
  return [=](const Row& row, Marks* marks) {
    return Sift(row, marks, [&](const Cell& cell) { return test(part(cell)); });
  };
}

// Keeps the cells of `limit` columns after skipping `offset` of them. Neighbouring cells of one
// column share a number, and the first column is 0: with offset 1 and limit 2, columns 1 and 2
// stay, with all their cells that are left.
Test Columns(int64_t offset, int64_t limit) {
  if (offset < 0 || limit < 0) return nullptr;
  const Cell* last = nullptr;
  int64_t column = -1;
  return EachCell([=](const Cell& cell) mutable {
    if (!last || !IsSameColumn(cell, *last)) ++column;
    last = &cell;
    return column >= offset && column < offset + limit;
  });
}

template <class State>
bool IsNamed(const State& filter, const Cell& cell) {
  return cell.family->name() == filter.columnfamily() && cell.qualifier == filter.columnqualifier();
}

Test SingleColumn(const SingleColumnValueFilterProto& filter, bool excludes) {
  const BytesTest test = MakeBytesTest(filter.filtercomparator());
  if (!test) return nullptr;
  // A message without this field means the same as one that sets it to true.
  const bool latestOnly = !filter.has_latestversiononly() || filter.latestversiononly();
  return [=](const Row& row, Marks* marks) {
    bool found = false, matches = false;
    for (const Cell& cell : row.cells) {
      // Looks at all cells of the row, including those that earlier filters dropped. With
      // `latestOnly`, the first cell of the column decides alone; otherwise one matching cell
      // among them is enough.
      if (!IsNamed(filter, cell) || (found && latestOnly)) continue;
      found = true;
      matches |= test(cell.value);
    }
    if (found ? !matches : filter.filterifmissing()) return false;
    // If the tested column is excluded and nothing else is left, Sift returns false and the row
    // doesn't pass, although its value matched.
    return Sift(row, marks, [&](const Cell& cell) { return !excludes || !IsNamed(filter, cell); });
  };
}

Test TestOf(const SingleColumnValueFilterProto& filter) {
  return SingleColumn(filter, false);
}
Test TestOf(const SingleColumnValueExcludeFilterProto& filter) {
  return SingleColumn(filter.singlecolumnvaluefilter(), true);
}

Test TestOf(const DependentColumnFilterProto& filter) {
  BytesTest test = [](std::string_view) { return true; };
  // A comparator without a name means that there is no condition on the value, so each cell of the
  // column counts.
  if (!filter.filtercomparator().comparator().name().empty()) {
    test = MakeBytesTest(filter.filtercomparator());
  }
  if (!test) return nullptr;
  return [=](const Row& row, Marks* marks) {
    // The timestamps have to be complete before any cell is judged, since a cell may come before
    // the column it depends on. If the named column has a matching cell at 5 only, cells of other
    // columns at 5 stay and those at 7 go.
    std::set<int64_t> times;
    for (const Cell& cell : row.cells) {
      if (IsNamed(filter, cell) && test(cell.value)) times.insert(cell.timestamp);
    }
    return Sift(row, marks, [&](const Cell& cell) {
      return times.count(cell.timestamp) &&
             !(filter.dropdependentcolumn() && IsNamed(filter, cell));
    });
  };
}

Test TestOf(const RowFilterProto& filter) {
  const FilterComparatorProto& comparison = filter.filtercomparator();
  const BytesTest test = MakeBytesTest(comparison);
  if (!test) return nullptr;
  // The null comparator with EQUAL asks for a row that doesn't exist. Its test is false for any
  // stored key, so this filter passes for missing rows alone.
  const bool ifMissing =
      comparison.comparator().name() == NullComparator && comparison.compareop() == EQUAL;
  return [=](const Row& row, Marks*) { return row.exists() ? test(row.key) : ifMissing; };
}

Test TestOf(const RandomRowFilterProto& filter) {
  return [chance = filter.chance()](const Row& row, Marks*) {
    // The generator yields 32 bits, and dividing by 2^32 gives a number from 0 up to but not
    // including 1. So a chance of 0 passes no row and a chance of 1 passes every existing one.
    // Each thread has its own generator and needs no lock.
    thread_local std::mt19937 random{std::random_device()()};
    return row.exists() && random() / 4294967296.0 < chance;
  };
}

Test TestOf(const FamilyFilterProto& filter) {
  return Comparing(filter.filtercomparator(),
                   [](const Cell& cell) { return std::string_view(cell.family->name()); });
}
Test TestOf(const QualifierFilterProto& filter) {
  return Comparing(filter.filtercomparator(), [](const Cell& cell) { return cell.qualifier; });
}
Test TestOf(const ValueFilterProto& filter) {
  return Comparing(filter.filtercomparator(), [](const Cell& cell) { return cell.value; });
}

Test TestOf(const ColumnPrefixFilterProto& filter) {
  return EachCell([=](const Cell& cell) { return cell.qualifier.starts_with(filter.prefix()); });
}
Test TestOf(const MultipleColumnPrefixFilterProto& filter) {
  return EachCell([=](const Cell& cell) {
    return std::any_of(
        filter.sortedprefixes().begin(), filter.sortedprefixes().end(),
        [&](const std::string& prefix) { return cell.qualifier.starts_with(prefix); });
  });
}
Test TestOf(const ColumnRangeFilterProto& filter) {
  return EachCell([=](const Cell& cell) {
    // An empty bound is open, so its result is set as if the qualifier lay strictly inside. From
    // "b" inclusive to "d" exclusive, "b" gives 0 for `low` and stays, while "d" gives 0 for
    // `high` and goes.
    const int low = filter.mincolumn().empty() ? 1 : cell.qualifier.compare(filter.mincolumn());
    const int high = filter.maxcolumn().empty() ? -1 : cell.qualifier.compare(filter.maxcolumn());
    return (low > 0 || (low == 0 && filter.mincolumninclusive())) &&
           (high < 0 || (high == 0 && filter.maxcolumninclusive()));
  });
}
Test TestOf(const ColumnCountGetFilterProto& filter) {
  return Columns(0, filter.limit());
}
Test TestOf(const ColumnPaginationFilterProto& filter) {
  return Columns(filter.offset(), filter.limit());
}
Test TestOf(const FirstKeyOnlyFilterProto&) {
  // Keeps the first cell that is still left, which needn't be the first of the row.
  return EachCell([isFirst = true](const Cell&) mutable { return std::exchange(isFirst, false); });
}
Test TestOf(const FirstKeyValueMatchingQualifiersFilterProto& filter) {
  return EachCell([filter, met = false](const Cell& cell) mutable {
    const auto& names = filter.qualifiers();
    // exchange returns the old value, so the cell that matches is itself still kept. With "b"
    // listed, cells "a" and "b" stay and "c" goes.
    return !std::exchange(met, met || std::count(names.begin(), names.end(), cell.qualifier) > 0);
  });
}
Test TestOf(const TimestampsFilterProto& filter) {
  return EachCell([=](const Cell& cell) {
    return std::count(filter.timestamps().begin(), filter.timestamps().end(), cell.timestamp) > 0;
  });
}
Test TestOf(const KeyOnlyFilterProto& filter) {
  const Filter::Mark kept = filter.lenasval() ? Filter::KeepLength : Filter::KeepKey;
  return [kept](const Row& row, Marks* marks) {
    // A dropped cell must keep its mark, or this filter would bring it back.
    for (Filter::Mark& mark : *marks) mark = mark == Filter::Drop ? mark : kept;
    return row.exists();
  };
}

Test TestOf(const ConditionFilterProto& filter) {
  const ValueTest test = MakeValueTest(filter.filtercomparator());
  const std::string& path = filter.fieldpath();
  if (!test || !JsonFieldNameParser::IsValid(path.data(), path.size())) return nullptr;
  // Only the document of the one family is parsed, anew for each row. A missing family or field
  // fails the row whatever the operator, NOT_EQUAL included.
  return [test, path, id = filter.familyid()](const Row& row, Marks*) {
    for (const FamilyBytes& family : row.documents) {
      if (family.id != id) continue;
      Arena arena;
      const Document* doc = ParseDocument(family.bytes, true, &arena);
      const DocKeyValue* field = doc ? doc->GetKeyValueAtPath(path.data(), path.size()) : nullptr;
      return field && test(*field->GetValue());
    }
    return false;
  };
}

// Returns null for a filter that is to be refused. May take the message apart.
using Maker = FilterPtr (*)(FilterMsg* message, const Schema& schema, int level);

FilterPtr MakeAny(FilterMsg* message, const Schema& schema, int level);

template <class State>
FilterPtr MakeStateless(FilterMsg* message, const Schema& schema, int) {
  State state;
  if (!state.ParseFromString(message->serializedstate())) return nullptr;
  // Only states that name a family by its id are checked against the schema.
  if constexpr (requires { state.familyid(); }) {
    if (!schema.Family(state.familyid())) return nullptr;
  }
  // The overload for State picks the test. Tests capture copies of what they need, as `state` ends
  // with this function. The message keeps its bytes, because Save returns it unchanged.
  Test test = TestOf(state);
  return test ? std::make_unique<Stateless>(std::move(*message), std::move(test)) : nullptr;
}

template <class State, const char* Id>
FilterPtr MakeBounded(FilterMsg* message, const Schema&, int) {
  State state;
  if (!state.ParseFromString(message->serializedstate())) return nullptr;
  if constexpr (requires { state.fuzzykeysdata(); }) {
    for (const BytesBytesPairProto& fuzzy : state.fuzzykeysdata()) {
      // Filled reads the second string at each position of the first.
      if (fuzzy.first().size() != fuzzy.second().size()) return nullptr;
    }
  }
  return std::make_unique<Bounded<State>>(Id, state);
}

FilterPtr MakePage(FilterMsg* message, const Schema&, int) {
  PageFilterProto state;
  if (!state.ParseFromString(message->serializedstate())) return nullptr;
  return std::make_unique<Page>(state);
}

// Parses a filter's state and frees its bytes. Otherwise each level of filters would hold a copy of
// all levels below it.
bool Unpack(FilterMsg* message, google::protobuf::MessageLite* state) {
  // Moving the bytes out leaves the id in place, which MakeWrapper still reads afterwards.
  const std::string bytes = std::move(*message->mutable_serializedstate());
  return state->ParseFromString(bytes);
}

FilterPtr MakeWrapper(FilterMsg* message, const Schema& schema, int level) {
  SkipFilterProto state;
  if (!Unpack(message, &state)) return nullptr;
  FilterPtr inner = MakeAny(state.mutable_filter(), schema, level + 1);
  return inner ? std::make_unique<Wrapper>(std::move(inner), message->id() == WhileId) : nullptr;
}

FilterPtr MakeList(FilterMsg* message, const Schema& schema, int level) {
  FilterListProto state;
  if (!Unpack(message, &state)) return nullptr;
  std::vector<FilterPtr> members;
  for (FilterMsg& member : *state.mutable_filters()) {
    // One refused member refuses the whole list, as leaving it out would change which rows pass.
    if (!members.emplace_back(MakeAny(&member, schema, level + 1))) return nullptr;
  }
  return std::make_unique<List>(state.operator_() == FilterListProto::MUST_PASS_ALL,
                                std::move(members));
}

FilterPtr MakeAny(FilterMsg* message, const Schema& schema, int level) {
  // Says which tables a filter can be used on. Nested filters come through MakeAny too, so the
  // rule holds at every level.
  enum Tables { Any, Binary, Json };
  static const std::map<std::string_view, std::pair<Tables, Maker>> kinds = {
      {ListId, {Any, MakeList}},
      {SkipId, {Any, MakeWrapper}},
      {WhileId, {Any, MakeWrapper}},
      {PageId, {Any, MakePage}},
      {PrefixId, {Any, MakeBounded<PrefixFilterProto, PrefixId>}},
      {StopId, {Any, MakeBounded<InclusiveStopFilterProto, StopId>}},
      {FuzzyId, {Any, MakeBounded<FuzzyRowFilterProto, FuzzyId>}},
      {"469dbd04", {Any, MakeStateless<RowFilterProto>}},
      {"69918e01", {Any, MakeStateless<RandomRowFilterProto>}},
      {"8cbdcd12", {Json, MakeStateless<ConditionFilterProto>}},
      {"80e32faa", {Binary, MakeStateless<FamilyFilterProto>}},
      {"e56c8254", {Binary, MakeStateless<QualifierFilterProto>}},
      {"9c81c84e", {Binary, MakeStateless<ColumnPrefixFilterProto>}},
      {"4705b87e", {Binary, MakeStateless<MultipleColumnPrefixFilterProto>}},
      {"1aad36f1", {Binary, MakeStateless<ColumnRangeFilterProto>}},
      {"186c38c3", {Binary, MakeStateless<ColumnCountGetFilterProto>}},
      {"8285f556", {Binary, MakeStateless<ColumnPaginationFilterProto>}},
      {"f1482e61", {Binary, MakeStateless<FirstKeyOnlyFilterProto>}},
      {"27a7bb52", {Binary, MakeStateless<FirstKeyValueMatchingQualifiersFilterProto>}},
      {"be2b7415", {Binary, MakeStateless<KeyOnlyFilterProto>}},
      {"f97998a3", {Binary, MakeStateless<TimestampsFilterProto>}},
      {"ac0ecadb", {Binary, MakeStateless<ValueFilterProto>}},
      {"3d83d73d", {Binary, MakeStateless<SingleColumnValueFilterProto>}},
      {"8f3d668d", {Binary, MakeStateless<SingleColumnValueExcludeFilterProto>}},
      {"1327171f", {Binary, MakeStateless<DependentColumnFilterProto>}},
  };
  const auto kind = kinds.find(message->id());
  // Checked before the maker runs, so that nesting stops here and goes no deeper.
  if (level > MaxLevels || kind == kinds.end()) return nullptr;
  if (kind->second.first == (schema.attr.json() ? Binary : Json)) return nullptr;
  return kind->second.second(message, schema, level);
}

}  // namespace

int Filter::Make(const FilterMsg& message, const Schema& schema, std::unique_ptr<Filter>* filter) {
  filter->reset();
  // An empty message means no filter. The result is then 0 with a null `filter`, so a caller can't
  // take null alone for an error.
  if (message.id().empty() && message.serializedstate().empty()) return 0;
  // Makers move parts out of the message they get, and the caller's has to stay whole.
  FilterMsg copy = message;
  *filter = MakeAny(&copy, schema, 1);
  return *filter ? 0 : EINVAL;
}

}  // namespace vorl::fs::standin
