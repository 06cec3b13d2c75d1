// Patterns, and the lists of topics and groups.

#include "fs/client/quibra/cc/listener/listing.h"

#include <gmock/gmock.h>

#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/listener/regex.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/rowfmt/documents/document.h"
#include "testing/cluster/tables/comparators.h"

namespace vorl::fs {
namespace {

std::string Hex(const std::string& bytes) {
  std::string text;
  for (const uint8_t byte : bytes)
    text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  return text;
}

TEST(Regex, TheFilterIsWhatServersKnow) {
  for (const char* path : {"/s:a.*", "/s:^a.*"}) {
    const auto regex = RegexSubscription::ParseAndValidate(path);
    EXPECT_EQ(
        "0a083436396462643034121f0a1d080212190a086532643762613430120d0a095e035428612e2a29241801",
        Hex(RegexFilter(regex->regexTopicNameWithPrefix).SerializeAsString()));
  }
  EXPECT_EQ("/s", RegexSubscription::ParseAndValidate("/s:a:b")->streamName);
}

class Listing : public ListenerTest {
 protected:
  Listing() {
    AddStream({.splitKeys = {standin::TopicKey("a2")}});
    for (const char* name : {"a1", "a10", "a2", "ba1"}) streams_.AddTopic(fid_, name, 1);
  }

  int SubscribeRegex(TestConsumer& consumer, const std::string& regex, const char* blacklist) {
    return streams_consumer_subscribe_regex(consumer, regex.c_str(), blacklist,
                                            TestConsumer::Assigned, TestConsumer::Revoked,
                                            &consumer);
  }

  // Joins the names without their stream, and frees them.
  std::string Join(char** names, uint32_t count, const int* partitions = nullptr) {
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
      EXPECT_THAT(names[i], testing::StartsWith(Topic("")));
      text += (i ? " " : "") + std::string(names[i]).substr(Topic("").size());
      if (partitions) text += "=" + std::to_string(partitions[i]);
      free(names[i]);
    }
    free(names);
    return text;
  }
  std::string Subscription(const TestConsumer& consumer) {
    char** names;
    uint32_t count;
    EXPECT_EQ(0, streams_consumer_get_subscription(consumer, &names, &count));
    return Join(names, count);
  }
  std::string Topics(const TestConsumer& consumer, const char* input) {
    char** names;
    int* partitions;
    uint32_t count;
    const int err = streams_consumer_list_topics(consumer, input, &names, &partitions, &count);
    const std::string text = Join(names, count, partitions);
    free(partitions);
    return err ? text + "E" + std::to_string(err) : text;
  }

  // A count of -1 is left out, and so is an empty member.
  void PutAssignment(const char* topic, const char* group, int64_t count,
                     const std::vector<std::string>& members) {
    Arena arena;
    Document* const doc = Document::Alloc(&arena, true, false);
    doc->set(StringRef("v.aS"), int64_t{1});
    if (count != -1) doc->set(StringRef("v.nF"), count);
    std::deque<std::string> paths;
    for (size_t id = 0; id < members.size(); ++id) {
      paths.push_back("v." + standin::AssignmentField(id));
      if (!members[id].empty()) doc->set(StringRef(paths.back()), members[id]);
    }
    std::string bytes;
    ByteWriter writer(standin::PrintToString, &bytes);
    doc->RowColSerialize(&writer, false);
    tables_.Put(fid_, standin::AssignmentKey(topic, 1, group), {{"partitionAssigns", bytes}});
  }

  std::string Describe(streams_assign_list_t list, int index) {
    char *stream, *topic, *group, **members;
    uint32_t size, count, alone;
    int32_t error;
    EXPECT_EQ(0, streams_assign_info_get_stream(list, index, &stream, &size));
    EXPECT_EQ(path_, std::string(stream, size));
    EXPECT_EQ(0, streams_assign_info_get_topic(list, index, &topic, &size));
    EXPECT_EQ(0, streams_assign_info_get_groupid(list, index, &group, &size));
    EXPECT_EQ(0, streams_assign_info_get_error(list, index, &error));
    EXPECT_EQ(0, streams_assign_info_list_consumers(list, index, &members, &count));
    EXPECT_EQ(0, streams_assign_info_get_num_consumers(list, index, &alone));
    EXPECT_EQ(count, alone);
    std::string text =
        std::string(topic) + "/" + group + (error ? " E" + std::to_string(error) : "");
    for (uint32_t i = 0; i < count; ++i) {
      int32_t* ids;
      EXPECT_EQ(0, streams_assign_info_get_assignment(list, index, i, &ids, &size));
      text += std::string(" ") + members[i] + "=";
      for (uint32_t k = 0; k < size; ++k) text += (k ? "," : "") + std::to_string(ids[k]);
      free(ids);
    }
    return text;
  }
  // The result and the number of groups, then each entry.
  std::string Groups(const TestConsumer& consumer, const char* stream, const char* group) {
    uint32_t groups, count;
    streams_assign_list_t list;
    const int err =
        streams_consumer_list_groups(consumer, stream, group, 0, &groups, &count, &list);
    std::string text = std::to_string(err) + " " + std::to_string(groups);
    for (uint32_t i = 0; i < count; ++i) text += "; " + Describe(list, i);
    EXPECT_TRUE(list ? streams_assign_info_destroy_all(list) == 0 : err != 0);
    return text;
  }
};

TEST_F(Listing, APatternSubscribesWhatMatchesWhole) {
  streams_.AddTopic(fid_, "a/other:t", 1);  // would name another stream
  const std::string a1 = Topic("a1"), all = "/elsewhere:.*";
  const struct {
    std::string regex;
    const char* blacklist;
    int result;
    const char* topics;
  } cases[] = {
      {Topic("a.*"), nullptr, 0, "a1 a10 a2"},
      {"/vorl/one" + Topic("a1|a2"), nullptr, 0, "a1 a2"},
      {Topic("a.*"), a1.c_str(), 0, "a10 a2"},
      {Topic("a.*"), all.c_str(), 0, ""},
      {Topic("a.*"), "no path", 0, "a1 a10 a2"},
      {Topic("a/b"), nullptr, EINVAL, ""},
      {Topic(".."), nullptr, EINVAL, ""},
      {Topic("("), nullptr, 0, ""},
  };
  for (const char* group : {"", "g"}) {
    TestConsumer consumer({{"group.id", group}});
    for (const auto& [regex, blacklist, result, topics] : cases) {
      EXPECT_EQ(result, SubscribeRegex(consumer, regex, blacklist)) << regex;
      const std::string subscribed = Subscription(consumer);
      EXPECT_EQ(topics, subscribed) << regex;
      const size_t count = *topics ? std::count(subscribed.begin(), subscribed.end(), ' ') + 1 : 0;
      EXPECT_TRUE(Eventually([&] { return consumer.Assignment().size() == count; })) << regex;
      EXPECT_EQ(EINVAL, consumer.Subscribe({a1}));
    }
    EXPECT_EQ(0, streams_consumer_unsubscribe(consumer));
    EXPECT_EQ(EINVAL, SubscribeRegex(consumer, "bad", nullptr));
    EXPECT_EQ(0, consumer.Subscribe({a1}));
    EXPECT_EQ(EINVAL, SubscribeRegex(consumer, Topic("a.*"), nullptr));
    EXPECT_EQ("a1", Subscription(consumer));
  }
}

TEST_F(Listing, APatternFindsLaterTopicsUntilItIsGivenUp) {
  TestConsumer::Settings settings = {{"metadata.max.age.ms", "200"}};
  for (const std::string group : {"", "g"}) {
    settings["group.id"] = group;
    TestConsumer consumer(settings);
    ASSERT_EQ(0, SubscribeRegex(consumer, Topic("later" + group), nullptr));
    streams_.AddTopic(fid_, "later" + group, 2);
    streams_.Append(fid_, "later" + group, 1, {{"", "hello"}});
    EXPECT_EQ("0", consumer.Next());

    ASSERT_EQ(0, streams_consumer_unsubscribe(consumer));
    ASSERT_EQ(0, consumer.Subscribe({Topic("a1")}));
    EXPECT_EQ("a1", Subscription(consumer));
  }
}

TEST_F(Listing, AScanThatFailedIsMadeAgain) {
  TestConsumer consumer({{"metadata.max.age.ms", "999999999"}});
  Inject(DBServerProgramId, ScanProc, {.status = EIO});
  ASSERT_EQ(0, SubscribeRegex(consumer, Topic("a.*"), nullptr));
  EXPECT_TRUE(Eventually([&] { return consumer.Assignment().size() == 3; }));
}

TEST_F(Listing, ListsAndCountsTopics) {
  streams_.AddTopic(fid_, "a2", 4);
  streams_.DeleteTopic(fid_, "a2");
  streams_.Append(fid_, "a1", 0, {{"", "no topic"}});
  TestConsumer plain, atHome({{"streams.consumer.default.stream", path_}});
  EXPECT_EQ("a1=1 a10=1 a2=4 ba1=1", Topics(plain, path_.c_str()));
  EXPECT_EQ("a1=1 a10=1 a2=4 ba1=1", Topics(atHome, nullptr));
  EXPECT_EQ("a1=1 a2=4", Topics(plain, Topic("a.").c_str()));
  EXPECT_EQ("a1=1 ba1=1", Topics(atHome, "b?a1"));
  EXPECT_EQ("", Topics(atHome, "none"));
  for (const char* input : {static_cast<const char*>(nullptr), "a1", "/missing"}) {
    EXPECT_EQ("E22", Topics(plain, input));
  }
  streams_.PutTopic(fid_, "c", {.partitions = {-1}});
  EXPECT_EQ("E5", Topics(atHome, nullptr));

  const std::tuple<std::string, int, int> counts[] = {{Topic("a2"), 0, 4},
                                                      {Topic("none"), ENOENT, 0},
                                                      {Topic("a*"), 1, 0},
                                                      {"/missing:t", EINVAL, 0}};
  for (const auto& [name, result, partitions] : counts) {
    int count = -1;
    EXPECT_EQ(result, streams_consumer_get_num_partitions(plain, name.c_str(), &count)) << name;
    EXPECT_EQ(partitions, count);
  }
}

TEST_F(Listing, ListsGroups) {
  TestConsumer plain, atHome({{"streams.consumer.default.stream", path_}});
  EXPECT_EQ("0 0", Groups(plain, path_.c_str(), nullptr));
  PutAssignment("a", "g", 3, {"x:c1", "y:z:c2", "z:c1", "beyond:c3"});
  PutAssignment("a", "h", 11, {"bare", ":first", "x:", "", "", "", "", "", "", "", "x:ten"});
  PutAssignment("b", "g", -1, {"x:c1"});
  PutAssignment("c", "g", 4097, {"x:c1"});
  PutAssignment("d", "g", -2, {"x:c1"});
  PutAssignment("e", "g", 4096, {});
  EXPECT_EQ("0 2; a/g c1=0,2 c2=1; a/h bare=0 :first=1 =2 ten=10; b/g E5; c/g E5; d/g E5; e/g",
            Groups(atHome, nullptr, nullptr));
  EXPECT_EQ("0 1; a/h bare=0 :first=1 =2 ten=10", Groups(plain, path_.c_str(), "h"));
  EXPECT_EQ("0 0", Groups(plain, path_.c_str(), "hh"));
  EXPECT_EQ("22 0", Groups(plain, nullptr, nullptr));
  EXPECT_EQ("22 0", Groups(atHome, "a", nullptr));

  // The second tablet fails.
  tables_.Split(fid_, standin::AssignmentKey("a", 1, "h"));
  std::atomic<int> scans{0};
  Groups(atHome, nullptr, nullptr);
  Forge<ScanResponse>(
      DBServerProgramId, ScanProc,
      [&scans](ScanResponse* reply) {
        if (scans > 0) reply->set_status(EIO);
        scans += reply->rows_size();
      },
      100);
  EXPECT_EQ("5 1; a/g c1=0,2 c2=1", Groups(atHome, nullptr, nullptr));
  Heal();
}

TEST_F(Listing, AnEntryThatIsNotThereIsRefused) {
  PutAssignment("a", "g", 1, {"x:c"});
  PutAssignment("b", "g", 1, {"x:c"});
  TestConsumer consumer;
  uint32_t groups, count;
  streams_assign_list_t list;
  EXPECT_EQ(EINVAL, streams_consumer_list_groups(consumer, "/", "g", 0, &groups, &count, nullptr));
  ASSERT_EQ(0,
            streams_consumer_list_groups(consumer, path_.c_str(), "g", 0, &groups, &count, &list));
  consumer.Destroy();
  EXPECT_EQ(0, streams_assign_info_destroy(list, 1));
  char* text;
  int32_t error, *ids;
  for (const int index : {-1, 1, 2}) {
    EXPECT_EQ(EINVAL, streams_assign_info_get_topic(list, index, &text, &count));
    EXPECT_EQ(EINVAL, streams_assign_info_get_error(list, index, &error));
    EXPECT_EQ(EINVAL, streams_assign_info_get_num_consumers(list, index, &count));
    EXPECT_EQ(EINVAL, streams_assign_info_get_assignment(list, index, 0, &ids, &count));
    EXPECT_EQ(EINVAL, streams_assign_info_get_assignment(list, 0, index, &ids, &count));
    EXPECT_EQ(EINVAL, streams_assign_info_destroy(list, index));
  }
  EXPECT_EQ(EINVAL, streams_assign_info_get_stream(list, 0, &text, nullptr));
  EXPECT_EQ("a/g c=0", Describe(list, 0));
  EXPECT_EQ(0, streams_assign_info_destroy_all(list));
}

}  // namespace
}  // namespace vorl::fs
