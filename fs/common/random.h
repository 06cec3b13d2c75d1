#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// Bytes that nobody can guess, good enough for keys. Any thread may call it.
void GenerateRandomBlock(void* to, size_t count);

// A cipher's IVs: 16 bytes that must never meet the same key twice. Each thread
// starts at a random number and counts up from there, by 256^k for data whose
// length takes k bytes. A forked child starts anew, as it may share its keys
// with the parent.
//
// Copies the calling thread's number, then counts.
void GetAndUpdateIV(uint8_t* iv, uint32_t dataLen);

// The number itself, which is the next IV, so that a test can choose it.
uint8_t* GetThreadSpecificIV();

}  // namespace vorl::fs
