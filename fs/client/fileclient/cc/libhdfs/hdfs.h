/* Files on a cluster, for programs that are written to Apache Hadoop's libhdfs API.
 *
 * A function that fails answers -1 or NULL, and sets errno. Any thread may call any
 * function. One that has been cancelled ends as it calls the next function, unless that flushes,
 * closes, disconnects or frees something. A path is absolute, relative to
 * the working directory, or a vorlfs URI whose host doesn't count. What has been closed,
 * disconnected or freed must not be used again.
 */
#ifndef VORL_HDFS_H
#define VORL_HDFS_H

#include <errno.h>
#include <fcntl.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <time.h>

#ifndef EINTERNAL
#define EINTERNAL 255
#endif

#define ELASTIC_BYTE_BUFFER_POOL_CLASS "org/apache/hadoop/io/ElasticByteBufferPool"

typedef int32_t tSize;
typedef int64_t tOffset;
typedef time_t tTime; /* seconds since the epoch */
typedef uint16_t tPort;

typedef enum tObjectKind {
  kObjectKindFile = 'F', /* also links and all else */
  kObjectKindDirectory = 'D'
} tObjectKind;

typedef struct hdfs_internal* hdfsFS;
typedef struct hdfsFile_internal* hdfsFile;
struct hdfsBuilder;
struct hadoopRzOptions;
struct hadoopRzBuffer;

typedef struct {
  tObjectKind mKind;
  char* mName; /* the whole path */
  tTime mLastMod;
  tOffset mSize;
  short mReplication;
  tOffset mBlockSize;
  char* mOwner;
  char* mGroup;
  short mPermissions;
  tTime mLastAccess;
} hdfsFileInfo;

struct hdfsReadStatistics {
  uint64_t totalBytesRead;
  uint64_t totalLocalBytesRead; /* those of them that came through shared memory */
  uint64_t totalShortCircuitBytesRead;
  uint64_t totalZeroCopyBytesRead;
};

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* Connecting. `host` is "default", or one of a cluster's location service, never a cluster's
 * name; port 0 is any that the clusters file gives it. Handles share a client and its caches,
 * but for those of a new instance. `user` counts only where the process may act for others;
 * once it has lost that right, EACCES. */

hdfsFS hdfsConnect(const char* host, tPort port);
hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user);
hdfsFS hdfsConnectNewInstance(const char* host, tPort port);
hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user);
/* Closes no file. hdfsCloseFile is the only call that takes `fs` afterwards. */
int hdfsDisconnect(hdfsFS fs);

/* A builder keeps the pointers that it is given, and stays the caller's to free. */
struct hdfsBuilder* hdfsNewBuilder(void);
void hdfsBuilderSetNameNode(struct hdfsBuilder* bld, const char* nn);
void hdfsBuilderSetNameNodePort(struct hdfsBuilder* bld, tPort port);
void hdfsBuilderSetForceNewInstance(struct hdfsBuilder* bld);
/* These three have no effect. The last answers 0 or a negative errno value. */
void hdfsBuilderSetUserName(struct hdfsBuilder* bld, const char* userName);
void hdfsBuilderSetKerbTicketCachePath(struct hdfsBuilder* bld, const char* kerbTicketCachePath);
int hdfsBuilderConfSetStr(struct hdfsBuilder* bld, const char* key, const char* val);
hdfsFS hdfsBuilderConnect(struct hdfsBuilder* bld);
void hdfsFreeBuilder(struct hdfsBuilder* bld);

/* For a request with its retries: 30 to 904. */
int hdfsSetRpcTimeout(int seconds);
/* Threads that write in the background; before the first connect. Answers the number
 * that was set before. */
int hdfsSetThreads(int threads);

/* Streams. `flags` is O_RDONLY, O_WRONLY or O_RDWR, with or without O_APPEND. Opening
 * for writing makes the file and its parents, and without O_APPEND empties it.
 * `blocksize` is a new file's chunk size: a multiple of 65536, or 0. `bufferSize` and
 * `replication` have no effect. */

hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize);
/* `nameSizeInBytes`, if not NULL, receives the size of the container with the name. */
hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, int* nameSizeInBytes);
/* Flushes. The stream is gone even if that fails. `fs` may be disconnected already. */
int hdfsCloseFile(hdfsFS fs, hdfsFile file);

/* The number of bytes, 0 at the end of the file. */
tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length);
/* The bytes are sent later, so their error may first show at a flush or the close. */
tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length);
tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length);
/* Returns once the servers have all that was written. */
int hdfsFlush(hdfsFS fs, hdfsFile file);
int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos);
tOffset hdfsTell(hdfsFS fs, hdfsFile file);
/* The file's size, INT_MAX at most. */
int hdfsAvailable(hdfsFS fs, hdfsFile file);

/* Both answer 0 for O_RDWR. */
int hdfsFileIsOpenForRead(hdfsFile file);
int hdfsFileIsOpenForWrite(hdfsFile file);
int hdfsFileUsesDirectRead(hdfsFile file);
void hdfsFileDisableDirectRead(hdfsFile file);

int hdfsFileGetReadStatistics(hdfsFile file, struct hdfsReadStatistics** stats);
int64_t hdfsReadStatisticsGetRemoteBytesRead(const struct hdfsReadStatistics* stats);
void hdfsFileFreeReadStatistics(struct hdfsReadStatistics* stats);

/* Names. */

/* 0 if it does. The second asks the servers whatever is cached. */
int hdfsExists(hdfsFS fs, const char* path);
int hdfsExists2(hdfsFS fs, const char* path);
/* With its parents; one that exists is fine. */
int hdfsCreateDirectory(hdfsFS fs, const char* path);
int hdfsCreateDirectory2(hdfsFS fs, const char* path, int* nameSizeInBytes);
int hdfsDelete(hdfsFS fs, const char* path, int recursive);
/* Replaces a file, and moves into a directory. It takes no URIs. */
int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* Answers 1. It only shortens, and only a file that this client hasn't open. */
int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength);

/* One for the whole process; at first /user/NAME. */
char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize);
int hdfsSetWorkingDirectory(hdfsFS fs, const char* path);

/* Attributes. */

hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path);
/* Not NULL for an empty directory. */
hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries);
void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries);

/* NULL, and a time of 0 or less, mean no change. */
int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group);
int hdfsChmod(hdfsFS fs, const char* path, short mode);
int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime);

int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, const char* value,
                 int valueLen);
/* The value's length; with NULL and 0, nothing else. No zero is appended. */
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size);

/* For each chunk that the range touches, the hosts that have it. Both lists end with
 * NULL. A range has at most a million chunks (EINVAL). */
char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length);
void hdfsFreeHosts(char*** blockHosts);

tOffset hdfsGetDefaultBlockSize(hdfsFS fs);
tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path);
tOffset hdfsGetCapacity(hdfsFS fs);
tOffset hdfsGetUsed(hdfsFS fs);
/* 0 if it can't be had. */
tOffset hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path);

/* These fail with EOPNOTSUPP (95). */

int hdfsCopy(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsMove(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsSetReplication(hdfsFS fs, const char* path, short replication);

/* These need a Java machine with Hadoop's classes in the process, and fail with
 * EINTERNAL without. Their `file` holds a Java stream: those of hdfsOpenFile are
 * refused. */

/* 0 or an errno value. `*val` becomes NULL, or stays, for a key that isn't set. */
int hdfsConfGetStr(const char* key, char** val);
int hdfsConfGetInt(const char* key, int32_t* val);
void hdfsConfStrFree(char* val);
int hdfsDisableDomainSocketSecurity(void);

tSize readDirect(hdfsFS fs, hdfsFile file, void* buffer, tSize length);

struct hadoopRzOptions* hadoopRzOptionsAlloc(void);
int hadoopRzOptionsSetSkipChecksum(struct hadoopRzOptions* opts, int skip);
int hadoopRzOptionsSetByteBufferPool(struct hadoopRzOptions* opts, const char* className);
void hadoopRzOptionsFree(struct hadoopRzOptions* opts);
/* At the end of the file the buffer's bytes are NULL. */
struct hadoopRzBuffer* hadoopReadZero(hdfsFile file, struct hadoopRzOptions* opts,
                                      int32_t maxLength);
int32_t hadoopRzBufferLength(const struct hadoopRzBuffer* buffer);
const void* hadoopRzBufferGet(const struct hadoopRzBuffer* buffer);
void hadoopRzBufferFree(hdfsFile file, struct hadoopRzBuffer* buffer);

#ifdef __cplusplus
}

/* For C++ only, even if this file is included within extern "C". */
extern "C++" {
hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int bufferSize,
                              short replication, tSize blocksize, int* nameSizeInBytes, int mode);
int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, int* nameSizeInBytes, int mode);
int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath);
int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache);
/* -1 means no change. */
int hdfsChown2(hdfsFS fs, const char* path, uid_t uid, gid_t gid);
int hdfsUtimeMillis(hdfsFS fs, const char* path, int64_t mtime, int64_t atime);
}
#endif
#pragma GCC visibility pop

#endif
