#include "fs/client/fileclient/cc/data/shmem.h"

#include <sys/mman.h>
#include <sys/shm.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstring>
#include <numeric>
#include <string>

#include "fs/common/assert.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/host/user_database.h"
#include "fs/common/install_root.h"
#include "fs/common/take_token.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataShmem;

// Lets the servers' group attach the segment. The system will remove it when no process has it
// attached any more.
int ShareSegment(int shmid, size_t size) {
  if (shmctl(shmid, IPC_RMID, nullptr) != 0) {
    const int err = errno;
    TellHost("Failed shm-rmid for shmid %d, error %d\n", shmid, err);
    return err;
  }
  shmid_ds status;
  if (shmctl(shmid, IPC_STAT, &status) != 0) {
    const int err = errno;
    TellHost("Failed shm-stat for shmid %d, %s error %d\n", shmid, STRERROR(err), err);
    return err;
  }
  VORL_ASSERT(size == status.shm_segsz);
  status.shm_perm.gid = GetVorlGid();
  status.shm_perm.mode = 0660;
  if (shmctl(shmid, IPC_SET, &status) != 0) {
    const int err = errno;
    TellHost("Failed shm-set for shmid %d, %s error %d\n", shmid, STRERROR(err), err);
    return err;
  }
  return 0;
}

}  // namespace

Shmem& shmem = *new Shmem;

gid_t GetVorlGid() {
  std::string text;
  ReadTextFile(InstallRoot() + "/conf/daemon.conf", &text);
  for (std::string_view lines = text; !lines.empty();) {
    std::string line(TakeToken(&lines, '\n'));
    char* rest = nullptr;
    const char* key = strtok_r(line.data(), "=", &rest);
    if (!key || strcmp(key, "vorl.daemon.group") != 0) continue;
    const char* name = strtok_r(nullptr, "=", &rest);
    if (!name) return 0;
    HostGroup group;
    const int found = FindGroup(name, &group);
    if (found == 0) return group.gid;
    const int err = found == ENOENT ? EINVAL : found;
    GTRACE(Client, ERROR, "GetGid failed, could not get groupinfo for group %s, error: %s(%lld)",
           name, STRERROR(err), err);
    return 0;
  }
  return 0;
}

Shmem::~Shmem() {
  if (base_) shmdt(base_);
}

int Shmem::Init(int numTotalPages, int numRAPages) {
  VORL_ASSERT(!base_);
  std::lock_guard lock(mtx_);  // Java may ask for pages while its first client starts
  // Requests name a place in the segment with 31 bits.
  if (numTotalPages > 0 && numTotalPages <= INT_MAX / static_cast<int>(BlockSize)) {
    std::vector<std::atomic<bool>> retired(numTotalPages);
    avail_.reserve(numTotalPages);
    if (const int err = CreateSegment(static_cast<size_t>(numTotalPages) * BlockSize)) return err;
    retired_.swap(retired);
    avail_.resize(numTotalPages);
    std::iota(avail_.begin(), avail_.end(), 0);
  }
  numRAPages_ = availRAPages_ = numRAPages;
  return 0;
}

int Shmem::CreateSegment(size_t size) {
  const int shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
  if (shmid < 0) {
    const int err = errno;
    TellHost("Failed to create shared memory, %s(%d)\n", STRERROR(err), err);
    return err;
  }
  void* base = shmat(shmid, nullptr, 0);
  if (base == reinterpret_cast<void*>(-1)) {
    const int err = errno;
    TellHost("Failed to attach to shared memory id %d, error %d\n", shmid, err);
    shmctl(shmid, IPC_RMID, nullptr);
    return err;
  }
  if (const int err = CodeOf([&] { return ShareSegment(shmid, size); })) {
    shmdt(base);
    return err;
  }
  shmid_ = shmid;
  base_ = static_cast<char*>(base);
  shmSize_ = size;
  return 0;
}

char* Shmem::AllocLocked() {
  if (avail_.empty()) return nullptr;
  const size_t index = avail_.back();
  avail_.pop_back();
  return base_ + index * BlockSize;
}

void Shmem::FreeLocked(void* page) {
  VORL_ASSERT(Contains(page));
  if (!IsRetired(page)) avail_.push_back(GetPageIndex(page));
}

char* Shmem::AllocPage() {
  std::lock_guard lock(mtx_);
  return AllocLocked();
}

void Shmem::FreePage(void* page) {
  std::lock_guard lock(mtx_);
  FreeLocked(page);
}

char* Shmem::AllocRAPage() {
  std::lock_guard lock(mtx_);
  if (availRAPages_ < 1 || avail_.empty()) return nullptr;
  availRAPages_--;
  return AllocLocked();
}

void Shmem::FreeRAPage(void* page) {
  std::lock_guard lock(mtx_);
  availRAPages_++;
  FreeLocked(page);
}

bool Shmem::AllocIov(iovec* iov, int n) {
  std::lock_guard lock(mtx_);
  if (std::ssize(avail_) < n) return false;
  for (int i = 0; i < n; i++) iov[i] = {AllocLocked(), BlockSize};
  return true;
}

void Shmem::FreeIov(iovec* iov, int n) {
  std::lock_guard lock(mtx_);
  for (int i = 0; i < n && iov[i].iov_base; i++) {
    FreeLocked(iov[i].iov_base);
    iov[i].iov_base = nullptr;
  }
}

void Shmem::Retire(std::span<const iovec> pages) {
  for (const iovec& page : pages) {
    if (Contains(page.iov_base)) retired_[GetPageIndex(page.iov_base)] = true;
  }
}

bool Shmem::CanDetach() {
  static const bool can = sysconf(_SC_PAGESIZE) <= long{BlockSize};
  return can;
}

bool Shmem::Detach(std::span<const iovec> pages) {
  Retire(pages);
  for (const iovec& page : pages) {
    if (!Contains(page.iov_base)) continue;
    char* const place = base_ + size_t(GetPageIndex(page.iov_base)) * BlockSize;
    char bytes[BlockSize];
    memcpy(bytes, place, BlockSize);
    if (mmap(place, BlockSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1,
             0) == MAP_FAILED) {
      return false;
    }
    memcpy(place, bytes, BlockSize);
  }
  return true;
}

int Shmem::GetNumAvailPages() const {
  std::lock_guard lock(mtx_);
  return avail_.size();
}

int Shmem::GetNumAvailRAPages() const {
  std::lock_guard lock(mtx_);
  return availRAPages_;
}

}  // namespace vorl::fs
