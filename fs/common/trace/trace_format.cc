/*
 * Turns a trace entry's raw arguments and its printf-like format into text. AppendTraceMessage
 * copies the plain text and parses each conversion; AppendConversion then takes the next string or
 * number from an ArgumentReader and prints it. Strings and numbers have separate cursors, so a
 * format may mix them freely although the entry stores its strings first. A conversion that gets
 * no argument is printed as it was written.
 */
#include "fs/common/trace/trace_format.h"

#include <bit>
#include <charconv>
#include <cstdio>
#include <cstring>

namespace vorl::fs {
namespace {

// Hands out an entry's strings and numbers, each in their order.
class ArgumentReader {
 public:
  // Splits the words by pattern. With slots of 64 bytes, two strings take 2 * 64 / 8 = 16 words,
  // so of 19 words 3 are numbers, starting at byte 128.
  explicit ArgumentReader(const TraceArguments& arguments)
      : slotBytes_(arguments.slotBytes), next_(arguments.data) {
    strings_ = Strings(arguments.pattern);
    if (arguments.pattern == TracePattern::Preformatted) slotBytes_ *= 4;
    const size_t stringWords = strings_ * slotBytes_ / 8;
    // The subtraction is unsigned, so stringWords has to be compared with the words first, or it
    // could wrap around.
    valid_ = arguments.pattern <= TracePattern::Preformatted && stringWords <= arguments.words &&
             arguments.words - stringWords <= TracePattern::MaxNumbers;
    if (!valid_) return;
    numbers_ = arguments.words - stringWords;
    nextNumber_ = arguments.data + stringWords * 8;
  }

  bool valid() const { return valid_; }

  bool Take(std::string_view* string) {
    if (strings_ == 0) return false;
    // A string may fill its slot without a terminator, so the search stops at the slot's end.
    const char* slot = reinterpret_cast<const char*>(next_);
    *string = {slot, strnlen(slot, slotBytes_)};
    next_ += slotBytes_;
    --strings_;
    return true;
  }

  bool Take(uint64_t* number) {
    if (numbers_ == 0) return false;
    // Copied, because the data need not be aligned for a uint64_t.
    memcpy(number, nextNumber_, sizeof *number);
    nextNumber_ += sizeof *number;
    --numbers_;
    return true;
  }

 private:
  static size_t Strings(uint8_t pattern) {
    switch (pattern) {
      case TracePattern::StringNumbers:
      case TracePattern::NumbersString:
      case TracePattern::Preformatted:
        return 1;
      case TracePattern::TwoStringsNumbers:
      case TracePattern::NumbersTwoStrings:
        return 2;
      case TracePattern::ThreeStrings:
        return 3;
      case TracePattern::FourStrings:
        return 4;
      default:
        return 0;
    }
  }

  size_t slotBytes_;
  size_t strings_;
  size_t numbers_ = 0;
  const uint8_t* next_;
  const uint8_t* nextNumber_ = nullptr;
  bool valid_;
};

// Cuts the number to the size that its conversion means: 32 bits if that has no
// length.
int64_t Signed(uint64_t number, std::string_view length) {
  // 0xffffffff is -1 here, but 4294967295 with "ll".
  if (length.empty()) return static_cast<int32_t>(number);
  if (length == "h") return static_cast<int16_t>(number);
  if (length == "hh") return static_cast<int8_t>(number);
  return static_cast<int64_t>(number);
}

uint64_t Unsigned(uint64_t number, std::string_view length) {
  if (length.empty()) return static_cast<uint32_t>(number);
  if (length == "h") return static_cast<uint16_t>(number);
  if (length == "hh") return static_cast<uint8_t>(number);
  return number;
}

// Appends the value as printf would print it. `length` tells printf the type of
// `value`, such as "ll".
template <class Value>
void AppendPadded(std::string* out, const TraceConversion& c, std::string_view length,
                  Value value) {
  // Puts the conversion together again: flags "-", width 8, length "ll" and type 'd' give
  // "%-8lld".
  std::string format = "%";
  format += c.flags;
  if (c.width >= 0) format += std::to_string(c.width);
  if (c.precision >= 0) format += "." + std::to_string(c.precision);
  format += length;
  format += c.type;
  char text[2 * TraceConversion::MaxWidth];
  const int size = snprintf(text, sizeof text, format.c_str(), value);
  // snprintf answers the length it would have needed, which can exceed the array, so the size is
  // capped to what was written. A negative answer adds nothing.
  if (size > 0) out->append(text, std::min<size_t>(size, sizeof text - 1));
}

template <class Integer>
void AppendDigits(std::string* out, Integer number, int base) {
  // The longest result, the smallest int64_t in decimal, has 20 characters, and to_chars writes no
  // terminator.
  char digits[24];
  out->append(digits, std::to_chars(digits, digits + sizeof digits, number, base).ptr);
}

void AppendNumber(std::string* out, const TraceConversion& c, uint64_t number) {
  // A real number is stored as its bit pattern, not as a converted integer.
  if (c.TakesReal()) return AppendPadded(out, c, "", std::bit_cast<double>(number));
  const bool plain = c.flags.empty() && c.width < 0 && c.precision < 0;
  switch (c.type) {
    case 'c':
      return AppendPadded(out, c, "", static_cast<int>(number));
    case 'p':
      return AppendPadded(out, c, "", reinterpret_cast<void*>(number));
    case 'd':
    case 'i':
      if (plain) return AppendDigits(out, Signed(number, c.length), 10);
      // The value is cut to its own length first and then widened, so "ll" fits for each length:
      // 0x1ff with "hh" prints as -1.
      return AppendPadded(out, c, "ll", static_cast<long long>(Signed(number, c.length)));
    case 'u':
      if (plain) return AppendDigits(out, Unsigned(number, c.length), 10);
      break;
    case 'x':
      if (plain) return AppendDigits(out, Unsigned(number, c.length), 16);
      break;
  }
  // Padded %u and %x end up here, too.
  AppendPadded(out, c, "ll", static_cast<unsigned long long>(Unsigned(number, c.length)));
}

void AppendString(std::string* out, const TraceConversion& c, std::string_view string) {
  if (c.precision >= 0) string = string.substr(0, c.precision);
  // Without a width, c.width is negative and would become huge in the cast, so it is tested first.
  // "%-6s" with "abc" gets 3 spaces behind it; a longer string isn't cut.
  const size_t padding =
      c.width > 0 && static_cast<size_t>(c.width) > string.size() ? c.width - string.size() : 0;
  const bool left = c.flags.find('-') != std::string_view::npos;
  if (!left) out->append(padding, ' ');
  *out += string;
  if (left) out->append(padding, ' ');
}

bool AppendConversion(std::string* out, const TraceConversion& c, ArgumentReader* arguments) {
  if (c.type == '%') {
    *out += '%';
    return true;
  }
  if (c.TakesString()) {
    std::string_view string;
    if (!arguments->Take(&string)) return false;
    AppendString(out, c, string);
    return true;
  }
  uint64_t number;
  // A conversion of an unknown type stops before Take, so the number stays for the next one.
  if (!(c.TakesNumber() || c.TakesReal()) || !arguments->Take(&number)) return false;
  AppendNumber(out, c, number);
  return true;
}

}  // namespace

void AppendTraceMessage(std::string* out, std::string_view format,
                        const TraceArguments& arguments) {
  ArgumentReader reader(arguments);
  if (!reader.valid()) return;
  // Without a pattern the format is the whole message, and its percent signs stay as they are.
  if (arguments.pattern == 0) {
    *out += format;
    return;
  }
  while (true) {
    const size_t percent = format.find('%');
    *out += format.substr(0, percent);
    if (percent == format.npos) return;
    format.remove_prefix(percent);
    const TraceConversion conversion = TraceConversion::Parse(format);
    if (!AppendConversion(out, conversion, &reader)) *out += format.substr(0, conversion.size);
    // The loop moves on by this size, so Parse has to answer at least 1 even for a lone percent
    // sign.
    format.remove_prefix(conversion.size);
  }
}

}  // namespace vorl::fs
