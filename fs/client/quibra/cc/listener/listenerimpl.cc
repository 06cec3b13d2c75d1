#include "fs/client/quibra/cc/listener/listenerimpl.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <new>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/quibra/cc/listener/commit.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/clock.h"
#include "fs/common/guid.h"
#include "fs/common/host/persist.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Listenerimpl;

constexpr int64_t ShortestPeriodMillis = 100;  // if the settings say 0 or less
constexpr int64_t LongestPeriodMillis = int64_t{1} << 40;
constexpr uint64_t ShortageMillis = 100;  // after this time there may be memory again

std::atomic<int> numListeners{0};

}  // namespace

// Deletes consumers, on one thread for the whole process. Where the last reference to a consumer
// goes, it can't be deleted: that may be one of the threads that its destructor joins, or a caller
// may hold a lock. The thread runs while there is something to delete. Add() takes no memory.
class Undertaker {
 public:
  static void Add(ListenerImpl* listener) {
    std::lock_guard<std::mutex> hold(mtx_);
    listener->nextToDelete_ = std::exchange(first_, listener);
    // If no thread can be started, this consumer is deleted together with the next one.
    if (!running_) running_ = StartDetachedThread(Run, 1 << 20) == 0;
  }

 private:
  static void Run() {
    std::unique_lock<std::mutex> lock(mtx_);
    while (ListenerImpl* const listener = first_) {
      first_ = listener->nextToDelete_;
      lock.unlock();
      delete listener;
      --numListeners;
      lock.lock();
    }
    running_ = false;
  }

  static constinit std::mutex mtx_;  // guards these; innermost
  static constinit ListenerImpl* first_;
  static constinit bool running_;
};
constinit std::mutex Undertaker::mtx_;
constinit ListenerImpl* Undertaker::first_ = nullptr;
constinit bool Undertaker::running_ = false;

// A consumer's life.

ListenerImpl::ListenerImpl(const QuibraConfig* config, JNIEnv* env, _jobject* userInfo)
    : QuibraClient(config, ListenerMagic, env, userInfo, nullptr),
      fetching_(std::make_unique<FetchScheduler>(this)),
      subscriptions_(std::make_unique<Subscriptions>(this)),
      committer_(std::make_unique<Committer>(this)),
      group_(std::make_unique<Group>(this)) {
  char guid[40];
  GenerateGuidAsString(guid);
  listenerId_ = guid;
  GTRACE(StreamsListener, DEBUG, "Set the listener id to %s", listenerId_);
  const std::string clientId = ClientId();
  GTRACE(StreamsListener, DEBUG, "(client id %s) starting", clientId);
  ++numListeners;
}

std::shared_ptr<ListenerImpl> ListenerImpl::Create(const QuibraConfig* config, JNIEnv* env,
                                                   _jobject* userInfo) {
  std::shared_ptr<ListenerImpl> listener(new ListenerImpl(config, env, userInfo), DeleteLater);
  listener->self_ = listener;
  bool hasStarted = false;
  const int err = CodeOf([&] { return hasStarted = listener->StartThreads(), 0; });
  if (hasStarted) return listener;
  listener->Close();
  if (err) throw std::bad_alloc();
  return nullptr;
}

std::shared_ptr<ListenerImpl> ListenerImpl::GetListener(const QuibraConfig* config, JNIEnv* env,
                                                        _jobject* userInfo) {
  std::shared_ptr<ListenerImpl> listener = Create(config, env, userInfo);
  if (!listener || (GetDefaultClusterClient() && !listener->initError())) return listener;
  listener->Close();
  return nullptr;
}

void ListenerImpl::Close() {
  ListenerLock lock = Lock();
  SetMagic(NoHandle);
  if (std::exchange(closed_, true)) return;
  timers_.clear();
  for (std::condition_variable* waiters : {&turnCV_, &genericCV_, &timerCV_}) waiters->notify_all();
  WakePollsLocked();
  fetching_->CloseLocked();
  committer_->CloseLocked();
  const bool isCalledBack = IsCallingBackLocked(true);
  lock.unlock();

  const WaitForCallbacks wait(this, &subscriptionMtx_);
  if (!wait.closesCircle()) return FinishClose(!isCalledBack);
  FinishLater([this, isCalledBack] { FinishClose(!isCalledBack); });
}

void ListenerImpl::FinishClose(bool revoke) {
  std::shared_ptr<ListenerImpl> self;
  FetchScheduler::TopicFeedToFeedBuffer gone;
  Persist([&] {
    ListenerLock lock = Lock();
    AwaitCallbacksLocked(lock);
    committer_->ReportRestLocked(lock);
    subscriptions_->CloseLocked(lock, revoke);
    return 0;
  });
  ListenerLock lock = Lock();
  gone = fetching_->RemoveAllLocked();
  AwaitCallbacksLocked(lock);
  silenced_ = true;
  self = std::move(self_);
  // The process may end right after this, so the group's servers are told now.
  if (!CallbackScope::IsInAny()) CodeOf([&] { return group_->SayFarewellLocked(lock), 0; });
}

void ListenerImpl::DeleteLater(ListenerImpl* listener) {
  Undertaker::Add(listener);
}

// All threads of the consumer have let go of it, so they are about to end, and joining them takes
// no time.
ListenerImpl::~ListenerImpl() {
  for (BackgroundThread& thread : threads_) thread.join();
  GTRACE(StreamsListener, INFO, "Closed ListenerImpl %llu", this);
}

int ListenerImpl::NumListeners() {
  return numListeners;
}

// A consumer's threads.

// Starts all the threads that a consumer needs. Without any of them, it would sooner or later get
// no more messages, or lose its partitions or its position.
bool ListenerImpl::StartThreads() {
  const ListenerLock lock = Lock();
  if (const int err = StartThreadLocked([this] { RunTimers(); })) {
    GTRACE(StreamsListener, ERROR, "Could not start timer thread, err:%lld", err);
    return false;
  }
  return (!config_.autoCommitEnabled_ ||
          StartPeriodicLocked("auto committer thread", config_.autoCommitIntervalMS_,
                              [this] { committer_->CommitByItself(); })) &&
         StartPeriodicLocked("metadata refresher thread", config_.metadataMaxAgeMillis_,
                             [this] { subscriptions_->RefreshAllLater(); }) &&
         (config_.groupId_.empty() ||
          StartPeriodicLocked("heartbeat thread", Group::HeartbeatMillis,
                              [this] { group_->Heartbeat(); })) &&
         StartPeriodicLocked("unknownTopicRefresher", config_.unknownTopicsScanInterval_,
                             [this] { subscriptions_->ScanUnknownTopics(); });
}

int ListenerImpl::StartThreadLocked(std::function<void()> run) {
  threads_.reserve(threads_.size() + 1);  // a thread that found no place there couldn't be joined
  BackgroundThread thread;
  const int err =
      StartBackgroundThread([pin = shared_from_this(), run = std::move(run)] { run(); }, &thread);
  if (err == ENOMEM) throw std::bad_alloc();
  if (!err) threads_.push_back(std::move(thread));
  return err;
}

bool ListenerImpl::StartPeriodicLocked(const char* name, int64_t periodMillis,
                                       std::function<void()> step) {
  const uint64_t period =
      periodMillis > 0 ? std::min(periodMillis, LongestPeriodMillis) : ShortestPeriodMillis;
  const uint64_t first = Clock::Get().SteadyMillis() + period;
  const int err = StartThreadLocked([this, period, first, step = std::move(step)] {
    ListenerLock lock = Lock();
    for (uint64_t next = first;
         !Clock::Get().IdleUntil(lock, genericCV_, next, [this] { return closed_; });) {
      lock.unlock();
      CodeOf([&step] { return step(), 0; });
      next = Clock::Get().SteadyMillis() + period;
      lock.lock();
    }
  });
  if (err) GTRACE(StreamsListener, ERROR, "Could not start %s, err:%lld", name, err);
  return err == 0;
}

void ListenerImpl::AtLocked(uint64_t millis, std::function<void()> due) {
  if (closed_) return;
  const auto timer = timers_.emplace(millis, std::move(due));
  if (timer == timers_.begin()) timerCV_.notify_all();
}

void ListenerImpl::RepairLaterLocked() {
  repairAt_ = std::min(repairAt_, Clock::Get().SteadyMillis() + ShortageMillis);
  timerCV_.notify_all();
}

void ListenerImpl::PauseLocked(ListenerLock& lock) {
  Clock::Get().WaitFor(lock, genericCV_, ShortageMillis,
                       [this, wasClosed = closed_] { return closed_ != wasClosed; });
}

uint64_t ListenerImpl::NextTimerLocked() const {
  return std::min(timers_.empty() ? UINT64_MAX : timers_.begin()->first, repairAt_);
}

void ListenerImpl::RunTimers() {
  ListenerLock lock = Lock();
  while (!closed_) {
    const uint64_t first = NextTimerLocked();
    if (first == UINT64_MAX) {
      timerCV_.wait(lock);
      continue;
    }
    const auto hasChanged = [this, first] { return closed_ || NextTimerLocked() < first; };
    if (Clock::Get().IdleUntil(lock, timerCV_, first, hasChanged)) continue;
    if (repairAt_ == first) {
      repairAt_ = UINT64_MAX;
      fetching_->RepairLocked();
      committer_->ReportLaterLocked();
      continue;
    }
    auto timer = timers_.extract(timers_.begin());
    if (CodeOf([&timer] { return timer.mapped()(), 0; }) == 0) continue;
    timer.key() = Clock::Get().SteadyMillis() + RetryMillis;
    timers_.insert(std::move(timer));
  }
}

void ListenerImpl::RunOnPool(std::function<void()> work) {
  // The work may go on for as long as messages come. So it counts as blocking, and other work of
  // the pool needn't wait for it.
  StartOnPool({.lane = WriteQueue::Streams, .user = nullptr},
              [pin = shared_from_this(), work = std::move(work)]() mutable {
                const WriteQueue::BlockingScope blocking;
                work();
                work = nullptr;  // what it holds may close a stream
              });
}

void ListenerImpl::AskOnPool(const ServerOfCid& server, std::function<void()> work) {
  StartOnPool({.lane = WriteQueue::Streams, .server = server, .user = nullptr},
              [pin = shared_from_this(), work = std::move(work)]() mutable {
                work();
                work = nullptr;
              });
}

// Callbacks, and changes of the subscription.

// A call into the application. While this object lives, the lock is released.
struct ListenerImpl::CallUnderWay : ListLink<ListenerImpl> {
  CallUnderWay(ListenerImpl* listener, ListenerLock& lock) : listener(listener), lock(lock) {
    listener->callingBack_.PushBack(this);
    lock.unlock();
  }
  ~CallUnderWay() {
    lock.lock();
    Unlink();
    listener->turnCV_.notify_all();
  }

  ListenerImpl* const listener;
  ListenerLock& lock;
  const std::thread::id thread = std::this_thread::get_id();
};

bool ListenerImpl::CallBackLocked(ListenerLock& lock, const std::function<void()>& callback,
                                  bool whileClosing) {
  if (whileClosing ? silenced_ : closed_) return false;
  const CallUnderWay call(this, lock);
  const CallbackScope scope(this, CallbackScope::OfConsumer);
  callback();
  return true;
}

bool ListenerImpl::IsCallingBackLocked(bool onThisThread) {
  for (CallUnderWay* call = callingBack_.Front(); call; call = callingBack_.Next(call)) {
    if ((call->thread == std::this_thread::get_id()) == onThisThread) return true;
  }
  return false;
}

void ListenerImpl::AwaitCallbacksLocked(ListenerLock& lock) {
  WriteQueue::BlockingScope blocking;
  turnCV_.wait(lock, [this] { return !IsCallingBackLocked(false); });
}

SubscriptionTurn::SubscriptionTurn(ListenerImpl* listener) : listener_(listener) {
  ListenerLock lock = listener->Lock();
  std::thread::id& holder = listener->subscriptionMtx_;
  const auto isFree = [&holder] { return holder == std::thread::id(); };
  if (!isFree()) {
    const WaitForCallbacks wait(&holder);
    const WriteQueue::BlockingScope blocking;
    const auto isOver = [&] { return listener->closed_ || isFree(); };
    if (!wait.closesCircle()) listener->turnCV_.wait(lock, isOver);
  }
  error_ = listener->closed_ ? EINVAL : !isFree() ? EDEADLK : 0;
  if (error_) return;
  holder = std::this_thread::get_id();
  scope_.emplace(&holder, CallbackScope::OfTurn);
}

SubscriptionTurn::~SubscriptionTurn() {
  if (error_) return;
  scope_.reset();
  const ListenerLock lock = listener_->Lock();
  listener_->subscriptionMtx_ = {};
  listener_->turnCV_.notify_all();
}

}  // namespace vorl::fs
