#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>

#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

// What the operations that change the namespace have in common.
namespace vorl::fs {

constexpr RequestPolicy FileUpdate(uint16_t procedure, const char* name) {
  return {.procedure = procedure, .name = name, .isUpdate = true};
}

// A piece of a profile line, made only if such lines are written. It lives to the end
// of the statement that sends.
class ProfileText {
 public:
  [[gnu::format(printf, 2, 3)]] explicit ProfileText(const char* format, ...) {
    text_[0] = '\0';
    if (!GTrace::Records(TraceModule::ClntProfileRpc, TraceLevel::DEBUG)) return;
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text_, sizeof text_, format, arguments);
    va_end(arguments);
  }
  operator const char*() const { return text_; }

 private:
  char text_[1024];
};

// What has the name that a request was to give, if a reply got lost and the request then failed
// with `sign`: that may be its own work.
bool FindOwnWork(ClusterClient* client, int sign, int err, bool replyLost, const FidMsg& dir,
                 const char* name, FidMsg* fid, ClientFileAttr* attr);

// A path that goes on in another cluster is no error worth a line in the log.
#define TRACE_FAILED_LOOKUP(err, ...)     \
  do {                                    \
    if ((err) == PathLeavesCluster) {     \
      GTRACE(Client, DEBUG, __VA_ARGS__); \
    } else {                              \
      GTRACE(Client, ERROR, __VA_ARGS__); \
    }                                     \
  } while (false)

// For credentials that a caller brings: a server would take empty ones for root's.
inline bool NamesAUser(const CredentialsMsg* creds) {
  return creds && creds->has_uid() && creds->gids_size() > 0;
}

// For callers that may or may not want them.
inline void TellAttrs(const AttrMsg& attr, const Fid& fid, ClientFileAttr* fattr) {
  if (!fattr) return;
  GetAttrFromMsg(attr, fattr);
  fattr->fid = fid;
}

// Servers tell a container's size in blocks.
constexpr uint64_t ContainerBytes(uint64_t blocks) {
  return blocks * 8192;
}

template <class Reply>
void TellContainerSize(const Reply& reply, uint64_t* bytes) {
  if (bytes && reply.has_containernumblocks()) *bytes = ContainerBytes(reply.containernumblocks());
}

}  // namespace vorl::fs
