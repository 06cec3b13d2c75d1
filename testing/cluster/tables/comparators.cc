/*
 * Turns the comparison in a filter's message into a function that can be called for one stored
 * value after another. MakeBytesTest serves plain bytes and picks the kind of test by the
 * comparator's name, while MakeValueTest serves typed values from documents. Both parse the
 * operand once, up front, and return null where no comparison can be made, so a caller has to
 * check the result before calling it. The functions keep their own operands and don't need the
 * message afterwards.
 */
#include "testing/cluster/tables/comparators.h"

#include <re2/re2.h>

#include <algorithm>
#include <memory>
#include <string>

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs::standin {
namespace {

constexpr char BinaryComparator[] = "05f39865";
constexpr char PrefixComparator[] = "df087157";
constexpr char SubstringComparator[] = "0f960e99";
constexpr char RegexComparator[] = "e2d7ba40";
constexpr char ValueComparator[] = "45a94888";

// `order` is the sign of stored compared with operand: "a" against "b" is negative, which
// satisfies LESS. NO_OP is in none of the lists and so is false for every order.
bool Satisfies(CompareOpProto op, int order) {
  if (order < 0) return op == LESS || op == LESS_OR_EQUAL || op == NOT_EQUAL;
  if (order > 0) return op == GREATER || op == GREATER_OR_EQUAL || op == NOT_EQUAL;
  return op == EQUAL || op == LESS_OR_EQUAL || op == GREATER_OR_EQUAL;
}

// False if a comparison is about the type or the size of a value.
bool IsAboutValue(const FilterComparatorProto& comparison) {
  return comparison.compareop() != NO_OP && comparison.comparatormode() != CMP_TYPE &&
         comparison.comparatormode() != CMP_SIZE;
}

std::string Lowered(std::string_view text) {
  std::string lowered(text);
  for (char& c : lowered) c = c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
  return lowered;
}

BytesTest MatchesPattern(const std::string& state, bool wanted) {
  RegexStringComparatorProto regex;
  // A flag of Java's that lets "." take any character. Here it always does.
  constexpr int DotTakesAll = 32;
  if (!regex.ParseFromString(state) || (regex.patternflags() & ~DotTakesAll)) return nullptr;
  RE2::Options options(RE2::Quiet);
  if (!regex.isutf8()) options.set_encoding(RE2::Options::EncodingLatin1);
  // Keys and values are bytes, not lines.
  options.set_dot_nl(true);
  // std::function needs something that can be copied, which RE2 can't, so all copies share one
  // compiled pattern.
  const auto pattern = std::make_shared<const RE2>(regex.pattern(), options);
  if (!pattern->ok()) return nullptr;
  return [=](std::string_view stored) {
    return RE2::PartialMatch(re2::StringPiece(stored.data(), stored.size()), *pattern) == wanted;
  };
}

}  // namespace

BytesTest MakeBytesTest(const FilterComparatorProto& comparison) {
  const CompareOpProto op = comparison.compareop();
  const std::string& name = comparison.comparator().name();
  const std::string& state = comparison.comparator().serializedcomparator();
  if (!IsAboutValue(comparison)) return nullptr;
  if (name == BinaryComparator || name == PrefixComparator) {
    BinaryComparatorProto binary;  // PrefixComparator's has the same first field
    if (!binary.ParseFromString(state)) return nullptr;
    // With npos, substr keeps all stored bytes. For a prefix, only as many bytes as the operand
    // has take part: against "ab", a stored "abc" is cut to "ab" and counts as equal, while "a"
    // counts as less.
    const size_t length = name == BinaryComparator ? std::string::npos : binary.comparable().size();
    return [op, length, operand = binary.comparable()](std::string_view stored) {
      return Satisfies(op, stored.substr(0, length).compare(operand));
    };
  }
  // The null comparator has no value to compare with. Whatever is stored counts as greater.
  if (name == NullComparator) return [op](std::string_view) { return Satisfies(op, 1); };
  if (op != EQUAL && op != NOT_EQUAL) return nullptr;
  if (name == RegexComparator) return MatchesPattern(state, op == EQUAL);
  SubstringComparatorProto substring;
  if (name != SubstringComparator || !substring.ParseFromString(state)) return nullptr;
  return [op, part = Lowered(substring.substr())](std::string_view stored) {
    return (Lowered(stored).find(part) != std::string::npos) == (op == EQUAL);
  };
}

ValueTest MakeValueTest(const FilterComparatorProto& comparison) {
  // The parsed document borrows the message's bytes and lives in the arena, so both must last as
  // long as any copy of the test.
  struct Operand {
    BinaryComparatorProto message;
    Arena arena;
  };
  const CompareOpProto op = comparison.compareop();
  const auto operand = std::make_shared<Operand>();
  if (!IsAboutValue(comparison) || comparison.comparatormode() == CMP_PATTERN ||
      comparison.comparator().name() != ValueComparator ||
      !operand->message.ParseFromString(comparison.comparator().serializedcomparator()) ||
      operand->message.onidfield()) {
    return nullptr;
  }
  const Document* doc = ParseDocument(operand->message.comparable(), true, &operand->arena);
  // The operand is the value of the only field in a document.
  if (!doc || doc->GetNumChild() != 1) return nullptr;
  return [op, operand, value = doc->GetKeyValueAtIndex(0)->GetValue()](const DocValue& stored) {
    // A stored value of a type that can't be compared fails even NOT_EQUAL.
    return stored.IsComparableTo(value) && Satisfies(op, stored.CompareTo(value));
  };
}

Document* ParseDocument(std::string_view bytes, bool withBody, Arena* arena) {
  Document* doc = Document::Alloc(arena, true, false);
  ByteReader in(bytes.data(), bytes.size());
  if (doc->ParseFromRowCol(&in, withBody) != 0) return nullptr;
  // Without the body, bytes are expected to be left over. With it, they mean that more than one
  // document was given.
  return withBody && in.Left() > 0 ? nullptr : doc;
}

}  // namespace vorl::fs::standin
