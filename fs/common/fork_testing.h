#pragma once

#include <pthread.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>

namespace vorl::fs {

// Forks the process while another thread runs `work`. The child runs `work`, too, and is killed if
// that takes more than ten seconds. Answers how the child has ended, as waitpid tells it.
inline int ForkDuring(const std::function<void()>& work) {
  // fork() copies the process's memory in the order of its addresses. This block comes first and
  // takes a while, so that `work` still runs when the rest is copied.
  constexpr size_t Size = 32 << 20;
  void* const low = reinterpret_cast<void*>(1 << 30);
  void* const memory = mmap(low, Size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  madvise(memory, Size, MADV_NOHUGEPAGE);
  memset(memory, 1, Size);

  static std::atomic<bool> forks;
  static const int watching = pthread_atfork([] { forks = true; }, nullptr, nullptr);
  forks = watching != 0;
  std::thread other([&] {
    while (!forks) continue;
    work();
  });
  usleep(1000);
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    work();
    // Not _exit: the thread sanitizer would call `other` leaked there if it had ended by the fork.
    syscall(SYS_exit_group, 0);
  }
  other.join();
  int status = -1;
  waitpid(child, &status, 0);
  munmap(memory, Size);
  return status;
}

}  // namespace vorl::fs
