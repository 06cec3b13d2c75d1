#pragma once

#include <cerrno>
#include <cstdint>
#include <string_view>

#include "fs/common/string_ref.h"

// Field paths name one field of a document: a.b[3].c
//
//   path   name step*, or empty
//   step   "." name
//          "[" digits "]"     an element
//          "[]"               the whole array
//   name   one or more bytes other than "." "[" "]"; nothing is escaped
//
// The empty path has one component, an empty name. Functions that read paths answer 0, or EINVAL
// when they come to a malformed component: then stop reading that path.
namespace vorl::fs {

// What follows a component: nothing, a name inside it, or an index into it.
// Paths are stored in this order.
enum JsonFieldNameParserFieldType {
  JsonFieldTypeScalar = 0,
  JsonFieldTypeDoc = 1,
  JsonFieldTypeArray = 2,
};

// Walks a path that it doesn't own, component by component:
//
//   JsonFieldNameParser path;
//   path.Init(text, length);
//   do {
//     if (int err = path.GetNextField(&name, &nameLength, &type)) return err;
//     ...
//   } while (path.HasMoreFields());
//
// The parser is a small value. A copy of it goes on by itself, from the place where the original
// is.
class JsonFieldNameParser {
 public:
  JsonFieldNameParser() = default;
  explicit JsonFieldNameParser(const StringRef& path)
      : path_(path.data_), length_(static_cast<uint32_t>(path.size_)), hasMore_(length_ != 0) {}

  void Init(const char* path, uint32_t length) {
    *this = JsonFieldNameParser(StringRef(path, length));
  }
  void Reset() { Init(path_, length_); }

  // The name points into the path. For an index it is the digits, for the whole array it is empty.
  // Don't call this after the last component.
  int GetNextField(const char** name, uint32_t* length, JsonFieldNameParserFieldType* type);

  // The same, but the component comes again until ConsumePeekField is called.
  int PeekNextField(const char** name, uint32_t* length, JsonFieldNameParserFieldType* type);
  void ConsumePeekField() { peeked_ = false; }

  bool HasMoreFields() const { return peeked_ || hasMore_; }

  // Whether the component that was read last is "[]".
  bool isEntireArray() const { return isEntireArray_; }

  static bool IsValid(const char* path, uint32_t length);

 private:
  // Most characters of names lie above ']', so one comparison is enough for them.
  static bool EndsName(uint8_t c) { return c <= ']' && (c == ']' || c == '[' || c == '.'); }
  int ParseName();
  int ParseIndex();
  int ParseSeparator(uint32_t at);

  const char* path_ = nullptr;
  uint32_t length_ = 0;
  uint32_t next_ = 0;  // the first byte behind the last separator
  bool inBrackets_ = false;
  bool hasMore_ = false;
  bool isEntireArray_ = false;
  bool peeked_ = false;
  std::string_view field_;  // the last component
  JsonFieldNameParserFieldType type_ = JsonFieldTypeScalar;
};

// These are inline because each value that is set in a document needs them.

inline int JsonFieldNameParser::GetNextField(const char** name, uint32_t* length,
                                             JsonFieldNameParserFieldType* type) {
  if (!peeked_) {
    isEntireArray_ = false;
    if (const int err = inBrackets_ ? ParseIndex() : ParseName()) return err;
  }
  peeked_ = false;
  *name = field_.data();
  *length = static_cast<uint32_t>(field_.size());
  *type = type_;
  return 0;
}

inline int JsonFieldNameParser::ParseName() {
  uint32_t end = next_;
  while (end < length_ && !EndsName(path_[end])) ++end;
  if (end == next_ && length_ != 0) return EINVAL;
  field_ = {path_ + next_, end - next_};
  return ParseSeparator(end);
}

inline int JsonFieldNameParser::ParseSeparator(uint32_t at) {
  if (at == length_) {
    type_ = JsonFieldTypeScalar;
    hasMore_ = false;
    return 0;
  }
  if (path_[at] != '.' && path_[at] != '[') return EINVAL;
  inBrackets_ = path_[at] == '[';
  type_ = inBrackets_ ? JsonFieldTypeArray : JsonFieldTypeDoc;
  next_ = at + 1;
  return 0;
}

class JsonFieldNameComparator {
 public:
  // *result is negative, 0 or positive as the first path sorts before, with or
  // after the second: names by their bytes, indexes by their numbers, a path
  // before those that go on from it.
  static int Compare(const char* path1, uint32_t length1, const char* path2, uint32_t length2,
                     int32_t* result);

  // Sets *canInclude to whether path1 lies at or inside path2. If it doesn't, *result is negative
  // or positive as path1 sorts before or after path2. Here an index counts as a name: a[1] is the
  // same as a.1.
  static int CanIncludeField(const char* path1, uint32_t length1, const char* path2,
                             uint32_t length2, bool* canInclude, int32_t* result);
};

// Whether `a` sorts before `b`: for std::sort. Servers search sorted paths, and
// malformed ones have no order. So check all paths with IsValid first; if one
// fails, neither sort nor prune them but send them in the caller's order.
bool CompareJsonColumns(const char* a, uint32_t aLength, const char* b, uint32_t bLength);

}  // namespace vorl::fs
