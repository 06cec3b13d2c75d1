// Streams and names by path.

#include <cstring>

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/path_call.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseByPath;

constexpr size_t MaxTransfer = INT32_MAX;

// Makes a new file. If the path is taken, answers null, and EEXIST in `err`.
std::unique_ptr<InodePlus> CreateFile(ClusterClient* client, const char* path, int mode, int* err) {
  ClientFileAttr fattr;
  AddConfiguredChunkSize(&fattr);
  return create(client, path, fattr.mask, mode, /*overwrite=*/false, 0, fattr.chunkSize, err);
}

int Open(ClusterClient* client, const char* path, int flags, int mode, bool creates,
         hdfsFile* file) {
  int err = 0;
  std::unique_ptr<InodePlus> stream;
  const auto make = [&] {
    stream = CreateFile(client, path, mode, &err);
    if (!stream) return err;
    // The user who makes a file may use it, whatever its mode.
    StreamOptions options = OptionsOfMount(flags);
    options.truncate = false;
    return stream->prepare(options);
  };
  const auto openExisting = [&] {
    if (creates && (flags & O_EXCL)) return EEXIST;
    StreamOptions options = OptionsOfMount(flags);
    options.accessBits = fuseGetVorlAccessBits(flags);
    // The path cache may still lead to a file that was moved away, or whose directory was. Bytes
    // for the file that has the path now mustn't go into that one.
    if (options.type != INPUT_STREAM && !creates) {
      const PathCall call(client, path);
      client->fidCache_->DropUnchecked(call.path(), 0);
      client->fidCache_->DropUnchecked(call.parent(), 0);
    }
    stream = open(client, path, &err, &options);
    return err;
  };
  err = creates ? MakeOrOpen(make, openExisting) : openExisting();
  if (err == 0) *file = NewFileHandle(std::move(stream));
  return err;
}

int MakeNode(ClusterClient* client, const char* path, mode_t mode, dev_t device) {
  int err = EINVAL;
  if (S_ISREG(mode)) {
    const std::unique_ptr<InodePlus> stream = CreateFile(client, path, mode, &err);
    if (stream) err = stream->closeFile(/*flush=*/true);
  } else if (IsDeviceMode(mode)) {
    ClientFileAttr fattr;
    FillDeviceAttrs(&fattr, &device, mode);
    create(client, path, 0, mode, /*overwrite=*/false, 0, 0, &err, nullptr, &fattr);
  }
  return err;
}

int Stat(ClusterClient* client, const char* path, bool needSlashVorl, FuseFileAttr* attr) {
  GTRACE(FuseAPI, DEBUG, " -- Enter libhdfs getattrStat -- %s", path);
  ClientFileAttr fattr;
  FidMsg fid;
  int err = lookupattr(client, path, needSlashVorl, &fattr, &fid);
  fattr.fid = fid;
  if (err == 0) err = fuseConvertToFuseFileAttrs(&fattr, attr);
  GTRACE(FuseAPI, DEBUG, " -- Exit libhdfs getattrStat -- %s", path);
  return err;
}

int Change(hdfsFS fs, const char* path, int mask, int64_t size) {
  return MinusOne(ByPath(fs, path, {size >= 0}, [&](ClusterClient* client, const char* absolute) {
    return setattr(client, absolute, {.mask = mask, .fileSize = uint64_t(size)});
  }));
}

// `body` gets the stream, and answers a code.
template <class Body>
int OnStream(hdfsFS fs, hdfsFile file, Body body) {
  return OnClient(Half::ByPath, fs, {{fs, "NULL fs"}, Stream(file)},
                  [&](ClusterClient*) { return body(StreamOf(file)); });
}

}  // namespace

hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode, uint8_t create) {
  hdfsFile file = nullptr;
  MinusOne(ByPath(fs, path, {{(flags & O_ACCMODE) != O_ACCMODE, "Invalid access mode"}},
                  [&](ClusterClient* client, const char* absolute) {
                    return Open(client, absolute, flags, mode, create, &file);
                  }));
  return file;
}

hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask, mode_t mode) {
  return fuseOpenFile(fs, path, flags, mode & ~umask, /*create=*/true);
}

int fuseCloseFile(hdfsFS fs, hdfsFile file) {
  const NoCancellation untilItIsClosed;
  return MinusOne(OnStream(fs, file, [&](InodePlus* stream) {
    const int err = stream->closeFile(/*flush=*/true);
    stream->returnSession();
    DeleteFileHandle(file);
    return err;
  }));
}

ssize_t fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset,
                 int doReadAhead, int skipCache) {
  return Count(Half::ByPath, fs, file,
               {{fs, "NULL fs"},
                Stream(file),
                Reads(file),
                {buffer, "NULL buffer"},
                offset >= 0,
                length <= SSIZE_MAX},
               [&](InodePlus* stream) -> int64_t {
                 const uint32_t len = std::min(length, MaxTransfer);
                 if (len == 0) return 0;
                 char* const to = static_cast<char*>(buffer);
                 const bool skips = doReadAhead ? stream->updateReadAhead(offset, len) : skipCache;
                 return skips ? stream->pread(to, offset, len) : stream->readll(to, offset, len);
               });
}

ssize_t fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset) {
  return Count(Half::ByPath, fs, file,
               {{fs, "NULL fs"},
                Stream(file),
                Writes(file),
                {buffer, "NULL buffer"},
                offset >= 0,
                length <= SSIZE_MAX},
               [&](InodePlus* stream) {
                 return stream->write(/*pwrite=*/true, static_cast<const char*>(buffer), offset,
                                      std::min(length, MaxTransfer));
               });
}

void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t raSize) {
  MinusOne(OnStream(fs, file, [&](InodePlus* stream) {
    stream->readAhead(start, end, raSize);
    return 0;
  }));
}

int fuseFlushBuffers(hdfsFS fs, hdfsFile file) {
  const NoCancellation untilTheyAreFlushed;
  if (!GetClientFromFS(fs)) return -1;
  return Code(OnStream(fs, file, [&](InodePlus* stream) {
    return file->type & OUTPUT_STREAM ? stream->flushBuffers() : 0;
  }));
}

uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file) {
  uint64_t size = UINT64_MAX;
  MinusOne(OnStream(fs, file, [&](InodePlus* stream) {
    size = stream->inode()->fileSize();
    return 0;
  }));
  return size;
}

int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t size) {
  return MinusOne(OnStream(fs, file, [&](InodePlus* stream) {
    stream->inode()->set_filesize(size);
    return 0;
  }));
}

int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t primary) {
  return MinusOne(OnStream(fs, file, [&](InodePlus* stream) {
    stream->inode()->set_primary(primary);
    return 0;
  }));
}

int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* attr) {
  return MinusOne(ByPath(fs, path, {{attr, "NULL fuse file attrs"}},
                         [&](ClusterClient* client, const char* absolute) {
                           return Stat(client, absolute, strncmp(absolute, "/vorl/", 6) == 0, attr);
                         }));
}

int getAttrStat(ClusterClient* client, const char* path, bool needSlashVorl, FuseFileAttr* attr) {
  if (!client || !path || !attr) return EINVAL;
  return Quiet([&] { return Guarded([&] { return Stat(client, path, needSlashVorl, attr); }); });
}

int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode) {
  return hdfsCreateDirectoryInternal(fs, path, nullptr, mode & ~umask);
}

int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode, dev_t device) {
  return Mixed(ByPath(fs, path, {}, [&](ClusterClient* client, const char* absolute) {
    return MakeNode(client, absolute, mode & ~(umask & ALLPERMS), device);
  }));
}

int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int mask) {
  const bool given = oldPath && *oldPath && newPath && *newPath;
  return MinusOne(ByPath(fs, newPath, {{given, "Either oldPath or newPath is invalid"}},
                         [&](ClusterClient* client, const char* absolute) {
                           if (strlen(oldPath) > MaxPathLen) return ENAMETOOLONG;
                           return createSymlink(client, oldPath, absolute, /*createParent=*/true,
                                                mask, getModeBits(0777));
                         }));
}

int fuseReadLink(hdfsFS fs, const char* path, char* buffer, size_t size) {
  return Mixed(ByPath(fs, path, {{buffer && size > 0, "NULL buffer"}},
                      [&](ClusterClient* client, const char* absolute) {
                        const MallocedText text(readlink(client, absolute));
                        if (!text) return errno;
                        buffer[std::string_view(text.get()).copy(buffer, size - 1)] = '\0';
                        return 0;
                      }));
}

int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath) {
  if (!GetClientFromFS(fs)) return -1;
  return hdfsRename(fs, oldPath, newPath) == 0 ? 0 : errno;
}

int fuseTruncate(hdfsFS fs, const char* path, int64_t size) {
  return Change(fs, path, TruncateBit, size);
}

int fuseUtimens(hdfsFS fs, const char* path, const timespec*) {
  return Change(fs, path, ServerMtimeBit, 0);
}

int fuseChown(hdfsFS fs, const char* path, uid_t uid, gid_t gid) {
  return hdfsChown2(fs, path, uid, gid);
}
