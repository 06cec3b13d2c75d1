#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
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
class RootAttrs;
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

// The client owns an object of each of these classes. The functions make them; data/, names/ and
// tables/ define both.
InodeTab* NewInodeTab(ClusterClient* client);
FidCache* NewFidCache(ClusterClient* client);
RootAttrs* NewRootAttrs();
Fidmap* NewFidmap();
IdleFlusherList* NewIdleFlusherList();
PutFlusher* NewPutFlusher();
IndexSyncTrackers* NewIndexSyncTrackers();
struct RoomDeleter {
  void operator()(PutFlusher* flusher) const;
  void operator()(IndexSyncTrackers* trackers) const;
  void operator()(InodeTab* itab) const;
  void operator()(FidCache* cache) const;
  void operator()(RootAttrs* attrs) const;
  void operator()(Fidmap* fidmap) const;
  void operator()(IdleFlusherList* list) const;
};

// Where a client finds its cluster, and how it starts.
struct ClientOptions {
  std::span<const uint64_t> ips = {};  // the location service's servers, as address << 32 | port
  // If `rootCid` or `fsIpAddr` is given, there is no location service but only this one file
  // server.
  uint32_t rootCid = 0;
  uint32_t fsIpAddr = 0;
  int fsPort = 0;
  const char* fsHostname = nullptr;

  _jstring* authority = nullptr;  // a Java text, for the objects that describe files
  bool dontCache = false;

  // The process's first client starts the library with these. If `clientInitParams` is null, the
  // defaults count.
  JNIEnv* env = nullptr;
  ClusterClientInitParams* clientInitParams = nullptr;
  bool initRpcServer = true;
};

// The default of `purges` in the calls that enter paths in the path cache. `purges` is
// FidCache::Purges() from before the caller has looked the directory up by its path. Without it, a
// rename since then could leave the old path in the path cache.
constexpr uint64_t JustLookedUp = UINT64_MAX;

// For ClusterClient::Readdir().
struct ListingOptions {
  bool showVols = false;  // show volume links as links, not as directories
  bool showHidden = false;
  bool dontCacheFids = false;  // needed if the directory's path goes through a link or ".."
  bool needsChildAttrs = true;

  // With `isFuseCall`, the listing is a single reply of at most `bufsize` bytes, which begins
  // behind the entry of `cookie`, and includes "." and "..". Entries may be left out, so only
  // ListingEnd tells where the next call must begin.
  bool isFuseCall = false;
  uint64_t cookie = 0;
  uint32_t bufsize = 0;

  uint32_t numEntries = 0;  // the most entries in a reply; 0: the client's choice
  uint64_t purges = JustLookedUp;
};

// For ClusterClient::Mkdir() and TraverseAndCreateDirs().
struct NewDirs {
  int mask = 0;
  int mode = 0;
  bool compress = true;                 // counts only with CompressBit in `mask`
  uint64_t chunkSize = 0;               // counts only with ChunkSizeBit in `mask`
  bool onTheWay = true;                 // make missing parents, too; else they must exist
  uint64_t* nameSizeInBytes = nullptr;  // receives the size of the container
};

// For ClusterClient::WriteBuffered().
struct WriteCompression {
  bool canCompress = false;
  uint8_t compressorType = 0;
  bool markCompressFailed = false;
};
struct WriteOptions {
  std::optional<WriteCompression> compression = {};  // replaces the file's own settings
  bool flushInline = false;                          // sends the bytes before the call returns
  uint64_t knownErrors = 0;  // the write fails if the file has had more (FileWrites::ErrorSince)
};

// For ClusterClient::LookupFid() and PathWalk().
struct WalkOptions {
  const char* end = nullptr;  // the path's last character; null stands for the end of the text
  // The directory where the walk starts. Without it, the walk starts at the root, and uses the path
  // cache.
  const FidMsg* startFid = nullptr;
  const char* username = nullptr;
  // The walk asks the servers, whatever the path cache has, and enters nothing there.
  bool skipsCache = false;

  // These receive what the caller wants to know besides the fid.
  char** trailpath = nullptr;
  ClientFileAttr* fattr = nullptr;
  bool* attrFromCache = nullptr;
  bool* metSymlink = nullptr;
  PathWalkPlusRequest* req = nullptr;    // the walk's last request
  PathWalkPlusResponse* resp = nullptr;  // the reply to it
};

// A process's client of one cluster. All front ends share it, and any thread may
// use it.
//
// This is the front door: the heading of each group of methods names the room that defines them,
// and the state of each topic is a class of that room.
//
// Unless a method says otherwise, it answers 0 or a positive error code. It acts for the user that
// the calling thread is bound to, or for the user `username` if it has such an argument and that
// isn't null.
class ClusterClient final : public CidCacheOwner {
 public:
  // The life of a client (core/client.cc).

  // Makes a client, or answers null with `retErr` set. The first call starts the library.
  // `clusterName` is null if only an address is known, and `retErr` may be null.
  static ClusterClient* GetClient(const char* clusterName, const ClientOptions& options,
                                  int* retErr = nullptr);
  // Sends all that was written, and then ends the client. No other thread may be using it.
  static void PutClient(ClusterClient* client);

  // GetClient and PutClient use these.
  explicit ClusterClient(const char* clusterName);
  int Init(const ClientOptions& options);
  ~ClusterClient();
  ClusterClient(const ClusterClient&) = delete;
  ClusterClient& operator=(const ClusterClient&) = delete;

  // Sets the trace level of all clients in this process. `level` is the level's name; null does
  // nothing.
  static void SetTracing(const char* level);
  bool IsMarkedForDisconnect() const;

  // The user who asks (core/credentials.cc).

  // Says for whom a request is made: for the user that the thread is bound to, else for the
  // process's own. Answers 0 or an error code. After an error the request must not be sent, for
  // without an identity it would be made for root.
  int AddCredentials(CredentialsMsg* creds) const override;
  // The same, but for the user `username` if that isn't null. The user also becomes the owner in
  // `sattr`, if that isn't null.
  int AddCredentials(CredentialsMsg* creds, const char* username,
                     SetattrMsg* sattr = nullptr) const;
  // Looks up the user `username`, or answers the process's user if that is null. Answers 0 or -1.
  int AddCredsForUsername(const char* username, currentUserInfo* user) const;

  // These bind a user to the calling thread for its later calls. Inside a ThreadIdentity, the user
  // is bound only until that ends. If there is no memory, SetThreadLocalUserInfo throws, and the
  // thread's later calls are refused until it has bound another user.
  static void SetThreadLocalUserInfo(uid_t userID, const gid_t* groupIDList, int num_groups,
                                     gid_t egid, const char* encryptedImpersonationMsg,
                                     int encryptedLen, uint32_t clientIp);
  void SetThreadLocalDefaultUserInfo() const;
  uid_t GetThreadLocalUserId() const;
  // Call this before something begins on this cluster for the thread's user. A user whom a caller
  // has named may be looked up here, so hold no lock. Answers EACCES if the cluster doesn't know
  // that user, or if the process has lost the right to act for others.
  int AdmitThreadsUser();
  // Answers the user that the thread is bound to, or null if this client's requests are made for
  // the process's own user.
  const currentUserInfo* PeekThreadsUser() const;

  // The process's user. A new ticket may change it; the reference stays good while the client
  // lives.
  const ProcessIdentity& identity() const { return *identity_.load(std::memory_order_acquire); }
  // Takes identity() from the cluster's ticket.
  int UpdateCredentials();

  bool IsPartOfGroup(uid_t uid, gid_t gid) const;
  // ImpersonationEnabled answers whether the process may act for other users at all, and
  // UserValidForOperation whether it may act for this user.
  bool ImpersonationEnabled() const;
  bool UserValidForOperation(uid_t userID, const char* userName);
  void CheckImpersonation();
  // Whether requests may name other users at all: to a secure cluster always, and to a plain one
  // once the process has had the right to act for others. It stays true if that right is lost.
  bool MayNameOthers() const;
  // Answers as whom requests are made for the user `userID`, whom a caller has named. If the
  // process has never had the right to act for others, its own user is taken. If it has lost the
  // right, the answer is Nobody: the request must be refused.
  enum class ActsAs { TheUser, TheProcess, Nobody };
  ActsAs WhoeverActsFor(uid_t userID);

  // The retry policy (core/retry.cc), for the loop of request.h.

  // Acts on the outcome of an attempt, and sleeps if a pause is needed. Answers 0 after a success.
  // ENOSYS is final. Any other code asks for another attempt, as long as `*numTries` is below
  // MaxTries().
  int HandleRpcReply(int err, int status, int progId, int procId, RpcBinding* binding, int serverId,
                     const Fid& fid, bool isUpdate, int* numTries);
  int MaxTries() const;
  // Call this before each read and write. If a server didn't know the newer procedures, it makes
  // the client try them again now and then.
  void CheckIfNewRpcsEnabled();

  // The location service (core/client.cc).

  // Remembers the servers of a container. `ipPorts` has them as address << 32 | port. Answers null
  // if there are none.
  RpcBinding* AddIpsToCache(uint32_t cid, const uint64_t* ipPorts, int numIps);
  int getContainerInfo(const uint32_t* cids, int count, rada::ContainerLookupResponse* resp);
  int RegisterPosixClient(const char* fuseMount, int posixClientType, uint64_t* fsId,
                          bool* shutdown, bool registerAsNfs, int hb_interval);
  int FuseHeartbeat(uint64_t fsId, bool* reRegister, bool heartbeatAsNfs);

  // The kind of addresses that this client wants when it asks for servers.
  IPType getIPType() const;
  std::string userName() const override;  // the name of the process's user

  void SetZkConnectString(const std::string& text) override;
  // Answers where the cluster's coordination service is, or an empty text if that isn't known. Asks
  // the location service; with `cached`, at most every 30 minutes.
  std::string FetchZkConnectString(bool cached);

  // Paths (names/walk.cc). PathLeavesCluster means that a path leads into another cluster.
  // `trailpath` is then the path in that cluster, and the caller frees it.

  // Both find the file at a path. If the path's last name is a symbolic link, `resolve_last` says
  // whether the walk follows it.
  int LookupFid(const char* start, FidMsg* returnFid, bool resolve_last,
                const WalkOptions& options = {});
  int PathWalk(const char* start, FidMsg* returnFid, bool resolve_last, const WalkOptions& options);
  // Finds the directory that the text before the last "/" names.
  int GetParentFid(const char* path, FidMsg* fid, ClientFileAttr* fattr);
  void GetRootFid(FidMsg* fid);
  // Replaces `f` with the root of its container.
  int GetRootInfo(FidMsg* f);
  int GetVolumeRootFidAndAttr(const char* volName, VolLinkAttributeType vtype, FidMsg* f,
                              ClientFileAttr* fattr, const FidMsg* link);
  // Drops a path from the path cache, and the file's inode from the cache of inodes, even if the
  // file is open.
  void DeletePathFromCache(const char* path);

  // Attributes and rights (names/attr.cc, xattr.cc).

  int GetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username = nullptr);
  int DoGetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username = nullptr);
  // These two answer 1 if the cache doesn't know.
  int GetAttrFromCache(const FidMsg* fid, ClientFileAttr* fattr);
  int GetFileSizeFromCache(const FidMsg* fid, uint64_t* filesize);
  // Asks the server.
  int GetFileSize(const FidMsg* fid, uint64_t* fileSize, const char* username = nullptr);
  // Changes the attributes that `fattr->mask` names.
  int SetAttr(const FidMsg* fid, const ClientFileAttr* fattr, bool perm,
              ClientFileAttr* retAttr = nullptr, bool flush = true);
  // Sends the request with the caller's credentials. Changes no cache. `mask` is for the log.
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

  struct ListingEnd {
    uint64_t cookie;
    bool eod;
  };
  // `dirname` is the directory's path, for the path cache, or null.
  int Readdir(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
              const ListingOptions& options = {}, ListingEnd* end = nullptr);
  // Only directories come with attributes, unless `allAttrs` is set. Volume links stay links.
  int ReaddirLite(const FidMsg* dirFid, const char* dirname, std::vector<ClientFileAttr>* fattrs,
                  bool showHidden, int count, uint64_t cookie, bool allAttrs = false);

  // Open files (names/create.cc, open.cc; data/). The caller must close each inode that it gets.

  // Creates and opens a file. If it exists, opens that one, and sets `perror` to EEXIST.
  // `parent_path` is the new file's whole path, for the path cache, or null. `nameSizeInBytes`
  // receives the size of its container.
  Inode* Create(const FidMsg* parent, const char* file, const ClientFileAttr* fattr,
                const char* parent_path, int* perror, ClientFileAttr* respFattr,
                uint64_t* nameSizeInBytes = nullptr, uint64_t purges = JustLookedUp);
  // Creates a device. It isn't opened, so the answer is always null.
  Inode* CreateDevice(const FidMsg* parent, const char* file, const ClientFileAttr* fattr,
                      const char* parent_path, int* perror, ClientFileAttr* respFattr,
                      uint64_t purges = JustLookedUp);
  int CreateKvStore(const FidMsg* parent, const char* file, const ClientFileAttr* fattr);
  // Makes a file without a name. The server removes it after two hours unless it has got a name.
  int CreateDanglingWithTimeout(uint32_t cid, const FidMsg* parent, FileType ft, FileSubType fst,
                                const CredentialsMsg* creds, FidMsg* retfid);
  // These write `ret` only when they fail. `ipPorts` are the servers of the fid's
  // container, as address << 32 | port, if the caller knows them.
  Inode* Open(const char* file, int* ret, bool failIfNotRegular, char** trailpath);
  Inode* Open(const FidMsg* fid, int* ret, bool failIfNotRegular);
  Inode* OpenFid(const FidMsg* pfid, const char* file, const uint64_t* ipPorts, int numIps,
                 int* ret);
  // Opens a file whose size the caller knows. Asks no server.
  Inode* OpenFidWithParams(const FidMsg* fid, const uint64_t* ipPorts, int numIps,
                           uint64_t chunkSize, uint64_t fileSize, int* ret);
  // With `flush`, sends what is buffered and answers the file's write error, if it has had more
  // than `knownErrors`. Without it, what is buffered is sent in the background, and a failure is
  // only logged.
  int Close(Inode* inode, bool flush, uint64_t knownErrors = 0);
  // Call this after another program has truncated the file on the server. It brings this client's
  // caches up to date.
  int LocalTruncate(const FidMsg* fid, const char* path, uint64_t size);

  // Chunks (data/fidmap.cc). Only the chunk map calls the first two. They always ask a server.

  int AllocateFid(Inode* inode, uint64_t chunkIndex, Fid* newFid);
  // Fetches the fids of up to 64 chunks. Sets a bit in `bitmap` for each fid that it has stored.
  int FetchFidsForChunks(Inode* inode, uint64_t chunkIndex, int nChunks, Fid* fids,
                         uint64_t* bitmap);
  // Finds the servers that hold the byte at `start`. Answers like CidCache::GetHostsPortsForCid,
  // with its negative codes. In a hole, and behind the last chunk, there are no servers to answer.
  int GetFidMap(Inode* inode, uint64_t start, std::vector<std::string>* hostnames,
                std::vector<uint16_t>* ports, const char** master, uint16_t* master_port,
                FidMsg* fid);

  // Reading (data/read.cc, advise.cc).

  // Answers the number of bytes read, or a negative code. Vector k receives, at its base, the
  // range's part of its k-th page of the file. The read doesn't see writes to the range that aren't
  // sent yet: the caller waits for them first. `sfid` may be null.
  //
  // If `inode` is null, reads the file `file` in the directory `dirFid`; if `file` is null, too,
  // `dirFid` is the file itself. `retInode`, unless it is null, then receives the open file or
  // null.
  //
  // Pages of the page pool may be retired afterwards (shmem.h), even after a success.
  int64_t ReadRPC(Inode* inode, uint64_t startOff, uint32_t reqLength,
                  uint64_t intendReadTillOffset, int iovlen, const iovec* iov, bool* eofp,
                  SecondaryFid* sfid, uint64_t* localBytesReadp, const FidMsg* dirFid = nullptr,
                  const char* file = nullptr, uint64_t dirChunkSize = 0,
                  Inode** retInode = nullptr);
  // `type` is an AdviseFileType. A `length` of 0 reaches to the file's end. A server's refusal is
  // no error.
  int AdviseFile(Inode* inode, int type, uint64_t startOff, uint64_t length);

  // Writing (data/write.cc, write_rpc.cc). The first write error of a file is kept as long as its
  // inode, and all later writes and flushes answer it.

  // Answers `length`, or a negative code. The vectors may have any lengths.
  int WriteBuffered(Inode* inode, uint64_t startOff, int length, int numIov, const iovec* iov,
                    const WriteOptions& options = {});
  // Like InodeTab::FlushBuffers.
  int FlushBuffers(const FidMsg* fid);
  int FlushAndInvalidateReadPages(const FidMsg* fid, uint64_t size);
  int FlushBuffersNoWait(Inode* inode);

  // Only write buffers call this. `offsetInPrimary` is the request's place in the file. Pages of
  // the page pool may be retired afterwards (shmem.h).
  int DoWriteRPC(Inode* inode, WriteFileRequest* wreq, bool allpagesFromShm, int niov,
                 const iovec* iov, uint64_t offsetInPrimary, WriteFileResponse* wresp);
  // Calls Compressor::Compress for at most three output vectors. The output begins at `outPos` in
  // the first.
  static int Compress(unsigned compressorType, const void* inBuf, int inBufSz, const iovec* outVec,
                      int outVecCnt, int outPos, uint16_t* retLen, uint32_t* crc);
  static bool VerifyCRCWriteReq(const WriteFileRequest* wreq, int niov, const iovec* iov);

  // Directories, links and removal (names/mkdir.cc, links.cc, remove.cc, remove_tree.cc). After a
  // removal or a rename, the caller has to purge the path cache.

  // Makes a directory. If it exists already, answers EEXIST and its fid. If the name is a link,
  // answers 0 and the fid that the link leads to. If the name is anything else, answers EEXIST and
  // leaves `childFid` alone.
  int Mkdir(const FidMsg* parentFid, const char* name, const NewDirs& dirs, FidMsg* childFid,
            ClientFileAttr* childAttr = nullptr);
  // Makes the directory `parentName`, and in it `childName` unless that is null. Answers 0 also if
  // they existed. If a name is no directory, answers EEXIST for the last name, and ENOTDIR for one
  // before it.
  int TraverseAndCreateDirs(const char* parentName, const char* childName, const NewDirs& dirs,
                            FidMsg* returnFid);
  int Link(const FidMsg* srcFid, const FidMsg* dstDirFid, const char* linkName,
           ClientFileAttr* attrs = nullptr);
  int createSymlink(const FidMsg* ParentFid, const char* target, const char* fname,
                    FidMsg* childFid = nullptr, ClientFileAttr* childAttrs = nullptr);
  // Stores the link's target in `path`, cut to `len` - 1 bytes.
  int Readlink(const FidMsg* fid, char* path, int len);
  // These take a name away from a file. `file` is that file (for a volume link, the link itself and
  // not what it leads to), or null if the caller doesn't know. With it, a request that is repeated
  // after a lost reply can't hit another file that has got the name since.

  int Unlink(const FidMsg* parentFid, const char* name, const FidMsg* file = nullptr);
  int Rmdir(const FidMsg* parent, const char* name, const FidMsg* dir = nullptr);
  // In a FUSE mount, `file` doesn't count: Rename looks the file up itself. `replyLost`, which may
  // be null, is set if the rename may have been done, whatever the answer.
  int Rename(const FidMsg* srcParentFid, const FidMsg* dstParentFid, const char* src,
             const char* dst, const FidMsg* file = nullptr, bool* replyLost = nullptr);

  // Renames `path`, a name in the directory `parentFid`, to ".fuse" followed by that name.
  int MakeHidden(const FidMsg* parentFid, const char* path);
  // These remove a whole tree; if `name` is null, all that is in `parentFid`. They follow no link.
  // Rmdirs stops at a failure, RmdirsBatched removes what it can.
  int Rmdirs(const FidMsg* parentFid, const char* name);
  int RmdirsBatched(const FidMsg* parentFid, const char* name);

  // Volumes, snapshots and key-value files (names/volumes.cc, kvstore.cc).

  int MountVolume(const FidMsg* parentFid, const char* dirEntryName, const char* mountPath,
                  const char* volName, const char* username, int mode);
  int UnmountVolume(const FidMsg* parentFid, const char* dirEntryName, const char* volName,
                    const char* username);
  // Answers the fid's path from the cluster's root, or null. The caller frees it.
  char* GetMountPath(const FidMsg* parentFid, const char* username);
  int createVolLink(const char* vName, const FidMsg* parentFid, const char* vLink, bool writeable,
                    bool hidden);
  int deleteVolLink(const FidMsg* parentFid, const char* vLink);
  // An `expirationTime` of 0 means that the snapshot doesn't expire.
  int createSnapshot(const char* vName, int volId, int rootCid, const char* sName,
                     bool mirrorSnapshot, int64_t expirationTime, const CredentialsMsg* userCreds);
  int createSnapshot(const char* vName, int volId, int rootCid, const char* sName,
                     bool mirrorSnapshot, int64_t expirationTime, const char* username);
  int GetNameContainerSize(const FidMsg* f, uint64_t* size);
  // Reads all entries between two keys, or at most `maxKeys` unless that is 0. Either key may be
  // null. The answer is negative if no server was found.
  int ScanKV(const FidMsg* kvfid, const char* name, const KvStoreKey* startKey,
             const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist);
  int ScanKVBatch(const FidMsg* fid, const KvStoreKey* stKey, const KvStoreKey* enKey,
                  KvstoreScanResponse* scanResp);
  int LookupKV(const FidMsg* fid, const KvStoreKey* key, KvstoreLookupResponse* lookupResp);

  // Tables (tables/). An error code is negative if no server was found. The state of an open table
  // lies in its inode's table().

  // Opens a table. Answers its inode, which has the table's schema and which the caller closes, or
  // null with `err` set. OpenTableWithFid takes the attributes from `fattr` if they are valid
  // there, else it fills `fattr`, which may be null.
  Inode* OpenTable(const char* path, char** trailpath, int* err);
  Inode* OpenTableWithFid(const FidMsg* fid, ClientFileAttr* fattr, int* err);
  int FetchOpenTableAttrs(const FidMsg* table, bool wantAttrs, bool wantStats,
                          GetTableOpenAttrsResponse* resp);

  // `userName`, `attr` and `aces` may be null; an `auditValue` of -1 leaves the default.
  int CreateTableRPC(const char* tableName, const FidMsg* parentFid, const char* userName, int mode,
                     const TableAttr* attr, const TableAces* aces, FidMsg* tableFid,
                     int auditValue = -1);
  // Here `userName` only becomes the table's owner: the calling thread's user makes the table. If
  // the call fails half-way, a table without a name may be left.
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
  // Tells each tablet to refresh its schema, and waits for the answers. Failures are only logged.
  void RefreshSchemaOnAllTablets(Inode* table, uint64_t schemaVersion);

  // Answers up to `numFids` tablets, beginning with the one that holds `key`.
  int GetTabletsRPC(Inode* table, std::string_view key, int numFids, TabletLookupResponse* resp);
  int SplitTableRegion(const FidMsg* tablet, bool ignoreRegionTooSmall);
  int PackTableRegion(const FidMsg* tablet, int compactionType);
  int MergeTableRegion(const FidMsg* tablet);
  int TabletStat(const FidMsg* tablet, TabletStatResponse* resp);
  // These requests are sent as they are, so the caller puts the credentials in. ESTALE and ERANGE
  // are answered at once, without another try.
  int SendSegmentImportRequest(const FidMsg* tablet, const ImportSegmentRequest& req,
                               ImportSegmentResponse* resp);
  int SendBucketImportRequest(const FidMsg* tablet, const ImportBucketRequest& req,
                              ImportBucketResponse* resp);
  // Answers the addresses of each gateway, as address << 32 | port. A null `clusterName` stands for
  // this cluster. `source` may be null.
  int GetGatewayIps(const char* clusterName, const char* file, bool skipCache,
                    std::vector<std::vector<uint64_t>>* gateways, int* source);

  // Replicas, which include indexes and change logs, and upstreams. `schemaVersion` and the
  // arguments for answers may be null. The answers of AddTableReplica are values of DirectCopyInfo,
  // ChangelogInfo and SIInfo.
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
  // Adds to `report` what is still to be replicated from the containers of the table's volume,
  // except for the table's own container.
  int GetTableReplicationStats(const FidMsg* table, TableActivity* report);
  // Answers in `synced` whether all indexes have the rows that were written up to this time of the
  // servers. If not, `estimatedWaitMs` says how far they are behind.
  int HaveIndexesSynced(Inode* table, int64_t maxPutTs, bool* synced, int64_t* estimatedWaitMs);

  // Stream servers (tables/stream_rpc.cc, stream_fetch.cc). Codes are as for tables.

  // These two send their request only once. They answer -ENOENT if `binding` is null. `iovArray`
  // must be empty, and receives a buffer for each response that has bytes.
  int QuibraMessageFetchRPC(RpcBinding* binding, MessageFetchRequest* req,
                            MessageFetchResponse* resp, IovArray* iovArray);
  int QuibraHeartbeat(RpcBinding* binding, HeartbeatRequest* req, HeartbeatResponse* resp);
  // These send the request to the tablet that holds `rowKey`, and add the tablet's fid. ESTALE and
  // ERANGE are answered at once, and the next call looks the tablet up again.
  int QuibraSubscription(Inode* inode, std::string_view rowKey, SubscriptionRequest* req,
                         SubscriptionResponse* resp);
  int QuibraSubscriptionAck(Inode* inode, std::string_view rowKey, SubscriptionUpdateAck* req);
  int QuibraJoinGroup(Inode* inode, std::string_view rowKey, JoinGroupRequest* req,
                      JoinGroupResponse* resp);
  int QuibraStatFeedsOnTablet(Inode* inode, const Fid& tabletFid, TopicFeedStatResponse* resp);
  // Adds up the statistics of the partition whose rows lie in this range, over all its tablets.
  int QuibraTopicFeedStat(Inode* inode, std::string_view startKey, std::string_view endKey,
                          TopicFeedStatInfo* statp);
  // Finds the master server of the fid's container. Answers EHOSTUNREACH if that server is down.
  int GetMasterServerId(const Fid& fid, RpcBinding** outBinding);
  // Whether the file is known to lie in a snapshot or mirror.
  bool VerifySnapshotInode(Inode* inode);

  // State.

  // These three are empty for a cluster without a name.
  const std::string clusterName_;
  const std::string clusterPath_;       // "/vorl/NAME"
  const std::string clusterPathSlash_;  // "/vorl/NAME/"
  const uint64_t clusterId_;
  const bool securityEnabled_;
  const bool dataSecurityOn_;

  // These don't change any more once GetClient() has answered the client.
  std::string rootVolumeName_;  // empty without a location service
  // If set, the location service's answers aren't cached. Always false without such a service.
  bool dontCache_ = false;
  bool dontCachePaths_ = false;
  bool setSeperateAuditPath_ = false;
  _jstring* authority_ = nullptr;  // a Java text, for the objects that describe files

  std::atomic<uint32_t> rootCid_{0};
  std::atomic<uint32_t> rootCidLastRefreshed_{0};  // seconds since the epoch

  // These say which generation of procedures the cluster's file servers know.
  std::atomic<bool> useMCProc_{true};
  std::atomic<bool> useSUProc_{true};
  std::atomic<int> numOldRWProc_{0};

  std::atomic<bool> isFuseClient_{false};
  std::atomic<bool> disconnected_{false};
  std::atomic<bool> warnedOfImpersonation_{false};
  std::atomic<bool> dbStreamsExtendedSupportEnabled_{false};

 private:
  // The objects of other rooms below may make requests until they end. So all members down to
  // userLookups_ come first, and end last.
  std::mutex identityMtx_;
  // All values that identity() has had. They are kept, so that readers need no lock. Guarded by
  // identityMtx_.
  std::list<ProcessIdentity> identities_;
  std::atomic<const ProcessIdentity*> identity_{nullptr};

  const std::unique_ptr<UidCache> uidCache_;
  const std::unique_ptr<Impersonation> impersonation_;
  const std::unique_ptr<CidCache> location_;

 public:
  CidCache& cidCache_;  // the object in location_
  const std::unique_ptr<UserLookups> userLookups_;
  const std::unique_ptr<InodeTab, RoomDeleter> itab_{NewInodeTab(this)};
  const std::unique_ptr<FidCache, RoomDeleter> fidCache_{NewFidCache(this)};
  const std::unique_ptr<RootAttrs, RoomDeleter> rootAttrs_{NewRootAttrs()};
  const std::unique_ptr<Fidmap, RoomDeleter> fidmap_{NewFidmap()};
  const std::unique_ptr<IdleFlusherList, RoomDeleter> idleFlusherList_{NewIdleFlusherList()};
  const std::unique_ptr<PutFlusher, RoomDeleter> putFlusher_{NewPutFlusher()};
  const std::unique_ptr<IndexSyncTrackers, RoomDeleter> indexSyncTrackers_{NewIndexSyncTrackers()};

 private:
  // The destructor calls these; tables/ defines them.
  void FinishPuts();
  void FinishIndexSync();

  int PopulateServerTicketAndKey(std::span<const uint64_t> ips);
  void SetIdentity(ProcessIdentity identity);
  int FindThreadsUser(std::shared_ptr<const currentUserInfo>* known,
                      const currentUserInfo** user) const;
  void FinishWrites();  // data/idle_flusher.cc

  std::unique_ptr<TicketMonitor> ticketMonitor_;  // null unless the cluster is secure

  std::mutex zkMtx_;
  std::string zkConnectString_;  // guarded by zkMtx_, like the next two
  uint64_t zkFetchTime_ = 0;     // seconds since the epoch
  bool zkStringInit_ = false;
};

}  // namespace vorl::fs
