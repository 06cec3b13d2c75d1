/*
 * Stores log calls as binary entries in one block of memory and turns them into lines of text when
 * they are printed. AllocEntry reserves the next piece, the caller fills it in, and FlushEntry
 * prints it or lets it wait. Waiting entries are printed by DumpLocked, for instance when the
 * memory is full, on a forced flush or before a change of mode. Each entry's line is built in
 * line_ and then handed to output_. Functions whose names end in Locked, and the Append functions,
 * leave the locking to their callers.
 */
#include "fs/common/trace_buffer.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <utility>

#include "fs/common/trace_format.h"
#include "fs/common/trace_tables.h"

namespace vorl::fs {

std::atomic<bool> GTraceSingleThread::debugTraceEnabled_{false};

// A maxstrlen of 100 becomes 96, 5 becomes 8 and 600 becomes 504. The last is 63 words, so four
// slots take 252 of the 255 words that an entry's length can count. When the log file can't be
// opened, the memory and the mode stay as they were.
int GTraceSingleThread::Initialize(uint32_t size, uint8_t mode, bool isFileClient,
                                   const char* logFile, uint32_t maxLogSize, uint32_t maxstrlen) {
  // One flag for the whole process: starting one buffer clears it for the others too.
  debugTraceEnabled_ = false;
  takeLocks = isFileClient;
  const auto lock = Lock();
  // A slot is made of whole words, and four of them fit an entry.
  maxstrlen_bytes_ = std::clamp(maxstrlen / 8 * 8, 8u, MaxSlotBytes);
  if (const int err = output_.Open(logFile, maxLogSize, useStdOut)) return err;
  memory_ = {};
  memory_.size = std::max(size, MinBufferSize);
  mode_ = mode;
  return 0;
}

// Copies the struct but not its strings, which have to live as long as this object may print them.
void GTraceSingleThread::SetHeader(const Header& header) {
  const auto lock = Lock();
  header_ = std::make_unique<Header>(header);
}

// Without takeLocks the result owns no mutex, and nothing here keeps threads apart.
std::unique_lock<std::mutex> GTraceSingleThread::Lock() {
  return takeLocks ? std::unique_lock(traceMtx_) : std::unique_lock<std::mutex>();
}

GTraceSingleThread::Entry* GTraceSingleThread::AllocEntry(uint8_t words, uint8_t** data) {
  auto lock = Lock();
  if (!memory_.bytes) {
    memory_.bytes.reset(new (std::nothrow) uint8_t[memory_.size]);
    if (!memory_.bytes) {
      fprintf(stderr, "ERROR Failed to allocate %u for trace buffer\n", memory_.size);
      return nullptr;
    }
  }
  const uint32_t size = sizeof(Entry) + 8 * words;
  // With 1024 bytes and entries of two words (48 + 16 = 64 bytes), 15 fit: the 16th would end at
  // 1024, which already counts as full.
  if (memory_.current + size >= memory_.size) {
    DumpLocked(/*flush=*/true);
    if (size >= memory_.size) return nullptr;
  }
  // The caller has to set the other fields, and length to the same number of words, or Read will
  // take this entry for the end of the buffer.
  Entry* entry = new (&memory_.bytes[memory_.current]) Entry;
  entry->prevEntry = memory_.prev;
  memory_.prev = memory_.current;
  memory_.current += size;
  entry->nextEntry = memory_.current;
  *data = reinterpret_cast<uint8_t*>(entry + 1);
  // The mutex stays locked, and FlushEntry adopts it on the same thread. After a null result there
  // is nothing to adopt, so FlushEntry must not be called then.
  lock.release();
  return entry;
}

void GTraceSingleThread::FlushEntry(Entry* entry, bool forceFlush) {
  auto lock =
      takeLocks ? std::unique_lock(traceMtx_, std::adopt_lock) : std::unique_lock<std::mutex>();
  if (mode_ == Immediate || mode_ == ImmediateShort) {
    PrintNewEntryLocked({*entry, reinterpret_cast<const uint8_t*>(entry + 1)});
    if (forceFlush) output_.Flush();
  } else if (forceFlush) {
    DumpLocked(/*flush=*/true);
  }
}

void GTraceSingleThread::Dump(bool lock, bool flush) {
  const auto hold = lock ? Lock() : std::unique_lock<std::mutex>();
  DumpLocked(flush);
}

// In the immediate modes the entries were printed as they came, so here they are just dropped.
// Otherwise oldMemory_ goes first, as its entries are older.
void GTraceSingleThread::DumpLocked(bool flush) {
  const bool printed = mode_ == Immediate || mode_ == ImmediateShort;
  if (!printed) {
    PrintMemoryLocked(oldMemory_);
    PrintMemoryLocked(memory_);
  }
  oldMemory_ = {};
  memory_.current = 0;
  memory_.prev = 0;
  if (flush || printed) output_.Flush();
}

void GTraceSingleThread::PrintMemoryLocked(const Memory& memory) {
  Record record;
  // Ends at the first entry that Read refuses; one that it accepts is at least 48 bytes long, so
  // the walk always moves on.
  for (uint32_t at = 0; memory.Read(at, &record); at = record.entry.nextEntry) {
    WriteFullLineLocked(record, reinterpret_cast<const char*>(record.entry.fmt));
  }
}

void GTraceSingleThread::PrintNewEntryLocked(const Record& record) {
  const std::string_view format = reinterpret_cast<const char*>(record.entry.fmt);
  if (record.entry.type == TracePattern::Preformatted) {
    line_.clear();
  } else if (mode_ == Immediate) {
    return WriteFullLineLocked(record, format);
  } else {
    line_.clear();
    AppendShortPrefix(record.entry);
  }
  AppendMessage(record, format);
  WriteLineLocked();
}

bool GTraceSingleThread::Memory::Read(uint32_t offset, Record* record) const {
  if (offset > current || current - offset < sizeof(Entry)) return false;
  memcpy(&record->entry, &bytes[offset], sizeof(Entry));
  record->data = &bytes[offset + sizeof(Entry)];
  // An entry at 64 with two words has to end at 64 + 48 + 16 = 128, and its nextEntry has to say
  // so.
  const uint64_t end = offset + sizeof(Entry) + 8 * record->entry.length;
  return end <= current && record->entry.nextEntry == end;
}

void GTraceSingleThread::WriteFullLineLocked(const Record& record, std::string_view format) {
  const Entry& entry = record.entry;
  line_.clear();
  // FormatTime has to run first, since both the prefix and the header use the text it makes. A
  // full file is therefore changed only when that text changes.
  if (FormatTime(entry.seconds, entry.microseconds) && output_.IsLogFileReachedLimit() &&
      output_.RotateLog()) {
    AppendHeader();
  }
  AppendFullPrefix(entry);
  AppendMessage(record, format);
  WriteLineLocked();
}

void GTraceSingleThread::WriteLineLocked() {
  line_ += '\n';
  output_.Write(line_);
}

void GTraceSingleThread::AppendMessage(const Record& record, std::string_view format) {
  AppendTraceMessage(&line_, format,
                     {record.entry.type, record.data, record.entry.length, maxstrlen_bytes_});
}

void GTraceSingleThread::AppendFullPrefix(const Entry& entry) {
  line_ += prevTimeBuffer_;
  line_ += ' ';
  AppendTraceLevel(&line_, entry.level);
  line_ += ' ';
  if (header_ && header_->custmsg) {
    line_ += header_->custmsg;
  } else {
    AppendTraceModule(&line_, entry.module);
  }
  line_ += ' ';
  AppendSource(entry.source);
  if (entry.module < TraceModule::Count) ModuleInfo[entry.module].printID(&line_, entry.userDefID);
}

void GTraceSingleThread::AppendShortPrefix(const Entry& entry) {
  if (entry.seconds != prevShortTime_) {
    prevShortTime_ = entry.seconds;
    const tm local = GetLocalTime(entry.seconds);
    char text[32];
    snprintf(text, sizeof text, "%02d:%02d:%02d ", local.tm_hour, local.tm_min, local.tm_sec);
    line_ += text;
  }
  AppendSource(entry.source);
}

void GTraceSingleThread::AppendSource(const SourceInfo& source) {
  AppendTraceFile(&line_, source.fileId);
  line_ += ':';
  line_ += std::to_string(source.lineNo);
  line_ += ' ';
}

void GTraceSingleThread::AppendHeader() {
  if (!header_) return;
  const Header& h = *header_;
  char text[1024];
  snprintf(text, sizeof text, "%s Program: %s on Host: %s IP: %u.%u.%u.%u, Port: %u, PID: %u\n",
           prevTimeBuffer_.c_str(), h.program ? h.program : "NULL",
           h.hostname ? h.hostname : "NULL", h.ip >> 24, h.ip >> 16 & 255, h.ip >> 8 & 255,
           h.ip & 255, h.port, h.pid);
  line_ += text;
}

// True when the text is a new one.
bool GTraceSingleThread::FormatTime(int64_t seconds, int64_t microseconds) {
  // In units of 100 microseconds: 81000 becomes 810.
  const timeval time = {seconds, microseconds / 100};
  if (time.tv_sec == prevTime_.tv_sec && time.tv_usec == prevTime_.tv_usec) return false;
  prevTime_ = time;
  const tm local = GetLocalTime(seconds);
  char text[64];
  snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d,%04ld", local.tm_year + 1900,
           local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
           time.tv_usec);
  prevTimeBuffer_ = text;
  return true;
}

// Asks the system once an hour; the rest of the hour is arithmetic.
tm GTraceSingleThread::GetLocalTime(time_t seconds) {
  // A time before the kept hour wraps to a huge number and so asks the system too. For 09:41:27,
  // past becomes 41 * 60 + 27 = 2487; ten seconds later it is 2497, which gives 41:37 without a
  // call.
  uint64_t past = static_cast<uint64_t>(seconds) - previousLocalHourVal_;
  if (past > 3599) {
    previousHour_ = {};
    localtime_r(&seconds, &previousHour_);
    past = previousHour_.tm_min * 60 + previousHour_.tm_sec;
    previousLocalHourVal_ = static_cast<uint64_t>(seconds) - past;
  }
  tm local = previousHour_;
  local.tm_min = past / 60;
  local.tm_sec = past % 60;
  return local;
}

void GTraceSingleThread::SetMode(uint8_t mode) {
  const auto lock = Lock();
  if (mode == mode_) return;
  // Must come before the change: DumpLocked goes by mode_ to decide whether the entries still need
  // printing.
  DumpLocked(/*flush=*/true);
  mode_ = mode;
}

int GTraceSingleThread::Resize(uint32_t size) {
  if (size < MinBufferSize) return EINVAL;
  const auto lock = Lock();
  if (size == memory_.size) return 0;
  // Allocated before anything is changed, so that a failure leaves the buffer as it was.
  std::unique_ptr<uint8_t[]> bytes(new (std::nothrow) uint8_t[size]);
  if (!bytes) {
    fprintf(stderr, "ERROR Failed to allocate new buffer of size %u while resizing\n", size);
    return ENOMEM;
  }
  // Only one old buffer is kept, and nothing may get lost.
  if (oldMemory_.bytes) DumpLocked(/*flush=*/false);
  oldMemory_ = std::exchange(memory_, Memory{std::move(bytes), size});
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
