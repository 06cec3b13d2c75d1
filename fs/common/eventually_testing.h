#pragma once

#include <chrono>
#include <thread>

namespace vorl::fs {

// Waits until holds() is true. Answers false if that takes more than a minute.
template <class Condition>
bool Eventually(Condition holds) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!holds()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  return true;
}

}  // namespace vorl::fs
