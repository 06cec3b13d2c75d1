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
//   aS   integer   his assignment sequence; nobody with a lower one replaces the document
//
// All here make remote calls as the consumer's user, and answer 0 or a positive code.
namespace vorl::fs {

class ListenerImpl;

struct Cursor {
  int64_t offset;
  int64_t timestamp;
  int64_t assignSeqNum;
};

// What has to hold of the stored cursor.
enum class IfStored {
  NotNewer,           // than the writer's sequence
  NotNewerOrMissing,  // for the first that somebody writes
  Missing,            // for a group's start, which replaces nothing
};
// A lost condition is 0 with `written` false.
int WriteCursor(ListenerImpl* listener, const FeedBuffer& feed, const Cursor& cursor,
                IfStored condition, bool* written);

// ENOMSG if there is none, EINVAL for a malformed one. `assignSeqNum` may be null.
int FetchCursor(ListenerImpl* listener, const StreamRef& sinfo, std::string_view topic,
                uint32_t topicUniq, int feedId, int64_t* offset, int64_t* assignSeqNum = nullptr);

// The offset that the partition's next message will get.
int FindEndOffset(ListenerImpl* listener, const FeedBuffer& feed, int64_t* offset);

// Whom a request for a partition's cursor waits for, as far as the caches know.
ServerOfCid ServerOfCursor(const ListenerImpl& listener, const FeedBuffer& feed);

// Where a partition starts: at its cursor, and only if there is none, where the setting says.
struct StartQuery {
  // Under listenerMtx_.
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
  bool needsEnd = false;  // it starts there, and `resetOff` hasn't told where that is
  int64_t offset = 0;
  int64_t cursor = -1;
  bool isUnstored = false;  // the group still has to get this start as its cursor
};
// Of partitions of one open stream.
void GetStartOffsets(ListenerImpl* listener, std::span<StartQuery> queries);

// Where "latest" lets a group start, all its members go on, or they would skip what has come in
// between. So with auto-commit the first owner's start is stored before he reads anything.
bool StoresStart(const ListenerImpl& listener, const FeedBuffer& feed);

}  // namespace vorl::fs
