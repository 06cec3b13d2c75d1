#include "fs/client/fileclient/cc/data/pool_work.h"

namespace vorl::fs {
namespace {

struct Job {
  const std::shared_ptr<const currentUserInfo> user;
  const std::function<void()> work;
};

void RunAndDelete(JNIEnv*, void* arg, int) {
  const std::unique_ptr<Job> job(static_cast<Job*>(arg));
  const ThreadIdentity user(job->user);
  job->work();
}

AsyncReqBuffer* Schedule(PoolTerms terms, std::function<void()> work) {
  std::unique_ptr<Job> job(new Job{std::move(terms.user), std::move(work)});
  AsyncReqBuffer* const item =
      terms.pool.ScheduleAsyncRequest(RunAndDelete, job.get(), terms.lane, terms.server);
  job.release();
  return item;
}

}  // namespace

void StartOnPool(PoolTerms terms, std::function<void()> work) {
  Schedule(std::move(terms), std::move(work))->Free(nullptr);
}

PoolWork::PoolWork(std::function<void()> work, PoolTerms terms)
    : item_(Schedule(std::move(terms), std::move(work))) {}

void PoolWork::Wait() {
  if (!item_) return;
  item_->WaitOnCompletion();
  std::exchange(item_, nullptr)->Free(nullptr);
}

}  // namespace vorl::fs
