/*
 * Checks how DocValue compares, hands out bytes and is cast. Small helpers build a value of each
 * type in one expression, so that the tests can be tables of inputs and expected results. The
 * order table is run in both directions and against Equals as well. The cast table goes through
 * DocKeyValue::CastTo, and a local Cast turns each result into a short text that shows both its
 * type and its value.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <string>

#include "fs/common/rowfmt/documents/document_testing.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// type_identity_t keeps the arguments out of type deduction, so the setter alone decides Args.
// Without it, an int passed for SetInt8 would be deduced as int in one place and int8_t in the
// other, and the call wouldn't compile.
template <class... Args>
DocValue Value(void (DocValue::*set)(Args...), std::type_identity_t<Args>... args) {
  DocValue value;
  (value.*set)(args...);
  return value;
}

DocValue Text(std::string_view text, FIELDTYPE type = FIELD_TYPE_UTF8) {
  DocValue value;
  // Only the pointer is kept, so the characters must outlive the value. The string literals in the
  // tables do.
  value.SetUtf8(
      {reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size())});
  // UTF8 and BINARY have the same layout, so changing the type is enough to turn one into the
  // other.
  value.type = type;
  return value;
}

const auto Bool = [](bool v) { return Value(&DocValue::SetBool, v); };
const auto Int8 = [](int v) { return Value(&DocValue::SetInt8, v); };
const auto Int32 = [](int v) { return Value(&DocValue::SetInt32, v); };
const auto Int64 = [](int64_t v) { return Value(&DocValue::SetInt64, v); };
const auto Float = [](float v) { return Value(&DocValue::SetFloat, v); };
const auto Double = [](double v) { return Value(&DocValue::SetDouble, v); };
const auto Date = [](int64_t v) { return Value(&DocValue::SetDate, v); };
const auto Time = [](int64_t v) { return Value(&DocValue::SetTime, v); };
const auto Timestamp = [](int64_t v) { return Value(&DocValue::SetTimestamp, v); };
const auto Interval = [](int64_t v) { return Value(&DocValue::SetInterval, v); };

// Takes a reference because the decimal keeps the address of the number. The caller's variable
// must live as long as the value; a temporary would leave the pointer dangling. The arena is
// static for the same reason: the decimals stay valid after the call.
DocValue Decimal(const int8_t& unscaled) {
  static Arena arena;
  auto* decimal =
      new (arena.AllocateAligned(sizeof(DecimalValue))) DecimalValue{1, 1, 1, &unscaled};
  return Value(&DocValue::SetDecimal, decimal);
}

TEST(DocValue, Order) {
  const int8_t minusFive = -5, three = 3;
  // Lies outside -1 to 1, so it can't be mistaken for an order.
  constexpr int kNotComparable = 9;
  // Neighbours such as INT64_MAX and INT64_MAX - 1 show that integers aren't compared as doubles,
  // where both would be 2^63 and equal. NaN is expected to equal any number. "\xFF" comes after
  // "a" because bytes are unsigned.
  const struct {
    DocValue a, b;
    int order;
  } kCases[] = {
      {Int8(5), Int64(5), 0},
      {Int32(2), Double(2.5), -1},
      {Int64(INT64_MIN), Int8(0), -1},
      {Int64(INT64_MAX), Int64(INT64_MAX - 1), 1},
      {Int64(INT64_MAX), Double(0x1p63), 0},  // compared with a double, only 53 bits count
      {Float(NAN), Int32(7), 0},
      {Double(kNaN), Double(1), 0},
      {Float(0.5f), Double(0.25), 1},
      {Bool(false), Bool(true), -1},
      {Text("abc"), Text("abd"), -1},
      {Text("abc"), Text("ab"), 1},
      {Text("\xFF"), Text("a"), 1},
      {Text(""), Text(""), 0},
      {Text("a", FIELD_TYPE_BINARY), Text("b", FIELD_TYPE_BINARY), -1},
      {Decimal(minusFive), Decimal(three), -1},
      {Date(-1), Date(1), -1},
      {Interval(3), Interval(3), 0},
      {Text("a"), Text("a", FIELD_TYPE_BINARY), kNotComparable},
      {Decimal(three), Int32(3), kNotComparable},
      {Date(1), Time(1), kNotComparable},
      {Bool(true), Int8(1), kNotComparable},
  };
  for (const auto& [a, b, order] : kCases) {
    const std::string what = std::to_string(&a - &kCases[0].a) + " type " + std::to_string(a.type);
    EXPECT_EQ(a.IsComparableTo(&b), order != kNotComparable) << what;
    // Values that can't be compared must be unequal too, and Equals has to say so without reaching
    // the assertion in CompareTo.
    EXPECT_EQ(a.Equals(&b), order == 0) << what;
    EXPECT_EQ(b.Equals(&a), order == 0) << what;
    // CompareTo asserts that the values are comparable, so it can't be called for these pairs.
    if (order == kNotComparable) continue;
    EXPECT_EQ(a.CompareTo(&b), order) << what;
    // Swapping the sides must turn the sign around, or sorting would depend on the order of the
    // arguments.
    EXPECT_EQ(b.CompareTo(&a), -order) << what;
  }
  EXPECT_EQ(Int8(5).CompareTo(nullptr), 1);
  EXPECT_FALSE(Int8(5).Equals(nullptr));

  // Null can't be ordered, not even against itself, yet it equals itself. An unset value has the
  // type EOD and so differs from null.
  const DocValue null = Value(&DocValue::SetNull), unset;
  EXPECT_FALSE(null.IsComparableTo(&null));
  EXPECT_TRUE(null.Equals(&null));
  EXPECT_FALSE(null.Equals(&unset));
  EXPECT_FALSE(null.Equals(&kCases[0].a));
}

// The cast value as text, with its type in front: "6:42". "-" if the value can't be cast.
std::string Cast(const DocValue& from, uint32_t castType, uint32_t castStringLength = 256) {
  Arena arena;
  DocKeyValue field(&arena, false);
  // `from` is const, so the field gets a copy. Its address also serves below to tell whether
  // CastTo returned the field's own value.
  DocValue source = from;
  field.SetValue(&source);
  const DocValue* to = field.CastTo(castType, castStringLength, &arena);
  if (!to) return "-";
  // The same object comes back just when the type is already right. Casts to text are the
  // exception, as they may have to cut it, and a null is made anew.
  EXPECT_EQ(to == &source, castType != SIndexInfo_CastType_STRING && to->type == from.type &&
                               from.type != FIELD_TYPE_NULL);
  const std::string type = std::to_string(to->type) + ":";
  switch (to->type) {
    case FIELD_TYPE_NULL:
      return type;
    case FIELD_TYPE_BOOL:
      return type + std::to_string(to->BoolValue());
    case FIELD_TYPE_UTF8:
      // Copies the bytes out, since the arena that holds them ends with this function.
      return type + std::string(reinterpret_cast<const char*>(to->value.v_utf8.data),
                                to->value.v_utf8.len);
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      return type + std::to_string(to->INT64Value());
    case FIELD_TYPE_FLOAT:
    case FIELD_TYPE_DOUBLE:
      // to_string writes six digits after the point, hence results such as "8:1.500000".
      return type + std::to_string(to->DoubleValue());
    default:
      // Reads dates, times and timestamps alike, as all are an int64_t in the union.
      return type + std::to_string(to->value.v_timestamp);
  }
}

TEST(DocValue, GivesTheBytesOfAStringToo) {
  for (const FIELDTYPE type : {FIELD_TYPE_BINARY, FIELD_TYPE_UTF8}) {
    BinaryValue bytes;
    // For UTF8 the getter takes a path of its own, since Get would assert on a type other than
    // BINARY.
    Text("abc", type).GetBinaryValue(&bytes);
    EXPECT_EQ(std::string(bytes.data, bytes.data + bytes.len), "abc") << type;
  }
}

TEST(DocValue, Casts) {
  using Type = SIndexInfo;
  // The result is compared as a prefix. "13:" and "3:" alone thus ask just for a cast that
  // succeeds, which suits far years whose number or text isn't fixed here. Among the casts to INT,
  // 0x100000002 keeps its low 32 bits and gives 2, whereas 3e10 is a real number that doesn't fit
  // and gives the least int. 12 lies beyond the table of targets, while SHORT, BINARY and INTERVAL
  // lead to no target.
  const struct {
    uint32_t castType;
    DocValue from;
    const char* result;
  } kCases[] = {
      {Type::STRING, Bool(true), "3:true"},
      {Type::STRING, Text({"a\0b", 3}), "3:a"},
      {Type::STRING, Text({}, FIELD_TYPE_BINARY), "3:"},
      {Type::STRING, Int8(-3), "3:-3"},
      {Type::STRING, Int64(INT64_MIN), "3:-9223372036854775808"},
      {Type::STRING, Float(0.1f), "3:1.0000000e-01"},
      {Type::STRING, Double(-1e300), "3:-1.0000000000000001e+300"},
      {Type::STRING, Date(-1), "3:1969-12-31"},
      {Type::STRING, Date(INT64_MAX), "-"},
      {Type::STRING, Time(3723004), "3:01:02:03.004"},
      {Type::STRING, Timestamp(-1500), "3:1969-12-31T23:59:58.500Z"},
      {Type::STRING, Timestamp(61000), "3:1970-01-01T00:01:01.000Z"},
      {Type::STRING, Timestamp(INT64_MIN), "3:"},
      {Type::STRING, Interval(1), "-"},
      {Type::INT, Bool(true), "6:1"},
      {Type::INT, Text(" 42"), "6:42"},
      {Type::INT, Text("42x"), "-"},
      {Type::INT, Text(""), "6:0"},
      {Type::INT, Text("4294967297", FIELD_TYPE_BINARY), "6:1"},
      {Type::INT, Int64(0x100000002), "6:2"},
      {Type::INT, Double(-1.9), "6:-1"},
      {Type::INT, Double(2147483647.5), "6:2147483647"},
      {Type::INT, Double(3e10), "6:-2147483648"},
      {Type::INT, Date(1), "-"},
      {Type::LONG, Int64(5), "7:5"},
      {Type::LONG, Text("99999999999999999999"), "7:9223372036854775807"},
      {Type::LONG, Double(9.3e18), "7:-9223372036854775808"},
      {Type::LONG, Float(NAN), "7:-9223372036854775808"},
      {Type::FLOAT, Text("1.5"), "8:1.500000"},
      {Type::FLOAT, Text("1,5"), "-"},
      {Type::FLOAT, Double(0.1), "8:0.100000"},
      {Type::FLOAT, Bool(true), "-"},
      {Type::DOUBLE, Text("0x1p4"), "9:16.000000"},
      {Type::DOUBLE, Text("-inf"), "9:-inf"},
      {Type::DOUBLE, Int64(-7), "9:-7.000000"},
      {Type::BOOLEAN, Text("Yes"), "2:1"},
      {Type::BOOLEAN, Text("oFF"), "2:0"},
      {Type::BOOLEAN, Text("maybe"), "-"},
      {Type::BOOLEAN, Text("1", FIELD_TYPE_BINARY), "-"},
      {Type::BOOLEAN, Int32(0), "2:0"},
      {Type::BOOLEAN, Double(-0.0), "2:0"},
      {Type::BOOLEAN, Double(kNaN), "2:1"},
      {Type::DATE, Text("1970-01-02"), "11:1"},
      {Type::DATE, Text("1969-12-31"), "11:-1"},
      {Type::DATE, Text("1970-01-02 "), "-"},
      {Type::DATE, Text("-2147483648-1-1"), "-"},
      {Type::DATE, Int32(-1), "11:0"},
      {Type::DATE, Timestamp(86400000), "11:1"},
      {Type::DATE, Int8(1), "-"},
      {Type::TIME, Text("01:02:03.5"), "12:3723005"},
      {Type::TIME, Text("01:02:03"), "-"},
      {Type::TIME, Int64(7), "12:7"},
      {Type::TIME, Date(7), "12:0"},
      {Type::TIME, Timestamp(-1500), "12:86398500"},
      {Type::TIMESTAMP, Text("1970-01-02 00:00:01.25"), "13:86401025"},
      {Type::TIMESTAMP, Text("2147483647-01-02 00:00:01.25"), "13:"},
      {Type::TIMESTAMP, Text("1970-01-02T00:00:01.25"), "-"},
      {Type::TIMESTAMP, Date(-2), "13:-172800000"},
      {Type::TIMESTAMP, Time(5), "-"},
      {Type::SHORT, Int32(1), "-"},
      {Type::BINARY, Text("a", FIELD_TYPE_BINARY), "-"},
      {Type::INTERVAL, Interval(1), "-"},
      {12, Int32(1), "-"},
      {Type::DATE, Value(&DocValue::SetNull), "1:"},
      {Type::STRING, Value(&DocValue::SetNull), "1:"},
      {Type::SHORT, Value(&DocValue::SetNull), "-"},
      {Type::LONG, DocValue(), "-"},
  };
  // The process's time zone must not matter.
  setenv("TZ", "America/New_York", 1);
  // Makes the C library take over the new zone, which then stays for the rest of the process. Read
  // as New York time, 61000 ms would be 19:01:01 on 1969-12-31 and not 00:01:01 on 1970-01-01.
  tzset();
  for (const auto& [castType, from, result] : kCases) {
    EXPECT_THAT(Cast(from, castType), testing::StartsWith(result))
        << "case " << &castType - &kCases[0].castType << ", cast type " << castType;
  }
  // A length of 5 leaves 4 bytes of text and one for a closing 0x00. A length of 0 gives an empty
  // text and not a failed cast.
  EXPECT_EQ(Cast(Text("hello world"), Type::STRING, 5), "3:hell");
  EXPECT_EQ(Cast(Text("hello world"), Type::STRING, 0), "3:");
}

}  // namespace
}  // namespace vorl::fs
