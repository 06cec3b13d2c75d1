#pragma once

#include <vector>

#include "fs/proto/security.pb.h"

namespace vorl::fs {

// Answers the identity of this process on the cluster: its user, and a list of
// groups. The list begins with `adminGid`, the group of the cluster's
// administrators, and goes on with the process's own groups.
CredentialsMsg ProcessCredentials(uint32_t adminGid);

CredentialsMsg MakeCredentials(uint32_t uid, uint32_t adminGid, uint32_t gid,
                               const std::vector<uint32_t>& groups);

}  // namespace vorl::fs
