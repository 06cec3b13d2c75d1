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
// A handler answers 0 once it has replied, else the code to reply with.
namespace vorl::mount {

constexpr double ValidSeconds = 1;  // names and attributes, in the kernel

// Set before the first request.
extern hdfsFS fs;

// For fuseLogging.
constexpr int LogOfRequests = 2, LogOfMain = 7;
enum LogLevel { Fatal, Error, Warn, Info };

// The code of a call that answers -1 and errno.
inline int CodeOf(int64_t result) {
  return result < 0 ? errno : 0;
}

// A file that the kernel knows. Its address is the kernel's node id, so it is read
// without a lock: the kernel forgets none while it asks about it.
struct Node {
  FuseFid fid;
  bool isAttributeFile;  // ".dfs_attributes", which no server knows
  FuseFid directory;     // of that
  uint64_t lookups = 0;  // guarded by the table's mutex
};

void SetRoot(const FuseFid& fid);
const Node& NodeOf(fuse_ino_t id);
inline const FuseFid* FidOf(fuse_ino_t id) {
  return &NodeOf(id).fid;
}
// For how long the kernel may find a name of this directory by itself, for all users. It knows
// only mode bits, so where there are expressions it has to ask for each user.
double ValidityOfNames(const FuseFid& directory);
// The same for one that it has asked for. A regular file's is never valid: if another host has
// moved the file, what is meant for a new one would go into that.
double ValidityOfName(const FuseFid& directory, const Node& node, const struct stat& attr);
// What the kernel is told of a file. Each counts until it is forgotten.
fuse_entry_param Remember(const Node& node, const struct stat& attr, double nameIsValid);
void Forget(fuse_ino_t id, uint64_t lookups);

// Counts the changes made through the mount. To be told after each, before its reply.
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

// The thread's next calls are made for this user.
inline int ActFor(const fuse_ctx& user) {
  return CodeOf(fusePopulateUserInfo(fs, user.uid, user.gid, 0));
}
// Always 0.
int Reply(fuse_req_t req, int code);

// Runs a handler as the user who asks. On an open file that is its opener: the kernel
// sends the writes of mapped pages, and the release, with uid 0.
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

// names.cc
void ServeNames(fuse_lowlevel_ops* operations);

// directories.cc
void ServeDirectories(fuse_lowlevel_ops* operations);

// files.cc
void ServeFiles(fuse_lowlevel_ops* operations);
// If the file is open, it has a hidden name in there until its release.
void NoteRemoval(const FuseFid& directory, const FuseFid& file);
// Of the files that were removed from there; a second at most.
void WaitForReleases(const FuseFid& directory);
// Once no more requests are served. False if bytes were lost.
bool CloseAllFiles();
void CloseAllDirectories();

}  // namespace vorl::mount
