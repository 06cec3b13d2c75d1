#include <gmock/gmock.h>
#include <sys/shm.h>

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/paths/init.h"

namespace {

int refusedId = -1;

}  // namespace

// Stands for a system that doesn't let the process give a shared segment to another group.
extern "C" int __real_shmctl(int id, int command, shmid_ds* status);
extern "C" int __wrap_shmctl(int id, int command, shmid_ds* status) {
  if (command != IPC_SET) return __real_shmctl(id, command, status);
  refusedId = id;
  errno = EPERM;
  return -1;
}

namespace vorl::fs {
namespace {

TEST(AStartWithoutAPagePool, TellsItOnceAndDoesAllElse) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(init(nullptr, nullptr, 64), 0);
  EXPECT_THAT(
      testing::internal::GetCapturedStderr(),
      testing::HasSubstr("shmem init of 2560 pages failed, error: Operation not permitted"));
  shmid_ds status;
  EXPECT_NE(shmctl(std::exchange(refusedId, -1), IPC_STAT, &status), 0);
  ClusterClientInitParams params;
  EXPECT_EQ(hadoop_common_init(nullptr, &params), 0);
  EXPECT_EQ(refusedId, -1);

  EXPECT_EQ(shmem.AllocPage(), nullptr);
  EXPECT_EQ(NumWBufToWaitBehind, 500);
  AsyncReqBuffer* request =
      g_WriteQueue.ScheduleAsyncRequest([](JNIEnv*, void*, int) {}, nullptr, WriteQueue::Files);
  request->WaitOnCompletion();
  request->Free(nullptr);
}

}  // namespace
}  // namespace vorl::fs
