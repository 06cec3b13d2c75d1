#include "fs/common/security/cluster_options.h"

#include <gmock/gmock.h>

#include <cerrno>

#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

TEST(ClusterOptions, WhatAClusterCanBeGiven) {
  struct Case {
    const char* key;
    const char* value;
    int err;
    const char* then;
  };
  const Case kCases[] = {
      {"secure", "maybe", EINVAL, "false"},
      {"Secure", "TRUE", 0, "TRUE"},
      {"secure", "true", 0, "TRUE"},
      {"secure", "false", EINVAL, "TRUE"},
      {"DisableReplayDetection", "true", 0, "true"},
      {"radaHttpsPort", "-1", EINVAL, "7443"},
      {"radaHttpsPort", "65536", EINVAL, "7443"},
      {"radaHttpsPort", "4294967296", EINVAL, "7443"},
      {"radaHttpsPort", "65535", 0, "65535"},
      {"radaPrincipal", "rada/host@REALM", 0, "rada/host@REALM"},
  };
  VorlClusterOptions options;
  for (const Case& c : kCases) {
    EXPECT_EQ(c.err, options.SetClusterOption("c1", c.key, c.value)) << c.key << "=" << c.value;
    char value[64];
    EXPECT_EQ(0, options.GetClusterOption("C1", c.key, value, sizeof value));
    EXPECT_STREQ(c.then, value);
  }
  EXPECT_EQ(EINVAL, options.SetClusterOption("c1", "insecure", "true"));
  EXPECT_EQ(EINVAL, options.SetClusterOption("c1", "secure", nullptr));

  EXPECT_TRUE(options.IsSecurityEnabled("c1"));
  EXPECT_TRUE(options.IsReplayDetectionDisabled("c1"));
  EXPECT_FALSE(options.IsUseKerberoseEnabled("c1"));
  EXPECT_EQ(65535, options.GetRadaHttpsPort("c1"));
  EXPECT_FALSE(options.IsSecurityEnabled("c2"));
  EXPECT_EQ(7443, options.GetRadaHttpsPort("c2"));
  EXPECT_FALSE(options.IsSecurityEnabled(nullptr));
  EXPECT_EQ(-1, options.GetRadaHttpsPort(nullptr));
}

TEST(ClusterOptions, ValuesNeedRoomForTheirTerminator) {
  VorlClusterOptions options;
  ASSERT_EQ(0, options.SetClusterOption("c1", "radaPrincipal", "ten chars!"));
  char value[11];
  EXPECT_EQ(ENOMEM, options.GetRadaPrincipal("c1", value, 10));
  EXPECT_EQ(0, options.GetRadaPrincipal("c1", value, 11));
  EXPECT_STREQ("ten chars!", value);
  EXPECT_EQ(0, options.GetRadaPrincipal("c2", value, 1));
  EXPECT_STREQ("", value);
}

TEST(ClusterOptions, NobodyIsSecureBeforeTheFileIsRead) {
  VorlClusterOptions& options = Security::GetSecurityInstance()->vorlClusterOptions();
  char value[8];
  EXPECT_FALSE(options.IsSecurityEnabled("c1"));
  EXPECT_EQ(EINVAL, options.GetClusterOption("c1", "secure", value, sizeof value));
  SetClusterConfParsingDone();
  EXPECT_EQ(0, options.GetClusterOption("c1", "secure", value, sizeof value));

  EXPECT_EQ(EINVAL, ParseClusterOptions("c1", "secure"));
  EXPECT_EQ(EINVAL, ParseClusterOptions("c1", nullptr));
  EXPECT_EQ(0, ParseClusterOptions("c1", "secure=true"));
  EXPECT_EQ(0, ParseClusterOptions("c1", "radaPrincipal=a=b"));
  EXPECT_TRUE(options.IsSecurityEnabled("c1"));
  char principal[8];
  EXPECT_EQ(0, options.GetRadaPrincipal("c1", principal, sizeof principal));
  EXPECT_STREQ("a=b", principal);
}

}  // namespace
}  // namespace vorl::fs
