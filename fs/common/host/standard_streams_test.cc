#include "fs/common/host/standard_streams.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>

namespace vorl::fs {
namespace {

TEST(StandardStreams, HaveNoDescriptorOfTheLibrarys) {
  const int usual = dup(STDIN_FILENO);
  close(STDIN_FILENO);
  const int own = KeepOffStandard(open("/dev/null", O_RDONLY | O_CLOEXEC));
  EXPECT_GT(own, STDERR_FILENO);
  EXPECT_EQ(fcntl(own, F_GETFD), FD_CLOEXEC);
  EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), -1);
  dup2(usual, STDIN_FILENO);
  for (const int file : {usual, own}) close(file);
}

TEST(StandardStreams, NoFileGrowsBeyondTheLimit) {
  FILE* const file = tmpfile();
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  const rlimit limit = {4, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_TRUE(WriteAll(fileno(file), "123"));
  EXPECT_FALSE(WriteAll(fileno(file), "45")) << "a signal would have ended the program";
  setrlimit(RLIMIT_FSIZE, &usual);
  EXPECT_EQ(lseek(fileno(file), 0, SEEK_END), 3);
  fclose(file);
}

}  // namespace
}  // namespace vorl::fs
