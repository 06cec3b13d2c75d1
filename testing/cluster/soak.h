#pragma once

#include <cstdlib>

// How long the model tests run, and on which random numbers.
namespace vorl::fs::standin {

inline int NumberFromEnvironment(const char* name, int otherwise) {
  const char* text = getenv(name);
  return text ? atoi(text) : otherwise;
}
inline unsigned SoakSeed() {
  return NumberFromEnvironment("VORL_SOAK_SEED", 1);
}
inline int SoakFaults(int usually) {
  return NumberFromEnvironment("VORL_SOAK_FAULTS", usually);
}

}  // namespace vorl::fs::standin
