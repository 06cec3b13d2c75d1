#include "fs/client/fileclient/cc/jni/index_sync_adapter.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {
namespace {

using Hold = std::lock_guard<std::mutex>;

// How long to wait if a tablet refuses keys that lie in it according to the table's map.
constexpr uint64_t SameTabletDelayMillis = 1000;

}  // namespace

VorlJniIndexSyncStateTracker::~VorlJniIndexSyncStateTracker() {
  std::vector<Entry> all;
  {
    Hold hold(mtx_);
    ending_ = true;  // no tracker joins from now on
    all.swap(trackers_);
  }
  // Abort() waits for a running check, and that may need the lock. So the lock isn't held here.
  for (const Entry& entry : all) entry.tracker->Abort();
}

// Cuts a range into pieces that each lie in one tablet. After an error, `pieces` has only those
// before the tablet that couldn't be looked up.
int VorlJniIndexSyncStateTracker::Cut(std::string_view startKey, std::string_view endKey,
                                      std::vector<Piece>* pieces) const {
  for (std::string start(startKey);;) {
    TabletRef tablet;
    if (const int err = inode_->table().tablets().GetTabletEntry(start, &tablet)) return err;
    const bool goesOn = !tablet->endKey.empty() && IsBeforeEnd(tablet->endKey, endKey);
    pieces->push_back({start, std::string(goesOn ? tablet->endKey : endKey), tablet});
    if (!goesOn) return 0;
    start = tablet->endKey;
  }
}

IndexSyncTrackers::Tracker VorlJniIndexSyncStateTracker::NewTracker(Piece piece,
                                                                    uint64_t delayMillis) {
  return std::make_shared<TabletSyncStateTracker>(inode_, this, std::move(piece.startKey),
                                                  std::move(piece.endKey), std::move(piece.tablet),
                                                  maxPutTs_, delayMillis);
}

void VorlJniIndexSyncStateTracker::Enqueue(const std::vector<Tracker>& trackers,
                                           bool waitIfQueueFull) const {
  IndexSyncTrackers& queue = *inode_->table().client()->indexSyncTrackers_;
  for (const Tracker& tracker : trackers) {
    queue.EnqueueTabletSyncStateTracker(tracker, waitIfQueueFull);
  }
}

int VorlJniIndexSyncStateTracker::addNewKeyRange(std::string_view startKey,
                                                 std::string_view endKey) {
  std::vector<Piece> pieces;
  if (const int err = Cut(startKey, endKey, &pieces)) return err;
  Hold hold(mtx_);
  for (Piece& piece : pieces) {
    if (!trackers_.empty() && trackers_.back().tracker->tablet().fid == piece.tablet->fid) {
      const TabletSyncStateTracker& last = *trackers_.back().tracker;
      piece.startKey = std::min(piece.startKey, last.startKey);
      if (!piece.endKey.empty() && IsBeforeEnd(piece.endKey, last.endKey)) {
        piece.endKey = last.endKey;
      }
      trackers_.pop_back();
    }
    trackers_.push_back({NewTracker(std::move(piece))});
  }
  return 0;
}

void VorlJniIndexSyncStateTracker::Start() {
  // This is a copy, since the first checks may already add trackers to the list.
  std::vector<Tracker> first;
  {
    Hold hold(mtx_);
    for (const Entry& entry : trackers_) first.push_back(entry.tracker);
  }
  Enqueue(first, /*waitIfQueueFull=*/true);
}

// During a check, this thread is bound to the user of the tracker's creator. So the new trackers
// will ask as the same user.
void VorlJniIndexSyncStateTracker::reenqueueKeyRange(TabletSyncStateTracker* range) {
  std::vector<Piece> pieces;
  int err = Cut(range->startKey, range->endKey, &pieces);
  const bool isSame = !err && pieces.size() == 1 && pieces[0].tablet->fid == range->tablet().fid;
  if (isSame && range->err() == ESTALE) {
    err = ESTALE;  // the table is gone
    pieces.clear();
  }
  std::vector<Tracker> fresh;
  for (Piece& piece : pieces) {
    fresh.push_back(NewTracker(std::move(piece), isSame ? SameTabletDelayMillis : 0));
  }
  {
    Hold hold(mtx_);
    if (ending_) return;
    // Drops old trackers whose ranges have new ones. One that isn't aborted yet may still be in
    // this function on another thread. It stays on the list, so that the destructor waits for it.
    std::erase_if(trackers_, [](const Entry& entry) {
      return entry.coveredAnew && entry.tracker->IsAborted();
    });
    for (Entry& entry : trackers_) entry.coveredAnew |= entry.tracker.get() == range;
    for (const Tracker& tracker : fresh) trackers_.push_back({tracker});
    if (coverError_ == 0) coverError_ = err;
  }
  Enqueue(fresh, /*waitIfQueueFull=*/false);
}

int VorlJniIndexSyncStateTracker::Check(State* state) {
  *state = {};
  Hold hold(mtx_);
  for (const auto& [tracker, coveredAnew] : trackers_) {
    if (coveredAnew || tracker->IsDone()) continue;
    if (const int err = tracker->err(); err && !IsTabletStale(err)) return err;
    state->haveIndexesSynced = false;
    state->estimatedWaitMs = std::min(state->estimatedWaitMs, tracker->EstimatedWaitMs());
  }
  return coverError_;
}

}  // namespace vorl::fs
