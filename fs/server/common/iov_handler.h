#pragma once

#include <sys/uio.h>

#include <cstddef>

namespace vorl::fs {

// Treats a list of buffers as one string of bytes: copies bytes into and out of
// it, and maps parts of it onto other lists. It has a cursor at the place where
// the last call ended, so that calls with rising offsets don't search the list
// again.
//
// Callers may name only parts that lie inside the list. The list is borrowed,
// unless AllocInit has made it.
class IOVHandler {
 public:
  IOVHandler() = default;
  IOVHandler(const iovec* iov, int niov, size_t totalLen)
      : iov_(iov), niov_(niov), totalLen_(totalLen) {}
  ~IOVHandler() { ReleaseMem(); }

  IOVHandler(const IOVHandler&) = delete;
  IOVHandler& operator=(const IOVHandler&) = delete;

  // Makes a list of its own, with buffers of 8 KiB.
  void AllocInit(size_t byteCount);
  void ReleaseMem();

  void SeekToOffset(size_t offset);

  void CopyIn(const void* source, size_t byteCount, size_t offset);
  void CopyOut(void* destination, size_t byteCount, size_t offset);
  // Fills the entries of `list` one after the other. Answers the number of
  // bytes copied, which is less than `byteCount` if the list is full.
  size_t CopyOutIovec(const iovec* list, int count, size_t offset, size_t byteCount);

  // Describes a part by entries that point into this list's buffers. Answers 0,
  // or E2BIG if that takes more than `capacity` entries; then the first
  // `capacity` are written.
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

  // The cursor: its offset in the whole string, the index of its entry, and its
  // offset in that entry.
  size_t curOff_ = 0;
  int curIdx_ = 0;
  size_t curoffInIov_ = 0;
};

}  // namespace vorl::fs
