// Compares values, also across types and widths. Stored rows are sorted and merged by these rules.
#include <string_view>

#include "fs/common/decimal/decimal.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

// NaN is neither less nor greater than any number: it is equal to all.
template <class T>
int32_t Order(T a, T b) {
  return a < b ? -1 : a > b;
}

// UTF8 and BINARY are stored alike.
std::string_view BytesOf(const DocValue& value) {
  const StringValue& text = value.value.v_utf8;
  return {reinterpret_cast<const char*>(text.data), text.len};
}

}  // namespace

bool DocValue::IsComparable() const {
  // Relies on the order of FIELDTYPE. EOD, NULL, DOCUMENT and ARRAY lie outside this range, and a
  // new type must be placed with that in mind.
  return type >= FIELD_TYPE_BOOL && type <= FIELD_TYPE_BINARY;
}

bool DocValue::IsComparableTo(const DocValue* other) const {
  if (!IsComparable()) return false;
  // A missing value can be compared with too: CompareTo puts it before any other.
  return !other || type == other->type || (IsNumber() && other->IsNumber());
}

int32_t DocValue::CompareNumber(const DocValue* other) const {
  // Two integers are compared exactly. Next to a real number both become doubles, so the greatest
  // int64_t equals 2^63.
  return IsReal() || other->IsReal() ? Order(DoubleValue(), other->DoubleValue())
                                     : Order(INT64Value(), other->INT64Value());
}

int32_t DocValue::CompareDecimal(const DocValue* other) const {
  const Decimal a(*Get(FIELD_TYPE_DECIMAL).v_decimal), b(*other->Get(FIELD_TYPE_DECIMAL).v_decimal);
  return a.CompareTo(&b);
}

int32_t DocValue::CompareTo(const DocValue* other) const {
  VORL_ASSERT(IsComparableTo(other));
  if (!other) return 1;
  switch (type) {
    case FIELD_TYPE_BOOL:
      return Order(value.v_bool, other->value.v_bool);
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY:
      // compare may return any number; Order reduces it to -1, 0 or 1. Bytes count as unsigned,
      // and a prefix comes before the longer text.
      return Order(BytesOf(*this).compare(BytesOf(*other)), 0);
    case FIELD_TYPE_DECIMAL:
      return CompareDecimal(other);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      // All four types are an int64_t in the union, and both values have the same type here.
      return Order(value.v_timestamp, other->value.v_timestamp);
    default:
      return CompareNumber(other);
  }
}

bool DocValue::Equals(const DocValue* other, uint32_t depth) const {
  if (!other) return false;
  // Numbers of different widths can be equal: INT8 5 equals INT64 5.
  if (IsComparable()) return IsComparableTo(other) && CompareTo(other) == 0;
  if (type != other->type) return false;
  // Two nulls are equal, as are two unset values. An array never equals a document, even with the
  // same fields.
  return !IsDocument() || GetDocument()->Equals(other->GetDocument(), depth + 1);
}

}  // namespace vorl::fs
