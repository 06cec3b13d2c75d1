#pragma once

#include <cstddef>
#include <functional>
#include <thread>

namespace vorl::fs {

// Starts a thread of the library's own: every thread that isn't a caller's.
//
// Signals are the host program's business, and its handlers expect its own
// threads: none is delivered here, except what a fault of the thread itself
// raises. So a write to a closed socket answers with an error.
//
// Answers 0, or an error code if the system has no thread left.
int StartBackgroundThread(std::function<void()> run, std::thread* thread);

// The same for one that nobody joins, with a stack of this size.
int StartDetachedThread(std::function<void()> run, size_t stackBytes);

}  // namespace vorl::fs
