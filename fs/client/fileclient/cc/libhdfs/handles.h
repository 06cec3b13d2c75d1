#pragma once

#include <cerrno>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/vorl_export.h"

// What lies behind hdfsFS and hdfsFile, and the frame of every C function on them.

enum hdfsHandleType { C_CLIENT = 0, FUSE = 1 };

// Has one connection of its client, until hdfsDisconnect.
struct hdfs_internal {
  vorl::fs::ClusterClient* clnt = nullptr;
  // Whoever was named, wherever his paths lead. Null for the process's own, who may have
  // another ticket in each cluster.
  using User = vorl::fs::NamedUser<const vorl::fs::currentUserInfo>;
  std::unique_ptr<const User> user = nullptr;
  // A mount's handle acts for whom the calling thread does.
  hdfsHandleType type = C_CLIENT;
};
using hdfsFSInternal = hdfs_internal;

// Hosts make such records of their own around Java streams.
struct hdfsFile_internal {
  enum Flags { DirectRead = 1, Native = 2 };

  void* file;  // with Native an InodePlus, else a reference to an FSDataInputStream
  vorl::fs::hdfsStreamType type;
  int flags;
};

// Null with errno. `user` may be null.
VORL_EXPORT hdfsFS GetFileSystem(const char* host, tPort port, const char* user, bool newInstance);
VORL_EXPORT hdfsFS GetFSFromClient(vorl::fs::ClusterClient* clnt, const char* user);
VORL_EXPORT void SetFSHandleType(hdfsFS fs, hdfsHandleType type);
// Neither binds an identity. The second, 0 or -1, also knows a disconnected handle.
VORL_EXPORT vorl::fs::ClusterClient* GetClientFromFS(hdfsFS fs);
VORL_EXPORT int GetClientFromFs(hdfsFS fs, vorl::fs::ClusterClient** clnt);
VORL_EXPORT int getVorlAccessBits(int flags);

namespace vorl::fs {

// Of a stream that has been prepared.
hdfsFile NewFileHandle(std::unique_ptr<InodePlus> stream);
// Null, and a line in the log, unless `file` is such a handle.
InodePlus* StreamOf(hdfsFile file);
// Destroys the stream, too.
void DeleteFileHandle(hdfsFile file);

// The absolute path that a caller's path or URI stands for. 0 or an error code.
int ResolvePath(const char* path, std::string* absolute);

// The bodies below answer a number, or a negative code. That, and any exception,
// becomes -1 and errno, after all else has been done that might touch errno.

template <class Body>
int64_t Answer(Body body) {
  int64_t result = 0;
  const int failure = InCall([&] {
    // There, whatever lock a thread of the parent had is held for good.
    result = RefusesForkedChild() ? -ENOTCONN : body();
    return 0;
  });
  if (failure) result = -failure;
  if (result >= 0) return result;
  errno = -result;
  return -1;
}

// False after hdfsDisconnect. Then nothing of the handle may be touched.
bool IsConnected(hdfsFS fs);

// Whom the handle's calls are made for, null for the process. EACCES while the process has
// lost the right to act for him.
int GetUserOf(hdfsFS fs, std::shared_ptr<const currentUserInfo>* user);

// What a call needs that right for. To end what was begun with it takes none.
enum class CallKind { Begins, Ends };

// `body` gets the client, and runs as the handle's user.
template <class Body>
int64_t WithHandle(hdfsFS fs, Body body, CallKind kind = CallKind::Begins) {
  return Answer([&]() -> int64_t {
    ClusterClient* const client = GetClientFromFS(fs);
    if (!client) return -EINVAL;
    if (fs->type == FUSE) return body(client);
    std::shared_ptr<const currentUserInfo> user;
    const int err = fs->user ? GetUserOf(fs, &user) : 0;
    if (err && kind == CallKind::Begins) return -err;
    const ThreadIdentity asUser(std::move(user));
    return body(client);
  });
}

// It gets the absolute path as well.
template <class Body>
int64_t WithPath(hdfsFS fs, const char* path, Body body) {
  return WithHandle(fs, [&](ClusterClient* client) -> int64_t {
    std::string absolute;
    if (const int err = ResolvePath(path, &absolute)) return -err;
    return body(client, absolute.c_str());
  });
}

// It gets the stream only, which has a client of its own.
template <class Body>
int64_t WithStream(hdfsFS fs, hdfsFile file, Body body, CallKind kind = CallKind::Begins) {
  return WithHandle(
      fs,
      [&](ClusterClient*) -> int64_t {
        InodePlus* const stream = StreamOf(file);
        return stream ? body(stream) : -EINVAL;
      },
      kind);
}

}  // namespace vorl::fs

// For a body: logs what is wrong with an argument, and is the code to answer.
#define REFUSE(...)                         \
  [&] {                                     \
    GTRACE(LibHdfsApi, ERROR, __VA_ARGS__); \
    return -EINVAL;                         \
  }()
