#pragma once

#include <fcntl.h>
#include <sched.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

// For tests and benchmarks that need a kernel.
namespace vorl::mount {

constexpr int Skipped = 77;  // an exit status

// An empty folder on a tmpfs, for the work of RunApart().
inline std::string scratch;

// Enters namespaces of its own, so that it can mount. Returns the reason if that is impossible,
// else nothing. A user who isn't root becomes root within them.
inline std::string EnterNamespaces() {
  const auto failed = [](const char* what) { return what + (": " + std::string(strerror(errno))); };
  const std::string uid = std::to_string(geteuid()), gid = std::to_string(getegid());
  if (unshare(CLONE_NEWNS | CLONE_NEWIPC | (uid == "0" ? 0 : CLONE_NEWUSER))) {
    return failed("no namespaces");
  }
  if (uid != "0") {
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << "0 " + uid + " 1";
    std::ofstream("/proc/self/gid_map") << "0 " + gid + " 1";
  }
  const int device = open("/dev/fuse", O_RDWR | O_CLOEXEC);
  if (device < 0) return failed("/dev/fuse");
  const char* const place = scratch.c_str();
  const std::string options = "rootmode=40000,user_id=0,group_id=0,fd=" + std::to_string(device);
  const bool mounts = ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                      ::mount("probe", place, "fuse", 0, options.c_str()) == 0 &&
                      umount2(place, MNT_DETACH) == 0 &&
                      ::mount("scratch", place, "tmpfs", 0, "mode=755") == 0;
  const std::string why = mounts ? "" : failed("mounting is refused");
  close(device);
  return why;
}

// Call this in main(), before there are threads. Runs `work` in a process with mounts and shared
// memory of its own, and returns that process's status, or Skipped. All processes that it has
// started are killed when it ends, or after `seconds`. They are killed together: one that waits for
// a mount's daemon can't die before the daemon does.
inline int RunApart(unsigned seconds, const std::function<int()>& work) {
  char folder[] = "/tmp/vorl-mount.XXXXXX";
  if (!mkdtemp(folder)) return perror(folder), 1;
  scratch = folder;
  static pid_t group;
  if ((group = fork()) == 0) {
    setpgid(0, 0);
    const std::string why = EnterNamespaces();
    if (!why.empty()) printf("Skipped, for nothing can be mounted here: %s\n", why.c_str());
    exit(why.empty() ? work() : Skipped);
  }
  if (group < 0) return perror("fork"), 1;
  setpgid(group, group);
  for (const int end : {SIGALRM, SIGINT, SIGTERM, SIGHUP}) {
    signal(end, [](int) { kill(-group, SIGKILL); });
  }
  alarm(seconds);
  siginfo_t child = {};
  waitid(P_PID, group, &child, WEXITED | WNOWAIT);
  kill(-group, SIGKILL);
  waitpid(group, nullptr, 0);
  rmdir(folder);
  if (child.si_code == CLD_EXITED) return child.si_status;
  fprintf(stderr, "Ended by signal %d; its time limit was %u seconds\n", child.si_status, seconds);
  return 1;
}

inline pid_t StartShell(const std::string& script) {
  const char* const words[] = {"bash", "-euo", "pipefail", "-c", script.c_str(), nullptr};
  pid_t pid;
  if (posix_spawnp(&pid, words[0], nullptr, nullptr, const_cast<char**>(words), environ)) {
    throw std::runtime_error("no bash");
  }
  return pid;
}

// Waits for a process, and returns its exit status.
inline int WaitFor(pid_t pid) {
  int status = -1;
  waitpid(pid, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// Runs a script, and returns its exit status. The script ends at the first command that fails.
inline int Shell(const std::string& script) {
  return WaitFor(StartShell(script));
}

// A daemon in the foreground, and its mount in the scratch folder.
class Mount {
 public:
  // Runs `command` with the mount's folder behind it. Throws if the command ends before the mount
  // is there.
  explicit Mount(const std::string& name = "mount",
                 const std::string& command = VORL_MOUNT " --allow-other")
      : path_(scratch + "/" + name) {
    mkdir(path_.c_str(), 0755);
    pid_ = StartShell("exec " + command + " " + path_);
    while (!IsThere()) {
      if (waitpid(pid_, nullptr, WNOHANG) != 0) throw std::runtime_error(command + " has ended");
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  }
  ~Mount() { Stop(); }
  Mount(const Mount&) = delete;
  Mount& operator=(const Mount&) = delete;

  const std::string& path() const { return path_; }
  pid_t pid() const { return pid_; }

  bool IsThere() const {
    struct stat inside, outside;
    return stat(path_.c_str(), &inside) == 0 && stat(scratch.c_str(), &outside) == 0 &&
           inside.st_dev != outside.st_dev;
  }

  // Both wait for the daemon's end and return its exit status, or 0 if they have returned it
  // before.
  int WaitForEnd() { return pid_ ? WaitFor(std::exchange(pid_, 0)) : 0; }
  int Stop() {
    if (pid_) kill(pid_, SIGTERM);
    return WaitForEnd();
  }

 private:
  const std::string path_;
  pid_t pid_ = 0;
};

}  // namespace vorl::mount
