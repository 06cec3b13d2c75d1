// Mounts a cluster. See Help, and docs/mount.md.

#include <getopt.h>
#include <poll.h>
#include <pthread.h>
#include <semaphore.h>
#include <sys/mount.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>

#include "kernel_size.h"
#include "requests.h"

using namespace vorl::mount;

namespace {

constexpr char Help[] = R"help(usage: vorl-mount [--cluster NAME] [--allow-other] DIR

Shows a cluster's files at DIR, until that is unmounted or you press Ctrl-C.

  --cluster NAME   one of the clusters file; else its first
  --allow-other    for all users of this host, each with his own rights
)help";

constexpr uint32_t ReadAheadSessions = 128;
constexpr uint32_t HeartbeatSeconds = 1;

struct Arguments {
  std::string cluster;
  bool allowOther = false;
  std::string directory;
};

void Report(const std::string& what, int code) {
  fuseLogging(LogOfMain, __LINE__, Fatal, "%s: %s", what.c_str(), strerror(code));
}

// Only for the start. Later, programs have written bytes that must still be flushed.
[[noreturn]] void Fail(const std::string& what, int code) {
  Report(what, code);
  exit(1);
}

Arguments Parse(int argc, char** argv) {
  const option options[] = {{"cluster", required_argument, nullptr, 'c'},
                            {"allow-other", no_argument, nullptr, 'a'},
                            {"help", no_argument, nullptr, 'h'},
                            {}};
  Arguments arguments;
  for (int option; (option = getopt_long(argc, argv, "", options, nullptr)) != -1;) {
    if (option == 'c') arguments.cluster = optarg;
    if (option == 'a') arguments.allowOther = true;
    if (option == 'h') fputs(Help, stdout), exit(0);
    if (option == '?') exit(2);
  }
  if (optind != argc - 1) fputs(Help, stderr), exit(2);
  char* const absolute = realpath(argv[optind], nullptr);
  if (!absolute) Fail(argv[optind], errno);
  arguments.directory = absolute;
  free(absolute);
  return arguments;
}

void Connect(std::string* cluster) {
  init_params_t params = {};
  params.ra_sessions = ReadAheadSessions;
  if (fuseInit(nullptr, &params) != 0) Fail("The library doesn't start", errno);
  if (cluster->empty()) {
    char* first;
    int count;
    const int code = fuseGetClusters(&first, 1, &count);
    if (code || count < 1)
      Fail("No cluster in $VORL_HOME/conf/vorl-clusters.conf", code > 0 ? code : ENOENT);
    *cluster = first;
    free(first);
  }
  FuseFid root;
  FuseFileAttr attr;
  if (fuseConnectCluster(cluster->c_str(), &fs, nullptr) || getattrpath_ll(fs, "/", &root, &attr)) {
    const int code = errno;
    Fail("Can't reach cluster " + *cluster, code);
  }
  SetRoot(root);
}

// Blocks all signals for the calling thread. Only the thread that serves requests may take them,
// for a signal has to wake it up.
void TakeNoSignals() {
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);
}

// The first signal lets the mount flush and close what is open. While its cluster is away, that
// can't end, so another signal ends the mount at once.
//
// A process has one Signals, and its thread may last as long as the process.
class Signals {
 public:
  static constexpr int Ending[] = {SIGHUP, SIGINT, SIGTERM};
  static constexpr int WakingUp = SIGUSR1;  // ends a system call of the thread that serves

  static void Handle(fuse_session* session, const char* directory) {
    session_ = session;
    directory_ = directory;
    sem_init(&arrived_, 0, 0);
    signal(SIGPIPE, SIG_IGN);
    struct sigaction action = {};  // no SA_RESTART, so the signal ends system calls
    action.sa_handler = [](int) {};
    sigaction(WakingUp, &action, nullptr);
    action.sa_handler = [](int) {
      EndSession();
      sem_post(&arrived_);
    };
    for (const int one : Ending) {
      // After `nohup`, a logout mustn't end the mount; nor a Ctrl-C for the script that has started
      // it in the background.
      struct sigaction inherited;
      sigaction(one, nullptr, &inherited);
      if (inherited.sa_handler != SIG_IGN) sigaction(one, &action, nullptr);
    }
    std::thread(EndAtOnceIfAsked).detach();
  }
  // Call this before the session is destroyed.
  static void Ignore() {
    for (const int one : Ending) signal(one, SIG_IGN);
  }

 private:
  static void Await() {
    while (sem_wait(&arrived_) != 0) {
    }
  }

  static void EndAtOnceIfAsked() {
    TakeNoSignals();
    Await();
    usleep(500'000);
    // Two signals often come together, from a terminal and a shell. Only a signal that comes after
    // this line may lose data.
    fputs(
        "vorl-mount: waiting until all is written. Another signal ends the mount at once, and "
        "what isn't written is lost\n",
        stderr);
    while (sem_trywait(&arrived_) == 0) {
    }
    Await();
    // If a thread of this process waits in the kernel, the process can't end. This wakes the
    // thread, but only root may do it. If the session is unmounted already, another mount may be at
    // that place by now.
    pollfd device = {fuse_session_fd(session_), 0, 0};
    if (device.fd >= 0 && poll(&device, 1, 0) == 0) umount2(directory_, MNT_FORCE | MNT_DETACH);
    fuse_session_unmount(session_);  // works even if the mount is in use
    _exit(1);
  }

  static inline fuse_session* session_;
  static inline const char* directory_;
  static inline sem_t arrived_;
};

// Registers the mount with the location service and sends heartbeats. Its thread may last as long
// as the process, so this object is never destroyed.
class Registration {
 public:
  explicit Registration(const std::string& directory) : directory_(directory) {
    if (!Register()) exit(1);
  }

  // Call this on the thread that serves requests.
  void StartHeartbeats(fuse_session* session) {
    std::thread(&Registration::KeepBeating, this, session, pthread_self()).detach();
  }

  // Ends the heartbeats. Returns false if the location service has told the mount to end. Doesn't
  // wait for a heartbeat that is under way: it lasts for as long as the cluster is away.
  bool Stop() {
    std::lock_guard hold(mtx_);
    stopped_ = true;
    return !dismissed_;
  }

 private:
  // These two return whether the mount may go on.
  bool Register() {
    int shutdown = 0;
    const int code =
        fuseRegister(fs, directory_.c_str(), 0, &id_, &shutdown, false, HeartbeatSeconds);
    if (code == 0 && !shutdown) return true;
    if (code == ENOENT) {
      Report("The mount needs this host's name, in $VORL_HOME/hostname", code);
    } else {
      fuseLogging(LogOfMain, __LINE__, Fatal, "The cluster refuses the mount at %s, error %d",
                  directory_.c_str(), code);
    }
    return false;
  }
  bool Beat() {
    int again = 0;
    if (const int code = fuseHeartbeat(fs, id_, &again, false)) {
      fuseLogging(LogOfMain, __LINE__, Warn, "A heartbeat has failed, error %d", code);
    }
    return !again || Register();
  }

  void KeepBeating(fuse_session* session, pthread_t server) {
    TakeNoSignals();
    for (bool goesOn = true;;) {
      sleep(HeartbeatSeconds);
      goesOn = goesOn && Beat();
      std::lock_guard hold(mtx_);
      if (stopped_) return;
      dismissed_ = !goesOn;
      if (dismissed_) EndSession();
      // This signal is sent again at each turn: the thread that serves requests misses a signal
      // that comes just before it waits.
      if (fuse_session_exited(session)) pthread_kill(server, Signals::WakingUp);
    }
  }

  const std::string directory_;
  uint64_t id_ = 0;
  std::mutex mtx_;  // guards all below
  bool stopped_ = false;
  bool dismissed_ = false;
};

void Negotiate(void*, fuse_conn_info* connection) {
  connection->max_write = 1 << 20;
  connection->time_gran = 1'000'000;
  connection->max_background = MaxThreads / 2;
  // Lets the kernel clear the set-id bits, also at a truncation or for a new owner.
  connection->want &= ~FUSE_CAP_HANDLE_KILLPRIV;
  // Lets the kernel ask for several names of a directory at a time. Older libfuses than 3.17 don't
  // pass this on, and kernels before 4.20 might hang at the first look-up.
  if (connection->proto_minor >= 28) {
    connection->want |= connection->capable & FUSE_CAP_PARALLEL_DIROPS;
  }
}

fuse_session* NewSession(const Arguments& arguments) {
  fuse_lowlevel_ops operations = {};
  operations.init = Negotiate;
  ServeNames(&operations);
  ServeDirectories(&operations);
  ServeFiles(&operations);

  // With default_permissions the kernel checks access. The library checks none at an open, and the
  // daemon may be root.
  char* options = strdup("default_permissions,nosuid,nodev,subtype=vorl");
  fuse_opt_add_opt_escaped(&options, ("fsname=" + arguments.cluster).c_str());
  if (arguments.allowOther) fuse_opt_add_opt(&options, "allow_other");
  fuse_args words = FUSE_ARGS_INIT(0, nullptr);
  fuse_opt_add_arg(&words, "vorl-mount");
  fuse_opt_add_arg(&words, "-o");
  fuse_opt_add_arg(&words, options);
  fuse_session* const session = fuse_session_new(&words, &operations, sizeof operations, nullptr);
  fuse_opt_free_args(&words);
  free(options);
  return session;
}

// Serves until a signal or an unmount. Returns false if anything else has ended it.
bool ServeRequests(fuse_session* session) {
  fuse_loop_config* const config = fuse_loop_cfg_create();
  fuse_loop_cfg_set_max_threads(config, MaxThreads);
  const int result = fuse_session_loop_mt(session, config);
  fuse_loop_cfg_destroy(config);
  return result >= 0;
}

}  // namespace

int main(int argc, char** argv) {
  Arguments arguments = Parse(argc, argv);
  Connect(&arguments.cluster);
  static Registration& registration = *new Registration(arguments.directory);

  // If there is no session, libfuse itself has printed why.
  session = NewSession(arguments);
  if (!session) return 1;
  Signals::Handle(session, arguments.directory.c_str());
  if (fuse_session_mount(session, arguments.directory.c_str()) != 0) return 1;
  registration.StartHeartbeats(session);
  bool good = ServeRequests(session);

  fuse_session_unmount(session);
  good &= CloseAllFiles();
  CloseAllDirectories();
  good &= registration.Stop();
  Signals::Ignore();
  fuse_session_destroy(session);
  return good ? 0 : 1;
}
