#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// Writes a host's IPv4 addresses into `addresses`, as many as `bytes` hold, in
// network byte order, and their number into `count`. Answers 0, or -1 for a
// name that can't be resolved. Without a host or a buffer it answers 0 and
// leaves `count` alone.
int GetIpv4AddrByName(const char* host, uint32_t* addresses, size_t bytes, int* count);

}  // namespace vorl::fs
