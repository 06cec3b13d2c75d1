/*
 * Pins down how field paths such as a.b[3].c are split, ordered and tested for inclusion.
 * Components turns a path into a short string of its parts, so that a table can state a whole
 * parse with its errors, and each row also checks that IsValid agrees. The other tests cover
 * peeking, the order of each pair from a sorted list, and whether one path lies inside another.
 */
#include "fs/common/rowfmt/documents/field_path.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

namespace vorl::fs {
namespace {

// Indexed by the type that GetNextField answers, so the signs must stand in the order of that
// enum: 0 for the last component, 1 before a name, 2 before an index or [].
constexpr char kTypes[] = {'.', '>', '['};

// The components of a path, each with a sign for what follows it, such as "a>b[3."; "!" for an
// error.
std::string Components(const std::string& text) {
  // A string has one more byte behind its end. A vector hasn't, so the sanitizer notices a step too
  // far.
  const std::vector<char> path(text.begin(), text.end());
  JsonFieldNameParser parser;
  parser.Init(path.data(), static_cast<uint32_t>(path.size()));
  std::string out;
  do {
    const char* name = nullptr;
    uint32_t length = 0;
    JsonFieldNameParserFieldType type;
    if (parser.GetNextField(&name, &length, &type) != 0) return out + "!";
    // For a[] this adds "a[" and then "*.", as the second component has an empty name and stands
    // for the entire array.
    out += std::string(name, length) + (parser.isEntireArray() ? "*" : "") + kTypes[type];
  } while (parser.HasMoreFields());
  return out;
}

TEST(FieldPath, Components) {
  const struct {
    const char* path;
    const char* components;
  } kCases[] = {
      {"", "."},
      {"x", "x."},
      {"a.b[3].c", "a>b[3>c."},
      {"a[3][4]", "a[3[4."},
      {"a[]", "a[*."},
      {"a[].b", "a[*>b."},
      {"a[007]", "a[007."},
      {"first name.\xFF\x01", "first name>\xFF\x01."},
      {".a", "!"},
      {"[1]", "!"},
      {"a]", "!"},
      {"a.", "a>!"},
      {"a..b", "a>!"},
      {"a.[1]", "a>!"},
      {"a[", "a[!"},
      {"a[x]", "a[!"},
      {"a[3", "a[!"},
      {"a[3]b", "a[!"},
      {"a[3]]", "a[!"},
      {"a[3].", "a[3>!"},
  };
  for (const auto& [path, components] : kCases) {
    EXPECT_EQ(Components(path), components) << path;
    const bool valid = JsonFieldNameParser::IsValid(path, static_cast<uint32_t>(strlen(path)));
    EXPECT_EQ(valid, !strchr(components, '!')) << path;
  }
}

TEST(FieldPath, APeekedComponentComesAgain) {
  JsonFieldNameParser path;
  path.Init("a.b", 3);
  const char* name;
  uint32_t length;
  JsonFieldNameParserFieldType type;
  for (const char expected : {'a', 'b'}) {
    ASSERT_EQ(path.PeekNextField(&name, &length, &type), 0);
    // The second peek must answer the same component, and the last one counts as more to come
    // until it is consumed.
    ASSERT_EQ(path.PeekNextField(&name, &length, &type), 0);
    EXPECT_EQ(*name, expected);
    EXPECT_TRUE(path.HasMoreFields());
    path.ConsumePeekField();
  }
  EXPECT_FALSE(path.HasMoreFields());
}

TEST(FieldPath, Order) {
  // Indexes compare as numbers, so a[2] comes before a[10], and 4000000000 is more than an int32_t
  // can hold. Bytes compare unsigned, which puts \xFF last.
  const char* const kSorted[] = {"",
                                 "a",
                                 "a.b",
                                 "a.b.c",
                                 "a.bb",
                                 "a[]",
                                 "a[2]",
                                 "a[10]",
                                 "a[10].x",
                                 "a[4000000000]",
                                 "a[4000000000][1]",
                                 "aa",
                                 "b",
                                 "\xFF"};
  const auto Less = [](const char* a, const char* b) {
    return CompareJsonColumns(a, static_cast<uint32_t>(strlen(a)), b,
                              static_cast<uint32_t>(strlen(b)));
  };
  // Refers to the array's elements instead of copying them, for &a < &b compares their places in
  // the list.
  for (const char* const& a : kSorted) {
    for (const char* const& b : kSorted) EXPECT_EQ(Less(a, b), &a < &b) << a << " " << b;
  }
  int32_t order;
  EXPECT_EQ(JsonFieldNameComparator::Compare("a[2]", 4, "a[02]", 5, &order), 0);
  EXPECT_EQ(order, 0);
  EXPECT_EQ(JsonFieldNameComparator::Compare("a.", 2, "a.b", 3, &order), EINVAL);
}

TEST(FieldPath, Inside) {
  // Here an index compares as text: a[2] comes behind a[10] because '2' is greater than '1', and
  // a[1] matches a.1. A common start isn't enough, for ab doesn't lie in a.
  const struct {
    const char *path, *inside;
    int order;  // 0: `path` lies at or inside `inside`
  } kCases[] = {
      {"a.b.c", "a.b", 0}, {"a.b", "a.b", 0},  {"a[1]", "a", 0},   {"a.b", "a.b.c", -1},
      {"ab", "a", 1},      {"a.b", "a.c", -1}, {"a[1]", "a.1", 0}, {"a[2]", "a[10]", 1},
  };
  for (const auto& [path, inside, expected] : kCases) {
    bool canInclude = false;
    int32_t order = 0;
    ASSERT_EQ(JsonFieldNameComparator::CanIncludeField(
                  path, static_cast<uint32_t>(strlen(path)), inside,
                  static_cast<uint32_t>(strlen(inside)), &canInclude, &order),
              0);
    EXPECT_EQ(canInclude, expected == 0) << path << " " << inside;
    EXPECT_EQ((order > 0) - (order < 0), expected) << path << " " << inside;
  }
}

}  // namespace
}  // namespace vorl::fs
