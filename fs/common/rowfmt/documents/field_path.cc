#include "fs/common/rowfmt/documents/field_path.h"

#include <cerrno>
#include <compare>

#include "fs/common/rowfmt/documents/array_index.h"

namespace vorl::fs {
namespace {

// The next component of two paths at once.
struct Pair {
  struct Side {
    JsonFieldNameParser path;
    std::string_view name;
    JsonFieldNameParserFieldType type;

    int Next() {
      const char* start = nullptr;
      uint32_t length = 0;
      const int err = path.GetNextField(&start, &length, &type);
      name = {start, length};
      return err;
    }
    uint32_t Index() const { return ArrayIndexDescriptor::IndexFromText(name.data(), name.size()); }
  } a, b;

  Pair(const char* path1, uint32_t length1, const char* path2, uint32_t length2) {
    a.path.Init(path1, length1);
    b.path.Init(path2, length2);
  }
  int Next() {
    const int err = a.Next();
    return err ? err : b.Next();
  }
};

}  // namespace

int JsonFieldNameParser::PeekNextField(const char** name, uint32_t* length,
                                       JsonFieldNameParserFieldType* type) {
  const int err = GetNextField(name, length, type);
  peeked_ = err == 0;
  return err;
}

int JsonFieldNameParser::ParseIndex() {
  uint32_t end = next_;
  while (end < length_ && path_[end] >= '0' && path_[end] <= '9') ++end;
  if (end >= length_ || path_[end] != ']') return EINVAL;
  field_ = {path_ + next_, end - next_};
  isEntireArray_ = field_.empty();
  return ParseSeparator(end + 1);
}

bool JsonFieldNameParser::IsValid(const char* path, uint32_t length) {
  JsonFieldNameParser parser;
  parser.Init(path, length);
  const char* name;
  uint32_t nameLength;
  JsonFieldNameParserFieldType type;
  while (parser.HasMoreFields()) {
    if (parser.GetNextField(&name, &nameLength, &type)) return false;
  }
  return true;
}

int JsonFieldNameComparator::Compare(const char* path1, uint32_t length1, const char* path2,
                                     uint32_t length2, int32_t* result) {
  Pair next(path1, length1, path2, length2);
  for (bool isIndex = false;; isIndex = next.a.type == JsonFieldTypeArray) {
    if (const int err = next.Next()) return err;
    std::strong_ordering order =
        isIndex ? next.a.Index() <=> next.b.Index() : next.a.name <=> next.b.name;
    if (order == 0) order = next.a.type <=> next.b.type;
    if (order != 0 || next.a.type == JsonFieldTypeScalar) {
      *result = order < 0 ? -1 : order > 0;
      return 0;
    }
  }
}

int JsonFieldNameComparator::CanIncludeField(const char* path1, uint32_t length1, const char* path2,
                                             uint32_t length2, bool* canInclude, int32_t* result) {
  Pair next(path1, length1, path2, length2);
  for (;;) {
    if (const int err = next.Next()) return err;
    const int order = next.a.name.compare(next.b.name);
    if (order == 0 && next.b.type == JsonFieldTypeScalar) {
      *canInclude = true;
      return 0;
    }
    if (order != 0 || next.a.type == JsonFieldTypeScalar) {
      *canInclude = false;
      *result = order ? order : -1;
      return 0;
    }
  }
}

bool CompareJsonColumns(const char* a, uint32_t aLength, const char* b, uint32_t bLength) {
  int32_t order = 0;
  return JsonFieldNameComparator::Compare(a, aLength, b, bLength, &order) == 0 && order < 0;
}

}  // namespace vorl::fs
