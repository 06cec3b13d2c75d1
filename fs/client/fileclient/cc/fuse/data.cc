// Streams by fid.

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/face.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseData;

enum ReadMode { FromCache = 0, AroundCache = 1 };

int MayOpen(const PlainFileAttr& fattr, int flags, hdfsStreamType type) {
  const bool isDevice = fattr.fileType == FTDevice;
  if (!isDevice && fattr.fileType != FTRegular && fattr.fileType != FTSymlink) return EINVAL;
  const bool hasNoSize =
      isDevice && (fattr.filesubType == FSTDevChar || fattr.filesubType == FSTDevPipe);
  return (flags & O_TRUNC) && type == INPUT_STREAM && !hasNoSize ? EACCES : 0;
}

// Reads pages from the cache, or around it. A kernel takes a short read for the end of the file,
// and cuts its copy there. So only the end of the file may cut this short.
int64_t Lend(InodePlus* stream, uint64_t offset, uint32_t length, bool skips, LentPages* lent,
             int* readMode) {
  if (!skips && !stream->skipCache()) {
    *readMode = FromCache;
    const int64_t bytes = stream->readvll(offset, length, lent);
    if (bytes < 0 || bytes == length) return bytes;
    // The file may have grown since its last page was cached. The read is complete only if it has
    // come to the end that is known now.
    if (!lent->cutShort && offset + bytes >= stream->inode()->fileSize()) return bytes;
    stream->dropPages(lent->pages, lent->count, /*pread=*/false);
  }
  *readMode = AroundCache;
  return stream->preadvll(offset, length, lent);
}

Page** PagesOf(void** pages) {
  return reinterpret_cast<Page**>(pages);
}

}  // namespace

StreamOptions vorl::fs::OptionsOfMount(int flags) {
  const int access = flags & O_ACCMODE;
  const bool writes = access == O_WRONLY || access == O_RDWR;
  return {.type = !writes              ? INPUT_STREAM
                  : access == O_WRONLY ? OUTPUT_STREAM
                                       : READ_WRITE_STREAM,
          .truncate = writes && (flags & O_TRUNC),
          .append = writes && (flags & O_APPEND),
          .mounted = true,
          .direct = (flags & (O_SYNC | O_DSYNC | O_DIRECT)) != 0};
}

hdfsFile open_ll(hdfsFS fs, const FuseFid* fid, int flags, int, void (*lock)(uint64_t),
                 void (*unlock)(uint64_t), uint64_t argument) {
  hdfsFile file = nullptr;
  MinusOne(ByFid(fs, {{fs, "fs object is NULL"}, {fid, "fid is NULL"}}, [&](auto* client) {
    int err = 0;
    Inode* const inode = client->Open(Msg(fid), &err, /*failIfNotRegular=*/false);
    if (!inode) return err;
    auto stream = InodePlus::Make(client, inode);
    stream->RAFuseLockCb = lock;
    stream->RAFuseUnlockCb = unlock;
    stream->fuseCbArg = argument;
    const StreamOptions options = OptionsOfMount(flags);
    if ((err = MayOpen(inode->PlainAttrs(), flags, options.type))) return err;
    if ((err = stream->prepare(options))) return err;
    file = NewFileHandle(std::move(stream));
    return 0;
  }));
  return file;
}

ssize_t read_ll(hdfsFS fs, hdfsFile file, iovec* iov, int* count, uint64_t offset, uint32_t length,
                bool* eof, void** pages, int* readMode, int doReadAhead, int skipCache) {
  GTRACE(LibHdfsApiSupport, INFO, "Enter read_ll: offset %llu length %llu dora %d skip_cache %d ",
         offset, length, doReadAhead, skipCache);
  if (count) *count = 0;
  if (eof) *eof = false;
  const auto read = [&](InodePlus* stream) {
    const bool skips = skipCache || (doReadAhead && stream->updateReadAhead(offset, length));
    LentPages lent = {iov, PagesOf(pages)};
    const int64_t bytes = Lend(stream, offset, length, skips, &lent, readMode);
    *count = lent.count;
    *eof = bytes == 0;
    GTRACE(LibHdfsApiSupport, INFO,
           "Exit read_ll: offset %llu length %llu bytesread %lld error %d pread %d", offset, length,
           std::max<int64_t>(bytes, -1), std::max<int64_t>(-bytes, 0), *readMode);
    return bytes;
  };
  const ssize_t result = Count(Half::ByFid, fs, file,
                               {{fs, "read_ll: File client object is NULL"},
                                Stream(file, "read_ll: File handle is NULL"),
                                {iov, "read_ll: iovecs is NULL"},
                                Reads(file),
                                count && eof && pages && readMode},
                               read);
  if (result == 0) errno = 0;  // at the end of the file a daemon may look at it
  return result;
}

void release_pages(hdfsFile file, void** pages, int count, int readMode) {
  if (count <= 0 || MinusOne(Check(Half::ByFid, {Stream(file), {pages}}))) return;
  StreamOf(file)->dropPages(PagesOf(pages), count, readMode != FromCache);
}

ssize_t writev_ll(hdfsFS fs, hdfsFile file, const iovec* iov, int count, uint64_t offset,
                  uint32_t length) {
  return Count(Half::ByFid, fs, file,
               {{fs, "NULL fs"}, Stream(file), Writes(file), {iov && count > 0, "NULL iovecs"}},
               [&](InodePlus* stream) {
                 return stream->writev(/*pwrite=*/true, iov, count, offset, length);
               });
}

int flush_ll(hdfsFS fs, hdfsFile file) {
  const NoCancellation untilItIsFlushed;
  return MinusOne(ByFid(fs, {Stream(file)}, [&](ClusterClient*) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Enter: flush_ll ");
    const int err = StreamOf(file)->flushBuffers();
    GTRACE(LibHdfsApiSupport, DEBUG, "Exit: flush_ll ");
    return err;
  }));
}

int flush_ino_ll(hdfsFS fs, const FuseFid* fid) {
  const NoCancellation untilItIsFlushed;
  if (!fs || !fid) {
    GTRACE(LibHdfsApiSupport, DEBUG, "flush_ino_ll failed with EINVAL");
    return MinusOne(EINVAL);
  }
  return MinusOne(ByFid(fs, {}, [&](ClusterClient* client) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Enter: flush_ino_ll fid %llu.%llu.%llu", FUSE_FID_ARGS(fid));
    const int err = client->FlushBuffers(Msg(fid));
    GTRACE(LibHdfsApiSupport, DEBUG, "Exit: flush_ino_ll fid err %d %llu.%llu.%llu", err,
           FUSE_FID_ARGS(fid));
    return err;
  }));
}

int inode_has_pending_bufs(hdfsFS fs, const FuseFid* fid) {
  bool pending = false;
  MinusOne(ByFid(fs, {{fid}}, [&](ClusterClient* client) {
    pending = client->itab_->HasPendingBuffers(FidOf(fid));
    return 0;
  }));
  return pending;
}

int closefile_ll(hdfsFS fs, hdfsFile file, bool flush) {
  const NoCancellation untilItIsClosed;
  return MinusOne(ByFid(fs, {{fs, "NULL fs"}, Stream(file)}, [&](ClusterClient*) {
    const int err = StreamOf(file)->closeFile(flush);
    DeleteFileHandle(file);
    return err;
  }));
}

int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t primary) {
  return fuseSetPrimary(fs, file, primary);
}
