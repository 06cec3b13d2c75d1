// What a log line costs, beside spdlog. Both write to /dev/null, each through a buffer of 2 MiB. A
// call that finds the buffer full waits until there is room.
#include "fs/common/trace/trace.h"

#include <spdlog/async.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>

#include <atomic>
#include <thread>
#include <vector>

#include "bench/table.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::BenchTrace;
// More than the 8192 places in spdlog's queue, so even a single thread may find it full and have
// to wait.
constexpr int Lines = 10000;

// An atomic, so that each turn of the loop has a load to do.
std::atomic<int> limit{TraceLevel::ERROR};

// The text and the arguments have to match those of peerLine in Main(), or the two sides would
// format different lines.
void OneLine(int i) {
  GTRACE(Client, ERROR, "Write to %s failed, fid %d.%d.%d, err %d", "/user/me/file", 2049, 32, i,
         5);
}

// Starting and joining the threads is part of the measured work on both sides, and so is the call
// through std::function.
void OnThreads(int count, const std::function<void(int)>& work) {
  std::vector<std::thread> threads;
  for (int t = 0; t < count; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < Lines; ++i) work(i);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

int Main(int argc, char** argv) {
  bench::Table table(argc, argv, "trace");
  if (InitGT(nullptr, "/dev/null", 64) != 0) return 1;
  // Has to come before create_async, which would otherwise make a pool with default settings. This
  // one has a single writing thread.
  spdlog::init_thread_pool(8192, 1);
  const auto peer = spdlog::create_async<spdlog::sinks::basic_file_sink_mt>("peer", "/dev/null");
  const auto peerLine = [&](int i) {
    peer->error("Write to {} failed, fid {}.{}.{}, err {}", "/user/me/file", 2049, 32, i, 5);
  };

  table.Row(
      "below the level, or one load and branch", "M/s", Lines / 1e6,
      [] {
        for (int i = 0; i < Lines; ++i) GTRACE(Client, DEBUG, "%d", i);
      },
      [] {
        for (int i = 0; i < Lines; ++i) {
          if (TraceLevel::DEBUG <= limit.load(std::memory_order_relaxed)) [[unlikely]]
            OneLine(i);
        }
      });
  table.Row(
      "recorded, 1 thread, spdlog async", "M/s", Lines / 1e6,
      [] {
        for (int i = 0; i < Lines; ++i) OneLine(i);
      },
      [&] {
        for (int i = 0; i < Lines; ++i) peerLine(i);
      });
  table.Row(
      "recorded, 4 threads, spdlog async", "M/s", 4 * Lines / 1e6, [] { OnThreads(4, OneLine); },
      [&] { OnThreads(4, peerLine); });
  // Lets the pool write what is still queued and end its thread. Nothing may log to the peer after
  // this.
  spdlog::shutdown();
  return 0;
}

}  // namespace
}  // namespace vorl::fs

int main(int argc, char** argv) {
  return vorl::fs::Main(argc, argv);
}
