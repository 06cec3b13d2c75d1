#pragma once

#define FUSE_USE_VERSION 312

#include <fuse_lowlevel.h>
#include <vorl/fuse_support.h>

#include <compare>
#include <cstdint>
#include <new>
#include <tuple>

inline auto operator<=>(const FuseFid& a, const FuseFid& b) {
  return std::tie(a.cid, a.cinum, a.uniq) <=> std::tie(b.cid, b.cinum, b.uniq);
}

// What all of vorl-mount's requests have in common.
//
// A handler returns 0 once it has replied, else the code to reply with.
namespace vorl::mount {

constexpr double ValidSeconds = 1;  // for how long the kernel keeps names and attributes

// The st_blksize that the kernel is told of each file. Programs that use stdio write as many bytes
// at once, though never more than 8 KiB. The library says 512.
constexpr blksize_t BytesAtOnce = 8192;

// Both are set before the first request.
extern hdfsFS fs;
extern fuse_session* session;

// Each request to a server that hangs holds one thread. Reads that the kernel makes ahead may take
// half of the threads.
constexpr unsigned MaxThreads = 1024;

// Arguments of fuseLogging().
constexpr int LogOfRequests = 2, LogOfMain = 7;
enum LogLevel { Fatal, Error, Warn, Info };

// Returns the error code of a call that returns -1 and sets errno.
inline int CodeOf(int64_t result) {
  return result < 0 ? errno : 0;
}

// A file that the kernel knows. The address of this object is the kernel's id for the file. It may
// be read without a lock, for the kernel forgets no file while it asks about it.
struct Node {
  FuseFid fid;
  bool isAttributeFile;  // ".dfs_attributes", which no server knows
  FuseFid directory;     // that the attribute file describes
};

void SetRoot(const FuseFid& fid);
const Node& NodeOf(fuse_ino_t id);
inline const FuseFid* FidOf(fuse_ino_t id) {
  return &NodeOf(id).fid;
}
// Returns for how many seconds the kernel may answer for the names in this directory by itself, for
// all users. That is 0 if the directory has access-control expressions: the kernel knows only mode
// bits, so it has to ask for each user.
double ValidityOfNames(const FuseFid& directory);
// The same for one name that the kernel has looked up. The name of a regular file is never valid:
// if another host has moved the file, bytes for a new file of this name would go into the moved
// one.
double ValidityOfName(const FuseFid& directory, const Node& node, const struct stat& attr);
// Returns what the kernel is told of a file, and counts one look-up. Forget() takes look-ups back.
fuse_entry_param Remember(const Node& node, const struct stat& attr, double nameIsValid);
void Forget(fuse_ino_t id, uint64_t lookups);

// Call NoteChange() after each change that is made through the mount, and after each open, before
// the reply. Changes() returns how many there were.
void NoteChange();
uint64_t Changes();

// An open file or directory.
struct Handle {
  explicit Handle(fuse_req_t req) : opener(*fuse_req_ctx(req)) {}

  const fuse_ctx opener;
};
template <class Kind>
Kind* HandleOf(const fuse_file_info* info) {
  return static_cast<Kind*>(reinterpret_cast<Handle*>(info->fh));
}
inline uint64_t NumberOf(Handle* handle) {
  return reinterpret_cast<uintptr_t>(handle);
}

// From now on the library treats this thread's calls as calls of this user.
inline int ActFor(const fuse_ctx& user) {
  return CodeOf(fusePopulateUserInfo(fs, user.uid, user.gid, 0));
}
// Replies with this error code, or with success if it is 0. Always returns 0.
int Reply(fuse_req_t req, int code);

// Runs a handler as the user who asks, or, for an open file, as the user who has opened it: the
// kernel sends the writes of mapped pages, and the release, with uid 0.
enum class As { Caller, Opener };
template <auto handler, As who = As::Caller, class... Arguments>
void Serve(fuse_req_t req, Arguments... arguments) {
  const fuse_ctx* user = fuse_req_ctx(req);
  if constexpr (who == As::Opener) {
    const fuse_file_info* const info = std::get<fuse_file_info*>(std::tuple(arguments...));
    if (info) user = &HandleOf<Handle>(info)->opener;
  }
  int code;
  try {
    if ((code = ActFor(*user)) == 0) code = handler(req, arguments...);
  } catch (const std::bad_alloc&) {
    code = ENOMEM;
  }
  if (code) Reply(req, code);
}

// Defined in names.cc.
void ServeNames(fuse_lowlevel_ops* operations);

// Defined in directories.cc.
void ServeDirectories(fuse_lowlevel_ops* operations);

// Defined in files.cc.
void ServeFiles(fuse_lowlevel_ops* operations);
// Call this after a file was removed. If it is still open, it has a hidden name in `directory`
// until its release.
void NoteRemoval(const FuseFid& directory, const FuseFid& file);
// Waits until the files that were removed from this directory are released, for a second at most.
void WaitForReleases(const FuseFid& directory);
// Call these two once no more requests are served. CloseAllFiles() returns false if bytes were
// lost.
bool CloseAllFiles();
void CloseAllDirectories();

}  // namespace vorl::mount
