/*
 * Creates, attaches and adjusts the System V shared memory segments that hold a Stats block, and
 * records in them which process is attached. Each way to get a segment ends in FillProcessInfo,
 * which writes the caller's slot. Nothing here points serverStats at a segment, so counting goes
 * to ownStats until a caller stores the new address there.
 */
#include "fs/common/stats.h"

#include <fcntl.h>
#include <sys/shm.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/common/assert.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/host/user_database.h"

namespace vorl::fs {
namespace {

constexpr char ProcessStat[] = "/proc/self/stat";

// Indexed by StatsProcessId, so the order must follow that enum. A name has at most 7 letters, and
// the zeros behind it fill the 8 bytes that FillProcessInfo copies.
constexpr char ProcessNames[StatsProcessIdMax][8] = {
    "fs", "rada", "nfs", "fuse", "client", "gateway", "host", "tool",
};

// Set up at compile time, like serverStats below, so static initializers in other files can
// already count.
constinit Stats ownStats = {};

// Prints a message and answers `error`, which is often errno: printing may
// change that.
[[gnu::format(printf, 2, 3)]] int Tell(int error, const char* format, ...) {
  va_list args;
  va_start(args, format);
  VTellHost(format, args);
  va_end(args);
  return error;
}

}  // namespace

constinit ServerStatsPointer serverStats{&ownStats};

uint64_t GetProcessStartTime() {
  char line[2047];
  const int fd = KeepOffStandard(open(ProcessStat, O_RDONLY | O_CLOEXEC));
  const ssize_t length = fd < 0 ? -1 : read(fd, line, sizeof(line) - 1);
  if (length < 0) TellHost("%s: %s\n", ProcessStat, strerror(errno));
  if (fd >= 0) close(fd);
  // Nothing read also counts as unknown, though no message is printed for it.
  if (length <= 0) return 0;
  line[length] = '\0';

  // The command's name stands in brackets and may itself hold blanks and
  // brackets. The start time comes 20 fields behind it.
  const char* field = strrchr(line, ')');
  // The first blank behind the bracket precedes field 3, so the 20th precedes field 22, the start
  // time. strtoull skips the blank itself. If a blank is missing, field turns null and the answer
  // is 0.
  for (int i = 0; field && i < 20; ++i) field = strchr(field + 1, ' ');
  return field ? strtoull(field, nullptr, 10) : 0;
}

// There is one slot per kind, so a second process of the same kind overwrites the first one's
// entry.
void Stats::FillProcessInfo(Stats* segment, StatsProcessId kind) {
  VORL_ASSERT(kind >= 0 && kind < StatsProcessIdMax);
  StatsProcessInfo* slot = &segment->attachedProcesses[kind];
  memcpy(slot->procName, ProcessNames[kind], sizeof(slot->procName));
  slot->pid = getpid();
  slot->startTime = GetProcessStartTime();
  segment->lastPid = slot->pid;
}

Stats* Stats::CreateAnonymousShm(size_t size, int* shmid, StatsProcessId kind) {
  *shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0666);
  if (*shmid < 0) {
    TellHost("***shmget failed, errno %d\n", errno);
    return nullptr;
  }
  void* memory = shmat(*shmid, nullptr, 0);
  if (memory == reinterpret_cast<void*>(-1)) {
    TellHost("shmat: could not attach to shared memory id %d, errno %d\n", *shmid, errno);
    // A segment isn't bound to its creator's life, so without this it would stay in the system
    // with nobody attached.
    shmctl(*shmid, IPC_RMID, nullptr);
    return nullptr;
  }
  // From now on the segment exists as long as a process is attached to it.
  if (shmctl(*shmid, IPC_RMID, nullptr) < 0) {
    TellHost("Failed shm-rmid for shmid %d, error %d\n", *shmid, errno);
    shmdt(memory);
    return nullptr;
  }
  FillProcessInfo(static_cast<Stats*>(memory), kind);
  return static_cast<Stats*>(memory);
}

Stats* Stats::CreateShm(key_t key, size_t size, StatsProcessId kind, int mode) {
  int shmid;
  // Fails if the segment exists but doesn't grant the mode. The lookup with flags 0 asks for no
  // permissions and so still finds it for removal. It is a loop because another process may make
  // the segment again before the next try. Processes attached to the removed segment keep the old
  // memory and don't see the new one.
  while ((shmid = shmget(key, size, IPC_CREAT | (mode & 0777))) < 0) {
    const int existing = shmget(key, size, 0);
    // Reached for errors that a removal can't cure, and also if the existing segment is smaller
    // than size; that one is left alone.
    if (existing < 0) {
      TellHost("***shmget failed, key %d, errno %d\n", key, errno);
      return nullptr;
    }
    if (shmctl(existing, IPC_RMID, nullptr) < 0) {
      TellHost("Failed shm-rmid for shmid %d, error %d\n", existing, errno);
      return nullptr;
    }
  }
  return AttachShm(shmid, kind);
}

Stats* Stats::AttachShm(int shmid, StatsProcessId kind) {
  void* memory = shmat(shmid, nullptr, 0);
  // shmat reports failure as -1, not as null.
  if (memory == reinterpret_cast<void*>(-1)) {
    TellHost("shmat: could not attach, errno %d\n", errno);
    return nullptr;
  }
  FillProcessInfo(static_cast<Stats*>(memory), kind);
  return static_cast<Stats*>(memory);
}

Stats* Stats::AttachShm(key_t key, size_t size, StatsProcessId kind) {
  const int shmid = shmget(key, size, 0);
  if (shmid < 0) {
    TellHost("***shmget failed, key %d, errno %d\n", key, errno);
    return nullptr;
  }
  return AttachShm(shmid, kind);
}

int Stats::ShmChangePerms(key_t key, size_t size, int mode, const char* user, const char* group) {
  // Makes the segment if the key has none yet, so permissions can be set before another process
  // attaches.
  const int shmid = shmget(key, size, IPC_CREAT | 0666);
  if (shmid < 0) return Tell(errno, "Could not get the shared memory with key %d\n", key);
  shmid_ds status;
  // IPC_SET writes owner, group and mode together, so the current values are read first and those
  // not asked for go back unchanged.
  if (shmctl(shmid, IPC_STAT, &status) < 0) {
    return Tell(errno, "Could not perform IPC_STAT on shared memory with id %d\n", shmid);
  }
  if (user) {
    HostUser owner;
    // The names are looked up before IPC_SET, so an unknown user or group leaves the segment's
    // permissions as they were.
    if (int rc = FindUser(user, &owner)) {
      return Tell(rc, "Could not get the %s user details\n", user);
    }
    status.shm_perm.uid = owner.uid;
  }
  if (group) {
    HostGroup owner;
    if (int rc = FindGroup(group, &owner)) {
      return Tell(rc, "Could not get %s group details\n", group);
    }
    status.shm_perm.gid = owner.gid;
  }
  if (mode != 0) status.shm_perm.mode = mode;
  if (shmctl(shmid, IPC_SET, &status) < 0) {
    return Tell(errno, "Could not set appropriate permissions to shared memory with id %d\n",
                shmid);
  }
  return 0;
}

}  // namespace vorl::fs
