#pragma once

#include <cstdint>
#include <string>

#include "fs/proto/nfsmon.pb.h"

namespace vorl::fs {

// The NFS monitor of this host. It takes over virtual IP addresses and gives them
// up, as the location service wants it.
//
// For one thread.
class NfsMonitor {
 public:
  explicit NfsMonitor(const std::string& clusterName) : clusterName_(clusterName) {}

  // Before it is first called for a client that serves NFS. 0 or an error code.
  int GenerateNfsMonTicket();

  // 0, an error of the transport, or the monitor's status.
  int SendReqToNfsMon(const NFSMonRequest& request);

  // What the location service wants: hands on what is meant for the monitor.
  // Answers whether the client is to register again.
  bool HandleFileServerCmds(
      const google::protobuf::RepeatedPtrField<rada::FileServerCommand>& commands);

  // The addresses that it couldn't take over, as it last told.
  const google::protobuf::RepeatedPtrField<rada::VirtualIPInfo>& failedVips() const {
    return savedMonResp_.failedvips();
  }

  uint16_t port_ = 9995;

 private:
  const std::string clusterName_;
  bool nfsMonTicketPresent_ = false;
  NFSMonResponse savedMonResp_;
};

}  // namespace vorl::fs
