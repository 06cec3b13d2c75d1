#include "fs/client/fileclient/cc/location/heartbeatstats.h"

#include <gtest/gtest.h>

#include <memory>

#include "fs/common/host/vorl_host.h"
#include "fs/common/manual_clock.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

class HeartbeatStatsTest : public testing::Test {
 protected:
  HeartbeatStatsTest() { serverStats = &block_; }
  ~HeartbeatStatsTest() override { serverStats = former_; }

  rada::FileServerHeartbeatStats Fill() {
    rada::FileServerHeartbeatStats stats;
    heartbeat_.Fill(&stats);
    return stats;
  }

  Stats* const former_ = serverStats;
  Stats block_ = {};
  HeartbeatStats heartbeat_;
};

TEST_F(HeartbeatStatsTest, TellsIncreasesAndCurrentValues) {
  ManualClock clock(1'700'000'000'123);
  block_.rpc.callsRecd = 5;
  block_.disk.diskCount = 2;
  block_.fsadd.servercapacitysizemb = 9;
  rada::FileServerHeartbeatStats stats = Fill();
  EXPECT_EQ(5, stats.rpccount());
  EXPECT_EQ(2, stats.diskcount());
  EXPECT_EQ(1'700'000'000, stats.servertime().sec());
  EXPECT_EQ(1230, stats.servertime().husec());
  EXPECT_TRUE(stats.has_servercapacitysizemb());
  EXPECT_EQ(0, block_.fsadd.servercapacitysizemb);

  block_.rpc.callsRecd += 2;
  stats = Fill();
  EXPECT_EQ(2, stats.rpccount());
  EXPECT_EQ(2, stats.diskcount());
}

TEST_F(HeartbeatStatsTest, TellsWhetherTheHostAskedForDebugLines) {
  GTrace::SetModuleLevel(TraceModule::Global, TraceLevel::DEBUG);
  EXPECT_FALSE(Fill().has_debugloglevel());
  GTrace::SetModuleLevel(TraceModule::Global, GTrace::DefaultLevel);
  SetTraceLevel(TraceModule::Client, TraceLevel::DEBUG, nullptr, nullptr);
  EXPECT_TRUE(Fill().debugloglevel());
}

TEST_F(HeartbeatStatsTest, TellsHowIdleTheHostWas) {
  const struct {
    uint64_t idle, uptime, percent;
  } kCases[] = {{0, 0, 99}, {1, 3, 33}, {3, 3, 99}, {0, 3, 0}};
  for (const auto& c : kCases) {
    block_.cpu.idle += c.idle;
    block_.cpu.uptime += c.uptime;
    EXPECT_EQ(c.percent, Fill().cpuidle());
  }
}

TEST_F(HeartbeatStatsTest, SumsTheNetworkUpToTheFirstUnusedInterface) {
  for (int i : {0, 1, 3}) {
    block_.netw.bytesIn[i] = 10;
    block_.netw.pktsOut[i] = 1;
  }
  EXPECT_EQ(20, Fill().networkbytesrecd());
  block_.netw.bytesIn[2] = 1;
  const rada::FileServerHeartbeatStats stats = Fill();
  EXPECT_EQ(1, stats.networkbytesrecd());
  EXPECT_EQ(0, stats.pktsout());
}

}  // namespace
}  // namespace vorl::fs
