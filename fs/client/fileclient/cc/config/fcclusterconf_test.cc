#include "fs/client/fileclient/cc/config/fcclusterconf.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <future>

#include "fs/common/host/host_lookup_testing.h"
#include "fs/common/install_root_testing.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/clusterconf_testing.h"
#include "fs/common/security/security.h"
#include "fs/common/take_token.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;

constexpr char ClustersFile[] = "conf/vorl-clusters.conf";
constexpr char CoreSite[] = "hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml";

// Answers the names that GetClusters lists. If it lists none, answers the reason instead.
std::vector<std::string> Names(FCClusterConfParser* table, int most = 100) {
  char* list[100];
  int count = -1;
  const int result = table->GetClusters(list, most, &count);
  if (result != 0) return {"error"};
  if (count < 0) return {"unchanged"};
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) {
    names.push_back(list[i]);
    free(list[i]);
  }
  return names;
}

std::string ShowCluster(const FCClusterConfEntry* entry) {
  return entry ? Show(*entry) : "none";
}

TEST(FCClusterConfParser, TakesLinesApart) {
  const TestInstallRoot root;
  for (const ClusterLineCase& c : ClusterLineCases) {
    root.Write(ClustersFile, c.text);
    FCClusterConfParser table;
    std::string entries;
    for (const std::string& name : Names(&table)) {
      entries += ShowCluster(table.LookupCluster(name.c_str()));
    }
    EXPECT_EQ(entries, c.entries) << c.what;
  }
}

TEST(FCClusterConfParser, TellsWhatIsWrongWithALine) {
  const TestInstallRoot root;
  root.Write(ClustersFile,
             "one\ntwo\t10.0.0.1:7222\nthree secure=maybe 10.0.0.1\nfour\t 10.0.0.1\n");
  testing::internal::CaptureStderr();
  FCClusterConfParser table;
  EXPECT_TRUE(table.HasComplained());
  EXPECT_FALSE(table.HasComplained());
  GT.load()->Flush();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::AllOf(testing::HasSubstr("no host: one\n"),
                             testing::HasSubstr("a tab, where only spaces separate: two\t10."),
                             testing::HasSubstr("a wrong option: three "),
                             testing::HasSubstr("a tab, where only spaces separate: four\t")));
}

TEST(FCClusterConfParser, KeepsAClientForEachCluster) {
  const TestInstallRoot root;
  root.Write(ClustersFile, "one 10.0.0.1\ntwo 10.0.0.2\n");
  FCClusterConfParser table;
  auto* const client = reinterpret_cast<ClusterClient*>(&table);  // only compared, never used
  table.SetClient(table.LookupCluster("one"), client);
  table.SetClient(table.LookupCluster("one"), nullptr);
  table.SetClient(table.LookupCluster("three"), client);
  EXPECT_EQ(table.LookupCluster("one")->client_, client);
  EXPECT_EQ(table.LookupCluster("two")->client_, nullptr);
}

TEST(FCClusterConfParser, FindsClusters) {
  const TestInstallRoot root;
  root.Write(ClustersFile,
             "One a,10.0.0.1:7222;10.0.0.2:7222 10.0.0.3:5181\n"
             "two b,10.0.0.1:80 10.0.1.2 10.0.1.3 10.0.1.4 10.0.1.5 10.0.1.6 10.0.1.7 10.0.1.8"
             " 10.0.1.9 10.0.1.10 10.0.1.11 10.0.1.12 10.0.1.13\n");
  FCClusterConfParser table;
  FCClusterConfEntry* one = table.LookupCluster("one");
  FCClusterConfEntry* two = table.LookupCluster("TWO");
  ASSERT_TRUE(one && two);
  EXPECT_EQ(table.GetDefaultClusterEntry(), one);
  EXPECT_STREQ(table.GetDefaultClusterName(), "One");
  EXPECT_EQ(table.LookupCluster("three"), nullptr);
  EXPECT_EQ(table.LookupCluster(nullptr), nullptr);
  EXPECT_EQ(ShowCluster(table.LookupCluster("127.0.0.1:7222")), "127.0.0.1:7222 127.0.0.1:7222\n");

  struct HostCase {
    const char* host;
    int port;
    const FCClusterConfEntry* entry;
  };
  const HostCase kHosts[] = {
      {"A", 7222, one},        {"a", 80, nullptr},        {"B", 80, two},
      {"10.0.0.1", 0, one},    {"10.0.0.1", 80, two},     {"10.0.0.2", 7222, one},
      {"10.0.1.12", 0, two},   {"10.0.1.13", 0, nullptr}, {"10.0.0.3", 7222, nullptr},
      {"nohost", 0, nullptr},  {"", 0, nullptr},          {nullptr, 0, nullptr},
      {"10.0.0.1:80", 0, two}, {"b:80", 0, two},          {"10.0.0.1:81", 0, nullptr},
  };
  for (const HostCase& c : kHosts) {
    EXPECT_EQ(table.LookupCluster(c.host, c.port), c.entry) << c.host << ':' << c.port;
  }

  struct ListCase {
    const char* hosts;
    const FCClusterConfEntry* entry;
  };
  const ListCase kLists[] = {
      {"nohost,10.0.0.1", one},
      {"10.0.0.1:80,10.0.0.2", two},
      {"10.0.0.3:", one},
      {"10.0.0.3", nullptr},
      {"", nullptr},
      {nullptr, nullptr},
  };
  for (const ListCase& c : kLists)
    EXPECT_EQ(table.LookupVoduZOCluster(c.hosts), c.entry) << c.hosts;

  EXPECT_TRUE(table.ClusterContainsIP("One", 0x0a000002, 7222));
  EXPECT_FALSE(table.ClusterContainsIP("One", 0x0a000002, 5181));
  EXPECT_FALSE(table.ClusterContainsIP("one", 0x0a000002, 7222));
  EXPECT_THAT(table.GetClusterHostPorts(one),
              ElementsAre(0x0a00000100001c36, 0x0a00000200001c36, 0x0a0000030000143d));
  EXPECT_THAT(table.GetClusterHostPorts(nullptr), ElementsAre());
}

TEST(FCClusterConfParser, AddsClustersByTheirHosts) {
  const TestInstallRoot root;
  FCClusterConfParser table;
  EXPECT_EQ(table.GetDefaultClusterEntry(), nullptr);
  EXPECT_EQ(table.GetDefaultClusterName(), nullptr);

  EXPECT_EQ(ShowCluster(table.AddCluster("10.0.0.1", 80)), "10.0.0.1:80 10.0.0.1:80\n");
  EXPECT_EQ(table.AddCluster("no.such.host.invalid", 80), nullptr);
  EXPECT_EQ(table.AddCluster("", 80), nullptr);

  const std::string tooLong = std::string(1016, ',') + "10.0.0.9";
  const ClusterLineCase kLists[] = {
      {"ports of their own", "10.0.0.2,10.0.0.3:5181", "10.0.0.2 10.0.0.2:7222 10.0.0.3:5181\n"},
      {"a port in the name", "10.0.0.2:80", "10.0.0.2:80 10.0.0.2:80\n"},
      {"no way to set options", "10.0.0.4 secure=true", "10.0.0.4 10.0.0.4:7222\n"},
      {"1023 characters", tooLong.c_str() + 1, "10.0.0.9 10.0.0.9:7222\n"},
      {"1024 characters", tooLong.c_str(), "none"},
      {"nothing", "", "none"},
  };
  for (const ClusterLineCase& c : kLists) {
    EXPECT_EQ(ShowCluster(table.AddVoduZOCluster(c.text)), c.entries) << c.what;
  }
  EXPECT_FALSE(Security::GetSecurityInstance()->vorlClusterOptions().IsSecurityEnabled("10.0.0.4"));

  struct UriCase {
    const char* uri;
    int err;
    const char* cluster;
  };
  const UriCase kUris[] = {
      {"vorlfs://10.1.0.1/x", 0, "10.1.0.1:7222"},
      {"VorlFS://10.1.0.2:80", 0, "10.1.0.2:80"},
      {"vorlfs://10.1.0.3:0/", 0, "10.1.0.3:7222"},
      {"vorlfs:///", 0, nullptr},
      {"hdfs://10.1.0.4", EINVAL, nullptr},
      {"vorlfs://a b", EINVAL, nullptr},
      {"/x", EINVAL, nullptr},
  };
  for (const UriCase& c : kUris) {
    EXPECT_EQ(table.ParseURI(c.uri), c.err) << c.uri;
    EXPECT_EQ(table.LookupCluster(c.cluster) != nullptr, c.cluster != nullptr) << c.uri;
  }
}

TEST(FCClusterConfParser, AddsWhatTheFileHasGot) {
  const TestInstallRoot root;
  int minute = 0;
  // Gives the file a new time with each write, for two writes in a row may get the same.
  const auto write = [&](const char* text) {
    root.Write(ClustersFile, text);
    std::filesystem::last_write_time(
        root.path() + '/' + ClustersFile,
        std::filesystem::file_time_type(std::chrono::minutes(++minute)));
  };
  FCClusterConfParser table;
  EXPECT_EQ(table.RefreshClusters(), -1);
  EXPECT_THAT(Names(&table), ElementsAre("error"));

  write("one 10.0.0.1\ntwo 10.0.0.2\n");
  EXPECT_EQ(table.RefreshClusters(), 0);
  EXPECT_EQ(ShowCluster(table.LookupCluster("two")), "two 10.0.0.2:7222\n");
  EXPECT_THAT(Names(&table), ElementsAre("one", "two")) << "not hidden by RefreshClusters";
  EXPECT_THAT(Names(&table), ElementsAre("unchanged"));

  --minute;
  write("one 10.0.0.1\ntwo 10.0.0.2\nsoon 10.0.0.5\n");
  EXPECT_EQ(table.RefreshClusters(), 0);
  EXPECT_NE(table.LookupCluster("soon"), nullptr) << "written within one tick of the file's clock";

  write("one 10.9.9.9\nnew 10.0.0.3 secure=true\nbad\nlast 10.0.0.4");
  EXPECT_THAT(Names(&table, 2), ElementsAre("one", "new"));
  EXPECT_TRUE(Security::GetSecurityInstance()->vorlClusterOptions().IsSecurityEnabled("new"));
  EXPECT_EQ(ShowCluster(table.LookupCluster("last")), "last 10.0.0.4:7222\n")
      << "not hidden by GetClusters";
  EXPECT_EQ(ShowCluster(table.LookupCluster("one")), "one 10.0.0.1:7222\n");
  EXPECT_NE(table.LookupCluster("two"), nullptr);

  FCClusterConfEntry* const stranger = table.AddCluster("10.0.0.6", 7222);
  EXPECT_EQ(table.LookupCluster("10.0.0.6", 7222), stranger);
  write("safe host.invalid,10.0.0.6 secure=true");
  EXPECT_EQ(ShowCluster(table.LookupCluster("10.0.0.6", 7222)),
            "safe host.invalid=10.0.0.6:7222\n");
  write("safer other.invalid,10.0.0.7 secure=true");
  EXPECT_EQ(ShowCluster(table.LookupCluster("other.invalid", 0)),
            "safer other.invalid=10.0.0.7:7222\n");

  errno = 0;
  int count;
  EXPECT_EQ(table.GetClusters(nullptr, 1, &count), -1);
  EXPECT_EQ(errno, EINVAL);
}

TEST(FCClusterConfParser, FindsClustersBehindNamesThatAreKnownLate) {
  const TestInstallRoot root;
  root.Write(ClustersFile, "prod rada.test:80\nnext 10.0.0.2\n");
  FCClusterConfParser table;
  FCClusterConfEntry* const prod = table.GetDefaultClusterEntry();
  ASSERT_EQ(prod, table.LookupCluster("prod"));
  table.ResolveHosts(prod);
  EXPECT_THAT(table.GetClusterHostPorts(prod), ElementsAre());
  FCClusterConfEntry* const stranger = table.AddCluster("10.0.0.1", 80);
  EXPECT_EQ(table.LookupCluster("10.0.0.1", 80), stranger);
  EXPECT_EQ(table.AddCluster("10.0.0.1", 80), stranger);

  TestNames::Set("rada.test", "10.0.0.1");
  EXPECT_EQ(table.LookupCluster("10.0.0.1", 80), prod) << "with its options";
  EXPECT_EQ(table.LookupCluster("alias.test", 80), nullptr);
  TestNames::Set("alias.test", "10.0.9.9 10.0.0.1");
  EXPECT_EQ(table.LookupCluster("alias.test", 81), nullptr);
  EXPECT_EQ(table.LookupVoduZOCluster("alias.test:80"), prod);

  TestNames::Set("rada.test", "10.0.0.5");
  table.ResolveHosts(prod);
  EXPECT_TRUE(table.ClusterContainsIP("prod", 0x0a000005, 80));
  EXPECT_FALSE(table.ClusterContainsIP("prod", 0x0a000001, 80));
  TestNames::Set("rada.test", "");
  TestNames::Set("alias.test", "");
  table.ResolveHosts(prod);
  EXPECT_THAT(table.GetClusterHostPorts(prod), ElementsAre(0x0a00000500000050)) << "the last one";
  EXPECT_EQ(table.LookupCluster("alias.test", 80), prod);

  TestNames::Set("rada.test", "10.0.0.6");
  EXPECT_TRUE(FCClusterConfParser().ClusterContainsIP("prod", 0x0a000006, 80));
}

TEST(FCClusterConfParser, HoldsUpNoOtherClusterWhileItAsksForNames) {
  const TestInstallRoot root;
  root.Write(ClustersFile, "prod rada.test:80\nnext 10.0.0.2\n");
  FCClusterConfParser table;
  std::future<FCClusterConfEntry*> other;
  auto isFound = std::future_status::timeout;
  TestNames::whileAsked = [&] {
    other = std::async(std::launch::async, [&] { return table.LookupCluster("next"); });
    isFound = other.wait_for(std::chrono::seconds(10));
  };
  table.ResolveHosts(table.LookupCluster("prod"));
  TestNames::whileAsked = nullptr;
  EXPECT_EQ(isFound, std::future_status::ready);
}

TEST(FCClusterConfParser, TakesTheFirstClusterOfALateFileForTheDefault) {
  const TestInstallRoot root;
  FCClusterConfParser table;
  table.RefreshUntilKnown();
  table.AddCluster("10.0.0.1", 7222);
  EXPECT_STREQ(table.GetDefaultClusterName(), "10.0.0.1:7222");
  root.Write(ClustersFile, "late 10.0.0.3\nlater 10.0.0.1\n");
  table.RefreshUntilKnown();
  EXPECT_STREQ(table.GetDefaultClusterName(), "late");
  EXPECT_EQ(table.LookupCluster("10.0.0.1", 7222), table.LookupCluster("later"));
}

// A core-site.xml with the properties "key=value key=value".
std::string Properties(std::string_view text) {
  std::string xml = "<?xml version=\"1.0\"?>\n<configuration>\n<!-- ours -->\n";
  while (!text.empty()) {
    std::string_view value = TakeToken(&text, ' ');
    const std::string key(TakeToken(&value, '='));
    xml += "<property><name>" + key + "</name>";
    if (!value.empty()) xml += "<value>" + std::string(value) + "</value>";
    xml += "</property>\n";
  }
  return xml + "</configuration>\n";
}

TEST(FCClusterConfParser, TakesTheOptionsOfCoreSite) {
  using Table = FCClusterConfParser;
  struct Case {
    const char* properties;
    bool (*holds)(Table& table);
    int numUnusable = 0;  // settings that the log names
  };
  const Case kCases[] = {
      {"", [](Table& t) { return !t.chunkSizePresentInConf && t.fuseChunkSize == 2097152; }},
      {"dfs.block.size=65536", [](Table& t) { return t.chunkSize == 65536; }},
      {"dfs.block.size=65536 fs.vorl.block.size=131072 dfs.block.size=196608",
       [](Table& t) { return t.chunkSizePresentInConf && t.chunkSize == 131072; }},
      {"fs.vorl.block.size=-65536 fs.vorl.block.size=x fs.vorl.block.size=64m dfs.block.size=0",
       [](Table& t) { return !t.chunkSizePresentInConf; }, 4},
      {"fs.vorl.block.size=128m dfs.block.size=65536 fs.vorl.block.size=131072k "
       "fs.vorl.block.size=73728",
       [](Table& t) { return t.chunkSize == 65536; }, 3},
      {"dfs.umask=18 dfs.umaskmode=23 dfs.umask=18", [](Table& t) { return t.globalUmask == 23; }},
      {"dfs.umaskmode=077", [](Table& t) { return t.globalUmask == 077; }},
      {"dfs.umaskmode=077 dfs.umaskmode=000 dfs.umaskmode=u=rwx,g=,o=",
       [](Table& t) { return t.globalUmask == 077; }, 1},
      {"dfs.umaskmode=0x3f dfs.umaskmode=0o77 dfs.umaskmode=088",
       [](Table& t) { return t.globalUmask == 022; }, 3},
      {"FS.vorl.fuseshard.chunksize=268435456",
       [](Table& t) { return t.fuseChunkSize == 268435456; }},
      {"fs.vorl.fuseshard.chunksize=268435457 fs.vorl.fuseshard.chunksize=0",
       [](Table& t) { return t.fuseChunkSize == 2097152; }, 2},
      {"fs.vorl.working.dir=/a fs.vorl.working.dir", [](Table& t) { return t.workingDir == "/a"; }},
      {"fs.default.name=vorlfs://10.0.0.9/",
       [](Table& t) { return t.GetDefaultClusterName() == std::string("10.0.0.9:7222"); }},
      {"fs.default.name=vorlfs:///",
       [](Table& t) { return t.GetDefaultClusterName() == std::string("c1"); }},
      {"fs.default.name=hdfs://10.0.0.9:1,10.0.0.8:1",
       [](Table& t) { return t.GetDefaultClusterName() == std::string("c1"); }},
      {"fs.default.name=vorlfs://10.0.0.9:1,10.0.0.8:1",
       [](Table& t) { return !t.GetDefaultClusterEntry() && !t.defaultHost().empty(); }},
      {"hbase.table.namespace.mappings=a:/p",
       [](Table& t) { return t.tableMappingRules->getTablePath("a") == "/p"; }},
      {"hbase.mappingrule.impl=other hbase.table.namespace.mappings=a:/p",
       [](Table& t) { return !t.tableMappingRules; }},
      {"hbase.table.namespace.mappings=a:/p hbase.table.namespace.mappings",
       [](Table& t) { return !t.tableMappingRules; }},
      {"fs.vorl.bailout.on.library.mismatch=False fs.vorl.bind.retries=TRUE",
       [](Table& t) {
         return !t.clientInitParams.bailOutOnLibMismatch && t.clientInitParams.bindRetries;
       }},
      {"fs.vorl.hardmount=no fs.vorl.bind.retries=yes fs.vorl.write.flush.inline=1",
       [](Table& t) {
         const ClusterClientInitParams& params = t.clientInitParams;
         return params.hardMount && !params.bindRetries && !params.flushInline;
       },
       3},
      {"fs.vorl.hardmount=false fs.vorl.bind.retries=False fs.vorl.write.flush.inline=True "
       "hbase.available",
       [](Table& t) { return !t.clientInitParams.hardMount && t.clientInitParams.flushInline; }},
      {"fs.vorl.rpc.timeout=30 fs.vorl.rpc.timeout=29",
       [](Table& t) { return t.clientInitParams.rpcTimeout == 30; }, 1},
      {"fs.vorl.rpc.timeout=904s fs.vorl.rpc.timeout=905",
       [](Table& t) { return t.clientInitParams.rpcTimeout == 904; }, 1},
      {"fs.vorl.uid.cache.timeout.seconds=never fs.vorl.write.idleflush.timeout=soon",
       [](Table& t) {
         return t.clientInitParams.uidCacheTimeoutSeconds == 1800 &&
                t.clientInitParams.idleFlusherEnabled;
       },
       2},
      {"fs.vorl.write.idleflush.timeout=-5",
       [](Table& t) {
         return t.clientInitParams.idleFlusherEnabled && t.clientInitParams.idleFlusherTimeout == 3;
       },
       1},
      {"fs.vorl.write.idleflush.timeout=0",
       [](Table& t) { return !t.clientInitParams.idleFlusherEnabled; }},
      {"fs.vorl.shmpool.size=99999999999 fs.vorl.shmpool.size=262144",
       [](Table& t) { return t.clientInitParams.memPoolSize == 2560; }, 2},
      {"fs.vorl.trace=debug",
       [](Table&) { return GTrace::ModuleLevel(TraceModule::Cidcache) == TraceLevel::DEBUG; }},
      {"fs.vorl.trace=loud",
       [](Table&) { return GTrace::ModuleLevel(TraceModule::Cidcache) == TraceLevel::DEBUG; }},
      {"fs.vorl.trace=Default",
       [](Table&) { return GTrace::ModuleLevel(TraceModule::Cidcache) == TraceLevel::ERROR; }},
  };
  const TestInstallRoot root;
  root.Write(ClustersFile, "c1 10.0.0.1\n");
  for (const Case& c : kCases) {
    root.Write(CoreSite, Properties(c.properties));
    testing::internal::CaptureStderr();
    Table table;
    EXPECT_TRUE(c.holds(table)) << c.properties;
    EXPECT_EQ(table.HasComplained(), c.numUnusable > 0) << c.properties;
    GT.load()->Flush();
    const std::string log = testing::internal::GetCapturedStderr();
    int numUnusable = 0;
    for (size_t at = 0; (at = log.find("A setting doesn't count", at)) != log.npos; ++at) {
      ++numUnusable;
    }
    EXPECT_EQ(numUnusable, c.numUnusable) << c.properties;
  }
  root.Write(CoreSite, Properties("fs.default.name=vorlfs://nn.test"));
  Table table;
  EXPECT_EQ(table.GetDefaultClusterEntry(), nullptr) << "not another one";
  TestNames::Set("nn.test", "10.0.0.1");
  EXPECT_STREQ(table.GetDefaultClusterName(), "c1");

  std::filesystem::remove(root.path() + "/" + CoreSite);
  std::filesystem::create_directory(root.path() + "/" + CoreSite);
  EXPECT_TRUE(Table().HasComplained()) << "container tools make a folder if the file is missing";
  std::filesystem::remove(root.path() + "/" + CoreSite);

  const std::string whole = Properties("fs.vorl.working.dir=/a");
  root.Write(CoreSite, whole.substr(0, whole.rfind("</")));
  Table cutOff;
  EXPECT_EQ(cutOff.workingDir, "");
  EXPECT_TRUE(cutOff.HasComplained());
}

}  // namespace
}  // namespace vorl::fs
