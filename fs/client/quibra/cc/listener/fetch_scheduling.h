#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/location/servertable.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/quibra/cc/listener/feedbuffer.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/client/quibra/cc/listener/partition_scans.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {

struct StartQuery;

// An error or end marker that waits for poll.
struct QuibraTopicFeedErrorElem {
  static constexpr int EndOfPartition = -1;

  FeedHandle topicFeed;
  int error;
};

// The partitions that a consumer reads, and what each of them waits for:
//
//   starting --> active --> in filling --> none, until poll has made room
//                 ^  ^          |
//                 |  +- resting +          it brought nothing, or poll has had its error
//                 +--- inactive +          its server will tell when there is more
//
// Part of a ListenerImpl. All methods but constructor and destructor need its lock. Changes only
// move partitions between the lists. After them, call ScheduleLocked(), which starts the work.
class FetchScheduler {
 public:
  // How long an idle partition rests at most. A partition that can only be scanned lies in a mirror
  // without a master, where new messages come late anyway.
  static constexpr int MaxRestMillis = 100, MaxScanRestMillis = 1000;
  static constexpr int64_t kMemoryNeededPerRPC = 64 << 10;
  static constexpr size_t MaxWaitingErrors = 100;

  explicit FetchScheduler(ListenerImpl* listener);
  ~FetchScheduler();

  // The partitions.

  FeedBuffer* FindLocked(const QuibraTopicFeed& feed) const;
  using TopicFeedToFeedBuffer =
      std::unordered_map<const QuibraTopicFeed*, FeedRef, QuibraTopicFeed::FeedHashFunction,
                         QuibraTopicFeed::Equals>;
  const TopicFeedToFeedBuffer& feedsLocked() const { return subscrToFeedBufferMap_; }

  // Adds a partition that isn't there yet.
  void AddLocked(const FeedRef& feed);
  // From now on the partition brings no messages. It still has a position, and can be committed.
  void DetachLocked(FeedBuffer* feed);
  // Removes a partition. The caller has to let go of the answer with no lock held.
  FeedRef RemoveLocked(FeedBuffer* feed);
  TopicFeedToFeedBuffer RemoveAllLocked();
  void SeekLocked(FeedBuffer* feed, int64_t offset);
  // Sets the partition's start, unless it has one by now.
  void SetStartLocked(const StartQuery& found);
  // Asks for the partition's end in the background, which sets resetOff_. Does nothing if that is
  // under way: if it was asked for again, the end would lie behind messages that were sent
  // meanwhile.
  void FindEndLocked(FeedBuffer* feed);
  // Waits for the answer, or for the consumer to be closed.
  void AwaitEndLocked(ListenerLock& lock, const FeedBuffer& feed);
  // The same, but until `deadline` at most. If the partition is being read, this waits for its
  // start instead.
  void AwaitStartLocked(ListenerLock& lock, const FeedBuffer& feed, uint64_t deadline);
  // Call this when a start has been stored.
  void WakeForStartsLocked() { startCV_.notify_all(); }
  void SetPollingLocked(FeedBuffer* feed, bool enabled);

  void ScheduleLocked();
  // Runs a step of this class's work. If there is no memory for it, RepairLocked() makes up for it
  // after a while.
  template <class Step>
  void GoOnLocked(Step step) {
    if (CodeOf([&step] { return step(), 0; })) listener_->RepairLaterLocked();
  }
  void RepairLocked();
  void CloseLocked();

  // For poll.

  FeedList<ForPolling> hasData_;  // partitions that may have rows, or an error
  std::deque<QuibraTopicFeedErrorElem> feedWithErrorList_;

  // Adds an error for poll, unless too many are waiting.
  void AddTopicFeedToFeedWithErrorListLocked(FeedHandle feed, int error);
  // The partition's next row, or null if none is there yet. If the caller uses the row up, it
  // advances the scanner's rowIterator_.
  ScannedRow* NextRowLocked(FeedBuffer* feed);
  // Call this when poll has taken all that the partition holds.
  void DrainedLocked(FeedBuffer* feed);
  // Call this when poll has taken the partition's error. After a while, the partition is read on
  // from its position.
  void RetryLaterLocked(FeedBuffer* feed);
  // Replies that are used up, to be freed with no lock held.
  struct FreeBuffers {
    void operator()(Scanner::BufferInfo* chain) const;
  };
  using FreedBuffers = std::unique_ptr<Scanner::BufferInfo, FreeBuffers>;
  FreedBuffers GetFreedBuffersLocked() {
    return FreedBuffers(std::exchange(freedBuffers_, nullptr));
  }

  // For the fetchers.

  // Gives the partition to the fetcher of its server. False if the caches don't know that server.
  bool FindFetcherLocked(FeedBuffer* feed);
  // Whether there is memory for one more request. `isFetching` tells whether another request to the
  // same server is under way.
  bool HasMemoryForLocked(bool isFetching) const;
  // Takes the partition off the list that it is on, and notes what it waits for now.
  static void MarkLocked(FeedBuffer* feed, FeedsListType type);
  // If the partition is on no list, puts it on the list where it belongs.
  void PlaceLocked(FeedBuffer* feed);
  // The same, also for a partition that rests or is inactive. From now on, the reply to an earlier
  // request can't make the partition inactive any more.
  void ActivateLocked(FeedBuffer* feed);
  // Call this when a fetch has brought nothing for the partition: now it rests. The rest counts
  // from `askedAt`, for the server may have waited already.
  void IdleLocked(FeedBuffer* feed, uint64_t askedAt);
  // Call this when the partition's scanner has taken a reply of this size, or has failed.
  void FilledLocked(FeedBuffer* feed, int64_t bytes, int err);
  // Calls `visit` for the partitions that a notice names.
  template <class Visit>
  void ForFeedsLocked(const Fid& table, std::string_view seqPrefix, Visit visit) const {
    for (auto [at, end] = feedsByPrefix_.equal_range(seqPrefix); at != end; ++at) {
      if (at->second->sinfo_->fid_ == table) visit(at->second);
    }
  }

  uint64_t activationSeq_ = 0;        // orders notices and activations
  int64_t curBufferMemoryInUse_ = 0;  // reserved by running fetches, and held by scanners

 private:
  struct StartRound;

  void FindPlaceLocked(FeedBuffer* feed);

  MessageFetcher* LookupAndCreateLocked(ServerBindings bindings, ClusterClient* client);
  void ResetLocked(FeedBuffer* feed);
  void RestLocked(FeedBuffer* feed, uint64_t until);
  void ForgetEndMarkersLocked(const FeedBuffer& feed);
  void FailLocked(FeedBuffer* feed, int err);
  void MarkEndLocked(FeedBuffer* feed);
  void AddFeedToHasDataListLocked(FeedBuffer* feed);
  void WakeAtLocked(uint64_t millis);
  void WakeRestedLocked();
  void FetchStartOffsets(const StreamRef& sinfo);
  void StartRounds(const StreamRef& sinfo);
  void LookUpLater(std::vector<StartQuery> queries);
  bool LookUpStarts(std::vector<StartQuery> queries, bool isFirst);
  void WatchRoundLocked(uint64_t number);
  void PassLateRoundLocked(uint64_t number);
  void StartFailedLocked(FeedBuffer* feed, int err);
  void FindEnd(FeedBuffer* feed);
  bool StartOneLocked(size_t turn);

  ListenerImpl* const listener_;

  TopicFeedToFeedBuffer subscrToFeedBufferMap_;
  std::unordered_multimap<std::string_view, FeedBuffer*> feedsByPrefix_;
  // A stream has an entry while the pool looks starts up for it.
  std::map<const QuibraStreamInfo*, FeedList<ForFetching>> starting_;
  std::map<uint64_t, StartRound*> startRounds_;  // those under way, by their numbers
  uint64_t lastStartRound_ = 0;
  std::condition_variable startCV_;  // a feed has its end or its start, or all is closed
  FeedList<ForFetching> resting_;
  uint64_t nextWake_ = UINT64_MAX;

  std::vector<std::unique_ptr<MessageFetcher>> fetchers_;
  PartitionScans scans_;
  size_t nextTurn_ = 0;  // the fetcher that may take memory next, or the scans
  Scanner::BufferInfo* freedBuffers_ = nullptr;
};

}  // namespace vorl::fs
