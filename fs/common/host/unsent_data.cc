#include "fs/common/host/unsent_data.h"

#include <pthread.h>

#include <string>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {

struct UnsentDataReport {
  static void Forget() {
    for (std::atomic<int>& holders : UnsentData::holders_) holders = 0;
  }

  static void Write() {
    constexpr const char* Names[] = {"files", "tables", "streams"};
    std::string which;
    for (const UnsentData::Kind kind :
         {UnsentData::Files, UnsentData::Tables, UnsentData::Streams}) {
      if (UnsentData::NumHolders(kind) <= 0) continue;
      which += (which.empty() ? "" : ", ") + std::string(Names[kind]);
    }
    if (which.empty()) return;
    WriteAll(StandardError(), "The program has ended with unsent data, which may be lost, for: " +
                                  which + ". Close or flush all before the end\n");
  }
};

namespace {

const int watching = pthread_atfork(nullptr, nullptr, UnsentDataReport::Forget);

[[gnu::destructor]] void TellOfUnsentData() {
  UnsentDataReport::Write();
}

}  // namespace
}  // namespace vorl::fs
