#pragma once

#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <optional>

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
// with EEXIST: that may be its own work.
bool FindOwnWork(ClusterClient* client, int err, bool replyLost, const FidMsg& dir,
                 const char* name, FidMsg* fid, ClientFileAttr* attr);

// What `name` stands for by the word of its directory's master, without following a link; nothing
// if that says that there is none. An ENOENT is no such word: the container may have no master.
int AskMaster(ClusterClient* client, const CredentialsMsg& creds, const FidMsg& dir,
              const char* name, std::optional<Fid>* file);

// Stands around a request that takes a name out of its directory.
//
// Once a reply was lost, the request may have done its work, and somebody else may have made a file
// of that name since, which a repeat would take. So the name is looked up before each further
// attempt, and unless it still is the file that was meant, nothing is sent.
class TakesName final : public RequestSteps {
 public:
  // `file` is what the name itself is, volume links included; null or empty if the caller doesn't
  // know. Then whatever has the name after the first lost reply passes for it. `creds` are those of
  // the request, and live as long.
  TakesName(ClusterClient* client, const CredentialsMsg& creds, const FidMsg& dir, const char* name,
            const FidMsg* file);

  // An ENOENT that came of this, or after this, can mean that the work is done.
  bool replyLost() const { return replyLost_; }
  const std::optional<Fid>& file() const { return file_; }
  // The name was no longer the file's, and so nothing was sent.
  bool hasGone() const { return hasGone_; }

  int BeforeAttempt(Attempt*) override;
  bool EndsWith(Attempt* attempt) override {
    replyLost_ |= attempt->lostReply();
    return false;
  }

 private:
  ClusterClient* const client_;
  const CredentialsMsg& creds_;
  const FidMsg& dir_;
  const char* const name_;
  std::optional<Fid> file_;
  bool replyLost_ = false;
  bool hasGone_ = false;
};

// Sends a request whose work is done once `name` is no longer that file's. `replyLost`, which may
// be null, is set if a server may have done it without being heard.
template <class Request, class Reply>
int SendRemoval(ClusterClient* client, const RequestPolicy& policy, const char* words,
                const FidMsg& dir, const char* name, const FidMsg* file, Request* request,
                Reply* reply, bool* replyLost = nullptr) {
  *request->mutable_parent() = dir;
  request->set_name(name);
  TakesName steps(client, request->creds(), dir, name, file);
  const int err =
      Send(client, policy, dir, *request, reply, {.words = words, .of = name, .steps = &steps});
  if (replyLost) *replyLost |= steps.replyLost();
  const bool foundNone = err == ENOENT && steps.replyLost() && reply->status() == ENOENT;
  return steps.hasGone() || foundNone ? 0 : err;
}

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
