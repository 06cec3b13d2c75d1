// Extended attributes, by fid.

#include <cstring>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/location/impatience.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/proto/fileserver.pb.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseXattrs;

// Where a caller wants the value of an attribute, or the list of names.
struct Output {
  int Allocate(size_t bytes) const {
    return (*value = static_cast<char*>(calloc(std::max<size_t>(bytes, 1), 1))) ? 0 : ENOMEM;
  }

  char** value;
  int* length;
  size_t size;
};

// `ls -l` of the folder above asks for the names of a volume's root, too, and bears EBUSY. So it
// doesn't wait for servers that are late, down or busy.
int AskForNames(ClusterClient* client, const FuseFid* fid, ListXAttrResponse* reply) {
  const Fid file = FidOf(fid);
  if (!file.IsRoot()) return client->ListXAttr(Msg(fid), reply);
  if (ClientFileAttr attrs; AskForRootAttr(client, file, &attrs) == EAGAIN) return EBUSY;
  const Impatience hurry;
  const int err = client->ListXAttr(Msg(fid), reply);
  return err == EAGAIN ? EBUSY : err;
}

int ListNames(ClusterClient* client, const FuseFid* fid, const Output& out) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support listxattr -- %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  ListXAttrResponse reply;
  if (const int err = AskForNames(client, fid, &reply); err && err != ENOENT) return err;
  size_t all = 0, at = 0;
  for (const std::string& name : reply.names()) all += name.size() + 1;
  if (const int err = out.size > 0 ? out.Allocate(std::min(all, out.size)) : 0) return err;
  for (const std::string& name : reply.names()) {
    if (at + name.size() < out.size) name.copy(*out.value + at, name.size());
    at += name.size() + 1;
  }
  *out.length = all;
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit  FUSE support listxattr -- %llu.%llu.%llu",
         FUSE_FID_ARGS(fid));
  return 0;
}

int Get(ClusterClient* client, const FuseFid* fid, const char* name, const Output& out) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support getxattr key %s %llu.%llu.%llu -- ",
         name, FUSE_FID_ARGS(fid));
  GetXAttrResponse reply;
  if (const int err = client->GetXAttr(Msg(fid), name, strlen(name), &reply)) {
    return err == ENOENT ? ENODATA : err;
  }
  const std::string& value = reply.value();
  if (out.size > 0 && out.size >= value.size()) {
    if (const int err = out.Allocate(value.size())) return err;
    value.copy(*out.value, value.size());
  }
  *out.length = value.size();
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit  FUSE support getxattr key %s %llu.%llu.%llu -- ",
         name, FUSE_FID_ARGS(fid));
  return 0;
}

int Set(ClusterClient* client, const FuseFid* fid, const char* name, std::string_view value) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support setxattr key %s %llu.%llu.%llu -- ",
         name, FUSE_FID_ARGS(fid));
  const int err = client->SetXAttr(Msg(fid), name, strlen(name), value.data(), value.size());
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "setxattr failed: rpc error %s(%lld) for file %llu.%llu.%llu",
           STRERROR(err), err, FUSE_FID_ARGS(fid));
  }
  client->itab_->OutdateAttrs(FidOf(fid));
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit  FUSE support setxattr key %s %llu.%llu.%llu--", name,
         FUSE_FID_ARGS(fid));
  return err;
}

int Remove(ClusterClient* client, const FuseFid* fid, const char* name) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support removexattr key %s %llu.%llu.%llu-- ",
         name, FUSE_FID_ARGS(fid));
  int err = client->RemoveXAttr(Msg(fid), name, strlen(name));
  if (err == ENOENT) err = ENODATA;
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "removexattr failed: rpc error %s(%lld) for file %llu.%llu.%llu", STRERROR(err), err,
           FUSE_FID_ARGS(fid));
  }
  client->itab_->OutdateAttrs(FidOf(fid));
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit  FUSE support setxattr key %s%llu.%llu.%llu-- ", name,
         FUSE_FID_ARGS(fid));
  return err;
}

}  // namespace

int getxattr_ll(hdfsFS fs, const FuseFid* fid, const char* name, char** value, int* length,
                size_t size, bool list) {
  if (value) *value = nullptr;
  if (length) *length = 0;
  const auto read = [&](ClusterClient* client) {
    const Output out = {value, length, size};
    const int err = list ? ListNames(client, fid, out) : Get(client, fid, name, out);
    if (err == ENODATA || err == EBUSY) {
      GTRACE(LibHdfsApiSupport, DEBUG, "rpc error %s(%lld) for file %llu.%llu.%llu", STRERROR(err),
             err, FUSE_FID_ARGS(fid));
    } else if (err) {
      GTRACE(LibHdfsApiSupport, ERROR, "rpc error %s(%lld) for file %llu.%llu.%llu", STRERROR(err),
             err, FUSE_FID_ARGS(fid));
    }
    return err;
  };
  const Need named = {fid && (name || list), "getxattr/listxattr failed for NULL fid/name"};
  return Quiet([&] { return ByFid(fs, {named, length && (value || size == 0)}, read); });
}

int setxattr_ll(hdfsFS fs, const FuseFid* fid, const char* name, const char* value, size_t size) {
  const Need given = {fid && name && value, "setxattr failed for NULL fid/name/value"};
  return Quiet([&] {
    return ByFid(fs, {given, size <= INT_MAX},
                 [&](ClusterClient* client) { return Set(client, fid, name, {value, size}); });
  });
}

int removexattr_ll(hdfsFS fs, const FuseFid* fid, const char* name) {
  return Quiet([&] {
    return ByFid(fs, {{fid && name, "removexattr failed for NULL fid/name"}},
                 [&](ClusterClient* client) { return Remove(client, fid, name); });
  });
}
