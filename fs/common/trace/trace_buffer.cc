/*
 * Keeps log lines as binary entries in memory and makes them into text only when a thread prints
 * them. A log call reserves its entry with AllocEntry, which leaves traceMtx_ locked, fills in the
 * data words, and ends with FlushEntry, which unlocks. Whoever prints holds a Turn, while PrintNew
 * alternates between TakeEntry, which copies one entry under the mutex, and WriteTaken, which
 * formats and writes the copy without it. A Turn locks the mutex itself, so it must be taken
 * before Lock(), never by a thread that already holds it.
 */
#include "fs/common/trace/trace_buffer.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <new>
#include <utility>

#include "fs/common/host/call_frame.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace_format.h"

namespace vorl::fs {
namespace {

// The format of an entry that was made in this process.
const char* FormatOf(const TraceEntry& entry) {
  // An entry stores the address of its format, not the text, so callers pass null instead for
  // memory that another process saved.
  return reinterpret_cast<const char*>(entry.fmt);
}

}  // namespace

std::atomic<bool> GTraceSingleThread::debugTraceEnabled_{false};

// While this object lives, only its thread may print. Converts to false if
// another thread didn't finish in time.
//
// Nor can its thread be cancelled: the system would unwind the stack as for an exception, and the
// functions that record a line are noexcept.
class GTraceSingleThread::Turn {
 public:
  enum Patience {
    Forever,
    ASecond,  // or not at all, if another thread has just waited in vain
  };

  Turn(GTraceSingleThread* buffer, Patience patience) : buffer_(*buffer) {
    // Without locks there is nobody to wait for, and has_ keeps its initial true.
    if (!buffer_.takeLocks) return;
    std::unique_lock<std::mutex> lock(buffer_.traceMtx_);
    const auto isFree = [this] { return !buffer_.isPrinting_; };
    if (patience == Forever) {
      buffer_.printed_.wait(lock, isFree);
    } else {
      // Even with a wait of 0 the condition is checked once, so a turn that has become free is
      // still taken.
      const std::chrono::seconds wait(buffer_.isLate_ ? 0 : 1);
      buffer_.isLate_ = !buffer_.printed_.wait_for(lock, wait, isFree);
      has_ = !buffer_.isLate_;
    }
    // After a wait in vain the flag is already true, so this changes nothing, and the thread that
    // is printing clears it later.
    buffer_.isPrinting_ = true;
  }
  ~Turn() {
    // A thread that got no turn must not clear the flag, which belongs to the one still printing.
    if (!has_ || !buffer_.takeLocks) return;
    {
      std::lock_guard<std::mutex> hold(buffer_.traceMtx_);
      buffer_.isPrinting_ = buffer_.isLate_ = false;
    }
    buffer_.printed_.notify_all();
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  explicit operator bool() const { return has_; }

 private:
  // Declared first, so it is in force before the constructor waits and ends only after the
  // destructor has given up the turn.
  const NoCancellation untilItIsOver_;
  GTraceSingleThread& buffer_;
  bool has_ = true;
};

int GTraceSingleThread::Initialize(uint32_t size, uint8_t mode, bool isFileClient,
                                   const char* logFile, uint32_t maxLogSize, uint32_t maxstrlen) {
  debugTraceEnabled_ = false;
  // Must be set before the Turn below, which reads it to decide whether to lock.
  takeLocks = isFileClient;
  const Turn turn(this, Turn::Forever);
  // Rounds down to a multiple of 8 and then limits the result: 63 gives 56, 5 gives 0 and so 8,
  // and 1000 gives 504.
  maxstrlen_bytes_ = std::clamp(maxstrlen / 8 * 8, 8u, MaxSlotBytes);
  printer_ = {};
  printer_.SetSlotBytes(maxstrlen_bytes_);
  if (const int err = output_.Open(logFile, maxLogSize, useStdOut)) return err;
  const auto lock = Lock();
  // Only the size is set here. The first AllocEntry allocates the bytes, so a buffer that is never
  // used costs no memory.
  memory_ = {};
  oldMemory_ = {};
  memory_.size = std::max(size, MinBufferSize);
  mode_ = mode;
  return 0;
}

void GTraceSingleThread::SetHeader(const Header& header) {
  const Turn turn(this, Turn::Forever);
  printer_.SetHeader(header);
}

std::unique_lock<std::mutex> GTraceSingleThread::Lock() {
  return takeLocks ? std::unique_lock(traceMtx_) : std::unique_lock<std::mutex>();
}

GTraceSingleThread::Entry* GTraceSingleThread::AllocEntry(uint8_t words, uint8_t** data) {
  const uint32_t size = sizeof(Entry) + 8 * words;
  // Each round drops its lock before Dump runs, for Dump locks the mutex itself. Even after a
  // failed Dump there is one more try, since another thread may have emptied the buffer meanwhile.
  for (bool isPrinted = true;; isPrinted = Dump(/*lock=*/true, /*flush=*/true)) {
    auto lock = Lock();
    if (!memory_.bytes) memory_.bytes.reset(new (std::nothrow) uint8_t[memory_.size]);
    if (!memory_.bytes) break;
    if (memory_.current + size < memory_.size) {
      Entry* entry = new (&memory_.bytes[memory_.current]) Entry;
      // The first entry gets 0, its own offset, and PrintChain recognises the end of the chain by
      // that.
      entry->prevEntry = memory_.prev;
      memory_.prev = memory_.current;
      memory_.current += size;
      entry->nextEntry = memory_.current;
      *data = reinterpret_cast<uint8_t*>(entry + 1);
      // Gives up ownership without unlocking: the mutex stays locked until FlushEntry unlocks it
      // by hand.
      lock.release();
      return entry;
    }
    if (memory_.current == 0) return nullptr;  // the entry is larger than the buffer
    if (!isPrinted) {
      ++dropped_;
      return nullptr;
    }
  }
  TellHost("ERROR Failed to allocate %u for trace buffer\n", memory_.size);
  return nullptr;
}

void GTraceSingleThread::FlushEntry(Entry*, bool forceFlush) {
  used_.store(true, std::memory_order_relaxed);
  // Read before the unlock, because mode_ is guarded by the mutex.
  const bool isPrintedAtOnce = mode_ == Immediate || mode_ == ImmediateShort;
  if (takeLocks) traceMtx_.unlock();
  if (!isPrintedAtOnce) {
    if (forceFlush) Dump(/*lock=*/true, /*flush=*/true);
  } else if (const Turn turn(this, Turn::ASecond); turn) {
    // The entries stay in memory after printing, so Print can still show them. The space is reused
    // once a Dump empties the buffer.
    PrintNew(/*startsAnew=*/false);
    if (forceFlush) output_.Flush();
  }
}

bool GTraceSingleThread::Dump(bool /*lock*/, bool flush) {
  const Turn turn(this, Turn::ASecond);
  return turn && PrintNew(/*startsAnew=*/true) && (!flush || output_.Flush());
}

void GTraceSingleThread::DumpAtExit(bool hasFailed) {
  const Turn turn(this, Turn::ASecond);
  if (!turn || output_.IsHostStream()) return;
  if (hasFailed || output_.IsLogFile()) PrintNew(/*startsAnew=*/true);
  output_.Flush();
}

bool GTraceSingleThread::PrintNew(bool startsAnew) {
  try {
    while (output_.TakesMore()) {
      if (!TakeEntry(startsAnew)) return true;
      WriteTaken();
    }
  } catch (const std::bad_alloc&) {
    // The process is short of memory. It must not end because of its log.
  }
  return false;
}

// Copies the oldest entry that hasn't been printed into taken_. If there is
// none, answers false, and with `startsAnew` empties the buffer.
bool GTraceSingleThread::TakeEntry(bool startsAnew) {
  const auto lock = Lock();
  // The old memory comes first because its entries were recorded before the resize.
  for (TraceMemory* memory : {&oldMemory_, &memory_}) {
    const uint8_t* data;
    if (!memory->Read(memory->printed, memory->current, &taken_.entry, &data)) continue;
    memory->printed = taken_.entry.nextEntry;
    memcpy(taken_.data, data, 8 * taken_.entry.length);
    taken_.format = memory->saved ? nullptr : FormatOf(taken_.entry);
    // Copied under the lock, so that WriteTaken needn't read mode_ without it.
    taken_.mode = mode_;
    return true;
  }
  if (const uint64_t dropped = std::exchange(dropped_, 0)) {
    output_.Write("(" + std::to_string(dropped) + " lines dropped)\n");
  }
  if (!startsAnew) return false;
  // Nothing was left to print, and the lock has been held since that check, so no new entry can be
  // wiped out here.
  oldMemory_ = {};
  memory_.current = memory_.printed = memory_.prev = memory_.lastEntry = 0;
  memory_.saved = false;
  used_.store(false, std::memory_order_relaxed);
  return false;
}

void GTraceSingleThread::WriteTaken() {
  const auto& [entry, words, format, mode] = taken_;
  const uint8_t* const data = reinterpret_cast<const uint8_t*>(words);
  const bool isPrintedAtOnce = mode == Immediate || mode == ImmediateShort;
  const bool isBare = isPrintedAtOnce && entry.type == TracePattern::Preformatted;
  line_.clear();
  if (isBare) {
    printer_.PrintMessage(&line_, entry, data, format);
  } else if (mode == ImmediateShort) {
    printer_.PrintShortEntry(&line_, entry, data, format);
  } else {
    const bool newTime = printer_.FormatTime(entry.seconds, entry.microseconds);
    // The size limit is checked only when the formatted time changes. After a rotation the header
    // goes into line_ ahead of the entry, and so opens the new file.
    if (newTime && output_.IsLogFileReachedLimit() && output_.RotateLog()) {
      printer_.PrintHeader(&line_, /*formatTime=*/false);
    }
    printer_.PrintEntry(&line_, entry, data, format);
  }
  output_.Write(line_);
}

int GTraceSingleThread::Print(char* buffer, int length) {
  if (length <= 0) return 0;
  const Turn turn(this, Turn::Forever);
  // Declared after the Turn, so it is released first. The Turn's destructor locks the same mutex.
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
  // With a length of 10, a text of 9 characters fits and gives 9, while one of 25 is cut to 9 and
  // gives 10.
  return copied < text.size() ? length : copied;
}

// Prints the entries from the one at `newest` back to the one at offset 0.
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
    // Offsets must fall at each step, or the loop might not end. A chain at 240, 120 and 0 stops
    // at 0, whose prevEntry is 0 too.
    if (entry.prevEntry >= at) return;
  }
}

void GTraceSingleThread::SetMode(uint8_t mode) {
  if (const auto lock = Lock(); mode == mode_) return;
  const Turn turn(this, Turn::Forever);
  // WriteTaken goes by the mode at the time of printing, so what was recorded under the old mode
  // is printed before the change.
  if (PrintNew(/*startsAnew=*/true)) output_.Flush();
  const auto lock = Lock();
  mode_ = mode;
}

int GTraceSingleThread::Resize(uint32_t size) {
  // Initialize raises a size that is too small, but here 1023 is refused and 1024 accepted.
  if (size < MinBufferSize) return EINVAL;
  const Turn turn(this, Turn::Forever);
  if (const auto lock = Lock(); size == memory_.size) return 0;
  std::unique_ptr<uint8_t[]> bytes(new (std::nothrow) uint8_t[size]);
  if (!bytes) {
    TellHost("ERROR Failed to allocate new buffer of size %u while resizing\n", size);
    return ENOMEM;
  }
  // Only one old buffer is kept.
  if (oldMemory_.bytes) PrintNew(/*startsAnew=*/true);
  {
    const auto lock = Lock();
    // Log calls hold the lock until their entry is complete, so none is still writing into the
    // memory that moves. Its unprinted entries remain readable in oldMemory_.
    oldMemory_ = std::exchange(memory_, TraceMemory{std::move(bytes), size});
  }
  output_.Write("****** Resizing trace buffer new size is " + std::to_string(size) + " bytes.\n");
  output_.Flush();
  return 0;
}

void GTraceSingleThread::SetFile(FILE* stream, bool changePerms) {
  // Waits as long as it takes, so the stream is never exchanged while another thread is writing a
  // line.
  const Turn turn(this, Turn::Forever);
  output_.SetFile(stream, changePerms);
}

void GTraceSingleThread::FlushOutput() {
  if (const Turn turn(this, Turn::ASecond); turn) output_.Flush();
}

}  // namespace vorl::fs
