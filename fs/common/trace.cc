#include "fs/common/trace.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "fs/common/clock.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

void PutString(const StringRef& string, uint8_t* slot, size_t slotBytes) {
  const StringRef text = string.data_ ? string : StringRef("(nil)");
  const size_t size = std::min<size_t>(text.size_, slotBytes - 1);
  memcpy(slot, text.data_, size);
  memset(slot + size, 0, slotBytes - size);
}

}  // namespace

constinit std::atomic<GTrace*> GT{nullptr};
constinit GTrace::Threshold GTrace::traceLevel[256];

GTrace::GTrace() {
  for (Threshold& threshold : traceLevel) threshold.level = TraceLevel::FATAL;
  for (int module = 0; module < TraceModule::Count; ++module) {
    SetModuleLevel(module, DefaultLevel);
  }
}

GTrace::~GTrace() = default;

void GTrace::SetModuleLevel(uint8_t module, uint8_t level) {
  if (module >= TraceModule::Count || level > DefaultLevel) return;
  traceLevel[module].level = level == DefaultLevel ? ModuleInfo[module].defaultLevel : level;
}

int GTrace::Initialize(uint32_t size, uint8_t mode, bool isFileClient, const char* logFile,
                       uint32_t maxLogSize, uint8_t thrCount, uint8_t iid, uint32_t maxstrlen) {
  if (iid >= MaxInstances) return EINVAL;
  thrCount_ = std::max<uint8_t>(thrCount, 1);
  if (thrCount_ == 1) {
    return gtSingleObj.Initialize(size, mode, isFileClient, logFile, maxLogSize, maxstrlen);
  }
  owned_[iid] = std::make_unique<GTraceSingleThread[]>(thrCount_);
  GTArray[iid] = owned_[iid].get();
  for (int i = 0; i < thrCount_; ++i) {
    const std::string name = logFile ? std::string(logFile) + "-" + std::to_string(i) : "";
    const int err = GTArray[iid][i].Initialize(
        size, mode, isFileClient, logFile ? name.c_str() : nullptr, maxLogSize, maxstrlen);
    if (err) return err;
  }
  return 0;
}

GTraceSingleThread* GTrace::GetMyGT() {
  if (thrCount_ == 1) return GTArray[0];
  GTraceSingleThread* buffers = MyInstanceId() < MaxInstances ? GTArray[MyInstanceId()] : nullptr;
  if (!buffers) buffers = GTArray[0];
  return &buffers[MyCpuQid() < thrCount_ ? MyCpuQid() : 0];
}

void GTrace::Record(const Origin& origin, std::span<const StringRef> strings,
                    std::span<const uint64_t> numbers) {
  GTraceSingleThread* buffer = GetMyGT();
  const size_t slotBytes = buffer->maxstrlen_bytes();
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
  memcpy(data, numbers.data(), numbers.size_bytes());
  buffer->FlushEntry(entry, origin.level == TraceLevel::FATAL);
}

int InitGT(GTrace* gt, const char* logFile, uint32_t maxstrlen) {
  static std::mutex mtx;
  std::lock_guard<std::mutex> hold(mtx);
  if (GT) return 0;
  if (!gt) {
    auto started = std::make_unique<GTrace>();
    const int err = started->Initialize(2 << 20, GTraceSingleThread::Buffered,
                                        /*isFileClient=*/true, logFile, /*maxLogSize=*/1024,
                                        /*thrCount=*/1, /*iid=*/0, maxstrlen);
    if (err) {
      fprintf(stderr, "Failed to initialize trace buffer error: %s(%d)\n", STRERROR(err), err);
      return err;
    }
    GTraceSingleThread::Header header;
    header.program = "fileclient";
    header.startTime = Clock::Get().WallTime();
    for (GTraceSingleThread& buffer : started->Buffers()) buffer.SetHeader(header);
    gt = started.release();
  }
  GT = gt;
  return 0;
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
