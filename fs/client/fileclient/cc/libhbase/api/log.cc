// A program's own lines in the library's log.

#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstring>
#include <ctime>
#include <iterator>

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/local_time.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

namespace {

constexpr int MaxText = 4095;

std::atomic<int> currentLevel{HBASE_LOG_LEVEL_INFO};

// A C program may pass any number as a level. In C++ the enum may not hold all of them, so its
// bytes are copied.
int NumberOf(const HBaseLogLevel& level) {
  int number;
  static_assert(sizeof number == sizeof level);
  memcpy(&number, &level, sizeof number);
  return number;
}

const char* TextOf(int level) {
  constexpr const char* Texts[] = {"FATAL", "ERROR", "WARN ", "INFO ", "DEBUG", "TRACE"};
  return level >= 1 && level <= std::ssize(Texts) ? Texts[level - 1] : "?????";
}

const char* OrNil(const char* text) {
  return text ? text : "(nil)";
}

// The functions below may be the first that a program calls, so the log may not have begun yet.
int StartTraceThatPrintsAtOnce() {
  const int err = InitGT(nullptr, nullptr, 64);
  if (!err) GT.load()->GetMyGT()->SetMode(GTraceSingleThread::Immediate);
  return err;
}

}  // namespace

void vdb_log_set_stream(FILE* stream) {
  InCall([&] {
    const int err = StartTraceThatPrintsAtOnce();
    if (!err) GT.load()->GetMyGT()->SetFile(stream, false);
    return err;
  });
}

int vdb_log_message(const char* line) {
  return InCall([&] {
    const int err = StartTraceThatPrintsAtOnce();
    if (!err) GT.load()->GtraceMessage(OrNil(line));
    return err;
  });
}

void hb_log_message(HBaseLogLevel curLevel, int line, const char* fileName, const char* funcName,
                    const char* message) {
  static const pid_t process = getpid();
  const timeval now = Clock::Get().WallTime();
  tm local = {};
  vorl_localtime_r(now.tv_sec, &local);
  char time[64];
  strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &local);
  char text[MaxText + 1];
  snprintf(text, sizeof text, "%s,%03d %s %d@%s(%s#%d): %s", time,
           static_cast<int>(now.tv_usec / 1000), TextOf(NumberOf(curLevel)), process,
           OrNil(fileName), OrNil(funcName), line, OrNil(message));
  vdb_log_message(text);
}

const char* hb_format_log_message(const char* format, ...) {
  constexpr int Kept = 4085;
  thread_local char text[MaxText + 1];
  va_list arguments;
  va_start(arguments, format);
  const int length = format ? vsnprintf(text, sizeof text, format, arguments) : -1;
  va_end(arguments);
  if (length < 0) text[0] = '\0';
  if (length > MaxText) {
    char trailer[32];
    snprintf(trailer, sizeof trailer, "...(%05d)", length - (Kept + 1));
    memcpy(text + Kept, trailer, MaxText - Kept);
  }
  return text;
}

void hb_log_set_level(HBaseLogLevel level) {
  const int number = NumberOf(level);
  if (number >= HBASE_LOG_LEVEL_INVALID && number <= HBASE_LOG_LEVEL_TRACE) {
    currentLevel = number;
    return;
  }
  // Programs that read the log may look for this file name and line number.
  hb_log_message(HBASE_LOG_LEVEL_ERROR, 229, "log", "hb_log_set_level",
                 hb_format_log_message("Invalid log level: %d", number));
}

HBaseLogLevel hb_log_get_level() {
  return static_cast<HBaseLogLevel>(currentLevel.load());
}
