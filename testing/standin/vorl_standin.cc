// A cluster on this machine, to try programs against. See Help.

#include <getopt.h>
#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <stdexcept>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "testing/cluster/cluster.h"
#include "testing/cluster/tables/acknowledge.h"
#include "testing/cluster/tables/table_service.h"

using vorl::fs::standin::Cluster;
using vorl::fs::standin::ClusterOptions;
using vorl::fs::standin::TableOptions;

namespace {

constexpr char Help[] = R"help(usage: vorl-standin [option...]

Runs a small cluster in this one process, for programs that need one to talk
to. It lives in memory, can be reached from this machine only, and is gone when
you press Ctrl-C. Its root directory is yours, and holds only /vorl.

  --servers N      file servers (3)
  --radas N        nodes of the location service (1)
  --containers N   containers of the root volume (1)
  --name NAME      the cluster's name (standin)
  --other NAME     /vorl/NAME leads to another cluster; may be repeated
  --secure         wants tickets and encrypts; a ticket for you comes with it
  --table PATH:FAMILY,...   a table with these families; may be repeated
  --json-table PATH         a table of documents; may be repeated
  --acknowledge-only        puts succeed, and no row is kept: for measuring

A program finds the cluster by VORL_HOME, and your ticket by
VORL_TICKETFILE_LOCATION. Set them as vorl-standin tells you, or in a script:

  eval "$(vorl-standin &)"
  my_program
  kill $STANDIN_PID

While it runs, you can type:

  kill N           file server N dies; others take over its containers
  revive N         it is back
  tablets PATH     lists a table's tablets
  split PATH KEY   a new tablet starts at KEY
  merge PATH KEY   the tablet that holds KEY takes the next one in
  move PATH KEY    the tablet that holds KEY goes to another container
)help";

constexpr int MaxNodes = 100;

int Number(const char* option, const char* text, int max) {
  char* end;
  const long number = strtol(text, &end, 10);
  if (*end == '\0' && number >= 1 && number <= max) return static_cast<int>(number);
  fprintf(stderr, "vorl-standin: %s takes a number from 1 to %d\n", option, max);
  exit(2);
}

struct Arguments {
  ClusterOptions cluster;
  int containers = 1;
  bool acknowledgeOnly = false;
  std::vector<std::pair<std::string, TableOptions>> tables;  // by path
};

std::pair<std::string, TableOptions> BinaryTable(const std::string& text) {
  const size_t colon = text.rfind(':');
  TableOptions options;
  std::istringstream names(colon == std::string::npos ? "" : text.substr(colon + 1));
  for (std::string name; getline(names, name, ',');) options.families.push_back({name});
  if (!options.families.empty()) return {text.substr(0, colon), options};
  fputs("vorl-standin: --table takes PATH:FAMILY,...\n", stderr);
  exit(2);
}

Arguments Parse(int argc, char** argv) {
  const option options[] = {{"servers", required_argument, nullptr, 's'},
                            {"radas", required_argument, nullptr, 'r'},
                            {"containers", required_argument, nullptr, 'c'},
                            {"name", required_argument, nullptr, 'n'},
                            {"other", required_argument, nullptr, 'o'},
                            {"secure", no_argument, nullptr, 'S'},
                            {"table", required_argument, nullptr, 't'},
                            {"json-table", required_argument, nullptr, 'j'},
                            {"acknowledge-only", no_argument, nullptr, 'a'},
                            {"help", no_argument, nullptr, 'h'},
                            {}};
  Arguments arguments;
  for (int option; (option = getopt_long(argc, argv, "", options, nullptr)) != -1;) {
    switch (option) {
      case 's':
        arguments.cluster.servers = Number("--servers", optarg, MaxNodes);
        break;
      case 'r':
        arguments.cluster.radas = Number("--radas", optarg, MaxNodes);
        break;
      case 'c':
        arguments.containers = Number("--containers", optarg, 1'000'000);
        break;
      case 'n':
        arguments.cluster.name = optarg;
        break;
      case 'o':
        arguments.cluster.otherClusters.push_back(optarg);
        break;
      case 'S':
        arguments.cluster.secure = true;
        break;
      case 't':
        arguments.tables.push_back(BinaryTable(optarg));
        break;
      case 'j':
        arguments.tables.push_back({optarg, {.json = true}});
        break;
      case 'a':
        arguments.acknowledgeOnly = true;
        break;
      case 'h':
        fputs(Help, stdout);
        exit(0);
      default:
        exit(2);
    }
  }
  if (optind == argc) return arguments;
  fputs(Help, stderr);
  exit(2);
}

void Introduce(Cluster* cluster, const ClusterOptions& options) {
  for (int i = 0; i < options.radas; ++i) {
    fprintf(stderr, "location service %d  127.0.0.1:%d\n", i, cluster->rada(i).port());
  }
  for (int i = 0; i < options.servers; ++i) {
    fprintf(stderr, "file server %d       127.0.0.1:%d\n", i, cluster->server(i).port());
  }
  fprintf(stderr, "Programs find the cluster \"%s\" once you have set\n", options.name.c_str());
  const char* root = cluster->installRoot().path().c_str();
  printf("export VORL_HOME=%s STANDIN_PID=%d", root, getpid());
  if (options.secure) printf(" VORL_TICKETFILE_LOCATION=%s/%s", root, Cluster::TicketFile);
  printf("\n");
  // A script that waits for what there is to set can go on.
  fclose(stdout);
}

// Whatever the command, it ends with a list of the tablets.
void ObeyForTable(const std::string& command, std::istream& words, Cluster* cluster) {
  std::string path, key;
  words >> path >> key;
  const vorl::fs::FidMsg table = cluster->files().FidOf(path);
  if (command == "split") cluster->tables().Split(table, key);
  if (command == "merge") cluster->tables().Merge(table, key);
  if (command == "move") cluster->tables().Move(table, key);
  for (const vorl::fs::TabletDesc& tablet : cluster->tables().Tablets(table)) {
    fprintf(stderr, "[%s, %s)  %ld rows in container %u\n", tablet.startkey().c_str(),
            tablet.endkey().c_str(), tablet.spaceusage().numrows(), tablet.fid().cid());
  }
}

void Obey(const std::string& line, Cluster* cluster) {
  std::istringstream words(line);
  std::string command;
  int server = -1;
  words >> command;
  try {
    if (command == "tablets" || command == "split" || command == "merge" || command == "move") {
      return ObeyForTable(command, words, cluster);
    }
    if (!(words >> server)) server = -1;
    if (command == "kill") {
      cluster->KillServer(server);
      fprintf(stderr, "File server %d is dead.\n", server);
    } else if (command == "revive") {
      cluster->ReviveServer(server);
      fprintf(stderr, "File server %d is back.\n", server);
    } else if (!command.empty()) {
      fprintf(stderr, "Type kill, revive, tablets, split, merge or move; see --help.\n");
    }
  } catch (const std::out_of_range&) {
    fprintf(stderr, "There is no such server.\n");
  } catch (const std::system_error& error) {
    fprintf(stderr, "%s\n", error.what());
  }
}

// Until one of `signals` comes.
void TakeCommands(const sigset_t& signals, Cluster* cluster) {
  pollfd inputs[] = {{signalfd(-1, &signals, SFD_CLOEXEC), POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  std::string typed;
  while (poll(inputs, 2, -1) >= 0 && inputs[0].revents == 0) {
    char bytes[1024];
    const ssize_t got = read(STDIN_FILENO, bytes, sizeof bytes);
    if (got <= 0) inputs[1].fd = -1;  // nobody will type anything any more
    typed.append(bytes, got > 0 ? got : 0);
    for (size_t end; (end = typed.find('\n')) != std::string::npos; typed.erase(0, end + 1)) {
      Obey(typed.substr(0, end), cluster);
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  const Arguments arguments = Parse(argc, argv);

  // Before there are threads, which would die of them.
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  // In the background, what is typed is for somebody else.
  signal(SIGTTIN, SIG_IGN);

  Cluster cluster(arguments.cluster);
  for (int i = 1; i < arguments.containers; ++i) cluster.AddContainer();
  for (int i = 0; arguments.acknowledgeOnly && i < arguments.cluster.servers; ++i) {
    vorl::fs::standin::AcknowledgePutsOnly(&cluster.server(i));
  }
  try {
    for (const auto& [path, options] : arguments.tables) cluster.tables().Create(path, options);
  } catch (const std::system_error& error) {
    fprintf(stderr, "vorl-standin: %s\n", error.what());
    return 2;
  }
  Introduce(&cluster, arguments.cluster);
  TakeCommands(signals, &cluster);
  return 0;
}
