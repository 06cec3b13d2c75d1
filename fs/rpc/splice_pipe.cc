/*
 * Sends vectors to a socket and passes whole pages through a pipe, so that they aren't copied.
 * Write fills the pipe with vmsplice only when it is empty, then empties it with splice, maybe
 * over several calls; other bytes go out with sendmsg. A refusal by the system clears works_, and
 * from then on only sendmsg is used.
 */
#include "fs/rpc/splice_pipe.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/host/standard_streams.h"
#include "fs/common/stats.h"
#include "fs/rpc/rpc_trace.h"

namespace vorl::fs {
namespace {

constexpr int PipeSize = 1 << 20;

// For a vector, the number of bytes in front of its first whole page, and in all its whole pages.
struct Pages {
  explicit Pages(const iovec& v) {
    constexpr size_t Mask = SplicePipe::PageSize - 1;
    // The negated address modulo 4096 is the way to the next page boundary. A vector of 10000
    // bytes at offset 3996 of a page has 100 bytes before it and 9900 behind, of which 8192 are
    // whole pages. The minimum is for vectors that end before the boundary.
    before = std::min(v.iov_len, -reinterpret_cast<uintptr_t>(v.iov_base) & Mask);
    size = (v.iov_len - before) & ~Mask;
  }
  size_t before;
  size_t size;
};

}  // namespace

bool StartsWithPages(iovec* iov, int* count) {
  int whole = 0;
  for (; whole < *count; ++whole) {
    const Pages pages(iov[whole]);
    if (pages.size == iov[whole].iov_len) continue;
    // An aligned vector with a tail can only be the last of the list, since its tail has to be
    // sent before the next vector.
    if (pages.before == 0 && pages.size > 0) iov[whole++].iov_len = pages.size;
    break;
  }
  if (whole > 0) {
    *count = whole;
    return true;
  }
  for (int i = 0; i < *count; ++i) {
    const Pages pages(iov[i]);
    if (pages.size == 0) continue;
    iov[i].iov_len = pages.before;
    *count = i + (pages.before > 0);
  }
  return false;
}

SplicePipe::~SplicePipe() {
  Close();
}

ssize_t SplicePipe::Write(int sock, iovec* iov, int count, int plain) {
  int flags = MSG_NOSIGNAL;
  if (inside_ == 0 && works_) {
    int behind = count - plain;
    const bool pages = StartsWithPages(iov + plain, &behind);
    if (pages && plain == 0) {
      works_ = Open() && TakePages(iov, behind);
    } else {
      const int before = pages ? plain : plain + behind;
      // Pages or other bytes follow at once, so the kernel may hold back a short packet to fill it
      // up.
      if (before < count) flags |= MSG_MORE;
      count = before;
    }
  }
  if (inside_ > 0) {
    // The socket may take less than the pipe holds. The rest stays inside_, and the next call goes
    // on with it before it looks at the vectors.
    const ssize_t moved = splice(fds_[0], nullptr, sock, nullptr, inside_, SPLICE_F_NONBLOCK);
    if (moved > 0) {
      moved_ += moved;
      inside_ -= moved;
      serverStats->rpc.splicedBytes += moved;
    }
    if (moved > 0 || errno == EAGAIN || errno == EINTR) return moved;
    RPC_TRACE(2, "INFO:Error in splice %d\n", errno);
    works_ = false;
  }
  if (!works_) Close();  // what it held is still in the vectors
  msghdr out = {};
  out.msg_iov = iov;
  out.msg_iovlen = count;
  return sendmsg(sock, &out, flags);
}

bool SplicePipe::Open() {
  if (fds_[0] >= 0) return true;
  if (pipe2(fds_, O_NONBLOCK | O_CLOEXEC) != 0) {
    RPC_TRACE(-1, "INFO:Unable to open pipes for vmsplice err = %d\n", errno);
    return false;
  }
  for (int& fd : fds_) fd = KeepOffStandard(fd);
  if (fcntl(fds_[1], F_SETPIPE_SZ, PipeSize) < 0) {
    RPC_TRACE(-1, "INFO:Unable to set F_SETPIPE_SZ  vmsplice %d err = %d\n", PipeSize, errno);
    return false;
  }
  return true;
}

bool SplicePipe::TakePages(const iovec* pages, int count) {
  const ssize_t taken = vmsplice(fds_[1], pages, count, SPLICE_F_NONBLOCK);
  if (taken > 0) {
    // Set, not added, because Write comes here only with an empty pipe. It may be less than was
    // offered if the pipe is full.
    inside_ = taken;
    return true;
  }
  RPC_TRACE(2, "INFO:Error in vmsplicing the data %d\n", errno);
  return false;
}

void SplicePipe::Close() {
  for (int& fd : fds_) {
    if (fd >= 0) close(fd);
    // Close can run again, from a later Write or the destructor, and mustn't close a number that
    // has been given to another file.
    fd = -1;
  }
  inside_ = 0;
}

}  // namespace vorl::fs
