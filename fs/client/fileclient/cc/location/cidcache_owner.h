#pragma once

#include <string>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

// What a CidCache needs of the client that it is a part of. Any thread calls it.
class CidCacheOwner {
 public:
  // Fills in the user for whom a request is made. Answers 0 or an error code. After an error the
  // request must not be sent, for without an identity the servers would take it for root's.
  virtual int AddCredentials(CredentialsMsg* creds) const = 0;

  // The name of the process's user.
  virtual std::string userName() const = 0;

  // Tells the client where the cluster's coordination service is.
  virtual void SetZkConnectString(const std::string& text) = 0;

 protected:
  ~CidCacheOwner() = default;
};

}  // namespace vorl::fs
