#pragma once

#include <cstddef>

// Memory for rows that one thread makes and another frees, megabytes at a time. The heap would give
// such memory back to the system after every flush and fetch it anew, which costs as much as
// filling it. So up to 32 MiB of freed blocks are kept for the next rows. Any thread may call.
namespace vorl::fs {

// Null if memory is short.
void* AllocRowBlock(size_t size);
void FreeRowBlock(void* block);

}  // namespace vorl::fs
