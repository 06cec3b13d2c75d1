#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iostream>
#include <memory>
#include <random>
#include <string>

#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/common/manual_clock.h"
#include "testing/cluster/cluster.h"

namespace vorl::fs {

// The clusters of a test program. All its tests share them, for the library reads its clusters file
// only once. "one" is the default cluster; "unlisted" isn't in that file. The clock moves only when
// the client sleeps or a test advances it.
struct World {
  static World& Get() {
    static World world;
    return world;
  }

  World() {
    safe.installRoot().Write(
        "conf/vorl-clusters.conf",
        one.ClustersFileLine() + two.ClustersFileLine() + safe.ClustersFileLine());
  }

  ManualClock& clock = ManualClock::ForGood();
  standin::Cluster one{{.name = "one", .otherClusters = {"two"}}};
  standin::Cluster two{{.name = "two", .otherClusters = {"one"}}};
  standin::Cluster unlisted{{.name = "unlisted"}};
  // Made last, so that the process uses this cluster's install root.
  standin::Cluster safe{{.name = "safe", .secure = true, .otherClusters = {"two"}}};
};

// A folder for the temporary files of this process and of those that it starts. It lives as long as
// this object.
struct TemporaryFiles {
  TemporaryFiles() { setenv("TMPDIR", folder.c_str(), 1); }
  ~TemporaryFiles() { std::filesystem::remove_all(folder); }

  const std::string folder = MakeTemporaryFolder();
};

// Runs `test` in a new process, in which the library hasn't started yet. The new process doesn't
// destroy its World, so the calling process removes the World's folders at its own end.
inline void InNewProcess(const std::function<void()>& test) {
  static const TemporaryFiles files;
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [&] {
    test();
    const testing::TestResult& result =
        *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
    _exit(result.Failed());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

inline std::string UriOf(standin::Cluster& cluster) {
  return "vorlfs://127.0.0.1:" + std::to_string(cluster.rada().port());
}

inline std::string RandomText(size_t size, uint32_t seed = 1) {
  std::minstd_rand random(seed);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = random() >> 8;
  return bytes;
}

// An open file, closed at the end.
class TestFile {
 public:
  TestFile(hdfsFS fs, const std::string& path, int flags, tSize blocksize = 0)
      : fs_(fs), file_(hdfsOpenFile(fs, path.c_str(), flags, 0, 0, blocksize)) {}
  ~TestFile() { EXPECT_EQ(Close(), 0) << errno; }
  TestFile(const TestFile&) = delete;

  operator hdfsFile() const { return file_; }
  InodePlus& stream() const { return *StreamOf(file_); }

  int Close() { return file_ ? hdfsCloseFile(fs_, std::exchange(file_, nullptr)) : 0; }
  tSize Write(std::string_view bytes) const {
    return hdfsWrite(fs_, file_, bytes.data(), bytes.size());
  }
  // Answers the bytes, or "errno N" if the read fails.
  std::string Read(tSize length) const {
    std::string bytes(length, '?');
    const tSize got = hdfsRead(fs_, file_, bytes.data(), length);
    return got < 0 ? "errno " + std::to_string(errno) : bytes.substr(0, got);
  }
  std::string ReadAt(tOffset position, tSize length) const {
    hdfsSeek(fs_, file_, position);
    return Read(length);
  }

 private:
  const hdfsFS fs_;
  hdfsFile file_;
};

// Each test has a client of its own, and a directory in cluster "one".
class HdfsTest : public testing::Test {
 protected:
  static constexpr int Servers = 3;

  HdfsTest() { files_.MakeDir(dir_, {.mode = 0777}); }
  ~HdfsTest() override {
    Heal();
    hdfsDisconnect(fs_);
  }

  std::string Path(const std::string& name) const { return dir_ + "/" + name; }

  void Inject(int procedure, const standin::Fault& fault) {
    for (int i = 0; i < Servers; ++i)
      cluster_.server(i).Inject(FileServerProgramId, procedure, fault);
  }
  void Heal() {
    for (int i = 0; i < Servers; ++i) cluster_.server(i).Heal();
  }
  int Calls(int procedure) {
    int calls = 0;
    for (int i = 0; i < Servers; ++i)
      calls += cluster_.server(i).Calls(FileServerProgramId, procedure);
    return calls;
  }

  World& world_ = World::Get();
  standin::Cluster& cluster_ = world_.one;
  standin::FileTree& files_ = cluster_.files();
  const std::string dir_ =
      std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
  const hdfsFS fs_ = hdfsConnectNewInstance("default", 0);
};

}  // namespace vorl::fs
