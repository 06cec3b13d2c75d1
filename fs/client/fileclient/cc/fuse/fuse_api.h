/* For a daemon that mounts the cluster: its start, and files by path. The calls by fid
 * are in fuse_support.h. The library itself talks to no kernel.
 *
 * The order: fuseInit once, fuseConnectCluster for each cluster, fuseRegister, then
 * fuseHeartbeat now and then; fusePopulateUserInfo on the thread of each request.
 *
 * Each function has one of these ways to answer:
 *
 *   [-1]      0 or a count; a failure is -1, with errno
 *   [code]    0 or a positive code, which errno gets too
 *   [quiet]   0 or a positive code; errno stays as it was
 *   [mixed]   as [code], but a bad argument is -1 with EINVAL (22)
 *   [null]    a pointer; a failure is NULL, with errno
 *
 * A missing argument is EINVAL (22), a path or name that is too long ENAMETOOLONG (36). Beyond
 * errno's codes there are 136, the path leads into another cluster, and 20020 and 20021,
 * no valid ticket. What the caller frees, he frees with free.
 */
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
  uint32_t ra_sessions;   /* so many streams may read ahead at a time */
  uint64_t chunksize;     /* receives fs.vorl.fuseshard.chunksize */
  bool flushInline;       /* every write is sent at once */
  bool fastLocalDirectIO; /* such writes, too, go through shared memory */
  uint32_t lib_index;     /* of this instance of the library within the daemon */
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
 * A file with cinum >= 2^28 or cid >= 2^31 has no number: asking for it is ENOENT (2). */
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

/* [-1] Without a `logFile` the log goes to standard error. */
int fuseInit(const char* logFile, init_params_t* params);
/* [-1] The handle acts for whom the calling thread does. `clusterId` may be NULL. */
int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterId);
/* 0 or a positive code; -1 with EIO (5) before fuseInit. The names in the clusters file, each
 * the caller's to free. `*count` is -1 if the file is as it was at the last call. */
int fuseGetClusters(char** list, int capacity, int* count);
/* [mixed] `*fsId` is 0 at first, and receives the mount's id. `*shutdown` tells whether
 * the daemon is to end; a failure sets it, too. `heartbeatInterval` is in seconds. */
int fuseRegister(hdfsFS fs, const char* mountPath, int posixClientType, uint64_t* fsId,
                 int* shutdown, bool registerAsNfs, uint32_t heartbeatInterval);
/* [mixed] `*reRegister` tells whether to call fuseRegister again. */
int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs);
/* [-1] Only checks the handle. */
int fuseMarkClient(hdfsFS fs, uint32_t unused);
/* [-1] Of the cluster, in bytes. */
int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used);
/* Milliseconds since the epoch. */
uint64_t get_time_of_day(struct timeval* unused);

/* A line in the library's log, also before fuseInit. `fileIndex`, 0 to 8, chooses the
 * module; `level` is 0 FATAL, 1 ERROR, 2 WARN, 3 INFO or 4 DEBUG. Only a FATAL line is
 * written out at once. */
void fuseLogging(int fileIndex, uint16_t line, uint8_t level, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

/* Who is asking. */

/* [-1] All later calls of this thread are made for this user, with the groups that this
 * host gives him. `clientIp` may be 0. */
int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp);
/* 1 or 0; 0 also without a handle. */
int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid);

/* Read-ahead sessions. Each stream with a cache takes one if one is left, and
 * fuseCloseFile gives it back. */

/* Takes one, if it can. */
bool canReadAhead(void);
void closeRASession(void);
/* The whole windows of `raSize` bytes from `start` to `end`, if the stream reads ahead. */
void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t raSize);

/* Streams. With O_SYNC, O_DSYNC or O_DIRECT they have no cache, and send each write at
 * once. */

/* [null] With `create` it makes the file and its parents, unless it is there. Access to
 * a file that exists is checked. */
hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode, uint8_t create);
hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask, mode_t mode);
/* [-1] Flushes. The stream is gone even if that fails. Also for those of open_ll. */
int fuseCloseFile(hdfsFS fs, hdfsFile file);
/* [-1] With `doReadAhead` the stream decides by itself whether to skip its cache. */
ssize_t fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset,
                 int doReadAhead, int skipCache);
/* [-1] The bytes are sent later, so their error may first show at a flush. */
ssize_t fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset);
/* [code] -1 without `fs`. A stream that only reads flushes nothing. */
int fuseFlushBuffers(hdfsFS fs, hdfsFile file);
/* As this client knows it. A failure is all ones, with errno. */
uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file);
/* [-1] Only raises what this client knows. */
int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t size);
/* [-1] Whether this instance removes the file at its last close, if it has been removed
 * while open. At first it does. */
int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t primary);

/* Names. */

/* [-1] Of a symbolic link, not of its target. */
int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* attr);
/* [quiet] The same. */
int getAttrStat(ClusterClient* client, const char* path, bool needSlashVorl, FuseFileAttr* attr);

/* [-1] The next entries behind `*cookie`, which is 0 at first and moves on; none at the
 * end, EINVAL (22) if not one fits. `buffer` has three regions of `bufsize` bytes:
 *
 *   for each entry a struct stat
 *   for each entry a byte with its name's length, the name and a zero
 *   for each entry its cookie, a uint64_t */
int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie, char* buffer,
                      uint32_t bufsize);
/* The same, with the code in `*err`. Without `honorCookie` it starts at the beginning,
 * leaves "." and ".." out, and `cookie` may be NULL. */
void fuse_readdirplus(ClusterClient* client, const char* path, bool showVols, bool needSlashVorl,
                      bool showHidden, int* numEntries, int* err, bool honorCookie,
                      uint64_t* cookie, char* buffer, uint32_t bufsize);

/* [-1] With its parents; one that exists is fine. */
int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode);
/* [mixed] A pipe, socket, device or regular file, by the type in `mode`. */
int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode, dev_t device);
/* [-1] `mask` is for the parents that it makes. */
int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int mask);
/* [mixed] Cut to fit, and terminated. */
int fuseReadLink(hdfsFS fs, const char* path, char* buffer, size_t size);
/* [code] -1 without `fs`. As hdfsRename. */
int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* [-1] */
int fuseTruncate(hdfsFS fs, const char* path, int64_t size);
/* [-1] Sets the server's present time, whatever is passed. */
int fuseUtimens(hdfsFS fs, const char* path, const struct timespec* unused);
/* [-1] An id of -1 stays. */
int fuseChown(hdfsFS fs, const char* path, uid_t uid, gid_t gid);

/* Secondary calls tell this instance's caches what another has done on the cluster. */

/* [null] For the next two; the caller's to free. With `freeFid` they do so if they
 * succeed. */
void* fuseGetFid(hdfsFS fs, const char* path);
/* [-1] */
int fuseTruncateSecondary(hdfsFS fs, const char* path, void* fid, uint64_t size, uint8_t freeFid);
int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* fid, uint8_t freeFid);
int fuseRenameSecondary(hdfsFS fs, const char* srcPath, const char* dstPath);

/* Conversions. Those without an answer do nothing if a record is missing. */

/* st_mode and st_rdev. Tables and links to volumes look like symbolic links. */
void fusePopulateStatMode(const ClientFileAttr* fattr, struct stat* stbuf);
/* 1 read, 4 modify, 32 execute. */
int fuseGetVorlAccessBits(int flags);
/* What `mask` names. */
void fuseConvertToClientAttrs(const FuseFileAttr* attr, int mask, ClientFileAttr* fattr);
/* [quiet] With ENOENT (2) all is filled but st_ino, st_nlink and st_mode. */
int fuseConvertToFuseFileAttrs(const ClientFileAttr* fattr, FuseFileAttr* attr);
int fuseCreateStatFileInfo(const ClientFileAttr* fattr, struct stat* stbuf);
void FillDeviceAttrs(ClientFileAttr* fattr, const dev_t* device, mode_t mode);
/* [quiet] Writes one entry of fuseListDirectory at the three cursors, and moves them. */
int fillFileInfo(ClusterClient* client, const char* fullPath, const ClientFileAttr* fattr,
                 char** stats, char** names, char** cookies);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
