/*
 * Checks what a filter text turns into, with one string per case that holds the parsed filter and
 * then the messages logged meanwhile. ParseAndLog makes this string: Text writes the filter, and
 * the trace buffer is dumped into a captured stderr for the rest. An empty string therefore means
 * neither filter nor message. Tables of cases go through Check, while generated texts call
 * ParseAndLog directly, and the last test drives a FilterSerializer itself.
 */
#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

// Puts a blank before each byte, so that the result can follow a filter's id directly.
std::string Hex(std::string_view bytes) {
  std::string hex;
  char text[4];
  // Unsigned, because a byte 80 read as a signed char would reach %02x as ffffff80, of which the
  // buffer keeps just ff.
  for (const uint8_t byte : bytes) {
    snprintf(text, sizeof(text), " %02x", byte);
    hex += text;
  }
  return hex;
}

template <class Message>
Message Parse(const FilterMsg& filter) {
  Message message;
  // Not fatal: the test is marked as failed, but the caller goes on with whatever the message
  // holds.
  EXPECT_TRUE(message.ParseFromString(filter.serializedstate()));
  return message;
}

// Shows a prefix filter as its prefix, an operator in words, and any other filter as the bytes that
// are sent: "all(a, skip(b))", "36affe15 08 0a 10 00".
std::string Text(const FilterMsg& filter) {
  if (filter.id() == "e560ec58") {
    const auto message = Parse<PrefixFilterProto>(filter);
    return message.has_prefix() ? message.prefix() : "(no prefix)";
  }
  // The same number as the 0xf3df8d05 with which the parser makes a SKIP, here as the hex digits
  // of the id.
  if (filter.id() == "f3df8d05") {
    return "skip(" + Text(Parse<SkipFilterProto>(filter).filter()) + ")";
  }
  if (filter.id() == "a96ebe5a") {
    return "while(" + Text(Parse<WhileMatchFilterProto>(filter).filter()) + ")";
  }
  // What is none of the three above and no list ends here, so the code below can parse a list
  // without asking.
  if (filter.id() != "a42ebf64") return filter.id() + Hex(filter.serializedstate());
  const auto list = Parse<FilterListProto>(filter);
  std::string text;
  for (const FilterMsg& member : list.filters()) text += (text.empty() ? "" : ", ") + Text(member);
  return (list.operator_() == FilterListProto::MUST_PASS_ALL ? "all(" : "one(") + text + ")";
}

// Answers the filter, if there is one, and then the log lines without their times and places.
std::string ParseAndLog(const std::string& text) {
  // Static, so that tracing is set up once although this function runs for every case.
  static const int started = InitGT(nullptr, nullptr, 256);
  EXPECT_EQ(0, started);
  testing::internal::CaptureStderr();
  std::string result;
  {
    // A copy of just the right size, so that no read past it goes unseen.
    const std::vector<char> copy(text.begin(), text.end());
    FilterSerializer serializer(copy.data(), static_cast<uint32_t>(copy.size()));
    // Text makes its string while the serializer is alive, and nothing of the message is used
    // after this block. A null leaves `result` empty.
    if (const FilterMsg* filter = serializer.parseFilter()) result = Text(*filter);
  }
  // Has to run while stderr is captured, or its lines would be missing from `log`.
  GT.load()->Buffers()[0].Dump(/*lock=*/true, /*flush=*/true);
  const std::string log = testing::internal::GetCapturedStderr();
  constexpr std::string_view kThread = "Thread: ";
  // Takes what follows the thread's number: "Thread: 7 Mismatched parenthesis" gives "Mismatched
  // parenthesis". The search goes on from the message's start, so a message must not contain
  // "Thread: " itself.
  for (size_t at = log.find(kThread); at != log.npos; at = log.find(kThread, at)) {
    at = log.find(' ', at + kThread.size()) + 1;
    result += (result.empty() ? "" : "; ") + log.substr(at, log.find('\n', at) - at);
  }
  return result;
}

// A text and the whole answer expected for it. The text is a std::string because the operator test
// rewrites it in place.
struct Case {
  std::string text;
  const char* result;
};

void Check(std::span<const Case> cases) {
  for (const Case& c : cases) {
    // The loop goes on after a failed case, and this tells which text failed.
    SCOPED_TRACE(c.text);
    EXPECT_EQ(c.result, ParseAndLog(c.text));
  }
}

// Replaces <a> by PrefixFilter('a').
std::string Expand(std::string text) {
  // Three characters become 17, and the expected error positions count on that: in "<a> and <b>"
  // the word "and" stands at 18.
  for (size_t at; (at = text.find('<')) != text.npos;) {
    text.replace(at, 3, "PrefixFilter('" + text.substr(at + 1, 1) + "')");
  }
  return text;
}

// The first group shows how operators bind, the second what comes of texts that don't fit. In "<a>
// OR <b> AND <c> OR <d>" the second OR makes AND combine b and c first, and at the end both ORs
// become one list of three. An operator needs a character behind it, so "<a> AND" fails as a
// filter at 18, whereas "<a> AND " fails for want of a second operand.
TEST(FilterLanguage, Operators) {
  const Case kCases[] = {
      {"<a>", "a"},
      {"<a> AND <b> AND <c>", "all(a, b, c)"},
      {"<a> OR <b> AND <c>", "one(a, all(b, c))"},
      {"<a> AND <b> OR <c> AND <d>", "one(all(a, b), all(c, d))"},
      {"<a> OR <b> AND <c> OR <d>", "one(a, all(b, c), d)"},
      {"(<a> OR <b>) AND <c>", "all(one(a, b), c)"},
      {"(<a> OR <b> AND <c>)", "one(a, all(b, c))"},
      {"<d> AND (<a>) OR <c>", "one(all(d, a), c)"},
      {"(<a>)OR(<b>)", "one(a, b)"},
      {"SKIP <a> AND <b>", "all(skip(a), b)"},
      {"SKIP (<a> AND <b>)", "skip(all(a, b))"},
      {"SKIP WHILE <a>", "skip(while(a))"},
      {"<a> OR SKIP(<b>)", "one(a, skip(b))"},
      {"\t((<a>)) ", "a"},

      {"(<a>", "a"},
      {"<a> <b> <c>", "c; Stack still has 2 - ;  0: PrefixFilter;  1: PrefixFilter"},
      {"<a>)", ""},
      {"<a> AND <b>)", "Mismatched parenthesis"},
      {"<a> AND ", "Incorrect input string - an AND needs two filters - last one"},
      {"<a> OR OR <b>", "Incorrect input string - an OR needs two filters - last one"},
      {"SKIP ", "Incorrect input string - a SKIP wraps a filter"},
      {"WHILE ()", "Incorrect input string - a WHILE wraps a filter"},
      {"(", "Incorrect Filter String"},
      {"<a> AND", "Invalid filter format; Error extracting filter 18"},
      {"SKIP", "Invalid filter format; Error extracting filter 0"},
      {"<a> and <b>", "Invalid filter name 'and'; Error extracting filter 18"},
      {"<a>\tAND\t<b>", "Invalid filter name 'AND'; Error extracting filter 18"},
      {"\tSKIP <a>", "Invalid filter name 'SKIP'; Error extracting filter 1"},
      {"", ""},
      {"  ", ""},
      {"()", ""},
  };
  std::vector<Case> cases(std::begin(kCases), std::end(kCases));
  // The other tables must not pass through Expand, as they use '<' for comparisons, for example in
  // ValueFilter(<=, 'binary:').
  for (Case& c : cases) c.text = Expand(c.text);
  Check(cases);
}

// Two quotes within quotes stand for one, and '10' gives the same page size as 10. Nothing between
// two commas is no argument, so (,10,) holds one. The last case fails at 20, right behind a first
// filter of 20 characters: that one was extracted, yet the failure drops it.
TEST(FilterLanguage, Arguments) {
  const Case kCases[] = {
      {"PrefixFilter('it''s')", "it's"},
      {"PrefixFilter('''')", "'"},
      {"PrefixFilter('a)b')", "a)b"},
      {"PrefixFilter(row)", "row"},
      {"PrefixFilter('')", "(no prefix)"},
      {"PageFilter(10)", "36affe15 08 0a 10 00"},
      {"PageFilter (10)", "36affe15 08 0a 10 00"},
      {"PageFilter(,10,)", "36affe15 08 0a 10 00"},
      {"PageFilter 10)", "36affe15 08 0a 10 00"},
      {"PageFilter('10')", "36affe15 08 0a 10 00"},

      {"PrefixFilter('a)", "Invalid filter format; Error extracting filter 0"},
      {"PrefixFilter", "Invalid filter format; Error extracting filter 0"},
      {"PrefixFilter)", "Invalid filter format; Error extracting filter 0"},
      {"prefixfilter(a)", "Invalid filter name 'prefixfilter'; Error extracting filter 0"},
      {"FilterList(a)", "Error extracting filter 0"},
      {"WhileMatchFilter(a)", "Invalid filter name 'WhileMatchFilter'; Error extracting filter 0"},
      // A quote within a word opens no quoted argument, but hides the parenthesis behind it.
      {"PrefixFilter(a'b)'c)",
       "Error extracting filter : Invalid argument(22); Error extracting filter 0"},
      {"PrefixFilter(a'b)'c)''", "Invalid filter format; Error extracting filter 20"},
  };
  Check(kCases);

  // A name this long is logged together with its argument, where the shorter 'prefixfilter' above
  // is logged alone.
  const std::string name(101, 'n');
  EXPECT_EQ("Invalid filter name '" + name + "(a)'; Error extracting filter 0",
            ParseAndLog(name + "(a)"));
}

// A result is the filter's id and then its message in protobuf's wire format. Numbers are varints
// with seven bits per byte, lowest first: 300 is 2 * 128 + 44 and becomes ac 02, while -1 takes
// ten bytes. MultipleColumnPrefixFilter sorts b, ab, a into a, ab, b, but
// FirstKeyValueMatchingQualifiersFilter keeps the order given.
TEST(FilterLanguage, Filters) {
  const Case kCases[] = {
      {"ColumnCountGetFilter(5)", "186c38c3 08 05"},
      {"ColumnCountGetFilter(abc)", "186c38c3 08 00"},
      {"ColumnCountGetFilter('')", "186c38c3"},
      {"ColumnCountGetFilter(12345678901)", "Could not retrieve limit"},
      {"ColumnCountGetFilter()",
       "ERROR: Filter 'ColumnCountGetFilter' num args 0 invalid, expected 1"},
      {"ColumnPaginationFilter(5, -1)", "8285f556 08 05 10 ff ff ff ff ff ff ff ff ff 01"},
      {"ColumnPrefixFilter(a)", "9c81c84e 0a 01 61"},
      {"ColumnRangeFilter('a', true, 'c', false)", "1aad36f1 0a 01 61 10 01 1a 01 63 20 00"},
      {"ColumnRangeFilter('', xyz, 'c', TRUE)", "1aad36f1 1a 01 63 20 01"},
      {"ColumnRangeFilter('a', xyz, 'c', TRUE)", "Could not retrieve minInclusive"},
      {"DependentColumnFilter(f, q)", "1327171f 0a 00 12 01 66 1a 01 71"},
      {"DependentColumnFilter(f, q, true)", "1327171f 0a 00 12 01 66 1a 01 71 20 01"},
      {"DependentColumnFilter(f, q, true, >)", "1327171f 0a 02 08 05 12 01 66 1a 01 71 20 01"},
      {"DependentColumnFilter(f, q, true, =, 'long:5')", "Invalid comparator format"},
      {"DependentColumnFilter(f, q, true, =, 'long:5', x)",
       "1327171f 0a 02 08 02 12 01 66 1a 01 71 20 01"},
      {"DependentColumnFilter(f)", "Filter 'DependentColumnFilter' num args 1 invalid, expected 2"},
      {"FirstKeyOnlyFilter(whatever)", "f1482e61"},
      {"FirstKeyValueMatchingQualifiersFilter(b, '', a)", "27a7bb52 0a 01 62 0a 00 0a 01 61"},
      {"FirstKeyValueMatchingQualifiersFilter('b',a)", "27a7bb52 0a 01 62 0a 01 61"},
      {"FuzzyRowFilter(a, 0, b, 1)", "d5cd0f36 0a 06 0a 01 61 12 01 00 0a 06 0a 01 62 12 01 01"},
      {"FuzzyRowFilter('abc', '010')", "d5cd0f36 0a 0a 0a 03 61 62 63 12 03 00 01 00"},
      {"FuzzyRowFilter('abc', '01')",
       "The length of row-key(length: 3) and fuzzy info byte array(length: 2) are not equal"},
      {"FuzzyRowFilter('abc', '012')",
       "Fuzzy info byte array incorrect, only '0's and '1's allowed"},
      {"FuzzyRowFilter('', '')", "Unable to read row-key(length: 0), fuzzy info(length: 0)"},
      {"FuzzyRowFilter('abc')",
       "Error: Filter 'FuzzyRowFilter' num args 1 invalid, expected non-zero multiple of 2"},
      {"FuzzyRowFilter()",
       "Error: Filter 'FuzzyRowFilter' num args 0 invalid, expected non-zero multiple of 2"},
      {"InclusiveStopFilter(a)", "e73dbdb8 0a 01 61"},
      {"KeyOnlyFilter()", "be2b7415"},
      {"KeyOnlyFilter(TRUE)", "be2b7415 08 01"},
      {"KeyOnlyFilter(yes)", "Could not lenAsVal"},
      {"KeyOnlyFilter(true, true)", "Filter 'KeyOnlyFilter' num args 2 invalid, expected 1"},
      {"MultipleColumnPrefixFilter('b', 'ab', 'a')", "4705b87e 0a 01 61 0a 02 61 62 0a 01 62"},
      {"PageFilter(-5)", "Could not retrieve page size"},
      {"PageFilter(99999999999999999999)", "Could not retrieve page size"},
      {"PageFilter(10, 20)", "Filter 'PageFilter' num args 2 invalid, expected 1"},
      {"RandomRowFilter(0.5)", "69918e01 0d 00 00 00 3f"},
      {"RandomRowFilter(0x1p-1)", "69918e01 0d 00 00 00 3f"},
      {"RandomRowFilter(1e-50)", "69918e01 0d 00 00 00 00"},
      {"RandomRowFilter(++1)", "Could not retrieve chance"},
      {"RandomRowFilter(0.5000000000000000000)", "Could not retrieve chance"},
      {"RandomRowFilter(half)", "Could not retrieve chance"},
      {"TimestampsFilter(1, 300)", "f97998a3 0a 03 01 ac 02"},
      {"TimestampsFilter()", "f97998a3"},
      {"TimestampsFilter(5, '')", "Could not retrieve timestamp"},

      {"RowFilter(=, 'binary:a:b')",
       "469dbd04 0a 15 08 02 12 11 0a 08 30 35 66 33 39 38 36 35 12 05 0a 03 61 3a 62"},
      {"ValueFilter(<=, 'binary:')",
       "ac0ecadb 0a 12 08 01 12 0e 0a 08 30 35 66 33 39 38 36 35 12 02 0a 00"},
      {"FamilyFilter(!=, binaryprefix:a)",
       "80e32faa 0a 13 08 03 12 0f 0a 08 64 66 30 38 37 31 35 37 12 03 0a 01 61"},
      {"QualifierFilter(>=, regexstring:a)",
       "e56c8254 0a 13 08 04 12 0f 0a 08 65 32 64 37 62 61 34 30 12 03 0a 01 61"},
      {"QualifierFilter(<, substring:a)",
       "e56c8254 0a 13 08 00 12 0f 0a 08 30 66 39 36 30 65 39 39 12 03 0a 01 61"},
      {"RowFilter('', '')", "469dbd04 0a 00"},
      {"RowFilter(==, 'binary:a')", "Invalid compare op: =="},
      {"RowFilter(=, binary)",
       " binary is not a valid comparator.; No separator found in comparator argument"},
      {"RowFilter(=, bin:a)", "Invalid comparator format"},

      {"SingleColumnValueFilter(f, q, =, '')", "3d83d73d 0a 02 08 02 12 01 66 1a 01 71"},
      {"SingleColumnValueFilter(f, q, =, '', true, false)",
       "3d83d73d 0a 02 08 02 12 01 66 1a 01 71 20 01 28 00"},
      {"SingleColumnValueExcludeFilter(f, q, =, '')",
       "8f3d668d 0a 0a 0a 02 08 02 12 01 66 1a 01 71"},
      {"SingleColumnValueFilter(f, q, =, '', true)",
       "ERROR: Filter 'SingleColumnValueFilter' num args 5 invalid, expected 4 or 6"},
  };
  Check(kCases);
}

// The text parses, as the argument of PageFilter is checked when the message is built. The failure
// then climbs outwards: the page filter logs its reason, SKIP and AND each log that an inner
// message is missing, and parseFilter answers null.
TEST(FilterLanguage, AnInnerFilterThatMakesNoSense) {
  EXPECT_EQ(
      "Could not retrieve page size; ERROR:Could not retrieve the inner filter message; "
      "ERROR:Could not retrieve the inner filter message",
      ParseAndLog("PrefixFilter(a) AND SKIP PageFilter(x)"));
}

// The innermost PrefixFilter counts as a level, so 999 SKIPs make the 1000 that are allowed and
// 1000 SKIPs are one too many. With 100'000 the operators wait on a stack, and combining them from
// the inside stops at the same level.
TEST(FilterLanguage, DeepNesting) {
  const auto nested = [](int depth) {
    std::string text;
    for (int i = 0; i < depth; ++i) text += "SKIP ";
    return text + "PrefixFilter(a)";
  };
  EXPECT_EQ(0, ParseAndLog(nested(999)).find("skip(skip("));
  EXPECT_EQ("More than 1000 filters within each other", ParseAndLog(nested(1000)));
  EXPECT_EQ("More than 1000 filters within each other", ParseAndLog(nested(100'000)));
}

// A release drops the message but not the filter behind it, so the same bytes must come out again.
TEST(FilterSerializer, BuildsTheMessageAgainOnceItIsReleased) {
  const std::string text = "SKIP PageFilter(10) AND PrefixFilter(a)";
  FilterSerializer serializer(text.data(), static_cast<uint32_t>(text.size()));
  const FilterMsg* message = serializer.parseFilter();
  ASSERT_TRUE(message);
  EXPECT_EQ(message, serializer.getFilterMsg());
  // Saved before the release, after which `message` must not be used.
  const std::string bytes = message->SerializeAsString();
  serializer.releaseFilterMsg();
  EXPECT_EQ(bytes, serializer.getFilterMsg()->SerializeAsString());
}

}  // namespace
}  // namespace vorl::fs
