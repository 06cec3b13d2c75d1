#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <future>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using standin::Fault;

constexpr uint64_t K = 1024, M = K * K;

struct Loan {
  explicit Loan(uint32_t len) : iov(len / BlockSize + 2), pages(iov.size()) {}

  std::string Bytes() const {
    std::string bytes;
    for (int i = 0; i < lent.count; ++i)
      bytes.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
    return bytes;
  }
  void GiveBack(InodePlus& stream, bool pread = false) {
    stream.dropPages(pages.data(), lent.count, pread);
  }

  std::vector<iovec> iov;
  std::vector<Page*> pages;
  LentPages lent = {iov.data(), pages.data()};
};

class Stream : public HdfsTest {
 protected:
  ~Stream() override { configuredLocalIO = true; }

  std::string Make(uint64_t size, uint64_t chunkSize = 256 * M) {
    const std::string bytes = RandomText(size);
    fid_ = files_.MakeFile(path_, bytes, {.chunkSize = chunkSize});
    return bytes;
  }

  std::unique_ptr<InodePlus> OpenMounted(const StreamOptions& options = {.mounted = true}) {
    std::unique_ptr<InodePlus> stream = open(fs_->clnt, path_.c_str(), nullptr);
    EXPECT_EQ(stream->prepare(options), 0);
    return stream;
  }

  // How many bytes of the file the client has asked the servers for since the last call of this
  // function, in whole pages.
  uint64_t Fetched() {
    const uint64_t before = std::exchange(fetched_, 0);
    std::set<std::pair<uint32_t, uint32_t>> fids;
    for (const uint64_t offset : {uint64_t{0}, 64 * K}) {
      if (offset > 0 && files_.Stat(path_).size() <= offset) break;
      const FidMsg fid = files_.FidAt(path_, offset);
      fids.emplace(fid.cid(), fid.cinum());
    }
    for (int i = 0; i < Servers; ++i) {
      for (const standin::Request& call : cluster_.server(i).Log()) {
        ReadFileRequest request;
        if (call.procedure != FileReadMCProc || !request.ParseFromString(call.message)) continue;
        if (fids.contains({request.fid().cid(), request.fid().cinum()}))
          fetched_ += PagesTouched(request.offset(), request.count()) * BlockSize;
      }
    }
    return fetched_ - before;
  }

  const std::string path_ = Path("f");
  Fid fid_;
  uint64_t fetched_ = 0;
};

TEST_F(Stream, FetchesWhatIsNeededOnce) {
  const std::string bytes = Make(M + 100);
  const TestFile file(fs_, path_, O_RDONLY);
  EXPECT_EQ(file.stream().cachePages(), 65);
  const struct {
    const char* what;
    uint64_t position, length, fetchedKiB;
    uint64_t millisBefore = 0;
  } kSteps[] = {
      {"a jump: its own two pages", 80 * K - 2, 100, 16},
      {"another", 400 * K, 10, 8},
      {"both are kept", 80 * K - 2, 8 * K, 0},
      {"goes on: up to a page that is there", 88 * K - 2, 100, 312},
      {"three seconds later", 400 * K, 8 * K, 0, 3000},
      {"goes on: a whole fill", 408 * K, 1, 512},
      {"too old", 408 * K, 1, 8, 4000},
      {"as far as the file reaches", M - 1, 100 * K, 16},
      {"the end is known", M + 100, 100, 0},
      {"beyond it in its page", M + 200, 100, 0},
      {"far beyond", 9 * M, 100, 0},
  };
  for (const auto& step : kSteps) {
    world_.clock.Advance(step.millisBefore);
    EXPECT_TRUE(file.ReadAt(step.position, step.length) ==
                bytes.substr(std::min(step.position, bytes.size()), step.length))
        << step.what;
    EXPECT_EQ(Fetched(), step.fetchedKiB * K) << step.what;
  }
}

TEST_F(Stream, ReadsAheadAndCountsWhatItHandsOut) {
  const std::string bytes = Make(9 * M);
  for (const uint64_t length : {4 * K, uint64_t{50'001}, M}) {
    configuredLocalIO = length != M;
    TestFile file(fs_, path_, O_RDONLY);
    EXPECT_EQ(file.stream().cachePages(), 160);
    const int before = Calls(FileReadMCProc);
    std::string got;
    for (std::string piece; !(piece = file.Read(length)).empty();) got += piece;
    EXPECT_TRUE(got == bytes) << length;
    EXPECT_EQ(file.stream().totalBytesRead(), 9 * M);
    EXPECT_EQ(file.stream().localBytesRead(), configuredLocalIO ? 9 * M : 0);
    file.Close();
    EXPECT_EQ(Fetched(), 9 * M) << length;
    const int windows = (9 * 1024 - 768) / 256,
              fills = configuredLocalIO ? windows / 2 + 1 : windows;
    EXPECT_EQ(Calls(FileReadMCProc) - before, 768 / 64 + fills) << length;
  }
}

TEST_F(Stream, ReadsAtAPositionInLargePieces) {
  const std::string bytes = Make(M);
  const TestFile file(fs_, path_, O_RDONLY);
  const int before = Calls(FileReadMCProc);
  std::string got(M, ' ');
  EXPECT_EQ(hdfsPread(fs_, file, 0, got.data(), M), static_cast<tSize>(M));
  EXPECT_TRUE(got == bytes);
  EXPECT_EQ(Calls(FileReadMCProc) - before, 5) << "the first 64 KiB lie apart";
}

TEST_F(Stream, AsksForWindowsAWindowBeforeTheirTurn) {
  Make(9 * M);
  const struct {
    const char* what;
    uint64_t readKiB, fetchedKiB, jumpToKiB = 0;
  } kCases[] = {
      {"none yet", 512, 512},
      {"the first", 516, 576 + 512},
      {"no more for a while", 768, 768 + 512},
      {"the next", 772, 768 + 2 * 512},
      {"a jump: only its page", 772, 768 + 2 * 512 + 8, 4 * 1024 - 8},
  };
  for (const auto& c : kCases) {
    TestFile file(fs_, path_, O_RDONLY);
    for (uint64_t at = 0; at < c.readKiB; at += 4) file.Read(4 * K);
    if (c.jumpToKiB) {
      file.ReadAt(c.jumpToKiB * K, 4 * K);
      file.Read(4 * K);
    }
    file.Close();  // waits until all windows have been read
    EXPECT_EQ(Fetched(), c.fetchedKiB * K) << c.what;
  }
}

TEST_F(Stream, GoesOnWhileOthersHoldAllReadAheadThreads) {
  const std::string bytes = Make(9 * M);
  const TestFile hung(fs_, path_, O_RDONLY), file(fs_, path_, O_RDONLY);
  Inject(FileReadMCProc, {.times = 40, .delayMillis = Fault::Long});
  const int before = Calls(FileReadMCProc);
  hung.stream().readAhead(0, 320 * K - 1, 8 * K);
  ASSERT_TRUE(cluster_.server(0).WaitForDelayed(10));
  for (int i = 0; i < 50; ++i) {
    world_.clock.Advance(100);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_LT(Calls(FileReadMCProc) - before, 20);
  Heal();
  EXPECT_TRUE(file.Read(9 * M) == bytes);
  Loan all(160 * BlockSize);
  file.stream().readvll(0, 160 * BlockSize, &all.lent);
  EXPECT_EQ(all.lent.count, 160) << "some pages weren't given back";
  all.GiveBack(file.stream());
  for (int i = 0; i < Servers; ++i) cluster_.server(i).EndDelays();
}

TEST_F(Stream, PagesOnLoanPushOutNoneThatWereReadAhead) {
  const std::string bytes = Make(9 * M);
  for (const uint64_t length : {400 * K, M}) {
    TestFile file(fs_, path_, O_RDONLY);
    std::string got;
    for (int64_t read = 1; read > 0;) {
      Loan loan(length);
      read = file.stream().readv(length, &loan.lent);
      got += loan.Bytes();
      loan.GiveBack(file.stream());
    }
    EXPECT_TRUE(got == bytes) << length;
    file.Close();
    EXPECT_EQ(Fetched(), 9 * M) << length;
  }
}

TEST_F(Stream, AShortPageEndsNoFileThatHasGrown) {
  const std::string bytes = Make(100);
  const TestFile file(fs_, path_, O_RDONLY), writer(fs_, path_, O_WRONLY | O_APPEND);
  std::string got(300, '?');
  EXPECT_EQ(file.stream().readll(got.data(), 0, 300), 100);
  EXPECT_EQ(hdfsPwrite(fs_, writer, M, "x", 1), 1);
  EXPECT_EQ(file.stream().readll(got.data(), 0, 300), 300);
  EXPECT_EQ(got, bytes + std::string(200, '\0'));
}

TEST_F(Stream, AnEndBeforeTheKnownSizeIsAskedForAgain) {
  Make(3);
  const TestFile file(fs_, path_, O_RDONLY);
  file.Read(9);
  files_.Write(path_, 3, "more");
  EXPECT_EQ(file.Read(9), "");
  const TestFile tellsTheSize(fs_, path_, O_WRONLY | O_APPEND);
  EXPECT_EQ(file.Read(9), "more");
}

TEST_F(Stream, EachKindOfReadSeesBufferedWrites) {
  Make(100);
  const TestFile file(fs_, path_, O_RDWR | O_APPEND);
  InodePlus& stream = file.stream();
  char got = 0;
  hdfsPwrite(fs_, file, 5, "a", 1);
  EXPECT_EQ(file.ReadAt(5, 1), "a");
  hdfsPwrite(fs_, file, 5, "b", 1);
  EXPECT_EQ(stream.pread(&got, 5, 1), 1);
  EXPECT_EQ(got, 'b');
  hdfsPwrite(fs_, file, 5, "c", 1);
  Loan loan(1);
  EXPECT_EQ(stream.preadvll(5, 1, &loan.lent), 1);
  EXPECT_EQ(loan.Bytes(), "c");
  loan.GiveBack(stream, /*pread=*/true);
}

TEST_F(Stream, AFailedWriteUndoesNoOtherCallsMove) {
  Make(0);
  const auto stream = OpenMounted({.type = OUTPUT_STREAM, .direct = true});
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long, .status = ENOSPC});
  const int before = Calls(FileWriteMCProc);
  auto write = std::async(std::launch::async, [&] { return stream->write(false, "abc", 0, 3); });
  while (Calls(FileWriteMCProc) == before) std::this_thread::yield();
  stream->seek(100);
  while (write.wait_for(std::chrono::milliseconds(1)) == std::future_status::timeout) {
    for (int i = 0; i < Servers; ++i) cluster_.server(i).EndDelays();
  }
  EXPECT_EQ(write.get(), -ENOSPC);
  EXPECT_EQ(stream->position(), 100u);
}

TEST_F(Stream, AnErrorIsNoEndOfFile) {
  const std::string bytes = Make(60 * K);
  TestFile file(fs_, path_, O_RDWR | O_APPEND);
  file.ReadAt(100, 1);
  Inject(FileReadMCProc, {.times = 99, .status = EACCES});
  std::string buf(9 * K, 0);
  Loan loan(9 * K);
  EXPECT_TRUE(file.ReadAt(0, 9 * K) == bytes.substr(0, 8 * K));
  EXPECT_EQ(file.Read(1), "errno 13");
  EXPECT_EQ(file.stream().readll(buf.data(), 0, 9 * K), -EACCES);
  EXPECT_EQ(file.stream().readvll(0, 9 * K, &loan.lent), -EACCES);
  EXPECT_EQ(loan.lent.count, 0);
  EXPECT_EQ(hdfsPread(fs_, file, 0, buf.data(), 1), -1);
  Heal();
  EXPECT_EQ(file.Read(1), "errno 13");
  world_.clock.Advance(4000);
  EXPECT_EQ(file.Read(1), bytes.substr(8 * K, 1));

  // The file's size as the client sees it counts bytes that will never reach a server.
  Inject(FileWriteMCProc, {.times = 99, .status = ENOSPC});
  EXPECT_EQ(hdfsPwrite(fs_, file, 60 * K, "yz", 2), 2);
  EXPECT_EQ(hdfsFlush(fs_, file), -1);
  EXPECT_EQ(file.ReadAt(60 * K, 2), "errno 28");
  EXPECT_EQ(hdfsPread(fs_, file, 60 * K, buf.data(), 2), -1);
  EXPECT_EQ(file.Write("lost"), -1);
  EXPECT_EQ(errno, ENOSPC);
  EXPECT_EQ(hdfsTell(fs_, file), static_cast<tOffset>(60 * K));
  EXPECT_EQ(file.Close(), -1);
  EXPECT_EQ(errno, ENOSPC);
}

TEST_F(Stream, AWriteErrorIsForTheStreamsThatWereOpenToWrite) {
  Make(0);
  const TestFile reader(fs_, path_, O_RDONLY);
  TestFile writer(fs_, path_, O_WRONLY | O_APPEND), idle(fs_, path_, O_WRONLY | O_APPEND);
  Inject(FileWriteMCProc, {.status = ENOSPC});
  EXPECT_EQ(writer.Write("lost"), 4);
  EXPECT_EQ(hdfsFlush(fs_, writer), -1);
  EXPECT_EQ(reader.Read(9), "");
  EXPECT_EQ(TestFile(fs_, path_, O_WRONLY | O_APPEND).Write("kept"), 4);
  EXPECT_EQ(reader.Read(9), "kept");
  for (TestFile* const file : {&writer, &idle}) {
    for (int i = 0; i < 2; ++i) EXPECT_EQ(file->Write("no more"), -1);
    EXPECT_EQ(hdfsFlush(fs_, *file), -1);
    EXPECT_EQ(file->Close(), -1);
    EXPECT_EQ(errno, ENOSPC);
  }
  EXPECT_EQ(files_.Read(path_), "kept");
}

// While such a write waited, others would append behind its bytes, and leave a hole for them.
TEST_F(Stream, AWriteAfterAnErrorFailsAtOnce) {
  Make(0);
  TestFile refused(fs_, path_, O_WRONLY | O_APPEND);
  Inject(FileWriteMCProc, {.status = ENOSPC});
  EXPECT_EQ(refused.Write("lost"), 4);
  EXPECT_EQ(hdfsFlush(fs_, refused), -1);
  Heal();
  const TestFile other(fs_, path_, O_WRONLY | O_APPEND);
  EXPECT_EQ(other.Write("kept"), 4);
  Inject(FileWriteMCProc, {.delayMillis = Fault::Long});
  auto write = std::async(std::launch::async, [&] { return refused.Write("no more"); });
  EXPECT_EQ(write.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  for (int i = 0; i < Servers; ++i) cluster_.server(i).EndDelays();
  EXPECT_EQ(write.get(), -1);
  Heal();
  EXPECT_EQ(refused.Close(), -1);
}

TEST_F(Stream, LendsWhatTheCacheHas) {
  const std::string bytes = Make(9 * M, 64 * K);
  SetMaxReadAheadSessions(1);
  const auto stream = OpenMounted(), withoutSession = OpenMounted();
  EXPECT_EQ(stream->cachePages(), 17);
  EXPECT_EQ(withoutSession->cachePages(), 65);
  withoutSession->returnSession();
  EXPECT_FALSE(TakeReadAheadSession());
  stream->returnSession();

  Loan loan(M), none(M), own(M);
  EXPECT_EQ(stream->readvll(100, M, &loan.lent), 17 * 8192 - 100);
  EXPECT_TRUE(loan.lent.cutShort);
  EXPECT_EQ(stream->readvll(M, M, &none.lent), 0);
  EXPECT_TRUE(none.lent.cutShort);
  stream->readAhead(M, 2 * M - 1, 256 * K);
  std::string copy(M, 0);
  EXPECT_EQ(stream->readll(copy.data(), 5, M), static_cast<int64_t>(M));
  EXPECT_TRUE(copy == bytes.substr(5, M));
  EXPECT_EQ(stream->preadvll(8 * M + 100, M, &own.lent), static_cast<int64_t>(M - 100));
  EXPECT_TRUE(own.Bytes() == bytes.substr(8 * M + 100));
  own.GiveBack(*stream, /*pread=*/true);
  EXPECT_TRUE(loan.Bytes() == bytes.substr(100, 17 * 8192 - 100));
  loan.GiveBack(*stream);

  stream->seek(9 * M - 10);
  EXPECT_EQ(stream->readv(M, &loan.lent), 10);
  EXPECT_FALSE(loan.lent.cutShort);
  EXPECT_EQ(loan.Bytes(), bytes.substr(9 * M - 10));
  EXPECT_EQ(stream->position(), 9 * M);
  loan.GiveBack(*stream);
}

TEST_F(Stream, AMountsPolicyReadsAheadUnderItsLock) {
  const std::string bytes = Make(9 * M);
  SetMaxReadAheadSessions(1);
  const auto stream = OpenMounted();
  stream->returnSession();
  static std::atomic<int> locked, unlocked;
  stream->RAFuseLockCb = [](uint64_t) { ++locked; };
  stream->RAFuseUnlockCb = [](uint64_t) { ++unlocked; };
  std::string got(4 * M, 0);
  for (uint64_t at = 0; at < got.size(); at += 128 * K) {
    EXPECT_FALSE(stream->updateReadAhead(at, 128 * K));
    stream->readll(&got[at], at, 128 * K);
  }
  EXPECT_EQ(stream->closeFile(false), 0);
  EXPECT_TRUE(got == bytes.substr(0, 4 * M));
  EXPECT_EQ(std::pair(+locked, +unlocked), std::pair(8, 8));
  EXPECT_EQ(stream->readll(got.data(), 0, 1), -EBADF);
}

TEST_F(Stream, ADirectOneHasNoCacheAndNoBuffer) {
  Make(0);
  const auto stream = OpenMounted({.type = READ_WRITE_STREAM, .mounted = true, .direct = true});
  char text[] = "abcdef";
  const iovec iov[] = {{text, 2}, {text + 3, 3}};
  EXPECT_EQ(stream->writev(false, iov, 2, 0, 5), 5);
  EXPECT_EQ(files_.Read(path_), "abdef");
  files_.Write(path_, 0, "X");
  EXPECT_EQ(stream->readll(text, 0, 6), 5);
  EXPECT_STREQ(text, "Xbdeff");
  fs_->clnt->itab_->Invalidate(fid_, /*force=*/true);
  EXPECT_EQ(stream->write(false, text, 0, 1), -EBADF);
  EXPECT_EQ(stream->flushBuffers(), EBADF);
}

TEST_F(Stream, ACloseWaitsForCallsAndReadAhead) {
  const std::string bytes = Make(9 * M);
  for (const bool ahead : {false, true}) {
    const auto stream = OpenMounted({});
    std::string got(100, 0);
    const auto delayed = [&] {
      Inject(FileReadMCProc, {.delayMillis = Fault::Long});
      const int before = Calls(FileReadMCProc);
      auto read = std::async(std::launch::async, [&] {
        if (ahead) stream->readAhead(0, 8 * K - 1, 8 * K);
        return ahead ? 100 : stream->readll(got.data(), 0, 100);
      });
      while (Calls(FileReadMCProc) == before) std::this_thread::yield();
      return read;
    };
    auto read = delayed();
    if (ahead) read.wait();
    auto close = std::async(std::launch::async, [&] { return stream->closeFile(true); });
    while (stream->flushBuffers() != EBADF) std::this_thread::yield();
    EXPECT_EQ(close.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    Heal();
    while (close.wait_for(std::chrono::milliseconds(1)) == std::future_status::timeout) {
      for (int i = 0; i < Servers; ++i) cluster_.server(i).EndDelays();
    }
    EXPECT_EQ(read.get(), 100);
    EXPECT_TRUE(ahead || got == bytes.substr(0, 100));
  }
}

void OnThreads(int count, const std::function<void(int)>& work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

TEST_F(Stream, RecordsOfEightThreadsArriveOnce) {
  constexpr int Threads = 8, Each = 300, Size = 501;
  const auto record = [](int number) { return RandomText(Size, number + 1); };
  std::multiset<std::string> expected, got;
  for (int i = 0; i < Threads * Each; ++i) expected.insert(record(i));

  const TestFile file(fs_, path_, O_RDWR, 128 * K);
  OnThreads(Threads, [&](int thread) {
    for (int i = 0; i < Each; ++i) EXPECT_EQ(file.Write(record(thread * Each + i)), Size);
  });
  hdfsSeek(fs_, file, 0);
  std::mutex mutex;
  OnThreads(Threads, [&](int) {
    for (std::string bytes; (bytes = file.Read(Size)).size() == Size;) {
      std::lock_guard<std::mutex> hold(mutex);
      got.insert(bytes);
    }
  });
  EXPECT_TRUE(got == expected);
}

TEST_F(Stream, AppendsThroughManyStreamsAllArrive) {
  constexpr int Threads = 4, Each = 200, Size = 60;
  Make(0);
  OnThreads(Threads, [&](int thread) {
    const TestFile kept(fs_, path_, O_WRONLY | O_APPEND);
    const std::string record(Size, 'a' + thread);
    for (int i = 0; i < Each; ++i) {
      EXPECT_EQ(kept.Write(record), Size);
      EXPECT_EQ(TestFile(fs_, path_, O_WRONLY | O_APPEND).Write(record), Size);
    }
  });
  const std::string bytes = files_.Read(path_);
  for (int i = 0; i < Threads; ++i) EXPECT_EQ(std::ranges::count(bytes, 'a' + i), 2 * Each * Size);
}

TEST_F(Stream, OnlyAppendsMoveWhereOthersAppend) {
  Make(0);
  const TestFile one(fs_, path_, O_WRONLY | O_APPEND), other(fs_, path_, O_WRONLY | O_APPEND);
  EXPECT_EQ(one.Write("first,"), 6);
  EXPECT_EQ(other.Write("second,"), 7);
  EXPECT_EQ(one.Write("third"), 5);
  hdfsSeek(fs_, one, 0);
  EXPECT_EQ(one.Write("FIRST"), 5);
  EXPECT_EQ(hdfsFlush(fs_, one), 0);
  EXPECT_EQ(files_.Read(path_), "FIRST,second,third");

  TestFile(fs_, path_, O_WRONLY);  // empties the file
  const TestFile late(fs_, path_, O_WRONLY | O_APPEND);
  EXPECT_EQ(hdfsPwrite(fs_, late, 3, "later", 5), 5);
  EXPECT_EQ(late.Write("now"), 3);
  EXPECT_EQ(hdfsFlush(fs_, late), 0);
  EXPECT_EQ(files_.Read(path_), "nowlater");
}

// Several threads read and write through shared streams, and compare what they get with a model of
// each file. A thread holds the file's lock for a whole step, so that file and model change
// together. Read-ahead and write-behind go on in the background.
class Model : public HdfsTest {
 protected:
  using Random = std::mt19937;
  static constexpr uint64_t MaxSize = 1536 * K;

  struct File {
    std::mutex mutex;
    std::string path, bytes;
    uint64_t appendedTo = 0;
    struct Open {
      std::unique_ptr<TestFile> file;
      uint64_t position = 0;
      bool appends = false;
    } streams[3];
  };

  Model() {
    for (int i = 0; i < 3; ++i) cluster_.AddContainer();
    // Only the last file has chunks that are large enough for read-ahead.
    for (const uint64_t chunkSize : {64 * K, 128 * K, 256 * K, 2 * M}) {
      File& file = model_.emplace_back();
      file.path = Path(std::to_string(chunkSize));
      files_.MakeFile(file.path, {}, {.chunkSize = chunkSize});
      for (File::Open& open : file.streams) Reopen(&file, &open, false);
    }
  }
  ~Model() override { configuredLocalIO = true; }

  void Reopen(File* file, File::Open* open, bool truncate) {
    open->file.reset();
    open->file = std::make_unique<TestFile>(fs_, file->path, O_RDWR | (truncate ? 0 : O_APPEND));
    if (truncate) file->bytes.clear();
    open->position = file->bytes.size();
    open->appends = !truncate;
    if (open->appends) file->appendedTo = std::min(file->appendedTo, file->bytes.size());
  }

  void Step(Random& random) {
    File& file = model_[random() % model_.size()];
    std::lock_guard<std::mutex> hold(file.mutex);
    File::Open& open = file.streams[random() % 3];
    const uint64_t length = 1 + random() % (random() % 4 ? 20 * K : 300 * K);
    uint64_t place = random() % MaxSize;
    if (random() % 2) place -= place % (64 * K);
    const auto slice = [&](uint64_t at) {
      return file.bytes.substr(std::min(at, file.bytes.size()), length);
    };
    const auto write = [&](uint64_t at) {
      const std::string bytes = RandomText(length, random());
      file.bytes.resize(std::max(file.bytes.size(), at + length));
      file.bytes.replace(at, length, bytes);
      return bytes;
    };
    const int kind = random() % 42;
    if (kind >= 40) {
      if (random() % 2) world_.clock.Advance(3000);  // longer than attributes are cached
      int count = 1;
      hdfsFileInfo* const info = kind == 40 ? hdfsGetPathInfo(fs_, file.path.c_str())
                                            : hdfsListDirectory(fs_, dir_.c_str(), &count);
      ASSERT_TRUE(info) << errno;
      const auto size = std::find_if(info, info + count, [&](const hdfsFileInfo& each) {
                          return file.path == each.mName;
                        })->mSize;
      hdfsFreeFileInfo(info, count);
      ASSERT_EQ(size, std::ssize(file.bytes)) << file.path;
    } else if (kind < 14) {
      ASSERT_TRUE(open.file->Read(length) == slice(open.position))
          << file.path << " at " << open.position;
      open.position += slice(open.position).size();
    } else if (kind < 18) {
      std::string got(length, '?');
      got.resize(std::max(0, hdfsPread(fs_, *open.file, place, got.data(), length)));
      ASSERT_TRUE(got == slice(place)) << file.path << " at " << place;
    } else if (kind < 24 && open.position < MaxSize) {
      if (open.appends) {
        open.position = std::max(open.position, file.appendedTo);
        file.appendedTo = open.position + length;
      }
      ASSERT_EQ(open.file->Write(write(open.position)), static_cast<tSize>(length));
      open.position += length;
    } else if (kind < 28) {
      ASSERT_GT(hdfsPwrite(fs_, *open.file, place, write(place).data(), length), 0);
    } else if (kind < 36) {
      ASSERT_EQ(hdfsSeek(fs_, *open.file, open.position = place), 0);
      open.appends = false;
    } else if (kind < 38) {
      ASSERT_EQ(hdfsFlush(fs_, *open.file), 0);
    } else {
      Reopen(&file, &open, random() % 8 == 0);
    }
    ASSERT_EQ(hdfsTell(fs_, *open.file), static_cast<tOffset>(open.position)) << file.path;
    standin::Soak::Checked();
  }

  void Round(Random& random) {
    configuredLocalIO = random() % 2;
    const uint32_t seed = random();
    const int procedure = random() % 2 ? FileReadMCProc : FileWriteMCProc;
    const int kind = random() % 3, victim = random() % Servers;
    if (kind == 0) Inject(procedure, {.loseReply = true, .hangUp = true});
    if (kind == 1) Inject(procedure, {.times = 3, .delayMillis = static_cast<int>(1 + seed % 20)});
    OnThreads(5, [&](int thread) {
      if (thread == 4) return kind == 2 ? cluster_.KillServer(victim) : void();
      Random own(seed + thread);
      for (int i = 0; i < 25 && !HasFailure(); ++i) Step(own);
    });
    if (kind == 2) cluster_.ReviveServer(victim);
    Heal();
  }

  std::deque<File> model_;
};

TEST_F(Model, EveryReadAndTheEndAgree) {
  Random random(standin::SoakSeed());
  for (standin::Soak soak(15); !HasFailure() && soak.Next();) Round(random);
  for (File& file : model_) {
    for (File::Open& open : file.streams) open.file.reset();
    EXPECT_TRUE(files_.Read(file.path) == file.bytes) << file.path;
  }
}

}  // namespace
}  // namespace vorl::fs
