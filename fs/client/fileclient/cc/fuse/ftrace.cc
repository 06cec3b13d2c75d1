// Writes a daemon's lines into the library's log.

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "fs/client/fileclient/cc/fuse/fuse_api.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/common/clock.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/local_time.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

namespace {

struct Source {
  uint8_t module;
  uint16_t file;
};
// In the order of the daemon's `fileIndex`.
constexpr Source Sources[] = {
    {TraceModule::Fuse, TraceFile::Fuse},
    {TraceModule::Fusell, TraceFile::FuseLl},
    {TraceModule::FuseOps, TraceFile::FuseOpsLl},
    {TraceModule::FuseMonitor, TraceFile::Fusemonitor},
    {TraceModule::FuseIno, TraceFile::Fuseino},
    {TraceModule::NFSExport, TraceFile::Export},
    {TraceModule::NFSHandle, TraceFile::Handle},
    {TraceModule::FuseMain, TraceFile::FuseMain},
    {TraceModule::UniqCache, TraceFile::Uniqcache},
};
constexpr Source OtherSource = Sources[2];

void PrintLine(Source source, uint16_t line, uint8_t level, const char* message) {
  const timeval now = Clock::Get().WallTime();
  tm local = {};
  vorl_localtime_r(now.tv_sec, &local);
  std::string origin;
  AppendTraceLevel(&origin, level);
  AppendTraceModule(&(origin += ' '), source.module);
  AppendTraceFile(&(origin += ' '), source.file);
  TellHost("%04u-%02u-%02u %02u:%02u:%02u,%04lu %s:%u %s\n", local.tm_year + 1900, local.tm_mon + 1,
           local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, now.tv_usec / 100,
           origin.c_str(), line, message);
}

// An entry of the log holds up to four strings, each as long as the trace was started with.
void RecordLine(GTrace* gt, Source source, uint16_t line, uint8_t level, std::string_view text) {
  const size_t each = gt->GetMyGT()->maxstrlen_bytes() - 1;
  const auto piece = [&](size_t k) { return text.substr(k * each, each); };
  const auto record = [&]<class... Pieces>(std::type_identity_t<TraceFormat<Pieces...>> format,
                                           const Pieces&... pieces) {
    gt->Gtrace(source.file, line, source.module, level, GetMyThreadId(), format, pieces...);
  };
  if (text.size() <= each) return record("%s", piece(0));
  if (text.size() <= 2 * each) return record("%s%s", piece(0), piece(1));
  if (text.size() <= 3 * each) return record("%s%s%s", piece(0), piece(1), piece(2));
  record("%s%s%s%s", piece(0), piece(1), piece(2), piece(3));
}

}  // namespace

void fuseLogging(int fileIndex, uint16_t line, uint8_t level, const char* format, ...) {
  const bool known = fileIndex >= 0 && fileIndex < std::ssize(Sources);
  const Source source = known ? Sources[fileIndex] : OtherSource;
  level = std::min<uint8_t>(level, TraceLevel::DEBUG);
  GTrace* const gt = GT;
  if (!format || (gt && !GTrace::Records(source.module, level))) return;

  const int before = errno;  // the daemon may be about to answer with it
  char message[1024] = "";
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  Answer([&] {
    gt ? RecordLine(gt, source, line, level, message) : PrintLine(source, line, level, message);
    return 0;
  });
  errno = before;
}
