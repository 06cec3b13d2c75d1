// Producers and consumers that are made before their cluster is in the clusters file.

#include "fs/client/quibra/cc/clusters.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/common/host/user_database.h"
#include "testing/cluster/stream_groups.h"

namespace vorl::fs {
namespace {

constexpr char ClustersFile[] = "conf/vorl-clusters.conf";

TEST(ALateCluster, IsFoundByProducersAndConsumers) {
  const struct {
    const char *what, *before, *topic;
    bool isSecure = false;
  } kCases[] = {
      {"no file", nullptr, "/s:t"},
      {"no file, and a full name", nullptr, "/vorl/standin/s:t"},
      {"an empty file", "", "/s:t", true},
      {"a file without this cluster", "gone 127.0.0.1:1\n", "/vorl/standin/s:t"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    InNewProcess([&] {
      standin::Cluster cluster({.servers = 1, .secure = c.isSecure});
      const FidMsg stream = cluster.AddStream("/s");
      cluster.streams().AddTopic(stream, "t", 1);
      cluster.streams().Append(stream, "t", 0, {{.value = "old"}});
      const TestInstallRoot& root = cluster.installRoot();
      root.Write(ClustersFile, c.before ? c.before : "");
      if (!c.before) std::filesystem::remove(root.path() + '/' + ClustersFile);
      QuickClock::Use();
      TestProducer producer;
      const std::pair<const std::string, std::string> seldom{"metadata.max.age.ms", "999999999"};
      TestConsumer member({{"group.id", "g"}, seldom}), matching({seldom}),
          late({{"auto.offset.reset", "latest"}, seldom});
      EXPECT_EQ(producer.Send(c.topic, 0).refusal, EINVAL);
      EXPECT_TRUE(member.Subscribe({c.topic}) == 0 && late.Subscribe({c.topic}) == 0);
      EXPECT_EQ(streams_consumer_subscribe_regex(matching, (std::string(c.topic) + ".*").c_str(),
                                                 nullptr, nullptr, nullptr, nullptr),
                0);

      root.Write(ClustersFile, (c.before ? c.before : "") + cluster.ClustersFileLine());
      ASSERT_TRUE(Eventually([&] { return late.Assignment().size() == 1; }));
      EXPECT_EQ(producer.Deliver(c.topic), "0@1");
      EXPECT_EQ(late.Next(), "1");
      EXPECT_EQ(member.Next(2), "0 1");
      EXPECT_EQ(matching.Next(2), "0 1");
      const std::string user = GetUserName(getuid());
      EXPECT_EQ(cluster.streams().Read(stream, "t", 0).at(1).producer, user);
      EXPECT_EQ(cluster.streams().groups().Owners(stream, "g", "t")[0], user);

      // The name never stands for nothing, for `late` would look again only after many hours.
      const FidMsg another = cluster.AddStream("/another");
      cluster.streams().AddTopic(another, "t", 1);
      cluster.streams().Append(another, "t", 0, {{.value = "new"}});
      cluster.files().Rename("/another", "/s");
      EXPECT_EQ(late.Next(), "0");
    });
  }
}

}  // namespace
}  // namespace vorl::fs
