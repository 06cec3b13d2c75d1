#include "fs/client/fileclient/cc/location/hostname.h"

#include <errno.h>
#include <stdio.h>
#include <string.h>

#include "fs/common/errors.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/install_root.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationHostname;

// The longest path and the longest name, each with its terminator.
constexpr size_t MaxLength = 256;

// Answers false if there is no line; the reason is in the log.
bool ReadFirstLine(const std::string& path, std::string* line) {
  const FileToRead file = OpenToRead(path);
  if (!file) {
    GTRACE(Cidcache, ERROR, "Open hostname file %s failed: %s (%d) \n", path, STRERROR(errno),
           errno);
    return false;
  }
  char text[MaxLength + 2];  // a name that is one byte too long still fits, with the line's end
  if (!fgets(text, sizeof text, file.get())) {
    if (ferror(file.get())) {
      GTRACE(Cidcache, ERROR, "Read from HostNameFile %s failed: %s (%d)\n", path, STRERROR(errno),
             errno);
    } else {
      GTRACE(Cidcache, ERROR, "HostNameFile %s is empty\n", path);
    }
    return false;
  }
  line->assign(text, strcspn(text, "\n"));
  return true;
}

}  // namespace

int ReadHostname(std::string* hostname) {
  const std::string path = InstallRoot() + "/hostname";
  if (path.size() >= MaxLength) {
    GTRACE(Cidcache, ERROR, "hostname file:%s path too long \n", path);
    return EINVAL;
  }
  if (ReadFirstLine(path, hostname)) {
    if (hostname->empty()) {
      GTRACE(Cidcache, ERROR, "HostNameFile %s has empty string\n", path);
    } else if (hostname->size() >= MaxLength) {
      GTRACE(Cidcache, ERROR, "HostName %s is greater than max expected len %u \n", *hostname,
             MaxLength);
    } else {
      return 0;
    }
  }
  GTRACE(Cidcache, ERROR, "Couldn't obtain hostname from file:%s  \n", path);
  return ENOENT;
}

}  // namespace vorl::fs
