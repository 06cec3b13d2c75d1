#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// Bytes that nobody can guess, good enough for keys. Any thread may call it.
void GenerateRandomBlock(void* to, size_t count);

// Writes the IV for the next encryption of `dataLen` bytes into `iv`: 16 bytes
// that must never be used twice with the same key.
//
// Each thread has a counter, which starts at a random number. This function
// copies the counter to `iv`, and then adds 256^k to it, where k is the number
// of bytes that `dataLen` itself takes. A forked child starts at a new random
// number, for it may share its keys with the parent.
void GetAndUpdateIV(uint8_t* iv, uint32_t dataLen);

// The calling thread's counter, which is the next IV. For tests, which may
// write another value into it.
uint8_t* GetThreadSpecificIV();

}  // namespace vorl::fs
