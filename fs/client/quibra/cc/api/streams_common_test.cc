#include <gtest/gtest.h>

#include <functional>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"
#include "fs/client/quibra/cc/stream_testing.h"
#include "fs/common/host/build_version.h"

namespace vorl::fs {
namespace {

using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

std::string Printed(streams_config_t config) {
  testing::internal::CaptureStdout();
  EXPECT_EQ(0, streams_config_print(config));
  return testing::internal::GetCapturedStdout();
}

std::string Listing(const std::vector<std::pair<std::string, std::string>>& lines) {
  std::string text = "***** Printing StreamsConfiguration *****\n";
  for (const auto& [key, value] : lines) text += key + ": \t" + value + "\n";
  return text + "***** Done printing StreamsConfiguration *****\n";
}

class StreamsConfig : public testing::Test {
 protected:
  StreamsConfig() { EXPECT_EQ(0, streams_config_create(&config_)); }
  ~StreamsConfig() override { EXPECT_EQ(0, streams_config_destroy(config_)); }
  streams_config_t config_;
};

TEST_F(StreamsConfig, EachKeySetsItsOwnValue) {
  const struct {
    std::string key, atFirst, given, shown = given;
  } cases[] = {
      {"client.id", "(null)", std::string(100, 'c'), std::string(63, 'c')},
      {"fs.vorl.rpc.timeout", "300", "30"},
      {"fs.vorl.hardmount", "true", "FaLsE", "false"},
      {"streams.parallel.flushers.per.partition", "true", "false"},
      {"buffer.memory", "33554432", "9223372036854775807"},
      {"streams.buffer.max.time.ms", "3000", "0"},
      {"metadata.max.age.ms", "300000", "200000"},
      {"streams.producer.default.stream", "(null)", "/p"},
      {"message.max.bytes", "1048576", "1000000000"},
      {"group.id", "(null)", "g"},
      {"enable.auto.commit", "true", "false"},
      {"auto.commit.interval.ms", "1000", "007", "7"},
      {"max.partition.fetch.bytes", "1048576", "2147483647"},
      {"fetch.min.bytes", "1", "2"},
      {"auto.offset.reset", "latest", "earliest"},
      {"streams.consumer.default.stream", "(null)", "/c"},
  };
  std::vector<std::pair<std::string, std::string>> lines;
  for (const auto& c : cases) lines.emplace_back(c.key, c.atFirst);
  EXPECT_EQ(Listing(lines), Printed(config_));
  for (size_t i = 0; i < lines.size(); ++i) {
    EXPECT_EQ(0, streams_config_set(config_, cases[i].key.c_str(), cases[i].given.c_str()));
    lines[i].second = cases[i].shown;
    ASSERT_EQ(Listing(lines), Printed(config_));
  }

  const QuibraConfig& c = *As<QuibraConfig>(config_);
  EXPECT_EQ(
      std::tuple(30, INT64_MAX, 0, 200000, "/p", 1000000000, "g", 7, INT32_MAX, 2, "/c"),
      std::tie(c.rpcTimeout_, c.bufferMaxSize_, c.bufferMaxMillis_, c.metadataMaxAgeMillis_,
               c.producerDefaultStreamName_, c.maxMessageSize_, c.groupId_, c.autoCommitIntervalMS_,
               c.fetchMsgMaxBytesPerPartition_, c.fetchMinBytes_, c.consumerDefaultStreamName_));
  EXPECT_EQ(RESET_EARLIEST_OFFSET, c.autoOffsetReset_);
  EXPECT_EQ(20000, c.unknownTopicsScanInterval_);
  EXPECT_EQ(0, streams_config_set(config_, "metadata.max.age.ms", "50000"));
  EXPECT_EQ(10000, c.unknownTopicsScanInterval_);
  EXPECT_EQ(0, streams_config_set(config_, "streams.negativeoffset.record.on.eof", "TRUE"));
  EXPECT_TRUE(c.negativeOffsetOnEof_);
}

TEST_F(StreamsConfig, ABadValueChangesNothing) {
  const struct {
    const char *key, *value, *line;
  } cases[] = {
      {"fs.vorl.rpc.timeout", "29", "invalid value 29, must be atleast 30\n"},
      {"message.max.bytes", "1000000001", "invalid value 1000000001"},
      {"group.id", "", "cannot be empty string\n"},
      {"", "hunter2", "cannot be empty string\n"},
      {"enable.auto.commit", "yes", ""},
      {"buffer.memory", "-1", ""},
      {"buffer.memory", "1e3", ""},
      {"fetch.min.bytes", " 1", ""},
      {"buffer.memory", "10000000000000000000", "cannot be a long\n"},
      {"buffer.memory", "9223372036854775808", "negative value not allowed\n"},
      {"fetch.min.bytes", "2147483648", "2147483648"},
      {"fetch.min.bytes", "00000000001", "cannot be an int\n"},
      {"auto.offset.reset", "LATEST", "is invalid (latest/earliest/none)\n"},
      {"sasl.password", "hunter2", "invalid param_name sasl.password\n"},
      {"Group.id", "g", "invalid param_name"},
      {nullptr, "x", "Param name is NULL\n"},
      {"group.id", nullptr, "Param value is NULL\n"},
  };
  const std::string before = Printed(config_);
  for (const auto& [key, value, line] : cases) {
    CaptureStderr();
    EXPECT_EQ(EINVAL, streams_config_set(config_, key, value)) << line;
    const std::string said = GetCapturedStderr();
    EXPECT_TRUE(*line ? said.find(line) != said.npos : said.empty()) << said;
    EXPECT_EQ(said.find("hunter2"), said.npos) << "the value of an unknown setting";
    EXPECT_EQ(before, Printed(config_));
  }
  CaptureStderr();
  EXPECT_EQ(EINVAL, QuibraConfig().SetConfigParam(nullptr, "hunter2"));
  EXPECT_EQ("QuibraConfig::SetConfigParam param (null), value ... cannot be NULL\n",
            GetCapturedStderr());
}

TEST_F(StreamsConfig, TheFirstBadArgumentIsTold) {
  const auto other = reinterpret_cast<streams_topic_partition_t>(config_);
  streams_topic_partition_t tp;
  ASSERT_EQ(0, streams_topic_partition_create("/s:t", -1, &tp));
  const auto noConfig = reinterpret_cast<streams_config_t>(tp);
  const char* name;
  char *text, **texts;
  uint32_t size;
  int id;
#define CALL(call) [&] { return streams_##call; }
  const std::pair<std::function<int()>, const char*> cases[] = {
      {CALL(config_create(nullptr)), "Config is NULL\n"},
      {CALL(config_set(nullptr, nullptr, "")), "Streams config is NULL\n"},
      {CALL(config_set(noConfig, "group.id", "g")), "Invalid streams_config_t\n"},
      {CALL(config_print(noConfig)), "Invalid streams_config_t\n"},
      {CALL(config_destroy(noConfig)), "Invalid streams_config_t\n"},
      {CALL(vorl_build_version_get(nullptr)), "Version is NULL\n"},
      {CALL(topic_partition_create(nullptr, -2, nullptr)), "Topic name is NULL\n"},
      {CALL(topic_partition_create("", -2, nullptr)), "Topic name has length zero\n"},
      {CALL(topic_partition_create("s", -2, nullptr)), "Partition id can not be negative\n"},
      {CALL(topic_partition_create("s", 0, nullptr)), "Partition is NULL\n"},
      {CALL(topic_partition_create("/s:t*", 0, &tp)), "Topic name is not valid\n"},
      {CALL(topic_partition_get_topic_name(other, nullptr)), "Topic name is NULL\n"},
      {CALL(topic_partition_get_topic_name(other, &name)), "Invalid streams_topic_partition_t\n"},
      {CALL(topic_partition_get_partition_id(tp, nullptr)), "Partition id is NULL\n"},
      {CALL(topic_partition_get_partition_id(other, &id)), "Invalid streams_topic_partition_t\n"},
      {CALL(topic_partition_destroy(nullptr)), "Topic partition is NULL\n"},
      {CALL(topic_partition_destroy(other)), "Invalid streams_topic_partition_t\n"},
      {CALL(assign_info_get_topic(config_, 0, &text, &size)), "Invalid streams_assign_list_t\n"},
      {CALL(assign_info_get_error(tp, 0, &id)), "Invalid streams_assign_list_t\n"},
      {CALL(assign_info_list_consumers(tp, 0, &texts, &size)), "Invalid streams_assign_list_t\n"},
      {CALL(assign_info_destroy(tp, 0)), "Invalid streams_assign_list_t\n"},
      {CALL(assign_info_destroy_all(config_)), "Invalid streams_assign_list_t\n"},
  };
  for (const auto& [call, line] : cases) {
    CaptureStderr();
    EXPECT_EQ(EINVAL, call()) << line;
    EXPECT_EQ(line, GetCapturedStderr());
  }
  EXPECT_EQ(0, streams_topic_partition_destroy(tp));
}

TEST(Streams, TellsItsVersion) {
  char* version;
  ASSERT_EQ(0, streams_vorl_build_version_get(&version));
  EXPECT_STREQ(getVorlBuildVersion(), version);
  streams_vorl_build_version_destroy(version);
}

TEST(Streams, KnowsNamesFromPatterns) {
  enum Kind { Invalid, Name, Pattern };
  const std::string longest(255, 'x');
  const struct {
    std::string path;
    Kind kind;
    std::string stream = {};
  } cases[] = {
      {"/s:t", Name, "/s"},
      {"/a:b/s:A-b_c.1", Name, "/a:b/s"},
      {"/s:" + longest, Name, "/s"},
      {"/s:...", Name, "/s"},
      {"/s:t*", Pattern, "/s"},
      {"/s:t:u", Pattern, "/s"},
      {"/s:\xe4", Pattern, "/s"},
      {"/s:*" + longest, Invalid},
      {"/s:.", Invalid},
      {"/s:..", Invalid},
      {"/s:", Invalid},
      {"/s", Invalid},
      {"/:t", Invalid},
      {"/a/:t", Invalid},
      {"/s:a/b", Invalid},
      {"s:t", Invalid},
      {"/", Invalid},
      {"", Invalid},
  };
  for (const auto& [path, kind, stream] : cases) {
    SCOPED_TRACE(path);
    bool isRegex = kind != Pattern;
    EXPECT_EQ(kind == Name, streams_is_full_path_valid(path.c_str(), nullptr));
    EXPECT_EQ(kind != Invalid, streams_is_full_path_valid(path.c_str(), &isRegex));
    EXPECT_EQ(kind == Pattern, isRegex);
    std::string_view first, second;
    if (CheckFullPathIsValid(path, &first, &second, &isRegex)) continue;
    EXPECT_EQ(stream, first);
    EXPECT_EQ(path, FullTopicName(first, second));
  }
  EXPECT_EQ(0, streams_is_full_path_valid(nullptr, nullptr));
}

TEST(Streams, LeavesToTheSiteWhatNobodyHasSet) {
  InNewProcess([] {
    StreamWorld::Get().one.installRoot().Write("hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml",
                                               R"xml(<configuration>
      <property><name>fs.vorl.rpc.timeout</name><value>66</value></property>
      <property><name>fs.vorl.hardmount</name><value>false</value></property>
    </configuration>)xml");
    QuibraConfig config;
    EXPECT_EQ(0, config.SetConfigParam("fs.vorl.hardmount", "true"));
    const QuibraClient client(&config, 0, nullptr, nullptr, nullptr);
    EXPECT_EQ(66, Startup().clientInitParams.rpcTimeout);
    EXPECT_TRUE(Startup().clientInitParams.hardMount);
  });
}

TEST(Streams, AClientWorksForTheUserWhoHasLoggedInLast) {
  InNewProcess([] {
    standin::Cluster cluster({.servers = 1, .secure = true});
    for (const uint32_t uid : {4001, 4002}) {
      Ticket ticket;
      ticket.mutable_usercreds()->set_uid(uid);
      cluster.installRoot().Write(standin::Cluster::TicketFile,
                                  cluster.TicketFileLine(cluster.MakeTicket(ticket)));
      const QuibraClient client(nullptr, 0, nullptr, nullptr, nullptr);
      ASSERT_TRUE(GetDefaultClusterClient());
      EXPECT_EQ(GetDefaultClusterClient()->identity().clientUid, uid);
    }
  });
}

// This is the only test here that makes a client in this process. The others do it in a new one.
TEST(Streams, AHandleLosesThePrefixOnceTheDefaultClusterIsKnown) {
  streams_topic_partition_t tp;
  ASSERT_EQ(0, streams_topic_partition_create("/vorl/one/s:t", 3, &tp));
  const QuibraTopicFeed early("/vorl/one/s", "t", 3), plain("/s", "t", 3), next("/s", "t", 4);
  const char* name;
  if (!GetDefaultClusterClient()) {
    ASSERT_EQ(0, streams_topic_partition_get_topic_name(tp, &name));
    EXPECT_STREQ("/vorl/one/s:t", name);
    EXPECT_NE(plain.hashCode(), early.hashCode());
  }

  StreamWorld::Get();
  QuibraClient client(nullptr, 0, nullptr, nullptr, nullptr);
  ASSERT_EQ(0, streams_topic_partition_get_topic_name(tp, &name));
  EXPECT_STREQ("/s:t", name);
  EXPECT_STREQ("/vorl/one/s:t", early.nameForCaller());
  EXPECT_EQ(plain.hashCode(), early.hashCode());
  EXPECT_TRUE(plain.equals(early) && plain.equals(*As<QuibraTopicFeed>(tp)));
  EXPECT_FALSE(plain.equals(next) || plain.equals({"/s", "u", 3}) || plain.equals({"/r", "t", 3}));
  for (const char* same : {"/vorl/one", "/vorl/one/", "/vorl/one0/s", "/vorl/two/s"}) {
    EXPECT_EQ(same, GetNormalizedStreamName(same));
  }
  EXPECT_EQ(8u, GetIndexOfStreamPath("/vorl/c1/s"));
  EXPECT_EQ(0u, GetIndexOfStreamPath("/vorl/c1") + GetIndexOfStreamPath("/s/t/u/v"));

  int id;
  As<QuibraTopicFeed>(tp)->SetResolved(3, 9);
  ASSERT_EQ(0, streams_topic_partition_get_partition_id(tp, &id));
  EXPECT_EQ(9, id);
  EXPECT_EQ(0, streams_topic_partition_destroy(tp));
}

}  // namespace
}  // namespace vorl::fs
