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
// All users may write there, so it is read as hints of a stranger: addresses and
// nothing else, and no more than a process would write. What it lacks or what goes
// wrong with it is no error.
//
// A server is address << 32 | port here, as RpcBinding::GetPeer names it.
namespace vorl::fs {

std::vector<uint64_t> ReadUnreachableRadas(const std::string& folder, const std::string& cluster);

// Replaces the cluster's line; without servers it gets none. The folder is made
// if need be.
void PersistUnreachableRadas(const std::string& folder, const std::string& cluster,
                             const std::vector<uint64_t>& radas);

}  // namespace vorl::fs
