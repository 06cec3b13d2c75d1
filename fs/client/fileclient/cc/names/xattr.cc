// Extended attributes. They are never cached.

#include <cerrno>
#include <cstring>
#include <string_view>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

// Carries reads, changes and listings of extended attributes to the servers. A call that takes a
// name checks it first, and answers EINVAL without sending anything if the name is malformed. Then
// it fills in a request for Ask, which adds the fid and the credentials and sends it. Changes go
// through Change, which wraps Ask to reinterpret an ENOENT and to keep the path cache right.
constexpr auto ThisFile = TraceFile::NamesXattr;

constexpr std::string_view AccessExpressions = "ace";

// Sends a request for an attribute of `fid`. `reply` may be null.
template <class Request, class Reply>
int Ask(ClusterClient* client, const char* what, const RequestPolicy& policy, const FidMsg& fid,
        Request* request, Reply* reply, const RequestOptions& options) {
  *request->mutable_node() = fid;
  // If this fails, nothing is sent, and the caller gets the error without a trace line from here.
  if (const int err = client->AddCredentials(request->mutable_creds())) return err;
  // Send gets a reply object in any case, so a caller that wants only the error code may pass
  // null.
  Reply discarded;
  const int err = Send(client, policy, fid, *request, reply ? reply : &discarded, options);
  if (err) {
    GTRACE(Client, DEBUG, "%s failed, error %s(%lld), Fid %llu.%llu.%llu", what, STRERROR(err), err,
           FID_ARGS(fid));
  }
  GTRACE(Client, DEBUG, "%s: exit %lld", what, err);
  return err;
}

// Sends a change of an attribute. If a server no longer finds the attribute after a lost reply, it
// has been removed. The access expressions of a directory say who may pass it, so the paths through
// it are dropped from the cache.
template <class Request, class Reply>
int Change(ClusterClient* client, const char* what, const RequestPolicy& policy, const FidMsg& fid,
           Request* request, Reply* reply, RequestOptions options) {
  bool replyLost = false;
  options.replyLost = &replyLost;
  int err = Ask(client, what, policy, fid, request, reply, options);
  // Say the first attempt removes the attribute, its reply is lost, and the repeated attempt finds
  // nothing: that ENOENT becomes 0. The reply's own status must be ENOENT too, so an ENOENT that
  // isn't in the reply stays an error. Unlike in Ask, `reply` must not be null here.
  if (err == ENOENT && replyLost && reply->status() == ENOENT) err = 0;
  // After a lost reply the change may have been made although err isn't 0, so the paths are
  // dropped then too.
  if (request->name() == AccessExpressions && (err == 0 || replyLost)) {
    client->fidCache_->PurgeBelow(fid);
  }
  return err;
}

}  // namespace

bool ClusterClient::IsXAttrNameValid(const char* name, int nameLen) {
  if (!name || nameLen < 0) return false;
  const std::string_view text(name, strnlen(name, nameLen));
  if (text == AccessExpressions) return true;
  // The first dot ends the prefix, so "user.a.b" has the prefix "user". In "user." the dot is at 4
  // and the size is 5, so nothing follows it and the name is refused. ".a" has an empty prefix,
  // which matches none of the list.
  if (const size_t dot = text.find('.'); dot != text.npos) {
    if (dot + 1 == text.size()) {
      GTRACE(Client, ERROR, "XAttr name cannot be empty");
      return false;
    }
    for (const char* space : {"user", "raw", "system", "security", "trusted"}) {
      if (text.substr(0, dot) == space) return true;
    }
  }
  GTRACE(Client, ERROR, "An XAttr name must be prefixed with user/trusted, followed by a '.'");
  return false;
}

int ClusterClient::SetXAttr(const FidMsg* fid, const char* name, int nameLen, const char* value,
                            int valueLen, const FidMsg* hintAce) {
  GTRACE(Client, DEBUG, "SetXAttr: enter ");
  if (!IsXAttrNameValid(name, nameLen) || valueLen < 0 || (valueLen > 0 && !value)) return EINVAL;
  SetXAttrRequest request;
  request.set_name(name, nameLen);
  // A null value gets this far only with a length of 0, and is sent as an empty value.
  request.set_value(value ? value : "", valueLen);
  if (hintAce) {
    GTRACE(Client, DEBUG, "SetXAttr: Fid %llu.%llu.%llu, Adding hintAceFid: %llu.%llu.%llu",
           FID_ARGS(*fid), FID_ARGS(*hintAce));
    *request.mutable_hintace() = *hintAce;
  }
  SetXAttrResponse reply;
  return Change(this, "SetXAttr",
                {.procedure = SetXAttrProc, .name = "SetXAttrProc", .isUpdate = true}, *fid,
                &request, &reply, {.words = "SetXAttr name ", .of = request.name().c_str()});
}

int ClusterClient::GetXAttr(const FidMsg* fid, const char* name, int nameLen,
                            GetXAttrResponse* resp) {
  GTRACE(Client, DEBUG, "GetXAttr: enter ");
  if (!IsXAttrNameValid(name, nameLen)) return EINVAL;
  GetXAttrRequest request;
  request.set_name(name, nameLen);
  return Ask(this, "GetXAttr", {.procedure = GetXAttrProc, .name = "GetXAttrProc"}, *fid, &request,
             resp, {.words = "GetXAttr name ", .of = request.name().c_str()});
}

int ClusterClient::ListXAttr(const FidMsg* fid, ListXAttrResponse* resp) {
  GTRACE(Client, DEBUG, "ListXAttr: enter ");
  ListXAttrRequest request;
  return Ask(this, "ListXAttr", {.procedure = ListXAttrProc, .name = "ListXAttrProc"}, *fid,
             &request, resp, {.words = "ListXAttr"});
}

int ClusterClient::RemoveXAttr(const FidMsg* fid, const char* name, int nameLen) {
  GTRACE(Client, DEBUG, "RemoveXAttr: enter ");
  if (!IsXAttrNameValid(name, nameLen)) return EINVAL;
  RemoveXAttrRequest request;
  request.set_name(name, nameLen);
  // The caller doesn't see this reply, but Change needs its status to judge an ENOENT.
  RemoveXAttrResponse reply;
  return Change(this, "RemoveXAttr",
                {.procedure = RemoveXAttrProc, .name = "RemoveXAttrProc", .isUpdate = true}, *fid,
                &request, &reply, {.words = "RemoveXAttr name ", .of = request.name().c_str()});
}

}  // namespace vorl::fs
