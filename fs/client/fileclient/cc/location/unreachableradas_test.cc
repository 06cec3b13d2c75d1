#include "fs/client/fileclient/cc/location/unreachableradas.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace vorl::fs {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint64_t Port = 7222;
constexpr uint64_t A = 0x0a000001ull << 32 | Port;
constexpr uint64_t B = 0xffff0002ull << 32 | Port;

class UnreachableRadasTest : public testing::Test {
 protected:
  UnreachableRadasTest() {
    char path[] = "/tmp/vorl.XXXXXX";
    root_ = mkdtemp(path);
    folder_ = root_ + "/radainfo";
    file_ = folder_ + "/unreachableRadas";
    secret_ = root_ + "/secret";
  }
  ~UnreachableRadasTest() override { std::filesystem::remove_all(root_); }

  static std::string Text(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  }
  static int Mode(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 ? status.st_mode & 07777 : -1;
  }
  // Writes the file, as another process may have done before.
  void Plant(const std::string& text) {
    std::filesystem::create_directories(folder_);
    std::ofstream(file_) << text;
  }

  std::string root_, folder_, file_, secret_;
};

TEST_F(UnreachableRadasTest, KeepsALineForEachCluster) {
  EXPECT_THAT(ReadUnreachableRadas(folder_, "one"), IsEmpty());
  PersistUnreachableRadas(folder_, "one", {});
  EXPECT_FALSE(std::filesystem::exists(folder_)) << "nothing to tell";

  const mode_t mask = umask(077);
  PersistUnreachableRadas(folder_, "one", {A, B});
  umask(mask);
  EXPECT_EQ(Text(file_), "one 10.0.0.1:7222 255.255.0.2:7222\n");
  EXPECT_EQ(Mode(folder_), 0777);
  EXPECT_EQ(Mode(file_), 0777);

  PersistUnreachableRadas(folder_, "two", {B});
  PersistUnreachableRadas(folder_, "One", {A});
  EXPECT_EQ(Text(file_), "two 255.255.0.2:7222\nOne 10.0.0.1:7222\n");
  EXPECT_THAT(ReadUnreachableRadas(folder_, "one"), ElementsAre(A));
  EXPECT_THAT(ReadUnreachableRadas(folder_, "TWO"), ElementsAre(B));
  EXPECT_THAT(ReadUnreachableRadas(folder_, "tw"), IsEmpty());

  PersistUnreachableRadas(folder_, "one", {});
  EXPECT_EQ(Text(file_), "two 255.255.0.2:7222\n");
  PersistUnreachableRadas(folder_, "two", std::vector<uint64_t>(50, B));
  EXPECT_EQ(ReadUnreachableRadas(folder_, "two").size(), 12);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1) << "left-overs";
}

TEST_F(UnreachableRadasTest, BelievesNothingForLong) {
  const auto age = [this](int minutes) {
    std::filesystem::last_write_time(
        file_, std::filesystem::file_time_type::clock::now() - std::chrono::minutes(minutes));
  };
  Plant("one 10.0.0.1:7222\n");
  age(9);
  EXPECT_THAT(ReadUnreachableRadas(folder_, "one"), ElementsAre(A));
  age(11);
  EXPECT_THAT(ReadUnreachableRadas(folder_, "one"), IsEmpty());
  PersistUnreachableRadas(folder_, "two", {B});
  EXPECT_EQ(Text(file_), "two 255.255.0.2:7222\n");
}

TEST_F(UnreachableRadasTest, TakesNothingButAddresses) {
  const std::string good = "good 10.0.0.1:7222\n";
  std::string many;
  for (int i = 0; i < 100; ++i) many += " 10.0.0.1:7222";
  const struct {
    const char* what;
    std::string line;
  } kCases[] = {
      {"an option", "bad secure=false 10.0.0.1:7222\n"},
      {"a name to look up", "bad localhost:7222\n"},
      {"no port", "bad 10.0.0.1\n"},
      {"a number too large", "bad 10.0.0.256:7222\n"},
      {"a port too large", "bad 10.0.0.1:65536\n"},
      {"something behind the port", "bad 10.0.0.1:7222;10.0.0.2\n"},
      {"no server", "bad\n"},
      {"a line that others read as two", "bad" + many + '\n'},
      {"10 MB", "bad " + std::string(10 << 20, '1') + '\n'},
      {"no end", "bad 10.0.0.1:72"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Plant(good + c.line);
    EXPECT_THAT(ReadUnreachableRadas(folder_, "bad"), IsEmpty());
    EXPECT_THAT(ReadUnreachableRadas(folder_, "good"), ElementsAre(A));
    PersistUnreachableRadas(folder_, "mine", {B});
    EXPECT_EQ(Text(file_), good + "mine 255.255.0.2:7222\n");
  }
}

TEST_F(UnreachableRadasTest, FollowsNobody) {
  const std::string text = "one 10.0.0.1:7222\n";
  std::ofstream(secret_) << text;
  const std::string temporary =
      file_ + '.' + std::to_string(getuid()) + '.' + std::to_string(getpid());
  const auto link = [this](const std::string& at) { std::filesystem::create_symlink(secret_, at); };
  const struct {
    const char* what;
    std::function<void()> plant;
  } kCases[] = {
      {"a link to a private file", [&] { link(file_); }},
      {"a pipe that nobody writes to", [&] { mkfifo(file_.c_str(), 0777); }},
      {"a link in place of the temporary file", [&] { link(temporary); }},
      {"a pipe in place of the temporary file", [&] { mkfifo(temporary.c_str(), 0777); }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    std::filesystem::create_directories(folder_);
    c.plant();
    EXPECT_THAT(ReadUnreachableRadas(folder_, "one"), IsEmpty());
    PersistUnreachableRadas(folder_, "mine", {B});
    EXPECT_EQ(Text(file_), "mine 255.255.0.2:7222\n");
    EXPECT_TRUE(std::filesystem::is_regular_file(std::filesystem::symlink_status(file_)));
    EXPECT_EQ(Text(secret_), text);
    EXPECT_NE(Mode(secret_), 0777);
    std::filesystem::remove_all(folder_);
  }

  std::filesystem::create_directory(root_ + "/private");
  std::ofstream(root_ + "/private/unreachableRadas") << text;
  std::filesystem::create_directory_symlink(root_ + "/private", folder_);
  EXPECT_THAT(ReadUnreachableRadas(folder_, "one"), IsEmpty()) << "a link in place of the folder";
  PersistUnreachableRadas(folder_, "mine", {B});
  EXPECT_EQ(Text(root_ + "/private/unreachableRadas"), text);
}

TEST_F(UnreachableRadasTest, WritesNoFileThatIsTooLongForTheProcess) {
  Plant("one 10.0.0.1:7222\n");
  for (const rlim_t bytes : {0, 30}) {
    const auto persist = [&] {
      const rlimit limit = {bytes, bytes};
      setrlimit(RLIMIT_FSIZE, &limit);
      PersistUnreachableRadas(folder_, "mine", {B});
      _exit(0);
    };
    EXPECT_EXIT(persist(), testing::ExitedWithCode(0), "") << "a signal has killed it";
    EXPECT_EQ(Text(file_), "one 10.0.0.1:7222\n");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1) << "left-overs";
  }
}

}  // namespace
}  // namespace vorl::fs
