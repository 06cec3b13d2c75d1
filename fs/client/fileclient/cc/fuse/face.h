#pragma once

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <initializer_list>
#include <string>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/fuse/fuse_support.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

// The frame of every function for a mount, and what the functions by path and by fid share.
//
//   int unlink_ll(hdfsFS fs, const FuseFid* parent, const char* name) {
//     return MinusOne(ByFid(fs, {{parent, "pFid is NULL"}, Name(name)}, [&](ClusterClient* client)
//     {
//       return client->Unlink(Msg(parent), name);
//     }));
//   }
namespace vorl::fs {

// The code for a refused argument. It is the only negative one: other failures have positive codes.
constexpr int BadArgument = -EINVAL;

// The ways to answer, as fuse_api.h names them.

inline int MinusOne(int code) {
  if (code == 0) return 0;
  errno = std::abs(code);
  return -1;
}
inline int Code(int code) {
  return errno = std::abs(code);
}
inline int Mixed(int code) {
  errno = std::abs(code);
  return code < 0 ? -1 : code;
}
template <class Call>
int Quiet(Call call) {
  const int before = errno, code = call();
  errno = before;
  return std::abs(code);
}

// A condition for an argument, and the log line if it isn't met.
struct Need {
  static constexpr char Lacking[] = "A required argument is NULL or invalid";

  Need(const void* given, const char* otherwise = Lacking) : Need(given != nullptr, otherwise) {}
  Need(bool holds, const char* otherwise = Lacking, int code = BadArgument)
      : holds(holds), otherwise(otherwise), code(code) {}

  bool holds;
  const char* otherwise;
  int code;
};
using Needs = std::initializer_list<Need>;
// The condition for the name of a directory's entry.
Need Name(const char* name, const char* otherwise = "name is NULL");

enum class Half { ByPath, ByFid };  // their log lines belong to different modules
// Answers 0, or the code of the first condition that isn't met.
int Check(Half half, Needs needs);

// Runs `body`, and answers its code. An exception becomes a code, too.
template <class Body>
int Guarded(Body body) {
  int code = 0;
  return Answer([&] { return code = body(), 0; }) ? errno : code;
}

// Checks `needs`, and runs `body` with the client of `fs`. The code that `body` answers may have
// either sign.
template <class Body>
int OnClient(Half half, hdfsFS fs, Needs needs, Body body) {
  if (const int code = Check(half, needs)) return code;
  if (!GetClientFromFS(fs)) return BadArgument;
  const auto negated = [&](ClusterClient* client) { return -std::abs(body(client)); };
  return WithHandle(fs, negated) ? errno : 0;
}
template <class Body>
int ByFid(hdfsFS fs, Needs needs, Body body) {
  return OnClient(Half::ByFid, fs, needs, body);
}

// Does the same for a path. `body` gets the client and the absolute path.
template <class Body>
int ByPath(hdfsFS fs, const char* path, Needs needs, Body body) {
  if (const int code = Check(Half::ByPath, {{fs, "NULL fs"}})) return code;
  if (const int code = Check(Half::ByPath, needs)) return code;
  std::string absolute;
  if (const int code = Guarded([&] { return ResolvePath(path, &absolute); })) {
    return code == EINVAL ? BadArgument : code;
  }
  return OnClient(Half::ByPath, fs, {},
                  [&](ClusterClient* client) { return body(client, absolute.c_str()); });
}

inline Need Stream(hdfsFile file, const char* otherwise = "Invalid file object") {
  return {file && file->file && (file->flags & hdfsFile_internal::Native), otherwise};
}
inline Need Reads(hdfsFile file) {
  return {file && (file->type & INPUT_STREAM),
          "For a read operation, file->type should be INPUT_STREAM"};
}
inline Need Writes(hdfsFile file) {
  return {file && (file->type & OUTPUT_STREAM),
          "For a write operation, file->type should be OUTPUT_STREAM"};
}

// Runs `transfer` with the stream, and answers the count that `transfer` answers. If that is a
// negative code instead, answers -1 with errno set.
template <class Transfer>
ssize_t Count(Half half, hdfsFS fs, hdfsFile file, Needs needs, Transfer transfer) {
  return MinusOne(Check(half, needs)) ? -1 : WithStream(fs, file, transfer);
}

// Fids (convert.cc).

inline Fid FidOf(const FuseFid* fid) {
  return {fid->cid, fid->cinum, fid->uniq};
}
inline FuseFid FuseFidOf(const Fid& fid) {
  return {fid.cid(), fid.cinum(), fid.uniq()};
}
#define FUSE_FID_ARGS(fid) (fid)->cid, (fid)->cinum, (fid)->uniq

// Converts a fid for a call of a client's method. It lives to the end of the statement.
class Msg {
 public:
  explicit Msg(const FuseFid* fid) : msg_(FidOf(fid).ToMsg()) {}
  operator const FidMsg*() const { return &msg_; }

 private:
  const FidMsg msg_;
};

bool HasInodeNumber(const Fid& fid);
// Whether FillDeviceAttrs knows the type.
bool IsDeviceMode(mode_t mode);
// Sets ChunkSizeBit and the chunk size if the configuration has one.
void AddConfiguredChunkSize(ClientFileAttr* fattr);

// Attributes (attributes.cc).

// Answers the attributes from the cache or the server. If the file is open here, the size is the
// one that this client knows.
int lookupattr(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr);
// Call this for attributes that have come with the reply to another request. If the file is open
// here, sets the size that this client knows. A kernel that got the server's size would cut off
// what is still buffered, and append over it.
void TakeOpenSize(ClusterClient* client, ClientFileAttr* fattr);

// Streams (data.cc).

// Makes the options for a stream, all but its `accessBits`. The access mode 3 opens it for reading.
StreamOptions OptionsOfMount(int flags);

// What the functions that start the library set (session.cc).

extern constinit std::atomic<uint32_t> libIndex;
// The key of the statistics segment, which the first registration attaches.
extern constinit key_t fuseStatsKey;

}  // namespace vorl::fs
