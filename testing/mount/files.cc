// Open files.

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "kernel_size.h"
#include "requests.h"

namespace vorl::mount {
namespace {

constexpr size_t PageSize = 8192;  // the library's page size

struct File : Handle {
  File(fuse_req_t req, fuse_ino_t id) : Handle(req), fid(*FidOf(id)), size(KernelSizeOf(id)) {}
  ~File() {
    if (flags) size.Closed(*flags);
    if (stream) fuseCloseFile(fs, stream);
  }

  const FuseFid fid;
  KernelSize& size;
  std::optional<int> flags;   // of the open, once `size` has counted it
  hdfsFile stream = nullptr;  // none for ".dfs_attributes"
  std::string text;           // what ".dfs_attributes" contains

  // How many replies still use the stream's pages. The kernel may release the file right after a
  // reply, but the stream must stay open until it has its pages back.
  std::mutex lendingMtx;
  std::condition_variable returned;
  int lending = 0;  // guarded by lendingMtx
};

struct Opens {
  std::set<File*> files;
  std::set<FuseFid> removedFrom;
};
std::mutex opensMtx;
std::map<FuseFid, Opens> opens;  // guarded by opensMtx
std::condition_variable released;

int Close(File* file) {
  {
    std::unique_lock lock(file->lendingMtx);
    file->returned.wait(lock, [&] { return file->lending == 0; });
  }
  const hdfsFile stream = std::exchange(file->stream, nullptr);
  const int code = stream ? CodeOf(fuseCloseFile(fs, stream)) : 0;
  std::lock_guard hold(opensMtx);
  const auto place = opens.find(file->fid);
  place->second.files.erase(file);
  if (place->second.files.empty()) {
    if (!place->second.removedFrom.empty()) NoteChange();  // the file's hidden name has gone
    opens.erase(place);
    released.notify_all();
  }
  delete file;
  return code;
}

// Closes a file for which no program waits any more, so that an error can only be logged. The level
// is Fatal because the log writes only this level at once.
bool CloseAndLog(File* file) {
  const FuseFid fid = file->fid;
  const int code = Close(file);
  if (code) {
    fuseLogging(LogOfRequests, __LINE__, Fatal, "Writes to file %u.%u.%u were lost, error %d",
                fid.cid, fid.cinum, fid.uniq, code);
  }
  return code == 0;
}

int DescribeDirectory(const Node& node, int flags, std::string* text) {
  if ((flags & O_ACCMODE) != O_RDONLY || (flags & O_TRUNC)) return EACCES;
  FuseFileAttr attr = {};
  if (const int code = dfs_getattr_ll(fs, &node.directory, node.fid, &attr)) return code;
  *text = std::string("Compression=") + (attr.canCompress ? "true" : "false") +
          "\nChunkSize=" + std::to_string(attr.chunkSize);
  text->resize(attr.stbuf.st_size, '\n');
  return 0;
}

// Opens a file to which the kernel has granted access. If this fails, nothing of it stays.
int OpenNode(fuse_req_t req, fuse_ino_t id, int flags, fuse_file_info* info) try {
  const Node& node = NodeOf(id);
  auto file = std::make_unique<File>(req, id);
  if (node.isAttributeFile) {
    if (const int code = DescribeDirectory(node, flags, &file->text)) return code;
  } else {
    std::unique_lock<std::mutex> end;
    if (flags & O_TRUNC) end = file->size.TakeEnd();
    file->stream = open_ll(fs, &node.fid, flags, 0, nullptr, nullptr, 0);
    NoteChange();  // another host may have changed the file: listings from before tell an old size
    if (!file->stream) return errno;
  }
  if (const int code = file->size.Opened(flags)) return code;
  file->flags = flags;
  info->noflush = (flags & O_ACCMODE) == O_RDONLY;
  info->fh = NumberOf(file.get());
  // Merging needs no memory, so `opens` never gets an entry without a file.
  std::set<File*> entered = {file.get()};
  std::lock_guard hold(opensMtx);
  opens[node.fid].files.merge(entered);
  file.release();
  return 0;
} catch (const std::bad_alloc&) {
  return ENOMEM;
}

// Checks access-control expressions. The kernel can't do that: it knows only mode bits, and shares
// its pages among all users.
int CheckExpressions(const Node& node, int flags, fetch_loc_t from) {
  constexpr int OpenToExecute = 040;  // the kernel's flag for programs that it runs
  if (node.isAttributeFile) return 0;
  FuseFileAttr attr = {};
  if (getattr_ll(fs, &node.fid, &attr, from) != 0) return errno;
  if (!attr.hasAce) return 0;
  const int access = flags & O_ACCMODE;
  int wanted = 0, allowed = 0;
  if (flags & OpenToExecute) {
    wanted |= X_OK;
  } else if (access != O_WRONLY) {
    wanted |= R_OK;
  }
  if (access != O_RDONLY || (flags & O_TRUNC)) wanted |= W_OK;
  if (access_ll(fs, &node.fid, wanted, /*isDir=*/false, &allowed) != 0) return errno;
  return (allowed & wanted) == wanted ? 0 : EACCES;
}

int Open(fuse_req_t req, fuse_ino_t id, fuse_file_info* info) {
  const Node& node = NodeOf(id);
  // An open brings fresh attributes, so it is cheaper to check after it. But an open that truncates
  // would have emptied the file by then.
  const bool truncates = info->flags & O_TRUNC;
  int code = truncates ? CheckExpressions(node, info->flags, SERVER) : 0;
  if (code || (code = OpenNode(req, id, info->flags, info))) return code;
  if (!truncates && (code = CheckExpressions(node, info->flags, DEFAULT))) {
    Close(HandleOf<File>(info));
    return code;
  }
  if (fuse_reply_open(req, info) != 0) Close(HandleOf<File>(info));
  return 0;
}

int Create(fuse_req_t req, fuse_ino_t parent, const char* name, mode_t mode, fuse_file_info* info) {
  Node node = {};
  FuseFileAttr attr = {};
  int code =
      create_ll(fs, FidOf(parent), name, O_EXCL, 0, mode, nullptr, nullptr, &node.fid, &attr);
  NoteChange();
  // Another host has made the file first. After ESTALE, the kernel looks the name up again and
  // checks access.
  if (code == EEXIST && !(info->flags & O_EXCL)) return ESTALE;
  if (code) return code;
  const fuse_entry_param entry =
      Remember(node, attr.stbuf, ValidityOfName(*FidOf(parent), node, attr.stbuf));
  code = OpenNode(req, entry.ino, info->flags & ~O_TRUNC, info);
  if (code == 0 && fuse_reply_create(req, &entry, info) == 0) return 0;
  if (code == 0) Close(HandleOf<File>(info));
  Forget(entry.ino, 1);
  return code;
}

int Read(fuse_req_t req, fuse_ino_t, size_t size, off_t offset, fuse_file_info* info) {
  File& file = *HandleOf<File>(info);
  const hdfsFile stream = file.stream;
  if (!stream) {
    const std::string part = file.text.substr(std::min<size_t>(offset, file.text.size()), size);
    fuse_reply_buf(req, part.data(), part.size());
    return 0;
  }
  std::vector<iovec> iov(size / PageSize + 2);
  std::vector<void*> pages(iov.size());
  int count, mode;
  const auto read = [&] {
    const KernelSize::Reading underWay(&file.size, offset + size);
    bool eof;
    return read_ll(fs, stream, iov.data(), &count, offset, size, &eof, pages.data(), &mode, 1, 0);
  };
  ssize_t bytes = read();
  if (bytes >= 0 && static_cast<size_t>(bytes) < size && file.size.EndsEarly(offset + bytes)) {
    release_pages(stream, pages.data(), count, mode);
    bytes = read();
  }
  if (bytes < 0) return errno;
  if (static_cast<size_t>(bytes) < size) file.size.ReadShort(offset + bytes);
  std::unique_lock lock(file.lendingMtx);
  ++file.lending;
  lock.unlock();
  fuse_reply_iov(req, iov.data(), count);
  release_pages(stream, pages.data(), count, mode);
  lock.lock();
  if (--file.lending == 0) file.returned.notify_all();
  return 0;
}

// Returns an error code or 0.
int WriteBytes(const char* bytes, size_t size, off_t offset, const fuse_file_info* info) {
  File& file = *HandleOf<File>(info);
  std::unique_lock<std::mutex> end;
  // An append goes to the file's present end: `offset` is the end that the kernel saw when it last
  // asked. But mapped pages, for which the kernel doesn't set O_APPEND, and the parts of a direct
  // write, which come at the same time, belong at `offset`.
  if ((info->flags & O_APPEND) && !(info->flags & O_DIRECT)) {
    end = file.size.TakeEnd();
    FuseFileAttr attr = {};
    if (getattr_ll(fs, &file.fid, &attr, DEFAULT) != 0) return errno;
    offset = attr.stbuf.st_size;
  }
  const iovec iov = {const_cast<char*>(bytes), size};
  const auto write = [&] { return CodeOf(writev_ll(fs, file.stream, &iov, 1, offset, size)); };
  const int code = write();
  // The kernel sends a mapped page only once, through any stream that has the file mapped. If that
  // stream still had to tell an earlier write's error, the page must not be lost for it.
  return code && info->writepage ? write() : code;
}

int Write(fuse_req_t req, fuse_ino_t, const char* bytes, size_t size, off_t offset,
          fuse_file_info* info) {
  const int code = WriteBytes(bytes, size, offset, info);
  NoteChange();
  if (code) return code;
  HandleOf<File>(info)->size.Written(offset + size);
  fuse_reply_write(req, size);
  return 0;
}

// Called at each close(), which then returns this error to the program.
int Flush(fuse_req_t req, fuse_ino_t, fuse_file_info* info) {
  const hdfsFile stream = HandleOf<File>(info)->stream;
  const int code = stream ? fuseFlushBuffers(fs, stream) : 0;
  NoteChange();  // the file has a new time
  return Reply(req, code);
}

int Sync(fuse_req_t req, fuse_ino_t, int, fuse_file_info* info) {
  const hdfsFile stream = HandleOf<File>(info)->stream;
  const int code = stream ? CodeOf(flush_ll(fs, stream)) : 0;
  NoteChange();
  return Reply(req, code);
}

int Release(fuse_req_t req, fuse_ino_t, fuse_file_info* info) {
  CloseAndLog(HandleOf<File>(info));
  return Reply(req, 0);
}

}  // namespace

void NoteRemoval(const FuseFid& directory, const FuseFid& file) {
  std::lock_guard hold(opensMtx);
  const auto place = opens.find(file);
  if (place != opens.end()) place->second.removedFrom.insert(directory);
}

void WaitForReleases(const FuseFid& directory) {
  std::unique_lock lock(opensMtx);
  released.wait_for(lock, std::chrono::seconds(1), [&] {
    return std::none_of(opens.begin(), opens.end(), [&](const auto& open) {
      return open.second.removedFrom.contains(directory);
    });
  });
}

bool CloseAllFiles() {
  bool whole = true;
  while (!opens.empty()) {
    File* const file = *opens.begin()->second.files.begin();
    if (ActFor(file->opener) != 0) return false;
    whole &= CloseAndLog(file);
  }
  return whole;
}

void ServeFiles(fuse_lowlevel_ops* operations) {
  operations->open = Serve<Open>;
  operations->create = Serve<Create>;
  operations->read = Serve<Read, As::Opener>;
  operations->write = Serve<Write, As::Opener>;
  operations->flush = Serve<Flush, As::Opener>;
  operations->fsync = Serve<Sync, As::Opener>;
  operations->release = Serve<Release, As::Opener>;
}

}  // namespace vorl::mount
