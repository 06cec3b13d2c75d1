// Commands that stop servers, let them go wrong, and tell what they were asked.

#include <climits>
#include <stdexcept>

#include "testing/cluster/cluster.h"
#include "testing/cluster/mounts.h"
#include "testing/standin/commands.h"

namespace vorl::fs::standin {
namespace {

int ServerNumber(int64_t number, const Stage& stage) {
  if (number < 0 || number >= stage.options.servers) {
    throw std::invalid_argument("There is no such server.");
  }
  return number;
}

// Returns the nodes that serve a program.
std::vector<Node*> NodesOf(int program, const Stage& stage) {
  const bool location = program == RadaProgramId || program == RadaVolumeProgramId;
  std::vector<Node*> nodes;
  for (int i = 0; i < (location ? stage.options.radas : stage.options.servers); ++i) {
    nodes.push_back(location ? &stage.cluster.rada(i) : &stage.cluster.server(i));
  }
  return nodes;
}

void Kill(Words& words, const Stage& stage, std::ostream& out) {
  const int server = ServerNumber(words.Number(), stage);
  stage.cluster.KillServer(server);
  out << "File server " << server << " is dead.\n";
}

void Revive(Words& words, const Stage& stage, std::ostream& out) {
  const int server = ServerNumber(words.Number(), stage);
  stage.cluster.ReviveServer(server);
  out << "File server " << server << " is back.\n";
}

void TellPort(Words& words, const Stage& stage, std::ostream& out) {
  out << stage.cluster.server(ServerNumber(words.Number(), stage)).port() << '\n';
}

void Rename(rada::ContainerInfo* container, const std::string& host) {
  const auto rename = [&](Server& server) {
    for (IPAddress& address : *server.mutable_ips()) address.set_hostname(host);
  };
  if (container->has_mserver()) rename(*container->mutable_mserver());
  for (Server& server : *container->mutable_aservers()) rename(server);
}

void SetHostName(Words& words, const Stage& stage, std::ostream&) {
  const std::string host = words.Text();
  const auto ofRoot = Change<rada::ContainerRootLookupResponse>(
      [host](auto* reply) { Rename(reply->mutable_container(), host); });
  const auto ofOthers = Change<rada::ContainerLookupResponse>([host](auto* reply) {
    for (rada::ContainerInfo& container : *reply->mutable_containers()) Rename(&container, host);
  });
  for (Node* node : NodesOf(RadaProgramId, stage)) {
    node->Inject(RadaProgramId, rada::ContainerRootLookupProc, {.times = INT_MAX, .forge = ofRoot});
    node->Inject(RadaProgramId, rada::ContainerLookupProc, {.times = INT_MAX, .forge = ofOthers});
  }
}

void InjectFault(Words& words, const Stage& stage, std::ostream& out) {
  const int program = words.Number();
  const int procedure = words.Number();
  std::vector<Node*> nodes = NodesOf(program, stage);
  Fault fault;
  while (words.More()) {
    const std::string word = words.Text();
    const auto value = [&] { return Words::NumberOf(word.substr(word.find('=') + 1)); };
    if (word == "lost") {
      fault.loseReply = fault.hangUp = true;
    } else if (word == "held") {
      fault.delayMillis = Fault::Long;
    } else if (word == "adding") {
      // The client's parser lets an added field replace an earlier one of the same number.
      fault.forge = [more = words.Hex()](Frame& reply) { reply.message += more; };
    } else if (word.starts_with("status=")) {
      fault.status = value();
    } else if (word.starts_with("times=")) {
      fault.times = value();
    } else if (word.starts_with("server=")) {
      nodes = {&stage.cluster.server(ServerNumber(value(), stage))};
    } else {
      throw std::invalid_argument(word + " is no part of a fault; see --help.");
    }
  }
  for (Node* node : nodes) node->Inject(program, procedure, fault);
  out << "The fault is in place.\n";
}

void Heal(Words&, const Stage& stage, std::ostream&) {
  for (const int program : {RadaProgramId, FileServerProgramId}) {
    for (Node* node : NodesOf(program, stage)) node->Heal();
  }
}

void CountCalls(Words& words, const Stage& stage, std::ostream& out) {
  const int program = words.Number();
  const std::vector<Node*> nodes = NodesOf(program, stage);
  int calls = 0;
  do {
    const int procedure = words.Number();
    for (const Node* node : nodes) calls += node->Calls(program, procedure);
  } while (words.More());
  out << calls << '\n';
}

void ListComplaints(Words&, const Stage& stage, std::ostream& out) {
  for (const int program : {RadaProgramId, FileServerProgramId}) {
    for (const Node* node : NodesOf(program, stage)) {
      for (const std::string& complaint : node->Complaints()) out << complaint << '\n';
    }
  }
}

}  // namespace

std::vector<Command> NodeCommands() {
  return {
      {"kill", "N", "file server N dies; others take over its containers", Kill},
      {"revive", "N", "it is back", Revive},
      {"port", "N", "where it listens", TellPort},
      {"fault", "PROGRAM PROCEDURE [status=N] [lost] [held] [adding HEX] [times=N] [server=N]",
       "each server answers that status, loses the reply, waits for release, or says more",
       InjectFault},
      {"hostname", "NAME", "the location service calls all servers so, until it is healed",
       SetHostName},
      {"heal", "", "no fault is to come any more", Heal},
      {"calls", "PROGRAM PROCEDURE...", "how often they were called, on all servers", CountCalls},
      {"complaints", "", "what clients did against the rules", ListComplaints},
      {"reregister", "", "a mount is asked to register again",
       [](Words&, const Stage& stage, std::ostream&) { AskToRegisterAgain(&stage.cluster); }},
      {"dismiss", "", "a mount is asked to end",
       [](Words&, const Stage& stage, std::ostream&) { AskToShutDown(&stage.cluster); }},
  };
}

}  // namespace vorl::fs::standin
