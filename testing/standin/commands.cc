#include "testing/standin/commands.h"

#include <charconv>
#include <stdexcept>

namespace vorl::fs::standin {
namespace {

std::vector<Command> AllCommands() {
  std::vector<Command> all;
  for (const std::vector<Command>& topic : {
           NodeCommands(),
           FileCommands(),
           TableCommands(),
       }) {
    all.insert(all.end(), topic.begin(), topic.end());
  }
  return all;
}

template <class Number>
bool ParseWhole(std::string_view text, int base, Number* number) {
  const auto [end, error] = std::from_chars(text.begin(), text.end(), *number, base);
  return error == std::errc() && end == text.end();
}

}  // namespace

bool Words::More() {
  return !(rest_ >> std::ws).eof();
}

std::string Words::Text() {
  std::string word;
  if (!(rest_ >> word)) throw std::invalid_argument("A word is missing; see --help.");
  return word;
}

std::string Words::Hex() {
  const std::string digits = Text();
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2) {
    uint8_t byte;
    if (i + 1 == digits.size() || !ParseWhole(digits.substr(i, 2), 16, &byte)) {
      throw std::invalid_argument(digits + " is not hexadecimal bytes.");
    }
    bytes += static_cast<char>(byte);
  }
  return bytes;
}

int64_t Words::NumberOf(const std::string& text) {
  int64_t number;
  if (!ParseWhole(text, 10, &number)) throw std::invalid_argument(text + " is no number.");
  return number;
}

std::string ListCommands() {
  constexpr size_t HelpColumn = 19;
  std::string list;
  for (const Command& command : AllCommands()) {
    std::string line = std::string("  ") + command.name + ' ' + command.arguments;
    if (line.size() >= HelpColumn) {
      list += line + '\n';
      line.clear();
    }
    line.resize(HelpColumn, ' ');
    list += line + command.help + '\n';
  }
  return list;
}

void Obey(const std::string& line, const Stage& stage, std::ostream& out) {
  Words words(line);
  if (!words.More()) return;
  const std::string name = words.Text();
  for (const Command& command : AllCommands()) {
    if (name == command.name) return command.run(words, stage, out);
  }
  throw std::invalid_argument("There is no command " + name + "; see --help.");
}

}  // namespace vorl::fs::standin
