/*
 * Writes and takes apart the row keys. The encoders append prefix, names and hex fields of fixed
 * width to one string; the decoders check a key from the front and cut views out of it.
 * DecodeMsgKey rests on DecodeSeqPrefix, and that on DecodeFeedId, each checking the next stretch.
 * As the hex fields have a fixed width with the highest digit first, keys of one partition sort by
 * their offsets, which GetNextMsgKey needs.
 */
#include "fs/common/quibra/quibrakeyformat.h"

#include <algorithm>

#include "fs/common/assert.h"

namespace vorl::fs {
namespace {

using std::string_view;

constexpr string_view FeedPrefix = "\3p";
// An end is its prefix with the last byte raised by one, and so the first key behind all that
// start with the prefix.
constexpr string_view TopicMetaPrefix = "\3T", TopicMetaEnd = "\3U";
constexpr string_view AssignPrefix = "\3a", AssignEnd = "\3b";
constexpr string_view CursorPrefix = "\3c";
// The length is given because the literal alone would count as empty.
constexpr string_view CountPlaceholder("\0\0", 2);
constexpr char FeedMark = 'p', TopicMark = 't', TopicEnd = ':', GroupMark = 'G';

constexpr size_t FeedWidth = 3, UniqWidth = 8, SeqWidth = 16;
// Where the topic's first byte lies: 2 + 3 + 1 = 6, behind the prefix, the feed and the "t".
constexpr size_t MsgTopicAt = FeedPrefix.size() + FeedWidth + 1;
constexpr size_t AssignTopicAt = AssignPrefix.size() + 1;
// A topic and a group of one character each: 2 + 1 + 1 + 1 + 8 + 1 + 1.
constexpr size_t ShortestAssignKey = 15;
// A message key with its placeholder: 2 + 3 + 1 + 1 + 8 + 16 + 2.
constexpr size_t RoomBesideNames = 33;  // bytes of the longest kind of key, without its names

template <class T, class Value>
void Tell(T* output, Value value) {
  if (output) *output = value;
}

std::string NewKey(string_view prefix, size_t nameBytes) {
  std::string key;
  key.reserve(RoomBesideNames + nameBytes);
  key = prefix;
  return key;
}

// Writes the highest digit first: 26 in width 3 becomes "01a". Digits beyond the width are dropped
// without notice, which is why AppendFeed asserts the range of its id.
void AppendHex(std::string* key, uint64_t value, size_t width) {
  while (width-- > 0) key->push_back("0123456789abcdef"[value >> 4 * width & 15]);
}

void AppendFeed(std::string* key, int feedId) {
  VORL_ASSERT(QuibraKeyFormat::IsFeedId(feedId));
  AppendHex(key, feedId, FeedWidth);
}

void AppendTopic(std::string* key, string_view topic, uint32_t topicUniq) {
  key->append(1, TopicMark).append(topic).push_back(TopicEnd);
  AppendHex(key, topicUniq, UniqWidth);
}

}  // namespace

std::string QuibraKeyFormat::EncodeMsgKey(string_view topic, int feedId, uint32_t topicUniq,
                                          int64_t seq, bool appendByte) {
  std::string key = NewKey(FeedPrefix, topic.size());
  AppendFeed(&key, feedId);
  AppendTopic(&key, topic, topicUniq);
  AppendHex(&key, seq, SeqWidth);
  if (appendByte) key += CountPlaceholder;
  return key;
}

std::string QuibraKeyFormat::EncodeFeedId(int feedId) {
  std::string key(FeedPrefix);
  AppendFeed(&key, feedId);
  return key;
}

// Looks at the front only, so it takes a whole message key as well as what EncodeFeedId makes.
bool QuibraKeyFormat::DecodeFeedId(string_view key, int* feedId) {
  uint64_t id;
  if (!key.starts_with(FeedPrefix)) return false;
  if (!DecodeHexString(key.substr(FeedPrefix.size()), FeedWidth, &id)) return false;
  Tell(feedId, id);
  return true;
}

bool QuibraKeyFormat::DecodeSeqPrefix(string_view mkey, MsgKeyParts* parts) {
  if (!DecodeFeedId(mkey, &parts->feedId)) return false;
  const size_t topicEnd = mkey.find(TopicEnd, MsgTopicAt);
  // Equality means an empty topic. A key too short to have a topic ends here too, so this has to
  // come before the mark in front of the topic is read.
  if (topicEnd == string_view::npos || topicEnd == MsgTopicAt) return false;
  if (mkey[MsgTopicAt - 1] != TopicMark) return false;
  uint64_t uniq;
  if (!DecodeHexString(mkey.substr(topicEnd + 1), UniqWidth, &uniq)) return false;
  parts->topic = mkey.substr(MsgTopicAt, topicEnd - MsgTopicAt);
  parts->topicUniq = uniq;
  parts->seqPrefix = mkey.substr(0, topicEnd + 1 + UniqWidth);
  return true;
}

bool QuibraKeyFormat::DecodePartitionKey(string_view pkey, string_view* seqPrefix) {
  MsgKeyParts parts;
  const bool isGood = DecodeSeqPrefix(pkey, &parts);
  Tell(seqPrefix, isGood ? parts.seqPrefix : string_view());
  return isGood;
}

QuibraKeyFormat::MsgKeyKind QuibraKeyFormat::DecodeMsgKey(string_view mkey, MsgKeyParts* parts) {
  uint64_t seq;
  if (!DecodeSeqPrefix(mkey, parts) ||
      !DecodeHexString(mkey.substr(parts->seqPrefix.size()), SeqWidth, &seq)) {
    return NoMsgKey;
  }
  // Sixteen digits can spell more than INT64_MAX; such a seq turns negative, and GetNextMsgKey
  // looks out for that.
  parts->seq = seq;
  return seq == SeqInfinity ? InfinityKey : MsgKey;
}

uint32_t QuibraKeyFormat::DecodeMsgCount(string_view mkey) {
  MsgKeyParts parts;
  if (DecodeMsgKey(mkey, &parts) == NoMsgKey) return 0;
  return DecodeCount(mkey.substr(parts.seqPrefix.size() + SeqWidth));
}

std::string QuibraKeyFormat::GetNextMsgKey(string_view mkey, int incNumSeq) {
  MsgKeyParts parts;
  // A key with a zero byte appended is the smallest one that sorts behind it. The infinity key and
  // negative offsets go this way too, as there is no higher offset to step to.
  if (DecodeMsgKey(mkey, &parts) != MsgKey || parts.seq < 0) return std::string(mkey) + '\0';
  std::string next = NewKey(parts.seqPrefix, parts.seqPrefix.size());
  // Added without a sign, so a sum past INT64_MAX doesn't overflow but is held at SeqInfinity. The
  // prefix and the new offset are all that is written, so a count on `mkey` is dropped.
  AppendHex(&next, std::min<uint64_t>(static_cast<uint64_t>(parts.seq) + incNumSeq, SeqInfinity),
            SeqWidth);
  return next;
}

// Seven bits at a time, lowest first, with 0x80 set while more follow. 300 gives the bytes 0xac
// and 0x02, spelled "<:" and "20". The loop runs at least once, so 0 becomes "00".
std::string QuibraKeyFormat::EncodeMsgCount(uint32_t count) {
  std::string text;
  do {
    const uint8_t byte = (count & 0x7f) | (count > 0x7f ? 0x80 : 0);
    text.push_back(0x30 | (byte & 15));
    text.push_back(0x30 | byte >> 4);
    count >>= 7;
  } while (count);
  return text;
}

// Never fails. Only the low half of each character counts, so the placeholder's zero bytes read as
// 0, as does an empty text. A missing last character counts as 0, and reading stops after five
// bytes, that is ten characters, even if the last of them has 0x80 set.
uint32_t QuibraKeyFormat::DecodeCount(string_view text) {
  uint32_t count = 0;
  for (size_t at = 0, shift = 0; at < text.size() && shift < 32; at += 2, shift += 7) {
    const uint32_t byte = (text[at] & 15) | (at + 1 < text.size() ? (text[at + 1] & 15) << 4 : 0);
    count |= (byte & 0x7f) << shift;
    if (!(byte & 0x80)) break;
  }
  return count;
}

int QuibraKeyFormat::EncodeGetNumBytes(uint32_t count) {
  return EncodeMsgCount(count).size();
}

int QuibraKeyFormat::VerifyBytesForMsgCountKey(string_view rowKey, uint32_t numRecords) {
  constexpr size_t FromTopicEnd = 1 + UniqWidth + SeqWidth + CountPlaceholder.size();
  // Goes by the place of the ":", which is 27 characters from the end if a placeholder follows the
  // seq. Without one it is 25 from the end.
  if (rowKey.size() < FromTopicEnd || rowKey[rowKey.size() - FromTopicEnd] != TopicEnd) return -1;
  return EncodeGetNumBytes(numRecords);
}

std::string QuibraKeyFormat::EncodeTopicMetaKey(string_view topicName, bool isRegex) {
  std::string key;
  key.reserve(TopicMetaPrefix.size() + topicName.size() + 2);
  key.append(TopicMetaPrefix).append(isRegex ? "(" : "").append(topicName);
  if (isRegex) key.push_back(')');
  return key;
}

// The name of a pattern is handed out with its parentheses.
bool QuibraKeyFormat::DecodeTopicMetaKey(string_view rowKey, string_view* topicName) {
  if (!rowKey.starts_with(TopicMetaPrefix) || rowKey == TopicMetaPrefix) return false;
  Tell(topicName, rowKey.substr(TopicMetaPrefix.size()));
  return true;
}

QuibraKeyFormat::Range QuibraKeyFormat::EncodeTopicMetaBoundaries() {
  return {std::string(TopicMetaPrefix), std::string(TopicMetaEnd)};
}

std::string QuibraKeyFormat::EncodeTopicAssignKey(string_view topicName, uint32_t topicUniq,
                                                  string_view listenerGroupId) {
  std::string key = NewKey(AssignPrefix, topicName.size() + listenerGroupId.size());
  AppendTopic(&key, topicName, topicUniq);
  key.append(1, GroupMark).append(listenerGroupId);
  return key;
}

bool QuibraKeyFormat::DecodeTopicAssignKey(string_view rowKey, string_view* topicName,
                                           string_view* topicUniq, string_view* lgid) {
  if (rowKey.size() < ShortestAssignKey || !rowKey.starts_with(AssignPrefix)) return false;
  if (rowKey[AssignTopicAt - 1] != TopicMark) return false;
  const size_t topicEnd = rowKey.find(TopicEnd, AssignTopicAt);
  // Searching from the ":" skips a "G" in the topic, and taking the first one lets the group hold
  // more of them. If there is no ":", this search starts at npos and finds nothing, so the one
  // check below covers both.
  const size_t uniqEnd = rowKey.find(GroupMark, topicEnd);
  if (uniqEnd == string_view::npos) return false;
  Tell(topicName, rowKey.substr(AssignTopicAt, topicEnd - AssignTopicAt));
  Tell(topicUniq, rowKey.substr(topicEnd + 1, uniqEnd - topicEnd - 1));
  Tell(lgid, rowKey.substr(uniqEnd + 1));
  return true;
}

QuibraKeyFormat::Range QuibraKeyFormat::EncodeTopicAssignBoundaries() {
  return {std::string(AssignPrefix), std::string(AssignEnd)};
}

std::string QuibraKeyFormat::EncodeListenerCommitOffsetKey(string_view topicName,
                                                           uint32_t topicUniq, int feedID,
                                                           string_view listenerGroupId) {
  std::string key = NewKey(CursorPrefix, topicName.size() + listenerGroupId.size());
  AppendTopic(&key, topicName, topicUniq);
  key.push_back(FeedMark);
  AppendFeed(&key, feedID);
  key.append(1, GroupMark).append(listenerGroupId);
  return key;
}

bool QuibraKeyFormat::IsHexDigit(char c, int* retVal) {
  const bool isLetter = c >= 'a' && c <= 'f';
  if (!isLetter && (c < '0' || c > '9')) return false;
  Tell(retVal, isLetter ? c - 'a' + 10 : c - '0');
  return true;
}

// More than 16 digits would push the first ones out of the value. The output is left alone on
// failure.
bool QuibraKeyFormat::DecodeHexString(string_view key, size_t width, uint64_t* retValue) {
  if (key.size() < width) return false;
  uint64_t value = 0;
  for (const char c : key.substr(0, width)) {
    int digit;
    if (!IsHexDigit(c, &digit)) return false;
    value = value << 4 | digit;
  }
  Tell(retValue, value);
  return true;
}

void QuibraGetNextKey(const StringRef& lastkey, StringRef* nextkey) {
  // One offset is enough: the seq is compared before the count, so the new key lies behind
  // `lastkey` whatever its count, and no later row is skipped.
  const std::string next = QuibraKeyFormat::GetNextMsgKey(lastkey.view(), 1);
  *nextkey = StringRef::CopyMem(StringRef(next), nullptr);
}

}  // namespace vorl::fs
