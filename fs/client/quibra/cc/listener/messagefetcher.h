#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/location/servertable.h"
#include "fs/client/quibra/cc/listener/feedbuffer.h"
#include "fs/client/quibra/cc/listener/fetcherworkitem.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"

namespace vorl::fs {

// Fetches the partitions that one server holds, in up to 16 requests at a time.
//
// The main work item has a thread of its own. Only its request may wait at the server, and so
// brings word of partitions that have messages again. The helpers run on the writer pool.
//
// Owned by the FetchScheduler, as long as the consumer lives; under listenerMtx_.
class MessageFetcher {
 public:
  static constexpr int kMaxParallelRpcs = 16;
  static constexpr int kMaxMsgFetchSlots = 64;

  MessageFetcher(ListenerImpl* listener, ServerBindings bindings, ClusterClient* client);
  ~MessageFetcher();

  ServerBindings bindings() const { return bindings_; }

  void AddToActiveFeedsLocked(FeedBuffer* feed);
  // Reserves memory for one more request, and starts it. False if no request is to be made now.
  bool StartFetchLocked();
  // Sends a request without partitions, so that the server can tell when an inactive one has
  // messages again. Does nothing if another request does that already.
  void ListenLocked();
  // Has the inactive partitions fetched although no notice has come: after this time, and then more
  // and more rarely, but at least every half hour.
  void AskAgainLocked(uint64_t afterMillis);
  bool IsFetchingLocked() const { return numFetching_ > 0; }
  void CloseLocked() { mainCV_.notify_all(); }

 private:
  bool NeedsHelperLocked();
  FetcherWorkItem* IdleHelperLocked();
  void TakeLocked(FeedBuffer* feed, FetcherWorkItem* wi);
  void PopulateFetcherWorkItemLocked(FetcherWorkItem* wi);
  void PrepareLocked(FetcherWorkItem* wi);
  void LaunchLocked(FetcherWorkItem* wi);

  void FetcherThread();
  void RunHelper(FetcherWorkItem* wi);
  void Run(ListenerLock& lock, FetcherWorkItem* wi);
  std::vector<FetcherWorkItem::Slot> FreeLocked(FetcherWorkItem* wi);
  void FinishLocked(FetcherWorkItem* wi);
  void ApplyNoticesLocked(const FetcherWorkItem& wi);
  void ActivateOthersLocked(const FetcherWorkItem::Slot& slot);
  void GiveUpActiveLocked();
  void MoveAllInactiveFeedsToActiveLocked();
  void PlaceOrRestLocked(const FetcherWorkItem& wi);

  ListenerImpl* const listener_;
  FetchScheduler& scheduler_;
  const ServerBindings bindings_;
  ClusterClient* const clusterClient_;

  FeedList<ForFetching> active_;
  FeedList<ForFetching> inactive_;

  std::unique_ptr<FetcherWorkItem> mainWI_;  // null without a thread
  std::condition_variable mainCV_;
  std::vector<std::unique_ptr<FetcherWorkItem>> helpers_;  // made as they are needed
  int numFetching_ = 0;                                    // how many work items have partitions
  uint32_t bindingIdx_ = 0;

  // Notices, by which the server tells that partitions have become active or inactive. If a request
  // has failed, the notice that a partition is active again may be lost. So a notice that it is
  // inactive doesn't count if its request was made before trustedFromSeq_.
  uint64_t notificationRpcSeq_ = 0;
  bool notificationThreadInError_ = false;
  uint64_t trustedFromSeq_ = 0;
  uint64_t askAgainAt_ = UINT64_MAX;
  uint64_t askAgainMillis_ = 0;
  int fruitlessReplies_ = 0;  // quick replies to the main work item since the last rows
};

}  // namespace vorl::fs
