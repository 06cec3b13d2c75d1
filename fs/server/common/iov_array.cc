/*
 * Stores the entries, inline at first and then in heap arrays that grow by 8, and frees the
 * buffers if the list owns them.
 */
#include "fs/server/common/iov_array.h"

#include <algorithm>

#include "fs/common/assert.h"

namespace vorl::fs {

IovArray::~IovArray() {
  Clear();
  if (iovs_ != inlineIovs_) delete[] iovs_;
}

void IovArray::Append(const iovec& entry, bool allocated) {
  // Only an empty list may change between owning and borrowing.
  VORL_ASSERT(niovs_ == 0 || allocated == allocMem_);
  allocMem_ = allocated;
  if (niovs_ == nallocIovs_) {
    auto* grown = new iovec[nallocIovs_ + kMinIovs];
    std::copy_n(iovs_, niovs_, grown);
    if (iovs_ != inlineIovs_) delete[] iovs_;
    iovs_ = grown;
    nallocIovs_ += kMinIovs;
  }
  iovs_[niovs_++] = entry;
}

void IovArray::Clear() {
  if (allocMem_) {
    // Entries that were reset hold null, which delete[] ignores.
    for (int i = 0; i < niovs_; ++i) delete[] static_cast<char*>(iovs_[i].iov_base);
  }
  niovs_ = 0;
}

void IovArray::Reset() {
  std::fill_n(iovs_, niovs_, iovec{});
}

}  // namespace vorl::fs
