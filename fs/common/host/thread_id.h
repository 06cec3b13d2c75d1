#pragma once

#include <unistd.h>

#include <cstdint>

namespace vorl::fs {

// The work queue that the calling thread serves (fs/common/dispatch.h): the
// queue's number in the low 16 bits, and that of its instance in the upper 32.
// 0 in an application thread.
inline constinit thread_local uint64_t CpuQKey = 0;
constexpr uint64_t CpuQidMask = 65535;
constexpr int MaxInstances = 32;

inline uint16_t MyCpuQid() {
  return CpuQKey & CpuQidMask;
}
inline uint32_t MyInstanceId() {
  return CpuQKey >> 32;
}

// The kernel's id of the calling thread, as log lines show it.
inline uint64_t GetMyThreadId() {
  static constinit thread_local uint64_t threadId = 0;
  if (threadId == 0) threadId = gettid();
  return threadId;
}

}  // namespace vorl::fs
