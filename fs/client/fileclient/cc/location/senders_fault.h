#pragma once

#include <google/protobuf/message_lite.h>

#include <cerrno>
#include <cstdint>

#include "fs/common/security/cipher.h"
#include "fs/rpc/frame.h"

namespace vorl::fs {

// Whether SendRequest has answered `err` for a reason that lies in this process, so that neither
// another try nor another server would help. `dataLen` is the length of the bulk data.
inline bool IsSendersFault(int err, const google::protobuf::MessageLite& request,
                           uint64_t dataLen = 0) {
  if (err == ENOTCONN || err == ENOMEM) return true;
  // A garbled frame from the server gives E2BIG, too.
  return err == E2BIG && (!request.IsInitialized() || dataLen > MaxMsgPayloadLen ||
                          request.ByteSizeLong() + Cipher::Overhead > MaxMsgLen);
}

}  // namespace vorl::fs
