#pragma once

#include <vector>

#include "fs/proto/security.pb.h"

namespace vorl::fs {

// Who this process is to the cluster: its user, the cluster's administrator
// group, then the groups of the process, each once.
CredentialsMsg ProcessCredentials(uint32_t adminGid);

CredentialsMsg MakeCredentials(uint32_t uid, uint32_t adminGid, uint32_t gid,
                               const std::vector<uint32_t>& groups);

}  // namespace vorl::fs
