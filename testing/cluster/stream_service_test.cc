/*
 * Drives the stream servers of a test cluster with raw puts and statistics calls, and checks how
 * they number messages, refuse rows of a topic that was deleted, report ranges and drop old rows.
 * MakeStream comes first in each test, since it sets the `table_` that the later steps work on.
 * PutRows builds a batch from Row, whose counts decide how far the numbering moves, and Stat with
 * Ranges shows what a tablet then holds. Offsets carry over from step to step, so a changed put
 * shifts the numbers expected after it.
 */
#include "testing/cluster/stream_service.h"

#include <gmock/gmock.h>

#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/tables/table_servers_testing.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;

// Belongs to partition 5 of "t1" as first made, with `uniq` 1. Once the topic is made anew its
// keys have 2 there, and these go stale.
const std::string Prefix = "\3p005tt1:00000001";

class StreamServers : public TableServers {
 protected:
  // The counter gives each call its own path, so a test can go on with a second, empty stream.
  void MakeStream(const StreamOptions& options = {}) {
    table_ = cluster_.AddStream(path_ = "/s" + std::to_string(++made_), options);
    streams_.AddTopic(table_, "t1", 8);
  }
  static std::string Row(int8_t count, uint32_t compression = FCT_OFF) {
    Arena arena;
    const std::string padding(500, 'x');
    Document* doc = Document::Alloc(&arena, true, false);
    doc->set(StringRef("c"), count);
    doc->set(StringRef("p"), padding);
    const std::string bytes = Serialize(doc, false);
    return Document::CompressSerializedDoc(StringRef(bytes), compression, &arena).ToString();
  }
  // Puts one row per count, all under the same key, in a single request.
  PutResponse PutRows(std::initializer_list<int8_t> counts, std::string key = AppendKey(Prefix)) {
    RowBatch batch;
    for (const int8_t count : counts) batch.Put(key, {{1, Row(count)}});
    return Put(batch);
  }
  TopicFeedStatResponse Stat(const FidMsg& tablet, const std::string& start = "",
                             const std::string& end = "") {
    TopicFeedStatRequest request;
    request.mutable_creds()->set_uid(7);
    *request.mutable_tabletfid() = tablet;
    if (!start.empty()) request.set_startkey(start);
    if (!end.empty()) request.set_endkey(end);
    return PlainClient(cluster_.server(MasterOf(tablet)).port())
        .Call<TopicFeedStatResponse>(QuibraServerProgramId, TopicFeedStatProc, request);
  }
  static std::string Ranges(const TopicFeedStatResponse& reply) {
    std::string text;
    for (const TopicFeedStatInfo& info : reply.feedinfos()) {
      text += std::to_string(info.feedid()) + ':' + std::to_string(info.minseq()) + '-' +
              std::to_string(info.maxseq()) + ' ';
    }
    return text;
  }

  StreamService& streams_ = cluster_.streams();
};

TEST_F(StreamServers, NumberRowsAcrossSplitsMergesAndMoves) {
  MakeStream();
  // A row may hold 1 to 64 messages; 0 and 65 get -1 and use up no offsets. So the 15 messages
  // take 0-14, the 64 take 15-78, and the next put starts at 79.
  EXPECT_THAT(PutRows({15, 0, 64, 65}).quibraseqnum(), ElementsAre(0, -1, 15, -1));
  EXPECT_THAT(PutRows({2}, MessageKey(Prefix, INT64_MAX)).quibraseqnum(), ElementsAre(79));
  EXPECT_THAT(Put(RowBatch().Put(AppendKey(Prefix), {{1, Row(3, FCT_LZ4)}})).quibraseqnum(),
              ElementsAre(81));
  // The hex digits give each row's first offset: f is 15, 4f is 79 and 51 is 81.
  EXPECT_THAT(tables_.Keys(table_),
              ElementsAre("\3Tt1", Prefix + "0000000000000000?0", Prefix + "000000000000000f04",
                          Prefix + "000000000000004f", Prefix + "000000000000005130"));

  // The last row holds 81-83. A split at 82 would come after that row's key and is refused, while
  // one at 81 works.
  for (const std::string& key : {MessageKey(Prefix, 82), AppendKey(Prefix)}) {
    EXPECT_THROW(tables_.Split(table_, key), std::system_error);
  }
  tables_.Split(table_, MessageKey(Prefix, 81));
  // The row of 79-80 is stored under 79, so the tablet between 80 and 81 has no rows.
  tables_.Split(table_, MessageKey(Prefix, 80));
  EXPECT_THAT(PutRows({1}).quibraseqnum(), ElementsAre(84));
  tables_.Move(table_, AppendKey(Prefix));
  tables_.Inject(table_, {.status = EAGAIN});
  // A put that fails uses up no offsets: after 84, the next good one gets 85.
  EXPECT_THAT(PutRows({1, 1}).quibraseqnum(), ElementsAre(-1, -1));
  tables_.Merge(table_, MessageKey(Prefix, 80));
  EXPECT_THAT(PutRows({1}).quibraseqnum(), ElementsAre(85));
  EXPECT_THAT(PutRows({1}, AppendKey(PartitionPrefix("t1", 6, 1))).quibraseqnum(), ElementsAre(0));
}

TEST_F(StreamServers, RefuseRowsOfATopicThatIsNoMore) {
  MakeStream();
  EXPECT_FALSE(PutRows({1}).topicmetaold());
  streams_.DeleteTopic(table_, "t1");
  EXPECT_THAT(PutRows({1, 1}).rowstatus(), ElementsAre(ENOENT, ENOENT));
  streams_.AddTopic(table_, "t1", 6);
  const PutResponse reply = PutRows({1});
  // The topic exists again, but the rows still carry the old `uniq`, which `topicmetaold` tells
  // the client.
  EXPECT_THAT(reply.rowstatus(), ElementsAre(ENOENT));
  EXPECT_TRUE(reply.topicmetaold());
  EXPECT_THAT(PutRows({1}, AppendKey(PartitionPrefix("t1", 5, 2))).quibraseqnum(), ElementsAre(0));
  EXPECT_THAT(streams_.FindTopic(table_, "t1")->partitions, ElementsAre(0, 1, 2, 3, 4, 5));
}

TEST_F(StreamServers, TellOfEachPartitionThatARangeTouches) {
  MakeStream();
  const int64_t before = tables_.Now();
  PutRows({10, 10});
  tables_.AdvanceClock(5000);
  PutRows({10});
  for (const int partition : {4, 6}) streams_.Append(table_, "t1", partition, {{"k", "v"}});
  const std::string first = MessageKey(Prefix, 0), head = MessageKey(Prefix, INT64_MAX - 1),
                    end = MessageKey(Prefix, INT64_MAX), middle = MessageKey(Prefix, 10);
  const FidMsg lower = TabletOf(first);
  EXPECT_EQ(Ranges(Stat(lower)), "4:0-0 5:0-29 6:0-0 ");
  // No row lies between these keys, yet the whole partition is counted, because statistics aren't
  // exact at first.
  const TopicFeedStatResponse whole = Stat(lower, head, end);
  ASSERT_EQ(Ranges(whole), "5:0-29 ");
  EXPECT_EQ(whole.feedinfos(0).seqprefix(), Prefix);
  EXPECT_GT(whole.feedinfos(0).physicalsize(), 1500u);
  EXPECT_GE(whole.feedinfos(0).timerange().mints(), before);
  EXPECT_GE(whole.feedinfos(0).timerange().maxts(), whole.feedinfos(0).timerange().mints() + 5000);
  const std::string empty = PartitionPrefix("t1", 3, 1);
  EXPECT_EQ(Ranges(Stat(lower, MessageKey(empty, 0), MessageKey(empty, INT64_MAX))), "");

  tables_.Split(table_, middle);
  EXPECT_EQ(Ranges(Stat(lower, first, end)), "5:0-9 ");
  // The range goes on past this tablet, so the reply names the key where the next one begins.
  EXPECT_EQ(Stat(lower, first, end).nextkey(), middle);
  EXPECT_FALSE(Stat(lower).has_nextkey());
  // The start key now lies in the other tablet.
  EXPECT_EQ(Stat(lower, head, end).status(), ERANGE);
  EXPECT_EQ(Ranges(Stat(TabletOf(middle), middle, end)), "5:10-29 ");
  EXPECT_FALSE(Stat(TabletOf(middle), middle, end).has_nextkey());
  streams_.SetExactStatistics(true);
  EXPECT_EQ(Ranges(Stat(TabletOf(middle), MessageKey(Prefix, 20), end)), "5:20-29 ");
  EXPECT_EQ(Ranges(Stat(TabletOf(middle), middle, MessageKey(Prefix, 20))), "5:10-19 ");
  EXPECT_EQ(Ranges(Stat(TabletOf(middle), head, end)), "");
  cluster_.files().Remove(path_);
  EXPECT_EQ(Stat(lower).status(), ESTALE);
}

TEST_F(StreamServers, KeepOnlySoManyBytesButAlwaysTheLastRow) {
  MakeStream({.keptBytes = 2500});
  for (int i = 0; i < 6; ++i) {
    EXPECT_EQ(streams_.Append(table_, "t1", 5, {{"k", std::string(1000, 'a' + i)}}, "me"), i);
    if (i == 2) tables_.Split(table_, MessageKey(Prefix, 2));
  }
  const std::vector<StreamMessage> kept = streams_.Read(table_, "t1", 5);
  ASSERT_EQ(kept.size(), 3u);
  // Offsets 3 to 5 stay: their values take 3000 bytes, and without offset 3 there would be 2000,
  // less than the 2500 to keep.
  EXPECT_EQ(kept[0].offset, 3);
  EXPECT_EQ(kept[0].key + kept[0].value[0] + kept[0].producer, "kdme");

  MakeStream({.keptBytes = 0});
  for (int i = 0; i < 3; ++i) EXPECT_THAT(PutRows({1}).quibraseqnum(), ElementsAre(i));
  EXPECT_EQ(streams_.Append(table_, "t1", 5, std::vector<StreamMessage>(130)), 3);
  // The 130 messages make rows at 3, 67 and 131. Offset 2 is still there because it was the last
  // row when they came.
  EXPECT_EQ(Ranges(Stat(TabletOf(Prefix))), "5:2-132 ");
}

}  // namespace
}  // namespace vorl::fs::standin
