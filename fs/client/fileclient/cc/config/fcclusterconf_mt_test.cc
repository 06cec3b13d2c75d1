#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/common/install_root_testing.h"

namespace vorl::fs {
namespace {

// A search that doesn't find a cluster reads the file again. It must find the cluster then,
// whatever other threads do at the same time.
TEST(FCClusterConfParser, ShowsNewClustersToAllThreads) {
  const TestInstallRoot root;
  FCClusterConfParser table;
  std::string text;
  for (int i = 0; i < 200; ++i) text += "c" + std::to_string(i) + " 10.0.0.1\n";
  root.Write("conf/vorl-clusters.conf", text);

  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&table] {
      EXPECT_NE(table.LookupCluster("c199"), nullptr);
      EXPECT_NE(table.AddCluster("10.0.0.2", 80), nullptr);
      EXPECT_STREQ(table.GetDefaultClusterName(), "c0");
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace vorl::fs
