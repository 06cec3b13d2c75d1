#include "fs/client/fileclient/cc/jni/index_sync_adapter.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {
namespace {

using Hold = std::lock_guard<std::mutex>;

// For a tablet that denies keys which its table's map still gives it.
constexpr uint64_t SameTabletDelayMillis = 1000;

}  // namespace

VorlJniIndexSyncStateTracker::~VorlJniIndexSyncStateTracker() {
  std::vector<Entry> all;
  {
    Hold hold(mtx_);
    ending_ = true;  // no tracker joins from now on
    all.swap(trackers_);
  }
  // Not under the lock, which a check may need before it can end.
  for (const Entry& entry : all) entry.tracker->Abort();
}

// After an error, `pieces` has those up to there.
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
  // A copy: the first checks may add to the list meanwhile.
  std::vector<Tracker> first;
  {
    Hold hold(mtx_);
    for (const Entry& entry : trackers_) first.push_back(entry.tracker);
  }
  Enqueue(first, /*waitIfQueueFull=*/true);
}

// The thread acts for the creator, as it does for every check, and so will the new ones.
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
    // One that is still in here stays on the list, for the end to wait for.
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
