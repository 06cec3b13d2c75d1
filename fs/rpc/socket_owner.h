#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <optional>

namespace vorl::fs {

// Which user of this host has opened `socket`, a TCP connection's end that is
// connected to `other`. None if there is no such user, or if it can't be told.
//
// May have to wait for the kernel to load a module, so it isn't for the RPC thread.
std::optional<uint32_t> OwnerOfSocket(const sockaddr_in& socket, const sockaddr_in& other);

}  // namespace vorl::fs
