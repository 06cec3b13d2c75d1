#pragma once

#include <cstdint>
#include <string>

#include "fs/proto/nfsmon.pb.h"

namespace vorl::fs {

// Sends requests to the NFS monitor of this host. That is a process which takes over virtual IP
// addresses and gives them up, as the location service wants it.
//
// Only one thread may use it.
class NfsMonitor {
 public:
  explicit NfsMonitor(const std::string& clusterName) : clusterName_(clusterName) {}

  // For a client that serves NFS, call this before the first request to the monitor. Answers 0 or
  // an error code.
  int GenerateNfsMonTicket();

  // Answers 0, an error of the transport, or the monitor's status.
  int SendReqToNfsMon(const NFSMonRequest& request);

  // Carries out the commands of the location service. Those that are meant for the monitor are sent
  // on. Answers whether the client has to register again.
  bool HandleFileServerCmds(
      const google::protobuf::RepeatedPtrField<rada::FileServerCommand>& commands);

  // The addresses that the monitor couldn't take over, by its last reply.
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
