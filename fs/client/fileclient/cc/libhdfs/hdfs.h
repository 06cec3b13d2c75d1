/* Files on a cluster, for programs that are written to Apache Hadoop's libhdfs API.
 *
 * A function that fails answers -1 or NULL, and sets errno. Any thread may call any function. A
 * thread that has been cancelled ends as it calls the next function, unless that function flushes,
 * closes, disconnects or frees something. A path is absolute, relative to the working directory,
 * or a URI vorlfs://host/path, whose host is ignored. What has been closed, disconnected or freed
 * must not be used again.
 *
 * The cluster cuts a file into chunks. Chunks and the names of files lie in containers, and each
 * container lies on some of the cluster's hosts.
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
  kObjectKindFile = 'F', /* a file, a link, or anything else that isn't a directory */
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
  uint64_t totalLocalBytesRead; /* the part of totalBytesRead that came through shared memory */
  uint64_t totalShortCircuitBytesRead; /* always 0, like totalZeroCopyBytesRead */
  uint64_t totalZeroCopyBytesRead;
};

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* Connecting.
 *
 * `host` is a host of a cluster's location service, not the cluster's name. "default" stands for
 * the default cluster: the first one in the clusters file, conf/vorl-clusters.conf, unless
 * core-site.xml names another. Port 0 stands for any port that the clusters file gives this host.
 *
 * All handles of one cluster share a client with its caches. Only a handle from a function with
 * NewInstance has a client of its own.
 *
 * The calls on a handle run with the rights of `user`. If the process has never had the right to
 * act for other users, `user` is ignored. If it has lost that right, these functions and the calls
 * on the handle fail with EACCES, but open files can still be flushed and closed. */

hdfsFS hdfsConnect(const char* host, tPort port);
hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user);
hdfsFS hdfsConnectNewInstance(const char* host, tPort port);
hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user);
/* Frees `fs`, but leaves its files open. Afterwards only hdfsCloseFile still accepts `fs`. */
int hdfsDisconnect(hdfsFS fs);

/* A builder keeps the pointers that it is given, not copies of the texts. hdfsBuilderConnect
 * doesn't free the builder: call hdfsFreeBuilder. */
struct hdfsBuilder* hdfsNewBuilder(void);
void hdfsBuilderSetNameNode(struct hdfsBuilder* bld, const char* nn);
void hdfsBuilderSetNameNodePort(struct hdfsBuilder* bld, tPort port);
void hdfsBuilderSetForceNewInstance(struct hdfsBuilder* bld);
/* The next three functions have no effect. hdfsBuilderConfSetStr answers 0 or a negative errno
 * value. */
void hdfsBuilderSetUserName(struct hdfsBuilder* bld, const char* userName);
void hdfsBuilderSetKerbTicketCachePath(struct hdfsBuilder* bld, const char* kerbTicketCachePath);
int hdfsBuilderConfSetStr(struct hdfsBuilder* bld, const char* key, const char* val);
hdfsFS hdfsBuilderConnect(struct hdfsBuilder* bld);
void hdfsFreeBuilder(struct hdfsBuilder* bld);

/* Sets how long three attempts of a request may take together: 30 to 904 seconds. */
int hdfsSetRpcTimeout(int seconds);
/* Sets the number of threads that write in the background. Call it before the first connect, for
 * later it changes nothing. Answers the number that was set before, or 0 if none was. */
int hdfsSetThreads(int threads);

/* Streams.
 *
 * `flags` is O_RDONLY, O_WRONLY or O_RDWR, with or without O_APPEND. Opening for writing makes the
 * file and its parent directories if they are missing. It empties a file that exists, unless
 * O_APPEND is set. `blocksize` is the chunk size of a new file: a multiple of 65536, or 0 for the
 * default. Missing parent directories get it, too, and pass it on to new files that are opened with
 * 0. `bufferSize` and `replication` have no effect. */

hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize);
/* If the file is opened for writing, `nameSizeInBytes` receives the size of the container that
 * holds the file's name. It may be NULL. */
hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, int* nameSizeInBytes);
/* Flushes and closes the file. `file` is freed even if the flush fails. `fs` may be disconnected
 * already. */
int hdfsCloseFile(hdfsFS fs, hdfsFile file);

/* Both answer the number of bytes that they have read, 0 at the end of the file. */
tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length);
/* Both may return before the bytes are sent. An error in sending them may first show when you call
 * hdfsFlush or hdfsCloseFile. */
tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length);
tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length);
/* Returns once the servers have all that was written. */
int hdfsFlush(hdfsFS fs, hdfsFile file);
int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos);
tOffset hdfsTell(hdfsFS fs, hdfsFile file);
/* Answers the size of the whole file, wherever the stream's position is; INT_MAX at most. */
int hdfsAvailable(hdfsFS fs, hdfsFile file);

/* Both answer 0 for a file that was opened with O_RDWR. */
int hdfsFileIsOpenForRead(hdfsFile file);
int hdfsFileIsOpenForWrite(hdfsFile file);
/* For a file from hdfsOpenFile, hdfsFileUsesDirectRead answers 0, and hdfsFileDisableDirectRead has
 * no effect. */
int hdfsFileUsesDirectRead(hdfsFile file);
void hdfsFileDisableDirectRead(hdfsFile file);

/* Sets `*stats` to a new record, to be freed with hdfsFileFreeReadStatistics. */
int hdfsFileGetReadStatistics(hdfsFile file, struct hdfsReadStatistics** stats);
int64_t hdfsReadStatisticsGetRemoteBytesRead(const struct hdfsReadStatistics* stats);
void hdfsFileFreeReadStatistics(struct hdfsReadStatistics* stats);

/* Names. */

/* Both answer 0 if `path` exists. hdfsExists2 asks the servers even if the answer is cached. */
int hdfsExists(hdfsFS fs, const char* path);
int hdfsExists2(hdfsFS fs, const char* path);
/* Makes the directory and its missing parents. Answers 0 also if the directory exists already. */
int hdfsCreateDirectory(hdfsFS fs, const char* path);
/* `nameSizeInBytes` receives the size of the container that holds the directory's name, or 0 if no
 * server has told it. It may be NULL. */
int hdfsCreateDirectory2(hdfsFS fs, const char* path, int* nameSizeInBytes);
int hdfsDelete(hdfsFS fs, const char* path, int recursive);
/* If `newPath` is a file, it is replaced. If it is a directory, `oldPath` moves into it. Neither of
 * them may be a URI. */
int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* Answers 1 if it succeeds. It can't make a file longer, and fails if this client has the file
 * open. */
int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength);

/* The whole process has one working directory, whatever the handle. At first it is /user/NAME, with
 * the name of the process's user, unless core-site.xml sets another. */
char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize);
int hdfsSetWorkingDirectory(hdfsFS fs, const char* path);

/* Attributes. */

hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path);
/* Answers an array of `*numEntries` records, to be freed with hdfsFreeFileInfo. NULL always means
 * an error: for an empty directory, the answer is an array without records. */
hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries);
void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries);

/* An owner or a group of NULL stands for no change, and so does a time of 0 or less. If a call
 * would change nothing, it fails with EINVAL. */
int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group);
int hdfsChmod(hdfsFS fs, const char* path, short mode);
int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime);

int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, const char* value,
                 int valueLen);
/* Copies the value to `val`, without a zero behind it, and answers its length. Fails with ERANGE if
 * the value is longer than `size`. With NULL and 0 for `val` and `size`, it only answers the
 * length. */
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size);

/* Answers a list with one entry for each chunk that the range touches. Each entry is the list of
 * the hosts that have this chunk. All lists end with NULL. Fails with EINVAL for an empty file, and
 * for a range of more than a million chunks. */
char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length);
void hdfsFreeHosts(char*** blockHosts);

tOffset hdfsGetDefaultBlockSize(hdfsFS fs);
tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path);
tOffset hdfsGetCapacity(hdfsFS fs);
tOffset hdfsGetUsed(hdfsFS fs);
/* The size of the container that holds the name `path`, or 0 if the size can't be found out. */
tOffset hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path);

/* The next three functions always fail with EOPNOTSUPP (95). */

int hdfsCopy(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsMove(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsSetReplication(hdfsFS fs, const char* path, short replication);

/* The functions from here to hadoopRzBufferFree need a Java machine with Hadoop's classes in the
 * process, and fail with EINTERNAL without one. Their `file` must hold a Java stream, which no
 * function here opens: a file from hdfsOpenFile is refused. */

/* Both read a key of Hadoop's configuration, and answer 0 or an errno value. For a key that isn't
 * set, hdfsConfGetStr sets `*val` to NULL, and hdfsConfGetInt leaves `*val` as it is. */
int hdfsConfGetStr(const char* key, char** val);
int hdfsConfGetInt(const char* key, int32_t* val);
void hdfsConfStrFree(char* val);
int hdfsDisableDomainSocketSecurity(void);

tSize readDirect(hdfsFS fs, hdfsFile file, void* buffer, tSize length);

struct hadoopRzOptions* hadoopRzOptionsAlloc(void);
int hadoopRzOptionsSetSkipChecksum(struct hadoopRzOptions* opts, int skip);
int hadoopRzOptionsSetByteBufferPool(struct hadoopRzOptions* opts, const char* className);
void hadoopRzOptionsFree(struct hadoopRzOptions* opts);
/* At the end of the file it answers a buffer too, but hadoopRzBufferGet answers NULL for it. */
struct hadoopRzBuffer* hadoopReadZero(hdfsFile file, struct hadoopRzOptions* opts,
                                      int32_t maxLength);
int32_t hadoopRzBufferLength(const struct hadoopRzBuffer* buffer);
const void* hadoopRzBufferGet(const struct hadoopRzBuffer* buffer);
void hadoopRzBufferFree(hdfsFile file, struct hadoopRzBuffer* buffer);

#ifdef __cplusplus
}

/* These functions are for C++ only. They keep their C++ names even if this file is included within
 * extern "C". */
extern "C++" {
hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int bufferSize,
                              short replication, tSize blocksize, int* nameSizeInBytes, int mode);
int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, int* nameSizeInBytes, int mode);
int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath);
int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache);
/* With -1 as `uid` or `gid`, the file keeps its owner or group. */
int hdfsChown2(hdfsFS fs, const char* path, uid_t uid, gid_t gid);
int hdfsUtimeMillis(hdfsFS fs, const char* path, int64_t mtime, int64_t atime);
}
#endif
#pragma GCC visibility pop

#endif
