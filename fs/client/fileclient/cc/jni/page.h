#pragma once

#include <jni.h>
#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <vector>

namespace vorl::fs {

// The Java Page objects of one read or write. The constructor reads and checks each page once, and
// leaves out pages without valid bytes. Lives on the native's stack.
class JavaPages {
 public:
  // Pages that follow each other in the file, with one vector for each.
  struct Batch {
    uint64_t offset;
    uint32_t length;
    std::span<const iovec> iov;
  };

  // With ToReadInto, the array ends at its first null, and the buffers must be writable.
  enum Use { ToWrite, ToReadInto };
  JavaPages(JNIEnv* env, jobjectArray pageArray, Use use);
  // Gives new memory to each page whose old memory a server may still use.
  ~JavaPages();
  JavaPages(const JavaPages&) = delete;
  JavaPages& operator=(const JavaPages&) = delete;

  // False if the array is null or too long, or if a page in it can't be used.
  explicit operator bool() const { return fit_; }

  bool AtEnd() const { return next_ == iov_.size(); }
  Batch TakeBatch(size_t mostVectors);

 private:
  struct Place {
    uint64_t offset;  // in the file
    jsize index;      // in the array
  };

  bool Add(jobject page, jsize index, Use use);

  JNIEnv* const env_;
  const jobjectArray pageArray_;
  bool fit_ = false;
  std::vector<iovec> iov_;
  std::vector<Place> places_;  // where the page of each vector lies
  size_t next_ = 0;
};

}  // namespace vorl::fs
