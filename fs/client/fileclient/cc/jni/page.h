#pragma once

#include <jni.h>
#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <vector>

namespace vorl::fs {

// The Page objects of one read or write, each read once and checked. Those without
// valid bytes are left out. Lives on the native's stack.
class JavaPages {
 public:
  // Bytes that follow each other in the file, with one vector for each of its pages.
  struct Batch {
    uint64_t offset;
    uint32_t length;
    std::span<const iovec> iov;
  };

  // Those to read into end at a null, and their buffers must take bytes.
  enum Use { ToWrite, ToReadInto };
  JavaPages(JNIEnv* env, jobjectArray pageArray, Use use);
  // Pages that a server may still use get other memory.
  ~JavaPages();
  JavaPages(const JavaPages&) = delete;
  JavaPages& operator=(const JavaPages&) = delete;

  // False if the array, or any page in it, is unfit.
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
  std::vector<Place> places_;  // of each vector
  size_t next_ = 0;
};

}  // namespace vorl::fs
