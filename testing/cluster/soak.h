#pragma once

#include <malloc.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <vector>

// Returns the bytes on a sanitizer's own heap. Null in a program without a sanitizer.
extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

// How long the model tests run, on which random numbers, and what they print for scripts/soak.
namespace vorl::fs::standin {

inline int NumberFromEnvironment(const char* name, int otherwise) {
  const char* text = getenv(name);
  return text ? atoi(text) : otherwise;
}
inline unsigned SoakSeed() {
  return NumberFromEnvironment("VORL_SOAK_SEED", 1);
}
inline int SoakFaults(int usually) {
  return NumberFromEnvironment("VORL_SOAK_FAULTS", usually);
}
// True in a long run of scripts/soak. Only then may a model complain that something takes long: a
// busy machine must fail no other test.
inline bool IsSoak() {
  return SoakFaults(0) > 0;
}

// One run of a model:
//
//   for (Soak soak(40); !HasFailure() && soak.Next();) {
//     ... at least one fault, and Soak::Checked() for what is held against the model ...
//   }
//
// Under scripts/soak it ends with a line that says how many faults and checks there were, and one
// for each of threads, descriptors and heap that has grown.
class Soak {
 public:
  // Whether the model's memory levels off, or grows because the model or its stand-in keeps all
  // that was written.
  enum Memory { Levels, Grows };

  explicit Soak(int usually, Memory memory = Levels)
      : faults_(SoakFaults(usually)), memory_(memory) {
    checked_ = 0;
  }
  ~Soak() {
    if (!getenv("VORL_SOAK_FAULTS")) return;
    printf("soak: %d faults, %lu checked\n", done_, checked_.load());
    if (samples_.size() < Samples) return;
    Compare(0, "threads", 8);
    Compare(1, "descriptors", 8);
    if (memory_ == Levels) Compare(2, "KiB of heap", 16 << 10);
  }
  Soak(const Soak&) = delete;

  // Whether another fault is due.
  bool Next() {
    if (done_ == faults_) return false;
    if (faults_ >= LongRun && done_ % (faults_ / Samples) == 0) {
      samples_.push_back({Count("/proc/self/task"), Count("/proc/self/fd"), HeapBytes() >> 10});
    }
    ++done_;
    return true;
  }
  // Counts operations that were held against the model. Any thread may call this.
  static void Checked(uint64_t operations = 1) {
    checked_.fetch_add(operations, std::memory_order_relaxed);
  }

 private:
  static constexpr int Samples = 20, LongRun = 400;
  using Sample = std::array<uint64_t, 3>;

  static uint64_t Count(const char* directory) {
    return std::distance(std::filesystem::directory_iterator(directory), {});
  }
  static uint64_t HeapBytes() {
    if (__sanitizer_get_current_allocated_bytes) return __sanitizer_get_current_allocated_bytes();
    return mallinfo2().uordblks + mallinfo2().hblkhd;
  }

  // Threads, descriptors and heap come and go with the work. They have grown if all samples of the
  // last quarter are above the highest one of the first half.
  void Compare(int which, const char* unit, uint64_t slack) const {
    const auto less = [which](const Sample& a, const Sample& b) { return a[which] < b[which]; };
    const auto first = samples_.begin(), end = samples_.end();
    const uint64_t warm = (*std::max_element(first, first + Samples / 2, less))[which];
    const uint64_t last = (*std::min_element(end - Samples / 4, end, less))[which];
    if (last > warm + slack) printf("soak: grew from %lu to %lu %s\n", warm, last, unit);
  }

  // Relaxed: a stronger order between the threads would hide their races from the sanitizer.
  static inline std::atomic<uint64_t> checked_;
  const int faults_;
  const Memory memory_;
  int done_ = 0;
  std::vector<Sample> samples_;
};

}  // namespace vorl::fs::standin
