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

// A lost condition is 0 with `written` false. Unless `isStored`, a missing row passes too.
int WriteCursor(ListenerImpl* listener, const FeedBuffer& feed, const Cursor& cursor, bool isStored,
                bool* written);

// ENOMSG if there is none, EINVAL for a malformed one.
int FetchCursor(ListenerImpl* listener, const StreamRef& sinfo, std::string_view topic,
                uint32_t topicUniq, int feedId, int64_t* offset);

// The offset that the partition's next message will get.
int FindEndOffset(ListenerImpl* listener, const FeedBuffer& feed, int64_t* offset);

// Whom a request for a partition's cursor waits for, as far as the caches know.
ServerName ServerOfCursor(const ListenerImpl& listener, const FeedBuffer& feed);

// Where a partition starts: at its cursor, and only if there is none, where the setting says.
struct StartQuery {
  FeedRef feed;
  std::optional<int64_t> resetOff;  // the feed's
  uint64_t epoch;

  int err = 0;            // ENOENT if the setting is "none"
  bool needsEnd = false;  // it starts there, and `resetOff` hasn't told where that is
  int64_t offset = 0;
  int64_t cursor = -1;
};
// Of partitions of one open stream.
void GetStartOffsets(ListenerImpl* listener, std::span<StartQuery> queries);

}  // namespace vorl::fs
