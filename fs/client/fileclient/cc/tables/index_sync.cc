#include "fs/client/fileclient/cc/tables/index_sync.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesIndexSync;
constexpr uint64_t PassMillis = 100;
constexpr int64_t LongestIntervalUS = 5'000'000;
constexpr uint64_t RefusedMillis = 300;  // until a tablet that has refused itself is asked again

using Hold = std::lock_guard<std::mutex>;
using Lock = std::unique_lock<std::mutex>;

// Never destroyed: threads of clients may outlive main.
struct Shared {
  std::mutex availMtx;
  std::condition_variable availCv;
  size_t numEnqueuedTrackers = 0;
};
Shared& shared = *new Shared;

}  // namespace

TabletSyncStateTracker::TabletSyncStateTracker(Inode* table, ApiCommonIndexSyncStateTracker* parent,
                                               std::string startKey, std::string endKey,
                                               TabletRef tablet, int64_t maxPutTs,
                                               uint64_t delayMillis)
    : startKey(std::move(startKey)),
      endKey(std::move(endKey)),
      maxPutTs(maxPutTs),
      table_(table),
      parent_(parent),
      tablet_(std::move(tablet)),
      waitTill_(Clock::Get().SteadyMillis() + delayMillis) {}

bool TabletSyncStateTracker::IsDone() const {
  Hold hold(mtx_);
  return state_ == Done;
}

bool TabletSyncStateTracker::IsAborted() const {
  Hold hold(mtx_);
  return state_ == Aborted;
}

int TabletSyncStateTracker::err() const {
  Hold hold(mtx_);
  return err_;
}

int64_t TabletSyncStateTracker::EstimatedWaitMs() const {
  Hold hold(mtx_);
  if (replicaCaughtUp_ || minReplTs_ >= maxPutTs) return 0;
  const uint64_t lag = static_cast<uint64_t>(maxPutTs) - minReplTs_;
  // This compares microseconds with milliseconds. Callers rely on these figures, so it stays.
  return static_cast<uint64_t>(waitIntervalUS_) < lag ? waitIntervalUS_ / 2000 : lag;
}

void TabletSyncStateTracker::Abort() {
  Lock lock(mtx_);
  shouldAbort_ = true;
  // If the tracker waits, the client drops it in its next Pass(), and gives the table's pin back.
  if (state_ < Checking) EndLocked(Aborted);
  if (state_ != Checking) return;
  WriteQueue::BlockingScope blocking;
  ended_.wait(lock, [this] { return state_ != Checking; });
}

void TabletSyncStateTracker::EndLocked(State end) {
  state_ = end;
  ended_.notify_all();
}

bool TabletSyncStateTracker::BeginWaiting() {
  Hold hold(mtx_);
  if (state_ != New) return false;
  state_ = Waiting;
  return true;
}

TabletSyncStateTracker::State TabletSyncStateTracker::BeginCheckIfDue(uint64_t now) {
  Hold hold(mtx_);
  if (state_ == Waiting && waitTill_ <= now) state_ = Checking;
  return state_;
}

// Call this if a check had no memory. The next check begins as soon as possible.
void TabletSyncStateTracker::GiveCheckUp() {
  Hold hold(mtx_);
  if (state_ == Checking) EndLocked(shouldAbort_ ? Aborted : Waiting);
}

// Checks once. True if the tracker must be checked again later.
bool TabletSyncStateTracker::CheckTabletSyncState(bool closing) {
  TabletBucketReplTimeRequest request;
  tablet_->fid.CopyTo(request.mutable_tabletfid());
  request.set_startkey(startKey);
  request.set_endkey(endKey);
  TabletBucketReplTimeResponse reply;
  Lock lock(mtx_);
  if (closing) shouldAbort_ = true;
  if (!shouldAbort_) {
    lock.unlock();
    const int err = DBCheckTabletSyncStateRPC(table_, &request, &reply);
    lock.lock();
    err_ = err;
  }
  if (IsTabletStale(err_)) {
    // A tablet that moves may refuse itself before the table's map names its new place.
    const int status = err_;
    const bool isPatient = pace_.HasPatienceWith(tablet_->fid);
    // Until then, ESTALE mustn't tell the owner that the table is gone.
    if (isPatient) err_ = ERANGE;
    lock.unlock();
    TabletRef now = tablet_;
    const auto [lookupErr, isSame] = table_->table().tablets().FollowTablet(status, startKey, &now);
    const bool again = !lookupErr && isSame && isPatient;
    if (!again) parent_->reenqueueKeyRange(this);
    lock.lock();
    if (again && !shouldAbort_) {
      err_ = 0;
      waitTill_ = Clock::Get().SteadyMillis() + RefusedMillis;
      EndLocked(Waiting);
      return true;
    }
  }
  if (shouldAbort_ || err_) {
    EndLocked(Aborted);
    return false;
  }
  pace_.Progress();
  minReplTs_ = reply.timestamp();
  replicaCaughtUp_ = reply.replicacaughtup();
  waitTill_ = Clock::Get().SteadyMillis() + waitIntervalUS_ / 1000;
  waitIntervalUS_ = std::min(2 * waitIntervalUS_, LongestIntervalUS);
  if (replicaCaughtUp_ || minReplTs_ >= maxPutTs) {
    GTRACE(Client, DEBUG, "CheckTabletSyncState op %p done ", this);
    EndLocked(Done);
    return false;
  }
  GTRACE(Client, DEBUG,
         "CheckTabletSyncState EnqueueTabletSyncStateTracker op maxT %lld, replT %lld, %p",
         maxPutTs, minReplTs_, this);
  EndLocked(Waiting);
  return true;
}

void IndexSyncTrackers::StartCheck(Trackers::iterator place) {
  const TabletSyncStateTracker& tracker = **place;
  const ServerOfCid server = {tracker.table_->iTab()->client(), tracker.tablet_->fid.cid()};
  StartOnPool({.server = server, .user = tracker.user_}, [this, place] { Check(place); });
}

// Runs on the writer pool. The tracker is in checking_ until this ends.
void IndexSyncTrackers::Check(Trackers::iterator place) {
  const Tracker tracker = *place;
  GTRACE(Client, DEBUG, "CheckTabletSyncState op %p", tracker.get());
  bool again = true;
  if (CodeOf([&] { return again = tracker->CheckTabletSyncState(closing_), 0; })) {
    tracker->GiveCheckUp();
  }
  if (!again) tracker->table_->iTab()->Unpin(tracker->table_);
  Hold hold(shared.availMtx);
  if (again) {
    waiting_.splice(waiting_.end(), checking_, place);
    ++shared.numEnqueuedTrackers;
  } else {
    checking_.erase(place);
  }
  if (checking_.empty() && closing_) shared.availCv.notify_all();
}

void IndexSyncTrackers::EnqueueTabletSyncStateTracker(Tracker tracker, bool waitIfQueueFull) {
  const int err = thread_.Start([this] {
    while (thread_.Pause(PassMillis)) Pass();
    GTRACE(Client, DEBUG, "PeriodicTracker terminating");
  });
  if (err) {
    GTRACE(Client, ERROR, "StartPeriodicIndexSyncStateTracker: Tracker start failed %s (%d)",
           STRERROR(err), err);
  }
  Lock lock(shared.availMtx);
  if (waitIfQueueFull && !err) {
    WriteQueue::BlockingScope blocking;
    shared.availCv.wait(
        lock, [this] { return closing_ || shared.numEnqueuedTrackers <= MAX_ENQUEUED_TRACKERS; });
  }
  if (closing_ || err) {
    Hold hold(tracker->mtx_);
    tracker->err_ = err;
    tracker->EndLocked(TabletSyncStateTracker::Aborted);
    return;
  }
  waiting_.push_back(tracker);  // needs memory, so it comes first
  if (!tracker->BeginWaiting()) return waiting_.pop_back();
  tracker->table_->iTab()->Pin(tracker->table_);
  ++shared.numEnqueuedTrackers;
  thread_.Wake();
}

// Starts the checks that are due, and drops the trackers that have ended.
void IndexSyncTrackers::Pass() {
  const uint64_t now = Clock::Get().SteadyMillis();
  Trackers ended;
  {
    Hold hold(shared.availMtx);
    for (auto next = waiting_.begin(); next != waiting_.end();) {
      const auto place = next++;
      if (closing_) (*place)->Abort();
      const auto state = (*place)->BeginCheckIfDue(now);
      if (state == TabletSyncStateTracker::Waiting) continue;
      if (state != TabletSyncStateTracker::Checking) {
        ended.splice(ended.end(), waiting_, place);
      } else if (CodeOf([&] { return StartCheck(place), 0; }) == 0) {
        // The check may run already, but needs this lock before it touches the lists.
        checking_.splice(checking_.end(), waiting_, place);
      } else {
        (*place)->GiveCheckUp();
        continue;
      }
      --shared.numEnqueuedTrackers;
    }
    shared.availCv.notify_all();
  }
  for (const Tracker& tracker : ended) tracker->table_->iTab()->Unpin(tracker->table_);
}

void IndexSyncTrackers::Finish() {
  closing_ = true;
  thread_.Stop();
  {
    WriteQueue::BlockingScope blocking;
    Lock lock(shared.availMtx);
    shared.availCv.notify_all();
    shared.availCv.wait(lock, [this] { return checking_.empty(); });
  }
  Pass();
}

IndexSyncTrackers* NewIndexSyncTrackers() {
  return new IndexSyncTrackers;
}

void RoomDeleter::operator()(IndexSyncTrackers* trackers) const {
  delete trackers;
}

void ClusterClient::FinishIndexSync() {
  indexSyncTrackers_->Finish();
}

int ClusterClient::HaveIndexesSynced(Inode* table, int64_t maxPutTs, bool* synced,
                                     int64_t* estimatedWaitMs) {
  GTRACE(Client, DEBUG, " -- Enter HaveIndexesSynced -- table %s", table->name());
  const FidMsg fid = table->primaryFid().ToMsg();
  TableReplicaListResponse indexes;
  if (const int err =
          ListTableReplicas(&fid, /*wantStats=*/true, false, false, /*getSindexes=*/true,
                            table->table().schemaVersion(), &indexes)) {
    GTRACE(Client, ERROR, "ListTableReplicas failed err: %d", err);
    return err;
  }
  GTRACE(Client, DEBUG, "PUT TS: %ld", maxPutTs);
  int64_t newest = maxPutTs, oldest = INT64_MAX;
  for (const TableReplicaStatus& index : indexes.replicastatus()) {
    const int64_t time = std::max<int64_t>(0, index.lastreplicatedputts());
    GTRACE(Client, DEBUG, "lrpts: %ld", time);
    newest = std::max(newest, time);
    oldest = std::min(oldest, time);
  }
  *synced = newest <= oldest;
  *estimatedWaitMs = *synced ? 0 : newest - oldest;
  if (*synced) {
    GTRACE(Client, DEBUG, "all indexes synced");
  } else {
    GTRACE(Client, DEBUG, "some indexes lagging %dms", *estimatedWaitMs);
  }
  GTRACE(Client, DEBUG, " -- Exit HaveIndexesSynced -- table %s", table->name());
  return 0;
}

}  // namespace vorl::fs
