#include "fs/common/rowfmt/documents/time_descriptor.h"

#include <gtest/gtest.h>

#include "fs/common/rowfmt/documents/array_index.h"
#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

constexpr TimeAndUniq kParent{0x0000017F12345678, 300};
constexpr TimeAndUniq kNone{};

TimeAndUniq After(int64_t milliseconds, uint32_t uniq = kParent.uniq_) {
  return {kParent.time_ + milliseconds, uniq};
}

std::string Written(const uint8_t* begin, const uint8_t* end) {
  return std::string(begin, end);
}

TEST(TimeDescriptor, WritesAndReadsStamps) {
  const struct {
    const char* what;
    TimeAndUniq parent, create, update, del;
    std::string full;      // with full time-stamps
    uint8_t shortKinds;    // without
    TimeAndUniq readBack;  // the update stamp, from `full`
  } kCases[] = {
      {"none", kParent, {}, {}, {}, Bytes({0}), 0, {}},
      {"the parent's", kParent, kParent, kParent, {}, Bytes({5}), 5, kParent},
      {"placeholder", kParent, {}, kPlaceholderStamp, {}, Bytes({4}), 4, kParent},
      {"placeholder beside none",
       kNone,
       {},
       kPlaceholderStamp,
       {},
       Bytes({4}),
       4,
       kPlaceholderStamp},
      {"a second later",
       kParent,
       kParent,
       After(1000),
       {},
       Bytes({9, 0x40, 0, 0xE8, 3}),
       5,
       After(1000)},
      {"a little earlier", kParent, {}, After(-5), {}, Bytes({8, 0xE0, 0, 5}), 4, After(-5)},
      {"a minute earlier",
       kParent,
       {},
       After(-60000),
       {},
       Bytes({8, 0xC0, 0, 0x60, 0xEA}),
       4,
       After(-60000)},
      {"a day later",
       kParent,
       {},
       After(86400000),
       {},
       Bytes({8, 0x60, 0, 0, 0x5C, 0x26, 5}),
       4,
       After(86400000)},
      {"far away",
       kParent,
       {},
       After(int64_t{1} << 33),
       {},
       Bytes({8, 0x80, 0, 0x78, 0x56, 0x34, 0x12, 0x81, 1}),
       4,
       After(int64_t{1} << 33)},
      {"another uniquifier",
       kParent,
       {},
       After(0, 70000),
       {},
       Bytes({8, 0, 3, 0x70, 0x11, 1, 0}),
       4,
       After(0, 70000)},
      {"all explicit", kParent, After(1, 1), After(2, 2), After(3, 3),
       Bytes({0x2A, 0x29, 0x25, 1, 1, 2, 2, 3, 3}), 0x15, After(2, 2)},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Arena arena;
    TimeDescriptor node(&arena);
    node.SetCreateTime(c.create);
    node.SetUpdateTime(c.update);
    node.SetDeleteTime(c.del);
    uint8_t out[TimeDescriptor::kMaxSize + 8] = {};
    EXPECT_EQ(Written(out, node.RowColSerialize(out, c.parent, false)), Bytes({c.shortKinds}));
    EXPECT_EQ(Written(out, node.RowColSerialize(out, c.parent, true)), c.full);
    EXPECT_EQ(node.GetRowColSerializedSize(c.parent, true), c.full.size());

    TimeDescriptor read(&arena);
    TimeDescriptor::Siblings siblings;
    EXPECT_EQ(read.ParseFromRowCol(out, c.parent, &siblings), out + c.full.size());
    EXPECT_EQ(read.GetUpdateTime(), c.readBack);
  }
}

TEST(TimeDescriptor, UnknownKindsAreAbsentStamps) {
  Arena arena;
  TimeDescriptor node(&arena);
  TimeDescriptor::Siblings siblings;
  const uint8_t bytes[TimeDescriptor::kMaxSize + 8] = {0x3F};
  EXPECT_EQ(node.ParseFromRowCol(bytes, kParent, &siblings), bytes + 1);
  for (const TimeAndUniq& stamp :
       {node.GetCreateTime(), node.GetUpdateTime(), node.GetDeleteTime()}) {
    EXPECT_EQ(stamp, kNone);
  }
}

TEST(TimeDescriptor, ReadsATimeBeforeZeroAsItWillBeWritten) {
  Arena arena;
  TimeDescriptor node(&arena);
  TimeDescriptor::Siblings siblings;
  const uint8_t bytes[TimeDescriptor::kMaxSize + 8] = {8, 0xE0, 0, 10};  // 10 ms earlier
  EXPECT_EQ(node.ParseFromRowCol(bytes, {5, 0}, &siblings), bytes + 4);
  EXPECT_EQ(node.GetUpdateTime().time_, (uint64_t{1} << 48) - 5);
}

TEST(TimeDescriptor, IsNotWrittenBesideAnAbsentStamp) {
  Arena arena;
  TimeDescriptor node(&arena);
  node.SetUpdateTime(After(1));
  uint8_t out[TimeDescriptor::kMaxSize + 8];
  EXPECT_EQ(node.RowColSerialize(out, kNone, true), nullptr);
}

TEST(TimeDescriptor, SharesStampsUntilOneChanges) {
  Arena arena;
  const uint8_t bytes[TimeDescriptor::kMaxSize + 8] = {5};
  TimeDescriptor::Siblings siblings;
  TimeDescriptor first(&arena), second(&arena), copy(&arena);
  first.ParseFromRowCol(bytes, kParent, &siblings);
  second.ParseFromRowCol(bytes, kParent, &siblings);
  copy.CopyTimes(first);
  first.SetUpdateTime(After(1));
  first.SetDeleteTimeValid();
  first.ResetCreateTime();
  EXPECT_TRUE(first.MarksDeletion());
  EXPECT_EQ(first.GetUpdateTime(), After(1));
  for (const TimeDescriptor* other : {&second, &copy}) {
    EXPECT_EQ(other->GetCreateTime(), kParent);
    EXPECT_EQ(other->GetUpdateTime(), kParent);
    EXPECT_EQ(other->GetDeleteTime(), kNone);
  }
}

TEST(ArrayIndex, WritesAndReadsKeys) {
  const auto position = [](std::initializer_list<uint8_t> bytes) {
    ArrayIndexDescriptor key;
    key.type_ = ArrayIndexTypeAssociative;
    key.index_ = After(1);
    for (const uint8_t byte : bytes) key.uniq_[key.uniqSize_++] = byte;
    return key;
  };
  const struct {
    const char* what;
    ArrayIndexDescriptor key;
    TimeAndUniq row;
    uint32_t numElements;
    std::string bytes;
  } kCases[] = {
      {"absolute", ArrayIndexDescriptor::Absolute(7), kParent, 10, Bytes({0, 7, 0, 0, 0})},
      {"place", ArrayIndexDescriptor::AssociativeFromIndex(7), {}, 10, Bytes({1, 7})},
      {"place beyond 255",
       ArrayIndexDescriptor::AssociativeFromIndex(300),
       {},
       301,
       Bytes({0x41, 1, 0x2C})},
      {"place among many",
       ArrayIndexDescriptor::AssociativeFromIndex(7),
       {},
       1 << 24,
       Bytes({0xC1, 1, 4, 0, 0, 0, 7})},
      {"position", position({8, 9}), kParent, 10, Bytes({0x43, 1, 8, 9})},
      {"long position", position({6, 7, 8, 9}), kParent, 10, Bytes({0xC3, 1, 1, 4, 6, 7, 8, 9})},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    uint8_t out[ArrayIndexDescriptor::kMaxSize + 8] = {};
    EXPECT_EQ(Written(out, c.key.RowColSerialize(out, c.row, c.numElements)), c.bytes);
    EXPECT_EQ(c.key.GetRowColSerializedSize(c.row, c.numElements), c.bytes.size());
    ArrayIndexDescriptor read;
    EXPECT_EQ(read.ParseFromRowCol(out, c.row), out + c.bytes.size());
    uint8_t again[sizeof(out)] = {};
    EXPECT_EQ(Written(again, read.RowColSerialize(again, c.row, 0)), c.bytes);
  }
}

}  // namespace
}  // namespace vorl::fs
