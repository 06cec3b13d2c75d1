#include "fs/common/trace/trace_buffer.h"

#include <algorithm>
#include <cerrno>
#include <new>
#include <utility>

#include "fs/common/standard_streams.h"
#include "fs/common/trace/trace_format.h"

namespace vorl::fs {
namespace {

// Of an entry made in this process.
const char* FormatOf(const TraceEntry& entry) {
  return reinterpret_cast<const char*>(entry.fmt);
}

}  // namespace

std::atomic<bool> GTraceSingleThread::debugTraceEnabled_{false};

int GTraceSingleThread::Initialize(uint32_t size, uint8_t mode, bool isFileClient,
                                   const char* logFile, uint32_t maxLogSize, uint32_t maxstrlen) {
  debugTraceEnabled_ = false;
  takeLocks = isFileClient;
  const auto lock = Lock();
  maxstrlen_bytes_ = std::clamp(maxstrlen / 8 * 8, 8u, MaxSlotBytes);
  printer_ = {};
  printer_.SetSlotBytes(maxstrlen_bytes_);
  if (const int err = output_.Open(logFile, maxLogSize, useStdOut)) return err;
  memory_ = {};
  oldMemory_ = {};
  memory_.size = std::max(size, MinBufferSize);
  mode_ = mode;
  return 0;
}

void GTraceSingleThread::SetHeader(const Header& header) {
  const auto lock = Lock();
  printer_.SetHeader(header);
}

std::unique_lock<std::mutex> GTraceSingleThread::Lock() {
  return takeLocks ? std::unique_lock(traceMtx_) : std::unique_lock<std::mutex>();
}

GTraceSingleThread::Entry* GTraceSingleThread::AllocEntry(uint8_t words, uint8_t** data) {
  auto lock = Lock();
  if (!memory_.bytes) {
    memory_.bytes.reset(new (std::nothrow) uint8_t[memory_.size]);
    if (!memory_.bytes) {
      TellHost("ERROR Failed to allocate %u for trace buffer\n", memory_.size);
      return nullptr;
    }
  }
  const uint32_t size = sizeof(Entry) + 8 * words;
  if (memory_.current + size >= memory_.size) {
    DumpLocked(/*flush=*/true);
    if (size >= memory_.size) return nullptr;
  }
  Entry* entry = new (&memory_.bytes[memory_.current]) Entry;
  entry->prevEntry = memory_.prev;
  memory_.prev = memory_.current;
  memory_.current += size;
  entry->nextEntry = memory_.current;
  *data = reinterpret_cast<uint8_t*>(entry + 1);
  lock.release();
  return entry;
}

void GTraceSingleThread::FlushEntry(Entry* entry, bool forceFlush) {
  const auto lock =
      takeLocks ? std::unique_lock(traceMtx_, std::adopt_lock) : std::unique_lock<std::mutex>();
  used_.store(true, std::memory_order_relaxed);
  if (EntriesArePrintedAtOnce()) {
    WriteNewEntryLocked(*entry);
    if (forceFlush) output_.Flush();
  } else if (forceFlush) {
    DumpLocked(/*flush=*/true);
  }
}

void GTraceSingleThread::WriteNewEntryLocked(const Entry& entry) {
  const uint8_t* data = reinterpret_cast<const uint8_t*>(&entry + 1);
  const bool bare = entry.type == TracePattern::Preformatted;
  if (mode_ == Immediate && !bare) return WriteFullLineLocked(entry, data, FormatOf(entry));
  line_.clear();
  if (bare) {
    printer_.PrintMessage(&line_, entry, data, FormatOf(entry));
  } else {
    printer_.PrintShortEntry(&line_, entry, data, FormatOf(entry));
  }
  output_.Write(line_);
}

void GTraceSingleThread::WriteFullLineLocked(const Entry& entry, const uint8_t* data,
                                             const char* format) {
  line_.clear();
  const bool newTime = printer_.FormatTime(entry.seconds, entry.microseconds);
  if (newTime && output_.IsLogFileReachedLimit() && output_.RotateLog()) {
    printer_.PrintHeader(&line_, /*formatTime=*/false);
  }
  printer_.PrintEntry(&line_, entry, data, format);
  output_.Write(line_);
}

void GTraceSingleThread::Dump(bool lock, bool flush) {
  const auto hold = lock ? Lock() : std::unique_lock<std::mutex>();
  DumpLocked(flush);
}

void GTraceSingleThread::DumpLocked(bool flush) {
  if (!EntriesArePrintedAtOnce()) {
    WriteMemoryLocked(oldMemory_);
    WriteMemoryLocked(memory_);
  }
  oldMemory_ = {};
  memory_.current = memory_.prev = memory_.lastEntry = 0;
  memory_.saved = false;
  if (!flush && !EntriesArePrintedAtOnce()) return;
  output_.Flush();
  used_.store(false, std::memory_order_relaxed);
}

void GTraceSingleThread::WriteMemoryLocked(const TraceMemory& memory) {
  Entry entry;
  const uint8_t* data;
  for (uint32_t at = 0; memory.Read(at, memory.current, &entry, &data); at = entry.nextEntry) {
    WriteFullLineLocked(entry, data, memory.saved ? nullptr : FormatOf(entry));
  }
}

int GTraceSingleThread::Print(char* buffer, int length) {
  if (length <= 0) return 0;
  const auto lock = Lock();
  const size_t room = length;
  std::string text;
  printer_.PrintHeader(&text, /*formatTime=*/true);
  for (const TraceMemory* memory : {&memory_, &oldMemory_}) {
    PrintChain(*memory, memory->prev, room, &text);
    if (memory->lastEntry != 0) PrintChain(*memory, memory->lastEntry, room, &text);
  }
  const size_t copied = std::min(text.size(), room - 1);
  memcpy(buffer, text.data(), copied);
  buffer[copied] = '\0';
  return copied < text.size() ? length : copied;
}

// From the entry at `newest` back to the one at 0.
void GTraceSingleThread::PrintChain(const TraceMemory& memory, uint32_t newest, size_t room,
                                    std::string* out) {
  Entry entry;
  const uint8_t* data;
  // A saved chain of older entries may lie behind the used part.
  const uint32_t limit = memory.saved ? memory.size : memory.current;
  for (uint32_t at = newest; out->size() < room && memory.Read(at, limit, &entry, &data);
       at = entry.prevEntry) {
    printer_.FormatTime(entry.seconds, entry.microseconds);
    printer_.PrintEntry(out, entry, data, memory.saved ? nullptr : FormatOf(entry));
    if (entry.prevEntry >= at) return;
  }
}

void GTraceSingleThread::SetMode(uint8_t mode) {
  const auto lock = Lock();
  if (mode == mode_) return;
  DumpLocked(/*flush=*/true);
  mode_ = mode;
}

int GTraceSingleThread::Resize(uint32_t size) {
  if (size < MinBufferSize) return EINVAL;
  const auto lock = Lock();
  if (size == memory_.size) return 0;
  std::unique_ptr<uint8_t[]> bytes(new (std::nothrow) uint8_t[size]);
  if (!bytes) {
    TellHost("ERROR Failed to allocate new buffer of size %u while resizing\n", size);
    return ENOMEM;
  }
  // Only one old buffer is kept, and no entry may get lost.
  if (oldMemory_.bytes) DumpLocked(/*flush=*/false);
  oldMemory_ = std::exchange(memory_, TraceMemory{std::move(bytes), size});
  output_.Write("****** Resizing trace buffer new size is " + std::to_string(size) + " bytes.\n");
  output_.Flush();
  return 0;
}

void GTraceSingleThread::SetFile(FILE* stream, bool changePerms) {
  const auto lock = Lock();
  output_.SetFile(stream, changePerms);
}

void GTraceSingleThread::FlushOutput() {
  const auto lock = Lock();
  output_.Flush();
}

}  // namespace vorl::fs
