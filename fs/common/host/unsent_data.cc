/*
 * Reports at the end of the process which kinds of data UnsentData still counts, from a destructor
 * function of the library. A fork handler sets the counts to 0 in each child.
 */
#include "fs/common/host/unsent_data.h"

#include <pthread.h>

#include <cstdio>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {

struct UnsentDataReport {
  static void Forget() {
    for (std::atomic<int>& holders : UnsentData::holders_) holders = 0;
  }

  static void Write() {
    constexpr const char* Names[] = {"files", "tables", "streams"};
    // All three names, "files, tables, streams", take 22 characters and the final null.
    char which[32] = "";
    int length = 0;
    for (const UnsentData::Kind kind :
         {UnsentData::Files, UnsentData::Tables, UnsentData::Streams}) {
      // A forked child that notes the end of data counted before the fork gets below 0.
      if (UnsentData::NumHolders(kind) <= 0) continue;
      length += sprintf(which + length, "%s%s", length > 0 ? ", " : "", Names[kind]);
    }
    if (length == 0) return;
    char line[200];
    snprintf(
        line, sizeof line,
        "The program has ended with unsent data, which may be lost, for: %s. Close or flush all "
        "before the end\n",
        which);
    TellHostDirectly(line);
  }
};

namespace {

const int watching = pthread_atfork(nullptr, nullptr, UnsentDataReport::Forget);

[[gnu::destructor]] void TellOfUnsentData() {
  UnsentDataReport::Write();
}

}  // namespace
}  // namespace vorl::fs
