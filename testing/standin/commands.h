#pragma once

#include <cstdint>
#include <ostream>
#include <sstream>
#include <string>
#include <vector>

// The commands that can be typed into vorl-standin. Each topic has a file with a table of its
// commands, and a line in AllCommands (commands.cc).
namespace vorl::fs::standin {

class Cluster;
struct ClusterOptions;

struct Stage {
  Cluster& cluster;
  const ClusterOptions& options;
};

// The words behind a command's name, taken one after the other. A word that is missing or unfit
// throws std::invalid_argument.
class Words {
 public:
  explicit Words(const std::string& line) : rest_(line) {}

  bool More();
  std::string Text();
  std::string TextOr(const std::string& otherwise) { return More() ? Text() : otherwise; }
  int64_t Number() { return NumberOf(Text()); }
  // Takes a word with two hexadecimal digits for each byte.
  std::string Hex();

  static int64_t NumberOf(const std::string& text);

 private:
  std::istringstream rest_;
};

struct Command {
  const char* name;
  const char* arguments;
  const char* help;
  // Writes whole lines to `out`, and throws if it fails.
  void (*run)(Words& words, const Stage& stage, std::ostream& out);
};

std::vector<Command> NodeCommands();
std::vector<Command> FileCommands();
std::vector<Command> TableCommands();

// Returns the list of commands for the help text.
std::string ListCommands();
// Runs the command in `line`. Throws what the command throws, or if there is no such command.
void Obey(const std::string& line, const Stage& stage, std::ostream& out);

}  // namespace vorl::fs::standin
