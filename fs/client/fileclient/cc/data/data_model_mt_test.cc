// Writes and reads files on a secure cluster whose servers fail at times, and compares each file
// with what it should hold.

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <list>
#include <mutex>
#include <shared_mutex>
#include <thread>

#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/common/errors.h"
#include "testing/cluster/seal.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using Random = std::mt19937;

class SecureFiles : public testing::Test, protected WriteRig {
 protected:
  // One key for all tests: the process keeps its first ticket.
  SecureFiles() : WriteRig({.secure = true, .serverKey = std::string(32, 0x6b)}) {}
};

// The first request is told to retry, which makes four in all: the refused write, its repeat, the
// second secret write and the plain one. The repeat must match the first in key and payload, while
// the new write needs a new key even though its bytes are the same.
TEST_F(SecureFiles, EachPayloadHasAKeyOfItsOwnAndKeepsIt) {
  struct Seen {
    std::string key, payload;
  };
  std::mutex mtx;
  std::vector<Seen> seen;
  cluster_.server().Handle<WriteFileRequest, WriteFileResponse>(
      FileServerProgramId, FileWriteMCProc,
      [&](const WriteFileRequest& request, WriteFileResponse* reply, standin::Call& call) {
        std::lock_guard lock(mtx);
        seen.push_back({request.datakey().key(), call.bulkIn});
        reply->set_status(seen.size() == 1 ? ServerAsksToRetry : 0);
      });
  configuredLocalIO = false;
  const std::string bytes = Noise(20'000);
  Inode* const inode = Make("/secret", {.wireSecurity = true});
  for (int i = 0; i < 2; i++) ASSERT_EQ(Write(inode, 5, bytes) | Flush(inode), 0);
  ASSERT_EQ(Write(Make("/plain"), 5, bytes, true), 0);

  std::lock_guard lock(mtx);
  ASSERT_EQ(seen.size(), 4u);
  EXPECT_TRUE(standin::Unseal(seen[0].key, seen[0].payload) == bytes);
  EXPECT_TRUE(seen[1].key == seen[0].key && seen[1].payload == seen[0].payload);
  EXPECT_NE(seen[2].key, seen[0].key);
  EXPECT_TRUE(seen[3].key.empty() && seen[3].payload == bytes);
}

// If a request has a key, the server decrypts its payload, even one that was never encrypted.
TEST_F(SecureFiles, AKeyGoesOnlyWithThePayloadThatItProtects) {
  Inode* const inode = Make("/secret", {.wireSecurity = true});
  for (const bool namesPages : {false, true}) {
    configuredLocalIO = namesPages;
    // Flips the setting when the first request is refused, so the retry of the same data goes the
    // other way.
    const auto goTheOtherWay = [&](standin::Frame&) { configuredLocalIO = !namesPages; };
    Inject(FileWriteMCProc, {.status = ServerAsksToRetry, .forge = goTheOtherWay});
    const std::string bytes = Noise(20'000, 1 + namesPages);
    ASSERT_EQ(Write(inode, 5, bytes) | Flush(inode), 0);
    EXPECT_TRUE(files_.Read("/secret", 5) == bytes) << namesPages;
  }
  std::string ways;
  for (const WriteFileRequest& request : Requests<WriteFileRequest>(FileWriteMCProc)) {
    ways += request.isremote() ? "payload" : "pages";
    ways += request.has_datakey() || request.has_encryptedlength() ? " with a key, " : ", ";
  }
  // The first pass sends a payload and retries with pages, and the second does the reverse. A key
  // or an encrypted length beside pages would change this string.
  EXPECT_EQ(ways, "payload with a key, pages, pages, payload with a key, ");
}

// One file. Threads use it side by side, each within a range that it has claimed.
struct File {
  static constexpr uint64_t MaxSize = 640 * K;

  std::string path;
  uint64_t chunkSize = 0;

  std::shared_mutex use;  // held exclusively while the file is truncated or opened anew
  Inode* inode = nullptr;
  // What the file should hold, with zeros where nothing was written. It keeps its full length, so
  // threads may use separate claimed ranges of it without holding mtx.
  std::string bytes = std::string(MaxSize, 0);

  std::mutex mtx;
  std::list<std::pair<uint64_t, uint64_t>> claims;  // guarded by mtx, as the next two
  uint64_t size = 0;        // the file's size after all writes that have returned
  uint64_t sizeAtMost = 0;  // its size if the writes under way count, too
};

// Runs random steps from several threads while servers fail, with a File as the expected state of
// each file. Truncating and reopening hold `use` alone. Reads and writes share it and claim their
// range, so no two of them work on the same bytes.
class Model : public SecureFiles {
 protected:
  static constexpr int Threads = 4, StepsInARound = 6;

  Model() {
    cluster_.AddContainer({1, 2, 0});
    cluster_.AddContainer({2, 0, 1});
    const standin::FileOptions kinds[] = {
        {.chunkSize = 64 * K},
        {.chunkSize = 128 * K, .compressor = FCT_LZ4, .wireSecurity = true},
        {.chunkSize = 256 * K, .compressor = FCT_LZF},
        {.chunkSize = 192 * K, .wireSecurity = true},
    };
    for (const standin::FileOptions& kind : kinds) {
      File& file = model_.emplace_back();
      file.path = "/" + std::to_string(model_.size());
      file.chunkSize = *kind.chunkSize;
      file.inode = Make(file.path, kind);
    }
  }

  // `what` acts as a percentage: 0 to 3 truncate, 4 to 7 reopen, 8 to 14 flush, 15 to 44 read, and
  // the rest write.
  void Step(Random& random) {
    File& file = model_[random() % model_.size()];
    const int what = random() % 100;
    if (what < 8) {
      const std::lock_guard alone(file.use);
      return what < 4 ? Cut(&file, NearABorder(random, file)) : Reopen(&file, what < 6);
    }
    const std::shared_lock shared(file.use);
    const uint64_t offset = NearABorder(random, file);
    if (what < 15) {
      EXPECT_EQ(file.inode->FlushBuffers(client_.get(), what % 2 * offset, what < 13), 0);
      return;
    }
    const uint64_t longest[] = {100, 10 * K, 70 * K, 200 * K};
    // The offset is below MaxSize, so the modulus is at least 1 and the range ends within MaxSize:
    // at 600 K with a longest of 200 K, the length is at most 40 K.
    const uint64_t length = 1 + random() % std::min(longest[random() % 4], File::MaxSize - offset);

    std::unique_lock lock(file.mtx);
    // The ranges are half open, so [0, 100) does not clash with one that starts at 100. A step
    // that meets another claim is dropped rather than made to wait.
    for (const auto& [from, to] : file.claims) {
      if (from < offset + length && offset < to) return;
    }
    const auto claim = file.claims.emplace(file.claims.end(), offset, offset + length);
    lock.unlock();
    if (what < 45) {
      Compare(&file, offset, length);
    } else {
      // Write the range once or twice. The second write may find the first still under way.
      for (int times = 1 + what % 2; times > 0; times--) Change(&file, offset, length, random);
    }
    lock.lock();
    file.claims.erase(claim);
  }

  static uint64_t NearABorder(Random& random, const File& file) {
    const uint64_t units[] = {1, BlockSize, PrimaryPartSize, file.chunkSize};
    const uint64_t unit = units[random() % 4], border = random() % File::MaxSize / unit * unit;
    // Half of the offsets lie on the border and the others up to 49 bytes before it, but not below
    // 0, so that ranges often straddle two units.
    return random() % 2 ? border : border - std::min<uint64_t>(border, random() % 50);
  }

  // Writes the range in up to three calls, each behind the one before.
  void Change(File* file, uint64_t offset, uint64_t length, Random& random) {
    const std::string bytes = (random() % 3 ? Prose : Noise)(length, random());
    std::copy(bytes.begin(), bytes.end(), file->bytes.begin() + offset);
    // Raised before the first call, since a reader elsewhere in the file may see it grow at once.
    // `size` follows when all calls have returned.
    Raise(file, &File::sizeAtMost, offset + length);
    // The + 1 keeps the step above 0 and the calls at three or fewer: a length of 10 divided by 3
    // gives steps of 4, hence parts of 4, 4 and 2.
    const uint64_t each = length / (1 + random() % 3) + 1;
    for (uint64_t at = 0; at < length; at += each) {
      const std::string_view part = std::string_view(bytes).substr(at, each);
      EXPECT_EQ(Write(file->inode, offset + at, part, random() % 5 == 0, 500 + random() % 40'000),
                0);
    }
    Raise(file, &File::size, offset + length);
  }
  static uint64_t Raise(File* file, uint64_t File::* size, uint64_t to) {
    const std::lock_guard lock(file->mtx);
    return file->*size = std::max(file->*size, to);
  }

  void Compare(File* file, uint64_t offset, uint64_t length) {
    const auto share = [&](uint64_t size) {
      return std::clamp(size, offset, offset + length) - offset;
    };
    // The lower bound is taken before the read and the upper one after it, because other threads
    // may extend the file meanwhile. Neither can shrink, as truncation needs `use` alone. For 50
    // bytes at 100, a size of 120 gives a share of 20.
    const uint64_t atLeast = share(Raise(file, &File::size, 0));
    const std::string got = Read(file->inode, offset, length);
    SCOPED_TRACE(testing::Message() << file->path << ": " << length << " at " << offset);
    standin::Soak::Checked();
    EXPECT_GE(got.size(), atLeast);
    EXPECT_LE(got.size(), share(Raise(file, &File::sizeAtMost, 0)));
    EXPECT_TRUE(std::equal(got.begin(), got.end(), file->bytes.begin() + offset));
  }

  void Cut(File* file, uint64_t size) {
    EXPECT_EQ(Truncate(file->inode, size), 0);
    // A later write past the end leaves a gap that must read as zeros, not as the bytes that were
    // cut off.
    std::fill(file->bytes.begin() + size, file->bytes.end(), 0);
    file->size = file->sizeAtMost = size;
  }

  void Reopen(File* file, bool flush) {
    EXPECT_EQ(client_->Close(file->inode, flush), 0);
    file->inode = Open(file->path);
    EXPECT_EQ(file->inode->fileSize(), file->size) << file->path;
  }

  // Answers the server that it has killed, or -1.
  int Disturb(Random& random) {
    const int number = random() % options_.servers;
    standin::Node& server = cluster_.server(number);
    const int procedures[] = {FileWriteMCProc, FileWriteMCProc, FileReadMCProc, AllocateFidProc,
                              GetFidMapProc};
    const Fault faults[] = {{.times = 2, .status = ESRCH},
                            {.times = 2, .status = ENODEV},
                            {.times = 2, .status = ServerAsksToRetry},
                            {.loseReply = true, .hangUp = true},
                            {.drop = true}};
    // There is one value more than there are faults: 0 to 4 inject one, and 5 kills the server,
    // which Round revives once its threads have ended.
    const size_t kind = random() % (std::size(faults) + 1);
    if (kind < std::size(faults)) {
      server.Inject(FileServerProgramId, procedures[random() % 5], faults[kind]);
      return -1;
    }
    cluster_.KillServer(number);
    return number;
  }

  void Round(Random& random) {
    configuredLocalIO = random() % 2;
    if (random() % 4 == 0) {
      // Flush first, so that no request meets ESTALE twice: it would rightly fail.
      for (File& file : model_) EXPECT_EQ(Flush(file.inode), 0);
      cluster_.server(random() % options_.servers)
          .Inject(FileServerProgramId, random() % 2 ? FileWriteMCProc : FileReadMCProc,
                  {.status = ESTALE});
    }
    std::vector<std::thread> threads;
    for (int i = 0; i < Threads; i++) {
      // Each thread gets a generator of its own, seeded here before it starts, because the shared
      // one has no lock.
      threads.emplace_back([this, own = Random(random())]() mutable {
        for (int step = 0; step < StepsInARound; step++) Step(own);
      });
    }
    Inject(FileWriteMCProc, {.delayMillis = static_cast<int>(1 + random() % 20)});
    const int dead = Disturb(random);
    for (std::thread& thread : threads) thread.join();
    if (dead >= 0) cluster_.ReviveServer(dead);
    Heal();
  }

  // A File holds mutexes and cannot be moved. A deque can grow without moving its elements, which
  // a vector could not.
  std::deque<File> model_;
};

TEST_F(Model, EveryReadAndTheEndAgree) {
  Random random(standin::SoakSeed());
  for (standin::Soak soak(40); !HasFailure() && soak.Next();) Round(random);
  for (File& file : model_) {
    EXPECT_EQ(client_->Close(file.inode, true), 0);
    EXPECT_TRUE(files_.Read(file.path) == file.bytes.substr(0, file.size)) << file.path;
  }
}

}  // namespace
}  // namespace vorl::fs
