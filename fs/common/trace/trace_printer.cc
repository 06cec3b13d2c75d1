/*
 * Appends the text of trace entries to a string of the caller. Full lines and headers show the
 * time text that FormatTime made last, not the entry's own time, so FormatTime has to be called
 * before them. Short lines keep track of their time themselves. Both kinds of line end in
 * PrintMessage, which adds the newline, and both kinds of time come from the same cached local
 * hour.
 */
#include "fs/common/trace/trace_printer.h"

#include <cstdio>

#include "fs/common/local_time.h"
#include "fs/common/trace/trace_format.h"
#include "fs/common/trace/trace_tables.h"

namespace vorl::fs {
namespace {

void AppendSource(std::string* out, const TraceEntry::SourceInfo& source) {
  AppendTraceFile(out, source.fileId);
  *out += ':';
  *out += std::to_string(source.lineNo);
  *out += ' ';
}

}  // namespace

void TracePrinter::PrintEntry(std::string* out, const TraceEntry& entry, const uint8_t* data,
                              const char* format) const {
  *out += prevTimeBuffer_;
  *out += ' ';
  AppendTraceLevel(out, entry.level);
  *out += ' ';
  if (header_ && header_->custmsg) {
    *out += header_->custmsg;
  } else {
    AppendTraceModule(out, entry.module);
  }
  *out += ' ';
  AppendSource(out, entry.source);
  // The check keeps a module number of Count or more from being used as an index. Such a line just
  // has no ID.
  if (entry.module < TraceModule::Count) ModuleInfo[entry.module].printID(out, entry.userDefID);
  PrintMessage(out, entry, data, format);
}

void TracePrinter::PrintShortEntry(std::string* out, const TraceEntry& entry, const uint8_t* data,
                                   const char* format) {
  // Only the first of several short lines from the same second shows the time: entries of seconds
  // 100, 100 and 101 give a time, none, and a time.
  if (entry.seconds != prevShortTime_) {
    prevShortTime_ = entry.seconds;
    const tm local = GetLocalTime(entry.seconds);
    char text[40];
    snprintf(text, sizeof text, "%02d:%02d:%02d ", local.tm_hour, local.tm_min, local.tm_sec);
    *out += text;
  }
  AppendSource(out, entry.source);
  PrintMessage(out, entry, data, format);
}

void TracePrinter::PrintMessage(std::string* out, const TraceEntry& entry, const uint8_t* data,
                                const char* format) const {
  if (format) {
    // An entry's type is its pattern, and its length counts words of 8 bytes, not bytes.
    AppendTraceMessage(out, format, {entry.type, data, entry.length, slotBytes_});
  } else {
    char address[20];
    snprintf(address, sizeof address, "%p", reinterpret_cast<void*>(entry.fmt));
    *out += address;
  }
  *out += '\n';
}

void TracePrinter::PrintHeader(std::string* out, bool formatTime) {
  if (!header_) return;
  const Header& h = *header_;
  // This replaces the time for full lines as well, until FormatTime is called again.
  if (formatTime) FormatTime(h.startTime.tv_sec, h.startTime.tv_usec);
  char address[48];
  snprintf(address, sizeof address, " IP: %u.%u.%u.%u, Port: %u, PID: %u\n", h.ip >> 24,
           h.ip >> 16 & 255, h.ip >> 8 & 255, h.ip & 255, h.port, h.pid);
  *out += prevTimeBuffer_;
  *out += " Program: ";
  *out += h.program ? h.program : "NULL";
  *out += " on Host: ";
  *out += h.hostname ? h.hostname : "NULL";
  *out += address;
}

bool TracePrinter::FormatTime(int64_t seconds, int64_t microseconds) {
  // 123456 microseconds become 1234 and are shown as ",1234". Times that differ by less than this
  // unit shows keep the old text.
  const timeval time = {seconds, microseconds / 100};
  if (time.tv_sec == prevTime_.tv_sec && time.tv_usec == prevTime_.tv_usec) return false;
  prevTime_ = time;
  const tm local = GetLocalTime(seconds);
  char text[100];
  snprintf(text, sizeof text, "%04u-%02u-%02u %02u:%02u:%02u,%04lu", local.tm_year + 1900u,
           local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
           time.tv_usec);
  prevTimeBuffer_ = text;
  return true;
}

// Asks the C library for the local time once an hour, and computes the minutes
// and seconds itself.
tm TracePrinter::GetLocalTime(time_t seconds) {
  // The difference is unsigned, so a time before the cached hour wraps to a huge value, and the
  // one comparison catches it too.
  uint64_t past = seconds - previousLocalHourVal_;
  if (past > 3599) {
    previousHour_ = {};
    vorl_localtime_r(seconds, &previousHour_);
    // At 10:20:05 past is 1205, and the hour began that many seconds earlier. An entry 100 seconds
    // later gives 1305, which is minute 21 and second 45 of the cached hour.
    past = previousHour_.tm_min * 60 + previousHour_.tm_sec;
    previousLocalHourVal_ = seconds - past;
  }
  tm local = previousHour_;
  local.tm_min = past / 60;
  local.tm_sec = past % 60;
  return local;
}

}  // namespace vorl::fs
