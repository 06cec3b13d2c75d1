#pragma once

#include <pthread.h>

namespace vorl::fs {

// Calls a function when its thread ends. It frees what a thread keeps for itself:
//
//   constinit thread_local Cipher* cipher = nullptr;
//   constinit thread_local AtThreadEnd freeCipher([] { delete std::exchange(cipher, nullptr); });
//
// No `thread_local` object of the library has a destructor: such an object registers itself at
// its first use, and glibc ends the process if it has no memory for that.
class AtThreadEnd {
 public:
  using Function = void (*)();
  constexpr explicit AtThreadEnd(Function function) : function_(function) {}

  // Call this before the thread keeps anything. False if there is no memory for it: then the
  // function won't be called. The thread's end calls it once, after the destructors of the
  // program's own thread-local objects; these and other clean-up may still use the library and
  // call this again.
  [[nodiscard]] bool Arm() { return isArmed_ || Enlist(); }

 private:
  static void EndThread(void* first);
  bool Enlist();

  static const pthread_key_t first_;  // of the thread's armed ones
  const Function function_;
  AtThreadEnd* next_ = nullptr;
  bool isArmed_ = false;
};

}  // namespace vorl::fs
