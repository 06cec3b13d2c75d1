#pragma once

#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

// Answers 0, or errno if the call with this result has failed.
inline int Code(int64_t result) {
  return result < 0 ? errno : 0;
}
inline int Code(const void* result) {
  return result ? 0 : errno;
}

// Lists all that is below `dir`, as in "d/ d/f=bytes link@".
inline std::string Show(const standin::FileTree& files, const std::string& dir) {
  std::string text;
  for (const std::string& path : files.ListAll(dir)) {
    const int type = files.Stat(path).type();
    text += (text.empty() ? "" : " ") + path.substr(dir.size() + 1);
    text += type == FTDirectory ? "/" : type == FTRegular ? "=" + files.Read(path) : "@";
  }
  return text;
}

// In a namespace of its own, because vorl::fs::List is a class.
namespace path_calls {

inline std::vector<std::string> List(hdfsFS fs, const std::string& path) {
  int count = 0;
  hdfsFileInfo* const records = hdfsListDirectory(fs, path.c_str(), &count);
  if (!records) return {"errno " + std::to_string(errno)};
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) names.push_back(records[i].mName);
  hdfsFreeFileInfo(records, count);
  return names;
}

}  // namespace path_calls

class Paths : public HdfsTest {
 protected:
  Paths() { hdfsSetWorkingDirectory(fs_, dir_.c_str()); }

  // Answers a handle whose requests run as the user `uid`.
  hdfsFS As(uid_t uid) {
    ClusterClient::SetThreadLocalUserInfo(uid, &uid, 1, currentUserInfo::NoGid, nullptr, 0, 0);
    other_ = {.clnt = client_, .type = FUSE};
    return &other_;
  }

  const ThreadIdentity untilTheEnd_{nullptr};
  ClusterClient* const client_ = GetClientFromFS(fs_);
  hdfs_internal other_;
};

}  // namespace vorl::fs
