#include "fs/common/security/clusterconf.h"

#include <gtest/gtest.h>

#include <cstring>

#include "fs/common/install_root_testing.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/clusterconf_testing.h"
#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

std::string ShowAll(ClusterConfParser* parser) {
  std::string text;
  while (const ClusterConfEntry* entry = parser->GetNextEntry()) text += Show(*entry);
  return text;
}

TEST(ClusterConfParser, TakesLinesApart) {
  for (const ClusterLineCase& c : ClusterLineCases) {
    ClusterConfParser parser(c.text, strlen(c.text));
    EXPECT_EQ(ShowAll(&parser), c.entries) << c.what;
  }
}

TEST(ClusterConfParser, TakesLongLinesWhole) {
  std::string line = "c1";
  std::string expected = "c1";
  for (int i = 1; i <= 130; ++i) {
    const std::string host = " 10.0.0." + std::to_string(i) + ":7222";
    line += std::string(400, ' ') + host;
    if (i <= 128) expected += host;
  }
  ClusterConfParser parser(line.data(), line.size());
  EXPECT_EQ(ShowAll(&parser), expected + '\n');
}

TEST(ClusterConfParser, StartsAgainForEachSearch) {
  const char text[] = "bad\nOne 10.0.0.1\nTwo 10.0.0.2\none 10.0.0.3\n";
  ClusterConfParser parser(text, strlen(text));
  EXPECT_EQ(Show(*parser.FindEntry("TWO")), "Two 10.0.0.2:7222\n");
  EXPECT_EQ(Show(*parser.FindEntry("one")), "One 10.0.0.1:7222\n");
  EXPECT_EQ(parser.FindEntry("bad"), nullptr);
  EXPECT_STREQ(parser.GetDefaultClusterName(), "One");
  EXPECT_EQ(Show(*parser.GetNextEntry()), "Two 10.0.0.2:7222\n");
}

TEST(ClusterConfParser, AppliesTheOptionsOfEachLine) {
  const TestInstallRoot root;
  root.Write("conf/vorl-clusters.conf",
             "hostless secure=true\n"
             "wrong 10.0.0.1 secure=true nosuch=1 kerberosEnable=true\n"
             "right radaPrincipal=a=b 10.0.0.2 secure=true\n");
  ClusterConfParser parser(nullptr);
  EXPECT_EQ(ShowAll(&parser), "right 10.0.0.2:7222\n");
  EXPECT_TRUE(WasClusterConfSought());

  const VorlClusterOptions& options = Security::GetSecurityInstance()->vorlClusterOptions();
  EXPECT_TRUE(options.IsSecurityEnabled("hostless"));
  EXPECT_TRUE(options.IsSecurityEnabled("wrong")) << "set ahead of the wrong option";
  EXPECT_FALSE(options.IsUseKerberoseEnabled("wrong"));
  EXPECT_TRUE(options.IsSecurityEnabled("right"));

  root.Write("conf/vorl-clusters.conf", "right 10.0.0.2 10.0.0.3 secure=false new=1\n");
  EXPECT_EQ(ClusterConfParser(nullptr).FindEntry("right"), nullptr);
  ClusterConfParser hosts(nullptr, OptionTokens::Skip);
  EXPECT_EQ(ShowAll(&hosts), "right 10.0.0.2:7222 10.0.0.3:7222\n");
}

TEST(ClusterConfParser, ReadsTheFileOfTheInstallRoot) {
  const TestInstallRoot root;
  EXPECT_EQ(ClusterConfParser(nullptr).GetDefaultClusterName(), nullptr);
  root.Write("conf/vorl-clusters.conf", "home 10.0.0.1\n");
  EXPECT_STREQ(ClusterConfParser(nullptr).GetDefaultClusterName(), "home");
  EXPECT_EQ(ClusterConfParser(root.path().c_str()).GetNextEntry(), nullptr) << "a folder";
}

}  // namespace
}  // namespace vorl::fs
