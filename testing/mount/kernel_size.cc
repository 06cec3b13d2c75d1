#include "kernel_size.h"

#include <cerrno>
#include <semaphore>

namespace vorl::mount {
namespace {

// Reads a byte as the calling thread's user. Returns false if he may not read the file, or if that
// fails.
bool ReadByte(const FuseFid& fid, off_t offset, char* byte) {
  const hdfsFile file = open_ll(fs, &fid, O_RDONLY | O_DIRECT, 0, nullptr, nullptr, 0);
  if (!file) return false;
  iovec iov[2];
  void* pages[2];
  int count, mode;
  bool eof;
  const bool isRead = read_ll(fs, file, iov, &count, offset, 1, &eof, pages, &mode, 0, 1) == 1;
  if (isRead) *byte = *static_cast<char*>(iov[0].iov_base);
  release_pages(file, pages, count, mode);
  closefile_ll(fs, file, /*flush=*/false);
  return isRead;
}

}  // namespace

int KernelSize::Opened(fuse_ino_t id, bool writes, bool truncates) {
  const Node& node = NodeOf(id);
  // A thread that stores a byte waits in the kernel until reads and writes of this page are
  // answered. Other threads must be left to answer them, however many programs open files.
  static std::counting_semaphore places(MaxThreads / 4);
  if (node.isAttributeFile || !places.try_acquire()) {
    fuse_lowlevel_notify_inval_inode(session, id, -1, 0);
    writers_ += writes;
    return 0;
  }
  std::unique_lock lock(opening_);
  if (truncates) size_ = 0;  // after the reply, the kernel itself takes the file for empty
  const int code = truncates ? 0 : Refresh(id, node.fid);
  if (code == 0) writers_ += writes;
  lock.unlock();
  places.release();
  return code;
}

int KernelSize::Refresh(fuse_ino_t id, const FuseFid& fid) {
  FuseFileAttr attr = {};
  if (getattr_ll(fs, &fid, &attr, DEFAULT) != 0) return errno;
  const off_t size = attr.stbuf.st_size;
  if (size_.exchange(size) == size) return 0;
  // The old size has to go first, for the file may have become smaller.
  fuse_lowlevel_notify_inval_inode(session, id, -1, 0);
  if (size == 0) return 0;
  // With a stored byte, the kernel takes over the size at once. It has to be the file's last byte,
  // because programs may read it. And if a program is just writing another byte to this place, the
  // kernel may send the stored one instead. So store nothing while the file has writers here.
  char last;
  fuse_bufvec bytes = FUSE_BUFVEC_INIT(1);
  bytes.buf[0].mem = &last;
  if (writers_ > 0 || !ReadByte(fid, size - 1, &last) ||
      fuse_lowlevel_notify_store(session, id, size - 1, &bytes, fuse_buf_copy_flags{}) != 0) {
    size_ = Unsure;
  }
  return 0;
}

}  // namespace vorl::mount
