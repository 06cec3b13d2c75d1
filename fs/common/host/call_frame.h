#pragma once

#include <pthread.h>

#include <cerrno>
#include <exception>
#include <new>

// Frames around work that others have asked for: the calls of a C program, and the items of thread
// pools. The work always ends with a code: no exception leaves it, and its thread isn't cancelled
// before it is done.
namespace vorl::fs {

constexpr int UnexpectedError = 255;  // EINTERNAL of hdfs.h

// Runs `work` and answers its code, or a code for the exception that has ended it.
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

// While this object lives, the calling thread can't be cancelled. If the thread ended in the middle
// of a call, other threads could still write to its stack, and its locks and counts would never be
// given back.
class NoCancellation {
 public:
  NoCancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  // If the thread may be cancelled at any instant, it can end right here. The system then unwinds
  // the stack as for an exception, hence noexcept(false).
  ~NoCancellation() noexcept(false) { pthread_setcancelstate(before_, nullptr); }
  NoCancellation(const NoCancellation&) = delete;
  NoCancellation& operator=(const NoCancellation&) = delete;

 private:
  int before_;
};

// The frame of a C function that may wait or call back. If the thread has been cancelled, it ends
// here, before the body runs, unless it is within another call of the library.
//
// A function that flushes, closes or frees something begins with a NoCancellation of its own, so
// that a cancelled thread doesn't end before what it has written is safe. cancelled_calls_test.cc
// checks each function.
template <class Body>
int InCall(Body body) {
  pthread_testcancel();
  const NoCancellation untilItReturns;
  const int before = errno;
  const int code = CodeOf(body);
  if (code == 0) errno = before;  // Go programs take any change for a failure
  return code;
}

}  // namespace vorl::fs
