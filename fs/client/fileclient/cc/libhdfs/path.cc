// The C functions on paths.

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::LibhdfsPath;

// 256 MiB, or 268435456 bytes. Answered where no file's own block size is to be had.
constexpr tOffset DefaultBlockSize = 256 << 20;
// Seconds that fit in 32 unsigned bits, plus 999 ms: 4294967295999. The cast comes before the
// multiplication, which would overflow in 32 bits.
constexpr int64_t LastMillis = int64_t{UINT32_MAX} * 1000 + 999;  // the latest that can be sent

// Runs `operation` on two paths. A text that looks like a URI is taken for a path here.
int WithTwoPaths(hdfsFS fs, const char* oldPath, const char* newPath,
                 int (*operation)(ClusterClient*, const char*, const char*)) {
  return WithHandle(fs, [&](ClusterClient* client) {
    if (!oldPath || !*oldPath || !newPath || !*newPath) {
      return REFUSE("Either oldPath or newPath is invalid");
    }
    std::string from, to;
    // AbsolutePath and `operation` answer positive codes, but a body must answer negative ones,
    // hence the minus signs here and in most functions below.
    if (const int err = AbsolutePath(oldPath, &from)) return -err;
    if (const int err = AbsolutePath(newPath, &to)) return -err;
    return -operation(client, from.c_str(), to.c_str());
  });
}

// Changes the attributes that `change.mask` names. If it names none, that is an error.
int Apply(hdfsFS fs, const char* path, const AttrChange& change) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    // An empty mask is how the callers below pass on arguments that they reject. It is tested in
    // here, so a bad handle or path is reported first.
    return change.mask == 0 ? -EINVAL : -setattr(client, absolute, change);
  });
}

// Negative times become 0, and huge ones stop where the product still fits in 64 bits. That limit
// is far above LastMillis, so hdfsUtimeMillis still rejects them.
int64_t MillisOfSeconds(tTime seconds) {
  return std::clamp<int64_t>(seconds, 0, INT64_MAX / 1000) * 1000;
}

int Unsupported() {
  errno = EOPNOTSUPP;
  return -1;
}

int CopyOrMove() {
  GTRACE(LibHdfsApi, ERROR,
         "This operation is not supported with libVorlClient. Please link with libhdfs");
  return Unsupported();
}

}  // namespace

// Answers 0 or a positive code, so what REFUSE gives is negated. Unlike in WithTwoPaths, a URI is
// accepted, and only its path part is made absolute.
int vorl::fs::ResolvePath(const char* path, std::string* absolute) {
  if (!path || !*path) return -REFUSE("NULL or Invalid path");
  const char* const part = parsePath(path);
  if (!part || !*part) return -REFUSE("Failed to parse uri");
  return AbsolutePath(part, absolute);
}

int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    return -(skipCache ? lookupOnServers(client, absolute) : lookupattr(client, absolute, false));
  });
}

int hdfsExists(hdfsFS fs, const char* path) {
  return hdfsExistsCommon(fs, path, /*skipCache=*/false);
}

int hdfsExists2(hdfsFS fs, const char* path) {
  return hdfsExistsCommon(fs, path, /*skipCache=*/true);
}

int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, int* nameSizeInBytes, int mode) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    // Loaded once, so that the flag and the chunk size below come from the same options.
    const SiteOptions& site = *ccp.load();
    uint64_t nameSize = 0;
    const int err =
        mkdirs(client, absolute, site.chunkSizePresentInConf ? ChunkSizeBit : 0, mode,
               /*compress=*/true, site.chunkSize, nameSizeInBytes ? &nameSize : nullptr);
    // Written after a failure too. The size is cut to INT_MAX, as the caller's int can't hold
    // more.
    if (nameSizeInBytes) *nameSizeInBytes = std::min<uint64_t>(nameSize, INT_MAX);
    return -err;
  });
}

int hdfsCreateDirectory2(hdfsFS fs, const char* path, int* nameSizeInBytes) {
  // Without a handle the library may not have started, and has no umask yet.
  return hdfsCreateDirectoryInternal(fs, path, nameSizeInBytes, fs ? getModeBits(0777) : 0);
}

int hdfsCreateDirectory(hdfsFS fs, const char* path) {
  return hdfsCreateDirectory2(fs, path, nullptr);
}

int hdfsDelete(hdfsFS fs, const char* path, int recursive) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    return -remove(client, absolute, recursive != 0);
  });
}

int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath) {
  // Qualified, because C has a ::rename of its own.
  return WithTwoPaths(fs, oldPath, newPath, vorl::fs::rename);
}

int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath) {
  return WithTwoPaths(fs, oldPath, newPath, createHardlink);
}

// Success is answered with 1 and not with 0, and a failure with -1. The handle is checked before
// the path, and a negative length gives EINVAL.
int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength) {
  GTRACE(LibHdfsApi, DEBUG, "Truncate file %s to length %lld", path ? path : "(nil)", newlength);
  if (!GetClientFromFS(fs)) {
    GTRACE(LibHdfsApi, ERROR, "Invalid ClusterClient object");
    errno = EBADF;
    return -1;
  }
  if (!path || !*path) return Answer([] { return REFUSE("Path is not specified"); });
  const int result = WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    return newlength < 0 ? -EINVAL : -truncate(client, absolute, newlength);
  });
  if (result < 0) return -1;
  // Clears what the calls above may have left in errno, even though they succeeded.
  errno = 0;
  return 1;
}

char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize) {
  const int result = WithHandle(fs, [&](ClusterClient*) {
    if (!buffer) return REFUSE("NULL buffer");
    // A negative size turns into a huge one when it is passed as size_t, and is caught here.
    if (bufferSize > SSIZE_MAX) return REFUSE("bufferSize cannot be negative");
    const std::string dir = WorkingDirectory();
    // The terminating zero needs room as well: "/user" has 5 characters, so a buffer of 5 gives
    // ERANGE and one of 6 will do. This is also why strncpy below is sure to terminate the text.
    if (dir.size() >= bufferSize) return -ERANGE;
    strncpy(buffer, dir.c_str(), bufferSize);
    return 0;
  });
  return result == 0 ? buffer : nullptr;
}

int hdfsSetWorkingDirectory(hdfsFS fs, const char* path) {
  // The handle is only checked. The directory is set without its client, and
  // hdfsGetWorkingDirectory reads it without one too.
  return WithHandle(fs, [&](ClusterClient*) { return setWorkingDirectory(path) ? -errno : 0; });
}

// The caller frees the record with hdfsFreeFileInfo and a count of 1. On a failure the answer is
// null, and errno has the reason.
hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path) {
  hdfsFileInfo* record = nullptr;
  WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    record = getattr(client, absolute, /*needSlashVorl=*/strncmp(absolute, "/vorl/", 6) == 0);
    return record ? 0 : -errno;
  });
  return record;
}

hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries) {
  hdfsFileInfo* records = nullptr;
  // Set before anything can fail, so a caller who ignores the null result sees no entries.
  if (numEntries) *numEntries = 0;
  WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    // This value stands if `numEntries` is null, since the directory isn't read then.
    int err = EINVAL;
    if (numEntries) records = readdirplus(client, absolute, false, false, false, numEntries, &err);
    return -err;
  });
  // Callers may look at errno to tell an empty directory from a failure.
  if (records) errno = 0;
  return records;
}

void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries) {
  // Declared outside the body, so that the thread can't be cancelled halfway through freeing the
  // records.
  const NoCancellation untilTheyAreGone;
  Answer([&] {
    if (!hdfsInfo) return REFUSE("NULL hdfsInfo");
    if (numEntries < 0) return REFUSE("numEntries should be greater than 0");
    freeFileInfo(hdfsInfo, numEntries);
    return 0;
  });
}

// An id of -1 leaves that owner or group as it is. If both are -1 the mask stays empty, and Apply
// answers EINVAL.
int hdfsChown2(hdfsFS fs, const char* path, uid_t uid, gid_t gid) {
  AttrChange change = {.uid = static_cast<int>(uid), .gid = static_cast<int>(gid)};
  if (change.uid != -1) change.mask |= UserBit;
  if (change.gid != -1) change.mask |= GroupBit;
  return Apply(fs, path, change);
}

// Looks the names up and leaves the rest to hdfsChown2. A null name keeps its id at -1, which
// means no change.
int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group) {
  uid_t uid = -1;
  gid_t gid = -1;
  const int result = WithHandle(fs, [&](ClusterClient*) {
    const int err = owner ? GetUid(owner, &uid) : 0;
    // If the owner isn't found, the group isn't looked up and nothing is changed.
    return -(err || !group ? err : GetGid(group, &gid));
  });
  return result ? result : hdfsChown2(fs, path, uid, gid);
}

int hdfsChmod(hdfsFS fs, const char* path, short mode) {
  // A negative mode gives an empty mask, and so EINVAL.
  return Apply(fs, path, {.mask = mode >= 0 ? ModeBit : 0, .mode = mode});
}

// A time of 0 or less is left unchanged.
int hdfsUtimeMillis(hdfsFS fs, const char* path, int64_t mtime, int64_t atime) {
  AttrChange change = {.mtime = std::max<int64_t>(mtime, 0), .atime = std::max<int64_t>(atime, 0)};
  if (mtime > 0) change.mask |= MtimeBit;
  if (atime > 0) change.mask |= AtimeBit;
  // One time that is too late rejects the whole call, so that the other isn't set alone. With an
  // mtime of 4294967296000, one above the limit, the mask is emptied and Apply answers EINVAL.
  if (std::max(mtime, atime) > LastMillis) change = {};
  return Apply(fs, path, change);
}

int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime) {
  // 5 seconds become 5000. Seconds of 0 or less become 0, which leaves that time unchanged.
  return hdfsUtimeMillis(fs, path, MillisOfSeconds(mtime), MillisOfSeconds(atime));
}

int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, const char* value,
                 int valueLen) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    // A value needs at least one byte.
    if (!name || !value || valueLen <= 0 || nameLen < 0) {
      return REFUSE("NULL name or value or value length");
    }
    return -setXAttr(client, absolute, name, nameLen, value, valueLen);
  });
}

// Answers the length of the value. With a null `val` and a size of 0 it only tells the length, so
// a caller can ask first and then make a buffer.
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) -> int64_t {
    if (!name || (!val && size > 0)) return -EINVAL;
    std::string value;
    if (const int err = getXAttr(client, absolute, name, &value)) return -err;
    // Nothing is copied if the value doesn't fit: 10 bytes into a buffer of 8 give ERANGE. No
    // terminating zero is added, so callers must use the length.
    if (val && size < value.size()) return -ERANGE;
    if (val) value.copy(val, size);
    return value.size();
  });
}

// The result is to be freed with hdfsFreeHosts. It stays null on any failure.
char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length) {
  char*** hosts = nullptr;
  WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    if (start < 0) return REFUSE("start offset cannot be negative");
    if (length < 0) return REFUSE("length cannot be negative");
    hosts = getBlockInfo(client, absolute, start, length, /*usePrimaryFid=*/false);
    return hosts ? 0 : -errno;
  });
  return hosts;
}

void hdfsFreeHosts(char*** blockHosts) {
  freeHosts(blockHosts);
}

tOffset hdfsGetDefaultBlockSize(hdfsFS fs) {
  return WithHandle(fs, [](ClusterClient*) { return DefaultBlockSize; });
}

tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path) {
  return WithHandle(fs, [&](ClusterClient*) -> int64_t {
    if (!path) return REFUSE("NULL path");
    // Falls back to the nearest parent that exists, for a file that is still to be made. "/a/b/c"
    // is followed by "/a/b" and "/a", and then by the default. Each round shortens the text, so
    // the loop ends.
    for (std::string rest = path; !rest.empty();) {
      if (hdfsFileInfo* const record = hdfsGetPathInfo(fs, rest.c_str())) {
        // Read before the record is freed.
        const tOffset size = record->mBlockSize;
        freeFileInfo(record, 1);
        return size;
      }
      const size_t slash = rest.rfind('/');
      rest.resize(slash == rest.npos ? 0 : slash);
    }
    return DefaultBlockSize;
  });
}

tOffset hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path) {
  return WithPath(fs, path, [&](ClusterClient* client, const char* absolute) -> int64_t {
    GTRACE(LibHdfsApi, DEBUG, " -- Enter libhdfs hdfsGetNameContainerSizeBytes, path = %s", path);
    const uint64_t size = getNameContainerSize(client, absolute);
    GTRACE(LibHdfsApi, DEBUG,
           " -- Exit libhdfs hdfsGetNameContainerSizeBytes, path = %s, nameSize = %d", path, size);
    // A size above INT64_MAX would turn negative in the signed result and look like an error.
    return std::min<uint64_t>(size, INT64_MAX);
  });
}

// Fails with EOPNOTSUPP whatever the arguments are, so not even the handles are checked. The same
// goes for hdfsMove and hdfsSetReplication.
int hdfsCopy(hdfsFS, const char*, hdfsFS, const char*) {
  return CopyOrMove();
}

int hdfsMove(hdfsFS, const char*, hdfsFS, const char*) {
  return CopyOrMove();
}

int hdfsSetReplication(hdfsFS, const char*, short) {
  GTRACE(LibHdfsApi, ERROR,
         "Vorl-FS does not allow setting replication on a file.         Please use `vorlcli "
         "volume modify` to set replication on a volume");
  return Unsupported();
}
