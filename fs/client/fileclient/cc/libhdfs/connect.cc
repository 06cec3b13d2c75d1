// The C functions that connect and disconnect, and those on a whole cluster or the process.

#include <forward_list>
#include <mutex>
#include <unordered_set>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

struct hdfsBuilder {
  struct hdfsBuilderConfOpt {
    const char* key;
    const char* val;
  };

  bool forceNewInstance = false;
  const char* nn = nullptr;
  tPort port = 0;
  std::forward_list<hdfsBuilderConfOpt> opts;  // nothing reads them
};

namespace {

constexpr auto ThisFile = TraceFile::LibhdfsConnect;

using Hold = std::lock_guard<std::mutex>;

std::mutex handlesMtx;

// Guarded by handlesMtx.
std::unordered_set<hdfsFS>& LiveHandles() {
  static auto& handles = *new std::unordered_set<hdfsFS>;
  return handles;
}

// Lets the handle's calls run as the user `name`. Answers 0 or a negative error code.
int NameUser(ClusterClient* client, const std::string& name, hdfs_internal* handle) {
  currentUserInfo user;
  user.userID = currentUserInfo::Nobody;
  user.named = std::make_shared<UserOfClusters<const currentUserInfo>>(
      [name](ClusterClient* asked) { return FindNamedUser(asked, name); });
  user.name = name;
  const auto known = user.named->Get(client);
  const auto actsAs = client->WhoeverActsFor(known ? known->userID : currentUserInfo::Nobody);
  if (!known && actsAs != ClusterClient::ActsAs::TheProcess) {
    return REFUSE("Unable to add creds of user %s to the client", name);
  }
  if (actsAs == ClusterClient::ActsAs::Nobody) return -EACCES;
  handle->userOnSecure = std::make_shared<const currentUserInfo>(user);
  user.onPlainClusters = true;
  handle->user = std::make_shared<const currentUserInfo>(std::move(user));
  return 0;
}

int MakeHandle(ClusterClient* client, const char* user, hdfsFS* fs) {
  if (!client) return -EINVAL;
  auto handle = std::make_unique<hdfs_internal>();
  handle->clnt = client;
  if (const int err = user ? NameUser(client, user, handle.get()) : 0) return err;
  Hold hold(handlesMtx);
  LiveHandles().insert(handle.get());
  *fs = handle.release();
  return 0;
}

int Connect(const char* host, tPort port, const char* user, bool newInstance, hdfsFS* fs) {
  ClusterClient* const client = connectCluster(host, port, newInstance);
  int err = errno;
  GTRACE(LibHdfsApi, DEBUG, "Address of the connect client %p", client);
  if (!client) {
    GTRACE(LibHdfsApi, ERROR, "Could not connect to the cluster with host %s, port %d",
           host ? host : "(nil)", port);
    return -err;
  }
  if ((*fs = GetFSFromClient(client, user))) return 0;
  err = errno;
  if (newInstance) {
    RemoveAndPurgeClient(client);
  } else {
    ReleaseConnection(client);
  }
  return -err;
}

int CheckHandleLocked(hdfsFS fs) {
  if (!fs) return REFUSE("NULL fs");
  if (!LiveHandles().contains(fs)) {
    GTRACE(LibHdfsApi, ERROR, "File system has been disconnected");
    return -ESTALE;
  }
  return fs->clnt ? 0 : REFUSE("Client reference not present in file system handle");
}

tOffset DiskStatus(hdfsFS fs, bool used) {
  return WithHandle(fs, [&](ClusterClient* client) -> int64_t {
    uint64_t bytes = 0;
    const int err =
        client->cidCache_.getDiskStatus(used ? nullptr : &bytes, used ? &bytes : nullptr);
    return err ? -std::abs(err) : static_cast<int64_t>(std::min<uint64_t>(bytes, INT64_MAX));
  });
}

}  // namespace

std::shared_ptr<const currentUserInfo> vorl::fs::UserOf(hdfsFS fs) {
  return fs->clnt->MayNameOthers() ? fs->user : fs->userOnSecure;
}

hdfsFS GetFSFromClient(ClusterClient* clnt, const char* user) {
  hdfsFS fs = nullptr;
  Answer([&] { return MakeHandle(clnt, user, &fs); });
  return fs;
}

hdfsFS GetFileSystem(const char* host, tPort port, const char* user, bool newInstance) {
  hdfsFS fs = nullptr;
  Answer([&] { return Connect(host, port, user, newInstance, &fs); });
  return fs;
}

void SetFSHandleType(hdfsFS fs, hdfsHandleType type) {
  if (fs) fs->type = type;
}

ClusterClient* GetClientFromFS(hdfsFS fs) {
  if (fs && fs->clnt) return fs->clnt;
  if (!fs) GTRACE(LibHdfsApi, ERROR, "NULL fs");
  errno = EINVAL;
  return nullptr;
}

int GetClientFromFs(hdfsFS fs, ClusterClient** clnt) {
  return Answer([&] {
    Hold hold(handlesMtx);
    if (const int result = clnt ? CheckHandleLocked(fs) : -EINVAL) return result;
    *clnt = fs->clnt;
    return 0;
  });
}

hdfsFS hdfsConnect(const char* host, tPort port) {
  return GetFileSystem(host, port, nullptr, false);
}

hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user) {
  return GetFileSystem(host, port, user, false);
}

hdfsFS hdfsConnectNewInstance(const char* host, tPort port) {
  return GetFileSystem(host, port, nullptr, true);
}

hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user) {
  return GetFileSystem(host, port, user, true);
}

int hdfsDisconnect(hdfsFS fs) {
  const NoCancellation untilItIsGone;
  return Answer([&] {
    {
      Hold hold(handlesMtx);
      if (const int result = CheckHandleLocked(fs)) return result;
      LiveHandles().erase(fs);
    }
    fs->clnt->disconnected_ = true;
    ReleaseConnection(fs->clnt);
    delete fs;
    return 0;
  });
}

hdfsBuilder* hdfsNewBuilder() {
  hdfsBuilder* const bld = new (std::nothrow) hdfsBuilder;
  if (!bld) errno = ENOMEM;
  return bld;
}

void hdfsFreeBuilder(hdfsBuilder* bld) {
  delete bld;
}

namespace {

template <class Change>
int ChangeBuilder(hdfsBuilder* bld, Change change) {
  return Answer([&] { return bld ? (change(), 0) : -EINVAL; });
}

}  // namespace

void hdfsBuilderSetNameNode(hdfsBuilder* bld, const char* nn) {
  ChangeBuilder(bld, [&] { bld->nn = nn; });
}

void hdfsBuilderSetNameNodePort(hdfsBuilder* bld, tPort port) {
  ChangeBuilder(bld, [&] { bld->port = port; });
}

void hdfsBuilderSetForceNewInstance(hdfsBuilder* bld) {
  ChangeBuilder(bld, [&] { bld->forceNewInstance = true; });
}

void hdfsBuilderSetUserName(hdfsBuilder*, const char*) {}

void hdfsBuilderSetKerbTicketCachePath(hdfsBuilder*, const char*) {}

int hdfsBuilderConfSetStr(hdfsBuilder* bld, const char* key, const char* val) {
  return ChangeBuilder(key ? bld : nullptr, [&] { bld->opts.push_front({key, val}); }) ? -errno : 0;
}

hdfsFS hdfsBuilderConnect(hdfsBuilder* bld) {
  if (bld) return GetFileSystem(bld->nn, bld->port, nullptr, bld->forceNewInstance);
  errno = EINVAL;
  return nullptr;
}

int hdfsSetRpcTimeout(int seconds) {
  return Answer([&] { return SetRpcTimeoutForGood(seconds) ? -errno : 0; });
}

int hdfsSetThreads(int threads) {
  if (threads <= 0) TellHost("number of threads should be greater than 0 \n");
  return Answer([&] {
    const int previous = setWriterThreads(threads);
    return previous < 0 ? -errno : previous;
  });
}

tOffset hdfsGetCapacity(hdfsFS fs) {
  return DiskStatus(fs, /*used=*/false);
}

tOffset hdfsGetUsed(hdfsFS fs) {
  return DiskStatus(fs, /*used=*/true);
}
