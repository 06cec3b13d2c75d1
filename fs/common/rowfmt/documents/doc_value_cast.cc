// Casts values to the types that secondary indexes are defined on. Table servers cast in the same
// way: if a result differed here, it wouldn't be found in the index.
//
// Times are UTC and numbers have a point, whatever the process's zone and locale.
#include <strings.h>

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <string>

#include "fs/common/rowfmt/documents/document.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr int64_t kDaySeconds = 86400;
constexpr int64_t kDayMillis = 1000 * kDaySeconds;

bool IsText(const DocValue& v) {
  return v.type == FIELD_TYPE_UTF8 || v.type == FIELD_TYPE_BINARY;
}
bool IsIntOrLong(const DocValue& v) {
  return v.type == FIELD_TYPE_INT32 || v.type == FIELD_TYPE_INT64;
}

// The text up to the first 0x00, if there is one.
std::string TextOf(const DocValue& v) {
  // BINARY is read through v_utf8 too, since both structs hold a pointer and then a length. The
  // copy into a std::string supplies the closing 0x00 that strtoll, strtod_l and sscanf need,
  // which the stored bytes may lack.
  const StringValue& bytes = v.value.v_utf8;
  const std::string_view text(reinterpret_cast<const char*>(bytes.data), bytes.len);
  return std::string(text.substr(0, text.find('\0')));
}

// ---- Numbers.

// Rounds toward zero. NaN and numbers that don't fit become the least number.
template <class T>
T Truncate(double v) {
  // The upper bound is written as -least because 2^63 is exact as a double, while the greatest
  // int64_t, 2^63 - 1, is not.
  constexpr double least = std::numeric_limits<T>::min();
  // The fraction goes before the range is checked, so for int32_t -2147483648.5 still fits, as
  // -2147483648. NaN fails both comparisons.
  const double whole = std::trunc(v);
  return whole >= least && whole < -least ? static_cast<T>(whole) : std::numeric_limits<T>::min();
}

// Integers that are too wide keep their low bits: as int32_t, 0x100000002 becomes 2. Real numbers
// go through Truncate instead and become the least number if they don't fit.
template <class T>
bool ToInteger(const DocValue& from, T* out) {
  if (from.type == FIELD_TYPE_BOOL) {
    *out = from.BoolValue();
  } else if (from.IsReal()) {
    *out = Truncate<T>(from.DoubleValue());
  } else if (from.IsNumber()) {
    *out = static_cast<T>(from.INT64Value());
  } else if (IsText(from)) {
    // strtoll stops at the limits of 64 bits, and the result is then cut to T. So "4294967297"
    // gives 1 as int32_t, and "99999999999999999999" gives the greatest int64_t.
    const std::string text = TextOf(from);
    char* end;
    *out = static_cast<T>(strtoll(text.c_str(), &end, 10));
    // The number must reach the end of the text: "42x" fails. Blanks in front are skipped, and an
    // empty text passes as 0.
    return *end == '\0';
  } else {
    return false;
  }
  return true;
}

// Unlike ToInteger, this takes no BOOL.
template <class T>
bool ToReal(const DocValue& from, T* out) {
  if (from.IsReal()) {
    *out = static_cast<T>(from.DoubleValue());
  } else if (from.IsNumber()) {
    *out = static_cast<T>(from.INT64Value());
  } else if (IsText(from)) {
    // Made once, on the first call, and kept for the life of the process. With plain strtod, a
    // locale that has a decimal comma would end "1.5" at the point.
    static const locale_t withPoint = newlocale(LC_ALL_MASK, "C", nullptr);
    const std::string text = TextOf(from);
    char* end;
    *out = static_cast<T>(strtod_l(text.c_str(), &end, withPoint));
    return *end == '\0';
  } else {
    return false;
  }
  return true;
}

// NaN differs from 0 and so is true, while -0.0 is false. Of the two text types only UTF8 is
// taken.
bool ToBool(const DocValue& from, bool* out) {
  if (from.IsReal()) {
    *out = from.DoubleValue() != 0;
  } else if (from.IsNumber()) {
    *out = from.INT64Value() != 0;
  } else if (from.type == FIELD_TYPE_UTF8) {
    const std::string text = TextOf(from);
    const auto isText = [&](const char* word) { return strcasecmp(text.c_str(), word) == 0; };
    constexpr const char* kYes[] = {"true", "yes", "on", "y", "t", "1"};
    constexpr const char* kNo[] = {"false", "no", "off", "n", "f", "0"};
    *out = std::any_of(std::begin(kYes), std::end(kYes), isText);
    // A word from neither list fails the cast; it doesn't count as false.
    return *out || std::any_of(std::begin(kNo), std::end(kNo), isText);
  } else {
    return false;
  }
  return true;
}

// ---- Times.

// a * b + c, cut to 64 bits.
int64_t MulAdd(uint64_t a, uint64_t b, uint64_t c = 0) {
  // Unsigned arithmetic wraps where signed arithmetic would be undefined. Negative numbers still
  // come out right: -2 days times 86400000 gives -172800000.
  return static_cast<int64_t>(a * b + c);
}

// False for a calendar time that has no number of seconds.
bool ToSeconds(int year, int month, int day, int hour, int minute, int second, int64_t* out) {
  tm calendar = {};
  // A tm counts years from 1900 and months from 0. The year -2147483648 no longer fits after the
  // subtraction.
  if (__builtin_sub_overflow(year, 1900, &calendar.tm_year) ||
      __builtin_sub_overflow(month, 1, &calendar.tm_mon)) {
    return false;
  }
  // timegm carries fields that are out of range over to the next one, so January 32 is read as
  // February 1.
  calendar.tm_mday = day;
  calendar.tm_hour = hour;
  calendar.tm_min = minute;
  calendar.tm_sec = second;
  *out = timegm(&calendar);
  return *out != -1;
}

// Days and times of day are rounded toward zero, as stored rows have them.
bool ToDate(const DocValue& from, int64_t* days) {
  if (from.type == FIELD_TYPE_UTF8) {
    int year, month, day;
    char more;
    // The %c catches anything behind the date: "1970-01-02 " yields four items and fails.
    if (sscanf(TextOf(from).c_str(), "%d-%d-%d%c", &year, &month, &day, &more) != 3) return false;
    // `days` holds seconds until the division below. They are those of a midnight, so it leaves no
    // rest: 1969-12-31 is -86400 seconds and day -1.
    if (!ToSeconds(year, month, day, 0, 0, 0, days)) return false;
    *days /= kDaySeconds;
    return true;
  }
  // Integers count as milliseconds here, not days, so -1 becomes day 0. INT8 and INT16 aren't
  // taken.
  if (!IsIntOrLong(from) && from.type != FIELD_TYPE_TIMESTAMP) return false;
  *days = (IsIntOrLong(from) ? from.INT64Value() : from.TimestampValue()) / kDayMillis;
  return true;
}

bool ToTime(const DocValue& from, int64_t* millis) {
  if (from.type == FIELD_TYPE_UTF8) {
    int hour, minute, second, fraction;
    char more;
    const std::string text = TextOf(from);
    // All four numbers are required and nothing may follow, so "01:02:03" fails for want of a
    // fraction.
    if (sscanf(text.c_str(), "%d:%d:%d.%d%c", &hour, &minute, &second, &fraction, &more) != 4) {
      return false;
    }
    // ".5" is 5 ms: the indexes have it that way.
    *millis = ((hour * int64_t{60} + minute) * 60 + second) * 1000 + fraction;
  } else if (IsIntOrLong(from)) {
    *millis = from.INT64Value();
  } else if (from.type == FIELD_TYPE_DATE) {
    *millis = 0;
  } else if (from.type == FIELD_TYPE_TIMESTAMP) {
    // Division rounds toward zero, so a time before 1970 leaves a negative second, which is moved
    // up by a day. -1500 ms gives second -1, then 86399, and with the remaining -500 ms the result
    // is 86398500, or 23:59:58.500.
    const int64_t second = from.TimestampValue() / 1000 % kDaySeconds;
    *millis = (second < 0 ? second + kDaySeconds : second) * 1000 + from.TimestampValue() % 1000;
  } else {
    return false;
  }
  return true;
}

bool ToTimestamp(const DocValue& from, int64_t* millis) {
  if (IsText(from)) {
    int year, month, day, hour, minute, second, fraction;
    char more;
    // Seven items mean that the fraction is there and nothing follows it. A "T" between date and
    // time doesn't match.
    if (sscanf(TextOf(from).c_str(), "%d-%d-%d %d:%d:%d.%d%c", &year, &month, &day, &hour, &minute,
               &second, &fraction, &more) != 7) {
      return false;
    }
    // `millis` holds seconds up to the MulAdd: "1970-01-02 00:00:01.25" gives 86401, then
    // 86401025. A year too far away for 64 bits of milliseconds wraps there and doesn't fail.
    if (!ToSeconds(year, month, day, hour, minute, second, millis)) return false;
    *millis = MulAdd(*millis, 1000, fraction);
  } else if (IsIntOrLong(from)) {
    *millis = from.INT64Value();
  } else if (from.type == FIELD_TYPE_DATE) {
    *millis = MulAdd(from.DateValue(), kDayMillis);
  } else {
    return false;
  }
  return true;
}

// ---- Text.

std::string FormatReal(double v, int digits) {
  // `digits` counts those after the point. The longest text, a double with 16 of them and an
  // exponent such as e+300, takes 24 bytes. to_chars doesn't look at the locale.
  char text[32];
  const auto end = std::to_chars(text, std::end(text), v, std::chars_format::scientific, digits);
  return std::string(text, end.ptr);
}

std::string FormatTime(const DocValue& from) {
  // Dates, times and timestamps are all an int64_t in the union, so one member reads any of them.
  const int64_t v = from.value.v_timestamp;
  const bool isDate = from.type == FIELD_TYPE_DATE;
  // Rounds down, so that the milliseconds are never negative: -1500 gives second -2 and 500 ms.
  time_t seconds = v / 1000 - (v % 1000 < 0);
  // A date counts days, so its seconds are worked out anew here. Days that overflow have no text,
  // which makes the cast fail.
  if (isDate && __builtin_mul_overflow(v, kDaySeconds, &seconds)) return {};
  const auto millis = static_cast<int>(v % 1000 + (v % 1000 < 0 ? 1000 : 0));
  tm t;
  if (!gmtime_r(&seconds, &t)) return {};
  char date[32], time[32];
  // 1900u makes the sum unsigned, so that it can't overflow an int for the greatest tm_year.
  snprintf(date, sizeof(date), "%04u-%02u-%02u", 1900u + t.tm_year, t.tm_mon + 1, t.tm_mday);
  snprintf(time, sizeof(time), "%02u:%02u:%02u.%03i", t.tm_hour, t.tm_min, t.tm_sec, millis);
  if (isDate) return date;
  if (from.type == FIELD_TYPE_TIME) return time;
  return std::string(date) + "T" + time + "Z";
}

// Empty for a value that has no text.
std::string Format(const DocValue& from) {
  switch (from.type) {
    case FIELD_TYPE_BOOL:
      return from.BoolValue() ? "true" : "false";
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      return std::to_string(from.INT64Value());
    case FIELD_TYPE_FLOAT:
      return FormatReal(from.DoubleValue(), 7);
    case FIELD_TYPE_DOUBLE:
      return FormatReal(from.DoubleValue(), 16);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
      return FormatTime(from);
    default:
      return {};
  }
}

// Cuts the text to `room` - 1 bytes, as in a buffer that ends with a 0x00.
DocValue* CastToText(const DocValue& from, uint32_t room, Arena* arena) {
  std::string text = IsText(from) ? TextOf(from) : Format(from);
  // An empty text is a proper result if the value was text. From Format it means that the type
  // can't be written as text.
  if (text.empty() && !IsText(from)) return nullptr;
  // With room for 5, "hello world" becomes "hell". Room for 0 or 1 leaves an empty text.
  if (text.size() >= room) text.resize(room ? room - 1 : 0);
  DocValue* value = DocValue::Alloc(arena);
  // SetUtf8 keeps only a pointer and `text` ends with this method, so the bytes must move to the
  // arena.
  value->SetUtf8(arena, StringRef::CopyMem(StringRef(std::string_view(text)), arena));
  return value;
}

// The value's type for each cast type. FIELD_TYPE_EOD: nothing is cast to this type.
constexpr FIELDTYPE kTargets[] = {
    FIELD_TYPE_UTF8,  FIELD_TYPE_INT32,  FIELD_TYPE_EOD,       FIELD_TYPE_INT64,
    FIELD_TYPE_FLOAT, FIELD_TYPE_DOUBLE, FIELD_TYPE_BOOL,      FIELD_TYPE_EOD,
    FIELD_TYPE_DATE,  FIELD_TYPE_TIME,   FIELD_TYPE_TIMESTAMP,
};
// The cast type is the index into the table. A cast type added after TIMESTAMP needs a new entry,
// or it is refused as out of range. The order of the entries isn't checked here.
static_assert(std::size(kTargets) == SIndexInfo_CastType_TIMESTAMP + 1);

// The caller sets to->type to the wanted type first. On failure the value may already be
// overwritten, so the caller must drop it.
bool Cast(const DocValue& from, DocValue* to) {
  DocValue::Storage& value = to->value;
  switch (to->type) {
    case FIELD_TYPE_INT32:
      return ToInteger(from, &value.v_int32);
    case FIELD_TYPE_INT64:
      return ToInteger(from, &value.v_int64);
    case FIELD_TYPE_FLOAT:
      return ToReal(from, &value.v_float);
    case FIELD_TYPE_DOUBLE:
      return ToReal(from, &value.v_double);
    case FIELD_TYPE_BOOL:
      return ToBool(from, &value.v_bool);
    case FIELD_TYPE_DATE:
      return ToDate(from, &value.v_date);
    case FIELD_TYPE_TIME:
      return ToTime(from, &value.v_time);
    case FIELD_TYPE_TIMESTAMP:
      return ToTimestamp(from, &value.v_timestamp);
    default:
      return false;
  }
}

}  // namespace

DocValue* DocKeyValue::CastTo(uint32_t castType, uint32_t castStringLength, Arena* arena) const {
  if (!value_ || castType >= std::size(kTargets)) return nullptr;
  DocValue result;
  result.type = kTargets[castType];
  if (result.type == FIELD_TYPE_EOD) return nullptr;
  // Null stays null for each target in the table. This comes after the check for EOD, so a null
  // isn't cast to a type that has no target.
  if (value_->type == FIELD_TYPE_NULL) {
    result.SetNull();
  } else if (result.type == FIELD_TYPE_UTF8) {
    // Text is handled before the check for equal types, because even a UTF8 value may have to be
    // cut.
    return CastToText(*value_, castStringLength, arena);
  } else if (value_->type == result.type) {
    // Returns the field's own value, not a copy: a change to the result would change the field.
    return value_;
  } else if (!Cast(*value_, &result)) {
    return nullptr;
  }
  return new (arena->AllocateAligned(sizeof(DocValue))) DocValue(result);
}

}  // namespace vorl::fs
