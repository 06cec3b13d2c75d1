#pragma once

#include <pthread.h>

#include <cerrno>
#include <exception>
#include <new>

// What stands around the work that others have asked for: a C program's calls, and the items
// of thread pools. It ends with a code, and neither with an exception nor with its thread.
namespace vorl::fs {

constexpr int UnexpectedError = 255;  // EINTERNAL of hdfs.h

// Answers the work's code, or that of the exception that has ended it.
template <class Work>
int CodeOf(Work work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return ENOMEM;
  } catch (const std::exception&) {
    return UnexpectedError;
  }
}

// For as long as it lives, its thread can't be cancelled. Other threads write to the stack of
// one that waits for them, and its locks and counts are to be given back.
class NoCancellation {
 public:
  NoCancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  // Whoever can be cancelled at any instant may end right here.
  ~NoCancellation() noexcept(false) { pthread_setcancelstate(before_, nullptr); }
  NoCancellation(const NoCancellation&) = delete;
  NoCancellation& operator=(const NoCancellation&) = delete;

 private:
  int before_;
};

// The frame of a C function that may wait, or call back. A thread that has been cancelled ends
// here, unless it is within another call.
//
// A function that flushes, closes or frees something begins with a NoCancellation of its own: a
// thread that has written something gets that far. cancelled_calls_test.cc checks each function.
template <class Body>
int InCall(Body body) {
  pthread_testcancel();
  const NoCancellation untilItReturns;
  return CodeOf(body);
}

}  // namespace vorl::fs
