#include "fs/client/fileclient/cc/location/backoff.h"

#include <algorithm>

#include "fs/common/clock.h"
#include "fs/common/random.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationBackoff;
constexpr int MaxSeconds = 90;

template <class... Args>
void Debug(uint8_t module, uint16_t line, std::type_identity_t<TraceFormat<Args...>> format,
           const Args&... args) {
  if (!GTrace::Records(module, TraceLevel::DEBUG)) return;
  TraceLine(ThisFile, line, module, TraceLevel::DEBUG, format, args...);
}

}  // namespace

void RadaBackoff(int numTries, bool isHardMount, uint8_t module) {
  const int seconds = isHardMount ? std::clamp(numTries, 0, MaxSeconds) : 1;
  Debug(module, __LINE__,
        "RadaBackoff: numTries: %lld, isHardMount: %lld, Sleeping for %lld seconds", numTries,
        isHardMount, seconds);
  Clock::Get().SleepFor(seconds * 1000);
}

void RadaFastBackoff(bool allRadasChecked, int numTries, bool isHardMount, uint8_t module) {
  if (allRadasChecked) {
    Debug(module, __LINE__, "RadaFastBackoff: doing regular backoff");
    RadaBackoff(numTries, isHardMount, module);
    return;
  }
  Debug(module, __LINE__,
        "RadaFastBackoff: numTries: %lld, isHardMount: %lld, Sleeping for %lld seconds", numTries,
        isHardMount, 1);
  Clock::Get().SleepFor(1000);
}

void RadaRandomMilliBackoff(uint64_t min, uint64_t max, uint8_t module) {
  uint64_t random;
  GenerateRandomBlock(&random, sizeof random);
  const uint64_t millis = min + random % (max - min + 1);
  Debug(module, __LINE__, "RadaRandomMilliBackoff: sleeping for %ld milli seconds", millis);
  Clock::Get().SleepFor(millis);
}

}  // namespace vorl::fs
