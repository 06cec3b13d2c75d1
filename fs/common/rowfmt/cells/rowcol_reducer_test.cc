#include "fs/common/rowfmt/cells/rowcol_reducer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "fs/common/manual_clock.h"
#include "fs/common/rowfmt/cells/cell_stream_testing.h"

namespace vorl::fs {
namespace {

using Options = RowColReducer::Options;

// The merge of cell streams, as text; with "(failed)" when there is none.
struct Merged {
  // Runs the merge at once. On failure the text is `(failed)`, whatever has been written by then.
  explicit Merged(const Options& options, const std::vector<std::string>& streams,
                  std::span<const RowColTime> defTS = {}) {
    reducer.InitRCReducer(options);
    reducer.SetTimeRange(&range);
    reducer.SetMaxEntryTm(&maxEntry);
    const std::vector<StringRef> inputs(streams.begin(), streams.end());
    const int code = reducer.Reduce(inputs, defTS, &meta, AppendToString, &bytes);
    text = code != 0 ? "(failed)" : bytes.empty() ? "" : CellText(bytes);
  }

  RowColReducer reducer;
  DBTimeRange range;
  RowColEntryTime maxEntry;
  RowMeta meta;
  std::string bytes;
  std::string text;
};

std::vector<std::string> Streams(const std::vector<std::string>& texts) {
  std::vector<std::string> streams;
  for (const std::string& text : texts) streams.push_back(CellStream(text));
  return streams;
}

// In the case where a column delete spares its own input, -5 belongs to the newest input. 5=x
// beside it stays, while 5=q and 4=r of the older input go and 6=p is out of reach. Entry times
// overrule the order of the inputs: where a value is put again, x of 102 survives the delete of
// 101, but y of 100 doesn't.
TEST(RowColReducer, Merges) {
  static const StringRef kAandC[] = {StringRef("a"), StringRef("c")};
  // In the case of further deletes, -9@100 and -8@101 both stay, because the second was entered
  // later and can reach values that the first can't; -7@99 adds nothing to -9@100. Raw output
  // can't show when a delete was entered, so there -9 alone is left.
  const struct {
    const char* what;
    std::vector<std::string> inputs;  // newest first
    const char* merged;
    Options options = {};
  } kCases[] = {
      {"nothing", {}, ""},
      {"columns in order", {"b 1=x", "a 2=y c 3=z"}, "a 2=y b 1=x c 3=z"},
      {"a shorter name first", {"ab 1=x", "a 1=y"}, "a 1=y ab 1=x"},
      {"versions in order", {"a 3=x 1=y", "a 4=u 2=v"}, "a 4=u 3=x 2=v 1=y"},

      {"same version: newest input", {"a 5=x", "a 5=y"}, "a 5=x"},
      {"same version: last entered", {"a 5@100=x", "a 5@101=y"}, "a 5=y"},
      {"same millisecond: greater uniquifier", {"a 5@100.1=x", "a 5@100.2=y"}, "a 5=y"},
      {"same entry: greater data", {"a 5@100=x", "a 5@100=y", "a 5@100=w"}, "a 5=y"},

      {"column delete spares its own input and what is newer",
       {"a -5 5=x", "a 6=p 5=q 4=r"},
       "a 6=p 5=x"},
      {"exact delete", {"a !5", "a 6=p 5=q 4=r"}, "a 6=p 4=r"},
      {"family delete", {"-5 a 1=x", "a 6=p 5=q b 5=r"}, "a 6=p 1=x"},
      {"put again after the delete", {"a 5@102=x", "a -9@101", "a 4@100=y"}, "a 5=x"},
      {"older input, newer delete", {"a 5@100=x", "a -9@101"}, ""},
      {"all deleted", {"-9", "a 5=x b 4=y"}, ""},

      {"newest version only", {"a 3=x 1=y b 2=z"}, "a 3=x b 2=z", {.maxNumValues = 1}},
      {"expired", {"a 5=x 4=y 3=z b 3=u"}, "a 5=x 4=y", {.minCellTS = 4}},
      {"expired, but the minimum",
       {"a 5=x 3=z b 3=u 2=v"},
       "a 5=x b 3=u",
       {.minCellTS = 4, .minNumValues = 1}},
      {"not yet: doesn't count", {"a 5=x 4=y 3=z"}, "a 4=y", {.maxCellTS = 5, .maxNumValues = 1}},
      {"before the range: counts",
       {"a 5=x 4=y 3=z"},
       "a 5=x 4=y",
       {.reqMinCellTS = 4, .maxNumValues = 2}},
      {"exact delete not yet", {"a !5", "a 5=x 4=y"}, "a 4=y", {.maxCellTS = 5}},

      {"projection", {"a 1=x b 2=y d 4=u", "b 1=z c 3=z"}, "a 1=x c 3=z", {.fields = kAandC}},

      {"kept deletes",
       {"-3 a -5 !7 6=x", "a -4 !6 !2", "b 1=y"},
       "-3 a -5 !7 !6 6=x",
       {.keepDeletes = true}},
      {"kept family delete alone", {"-9 -8", "a 5=x"}, "-9", {.keepDeletes = true}},
      {"column delete within the family's",
       {"-9", "a -8 b -10"},
       "-9 b -10",
       {.keepDeletes = true}},
      {"expired deletes",
       {"-4 a -5 !4", "b 6=x"},
       "a -5 b 6=x",
       {.minCellTS = 4, .keepDeletes = true}},
      {"deletes entered long ago",
       {"a -9@100 b -8@101 c -7"},
       "b -8",
       {.minDelEntryTS = 100, .keepDeletes = true}},
      {"further deletes only with entry times", {"a -9@100 -8@101"}, "a -9", {.keepDeletes = true}},
      {"further deletes",
       {"a -9@100 -8@101 -7@99"},
       "a -9@100 -8@101",
       {.keepDeletes = true, .compressTime = true}},
      {"the same exact delete once",
       {"a !5@100", "a !5@101"},
       "a !5@101",
       {.keepDeletes = true, .compressTime = true}},
      {"compact",
       {"-3@7 a 5@100.3=x", "b 4=y"},
       "-3@7 a 5@100.3=x b 4=y",
       {.keepDeletes = true, .compressTime = true}},

      {"empty input", {"a 1=x", ""}, "(failed)"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    EXPECT_EQ(c.merged, Merged(c.options, Streams(c.inputs)).text);
  }
}

// The base is the first positive time that Open comes upon, or else the clock, cut to whole
// seconds. A stream with entry times brings its own base, 1000 here. The given 77 belongs to the
// second input: it goes before that input's base, but not before the base of the first.
TEST(RowColReducer, BaseOfCompactTimes) {
  ManualClock clock{1709631687081};
  const Options compact = {.compressTime = true};
  const auto base = [&](const std::vector<std::string>& inputs, const RowColTime& defTS) {
    const RowColTime defTimes[] = {RowColTime(), defTS};
    const std::string bytes = Merged(compact, Streams(inputs), defTimes).bytes;
    int64_t baseTS = 0;
    // Compact output begins with this byte and the base in eight bytes.
    if (bytes.at(0) == kRowColBaseTS) memcpy(&baseTS, &bytes.at(1), sizeof(baseTS));
    return baseTS;
  };
  const RowColTime given = {.entryTS_ = 77, .cellTS_ = 5, .isInitialized_ = true};
  EXPECT_EQ(1709631687000, base({"a 5=x", "b 5=x"}, {}));
  EXPECT_EQ(1000, base({"a 5=x", "b 5@9=x"}, {}));
  EXPECT_EQ(77, base({"a 5=x", "b 5@9=x"}, given));
  EXPECT_EQ(1000, base({"a 5@9=x", "b 5=x"}, given));
}

// Both values carry the version that stands for no time, so they take 50 from `times` and tie
// there. The entry time 200 then makes y win; by the order of the inputs it would be x.
TEST(RowColReducer, DefaultTimesTakeThePlaceOfNone) {
  const RowColTime times[] = {
      {.entryTS_ = 100, .cellTS_ = 50, .isInitialized_ = true},
      {.entryTS_ = 200, .cellTS_ = 50, .isInitialized_ = true},
  };
  const std::string none = std::to_string(kRowColDefaultVersion);
  EXPECT_EQ("a 50=y", Merged({}, Streams({"a " + none + "=x", "a " + none + "=y"}), times).text);
}

// The range runs from the kept delete of 2 to the value of 7. The newest entry time is the
// delete's, 900.5, just ahead of the value's 900.4. hasDeletes_ is about the output: the last
// merge reads a delete, but doesn't keep it.
TEST(RowColReducer, TellsAboutTheRow) {
  const Merged merged({.maxNumValues = 1, .keepDeletes = true},
                      Streams({"a 7=x 3=y", "b -2@900.5 5@900.4=z"}));
  EXPECT_EQ("a 7=x b -2 5=z", merged.text);
  EXPECT_EQ(2, merged.range.mints_);
  EXPECT_EQ(7, merged.range.maxts_);
  EXPECT_EQ(900, merged.maxEntry.entryTS);
  EXPECT_EQ(5, merged.maxEntry.msUniq);
  EXPECT_TRUE(merged.meta.hasDeletes_);
  EXPECT_FALSE(merged.meta.hasCompressedTimes_);
  EXPECT_FALSE(Merged({}, Streams({"a -2 1=x"})).meta.hasDeletes_);
}

// One value is allowed. 5=no is dropped before it is counted, so 4=yes still has its place.
TEST(RowColReducer, FilterDropsValuesWithoutCountingThem) {
  RowColReducer reducer;
  reducer.InitRCReducer({.familyId = 3, .maxNumValues = 1});
  std::string seen;
  const auto filter = [](void* arg, KeyValue* cell) {
    auto* text = static_cast<std::string*>(arg);
    *text += std::to_string(cell->familyId_) + cell->qualifier_.ToString() +
             std::to_string(cell->version_) + cell->value_.ToString() + " ";
    return cell->value_.view() == "no";
  };
  reducer.SetFilterKeyValueCB(filter, &seen);
  const std::string stream = CellStream("a 5=no 4=yes");
  const StringRef input(stream);
  std::string out;
  EXPECT_EQ(0, reducer.Reduce({&input, 1}, {}, nullptr, AppendToString, &out));
  EXPECT_EQ("a 4=yes", CellText(out));
  EXPECT_EQ("3a5no 3a4yes ", seen);
}

// Merges inputs without entry times in the simplest way. The tests compare the results with this
// one's.
class Model {
 public:
  // Writes one input as text and notes the same deletes and cells for Merge. The text has to keep
  // the order of a stream: family delete, columns by name, their deletes, then values from the
  // newest down. A lower input number is newer. It also serves as the data, which shows whose
  // value has won.
  void AddInput(std::mt19937* random) {
    std::string text;
    const auto one = [&](int in) { return (*random)() % in == 0; };
    const int input = static_cast<int>(texts_.size());
    const auto erase = [&](const char* name, int ts, bool exact) {
      text += (exact ? "!" : "-") + std::to_string(ts) + " ";
      deletes_.push_back({input, name, ts, exact});
    };
    if (one(20)) erase("", (*random)() % 9, false);
    for (const char* name : {"a", "b", "c"}) {
      if (one(3)) continue;
      text += std::string(name) + " ";
      if (one(20)) erase(name, (*random)() % 9, false);
      if (one(10)) erase(name, (*random)() % 9, true);
      for (int ts = 8; ts >= 0; --ts) {
        if (ts > 0 && !one(3)) continue;  // always one value
        text += std::to_string(ts) + "=" + std::to_string(input) + " ";
        cells_[name].insert({ts, input});
      }
    }
    // An empty stream would make the merge fail. This delete is noted like the others.
    if (text.empty()) erase("", 0, false);
    texts_.push_back(text);
  }

  const std::vector<std::string>& Texts() const { return texts_; }

  // Goes through the cells in the order of Cell: for version 5 of inputs 0 and 1, input 0 comes
  // first and is written, and `last` then makes the loop pass over input 1.
  std::string Merge() const {
    std::string merged;
    for (const auto& [name, cells] : cells_) {
      std::string column;
      int last = -1;
      for (const Cell& cell : cells) {
        if (cell.ts == last || IsDeleted(name, cell)) continue;
        last = cell.ts;
        column += " " + std::to_string(cell.ts) + "=" + std::to_string(cell.input);
      }
      if (!column.empty()) merged += (merged.empty() ? "" : " ") + name + column;
    }
    return merged;
  }

 private:
  struct Cell {
    int ts;
    int input;
    bool operator<(const Cell& other) const {
      return ts != other.ts ? ts > other.ts : input < other.input;
    }
  };
  struct Delete {
    int input;
    std::string name;  // none: the family
    int ts;
    bool exact;
  };

  // A delete reaches inputs that are older than its own: one of 5 in input 0 hits 5 in input 1,
  // but neither 5 in input 0 nor 6 in input 1.
  bool IsDeleted(const std::string& name, const Cell& cell) const {
    return std::any_of(deletes_.begin(), deletes_.end(), [&](const Delete& d) {
      return d.input < cell.input && (d.name.empty() || d.name == name) &&
             (d.exact ? d.ts == cell.ts : d.ts >= cell.ts);
    });
  }

  std::vector<std::string> texts_;
  std::vector<Delete> deletes_;
  std::map<std::string, std::set<Cell>> cells_;
};

TEST(RowColReducer, AgreesWithTheModel) {
  std::mt19937 random(1);
  // The large numbers outgrow the merge's room on the stack: with pointers of 8 bytes, column_
  // alone takes 2400 bytes for 300 inputs.
  for (const int numInputs : {1, 2, 3, 5, 130, 300}) {
    for (int round = 0; round < 2000 / numInputs; ++round) {
      Model model;
      for (int i = 0; i < numInputs; ++i) model.AddInput(&random);
      const std::vector<std::string> streams = Streams(model.Texts());
      ASSERT_EQ(model.Merge(), Merged({}, streams).text) << testing::PrintToString(model.Texts());

      // Merging in two steps must give the same: deletes that the first step keeps do their work in
      // the second.
      const auto middle = streams.begin() + numInputs / 2;
      std::vector<std::string> halves;
      for (const auto& half :
           {std::vector(streams.begin(), middle), std::vector(middle, streams.end())}) {
        halves.push_back(Merged({.keepDeletes = true}, half).bytes);
        // An empty stream isn't a valid input. With numInputs 1 the first half is one, as it has
        // nothing to merge.
        if (halves.back().empty()) halves.pop_back();
      }
      ASSERT_EQ(model.Merge(), Merged({}, halves).text) << testing::PrintToString(model.Texts());
    }
  }
}

}  // namespace
}  // namespace vorl::fs
