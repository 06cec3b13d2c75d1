#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/core/java_vm.h"
#include "fs/client/fileclient/cc/location/cidcache_owner.h"
#include "fs/proto/common.pb.h"

class _jstring;

namespace vorl::fs {

namespace rada {
class ContainerLookupResponse;
}  // namespace rada
class CidCache;
class ColumnFamilyAttr;
class ColumnFamilyScanResponse;
class FidCache;
class Fidmap;
class GetTableOpenAttrsResponse;
class GetTableSchemaResponse;
class GetXAttrResponse;
class HeartbeatRequest;
class HeartbeatResponse;
class IdleFlusherList;
class Impersonation;
class ImportBucketRequest;
class ImportBucketResponse;
class ImportSegmentRequest;
class ImportSegmentResponse;
class IndexSyncTrackers;
class Inode;
class InodeTab;
class IovArray;
class JoinGroupRequest;
class JoinGroupResponse;
class KvList;
class KvStoreKey;
class KvstoreLookupResponse;
class KvstoreScanResponse;
class ListXAttrResponse;
class MessageFetchRequest;
class MessageFetchResponse;
class PathWalkPlusRequest;
class PathWalkPlusResponse;
class PutFlusher;
class RpcBinding;
class SetattrMsg;
class SetattrRequest;
class SetattrResponse;
class SubscriptionRequest;
class SubscriptionResponse;
class SubscriptionUpdateAck;
class TableAces;
class TableActivity;
class TableAttr;
class TableReplAutoSetupInfo;
class TableReplicaDesc;
class TableReplicaListResponse;
class TableUpstreamDesc;
class TableUpstreamListResponse;
class TabletLookupResponse;
class TabletStatResponse;
class TicketMonitor;
class TopicFeedStatInfo;
class TopicFeedStatResponse;
class UidCache;
class UserLookups;
class WriteFileRequest;
class WriteFileResponse;
struct ClientFileAttr;
struct StringRef;
struct ClusterClientInitParams;
struct SecondaryFid;

class ClusterClient;

// What the client holds of the rooms below. They define these.
InodeTab* NewInodeTab(ClusterClient* client);
FidCache* NewFidCache(ClusterClient* client);
Fidmap* NewFidmap();
IdleFlusherList* NewIdleFlusherList();
PutFlusher* NewPutFlusher();
IndexSyncTrackers* NewIndexSyncTrackers();
struct RoomDeleter {
  void operator()(PutFlusher* flusher) const;
  void operator()(IndexSyncTrackers* trackers) const;
  void operator()(InodeTab* itab) const;
  void operator()(FidCache* cache) const;
  void operator()(Fidmap* fidmap) const;
  void operator()(IdleFlusherList* list) const;
};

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
  // Its life (core/client.cc).

  // A new client, or null with `retErr` set. The first call starts the library with
  // `clientInitParams`, or with the defaults. `ips` are the location service's
  // servers, as address << 32 | port. With `rootCid` or `fsIpAddr` there is no such
  // service, but this one file server. `env`, `authority` and `retErr` may be null.
  static ClusterClient* GetClient(JNIEnv* env, const char* clusterName, const uint64_t* ips,
                                  int numIps, uint32_t rootCid, uint32_t fsIpAddr, int fsPort,
                                  const char* fsHostname, _jstring* authority, bool dontCache,
                                  ClusterClientInitParams* clientInitParams, int* retErr,
                                  bool initRpcServer = true);
  // Ends one, once all that was written is sent. Nobody else may be using it.
  static void PutClient(ClusterClient* client);

  // The steps of these two. The name is null if only an address is known.
  explicit ClusterClient(const char* clusterName);
  int Init(const uint64_t* ips, int numIps, uint32_t rootCid, uint32_t fsIpAddr, int fsPort,
           const char* fsHostname, _jstring* authority, bool dontCache, bool setSeperateAuditPath);
  ~ClusterClient();
  ClusterClient(const ClusterClient&) = delete;
  ClusterClient& operator=(const ClusterClient&) = delete;

  // Of all clients' modules, by a level's name; null does nothing.
  static void SetTracing(const char* level);
  bool IsMarkedForDisconnect() const;

  // Who is asking (core/credentials.cc).

  // Says for whom a request is made: the user that the thread acts for, else the
  // process's own. 0 or an error code; then the request must not be sent, for
  // without an identity it would be made for root.
  int AddCredentials(CredentialsMsg* creds) const override;
  // For the user of this name, if there is one. `sattr` gets him as its owner.
  int AddCredentials(CredentialsMsg* creds, const char* username,
                     SetattrMsg* sattr = nullptr) const;
  // The identity of a name, or the process's for null. 0 or -1.
  int AddCredsForUsername(const char* username, currentUserInfo* user) const;

  // Bind a user to the calling thread for its later calls; inside a ThreadIdentity,
  // until that ends. Without memory the first throws, and the thread's later calls are refused
  // until it has bound another.
  static void SetThreadLocalUserInfo(uid_t userID, const gid_t* groupIDList, int num_groups,
                                     gid_t egid, const char* encryptedImpersonationMsg,
                                     int encryptedLen, uint32_t clientIp);
  void SetThreadLocalDefaultUserInfo() const;
  uid_t GetThreadLocalUserId() const {
    const currentUserInfo* user = ThreadIdentity::Peek();
    return user ? user->userID : identity().clientUid;
  }

  // A renewed ticket replaces it; the old one stays good while the client lives.
  const ProcessIdentity& identity() const { return *identity_.load(std::memory_order_acquire); }
  // Takes it from the cluster's ticket.
  int UpdateCredentials();

  bool IsPartOfGroup(uid_t uid, gid_t gid) const;
  // Whether the process may act for others at all, and for this one.
  bool ImpersonationEnabled() const;
  bool UserValidForOperation(uid_t userID, const char* userName);
  void CheckImpersonation();
  // As whom requests are made for a user whom a caller has named. They are the process's own
  // only if it has never had the right to act for others. Without the right, it is Nobody.
  enum class ActsAs { TheUser, TheProcess, Nobody };
  ActsAs WhoeverActsFor(uid_t userID);

  // The retry policy (core/retry.cc), for the loop of request.h.

  // Acts on the outcome of an attempt, sleeps included. 0 is success and ENOSYS final;
  // any other code asks for another attempt while `*numTries` is below MaxTries().
  int HandleRpcReply(int err, int status, int progId, int procId, RpcBinding* binding, int serverId,
                     const Fid& fid, bool isUpdate, int* numTries);
  int MaxTries() const;
  // Before each read and write: now and then the newer procedures get another try.
  void CheckIfNewRpcsEnabled();

  // The location service (core/client.cc).

  // `ipPorts` as address << 32 | port. Null if there are none.
  RpcBinding* AddIpsToCache(uint32_t cid, const uint64_t* ipPorts, int numIps);
  int getContainerInfo(const uint32_t* cids, int count, rada::ContainerLookupResponse* resp);
  int RegisterPosixClient(const char* fuseMount, int posixClientType, uint64_t* fsId,
                          bool* shutdown, bool registerAsNfs, int hb_interval);
  int FuseHeartbeat(uint64_t fsId, bool* reRegister, bool heartbeatAsNfs);

  int clientClass() const override { return class_; }
  void SetClientClass(int clientClass) override { class_ = clientClass; }
  std::string userName() const override;  // of the process's user

  void SetZkConnectString(const std::string& text) override;
  // Where the cluster's coordination service is, empty if nobody knows. Asks the location
  // service, with `cached` at most every 30 minutes.
  std::string FetchZkConnectString(bool cached);

  // Paths (names/walk.cc). With PathLeavesCluster a path leads into another cluster, and goes on
  // there as `trailpath`, which is the caller's to free.

  // `end` is the path's last character, null for all of it. Without `startFid` the
  // walk starts at the root, and uses the path cache.
  int LookupFid(const char* start, const char* end, char** trailpath, FidMsg* returnFid,
                bool resolve_last, const FidMsg* startFid = nullptr,
                ClientFileAttr* fattr = nullptr, const char* username = nullptr,
                bool* attrFromCache = nullptr, bool isTable = false);
  // The same. `req` and `resp`, unless null, are left as the last pass had them.
  int PathWalk(const char* start, const char* end, char** trailpath, FidMsg* returnFid,
               bool resolve_last, PathWalkPlusRequest* req, PathWalkPlusResponse* resp,
               const FidMsg* startFid, ClientFileAttr* fattr, const char* username,
               bool* attrFromCache, bool isTable, bool* metSymlink = nullptr);
  // The directory that the text before the last "/" names.
  int GetParentFid(const char* path, FidMsg* fid, ClientFileAttr* fattr);
  void GetRootFid(FidMsg* fid);
  // Replaces `f` with the root of its container.
  int GetRootInfo(FidMsg* f);
  int GetVolumeRootFidAndAttr(const char* volName, VolLinkAttributeType vtype, FidMsg* f,
                              ClientFileAttr* fattr, const FidMsg* pfid);
  // Also ends the streams of who has the file open.
  void DeletePathFromCache(const char* path);

  // Attributes and rights (names/attr.cc, xattr.cc).

  int GetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username = nullptr,
              bool* inodeCreated = nullptr, bool isTable = false);
  int DoGetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username = nullptr);
  // These two answer 1 if the cache can't tell.
  int GetAttrFromCache(const FidMsg* fid, ClientFileAttr* fattr);
  int GetFileSizeFromCache(const FidMsg* fid, uint64_t* filesize);
  // The server's.
  int GetFileSize(const FidMsg* fid, uint64_t* fileSize, const char* username = nullptr);
  // Changes what `fattr->mask` names.
  int SetAttr(const FidMsg* fid, const ClientFileAttr* fattr, bool perm,
              ClientFileAttr* retAttr = nullptr, bool flush = true);
  // Adds the credentials, and touches no cache. `mask` is for the log.
  int DoSetAttr(SetattrRequest* req, SetattrResponse* resp, int mask);
  int GetUserPermission(const FidMsg* fid, int accessBitsIn, int* accessBitsOut);
  int hasAccess(const FidMsg* fid, int accessBits);
  static bool IsXAttrNameValid(const char* name, int nameLen);
  int SetXAttr(const FidMsg* fid, const char* name, int nameLen, const char* value, int valueLen,
               const FidMsg* hintAce = nullptr);
  int GetXAttr(const FidMsg* fid, const char* name, int nameLen, GetXAttrResponse* resp);
  int ListXAttr(const FidMsg* fid, ListXAttrResponse* resp);
  int RemoveXAttr(const FidMsg* fid, const char* name, int nameLen);

  // Listings (names/list.cc). They append to `fattrs`.

  // `purges`, here and below, is FidCache::Purges() from before the caller has looked the directory
  // up by its path. Without it, a rename since then could leave the old path in the path cache.
  static constexpr uint64_t JustLookedUp = UINT64_MAX;

  int Readdir(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
              bool showVols, bool showHidden, bool dontCacheFids, bool needsChildAttrs);
  // `isFuseCall` asks for one reply, "." and ".." included. Entries may be left out, so
  // only `end` tells where that has led.
  struct ListingEnd {
    uint64_t cookie;
    bool eod;
  };
  int Readdir(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
              bool showVols, bool showHidden, bool dontCacheFids, bool isFuseCall,
              const uint64_t* inCookie, uint32_t bufsize, bool needsChildAttrs, uint32_t numEntries,
              ListingEnd* end = nullptr, uint64_t purges = JustLookedUp);
  // Only directories come with attributes, unless `allAttrs` is set. Volume links stay links.
  int ReaddirLite(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
                  bool showHidden, int count, uint64_t cookie, bool allAttrs = false);

  // Open files (names/create.cc, open.cc; data/). Each inode that is handed out is
  // to be closed.

  // A file that exists is opened instead, and comes with EEXIST. `parent_path` is the
  // new file's whole path, for the path cache, or null. `nameSizeInBytes` receives
  // the size of its container.
  Inode* Create(const FidMsg* parent, const char* file, const ClientFileAttr* fattr,
                const char* parent_path, int* perror, ClientFileAttr* respFattr,
                uint64_t* nameSizeInBytes = nullptr, uint64_t purges = JustLookedUp);
  // Opens nothing: always null.
  Inode* CreateDevice(const FidMsg* parent, const char* file, const ClientFileAttr* fattr,
                      const char* parent_path, int* perror, ClientFileAttr* respFattr,
                      uint64_t purges = JustLookedUp);
  int CreateKvStore(const FidMsg* parent, const char* file, const ClientFileAttr* fattr);
  // A file without a name, which goes after two hours unless it has got one.
  int CreateDanglingWithTimeout(uint32_t cid, const FidMsg* parent, FileType ft, FileSubType fst,
                                const CredentialsMsg* creds, FidMsg* retfid);
  // These write `ret` only when they fail. `ipPorts` are the servers of the fid's
  // container, as address << 32 | port, if the caller knows them.
  Inode* Open(const char* file, int* ret, bool failIfNotRegular, char** trailpath);
  Inode* Open(const FidMsg* fid, int* ret, bool failIfNotRegular);
  Inode* OpenFid(const FidMsg* pfid, const char* file, const uint64_t* ipPorts, int numIps,
                 int* ret);
  // Asks no server.
  Inode* OpenFidWithParams(const FidMsg* fid, const uint64_t* ipPorts, int numIps,
                           uint64_t chunkSize, uint64_t fileSize, int* ret);
  // With `flush` it answers the file's write error. Without, what is buffered is sent in
  // the background, and a failure is only logged.
  int Close(Inode* inode, bool flush);
  // Somebody else has truncated the file on the server.
  int LocalTruncate(const FidMsg* fid, const char* path, uint64_t size);

  // Chunks (data/fidmap.cc). The first two are for the chunk map, and always ask.

  int AllocateFid(Inode* inode, uint64_t chunkIndex, Fid* newFid);
  // Sets a bit for each fid that it tells, 64 at most.
  int FetchFidsForChunks(Inode* inode, uint64_t chunkIndex, int nChunks, Fid* fids,
                         uint64_t* bitmap);
  // Where the byte at `start` lies, as CidCache::GetHostsPortsForCid tells it, with
  // its negative codes. Of a hole, and beyond the last chunk, no place is told.
  int GetFidMap(Inode* inode, uint64_t start, std::vector<std::string>* hostnames,
                std::vector<uint16_t>* ports, const char** master, uint16_t* master_port,
                FidMsg* fid);

  // Reading (data/read.cc, advise.cc).

  // Answers the number of bytes, or a negative code. Vector k receives the range's
  // part of its k-th page of the file, at its base. Unsent writes to the range are
  // not seen: the caller waits for them first. `sfid` may be null.
  //
  // Without `inode` it reads `file` in `dirFid`, or with no name `dirFid` itself;
  // `retInode`, if given, then receives the open file or null.
  //
  // Vectors in the page pool may come back retired (shmem.h), also after success.
  int64_t ReadRPC(Inode* inode, uint64_t startOff, uint32_t reqLength,
                  uint64_t intendReadTillOffset, int iovlen, const iovec* iov, bool* eofp,
                  SecondaryFid* sfid, uint64_t* localBytesReadp, const FidMsg* dirFid = nullptr,
                  const char* file = nullptr, uint64_t dirChunkSize = 0,
                  Inode** retInode = nullptr);
  // `type` is an AdviseFileType; a `length` of 0 reaches to the file's end. What
  // servers say to it is no error.
  int AdviseFile(Inode* inode, int type, uint64_t startOff, uint64_t length);

  // Writing (data/write.cc, write_rpc.cc). A file's first write error stays for as long
  // as its inode, and is the answer of all that writes or flushes.

  // Answers `length`, or a negative code. The vectors may be cut anywhere. The bytes
  // are sent later, unless `flushInline` is set. With `useInCompressType` the three
  // arguments behind it count in place of the file's own settings.
  int WriteBuffered(Inode* inode, uint64_t startOff, int length, int numIov, const iovec* iov,
                    bool useInCompressType = false, bool canCompress = false,
                    uint8_t compressorType = 0, bool markCompressFailed = false,
                    bool flushInline = false);
  // As InodeTab::FlushBuffers.
  int FlushBuffers(const FidMsg* fid);
  int FlushAndInvalidateReadPages(const FidMsg* fid, uint64_t size);
  int FlushBuffersNoWait(Inode* inode);

  // For write buffers. `offsetInPrimary` is the request's place in the file. Pages of
  // the pool may come back retired (shmem.h).
  int DoWriteRPC(Inode* inode, WriteFileRequest* wreq, bool allpagesFromShm, int niov,
                 const iovec* iov, uint64_t offsetInPrimary, WriteFileResponse* wresp);
  // Compressor::Compress into at most three vectors, from `outPos` in the first.
  static int Compress(unsigned compressorType, const void* inBuf, int inBufSz, const iovec* outVec,
                      int outVecCnt, int outPos, uint16_t* retLen, uint32_t* crc);
  static bool VerifyCRCWriteReq(const WriteFileRequest* wreq, int niov, const iovec* iov);

  // Directories, links and removal (names/mkdir.cc, links.cc, remove.cc,
  // remove_tree.cc). Who removes or renames purges the path cache himself.

  // A directory that exists gives EEXIST and its fid; a link gives 0 and the fid that it
  // leads to. Anything else gives EEXIST and leaves `childFid` alone. Of `mask`,
  // CompressBit and ChunkSizeBit count.
  int Mkdir(const FidMsg* parentFid, const char* name, int mask, int mode, FidMsg* childFid,
            bool compress, uint64_t chunkSize, char** trailpath,
            uint64_t* nameSizeInBytes = nullptr, ClientFileAttr* childAttr = nullptr);
  // 0 if `parentName`, and in it `childName` unless that is null, is a directory in
  // the end. What is none gives ENOTDIR on the way and EEXIST at the end.
  int TraverseAndCreateDirs(const char* parentName, const char* childName, char** trailpath,
                            int mask, int mode, FidMsg* returnFid, bool compress,
                            uint64_t chunkSize, bool createIntermediate,
                            uint64_t* nameSizeInBytes = nullptr);
  int Link(const FidMsg* srcFid, const FidMsg* dstDirFid, const char* linkName,
           ClientFileAttr* attrs = nullptr);
  int createSymlink(const FidMsg* ParentFid, const char* target, const char* fname,
                    FidMsg* childFid = nullptr, ClientFileAttr* childAttrs = nullptr);
  // Cuts the target to `len` - 1 bytes.
  int Readlink(const FidMsg* fid, char* path, int len);
  // These take a name away. `file` is what the name itself is, volume links included, if the caller
  // knows it: after a lost reply nothing happens to another one that has got the name since.

  int Unlink(const FidMsg* parentFid, const char* name, const FidMsg* file = nullptr);
  int Rmdir(const FidMsg* parent, const char* name, const FidMsg* dir = nullptr);
  // A mount looks the file up by itself. `replyLost`, which may be null, is set if the rename may
  // have taken place, whatever the answer.
  int Rename(const FidMsg* srcParentFid, const FidMsg* dstParentFid, const char* src,
             const char* dst, const FidMsg* file = nullptr, bool* replyLost = nullptr);

  // Renames `path`, a name in that directory, to ".fuse" and that name.
  int MakeHidden(const FidMsg* parentFid, const char* path);
  // Remove a tree; with a null `name`, all that is in `parentFid`. They follow no
  // link. The first stops at a failure, the second removes what it can.
  int Rmdirs(const FidMsg* parentFid, const char* name);
  int RmdirsBatched(const FidMsg* parentFid, const char* name);

  // Volumes, snapshots and key-value files (names/volumes.cc, kvstore.cc).

  int MountVolume(const FidMsg* parentFid, const char* dirEntryName, const char* mountPath,
                  const char* volName, const char* username, int mode);
  int UnmountVolume(const FidMsg* parentFid, const char* dirEntryName, const char* volName,
                    const char* username);
  // The fid's path from the cluster's root, which is the caller's to free; or null.
  char* GetMountPath(const FidMsg* parentFid, const char* username);
  int createVolLink(const char* vName, const FidMsg* parentFid, const char* vLink, bool writeable,
                    bool hidden);
  int deleteVolLink(const FidMsg* parentFid, const char* vLink);
  // An `expirationTime` of 0 is none.
  int createSnapshot(const char* vName, int volId, int rootCid, const char* sName,
                     bool mirrorSnapshot, int64_t expirationTime, const CredentialsMsg* userCreds);
  int createSnapshot(const char* vName, int volId, int rootCid, const char* sName,
                     bool mirrorSnapshot, int64_t expirationTime, const char* username);
  int GetNameContainerSize(const FidMsg* f, uint64_t* size);
  // All pages, up to `maxKeys` entries unless that is 0. Either key may be null.
  // Negative if no server was found.
  int ScanKV(const FidMsg* kvfid, const char* name, const KvStoreKey* startKey,
             const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist);
  int ScanKVBatch(const FidMsg* fid, const KvStoreKey* stKey, const KvStoreKey* enKey,
                  KvstoreScanResponse* scanResp);
  int LookupKV(const FidMsg* fid, const KvStoreKey* key, KvstoreLookupResponse* lookupResp);

  // Tables (tables/). A code is negative if no server was found. What is kept of an
  // open table is its inode's table().

  // Null with `err` set; else an inode with a schema, to be closed. `fattr` may be null,
  // and is filled unless it is valid.
  Inode* OpenTable(const char* path, char** trailpath, int* err);
  Inode* OpenTableWithFid(const FidMsg* fid, ClientFileAttr* fattr, int* err);
  int FetchOpenTableAttrs(const FidMsg* table, bool wantAttrs, bool wantStats,
                          GetTableOpenAttrsResponse* resp);

  // `userName`, `attr` and `aces` may be null; an `auditValue` of -1 leaves the default.
  int CreateTableRPC(const char* tableName, const FidMsg* parentFid, const char* userName, int mode,
                     const TableAttr* attr, const TableAces* aces, FidMsg* tableFid,
                     int auditValue = -1);
  // Here `userName` only owns it. A failure half-way leaves a table without a name.
  int CreatePreSplitTableRPC(const char* tableName, const FidMsg* parentFid, const char* userName,
                             int mode, const TableAttr* attr, const TableAces* aces,
                             const StringRef* splitKeys, int numSplits, FidMsg* tableFid,
                             int auditValue = -1);
  int CreatePreSplitOrphanTable(const char* tableName, const FidMsg* parentFid,
                                const SetattrMsg& sattr, const TableAttr* attr,
                                const TableAces* aces, const StringRef* splitKeys, int numSplits,
                                FidMsg* tableFid, int auditValue = -1);
  int DirConnectTable(const FidMsg* parentFid, const char* tableName, const FidMsg* tableFid);

  int CreateColumnFamily(const FidMsg* table, const char* name, const ColumnFamilyAttr& attr);
  int ModifyColumnFamily(const FidMsg* table, const char* name, const ColumnFamilyAttr& attr);
  int DeleteColumnFamily(const FidMsg* table, const char* name);
  int ListColumnFamily(const FidMsg* table, bool wantAces, bool wantBasicStats,
                       ColumnFamilyScanResponse* resp);
  int ModifyTableAttr(const FidMsg* table, const TableAttr* attr, const TableAces* aces,
                      bool genUuid, uint64_t* schemaVersion);
  int GetTableAttr(const FidMsg* table, bool wantUpstreams, GetTableSchemaResponse* resp);
  // Tells each tablet, and waits for their answers. Failures are only logged.
  void RefreshSchemaOnAllTablets(Inode* table, uint64_t schemaVersion);

  // Up to `numFids` tablets, from the one that holds `key`.
  int GetTabletsRPC(Inode* table, std::string_view key, int numFids, TabletLookupResponse* resp);
  int SplitTableRegion(const FidMsg* tablet, bool ignoreRegionTooSmall);
  int PackTableRegion(const FidMsg* tablet, int compactionType);
  int MergeTableRegion(const FidMsg* tablet);
  int TabletStat(const FidMsg* tablet, TabletStatResponse* resp);
  // The requests go as they are. ESTALE and ERANGE come back at once.
  int SendSegmentImportRequest(const FidMsg* tablet, const ImportSegmentRequest& req,
                               ImportSegmentResponse* resp);
  int SendBucketImportRequest(const FidMsg* tablet, const ImportBucketRequest& req,
                              ImportBucketResponse* resp);
  // Of each gateway its addresses, as address << 32 | port. A null `clusterName` is this
  // one. `source` may be null.
  int GetGatewayIps(const char* clusterName, const char* file, bool skipCache,
                    std::vector<std::vector<uint64_t>>* gateways, int* source);

  // Replicas, which include indexes and change logs, and upstreams. Places for a version
  // or an answer may be null; answers are values of DirectCopyInfo, ChangelogInfo, SIInfo.
  int AddTableReplica(const FidMsg* table, const TableReplicaDesc& desc,
                      const TableReplAutoSetupInfo* setupInfo, uint64_t* schemaVersion,
                      int* directCopy = nullptr, int* changeLog = nullptr, int* index = nullptr);
  int EditTableReplica(const FidMsg* table, const char* replicaClusterName,
                       const char* replicaTablePath, const char* replicaTopicName, bool allowAllCfs,
                       const TableReplicaDesc& desc, uint64_t* schemaVersion);
  int ListTableReplicas(const FidMsg* table, bool wantStats, bool skipFieldsReadPermCheck,
                        bool refreshNow, bool getSindexes, uint64_t schemaVersion,
                        TableReplicaListResponse* resp);
  int RemoveTableReplica(const FidMsg* table, const TableReplicaDesc& desc);
  int AddTableUpstream(const FidMsg* table, const TableUpstreamDesc& desc, uint64_t* schemaVersion);
  int RemoveTableUpstream(const FidMsg* table, const TableUpstreamDesc& desc);
  int ListTableUpstreams(const FidMsg* table, TableUpstreamListResponse* resp);
  // What is pending in all containers of the table's volume but its own.
  int GetTableReplicationStats(const FidMsg* table, TableActivity* report);
  // Whether all indexes have the rows up to this time of the servers, and else how far
  // they are behind.
  int HaveIndexesSynced(Inode* table, int64_t maxPutTs, bool* synced, int64_t* estimatedWaitMs);

  // Stream servers (tables/stream_rpc.cc, stream_fetch.cc). Codes are as for tables.

  // These two send once; -ENOENT without a binding. `iovArray` is empty, and receives a buffer for
  // each response that has bytes.
  int QuibraMessageFetchRPC(RpcBinding* binding, MessageFetchRequest* req,
                            MessageFetchResponse* resp, IovArray* iovArray);
  int QuibraHeartbeat(RpcBinding* binding, HeartbeatRequest* req, HeartbeatResponse* resp);
  // To the tablet that holds `rowKey`, whose fid they add. ESTALE and ERANGE come back at once, and
  // the next call looks the tablet up again.
  int QuibraSubscription(Inode* inode, std::string_view rowKey, SubscriptionRequest* req,
                         SubscriptionResponse* resp);
  int QuibraSubscriptionAck(Inode* inode, std::string_view rowKey, SubscriptionUpdateAck* req);
  int QuibraJoinGroup(Inode* inode, std::string_view rowKey, JoinGroupRequest* req,
                      JoinGroupResponse* resp);
  int QuibraStatFeedsOnTablet(Inode* inode, const Fid& tabletFid, TopicFeedStatResponse* resp);
  // Of the partition whose rows lie in this range, over all its tablets.
  int QuibraTopicFeedStat(Inode* inode, std::string_view startKey, std::string_view endKey,
                          TopicFeedStatInfo* statp);
  // EHOSTUNREACH if that server is down.
  int GetMasterServerId(const Fid& fid, RpcBinding** outBinding);
  // Whether it is known to lie in a snapshot or mirror.
  bool VerifySnapshotInode(Inode* inode);

  // State.

  // All three are empty for a cluster without a name.
  const std::string clusterName_;
  const std::string clusterPath_;       // "/vorl/NAME"
  const std::string clusterPathSlash_;  // "/vorl/NAME/"
  const uint64_t clusterId_;
  const bool securityEnabled_;
  const bool dataSecurityOn_;

  // Fixed once the client is handed out.
  std::string rootVolumeName_;  // empty without a location service
  bool dontCache_ = false;      // what the location service tells; false without one
  bool dontCachePaths_ = false;
  bool setSeperateAuditPath_ = false;
  _jstring* authority_ = nullptr;  // kept for Java

  std::atomic<uint32_t> rootCid_{0};
  std::atomic<uint32_t> rootCidLastRefreshed_{0};  // seconds since the epoch

  // Where it stands, seen from the cluster: bit 1 inside, bit 2 outside.
  std::atomic<int> class_{1};

  // Which generation of procedures the cluster's file servers know.
  std::atomic<bool> useMCProc_{true};
  std::atomic<bool> useSUProc_{true};
  std::atomic<int> numOldRWProc_{0};

  std::atomic<bool> isFuseClient_{false};
  std::atomic<bool> disconnected_{false};
  std::atomic<bool> warnedOfImpersonation_{false};
  std::atomic<bool> dbStreamsExtendedSupportEnabled_{false};

 private:
  // These outlive the rooms below, which may make requests until they end.
  std::mutex identityMtx_;
  // All that it has had, so that readers need no lock. Guarded by identityMtx_.
  std::list<ProcessIdentity> identities_;
  std::atomic<const ProcessIdentity*> identity_{nullptr};

  const std::unique_ptr<UidCache> uidCache_;
  const std::unique_ptr<Impersonation> impersonation_;
  const std::unique_ptr<CidCache> location_;

 public:
  CidCache& cidCache_;  // location_'s
  const std::unique_ptr<InodeTab, RoomDeleter> itab_{NewInodeTab(this)};
  const std::unique_ptr<FidCache, RoomDeleter> fidCache_{NewFidCache(this)};
  const std::unique_ptr<Fidmap, RoomDeleter> fidmap_{NewFidmap()};
  const std::unique_ptr<IdleFlusherList, RoomDeleter> idleFlusherList_{NewIdleFlusherList()};
  const std::unique_ptr<PutFlusher, RoomDeleter> putFlusher_{NewPutFlusher()};
  const std::unique_ptr<IndexSyncTrackers, RoomDeleter> indexSyncTrackers_{NewIndexSyncTrackers()};
  const std::unique_ptr<UserLookups> userLookups_;

 private:
  // At its end (tables/).
  void FinishPuts();
  void FinishIndexSync();

  int PopulateServerTicketAndKey(const uint64_t* ips, int numIps);
  void SetIdentity(ProcessIdentity identity);
  void FinishWrites();  // data/idle_flusher.cc

  std::unique_ptr<TicketMonitor> ticketMonitor_;  // on a secure cluster

  std::mutex zkMtx_;
  std::string zkConnectString_;  // guarded by zkMtx_, as the next two
  uint64_t zkFetchTime_ = 0;     // seconds since the epoch
  bool zkStringInit_ = false;
};

}  // namespace vorl::fs
