// Topics and open streams, tested through QuibraAdmin and its base class QuibraClient.

#include "fs/client/quibra/cc/admin/quibraadmin.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/quibra/cc/stream_testing.h"
#include "fs/client/quibra/cc/topicrecord.h"
#include "fs/common/host/user_database.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/rowfmt/documents/json_record.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

using standin::StreamMessage;
using testing::ElementsAre;
using Entry = QuibraTopicMetaEntry;

constexpr int Tables = DBServerProgramId, Streams = QuibraServerProgramId;

ManualClock& testClock = ManualClock::ForGood();

std::vector<int> AtOnce(int threads, const std::function<int(int)>& work) {
  std::vector<int> results(threads);
  std::latch start(threads);
  std::vector<std::thread> all;
  for (int i = 0; i < threads; ++i) {
    all.emplace_back([&, i] {
      start.arrive_and_wait();
      results[i] = work(i);
    });
  }
  for (std::thread& thread : all) thread.join();
  return results;
}

ColumnFamily Family(int id, const char* name, const char* path = nullptr) {
  ColumnFamily family;
  family.set_id(id);
  family.set_name(name);
  if (path) family.set_jsonpath(path);
  return family;
}

std::string Families(const Entry& entry) {
  std::string text;
  for (const ColumnFamily& family : entry.tag().srccolumnfamilymap()) {
    text += std::to_string(family.id()) + family.name() +
            (family.has_jsonpath() ? "(" + family.jsonpath() + ") " : " ");
  }
  return text;
}

class Admin : public StreamTest {
 protected:
  Admin() { AddStream({.partitions = 3}); }

  // "uniq updateSeq: ids", as the servers have it.
  std::string Stored(const std::string& name = "t") {
    const auto topic = streams_.FindTopic(fid_, name);
    if (!topic) return "none";
    std::string text = std::to_string(topic->uniq) + " " + std::to_string(topic->updateSeq) + ":";
    for (int id : topic->partitions) text += " " + std::to_string(id);
    return text + (topic->isDeleted ? " deleted" : "");
  }
  Entry Read() {
    Entry entry;
    EXPECT_EQ(0, admin_.GetTopicMetaEntry(t_, &entry));
    return entry;
  }
  void Append(int partition, int count) {
    streams_.Append(fid_, "t", partition, std::vector<StreamMessage>(count, {"k", "value"}));
  }
  std::string KeyAt(int64_t offset) { return QuibraKeyFormat::EncodeMsgKey("t", 1, 1, offset); }

  QuibraAdmin admin_{nullptr, nullptr, nullptr};
  const std::string t_ = Topic("t");
};

TEST_F(Admin, ATopicsLife) {
  EXPECT_EQ(ENOENT, admin_.EditTopic(t_, 2));
  EXPECT_EQ(ENOENT, admin_.DeleteTopic(t_));
  EXPECT_EQ(0, admin_.CreateTopic(t_, 4));
  EXPECT_EQ(EEXIST, admin_.CreateTopic(t_, 5));
  EXPECT_EQ(EINVAL, admin_.EditTopic(t_, 3));
  EXPECT_EQ(0, admin_.EditTopic(t_, 4));
  EXPECT_EQ("1 1: 0 1 2 3", Stored());
  EXPECT_EQ(0, admin_.EditTopic(t_, 6));
  EXPECT_EQ("1 2: 0 1 2 3 4 5", Stored());
  EXPECT_EQ(0, admin_.DeleteTopic(t_));
  EXPECT_EQ(ENOENT, admin_.DeleteTopic(t_));
  EXPECT_EQ(ENOENT, admin_.EditTopic(t_, 9));
  EXPECT_EQ("1 3: 0 1 2 3 4 5 deleted", Stored());
  EXPECT_TRUE(Read().isdeleted());
  TopicFeedStatInfo stat;
  EXPECT_EQ(ENOENT, admin_.StatTopicFeed(t_, 0, false, &stat));
  EXPECT_EQ(0, admin_.CreateTopic("/vorl/one" + t_));
  EXPECT_EQ("2 4: 0 1 2", Stored());
}

TEST_F(Admin, RefusesWhatFitsNoKey) {
  EXPECT_EQ(EINVAL, admin_.CreateTopic(t_, 0));
  EXPECT_EQ(EINVAL, admin_.CreateTopic(t_, 4097));
  EXPECT_EQ(EINVAL, admin_.CreateTopic(Topic("t*"), 1));
  EXPECT_EQ(EINVAL, admin_.CreateTopicInternal(path_, "t:u", 1, false, nullptr));
  EXPECT_EQ(EINVAL, admin_.CreateTopicInternal(path_, "t", -1, false, nullptr));
  EXPECT_EQ("none", Stored());
  EXPECT_EQ(0, admin_.CreateTopic(Topic("most"), 4096));
  EXPECT_EQ(EINVAL, admin_.EditTopic(Topic("most"), INT32_MAX));

  streams_.PutTopic(fid_, "t", {});
  EXPECT_EQ(0, admin_.EditTopic(t_, 2));
  EXPECT_EQ("1 2: 1 2", Stored());
  streams_.PutTopic(fid_, "t", {.partitions = {4094, 7}});
  EXPECT_EQ(EINVAL, admin_.EditTopic(t_, 4));
  EXPECT_EQ(0, admin_.EditTopic(t_, 3));
  EXPECT_EQ("1 2: 4094 7 4095", Stored());
  TopicFeedStatInfo stat;
  for (int id : {-1, 4096}) {
    EXPECT_EQ(EINVAL, admin_.StatTopicFeed(t_, id, false, &stat));
    streams_.PutTopic(fid_, "bad", {.isDeleted = true, .partitions = {id}});
    EXPECT_EQ(EIO, admin_.CreateTopic(Topic("bad")));
  }
}

TEST_F(Admin, OfSixteenCreatorsOneWins) {
  const std::vector<int> results = AtOnce(
      16, [this](int i) { return QuibraAdmin(nullptr, nullptr, nullptr).CreateTopic(t_, i + 1); });
  EXPECT_EQ(15, std::count(results.begin(), results.end(), EEXIST));
  const Entry entry = Read();
  EXPECT_EQ(0, results[entry.feedids_size() - 1]);
  EXPECT_EQ(1, entry.updateseq());
}

TEST_F(Admin, WhoLosesARaceStartsFromTheWinnersRecord) {
  const struct {
    std::function<int()> slow;
    int partitionsBefore, partitionsMeanwhile, result;
    const char* stored;
  } cases[] = {
      {[this] { return admin_.CreateTopic(t_, 1); }, 0, 2, EEXIST, "1 1: 0 1"},
      {[this] { return admin_.EditTopic(t_, 3); }, 1, 4, EINVAL, "1 2: 0 1 2 3"},
      {[this] { return admin_.EditTopic(t_, 3); }, 1, 2, 0, "1 3: 0 1 2"},
      {[this] { return admin_.DeleteTopic(t_); }, 1, 2, 0, "1 3: 0 1 deleted"},
  };
  for (const auto& c : cases) {
    if (c.partitionsBefore) streams_.PutTopic(fid_, "t", {.partitions = {0}});
    std::once_flag once;
    Inject(Tables, GetProc, {.forge = [&](standin::Frame&) {
             std::call_once(once, [&] { streams_.AddTopic(fid_, "t", c.partitionsMeanwhile); });
           }});
    EXPECT_EQ(c.result, c.slow());
    EXPECT_EQ(c.stored, Stored());
    Heal();
  }
}

TEST_F(Admin, KnowsItsOwnWorkWhoseReplyWasLost) {
  const std::pair<std::function<int()>, const char*> changes[] = {
      {[this] { return admin_.CreateTopic(t_, 2); }, "1 1: 0 1"},
      {[this] { return admin_.EditTopic(t_, 3); }, "1 2: 0 1 2"},
      {[this] { return admin_.DeleteTopic(t_); }, "1 3: 0 1 2 deleted"},
      {[this] { return admin_.CreateTopic(t_, 1); }, "2 4: 0"},
  };
  for (const auto& [change, stored] : changes) {
    Inject(Tables, JsonUpdateAndGetProc, {.loseReply = true, .hangUp = true});
    EXPECT_EQ(0, change()) << stored;
    EXPECT_EQ(stored, Stored());
    Heal();
  }
  EXPECT_EQ(8, Calls(Tables, JsonUpdateAndGetProc));

  // Meanwhile another client creates the topic again.
  Inject(Tables, JsonUpdateAndGetProc,
         {.forge = [this](standin::Frame&) { streams_.AddTopic(fid_, "t", 2); },
          .loseReply = true,
          .hangUp = true});
  EXPECT_EQ(0, admin_.DeleteTopic(t_));
  EXPECT_EQ("3 6: 0 1", Stored());
  Heal();

  // The put doesn't arrive, and when it is sent again, another client has created the topic.
  Inject(Tables, GetProc, {.forge = [this](standin::Frame&) { streams_.AddTopic(fid_, "u", 2); }});
  Inject(Tables, JsonUpdateAndGetProc, {.drop = true});
  EXPECT_EQ(EEXIST, admin_.CreateTopic(Topic("u"), 1));

  // The put is refused at first, and another client has created the same topic.
  Heal();
  Inject(Tables, GetProc, {.forge = [this](standin::Frame&) { streams_.AddTopic(fid_, "v", 1); }});
  Inject(Tables, JsonUpdateAndGetProc, {.status = ESTALE});
  EXPECT_EQ(EEXIST, admin_.CreateTopic(Topic("v"), 1));
}

TEST_F(Admin, ABusyTabletIsAskedWithoutEnd) {
  tables_.Inject(fid_, {.status = EAGAIN, .times = 99});
  EXPECT_EQ(0, admin_.CreateTopic(t_));
  EXPECT_EQ("1 1: 0 1 2", Stored());
}

TEST_F(Admin, AConditionThatNeverHoldsEndsTheChange) {
  streams_.AddTopic(fid_, "t", 1);
  // The reads give an older record than the one that is stored, so no put finds its condition true.
  std::optional<standin::Frame> old;
  Inject(Tables, GetProc, {.forge = [&](standin::Frame& frame) { old = frame; }});
  Read();
  Heal();
  streams_.AddTopic(fid_, "t", 2);
  Inject(Tables, GetProc, {.times = 100, .forge = [&](standin::Frame& frame) {
                             frame.message = old->message;
                             frame.bulk = old->bulk;
                           }});
  EXPECT_EQ(EIO, admin_.DeleteTopic(t_));
  EXPECT_EQ(10, Calls(Tables, JsonUpdateAndGetProc));
  Heal();
}

TEST_F(Admin, AFailedReadIsNoMissingTopic) {
  Inject(Tables, GetProc, {.status = EACCES});
  EXPECT_EQ(EACCES, admin_.CreateTopic(t_));
  EXPECT_EQ("none", Stored());
}

TEST_F(Admin, CreatesByItselfOnlyWhereTheStreamAllowsIt) {
  const std::string manual = NewPath();
  cluster_.AddStream(manual, {.autoCreate = false});
  Entry entry;
  EXPECT_EQ(EPERM, admin_.CreateTopicInternal(manual, "t", 0, true, &entry));
  EXPECT_EQ(0, entry.feedids_size());
  EXPECT_EQ(0, admin_.CreateTopic(manual + ":t", 2));
  EXPECT_EQ(EEXIST, admin_.CreateTopicInternal(manual, "t", 0, true, &entry));
  EXPECT_EQ(2, entry.feedids_size());
  EXPECT_EQ(0, admin_.CreateTopicInternal(path_, "t", 0, true, &entry));
  EXPECT_EQ(3, entry.feedids_size());
}

TEST_F(Admin, AChangeLogKeepsItsTableAndFamilies) {
  TableUpstreamDesc table;
  table.set_clustername("c");
  table.set_tablepath("/table");
  table.set_tableuuid(std::string("\0\xff", 2));
  table.set_ispaused(false);
  table.set_idx(3);
  table.set_replicaidxinupstream(4);
  table.set_multiversion(true);
  Entry entry;
  const auto match = [&](std::vector<ColumnFamily> families, bool useExisting = false) {
    return admin_.MatchOrCreateTopicInternal(path_, "t", 1, false, families.data(), families.size(),
                                             &table, useExisting, &entry);
  };
  EXPECT_EQ(ENOENT, match({}, true));
  EXPECT_EQ(0, match({Family(2, "b"), Family(5, "e")}));
  EXPECT_EQ("2b 5e ", Families(Read()));
  EXPECT_EQ(0, match({Family(5, "e")}));
  EXPECT_EQ("2b 5e ", Families(entry));
  EXPECT_EQ("1 1: 0", Stored());
  EXPECT_EQ(0, match({Family(1, "a", "x.y")}));
  EXPECT_EQ("1a(x.y) 2b() 5e() ", Families(Read()));

  const ColumnFamily more[] = {Family(2, "B", "z"), Family(3, "c")};
  EXPECT_EQ(EINVAL, admin_.MergeTopicEntryColumnFamily(t_, more, 0));
  EXPECT_EQ(0, admin_.MergeTopicEntryColumnFamily(t_, more, 1));
  EXPECT_EQ(0, admin_.MergeTopicEntryColumnFamily(t_, more, 2));
  EXPECT_EQ(0, admin_.MergeTopicEntryColumnFamily(t_, more, 2));
  EXPECT_EQ(0, admin_.EditTopic(t_, 2));
  EXPECT_EQ("1 5: 0 1", Stored());
  EXPECT_EQ("1a(x.y) 2B(z) 3c() 5e() ", Families(Read()));
  EXPECT_EQ(table.SerializeAsString(), Read().tag().upstreamdesc().SerializeAsString());

  table.set_tableuuid("another");
  EXPECT_EQ(EEXIST, match({}, true));
  EXPECT_EQ(0, admin_.DeleteTopic(t_));
  EXPECT_EQ(ENOENT, admin_.MergeTopicEntryColumnFamily(t_, more, 2));
  EXPECT_EQ(0, admin_.CreateTopic(t_, 2));
  EXPECT_FALSE(Read().has_tag());
  EXPECT_EQ(EEXIST, match({Family(1, "a")}));
  EXPECT_EQ(0, match({Family(1, "a")}, true));
  EXPECT_EQ("2 8: 0 1", Stored());
  EXPECT_EQ("another", Read().tag().upstreamdesc().tableuuid());
}

TEST(TopicRecord, WhatIsDamagedIsNotDecoded) {
  Entry whole;
  whole.add_feedids(0);
  whole.mutable_tag()->mutable_upstreamdesc()->set_idx(1);
  *whole.mutable_tag()->add_srccolumnfamilymap() = Family(1, "a", "p");
  const struct {
    const char* path;  // the field that gets a boolean
    bool decodes;
    int families = 0;
  } cases[] = {
      {"topicMeta", false},
      {"topicMeta.topicUniq", true, 1},
      {"topicMeta.feedIds[0]", false},
      {"topicMeta.tag", false},
      {"topicMeta.tag.upstreamDesc", false},
      {"topicMeta.tag.columnFamilyIds", true},
      {"topicMeta.tag.columnFamilyIds[0]", false},
      {"topicMeta.tag.columnFamilyNames", false},
      {"topicMeta.tag.columnFamilyNames[0]", false},
      {"topicMeta.tag.columnFamilyNames[1]", false},
      {"topicMeta.tag.columnFamilyJsonPaths", true, 1},
      {"topicMeta.tag.columnFamilyJsonPaths[0]", false},
      {"topicMeta.tag.columnFamilyJsonPaths[1]", false},
  };
  for (const auto& [path, decodes, families] : cases) {
    Arena arena;
    JsonRecord* const record = TopicMetaEntryToJsonRec("k", whole, &arena);
    record->set(StringRef(path), true);
    Entry read;
    EXPECT_EQ(decodes, JsonRecToTopicMeta(record, 0, &read)) << path;
    EXPECT_TRUE(!decodes || read.tag().srccolumnfamilymap_size() == families) << path;
  }
}

TEST_F(Admin, ReadsManyTopicsAtOnceAndTellsEmptyPartitions) {
  streams_.AddTopic(fid_, "t", 3);
  streams_.PutTopic(fid_, "bad", {.partitions = {5000}});
  Append(1, 1);
  Append(2, 70);
  const std::string_view names[] = {"missing", "t", "bad"};
  Entry entries[3];
  int errs[3];
  StreamScope stream(&admin_, path_);
  EXPECT_EQ(0, admin_.LookupTopicMetaEntries(stream, names, true, entries, errs));
  EXPECT_THAT(errs, ElementsAre(ENOENT, 0, EIO));
  EXPECT_THAT(entries[1].perfeedmaxseqnum(), ElementsAre(-1, 0, 69));
  EXPECT_EQ(1, Calls(Tables, GetProc));

  Inject(Streams, TopicFeedStatProc, {.status = EACCES});
  EXPECT_EQ(EACCES, admin_.LookupTopicMetaEntry(stream, "t", true, entries));
  for (const bool extended : {true, false}) {
    tables_.SetExtendedStreamSupport(extended);
    EXPECT_THAT(Read().perfeedmaxseqnum(), testing::Each(extended ? -1 : 0));
  }
}

TEST_F(Admin, AddsUpAPartitionOverThreeTablets) {
  streams_.AddTopic(fid_, "t", 3);
  Append(0, 5);
  Append(2, 5);
  for (int row = 0; row < 3; ++row) {
    tables_.AdvanceClock(1000);
    Append(1, 10);
  }
  TopicFeedStatInfo one, three, head, none;
  ASSERT_EQ(0, admin_.StatTopicFeed(t_, 1, false, &one));
  // The client still knows the table as one tablet.
  tables_.Split(fid_, KeyAt(10));
  tables_.Split(fid_, KeyAt(20));
  tables_.Move(fid_, KeyAt(20));
  ASSERT_EQ(0, admin_.StatTopicFeed(t_, 1, false, &three));
  EXPECT_EQ(std::tuple(0, 29, 1u), std::tuple(three.minseq(), three.maxseq(), three.feedid()));
  EXPECT_EQ(one.logicalsize(), three.logicalsize());
  EXPECT_EQ(one.physicalsize(), three.physicalsize());
  EXPECT_EQ(one.timerange().SerializeAsString(), three.timerange().SerializeAsString());
  EXPECT_GE(three.timerange().maxts() - three.timerange().mints(), 2000);
  const Fid last = tables_.Tablets(fid_).back().fid();
  EXPECT_EQ(last, three.fid());
  EXPECT_EQ(three.servers_size(), three.serverports_size());
  EXPECT_THAT(three.serverports(), testing::Contains(three.masterport()));

  tables_.Move(fid_, KeyAt(20));
  ASSERT_EQ(0, admin_.StatTopicFeed(t_, 1, true, &head));
  EXPECT_EQ(std::tuple(20, 29), std::tuple(head.minseq(), head.maxseq()));
  ASSERT_EQ(0, admin_.StatTopicFeed(t_, 9, false, &none));
  EXPECT_FALSE(none.has_maxseq());

  // The range that is asked for a partition's end has the last message in it.
  const auto asked = [this] {
    return std::ranges::count(Requests<TopicFeedStatRequest>(Streams, TopicFeedStatProc), KeyAt(20),
                              &TopicFeedStatRequest::startkey);
  };
  const int64_t before = asked();
  StreamScope stream(&admin_, path_);
  int64_t end;
  ForgetCalls();
  ASSERT_EQ(0, QuibraClient::FindMaxSeq(stream, "t", 1, 1, &end));
  EXPECT_EQ(std::tuple(29, before + 1, 1),
            std::tuple(end, asked(), Calls(Streams, TopicFeedStatProc)));

  TopicFeedStatResponse all;
  ASSERT_EQ(0, admin_.StatFeedsOnTablet(path_, head.fid(), &all));
  EXPECT_EQ(2, all.feedinfos_size());
  EXPECT_EQ(ESTALE, admin_.StatFeedsOnTablet(path_, last, &all));
  EXPECT_EQ(EINVAL, admin_.StatFeedsOnTablet(path_.substr(1), head.fid(), &all));
}

// Each step changes the table behind the client's back.
TEST_F(Admin, FindsTheLastMessageInWhicheverTabletItLies) {
  const auto drop = [this](int64_t from) {
    for (const std::string& key : tables_.Keys(fid_)) {
      if (key >= KeyAt(from) && key < KeyAt(INT64_MAX)) tables_.Delete(fid_, key);
    }
  };
  const struct {
    const char* what;
    std::function<void()> change;
    int64_t last;
  } steps[] = {
      {"one tablet", [] {}, 39},
      {"split", [&] { tables_.Split(fid_, KeyAt(10)), tables_.Split(fid_, KeyAt(30)); }, 39},
      {"the newest tablet has moved", [&] { tables_.Move(fid_, KeyAt(30)); }, 39},
      {"the newest tablet has none", [&] { drop(30); }, 29},
      {"the two newest have none", [&] { drop(10); }, 9},
      {"the two newest are merged", [&] { tables_.Merge(fid_, KeyAt(10)); }, 9},
      {"all are merged", [&] { tables_.Merge(fid_, ""); }, 9},
      {"no messages", [&] { drop(0); }, -1},
  };
  const auto tellOfNone = [](TopicFeedStatResponse* reply) {
    if (reply->feedinfos().empty() && !reply->status()) reply->add_feedinfos()->set_maxseq(-1);
  };
  const struct {
    const char* what;
    bool exact = false, tellsOfNone = false;
  } statistics[] = {{"rough"}, {"exact", true}, {"exact, with -1 for no messages", true, true}};
  for (const auto& [kind, exact, tellsOfNone] : statistics) {
    streams_.SetExactStatistics(exact);
    if (tellsOfNone) Forge<TopicFeedStatResponse>(Streams, TopicFeedStatProc, tellOfNone, 99);
    const std::string path = NewPath();
    fid_ = cluster_.AddStream(path);
    streams_.AddTopic(fid_, "t", 3);
    for (const int partition : {0, 1, 2}) Append(partition, 5);
    for (const int count : {5, 20, 10}) Append(1, count);
    StreamScope stream(&admin_, path);
    for (const auto& [what, change, last] : steps) {
      change();
      int64_t end;
      EXPECT_EQ(0, QuibraClient::FindMaxSeq(stream, "t", 1, 1, &end));
      EXPECT_EQ(last, end) << what << ", statistics: " << kind;
    }
  }
  streams_.SetExactStatistics(false);
}

TEST_F(Admin, StatisticsEndOrSlowDownWithoutProgress) {
  streams_.AddTopic(fid_, "t", 2);
  TopicFeedStatInfo stat;
  Forge<TopicFeedStatResponse>(
      Streams, TopicFeedStatProc, [this](auto* reply) { reply->set_nextkey(KeyAt(5)); }, 100);
  EXPECT_EQ(EIO, admin_.StatTopicFeed(t_, 1, false, &stat));
  EXPECT_EQ(2, Calls(Streams, TopicFeedStatProc));
  Heal();

  testClock.TakeSleeps();
  for (const int status : {ERANGE, ESTALE}) {
    Inject(Streams, TopicFeedStatProc, {.times = 4, .status = status});
    EXPECT_EQ(0, admin_.StatTopicFeed(t_, 1, false, &stat));
    EXPECT_THAT(testClock.TakeSleeps(), ElementsAre(100, 200, 300));
    Heal();
  }
  Inject(Streams, TopicFeedStatProc, {.times = 100, .status = ESTALE});
  EXPECT_EQ(ESTALE, admin_.StatTopicFeed(t_, 1, false, &stat));
}

TEST_F(Admin, OpensAStreamOnceUnderAllItsNames) {
  StreamRef alone, first, again;
  ASSERT_EQ(0, admin_.OpenStream(path_, false, &alone));
  EXPECT_FALSE(admin_.LookupFid(fid_));
  StreamRef opened[8];
  AtOnce(8, [&](int i) {
    return admin_.OpenStream((i % 2 ? "/vorl/one" : "") + path_, true, &opened[i]);
  });
  first = admin_.LookupFid(fid_);
  EXPECT_THAT(opened, testing::Each(first));
  EXPECT_NE(alone, first);

  admin_.CloseStream(alone, ESTALE);
  admin_.CloseStream(first, EIO);
  EXPECT_EQ(first, admin_.LookupFid(fid_));
  admin_.CloseStream(first, -ESTALE);
  EXPECT_FALSE(admin_.LookupFid(fid_));
  ASSERT_EQ(0, admin_.OpenStream(path_, true, &again));
  EXPECT_NE(first, again);
}

TEST_F(Admin, TellsWhyAStreamDoesNotOpen) {
  const std::string table = NewPath(), denied = NewPath();
  tables_.Create(table, {.json = true});
  cluster_.AddStream(denied);
  const std::pair<std::string, int> cases[] = {
      {"", EINVAL},    {path_ + '\0' + "x", EINVAL},      {"/missing", ENOENT},
      {table, ENOENT}, {"/vorl/nowhere" + path_, EINVAL}, {"/vorl/two" + path_, ENOENT},
      {denied, EACCES}};
  for (const auto& [name, why] : cases) {
    if (why == EACCES) Inject(Tables, GetTableSchemaProc, {.status = EACCES});
    StreamRef stream;
    int cause = 0;
    EXPECT_EQ(EINVAL, admin_.OpenStream(name, true, &stream, &cause)) << name;
    EXPECT_EQ(why, cause) << name;
    EXPECT_FALSE(stream);
  }
}

TEST_F(Admin, TellsAnOutageFromAMissingTopic) {
  streams_.AddTopic(fid_, "t", 1);
  Read();
  for (const int procedure : {GetProc, JsonUpdateAndGetProc}) {
    Inject(Tables, procedure, {.times = 1000, .status = ENODEV});
  }
  standin::Node& rada = cluster_.rada();
  rada.Inject(RadaProgramId, rada::ContainerLookupProc, {.times = 1000, .status = ENOENT});
  Entry entry;
  TopicFeedStatInfo stat;
  EXPECT_EQ(EHOSTUNREACH, admin_.GetTopicMetaEntry(t_, &entry));
  EXPECT_EQ(EHOSTUNREACH, admin_.StatTopicFeed(t_, 0, false, &stat));
  EXPECT_EQ(EHOSTUNREACH, admin_.CreateTopic(Topic("u"), 1));
  EXPECT_EQ(EHOSTUNREACH, admin_.DeleteTopic(t_));
  rada.Heal();
}

TEST_F(Admin, WorksOnAnotherCluster) {
  standin::Cluster& two = StreamWorld::Get().two;
  const FidMsg there = two.AddStream(path_);
  EXPECT_EQ(0, admin_.CreateTopic("/vorl/two" + t_));
  EXPECT_TRUE(two.streams().FindTopic(there, "t"));
  EXPECT_EQ("none", Stored());
}

TEST_F(Admin, FindsAStreamThatWasMadeAnew) {
  streams_.AddTopic(fid_, "t", 1);
  Read();
  cluster_.files().Remove(path_);
  AddStream();
  EXPECT_EQ(ESTALE, admin_.CreateTopic(t_, 2));
  EXPECT_EQ(0, admin_.CreateTopic(t_, 2));
  EXPECT_EQ("1 1: 0 1", Stored());
}

TEST_F(Admin, WorksAsItsOwnUserWhomeverTheThreadServed) {
  CredentialsMsg given;
  given.set_uid(4711);
  given.add_gids(4711);
  const ThreadIdentity stranger(TestUser(666));
  for (const CredentialsMsg* creds : {&given, static_cast<CredentialsMsg*>(nullptr)}) {
    const std::string path = NewPath();
    const Fid stream = cluster_.AddStream(path);
    QuibraClient client(nullptr, 0, nullptr, nullptr, creds);
    ASSERT_EQ(0, client.CreateTopicInternal(path, "t", 1, false, nullptr));
    EXPECT_EQ(creds ? "4711" : GetUserName(geteuid()), client.ClientId());
    EXPECT_EQ(666u, ThreadIdentity::Peek()->userID);

    std::vector<uint32_t> uids;
    for (const auto& open : Requests<GetTableSchemaRequest>(Tables, GetTableSchemaProc)) {
      if (stream == open.table()) uids.push_back(open.creds().uid());
    }
    const Fid tablet = tables_.Tablets(stream.ToMsg()).front().fid();
    for (const auto& put : Requests<UpdateAndGetRequest>(Tables, JsonUpdateAndGetProc)) {
      if (tablet == put.tablet()) uids.push_back(put.creds().uid());
    }
    EXPECT_THAT(uids, testing::AllOf(testing::SizeIs(3), testing::Each(creds ? 4711 : geteuid())));
  }

  given.clear_uid();
  QuibraClient nobody(nullptr, 0, nullptr, nullptr, &given);
  EXPECT_EQ(EINVAL, nobody.initError());
  EXPECT_EQ(EINVAL, nobody.CreateTopicInternal(path_, "t", 1, false, nullptr));
}

TEST_F(Admin, NothingGoesToAStreamServerWithoutCredentials) {
  const StreamScope stream(&admin_, path_);
  RpcBinding* binding;
  Fid tablet;
  ASSERT_EQ(0, admin_.FindMetaServerBinding(path_, &binding, nullptr, &tablet));
  EXPECT_EQ(tablet, tables_.Tablets(fid_).front().fid());
  EXPECT_FALSE(stream.cluster()->VerifySnapshotInode(stream.inode()));

  // This host doesn't know the user's groups, so he gets no credentials.
  const ThreadIdentity unknown(std::make_shared<currentUserInfo>(
      currentUserInfo{.userID = 4713, .groupIDList = {}, .encryptedImpersonationMsg = {}}));
  HeartbeatRequest beat;
  HeartbeatResponse echo;
  SubscriptionUpdateAck ack;
  EXPECT_EQ(-2, stream.cluster()->QuibraHeartbeat(nullptr, &beat, &echo));
  EXPECT_EQ(EINVAL, stream.cluster()->QuibraHeartbeat(binding, &beat, &echo));
  EXPECT_EQ(EINVAL, stream.cluster()->QuibraSubscriptionAck(stream.inode(), "", &ack));
  EXPECT_EQ(0, Calls(Streams, ListenerHeartbeatProc) + Calls(Streams, ListenerSubscrUpdateAckProc));
}

TEST_F(Admin, AsksAReplicaInASnapshot) {
  const int cid = cluster_.AddVolume({.name = path_.substr(1)});
  const int snapCid = cluster_.AddSnapshot(path_.substr(1), "s").containers.at(cid);
  Forge<TabletLookupResponse>(Tables, TabletLookupProc, [=](auto* reply) {
    reply->mutable_desc(0)->mutable_fid()->set_cid(snapCid);
    reply->mutable_desc(0)->set_rwcid(cid);
  });
  const StreamScope stream(&admin_, path_);
  EXPECT_TRUE(stream.cluster()->VerifySnapshotInode(stream.inode()));

  // Snapshots of the stand-in cluster hold no rows, and their servers answer EOPNOTSUPP.
  TopicFeedStatInfo stat;
  SubscriptionUpdateAck ack;
  EXPECT_EQ(EOPNOTSUPP,
            stream.cluster()->QuibraTopicFeedStat(stream.inode(), KeyAt(0), KeyAt(1), &stat));
  EXPECT_EQ(EOPNOTSUPP, stream.cluster()->QuibraSubscriptionAck(stream.inode(), "", &ack));
  EXPECT_GE(Calls(Streams, TopicFeedStatProc), 1);
}

TEST_F(Admin, TabletStatisticsGoOutAsTheGivenUser) {
  CredentialsMsg given;
  given.set_uid(4712);
  given.add_gids(1);
  const StreamUser user = {.creds = &given};
  const Fid tablet = tables_.Tablets(fid_).front().fid();
  TopicFeedStatResponse reply;
  ASSERT_EQ(0, admin_.StatFeedsOnTablet(path_, tablet, &reply, &user));
  std::vector<uint32_t> uids;
  for (const auto& stat : Requests<TopicFeedStatRequest>(Streams, TopicFeedStatProc)) {
    if (tablet == stat.tabletfid()) uids.push_back(stat.creds().uid());
  }
  EXPECT_THAT(uids, ElementsAre(4712));
}

}  // namespace
}  // namespace vorl::fs
