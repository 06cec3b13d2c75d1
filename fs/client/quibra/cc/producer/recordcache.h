#pragma once

#include <cstddef>

// Memory for C records, which are made on one thread and destroyed on another by the million:
// the worst that can happen to malloc. Threads hand freed pieces on in bundles. The process
// keeps some 10 MB of them at most, and each thread one bundle.
namespace vorl::fs {

inline constexpr size_t RecordMemorySize = 72;

// Any thread may call.
void* TakeRecordMemory();
void GiveRecordMemory(void* piece);

}  // namespace vorl::fs
