#pragma once

#include <cstddef>

// Memory for rows that one thread makes and another frees, megabytes at a time. The heap
// would hand those to the system after every flush and fetch them anew, which costs as much
// as filling them. So up to 32 MiB of the larger blocks are kept. Any thread may call.
namespace vorl::fs {

// Null if memory is short.
void* AllocRowBlock(size_t size);
void FreeRowBlock(void* block);

}  // namespace vorl::fs
