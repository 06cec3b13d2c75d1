#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <cstdint>

namespace vorl::fs {

// Moves whole pages of a caller's memory into a socket without copying them.
//
// The system reads the pages only when it sends them, which may be after the
// write has returned. Their owner may change them once the peer has answered,
// or once the socket has been reset: a plain close goes on sending.
class SplicePipe {
 public:
  static constexpr size_t PageSize = 4096;

  SplicePipe() = default;
  ~SplicePipe();
  SplicePipe(const SplicePipe&) = delete;
  SplicePipe& operator=(const SplicePipe&) = delete;

  // Like writev, but may write less: either the whole pages at the start, which go through the
  // pipe, or what stands before the first whole page. The first `plain` vectors are never taken for
  // pages. Changes the vectors.
  ssize_t Write(int sock, iovec* iov, int count, int plain);

  // Pages wait in the pipe: the next write has to go on with them.
  bool holdsData() const { return inside_ > 0; }

  // Bytes of pages that the socket has got so far.
  uint64_t moved() const { return moved_; }

 private:
  bool Open();
  bool TakePages(const iovec* pages, int count);
  void Close();

  int fds_[2] = {-1, -1};  // for reading, for writing
  uint64_t inside_ = 0;
  bool works_ = true;  // the system hasn't refused
  uint64_t moved_ = 0;
};

// If the vectors start with whole pages, shortens the list to these pages and answers true. Else
// shortens it to what stands before the first whole page and answers false.
bool StartsWithPages(iovec* iov, int* count);

}  // namespace vorl::fs
