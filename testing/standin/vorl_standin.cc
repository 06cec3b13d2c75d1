// A cluster on this machine, to try programs against. See Help.

#include <fcntl.h>
#include <getopt.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "testing/cluster/cluster.h"
#include "testing/cluster/tables/acknowledge.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/standin/commands.h"

using namespace vorl::fs::standin;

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
  --stream PATH[:N]         a stream; topics come with their first use, and have
                            N partitions (1); may be repeated
  --acknowledge-only        puts into tables succeed, and no row is kept: for
                            measuring; messages to a stream fail with 22
  --root DIR       writes the clusters file and tickets there, and leaves them; not
                   where the clusters file names other hosts than 127.0.0.1
  --driven         for a program that types: answers go to standard output, each
                   with a last line "ok" or "failed: WHY"; ends with its input;
                   give it a --root, too

A program finds the cluster by VORL_HOME, and your ticket by
VORL_TICKETFILE_LOCATION. Set them as vorl-standin tells you, or in a script:

  eval "$(vorl-standin &)"
  trap 'kill $STANDIN_PID' EXIT
  trap exit HUP INT TERM
  my_program

While it runs, you can type:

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
  bool driven = false;
  std::vector<std::pair<std::string, TableOptions>> tables;  // by path
  std::vector<std::pair<std::string, StreamOptions>> streams;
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

std::pair<std::string, StreamOptions> Stream(const std::string& text) {
  const size_t colon = text.rfind(':');
  StreamOptions options;
  if (colon != std::string::npos) options.partitions = Number("--stream", &text[colon + 1], 4096);
  return {text.substr(0, colon), options};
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
                            {"stream", required_argument, nullptr, 'q'},
                            {"acknowledge-only", no_argument, nullptr, 'a'},
                            {"root", required_argument, nullptr, 'R'},
                            {"driven", no_argument, nullptr, 'D'},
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
      case 'q':
        arguments.streams.push_back(Stream(optarg));
        break;
      case 'a':
        arguments.acknowledgeOnly = true;
        break;
      case 'R':
        arguments.cluster.installRoot = optarg;
        break;
      case 'D':
        arguments.driven = true;
        break;
      case 'h':
        printf("%s%s", Help, ListCommands().c_str());
        exit(0);
      default:
        exit(2);
    }
  }
  if (optind == argc) return arguments;
  fprintf(stderr, "%s%s", Help, ListCommands().c_str());
  exit(2);
}

// Throws if `clustersFile` names any host that no stand-in has: the folder may be the install root
// of a real cluster, which isn't ours to overwrite. A host in a comment counts, too, for somebody
// may want that line back.
void ExpectNoRealCluster(const std::string& clustersFile) {
  std::ifstream file(clustersFile);
  for (std::string line; std::getline(file, line);) {
    std::replace(line.begin(), line.end(), ';', ' ');  // a ";" separates the addresses of one host
    std::istringstream words(line);
    std::string word;
    words >> word;  // the cluster's name
    while (words >> word) {
      const bool isHost = word != "#" && word.find('=') == word.npos;
      if (!isHost || word.substr(0, word.find(':')) == "127.0.0.1") continue;
      throw std::runtime_error(clustersFile + " names \"" + word +
                               "\", so it may be a real cluster's. Choose another folder.");
    }
  }
}

// Reserves the folder for as long as this process lives. Throws if another stand-in uses it.
void Occupy(const std::string& root) {
  const int folder = open(root.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  for (int i = 0; i < 20; ++i) {
    if (flock(folder, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    usleep(100'000);  // the other stand-in may be about to end
  }
  throw std::runtime_error("another stand-in uses " + root + ". End it, or choose another folder.");
}

// Makes the folder that --root names, unless it exists, and returns its whole path.
std::string MakeRoot(const std::string& folder) {
  const std::string root = std::filesystem::absolute(folder);
  ExpectNoRealCluster(root + "/conf/vorl-clusters.conf");
  std::filesystem::create_directories(root);
  Occupy(root);
  return root;
}

// Quotes a text, so that a shell takes it as one word whatever it contains.
std::string Word(const std::string& text) {
  const auto isPlain = [](unsigned char byte) { return isalnum(byte) || strchr("/._-", byte); };
  if (std::all_of(text.begin(), text.end(), isPlain)) return text;
  std::string word = "'";
  for (const char byte : text) word += byte == '\'' ? "'\\''" : std::string(1, byte);
  return word + "'";
}

void Introduce(Cluster* cluster, const ClusterOptions& options, const std::string& root) {
  for (int i = 0; i < options.radas; ++i) {
    fprintf(stderr, "location service %d  127.0.0.1:%d\n", i, cluster->rada(i).port());
  }
  for (int i = 0; i < options.servers; ++i) {
    fprintf(stderr, "file server %d       127.0.0.1:%d\n", i, cluster->server(i).port());
  }
  // If the output isn't a terminal, a shell evaluates the line below, and nobody has to set
  // anything.
  if (isatty(STDOUT_FILENO)) {
    fprintf(stderr, "Programs find the cluster \"%s\" once you have set\n", options.name.c_str());
  }
  printf("export VORL_HOME=%s STANDIN_PID=%d", Word(root).c_str(), getpid());
  if (options.secure) {
    printf(" VORL_TICKETFILE_LOCATION=%s", Word(root + '/' + Cluster::TicketFile).c_str());
  }
  printf("\n");
  // Closing the output tells a script that waits for this line that it can go on.
  fclose(stdout);
}

void Answer(const std::string& line, const Stage& stage, bool driven) {
  std::ostream& out = driven ? std::cout : std::cerr;
  try {
    Obey(line, stage, out);
    if (driven) out << "ok" << std::endl;
  } catch (const std::exception& error) {
    out << (driven ? "failed: " : "") << error.what() << std::endl;
  }
}

bool IsIgnored(int signal) {
  struct sigaction action;
  return sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_IGN;
}

// Returns the signals that end this program. A signal that a script or nohup has set to be ignored
// isn't among them: a signalfd would report it all the same.
//
// An interactive bash sends each Ctrl-C at its prompt also to what it has started in "$(... &)".
// There it sets the signals of job control to be ignored. If they are, this program ignores SIGINT,
// too.
sigset_t SignalsThatEnd() {
  if (IsIgnored(SIGTSTP) && !isatty(STDIN_FILENO)) signal(SIGINT, SIG_IGN);
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    if (!IsIgnored(signal)) sigaddset(&signals, signal);
  }
  return signals;
}

// Runs the commands that are typed, until one of `signals` comes. With `driven` it also returns
// when the input ends.
void TakeCommands(const sigset_t& signals, const Stage& stage, bool driven) {
  pollfd inputs[] = {{signalfd(-1, &signals, SFD_CLOEXEC), POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  std::string typed;
  while (poll(inputs, 2, -1) >= 0 && inputs[0].revents == 0) {
    char bytes[1024];
    const ssize_t got = read(STDIN_FILENO, bytes, sizeof bytes);
    if (got <= 0 && driven) return;
    if (got <= 0) inputs[1].fd = -1;  // nobody will type anything any more
    typed.append(bytes, got > 0 ? got : 0);
    for (size_t end; (end = typed.find('\n')) != std::string::npos; typed.erase(0, end + 1)) {
      Answer(typed.substr(0, end), stage, driven);
    }
  }
}

void RunCluster(const Arguments& arguments, const sigset_t& signals) {
  Cluster cluster(arguments.cluster);
  const std::string& root = cluster.installRoot().path();
  if (arguments.cluster.installRoot.empty()) Occupy(root);
  for (int i = 1; i < arguments.containers; ++i) cluster.AddContainer();
  for (int i = 0; arguments.acknowledgeOnly && i < arguments.cluster.servers; ++i) {
    vorl::fs::standin::AcknowledgePutsOnly(&cluster.server(i));
  }
  for (const auto& [path, options] : arguments.tables) cluster.tables().Create(path, options);
  for (const auto& [path, options] : arguments.streams) cluster.AddStream(path, options);
  if (arguments.driven) {
    std::cout << "ok" << std::endl;
  } else {
    Introduce(&cluster, arguments.cluster, root);
  }
  TakeCommands(signals, {cluster, arguments.cluster}, arguments.driven);
}

}  // namespace

int main(int argc, char** argv) {
  Arguments arguments = Parse(argc, argv);

  // Block these signals before other threads start, which then block them, too. A thread that
  // doesn't could get such a signal and end the process at once.
  const sigset_t signals = SignalsThatEnd();
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  // In the background, a read from the terminal now fails instead of stopping this program. What is
  // typed there is for another program.
  signal(SIGTTIN, SIG_IGN);
  // A driver may die before it has read its answer.
  signal(SIGPIPE, SIG_IGN);

  try {
    std::string& root = arguments.cluster.installRoot;
    if (!root.empty()) root = MakeRoot(root);
    RunCluster(arguments, signals);
  } catch (const std::runtime_error& error) {
    fprintf(stderr, "vorl-standin: %s\n", error.what());
    return 2;
  }
  return 0;
}
