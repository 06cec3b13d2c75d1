#pragma once

#include <cstdint>
#include <mutex>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/index_sync.h"

namespace vorl::fs {

// Watches ranges of a table's keys until its indexes have their rows up to some time,
// with a tracker for each piece that lies in one tablet.
//
// Its creator adds the ranges and starts it; then any thread may ask. The writer pool
// hands ranges back whose tablet has changed. The table stays pinned while this lives.
class VorlJniIndexSyncStateTracker final : public ApiCommonIndexSyncStateTracker {
 public:
  struct State {
    bool haveIndexesSynced = true;
    int64_t estimatedWaitMs = INT64_MAX;  // the shortest of those that are pending
  };

  VorlJniIndexSyncStateTracker(Inode* inode, int64_t maxPutTs)
      : inode_(inode), maxPutTs_(maxPutTs) {}
  // Waits for the checks under way.
  ~VorlJniIndexSyncStateTracker();

  // An empty end is the table's. 0, or the error of a look-up.
  int addNewKeyRange(std::string_view startKey, std::string_view endKey);
  // May wait while too many trackers do.
  void Start();
  // 0, or why some range is watched no longer.
  int Check(State* state);

  void reenqueueKeyRange(TabletSyncStateTracker* range) override;

 private:
  using Tracker = IndexSyncTrackers::Tracker;

  struct Piece {
    std::string startKey;
    std::string endKey;
    TabletRef tablet;
  };
  struct Entry {
    Tracker tracker;
    bool coveredAnew = false;
  };

  int Cut(std::string_view startKey, std::string_view endKey, std::vector<Piece>* pieces) const;
  Tracker NewTracker(Piece piece, uint64_t delayMillis = 0);
  void Enqueue(const std::vector<Tracker>& trackers, bool waitIfQueueFull) const;

  Inode* const inode_;
  const int64_t maxPutTs_;

  std::mutex mtx_;  // guards all below; taken before a tracker's
  std::vector<Entry> trackers_;
  int coverError_ = 0;
  bool ending_ = false;
};

}  // namespace vorl::fs
