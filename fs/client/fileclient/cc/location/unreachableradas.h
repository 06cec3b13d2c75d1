#pragma once

#include <cstdint>
#include <string>
#include <vector>

// By a file in a folder of their own, the processes of this host tell each other
// which servers of a location service they didn't reach, so that others ask those
// last. A line for each cluster:
//
//   name 10.0.0.1:7222 10.0.0.2:7222
//
// Servers come back, so a file that nobody has changed for ten minutes counts as empty.
//
// All users may write to this file, so it isn't trusted: a reader takes addresses and nothing else,
// and no more of them than a process would write. If the file is missing or broken, that is no
// error.
//
// A server is address << 32 | port here, as RpcBinding::GetPeer names it.
namespace vorl::fs {

std::vector<uint64_t> ReadUnreachableRadas(const std::string& folder, const std::string& cluster);

// Replaces the cluster's line, or removes it if `radas` is empty. Makes the folder if need be.
void PersistUnreachableRadas(const std::string& folder, const std::string& cluster,
                             const std::vector<uint64_t>& radas);

}  // namespace vorl::fs
