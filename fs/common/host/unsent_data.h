#pragma once

#include <atomic>

namespace vorl::fs {

// Counts the files, tables and streams that have data which the cluster's servers don't have yet.
// If there are any when the process ends, one line on standard error tells the user that the data
// may be lost.
//
// The line is written after the program's exit handlers and the destructors of its static objects,
// for these may still close files. A forked child starts at 0, for its parent still sends the data.
class UnsentData {
 public:
  enum Kind { Files, Tables, Streams };

  // Call this when a file, table or stream gets its first unsent bytes, and with `false` once it
  // has none left.
  static void Note(Kind kind, bool hasSome) {
    holders_[kind].fetch_add(hasSome ? 1 : -1, std::memory_order_relaxed);
  }

  static int NumHolders(Kind kind) { return holders_[kind]; }

 private:
  friend struct UnsentDataReport;

  static inline constinit std::atomic<int> holders_[3]{};
};

}  // namespace vorl::fs
