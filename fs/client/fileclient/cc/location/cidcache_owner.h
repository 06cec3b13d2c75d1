#pragma once

#include <string>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

// What a CidCache needs of the client that it is a part of. Any thread calls it.
class CidCacheOwner {
 public:
  // Says for whom a request is made. 0 or an error code; then the request must
  // not be sent, for without an identity it would be made for root.
  virtual int AddCredentials(CredentialsMsg* creds) const = 0;

  // Where the client stands, seen from the cluster: bit 1 inside, bit 2 outside.
  virtual int clientClass() const = 0;
  virtual void SetClientClass(int clientClass) = 0;

  // Which addresses of servers it asks for.
  IPType getIPType() const {
    const int type = clientClass() & INTERNAL_EXTERNAL_BOTH;
    return type == 0 ? INTERNAL_ONLY : static_cast<IPType>(type);
  }

  // Of the process's user.
  virtual std::string userName() const = 0;

  // Where the cluster's coordination service is.
  virtual void SetZkConnectString(const std::string& text) = 0;

 protected:
  ~CidCacheOwner() = default;
};

}  // namespace vorl::fs
