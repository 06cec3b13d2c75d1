#pragma once

#include <cstdint>
#include <mutex>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/index_sync.h"

namespace vorl::fs {

// Watches ranges of a table's keys until the table's indexes have all rows that were written there
// up to `maxPutTs`. Each piece of a range that lies in one tablet has a tracker of its own.
//
// The creator adds the ranges and calls Start(). After that, any thread may call Check(). When a
// tablet has been split or moved, the writer pool calls reenqueueKeyRange() for its piece. The
// creator must keep the table pinned as long as this object lives.
class VorlJniIndexSyncStateTracker final : public ApiCommonIndexSyncStateTracker {
 public:
  struct State {
    bool haveIndexesSynced = true;
    int64_t estimatedWaitMs = INT64_MAX;  // the shortest wait of all pending trackers
  };

  VorlJniIndexSyncStateTracker(Inode* inode, int64_t maxPutTs)
      : inode_(inode), maxPutTs_(maxPutTs) {}
  // Waits for the checks that are under way.
  ~VorlJniIndexSyncStateTracker();

  // Adds a range. An empty `endKey` stands for the table's end. Answers 0, or the error of a failed
  // look-up of the range's tablets.
  int addNewKeyRange(std::string_view startKey, std::string_view endKey);
  // Begins the checks. Waits while the queue of trackers is full.
  void Start();
  // Fills `state` and answers 0, or the error that keeps a range from being watched any longer.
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

  std::mutex mtx_;  // guards all below; lock it before a tracker's mutex
  std::vector<Entry> trackers_;
  int coverError_ = 0;
  bool ending_ = false;
};

}  // namespace vorl::fs
