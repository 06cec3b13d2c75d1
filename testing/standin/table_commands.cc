// Commands that reshape tablets, and that make table servers do what no client can ask for.

#include <arpa/inet.h>

#include <climits>
#include <stdexcept>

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

void RefuseRows(Words& words, const Stage& stage, std::ostream&) {
  const FidMsg table = stage.cluster.files().FidOf(words.Text());
  RowFault fault = {static_cast<int>(words.Number())};
  if (words.More()) fault.times = words.Number();
  stage.cluster.tables().Inject(table, fault);
}

void HoldPuts(Words&, const Stage& stage, std::ostream&) {
  for (int i = 0; i < stage.options.servers; ++i) {
    stage.cluster.server(i).Inject(DBServerProgramId, PutProc,
                                   {.times = INT_MAX, .delayMillis = Fault::Long});
  }
}

void ReleasePuts(Words&, const Stage& stage, std::ostream&) {
  for (int i = 0; i < stage.options.servers; ++i) {
    stage.cluster.server(i).Heal();
    stage.cluster.server(i).EndDelays();
  }
}

template <auto Change>
void Replication(Words& words, const Stage& stage, std::ostream&) {
  (stage.cluster.tables().*Change)(stage.cluster.files().FidOf(words.Text()));
}

void SetGateways(Words& words, const Stage& stage, std::ostream&) {
  std::vector<IPPort> gateways;
  while (words.More()) {
    const std::string word = words.Text();
    const size_t colon = word.find(':');
    IPPort& gateway = gateways.emplace_back();
    gateway.set_port(Words::NumberOf(word.substr(colon + 1)));
    std::istringstream hosts(word.substr(0, colon));
    for (std::string host; getline(hosts, host, ',');) {
      in_addr address;
      if (inet_pton(AF_INET, host.c_str(), &address) != 1) {
        throw std::invalid_argument(host + " is no address.");
      }
      gateway.add_hosts(ntohl(address.s_addr));
    }
  }
  stage.cluster.tables().SetGateways(gateways);
}

void ShowRequests(Words& words, const Stage& stage, std::ostream& out) {
  const int procedure = words.Number();
  const int program = words.More() ? words.Number() : int{DBServerProgramId};
  for (int i = 0; i < stage.options.servers; ++i) {
    for (const Request& request : stage.cluster.server(i).Log()) {
      if (request.program != program || request.procedure != procedure) continue;
      for (const uint8_t byte : request.message) {
        out << "0123456789abcdef"[byte >> 4] << "0123456789abcdef"[byte & 15];
      }
      out << '\n';
    }
  }
}

}  // namespace

std::vector<Command> TableCommands() {
  return {
      {"tablets", "PATH", "lists a table's tablets", ListTablets},
      {"split", "PATH KEY", "a new tablet starts at KEY", Reshape<Split>},
      {"merge", "PATH KEY", "the tablet that holds KEY takes the next one in", Reshape<Merge>},
      {"move", "PATH KEY", "the tablet that holds KEY goes to another container", Reshape<Move>},
      {"refuse", "PATH STATUS [N]", "the table's next row, or N, that are written get this status",
       RefuseRows},
      {"hold", "", "puts wait for their replies", HoldPuts},
      {"release", "", "those that wait go on, and no fault is to come any more", ReleasePuts},
      {"lag", "PATH", "the table's indexes and replicas fall behind",
       Replication<&TableService::HoldReplication>},
      {"catchup", "PATH", "they catch up", Replication<&TableService::ReleaseReplication>},
      {"gateways", "[ADDRESS,...]:PORT...", "these are the cluster's gateways", SetGateways},
      {"requests", "PROCEDURE [PROGRAM]",
       "its latest requests, in hexadecimal; without a program, those to table servers",
       ShowRequests},
  };
}

}  // namespace vorl::fs::standin
