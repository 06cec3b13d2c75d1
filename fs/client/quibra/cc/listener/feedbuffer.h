#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/listener/listenertopicentry.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class Arena;
class MessageFetcher;
class Scanner;
struct CommitCtx;
struct ScannedRow;

struct ForFetching;
struct ForPolling;

// What a partition waits for. All but FeedsListTypeNone and FeedsListTypeInfilling are lists.
enum FeedsListType {
  FeedsListTypeNone,      // for poll to make room or to take its error; or it is paused or gone
  FeedsListTypeStarting,  // for its start to be looked up
  FeedsListTypeResting,   // for the end of its rest
  FeedsListTypeActive,    // for a request that fetches it
  FeedsListTypeInactive,  // for its server to tell of new messages
  FeedsListTypeInfilling  // for the work that has taken it
};

// A consumer's state of one partition, of one topic uniq, in one table.
//
// Shared by FetchScheduler and by work that is under way. It keeps its stream open, so no lock may
// be held when the last reference goes. What isn't const is guarded by listenerMtx_.
struct FeedBuffer : FeedPlace,
                    ListLink<ForFetching>,
                    ListLink<ForPolling>,
                    std::enable_shared_from_this<FeedBuffer> {
  FeedBuffer(TopicRef topic, int feedId, uint32_t topicUniq, int64_t updateSeqNum, StreamRef sinfo,
             bool snapshotFeed);

  // The sequence number with which the partition's cursor is written. In a group it stays the
  // number of the assignment that brought the partition. With a higher one, this member would pass
  // for a later owner.
  int64_t assignSeqNum() const {
    return parentTopic_->type_ == LG_TOPIC_SUBSCRIPTION ? assignedAt_ : parentTopic_->updateSeqNum_;
  }

  // Whether the group has no cursor for this partition yet, as far as is known, and is to get the
  // start as its cursor.
  bool OwesStart() const { return startIsUnstored_ && commitOff_ == -1; }

  bool IsSamePartition(const FeedBuffer& other) const {
    return feedInfo_->equals(*other.feedInfo_) && topicUniq_ == other.topicUniq_ &&
           sinfo_->fid_ == other.sinfo_->fid_;
  }

  // The key from which the next rows are fetched. Call this only if no work has taken the
  // partition.
  std::string NextKey() const;
  // The server that holds the row with this key in the partition's table, as far as the caches
  // know.
  ServerOfCid ServerOf(std::string_view key) const;

  // Makes a scanner whose first rows hold `offset`. It works for the thread's user. Call this with
  // no lock held.
  int InitNewScanner(int64_t offset, std::shared_ptr<Scanner>* scanner) const;
  // The scanner calls this for each row. If it fails, the row's `seq` and `numMsgs` are set as far
  // as its key tells them.
  static int DecodeScannedRow(Inode* inode, Arena* arena, ScannedRow* row);

  const TopicRef parentTopic_;
  const FeedHandle feedInfo_;
  const uint32_t topicUniq_;
  const int64_t assignedAt_;  // the topic's updateSeqNum_ when this was made
  const StreamRef sinfo_;
  const std::string seqPrefix_;  // with which the keys of its rows begin
  const bool snapshotFeed_;      // it lies in a snapshot: no cursor is written

  // Offsets, besides those of its FeedPlace.

  bool seeksEnd_ = false;            // its server is being asked for its end
  int endErr_ = 0;                   // the result of asking for the end
  bool startIsUnstored_ = false;     // its group has no cursor, and is to start there too
  int64_t lastEOFOff_ = -2;          // lastReadOff_ at the last end marker
  CommitCtx* lastCommit_ = nullptr;  // its last commit that hasn't ended yet
  bool hasCommitted_ = false;        // true once its first commit has begun

  // Fetching.

  bool subscribed_ = false;     // false again once it is being given up
  bool hadOthers_ = false;      // another member has had it meanwhile: it is to start anew
  bool pollingEnabled_ = true;  // false: paused
  int error_ = 0;               // poll gets it after the rows that have come

  // Only the work that has taken the partition uses its scanner's request, with no lock held. If
  // the partition has been reset meanwhile, the work must leave it alone. `epoch_` counts the
  // resets.
  std::shared_ptr<Scanner> scanner_;
  uint64_t epoch_ = 0;
  int64_t heldBytes_ = 0;  // that the scanner holds, as the budget knows them

  MessageFetcher* fetcher_ = nullptr;  // null while its server isn't known
  FeedsListType listType_ = FeedsListTypeNone;
  bool needsScan_ = false;  // a scan has to find its server, or why the last fetch failed
  bool atEnd_ = false;      // the last reply had nothing
  uint64_t activatedAtSeq_ = 0;
  int restMillis_ = 0;
  uint64_t restUntil_ = 0;
};
using FeedRef = std::shared_ptr<FeedBuffer>;

template <class Purpose>
using FeedList = List<FeedBuffer, Purpose>;

}  // namespace vorl::fs
