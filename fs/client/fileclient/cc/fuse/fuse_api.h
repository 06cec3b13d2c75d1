/* For a daemon that mounts the cluster: its start, and files by path. The calls by fid are in
 * fuse_support.h. The library itself talks to no kernel.
 *
 * Call fuseInit once, then fuseConnectCluster for each cluster, then fuseRegister, and from then on
 * fuseHeartbeat now and then. Each thread that serves a request calls fusePopulateUserInfo first.
 *
 * Each function answers in one of these ways, which its comment names:
 *
 *   [-1]      0 or a count; after a failure -1, with errno set
 *   [code]    0 or a positive code, which errno gets too
 *   [quiet]   0 or a positive code; errno stays as it was
 *   [mixed]   like [code], but for a bad argument -1, with EINVAL (22) in errno
 *   [null]    a pointer; after a failure NULL, with errno set
 *
 * For a missing argument the code is EINVAL (22), for a path or name that is too long ENAMETOOLONG
 * (36). Other codes than errno's are 136 (the path leads into another cluster), and 20020 and 20021
 * (no valid ticket). What the caller has to free, it frees with free(). */
#ifndef VORL_FUSE_API_H
#define VORL_FUSE_API_H

#include <stdbool.h>
#include <stdint.h>
#include <sys/stat.h>
#include <sys/types.h>
#include <vorl/hdfs.h>

#ifdef __cplusplus
extern "C++" {
namespace vorl {
namespace fs {
class ClusterClient;
struct ClientFileAttr;
} /* namespace fs */
} /* namespace vorl */
using vorl::fs::ClientFileAttr;
using vorl::fs::ClusterClient;
}
#else
typedef struct ClusterClient ClusterClient;
typedef struct ClientFileAttr ClientFileAttr;
#endif
struct timespec;
struct timeval;

typedef struct init_params_t {
  uint32_t ra_sessions;   /* how many streams may read ahead at the same time */
  uint64_t chunksize;     /* receives fs.vorl.fuseshard.chunksize */
  bool flushInline;       /* every write is sent at once */
  bool fastLocalDirectIO; /* writes that are sent at once go through shared memory, too */
  uint32_t lib_index;     /* the number of this instance of the library in the daemon */
} init_params_t;

typedef struct FuseFid {
  uint32_t cid;
  uint32_t cinum;
  uint32_t uniq;
} FuseFid;

/* st_ino is made of the fid, in one of two forms:
 *
 *   uniq < 2^15 and cid < 2^16   bit 63 | cid << 43 | cinum << 15 | uniq
 *   else                         cid << 28 | cinum
 *
 * A file with cinum >= 2^28 or cid >= 2^31 has no number: asking for its attributes gives ENOENT
 * (2). */
typedef struct FuseFileAttr {
  bool hasAce;
  int64_t chunkSize;
  uint32_t compressorType;
  bool canCompress;
  struct stat stbuf;
} FuseFileAttr;

/* The bits of an attribute mask. */
enum {
  VORL_ATTR_UID = 1,
  VORL_ATTR_GID = 2,
  VORL_ATTR_MTIME = 4,
  VORL_ATTR_ATIME = 8,
  VORL_ATTR_MODE = 16,
  VORL_ATTR_COMPRESS = 64,
  VORL_ATTR_CHUNK_SIZE = 128,
  VORL_ATTR_SIZE = 256,
  VORL_ATTR_COMPRESSOR = 512,
  VORL_ATTR_SERVER_MTIME = 1024,
  VORL_ATTR_SERVER_CTIME = 2048
};

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* The start. */

/* [-1] Starts the library. Without a `logFile` the log goes to standard error. */
int fuseInit(const char* logFile, init_params_t* params);
/* [-1] Connects to a cluster. The handle acts for the user for whom the calling thread acts.
 * `clusterId` may be NULL. */
int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterId);
/* Fills `list` with the names in the clusters file; the caller frees each name. `*count` gets their
 * number, or -1 if the file hasn't changed since the last call. Answers 0 or a positive code, but
 * before fuseInit -1, with EIO (5) in errno. */
int fuseGetClusters(char** list, int capacity, int* count);
/* [mixed] Makes the mount known to the cluster. `*fsId` must be 0 at first, and receives the
 * mount's id. `*shutdown` tells whether the daemon has to end; it is also set after a failure.
 * `heartbeatInterval` is in seconds. */
int fuseRegister(hdfsFS fs, const char* mountPath, int posixClientType, uint64_t* fsId,
                 int* shutdown, bool registerAsNfs, uint32_t heartbeatInterval);
/* [mixed] Tells the cluster that the mount is alive. `*reRegister` tells whether to call
 * fuseRegister again. */
int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs);
/* [-1] Only checks the handle. */
int fuseMarkClient(hdfsFS fs, uint32_t unused);
/* [-1] The size of the cluster and the used space, in bytes. */
int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used);
/* Milliseconds since the epoch. */
uint64_t get_time_of_day(struct timeval* unused);

/* Writes a line into the library's log; works before fuseInit, too. `fileIndex`, 0 to 8, chooses
 * the module; `level` is 0 FATAL, 1 ERROR, 2 WARN, 3 INFO or 4 DEBUG. Only a FATAL line is written
 * out at once. */
void fuseLogging(int fileIndex, uint16_t line, uint8_t level, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

/* The user who is asking. */

/* [-1] All later calls of this thread are made for this user, with the groups that the user has on
 * this host. `clientIp` may be 0. */
int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp);
/* 1 if the user belongs to the group, else 0. Also 0 without a handle. */
int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid);

/* Read-ahead sessions. Each stream with a cache takes one if one is left, and
 * fuseCloseFile gives it back. */

/* canReadAhead takes a session, and answers false if none is left. closeRASession gives it back. */
bool canReadAhead(void);
void closeRASession(void);
/* Reads ahead what lies from `start` to `end`, in whole windows of `raSize` bytes. Does nothing if
 * the stream has no session. */
void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t raSize);

/* Streams. With O_SYNC, O_DSYNC or O_DIRECT they have no cache, and send each write at
 * once. */

/* [null] If `create` is set and the file is missing, makes it and its parents. Checks whether the
 * user may access a file that exists. */
hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode, uint8_t create);
hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask, mode_t mode);
/* [-1] Flushes and closes a stream, also one of open_ll. The stream is gone even if the flush
 * fails. */
int fuseCloseFile(hdfsFS fs, hdfsFile file);
/* [-1] If `doReadAhead` is set, the stream decides by itself whether to skip its cache, and
 * `skipCache` doesn't count. */
ssize_t fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset,
                 int doReadAhead, int skipCache);
/* [-1] The bytes are sent later, so an error may first show at a flush. */
ssize_t fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset);
/* [code] Answers -1 if `fs` is missing. A stream that only reads flushes nothing. */
int fuseFlushBuffers(hdfsFS fs, hdfsFile file);
/* The size as this client knows it. After a failure all bits are 1, and errno is set. */
uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file);
/* [-1] Raises the size that this client knows. Never lowers it. */
int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t size);
/* [-1] A file that is removed while it is open goes at its last close. This sets whether this
 * instance of the library removes it then. At first it does. */
int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t primary);

/* Names. */

/* [-1] For a symbolic link, answers the attributes of the link, not of its target. */
int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* attr);
/* [quiet] Does the same as fuseGetAttr. */
int getAttrStat(ClusterClient* client, const char* path, bool needSlashVorl, FuseFileAttr* attr);

/* [-1] Lists the next entries of a directory. They begin behind `*cookie`, which is 0 at first and
 * moves on. `*numEntries` is 0 at the end. If not one entry fits, the code is EINVAL (22). `buffer`
 * has three regions of `bufsize` bytes:
 *
 *   for each entry a struct stat
 *   for each entry a byte with its name's length, the name and a zero
 *   for each entry its cookie, a uint64_t */
int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie, char* buffer,
                      uint32_t bufsize);
/* Does the same as fuseListDirectory, but puts the code into `*err`. Unless `honorCookie` is set,
 * the listing starts at the beginning and leaves out "." and "..", and `cookie` may be NULL. */
void fuse_readdirplus(ClusterClient* client, const char* path, bool showVols, bool needSlashVorl,
                      bool showHidden, int* numEntries, int* err, bool honorCookie,
                      uint64_t* cookie, char* buffer, uint32_t bufsize);

/* [-1] Makes a directory and its missing parents. If it exists, that is no failure. */
int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode);
/* [mixed] Makes a pipe, socket, device or regular file, by the type in `mode`. */
int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode, dev_t device);
/* [-1] Makes missing parents, too; `mask` is for these. */
int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int mask);
/* [mixed] Puts the target of a symbolic link into `buffer`, cut to fit, and terminated. */
int fuseReadLink(hdfsFS fs, const char* path, char* buffer, size_t size);
/* [code] Does the same as hdfsRename. Answers -1 if `fs` is missing. */
int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* [-1] Makes the file shorter or longer, to `size` bytes. */
int fuseTruncate(hdfsFS fs, const char* path, int64_t size);
/* [-1] Sets the file's times to the server's present time, whatever is passed. */
int fuseUtimens(hdfsFS fs, const char* path, const struct timespec* unused);
/* [-1] If `uid` or `gid` is -1, the file keeps the one that it has. */
int fuseChown(hdfsFS fs, const char* path, uid_t uid, gid_t gid);

/* Secondary calls tell this instance of the library what another one has done on the cluster. */

/* [null] Answers the fid that the next two functions need. The caller frees it. If `freeFid` is
 * set, they free it themselves once they have succeeded. */
void* fuseGetFid(hdfsFS fs, const char* path);
/* [-1] Call one of these after another instance has truncated, removed or renamed a file. */
int fuseTruncateSecondary(hdfsFS fs, const char* path, void* fid, uint64_t size, uint8_t freeFid);
int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* fid, uint8_t freeFid);
int fuseRenameSecondary(hdfsFS fs, const char* srcPath, const char* dstPath);

/* Conversions. Those that answer nothing do nothing if an argument is missing. */

/* Sets st_mode and st_rdev. Tables and links to volumes look like symbolic links. */
void fusePopulateStatMode(const ClientFileAttr* fattr, struct stat* stbuf);
/* Answers the rights that the flags of open(2) need: 1 read, 4 modify, 32 execute. */
int fuseGetVorlAccessBits(int flags);
/* Copies the attributes that `mask` names. */
void fuseConvertToClientAttrs(const FuseFileAttr* attr, int mask, ClientFileAttr* fattr);
/* [quiet] If the code is ENOENT (2), the file has no inode number. Then all but st_ino, st_nlink
 * and st_mode is filled. */
int fuseConvertToFuseFileAttrs(const ClientFileAttr* fattr, FuseFileAttr* attr);
int fuseCreateStatFileInfo(const ClientFileAttr* fattr, struct stat* stbuf);
void FillDeviceAttrs(ClientFileAttr* fattr, const dev_t* device, mode_t mode);
/* [quiet] Writes one entry of fuseListDirectory at the cursors `stats`, `names` and `cookies`, and
 * moves them behind it. */
int fillFileInfo(ClusterClient* client, const char* fullPath, const ClientFileAttr* fattr,
                 char** stats, char** names, char** cookies);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
