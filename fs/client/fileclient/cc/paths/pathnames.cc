#include "fs/client/fileclient/cc/paths/pathnames.h"

#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <mutex>
#include <new>
#include <string_view>

#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/shortage.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsPathnames;

std::mutex workingDirMtx;

// Guarded by workingDirMtx.
std::string& workingDir() {
  static std::string& dir = *new std::string;
  return dir;
}

int Fail(int err) {
  errno = err;
  return -1;
}

bool IsMissing(const char* path) {
  if (path && *path) return false;
  GTRACE(LibHdfsApiSupport, ERROR, "NULL or Invalid path");
  return true;
}

std::string Join(std::string dir, const char* path) {
  if (!dir.ends_with('/')) dir += '/';
  return dir.append(path);
}

// Answers the name of the process's user. Throws if the process is short of something that the
// look-up needs, such as memory or a descriptor.
std::string NameOfProcess() {
  HostUser user;
  const int err = FindUser(getuid(), &user);
  if (IsShortage(err)) throw std::bad_alloc();
  return err ? std::to_string(getuid()) : user.name;
}

std::string WithUserName(std::string path) {
  constexpr std::string_view Variable = "$USERNAME";
  // The name is kept for as long as the process lives. If NameOfProcess throws, the next call tries
  // again.
  static const std::string& globalUsername = *new std::string(NameOfProcess());
  for (size_t at = 0; (at = path.find(Variable, at)) != path.npos; at += globalUsername.size()) {
    path.replace(at, Variable.size(), globalUsername);
  }
  return path;
}

}  // namespace

const char* parsePath(const char* path) {
  if (!path || *path == '/') return path;
  if (strncasecmp(path, "vorlfs://", 9) == 0) return strchr(path + 9, '/');
  if (strncasecmp(path, "vorlfs:", 7) == 0) return path + 7;
  return strstr(path, "://") ? nullptr : path;
}

int normalize(char* path) {
  if (IsMissing(path)) return Fail(EINVAL);
  char* to = path;
  for (const char* from = path; *from; ++from) {
    if (from[0] != '/' || from[1] != '/') *to++ = *from;
  }
  if (to - path > 1 && to[-1] == '/') --to;
  *to = '\0';
  return 0;
}

int AbsolutePath(const char* path, std::string* absolute) {
  *absolute = *path == '/' ? path : Join(WorkingDirectory(), path);
  return absolute->size() > MaxPathLen ? ENAMETOOLONG : 0;
}

int setWorkingDirectory(const char* origpath) {
  if (IsMissing(origpath)) return Fail(EINVAL);
  GTRACE(LibHdfsApiSupport, DEBUG, "-- Enter setWorkingDirectory -- origpath: %s", origpath);
  const char* const path = parsePath(origpath);
  if (!path || !*path) return Fail(EINVAL);
  GTRACE(LibHdfsApiSupport, DEBUG, "-- setWorkingDirectory -- origpath: %s, adjustedpath #1: %s",
         origpath, path);

  std::string dir = path;
  if (*path != '/') {
    const std::string base = WorkingDirectory();
    dir = Join(base.empty() ? HomeDirectory : base, path);
  }
  GTRACE(LibHdfsApiSupport, DEBUG, "-- setWorkingDirectory -- origpath: %s, adjustedpath #2: %s",
         origpath, dir);
  if (const int err = CodeOf([&] { return dir = WithUserName(std::move(dir)), 0; })) {
    return Fail(err);
  }
  if (dir.size() > MaxPathLen) return Fail(ENAMETOOLONG);
  GTRACE(LibHdfsApiSupport, DEBUG, "-- Exit setWorkingDirectory -- origpath: %s, workingDir: %s",
         origpath, dir);
  std::lock_guard<std::mutex> hold(workingDirMtx);
  workingDir() = std::move(dir);
  return 0;
}

std::string WorkingDirectory() {
  std::lock_guard<std::mutex> hold(workingDirMtx);
  return workingDir();
}

char* parseClusterName(const char* path) {
  const bool isNamed = strncmp(path, "/vorl/", 6) == 0;
  const char* const name = isNamed ? path + 6 + strspn(path + 6, "/") : getDefaultClusterName();
  if (!name || !*name) return nullptr;
  char* const copy = isNamed ? strndup(name, strcspn(name, "/")) : strdup(name);
  if (!copy) throw std::bad_alloc();
  return copy;
}

char* getTablePath(const char* tableName, size_t tLen) {
  if (!tableName) {
    GTRACE(LibHdfsApiSupport, ERROR, "Table name is NULL");
    return nullptr;
  }
  // `tableName` need not end with a zero.
  const std::string name(tableName, strnlen(tableName, tLen));
  if (name.empty()) {
    GTRACE(LibHdfsApiSupport, ERROR, "Invalid table name: %s", name);
    return nullptr;
  }
  if (name[0] == '/') return NewText(name);
  const SiteOptions& site = Startup().site;
  if (site.useVorlTableMappingRules && site.tableMappingRules) {
    const std::string path = site.tableMappingRules->getTablePath(name);
    if (!path.empty()) return NewText(path);
  }
  GTRACE(LibHdfsApiSupport, ERROR, "No rule to map table %s to VoduZO table path", name);
  return nullptr;
}

}  // namespace vorl::fs
