#include "fs/client/fileclient/cc/location/unreachableradas.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <mutex>
#include <optional>
#include <string_view>

#include "fs/common/clock.h"
#include "fs/common/host/log_line.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/take_token.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationUnreachableradas;

constexpr char FileName[] = "unreachableRadas";
constexpr mode_t ForAll = 0777;
constexpr int64_t MaxAgeSeconds = 600;

// Other processes read no more characters of a line than this, and no more servers.
constexpr size_t MaxLineLength = 1023;
constexpr size_t MaxRadas = 12;
constexpr size_t MaxFileLength = 64 << 10;

class Descriptor {
 public:
  explicit Descriptor(int fd) : fd_(KeepOffStandard(fd)) {}
  ~Descriptor() {
    if (fd_ >= 0) close(fd_);
  }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;

  operator int() const { return fd_; }

 private:
  const int fd_;
};

struct Line {
  std::string text;
  std::string name;
  std::vector<uint64_t> radas;
};

bool ParseNumber(std::string_view text, uint32_t max, uint64_t* number) {
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, *number);
  return error == std::errc() && stop == end && *number <= max;
}

bool ParseRada(std::string_view text, uint64_t* rada) {
  uint64_t ip = 0, part;
  for (const char separator : {'.', '.', '.', ':'}) {
    if (!ParseNumber(TakeToken(&text, separator), 255, &part)) return false;
    ip = ip << 8 | part;
  }
  if (!ParseNumber(text, UINT16_MAX, &part)) return false;
  *rada = ip << 32 | part;
  return true;
}

std::optional<Line> ParseLine(std::string_view text) {
  if (text.size() > MaxLineLength) return std::nullopt;
  Line line{std::string(text), std::string(TakeToken(&text, ' ')), {}};
  while (!text.empty()) {
    if (!ParseRada(TakeToken(&text, ' '), &line.radas.emplace_back())) return std::nullopt;
  }
  if (line.name.empty() || line.radas.empty()) return std::nullopt;
  return line;
}

int OpenFolder(const std::string& folder) {
  return open(folder.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

std::vector<Line> ReadLines(int folder) {
  std::vector<Line> lines;
  const Descriptor file(openat(folder, FileName, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (file < 0 || fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) return lines;
  if (status.st_mtim.tv_sec + MaxAgeSeconds < Clock::Get().WallSeconds()) return lines;
  std::string text(MaxFileLength, '\0');
  text.resize(std::max<ssize_t>(0, read(file, text.data(), text.size())));
  text.resize(text.rfind('\n') + 1);  // the last line may be cut
  for (std::string_view rest = text; !rest.empty();) {
    if (auto line = ParseLine(TakeToken(&rest, '\n'))) lines.push_back(std::move(*line));
  }
  return lines;
}

bool IsOf(const Line& line, const std::string& cluster) {
  return strcasecmp(line.name.c_str(), cluster.c_str()) == 0;
}

std::string MakeLine(const std::string& cluster, const std::vector<uint64_t>& radas) {
  std::string line = cluster;
  for (size_t i = 0; i < std::min(radas.size(), MaxRadas); ++i) {
    char rada[32];
    snprintf(rada, sizeof rada, " %d.%d.%d.%d:%d", PEER_ARGS(radas[i]));
    line += rada;
  }
  return line;
}

bool CreateFile(int folder, const std::string& name, const std::string& text) {
  unlinkat(folder, name.c_str(), 0);
  const Descriptor file(
      openat(folder, name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, ForAll));
  if (file < 0) {
    GTRACE(Cidcache, DEBUG, "Persisting failed as temporary file creation failed with err %d",
           errno);
    return false;
  }
  fchmod(file, ForAll);  // whatever the umask says
  if (WriteAll(file, text)) return true;
  GTRACE(Cidcache, DEBUG, "Failed to write active rada information in %s", name);
  return false;
}

// Other processes see the old file or the new one, and nothing in between.
void ReplaceFile(int folder, const std::string& text) {
  const std::string name =
      FileName + ('.' + std::to_string(getuid())) + '.' + std::to_string(getpid());
  if (CreateFile(folder, name, text)) {
    if (renameat(folder, name.c_str(), folder, FileName) == 0) return;
    GTRACE(Cidcache, DEBUG,
           "Could persist the active rada information as rename %s to %s failed with error %d",
           name, FileName, errno);
  }
  unlinkat(folder, name.c_str(), 0);
}

}  // namespace

std::vector<uint64_t> ReadUnreachableRadas(const std::string& folder, const std::string& cluster) {
  const Descriptor opened(OpenFolder(folder));
  for (Line& line : ReadLines(opened)) {
    if (!IsOf(line, cluster)) continue;
    line.radas.resize(std::min(line.radas.size(), MaxRadas));
    return std::move(line.radas);
  }
  return {};
}

void PersistUnreachableRadas(const std::string& folder, const std::string& cluster,
                             const std::vector<uint64_t>& radas) {
  // The threads of a process use the same temporary file, so only one at a time may write it.
  static std::mutex writing;
  std::lock_guard<std::mutex> hold(writing);

  const bool isNew = !radas.empty() && mkdir(folder.c_str(), ForAll) == 0;
  const Descriptor opened(OpenFolder(folder));
  if (isNew) {
    GTRACE(Cidcache, DEBUG, "Could not open file to persist active rada information, creating %s",
           folder);
    fchmod(opened, ForAll);
  }

  std::string former, text;
  for (const Line& line : ReadLines(opened)) {
    former += line.text + '\n';
    if (!IsOf(line, cluster)) text += line.text + '\n';
  }
  if (!radas.empty()) text += MakeLine(cluster, radas) + '\n';
  if (text != former) ReplaceFile(opened, text);
}

}  // namespace vorl::fs
