#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "fs/client/quibra/cc/listener/feedbuffer.h"

// Where a group has left off in a partition: a document in the family "cursors".
//
//   c    integer   the offset to go on from
//   t    integer   the time of the last message that its writer had polled
//   aS   integer   the writer's assignment sequence number; a member with a lower one can't
//                  replace the document
//
// Functions that answer a code make remote calls as the consumer's user. The code is 0 or positive.
namespace vorl::fs {

class ListenerImpl;

struct Cursor {
  int64_t offset;
  int64_t timestamp;
  int64_t assignSeqNum;
};

// The condition under which a cursor is written.
enum class IfStored {
  NotNewer,           // the stored one has no higher sequence number than the writer
  NotNewerOrMissing,  // the same, or none is stored
  Missing,            // none is stored; for a group's start, which replaces nothing
};
// If the condition doesn't hold, the answer is 0, and `*written` is false.
int WriteCursor(ListenerImpl* listener, const FeedBuffer& feed, const Cursor& cursor,
                IfStored condition, bool* written);

// ENOMSG if there is no cursor, EINVAL if it is malformed. `assignSeqNum` may be null.
int FetchCursor(ListenerImpl* listener, const StreamRef& sinfo, std::string_view topic,
                uint32_t topicUniq, int feedId, int64_t* offset, int64_t* assignSeqNum = nullptr);

// The offset that the partition's next message will get.
int FindEndOffset(ListenerImpl* listener, const FeedBuffer& feed, int64_t* offset);

// The server that holds a partition's cursor, as far as the caches know.
ServerOfCid ServerOfCursor(const ListenerImpl& listener, const FeedBuffer& feed);

// The question where a partition starts, and the answer: at its cursor, or if there is none, where
// "auto.offset.reset" says.
struct StartQuery {
  // Call this with listenerMtx_ held.
  explicit StartQuery(FeedBuffer* feed)
      : feed(feed->shared_from_this()),
        resetOff(feed->resetOff_),
        epoch(feed->epoch_),
        assignSeqNum(feed->assignSeqNum()) {}

  FeedRef feed;
  std::optional<int64_t> resetOff;
  uint64_t epoch;
  int64_t assignSeqNum;

  int err = 0;            // ENOENT if the setting is "none"
  bool needsEnd = false;  // it starts at its end, which isn't known yet
  int64_t offset = 0;
  int64_t cursor = -1;
  bool isUnstored = false;  // the group still has to get this start as its cursor
};
// Answers these queries, which must all be for partitions of one open stream.
void GetStartOffsets(ListenerImpl* listener, std::span<StartQuery> queries);

// Whether the partition's start has to be stored as the group's cursor before a message is read.
// That is so with "latest" and auto-commit: the next owner must go on from this start, or it would
// start at a later end, and skip the messages in between.
bool StoresStart(const ListenerImpl& listener, const FeedBuffer& feed);

}  // namespace vorl::fs
