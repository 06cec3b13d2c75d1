// The C functions on streams.

#include <algorithm>
#include <climits>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::LibhdfsFile;

constexpr int BlockSizeUnit = 65536;

struct OpenRequest {
  int flags;
  short replication;
  tSize blocksize;
  int* nameSizeInBytes;
};

// Makes a new file. If the path exists already, the error is EEXIST and there is no stream.
std::unique_ptr<InodePlus> Create(ClusterClient* client, const char* path,
                                  const OpenRequest& request, int* err) {
  const uint64_t chunkSize = request.blocksize ? request.blocksize : ccp.load()->chunkSize;
  uint64_t nameSize = 0;
  std::unique_ptr<InodePlus> stream =
      create(client, path, chunkSize ? ChunkSizeBit : 0, getModeBits(0777), /*overwrite=*/false,
             request.replication, chunkSize, err, request.nameSizeInBytes ? &nameSize : nullptr);
  if (request.nameSizeInBytes) *request.nameSizeInBytes = std::min<uint64_t>(nameSize, INT_MAX);
  return stream;
}

int Open(ClusterClient* client, const char* path, const OpenRequest& request, hdfsFile* file) {
  if (request.blocksize < 0) return REFUSE("blocksize cannot be negative");
  if (request.blocksize % BlockSizeUnit != 0) {
    return REFUSE("blocksize should be either 0 or a multiple of 65536");
  }
  const int flags = request.flags;
  if ((flags & O_ACCMODE) == O_ACCMODE) return REFUSE("Invalid access mode");
  const bool writes = flags & (O_WRONLY | O_RDWR), appends = writes && (flags & O_APPEND);
  const StreamOptions options = {
      .type = !writes              ? INPUT_STREAM
              : (flags & O_WRONLY) ? OUTPUT_STREAM
                                   : READ_WRITE_STREAM,
      .accessBits = getVorlAccessBits(flags),
      .append = appends,
  };
  int err = 0;
  std::unique_ptr<InodePlus> stream;
  const auto make = [&] {
    stream = Create(client, path, request, &err);
    return stream ? stream->prepare(options) : err;
  };
  const auto openExisting = [&] {
    StreamOptions existing = options;
    existing.truncate = writes && !appends;
    stream = open(client, path, &err, &existing);
    return err;
  };
  err = writes ? MakeOrOpen(make, openExisting) : openExisting();
  if (err == 0) *file = NewFileHandle(std::move(stream));
  return -err;
}

int CheckTransfer(hdfsFile file, hdfsStreamType direction, const void* buffer, tSize length,
                  tOffset position = 0) {
  if (!(file->type & direction)) {
    return direction == INPUT_STREAM
               ? REFUSE("For a read operation, file->type should be INPUT_STREAM")
               : REFUSE("For a write operation, file->type should be OUTPUT_STREAM");
  }
  if (!buffer) return REFUSE("NULL buffer");
  if (length < 0) return REFUSE("length cannot be negative");
  return position < 0 ? REFUSE("position cannot be negative") : 0;
}

tSize Write(hdfsFS fs, hdfsFile file, bool pwrite, tOffset position, const void* buffer,
            tSize length) {
  return WithStream(fs, file, [&](InodePlus* stream) -> int64_t {
    if (const int bad = CheckTransfer(file, OUTPUT_STREAM, buffer, length, position)) return bad;
    return stream->write(pwrite, static_cast<const char*>(buffer), position, length);
  });
}

// Does the same as WithStream, for a function that flushes or closes a file. The bytes that wait
// are sent for those who wrote them. So the handle's user isn't looked up, and needs no right.
//
// `fs` may be disconnected already: some programs do that first, for Hadoop's libhdfs doesn't look
// at `fs` when it closes a file. The stream itself keeps its client and the user who opened it.
template <class Body>
int64_t ToEndStream(hdfsFS fs, hdfsFile file, Body body) {
  return Answer([&]() -> int64_t {
    if (!fs) return REFUSE("NULL fs");
    InodePlus* const stream = StreamOf(file);
    if (!stream) return -EINVAL;
    const ThreadIdentity asOpener(stream->opener());
    return body(stream);
  });
}

// Answers a question about the record `file` alone. This works for Java streams too, and needs no
// Java machine.
template <class Query>
int AskHandle(hdfsFile file, Query query) {
  if (file) return query();
  errno = EINVAL;
  return 0;
}

}  // namespace

namespace vorl::fs {

hdfsFile NewFileHandle(std::unique_ptr<InodePlus> stream) {
  const hdfsFile file = new hdfsFile_internal{nullptr, stream->type(), hdfsFile_internal::Native};
  file->file = stream.release();
  return file;
}

InodePlus* StreamOf(hdfsFile file) {
  if (file && file->file && (file->flags & hdfsFile_internal::Native)) {
    return static_cast<InodePlus*>(file->file);
  }
  GTRACE(LibHdfsApi, ERROR, "Invalid file object");
  return nullptr;
}

void DeleteFileHandle(hdfsFile file) {
  delete static_cast<InodePlus*>(file->file);
  delete file;
}

}  // namespace vorl::fs

int getVorlAccessBits(int flags) {
  if (flags & O_RDWR) return AccessRead | AccessModify;
  return flags & O_WRONLY ? AccessModify : AccessRead;
}

hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int /*bufferSize*/,
                              short replication, tSize blocksize, int* nameSizeInBytes,
                              int /*mode*/) {
  hdfsFile file = nullptr;
  WithPath(fs, path, [&](ClusterClient* client, const char* absolute) {
    return Open(client, absolute, {flags, replication, blocksize, nameSizeInBytes}, &file);
  });
  return file;
}

hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, int* nameSizeInBytes) {
  return hdfsOpenFileInternal(fs, path, flags, bufferSize, replication, blocksize, nameSizeInBytes,
                              0777);
}

hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize) {
  return hdfsOpenFile2(fs, path, flags, bufferSize, replication, blocksize, nullptr);
}

int hdfsCloseFile(hdfsFS fs, hdfsFile file) {
  const NoCancellation untilItIsClosed;
  return ToEndStream(fs, file, [&](InodePlus* stream) {
    const int err = stream->closeFile(/*flush=*/true);
    DeleteFileHandle(file);
    return -err;
  });
}

tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length) {
  return WithStream(fs, file, [&](InodePlus* stream) -> int64_t {
    if (const int bad = CheckTransfer(file, INPUT_STREAM, buffer, length)) return bad;
    return length ? stream->read(static_cast<char*>(buffer), length) : 0;
  });
}

tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length) {
  return WithStream(fs, file, [&](InodePlus* stream) -> int64_t {
    if (const int bad = CheckTransfer(file, INPUT_STREAM, buffer, length, position)) return bad;
    return length ? stream->pread(static_cast<char*>(buffer), position, length) : 0;
  });
}

tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length) {
  return Write(fs, file, /*pwrite=*/false, 0, buffer, length);
}

tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length) {
  return Write(fs, file, /*pwrite=*/true, position, buffer, length);
}

int hdfsFlush(hdfsFS fs, hdfsFile file) {
  const NoCancellation untilItIsFlushed;
  return ToEndStream(fs, file, [&](InodePlus* stream) {
    if (file->type & OUTPUT_STREAM) return -stream->flushBuffers();
    return REFUSE("For a flush operation, file->type should be OUTPUT_STREAM");
  });
}

int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos) {
  return WithStream(fs, file, [&](InodePlus* stream) {
    if (desiredPos < 0) return REFUSE("desiredPos cannot be negative");
    stream->seek(desiredPos);
    return 0;
  });
}

tOffset hdfsTell(hdfsFS fs, hdfsFile file) {
  return WithStream(fs, file, [](InodePlus* stream) -> int64_t { return stream->position(); });
}

int hdfsAvailable(hdfsFS fs, hdfsFile file) {
  return WithStream(fs, file, [](InodePlus* stream) -> int64_t {
    return std::min<uint64_t>(stream->inode()->fileSize(), INT_MAX);
  });
}

int hdfsFileIsOpenForRead(hdfsFile file) {
  return AskHandle(file, [&] { return file->type == INPUT_STREAM; });
}

int hdfsFileIsOpenForWrite(hdfsFile file) {
  return AskHandle(file, [&] { return file->type == OUTPUT_STREAM; });
}

int hdfsFileUsesDirectRead(hdfsFile file) {
  return AskHandle(file, [&] { return file->flags & hdfsFile_internal::DirectRead; });
}

void hdfsFileDisableDirectRead(hdfsFile file) {
  // Only Java streams have this flag. The flags of this library's own files are never written to,
  // for other threads may read them at the same time.
  if (hdfsFileUsesDirectRead(file)) file->flags &= ~hdfsFile_internal::DirectRead;
}

int hdfsFileGetReadStatistics(hdfsFile file, hdfsReadStatistics** stats) {
  return Answer([&] {
    const InodePlus* const stream = StreamOf(file);
    if (!stream || !stats) return -EINVAL;
    // Read before the total, so that the local bytes never exceed it.
    const uint64_t local = stream->localBytesRead();
    *stats = new hdfsReadStatistics{stream->totalBytesRead(), local, 0, 0};
    return 0;
  });
}

int64_t hdfsReadStatisticsGetRemoteBytesRead(const hdfsReadStatistics* stats) {
  if (stats) return stats->totalBytesRead - stats->totalLocalBytesRead;
  errno = EINVAL;
  return -1;
}

void hdfsFileFreeReadStatistics(hdfsReadStatistics* stats) {
  delete stats;
}
