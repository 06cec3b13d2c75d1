#include "fs/common/random.h"

#include <pthread.h>
#include <sys/random.h>

#include <atomic>
#include <cerrno>
#include <cstring>

#include "fs/common/assert.h"

namespace vorl::fs {
namespace {

constexpr int IvLen = 16;

struct Counter {
  uint32_t process = 0;  // the value of thisProcess when `iv` was made, or 0
  uint8_t iv[IvLen] = {};
};
constinit thread_local Counter counter;

constinit std::atomic<uint32_t> thisProcess{1};
// From the moment the library is loaded: a program may fork while a thread of it encrypts.
const int watching = pthread_atfork(nullptr, nullptr, [] { ++thisProcess; });

uint32_t ThisProcess() {
  VORL_ASSERT(watching == 0);
  return thisProcess.load(std::memory_order_relaxed);
}

}  // namespace

void GenerateRandomBlock(void* to, size_t count) {
  auto* next = static_cast<uint8_t*>(to);
  while (count > 0) {
    const ssize_t got = getrandom(next, count, 0);
    if (got < 0 && errno == EINTR) continue;
    VORL_ASSERT(got > 0);  // without random bytes there is no safe way to go on
    next += got;
    count -= got;
  }
}

uint8_t* GetThreadSpecificIV() {
  const uint32_t process = ThisProcess();
  if (counter.process != process) {
    GenerateRandomBlock(counter.iv, IvLen);
    counter.process = process;
  }
  return counter.iv;
}

void GetAndUpdateIV(uint8_t* iv, uint32_t dataLen) {
  uint8_t* next = GetThreadSpecificIV();
  memcpy(iv, next, IvLen);
  int digit = IvLen - 1;
  for (; dataLen > 0; dataLen >>= 8) --digit;
  while (digit >= 0 && ++next[digit] == 0) --digit;
}

}  // namespace vorl::fs
