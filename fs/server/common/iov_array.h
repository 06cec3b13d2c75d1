#pragma once

#include <sys/uio.h>

#include <cstddef>

namespace vorl::fs {

// A growing list of buffers for the bulk data of one call.
//
// The list owns either all of its buffers or none. The first AddIov decides:
// with only a length, the list makes its buffers itself.
class IovArray {
 public:
  static constexpr int kMinIovs = 8;  // up to this number, entries need no allocation

  IovArray() = default;
  ~IovArray();

  IovArray(const IovArray&) = delete;
  IovArray& operator=(const IovArray&) = delete;

  void AddIov(void* base, size_t length) { Append({base, length}, false); }
  void AddIov(size_t length) { Append({new char[length], length}, true); }

  // Empties the list and frees the buffers that it owns.
  void Clear();

  // Call these when other code has taken over the buffer of one entry, or those
  // of all. The entries stay, but are empty.
  void ResetIov(int index) { iovs_[index] = {}; }
  void Reset();

  iovec* iovs() { return iovs_; }
  int niovs() const { return niovs_; }

 private:
  void Append(const iovec& entry, bool allocated);

  iovec inlineIovs_[kMinIovs];
  iovec* iovs_ = inlineIovs_;
  int nallocIovs_ = kMinIovs;
  int niovs_ = 0;
  bool allocMem_ = false;
};

}  // namespace vorl::fs
