#pragma once

#include <cerrno>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/vorl_export.h"

// What lies behind hdfsFS and hdfsFile, and the frame of every C function on them.

enum hdfsHandleType { C_CLIENT = 0, FUSE = 1 };

// What an hdfsFS points to. Counts as one connection of its client until hdfsDisconnect frees it.
struct hdfs_internal {
  vorl::fs::ClusterClient* clnt = nullptr;
  // The user whom the caller named when it connected. The handle's calls run as this user, also
  // in other clusters that its paths lead to. Null if they run as the process's own user: that
  // may be a different one in each cluster, for the process has a ticket for each.
  std::shared_ptr<const vorl::fs::currentUserInfo> user = nullptr;
  // Takes the place of `user` as long as the process has never had the right to act for others on
  // plain clusters, and the handle is for one. It is the same user, but only on secure clusters.
  std::shared_ptr<const vorl::fs::currentUserInfo> userOnSecure = nullptr;
  // The calls on a mount's handle (FUSE) run as the user whom the calling thread acts for.
  hdfsHandleType type = C_CLIENT;
};
using hdfsFSInternal = hdfs_internal;

// What an hdfsFile points to. Programs with a Java machine may make such records themselves, around
// Java streams.
struct hdfsFile_internal {
  enum Flags { DirectRead = 1, Native = 2 };

  void* file;  // with Native an InodePlus, else a reference to an FSDataInputStream
  vorl::fs::hdfsStreamType type;
  int flags;
};

// Both make a handle, or answer null and set errno. With a null `user` its calls run as the
// process's own user.
VORL_EXPORT hdfsFS GetFileSystem(const char* host, tPort port, const char* user, bool newInstance);
VORL_EXPORT hdfsFS GetFSFromClient(vorl::fs::ClusterClient* clnt, const char* user);
VORL_EXPORT void SetFSHandleType(hdfsFS fs, hdfsHandleType type);
// Both find the client of a handle, and don't make the calling thread act for the handle's user.
// GetClientFromFs answers 0, or -1 with errno. It also recognizes a handle that has been
// disconnected: ESTALE. GetClientFromFS may only be called with null or a connected handle.
VORL_EXPORT vorl::fs::ClusterClient* GetClientFromFS(hdfsFS fs);
VORL_EXPORT int GetClientFromFs(hdfsFS fs, vorl::fs::ClusterClient** clnt);
VORL_EXPORT int getVorlAccessBits(int flags);

namespace vorl::fs {

// Makes the handle of a stream. Call InodePlus::prepare first.
hdfsFile NewFileHandle(std::unique_ptr<InodePlus> stream);
// The stream of a handle that NewFileHandle has made. For any other handle it answers null and
// writes a line to the log.
InodePlus* StreamOf(hdfsFile file);
// Frees the handle, and destroys its stream.
void DeleteFileHandle(hdfsFile file);

// Finds the absolute path that a caller's path or URI stands for. Answers 0 or an error code.
int ResolvePath(const char* path, std::string* absolute);

// The functions below run a `body`, which answers a number or a negative error code. They answer
// the number. For an error code or an exception they answer -1 and set errno. They set it last, so
// that nothing that runs at the end of the call can change it.

template <class Body>
int64_t Answer(Body body) {
  int64_t result = 0;
  const int failure = InCall([&] {
    // In a forked child nobody will ever unlock what a thread of the parent had locked.
    result = RefusesForkedChild() ? -ENOTCONN : body();
    return 0;
  });
  if (failure) result = -failure;
  if (result >= 0) return result;
  errno = -result;
  return -1;
}

// Answers the user whom the handle's calls run as. Null stands for the process's own.
std::shared_ptr<const currentUserInfo> UserOf(hdfsFS fs);

// Runs `body` as the handle's user. `asked` is the client that it begins with.
template <class Body>
int64_t AsUserOf(hdfsFS fs, ClusterClient* asked, Body body) {
  if (fs->type == FUSE) return body();
  const ThreadIdentity asUser(UserOf(fs));
  const int refused = asked->AdmitThreadsUser();
  return refused ? -refused : body();
}

// `body` gets the client, and runs as the handle's user.
template <class Body>
int64_t WithHandle(hdfsFS fs, Body body) {
  return Answer([&]() -> int64_t {
    ClusterClient* const client = GetClientFromFS(fs);
    if (!client) return -EINVAL;
    return AsUserOf(fs, client, [&]() -> int64_t { return body(client); });
  });
}

// Does the same as WithHandle, for a function on a path. `body` gets the client and the absolute
// path.
template <class Body>
int64_t WithPath(hdfsFS fs, const char* path, Body body) {
  return WithHandle(fs, [&](ClusterClient* client) -> int64_t {
    std::string absolute;
    if (const int err = ResolvePath(path, &absolute)) return -err;
    return body(client, absolute.c_str());
  });
}

// Does the same as WithHandle, for a function on an open file. `body` gets the file's stream. The
// file may lie in another cluster than the handle's.
template <class Body>
int64_t WithStream(hdfsFS fs, hdfsFile file, Body body) {
  return Answer([&]() -> int64_t {
    InodePlus* const stream = GetClientFromFS(fs) ? StreamOf(file) : nullptr;
    if (!stream) return -EINVAL;
    return AsUserOf(fs, stream->client(), [&]() -> int64_t { return body(stream); });
  });
}

}  // namespace vorl::fs

// For use in a `body`: logs what is wrong with an argument. Its value is the error code to return.
#define REFUSE(...)                         \
  [&] {                                     \
    GTRACE(LibHdfsApi, ERROR, __VA_ARGS__); \
    return -EINVAL;                         \
  }()
