#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <functional>
#include <vector>

// The table that a benchmark prints: this library, its peer, the ratio.
//
//   int main(int argc, char** argv) {
//     vorl::bench::Table table(argc, argv, "memory");
//     table.Row("arena, 100 requests", "M/s", 100 / 1e6, Ours, Theirs);
//   }
//
// Ours and Theirs do one piece of work each. Both run in turns, several times,
// so that a busy moment of the machine hits both; the best time of each counts.
namespace vorl::bench {

// Keeps a result from being optimised away.
template <class T>
inline void Keep(T const& value) {
  asm volatile("" : : "r,m"(value) : "memory");
}

class Table {
 public:
  Table(int argc, char** argv, const char* title)
      : instant_(argc > 1 && strcmp(argv[1], "--instant") == 0) {
    if (instant_) {
      printf("%s, for an instant\n", title);
    } else {
      printf("%-44s %14s %14s %7s\n", title, "this library", "peer or limit", "ratio");
    }
  }

  // With --instant everything runs once, just to show that it runs.
  bool instant() const { return instant_; }

  // Measures both sides and prints a row. `amount` says how much one piece of work handles, in
  // millions if `unit` is "M/s".
  void Row(const char* what, const char* unit, double amount, const std::function<void()>& ours,
           const std::function<void()>& theirs) {
    const int rounds = instant_ ? 1 : 9;
    const int64_t ourRepeats = Repeats(ours), theirRepeats = Repeats(theirs);
    double best[2] = {1e99, 1e99};
    for (int i = 0; i < rounds; ++i) {
      best[0] = std::min(best[0], Seconds(ours, ourRepeats) / ourRepeats);
      best[1] = std::min(best[1], Seconds(theirs, theirRepeats) / theirRepeats);
    }
    Print(what, unit, amount / best[0], amount / best[1]);
  }

  // Prints two figures that the benchmark has measured without Row(). Larger ones are better.
  void Print(const char* what, const char* unit, double ours, double theirs) {
    if (instant_) {
      printf("  runs: %s\n", what);  // the figures of a single run mean nothing
    } else {
      printf("%-44s %9.4g %-4s %9.4g %-4s %6.2fx\n", what, ours, unit, theirs, unit, ours / theirs);
    }
    fflush(stdout);
  }

  // Prints a limit, and how much of it is used.
  void Limit(const char* what, const char* unit, double used, double limit) {
    if (instant_) return Print(what, unit, used, limit);
    printf("%-44s %9.4g %-4s %9.4g %-4s %7s\n", what, used, unit, limit, unit,
           used <= limit ? "within" : "BEYOND");
    fflush(stdout);
  }

 private:
  static double Seconds(const std::function<void()>& work, int64_t repeats) {
    const auto start = std::chrono::steady_clock::now();
    for (int64_t i = 0; i < repeats; ++i) work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  }

  // Returns how many repeats take 30 ms.
  int64_t Repeats(const std::function<void()>& work) const {
    if (instant_) return 1;
    for (int64_t repeats = 1;; repeats *= 2) {
      const double seconds = Seconds(work, repeats);
      if (seconds > 0.015) return std::max<int64_t>(1, repeats * 0.03 / seconds);
    }
  }

  const bool instant_;
};

}  // namespace vorl::bench
