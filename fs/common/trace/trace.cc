#include "fs/common/trace/trace.h"

#include <pthread.h>
#include <sys/single_threaded.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/host/vorl_host.h"

namespace vorl::fs {
namespace {

constinit std::mutex startMtx;
// The levels that the host has set before the trace started. A new trace begins with the default
// levels, and then InitGT sets these. Guarded by startMtx.
constinit std::optional<uint8_t> earlyLevels[TraceModule::Count];

void TakeHostsLevel(uint8_t module, uint8_t level) {
  if (level == TraceLevel::DEBUG) GTraceSingleThread::debugTraceEnabled_ = true;
  GTrace::SetModuleLevel(module, level);
}

void PutString(const StringRef& string, uint8_t* slot, size_t slotBytes) {
  const StringRef text = string.data_ ? string : StringRef("(nil)");
  const size_t size = std::min<size_t>(text.size_, slotBytes - 1);
  memcpy(slot, text.data_, size);
  memset(slot + size, 0, slotBytes - size);
}

}  // namespace

constinit std::atomic<GTrace*> GT{nullptr};
constinit GTrace::Threshold GTrace::traceLevel[256];

namespace {

// The trace that InitGT has made itself, until its last lines are printed. The host may have
// destroyed a trace of its own when the process exits.
constinit std::atomic<GTrace*> unfinished{nullptr};

void PrintLastLines(int exitStatus, void*) {
  if (GTrace* const trace = unfinished.exchange(nullptr)) trace->PrintAtExit(exitStatus);
}

// The process calls this function after all others that are to run when it exits, if it loads this
// library at its start. If one of the host's functions ends the process by _exit, that is too late.
// So InitGT registers the function once more.
const int registered = on_exit(PrintLastLines, nullptr);

// False in a child that was forked while its parent had other threads: one of them may have held
// the lock of on_exit(), which then stays locked in the child.
constinit bool mayRegister = true;

// A forked child stops using its parent's trace: the parent prints the lines in it, and a thread
// that the child doesn't have may hold any of its locks. This is registered when the library is
// loaded, for the process may be forked just as it starts its trace.
const int watching = pthread_atfork(nullptr, nullptr, [] {
  GT = unfinished = nullptr;
  mayRegister &= __libc_single_threaded;
  std::construct_at(&startMtx);
});

}  // namespace

GTrace::GTrace() {
  for (Threshold& threshold : traceLevel) threshold.level = TraceLevel::FATAL;
  for (int module = 0; module < TraceModule::Count; ++module) {
    SetModuleLevel(module, DefaultLevel);
  }
}

GTrace::~GTrace() {
  if (!flusher_.joinable()) return;
  {
    std::lock_guard<std::mutex> hold(shutdownMtx_);
    shutdown_ = true;
  }
  shutdownCond_.notify_one();
  flusher_.join();
}

void GTrace::SetModuleLevel(uint8_t module, uint8_t level) {
  if (module >= TraceModule::Count || level > DefaultLevel) return;
  traceLevel[module].level = level == DefaultLevel ? ModuleInfo[module].defaultLevel : level;
}

void GTrace::SetTraceLevel(int module, int level, void (*callback)(void*, int), void* argument) {
  ::SetTraceLevel(module, level, callback, argument);
}

int GTrace::Initialize(uint32_t size, uint8_t mode, bool isFileClient, const char* logFile,
                       uint32_t maxLogSize, uint8_t thrCount, uint8_t iid, uint32_t maxstrlen) {
  if (iid >= MaxInstances) return EINVAL;
  const bool single = thrCount <= 1;
  if (!single) {
    owned_[iid] = std::make_unique<GTraceSingleThread[]>(thrCount);
    GTArray[iid] = {owned_[iid].get(), thrCount};
  }
  int index = 0;
  for (GTraceSingleThread& buffer : GTArray[single ? 0 : iid]) {
    std::string name = logFile ? logFile : "";
    if (!single) name += "-" + std::to_string(index++);
    const int err = buffer.Initialize(size, mode, isFileClient, logFile ? name.c_str() : nullptr,
                                      maxLogSize, maxstrlen);
    if (err) return err;
  }
  if (!isFileClient || flusher_.joinable()) return 0;
  control_.Create();
  return StartBackgroundThread([this] { FlusherThread(); }, &flusher_);
}

void GTrace::FlusherThread() {
  constexpr auto Interval = std::chrono::seconds(60);
  std::unique_lock<std::mutex> lock(shutdownMtx_);
  const auto ends = [this] { return shutdown_ || exitStatus_; };
  // This doesn't wait through Clock: with a test's clock the loop would never sleep.
  while (!shutdownCond_.wait_for(lock, Interval, ends)) {
    lock.unlock();
    control_.Serve();
    Flush();
    lock.lock();
  }
  const std::optional<int> exitStatus = exitStatus_;
  lock.unlock();
  control_.Serve();
  for (GTraceSingleThread& buffer : Buffers()) {
    exitStatus ? buffer.DumpAtExit(*exitStatus != 0) : void(buffer.Dump(true, true));
  }
  lock.lock();
  hasEnded_ = true;
  shutdownCond_.notify_all();
  // The destructor sets shutdown_ and joins this thread. If the process exits without that, the
  // thread stays here until the process is gone.
  shutdownCond_.wait(lock, [this] { return shutdown_; });
}

void GTrace::Flush() {
  for (GTraceSingleThread& buffer : Buffers()) buffer.Dump(/*lock=*/true, /*flush=*/true);
}

void GTrace::PrintAtExit(int exitStatus) {
  std::unique_lock<std::mutex> lock(shutdownMtx_);
  exitStatus_ = exitStatus;
  shutdownCond_.notify_all();
  shutdownCond_.wait_for(lock, std::chrono::seconds(1), [this] { return hasEnded_; });
}

GTraceSingleThread* GTrace::GetMyGT() {
  const uint32_t instance = MyInstanceId();
  const bool known = instance < MaxInstances && !GTArray[instance].empty();
  const std::span<GTraceSingleThread> buffers = GTArray[known ? instance : 0];
  return &buffers[MyCpuQid() < buffers.size() ? MyCpuQid() : 0];
}

void GTrace::Record(const Origin& origin, std::span<const StringRef> strings,
                    std::span<const uint64_t> numbers) noexcept {
  GTraceSingleThread* buffer = GetMyGT();
  const size_t slots = origin.pattern == TracePattern::Preformatted ? 4 : 1;
  const size_t slotBytes = slots * buffer->maxstrlen_bytes();
  const uint8_t words = strings.size() * slotBytes / 8 + numbers.size();
  uint8_t* data;
  GTraceSingleThread::Entry* entry = buffer->AllocEntry(words, &data);
  if (!entry) return;
  entry->level = origin.level;
  entry->module = origin.module;
  entry->length = words;
  entry->type = origin.pattern;
  entry->source = origin.source;
  const timeval now = Clock::Get().WallTime();
  entry->seconds = now.tv_sec;
  entry->microseconds = now.tv_usec;
  entry->userDefID = origin.userDefID;
  entry->fmt = reinterpret_cast<uintptr_t>(origin.fmt);
  for (const StringRef& string : strings) {
    PutString(string, data, slotBytes);
    data += slotBytes;
  }
  std::copy(numbers.begin(), numbers.end(), reinterpret_cast<uint64_t*>(data));
  buffer->FlushEntry(entry, origin.level == TraceLevel::FATAL);
}

void GTrace::GtraceMessage(const char* message) {
  const StringRef text(message);
  Record({{}, TraceModule::Global, TraceLevel::INFO, TracePattern::Preformatted, 0, "%s"},
         {&text, 1}, {});
}

int InitGT(GTrace* gt, const char* logFile, uint32_t maxstrlen) {
  std::lock_guard<std::mutex> hold(startMtx);
  if (GT) return 0;
  if (!gt) {
    auto started = std::make_unique<GTrace>();
    const int err = started->Initialize(2 << 20, GTraceSingleThread::Buffered,
                                        /*isFileClient=*/true, logFile, /*maxLogSize=*/1024,
                                        /*thrCount=*/1, /*iid=*/0, maxstrlen);
    if (err) {
      TellHost("Failed to initialize trace buffer error: %s(%d)\n", STRERROR(err), err);
      return err;
    }
    GTraceSingleThread::Header header;
    header.program = "fileclient";
    header.startTime = Clock::Get().WallTime();
    for (GTraceSingleThread& buffer : started->Buffers()) buffer.SetHeader(header);
    unfinished = gt = started.release();
    if (mayRegister) on_exit(PrintLastLines, nullptr);
  }
  for (int module = 0; module < TraceModule::Count; ++module) {
    if (earlyLevels[module]) TakeHostsLevel(module, *earlyLevels[module]);
  }
  GT = gt;
  return 0;
}

void GetTracingInfo(void*, void (*callback)(void* argument, int result), void* argument) {
  callback(argument, 0);
}

char* DumpPrintableString(const char* source, size_t length, char* destination,
                          size_t destinationSize) {
  if (destinationSize == 0) return destination;
  if (!source || length == 0) {
    snprintf(destination, destinationSize, "(nil)");
    return destination;
  }
  char* out = destination;
  const char* const end = destination + destinationSize - 1;  // room for the terminator
  for (size_t i = 0; i < length; ++i) {
    const uint8_t byte = source[i];
    const bool plain = isprint(byte) && byte != '\\';
    if (end - out < (plain ? 1 : 4)) break;
    if (plain) {
      *out++ = byte;
    } else {
      *out++ = '\\';
      *out++ = 'x';
      *out++ = "0123456789abcdef"[byte >> 4];
      *out++ = "0123456789abcdef"[byte & 15];
    }
  }
  *out = '\0';
  return destination;
}

}  // namespace vorl::fs

void SetTraceLevel(int module, int level, void (*callback)(void*, int), void* argument) {
  using namespace vorl::fs;
  TellHost("SetTrace(%d, %d)", module, level);
  const bool exists =
      module >= 0 && module < TraceModule::Count && level >= 0 && level < TraceLevel::Count;
  if (exists) {
    std::lock_guard<std::mutex> hold(startMtx);
    if (!GT) earlyLevels[module] = level;
    TakeHostsLevel(module, level);
  }
  if (callback) callback(argument, exists ? 0 : -EINVAL);
}
