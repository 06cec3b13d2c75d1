#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace vorl::fs {

// Whom a thread acts for, if not for the process's own user.
struct currentUserInfo {
  static constexpr gid_t NoGid = -1;

  uid_t userID = 0;
  std::vector<gid_t> groupIDList;
  gid_t egid = NoGid;     // a further group
  uint32_t clientIp = 0;  // of the remote client that the thread serves; 0: none
  std::string encryptedImpersonationMsg;
};

// Binds an identity to the calling thread, and gives it back its former one at
// the end. Nothing else rebinds it.
class ThreadIdentity {
 public:
  // Null for the process's own.
  explicit ThreadIdentity(std::shared_ptr<const currentUserInfo> user);
  ~ThreadIdentity();
  ThreadIdentity(const ThreadIdentity&) = delete;
  ThreadIdentity& operator=(const ThreadIdentity&) = delete;

  // Work that is handed to another thread takes this along.
  static std::shared_ptr<const currentUserInfo> Current();

 private:
  std::shared_ptr<const currentUserInfo> former_;
};

// The user that this process runs as.
struct ProcessIdentity {
  static ProcessIdentity Read();

  uid_t clientUid = 0;
  std::vector<gid_t> clientGids;  // the effective one first
};

}  // namespace vorl::fs
