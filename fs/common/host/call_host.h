#pragma once

#include <cxxabi.h>

#include <exception>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {

// Calls a callback of a C or C++ program. A callback must not throw an exception. If one does, this
// says so on standard error, and its caller goes on as after any callback: other threads may wait
// for what comes next.
template <class Callback, class... Arguments>
void CallHost(Callback* callback, Arguments... arguments) {
  constexpr char Line[] = "A callback has thrown an exception, but callbacks must not: %.1000s\n";
  try {
    callback(arguments...);
  } catch (const abi::__forced_unwind&) {
    throw;  // not an exception: the thread is ending
  } catch (const std::exception& thrown) {
    TellHost(Line, thrown.what());
  } catch (...) {
    TellHost(Line, "it is of an unknown type");
  }
}

}  // namespace vorl::fs
