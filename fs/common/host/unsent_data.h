#pragma once

#include <atomic>

namespace vorl::fs {

// Counts what holds data that the cluster's servers don't have yet. If anything does when the
// process ends, one line on standard error tells the user that it may be lost.
//
// That is looked at after the program's exit handlers and static objects, which may still close
// what they have open. A forked child tells nothing, for its parent still sends.
class UnsentData {
 public:
  enum Kind { Files, Tables, Streams };

  // Call this when a holder gets its first unsent bytes, and with `false` once it has none left.
  static void Note(Kind kind, bool hasSome) {
    holders_[kind].fetch_add(hasSome ? 1 : -1, std::memory_order_relaxed);
  }

  static int NumHolders(Kind kind) { return holders_[kind]; }

 private:
  friend struct UnsentDataReport;

  static inline constinit std::atomic<int> holders_[3]{};
};

}  // namespace vorl::fs
