/*
 * Plays the tool's part against a TraceControl in the same process: attaches the segment a second
 * time, puts levels, sets the marks, calls Serve and reads back the result. A second test checks
 * that the segment goes away with its owner.
 */
#include "fs/common/trace/trace_control.h"

#include <gtest/gtest.h>
#include <sys/shm.h>

#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

// What a debugging tool does with the levels of a process.
TEST(TraceControl, ServesATool) {
  GTrace levels;
  TraceControl control;
  control.Create();
  // Linux still lets the id be attached although the segment is already marked for removal.
  auto* tool = static_cast<debuglevel_s*>(shmat(control.shmid(), nullptr, 0));
  ASSERT_NE(reinterpret_cast<void*>(-1), tool);

  struct Case {
    const char* what;
    std::vector<std::pair<int, int>> put;
    int cidcache, client, audit;
    bool served = true;
  };
  const int all = TraceModule::Count;
  // Levels carry over from case to case, so the order matters: "out of range" still expects the 4
  // that the case before it set.
  const Case cases[] = {
      {"ask only", {}, TraceLevel::ERROR, TraceLevel::ERROR, TraceLevel::INFO},
      {"one", {{TraceModule::Cidcache, 2}}, 2, 1, 3},
      {"all, after one", {{TraceModule::Cidcache, 2}, {all, 4}}, 4, 4, 4},
      {"out of range", {{TraceModule::Cidcache, 6}, {TraceModule::Client, -7}}, 4, 4, 4, false},
      {"back to its own", {{TraceModule::Audit, 5}}, 4, 4, 3},
      {"all back", {{all, 5}}, 1, 1, 3},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    for (std::atomic<int>& level : tool->setLevel) EXPECT_EQ(-1, level.exchange(-1));
    for (const auto& [module, level] : c.put) tool->setLevel[module] = level;
    tool->isPut = !c.put.empty();
    // Without modifyDebug, Serve must leave the request alone.
    control.Serve();
    EXPECT_EQ(!c.put.empty(), tool->isPut) << "served before it was asked";
    tool->modifyDebug = true;
    control.Serve();
    EXPECT_FALSE(tool->modifyDebug);
    EXPECT_FALSE(tool->isPut);
    EXPECT_EQ(c.cidcache, tool->traceLevel[TraceModule::Cidcache]);
    EXPECT_EQ(c.client, tool->traceLevel[TraceModule::Client]);
    EXPECT_EQ(c.audit, tool->traceLevel[TraceModule::Audit]);
    EXPECT_EQ(c.client, GTrace::ModuleLevel(TraceModule::Client));
    for (const auto& [module, level] : c.put) {
      // Refused values stay in their slots, so exchange also clears them for the next case.
      EXPECT_EQ(c.served ? -1 : level, tool->setLevel[module].exchange(-1));
    }
  }
  shmdt(tool);
}

TEST(TraceControl, LeavesNoSegmentBehind) {
  int id;
  {
    TraceControl control;
    control.Create();
    id = control.shmid();
  }
  shmid_ds status;
  EXPECT_EQ(-1, shmctl(id, IPC_STAT, &status));
}

}  // namespace
}  // namespace vorl::fs
