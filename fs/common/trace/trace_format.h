#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "fs/common/string_ref.h"

// What a log line's format and its arguments may be, checked while compiling.
namespace vorl::fs {

// One conversion of a format, as printf knows them: "%-5.3lld".
struct TraceConversion {
  static constexpr int MaxWidth = 1000;

  std::string_view flags;
  int width = -1;
  int precision = -1;
  std::string_view length;
  char type = 0;    // 0 when the format ends within the conversion
  size_t size = 0;  // of the whole conversion, with the percent sign

  constexpr bool TakesString() const { return type == 's'; }
  constexpr bool TakesReal() const {
    return type != 0 && std::string_view("eEfFgGaA").find(type) != std::string_view::npos;
  }
  constexpr bool TakesNumber() const {
    return type != 0 && std::string_view("diuxXocp").find(type) != std::string_view::npos;
  }

  // `text` begins with the percent sign.
  static constexpr TraceConversion Parse(std::string_view text) {
    TraceConversion c;
    size_t at = 1;
    c.flags = Span(text, &at, "-+ #0");
    c.width = Number(text, &at);
    if (at < text.size() && text[at] == '.') {
      ++at;
      c.precision = Number(text, &at);
      if (c.precision < 0) c.precision = 0;
    }
    c.length = Span(text, &at, "hljztqL");
    if (at < text.size()) c.type = text[at++];
    c.size = at;
    return c;
  }

 private:
  static constexpr std::string_view Span(std::string_view text, size_t* at, std::string_view set) {
    const size_t from = *at;
    while (*at < text.size() && set.find(text[*at]) != std::string_view::npos) ++*at;
    return text.substr(from, *at - from);
  }

  // Reads a number from `text` at `*at`. Answers -1 if there is none.
  static constexpr int Number(std::string_view text, size_t* at) {
    int number = -1;
    for (; *at < text.size() && text[*at] >= '0' && text[*at] <= '9'; ++*at) {
      number = (number < 0 ? 0 : number) * 10 + (text[*at] - '0');
      if (number > MaxWidth) number = MaxWidth;
    }
    return number;
  }
};

// Tells how many strings and numbers an entry has, and which of them come first
// in its format. In the entry itself, strings always lie before numbers.
struct TracePattern {
  enum : uint8_t {
    // 0 to 16 stand for that many numbers and no string.
    StringNumbers = 17,
    TwoStringsNumbers = 18,
    FourStrings = 19,
    ThreeStrings = 20,
    NumbersString = 21,
    NumbersTwoStrings = 22,
    Preformatted = 23,  // one string, four slots long
    None = 255,
  };
  static constexpr int MaxNumbers = 16;
};

enum class TraceKind : uint8_t { Number, Real, String };

template <class T>
constexpr TraceKind TraceKindOf() {
  using Plain = std::decay_t<T>;
  if constexpr (std::is_floating_point_v<Plain>) return TraceKind::Real;
  if constexpr (std::is_convertible_v<T, std::string_view> || std::is_same_v<Plain, StringRef>) {
    return TraceKind::String;
  }
  return TraceKind::Number;
}

// The pattern for arguments of these kinds, None when an entry can't hold them.
constexpr uint8_t TracePatternOf(const TraceKind* kinds, size_t count) {
  size_t strings = 0;
  size_t firstString = count, lastString = 0;
  for (size_t i = 0; i < count; ++i) {
    if (kinds[i] != TraceKind::String) continue;
    if (strings++ == 0) firstString = i;
    lastString = i;
  }
  const size_t numbers = count - strings;
  if (numbers > TracePattern::MaxNumbers) return TracePattern::None;
  if (strings == 0) return numbers;
  if (lastString - firstString + 1 != strings) return TracePattern::None;
  if (strings > 2) {
    if (numbers > 0 || strings > 4) return TracePattern::None;
    return strings == 3 ? TracePattern::ThreeStrings : TracePattern::FourStrings;
  }
  if (firstString == 0) {
    return strings == 1 ? TracePattern::StringNumbers : TracePattern::TwoStringsNumbers;
  }
  if (lastString != count - 1) return TracePattern::None;
  return strings == 1 ? TracePattern::NumbersString : TracePattern::NumbersTwoStrings;
}

constexpr bool TraceFormatFits(std::string_view format, const TraceKind* kinds, size_t count) {
  size_t next = 0;
  for (size_t at = format.find('%'); at != format.npos; at = format.find('%', at)) {
    const TraceConversion c = TraceConversion::Parse(format.substr(at));
    at += c.size;
    if (c.type == '%') continue;
    if (next == count) return false;
    const TraceKind kind = kinds[next++];
    if (kind == TraceKind::String ? !c.TakesString()
        : kind == TraceKind::Real ? !c.TakesReal()
                                  : !c.TakesNumber()) {
      return false;
    }
  }
  return next == count;
}

// If a format is wrong, the compiler refuses a call of one of these functions,
// and its error shows the function's name.
void TheFormatDoesNotFitTheArguments();
void StringsMustStandTogetherBeforeOrAfterTheNumbers();

// The format of a log line with arguments of the types `Args`: a literal.
template <class... Args>
struct TraceFormat {
  // The Number at the end isn't an argument's. It only keeps the array from being empty.
  static constexpr TraceKind Kinds[] = {TraceKindOf<Args>()..., TraceKind::Number};
  static constexpr uint8_t Pattern = TracePatternOf(Kinds, sizeof...(Args));

  const char* text;

  consteval TraceFormat(const char* literal) : text(literal) {
    if (Pattern == TracePattern::None) StringsMustStandTogetherBeforeOrAfterTheNumbers();
    if (!TraceFormatFits(literal, Kinds, sizeof...(Args))) TheFormatDoesNotFitTheArguments();
  }
};

// The arguments as they lie in an entry: `words` words of 8 bytes. Each string
// takes a slot of `slotBytes`, each number a word.
struct TraceArguments {
  uint8_t pattern;
  const uint8_t* data;
  size_t words;
  size_t slotBytes;
};

// Appends the text of a log line. Neither the format nor the arguments are
// trusted, they may come from a file: a conversion that has no argument of
// its kind is written as it stands.
void AppendTraceMessage(std::string* out, std::string_view format, const TraceArguments& arguments);

}  // namespace vorl::fs
