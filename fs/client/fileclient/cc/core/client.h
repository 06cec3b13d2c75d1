#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/common.pb.h"

namespace vorl::fs {

class FidCache;
class GetXAttrResponse;
class Inode;
class InodeTab;
class ListXAttrResponse;
class SetattrMsg;
class SetattrRequest;
class SetattrResponse;
struct ClientFileAttr;

// A process's client of one cluster. All front ends share it, and any thread may
// use it.
//
// This is the front door: each group of methods is defined in the room that its
// heading names, and the state of each topic is a class of that room.
//
// Unless a method says otherwise it answers 0 or a positive error code, and acts
// for the user that the calling thread is bound to; a `username` names another.
class ClusterClient final : public CidCacheOwner {
 public:
  // Null for a cluster that is known by an address only.
  explicit ClusterClient(const char* clusterName);
  ClusterClient(const ClusterClient&) = delete;
  ClusterClient& operator=(const ClusterClient&) = delete;

  // Who is asking (core/).

  // Says for whom a request is made: the user that the thread acts for, else the
  // process's own. 0 or an error code; then the request must not be sent, for
  // without an identity it would be made for root.
  int AddCredentials(CredentialsMsg* creds) const override;
  // For the user of this name, if there is one. `sattr` gets him as its owner.
  int AddCredentials(CredentialsMsg* creds, const char* username,
                     SetattrMsg* sattr = nullptr) const;

  int clientClass() const override { return class_; }
  void SetClientClass(int clientClass) override { class_ = clientClass; }
  std::string userName() const override { return userName_; }

  // Where the cluster's coordination service is; empty until known.
  std::string zkConnectString() const;
  void SetZkConnectString(const std::string& text) override;

  // Paths (names/walk.cc). With 136 a path leads into another cluster, and goes on
  // there as `trailpath`, which is the caller's to free.

  // `end` is the path's last character, null for all of it. Without `startFid` the
  // walk starts at the root, and uses the path cache.
  int LookupFid(const char* start, const char* end, char** trailpath, FidMsg* returnFid,
                bool resolve_last, const FidMsg* startFid = nullptr,
                ClientFileAttr* fattr = nullptr, const char* username = nullptr,
                bool* attrFromCache = nullptr, bool isTable = false);
  void GetRootFid(FidMsg* fid);
  int GetVolumeRootFidAndAttr(const char* volName, VolLinkAttributeType vtype, FidMsg* f,
                              ClientFileAttr* fattr, const FidMsg* pfid);
  void DeletePathFromCache(const char* path);

  // Attributes and rights (names/attr.cc, xattr.cc).

  int GetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username = nullptr,
              bool* inodeCreated = nullptr, bool isTable = false);
  int DoGetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username = nullptr);
  int SetAttr(const FidMsg* fid, const ClientFileAttr* fattr, bool perm,
              ClientFileAttr* retAttr = nullptr, bool flush = true);
  int DoSetAttr(const SetattrRequest& req, SetattrResponse* resp, int mask);
  int GetUserPermission(const FidMsg* fid, int accessBitsIn, int* accessBitsOut);
  int hasAccess(const FidMsg* fid, int accessBits);
  static bool IsXAttrNameValid(const char* name, int nameLen);
  int SetXAttr(const FidMsg* fid, const char* name, int nameLen, const char* value, int valueLen,
               const FidMsg* hintAce = nullptr);
  int GetXAttr(const FidMsg* fid, const char* name, int nameLen, GetXAttrResponse* resp);
  int ListXAttr(const FidMsg* fid, ListXAttrResponse* resp);
  int RemoveXAttr(const FidMsg* fid, const char* name, int nameLen);

  // Listings (names/list.cc). They append to `fattrs`.

  int Readdir(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
              bool showVols, bool showHidden, bool dontCacheFids, bool needsChildAttrs);
  int Readdir(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
              bool showVols, bool showHidden, bool dontCacheFids, bool isFuseCall,
              const uint64_t* inCookie, uint32_t bufsize, bool needsChildAttrs,
              uint32_t numEntries);
  int ReaddirLite(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
                  bool showHidden, int count, uint64_t cookie);

  // Open files (names/create.cc, open.cc; data/). Each inode that is handed out is
  // to be closed.

  int Close(Inode* inode, bool flush);

  // Directories, links and removal (names/mkdir.cc, remove.cc).

  int Unlink(const FidMsg* parentFid, const char* name);

  // Volumes, snapshots and key-value files (names/volumes.cc, kvstore.cc).

  // State.

  const std::string clusterName_;
  const ProcessIdentity identity_;
  const std::string userName_;  // of the process's user
  const bool dataSecurityOn_;

  // Where it stands, seen from the cluster: bit 1 inside, bit 2 outside.
  std::atomic<int> class_{1};

  // Which generation of procedures the cluster's file servers know.
  std::atomic<bool> useMCProc_{true};
  std::atomic<bool> useSUProc_{true};

  std::atomic<bool> isFuseClient_{false};

  CidCache cidCache_;

 private:
  mutable std::mutex zkMtx_;
  std::string zkConnectString_;  // guarded by zkMtx_
};

}  // namespace vorl::fs
