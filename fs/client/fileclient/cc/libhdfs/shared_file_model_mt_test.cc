// Threads of one program that share a file. They read its last bytes through several streams, while
// others append, overwrite and truncate. Each byte tells its place and its writer.

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using Random = std::minstd_rand;

class SharedFile : public HdfsTest {
 protected:
  static constexpr int Threads = 6, Steps = 10, Streams = 3;
  static constexpr uint64_t LongestWrite = 9000, LongestRead = 20000;

  SharedFile() {
    for (int i = 0; i < Streams; ++i) streams_.emplace_back(fs_, path_, O_RDWR | O_APPEND);
  }

  // Never zero, so that a zero is a byte that nobody has written.
  static char Byte(uint64_t place, int writer) { return 1 + place % 31 * Threads + writer; }
  static bool IsAt(uint64_t place, char byte) {
    return byte != 0 && (static_cast<uint8_t>(byte) - 1u) / Threads == place % 31;
  }

  InodePlus& AnyStream(Random* random) { return streams_[(*random)() % Streams].stream(); }

  std::string Read(Random* random, uint64_t offset, uint32_t length) {
    std::string bytes(length, '?');
    InodePlus& stream = AnyStream(random);
    const int64_t got = (*random)() % 2 ? stream.pread(bytes.data(), offset, length)
                                        : stream.readll(bytes.data(), offset, length);
    EXPECT_GE(got, 0);
    return bytes.substr(0, std::max<int64_t>(got, 0));
  }

  void Follow(Random* random) {
    const uint64_t truncations = truncations_, size = size_;
    const uint64_t offset = size - std::min<uint64_t>(size, (*random)() % LongestRead);
    const uint32_t length = 1 + (*random)() % LongestRead;
    const std::string bytes = Read(random, offset, length);
    if (truncations % 2 || truncations != truncations_) return;
    standin::Soak::Checked();
    EXPECT_GE(bytes.size(), std::min<uint64_t>(length, size - offset));
    for (size_t i = 0; i < bytes.size(); ++i) {
      ASSERT_TRUE(IsAt(offset + i, bytes[i])) << i << " of " << bytes.size() << " at " << offset;
    }
  }

  // Writers take turns, for the file must have no holes. But most bytes are sent later.
  void Write(Random* random, int writer, uint64_t offset) {
    std::string bytes(1 + (*random)() % LongestWrite, 0);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = Byte(offset + i, writer);
    const int64_t length = bytes.size();
    EXPECT_EQ(AnyStream(random).write(/*pwrite=*/true, bytes.data(), offset, length), length);
    size_ = std::max<uint64_t>(size_, offset + length);
    if ((*random)() % 4 > 0) return;
    EXPECT_TRUE(Read(random, offset, length) == bytes) << length << " at " << offset;
  }

  void Truncate(Random* random) {
    ++truncations_;
    EXPECT_EQ(AnyStream(random).truncateToZero(), 0);
    size_ = 0;
    ++truncations_;
  }

  void Step(Random* random, int writer) {
    const uint32_t what = (*random)() % 100;
    if (what < 60) return Follow(random);
    const std::lock_guard turn(writing_);
    if (what < 61) return Truncate(random);
    const uint64_t size = size_;
    Write(random, writer, what < 90 ? size : (*random)() % (size + 1));
  }

  const std::string path_ = Path("f");
  std::deque<TestFile> streams_;
  std::mutex writing_;
  std::atomic<uint64_t> size_{0};
  std::atomic<uint64_t> truncations_{0};  // each counts twice: it is odd while one is under way
};

TEST_F(SharedFile, HasNoZerosAndNoForeignBytes) {
  Random random(standin::SoakSeed());
  for (standin::Soak soak(40); !HasFailure() && soak.Next();) {
    // Later writes overtake the delayed ones.
    Inject(FileWriteMCProc, {.times = 3, .delayMillis = static_cast<int>(1 + random() % 5)});
    std::vector<std::jthread> threads;
    for (int i = 0; i < Threads; ++i) {
      threads.emplace_back([this, i, own = Random(random())]() mutable {
        for (int step = 0; step < Steps && !HasFailure(); ++step) Step(&own, i);
      });
    }
  }
  for (const TestFile& file : streams_) EXPECT_EQ(hdfsFlush(fs_, file), 0);
  const std::string bytes = files_.Read(path_);
  EXPECT_EQ(bytes.size(), size_);
  for (size_t i = 0; i < bytes.size(); ++i) ASSERT_TRUE(IsAt(i, bytes[i])) << i;
}

}  // namespace
}  // namespace vorl::fs
