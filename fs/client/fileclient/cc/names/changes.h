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

// A piece of a profile line. Its text is made only if such lines are written. Create it within the
// statement that sends the request: it lives to the end of that statement.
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

// Call this after a request that should have given `name` to something new. If that failed with
// EEXIST after a lost reply, the name may be taken by the request's own work. Only then this looks
// up what has the name: it fills `fid` and `attr`, and answers true.
bool FindOwnWork(ClusterClient* client, int err, bool replyLost, const FidMsg& dir,
                 const char* name, FidMsg* fid, ClientFileAttr* attr);

// Asks the master of `dir` what has `name` there, without following a link. `file` stays empty if
// the master says that nothing has that name. If this function itself answers ENOENT, that says
// nothing about the name: the container may have no master.
int AskMaster(ClusterClient* client, const CredentialsMsg& creds, const FidMsg& dir,
              const char* name, std::optional<Fid>* file);

// The steps around a request that takes a name out of its directory.
//
// Once a reply was lost, the request may have done its work, and another client may have made a
// file of that name since. A repeat would remove that file. So the name is looked up before each
// further attempt, and nothing is sent unless it still belongs to the file that was meant.
class TakesName final : public RequestSteps {
 public:
  // `file` is what has the name; for a volume link that is the link itself. It is null or empty if
  // the caller doesn't know: then whatever has the name after the first lost reply is taken for it.
  // `creds` are those of the request, and must live as long as this object.
  TakesName(ClusterClient* client, const CredentialsMsg& creds, const FidMsg& dir, const char* name,
            const FidMsg* file);

  // Whether a server's reply was lost. If so, an ENOENT can mean that the request has done its
  // work.
  bool replyLost() const { return replyLost_; }
  const std::optional<Fid>& file() const { return file_; }
  // Whether nothing was sent, because the name no longer belonged to the file.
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

// Sends a request whose work is done once `name` no longer belongs to `file`. Sets `replyLost`,
// which may be null, if a server may have done the work although its reply was lost.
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

// Logs a look-up that failed. A path that goes on in another cluster is no error, so it gets only a
// DEBUG line.
#define TRACE_FAILED_LOOKUP(err, ...)     \
  do {                                    \
    if ((err) == PathLeavesCluster) {     \
      GTRACE(Client, DEBUG, __VA_ARGS__); \
    } else {                              \
      GTRACE(Client, ERROR, __VA_ARGS__); \
    }                                     \
  } while (false)

// Whether credentials that a caller brings name a user. A server would take empty ones for root's.
inline bool NamesAUser(const CredentialsMsg* creds) {
  return creds && creds->has_uid() && creds->gids_size() > 0;
}

// Fills `fattr`, unless the caller doesn't want the attributes and has passed null.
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
