// Reading a buffer that another process has saved. Nothing in it is trusted.

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "fs/common/trace/trace_buffer.h"

namespace vorl::fs {
namespace {

struct CloseFile {
  void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

// The formats of the process that wrote a buffer, by their addresses there.
class SavedFormats {
 public:
  // Reads `lines` formats from the file. Answers false if it has fewer lines.
  bool Read(const char* name, FILE* file, int lines) {
    char line[512];
    for (int i = 0; i < lines; ++i) {
      if (!fgets(line, sizeof line, file)) {
        printf("ERROR in dumping trace data. Failed to read %d lines instead read %d lines : %s\n",
               lines, i, name);
        return false;
      }
      line[strcspn(line, "\n")] = '\0';
      const char* blank = strchr(line, ' ');
      formats_.push_back({strtoull(line, nullptr, 16),
                          blank ? std::string(blank + 1).substr(0, MaxText) : std::string()});
    }
    return true;
  }

  // Finds the format with this address, or answers null. The search begins at
  // the last format that was found, for lines of one kind often stand together.
  const char* LookupFmtStr(uint64_t key) {
    if (key == 0) return nullptr;  // an empty line has been read as 0
    for (size_t i = 0; i < formats_.size(); ++i) {
      const size_t at = (last_ + i) % formats_.size();
      if (formats_[at].key != key) continue;
      last_ = at;
      return formats_[at].val.c_str();
    }
    return nullptr;
  }

  void DumpFmts() const {
    printf("-------- Format String Dump --------\n");
    for (const Format& format : formats_) {
      printf("%p %s\n", reinterpret_cast<void*>(format.key), format.val.c_str());
    }
  }

 private:
  static constexpr size_t MaxText = 255;

  struct Format {
    uint64_t key;
    std::string val;
  };
  std::vector<Format> formats_;
  size_t last_ = 0;
};

}  // namespace

int GTraceSingleThread::SetBuffer(const char* name, uint32_t size, uint32_t current, uint32_t next,
                                  uint32_t prev, uint32_t lastEntry) {
  if (!name || size == 0 || std::max({current, next, prev, lastEntry}) > size) return EINVAL;
  if (current % alignof(Entry) != 0) return EINVAL;
  const File file(fopen(name, "re"));
  if (!file) {
    printf("ERROR in reading trace data. Invalid file : %s\n", name);
    return EINVAL;
  }
  takeLocks = false;
  TraceMemory memory{std::unique_ptr<uint8_t[]>(new (std::nothrow) uint8_t[size]),
                     size,
                     current,
                     /*printed=*/0,
                     prev,
                     lastEntry,
                     /*saved=*/true};
  if (!memory.bytes) return ENOMEM;
  const size_t bytes = fread(memory.bytes.get(), 1, size, file.get());
  if (bytes < size) {
    printf("ERROR in reading trace data. Failed to read %u bytes. instead read %zu bytes\n", size,
           bytes);
    return EINVAL;
  }
  memory_ = std::move(memory);
  oldMemory_ = {};
  printer_ = {};
  printer_.SetSlotBytes(maxstrlen_bytes_);
  mode_ = Buffered;
  return 0;
}

int GTraceSingleThread::Dump(const char* formatFile, int lines) {
  const File file(formatFile ? fopen(formatFile, "re") : nullptr);
  if (!file) {
    printf("ERROR in dumping trace data. Invalid format string file : %s\n",
           formatFile ? formatFile : "");
    return EINVAL;
  }
  SavedFormats formats;
  if (!formats.Read(formatFile, file.get(), lines)) return EINVAL;

  Entry entry;
  const uint8_t* data;
  for (uint32_t at = 0; at < memory_.current; at = entry.nextEntry) {
    if (!memory_.Read(at, memory_.current, &entry, &data)) {
      printf("ERROR in dumping trace data. Invalid entry at offset %u\n", at);
      fflush(stdout);
      return EINVAL;
    }
    const char* format = formats.LookupFmtStr(entry.fmt);
    if (!format) {
      printf("No fmt string found for %p\n", reinterpret_cast<void*>(entry.fmt));
      formats.DumpFmts();
      break;
    }
    std::string line;
    printer_.FormatTime(entry.seconds, entry.microseconds);
    printer_.PrintEntry(&line, entry, data, format);
    fputs(line.c_str(), stdout);
  }
  fflush(stdout);
  return 0;
}

}  // namespace vorl::fs
