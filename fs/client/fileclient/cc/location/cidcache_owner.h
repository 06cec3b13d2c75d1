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

  // On which side of the cluster's network the client is: INTERNAL_ONLY, EXTERNAL_ONLY or both
  // bits.
  virtual int clientClass() const = 0;
  virtual void SetClientClass(int clientClass) = 0;

  // The kind of addresses that this client wants when it asks for servers.
  IPType getIPType() const {
    const int type = clientClass() & INTERNAL_EXTERNAL_BOTH;
    return type == 0 ? INTERNAL_ONLY : static_cast<IPType>(type);
  }

  // The name of the process's user.
  virtual std::string userName() const = 0;

  // Tells the client where the cluster's coordination service is.
  virtual void SetZkConnectString(const std::string& text) = 0;

 protected:
  ~CidCacheOwner() = default;
};

}  // namespace vorl::fs
