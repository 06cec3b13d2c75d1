// Removing one name.

#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesRemove;

}  // namespace

int AskMaster(ClusterClient* client, const CredentialsMsg& creds, const FidMsg& dir,
              const char* name, std::optional<Fid>* file) {
  constexpr RequestPolicy Policy = {
      .procedure = PathWalkPlusProc, .name = "PathWalkPlusProc", .readsFromMaster = true};
  file->reset();
  PathWalkPlusRequest request;
  *request.mutable_parent() = dir;
  request.add_pathcomponents(name);
  *request.mutable_creds() = creds;

  PathWalkPlusResponse reply;
  const int err =
      Send(client, Policy, dir, request, &reply, {.words = "PathWalkPlus path ", .of = name});
  if (err == ENOENT && reply.pstatus() == WalkAbortedOnError) return 0;
  if (err == ESTALE && reply.status() == ESTALE) return 0;  // the directory has gone
  if (err) return err;
  if (reply.presult_size() != 1 || !reply.presult(0).has_node()) return EINVAL;
  *file = reply.presult(0).node();
  return 0;
}

TakesName::TakesName(ClusterClient* client, const CredentialsMsg& creds, const FidMsg& dir,
                     const char* name, const FidMsg* file)
    : client_(client), creds_(creds), dir_(dir), name_(name) {
  if (file && Fid(*file) != Fid()) file_ = *file;
}

int TakesName::BeforeAttempt(Attempt*) {
  if (!replyLost_) return 0;
  std::optional<Fid> now;
  // If this look-up fails, the request is sent all the same: its reply will tell whether the name
  // was still there. But EAGAIN says that a soft mount has tried enough.
  if (const int err = AskMaster(client_, creds_, dir_, name_, &now)) return err == EAGAIN ? err : 0;
  if (!file_) file_ = now;
  hasGone_ = !now || now != file_;
  return hasGone_ ? ENOENT : 0;
}

int ClusterClient::Unlink(const FidMsg* parentFid, const char* name, const FidMsg* file) {
  UnlinkRequest request;
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  UnlinkResponse reply;
  const int err = SendRemoval(this, FileUpdate(UnlinkProc, "UnlinkProc"), "Unlink File ",
                              *parentFid, name, file, &request, &reply);
  if (err) {
    GTRACE(Client, ERROR, "Unlink failed for file %s, error %s(%lld)", name, STRERROR(err), err);
    return err;
  }
  GTRACE(Client, DEBUG, "Unlink: File %s, Success", name);
  return 0;
}

int ClusterClient::Rmdir(const FidMsg* parent, const char* name, const FidMsg* dir) {
  GTRACE(Client, DEBUG, "removing dir %s", name);
  RmdirRequest request;
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  RmdirResponse reply;
  const int err = SendRemoval(this, FileUpdate(RmdirProc, "RmdirProc"), "Rmdir Dir ", *parent, name,
                              dir, &request, &reply);
  if (err)
    GTRACE(Client, ERROR, "Rmdir failed for dir %s, error %s(%lld)", name, STRERROR(err), err);
  GTRACE(Client, DEBUG, "Rmdir: Dir %s, err %lld", name, err);
  return err;
}

}  // namespace vorl::fs
