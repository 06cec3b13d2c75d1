#include "testing/cluster/files/segments.h"

#include <sys/shm.h>

namespace vorl::fs::standin {

Segment::~Segment() {
  shmdt(base_);
}

std::shared_ptr<const Segment> Segments::Attach(int id) {
  std::lock_guard<std::mutex> hold(mtx_);
  if (const auto known = attached_.find(id); known != attached_.end()) return known->second;

  // Segments of clients that are gone would stay in memory as long as this process is attached.
  shmid_ds status;
  std::erase_if(attached_, [&status](const auto& other) {
    return shmctl(other.first, IPC_STAT, &status) != 0 || status.shm_nattch <= 1;
  });

  void* base = shmat(id, nullptr, 0);
  if (base == reinterpret_cast<void*>(-1)) return nullptr;
  const size_t size = shmctl(id, IPC_STAT, &status) == 0 ? status.shm_segsz : 0;
  return attached_[id] = std::make_shared<const Segment>(base, size);
}

}  // namespace vorl::fs::standin
