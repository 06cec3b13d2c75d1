/*
 * Holds the key format to literal bytes, since a changed key would no longer match those already
 * stored. The tests write every kind of key, take message, topic and assignment keys apart, and
 * feed the decoders keys with a single defect. They also cover how counts are spelled and where a
 * scan goes on.
 */
#include "fs/common/quibra/quibrakeyformat.h"

#include <gtest/gtest.h>

#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

using namespace std::string_literals;
using Keys = QuibraKeyFormat;

TEST(QuibraKeyFormat, WritesTheKeysThatAreStored) {
  // Feed 4095 is the highest that fits, and the key without a given seq shows the infinity offset.
  // Only the literal with zero bytes needs the suffix s.
  const std::pair<std::string, std::string> cases[] = {
      {Keys::EncodeMsgKey("t1", 5, 1, 0), "\3p005tt1:000000010000000000000000"},
      {Keys::EncodeMsgKey("t1", 5, 1, 0, true), "\3p005tt1:000000010000000000000000\0\0"s},
      {Keys::EncodeMsgKey("t", 4095, 0xfedcba98), "\3pffftt:fedcba987fffffffffffffff"},
      {Keys::EncodeFeedId(26), "\3p01a"},
      {Keys::EncodeTopicMetaKey("a.b"), "\3Ta.b"},
      {Keys::EncodeTopicMetaKey("a.*", true), "\3T(a.*)"},
      {Keys::EncodeTopicMetaBoundaries().startKey, "\3T"},
      {Keys::EncodeTopicMetaBoundaries().endKey, "\3U"},
      {Keys::EncodeTopicAssignKey("tp", 10, "grp1"), "\3attp:0000000aGgrp1"},
      {Keys::EncodeTopicAssignBoundaries().startKey, "\3a"},
      {Keys::EncodeTopicAssignBoundaries().endKey, "\3b"},
      {Keys::EncodeListenerCommitOffsetKey("tp", 10, 17, "g"), "\3cttp:0000000ap011Gg"},
  };
  for (const auto& [made, stored] : cases) EXPECT_EQ(made, stored);
  // The limit also exists as a default in the server's settings, and the two have to agree.
  EXPECT_EQ(Keys::MaxMsgsPerRow, QuibraInternalDefaults().maxmsgsperrow());
}

TEST(QuibraKeyFormat, TakesAMessageKeyApart) {
  Keys::MsgKeyParts parts;
  // The uniq has its top bit set and the seq needs 33 bits, so a field that is narrowed or given a
  // sign on the way shows up. The count at the end must not disturb the parts.
  ASSERT_EQ(Keys::MsgKey, Keys::DecodeMsgKey("\3p0a5tt1:f000000100000001000000ff<:20", &parts));
  EXPECT_EQ(std::tuple("t1", 0xa5, 0xf0000001, "\3p0a5tt1:f0000001", 0x1000000ff),
            std::tie(parts.topic, parts.feedId, parts.topicUniq, parts.seqPrefix, parts.seq));
  const std::string infinity = Keys::EncodeMsgKey("t", 0, 1);
  EXPECT_EQ(Keys::InfinityKey, Keys::DecodeMsgKey(infinity, &parts));
  EXPECT_EQ(INT64_MAX, parts.seq);
  std::string_view prefix;
  // The uniq is one digit short.
  EXPECT_FALSE(Keys::DecodePartitionKey("\3p005tt1:0000000", &prefix));
  EXPECT_TRUE(prefix.empty());
}

TEST(QuibraKeyFormat, RefusesWhatIsNoMessageKey) {
  const std::string good = Keys::EncodeMsgKey("t1", 5, 1, 7);
  // One defect each: first byte, kind of key, a feed digit in upper case, the mark before the
  // topic, an empty topic, no ":", a letter beyond f, and a last digit in upper case.
  std::vector<std::string> bad = {
      "\4p005tt1:000000010000000000000000", "\3q005tt1:000000010000000000000000",
      "\3p00Att1:000000010000000000000000", "\3p005ut1:000000010000000000000000",
      "\3p005t:000000010000000000000000",   "\3p005tt1;000000010000000000000000",
      "\3p005tt1:0000000g0000000000000000", "\3p005tt1:00000001000000000000000F"};
  // Adds every beginning of a good key, the empty one included.
  for (size_t size = 0; size < good.size(); ++size) bad.push_back(good.substr(0, size));
  for (const std::string& key : bad) {
    Keys::MsgKeyParts parts;
    EXPECT_EQ(Keys::NoMsgKey, Keys::DecodeMsgKey(key, &parts)) << key;
    EXPECT_EQ(0u, Keys::DecodeMsgCount(key));
    EXPECT_EQ(key + '\0', Keys::GetNextMsgKey(key, 1));
  }
}

TEST(QuibraKeyFormat, SpellsCounts) {
  const std::string key = Keys::EncodeMsgKey("t", 1, 1, 9);
  const std::string placeheld = Keys::EncodeMsgKey("t", 1, 1, Keys::SeqInfinity, true);
  // The low half comes first, so 15 is "?0" but 16 is "01". 128 is the first count that takes two
  // bytes, 0x80 and 0x01, and so four characters.
  const std::pair<uint32_t, std::string> cases[] = {{1, "10"},  {15, "?0"},    {16, "01"},
                                                    {64, "04"}, {128, "0810"}, {300, "<:20"}};
  for (const auto& [count, text] : cases) {
    EXPECT_EQ(text, Keys::EncodeMsgCount(count));
    EXPECT_EQ(count, Keys::DecodeMsgCount(key + text));
    EXPECT_EQ(static_cast<int>(text.size()), Keys::VerifyBytesForMsgCountKey(placeheld, count));
  }
  EXPECT_EQ(0u, Keys::DecodeMsgCount(key));
  // An odd length, far more than a count can use: reading has to stop by itself, with all 32 bits
  // set.
  EXPECT_EQ(UINT32_MAX, Keys::DecodeCount(std::string(41, '?')));
  EXPECT_EQ(-1, Keys::VerifyBytesForMsgCountKey(key, 1));
  EXPECT_EQ(-1, Keys::VerifyBytesForMsgCountKey("", 1));
}

TEST(QuibraKeyFormat, TheNextKeyAlwaysLiesBehind) {
  // 0xff + 64 = 0x13f, and the count "04" is gone.
  EXPECT_EQ(Keys::EncodeMsgKey("t", 1, 2, 0x13f),
            Keys::GetNextMsgKey(Keys::EncodeMsgKey("t", 1, 2, 0xff) + "04", 64));
  // Neither the infinity offset nor -1, written as sixteen f, can be raised, so a zero byte is
  // appended instead.
  for (const std::string& key :
       {Keys::EncodeMsgKey("t", 1, 2), Keys::EncodeMsgKey("t", 1, 2, -1)}) {
    StringRef next;
    QuibraGetNextKey(StringRef(key), &next);
    EXPECT_EQ(key + '\0', next.view());
    delete[] next.data_;
  }
}

TEST(QuibraKeyFormat, TakesOtherKeysApart) {
  std::string_view topic, uniq, group;
  // The "G" in the topic and the ":" and "G" in the group must not be taken for separators.
  ASSERT_TRUE(Keys::DecodeTopicAssignKey("\3atGp:0000000aGg:G1", &topic, &uniq, &group));
  EXPECT_EQ(std::tuple("Gp", "0000000a", "g:G1"), std::tie(topic, uniq, group));
  // In turn: an empty group, which leaves 14 bytes, one too few; no ":"; no "G" behind the ":",
  // though the topic has one; a wrong mark; and the prefix of a cursor.
  for (const char* key : {"\3att:0000000aG", "\3attp;0000000aGgrp1", "\3atGp:0000000aggrp1",
                          "\3axtp:0000000aGgrp1", "\3cttp:0000000aGgrp1"}) {
    EXPECT_FALSE(Keys::DecodeTopicAssignKey(key, nullptr, nullptr, nullptr)) << key;
  }
  ASSERT_TRUE(Keys::DecodeTopicMetaKey("\3Tx", &topic));
  EXPECT_EQ("x", topic);
  // The bare prefix names no topic, and "\3U" already lies behind the range.
  for (const char* key : {"", "\3T", "\3Ux"}) EXPECT_FALSE(Keys::DecodeTopicMetaKey(key, nullptr));
}

}  // namespace
}  // namespace vorl::fs
