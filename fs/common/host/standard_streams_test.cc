/*
 * Rearranges the descriptors and limits of real processes to check which files count as the host's
 * standard streams and what may be written to them. Cases that replace several streams run in
 * forked children, which answer by exit status, so the test process keeps its own streams.
 */
#include "fs/common/host/standard_streams.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cctype>
#include <cstdio>

namespace vorl::fs {
namespace {

TEST(StandardStreams, HaveNoDescriptorOfTheLibrarys) {
  const int usual = dup(STDIN_FILENO);
  close(STDIN_FILENO);
  // Number 0 has just become free and open() takes the lowest free one, so the function has to
  // move the file.
  const int own = KeepOffStandard(open("/dev/null", O_RDONLY | O_CLOEXEC));
  EXPECT_GT(own, STDERR_FILENO);
  EXPECT_EQ(fcntl(own, F_GETFD), FD_CLOEXEC);
  EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), -1);
  dup2(usual, STDIN_FILENO);
  for (const int file : {usual, own}) close(file);
}

// Replaces the descriptors from 0 on, one for each character of `files`. A letter stands for a new
// file, or a new socket if it is a capital, and the same letter for the same one. "-" stands for
// /dev/null, and "=" leaves the descriptor as it is.
void Replace(const char* files) {
  // Indexed by character. 0 means not opened yet, which relies on descriptor 0 being in use
  // already.
  int own['z' + 1] = {};
  own[int{'-'}] = open("/dev/null", O_RDWR);
  for (int number = 0; files[number]; ++number) {
    int& file = own[static_cast<int>(files[number])];
    if (files[number] == '=') continue;
    if (!file) {
      file = isupper(files[number]) ? socket(AF_UNIX, SOCK_STREAM, 0) : memfd_create("own", 0);
    }
    // dup2 leaves the close-on-exec mark off, so the kinds of files at 0 to 2 decide the answer,
    // not the mark.
    dup2(file, number);
  }
}

// For "a=b", 0 and 2 are new regular files and 1 is not the file at 2, so the answer is -1. For
// "abb", 1 and 2 are the same file, so lines still go there.
TEST(StandardStreams, AProgramsOwnFilesGetNoLines) {
  const struct {
    const char* what;
    const char* files;
    int standardError;
  } kCases[] = {
      {"it closed the standard streams and opened three files", "abc", -1},
      {"it opened only two", "a=b", -1},
      {"it is a server, and the third is a client", "A-B", -1},
      {"a client hears its errors", "AAA", STDERR_FILENO},
      {"it serves a client, and has a log", "AAb", STDERR_FILENO},
      {"it sends its errors to a file", "==a", STDERR_FILENO},
      {"it reads another file", "a==", STDERR_FILENO},
      {"it is a daemon with a log", "-aa", STDERR_FILENO},
      {"it is a daemon with a log for errors", "--a", STDERR_FILENO},
      {"it reads a file, and has a log", "abb", STDERR_FILENO},
  };
  for (const auto& test : kCases) {
    const pid_t program = fork();
    if (program == 0) {
      StandardError();
      Replace(test.files);
      _exit(StandardError() == test.standardError ? 0 : 1);
    }
    // Not 0, so that a failed fork or wait can't pass for success.
    int status = -1;
    waitpid(program, &status, 0);
    EXPECT_EQ(status, 0) << test.what;
  }
}

TEST(StandardStreams, AFileThatAProgramWasStartedWithIsNotItsOwn) {
  const pid_t program = fork();
  if (program == 0) {
    // These files stay open across exec, so the new process finds them when it loads the library.
    // In its case "==a", 0 and 2 are both regular files, but 0 is unchanged since loading, so
    // standard error still counts.
    for (const int number : {STDIN_FILENO, STDERR_FILENO}) dup2(memfd_create("given", 0), number);
    execl("/proc/self/exe", "test", "--gtest_filter=*.AProgramsOwnFilesGetNoLines", nullptr);
  }
  int status = -1;
  waitpid(program, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(StandardStreams, NoFileGrowsBeyondTheLimit) {
  FILE* const file = tmpfile();
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // "123" ends at 3, within the limit of 4. "45" would end at 5, so it is refused whole and the
  // length stays 3.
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
