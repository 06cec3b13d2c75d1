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

// What a partition waits for. All but the first and the last are lists.
enum FeedsListType {
  FeedsListTypeNone,      // for poll to make room or take its error; or it is paused or gone
  FeedsListTypeStarting,  // for its start to be looked up
  FeedsListTypeResting,   // for its time
  FeedsListTypeActive,    // for a work item
  FeedsListTypeInactive,  // for its server to tell of new messages
  FeedsListTypeInfilling  // for the work that has taken it
};

// A consumer's state of one partition, of one topic uniq, in one table.
//
// Shared by FetchScheduler and work that is under way. It keeps its stream open, so the last
// reference goes with no lock held. What isn't const is guarded by listenerMtx_.
struct FeedBuffer : ListLink<ForFetching>,
                    ListLink<ForPolling>,
                    std::enable_shared_from_this<FeedBuffer> {
  FeedBuffer(TopicRef topic, int feedId, uint32_t topicUniq, int64_t updateSeqNum, StreamRef sinfo,
             bool snapshotFeed);

  // The offset that poll goes on from, once the start is valid.
  int64_t getNextSeqNum() const { return lastReadOff_ != -1 ? lastReadOff_ + 1 : startOff_; }
  // The number that its cursor is written with. In a group it stays that of the assignment which
  // brought the partition: a higher one would pass for a later owner's.
  int64_t assignSeqNum() const {
    return parentTopic_->type_ == LG_TOPIC_SUBSCRIPTION ? assignedAt_ : parentTopic_->updateSeqNum_;
  }

  // Its group has no cursor yet, as far as is known, and is to get one.
  bool OwesStart() const { return startIsUnstored_ && commitOff_ == -1; }

  bool IsSamePartition(const FeedBuffer& other) const {
    return feedInfo_->equals(*other.feedInfo_) && topicUniq_ == other.topicUniq_ &&
           sinfo_->fid_ == other.sinfo_->fid_;
  }

  // That of the rows which come next. No work has taken the feed.
  std::string NextKey() const;
  // Whom a request for a row of its table waits for, as far as the caches know.
  ServerOfCid ServerOf(std::string_view key) const;

  // With no lock held, for the thread's user: a scanner whose first rows hold `offset`.
  int InitNewScanner(int64_t offset, std::shared_ptr<Scanner>* scanner) const;
  // For the scanner. A row that fails has `seq` and `numMsgs` as far as its key tells them.
  static int DecodeScannedRow(Inode* inode, Arena* arena, ScannedRow* row);

  const TopicRef parentTopic_;
  const FeedHandle feedInfo_;
  const uint32_t topicUniq_;
  const int64_t assignedAt_;  // the topic's updateSeqNum_ of then
  const StreamRef sinfo_;
  const std::string seqPrefix_;  // of the keys of its rows
  const bool snapshotFeed_;      // no cursor is written

  // Offsets.

  std::optional<int64_t> resetOff_;  // the start without a cursor, if that is known
  bool seeksEnd_ = false;            // its server is being asked for it
  int endErr_ = 0;                   // what that has ended with
  bool startOffsetValid_ = false;
  int64_t startOff_ = 0;
  bool startIsUnstored_ = false;  // its group has no cursor, and is to start there too
  int64_t lastReadOff_ = -1;      // of the last message that poll has handed out
  int64_t lastReadOffTS_ = 0;
  int64_t lastEOFOff_ = -2;     // lastReadOff_ at the last end marker
  std::string lastDamagedKey_;  // no row up to this one is reported again
  int64_t commitOff_ = -1;
  CommitCtx* lastCommit_ = nullptr;  // the last that isn't through yet
  bool hasCommitted_ = false;        // or has begun to
  bool commitInDoubt_ = false;       // the last one failed, and may have been written all the same

  // Fetching.

  bool subscribed_ = false;     // false again once it is being given up
  bool hadOthers_ = false;      // another member has had it meanwhile: it is to start anew
  bool pollingEnabled_ = true;  // false: paused
  int error_ = 0;               // for poll, behind the rows that have come

  // Work that has taken the feed alone uses its scanner's request, with no lock held. It
  // leaves the feed alone if that has been reset meanwhile, which `epoch_` counts.
  std::shared_ptr<Scanner> scanner_;
  uint64_t epoch_ = 0;
  int64_t heldBytes_ = 0;  // by the scanner, as the budget knows them

  MessageFetcher* fetcher_ = nullptr;  // null while its server isn't known
  FeedsListType listType_ = FeedsListTypeNone;
  bool needsScan_ = false;  // its last fetch has failed
  bool atEnd_ = false;      // the last reply had nothing
  uint64_t activatedAtSeq_ = 0;
  int restMillis_ = 0;
  uint64_t restUntil_ = 0;
};
using FeedRef = std::shared_ptr<FeedBuffer>;

template <class Purpose>
using FeedList = List<FeedBuffer, Purpose>;

}  // namespace vorl::fs
