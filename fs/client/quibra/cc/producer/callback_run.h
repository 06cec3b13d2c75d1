#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <utility>

#include "fs/common/clock.h"

namespace vorl::fs {

// The callbacks of one request, which a thread runs one after the other. Senders that wait for room
// mustn't have to wait for the last one. So while the callbacks are slow, this object tells of
// those that have returned.
class CallbackRun {
 public:
  // How many records may share one call into the program.
  static constexpr int MostAtOnce = 400;

  // `tell` gets the bytes of the records whose callbacks have returned since its last call, at
  // first none. It answers whether other records are on their way, whose senders may wait.
  explicit CallbackRun(std::function<bool(uint64_t bytes)> tell) : tell_(std::move(tell)) {
    Tell();
  }

  // How many records may share the next call. Nobody hears of them before it returns. So if others
  // may wait, they are few until callbacks have turned out to be quick.
  int atOnce() const { return atOnce_; }

  // Call this after each call into the program, with the bytes and the number of its records.
  void NoteReturn(uint64_t bytes, int records = 1) {
    untold_ += bytes;
    if ((unseen_ -= records) > 0) return;
    atOnce_ = std::min(8 * atOnce_, MostAtOnce);
    if (Clock::Get().SteadyMillis() - toldAt_ >= SlowMillis) Tell();
    unseen_ = std::min(atOnce_, MostUnseen);
  }

 private:
  static constexpr uint64_t SlowMillis = 5;
  static constexpr int MostUnseen = 50;  // quick callbacks may be followed by slow ones

  void Tell() {
    atOnce_ = tell_(std::exchange(untold_, 0)) ? 1 : MostAtOnce;
    toldAt_ = Clock::Get().SteadyMillis();
  }

  const std::function<bool(uint64_t)> tell_;
  int atOnce_ = 1;
  uint64_t untold_ = 0;
  int unseen_ = 1;  // how many records return before the next look at the clock, which takes time
  uint64_t toldAt_ = 0;
};

}  // namespace vorl::fs
