#pragma once

#include <stdlib.h>
#include <time.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "fs/common/manual_clock.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {

// For tests of the trace: a folder for its files, and a clock that stands at
// 2024-03-05 09:41:27 UTC.
class TraceTestLog {
 public:
  explicit TraceTestLog(const char* zone = "UTC") {
    setenv("TZ", zone, 1);
    tzset();
    char path[] = "/tmp/trace_test.XXXXXX";
    folder_ = mkdtemp(path);
  }
  ~TraceTestLog() { std::filesystem::remove_all(folder_); }

  std::string path() const { return folder_ + "/log"; }

  std::string Text(const std::string& suffix = "") const {
    std::ostringstream text;
    text << std::ifstream(path() + suffix).rdbuf();
    return text.str();
  }

  // Makes this the log of `trace`, with `buffers` of 4 KiB.
  int Start(GTrace* trace, uint8_t mode, int buffers = 1, bool isFileClient = false) const {
    return trace->Initialize(4096, mode, isFileClient, path().c_str(), 1024, buffers, 0, 64);
  }

  ManualClock clock{1709631687081};

 private:
  std::string folder_;
};

// Logs a line with a fixed file and line number, which stay the same when the
// test is edited.
template <class... Args>
void Say(GTrace* trace, uint8_t level, std::type_identity_t<TraceFormat<Args...>> format,
         const Args&... args) {
  trace->Gtrace(TraceFile::Cidcache, 42, TraceModule::Cidcache, level, 7, format, args...);
}

}  // namespace vorl::fs
