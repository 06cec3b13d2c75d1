#pragma once

#include <pthread.h>

namespace vorl::fs {

// Calls a function when the thread ends, to free what the thread keeps for itself:
//
//   constinit thread_local Cipher* cipher = nullptr;
//   constinit thread_local AtThreadEnd freeCipher([] { delete std::exchange(cipher, nullptr); });
//
// No `thread_local` object of the library has a destructor: such an object registers itself at its
// first use, and glibc ends the process if it has no memory for that.
class AtThreadEnd {
 public:
  using Function = void (*)();
  constexpr explicit AtThreadEnd(Function function) : function_(function) {}

  // Call this before the thread keeps anything that the function has to free. Answers false if
  // there is no memory to register the function: then it won't be called.
  //
  // The function is called once, when the thread ends, after the destructors of the program's own
  // thread-local objects. These destructors, and other functions that run at the thread's end, may
  // still use the library and call Arm again.
  [[nodiscard]] bool Arm() { return isArmed_ || Enlist(); }

 private:
  static void EndThread(void* first);
  bool Enlist();

  static const pthread_key_t first_;  // holds the newest object that the thread has armed
  const Function function_;
  AtThreadEnd* next_ = nullptr;
  bool isArmed_ = false;
};

}  // namespace vorl::fs
