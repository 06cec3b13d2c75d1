#include "fs/client/fileclient/cc/data/spare_pages.h"

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <new>
#include <utility>

namespace vorl::fs {
namespace {

constexpr int64_t SinglePagesKept = 1000;

struct SparePage {
  SparePage* next;
};

constinit std::mutex availMtx_;
SparePage* availM_ = nullptr;  // guarded by availMtx_
int64_t availCount_ = 0;       // made by AllocOnePage and not deleted; guarded by availMtx_

void PushLocked(void* page) {
  availM_ = new (page) SparePage{availM_};
}

char* PopLocked() {
  SparePage* page = availM_;
  availM_ = page->next;
  return reinterpret_cast<char*>(page);
}

}  // namespace

void AllocRegIov(iovec* iov, int n, int pageSize) {
  const size_t length = pageSize;
  int i = 0;
  if (length <= BlockSize) {
    std::lock_guard lock(availMtx_);
    while (i < n && availM_) iov[i++] = {PopLocked(), length};
  }
  while (i < n) {
    // Even if less is asked for, make a whole page: once it is freed, a later call takes it for
    // one.
    char* const page = new (std::nothrow) char[std::max<size_t>(length, BlockSize)];
    if (!page) {
      FreeRegIov(iov, i);
      throw std::bad_alloc();
    }
    iov[i++] = {page, length};
  }
}

void FreeRegIov(iovec* iov, int n) {
  std::lock_guard lock(availMtx_);
  for (int i = 0; i < n; i++) {
    if (iov[i].iov_base) PushLocked(iov[i].iov_base);
    iov[i].iov_base = nullptr;
  }
}

char* AllocOnePage() {
  {
    std::lock_guard lock(availMtx_);
    if (availM_) return PopLocked();
    availCount_++;
  }
  return new char[BlockSize];
}

void FreeOnePage(void* page) {
  {
    std::lock_guard lock(availMtx_);
    if (availCount_ <= SinglePagesKept) return PushLocked(page);
    availCount_--;
  }
  delete[] static_cast<char*>(page);
}

void FreeSparePages() {
  SparePage* page;
  {
    std::lock_guard lock(availMtx_);
    page = std::exchange(availM_, nullptr);
  }
  while (page) delete[] reinterpret_cast<char*>(std::exchange(page, page->next));
}

}  // namespace vorl::fs
