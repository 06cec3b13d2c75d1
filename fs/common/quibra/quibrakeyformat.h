#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "fs/common/string_ref.h"

// The row keys of a stream's table. Servers and all clients share them, to the byte.
//
//   messages     03 "p" feed "t" topic ":" uniq seq [count]
//                \------ sequence prefix -----/
//   topic        03 "T" topic
//   assignment   03 "a" "t" topic ":" uniq "G" group
//   cursor       03 "c" "t" topic ":" uniq "p" feed "G" group
//
//   feed, uniq, seq   3, 8 and 16 hex digits in lower case; seq is the row's first offset
//   topic             never holds a ":"
//   count             of the row's messages: a varint, each byte as two characters, 0x30 | low
//                     half, then 0x30 | high half. A producer sends two zero bytes in its place.
//
// A producer puts its rows under the partition's infinity key, whose seq is 2^63 - 1.
namespace vorl::fs {

// Decoders hand out views into the key. Each of their output pointers may be null, except `parts`.
// Outputs mean something only if the decoder accepts the key.
class QuibraKeyFormat {
 public:
  static constexpr int MaxFeedId = 0xfff;
  static constexpr int MaxMsgsPerRow = 64;
  static constexpr int64_t SeqInfinity = INT64_MAX;

  // Only these ids fit into a key. Check every id that comes from outside.
  static constexpr bool IsFeedId(int64_t id) { return id >= 0 && id <= MaxFeedId; }

  // Messages.

  // With `appendByte` the key ends with the two zero bytes that stand in place of the count.
  static std::string EncodeMsgKey(std::string_view topic, int feedId, uint32_t topicUniq,
                                  int64_t seq = SeqInfinity, bool appendByte = false);
  static std::string EncodeFeedId(int feedId);

  struct MsgKeyParts {
    std::string_view topic;
    int feedId = 0;
    uint32_t topicUniq = 0;
    std::string_view seqPrefix;
    int64_t seq = 0;
  };
  enum MsgKeyKind { InfinityKey = 0, MsgKey = 1, NoMsgKey = 2 };
  static MsgKeyKind DecodeMsgKey(std::string_view mkey, MsgKeyParts* parts);
  // Sets all parts but `seq`.
  static bool DecodeSeqPrefix(std::string_view mkey, MsgKeyParts* parts);
  // Sets an empty prefix if the key has none.
  static bool DecodePartitionKey(std::string_view pkey, std::string_view* seqPrefix);
  static bool DecodeFeedId(std::string_view key, int* feedId);
  // Answers 0 if the key has no count.
  static uint32_t DecodeMsgCount(std::string_view mkey);

  // The key that lies `incNumSeq` offsets further on in the same partition, without a count. If
  // `mkey` isn't a message key, the first key behind it.
  static std::string GetNextMsgKey(std::string_view mkey, int incNumSeq);

  // Counts.

  static std::string EncodeMsgCount(uint32_t count);
  static uint32_t DecodeCount(std::string_view text);
  // The number of characters that a count takes.
  static int EncodeGetNumBytes(uint32_t count);
  // The same, but answers -1 if the key doesn't end with the placeholder of a count.
  static int VerifyBytesForMsgCountKey(std::string_view rowKey, uint32_t numRecords);

  // Topics, assignments and cursors.

  struct Range {
    std::string startKey;
    std::string endKey;  // the first key behind the range
  };

  // With `isRegex` the name is a pattern, and so is the key.
  static std::string EncodeTopicMetaKey(std::string_view topicName, bool isRegex = false);
  static bool DecodeTopicMetaKey(std::string_view rowKey, std::string_view* topicName);
  static Range EncodeTopicMetaBoundaries();

  static std::string EncodeTopicAssignKey(std::string_view topicName, uint32_t topicUniq,
                                          std::string_view listenerGroupId);
  // `topicUniq` is handed out as text.
  static bool DecodeTopicAssignKey(std::string_view rowKey, std::string_view* topicName,
                                   std::string_view* topicUniq, std::string_view* lgid);
  static Range EncodeTopicAssignBoundaries();

  static std::string EncodeListenerCommitOffsetKey(std::string_view topicName, uint32_t topicUniq,
                                                   int feedID, std::string_view listenerGroupId);

  // Accepts digits in lower case only.
  static bool IsHexDigit(char c, int* retVal);
  // Decodes the first `width` characters.
  static bool DecodeHexString(std::string_view key, size_t width, uint64_t* retValue);
};

// Tells the key at which a scan of a partition goes on after the row `lastkey`. The caller frees it
// with delete[].
void QuibraGetNextKey(const StringRef& lastkey, StringRef* nextkey);

}  // namespace vorl::fs
