#pragma once

#include <sys/time.h>

#include <cstdint>
#include <ctime>
#include <memory>
#include <string>

#include "fs/common/trace/trace_entry.h"

namespace vorl::fs {

// Turns the entries of one trace buffer into text. Only the thread whose turn
// it is to print uses it.
class TracePrinter {
 public:
  // Says which program on which host has written the log.
  struct Header {
    const char* hostname = nullptr;
    uint32_t ip = 0;  // in host order
    uint32_t port = 0;
    uint32_t pid = 0;
    const char* program = nullptr;
    const char* custmsg = nullptr;  // if set, lines show it in place of the module's name
    timeval startTime = {};
  };

  void SetHeader(const Header& header) { header_ = std::make_unique<Header>(header); }
  void SetSlotBytes(uint32_t slotBytes) { slotBytes_ = slotBytes; }

  // Sets the time that full lines and headers show from now on. Answers whether
  // its text has changed.
  bool FormatTime(int64_t seconds, int64_t microseconds);

  // Appends the header, if one is set. With `formatTime` it shows when the
  // process started, else the time that FormatTime has set.
  void PrintHeader(std::string* out, bool formatTime);

  // These append an entry's line. If `format` is null, the line shows the
  // format's address in place of the message.
  void PrintEntry(std::string* out, const TraceEntry& entry, const uint8_t* data,
                  const char* format) const;
  void PrintShortEntry(std::string* out, const TraceEntry& entry, const uint8_t* data,
                       const char* format);
  void PrintMessage(std::string* out, const TraceEntry& entry, const uint8_t* data,
                    const char* format) const;

 private:
  tm GetLocalTime(time_t seconds);

  std::unique_ptr<Header> header_;
  uint32_t slotBytes_ = 64;

  std::string prevTimeBuffer_;  // the text of prevTime_
  timeval prevTime_ = {0, -1};  // tv_usec holds hundreds of microseconds
  time_t prevShortTime_ = 0;
  uint64_t previousLocalHourVal_ = INT64_MIN;  // an hour that no entry is from
  tm previousHour_ = {};
};

}  // namespace vorl::fs
