// Tablets change their shape. Each command ends with a list of them.

#include "testing/cluster/cluster.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/standin/commands.h"

namespace vorl::fs::standin {
namespace {

void PrintTablets(const FidMsg& table, const Stage& stage, std::ostream& out) {
  for (const TabletDesc& tablet : stage.cluster.tables().Tablets(table)) {
    out << '[' << tablet.startkey() << ", " << tablet.endkey() << ")  "
        << tablet.spaceusage().numrows() << " rows in container " << tablet.fid().cid() << '\n';
  }
}

void ListTablets(Words& words, const Stage& stage, std::ostream& out) {
  PrintTablets(stage.cluster.files().FidOf(words.Text()), stage, out);
}

template <auto Change>
void Reshape(Words& words, const Stage& stage, std::ostream& out) {
  const FidMsg table = stage.cluster.files().FidOf(words.Text());
  Change(stage.cluster.tables(), table, words.TextOr(""));
  PrintTablets(table, stage, out);
}

void Split(TableService& tables, const FidMsg& table, const std::string& key) {
  tables.Split(table, key);
}
void Merge(TableService& tables, const FidMsg& table, const std::string& key) {
  tables.Merge(table, key);
}
void Move(TableService& tables, const FidMsg& table, const std::string& key) {
  tables.Move(table, key);
}

}  // namespace

std::vector<Command> TableCommands() {
  return {
      {"tablets", "PATH", "lists a table's tablets", ListTablets},
      {"split", "PATH KEY", "a new tablet starts at KEY", Reshape<Split>},
      {"merge", "PATH KEY", "the tablet that holds KEY takes the next one in", Reshape<Merge>},
      {"move", "PATH KEY", "the tablet that holds KEY goes to another container", Reshape<Move>},
  };
}

}  // namespace vorl::fs::standin
