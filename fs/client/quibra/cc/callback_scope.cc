#include "fs/client/quibra/cc/callback_scope.h"

#include <mutex>
#include <utility>

namespace vorl::fs {
namespace {

constinit std::mutex waitsMtx;  // innermost; guards these two
constinit WaitForCallbacks* waitsInCallbacks = nullptr;
constinit uint64_t searches = 0;

}  // namespace

void WaitForCallbacks::Enter(bool waitsForItself) {
  std::lock_guard<std::mutex> hold(waitsMtx);
  ++searches;
  closesCircle_ = waitsForItself || LeadsBackLocked(awaited_);
  if (!closesCircle_) next_ = std::exchange(waitsInCallbacks, this);
}

void WaitForCallbacks::Leave() {
  std::lock_guard<std::mutex> hold(waitsMtx);
  WaitForCallbacks** link = &waitsInCallbacks;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
}

bool WaitForCallbacks::LeadsBackLocked(const void* awaited) const {
  for (WaitForCallbacks* wait = waitsInCallbacks; wait; wait = wait->next_) {
    if (!wait->scope_->Includes(awaited) || wait->awaited_ == ended_) continue;
    if (std::exchange(wait->lastSearch_, searches) == searches) continue;
    if (scope_->Includes(wait->awaited_) || LeadsBackLocked(wait->awaited_)) return true;
  }
  return false;
}

}  // namespace vorl::fs
