#include "fs/client/fileclient/cc/libhbase/open_puts.h"

#include <algorithm>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/host/background_thread.h"

namespace vorl::fs {
namespace {

constexpr int ManyReturned = 1024;
constexpr int FewReturned = 16;
constexpr int LetIn = 100;  // sends that needn't look at the clock

}  // namespace

void OpenPuts::NoteSent() {
  ++numSent_;
  if (HasRoom() || IsThreadOfLibrary()) return;
  Clock& clock = Clock::Get();
  std::unique_lock<std::mutex> lock(mtx_);
  for (const int64_t first = numCalledBack_;;) {
    const uint64_t now = clock.SteadyMillis();
    const int64_t before = numCalledBack_;
    // If callbacks put as much as they are called for, there is never room, however many return.
    if (now < freeUntil_ || before - first >= ManyReturned) {
      most_ = count() + LetIn;
      return;
    }
    const bool hasRoom =
        clock.IdleUntil(lock, haveCalledBack_, now + pause_, [this] { return HasRoom(); });
    if (numCalledBack_ != before && pause_ < MostPatience) pause_ += Patience;
    if (hasRoom) return;
    if (numCalledBack_ != before) continue;
    const bool fewReturned = before - std::exchange(calledBackAtLastPause_, before) < FewReturned;
    pause_ = fewReturned ? std::min(2 * pause_, MostPause) : std::max(pause_ / 2, LeastPause);
    freeUntil_ = clock.SteadyMillis() + 2 * pause_;
  }
}

void OpenPuts::NoteCalledBack() {
  if (++numCalledBack_ % FewReturned != 0) return;
  const std::lock_guard<std::mutex> hold(mtx_);
  if (count() <= Most) {
    most_ = Most;
    if (count() <= Most / 2) pause_ = LeastPause;
  } else {
    most_ = std::max<int64_t>(most_ - FewReturned / 2, Most);
  }
  haveCalledBack_.notify_all();
}

}  // namespace vorl::fs
