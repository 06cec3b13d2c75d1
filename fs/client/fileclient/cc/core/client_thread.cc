#include "fs/client/fileclient/cc/core/client_thread.h"

#include <unistd.h>

#include <memory>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {

int ClientThread::Start(std::function<void()> run) {
  if (started_) return 0;
  std::lock_guard<std::mutex> hold(mtx_);
  if (started_ || stopping_) return 0;
  startedAt_ = Clock::Get().SteadyMillis();
  // If a round fails for lack of memory, the thread goes on with the next.
  const auto goOn = [run = std::move(run)] {
    while (CodeOf([&] { return run(), 0; })) continue;
  };
  if (const int err = CodeOf([&] { return StartBackgroundThread(goOn, &thread_); })) return err;
  process_ = getpid();
  started_ = true;
  return 0;
}

bool ClientThread::Pause(uint64_t millis) {
  Clock& clock = Clock::Get();
  std::unique_lock<std::mutex> lock(mtx_);
  const uint64_t from = startedAt_ ? std::exchange(startedAt_, 0) : clock.SteadyMillis();
  clock.IdleUntil(lock, wake_, from + millis, [this] { return stopping_ || woken_; });
  woken_ = false;
  return !stopping_;
}

void ClientThread::Wake() {
  if (StayedInParent()) return;
  std::lock_guard<std::mutex> hold(mtx_);
  woken_ = true;
  wake_.notify_one();
}

bool ClientThread::StayedInParent() const {
  return started_ && process_ != getpid();
}

void ClientThread::Stop() {
  if (StayedInParent()) {
    // In the child, these copies of the parent's objects look as if the thread waited for them, and
    // their destructors would wait for the thread. So they are made anew.
    std::construct_at(&mtx_);
    std::construct_at(&wake_);
    std::construct_at(&thread_);
  }
  std::unique_lock<std::mutex> lock(mtx_);
  stopping_ = true;
  wake_.notify_one();
  BackgroundThread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

}  // namespace vorl::fs
