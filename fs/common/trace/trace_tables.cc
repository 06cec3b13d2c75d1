/*
 * Turns the numbers stored in log entries into text. The tables for modules and files are expanded
 * from the row lists in the header, so they agree with its constants. The Append functions check a
 * number against its table and fall back to its digits, and the PrintID functions, reached through
 * ModuleInfo, unpack a caller's id.
 */
#include "fs/common/trace/trace_tables.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace vorl::fs {
namespace {

// Indexed by level, so the order must be that of the enum.
constexpr const char* LevelInfo[TraceLevel::Count] = {"FATAL", "ERROR", "WARN", "INFO", "DEBUG"};

// Indexed by file number and filled at compile time. Numbers without a row stay null.
constexpr auto FileIdInfo = [] {
  std::array<const char*, TraceFile::Total + 1> paths = {};
// A number above Total would write past the array, which a constant expression doesn't allow, so
// it fails to compile.
#define ROW(number, name, path) paths[number] = path;
  VORL_TRACE_FILES(ROW)
#undef ROW
  return paths;
}();

// Each row becomes +1, which makes the sum the number of rows.
#define ROW(number, name, path) +1
constexpr int NamedFiles = 0 VORL_TRACE_FILES(ROW);
#undef ROW
// Two rows with one number would fill one slot, leaving fewer paths than rows. The enum alone
// would accept them.
static_assert(FileIdInfo.size() - std::count(FileIdInfo.begin(), FileIdInfo.end(), nullptr) ==
                  NamedFiles,
              "two source files have one number");

void AppendName(std::string* out, const char* name, unsigned number) {
  if (name) {
    *out += name;
  } else {
    *out += std::to_string(number);
  }
}

template <class... Args>
void AppendText(std::string* out, const char* format, Args... args) {
  char text[64];
  snprintf(text, sizeof text, format, args...);
  *out += text;
}

// Index 0 is the lowest byte. The index must be 0 to 7, for a shift by 64 bits is undefined.
unsigned Byte(uint64_t number, int index) {
  return number >> 8 * index & 255;
}

}  // namespace

const moduleInfo ModuleInfo[TraceModule::Count] = {
#define ROW(name, level, printId) {#name, TraceLevel::level, printId},
    VORL_TRACE_MODULES(ROW)
#undef ROW
};

void AppendTraceLevel(std::string* out, uint8_t level) {
  AppendName(out, level < TraceLevel::Count ? LevelInfo[level] : nullptr, level);
}

void AppendTraceModule(std::string* out, uint8_t module) {
  AppendName(out, module < TraceModule::Count ? ModuleInfo[module].name : nullptr, module);
}

void AppendTraceFile(std::string* out, uint16_t fileId) {
  AppendName(out, fileId < FileIdInfo.size() ? FileIdInfo[fileId] : nullptr, fileId);
}

void FCPrintID(std::string* out, uint64_t id) {
  *out += "Thread: ";
  *out += std::to_string(static_cast<int64_t>(id));
  *out += ' ';
}

void KEFSPrintID(std::string* out, uint64_t id) {
  // The shift binds before the comparison: the top two bits must be 01.
  if (id >> 62 != 1) return;
  AppendText(out, "%u.%u.%u.%u:%u ", Byte(id, 3), Byte(id, 2), Byte(id, 1), Byte(id, 0),
             static_cast<uint16_t>(id >> 32));
}

void NFSPrintID(std::string* out, uint64_t id) {
  // The # flag writes 0x before a number, but a zero is printed as plain 0.
  AppendText(out, "%d.%d.%d.%d[%#lx] ", Byte(id, 7), Byte(id, 6), Byte(id, 5), Byte(id, 4),
             id & 0xffffffff);
}

}  // namespace vorl::fs
