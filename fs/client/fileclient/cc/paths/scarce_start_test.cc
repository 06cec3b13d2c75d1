// The library starts while the process has hardly a descriptor left.

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <vector>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/common/host/user_database.h"
#include "fs/common/install_root_testing.h"

static bool findsUsers = true;

// Is called in place of the system's function. Fails while `findsUsers` is false.
#pragma GCC visibility push(default)
extern "C" int getpwuid_r(uid_t uid, passwd* entry, char* texts, size_t size, passwd** found) {
  const auto real = reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, __func__));
  return findsUsers ? real(uid, entry, texts, size, found) : EMFILE;
}
#pragma GCC visibility pop

namespace vorl::fs {
namespace {

constexpr int Limit = 64;
constexpr int MostThatItNeeds = 12;

// Starts the library with only `spare` free descriptors, and then once more with enough of them.
// Answers what still doesn't work after the second start, or null if all does.
const char* WhatIsSpoilt(int spare, bool* hasFailed) {
  const rlimit limit = {Limit, Limit};
  setrlimit(RLIMIT_NOFILE, &limit);
  std::vector<int> files;
  for (int file; (file = open("/dev/null", O_RDONLY)) >= 0;) files.push_back(file);
  for (int i = 0; i < spare; ++i) {
    close(files.back());
    files.pop_back();
  }
  *hasFailed = init(nullptr, nullptr, 64) != 0;
  for (const int file : files) close(file);
  if (init(nullptr, nullptr, 64) != 0) return "the start";
  if (Startup().clientInitParams.hardMount) return "the options";
  if (strcmp(getDefaultClusterName(), "far") != 0) return "the clusters";
  return nullptr;
}

TEST(AStartWithFewDescriptors, SpoilsNothing) {
  const TestInstallRoot root;
  root.Write("conf/vorl-clusters.conf", "far 127.0.0.1:1\n");
  root.Write("hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml",
             "<configuration><property><name>fs.vorl.hardmount</name><value>false</value>"
             "</property></configuration>");
  int failures = 0;
  for (int spare = 0; spare <= MostThatItNeeds; ++spare) {
    const pid_t process = fork();
    if (process == 0) {
      alarm(60);
      bool hasFailed;
      const char* const spoilt = WhatIsSpoilt(spare, &hasFailed);
      if (spoilt) fprintf(stderr, "%d descriptors: %s\n", spare, spoilt);
      _exit(spoilt ? 2 : hasFailed);
    }
    int status = -1;
    waitpid(process, &status, 0);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) < 2) << spare;
    failures += status != 0;
  }
  EXPECT_TRUE(failures > 0 && failures < MostThatItNeeds) << failures;
}

// If the user can't be looked up at the moment, no other directory may become the working
// directory. Relative paths would lead there for as long as the process lives.
TEST(AStartWithFewDescriptors, TakesNoOtherHomeDirectory) {
  findsUsers = false;
  EXPECT_EQ(setWorkingDirectory(HomeDirectory), -1);
  findsUsers = true;
  EXPECT_EQ(setWorkingDirectory(HomeDirectory), 0);
  EXPECT_EQ(WorkingDirectory(), "/user/" + GetUserName(getuid()));
}

}  // namespace
}  // namespace vorl::fs
