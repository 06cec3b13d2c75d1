#pragma once

#include <vector>

#include "fs/proto/security.pb.h"

namespace vorl::fs {

// Answers who this process is on the cluster: its user, and as groups first
// that of the cluster's administrators, then the process's own.
CredentialsMsg ProcessCredentials(uint32_t adminGid);

CredentialsMsg MakeCredentials(uint32_t uid, uint32_t adminGid, uint32_t gid,
                               const std::vector<uint32_t>& groups);

}  // namespace vorl::fs
