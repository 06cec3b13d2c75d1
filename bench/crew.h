/*
 * Keeps a fixed set of threads and runs one callable on all of them per round; the barrier counts
 * the caller too, so each round has one meeting to start and one to finish.
 */
#pragma once

#include <barrier>
#include <functional>
#include <thread>
#include <utility>
#include <vector>

namespace vorl::bench {

// Threads that do a piece of work together, as often as they are told.
class Crew {
 public:
  explicit Crew(int count) : together_(count + 1) {
    for (int i = 0; i < count; ++i) {
      threads_.emplace_back([this, i] {
        for (together_.arrive_and_wait(); work_; together_.arrive_and_wait()) {
          work_(i);
          together_.arrive_and_wait();
        }
      });
    }
  }
  ~Crew() {
    // An empty function at the starting meeting ends every loop; without that meeting the threads
    // would wait forever and join would hang.
    work_ = nullptr;
    together_.arrive_and_wait();
    for (std::thread& thread : threads_) thread.join();
  }

  void Do(std::function<void(int)> work) {
    work_ = std::move(work);
    together_.arrive_and_wait();
    together_.arrive_and_wait();
  }

 private:
  std::barrier<> together_;
  std::function<void(int)> work_;
  std::vector<std::thread> threads_;
};

}  // namespace vorl::bench
