// Removing one name.

#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesRemove;

// Whether a server no longer found the name after a reply had got lost: the request has done its
// work, or somebody else was faster. ENOENT without a reply means another thing.
template <class Reply>
bool HadGone(int err, bool replyLost, const Reply& reply) {
  return err == ENOENT && replyLost && reply.status() == ENOENT;
}

}  // namespace

int ClusterClient::Unlink(const FidMsg* parentFid, const char* name) {
  UnlinkRequest request;
  *request.mutable_parent() = *parentFid;
  request.set_name(name);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  UnlinkResponse reply;
  bool replyLost = false;
  const int err = Send(this, FileUpdate(UnlinkProc, "UnlinkProc"), *parentFid, request, &reply,
                       {.words = "Unlink File ", .of = name, .replyLost = &replyLost});
  if (err && !HadGone(err, replyLost, reply)) {
    GTRACE(Client, ERROR, "Unlink failed for file %s, error %s(%lld)", name, STRERROR(err), err);
    return err;
  }
  GTRACE(Client, DEBUG, "Unlink: File %s, Success", name);
  return 0;
}

int ClusterClient::Rmdir(const FidMsg* parent, const char* name) {
  GTRACE(Client, DEBUG, "removing dir %s", name);
  RmdirRequest request;
  *request.mutable_parent() = *parent;
  request.set_name(name);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  RmdirResponse reply;
  bool replyLost = false;
  int err = Send(this, FileUpdate(RmdirProc, "RmdirProc"), *parent, request, &reply,
                 {.words = "Rmdir Dir ", .of = name, .replyLost = &replyLost});
  if (HadGone(err, replyLost, reply)) err = 0;
  if (err)
    GTRACE(Client, ERROR, "Rmdir failed for dir %s, error %s(%lld)", name, STRERROR(err), err);
  GTRACE(Client, DEBUG, "Rmdir: Dir %s, err %lld", name, err);
  return err;
}

}  // namespace vorl::fs
