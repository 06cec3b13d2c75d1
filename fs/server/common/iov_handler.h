#pragma once

#include <sys/uio.h>

#include <cstddef>

namespace vorl::fs {

// A cursor over a list of buffers that are one string of bytes: copies in and
// out of it and maps ranges of it onto other lists. Work at rising offsets goes
// on where the last one ended.
//
// Every range that a caller names lies inside the list. The list is borrowed,
// unless AllocInit made it.
class IOVHandler {
 public:
  IOVHandler() = default;
  IOVHandler(const iovec* iov, int niov, size_t totalLen)
      : iov_(iov), niov_(niov), totalLen_(totalLen) {}
  ~IOVHandler() { ReleaseMem(); }

  IOVHandler(const IOVHandler&) = delete;
  IOVHandler& operator=(const IOVHandler&) = delete;

  // A list of its own, in buffers of 8 KiB.
  void AllocInit(size_t byteCount);
  void ReleaseMem();

  void SeekToOffset(size_t offset);

  void CopyIn(const void* source, size_t byteCount, size_t offset);
  void CopyOut(void* destination, size_t byteCount, size_t offset);
  // Fills the entries of `list` in turn. Answers the bytes copied, fewer than
  // asked for when the list is full.
  size_t CopyOutIovec(const iovec* list, int count, size_t offset, size_t byteCount);

  // Describes a range by entries that point into this list's buffers. Answers 0,
  // or E2BIG when it takes more than `capacity`; those are written then.
  int Map(size_t offset, size_t byteCount, iovec* list, int capacity, int* count);

 private:
  void Rewind();
  template <class Visit>
  bool Advance(size_t byteCount, Visit visit);
  template <class Visit>
  bool VisitRange(size_t offset, size_t byteCount, Visit visit);

  const iovec* iov_ = nullptr;
  int niov_ = 0;
  size_t totalLen_ = 0;
  bool allocVec_ = false;

  // The cursor: its place in the whole, the entry it is in, its place in there.
  size_t curOff_ = 0;
  int curIdx_ = 0;
  size_t curoffInIov_ = 0;
};

}  // namespace vorl::fs
